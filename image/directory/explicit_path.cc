/*
 * Brings a path to one absolute spelling, so that policy can compare directories as text, and
 * checks and walks such spellings. A path that does not exist yet is resolved through its parent.
 */
#include "image/directory/explicit_path.h"

#include "base/file.h"
#include "base/path.h"

namespace directory {

Result<std::string> ResolvePathToFullyExplicit(const std::string& path) {
  // Lexists does not follow a final link, so a dangling link counts as present and fails in
  // RealPath instead of passing for a new name.
  const Status present = Lexists(path);
  if (present) return RealPath(path);
  if (!IsNotExist(present.error())) return present.error();

  const size_t name_begins = path.rfind('/') + 1;  // 0 without a slash
  const std::string parent = path.substr(0, name_begins), name = path.substr(name_begins);
  const std::string resolved_parent = TRY(RealPath(parent.empty() ? "." : parent));
  if (name == "." || name == "..") {
    return Errorf("Unexpectedly missing special filename component in {}", path);
  }
  const std::string resolved = path::Join(resolved_parent, name);
  if (const std::string clean = path::Clean(resolved); clean != resolved) {
    return Errorf("Internal inconsistency: Path {} resolved to {} still cleaned up to {}", path, resolved,
                  clean);
  }
  return resolved;
}

Status ValidateScope(std::string_view scope) {
  if (!path::IsAbsolute(scope)) return Errorf("Invalid scope {}: Must be an absolute path", scope);
  if (scope == "/") return Errorf("Invalid scope \"/\": Use the generic default scope \"\"");
  if (const std::string clean = path::Clean(scope); clean != scope) {
    return Errorf("Invalid scope {}: Uses non-canonical format, perhaps try {}", scope, clean);
  }
  return {};
}

std::vector<std::string> ParentDirectories(std::string_view path) {
  std::vector<std::string> parents;
  // For /a/b/c this gives /a/b and then /a. It stops at the leading slash, so the root is not
  // listed, just as ValidateScope refuses it.
  for (size_t slash = path.rfind('/'); slash != path.npos && slash != 0; slash = path.rfind('/')) {
    path = path.substr(0, slash);
    parents.emplace_back(path);
  }
  return parents;
}

}  // namespace directory
