#include "image/manifest/schema2.h"

#include <algorithm>

#include "base/text.h"
#include "image/manifest/config.h"
#include "image/manifest/inspect.h"
#include "image/manifest/layer_types.h"

namespace manifest {

Status StrSlice::DecodeJson(std::string_view value) {
  const auto list = json::Decode<std::vector<std::string>>(value);
  if (list) {
    assign(list->begin(), list->end());
  } else {
    assign({TRY(json::Decode<std::string>(value))});
  }
  return {};
}

BlobInfo BlobInfoFromSchema2Descriptor(const Schema2Descriptor& d) {
  return {.Digest = d.Digest, .Size = d.Size, .URLs = d.URLs, .MediaType = d.MediaType};
}

Status SupportedSchema2MediaType(std::string_view type) {
  for (const char* known :
       {kSchema2ListType, kSchema1Type, kSignedSchema1Type, kSchema2ConfigType, kSchema2ForeignLayerType,
        kSchema2ForeignLayerGzipType, kSchema2LayerGzipType, kSchema2Type, kSchema2LayerType}) {
    if (type == known) return {};
  }
  return Errorf("unsupported docker v2s2 media type: {}", Quote(type));
}

Result<Schema2> Schema2FromManifest(std::string_view manifest) {
  TRY(CheckListLengths(manifest));
  auto schema2 = TRY(json::Decode<Schema2>(manifest));
  TRY(ValidateUnambiguousManifestFormat(manifest, kSchema2Type, kAllowedConfig | kAllowedLayers));
  TRY(SupportedSchema2MediaType(schema2.MediaType));
  if (schema2.LayersDescriptors) {
    for (const auto& layer : *schema2.LayersDescriptors) TRY(SupportedSchema2MediaType(layer.MediaType));
  }
  return schema2;
}

Schema2 Schema2FromComponents(Schema2Descriptor config,
                              std::optional<std::vector<Schema2Descriptor>> layers) {
  Schema2 schema2;
  schema2.SchemaVersion = 2;
  schema2.MediaType = kSchema2Type;
  schema2.ConfigDescriptor = std::move(config);
  schema2.LayersDescriptors = std::move(layers);
  return schema2;
}

BlobInfo Schema2::ConfigInfo() const { return BlobInfoFromSchema2Descriptor(ConfigDescriptor); }

std::vector<LayerInfo> Schema2::LayerInfos() const {
  std::vector<LayerInfo> infos;
  if (LayersDescriptors) {
    for (const auto& layer : *LayersDescriptors) infos.push_back({BlobInfoFromSchema2Descriptor(layer)});
  }
  return infos;
}

Status Schema2::UpdateLayerInfos(const std::vector<BlobInfo>& infos) {
  const std::vector<Schema2Descriptor> old =
      std::move(LayersDescriptors).value_or(std::vector<Schema2Descriptor>());
  if (old.size() != infos.size()) {
    return Errorf("Error preparing updated manifest: layer count changed from {} to {}", old.size(),
                  infos.size());
  }
  auto& layers = LayersDescriptors.emplace();
  for (size_t i = 0; i < infos.size(); ++i) {
    const BlobInfo& info = infos[i];
    const std::string digest = Quote(info.Digest.String());
    if (!SupportedSchema2MediaType(old[i].MediaType)) {
      return Errorf("Error preparing updated manifest: unknown media type of original layer {}: {}", digest,
                    Quote(old[i].MediaType));
    }
    auto type = TRY(updatedMIMEType(kSchema2LayerTypes, old[i].MediaType, info),
                    "preparing updated manifest, layer {}", digest);
    layers.push_back({std::move(type), info.Size, info.Digest, info.URLs});
    if (info.CryptoOperation != LayerCrypto::kKeep) {
      return Errorf("encryption change (for layer {}) is not supported in schema2 manifests", digest);
    }
  }
  return {};
}

Result<std::string> Schema2::ImageID(const std::vector<digest::Digest>&) const {
  TRY(ConfigDescriptor.Digest.Validate());
  return std::string(ConfigDescriptor.Digest.Encoded());
}

Result<ImageInspectInfo> Schema2::Inspect(const ConfigGetter& config) const {
  const auto image = TRY(json::Decode<Schema2Image>(TRY(config(ConfigInfo()))));
  return inspectV1Image(image, LayerInfos());
}

Result<std::string> Schema2::Serialize() const { return json::Encode(*this); }

bool Schema2::CanChangeLayerCompression(std::string_view type) const {
  return compressionVariantsRecognizeMIMEType(kSchema2LayerTypes, type);
}

}  // namespace manifest
