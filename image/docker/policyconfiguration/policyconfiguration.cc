#include "image/docker/policyconfiguration/policyconfiguration.h"

namespace docker::policyconfiguration {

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
  std::string scope = name.Name();
  std::vector<std::string> scopes = {scope};
  for (size_t slash = scope.rfind('/'); slash != scope.npos; slash = scope.rfind('/')) {
    scope.resize(slash);
    scopes.push_back(scope);
  }
  std::string host = scope.substr(0, scope.find(':'));
  for (size_t dot = host.find('.'); dot != host.npos; dot = host.find('.')) {
    host.erase(0, dot + 1);
    scopes.push_back("*." + host);
  }
  return scopes;
}

}  // namespace docker::policyconfiguration
