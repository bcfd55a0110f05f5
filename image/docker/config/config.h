// The credentials that registries are shown: found, stored and removed in auth files and through credential
// helper programs, in the order that registries.conf gives.
//
// A key is a registry ("reg.test:5000"), perhaps with a namespace or repository behind it ("reg.test/team").
// Nothing is cached; calls from several threads or processes may run at once, and an edit replaces a file in
// one step.
#pragma once

#include <string>
#include <string_view>

#include "base/error.h"
#include "base/secret.h"
#include "image/docker/reference/reference.h"
#include "image/types/types.h"

namespace docker::config {

inline constexpr Sentinel ErrNotLoggedIn{"not logged in"};

// All empty when there are none.
Result<DockerAuthConfig> GetCredentials(const Context& ctx, const SystemContext& sys, std::string_view key);
Result<DockerAuthConfig> GetCredentialsForRef(const Context& ctx, const SystemContext& sys,
                                              const reference::Named& ref);

// Returns where they went, for people: the path of a file, or "credential helper: pass".
Result<std::string> SetCredentials(const Context& ctx, const SystemContext& sys, std::string_view key,
                                   const std::string& username, const Secret& password);

// ErrNotLoggedIn when there were none.
Status RemoveAuthentication(const Context& ctx, const SystemContext& sys, std::string_view key);
Status RemoveAllAuthentication(const Context& ctx, const SystemContext& sys);

}  // namespace docker::config
