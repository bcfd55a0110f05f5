// Docker schema 2 manifests. The configuration that they point to is a Schema2Image (config.h).
#pragma once

#include "image/manifest/manifest.h"

namespace manifest {

struct Schema2Descriptor {
  std::string MediaType;
  int64_t Size = 0;
  digest::Digest Digest;
  std::vector<std::string> URLs;

  static constexpr auto JsonFields() {
    using T = Schema2Descriptor;
    return std::tuple(Field("mediaType", &T::MediaType), Field("size", &T::Size), Field("digest", &T::Digest),
                      Field("urls", &T::URLs, OmitEmpty));
  }
};
BlobInfo BlobInfoFromSchema2Descriptor(const Schema2Descriptor& descriptor);

struct Schema2 : Manifest {
  int64_t SchemaVersion = 0;
  std::string MediaType;
  Schema2Descriptor ConfigDescriptor;
  std::optional<std::vector<Schema2Descriptor>> LayersDescriptors;  // base layer first; absent: null

  static constexpr auto JsonFields() {
    using T = Schema2;
    return std::tuple(Field("schemaVersion", &T::SchemaVersion), Field("mediaType", &T::MediaType),
                      Field("config", &T::ConfigDescriptor), Field("layers", &T::LayersDescriptors));
  }

  BlobInfo ConfigInfo() const override;
  std::vector<LayerInfo> LayerInfos() const override;
  Status UpdateLayerInfos(const std::vector<BlobInfo>& infos) override;
  Result<std::string> ImageID(const std::vector<digest::Digest>& diff_ids) const override;
  Result<ImageInspectInfo> Inspect(const ConfigGetter& config) const override;
  Result<std::string> Serialize() const override;
  bool CanChangeLayerCompression(std::string_view type) const;
};

Result<Schema2> Schema2FromManifest(std::string_view manifest);
Schema2 Schema2FromComponents(Schema2Descriptor config, std::optional<std::vector<Schema2Descriptor>> layers);

// Success for a type that may stand in a schema 2 manifest.
Status SupportedSchema2MediaType(std::string_view type);

}  // namespace manifest
