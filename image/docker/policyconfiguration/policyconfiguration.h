// How the trust policy names an image of a registry.
#pragma once

#include <string>
#include <vector>

#include "image/docker/reference/reference.h"

namespace docker::policyconfiguration {

// The scope of exactly this image: its full name with its tag or its digest, one of which it must have.
Result<std::string> DockerReferenceIdentity(const reference::Named& name);

// The wider scopes, most specific first: the repository, what it lies in up to the registry, and the
// wildcards of the registry's domains: a.b:5000/ns/repo, a.b:5000/ns, a.b:5000, *.b. Where the registry has a
// more usual spelling, as a.b for A.b:443, the identity and these scopes in that one stand before the
// wildcards: what is said of the name as it is written counts first.
std::vector<std::string> DockerReferenceNamespaces(const reference::Named& name);

}  // namespace docker::policyconfiguration
