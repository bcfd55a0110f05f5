/*
 * Builds a layer's directory with the archive extractor, and adds the checks that make the order
 * of creation irrelevant. The frame sorts the entries: directories, symbolic links and nodes are
 * created at once, regular files are handed back to the caller, hard links and the root entry wait
 * for the end. Each regular file is then either written and finished, or linked to an inode of
 * another layer, whose number is remembered. The end consults these numbers, so that no hard link
 * entry alters a shared inode. Headers rebuilt from the TOC feed both the extractor and the
 * comparison of attributes.
 */
#include "storage/chunked/differ/tree.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "base/path.h"
#include "base/text.h"
#include "storage/fsverity/fsverity.h"
#include "storage/system/system.h"

namespace storage::chunked::differ {

namespace {

// Left out on both sides of the comparison, so a differing label alone does not prevent sharing.
constexpr char kIgnoredAttribute[] = "security.selinux";

// Leads to the open file itself, whatever has become of its name.
std::string procPathForFile(int fd) { return fmt::format("/proc/self/fd/{}", fd); }

Result<struct stat> statOf(int fd) {
  struct stat info;
  if (fstat(fd, &info) != 0) return MakeSystemError(errno, "fstat");
  return info;
}

// Looks at the last component only: "dir/.wh.f" is a marker, ".wh.dir/f" is not.
bool isMarker(const std::string& name) { return path::Base(name).starts_with(archive::kWhiteoutPrefix); }

// The kernel applies a directory's default access list to whatever is created in it, so files can
// end up with attributes that their own entries lack.
bool handsDownAccessList(const fileMetadata& entry) {
  return entry.entry->Xattrs.contains("system.posix_acl_default");
}

Error replaces(const fileMetadata& entry) {
  return Errorf("{} takes the place of another entry", Quote(entry.entry->Name));
}

}  // namespace

// What all names of an inode have in common, apart from content and times.
struct Tree::Attributes {
  int64_t uid = 0, gid = 0;
  mode_t mode = 0;
  std::map<std::string, std::string> xattrs;

  friend bool operator==(const Attributes&, const Attributes&) = default;

  static Result<Attributes> Of(int fd) {
    const struct stat info = TRY(statOf(fd));
    // The mask drops the file type and keeps the set-ID and sticky bits: 0100644 becomes 0644.
    Attributes found{info.st_uid, info.st_gid, info.st_mode & 07777};
    const std::vector<std::string> names = TRY(system::Flistxattr(fd));
    for (const std::string& name : names) {
      // An attribute that is listed but yields no value is kept as an empty one, so it still
      // counts in the comparison.
      if (name != kIgnoredAttribute) found.xattrs[name] = TRY(system::Fgetxattr(fd, name)).value_or("");
    }
    return found;
  }
};

Tree::Tree(std::string destination, const archive::TarOptions& options, drivers::DifferFsVerity use_fs_verity)
    : destination_(std::move(destination)),
      options_(options),
      settings_(archive::UnpackSettings(options)),
      mappings_(options.UIDMaps, options.GIDMaps),
      use_fs_verity_(use_fs_verity) {}

Result<std::unique_ptr<Tree>> Tree::New(const std::string& destination, const archive::TarOptions& options,
                                        drivers::DifferFsVerity use_fs_verity) {
  // The constructor is private, out of reach of make_unique.
  std::unique_ptr<Tree> tree(new Tree(destination, options, use_fs_verity));
  tree->root_ = TRY(Open(destination, O_PATH | O_DIRECTORY));
  tree->extractor_ = TRY(archive::Extractor::New(destination, tree->settings_));
  return tree;
}

// As extraction would find it in the archive, with the owner of this host.
Result<tar::Header> Tree::headerOf(const fileMetadata& file) const {
  const format::FileMetadata& entry = *file.entry;
  tar::Header header{.Typeflag = file.type,
                     .Name = file.name,
                     .Linkname = entry.Linkname,
                     .Size = entry.Size,
                     .Mode = entry.Mode,
                     .Uid = entry.UID,
                     .Gid = entry.GID,
                     .ModTime = entry.ModTime.value_or(Time::FromUnix(0)),
                     .AccessTime = entry.AccessTime.value_or(Time()),
                     .Devmajor = entry.Devmajor,
                     .Devminor = entry.Devminor};
  // Extraction runs in a changed root. Here "/../dir/f" would lead out of the destination and back into it.
  if (file.type == tar::kHardLink) header.Linkname = TRY(toc::CleanName(entry.Linkname));
  // The TOC holds the values in base64, the header wants them raw. The prefix marks them as
  // extended attributes, and attributesOf cuts it off again.
  for (const auto& [name, encoded] : entry.Xattrs) {
    std::string value = TRY(FromBase64(encoded), "decode xattr {}", Quote(encoded));
    header.PaxRecords[std::string(tar::kXattrPrefix) + name] = std::move(value);
  }
  TRY(archive::remapIDs(mappings_, options_.ChownOpts, header));
  return header;
}

// ---- The frame ----

Result<std::vector<const fileMetadata*>> Tree::CreateFrame(const Context& ctx,
                                                           const std::vector<fileMetadata>& entries) {
  std::vector<const fileMetadata*> files;
  for (const fileMetadata& entry : entries) {
    TRY(ctx.Check());
    TRY(add(entry, files));
  }
  return files;
}

Status Tree::add(const fileMetadata& entry, std::vector<const fileMetadata*>& files) {
  if (entry.name == "." && entry.type == tar::kDirectory) {
    root_entry_ = &entry;  // last, so that nothing is inherited from it
    return {};
  }
  // Without overlay, a marker is not converted and goes on below like any other entry.
  if (settings_.overlay && isMarker(entry.name)) {
    // It becomes no file, so the layer's stream could not be put together again.
    if (!entry.chunks.empty()) return Errorf("the whiteout {} has content", Quote(entry.entry->Name));
    // Only a failure matters here: a marker whose name is not acceptable ends the whole layer,
    // even if it would be skipped below.
    TRY(archive::DeletedName(entry.name));
    // Where a file replaces a directory, some builders still delete what that held.
    const bool opaque = path::Base(entry.name) == archive::kWhiteoutOpaqueDir;
    // After a regular file "a", the whiteout "a/.wh.b" has the parent "a", which is in the set,
    // and is dropped. Entering "a" as a directory would fail.
    if (!opaque && file_names_.contains(path::Dir(entry.name))) return {};
    const tar::Header header = TRY(headerOf(entry));
    TRY(archive::ConvertReadWithHandler(header, entry.name, extractor_->Whiteouts()));
    return {};
  }
  TRY(claim(entry));
  // Never reset. It is written only while the frame is made, before any file is, so the threads
  // may read it without the lock.
  if (handsDownAccessList(entry)) files_may_inherit_ = true;
  if (entry.type == tar::kRegular) {
    files.push_back(&entry);
    // The set holds a view into the entry's name, not a copy, so the entries must stay where they
    // are.
    file_names_.insert(entry.name);
  } else if (entry.type == tar::kHardLink) {
    hard_links_.push_back(&entry);
  } else {
    TRY(create(entry));
  }
  return {};
}

// Creates the parents of an entry, and makes sure that no earlier one has its place, by whatever name.
Status Tree::claim(const fileMetadata& entry) {
  const archive::Extractor::Place place = TRY(extractor_->Enter(entry.name));
  const bool is_directory = entry.type == tar::kDirectory;
  // The parent's inode stands for its path: if "link" leads to "a", then "a/f" and "link/f" give
  // the same key and the second is refused. A directory only looks for a claim and makes none, so
  // it may be listed twice.
  std::pair key(place.inode, place.name);
  if (is_directory ? claimed_.contains(key) : !claimed_.insert(std::move(key)).second) return replaces(entry);
  // What is there unclaimed is a directory or a whiteout, and both go well with a directory, unless it hands
  // down an access list: that would reach earlier files, too. Files and hard links find out later.
  if (is_directory && !handsDownAccessList(entry)) return {};
  // Later means O_EXCL in CreateFile, and the first check in safeLink.
  if (entry.type == tar::kRegular || entry.type == tar::kHardLink) return {};
  struct stat info;
  // Finds what nobody claimed: "a/b" creates the parent "a", and a symbolic link "a" after it is
  // refused here. Links are not followed, so a dangling one is found, too.
  if (fstatat(place.directory, place.name.c_str(), &info, AT_SYMLINK_NOFOLLOW) == 0) return replaces(entry);
  return {};
}

Status Tree::create(const fileMetadata& entry) {
  const tar::Header header = TRY(headerOf(entry));
  StringReader no_content("");
  return extractor_->Create(entry.name, header, no_content);
}

// ---- Regular files ----

Result<Fd> Tree::CreateFile(const fileMetadata& file) {
  // Only permission bits at first: 04755 opens as 0755, and ApplyHeader in FinishFile sees to the
  // rest. With skipSetAttrs no header follows, so mode 0 is final.
  const mode_t mode = file.skipSetAttrs ? 0 : settings_.force_mask.value_or(file.entry->Mode) & 0777;
  return TRY(OpenInRoot(root_.Get(), file.name, O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW, mode),
             "open {} under the rootfs", Quote(file.name));
}

Status Tree::FinishFile(const fileMetadata& file, Fd written) {
  if (!file.skipSetAttrs) {
    const tar::Header header = TRY(headerOf(file));
    TRY(extractor_->ApplyHeader(written.Get(), header, file.name));
  }
  if (use_fs_verity_ == drivers::DifferFsVerity::kOff || file.entry->Size == 0) return written.Close();
  // Only a file that nobody has open for writing can be sealed.
  const Fd read_only = TRY(Open(procPathForFile(written.Get()), O_RDONLY));
  // The second descriptor had to be opened first, because its path leads through this one. Sealing
  // has to wait until this one is closed.
  TRY(written.Close());
  return recordFsVerity(file.name, read_only.Get());
}

Status Tree::DiscardFile(const fileMetadata& file) {
  const Fd parent = TRY(OpenInRoot(root_.Get(), path::Dir(file.name), O_PATH | O_DIRECTORY));
  if (unlinkat(parent.Get(), path::Base(file.name).c_str(), 0) == 0) return {};
  return MakeSystemError(errno, "unlinkat", file.name);
}

// Unless verity is required, a file system without it just yields no digest. After any other
// failure the file is measured all the same: that works if it was sealed already, as a shared one
// may be, and otherwise returns the error.
Status Tree::recordFsVerity(const std::string& name, int read_only) {
  if (use_fs_verity_ == drivers::DifferFsVerity::kOff) return {};
  if (const Status enabled = fsverity::EnableVerity(name, read_only); !enabled) {
    if (use_fs_verity_ == drivers::DifferFsVerity::kRequired) return enabled;
    if (fsverity::IsNotSupported(enabled.error())) return {};
  }
  std::string measured = TRY(fsverity::MeasureVerity(name, read_only));
  // Covers only the map, so that threads can seal and measure side by side.
  const std::lock_guard lock(mutex_);
  fs_verity_digests_[name] = std::move(measured);
  return {};
}

// ---- Inodes that other layers have, too ----

Result<Tree::Attributes> Tree::attributesOf(const fileMetadata& file) const {
  // What CreateFile leaves behind when no header is applied: the owner is this process, and the
  // mode is 0.
  Attributes wanted{geteuid(), getegid()};
  if (file.skipSetAttrs) return wanted;
  const tar::Header header = TRY(headerOf(file));
  if (settings_.change_owner) wanted = {header.Uid, header.Gid};
  // Without set_id_bits, 04755 & 01777 gives 0755, while the sticky bit stays. A forced mask
  // replaces the entry's mode, and the real owner and mode then go into the override attribute
  // below.
  wanted.mode = settings_.force_mask.value_or(header.Mode) & (settings_.set_id_bits ? 07777 : 01777);
  if (settings_.force_mask) {
    wanted.xattrs[idtools::kOverrideXattr] =
        idtools::FormatVantorOverrideXattr(header.Uid, header.Gid, static_cast<mode_t>(header.Mode));
  }
  for (const auto& [key, value] : header.PaxRecords)
    wanted.xattrs[key.substr(tar::kXattrPrefix.size())] = value;
  wanted.xattrs.erase(kIgnoredAttribute);
  return wanted;
}

bool Tree::canDedupFileWithHardLink(const fileMetadata& file, int source) const {
  // What a new file would inherit cannot be told from its entry, so one default access list
  // anywhere in the layer ends sharing by hard link.
  if (files_may_inherit_) return false;
  const Result<Attributes> wanted = attributesOf(file), found = Attributes::Of(source);
  // An error on either side counts as a difference: the file is then merely not shared.
  return wanted && found && *wanted == *found;
}

Result<bool> Tree::ShareFile(const fileMetadata& file, int source) {
  const struct stat info = TRY(statOf(source));
  if (!doHardLink(source, file.name)) return false;
  TRY(recordFsVerity(file.name, source));
  const std::lock_guard lock(mutex_);
  // A hard link cannot leave its file system, so the inode number is enough for safeLink to know
  // the file again.
  shared_.insert(info.st_ino);
  return true;
}

Status Tree::doHardLink(int source, const std::string& name) {
  const Fd parent = TRY(OpenInRoot(root_.Get(), path::Dir(name), O_PATH | O_DIRECTORY));
  const std::string from = procPathForFile(source), to = path::Base(name);
  // Following the link under /proc reaches the open inode. Without the flag, the call would try to
  // link that symbolic link itself. A name that exists already is an error, never replaced.
  if (linkat(AT_FDCWD, from.c_str(), parent.Get(), to.c_str(), AT_SYMLINK_FOLLOW) == 0) return {};
  return MakeSystemError(errno, "linkat", name);
}

// ---- The end ----

// The entry of a hard link sets owner, mode and attributes of its target, which must not reach another layer.
Status Tree::safeLink(const fileMetadata& link) {
  if (OpenInRoot(root_.Get(), link.name, O_PATH | O_NOFOLLOW)) return replaces(link);
  const std::string target_name = TRY(toc::CleanName(link.entry->Linkname));
  const Fd target = TRY(OpenInRoot(root_.Get(), target_name, O_PATH | O_NOFOLLOW));
  // An inode that belongs to this layer alone may be changed, so the extractor applies the link's
  // header as usual.
  if (!shared_.contains(TRY(statOf(target.Get())).st_ino)) return create(link);

  // A descriptor opened with O_PATH cannot list attributes, hence a second one.
  const Fd readable = TRY(Open(procPathForFile(target.Get()), O_RDONLY));
  const Attributes before = TRY(Attributes::Of(readable.Get()));
  Attributes after = TRY(attributesOf(link));
  // Insertion keeps what the link names. If the file has a=1 and b=2, a link with a=1 ends up
  // equal and passes, while one with a=3 differs and is refused.
  after.xattrs.insert(before.xattrs.begin(), before.xattrs.end());  // those that it does not name stay
  if (after != before) {
    return Errorf("hard link {} would change a file that is shared with another layer", Quote(link.name));
  }
  return doHardLink(target.Get(), link.name);
}

Status Tree::finishRoot() {
  if (root_entry_) TRY(create(*root_entry_));
  if (!options_.ForceMask) return {};
  // Without a root entry, the root is recorded as 0:0 with mode 0755.
  const format::FileMetadata implied{.Mode = 0755};
  const format::FileMetadata& root = root_entry_ ? *root_entry_->entry : implied;
  return idtools::SetVantorOverrideXattr(destination_, {root.UID, root.GID}, static_cast<mode_t>(root.Mode));
}

Status Tree::Finish(drivers::DriverWithDifferOutput& output) {
  // Before the extractor's Finish, since each new name changes the times of its directory. The
  // links go in TOC order, so one may lead to an earlier one.
  for (const fileMetadata* link : hard_links_) TRY(safeLink(*link));
  TRY(finishRoot());
  TRY(extractor_->Finish());
  if (root_entry_) output.RootDirMode = static_cast<uint32_t>(root_entry_->entry->Mode & 07777);
  // Read without the lock and moved away: all threads must be done by now, and a second call would
  // find no digests.
  output.Artifacts.FsVerityDigests = std::move(fs_verity_digests_);
  return {};
}

}  // namespace storage::chunked::differ
