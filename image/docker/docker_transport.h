// The references of the "docker" transport, as its own code uses them.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "image/types/types.h"

namespace docker {

// A registry name with exactly one of a tag and a digest, or in the unknown-digest form with neither.
class dockerReference : public ImageReference {
 public:
  dockerReference(reference::Named ref, bool unknown_digest, bool of_destination = false)
      : ref_(std::move(ref)), unknown_digest_(unknown_digest), of_destination_(of_destination) {}

  const ImageTransport& Transport() const override;
  std::string StringWithinTransport() const override;
  std::optional<reference::Named> DockerReference() const override { return ref_; }
  std::string PolicyConfigurationIdentity() const override;
  std::vector<std::string> PolicyConfigurationNamespaces() const override;
  std::vector<std::string> LocalPaths() const override { return {}; }
  Result<std::unique_ptr<ImageSource>> NewImageSource(const Context& ctx,
                                                      const SystemContext& sys) const override;
  Result<std::unique_ptr<::Image>> NewImage(const Context& ctx, const SystemContext& sys) const override;
  Result<std::unique_ptr<ImageDestination>> NewImageDestination(const Context& ctx,
                                                                const SystemContext& sys) const override;
  Status DeleteImage(const Context& ctx, const SystemContext& sys) const override;

  const reference::Named& ref() const { return ref_; }
  bool isUnknownDigest() const { return unknown_digest_; }
  // It is the reference of a destination. Whoever asks there what the destination holds means the registry
  // that is written to: a mirror, or another location, may have an image that never arrived.
  bool isOfDestination() const { return of_destination_; }
  // What names the manifest in the registry's API.
  Result<std::string> tagOrDigest() const;

 private:
  const reference::Named ref_;
  const bool unknown_digest_;
  const bool of_destination_;
};
using dockerReferencePtr = std::shared_ptr<const dockerReference>;

Result<dockerReferencePtr> newReference(const reference::Named& ref, bool unknown_digest);

}  // namespace docker
