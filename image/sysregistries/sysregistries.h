// registries.conf: which registries the user knows, where they and their mirrors really are, and how
// credentials are looked up. The files that apply to a SystemContext are read and merged on the first
// question and kept for the life of the process; any thread may ask.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "image/docker/reference/reference.h"
#include "image/types/types.h"

namespace sysregistries {

// The built-in credential helper: the auth files.
inline constexpr std::string_view kAuthFileHelper = "vantor-auth.json";

// A place to contact: host, optional port and path.
struct Endpoint {
  std::string Location;
  bool Insecure = false;       // no TLS verification, and plain HTTP where there is no TLS
  std::string PullFromMirror;  // of a mirror: "", "all", "digest-only" or "tag-only"
};

struct PullSource {
  sysregistries::Endpoint Endpoint;
  reference::Named Reference;  // the wanted image as it is called there
  bool IsMirror = false;       // not the registry itself
};

// What governs the images whose names begin with `Prefix`. The base is the primary location.
struct Registry : Endpoint {
  std::string Prefix;  // "*.example.test" governs the domains below example.test
  std::vector<Endpoint> Mirrors;
  bool Blocked = false;
  bool MirrorByDigestOnly = false;

  // The mirrors that may be used for the reference, in their order, and the primary location last. Never
  // empty.
  //
  // Mirrors have what earlier copies brought: perhaps an older image, or fewer signatures. A copy to the
  // image's own repository, or to a mirror of it, would put that over what the registry has. So the primary
  // location comes first when `copied_to` is one of these. Mirrors only follow for a digest, or take its
  // place where it is blocked. The one that is written to comes last then, and only for a digest, which means
  // the same everywhere; else it is left out.
  Result<std::vector<PullSource>> PullSourcesFromReference(
      const reference::Named& ref, const std::optional<reference::Named>& copied_to = {}) const;
};

// A configuration file says something that makes no sense.
struct InvalidRegistries {
  std::string text;
  std::string Message() const { return text; }
};

// The entry with the longest prefix that matches the name of a repository, an image or a registry.
Result<std::optional<Registry>> FindRegistry(const SystemContext& sys, std::string_view name);

// Fails when that entry is blocked, or the one for another spelling of the same host: in lower case, or also
// without its port, unless an entry names that.
Status CheckNotBlocked(const SystemContext& sys, std::string_view name);

// The registries to try for a name without one, and the file that says so.
struct SearchRegistries {
  std::vector<std::string> Registries;
  std::string Origin;
};
Result<SearchRegistries> UnqualifiedSearchRegistriesWithOrigin(const SystemContext& sys);
Result<std::vector<std::string>> UnqualifiedSearchRegistries(const SystemContext& sys);

// In lookup order; never empty.
Result<std::vector<std::string>> CredentialHelpers(const SystemContext& sys);
// A program, or "".
Result<std::string> AdditionalLayerStoreAuthHelper(const SystemContext& sys);

// The files in effect, for messages. Nothing is read.
std::string ConfigPath(const SystemContext& sys);
std::string ConfigDirPath(const SystemContext& sys);

}  // namespace sysregistries
