// What NewImage gives for a reference of the "docker" transport: an image that also knows its repository.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "image/manifest/config.h"
#include "image/types/types.h"

namespace docker {

// Wraps another image: each override hands its call to that image unchanged, and the two methods
// without `override` are what this class adds. If ::Image gains a virtual method with a default
// body, it needs forwarding here too, or the wrapped image's own version is bypassed.
class Image : public ::Image {
 public:
  // Takes over `view`, which must not be null because the overrides dereference it unchecked.
  Image(std::unique_ptr<::Image> view, const SystemContext& sys) : view_(std::move(view)), sys_(sys) {}

  // With the registry, without tag or digest: the name that was opened, never that of a mirror.
  std::string SourceRefFullName() const;
  // All tags of that repository.
  Result<std::vector<std::string>> GetRepositoryTags(const Context& ctx) const;

  ImageReferencePtr Reference() const override { return view_->Reference(); }
  Result<ManifestBlob> Manifest(const Context& ctx) override { return view_->Manifest(ctx); }
  Result<std::vector<Signature>> UntrustedSignatures(const Context& ctx) override {
    return view_->UntrustedSignatures(ctx);
  }
  Status Close() override { return view_->Close(); }
  BlobInfo ConfigInfo() const override { return view_->ConfigInfo(); }
  Result<std::string> ConfigBlob(const Context& ctx) override { return view_->ConfigBlob(ctx); }
  Result<manifest::ImageConfig> OCIConfig(const Context& ctx) override { return view_->OCIConfig(ctx); }
  std::vector<BlobInfo> LayerInfos() const override { return view_->LayerInfos(); }
  Result<std::optional<std::vector<BlobInfo>>> LayerInfosForCopy(const Context& ctx) override {
    return view_->LayerInfosForCopy(ctx);
  }
  bool EmbeddedDockerReferenceConflicts(const reference::Named& name) const override {
    return view_->EmbeddedDockerReferenceConflicts(name);
  }
  Result<ImageInspectInfo> Inspect(const Context& ctx) override { return view_->Inspect(ctx); }
  bool UpdatedImageNeedsLayerDiffIDs(const ManifestUpdateOptions& options) const override {
    return view_->UpdatedImageNeedsLayerDiffIDs(options);
  }
  // The updated image is passed on as it comes and is not wrapped in this class again, so the
  // repository methods are not added to it.
  Result<std::unique_ptr<::Image>> UpdatedImage(const Context& ctx,
                                                const ManifestUpdateOptions& options) override {
    return view_->UpdatedImage(ctx, options);
  }
  bool SupportsEncryption(const Context& ctx) const override { return view_->SupportsEncryption(ctx); }
  bool CanChangeLayerCompression(std::string_view layer_mime_type) const override {
    return view_->CanChangeLayerCompression(layer_mime_type);
  }
  Result<int64_t> Size() override { return view_->Size(); }

 private:
  // The const member makes the class neither copyable nor movable, so its objects are handed
  // around by pointer.
  const std::unique_ptr<::Image> view_;
  // A copy, as GetRepositoryTags may be called long after the caller's own context is gone.
  const SystemContext sys_;
};

}  // namespace docker
