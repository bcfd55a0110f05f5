// UpdatedImage: layer edits, the embedded name, and the way from one manifest format to another.
//
// The layer edits of a caller are in terms of the format that it sees. A converter therefore first rewrites
// them to fit the layers of the new format, and the new view then applies them: schema 1 lists the steps that
// changed no files as layers of their own, the other formats do not; OCI knows encrypted layers and zstd,
// Docker does not.
#include <algorithm>
#include <map>

#include "base/json.h"
#include "base/log.h"
#include "base/text.h"
#include "image/view/empty_layer.h"
#include "image/view/format_view.h"

namespace view {

namespace {

using manifest::kEncryptedSuffix;

// Null when no other format is asked for.
Result<std::unique_ptr<Image>> convertManifestIfRequiredWithUpdate(
    const Context& ctx, const ManifestUpdateOptions& options,
    const std::map<std::string_view, manifestConvertFn>& converters) {
  // Success with a null pointer, not an error: the caller then goes on to edit a copy in its own
  // format.
  if (options.ManifestMIMEType.empty()) return std::unique_ptr<Image>();
  // The schema 2 and OCI views do not list their own type here. Asking them for the format they
  // already have therefore ends in the error below; to stay in the format, leave the type empty.
  const auto converter = converters.find(options.ManifestMIMEType);
  if (converter == converters.end())
    return Errorf("Unsupported conversion type: {}", options.ManifestMIMEType);
  // The converter rewrites the edits in place, so it gets a copy of the caller's const options.
  ManifestUpdateOptions rest = options;
  const auto converted = TRY(converter->second(ctx, rest));
  // The new view already has the wanted format. With the type still set, a schema 2 or OCI view
  // would look for a converter to itself and fail. What remains are the rewritten edits and the
  // embedded reference.
  rest.ManifestMIMEType.clear();
  return converted->UpdatedImage(ctx, rest);
}

// One kind of layer in its two spellings; the table is searched by either side.
struct LayerTypePair {
  std::string_view docker, oci;
};
// Foreign stays foreign and gzip stays gzip in both directions. Zstd and encrypted types are
// absent because they have no Docker counterpart; dockerLayerType names them in its errors.
constexpr LayerTypePair kLayerTypePairs[] = {
    {manifest::kSchema2LayerType, manifest::kOciLayerType},
    {manifest::kSchema2LayerGzipType, manifest::kOciLayerGzipType},
    {manifest::kSchema2ForeignLayerType, manifest::kOciForeignLayerType},
    {manifest::kSchema2ForeignLayerGzipType, manifest::kOciForeignLayerGzipType}};

// Compares whole types, so an encrypted zstd type matches only after withoutSuffix has shortened
// it.
bool isZstdLayerType(std::string_view type) {
  return type == manifest::kOciLayerZstdType || type == manifest::kOciForeignLayerZstdType;
}

// The result points into the characters of the argument. It equals the argument when the suffix is
// absent, which is how dockerLayerType tells an encrypted type from a plain one.
std::string_view withoutSuffix(std::string_view type, std::string_view suffix) {
  return type.ends_with(suffix) ? type.substr(0, type.size() - suffix.size()) : type;
}

// Accepts only the Docker spelling: a schema 2 manifest that already carries an OCI type fails
// here, while dockerLayerType lets a Docker type pass.
Result<std::string> ociLayerType(std::string_view type) {
  for (const auto& pair : kLayerTypePairs) {
    if (type == pair.docker) return std::string(pair.oci);
  }
  return Errorf("Unknown media type during manifest conversion: {}", Quote(type));
}

Result<std::string> dockerLayerType(std::string_view type) {
  const auto find = [](std::string_view t) {
    return std::ranges::find(kLayerTypePairs, t, &LayerTypePair::oci);
  };
  if (const auto* pair = find(type); pair != std::end(kLayerTypePairs)) return std::string(pair->docker);
  // A layer in an OCI manifest that already has a Docker type keeps it.
  if (std::ranges::find(kLayerTypePairs, type, &LayerTypePair::docker) != std::end(kLayerTypePairs)) {
    return std::string(type);
  }
  // From here on the conversion fails in any case; the tests only choose the message that explains
  // why.
  if (isZstdLayerType(type)) {
    return Errorf("Error during manifest conversion: {}: zstd compression is not supported for docker images",
                  Quote(type));
  }
  // An OCI gzip type followed by the suffix gets the message about encryption. An unknown type
  // with the same suffix falls through to the general one.
  const std::string_view plain = withoutSuffix(type, kEncryptedSuffix);
  if (plain != type && (isZstdLayerType(plain) || find(plain) != std::end(kLayerTypePairs))) {
    return Errorf("during manifest conversion: encrypted layers ({}) are not supported in docker images",
                  Quote(type));
  }
  return Errorf("Unknown media type during manifest conversion: {}", Quote(type));
}

// Edits are matched to layers by position alone, so a differing count cannot be interpreted and
// ends the conversion.
Error wrongEditCount(size_t edits, size_t layers) {
  return Errorf("Error converting image: layer edits for {} layers vs {} existing layers", edits, layers);
}
Error noHistory(std::string_view type) {
  return Errorf("Cannot convert an image with 0 history entries to {}", type);
}

// The ID that a legacy manifest gives to a layer: of its blob and everything that distinguishes it.
Result<std::string> v1IDFromBlobDigestAndComponents(const digest::Digest& blob,
                                                    const std::vector<std::string>& others) {
  TRY(blob.Validate());
  std::string text(blob.Encoded());
  // Each component adds a space, even an empty one. With the encoded digest "ab", a parent "cd"
  // hashes "ab cd", and the empty parent of the base layer hashes "ab " with its trailing space.
  // Skipping empty components would change the IDs.
  for (const std::string& other : others) text += " " + other;
  return std::string(digest::FromBytes(text).Encoded());
}

// The legacy record of the newest layer: the whole configuration, but for what the manifest itself tells.
Result<std::string> v1ConfigFromConfigJSON(std::string_view config, const std::string& id,
                                           const std::string& parent, bool throwaway) {
  // Raw members carry over fields that this code does not know, without interpreting their values.
  auto members = TRY((json::Decode<std::map<std::string, json::Raw>>(config)));
  members.erase("rootfs");
  members.erase("history");
  // The record has its own, which are read in any letter case.
  std::erase_if(members, [](const auto& member) { return InSlice({"parent", "throwaway"}, member.first); });
  members["id"] = json::Raw(json::Encode(id));
  // The parent is empty only for an image with a single history entry; the member is then left out
  // instead of being written as an empty string.
  if (!parent.empty()) members["parent"] = json::Raw(json::Encode(parent));
  if (throwaway) members["throwaway"] = json::Raw("true");
  return json::Encode(members);
}

// The schema 1 manifest names this blob for every step without files, but no layer of the source
// stands for it. The conversion itself must therefore bring it to the destination.
Status uploadEmptyLayer(const Context& ctx, ImageDestination& destination) {
  LogDebug("Uploading empty layer during conversion to schema 1");
  StringReader stream{std::string(EmptyLayerGzip)};
  const BlobInfo info{.Digest = digest::Digest(kEmptyLayerGzipDigest), .Size = EmptyLayerGzip.size()};
  const auto uploaded = TRY(destination.PutBlobWithOptions(ctx, stream, info, {.Cache = &SharedNoCache()}),
                            "uploading empty layer");
  // The manifest will refer to the blob by kEmptyLayerGzipDigest. If the destination stored it
  // under another digest, that reference would lead nowhere.
  if (uploaded.Digest == info.Digest) return {};
  return Errorf("Internal error: Uploaded empty layer has digest {} instead of {}",
                Quote(uploaded.Digest.String()), info.Digest);
}

}  // namespace

// ---- Docker schema 1 ----

Result<std::unique_ptr<Image>> manifestSchema1::UpdatedImage(const Context& ctx,
                                                             const ManifestUpdateOptions& options) {
  // Both schema 1 types count as the present format and go straight to the edits below. An empty
  // type enters the branch, but yields null and comes out again.
  if (options.ManifestMIMEType != manifest::kSchema1Type &&
      options.ManifestMIMEType != manifest::kSignedSchema1Type) {
    auto converted = TRY(convertManifestIfRequiredWithUpdate(
        ctx, options,
        {{manifest::kSchema2Type,
          [this](const Context&, ManifestUpdateOptions& o) -> Converted {
            return TRY(convertToManifestSchema2(o));
          }},
         {manifest::kOciManifestType, [this](const Context& c, ManifestUpdateOptions& o) -> Converted {
            // Both steps work on the same options: the first drops the edits of throwaway entries,
            // the second fits the remaining ones to the OCI layers.
            return TRY(TRY(convertToManifestSchema2(o))->convertToManifestOCI1(c, o));
          }}}));
    if (converted) return converted;
  }
  // Edits go to a copy, so this view keeps describing the manifest it was made from.
  auto copy = std::make_unique<manifestSchema1>(*this);
  if (options.LayerInfos) TRY(copy->m.UpdateLayerInfos(*options.LayerInfos));
  // Without a reference the embedded name stays as it is. A reference without a tag clears the old
  // tag, because an empty string stands for none.
  if (options.EmbeddedDockerReference) {
    copy->m.Name = options.EmbeddedDockerReference->Path();
    copy->m.Tag = options.EmbeddedDockerReference->Tag().value_or("");
  }
  return memoryImageFromManifest(std::move(copy));
}

// Builds a configuration from the history entries, since schema 1 has no separate blob for it, and
// keeps only the layers that are not throwaway. OCIConfig calls this with empty options, so sizes
// and DiffIDs may be missing; if given, they must cover every entry, throwaway ones included.
Result<std::unique_ptr<manifestSchema2>> manifestSchema1::convertToManifestSchema2(
    ManifestUpdateOptions& options) const {
  const size_t count = m.History.size();
  const std::vector<BlobInfo>& uploaded = options.InformationOnly.LayerInfos;
  const std::vector<digest::Digest>& diff_ids = options.InformationOnly.LayerDiffIDs;
  if (count == 0) return noHistory(manifest::kSchema2Type);
  if (count != m.FSLayers.size()) {
    return Errorf("Inconsistent schema 1 manifest: {} history entries, {} fsLayers entries", count,
                  m.FSLayers.size());
  }
  if (!uploaded.empty() && uploaded.size() != count) {
    return Errorf("Internal error: uploaded {} blobs, but schema1 manifest has {} fsLayers", uploaded.size(),
                  count);
  }
  if (!diff_ids.empty() && diff_ids.size() != count) {
    return Errorf("Internal error: collected {} DiffID values, but schema1 manifest has {} fsLayers",
                  diff_ids.size(), count);
  }
  if (options.LayerInfos && options.LayerInfos->size() != count) {
    return wrongEditCount(options.LayerInfos->size(), count);
  }

  // Remains unset, not an empty list, when all entries are throwaway.
  std::optional<std::vector<manifest::Schema2Descriptor>> layers;
  std::vector<BlobInfo> edits;
  std::vector<digest::Digest> layer_diff_ids;
  for (size_t i = 0; i < count; ++i) {  // from the base layer, which the manifest has last
    // The manifest runs from newest to base; the uploads, DiffIDs and edits run from the base.
    // With 3 entries, i = 0 reads entry 2 of the manifest but element 0 of the others.
    const size_t at = count - 1 - i;
    // Skipping comes before all three appends, so layers, edits and DiffIDs stay parallel. If the
    // middle one of 3 entries is throwaway, each list that is filled gets 2 elements, from i = 0
    // and i = 2.
    if (m.ExtractedV1Compatibility[at].ThrowAway) continue;
    if (!layers) layers.emplace();
    layers->push_back({.MediaType = manifest::kSchema2LayerGzipType,
                       .Size = uploaded.empty() ? 0 : uploaded[i].Size,
                       .Digest = m.FSLayers[at].BlobSum});
    if (options.LayerInfos) edits.push_back((*options.LayerInfos)[i]);
    layer_diff_ids.push_back(diff_ids.empty() ? digest::Digest() : diff_ids[i]);
  }

  std::string config = TRY(m.ToSchema2Config(layer_diff_ids));
  // Size and digest describe exactly the bytes encoded above, so they must be taken before the
  // string is moved into the Configuration.
  manifest::Schema2Descriptor descriptor{.MediaType = manifest::kSchema2ConfigType,
                                         .Size = static_cast<int64_t>(config.size()),
                                         .Digest = digest::FromBytes(config)};
  // Only now, as the loop still reads the caller's edits. Absent edits stay absent.
  if (options.LayerInfos) options.LayerInfos = std::move(edits);
  return std::make_unique<manifestSchema2>(
      Configuration{.blob = std::move(config)},
      manifest::Schema2FromComponents(std::move(descriptor), std::move(layers)));
}

// ---- Docker schema 2 ----

Result<std::unique_ptr<Image>> manifestSchema2::UpdatedImage(const Context& ctx,
                                                             const ManifestUpdateOptions& options) {
  // Both schema 1 types lead to the same conversion.
  const manifestConvertFn to_schema1 = [this](const Context& c, ManifestUpdateOptions& o) -> Converted {
    return TRY(convertToManifestSchema1(c, o));
  };
  auto converted = TRY(convertManifestIfRequiredWithUpdate(
      ctx, options,
      {{manifest::kSchema1Type, to_schema1},
       {manifest::kSignedSchema1Type, to_schema1},
       {manifest::kOciManifestType, [this](const Context& c, ManifestUpdateOptions& o) -> Converted {
          return TRY(convertToManifestOCI1(c, o));
        }}}));
  if (converted) return converted;
  auto copy = std::make_unique<manifestSchema2>(*this);
  // The embedded reference is not used in this format. On the way to schema 1 it stays in the
  // options, and the new view applies it.
  if (options.LayerInfos) TRY(copy->m.UpdateLayerInfos(*options.LayerInfos));
  return memoryImageFromManifest(std::move(copy));
}

// Re-encodes the configuration, so its digest can differ from that of the source, and always
// leaves edits in the options, even if the caller gave none.
Result<std::unique_ptr<manifestOCI1>> manifestSchema2::convertToManifestOCI1(const Context& ctx,
                                                                             ManifestUpdateOptions& options) {
  // Through the record, so that nothing remains that the OCI form does not know.
  const manifest::ImageConfig image = TRY(OCIConfig(ctx));
  std::string config = json::Encode(image);
  manifest::Descriptor descriptor{.MediaType = manifest::kOciConfigType,
                                  .Digest = digest::FromBytes(config),
                                  .Size = static_cast<int64_t>(config.size())};
  std::vector<manifest::Descriptor> layers;
  for (const BlobInfo& layer : LayerInfos()) {
    auto type = TRY(ociLayerType(layer.MediaType));
    layers.push_back(
        {.MediaType = std::move(type), .Digest = layer.Digest, .Size = layer.Size, .URLs = layer.URLs});
  }
  // Docker manifests call an uncompressed layer compressed, too. Whoever reads an OCI image goes by the type.
  const std::vector<digest::Digest>& diff_ids = image.RootFS.DiffIDs;
  // Without edits from the caller, the manifest's own layers serve as edits, so that the loop has
  // something to mark and the new view corrects the layer types.
  if (!options.LayerInfos) options.LayerInfos = LayerInfos();
  // The number of DiffIDs comes from the configuration and may differ from the number of layers;
  // the shorter list sets the limit.
  for (size_t i = 0; i < std::min(options.LayerInfos->size(), diff_ids.size()); ++i) {
    BlobInfo& edit = (*options.LayerInfos)[i];
    // A DiffID is the digest of the uncompressed tar. If the blob has that same digest, it is not
    // compressed; a gzip blob has a different digest and keeps its edit.
    if (edit.Digest != diff_ids[i]) continue;
    edit.CompressionOperation = LayerCompression::kDecompress;
    edit.CompressionAlgorithm = nullptr;
  }
  // The new bytes take precedence over the source in Configuration::Get, so the old configuration
  // is not fetched in their place.
  return std::make_unique<manifestOCI1>(
      Configuration{configuration_.source, std::move(config)},
      manifest::OCI1FromComponents(std::move(descriptor), std::move(layers)));
}

// Walks the history from the base, giving every step a layer entry and an ID chained to its
// parent, and fills the manifest from its end. Steps without files refer to the shared empty
// layer, which is uploaded as a side effect.
Result<std::unique_ptr<manifestSchema1>> manifestSchema2::convertToManifestSchema1(
    const Context& ctx, ManifestUpdateOptions& options) {
  ImageDestination* destination = options.InformationOnly.Destination;
  // Required even if no step is empty, because the destination also supplies the name for the
  // manifest.
  if (!destination) return Errorf("Internal error: conversion to schema 1 without a destination");
  const std::vector<BlobInfo> layers = LayerInfos();
  if (options.LayerInfos && options.LayerInfos->size() != layers.size()) {
    return wrongEditCount(options.LayerInfos->size(), layers.size());
  }
  // The exact text is kept beside the decoded form: it goes into the newest ID and is the base of
  // the newest record.
  const std::string config = TRY(ConfigBlob(ctx));
  const auto image = TRY(json::Decode<manifest::Schema2Image>(config));
  const size_t count = image.History.size();
  if (count == 0) return noHistory(manifest::kSignedSchema1Type);
  // The loop below takes layers[next_layer] without checking the index, so the counts must match
  // beforehand. A history of 5 entries with 2 empty ones needs exactly 3 layers.
  const auto needed = static_cast<size_t>(
      std::ranges::count_if(image.History, [](const manifest::Schema2History& h) { return !h.EmptyLayer; }));
  if (needed > layers.size()) {
    return Errorf("Invalid image configuration, needs more than the {} distributed layers", layers.size());
  }
  if (needed < layers.size()) {
    // The newest layers would silently be missing from the result.
    return Errorf("Invalid image configuration, its history has only {} of the {} distributed layers", needed,
                  layers.size());
  }

  std::vector<manifest::Schema1FSLayers> fs_layers(count);
  std::vector<manifest::Schema1History> history(count);
  std::vector<BlobInfo> edits;
  std::string parent, grandparent;
  size_t next_layer = 0;
  bool empty_uploaded = false;
  for (size_t j = 0; j < count; ++j) {
    const manifest::Schema2History& entry = image.History[j];
    // Starts out as the empty layer; a step with files replaces the digest.
    BlobInfo blob{.Digest = digest::Digest(kEmptyLayerGzipDigest), .Size = EmptyLayerGzip.size()};
    if (!entry.EmptyLayer) {
      blob.Digest = layers[next_layer].Digest;
      if (options.LayerInfos) edits.push_back((*options.LayerInfos)[next_layer]);
      ++next_layer;
    } else {
      // One upload serves all empty steps, and an image without any uploads nothing.
      if (!empty_uploaded) TRY(uploadEmptyLayer(ctx, *destination));
      empty_uploaded = true;
      // The new view gets one edit for each history entry. A history of layer, empty, layer turns
      // 2 edits into 3, with this blob in the middle.
      if (options.LayerInfos) edits.push_back(blob);
    }
    // Including the parent keeps IDs apart when blobs repeat: two empty steps in a row have the
    // same digest but different parents.
    const std::string id = TRY(v1IDFromBlobDigestAndComponents(blob.Digest, {parent}));
    const manifest::Schema1V1Compatibility record{.ID = id,
                                                  .Parent = parent,
                                                  .Comment = entry.Comment,
                                                  .Created = entry.Created,
                                                  .ContainerConfig = {{entry.CreatedBy}},
                                                  .Author = entry.Author,
                                                  .ThrowAway = entry.EmptyLayer};
    // Turns the order around: with 3 entries, j = 0 fills index 2 and j = 2 fills index 0, the
    // newest.
    fs_layers[count - 1 - j].BlobSum = blob.Digest;
    history[count - 1 - j].V1Compatibility = json::Encode(record);
    // After the last round, parent is the ID of the newest entry and grandparent that of the one
    // below it, or empty if there is just one.
    grandparent = std::exchange(parent, id);
  }

  // The newest entry carries the configuration, and its ID depends on it.
  const std::string id = TRY(v1IDFromBlobDigestAndComponents(fs_layers[0].BlobSum, {grandparent, config}));
  // Replaces the record that the loop wrote. Changing this ID breaks no chain, since no other
  // entry has the newest one as its parent.
  history[0].V1Compatibility =
      TRY(v1ConfigFromConfigJSON(config, id, grandparent, image.History.back().EmptyLayer));

  if (options.LayerInfos) options.LayerInfos = std::move(edits);
  const ImageReferencePtr reference = destination->Reference();
  return std::make_unique<manifestSchema1>(
      TRY(manifest::Schema1FromComponents(reference ? reference->DockerReference() : std::nullopt,
                                          std::move(fs_layers), std::move(history), image.Architecture)));
}

// ---- OCI ----

Result<std::unique_ptr<Image>> manifestOCI1::UpdatedImage(const Context& ctx,
                                                          const ManifestUpdateOptions& options) {
  // The order matters: the first step takes decryption and zstd edits out of the options, the
  // second adds edits for the empty steps to what is left.
  const manifestConvertFn to_schema1 = [this](const Context& c, ManifestUpdateOptions& o) -> Converted {
    return TRY(TRY(convertToManifestSchema2(o))->convertToManifestSchema1(c, o));
  };
  auto converted = TRY(convertManifestIfRequiredWithUpdate(
      ctx, options,
      {{manifest::kSchema1Type, to_schema1},
       {manifest::kSignedSchema1Type, to_schema1},
       {manifest::kSchema2Type, [this](const Context&, ManifestUpdateOptions& o) -> Converted {
          return TRY(convertToManifestSchema2(o));
        }}}));
  if (converted) return converted;
  auto copy = std::make_unique<manifestOCI1>(*this);
  if (options.LayerInfos) TRY(copy->m.UpdateLayerInfos(*options.LayerInfos));
  return memoryImageFromManifest(std::move(copy));
}

// Splits the edits in two: what must happen to the OCI manifest first, because the Docker formats have no
// words for it (decrypting, leaving zstd), and the rest, which stays in the options. Absent: nothing of that
// kind.
Result<std::optional<std::vector<BlobInfo>>> manifestOCI1::layerEditsOfOCIOnlyFeatures(
    ManifestUpdateOptions& options) const {
  using Edits = std::optional<std::vector<BlobInfo>>;
  // Without edits nothing is decrypted or recompressed, so an encrypted or zstd layer is later
  // refused by dockerLayerType.
  if (!options.LayerInfos) return Edits();
  // The first list starts from the manifest's own layers, so an entry that receives no operation
  // asks for no change. New digests and sizes from the caller remain in the rest.
  std::vector<BlobInfo> first = LayerInfos(), rest = *options.LayerInfos;
  if (first.size() != rest.size()) {
    return Errorf("preparing to decrypt before conversion: {} layers vs. {} layer edits", first.size(),
                  rest.size());
  }
  bool needed = false;
  for (size_t i = 0; i < first.size(); ++i) {
    std::string_view type = first[i].MediaType;
    if (rest[i].CryptoOperation == LayerCrypto::kDecrypt) {
      needed = true;
      // Moved, not copied: otherwise the Docker view would be asked to decrypt once more.
      first[i].CryptoOperation = std::exchange(rest[i].CryptoOperation, LayerCrypto::kKeep);
      // Lets an encrypted zstd layer count as zstd below, so that one with both a decrypt and a
      // compression edit has both moved. Without a decrypt edit the suffix stays and the type does
      // not match.
      type = withoutSuffix(type, kEncryptedSuffix);
    }
    if (isZstdLayerType(type)) {
      needed = true;
      first[i].CompressionOperation = std::exchange(rest[i].CompressionOperation, LayerCompression::kKeep);
      first[i].CompressionAlgorithm = std::exchange(rest[i].CompressionAlgorithm, nullptr);
    }
  }
  // The options have not been touched at this point, as only the local copies were changed.
  if (!needed) return Edits();
  options.LayerInfos = std::move(rest);
  return Edits(std::move(first));
}

// Applies the edits that only OCI can express to a copy of the manifest, then translates the
// resulting layer types. The remaining edits stay in the options for the caller to apply to the
// new view.
Result<std::unique_ptr<manifestSchema2>> manifestOCI1::convertToManifestSchema2(
    ManifestUpdateOptions& options) const {
  TRY(m.CheckIsImage());
  manifest::OCI1 oci = m;
  // Must precede the loop over the layers, which has to see the types as they are after decryption
  // and recompression.
  if (const auto edits = TRY(layerEditsOfOCIOnlyFeatures(options))) TRY(oci.UpdateLayerInfos(*edits));
  manifest::Schema2Descriptor config{.MediaType = manifest::kSchema2ConfigType,
                                     .Size = oci.Config.Size,
                                     .Digest = oci.Config.Digest,
                                     .URLs = oci.Config.URLs};
  std::vector<manifest::Schema2Descriptor> layers;
  for (const manifest::LayerInfo& layer : oci.LayerInfos()) {
    // A single layer without a Docker type fails the whole conversion; none is dropped.
    auto type = TRY(dockerLayerType(layer.MediaType));
    layers.push_back(
        {.MediaType = std::move(type), .Size = layer.Size, .Digest = layer.Digest, .URLs = layer.URLs});
  }
  // The configuration stays the same blob, which a view that was itself converted holds in memory only.
  return std::make_unique<manifestSchema2>(
      configuration_, manifest::Schema2FromComponents(std::move(config), std::move(layers)));
}

}  // namespace view
