/*
 * Splits the text of an OCI reference, checks its parts and derives policy scopes from a path. The
 * functions do not call each other: splitting checks nothing, so "a:b:c" becomes path "a" and
 * image "b:c", and it is up to the caller to pass both halves to the validators.
 */
#include "image/oci/names.h"

#include "base/path.h"
#include "base/regexp.h"
#include "base/text.h"
#include "image/directory/explicit_path.h"

namespace oci {

namespace {

// Components between slashes; in each, single separators or "--" between runs of letters and digits.
#define COMPONENT "(?:(?:[A-Za-z0-9]+)(?:(?:[-._:@+]|--)(?:[A-Za-z0-9]+))*)"
const regexp::Regexp kImageName = regexp::Delayed("^" COMPONENT "(?:/" COMPONENT ")*$");
#undef COMPONENT

}  // namespace

PathAndImage SplitPathAndImage(std::string_view reference) {
  const auto [path, image, found] = Cut(reference, ":");
  return {std::string(path), std::string(image)};
}

Status ValidateOCIPath(std::string_view path) {
  // The split happens at the first colon, so a path with one would not survive being written out
  // and read back: "/a:b" with image "c" would return as "/a" and "b:c".
  if (path.find(':') != path.npos) return Errorf("Invalid OCI reference: path {} contains a colon", path);
  return {};
}

Status ValidateImageName(std::string_view image) {
  if (image.empty() || kImageName.MatchString(image)) return {};
  return Errorf("Invalid image {}", image);
}

Status ValidateScope(std::string_view scope) {
  if (!path::IsAbsolute(scope)) return Errorf("Invalid scope {}: must be an absolute path", scope);
  if (scope == "/") return Errorf("Invalid scope \"/\": Use the generic default scope \"\"");
  if (const std::string clean = path::Clean(scope); clean != scope) {
    return Errorf("Invalid scope {}: Uses non-canonical path format, perhaps try with path {}", scope, clean);
  }
  return {};
}

std::vector<std::string> PolicyNamespaces(const std::string& path) {
  std::vector<std::string> namespaces = directory::ParentDirectories(path);
  if (path != "/") namespaces.insert(namespaces.begin(), path);
  return namespaces;
}

}  // namespace oci
