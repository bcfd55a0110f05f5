/*
 * Turns Linux file calls into functions that return owned descriptors and error values, and builds
 * larger operations on them. Lookups below a root go to the kernel's openat2 or, where that is
 * refused, to a walk in this process. Tree removal keeps a stack of directories and deletes from
 * the deepest one upward. Replacement fills a temporary file beside the target, which Commit
 * renames over it; until then the old content stays in place. Causes travel in errno, so it has to
 * be read before another call can change it.
 */
#include "base/file.h"

#include <dirent.h>
#include <linux/magic.h>
#include <linux/openat2.h>
#include <sys/file.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/vfs.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <deque>

#include "base/environment.h"
#include "base/log.h"
#include "base/path.h"
#include "base/text.h"

// ---- Descriptors ----

Fd& Fd::operator=(Fd&& other) noexcept {
  // Without this test a move to itself would close the descriptor that it is meant to keep.
  if (this != &other) {
    if (fd_ >= 0) close(fd_);
    fd_ = other.Release();
  }
  return *this;
}

Fd::~Fd() {
  if (fd_ >= 0) close(fd_);
}

Status Fd::Close() {
  // An empty Fd counts as closed, so closing twice succeeds.
  if (fd_ < 0) return {};
  // After EINTR the descriptor is closed all the same.
  if (close(Release()) != 0 && errno != EINTR) return MakeSystemError(errno, "close");
  return {};
}

Result<Fd> Open(const std::string& path, int flags, mode_t mode) {
  const int fd = TEMP_FAILURE_RETRY(open(path.c_str(), flags | O_CLOEXEC, mode));
  if (fd < 0) return MakeSystemError(errno, "open", path);
  return Fd(fd);
}

Result<Fd> OpenAt(int directory, const std::string& name, int flags, mode_t mode) {
  const int fd = TEMP_FAILURE_RETRY(openat(directory, name.c_str(), flags | O_CLOEXEC, mode));
  if (fd < 0) return MakeSystemError(errno, "openat", name);
  return Fd(fd);
}

Result<Fd> Duplicate(int fd) {
  // Plain dup would leave close-on-exec unset on the copy. Both descriptors share one file
  // position.
  const int copy = fcntl(fd, F_DUPFD_CLOEXEC, 0);
  if (copy < 0) return MakeSystemError(errno, "dup", std::to_string(fd));
  return Fd(copy);
}

Result<DescriptorPipe> MakeDescriptorPipe() {
  int ends[2];
  if (pipe2(ends, O_CLOEXEC) != 0) return MakeSystemError(errno, "pipe2");
  return DescriptorPipe{Fd(ends[0]), Fd(ends[1])};
}

// A write may take only part of the data, so the loop goes on with the rest. After a failure the
// file may hold a beginning of `data`.
Status WriteAll(int fd, std::string_view data, const std::string& path) {
  while (!data.empty()) {
    const ssize_t n = write(fd, data.data(), data.size());
    if (n < 0 && errno == EINTR) continue;
    if (n < 0) return MakeSystemError(errno, "write", path);
    data.remove_prefix(static_cast<size_t>(n));
  }
  return {};
}

// ---- Opening in a root ----

namespace file_internal {

// What OpenInRoot does where the kernel cannot: one element after the other, never following a link without
// looking at it. The elements passed are kept by name, and ".." starts over from the root with one fewer, so
// that a directory which is moved away meanwhile leads nowhere else.
Result<Fd> WalkInRoot(int root, const std::string& name, int flags, mode_t mode) {
  auto failed = [&](int number) { return MakeSystemError(number, "openat2", name); };
  // PATH_MAX counts the terminating null, so the longest name has PATH_MAX - 1 characters.
  if (name.size() >= PATH_MAX) return failed(ENAMETOOLONG);
  // O_PATH needs no read permission on the directories passed. With O_NOFOLLOW and O_DIRECTORY, an
  // element that becomes a link after readlinkat looked at it is refused instead of followed.
  constexpr int kPass = O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC;
  std::vector<std::string> passed;
  std::deque<std::string> ahead;
  for (std::string& element : Split(name, "/")) ahead.push_back(std::move(element));
  Fd current(openat(root, ".", kPass));
  if (!current) return failed(errno);
  int links = 0;
  while (!ahead.empty()) {
    const std::string element = std::move(ahead.front());
    ahead.pop_front();
    if (element.empty() || element == ".") continue;
    if (element == "..") {
      // At the root there is nothing to drop, so ".." stays there.
      if (!passed.empty()) passed.pop_back();
      current = Fd(openat(root, ".", kPass));
      for (const std::string& again : passed) {
        if (!current) break;
        current = Fd(openat(current.Get(), again.c_str(), kPass));
      }
      if (!current) return failed(errno);
      continue;
    }
    const bool last = ahead.empty();
    // Elements before the last are followed in any case. The last one is not with O_NOFOLLOW, nor
    // with O_CREAT and O_EXCL together, which must fail on an existing link as open does.
    const bool follow =
        !last || (!(flags & O_NOFOLLOW) && (flags & (O_CREAT | O_EXCL)) != (O_CREAT | O_EXCL));
    if (follow) {
      char target[PATH_MAX];
      const ssize_t size = readlinkat(current.Get(), element.c_str(), target, sizeof target);
      // A negative size means no link or no such entry; the openat below then opens it or reports
      // why not.
      if (size >= 0) {
        // The 41st link fails, which also ends links that lead to each other in a circle.
        if (++links > 40) return failed(ELOOP);
        const std::string_view text(target, static_cast<size_t>(size));
        if (path::IsAbsolute(text)) {
          passed.clear();
          current = Fd(openat(root, ".", kPass));
          if (!current) return failed(errno);
        }
        const auto elements = Split(text, "/");
        // The target takes the place of the link: for "a/b/c" with b leading to "x/y", `ahead`
        // goes from c to x, y, c. A relative target goes on from `current`, the directory that
        // holds the link.
        ahead.insert(ahead.begin(), elements.begin(), elements.end());
        continue;
      }
    }
    // O_NOFOLLOW is added to the last element too: its link, if it was to be followed, has been
    // replaced by its target above, so a link met here was put there since.
    Fd next(openat(current.Get(), element.c_str(), last ? flags | O_NOFOLLOW | O_CLOEXEC : kPass, mode));
    if (!next) return failed(errno);
    if (last) return next;
    current = std::move(next);
    passed.push_back(element);
  }
  // The name was empty or ended in "/", "." or "..": the directory itself.
  if (name.empty()) return failed(ENOENT);
  if (flags & O_CREAT) return failed(EISDIR);
  // `current` is only an O_PATH descriptor; opening "." through it gives one with the flags asked
  // for.
  Fd opened(openat(current.Get(), ".", flags | O_CLOEXEC | O_DIRECTORY));
  if (!opened) return failed(errno);
  return opened;
}

}  // namespace file_internal

Result<Fd> OpenInRoot(int root, const std::string& name, int flags, mode_t mode) {
  // Shared by all threads. Once the kernel has said ENOSYS, later calls go straight to the walk.
  // EPERM does not clear it, since that may concern this one file.
  static std::atomic<bool> available = true;
  if (!available) return file_internal::WalkInRoot(root, name, flags, mode);
  open_how how{};
  how.flags = static_cast<uint64_t>(flags | O_CLOEXEC);
  // Unlike open, openat2 refuses a mode without O_CREAT and unknown mode bits with EINVAL, so both
  // are cut off.
  how.mode = flags & O_CREAT ? mode & 07777 : 0;
  how.resolve = RESOLVE_IN_ROOT;
  while (true) {
    const long fd = syscall(SYS_openat2, root, name.c_str(), &how, sizeof how);
    if (fd >= 0) return Fd(static_cast<int>(fd));
    // Some sandboxes refuse calls that they do not know with EPERM. Where it is meant, the walk finds it,
    // too.
    if (errno == ENOSYS || errno == EPERM) {
      if (errno == ENOSYS) available = false;
      return file_internal::WalkInRoot(root, name, flags, mode);
    }
    // EAGAIN: somebody renamed a directory while ".." was resolved.
    if (errno != EINTR && errno != EAGAIN) return MakeSystemError(errno, "openat2", name);
  }
}

Result<Fd> OpenRegularInRoot(int root, const std::string& name) {
  // O_PATH finds the file without opening its content, so a pipe cannot block here and a device is
  // not touched before its type is known.
  const Fd found = TRY(OpenInRoot(root, name, O_PATH));
  struct stat info, reopened;
  if (fstat(found.Get(), &info) != 0) return MakeSystemError(errno, "fstat", name);
  if (!S_ISREG(info.st_mode)) return Errorf("{} is not a regular file", name);

  constexpr int kFlags = O_RDONLY | O_NONBLOCK | O_NOCTTY;
  struct statfs proc;
  // Only in a real proc file system do these entries lead to the open file itself; an ordinary
  // directory at that path must not be taken for one.
  if (statfs("/proc/self/fd", &proc) == 0 && proc.f_type == PROC_SUPER_MAGIC) {
    Result<Fd> same = Open("/proc/self/fd/" + std::to_string(found.Get()), kFlags);
    // The error is made anew so that it names the caller's file and not the path under /proc.
    if (!same) return MakeSystemError(same.error().Errno(), "openat2", name);
    return same;
  }
  // Without /proc only the name leads there, which somebody may have given to another file by now.
  Fd fd = TRY(OpenInRoot(root, name, kFlags));
  // The second lookup may have found another file, so the type is checked again on the descriptor
  // that is returned. O_NONBLOCK keeps a pipe put there meanwhile from blocking the open before
  // this check.
  if (fstat(fd.Get(), &reopened) != 0) return MakeSystemError(errno, "fstat", name);
  if (!S_ISREG(reopened.st_mode)) return Errorf("{} is not a regular file", name);
  return fd;
}

// ---- Readers and writers ----

Result<size_t> FileReader::Read(std::span<char> buffer) {
  const ssize_t n = TEMP_FAILURE_RETRY(read(fd_.Get(), buffer.data(), buffer.size()));
  if (n < 0) return MakeSystemError(errno, "read", path_);
  return static_cast<size_t>(n);
}

Result<size_t> FileReader::ReadAt(std::span<char> buffer, int64_t offset) {
  // pread leaves the file position alone, so ReadAt can be mixed with Read.
  const ssize_t n = TEMP_FAILURE_RETRY(pread(fd_.Get(), buffer.data(), buffer.size(), offset));
  if (n < 0) return MakeSystemError(errno, "read", path_);
  return static_cast<size_t>(n);
}

Result<int64_t> FileReader::Size() const {
  struct stat info;
  if (fstat(fd_.Get(), &info) != 0) return MakeSystemError(errno, "fstat", path_);
  return info.st_size;
}

Status FileWriter::Write(std::string_view data) {
  // The first failure sticks: later writes return it without touching the file, so data never
  // continues behind a gap.
  if (failed_) return *failed_;
  while (!data.empty()) {
    const ssize_t n = TEMP_FAILURE_RETRY(write(fd_.Get(), data.data(), data.size()));
    if (n < 0) return *(failed_ = MakeSystemError(errno, "write", path_));
    data.remove_prefix(static_cast<size_t>(n));
  }
  return {};
}

Status FileWriter::Close() {
  // The descriptor is closed even after a failed write, but the write's error goes first. A close
  // error is made anew because Fd does not know the path.
  const Status closed = fd_.Close();
  if (failed_) return *failed_;
  if (!closed) return MakeSystemError(closed.error().Errno(), "close", path_);
  return {};
}

Result<std::unique_ptr<FileReader>> OpenFile(const std::string& path) {
  return std::make_unique<FileReader>(TRY(Open(path, O_RDONLY)), path);
}

Result<std::unique_ptr<FileWriter>> CreateFile(const std::string& path, mode_t mode) {
  return std::make_unique<FileWriter>(TRY(Open(path, O_WRONLY | O_CREAT | O_TRUNC, mode)), path);
}

Result<std::string> ReadFile(const std::string& path, int64_t limit) {
  const auto file = TRY(OpenFile(path));
  // Memory is taken once where the size is known. It is only a hint: the file may grow, or be a pipe.
  const int64_t size = file->Size().value_or(0);
  // Many files under /proc report size 0 and still have content, so 0 is not taken for empty.
  if (size <= 0 || size > limit) return ReadAtMost(*file, limit);
  // One byte more than the size shows whether the file has grown. With size 10 the buffer takes
  // 11: if 10 or fewer arrive, that is the whole text; if 11 arrive, they are put in front of the
  // rest and read on under the limit.
  std::string text(static_cast<size_t>(size) + 1, '\0');
  text.resize(TRY(ReadUpTo(*file, text)));
  if (std::ssize(text) <= size) return text;
  return ReadAtMost(*Prepend(std::move(text), Borrow(*file)), limit);
}

// ---- Existence and directories ----

Status Exists(const std::string& path) {
  // Links are followed, so one that leads nowhere gives ENOENT here while Lexists succeeds for it.
  if (TEMP_FAILURE_RETRY(faccessat(AT_FDCWD, path.c_str(), F_OK, 0)) == 0) return {};
  return MakeSystemError(errno, "faccessat", path);
}

Status Lexists(const std::string& path) {
  // Not faccessat with a flag: the C library emulates that, and older kernels do not know it.
  struct stat info;
  if (TEMP_FAILURE_RETRY(fstatat(AT_FDCWD, path.c_str(), &info, AT_SYMLINK_NOFOLLOW)) == 0) return {};
  return MakeSystemError(errno, "faccessat", path);
}

// False as soon as one of the two cannot be examined, even when both paths are equal.
bool IsSameFile(const std::string& path, const std::string& other) {
  struct stat one, two;
  return stat(path.c_str(), &one) == 0 && stat(other.c_str(), &two) == 0 && one.st_dev == two.st_dev &&
         one.st_ino == two.st_ino;
}

Result<std::string> RealPath(const std::string& path) {
  char real[PATH_MAX];
  if (!realpath(path.c_str(), real)) return MakeSystemError(errno, "lstat", path);
  return std::string(real);
}

// Tries the deepest directory first and goes up only on ENOENT. For "/a/b/c" where only "/a"
// exists, c fails, the call for "/a/b" succeeds, and c is tried again.
Status MkdirAll(const std::string& path, mode_t mode) {
  if (mkdir(path.c_str(), mode) == 0) return {};
  int number = errno;
  if (number == ENOENT) {
    const std::string parent = path::Dir(path::Clean(path));
    // "." and "/" are their own parents; without this test the recursion would not end.
    if (parent != "." && parent != "/") {
      TRY(MkdirAll(parent, mode));
      if (mkdir(path.c_str(), mode) == 0) return {};
      number = errno;
    }
  }
  struct stat info;
  // An existing directory is a success, also one reached through a link or made by somebody else
  // meanwhile. Anything else at that place becomes ENOTDIR.
  if (number == EEXIST && stat(path.c_str(), &info) == 0) {
    if (S_ISDIR(info.st_mode)) return {};
    number = ENOTDIR;
  }
  return MakeSystemError(number, "mkdir", path);
}

namespace {

// Takes over the descriptor.
Result<std::vector<DirectoryEntry>> readDirectory(Fd fd, const std::string& path) {
  // fdopendir owns the descriptor only once it succeeds. Until then `fd` closes it; afterwards
  // closedir does, so `fd` has to let go or it would be closed twice.
  const std::unique_ptr<DIR, int (*)(DIR*)> directory(fdopendir(fd.Get()), closedir);
  if (!directory) return MakeSystemError(errno, "open", path);
  static_cast<void>(fd.Release());
  std::vector<DirectoryEntry> entries;
  while (true) {
    // readdir returns null both at the end and on failure; only errno tells them apart, so it is
    // cleared before each call.
    errno = 0;
    const dirent* entry = readdir(directory.get());
    if (!entry) break;
    const std::string_view name = entry->d_name;
    if (name != "." && name != "..") entries.push_back({std::string(name), entry->d_type, entry->d_ino});
  }
  if (errno != 0) return MakeSystemError(errno, "readdirent", path);
  std::sort(entries.begin(), entries.end(),
            [](const DirectoryEntry& a, const DirectoryEntry& b) { return a.name < b.name; });
  return entries;
}

}  // namespace

Result<std::vector<DirectoryEntry>> ReadDirectory(const std::string& path) {
  return readDirectory(TRY(Open(path, O_RDONLY | O_DIRECTORY)), path);
}

Result<std::vector<DirectoryEntry>> ReadDirectory(int directory) {
  // Opening "." gives a reading position of its own. A duplicate would share it, and a second
  // listing of the same directory would start where the first one ended.
  return readDirectory(TRY(OpenAt(directory, ".", O_RDONLY | O_DIRECTORY)), "");
}

// The lock is a best effort and lasts as long as the returned Fd or a duplicate of it is open. The
// result is empty if the directory cannot be opened, and an open directory without the lock if
// flock fails or the wait of up to five seconds ends; callers go on in each case.
Fd LockDirectory(const Context& ctx, const std::string& path) {
  auto directory = Open(path, O_RDONLY | O_DIRECTORY);
  if (!directory) return Fd();
  const Context patience = ctx.WithTimeout(std::chrono::seconds(5));
  while (flock(directory->Get(), LOCK_EX | LOCK_NB) != 0) {
    if (errno != EWOULDBLOCK && errno != EINTR) break;
    if (!patience.Sleep(std::chrono::milliseconds(20))) {
      LogDebug("Changing files in {} without a lock", path);
      break;
    }
  }
  return std::move(*directory);
}

// ---- Removal ----

namespace {

// Which mount an open file belongs to: the device number is no help, since a bind mount shares it and a btrfs
// subvolume has its own.
uint64_t mountId(int fd) {
  struct statx info {};
  // The mask has to be tested too: a kernel may succeed without filling in the field.
  // AT_EMPTY_PATH asks about the descriptor itself.
  if (statx(fd, "", AT_EMPTY_PATH, STATX_MNT_ID, &info) == 0 && info.stx_mask & STATX_MNT_ID) {
    return info.stx_mnt_id;
  }
  // Kernels before 5.8 tell it here only.
  const auto text = ReadFile("/proc/self/fdinfo/" + std::to_string(fd), 4096);
  // From a line "mnt_id:\t29" this takes 29. The result is 0 when the number cannot be found.
  const std::string_view number = text ? Cut(*text, "mnt_id:").after : "";
  return ParseInteger<uint64_t>(TrimSpace(Cut(number, "\n").before)).value_or(0);
}

// Removes trees of any depth with a bounded number of descriptors: those of the directories far above the
// present one are closed and found again through "..". Paths are put together for messages only: one for
// each level would take memory by the square of the depth.
class Remover {
 public:
  Status Remove(int directory, const std::string& name, const std::string& full) {
    if (unlinkat(directory, name.c_str(), 0) == 0 || errno == ENOENT) return {};
    // Linux answers EISDIR for a directory and POSIX allows EPERM, but EPERM may also be a real
    // refusal for a file. Only the attempt to enter tells, so the first number is kept for the
    // report.
    if (errno != EISDIR && errno != EPERM) return MakeSystemError(errno, "unlinkat", full);
    const int unlinked = errno;
    mount_ = mountId(directory);
    top_path_ = full;
    const Status entered = enter(directory, name);
    if (!entered) {
      const int number = entered.error().Errno();
      if (number == ENOENT) return {};
      // ENOTDIR means that it was no directory after all, so the reason why unlinkat refused is
      // the useful one.
      return number == ENOTDIR ? MakeSystemError(unlinked, "unlinkat", full) : entered.error();
    }
    while (!levels_.empty()) TRY(step(directory));
    // A failed entry does not stop the loop, so everything else has been tried by now. Only an
    // error returned by step itself, such as a lost parent, ends it early.
    if (first_error_) return *first_error_;
    return {};
  }

 private:
  static constexpr size_t kOpenLevels = 64;
  // A directory on the way down, the top one first. `left` holds the entries not yet tried;
  // `device` and `inode` recognise the directory when it has to be opened again.
  struct Level {
    Fd fd;
    std::string name;
    dev_t device;
    ino_t inode;
    std::vector<DirectoryEntry> left;
    bool failed = false;  // something below could not be removed
    int emptied = 0;      // how often the directory was listed and cleared
  };

  // Of the first `count` levels.
  std::string pathOf(size_t count) const {
    std::string path = top_path_;
    // Starts at 1 because `top_path_` already names level 0.
    for (size_t i = 1; i < count; ++i) path += "/" + levels_[i].name;
    return path;
  }
  // About an entry of the deepest directory.
  Error refused(int number, const char* operation, const std::string& name) const {
    return MakeSystemError(number, operation,
                           levels_.empty() ? top_path_ : pathOf(levels_.size()) + "/" + name);
  }

  // Adds a level only when everything has worked; after a failure the stack is unchanged, and step
  // relies on that.
  Status enter(int parent, const std::string& name) {
    Level level{.name = name};
    constexpr int kFlags = O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC;
    level.fd = Fd(openat(parent, name.c_str(), kFlags));
    if (!level.fd && errno == EACCES) {
      // A directory of our own without read permission, as images hold them.
      const Fd closed(openat(parent, name.c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
      // fchmod does not work on an O_PATH descriptor, and chmod by name would follow a link put
      // there meanwhile. If `closed` is empty, this fails and so does the next openat, whose error
      // is reported.
      chmod(("/proc/self/fd/" + std::to_string(closed.Get())).c_str(), 0700);
      level.fd = Fd(openat(parent, name.c_str(), kFlags));
    }
    if (!level.fd) return refused(errno, "openat", name);
    // Stops at mount points, so that the content of another file system or a bind mount is not
    // deleted. EBUSY is also what the kernel says when asked to remove one.
    if (mountId(level.fd.Get()) != mount_) return refused(EBUSY, "unlinkat", name);
    struct stat info;
    if (fstat(level.fd.Get(), &info) != 0) return refused(errno, "fstat", name);
    level.device = info.st_dev;
    level.inode = info.st_ino;
    level.left = TRY(ReadDirectory(level.fd.Get()));
    levels_.push_back(std::move(level));
    // With 65 levels this closes number 0, with 66 number 1, so the 64 deepest stay open.
    if (levels_.size() > kOpenLevels) levels_[levels_.size() - kOpenLevels - 1].fd = Fd();
    return {};
  }

  // Removes the next entry of the deepest directory, or that directory once it is empty.
  Status step(int top) {
    Level& level = levels_.back();
    if (!level.left.empty()) {
      const std::string name = std::move(level.left.back().name);
      level.left.pop_back();
      if (unlinkat(level.fd.Get(), name.c_str(), 0) == 0 || errno == ENOENT) return {};
      // A directory without write or search permission for its owner is opened up and the entry
      // tried once more. If that meets a directory, errno now says so and the code below enters
      // it.
      if (errno == EACCES && fchmod(level.fd.Get(), 0700) == 0 &&
          unlinkat(level.fd.Get(), name.c_str(), 0) == 0) {
        return {};
      }
      const int unlinked = errno;
      if (unlinked != EISDIR && unlinked != EPERM) {
        // Noted, not returned, so that the other entries are still removed.
        fail(level, refused(unlinked, "unlinkat", name));
        return {};
      }
      // `level` may move when the next one is added.
      const Status entered = enter(level.fd.Get(), name);
      // An entry that vanished meanwhile is as good as removed. After success the new level is on
      // top and the next step works there.
      if (!entered && entered.error().Errno() != ENOENT) {
        fail(levels_.back(),
             entered.error().Errno() == ENOTDIR ? refused(unlinked, "unlinkat", name) : entered.error());
      }
      return {};
    }
    // Nothing is left to try here. The directory is removed by name from its parent, which may be
    // among those closed by enter; for level 0 the parent is the caller's descriptor.
    if (levels_.size() > 1) TRY(reopenParent());
    const int parent = levels_.size() > 1 ? levels_[levels_.size() - 2].fd.Get() : top;
    // Where something below has failed the directory cannot be empty, so it is not tried and adds
    // no second error.
    if (!level.failed && unlinkat(parent, level.name.c_str(), AT_REMOVEDIR) != 0 && errno != ENOENT) {
      // Somebody still adds files: clear it again, but not for ever.
      if (errno == ENOTEMPTY && ++level.emptied < 100) {
        level.left = TRY(ReadDirectory(level.fd.Get()));
        return {};
      }
      const int number = errno;
      fail(level, MakeSystemError(number, "unlinkat", pathOf(levels_.size())));
    }
    const bool failed = level.failed;
    levels_.pop_back();
    // Hands the failure up, so that each directory above is left standing in its turn.
    if (failed && !levels_.empty()) levels_.back().failed = true;
    return {};
  }

  Status reopenParent() {
    Level& parent = levels_[levels_.size() - 2];
    if (parent.fd) return {};
    parent.fd = Fd(openat(levels_.back().fd.Get(), "..", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    struct stat info;
    if (!parent.fd || fstat(parent.fd.Get(), &info) != 0) {
      const int number = errno;
      return MakeSystemError(number, "openat", pathOf(levels_.size() - 1));
    }
    // ".." leads to wherever the directory is now. Were it moved meanwhile, the remaining names
    // would be deleted in a foreign directory, so the parent must be the one that enter recorded.
    if (info.st_dev == parent.device && info.st_ino == parent.inode) return {};
    return Errorf("{} was moved while it was removed", pathOf(levels_.size()));
  }

  void fail(Level& level, const Error& error) {
    level.failed = true;
    if (!first_error_) first_error_ = error;
  }

  std::string top_path_;
  uint64_t mount_ = 0;
  std::vector<Level> levels_;
  std::optional<Error> first_error_;
};

}  // namespace

// `name` is looked up in `directory`; `path` only serves the messages.
Status RemoveAllAt(int directory, const std::string& name, const std::string& path) {
  return Remover().Remove(directory, name, path::Join(path, name));
}

Status RemoveAll(const std::string& path) {
  const std::string clean = path::Clean(path);
  const std::string name = path::Base(clean), parent = path::Dir(clean);
  // These name no entry that could be removed from a parent.
  if (name == "." || name == ".." || name == "/") return MakeSystemError(EINVAL, "RemoveAll", path);
  const Fd directory(open(parent.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
  // Without the parent there is nothing to remove, which is a success like a missing `name`.
  if (!directory && errno == ENOENT) return {};
  if (!directory) return MakeSystemError(errno, "open", parent);
  return Remover().Remove(directory.Get(), name, clean);
}

// ---- One writer at a time ----

bool LockForWriting(int file) {
  // Length 0 means up to the end, however far the file grows. The lock belongs to the open file,
  // not the process: two openings in one process exclude each other, and closing one does not drop
  // the other's lock.
  struct flock whole = {.l_type = F_WRLCK, .l_whence = SEEK_SET};
  if (fcntl(file, F_OFD_SETLK, &whole) == 0) return true;
  constexpr pid_t kOpenFile = -1;  // holds it, and no process
  // False only when another open file holds a conflicting lock. Locks held by a process, a lock
  // that is gone by now and files that cannot be asked about give true, so true does not prove
  // that the lock is held.
  return fcntl(file, F_GETLK, &whole) != 0 || whole.l_type == F_UNLCK || whole.l_pid != kOpenFile;
}

bool IsStillAt(const std::string& path, int file) {
  struct stat named, opened, again;
  // The path is examined twice to learn whether its inode number is stable. If it is not, the
  // number proves nothing and the link count has to do: it is 0 once the file is deleted.
  if (stat(path.c_str(), &named) != 0 || fstat(file, &opened) != 0 || stat(path.c_str(), &again) != 0) {
    return false;
  }
  // Some mount programs number a file anew each time.
  if (named.st_ino != again.st_ino) return opened.st_nlink != 0;
  return named.st_dev == opened.st_dev && named.st_ino == opened.st_ino;
}

// ---- One-step replacement and temporary files ----

namespace {

// Calls `create` with new names until one of them is free.
template <class Create>
Result<std::string> withRandomName(const std::string& prefix, const char* operation, Create create) {
  // `create` has to leave its reason in errno. A taken name leads to another number, an
  // interruption to another try, and any other failure ends the search at once.
  for (int tries = 0;; ++tries) {
    uint32_t random = 0;
    if (getrandom(&random, sizeof random, 0) != sizeof random) return MakeSystemError(errno, "getrandom");
    std::string name = prefix + std::to_string(random);
    if (create(name.c_str())) return name;
    if (errno != EINTR && (errno != EEXIST || tries > 10000)) return MakeSystemError(errno, operation, name);
  }
}

Result<std::pair<Fd, std::string>> createTemporary(const std::string& prefix) {
  Fd fd;
  std::string name = TRY(withRandomName(prefix, "open", [&](const char* candidate) {
    // O_EXCL fails on anything that already has the name, links included. `fd` is empty before
    // each try, so the assignment closes nothing and errno survives for withRandomName.
    fd = Fd(open(candidate, O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    return static_cast<bool>(fd);
  }));
  return std::pair(std::move(fd), std::move(name));
}

// Empty where the file has none.
std::string attribute(const std::string& path, const char* name) {
  // The largest size that Linux allows for a value, so one call is enough.
  std::string value(XATTR_SIZE_MAX, '\0');
  const ssize_t size = getxattr(path.c_str(), name, value.data(), value.size());
  value.resize(size < 0 ? 0 : static_cast<size_t>(size));
  return value;
}

// New and RemoveUnfinishedWrites must agree on this prefix, or leftovers would not be found.
std::string unfinishedPrefix(const std::string& file) { return ".tmp-" + path::Base(file); }

std::string temporaryPrefix(const std::string& directory, std::string_view prefix) {
  const std::string variable = Getenv("TMPDIR");
  const std::string fallback = variable.empty() ? "/tmp" : variable;
  const std::string joined = path::Join(directory.empty() ? fallback : directory, prefix);
  // Without a prefix the slash has to be added, or the number would be glued to the directory:
  // "/tmp" would give "/tmp123" instead of "/tmp/123".
  return prefix.empty() ? joined + "/" : joined;
}

}  // namespace

AtomicFileWriter::AtomicFileWriter(Fd fd, std::string temporary, std::string target, mode_t mode,
                                   AtomicWriteOptions options)
    : fd_(std::move(fd)),
      temporary_(std::move(temporary)),
      target_(std::move(target)),
      mode_(mode),
      options_(options) {}

AtomicFileWriter::~AtomicFileWriter() { discard(); }

// May be called repeatedly. An empty `temporary_` means that no file is left to delete.
void AtomicFileWriter::discard() {
  fd_ = Fd();
  if (!temporary_.empty()) unlink(temporary_.c_str());
  temporary_.clear();
}

Result<std::unique_ptr<AtomicFileWriter>> AtomicFileWriter::New(const std::string& path, mode_t mode,
                                                                const AtomicWriteOptions& options) {
  // Made absolute so that a later change of the working directory does not redirect the rename.
  std::string target = TRY(path::Absolute(path));
  // A rename would replace a link itself; resolving it first replaces the file behind it. A target
  // that does not exist yet keeps its name.
  if (options.KeepOwner) target = RealPath(target).value_or(target);
  // Placed in the target's directory because rename does not work across file systems.
  auto [fd, temporary] = TRY(createTemporary(path::Join(path::Dir(target), unfinishedPrefix(target))));
  std::unique_ptr<AtomicFileWriter> writer(
      new AtomicFileWriter(std::move(fd), std::move(temporary), target, mode, options));
  if (options.KeepOwner) writer->keeps_all_ = writer->keep();
  return writer;
}

// Carries owner, group, label and, if asked, mode and access list from the old file to the new
// one. The result tells whether all of it, the label aside, succeeded; `&=` lets the later steps
// run even after one has failed.
bool AtomicFileWriter::keep() {
  const Fd old(open(target_.c_str(), O_PATH | O_CLOEXEC));
  struct stat before, now;
  // Without an old file there is nothing to keep.
  if (!old || fstat(old.Get(), &before) != 0 || fstat(fd_.Get(), &now) != 0) return true;
  // A file with a mount of its own, such as a bind mount, cannot be replaced by a rename.
  bool all = S_ISREG(before.st_mode) && mountId(old.Get()) == mountId(fd_.Get());
  // The second is also how a user namespace shows those whom it does not know, and somebody else inside it.
  // Only a known one can be given what is his already.
  constexpr id_t kSame = -1, kNobody = 65534;
  const auto give = [&](id_t user, id_t group) {
    const bool is_known =
        (user != kNobody && group != kNobody) || fchownat(old.Get(), "", user, group, AT_EMPTY_PATH) == 0;
    return is_known && fchown(fd_.Get(), user, group) == 0;
  };
  if (before.st_gid != now.st_gid) all &= give(kSame, before.st_gid);
  if (before.st_uid != now.st_uid) all &= give(before.st_uid, kSame);
  // The directory may have given the new file a label and an access list of its own.
  const auto keep_attribute = [&](const char* name) {
    const std::string value = attribute(target_, name);
    if (value == attribute(temporary_, name)) return true;
    // An empty value means that the old file has no such attribute, so one that the new file
    // inherited is removed.
    return (value.empty() ? fremovexattr(fd_.Get(), name)
                          : fsetxattr(fd_.Get(), name, value.data(), value.size(), 0)) == 0;
  };
  // Where labels are off, and in most containers, no file can be given another one. That is no reason to
  // overwrite the old file.
  keep_attribute("security.selinux");
  if (options_.KeepMode) {
    // Only noted here; Commit applies it. The mask leaves out the file type.
    mode_ = before.st_mode & 07777;
    all &= keep_attribute("system.posix_acl_access");
  }
  return all;
}

Status AtomicFileWriter::Write(std::string_view data) {
  if (failed_) return *failed_;
  // The descriptor is gone after Commit or Close, so a late write fails with EBADF and does not
  // get lost silently.
  const Status written = fd_ ? WriteAll(fd_.Get(), data) : Status(MakeSystemError(EBADF, "write", target_));
  if (written) return {};
  failed_ = MakeSystemError(written.error().Errno(), "write", temporary_);
  return *failed_;
}

Status AtomicFileWriter::Commit() {
  if (failed_) {
    discard();
    return *failed_;
  }
  // Already committed or discarded: nothing is left to do.
  if (!fd_) return {};
  const Status committed = [&]() -> Status {
    // The data has to reach the disk before the rename, or a crash could leave the new name with
    // incomplete content.
    if (!options_.NoSync && fdatasync(fd_.Get()) != 0) return MakeSystemError(errno, "fdatasync", temporary_);
    struct stat info;
    if (fstat(fd_.Get(), &info) != 0) return MakeSystemError(errno, "fstat", temporary_);
    modified_ = Time::FromUnix(info.st_mtim.tv_sec, static_cast<int32_t>(info.st_mtim.tv_nsec));
    // fchmod ignores the umask. It comes after the change of owner in keep, which can clear the
    // set-user-ID and set-group-ID bits.
    if (fchmod(fd_.Get(), mode_) != 0) return MakeSystemError(errno, "chmod", temporary_);
    // Closed before the rename, so that an error reported only now still leaves the old file in
    // place.
    TRY(fd_.Close());
    if (rename(temporary_.c_str(), target_.c_str()) != 0) {
      return MakeSystemError(errno, "rename", temporary_ + " " + target_);
    }
    // The name is no longer ours; otherwise the discard below would try to delete it.
    temporary_.clear();
    return {};
  }();
  discard();
  // Remembered, so that a later Write, Commit or Close repeats it and does not report success.
  if (!committed) failed_ = committed.error();
  return committed;
}

Status AtomicFileWriter::Close() {
  // With ExplicitCommit, content that was not committed is dropped, and after a Commit there is
  // nothing to drop. A failure goes through Commit, which cleans up and returns it.
  if (!options_.ExplicitCommit || failed_) return Commit();
  discard();
  return {};
}

Status AtomicWriteFile(const std::string& path, std::string_view content, mode_t mode,
                       const AtomicWriteOptions& options, Time* modified) {
  const auto writer = TRY(AtomicFileWriter::New(path, mode, options));
  static_cast<void>(writer->Write(content));  // Close repeats its failure
  const Status closed = writer->Close();
  // Set after a failure as well, so it has a meaning only when the result is a success.
  if (modified) *modified = writer->ModTime();
  return closed;
}

// A directory that cannot be read counts as empty. The prefix also fits the file of a writer still
// at work, so no write to `file` may be under way.
void RemoveUnfinishedWrites(const std::string& file) {
  const std::string directory = path::Dir(file), prefix = unfinishedPrefix(file);
  for (const DirectoryEntry& entry : ReadDirectory(directory).value_or(std::vector<DirectoryEntry>())) {
    if (entry.name.starts_with(prefix)) unlink(path::Join(directory, entry.name).c_str());
  }
}

Result<TemporaryFile> TemporaryFile::New(const std::string& directory, std::string_view prefix) {
  auto [fd, path] = TRY(createTemporary(temporaryPrefix(directory, prefix)));
  return TemporaryFile(std::move(fd), std::move(path));
}

TemporaryFile& TemporaryFile::operator=(TemporaryFile&& other) noexcept {
  // The file held so far passes to `other`, whose destructor deletes it.
  std::swap(fd_, other.fd_);
  std::swap(path_, other.path_);
  return *this;
}

TemporaryFile::~TemporaryFile() {
  // An empty path means that this object owns no file.
  if (!path_.empty()) unlink(path_.c_str());
}

Result<TemporaryDirectory> TemporaryDirectory::New(const std::string& directory, std::string_view prefix) {
  // mkdir fails on an existing name, so the directory is a new one, open to its owner only.
  return TemporaryDirectory(TRY(withRandomName(temporaryPrefix(directory, prefix), "mkdir",
                                               [](const char* name) { return mkdir(name, 0700) == 0; })));
}

TemporaryDirectory& TemporaryDirectory::operator=(TemporaryDirectory&& other) noexcept {
  std::swap(path_, other.path_);
  return *this;
}

TemporaryDirectory::~TemporaryDirectory() {
  // A destructor cannot report a failure, so what could not be removed stays behind.
  if (!path_.empty()) static_cast<void>(RemoveAll(path_));
}

namespace {
// Not empty in either case, so TMPDIR, which temporaryPrefix reads for an empty directory, has no
// say here.
std::string bigFiles(const std::string& directory) { return directory.empty() ? "/var/tmp" : directory; }
}  // namespace

Result<TemporaryFile> CreateBigFileTemp(const std::string& directory, std::string_view name) {
  return TemporaryFile::New(bigFiles(directory), "container_images_" + std::string(name));
}

Result<TemporaryDirectory> MkDirBigFileTemp(const std::string& directory, std::string_view name) {
  return TemporaryDirectory::New(bigFiles(directory), "container_images_" + std::string(name));
}
