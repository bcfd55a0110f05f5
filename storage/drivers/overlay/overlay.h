// The overlay driver keeps only a layer's own files, and shows a stack of layers through the kernel's overlay
// file system or, where that cannot be used, through a FUSE mount program. Creating a layer copies nothing,
// and filling or reading one needs no mount.
//
//   options.h     what can be configured           layout.h      where layers lie, links, lower chains
//   probes.h      test mounts                      mounter.h     Get and Put; mountfrom.h for long chains
//   features.h    their answers, remembered        staging.h     layers that a Differ writes
//   driver.h      the operations                   plyfs.h       layers kept as images
//                                                  additional.h  layers that another program serves
#pragma once

#include <memory>
#include <string>

#include "storage/drivers/driver.h"

namespace storage::drivers::overlay {

// The driver, which is also a DiffGetterDriver, a DriverWithDiffer and an AdditionalLayerStoreDriver. Makes
// its home a private mount point, until Cleanup. Once a run root has been used, this makes no test mount and
// starts no process.
Result<std::shared_ptr<drivers::Driver>> Init(const std::string& home, const Options& options);

// Whether the graph root lies, or will lie, on a file system where this process cannot use the kernel's
// overlay.
bool NeedsMountProgram(std::string graph_root);

// Adds "storage-mountfrom" to the re-execution table. Called by register/.
void RegisterMountEntry();

}  // namespace storage::drivers::overlay
