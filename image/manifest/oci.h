// OCI image manifests.
#pragma once

#include "image/manifest/manifest.h"
#include "image/manifest/oci_types.h"

namespace manifest {

BlobInfo BlobInfoFromOCI1Descriptor(const Descriptor& descriptor);

// ImageManifest holds the data and is what gets encoded as JSON; Manifest is the interface whose
// methods are overridden here.
struct OCI1 : ImageManifest, Manifest {
  BlobInfo ConfigInfo() const override;
  std::vector<LayerInfo> LayerInfos() const override;
  // Needs exactly one entry per existing layer, in the same order, since each new layer takes its
  // media type from the old one at its position.
  Status UpdateLayerInfos(const std::vector<BlobInfo>& infos) override;
  Result<std::string> ImageID(const std::vector<digest::Digest>& diff_ids) const override;
  Result<ImageInspectInfo> Inspect(const ConfigGetter& config) const override;
  Result<std::string> Serialize() const override;
  bool CanChangeLayerCompression(std::string_view type) const;
  // A NonImageArtifactError for a manifest that describes something else than an image.
  Status CheckIsImage() const;
};

Result<OCI1> OCI1FromManifest(std::string_view manifest);
OCI1 OCI1FromComponents(Descriptor config, std::optional<std::vector<Descriptor>> layers);

}  // namespace manifest
