// registries.d: where the signatures of registry images are kept, outside the registry (lookaside) or
// attached to the image inside it. Read afresh for each source, destination, tag listing and deletion.
#pragma once

#include <map>
#include <optional>
#include <string>

#include "base/error.h"
#include "base/url.h"
#include "image/docker/docker_transport.h"
#include "image/types/types.h"

namespace docker {

// One entry of the files; empty texts are not set.
struct registryNamespace {
  std::string Lookaside, LookasideStaging;
  std::string SigStore, SigStoreStaging;  // older names of the same
  std::optional<bool> UseSigstoreAttachments;
};

class registryConfiguration {
 public:
  // The base URL of the reference's lookaside signatures, for reading or for writing; its path ends in the
  // repository's. Empty only when none is configured and the user has no home.
  Result<Url> lookasideStorageBaseURL(const dockerReference& ref, bool write) const;
  bool useSigstoreAttachments(const dockerReference& ref) const;

  std::optional<registryNamespace> DefaultDocker;
  std::map<std::string, registryNamespace> Docker;  // by scope

 private:
  std::string signatureTopLevel(const dockerReference& ref, bool write) const;
};

Result<registryConfiguration> loadRegistryConfiguration(const SystemContext& sys);

}  // namespace docker
