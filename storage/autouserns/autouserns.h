// A container may leave its ID maps to the store. It then gets host IDs that no other container has, out of
// the subordinate IDs of one user, and as many as its image needs. Here is that choice without the store,
// which supplies the maps in use and a mounted image, and keeps two callers from choosing at once.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "storage/idset/idset.h"
#include "storage/types/options.h"

namespace storage::autouserns {

struct AvailableIDs {
  idset::idSet UIDs, GIDs;
};

// Root's are the subordinate IDs of `user`, or of "vantor". An ordinary user has their own, numbered from 1
// as they are inside the user namespace. None, and an error in the log, where that user has none.
std::optional<AvailableIDs> getAvailableIDs(const std::string& user);

// Maps of the container's first `size` IDs onto the lowest available ones that are not in use, followed by
// the additional maps of the wishes, whose IDs are spared on both sides. Or ErrNotEnoughUnusedIDs.
Result<idtools::IDMappings> getAutoUserNSIDMappings(int64_t size, const AvailableIDs& available,
                                                    const idtools::IDMappings& in_use,
                                                    const AutoUserNsOptions& wishes);

// The largest ID in a passwd and a group file, apart from nobody's. An empty path stands for the file in the
// mounted image, whose links never leave it. A file that cannot be read contributes nothing.
int64_t parseMountedFiles(const std::string& mount_point, const std::string& passwd_file,
                          const std::string& group_file);

}  // namespace storage::autouserns
