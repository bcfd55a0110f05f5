// The answers of the probes, remembered. Each is a file "FEATURE-true" or "FEATURE-false" in the run home, so
// it lasts until the next boot, as long as the kernel does; a refusal's file may hold its reason. All
// processes share the files without a lock: at worst two of them make the same test.
//
// A refusal may be due to the caller's rights, or to one of several homes that share this run home. So where
// it would keep a store closed, only a yes is remembered.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"

namespace storage::drivers::overlay {

// In the home: "true" once its layers were made through a mount program, which the kernel then cannot
// replace.
inline constexpr char kMountProgramMarker[] = ".has-mount-program";

class Features {
 public:
  Features(std::string home, std::string runhome) : home_(std::move(home)), runhome_(std::move(runhome)) {}

  // Whether the kernel's overlay works here, and understands the layers that are there.
  Result<bool> SupportsNativeOverlay(std::string_view backing_fs);
  // False, without a test, unless the effective user is root. A refusal is ErrDriverNotSupported.
  Result<bool> checkAndRecordOverlaySupport(std::string_view backing_fs);

  Result<bool> checkMetacopy(const std::string& mount_options) const;
  bool checkNativeDiff(const std::string& mount_options) const;
  Result<bool> checkSupportVolatile() const;
  // A failed test is an error the first time, and false from then on.
  Result<bool> checkAndRecordIDMappedSupport() const;
  Status supportsDataOnlyLayersCached() const;

 private:
  struct Answer {
    bool supported;
    std::string text;
  };
  std::string cachedFeatureSet(std::string_view feature, bool supported) const;
  Result<Answer> cachedFeatureCheck(std::string_view feature) const;
  Status cachedFeatureRecord(std::string_view feature, bool supported, std::string_view text = "") const;
  Result<bool> usedByMountProgram() const;

  std::string home_, runhome_;
  std::optional<Error> refusal_;  // of overlay; it spares a second test and its error line
};

}  // namespace storage::drivers::overlay
