// What the kernel's overlay file system can do is found by trying it, never from version numbers. Each probe
// builds a small tree in a directory of its own inside the home, so on the file system that holds the layers,
// mounts it, looks, and leaves nothing behind. Probes may run at the same time. They are slow: features.h
// remembers their answers.
#pragma once

#include <string>
#include <string_view>

#include "base/error.h"

namespace storage::drivers::overlay {

// Succeeds when several lower layers can be mounted and their files deleted, and directories tell the types
// of their entries. `backing_fs` is for messages.
Status supportsOverlay(const std::string& home, std::string_view backing_fs);

// Succeeds when, under these mount options, an upper directory alone tells all that was changed.
Status doesSupportNativeDiff(const std::string& home, const std::string& mount_options);

// Whether, under these mount options, a change of mode copies a file up without its content.
Result<bool> doesMetacopy(const std::string& home, const std::string& mount_options);

// Each succeeds when such a mount does.
Status doesVolatile(const std::string& home);
Status supportsIdmappedLowerLayers(const std::string& home);
Status supportsDataOnlyLayers(const std::string& home);

// Whether a layer holds whiteouts or attributes that only a mount program understands. Only reads.
Result<bool> scanForMountProgramIndicators(const std::string& home);

}  // namespace storage::drivers::overlay
