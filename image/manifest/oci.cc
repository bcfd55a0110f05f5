/*
 * Parses, builds, edits and encodes OCI image manifests through the OCI1 type. Text or components
 * end up in the plain ImageManifest fields, and the methods answer from those fields, except that
 * Inspect also obtains the config blob through a callback. Inspect, ImageID and
 * CanChangeLayerCompression first check that the config is an image config; LayerInfos and
 * UpdateLayerInfos make no such check.
 */
#include "image/manifest/oci.h"

#include "base/text.h"
#include "image/manifest/config.h"
#include "image/manifest/inspect.h"
#include "image/manifest/layer_types.h"

namespace manifest {

BlobInfo BlobInfoFromOCI1Descriptor(const Descriptor& d) {
  return {.Digest = d.Digest,
          .Size = d.Size,
          .URLs = d.URLs,
          .Annotations = d.Annotations,
          .MediaType = d.MediaType};
}

Result<OCI1> OCI1FromManifest(std::string_view manifest) {
  // Works on the raw text and comes before decoding, so a manifest refused here is never turned
  // into vectors.
  TRY(CheckListLengths(manifest));
  OCI1 oci;
  TRY(json::DecodeInto(manifest, static_cast<ImageManifest&>(oci)));
  TRY(ValidateUnambiguousManifestFormat(manifest, kOciManifestType, kAllowedConfig | kAllowedLayers));
  return oci;
}

OCI1 OCI1FromComponents(Descriptor config, std::optional<std::vector<Descriptor>> layers) {
  OCI1 oci;
  oci.SchemaVersion = 2;
  oci.MediaType = kOciManifestType;
  oci.Config = std::move(config);
  oci.Layers = std::move(layers);
  return oci;
}

BlobInfo OCI1::ConfigInfo() const { return BlobInfoFromOCI1Descriptor(Config); }

std::vector<LayerInfo> OCI1::LayerInfos() const {
  std::vector<LayerInfo> infos;
  if (Layers) {
    for (const Descriptor& layer : *Layers) infos.push_back({BlobInfoFromOCI1Descriptor(layer)});
  }
  return infos;
}

Status OCI1::UpdateLayerInfos(const std::vector<BlobInfo>& infos) {
  // An absent list counts as zero layers. After a successful update with no infos Layers is
  // present but empty, so null becomes [] when written.
  const std::vector<Descriptor> old = std::move(Layers).value_or(std::vector<Descriptor>());
  if (old.size() != infos.size()) {
    return Errorf("Error preparing updated manifest: layer count changed from {} to {}", old.size(),
                  infos.size());
  }
  auto& layers = Layers.emplace();
  for (size_t i = 0; i < infos.size(); ++i) {
    const BlobInfo& info = infos[i];
    std::string type = old[i].MediaType;
    // Decryption comes before the compression step and encryption after it, so that
    // updatedMIMEType gets the type without its encryption part in both cases.
    if (info.CryptoOperation == LayerCrypto::kDecrypt) {
      const auto decrypted = getDecryptedMediaType(type);
      if (!decrypted) {
        return Errorf(
            "error preparing updated manifest: decryption specified but original mediatype is not encrypted: "
            "{}",
            Quote(type));
      }
      type = *decrypted;
    }
    type = TRY(updatedMIMEType(kOciLayerTypes, type, info), "preparing updated manifest, layer {}",
               Quote(info.Digest.String()));
    if (info.CryptoOperation == LayerCrypto::kEncrypt) {
      const auto encrypted = getEncryptedMediaType(type);
      if (!encrypted) {
        return Errorf(
            "error preparing updated manifest: encryption specified but no counterpart for mediatype: {}",
            Quote(type));
      }
      type = *encrypted;
    }
    // Only the media type derives from the old layer. The rest comes from info, and members not
    // named here, such as Data, fall back to their defaults.
    layers.push_back({.MediaType = std::move(type),
                      .Digest = info.Digest,
                      .Size = info.Size,
                      .URLs = info.URLs,
                      .Annotations = info.Annotations});
  }
  return {};
}

Status OCI1::CheckIsImage() const {
  if (Config.MediaType != kOciConfigType) return NewNonImageArtifactError(*this);
  return {};
}

Result<std::string> OCI1::ImageID(const std::vector<digest::Digest>&) const {
  // The ID is the encoded part of the config digest, without the algorithm; the diff IDs play no
  // part. A malformed digest must fail in Validate before Encoded takes it apart.
  TRY(CheckIsImage());
  TRY(Config.Digest.Validate());
  return std::string(Config.Digest.Encoded());
}

Result<ImageInspectInfo> OCI1::Inspect(const ConfigGetter& config) const {
  TRY(CheckIsImage());
  const std::string blob = TRY(config(ConfigInfo()));
  // The same blob is decoded into two forms, and a failure of either fails the call. ImageConfig
  // supplies creation time, platform and author, Schema2V1Image the rest.
  const auto image = TRY(json::Decode<ImageConfig>(blob));
  const auto v1 = TRY(json::Decode<Schema2V1Image>(blob));
  ImageInspectInfo info = inspectLayers(LayerInfos());
  info.Created = image.Created;
  info.DockerVersion = v1.DockerVersion;
  if (v1.Config) {  // this form keeps empty and absent apart
    info.Labels = v1.Config->Labels;
    info.Env = v1.Config->Env;
  }
  info.Architecture = image.Architecture;
  info.Variant = image.Variant;
  info.Os = image.OS;
  info.Author = image.Author;
  return info;
}

// Encodes afresh from the fields: whitespace and unknown keys of a parsed text are not kept, so
// the digest can differ from that of the original text.
Result<std::string> OCI1::Serialize() const { return json::Encode(static_cast<const ImageManifest&>(*this)); }

bool OCI1::CanChangeLayerCompression(std::string_view type) const {
  return CheckIsImage() && compressionVariantsRecognizeMIMEType(kOciLayerTypes, type);
}

}  // namespace manifest
