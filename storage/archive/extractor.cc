#include "storage/archive/extractor.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/vfs.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <limits>

#include "base/limits.h"
#include "base/log.h"
#include "base/path.h"
#include "base/text.h"
#include "storage/archive/archive.h"
#include "storage/system/system.h"

namespace storage::archive {

// ---- Whiteouts ----

Result<std::string> DeletedName(const std::string& marker) {
  const std::string name = path::Base(marker).substr(kWhiteoutPrefix.size());
  if (name.empty() || name == "." || name == "..") {
    return Error::Of(BreakoutError{fmt::format("invalid whiteout {}", Quote(marker))});
  }
  return name;
}

Result<bool> ConvertReadWithHandler(const tar::Header& header, const std::string& path,
                                    TarWhiteoutHandler& handler) {
  const std::string directory = path::Dir(path), name = path::Base(path);
  if (name == kWhiteoutOpaqueDir) {
    TRY(handler.Setxattr(directory, GetOverlayXattrName("opaque"), "y"));
    return false;
  }
  if (!name.starts_with(kWhiteoutPrefix)) return true;
  const std::string deleted = path::Join(directory, TRY(DeletedName(path)));
  const Status made = handler.Mknod(deleted, S_IFCHR, 0);
  if (!made && made.error().Errno() == ENOTDIR) return false;  // there is nothing that it could delete
  if (!made && made.error().Errno() == EEXIST) return false;   // the layer's own entry hides it
  if (!made) return made.error();
  TRY(handler.Chown(deleted, header.Uid, header.Gid));
  return false;
}

size_t WeightOf(const tar::Header& header) {
  size_t weight = header.Name.size() + header.Linkname.size() + header.Uname.size() + header.Gname.size();
  for (const auto& [key, value] : header.PaxRecords) weight += key.size() + value.size() + 128;
  return weight;
}

bool LeadsNowhere(const Error& error) {
  const int number = error.Errno();
  return number == ENOENT || number == ENOTDIR || number == ELOOP;
}

// ---- What an entry's header is applied to ----

namespace {

// Exclusively, so that most files take no look at what is there. The set-ID bits come with the owner.
constexpr int kNewFile = O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC;
// Of a file whose content may wait in memory.
constexpr int64_t kSmallFile = 512 << 10;

// As it is, also before 1970; one that is not set leaves the file's as it is.
timespec timeToTimespec(const Time& time) {
  if (time.IsZero()) return {.tv_sec = 0, .tv_nsec = UTIME_OMIT};
  return {.tv_sec = time.Unix(), .tv_nsec = time.Nanoseconds()};
}

Status checkOwner(const Extractor::Settings& settings, const tar::Header& header) {
  if (!settings.change_owner && !settings.force_mask) return {};
  // Cut to 32 bits they would be others: 2^32 is root.
  constexpr int64_t kEnd = std::numeric_limits<uint32_t>::max();
  if (header.Uid >= 0 && header.Uid < kEnd && header.Gid >= 0 && header.Gid < kEnd) return {};
  return Errorf("the owner {}:{} of {} is out of range", header.Uid, header.Gid, Quote(header.Name));
}

}  // namespace

// A file through its descriptor; everything else by its name in an open directory, since opening a device or
// a FIFO has effects of its own.
struct Extractor::Target {
  int fd = -1;
  int directory = -1;
  const char* name = nullptr;
  bool has_proc = true;
  struct stat info {};

  Status Look(const std::string& shown) {
    if ((fd >= 0 ? fstat(fd, &info) : fstatat(directory, name, &info, AT_SYMLINK_NOFOLLOW)) == 0) return {};
    return MakeSystemError(errno, "lstat", shown);
  }
  bool Chown(uid_t uid, gid_t gid) const {
    return (fd >= 0 ? fchown(fd, uid, gid) : fchownat(directory, name, uid, gid, AT_SYMLINK_NOFOLLOW)) == 0;
  }
  // Not for symbolic links.
  bool Chmod(mode_t mode) const {
    return (fd >= 0 ? fchmod(fd, mode) : fchmodat(directory, name, mode, 0)) == 0;
  }
  bool SetTimes(const timespec (&times)[2]) const {
    return (fd >= 0 ? futimens(fd, times) : utimensat(directory, name, times, AT_SYMLINK_NOFOLLOW)) == 0;
  }
  // Attributes have no calls that take a directory. Without /proc this is a helper in a changed root, whose
  // working directory nobody else uses.
  std::string Path() const {
    if (has_proc) return system::EntryPath(directory, name);
    return fchdir(directory) == 0 ? "./" + std::string(name) : "";
  }
  bool Setxattr(const std::string& attribute, std::string_view value) const {
    if (setxattr(attribute, value)) return true;
    if (errno != EACCES) return false;
    // Even its owner must be allowed to write the file.
    Target now = *this;
    if (!now.Look("") || S_ISLNK(now.info.st_mode) || !Chmod((now.info.st_mode & 07777) | S_IWUSR)) {
      errno = EACCES;
      return false;
    }
    const bool set = setxattr(attribute, value);
    return Chmod(now.info.st_mode & 07777) && set;
  }
  bool setxattr(const std::string& attribute, std::string_view value) const {
    if (fd >= 0) return fsetxattr(fd, attribute.c_str(), value.data(), value.size(), 0) == 0;
    return lsetxattr(Path().c_str(), attribute.c_str(), value.data(), value.size(), 0) == 0;
  }
};

// ---- Places ----

Extractor::Extractor(Fd root, std::string destination, const Settings& settings)
    : root_(std::move(root)),
      destination_(std::move(destination)),
      settings_(settings),
      buffer_(1 << 20, '\0'),
      whiteouts_(*this) {
  struct statfs info;
  has_proc_ = statfs("/proc/self/fd", &info) == 0 && info.f_type == PROC_SUPER_MAGIC;
}

Result<std::unique_ptr<Extractor>> Extractor::New(const std::string& destination, const Settings& settings) {
  Fd root = TRY(Open(destination, O_PATH | O_DIRECTORY));
  return std::unique_ptr<Extractor>(new Extractor(std::move(root), path::Clean(destination), settings));
}

Result<std::string> Extractor::CleanName(const std::string& name) const {
  if (name.find('\0') != name.npos)
    return Error::Of(BreakoutError{fmt::format("invalid name {}", Quote(name))});
  std::string clean = path::Clean(name);
  if (clean == ".." || clean.starts_with("../")) {
    return Error::Of(BreakoutError{fmt::format("{} is outside of {}", Quote(clean), Quote(destination_))});
  }
  if (clean.starts_with('/')) clean.erase(0, 1);
  return clean.empty() ? "." : clean;
}

std::string Extractor::fullName(const std::string& name) const { return path::Join(destination_, name); }

Result<Extractor::Place> Extractor::Enter(const std::string& name, bool replace_whiteouts) {
  const std::string parent = path::Dir(name);
  if (!parent_.fd || parent_.name != parent) {
    parent_.fd = std::make_shared<const Fd>(TRY(openOrCreate(parent, replace_whiteouts)));
    parent_.name = parent;
    struct stat info;
    if (fstat(parent_.fd->Get(), &info) != 0) return MakeSystemError(errno, "fstat", fullName(parent));
    parent_.device = info.st_dev;
    parent_.inode = info.st_ino;
  }
  return Place{parent_.fd->Get(), parent_.device, parent_.inode, path::Base(name)};
}

// Opens a directory, and creates it with its parents when the archive has no entry for it.
Result<Fd> Extractor::openOrCreate(const std::string& name, bool replace_whiteouts) {
  Result<Fd> found = OpenInRoot(root_.Get(), name, O_PATH | O_DIRECTORY);
  if (found || name == ".") return found;
  if (!backlog_.Empty()) {  // one of its files may be on the way
    TRY(Settle());
    return openOrCreate(name, replace_whiteouts);
  }
  const int number = found.error().Errno();
  if (number != ENOENT && !(number == ENOTDIR && settings_.overlay && replace_whiteouts)) return found;

  const Fd parent = TRY(openOrCreate(path::Dir(name), replace_whiteouts));
  struct stat info;
  if (fstat(parent.Get(), &info) != 0) return MakeSystemError(errno, "fstat", fullName(path::Dir(name)));
  const Place place{parent.Get(), info.st_dev, info.st_ino, path::Base(name)};
  TRY(claim(place));
  const bool exists = fstatat(place.directory, place.name.c_str(), &info, AT_SYMLINK_NOFOLLOW) == 0;
  // Only a whiteout gives way to a directory that nobody asked for by name.
  if (exists && !(settings_.overlay && replace_whiteouts && S_ISCHR(info.st_mode) && isWhiteOut(info))) {
    return found;
  }
  TRY(createDirectory(place, name, 0755));
  Target target{.directory = place.directory, .name = place.name.c_str(), .has_proc = has_proc_};
  TRY(target.Look(fullName(name)));
  new_directories_.emplace(target.info.st_dev, target.info.st_ino);
  if (settings_.change_owner) TRY(changeOwner(target, settings_.root.UID, settings_.root.GID, name));
  // Whatever the umask is; a set-group-ID bit is inherited.
  if ((target.info.st_mode & 0777) != 0755 && !target.Chmod(0755 | (target.info.st_mode & S_ISGID))) {
    return MakeSystemError(errno, "chmod", fullName(name));
  }
  return OpenInRoot(root_.Get(), name, O_PATH | O_DIRECTORY);
}

// Comes before anything is put in a place. Returns whether that is sure to be empty.
Result<bool> Extractor::claim(const Place& place) {
  // On some file systems "a" is the place of "A".
  const size_t hash =
      std::hash<std::string>()(fmt::format("{}:{}/{}", place.device, place.inode, ToLower(place.name)));
  if (claimed_.insert(hash).second) return new_directories_.contains({place.device, place.inode});
  TRY(Settle());
  return false;
}

// How many levels an open directory lies below the destination. Its name does not tell: a link on the way may
// stand for thousands.
Result<int> Extractor::depthOf(int directory) {
  const auto identify = [this](int fd) -> Result<Identity> {
    struct stat info;
    if (fstat(fd, &info) != 0) return MakeSystemError(errno, "fstat", destination_);
    return Identity(info.st_dev, info.st_ino);
  };
  if (depths_.empty()) depths_.emplace(TRY(identify(root_.Get())), 0);
  const Identity start = TRY(identify(directory));
  Identity here = start;
  Fd above;
  for (int steps = 0; steps <= limits::kTreeDepth; ++steps) {
    if (const auto known = depths_.find(here); known != depths_.end()) {
      return depths_[start] = known->second + steps;
    }
    above = TRY(OpenAt(above ? above.Get() : directory, "..", O_PATH | O_DIRECTORY));
    here = TRY(identify(above.Get()));
  }
  return limits::kTreeDepth;  // at least
}

Status Extractor::Remove(const std::string& name) {
  const Result<Fd> parent = OpenInRoot(root_.Get(), path::Dir(name), O_PATH | O_DIRECTORY);
  if (!parent) {
    const int number = parent.error().Errno();
    return number == ENOENT || number == ENOTDIR ? Status() : parent.error();
  }
  return RemoveAt(parent->Get(), path::Base(name), fullName(path::Dir(name)));
}

Status Extractor::RemoveAt(int directory, const std::string& entry, const std::string& path) {
  TRY(Settle());
  parent_.name = "/";  // the directory of the last entry may go as well, or the way to it
  depths_.clear();
  return RemoveAllAt(directory, entry, path);
}

// Removes what stands in the way of a new entry. A directory makes room for none when one is wanted.
Status Extractor::makeRoom(const Place& place, const std::string& name, bool for_directory, bool* whiteout) {
  struct stat info;
  if (fstatat(place.directory, place.name.c_str(), &info, AT_SYMLINK_NOFOLLOW) != 0) {
    return errno == ENOENT ? Status() : MakeSystemError(errno, "lstat", fullName(name));
  }
  const bool is_directory = S_ISDIR(info.st_mode);
  if (settings_.no_overwrite_dir_non_dir && is_directory != for_directory) {
    const char *there = is_directory ? "directory" : "non-directory",
               *wanted = is_directory ? "non-directory" : "directory";
    return Error::Of(OverwriteError{fmt::format("cannot overwrite {} {} with {} {}", there,
                                                Quote(fullName(name)), wanted, Quote(destination_))});
  }
  if (is_directory && for_directory) return {};
  if (whiteout) *whiteout = S_ISCHR(info.st_mode) && isWhiteOut(info);
  const std::string parent = fullName(path::Dir(name));
  if (is_directory || S_ISLNK(info.st_mode)) return RemoveAt(place.directory, place.name, parent);
  return RemoveAllAt(place.directory, place.name, parent);  // no way leads through a file
}

// ---- Creating ----

Status Extractor::copy(Reader& content, int fd, const std::string& name) {
  while (const size_t n = TRY(content.Read(buffer_))) {
    const Status written = WriteAll(fd, std::string_view(buffer_).substr(0, n));
    if (!written) return MakeSystemError(written.error().Errno(), "write", fullName(name));
  }
  return {};
}

Result<Fd> Extractor::createFile(const Place& place, const std::string& name, mode_t mode) {
  Fd fd(openat(place.directory, place.name.c_str(), kNewFile, mode & 0777));
  if (!fd && errno == EEXIST) {
    TRY(makeRoom(place, name, false));
    fd = Fd(openat(place.directory, place.name.c_str(), kNewFile, mode & 0777));
  }
  if (!fd) return MakeSystemError(errno, "open", fullName(name));
  return fd;
}

Status Extractor::finishFile(Fd file, const tar::Header& header, const std::string& name) {
  TRY(applyHeader({.fd = file.Get()}, header, name));
  const Status closed = file.Close();
  return closed ? closed : MakeSystemError(closed.error().Errno(), "close", fullName(name));
}

Status Extractor::putOff(const Place& place, const std::string& name, const tar::Header& header, mode_t mode,
                         Reader& content) {
  std::string bytes(static_cast<size_t>(header.Size), '\0');
  TRY(ReadFull(content, bytes));
  // A directory that stays open for the backlog weighs so much that there are never many.
  size_t weight = parent_.fd.use_count() == 1 ? Backlog::kBatchWeight / 16 : 4096;
  weight += bytes.size() + name.size() + WeightOf(header);
  return backlog_.Add(
      weight, [=, this, directory = parent_.fd, entry = place.name, bytes = std::move(bytes)]() -> Status {
        Fd file(openat(directory->Get(), entry.c_str(), kNewFile, mode & 0777));
        if (!file) return MakeSystemError(errno, "open", fullName(name));
        const Status written = WriteAll(file.Get(), bytes);
        if (!written) return MakeSystemError(written.error().Errno(), "write", fullName(name));
        return finishFile(std::move(file), header, name);
      });
}

Status Extractor::createLink(const Place& place, const std::string& name, const tar::Header& header) {
  const std::string path = fullName(name);
  if (header.Typeflag == tar::kSymlink) {
    // The text stays as it is, and it is harmless while all that resolves it stays in the destination; what
    // leads out of it all the same is no layer.
    if (!path::IsBelow(path::Join(path::Dir(path), header.Linkname), destination_)) {
      return Error::Of(
          BreakoutError{fmt::format("invalid symlink {} -> {}", Quote(path), Quote(header.Linkname))});
    }
    TRY(makeRoom(place, name, false));
    if (symlinkat(header.Linkname.c_str(), place.directory, place.name.c_str()) == 0) return {};
    return MakeSystemError(errno, "symlink", path);
  }
  TRY(Settle());
  const std::string target = path::Join(destination_, header.Linkname);
  if (!path::IsBelow(target, destination_)) {
    return Error::Of(
        BreakoutError{fmt::format("invalid hardlink {} -> {}", Quote(target), Quote(header.Linkname))});
  }
  const std::string relative = TRY(path::Relative(destination_, target));
  const Fd source = TRY(OpenInRoot(root_.Get(), path::Dir(relative), O_PATH | O_DIRECTORY));
  const std::string source_name = path::Base(relative);
  // A name linked to itself would be removed to make room for it.
  struct stat from, to;
  if (fstatat(source.Get(), source_name.c_str(), &from, AT_SYMLINK_NOFOLLOW) == 0 &&
      fstatat(place.directory, place.name.c_str(), &to, AT_SYMLINK_NOFOLLOW) == 0 &&
      from.st_dev == to.st_dev && from.st_ino == to.st_ino) {
    return {};
  }
  TRY(makeRoom(place, name, false));
  if (linkat(source.Get(), source_name.c_str(), place.directory, place.name.c_str(), 0) == 0) return {};
  return MakeSystemError(errno, "link", target + " " + path);
}

// Returns whether it is a new one.
Result<bool> Extractor::createDirectory(const Place& place, const std::string& name, mode_t mode) {
  if (TRY(depthOf(place.directory)) >= limits::kTreeDepth)
    return Errorf("{}: {}", Wrap(ErrTooDeep), Quote(name));
  mode = (mode & 0777) | S_IRWXU;
  if (mkdirat(place.directory, place.name.c_str(), mode) == 0) return true;
  if (errno != EEXIST) return MakeSystemError(errno, "mkdir", fullName(name));
  bool whiteout = false;
  TRY(makeRoom(place, name, true, &whiteout));
  if (mkdirat(place.directory, place.name.c_str(), mode) != 0) {
    if (errno == EEXIST) return false;
    return MakeSystemError(errno, "mkdir", fullName(name));
  }
  if (!settings_.overlay || !whiteout) return true;
  // Without the whiteout, what it deleted would show through the new directory.
  const Target target{.directory = place.directory, .name = place.name.c_str(), .has_proc = has_proc_};
  if (target.Setxattr(GetOverlayXattrName("opaque"), "y")) return true;
  return MakeSystemError(errno, "lsetxattr", fullName(name));
}

Status Extractor::Create(const std::string& name, const tar::Header& header, Reader& content) {
  const char type = header.Typeflag;
  if (type < tar::kRegular || type > tar::kFifo) {
    return Errorf("unhandled tar header type {}", static_cast<int>(static_cast<unsigned char>(type)));
  }
  if (name == "." && type != tar::kDirectory) {
    return Error::Of(
        BreakoutError{fmt::format("{} would replace {}", Quote(header.Name), Quote(destination_))});
  }
  TRY(checkOwner(settings_, header));
  const mode_t mode = settings_.force_mask.value_or(static_cast<mode_t>(header.Mode & 07777));
  const Place place = TRY(Enter(name));
  Target target{.directory = place.directory, .name = place.name.c_str(), .has_proc = has_proc_};
  const bool empty = TRY(claim(place));
  switch (type) {
    case tar::kRegular: {
      if (empty && header.Size <= kSmallFile) return putOff(place, name, header, mode, content);
      Fd file = TRY(createFile(place, name, mode));
      TRY(copy(content, file.Get(), name));
      return finishFile(std::move(file), header, name);
    }
    case tar::kHardLink:
    case tar::kSymlink:
      TRY(createLink(place, name, header));
      break;
    case tar::kDirectory: {
      const bool is_new = TRY(createDirectory(place, name, mode));
      if (!is_new && settings_.replace_attributes) TRY(dropAttributes(target, header, name));
      TRY(target.Look(fullName(name)));
      const Identity identity(target.info.st_dev, target.info.st_ino);
      if (is_new) new_directories_.insert(identity);
      const int depth = name == "." ? 0 : TRY(depthOf(place.directory)) + 1;
      Unfinished& directory = directories_[identity];
      TRY(directory_names_.Take(std::ssize(name) - std::ssize(directory.name)));
      directory = {.name = name,
                   .depth = depth,
                   .entry = ++directory_entries_,
                   .owner_rights = mode & S_IRWXU,
                   .accessed = header.AccessTime,
                   .modified = header.ModTime};
      break;
    }
    default: {
      TRY(makeRoom(place, name, false));
      if (!settings_.devices && type != tar::kFifo) return {};
      if (settings_.in_user_ns && type != tar::kFifo) {
        LogDebug("Tar: Can't create device {} while running in user namespace", fullName(name));
        return {};
      }
      const mode_t kind = type == tar::kFifo ? S_IFIFO : type == tar::kCharDevice ? S_IFCHR : S_IFBLK;
      if (mknodat(place.directory, place.name.c_str(), kind | (header.Mode & 0777),
                  system::Mkdev(header.Devmajor, header.Devminor)) != 0) {
        return MakeSystemError(errno, "mknod", fullName(name));
      }
    }
  }
  return applyHeader(target, header, name);
}

Status Extractor::ApplyHeader(int file, const tar::Header& header, const std::string& name) {
  TRY(checkOwner(settings_, header));
  return applyHeader({.fd = file}, header, name);
}

Status Extractor::changeOwner(const Target& target, int64_t uid, int64_t gid, const std::string& name) {
  if (target.info.st_uid == uid && target.info.st_gid == gid) return {};
  if (target.Chown(static_cast<uid_t>(uid), static_cast<gid_t>(gid))) return {};
  const std::string path = fullName(name);
  const Error refused = idtools::checkChownErr(MakeSystemError(errno, "lchown", path), path, uid, gid);
  if (!settings_.ignore_chown_errors) return refused;
  fmt::print(stderr, "Chown error detected. Ignoring due to ignoreChownErrors flag: {}\n", refused.Message());
  return {};
}

// The order matters: changing the owner clears set-ID bits and capabilities, and the attributes of the
// archive may replace the one with the real owner and mode.
Status Extractor::applyHeader(const Target& created, const tar::Header& header, const std::string& name) {
  const std::string path = fullName(name);
  Target target = created;
  TRY(target.Look(path));
  // A hard link may lead to a symbolic link.
  const bool is_link = S_ISLNK(target.info.st_mode);
  const bool is_directory = S_ISDIR(target.info.st_mode);
  // The kernel keeps users' attributes from all other kinds.
  if (settings_.force_mask && (is_directory || S_ISREG(target.info.st_mode))) {
    const std::string real =
        idtools::FormatVantorOverrideXattr(header.Uid, header.Gid, static_cast<mode_t>(header.Mode));
    if (!target.Setxattr(idtools::kOverrideXattr, real)) return MakeSystemError(errno, "lsetxattr", path);
  }
  if (settings_.change_owner) TRY(changeOwner(target, header.Uid, header.Gid, name));
  if (!is_link) {
    mode_t mode = settings_.force_mask.value_or(static_cast<mode_t>(header.Mode & 07777));
    if (!settings_.set_id_bits) mode &= ~static_cast<mode_t>(S_ISUID | S_ISGID);
    if (is_directory) mode |= S_IRWXU;  // until Finish
    // A changed owner may have cleared bits that the status still shows.
    const bool differs = (target.info.st_mode & 07777) != mode || mode & (S_ISUID | S_ISGID);
    if (differs && !target.Chmod(mode)) return MakeSystemError(errno, "chmod", path);
  }
  if (header.Typeflag != tar::kHardLink || !is_link) {
    const Time accessed = std::max(header.AccessTime, header.ModTime);
    timespec times[2] = {timeToTimespec(accessed), timeToTimespec(header.ModTime)};
    if (!is_link) system::ToTimespecs(accessed, header.ModTime, times);
    if (!target.SetTimes(times)) return MakeSystemError(errno, "chtimes", path);
  }
  return applyAttributes(target, header, name);
}

Status Extractor::applyAttributes(const Target& target, const tar::Header& header, const std::string& name) {
  constexpr size_t kMostShown = 5;  // each has the whole path, and an archive any number of attributes
  std::vector<std::string> ignored;
  const auto end = header.PaxRecords.end();
  for (auto record = header.PaxRecords.lower_bound(std::string(tar::kXattrPrefix));
       record != end && record->first.starts_with(tar::kXattrPrefix); ++record) {
    const std::string attribute = record->first.substr(tar::kXattrPrefix.size());
    if (attribute.find('\0') != attribute.npos) {
      return Errorf("invalid attribute {} of {}", Quote(attribute), Quote(header.Name));
    }
    if (attribute == "security.selinux" || target.Setxattr(attribute, record->second)) continue;
    const Error refused = MakeSystemError(errno, "lsetxattr", fullName(name));
    const int number = refused.Errno();
    if (number != EOPNOTSUPP && !(number == EPERM && settings_.in_user_ns)) return refused;
    if (ignored.size() < kMostShown) ignored.push_back(refused.Message());
  }
  if (!ignored.empty()) {
    logging::Write(logging::Level::kWarning,
                   "ignored xattrs in archive: underlying filesystem doesn't support them",
                   {{"errors", Plain(ignored)}});
  }
  return {};
}

// Removes what a directory that stays has of users' attributes and of an access list, and the entry has not.
Status Extractor::dropAttributes(const Target& target, const tar::Header& header, const std::string& name) {
  const std::string path = target.Path();
  const auto present = system::Llistxattr(path);
  if (!present) return {};  // not supported
  for (const std::string& attribute : *present) {
    const bool users = attribute.starts_with("user.") && !attribute.starts_with("user.overlay.");
    if (!users && attribute != "system.posix_acl_access") continue;
    if (header.PaxRecords.contains(std::string(tar::kXattrPrefix) + attribute)) continue;
    if (lremovexattr(path.c_str(), attribute.c_str()) != 0 && errno != ENODATA) {
      return MakeSystemError(errno, "lremovexattr", fullName(name));
    }
  }
  return {};
}

Status Extractor::Finish() {
  TRY(Settle());
  // Deepest first: a directory may close the way to those below it. Of two that stood in one place, the later
  // is there now.
  std::vector<const decltype(directories_)::value_type*> in_order;
  for (const auto& directory : directories_) in_order.push_back(&directory);
  std::ranges::sort(in_order, {}, [](const auto* directory) {
    return std::pair(-directory->second.depth, directory->second.entry);
  });
  // One that is gone by now may have left its name to a link, and that may lead to a directory closed here.
  const auto isGone = [](const Error& error) { return LeadsNowhere(error) || error.Errno() == EACCES; };
  for (const auto* known : in_order) {
    const auto& [identity, directory] = *known;
    const Result<Fd> parent = OpenInRoot(root_.Get(), path::Dir(directory.name), O_PATH | O_DIRECTORY);
    if (!parent && isGone(parent.error())) continue;
    if (!parent) return parent.error();
    const std::string name = path::Base(directory.name);
    struct stat info;
    if (fstatat(parent->Get(), name.c_str(), &info, AT_SYMLINK_NOFOLLOW) != 0) {
      const Error failed = MakeSystemError(errno, "lstat", fullName(directory.name));
      if (isGone(failed)) continue;
      return failed;
    }
    if (!S_ISDIR(info.st_mode)) continue;
    timespec times[2];
    system::ToTimespecs(directory.accessed, directory.modified, times);
    if (utimensat(parent->Get(), name.c_str(), times, AT_SYMLINK_NOFOLLOW) != 0) {
      return MakeSystemError(errno, "chtimes", fullName(directory.name));
    }
    const mode_t present = info.st_mode & 07777, mode = (present & ~S_IRWXU) | directory.owner_rights;
    if (info.st_ino == identity.second && mode != present &&
        fchmodat(parent->Get(), name.c_str(), mode, 0) != 0) {
      return MakeSystemError(errno, "chmod", fullName(directory.name));
    }
  }
  return {};
}

// ---- Whiteouts of the overlay file system ----

Status Extractor::Handler::Setxattr(const std::string& path, const std::string& name,
                                    std::string_view value) {
  const Place place = TRY(extractor_.Enter(path + "/."));
  const Target target{.directory = place.directory, .name = ".", .has_proc = extractor_.has_proc_};
  if (target.Setxattr(name, value)) return {};
  return MakeSystemError(errno, "lsetxattr", extractor_.fullName(path));
}

Status Extractor::Handler::Mknod(const std::string& path, uint32_t mode, uint32_t device) {
  const Place place = TRY(extractor_.Enter(path, false));
  TRY(extractor_.claim(place));
  const std::string full = extractor_.fullName(path);
  if (mknodat(place.directory, place.name.c_str(), mode, device) == 0) return {};
  const Error refused = MakeSystemError(errno, "mknod", full);
  if (refused.Errno() != EEXIST) return refused;
  Target own{.directory = place.directory, .name = place.name.c_str(), .has_proc = extractor_.has_proc_};
  TRY(own.Look(full));
  if (S_ISDIR(own.info.st_mode) && !own.Setxattr(GetOverlayXattrName("opaque"), "y")) {
    return MakeSystemError(errno, "lsetxattr", full);
  }
  return refused;
}

Status Extractor::Handler::Chown(const std::string& path, int64_t uid, int64_t gid) {
  const Place place = TRY(extractor_.Enter(path));
  Target target{.directory = place.directory, .name = place.name.c_str(), .has_proc = extractor_.has_proc_};
  TRY(target.Look(extractor_.fullName(path)));
  return extractor_.changeOwner(target, uid, gid, path);
}

}  // namespace storage::archive
