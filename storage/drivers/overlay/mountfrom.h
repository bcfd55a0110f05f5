// Mounts whose data does not fit a page. A copy of this program makes them from another working directory,
// where the same directories have shorter names.
#pragma once

#include <cstdint>
#include <string>
#include <tuple>

#include "base/error.h"
#include "base/json.h"

namespace storage::drivers::overlay {

// The arguments of mount, as they travel to the helper.
struct mountOptions {
  std::string Device, Target, Type;
  std::string Label;  // the mount data
  uint32_t Flag = 0;

  static constexpr auto JsonFields() {
    using T = mountOptions;
    return std::tuple(Field("Device", &T::Device), Field("Target", &T::Target), Field("Type", &T::Type),
                      Field("Label", &T::Label), Field("Flag", &T::Flag));
  }
};

// Relative paths in `options` count from `directory`.
Status mountOverlayFrom(const std::string& directory, const mountOptions& options);

}  // namespace storage::drivers::overlay
