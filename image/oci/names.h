// The reference texts that the two OCI transports share: a path, a colon and the name of an image in it.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace oci {

struct PathAndImage {
  std::string path, image;
};
// At the first colon; without one the whole text is the path.
PathAndImage SplitPathAndImage(std::string_view reference);
Status ValidateOCIPath(std::string_view path);
Status ValidateImageName(std::string_view image);  // the empty name means none and is valid
Status ValidateScope(std::string_view scope);      // of the trust policy
// The scopes of the policy that a resolved path falls under: itself and the directories above it, without
// "/".
std::vector<std::string> PolicyNamespaces(const std::string& path);

}  // namespace oci
