// Reading an image from a registry, or from the mirror of it that answered first.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "image/docker/client.h"
#include "image/sysregistries/sysregistries.h"

namespace docker {

// The places that registries.conf gives for reading the reference, in the order in which to try them. Where
// it is copied to (DockerCopiedTo) makes a difference. Never empty.
Result<std::vector<sysregistries::PullSource>> pullSources(const SystemContext& sys,
                                                           const dockerReference& ref);

class dockerImageSource : public ImageSource {
 public:
  // Keeps the first place that has the manifest.
  static Result<std::unique_ptr<dockerImageSource>> newImageSource(const Context& ctx,
                                                                   const SystemContext& sys,
                                                                   const dockerReferencePtr& ref);
  // The same in one of these places only.
  static Result<std::unique_ptr<dockerImageSource>> newImageSourceAttempt(
      const Context& ctx, const SystemContext& sys, const dockerReferencePtr& logical,
      const sysregistries::PullSource& source, const registryConfiguration& configuration);

  ImageReferencePtr Reference() const override { return logical_ref_; }
  Result<ManifestBlob> GetManifest(const Context& ctx, const InstanceDigest& instance) override;
  Result<BlobStream> GetBlob(const Context& ctx, const BlobInfo& info, BlobInfoCache& cache) override {
    return client_->getBlob(ctx, *physical_ref_, info, cache);
  }
  bool HasThreadSafeGetBlob() const override { return true; }
  bool SupportsGetBlobAt() const override { return true; }
  Result<std::unique_ptr<RangeStreams>> GetBlobAt(const Context& ctx, const BlobInfo& info,
                                                  const std::vector<ImageSourceChunk>& chunks) override;
  Result<std::vector<Signature>> GetSignaturesWithFormat(const Context& ctx,
                                                         const InstanceDigest& instance) override;

  // Of the manifest whose signatures are read.
  Result<digest::Digest> manifestDigest(const Context& ctx, const InstanceDigest& instance);

 private:
  dockerImageSource(dockerReferencePtr logical, dockerReferencePtr physical,
                    std::unique_ptr<dockerClient> client)
      : logical_ref_(std::move(logical)), physical_ref_(std::move(physical)), client_(std::move(client)) {}

  Status ensureManifestIsLoaded(const Context& ctx);
  void tellLayerStore(const Context& ctx) const;

  // signatures.cc
  Result<std::vector<Signature>> getSignaturesFromLookaside(const Context& ctx, const digest::Digest& digest);
  Result<std::vector<Signature>> getSignaturesFromAPIExtension(const Context& ctx,
                                                               const digest::Digest& digest);
  Result<std::vector<Signature>> getSignaturesFromSigstoreAttachments(const Context& ctx,
                                                                      const digest::Digest& digest);

  const dockerReferencePtr logical_ref_;   // what the caller opened
  const dockerReferencePtr physical_ref_;  // where it is read
  const std::unique_ptr<dockerClient> client_;
  std::optional<ManifestBlob> manifest_;  // loaded before the source is handed out
};

}  // namespace docker
