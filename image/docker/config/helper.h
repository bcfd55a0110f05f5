// Credential helpers: programs named "docker-credential-" and a name, which keep credentials in a store of
// their own. One that still runs when the context ends is killed.
#pragma once

#include <map>
#include <string>

#include "base/error.h"
#include "image/types/types.h"

namespace docker::config {

// The program's store has nothing for this server.
inline constexpr Sentinel ErrCredentialsNotFound{"credentials not found in native keychain"};

// All empty when the store has none.
Result<DockerAuthConfig> getCredsFromCredHelper(const Context& ctx, const std::string& helper,
                                                const std::string& registry);
Status setCredsInCredHelper(const Context& ctx, const std::string& helper, const std::string& registry,
                            const std::string& username, const Secret& password);
// ErrCredentialsNotFound when there were none.
Status deleteCredsFromCredHelper(const Context& ctx, const std::string& helper, const std::string& registry);
// User names by server; none when there is no such program.
Result<std::map<std::string, std::string>> listCredsInCredHelper(const Context& ctx,
                                                                 const std::string& helper);

}  // namespace docker::config
