// Turns a layer's tar stream into a zstd:chunked blob (see storage/chunked/format) while it is written.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>

#include "base/error.h"
#include "base/io.h"

namespace storage::chunked::compressor {

// What is written to the result must be an uncompressed tar stream without sparse members and without
// repeated paths. The blob goes to `to`, which is borrowed and not closed; it is complete, and the layer's
// annotations are set, when Close has succeeded. Without a level the compression is the best.
Result<std::unique_ptr<Writer>> ZstdCompressor(Writer& to, std::map<std::string, std::string>& annotations,
                                               std::optional<int> level = std::nullopt);

}  // namespace storage::chunked::compressor
