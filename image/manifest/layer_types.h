// How a layer's MIME type changes when the layer is compressed, decompressed, encrypted or decrypted. Each
// manifest format has its own table of which types belong together.
#pragma once

#include <array>
#include <span>
#include <string>
#include <string_view>

#include "base/error.h"
#include "image/types/types.h"

namespace manifest {

// The forms of one kind of layer. An empty type: the form is known, but the format cannot express it.
struct LayerTypeSet {
  std::string_view uncompressed, gzip, zstd;
};
using LayerTypes = std::span<const LayerTypeSet>;
extern const LayerTypes kSchema1LayerTypes, kSchema2LayerTypes, kOciLayerTypes;

bool compressionVariantsRecognizeMIMEType(LayerTypes types, std::string_view type);
// The type after the compression that `info` reports. Fails with a
// ManifestLayerCompressionIncompatibilityError when the format cannot express it.
Result<std::string> updatedMIMEType(LayerTypes types, std::string_view type, const BlobInfo& info);

Result<std::string> getEncryptedMediaType(std::string_view type);
Result<std::string> getDecryptedMediaType(std::string_view type);

}  // namespace manifest
