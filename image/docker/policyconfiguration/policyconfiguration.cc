/*
 * Lists the policy scopes that apply to an image by cutting its name down: path components go from
 * the right until the registry is left, then domain labels go from the left. A lookup that takes
 * the first match depends on the order in which they are pushed.
 */
#include "image/docker/policyconfiguration/policyconfiguration.h"

#include "base/text.h"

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
  std::vector<std::string> scopes;
  const auto add_up_to_registry = [&scopes](std::string scope) {
    scopes.push_back(scope);
    for (size_t slash = scope.rfind('/'); slash != scope.npos; slash = scope.rfind('/')) {
      scope.resize(slash);
      scopes.push_back(scope);
    }
  };
  add_up_to_registry(name.Name());
  // Other spellings of an image must not lead past the rules for it.
  if (const std::string usual = reference::UsualSpelling(name.Name()); usual != name.Name()) {
    // A name without tag or digest has no identity, so only its wider scopes follow.
    if (!reference::IsNameOnly(name)) scopes.push_back(reference::UsualSpelling(name.String()));
    add_up_to_registry(usual);
  }
  std::string host = name.Domain().substr(0, name.Domain().find(':'));
  // The host itself gets no wildcard: a.b.c yields *.b.c and *.c, and a host without a dot none.
  for (size_t dot = host.find('.'); dot != host.npos; dot = host.find('.')) {
    host.erase(0, dot + 1);
    scopes.push_back("*." + host);
    if (ToLower(host) != host) scopes.push_back("*." + ToLower(host));
  }
  return scopes;
}

}  // namespace docker::policyconfiguration
