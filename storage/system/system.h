// Careful wrappers around the system calls that the archive code, the ID mappings and the graph drivers
// share. Failures are system errors with the operation and the path; test them with Errno(). Any thread may
// call them.
#pragma once

#include <sys/stat.h>
#include <sys/types.h>

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/time.h"

namespace storage::system {

// Permission, set-ID and sticky bits; follows links.
Status Chmod(const std::string& path, mode_t mode);
// Changes a symbolic link itself.
Status Lchown(const std::string& path, uid_t uid, gid_t gid);
// Follows links. Times before 1970, or later than 2^63-1 nanoseconds after it, become 1970.
Status Chtimes(const std::string& path, const Time& accessed, const Time& modified);
// The same as the kernel wants them, for callers that have an open file.
void ToTimespecs(const Time& accessed, const Time& modified, timespec (&times)[2]);
// Sets the times of a symbolic link itself.
Status LUtimesNano(const std::string& path, const timespec (&times)[2]);

// What the store compares of a file's status.
struct StatT {
  uint32_t mode = 0;  // type and permission bits
  uint32_t uid = 0;
  uint32_t gid = 0;
  uint64_t rdev = 0;
  int64_t size = 0;
  timespec mtim{};
  uint64_t dev = 0;
  uint64_t ino = 0;
  uint64_t nlink = 0;
};
StatT FromStatT(const struct stat& info);
Result<StatT> Stat(const std::string& path);
Result<StatT> Lstat(const std::string& path);
Result<StatT> Fstat(int fd);

// Extended attributes of the path itself, never of a link's target. An attribute that is not there is absent
// and no error.
Result<std::optional<std::string>> Lgetxattr(const std::string& path, const std::string& name);
Status Lsetxattr(const std::string& path, const std::string& name, std::string_view value, int flags = 0);
Result<std::vector<std::string>> Llistxattr(const std::string& path);
// The same for an open file.
Result<std::optional<std::string>> Fgetxattr(int fd, const std::string& name);
Status Fsetxattr(int fd, const std::string& name, std::string_view value);
Result<std::vector<std::string>> Flistxattr(int fd);

// A path to an entry of an open directory that stays right when the directory is moved, for calls that take
// no descriptor. Needs /proc.
std::string EntryPath(int directory, std::string_view name);

bool IsEBUSY(const Error& error);

// The 32-bit device number, and back.
uint32_t Mkdev(int64_t major, int64_t minor);
inline int64_t Major(uint64_t rdev) { return (rdev >> 8) & 0xfff; }
inline int64_t Minor(uint64_t rdev) { return (rdev & 0xff) | ((rdev >> 12) & 0xfff00); }
Status Mknod(const std::string& path, mode_t mode, uint32_t device);
// Sets the mask of the whole process and returns the former one.
mode_t Umask(mode_t mask);

inline constexpr Sentinel ErrNotSupportedPlatform{"platform and architecture is not supported"};

}  // namespace storage::system
