// The lookup file of a layer answers one question without being parsed: does the layer claim a file, or a
// chunk of one, with this digest, and where? It is built once from the layer's TOC. All numbers are
// little-endian:
//
//   header   version, length of a tag, length of its digest
//   filter   a Bloom filter of the digests, which answers most misses
//   lengths  of the three tables
//   tags     sorted, of one length: a raw digest, then offset and length of its location
//   vdata    locations, three varints each: position of the name, offset in the file, size
//   fnames   names, each behind its length
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"
#include "storage/chunked/format/format.h"

namespace storage::chunked::cache {

// The bytes of the lookup file for a TOC, whose layer has this drivers::DifferOutputFormat. A TOC that cannot
// be parsed gives a file without tags.
Result<std::string> buildCacheFile(std::string_view toc, int64_t output_format);

inline constexpr Sentinel ErrCorrupted{"corrupted cache file"};

// A view of a lookup file, whose bytes must outlive it. Any number of threads may search it.
struct cacheFile {
  struct Location {
    std::string_view name;
    int64_t offset = 0;
  };
  // Of a raw digest. Fails with ErrCorrupted where its tag points outside the tables.
  Result<std::optional<Location>> Find(std::string_view digest) const;

  uint64_t tagLen = 0, digestLen = 0;
  uint32_t k = 0;  // bits of the filter for each digest
  std::string_view filter, tags, vdata, fnames;
};

// Nothing for a file of another version, or one without tags.
Result<std::optional<cacheFile>> readCacheFileFromMemory(std::string_view bytes);

// The algorithm, a colon and the bytes of the hash.
Result<std::string> makeBinaryDigest(std::string_view digest);

// A digest of content, owner, mode and attributes: files that share it could be one inode.
std::string calculateHardLinkFingerprint(const format::FileMetadata& entry);

}  // namespace storage::chunked::cache
