// Paths as the trust policy compares them. All transports that keep images in local files use these.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace directory {

// The absolute and clean form without symbolic links. Only the last component may be missing from the file
// system.
Result<std::string> ResolvePathToFullyExplicit(const std::string& path);

// Checks a scope of the trust policy: the explicit path of an image or of a directory above it, without "/".
Status ValidateScope(std::string_view scope);

// The directories above an absolute clean path, nearest first, without "/".
std::vector<std::string> ParentDirectories(std::string_view path);

}  // namespace directory
