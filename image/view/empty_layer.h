// The layer of a step that changed no files, as legacy manifests want to see one: an empty tar archive,
// compressed. Its digest is known to registries and stores, so the bytes must be exactly these.
#pragma once

#include <string_view>

#include "base/digest.h"

namespace view {

inline constexpr std::string_view EmptyLayerGzip(
    "\x1f\x8b\x08\x00\x00\x09\x6e\x88\x00\xff\x62\x18\x05\xa3\x60\x14"
    "\x8c\x58\x00\x08\x00\x00\xff\xff\x2e\xaf\xb5\xef\x00\x04\x00\x00",
    32);
inline constexpr char kEmptyLayerGzipDigest[] =
    "sha256:a3ed95caeb02ffe68cdd9fd84406680ae93d633cb16422d00e8a7c22955b46d4";

}  // namespace view
