// Directory trees as tar streams. Files are reached through the open directory that holds them and never
// through a link: a process that still works in the tree may swap a file for a link to one of the host's, or
// for a FIFO that nobody writes to.
#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <set>

#include "base/file.h"
#include "base/limits.h"
#include "base/log.h"
#include "base/path.h"
#include "base/text.h"
#include "storage/archive/archive.h"
#include "storage/archive/diff.h"
#include "storage/archive/lower.h"
#include "storage/fileutils/fileutils.h"
#include "storage/system/system.h"
#include "storage/unshare/unshare.h"

namespace storage::archive {

namespace {

template <class List>
std::optional<List> orNull(const List& list) {
  return list.empty() ? std::nullopt : std::optional(list);
}

// An overlay says ENOENT also of a file whose content is lost. That must not pass for one that has vanished.
Error openFailure(int number, int directory, const std::string& entry, const std::string& path,
                  const struct stat& before) {
  struct stat now;
  const bool unchanged = fstatat(directory, entry.c_str(), &now, AT_SYMLINK_NOFOLLOW) == 0 &&
                         now.st_ino == before.st_ino && now.st_ctim.tv_nsec == before.st_ctim.tv_nsec;
  if (number == ENOENT && unchanged) return Errorf("the content of {} is missing", path);
  return MakeSystemError(number, "open", path);
}

// Opens the file or directory that `info` describes, and renews `info` from what was opened. What has no
// content can be archived without reading it: where that is not allowed, the descriptor is empty.
Result<Fd> openEntry(int directory, const std::string& entry, const std::string& path, struct stat& info) {
  const mode_t type = info.st_mode & S_IFMT;
  Fd fd(openat(directory, entry.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
  if (!fd && (errno != EACCES || (S_ISREG(type) && info.st_size > 0))) {
    return openFailure(errno, directory, entry, path, info);
  }
  if (fd && fstat(fd.Get(), &info) != 0) return MakeSystemError(errno, "fstat", path);
  if ((info.st_mode & S_IFMT) != type) return Errorf("{} was replaced while it was read", path);
  return fd;
}

Result<std::string> linkTarget(int directory, const std::string& entry, const std::string& path) {
  std::string target(PATH_MAX, '\0');
  const ssize_t size = readlinkat(directory, entry.c_str(), target.data(), target.size());
  if (size < 0) return MakeSystemError(errno, "readlink", path);
  target.resize(static_cast<size_t>(size));
  return target;
}

}  // namespace

void TarOptions::EncodeJson(json::Output& out) const {
  out.BeginObject();
  out.Member("IncludeFiles", orNull(IncludeFiles));
  out.Member("ExcludePatterns", orNull(ExcludePatterns));
  out.Member("Compression", Compression);
  out.Member("NoLchown", NoLchown);
  out.Member("UIDMaps", orNull(UIDMaps));
  out.Member("GIDMaps", orNull(GIDMaps));
  out.Member("IgnoreChownErrors", IgnoreChownErrors);
  out.Member("ChownOpts", ChownOpts);
  out.Member("IncludeSourceDir", IncludeSourceDir);
  out.Member("WhiteoutFormat", WhiteoutFormat);
  out.Member("WhiteoutData", orNull(WhiteoutData));
  out.Member("NoOverwriteDirNonDir", NoOverwriteDirNonDir);
  out.Member("RebaseNames", orNull(RebaseNames));
  out.Member("InUserNS", InUserNS);
  out.Member("CopyPass", CopyPass);
  out.Member("ForceMask", ForceMask);
  out.EndObject();
}

// ---- One file ----

std::string GetOverlayXattrName(std::string_view name) {
  return std::string(unshare::IsRootless() ? "user.overlay." : "trusted.overlay.").append(name);
}

Result<FileOwner> GetFileOwner(const std::string& path) {
  struct stat info;
  if (stat(path.c_str(), &info) != 0) return MakeSystemError(errno, "stat", path);
  return FileOwner{info.st_uid, info.st_gid, info.st_mode & 07777};
}

tar::Header FileInfoHeader(const std::string& name, const struct stat& info, const std::string& link_target) {
  tar::Header header;
  header.Name = name;
  header.Mode = info.st_mode & 07777;
  header.Uid = info.st_uid;
  header.Gid = info.st_gid;
  header.ModTime = Time::FromUnix(info.st_mtim.tv_sec, static_cast<int32_t>(info.st_mtim.tv_nsec));
  switch (info.st_mode & S_IFMT) {
    case S_IFREG:
      header.Size = info.st_size;
      break;
    case S_IFDIR:
      header.Typeflag = tar::kDirectory;
      if (!name.ends_with('/')) header.Name += '/';
      break;
    case S_IFLNK:
      header.Typeflag = tar::kSymlink;
      header.Linkname = link_target;
      break;
    case S_IFIFO:
      header.Typeflag = tar::kFifo;
      break;
    default:
      header.Typeflag = S_ISCHR(info.st_mode) ? tar::kCharDevice : tar::kBlockDevice;
      header.Devmajor = system::Major(info.st_rdev);
      header.Devminor = system::Minor(info.st_rdev);
  }
  return header;
}

TarAppender::TarAppender(tar::ArchiveWriter& archive, Settings settings)
    : archive_(archive), settings_(std::move(settings)), buffer_(kBufferSize, '\0') {
  if (settings_.OverlayLayers) {
    lower_ = std::make_unique<LowerLayers>(*settings_.OverlayLayers, WhiteoutKind::kDevice);
  }
}

TarAppender::~TarAppender() = default;

// The attributes that belong into a layer: capabilities, integrity data and those of users. Those of the
// overlay file system describe this host's layers.
Status TarAppender::readAttributes(int fd, const std::string& entry, const std::string& path,
                                   tar::Header& header) const {
  const auto names = fd >= 0 ? system::Flistxattr(fd) : system::Llistxattr(entry);
  if (!names && names.error().Errno() == EOPNOTSUPP) return {};
  if (!names) return names.error();
  for (const std::string& name : *names) {
    const bool security = name == "security.capability" || name == "security.ima";
    if (!security && (!name.starts_with("user.") || name.starts_with("user.overlay."))) continue;
    const auto value = fd >= 0 ? system::Fgetxattr(fd, name) : system::Lgetxattr(entry, name);
    if (value) {
      if (*value) header.PaxRecords[std::string(tar::kXattrPrefix) + name] = **value;
    } else if (security && value.error().Errno() != EOPNOTSUPP) {
      return Errorf("failed to read {} attribute from {}: {}", Quote(name), Quote(path), Wrap(value.error()));
    } else if (!security && value.error().Errno() == E2BIG) {
      LogError("archive: Skipping xattr for file {} since value is too big: {}", path, name);
    } else if (!security) {
      return value.error();
    }
  }
  return {};
}

// The marker that says that a directory hides what lower layers have at its place, if it does hide something.
Result<std::optional<tar::Header>> TarAppender::convertOpaque(int fd, const tar::Header& header) {
  std::optional<tar::Header> marker;
  static const std::string name = GetOverlayXattrName("opaque");
  const auto value = system::Fgetxattr(fd, name);
  if (!value && value.error().Errno() != EOPNOTSUPP) return value.error();
  if (!value || *value != "y" || !TRY(lower_->Find(path::Clean(header.Name)))) return marker;
  marker.emplace();
  marker->Name = path::Join(header.Name, kWhiteoutOpaqueDir);
  marker->Mode = header.Mode & 0777;
  marker->Uid = header.Uid;
  marker->Gid = header.Gid;
  return marker;
}

Status TarAppender::AddFile(int directory, const std::string& entry, const std::string& path,
                            const std::string& name) {
  struct stat info;
  if (fstatat(directory, entry.c_str(), &info, AT_SYMLINK_NOFOLLOW) != 0) {
    return MakeSystemError(errno, "lstat", path);
  }
  if (S_ISSOCK(info.st_mode)) {
    LogInfo("archive: skipping {} since it is a socket", Quote(path));
    return {};
  }
  std::string target;
  Fd fd;
  if (S_ISLNK(info.st_mode)) target = TRY(linkTarget(directory, entry, path));
  if (S_ISREG(info.st_mode) || S_ISDIR(info.st_mode)) fd = TRY(openEntry(directory, entry, path, info));

  tar::Header header = FileInfoHeader(name, info, target);
  // The kernel allows none of the attributes on other kinds of files.
  if (S_ISREG(info.st_mode) || S_ISDIR(info.st_mode)) {
    TRY(readAttributes(fd.Get(), fd ? "" : system::EntryPath(directory, entry), path, header));
  }
  if (settings_.CopyPass) {
    header.Format = tar::Format::kPax;
  } else {
    header.ModTime = Time::FromUnix(info.st_mtim.tv_sec);  // the codec would round it up
  }

  // The kernel links its whiteouts to each other, so this comes before looking for hard links.
  const bool whiteout = lower_ && S_ISCHR(info.st_mode) && isWhiteOut(info);
  const std::pair<uint64_t, uint64_t> identity(info.st_dev, info.st_ino);
  const bool linked = !whiteout && !S_ISDIR(info.st_mode) && info.st_nlink > 1;
  if (whiteout) {
    header.Name = path::Join(path::Dir(name), std::string(kWhiteoutPrefix) + path::Base(name));
    header.Typeflag = tar::kRegular;
    header.Mode = 0;
  } else if (const auto first = seen_.find(identity); linked && first != seen_.end()) {
    header.Typeflag = tar::kHardLink;
    header.Linkname = first->second;
    header.Size = 0;
  }

  if (!path::Base(name).starts_with(kWhiteoutPrefix) && !settings_.Mappings.Empty()) {
    // The kernel makes whiteouts as the host's root, who may be nobody in the container.
    const auto owner = settings_.Mappings.ToContainer({header.Uid, header.Gid});
    if (!owner && !whiteout) return owner.error();
    header.Uid = owner ? owner->UID : 0;
    header.Gid = owner ? owner->GID : 0;
  }
  if (settings_.Owner) {
    header.Uid = settings_.Owner->UID;
    header.Gid = settings_.Owner->GID;
  }
  std::optional<tar::Header> marker;
  if (lower_ && S_ISDIR(info.st_mode) && fd) marker = TRY(convertOpaque(fd.Get(), header));

  TRY(archive_.WriteHeader(header));
  if (marker) TRY(archive_.WriteHeader(*marker));
  if (linked) seen_.try_emplace(identity, header.Name);
  if (header.Typeflag == tar::kRegular && header.Size > 0) return writeContent(fd.Get(), path);
  return {};
}

// Exactly as much as the header has announced, whatever the file does meanwhile: else the headers that follow
// would be taken for its content.
Status TarAppender::writeContent(int fd, const std::string& path) {
  std::optional<Error> failed;
  while (archive_.Left() > 0 && !failed) {
    const size_t most = std::min<uint64_t>(buffer_.size(), static_cast<uint64_t>(archive_.Left()));
    const ssize_t n = TEMP_FAILURE_RETRY(read(fd, buffer_.data(), most));
    if (n > 0) TRY(archive_.Write(std::string_view(buffer_.data(), static_cast<size_t>(n))));
    if (n == 0) failed = Errorf("{} became shorter while it was read", path);
    if (n < 0) failed = MakeSystemError(errno, "read", path);
  }
  if (!failed) return {};
  if (settings_.Strict) return *failed;
  LogError("{}; the rest of it is zeros in the archive", *failed);
  std::fill(buffer_.begin(), buffer_.end(), '\0');
  while (archive_.Left() > 0) {
    TRY(archive_.Write(std::string_view(buffer_).substr(0, static_cast<size_t>(archive_.Left()))));
  }
  return {};
}

// ---- A tree ----

namespace {

// Remembers a failure of the stream behind it, which ends the walk while other failures are only logged.
class StreamWriter : public Writer {
 public:
  explicit StreamWriter(Writer& to) : to_(to) {}
  Status Write(std::string_view data) override {
    const Status written = to_.Write(data);
    if (!written && !failed) failed = written.error();
    return written;
  }
  std::optional<Error> failed;

 private:
  Writer& to_;
};

class TreeArchiver {
 public:
  TreeArchiver(std::string source, const TarOptions& options, const fileutils::PatternMatcher& matcher,
               TarAppender& appender, const StreamWriter& stream)
      : source_(std::move(source)),
        options_(options),
        matcher_(matcher),
        appender_(appender),
        stream_(stream) {}

  Status Run() {
    struct stat info;
    if (lstat(source_.c_str(), &info) != 0) {
      if (options_.Strict) return MakeSystemError(errno, "lstat", source_);
      return {};
    }
    std::vector<std::string> includes = options_.IncludeFiles;
    if (!S_ISDIR(info.st_mode)) {
      if (!includes.empty()) LogWarning("Tar: Can't archive a file with includes");
      auto [directory, file] = SplitPathDirEntry(source_);
      source_ = directory;
      includes = {file};
    }
    if (includes.empty()) includes = {"."};
    several_ = includes.size() > 1;
    const Fd top = TRY(Open(source_, O_PATH | O_DIRECTORY));
    for (const std::string& include : includes) {
      include_ = include;
      const auto rebase = options_.RebaseNames.find(include);
      rebase_ = rebase == options_.RebaseNames.end() ? "" : rebase->second;
      std::string name = TRY(path::Relative("/", path::Join("/", include)));
      top_ = name;
      const std::string entry = path::Base(name);
      const Result<Fd> parent = OpenInRoot(top.Get(), path::Dir(name), O_PATH | O_DIRECTORY);
      if (parent) {
        TRY(walk(parent->Get(), entry, name, DT_UNKNOWN, 0));
      } else {
        TRY(unreadable(parent.error(), name));
      }
    }
    return {};
  }

 private:
  // An entry that was listed and is gone by now, as may happen in a running container, is no failure.
  bool fatal(const Error& error, const std::string& name) const {
    return options_.Strict && (!IsNotExist(error) || name == top_);
  }

  Status unreadable(const Error& error, const std::string& name) const {
    if (fatal(error, name)) return error;
    LogError("Tar: Can't stat file {} to tar: {}", source_, error);
    return {};
  }

  // `entry` of the open directory, which is `name` below the source, and all below it. `type` is that of a
  // directory's entry, if it is known. All levels share `name`, which in a deep tree may be very long.
  Status walk(int directory, const std::string& entry, std::string& name, unsigned char type, int depth) {
    const auto path = [&] { return path::Join(source_, name); };
    if (type == DT_UNKNOWN) {
      struct stat info;
      const int failure = fstatat(directory, entry.c_str(), &info, AT_SYMLINK_NOFOLLOW) == 0 ? 0 : errno;
      if (failure) return unreadable(MakeSystemError(failure, "lstat", path()), name);
      type = S_ISDIR(info.st_mode) ? DT_DIR : DT_REG;
    }
    if (type == DT_DIR && depth > limits::kTreeDepth) return Errorf("{}: {}", source_, Wrap(ErrTooDeep));
    if (!TRY(visit(directory, entry, name, path(), type == DT_DIR)) || type != DT_DIR) return {};
    const Result<Fd> opened = OpenAt(directory, entry, O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
    const auto entries = opened ? ReadDirectory(opened->Get()) : opened.error();
    if (!entries) return unreadable(MakeSystemError(entries.error().Errno(), "open", path()), name);
    name = name == "." ? "" : name + "/";
    const size_t prefix = name.size();
    for (const DirectoryEntry& child : *entries) {
      name.replace(prefix, name.npos, child.name);
      TRY(walk(opened->Get(), child.name, name, child.type, depth + 1));
    }
    return {};
  }

  // Archives one entry unless it is left out, and returns whether to go on below it.
  Result<bool> visit(int directory, const std::string& entry, const std::string& name,
                     const std::string& path, bool is_directory) {
    if (name == "." && is_directory && !options_.IncludeSourceDir) return true;
    if (name != include_ && TRY(matcher_.IsMatch(name), "matching {}", name)) {
      if (!is_directory || !matcher_.Exclusions()) return false;
      // Something below may be taken back in.
      for (const fileutils::Pattern& pattern : matcher_.Patterns()) {
        if (pattern.Exclusion() && (pattern.String() + "/").starts_with(name + "/")) return true;
      }
      return false;
    }
    if (several_ && !written_.insert(name).second) return true;
    std::string archived = name;
    if (options_.IncludeSourceDir && include_ == "." && name != ".") archived = "./" + name;
    if (const std::string include = path::Clean(include_);
        !rebase_.empty() && path::IsBelow(archived, include)) {
      archived = (rebase_ == "/" ? "" : rebase_) + archived.substr(include.size());
    }
    const Status added = appender_.AddFile(directory, entry, path, archived);
    if (added) return true;
    if (fatal(added.error(), name)) return added.error();
    LogError("Can't add file {} to tar: {}", path, added.error());
    if (stream_.failed) return *stream_.failed;
    return true;
  }

  std::string source_;
  const TarOptions& options_;
  const fileutils::PatternMatcher& matcher_;
  TarAppender& appender_;
  const StreamWriter& stream_;
  std::string include_, rebase_;
  std::string top_;       // the include as a name below the source
  bool several_ = false;  // trees, which may overlap
  std::set<std::string> written_;
};

Status writeTree(const std::string& source, const TarOptions& options,
                 const fileutils::PatternMatcher& matcher, Writer& to) {
  StreamWriter stream(to);
  const auto compressor = TRY(CompressStream(stream, options.Compression));
  tar::ArchiveWriter archive(*compressor);
  TarAppender appender(archive, {.Mappings = {options.UIDMaps, options.GIDMaps},
                                 .Owner = options.ChownOpts,
                                 .CopyPass = options.CopyPass,
                                 .Strict = options.Strict,
                                 .OverlayLayers = options.WhiteoutFormat == WhiteoutFormat::kOverlay
                                                      ? std::optional(options.WhiteoutData)
                                                      : std::nullopt});
  const Status walked = TreeArchiver(source, options, matcher, appender, stream).Run();
  if (!walked && (options.Strict || walked.error().Is(ErrTooDeep))) return walked;
  if (!walked) LogError("{}", walked.error());
  // Whatever happened, the reader gets a well-formed end.
  for (const auto& [what, closed] :
       {std::pair("tar writer", archive.Close()), {"compress writer", compressor->Close()}}) {
    if (closed) continue;
    if (options.Strict) return closed;
    LogError("Can't close {}: {}", what, closed.error());
  }
  return {};
}

}  // namespace

Result<std::unique_ptr<Reader>> TarWithOptions(const std::string& source, TarOptions options) {
  auto matcher = TRY(fileutils::PatternMatcher::New(options.ExcludePatterns));
  StringWriter nowhere;
  TRY(CompressStream(nowhere, options.Compression));  // to say at once that it cannot be done
  return Produce(
      {}, [source, options = std::move(options),
           matcher = std::make_shared<fileutils::PatternMatcher>(std::move(matcher))](
              const Context&, Writer& writer) { return writeTree(source, options, *matcher, writer); });
}

}  // namespace storage::archive
