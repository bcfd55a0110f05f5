// The files that were not found whole: which ranges of the blob they need, and how they are put together from
// those, from chunks of other layers' files and from holes.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "base/codec.h"
#include "base/ranges.h"
#include "storage/chunked/cache/cache.h"
#include "storage/chunked/differ/tree.h"

namespace storage::chunked::differ {

// One chunk of a file, and where it comes from.
struct missingPart {
  ByteRange SourceChunk;  // in the blob
  int64_t UncompressedSize = 0;
  bool Hole = false;
  std::optional<cache::originFile> OriginFile;

  bool Remote() const { return !Hole && !OriginFile; }
};

struct missingFile {
  const fileMetadata* File = nullptr;
  std::vector<missingPart> Parts;  // all of its content
};

// The ranges to ask for, fewer than `target` (which is at least 2): the narrowest gaps between remote parts
// are bridged, and all of up to 1 KiB. A local part in such a gap comes along anyway, and becomes remote.
std::vector<ByteRange> mergeMissingChunks(std::vector<missingFile>& files, size_t target);

struct Blob {
  RangeReader& source;
  codec::Format encoding;
  bool skipValidation = false;  // it was made here, together with its TOC
};

// Fetches and writes the files, which are in the order of the blob, and checks each against its digest.
Status retrieveMissingFiles(const Context& ctx, const Blob& blob, std::vector<missingFile> files, Tree& tree);

// Opens a regular file of another layer, never leaving that layer.
Result<std::shared_ptr<FileReader>> OpenOrigin(const cache::originFile& origin);

}  // namespace storage::chunked::differ
