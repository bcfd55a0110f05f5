/*
 * Turns one layer MIME type into another by table lookup: the row that contains the given type is
 * found, and the column for the wanted compression is read from it. updatedMIMEType chooses the
 * column from what a BlobInfo reports. A type in no row is an ordinary error, while an empty cell
 * gives the incompatibility error, so callers can tell the two apart. Encryption does not use the
 * tables; it adds or removes a suffix.
 */
#include "image/manifest/layer_types.h"

#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "image/manifest/manifest.h"

namespace manifest {

namespace {

// In schema 1 every layer has the same type, which also stands for an uncompressed one.
constexpr LayerTypeSet kSchema1Sets[] = {{kSchema2LayerGzipType, kSchema2LayerGzipType, ""}};
// The row order matters, since a row's index here is also used for the OCI table: foreign layers
// are 0, ordinary ones 1.
constexpr LayerTypeSet kSchema2Sets[] = {{kSchema2ForeignLayerType, kSchema2ForeignLayerGzipType, ""},
                                         {kSchema2LayerType, kSchema2LayerGzipType, ""}};
constexpr LayerTypeSet kOciSets[] = {  // in the order of the former
    {kOciForeignLayerType, kOciForeignLayerGzipType, kOciForeignLayerZstdType},
    {kOciLayerType, kOciLayerGzipType, kOciLayerZstdType}};

const LayerTypeSet* findCompressionMIMETypeSet(LayerTypes types, std::string_view type) {
  // Empty text would otherwise match the cells left empty for forms that a format cannot express.
  if (type.empty()) return nullptr;
  const auto set = std::ranges::find_if(types, [&](const LayerTypeSet& s) {
    return type == s.uncompressed || type == s.gzip || type == s.zstd;
  });
  return set == types.end() ? nullptr : &*set;
}

// The form of the layer in the algorithm's compression, or without any (null).
Result<std::string> compressionVariantMIMEType(LayerTypes types, std::string_view type,
                                               const compression::Algorithm* algorithm) {
  if (type.empty()) return Errorf("cannot update unknown MIME type");
  const LayerTypeSet* set = findCompressionMIMETypeSet(types, type);
  // Some builders put the layers of a Docker image into an OCI manifest as they are, with Docker's types.
  const LayerTypeSet* docker = findCompressionMIMETypeSet(kSchema2Sets, type);
  // The same index gives the matching OCI row: Docker's ordinary layer is in row 1, so compressing
  // it with gzip yields kOciLayerGzipType. The table is recognized by its address, so a copy of it
  // would not get this treatment.
  if (!set && docker && types.data() == kOciSets) set = &kOciSets[docker - kSchema2Sets];
  if (!set)
    return Errorf("unsupported MIME type for {}: {}", algorithm ? "compression" : "decompression",
                  Quote(type));

  // The base name is used so that variants of an algorithm share its column.
  const std::string_view name = algorithm ? algorithm->BaseVariantName() : "";
  auto incompatible = [](std::string text) {
    return Error::Of(ManifestLayerCompressionIncompatibilityError{std::move(text)});
  };
  if (!name.empty() && name != "gzip" && name != "zstd") {
    return incompatible(
        fmt::format("unknown compressed with algorithm {} variant for type {}", name, Quote(type)));
  }
  // For a schema 2 layer, zstd finds an empty cell and fails below. For schema 1, decompression
  // returns the type it was given.
  const std::string_view variant = name.empty() ? set->uncompressed : name == "gzip" ? set->gzip : set->zstd;
  if (!variant.empty()) return std::string(variant);
  if (name.empty())
    return incompatible(fmt::format("uncompressed variant is not supported for type {}", Quote(type)));
  return incompatible(fmt::format("{} compression is not supported for type {}", name, Quote(type)));
}

}  // namespace

const LayerTypes kSchema1LayerTypes = kSchema1Sets, kSchema2LayerTypes = kSchema2Sets,
                 kOciLayerTypes = kOciSets;

bool compressionVariantsRecognizeMIMEType(LayerTypes types, std::string_view type) {
  return findCompressionMIMETypeSet(types, type) != nullptr;
}

Result<std::string> updatedMIMEType(LayerTypes types, std::string_view type, const BlobInfo& info) {
  switch (info.CompressionOperation) {
    case LayerCompression::kKeep:
      // Without an algorithm the type is returned unchecked, even if no table knows it.
      if (!info.CompressionAlgorithm) return std::string(type);
      return compressionVariantMIMEType(types, type, info.CompressionAlgorithm);
    case LayerCompression::kDecompress:
      return compressionVariantMIMEType(types, type, nullptr);
    case LayerCompression::kCompress:
      if (info.CompressionAlgorithm)
        return compressionVariantMIMEType(types, type, info.CompressionAlgorithm);
      LogDebug(
          "Error preparing updated manifest: blob {} was compressed but does not specify by which algorithm: "
          "falling back to use the original blob",
          Quote(info.Digest.String()));
      return std::string(type);
  }
  // Reached only with a value outside the enumeration.
  return Errorf("unknown compression operation ({})", static_cast<int>(info.CompressionOperation));
}

Result<std::string> getEncryptedMediaType(std::string_view type) {
  const std::vector<std::string> parts = Split(type, "+");
  // Starting at the second part relies on Split returning at least one, even for empty text.
  if (std::find(parts.begin() + 1, parts.end(), "encrypted") != parts.end()) {
    return Errorf("unsupported mediaType: {} already encrypted", Quote(type));
  }
  // Only the part before the first "+" is compared, so the compressed OCI forms pass along with
  // the plain one.
  if (parts[0] != kSchema2LayerGzipType && parts[0] != kOciLayerType && parts[0] != kOciForeignLayerType) {
    return Errorf("unsupported mediaType to encrypt: {}", Quote(type));
  }
  return std::string(type) + kEncryptedSuffix;
}

Result<std::string> getDecryptedMediaType(std::string_view type) {
  // Only a suffix at the very end counts, and removing it restores exactly what
  // getEncryptedMediaType was given.
  if (!type.ends_with(kEncryptedSuffix)) return Errorf("unsupported mediaType to decrypt: {}", Quote(type));
  return std::string(type.substr(0, type.size() - std::string_view(kEncryptedSuffix).size()));
}

}  // namespace manifest
