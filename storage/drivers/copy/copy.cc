// Copying a tree is a dozen system calls for every file and little else, so it is spread over the pool: the
// calling thread makes the directories, and one job fills each. That job is the last to touch its directory,
// and gives it its mode and times at the end.
#include "storage/drivers/copy/copy.h"

#include <dirent.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <map>
#include <memory>
#include <mutex>

#include "base/file.h"
#include "storage/directory/directory.h"
#include "storage/idtools/idtools.h"
#include "storage/system/system.h"
#include "storage/unshare/unshare.h"

namespace storage::drivers::copy {

// ---- Content ----

namespace {

bool clone(int source, int destination, FastPaths& fast) {
  if (ioctl(destination, FICLONE, source) == 0) return true;
  if (errno == EXDEV) fast.Range = false;
  fast.Clone = false;
  return false;
}

// False when the rest is for somebody else to copy.
Result<bool> copyRange(int source, int destination, int64_t size, FastPaths& fast) {
  while (size > 0) {
    const ssize_t copied =
        TEMP_FAILURE_RETRY(copy_file_range(source, nullptr, destination, nullptr, size, 0));
    if (copied < 0 && errno != EXDEV && errno != ENOSYS) return MakeSystemError(errno, "copy_file_range");
    if (copied < 0) fast.Range = false;
    if (copied <= 0) return false;
    size -= copied;
  }
  return true;
}

Status copyThroughBuffer(int source, int destination) {
  const auto buffer = std::make_unique_for_overwrite<char[]>(kBufferSize);
  while (true) {
    const ssize_t size = TEMP_FAILURE_RETRY(read(source, buffer.get(), kBufferSize));
    if (size < 0) return MakeSystemError(errno, "read");
    if (size == 0) return {};
    TRY(WriteAll(destination, std::string_view(buffer.get(), size)));
  }
}

}  // namespace

Status CopyRegularToFile(int source, int destination, int64_t size, FastPaths& fast) {
  if (fast.Clone && clone(source, destination, fast)) return {};
  if (fast.Range && TRY(copyRange(source, destination, size, fast))) return {};
  return copyThroughBuffer(source, destination);
}

Status CopyRegularToFile(const std::string& source, int destination, int64_t size, FastPaths& fast) {
  const Fd file = TRY(Open(source, O_RDONLY));
  return CopyRegularToFile(file.Get(), destination, size, fast);
}

// ---- Trees ----

namespace {

// One side of a copy: an open file or directory, or else a name in an open directory.
struct Node {
  int fd;
  std::string name;  // empty when `fd` is the node itself

  int Flags() const { return name.empty() ? AT_EMPTY_PATH : AT_SYMLINK_NOFOLLOW; }
  std::string Path() const { return system::EntryPath(fd, name); }
};

Status check(int returned, const char* operation) {
  return returned < 0 ? MakeSystemError(errno, operation) : Status();
}

// Without its access list a file would give its group all that the list's mask allows. A default list stays
// behind: the next layer's files would inherit it, which they do on no other driver.
bool isCopied(const std::string& attribute) {
  return attribute == "security.capability" || attribute == "system.posix_acl_access" ||
         attribute.starts_with("user.") || (attribute == "trusted.overlay.opaque" && !unshare::IsRootless());
}

Status doCopyXattrs(const Node& from, const Node& to) {
  const bool open = from.name.empty();
  const auto names = open ? system::Flistxattr(from.fd) : system::Llistxattr(from.Path());
  if (!names) return names.error().Errno() == EOPNOTSUPP ? Status() : names.error();
  for (const std::string& name : *names) {
    if (!isCopied(name)) continue;
    const auto value = open ? system::Fgetxattr(from.fd, name) : system::Lgetxattr(from.Path(), name);
    if (!value && value.error().Errno() != EOPNOTSUPP) return value.error();
    if (!value || !*value) continue;
    TRY(open ? system::Fsetxattr(to.fd, name, **value) : system::Lsetxattr(to.Path(), name, **value));
  }
  return {};
}

Status setTimes(const Node& to, const struct stat& info) {
  timespec times[2] = {info.st_atim, info.st_mtim};
  if (!S_ISDIR(info.st_mode) && !S_ISLNK(info.st_mode)) {
    system::ToTimespecs(Time::FromUnix(info.st_atim.tv_sec, info.st_atim.tv_nsec),
                        Time::FromUnix(info.st_mtim.tv_sec, info.st_mtim.tv_nsec), times);
  }
  return check(
      to.name.empty() ? futimens(to.fd, times) : utimensat(to.fd, to.name.c_str(), times, to.Flags()),
      "chtimes");
}

// The path may be longer than the kernel takes at once: a layer's longest name lies below the store's own.
Status linkTo(std::string path, int directory, const std::string& name) {
  Fd way;
  const auto start = [&] { return way ? way.Get() : AT_FDCWD; };
  while (path.size() >= PATH_MAX) {
    const size_t slash = path.rfind('/', PATH_MAX - 1);
    way = TRY(OpenAt(start(), path.substr(0, slash), O_PATH | O_DIRECTORY));
    path.erase(0, slash + 1);
  }
  return check(linkat(start(), path.c_str(), directory, name.c_str(), 0), "link");
}

class TreeCopy {
 public:
  TreeCopy(std::string destination, bool copy_xattrs)
      : destination_(std::move(destination)), copy_xattrs_(copy_xattrs) {}

  Status Run(const std::string& source) {
    return directory::WalkInParallel(source, [this](const directory::Entry& entry) { return plan(entry); });
  }

 private:
  struct Target {
    Fd fd;
    std::string path;
  };

  Result<directory::Job> plan(const directory::Entry& from) {
    const struct stat info = TRY(from.Lstat());
    if (!S_ISDIR(info.st_mode)) return MakeSystemError(ENOTDIR, "copy", from.path);
    ancestors_.resize(from.depth);
    const bool root = ancestors_.empty();
    const int parent = root ? AT_FDCWD : ancestors_.back()->fd.Get();
    const std::string& name = root ? destination_ : from.name;
    const std::string path = root ? destination_ : ancestors_.back()->path + "/" + name;

    if (mkdirat(parent, name.c_str(), 0700) != 0 && errno != EEXIST)
      return MakeSystemError(errno, "mkdir", path);
    Fd fd = TRY(OpenAt(parent, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW));
    const auto to = ancestors_.emplace_back(std::make_shared<const Target>(Target{std::move(fd), path}));
    return directory::Job([this, to, info](const directory::Listing& from) { return fill(from, *to, info); });
  }

  Status fill(const directory::Listing& from, const Target& to, const struct stat& info) {
    for (const DirectoryEntry& entry : from.entries) {
      if (entry.type == DT_DIR) continue;
      TRY(entry.type == DT_REG ? copyRegular(from, to, entry.name) : copySpecial(from, to, entry.name),
          "copying {}", from.Path(entry.name));
    }
    TRY(copyMetadata({from.fd.Get()}, {to.fd.Get()}, to.path, info), "copying {}", from.path);
    return {};
  }

  Status copyRegular(const directory::Listing& from, const Target& to, const std::string& name) {
    const Fd source = TRY(OpenAt(from.fd.Get(), name, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY));
    struct stat info;
    TRY(check(fstat(source.Get(), &info), "fstat"));
    if (!S_ISREG(info.st_mode)) return Errorf("it was replaced while it was read");
    Fd copy = TRY(createOrLink(to, name, info));
    if (!copy) return {};
    TRY(CopyRegularToFile(source.Get(), copy.Get(), info.st_size, fast_));
    TRY(copyMetadata({source.Get()}, {copy.Get()}, to.path + "/" + name, info));
    return copy.Close();
  }

  // The new empty file; none when the name became a link to the copy of another name, complete or not.
  Result<Fd> createOrLink(const Target& to, const std::string& name, const struct stat& info) {
    const auto create = [&] {
      return OpenAt(to.fd.Get(), name, O_WRONLY | O_CREAT | O_EXCL, info.st_mode & 0777);
    };
    if (info.st_nlink <= 1) return create();
    const std::lock_guard lock(mutex_);
    const auto [first, is_first] = linked_.try_emplace({info.st_dev, info.st_ino}, to.path + "/" + name);
    if (is_first) return create();
    TRY(linkTo(first->second, to.fd.Get(), name));
    return Fd();
  }

  Status copySpecial(const directory::Listing& from, const Target& to, const std::string& name) {
    const struct stat info = TRY(from.Lstat(name));
    if (S_ISREG(info.st_mode) || S_ISDIR(info.st_mode)) return Errorf("it was replaced while it was read");
    if ((S_ISCHR(info.st_mode) || S_ISBLK(info.st_mode)) && unshare::IsRootless()) return {};
    if (S_ISLNK(info.st_mode)) {
      char target[PATH_MAX + 1] = {};
      TRY(check(readlinkat(from.fd.Get(), name.c_str(), target, PATH_MAX), "readlink"));
      TRY(check(symlinkat(target, to.fd.Get(), name.c_str()), "symlink"));
    } else {
      TRY(check(mknodat(to.fd.Get(), name.c_str(), info.st_mode, info.st_rdev), "mknod"));
    }
    return copyMetadata({from.fd.Get(), name}, {to.fd.Get(), name}, to.path + "/" + name, info);
  }

  // In this order: a new owner clears capabilities and set-ID bits.
  Status copyMetadata(const Node& from, const Node& to, const std::string& path,
                      const struct stat& info) const {
    struct stat now;
    TRY(check(fstatat(to.fd, to.name.c_str(), &now, to.Flags()), "lstat"));
    const bool other_owner = now.st_uid != info.st_uid || now.st_gid != info.st_gid;
    if (other_owner && fchownat(to.fd, to.name.c_str(), info.st_uid, info.st_gid, to.Flags()) != 0) {
      return idtools::checkChownErr(MakeSystemError(errno, "lchown", path), path, info.st_uid, info.st_gid);
    }
    if (copy_xattrs_) TRY(doCopyXattrs(from, to));
    if (!S_ISLNK(info.st_mode) && (other_owner || now.st_mode != info.st_mode)) {
      const mode_t mode = info.st_mode & 07777;
      TRY(check(to.name.empty() ? fchmod(to.fd, mode) : fchmodat(to.fd, to.name.c_str(), mode, 0), "chmod"));
    }
    return setTimes(to, info);
  }

  const std::string destination_;
  const bool copy_xattrs_;
  std::vector<std::shared_ptr<const Target>> ancestors_;  // of the directory that is planned
  FastPaths fast_;
  std::mutex mutex_;
  std::map<std::pair<dev_t, ino_t>, std::string> linked_;  // a file with several names -> its first copy
};

}  // namespace

Status DirCopy(const std::string& source, const std::string& destination, bool copy_xattrs) {
  return TreeCopy(destination, copy_xattrs).Run(source);
}

}  // namespace storage::drivers::copy
