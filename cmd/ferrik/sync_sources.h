// What sync copies: the images of a repository, below a directory, or listed in a file.
#pragma once

#include <string>
#include <vector>

#include "image/types/types.h"

namespace ferrik {

// Images that are read with the same settings: of one repository, or of one directory tree.
struct repoDescriptor {
  std::string DirBasePath;  // the source directory as the user wrote it; empty for registries
  std::vector<ImageReferencePtr> ImageRefs;  // never empty
  SystemContext Context;
};

// `kind` is "docker", "dir" or "yaml". An entry of a YAML file that cannot be followed is logged and skipped.
Result<std::vector<repoDescriptor>> imagesToCopy(const Context& ctx, const std::string& source,
                                                 const std::string& kind, const SystemContext& sys);

}  // namespace ferrik
