/*
 * Wraps system calls so that failures return as errors built from errno, mostly with the operation
 * and the path or descriptor number. The three status calls share one conversion into StatT.
 * Attribute reads and listings go through one loop that grows its buffer, after which a missing
 * attribute is turned into an absent value or a list is split into names. No state is kept here,
 * though Umask changes that of the process.
 */
#include "storage/system/system.h"

#include <fcntl.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>

#include "base/file.h"

namespace storage::system {

Status Chmod(const std::string& path, mode_t mode) {
  // Drops the file type, so a whole st_mode can be passed: 0100644 becomes 0644.
  if (TEMP_FAILURE_RETRY(chmod(path.c_str(), mode & 07777)) == 0) return {};
  return MakeSystemError(errno, "chmod", path);
}

Status Lchown(const std::string& path, uid_t uid, gid_t gid) {
  if (TEMP_FAILURE_RETRY(fchownat(AT_FDCWD, path.c_str(), uid, gid, AT_SYMLINK_NOFOLLOW)) == 0) return {};
  return MakeSystemError(errno, "lchown", path);
}

namespace {
timespec toTimespec(const Time& time) {
  // The last moment that 2^63-1 nanoseconds reach.
  static const Time kLast = Time::FromUnix(9223372036, 854775807);
  // Both ends of the range are accepted. Anything outside yields a zeroed timespec, which is 1970:
  // one second before 1970 becomes 0 s, 0 ns.
  if (time < Time::FromUnix(0) || time > kLast) return {};
  return {.tv_sec = time.Unix(), .tv_nsec = time.Nanoseconds()};
}
}  // namespace

void ToTimespecs(const Time& accessed, const Time& modified, timespec (&times)[2]) {
  // utimensat expects the access time first and the modification time second.
  times[0] = toTimespec(accessed);
  times[1] = toTimespec(modified);
}

Status Chtimes(const std::string& path, const Time& accessed, const Time& modified) {
  timespec times[2];
  ToTimespecs(accessed, modified, times);
  if (utimensat(AT_FDCWD, path.c_str(), times, 0) == 0) return {};
  return MakeSystemError(errno, "chtimes", path);
}

Status LUtimesNano(const std::string& path, const timespec (&times)[2]) {
  // A system without this call counts as success, and the link then keeps its times. Other
  // failures are returned without the path.
  if (utimensat(AT_FDCWD, path.c_str(), times, AT_SYMLINK_NOFOLLOW) == 0 || errno == ENOSYS) return {};
  return MakeSystemError(errno);
}

StatT FromStatT(const struct stat& info) {
  return {.mode = info.st_mode,
          .uid = info.st_uid,
          .gid = info.st_gid,
          .rdev = info.st_rdev,
          .size = info.st_size,
          .mtim = info.st_mtim,
          .dev = info.st_dev,
          .ino = info.st_ino,
          .nlink = info.st_nlink};
}

Result<StatT> Stat(const std::string& path) {
  struct stat info;
  if (fstatat(AT_FDCWD, path.c_str(), &info, 0) != 0) return MakeSystemError(errno, "Stat", path);
  return FromStatT(info);
}

Result<StatT> Lstat(const std::string& path) {
  struct stat info;
  if (fstatat(AT_FDCWD, path.c_str(), &info, AT_SYMLINK_NOFOLLOW) != 0) {
    return MakeSystemError(errno, "Lstat", path);
  }
  return FromStatT(info);
}

Result<StatT> Fstat(int fd) {
  struct stat info;
  if (fstat(fd, &info) != 0) return MakeSystemError(errno, "Fstat", std::to_string(fd));
  return FromStatT(info);
}

// ---- Extended attributes ----

namespace {

// Calls `read` with growing buffers until the value fits: most are small, so the first one is.
template <class Read>
Result<std::string> readGrowing(Read read, const char* operation, const std::string& path) {
  // `read` must act like getxattr: fail with ERANGE if the buffer is too small, and return the
  // needed size for an empty one. For 300 bytes, the first read fails, the query says 300 and the
  // second read fits. If the value grew to 400 meanwhile, the loop goes round again.
  std::string value(128, '\0');
  while (true) {
    const ssize_t size = read(value.data(), value.size());
    if (size >= 0) {
      // Cuts off the unused rest of the buffer; the length comes from the call, so values may
      // contain null bytes.
      value.resize(static_cast<size_t>(size));
      return value;
    }
    if (errno != ERANGE) return MakeSystemError(errno, operation, path);
    const ssize_t needed = read(nullptr, 0);
    if (needed < 0) return MakeSystemError(errno, operation, path);
    // At least one byte: an empty buffer asks for the size again, which may have grown since.
    value.resize(std::max<size_t>(static_cast<size_t>(needed), 1));
  }
}

// Keeps apart an attribute that is missing (no value) and one that is set but empty (an empty
// string). Errors other than ENODATA pass through.
Result<std::optional<std::string>> absentWithoutData(Result<std::string> value) {
  if (value) return std::optional(std::move(*value));
  if (value.error().Errno() == ENODATA) return std::optional<std::string>();
  return value.error();
}

std::vector<std::string> splitNames(const std::string& list) {
  std::vector<std::string> names;
  for (size_t at = 0; at < list.size();) {
    // The list is names that each end in a null byte, and c_str() stops there. In
    // "user.a\0user.b\0" the first name has 6 characters, so the next starts at 7.
    std::string name = list.c_str() + at;
    at += name.size() + 1;
    if (!name.empty()) names.push_back(std::move(name));
  }
  return names;
}

}  // namespace

Result<std::optional<std::string>> Lgetxattr(const std::string& path, const std::string& name) {
  return absentWithoutData(readGrowing(
      [&](char* buffer, size_t size) { return lgetxattr(path.c_str(), name.c_str(), buffer, size); },
      "lgetxattr", path));
}

Result<std::optional<std::string>> Fgetxattr(int fd, const std::string& name) {
  return absentWithoutData(
      readGrowing([&](char* buffer, size_t size) { return fgetxattr(fd, name.c_str(), buffer, size); },
                  "fgetxattr", std::to_string(fd)));
}

Status Lsetxattr(const std::string& path, const std::string& name, std::string_view value, int flags) {
  // With flags of 0 the attribute is created or replaced; XATTR_CREATE and XATTR_REPLACE restrict
  // it to one of these.
  if (lsetxattr(path.c_str(), name.c_str(), value.data(), value.size(), flags) == 0) return {};
  return MakeSystemError(errno, "lsetxattr", path);
}

Status Fsetxattr(int fd, const std::string& name, std::string_view value) {
  if (fsetxattr(fd, name.c_str(), value.data(), value.size(), 0) == 0) return {};
  return MakeSystemError(errno, "fsetxattr", std::to_string(fd));
}

Result<std::vector<std::string>> Llistxattr(const std::string& path) {
  return splitNames(
      TRY(readGrowing([&](char* buffer, size_t size) { return llistxattr(path.c_str(), buffer, size); },
                      "llistxattr", path)));
}

Result<std::vector<std::string>> Flistxattr(int fd) {
  return splitNames(TRY(readGrowing([&](char* buffer, size_t size) { return flistxattr(fd, buffer, size); },
                                    "flistxattr", std::to_string(fd))));
}

std::string EntryPath(int directory, std::string_view name) {
  // The path works while the descriptor stays open, and within this process, since /proc/self
  // means whoever looks it up.
  return fmt::format("/proc/self/fd/{}/{}", directory, name);
}

// ---- Busy files and devices ----

bool IsEBUSY(const Error& error) { return error.Errno() == EBUSY; }

uint32_t Mkdev(int64_t major, int64_t minor) {
  // The low 8 bits of the minor number come first, then 12 bits of major, then the other 12 of
  // minor. Major 8 and minor 300 (0x12c) give 0x2c | 0x800 | 0x100000 = 0x10082c. Higher bits of
  // either number are dropped.
  return static_cast<uint32_t>((minor & 0xff) | ((major & 0xfff) << 8) | ((minor & 0xfff00) << 12));
}

Status Mknod(const std::string& path, mode_t mode, uint32_t device) {
  // The kernel takes the bits of the process's mask out of `mode`, so exact permissions need a
  // mask of 0 or a Chmod afterwards.
  if (mknodat(AT_FDCWD, path.c_str(), mode, device) == 0) return {};
  return MakeSystemError(errno, "mknod", path);
}

// umask cannot fail, hence no Status. Other threads creating files meanwhile are affected too.
mode_t Umask(mode_t mask) { return umask(mask); }

}  // namespace storage::system
