// A layer without a TOC is fetched whole and made into a zstd:chunked blob in a local file. That saves no
// download, but its files are then shared with other layers, and later pulls find them.
#pragma once

#include <memory>
#include <string>

#include "base/digest.h"
#include "base/ranges.h"
#include "storage/chunked/toc/toc.h"

namespace storage::chunked::differ {

struct ConvertedBlob {
  std::unique_ptr<RangeReader> source;
  toc::Manifest manifest;
  digest::Digest uncompressed_digest;
};

// The files that it needs lie in the file system of `directory`, and have no name.
Result<ConvertedBlob> convertTarToZstdChunked(const Context& ctx, RangeReader& source,
                                              const digest::Digest& blob_digest, int64_t blob_size,
                                              const std::string& directory, toc::Share& share);

}  // namespace storage::chunked::differ
