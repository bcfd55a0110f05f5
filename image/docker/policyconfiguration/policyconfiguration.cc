#include "image/docker/policyconfiguration/policyconfiguration.h"

#include <algorithm>
#include <cstring>

#include "base/text.h"

namespace docker::policyconfiguration {

namespace {

// The scope with its registry in lower case and without the port that it has anyway. Other spellings of an
// image must not lead past the rules for it.
std::string usualSpelling(std::string_view scope) {
  const size_t end = std::min(scope.find('/'), scope.size());
  std::string registry = ToLower(scope.substr(0, end));
  if (registry.ends_with(":443")) registry.resize(registry.size() - strlen(":443"));
  return registry.append(scope.substr(end));
}

}  // namespace

Result<std::string> DockerReferenceIdentity(const reference::Named& name) {
  if (name.Tag() && name.Digest()) {
    return Errorf("Unexpected Docker reference {} with both a name and a digest",
                  reference::FamiliarString(name));
  }
  if (!name.Tag() && !name.Digest()) {
    return Errorf("Internal inconsistency: Docker reference {} with neither a tag nor a digest",
                  reference::FamiliarString(name));
  }
  return name.String();
}

std::vector<std::string> DockerReferenceNamespaces(const reference::Named& name) {
  std::vector<std::string> scopes;
  const auto addUsual = [&scopes](const std::string& scope) {
    if (std::string usual = usualSpelling(scope); usual != scope) scopes.push_back(std::move(usual));
  };
  const auto add = [&](const std::string& scope) {
    scopes.push_back(scope);
    addUsual(scope);
  };
  if (!reference::IsNameOnly(name)) addUsual(name.String());
  std::string scope = name.Name();
  add(scope);
  for (size_t slash = scope.rfind('/'); slash != scope.npos; slash = scope.rfind('/')) {
    scope.resize(slash);
    add(scope);
  }
  std::string host = scope.substr(0, scope.find(':'));
  for (size_t dot = host.find('.'); dot != host.npos; dot = host.find('.')) {
    host.erase(0, dot + 1);
    add("*." + host);
  }
  return scopes;
}

}  // namespace docker::policyconfiguration
