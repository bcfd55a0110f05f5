// Writing an image to a registry. Each blob and the manifest are there as soon as their call returns; Commit
// has nothing left to do.
#pragma once

#include <memory>
#include <string>

#include "image/docker/client.h"
#include "image/manifest/oci.h"

namespace docker {

class dockerImageDestination : public ImageDestination {
 public:
  static Result<std::unique_ptr<dockerImageDestination>> newImageDestination(const Context& ctx,
                                                                             const SystemContext& sys,
                                                                             const dockerReferencePtr& ref);

  ImageReferencePtr Reference() const override { return ref_; }
  Status SupportsSignatures(const Context& ctx) override;
  Result<UploadedBlob> PutBlobWithOptions(const Context& ctx, Reader& stream, const BlobInfo& info,
                                          const PutBlobOptions& options) override;
  Result<std::optional<ReusedBlob>> TryReusingBlobWithOptions(const Context& ctx, const BlobInfo& info,
                                                              const TryReusingBlobOptions& options) override;
  Status PutManifest(const Context& ctx, std::string_view manifest, const InstanceDigest& instance) override;
  Status PutSignaturesWithFormat(const Context& ctx, const std::vector<Signature>& signatures,
                                 const InstanceDigest& instance) override;
  Status Commit(const Context&, UnparsedImage&) override { return {}; }

 private:
  dockerImageDestination(Properties properties, dockerReferencePtr ref, std::unique_ptr<dockerClient> client)
      : ImageDestination(std::move(properties)), ref_(std::move(ref)), client_(std::move(client)) {}

  Status uploadManifest(const Context& ctx, std::string_view manifest, const std::string& tag_or_digest);

  // The three requests of a blob's upload. Each of the first two says where the next one goes.
  Result<Url> startUpload(const Context& ctx);
  Result<Url> sendUpload(const Context& ctx, const Url& location, Reader& stream, int64_t size,
                         const PutBlobOptions& options);
  Status finishUpload(const Context& ctx, Url location, const digest::Digest& digest);

  // The size of the blob where the repository has it: -1 when the registry does not say.
  Result<std::optional<int64_t>> blobExists(const Context& ctx, const reference::Named& repository,
                                            const digest::Digest& digest,
                                            const std::optional<authScope>& extra_scope);
  Result<std::optional<ReusedBlob>> tryReusingExactBlob(const Context& ctx, const BlobInfo& info,
                                                        BlobInfoCache& cache);
  Result<std::optional<ReusedBlob>> tryReusingCandidate(const Context& ctx,
                                                        const BICReplacementCandidate2& candidate,
                                                        const digest::Digest& wanted, bool primary_tried,
                                                        BlobInfoCache& cache);
  Status mountBlob(const Context& ctx, const reference::Named& from, const digest::Digest& digest,
                   const authScope& extra_scope);
  void recordHere(BlobInfoCache& cache, const digest::Digest& digest);

  // signatures.cc
  Status putSignaturesToAPIExtension(const Context& ctx, const std::vector<Signature>& signatures,
                                     const digest::Digest& digest);

  // attachments.cc
  Status putSignaturesToSigstoreAttachments(const Context& ctx, const std::vector<Sigstore>& signatures,
                                            const digest::Digest& digest);
  Status putSigstoreAttachment(const Context& ctx, std::string_view manifest, const std::string& tag);
  Status addToAttachment(const Context& ctx, const std::string& tag, manifest::OCI1 attachment,
                         std::vector<manifest::Descriptor> layers);
  Result<std::vector<manifest::Descriptor>> writeAttachment(const Context& ctx, const std::string& tag,
                                                            const manifest::OCI1& attachment);

  const dockerReferencePtr ref_;
  const std::unique_ptr<dockerClient> client_;
  const Time start_ = Time::Now();  // before the source's signatures were read
  digest::Digest manifest_digest_;  // of the last top-level manifest
};

// Whether a registry refused the manifest itself, so that another format may succeed.
bool isManifestInvalidError(const Error& error);

// The image whose sigstore signatures are kept under this tag; absent for the tag of an ordinary image.
std::optional<digest::Digest> imageOfSigstoreAttachment(std::string_view tag);

}  // namespace docker
