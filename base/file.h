// Files: owned descriptors, readers and writers on them, one-step replacement, temporary files, removal, and
// the opener that never leaves a root directory. Every descriptor is close-on-exec from birth. Failures are
// system errors with operation and path ("openat /x: no such file or directory"); test them with Errno().
#pragma once

#include <fcntl.h>
#include <sys/types.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/io.h"
#include "base/time.h"

// ---- Descriptors ----

// Owns an open descriptor, or none (-1).
class Fd {
 public:
  Fd() = default;
  explicit Fd(int fd) : fd_(fd) {}
  Fd(Fd&& other) noexcept : fd_(other.Release()) {}
  Fd& operator=(Fd&& other) noexcept;
  ~Fd();

  int Get() const { return fd_; }
  explicit operator bool() const { return fd_ >= 0; }
  int Release() { return std::exchange(fd_, -1); }
  // Closes now and reports what the destructor would drop: a write that the file system refuses late.
  Status Close();

 private:
  int fd_ = -1;
};

// open and openat; interrupted calls are repeated.
Result<Fd> Open(const std::string& path, int flags, mode_t mode = 0);
Result<Fd> OpenAt(int directory, const std::string& name, int flags, mode_t mode = 0);

// Opens `name` as though the open directory `root` were "/": absolute links and names count from it and ".."
// stops there, also while others move directories about. O_NOFOLLOW concerns the last element only. Use it
// wherever a name or a link on the way comes from an image.
Result<Fd> OpenInRoot(int root, const std::string& name, int flags, mode_t mode = 0);
// The same for content that is to be read. Anything but a regular file is refused with "NAME is not a regular
// file" and is not opened: a FIFO would block, and a device may act on that alone.
Result<Fd> OpenRegularInRoot(int root, const std::string& name);

namespace file_internal {
// What OpenInRoot does on kernels without openat2; here for its test.
Result<Fd> WalkInRoot(int root, const std::string& name, int flags, mode_t mode);
}  // namespace file_internal

// A new close-on-exec descriptor of the same open file.
Result<Fd> Duplicate(int fd);

struct DescriptorPipe {
  Fd read, write;
};
Result<DescriptorPipe> MakeDescriptorPipe();

// All of `data`, whatever the size of a single write; the error names the path where one is given.
Status WriteAll(int fd, std::string_view data, const std::string& path = "");

// ---- Readers and writers ----

// Reads a file from its current position; ReadAt leaves that position alone.
class FileReader : public Reader, public ReaderAt {
 public:
  // `path` is for messages.
  explicit FileReader(Fd fd, std::string path = "") : fd_(std::move(fd)), path_(std::move(path)) {}
  Result<size_t> Read(std::span<char> buffer) override;
  Result<size_t> ReadAt(std::span<char> buffer, int64_t offset) override;
  Result<int64_t> Size() const;
  int Descriptor() const { return fd_.Get(); }

 private:
  Fd fd_;
  std::string path_;
};

// Writes each piece at once, without a buffer. Close reports what the file system refuses late.
class FileWriter : public Writer {
 public:
  explicit FileWriter(Fd fd, std::string path = "") : fd_(std::move(fd)), path_(std::move(path)) {}
  Status Write(std::string_view data) override;
  Status Close() override;
  int Descriptor() const { return fd_.Get(); }

 private:
  Fd fd_;
  std::string path_;
  std::optional<Error> failed_;
};

Result<std::unique_ptr<FileReader>> OpenFile(const std::string& path);
// Creates the file or empties it.
Result<std::unique_ptr<FileWriter>> CreateFile(const std::string& path, mode_t mode = 0666);
// The whole file, of at most `limit` bytes ("exceeded maximum allowed size of 1024 bytes").
Result<std::string> ReadFile(const std::string& path, int64_t limit);

// ---- Existence and directories ----

// Success when the path exists, following links; Lexists also counts a dangling link. Callers treat
// IsNotExist as absence and every other failure (ENOTDIR, EACCES) as an error.
Status Exists(const std::string& path);
Status Lexists(const std::string& path);
// Whether both paths lead to one existing file or directory, by whatever links and mounts.
bool IsSameFile(const std::string& path, const std::string& other);

// The absolute path of something that exists, without links, "." and "..".
Result<std::string> RealPath(const std::string& path);

// Creates a directory with its missing parents; one that exists already is a success.
Status MkdirAll(const std::string& path, mode_t mode);

struct DirectoryEntry {
  std::string name;
  unsigned char type;  // DT_REG, DT_DIR ...; DT_UNKNOWN on some file systems
  uint64_t inode;
};
// Without "." and "..", in the byte order of their names.
Result<std::vector<DirectoryEntry>> ReadDirectory(const std::string& path);
Result<std::vector<DirectoryEntry>> ReadDirectory(int directory);

// Takes turns with others who change files in the directory, for as long as the result lives. Whoever can
// read a directory can lock it, so nobody fails for the lock's sake, nor waits for more than five seconds.
Fd LockDirectory(const Context& ctx, const std::string& path);

// Removes the path and everything below it; one that does not exist is a success. Links are removed, not
// followed, and other mounts are never entered: a mount point below is reported as EBUSY with its path, its
// content untouched.
Status RemoveAll(const std::string& path);
// The same for one name in an open directory. `path` is that directory's, for messages.
Status RemoveAllAt(int directory, const std::string& name, const std::string& path = "");

// ---- One writer at a time ----

// Keeps all others who call this out of a file that is open for writing, until the last descriptor of that
// opening is closed. False when one of them is there already. Where a file system has no locks, nobody is
// kept out. Only a lock of this kind counts, since over NFS the one of a script that calls us stands in its
// way, too.
bool LockForWriting(int file);
// Whether the open file still has its name. Ask once it is locked: whoever had it before may have removed it,
// and another begun a new one.
bool IsStillAt(const std::string& path, int file);

// ---- One-step replacement ----

struct AtomicWriteOptions {
  bool NoSync = false;          // no data sync before the rename
  bool ExplicitCommit = false;  // Close without Commit leaves the target as it was
  // Links to an old file stay, and the new one gets its owner and its security label, as far as we may give
  // them.
  bool KeepOwner = false;
  bool KeepMode = false;  // with KeepOwner: mode and access list, too; `mode` is for a file that is new
};

// Replaces a file in one step: the target has its old content or all of the new one, never a part. The data
// goes into ".tmp-" + name + digits beside it, which is gone on every way out; a writer that is destroyed
// without Close or Commit, or that failed, leaves the target untouched.
class AtomicFileWriter : public Writer {
 public:
  static Result<std::unique_ptr<AtomicFileWriter>> New(const std::string& path, mode_t mode,
                                                       const AtomicWriteOptions& options = {});
  ~AtomicFileWriter() override;

  Status Write(std::string_view data) override;
  // Puts the file in place, with `mode` whatever the umask. Close afterwards does nothing.
  Status Commit();
  Status Close() override;
  // When the data was written last; zero until the commit got that far.
  Time ModTime() const { return modified_; }
  int Descriptor() const { return fd_.Get(); }
  // Whether the new file can take the old one's place, with the owner and access that it was to keep. Where
  // that matters, the old one can only be overwritten otherwise.
  bool KeepsAll() const { return keeps_all_; }

 private:
  AtomicFileWriter(Fd fd, std::string temporary, std::string target, mode_t mode, AtomicWriteOptions options);
  bool keep();
  void discard();

  Fd fd_;
  std::string temporary_;  // empty once it is renamed or removed
  std::string target_;
  mode_t mode_;
  AtomicWriteOptions options_;
  bool keeps_all_ = true;
  Time modified_;
  std::optional<Error> failed_;
};

// The whole content at once. `modified`, if given, gets ModTime, also after a failure.
Status AtomicWriteFile(const std::string& path, std::string_view content, mode_t mode,
                       const AtomicWriteOptions& options = {}, Time* modified = nullptr);

// Removes what processes left that were killed while they replaced the file. Only under a lock that all its
// writers hold. It lists the whole directory.
void RemoveUnfinishedWrites(const std::string& file);

// ---- Temporary files and directories ----

// Removes its file by name when it is destroyed, unless Keep was called.
class TemporaryFile {
 public:
  // `prefix` + random digits in `directory` ("": TMPDIR or /tmp), mode 0600, open for reading and writing.
  static Result<TemporaryFile> New(const std::string& directory, std::string_view prefix);
  TemporaryFile(TemporaryFile&& other) noexcept : fd_(std::move(other.fd_)), path_(other.Keep()) {}
  TemporaryFile& operator=(TemporaryFile&& other) noexcept;
  ~TemporaryFile();

  const std::string& Path() const { return path_; }
  int Descriptor() const { return fd_.Get(); }
  Fd TakeDescriptor() { return std::move(fd_); }
  std::string Keep() { return std::exchange(path_, ""); }

 private:
  TemporaryFile(Fd fd, std::string path) : fd_(std::move(fd)), path_(std::move(path)) {}
  Fd fd_;
  std::string path_;
};

// Removes its directory with everything in it when it is destroyed, unless Keep was called.
class TemporaryDirectory {
 public:
  static Result<TemporaryDirectory> New(const std::string& directory, std::string_view prefix);  // mode 0700
  TemporaryDirectory(TemporaryDirectory&& other) noexcept : path_(other.Keep()) {}
  TemporaryDirectory& operator=(TemporaryDirectory&& other) noexcept;
  ~TemporaryDirectory();

  const std::string& Path() const { return path_; }
  std::string Keep() { return std::exchange(path_, ""); }

 private:
  explicit TemporaryDirectory(std::string path) : path_(std::move(path)) {}
  std::string path_;
};

// For what may be as big as an image: in `directory`, or in /var/tmp when that is empty, since /tmp is often
// in memory. The name is "container_images_" + name + digits.
Result<TemporaryFile> CreateBigFileTemp(const std::string& directory, std::string_view name);
Result<TemporaryDirectory> MkDirBigFileTemp(const std::string& directory, std::string_view name);
