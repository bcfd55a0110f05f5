// New owners for all files of a tree, when a layer gets other ID mappings. A copy of this program does it,
// with the tree as its root directory: no link in the layer leads anywhere else.
#pragma once

#include <string>

#include "base/error.h"
#include "storage/idtools/idtools.h"

namespace storage::drivers {

// Gives every file below the directory, not the directory itself, the owner that `to_host` has for the one
// that `to_container` finds. Set-ID bits, capabilities, hard links and the times of directories are kept.
// After a failure, the files that were done stay done.
Status ChownPathByMaps(const std::string& directory, const idtools::IDMappings& to_container,
                       const idtools::IDMappings& to_host);

// Adds "storage-chown-by-maps" to the re-execution table. Called by register/.
void RegisterChownEntry();

}  // namespace storage::drivers
