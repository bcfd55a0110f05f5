// The blob information caches (the contract stands in image/types/blobinfocache.h): one that forgets with the
// process, one in a database file that all processes of a user share, and the choice between them.
#pragma once

#include <memory>
#include <string>

#include "image/types/types.h"

namespace blobinfocache {

std::unique_ptr<BlobInfoCache> NewMemoryCache();

// The file is created when it is missing; its directory must exist. Between Open and Close one connection
// serves all threads, otherwise each operation opens the file for itself.
Result<std::unique_ptr<BlobInfoCache>> NewSqliteCache(const std::string& path);

// The database file that the settings name or the user's own one; in memory when it cannot be used.
std::unique_ptr<BlobInfoCache> DefaultCache(const SystemContext& sys);

}  // namespace blobinfocache
