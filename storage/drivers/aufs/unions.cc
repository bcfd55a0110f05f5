/*
 * Builds and takes down the aufs unions themselves. A mount passes the writable branch and as many
 * read-only ones as fit in a page, then appends the rest one by one; if that fails midway, the
 * partial union is unmounted. Whether dirperm1 can be used is found out by a trial mount, once per
 * process, and the answer shapes the options of later mounts.
 */
#include "storage/drivers/aufs/unions.h"

#include <sys/mount.h>
#include <unistd.h>

#include "base/file.h"
#include "base/limits.h"
#include "base/log.h"
#include "base/process.h"
#include "base/text.h"
#include "storage/label/label.h"
#include "storage/system/kernel.h"
#include "storage/unshare/unshare.h"

namespace storage::drivers::aufs {

namespace {

Status mountAufs(const std::string& target, unsigned long flags, const std::string& data) {
  return system::Kernel::Current().Mount("none", target, "aufs", flags, data);
}

Result<bool> probeDirperm() {
  const TemporaryDirectory base = TRY(TemporaryDirectory::New("", "storage-aufs-base"));
  const TemporaryDirectory target = TRY(TemporaryDirectory::New("", "storage-aufs-union"));
  // A refused mount is the answer no, not an error. Errors are left for the case that the trial
  // directories cannot be made.
  if (!mountAufs(target.Path(), 0, fmt::format("br:{},dirperm1,xino=/dev/shm/aufs.xino", base.Path())))
    return false;
  if (const Status unmounted = Unmount(target.Path()); !unmounted) {
    LogError("Checking dirperm1: failed to unmount {}", unmounted.error());
  }
  return true;
}

// The data of a mount is at most a page. The branches that do not fit are appended by a remount each.
Status mountBranches(const std::string& writable, const std::vector<std::string>& read_only,
                     const std::string& target, const std::string& options, const std::string& mount_label) {
  std::string tail = options.empty() ? "" : "," + options;
  if (useDirperm()) tail += ",dirperm1";
  constexpr int kOwnOptions = 54;  // room for those below, and for the frame of the label
  // With a page of 4096, no options or label and ",dirperm1" (9 bytes), this leaves 4096 - 54 - 9
  // = 4033. The fixed options take 28 of the 54 and the frame of the label 11. The type is signed
  // because long options can push the result below zero; then no read-only branch fits and all are
  // appended.
  const ptrdiff_t room = getpagesize() - kOwnOptions - std::ssize(tail) - std::ssize(mount_label);

  std::string branches = "br:" + writable + "=rw";
  auto next = read_only.begin();
  for (; next != read_only.end(); ++next) {
    const std::string branch = ":" + *next + "=ro+wh";
    // Stops at the first that does not fit, even if a later one would. Earlier branches hide later
    // ones, so skipping one would change which file is seen.
    if (std::ssize(branches) + std::ssize(branch) > room) break;
    branches += branch;
  }
  TRY(mountAufs(target, 0,
                label::FormatMountLabel(branches + ",dio,xino=/dev/shm/aufs.xino" + tail, mount_label)));
  for (; next != read_only.end(); ++next) {
    TRY(mountAufs(target, MS_REMOUNT, label::FormatMountLabel("append:" + *next + "=ro+wh", mount_label)));
  }
  return {};
}

}  // namespace

bool supportsAufs() {
  return !unshare::IsRootless() &&
         ReadFile("/proc/filesystems", limits::kConfigurationFile).value_or("").find("aufs") !=
             std::string::npos;
}

bool useDirperm() {
  // A static local is initialised once, and threads that arrive meanwhile wait for it. A failed
  // probe is kept as false and not tried again.
  static const bool supported = [] {
    const Result<bool> probed = probeDirperm();
    if (!probed) LogError("Checking dirperm1: {}", probed.error());
    return probed.value_or(false);
  }();
  return supported;
}

Status aufsMount(const std::string& writable, const std::vector<std::string>& read_only,
                 const std::string& target, const std::string& options, const std::string& mount_label) {
  const Status mounted = mountBranches(writable, read_only, target, options, mount_label);
  if (mounted) return {};
  // An append may have failed after the first mount succeeded, which would leave a union without
  // some of its layers. The error returned is that of the mount; one from this unmount is only
  // logged.
  if (const Status unmounted = Unmount(target); !unmounted)
    LogWarning("Unmount {}: {}", Quote(target), unmounted.error());
  return mounted;
}

Status Unmount(const std::string& target) {
  // Makes real hard links of those that aufs has only kept in mind.
  const auto output = RunProcess({}, {.program = "auplink", .arguments = {"auplink", target, "flush"}});
  if (const Status flushed = output ? output->status : output.error(); !flushed) {
    LogWarning("Couldn't run auplink before unmount {}: {}", target, flushed.error());
  }
  return system::Kernel::Current().Unmount(target, 0);
}

}  // namespace storage::drivers::aufs
