/*
 * Answers whether overlay and its optional features can be used, by running probes in the home and
 * keeping the outcomes as files in the run home. A check looks for a remembered answer first, runs
 * its probe when there is none, and then records the outcome under a name made of the feature and
 * the answer. Support for overlay itself is the special case: its refusal is held in memory by the
 * object, and a failed probe also tidies away a home that is still empty.
 */
#include "storage/drivers/overlay/features.h"

#include <sys/statvfs.h>
#include <unistd.h>

#include <cerrno>

#include "base/file.h"
#include "base/log.h"
#include "base/path.h"
#include "base/text.h"
#include "storage/drivers/driver.h"
#include "storage/drivers/overlay/files.h"
#include "storage/drivers/overlay/probes.h"

namespace storage::drivers::overlay {

namespace {

std::string_view notUnless(bool yes) { return yes ? "" : "not "; }

// A probe that lacks room fails in many ways (the kernel then mounts read-only, for one), and none of them
// says anything about the kernel. Such a failure is not remembered.
bool hasRoomToProbe(const std::string& home) {
  struct statvfs room;
  // Room that cannot be measured counts as enough, so the failed probe is then judged by its own
  // error.
  if (statvfs(home.c_str(), &room) != 0) return true;
  // A total of zero is taken to mean that the file system keeps no such count, and the free number
  // is ignored. With f_files 0 and f_ffree 0 the first half holds; with f_files 1000 and f_ffree
  // 31 it does not.
  return (room.f_files == 0 || room.f_ffree >= 32) && (room.f_blocks == 0 || room.f_bavail >= 32);
}

}  // namespace

std::string Features::cachedFeatureSet(std::string_view feature, bool supported) const {
  return path::Join(runhome_, fmt::format("{}-{}", feature, supported));
}

// Looks for the yes first, so it wins if both files exist. With neither there, the error of the
// second read goes back, which callers take as "not yet known" and answer with a probe.
Result<Features::Answer> Features::cachedFeatureCheck(std::string_view feature) const {
  if (const auto text = readText(cachedFeatureSet(feature, true))) return Answer{true, *text};
  const std::string text = TRY(readText(cachedFeatureSet(feature, false)));
  return Answer{false, text};
}

Status Features::cachedFeatureRecord(std::string_view feature, bool supported, std::string_view text) const {
  const auto file = TRY(CreateFile(cachedFeatureSet(feature, supported)));
  (void)file->Write(text);  // the name is the answer
  return {};
}

// The layers are searched once; from then on the marker tells.
Result<bool> Features::usedByMountProgram() const {
  const std::string marker = path::Join(home_, kMountProgramMarker);
  // Text other than the two words, such as that of an empty marker, counts as unknown and leads to
  // a new scan, which writes the marker again.
  const std::string known(TrimSpace(readText(marker).value_or("")));
  if (known == "true") LogDebug("overlay: storage already configured with a mount-program");
  if (known == "true" || known == "false") return known == "true";

  const Result<bool> scanned = scanForMountProgramIndicators(home_);
  // A home that does not exist yet has no layers, so the answer is no. The marker then has no
  // directory to go into, and that failure is passed over below as well.
  if (!scanned && !IsNotExist(scanned.error())) return scanned;
  const bool used = scanned.value_or(false);
  const Status written = writeText(marker, used ? "true" : "false", 0600);
  if (!written && !IsNotExist(written.error())) return written.error();
  return used;
}

Result<bool> Features::SupportsNativeOverlay(std::string_view backing_fs) {
  // The marker is asked before the kernel: a home whose layers came from a mount program gets a no
  // even where the probe would succeed. A failed scan is returned as an error, while a failed
  // probe just turns into false.
  if (geteuid() != 0 || TRY(usedByMountProgram())) return false;
  return checkAndRecordOverlaySupport(backing_fs).value_or(false);
}

Result<bool> Features::checkAndRecordOverlaySupport(std::string_view backing_fs) {
  if (geteuid() != 0) return false;
  if (refusal_) return *refusal_;
  // Only a yes ends the search here; a file with a no would be passed over and the probe run.
  if (const auto cached = cachedFeatureCheck("overlay"); cached && cached->supported) {
    LogDebug("Cached value indicated that overlay is supported");
    return true;
  }

  const Status tested = supportsOverlay(home_, backing_fs);
  if (tested) {
    TRY(cachedFeatureRecord("overlay", true), "recording overlay support status");
    return true;
  }
  // Measured before the cleanup: once the home is removed, statvfs fails and the answer would be
  // "enough room".
  const bool had_room = hasRoomToProbe(home_);
  // rmdir takes only empty directories, so a home with layers in it stays. The link directory goes
  // first, as the home is not empty while it is there.
  rmdir(path::Join(home_, "l").c_str());
  rmdir(home_.c_str());
  if (tested.error().Errno() == ENOSPC) return tested.error();  // that may pass
  // Like the return above, this leaves refusal_ unset, so the next call probes again.
  if (!had_room) return MakeSystemError(ENOSPC, "trying overlay in", home_);
  refusal_ =
      Errorf("kernel does not support overlay fs: {}{}", Wrap(tested.error()), Hide(ErrDriverNotSupported));
  return *refusal_;
}

Result<bool> Features::checkMetacopy(const std::string& mount_options) const {
  // The mount options are part of the name, so an answer found with one set of options is not used
  // for another.
  const std::string feature = fmt::format("metacopy({})", mount_options);
  if (const auto cached = cachedFeatureCheck(feature)) {
    LogDebug("Cached value indicated that metacopy is {}being used", notUnless(cached->supported));
    return cached->supported;
  }
  const Result<bool> used = doesMetacopy(home_, mount_options);
  if (!used) {
    LogInfo("overlay: test mount did not indicate whether or not metacopy is being used: {}", used.error());
    return used;
  }
  LogDebug("overlay: test mount indicated that metacopy is {}being used", notUnless(*used));
  TRY(cachedFeatureRecord(feature, *used), "recording metacopy-being-used status");
  return used;
}

// Returns a plain bool, so trouble on the way costs speed and not the caller's operation: a failed
// probe means no, and a failed record is only logged.
bool Features::checkNativeDiff(const std::string& mount_options) const {
  const std::string feature = fmt::format("native-diff({})", mount_options);
  if (const auto cached = cachedFeatureCheck(feature)) {
    LogDebug("Cached value indicated that native-diff is {}",
             cached->supported ? "usable" : "not being used");
    if (!cached->supported) LogInfo("{}", cached->text);
    return cached->supported;
  }
  const Status tested = doesSupportNativeDiff(home_, mount_options);
  std::string text;
  if (!tested) {
    text = fmt::format(
        "Not using native diff for overlay, this may cause degraded performance for building images: {}",
        tested.error());
    LogInfo("{}", text);
    // Leaves without a record, so that a disk that is full now does not turn native diff off until
    // the next boot.
    if (!hasRoomToProbe(home_)) return false;
  }
  const Status recorded = cachedFeatureRecord(feature, tested.has_value(), text);
  if (!recorded) LogWarning("Recording overlay native-diff support status: {}", recorded.error());
  return tested.has_value();
}

Result<bool> Features::checkSupportVolatile() const {
  if (const auto cached = cachedFeatureCheck("volatile")) {
    LogDebug("Cached value indicated that volatile is {}being used", notUnless(cached->supported));
    return cached->supported;
  }
  // A no is not recorded; the next call tests again.
  if (!doesVolatile(home_)) return false;
  LogDebug("overlay: test mount indicated that volatile is being used");
  TRY(cachedFeatureRecord("volatile", true), "recording volatile-being-used status");
  return true;
}

Result<bool> Features::checkAndRecordIDMappedSupport() const {
  if (geteuid() != 0) return false;
  if (const auto cached = cachedFeatureCheck("idmapped-lower-dir")) {
    LogDebug("Cached value indicated that idmapped mounts for overlay are {}supported",
             notUnless(cached->supported));
    return cached->supported;
  }
  const Status tested = supportsIdmappedLowerLayers(home_);
  if (!tested && !hasRoomToProbe(home_)) return tested.error();
  // Recorded before the error is returned, because it is this file that makes later calls answer
  // false instead of failing.
  TRY(cachedFeatureRecord("idmapped-lower-dir", tested.has_value()),
      "recording overlay idmapped mounts support status");
  if (!tested) return tested.error();
  return true;
}

Status Features::supportsDataOnlyLayersCached() const {
  if (const auto cached = cachedFeatureCheck("dataonly-layers"); cached && cached->supported) {
    LogDebug("Cached value indicated that data-only layers for overlay are supported");
    return {};
  }
  TRY(supportsDataOnlyLayers(home_));
  TRY(cachedFeatureRecord("dataonly-layers", true), "recording overlay data-only layers support status");
  return {};
}

}  // namespace storage::drivers::overlay
