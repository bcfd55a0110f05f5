/*
 * Finds out what overlay can do below a given home by trying it: a probe builds a small tree of
 * layers, mounts an overlay over it, perhaps changes something in the merged view, and reads the
 * answer from the upper layer or from the error. checkDirectory owns the tree and the mount, and
 * undoes both on return. The exception is scanForMountProgramIndicators, which mounts nothing and
 * searches what home already holds. Probes that return a Status report a missing feature as an
 * error, while those that return a bool keep errors for checks that could not be completed.
 */
#include "storage/drivers/overlay/probes.h"

#include <dirent.h>
#include <sys/mount.h>
#include <sys/stat.h>

#include <cerrno>
#include <initializer_list>

#include "base/file.h"
#include "base/log.h"
#include "base/path.h"
#include "base/text.h"
#include "storage/archive/archive.h"
#include "storage/directory/directory.h"
#include "storage/drivers/driver.h"
#include "storage/drivers/overlay/files.h"
#include "storage/idmap/idmap.h"
#include "storage/label/label.h"
#include "storage/mount/mount.h"
#include "storage/system/kernel.h"
#include "storage/system/system.h"
#include "storage/unshare/unshare.h"

namespace storage::drivers::overlay {

namespace {

// The directory of one probe, with an overlay on its "merged" once Mount has succeeded.
class checkDirectory {
 public:
  static Result<checkDirectory> New(const std::string& home, std::string_view prefix, mode_t mode,
                                    std::initializer_list<std::string_view> directories) {
    // The object owns the directory before anything is made in it, so a failing MkdirAll still
    // gets everything removed.
    checkDirectory check(TRY(TemporaryDirectory::New(home, prefix)).Keep());
    for (const std::string_view name : directories) TRY(MkdirAll(check / name, mode));
    for (const std::string_view name : {"work", "merged"}) TRY(MkdirAll(check / name, mode));
    return check;
  }
  // The source is left with an empty path, which its destructor takes as nothing to do; otherwise
  // moving the result out of New would delete a directory still in use.
  checkDirectory(checkDirectory&& other) noexcept
      : path_(std::exchange(other.path_, "")), mounted_(std::exchange(other.mounted_, false)) {}

  ~checkDirectory() {
    if (path_.empty()) return;
    // The overlay goes first, since "merged" cannot be removed while it is a mount point.
    // MNT_DETACH detaches it even when busy.
    const Status unmounted =
        mounted_ ? system::Kernel::Current().Unmount(*this / "merged", MNT_DETACH) : Status();
    if (!unmounted)
      LogWarning("Failed to unmount check directory {}: {}", *this / "merged", unmounted.error());
    const Status removed = RemoveAll(path_);
    if (!removed) LogWarning("Failed to remove check directory {}: {}", path_, removed.error());
  }

  std::string operator/(std::string_view name) const { return path::Join(path_, name); }

  // The mount data for lower directories, which are given as paths, and an upper one.
  std::string Data(const std::string& lowers, std::string_view upper = "upper") const {
    // With a path of /h/compat1, Data("/h/compat1/lower") gives
    // lowerdir=/h/compat1/lower,upperdir=/h/compat1/upper,workdir=/h/compat1/work. Overlay needs
    // the last two on one file system.
    return fmt::format("lowerdir={},upperdir={},workdir={}", lowers, *this / upper, *this / "work");
  }

  Status Mount(std::string data, const std::string& mount_options = "") {
    // The options are split into mount flags and text for overlay itself. That text joins the data
    // after a comma, which is left out when there is none.
    const auto [flags, more] = mount::ParseOptions(mount_options);
    if (!more.empty()) data += "," + more;
    TRY(system::Kernel::Current().Mount("overlay", *this / "merged", "overlay", flags, data));
    // Set only after success, so a failed attempt can be followed by another on the same object,
    // and the destructor unmounts nothing that was not mounted.
    mounted_ = true;
    return {};
  }

 private:
  explicit checkDirectory(std::string path) : path_(std::move(path)) {}
  std::string path_;
  bool mounted_ = false;
};

// Only root of the host may use attributes named "trusted.".
std::string withUserXattr(const std::string& data) {
  return unshare::IsRootless() ? data + ",userxattr" : data;
}

// An absent attribute is an empty optional, not an error, so comparing it with a text is simply
// false.
Result<std::optional<std::string>> overlayAttribute(const std::string& path, std::string_view name) {
  return system::Lgetxattr(path, archive::GetOverlayXattrName(name));
}

// ---- Overlay at all ----

// An ordinary user has other drivers to fall back on, and expects some refusals.
void logRefusal(const std::string& text) {
  logging::Log(unshare::IsRootless() ? logging::Level::kDebug : logging::Level::kError, "{}", text);
}

Error ErrDTypeNotSupported(std::string_view driver, std::string_view backing_fs) {
  return Errorf(
      "{}: the backing {} filesystem is formatted without d_type support, which leads to incorrect "
      "behavior.{} Running without d_type is not supported.: {}",
      driver, backing_fs,
      backing_fs == "xfs" ? " Reformat the filesystem with ftype=1 to enable d_type support." : "",
      Wrap(ErrDriverNotSupported));
}

Status makeTestFiles(const checkDirectory& check) {
  if (const Status made = writeText(check / "lower2/subdir/file", "", 0666); !made) {
    LogDebug("Unable to create test file: {}", made.error());
    return Errorf("unable to create test file: {}", Wrap(made.error()));
  }
  // A character device numbered 0/0 is overlay's own mark for a deleted name, so this also shows
  // whether the process may create one.
  if (const Status made = system::Mknod(check / "upper/whiteout", S_IFCHR | 0600, 0); !made) {
    LogDebug("Unable to create kernel-style whiteout: {}", made.error());
    return Errorf("unable to create kernel-style whiteout: {}", Wrap(made.error()));
  }
  return {};
}

Status deleteLowerDirectory(const checkDirectory& check) {
  // "subdir" comes from lower2 alone, so overlay cannot really delete it and has to hide it with a
  // whiteout in the upper layer. A mount on which this fails still counts as unsupported.
  if (const Status removed = RemoveAll(check / "merged/subdir"); !removed) {
    logRefusal(
        fmt::format("overlay: removing an item from the merged directory failed: {}", removed.error()));
    return Errorf("kernel returned {} when we tried to delete an item in the merged directory: {}",
                  removed.error(), Wrap(ErrDriverNotSupported));
  }
  LogDebug("overlay: test mount with multiple lowers succeeded");
  return {};
}

}  // namespace

Status supportsOverlay(const std::string& home, std::string_view backing_fs) {
  auto check = checkDirectory::New(home, "compat", 0700, {"lower1", "lower2/subdir", "upper"});
  // A full disk says nothing about overlay, so this error is passed on without
  // ErrDriverNotSupported.
  if (!check && check.error().Errno() == ENOSPC) return check.error();
  if (!check) {
    const std::string text =
        "'overlay' not found as a supported filesystem on this host. Please ensure kernel is new enough and "
        "has overlay support loaded.";
    logRefusal(text);
    return Errorf("{}: {}", text, Wrap(ErrDriverNotSupported));
  }
  if (!TRY(directory::SupportsDType(*check / "."))) return ErrDTypeNotSupported("overlay", backing_fs);
  TRY(makeTestFiles(*check));

  const std::string mount_label = label::Enabled() ? label::PrivContainerMountLabel() : "";
  std::string data = check->Data(*check / "lower1" + ":" + *check / "lower2");
  // The label joins the first test mount only if there is one and it passes the context check.
  if (!mount_label.empty() && label::SecurityCheckContext(mount_label)) {
    data = label::FormatMountLabel(data, mount_label);
  }
  const Status several = check->Mount(withUserXattr(data));
  if (several) return deleteLowerDirectory(*check);
  LogDebug("overlay: test mount with multiple lowers failed: {}", several.error());

  // A second try with one lower tells the reasons apart: if it works, only multiple lowers are
  // missing; if it fails too, the backing file system is blamed. Both outcomes are errors.
  const Status single = check->Mount(label::FormatMountLabel(check->Data(*check / "lower1"), mount_label));
  if (single) {
    logRefusal("overlay: test mount with multiple lowers failed, but succeeded with a single lower");
    return Errorf("kernel too old to provide multiple lowers feature for overlay: {}",
                  Wrap(ErrDriverNotSupported));
  }
  LogDebug("overlay: test mount with a single lower failed: {}", single.error());
  const std::string text = fmt::format("'overlay' is not supported over {} at {}", backing_fs, Quote(home));
  logRefusal(text);
  return Errorf("{}: {}", text, Wrap(ErrBackingFSUnsupported));
}

// ---- Single features ----

Status doesSupportNativeDiff(const std::string& home, const std::string& mount_options) {
  // From top to bottom the layers are l3, l2 and l1. "d" is in both lowers for the opaque test,
  // "d1" in l1 alone for the rename test.
  auto check = TRY(checkDirectory::New(home, "opaque-bug-check", 0755, {"l1/d", "l1/d1", "l2/d", "l3"}));
  // This hides l1/d behind l2/d. It has to precede the mount, because changing a lower layer under
  // a mounted overlay has undefined results.
  TRY(system::Lsetxattr(check / "l2/d", archive::GetOverlayXattrName("opaque"), "y"),
      "failed to set opaque flag on middle layer");
  TRY(check.Mount(withUserXattr(check.Data(check / "l2" + ":" + check / "l1", "l3")), mount_options),
      "failed to mount overlay");

  // A directory that is copied up must not hide what the layer it came from holds.
  TRY(writeText(check / "merged/d/f", "", 0644), "failed to write to merged directory");
  // Writing merged/d/f has copied "d" up from l2 to l3. The mark belongs to l2/d; on l3/d it would
  // hide l2/d as well.
  if (TRY(overlayAttribute(check / "l3/d", "opaque"), "failed to read opaque flag on upper layer") == "y") {
    return Errorf("opaque flag erroneously copied up, consider update to kernel 4.8 or later to fix");
  }

  // A directory that is renamed must not leave its content behind in the lower layer.
  const Status renamed = renamePath(check / "merged/d1", check / "merged/d2");
  // With EXDEV the kernel declines to rename a directory that comes from a lower layer, so no
  // redirect can arise and the probe passes.
  if (!renamed && renamed.error().Errno() == EXDEV) return {};
  if (!renamed) return Errorf("failed to rename dir in merged directory: {}", Wrap(renamed.error()));
  // A rename that worked may leave only a redirect to "d1" on l3/d2, with the contents still in
  // l1, where a reader of l3 alone would miss them.
  if (TRY(overlayAttribute(check / "l3/d2", "redirect"), "failed to read redirect flag on upper layer") ==
      "d1") {
    return Errorf("kernel has CONFIG_OVERLAY_FS_REDIRECT_DIR enabled");
  }
  return {};
}

Result<bool> doesMetacopy(const std::string& home, const std::string& mount_options) {
  auto check = TRY(checkDirectory::New(home, "metacopy-check", 0755, {"l1", "l2"}));
  TRY(AtomicWriteFile(check / "l1/f", "\xff", 0700, {.NoSync = true}));
  const Status mounted = check.Mount(withUserXattr(check.Data(check / "l1", "l2")), mount_options);
  // Overlay answers options it does not know with EINVAL, so this counts as a no. Other mount
  // errors leave the question open and are returned.
  if (!mounted && mounted.error().Errno() == EINVAL) {
    LogInfo("overlay: metacopy option not supported on this kernel, checked using options {}",
            Quote(mount_options));
    return false;
  }
  if (!mounted) {
    return Errorf("failed to mount overlay for metacopy check with {} options: {}", Quote(mount_options),
                  Wrap(mounted.error()));
  }

  // A mode change touches only the inode. With metacopy the upper "f" gets just metadata and the
  // mark, without it a full copy and no mark, so the presence of the attribute decides, whatever
  // its value.
  TRY(system::Chmod(check / "merged/f", 0600), "changing permissions on file for metacopy check");
  const auto mark = overlayAttribute(check / "l2/f", "metacopy");
  if (mark) return mark->has_value();
  if (mark.error().Errno() != EOPNOTSUPP) {
    return Errorf("metacopy flag was not set on file in upper layer: {}", Wrap(mark.error()));
  }
  LogInfo("metacopy option not supported");
  return false;
}

Status doesVolatile(const std::string& home) {
  auto check = TRY(checkDirectory::New(home, "volatile-check", 0755, {"lower", "upper"}));
  // The mount alone is the test: a kernel that does not know "volatile" refuses it, and that error
  // is the answer.
  TRY(check.Mount(withUserXattr("volatile," + check.Data(check / "lower"))),
      "failed to mount overlay for volatile check");
  return {};
}

Status supportsIdmappedLowerLayers(const std::string& home) {
  auto check = TRY(checkDirectory::New(home, "compat", 0700, {"lower", "lower-mapped", "upper"}));
  // The map has size 1, so it covers ID 0 and no other; the probe needs a valid mapping, not a
  // useful one.
  const idtools::IDMapList only_root = {{.ContainerID = 0, .HostID = 0, .Size = 1}};
  const idmap::UsernsProcess userns = TRY(idmap::CreateUsernsProcess(only_root, only_root));
  TRY(idmap::CreateIDMappedMount(check / "lower", check / "lower-mapped", userns.Id()),
      "create mapped mount");
  // Locals are destroyed in reverse order, so `mapped` goes before `check` removes the tree that
  // holds its mount point.
  temporaryMounts mapped;
  mapped.Add(check / "lower-mapped");
  return check.Mount(check.Data(check / "lower-mapped"));
}

Status supportsDataOnlyLayers(const std::string& home) {
  auto check = TRY(checkDirectory::New(home, "compat", 0700, {"lower", "lower-data", "upper"}));
  // The double colon makes "lower-data" a data-only layer: its names do not show in the merged
  // view, and its contents are reached through metacopy files in layers above, hence metacopy=on.
  return check.Mount(check.Data(check / "lower" + "::" + check / "lower-data") + ",metacopy=on");
}

Result<bool> scanForMountProgramIndicators(const std::string& home) {
  // Not a failure but a way to stop the walk at the first hit; it is turned into true below.
  static constexpr Sentinel kFound{"a mount program was used"};
  const Status walked = directory::Walk(home, [](const directory::Entry& entry) -> Status {
    // Tested before the type, so a directory with such a name counts as well as a file.
    if (entry.name.starts_with(archive::kWhiteoutPrefix)) return kFound;
    if (entry.type != DT_DIR) return {};
    const auto names = system::Llistxattr(entry.path);
    // A file system without attributes cannot hold these marks, so the walk goes on. Another error
    // ends it and is returned, since a false would then be a guess.
    if (!names) return names.error().Errno() == EOPNOTSUPP ? Status() : names.error();
    for (const std::string& name : *names) {
      if (name.starts_with("user.tressfs.") || name.starts_with("user.vantor.")) return kFound;
    }
    return {};
  });
  if (walked) return false;
  if (walked.error().Is(kFound)) return true;
  return walked.error();
}

}  // namespace storage::drivers::overlay
