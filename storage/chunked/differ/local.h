// What this machine has of a layer already: whole files in other layers and in OSTree repositories, and
// chunks of files in other layers. Those are found by what some TOC or some file name claims, so every byte
// is hashed before it counts. A source that is anything else than was claimed, or is gone, is merely a miss.
#pragma once

#include <string>
#include <vector>

#include "storage/chunked/cache/cache.h"
#include "storage/chunked/differ/missing.h"
#include "storage/chunked/differ/tree.h"

namespace storage::chunked::differ {

struct findAndCopyFileOptions {
  bool useHardLinks = false;
  std::vector<std::string> ostreeRepos;
};

// Creates the files that are empty or can be found whole, on the pool. Returns the others, in their order.
Result<std::vector<missingFile>> findAndCopyFiles(const Context& ctx,
                                                  const std::vector<const fileMetadata*>& files,
                                                  const cache::layersCache& layers,
                                                  const findAndCopyFileOptions& options, Tree& tree);

}  // namespace storage::chunked::differ
