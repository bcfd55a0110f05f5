// How registries say what credentials they want: the WWW-Authenticate headers of their answers.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/http/http.h"

namespace docker {

struct challenge {
  std::string Scheme;                             // lower case
  std::map<std::string, std::string> Parameters;  // names in lower case
  std::string Parameter(const std::string& name) const {
    const auto found = Parameters.find(name);
    return found == Parameters.end() ? "" : found->second;
  }
};

// What a token may do: "repository:ns/repo:pull".
struct authScope {
  std::string resourceType, remoteName, actions;
  std::string String() const { return resourceType + ":" + remoteName + ":" + actions; }
  bool Complete() const { return !resourceType.empty() && !remoteName.empty() && !actions.empty(); }
  friend bool operator==(const authScope&, const authScope&) = default;
};

Result<authScope> parseAuthScope(std::string_view text);

// One challenge for each header line; what does not parse is left out.
std::vector<challenge> parseAuthHeader(const http::Headers& headers);

// The scope that the registry misses in the token, when its answer says so.
std::optional<authScope> needsRetryWithUpdatedScope(const http::Response& response);

}  // namespace docker
