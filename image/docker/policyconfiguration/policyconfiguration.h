// How the trust policy names an image of a registry.
#pragma once

#include <string>
#include <vector>

#include "image/docker/reference/reference.h"

namespace docker::policyconfiguration {

// The scope of exactly this image: its full name with its tag or its digest, one of which it must have.
Result<std::string> DockerReferenceIdentity(const reference::Named& name);

// The wider scopes, most specific first: the repository, what it lies in up to the registry, and the
// wildcards of the registry's domains: a.b:5000/ns/repo, a.b:5000/ns, a.b:5000, *.b. Behind each stands its
// usual spelling where that differs, as a.b/ns for A.b:443/ns; so does the identity's, in front of all.
std::vector<std::string> DockerReferenceNamespaces(const reference::Named& name);

}  // namespace docker::policyconfiguration
