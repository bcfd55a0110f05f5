// The table of contents (TOC) of a zstd:chunked or eStargz blob, as partial retrieval needs it: fetched with
// ranged reads, checked against its digest, against its tar-split and against itself, and turned into one
// record a file. It is a stranger's: no number in it is used before mergeTocEntries has accepted it.
//
// Called by the differ, and by the layers cache for stored tables. Nothing here keeps state.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/budget.h"
#include "base/codec.h"
#include "base/context.h"
#include "base/digest.h"
#include "base/limits.h"
#include "base/ranges.h"
#include "storage/chunked/format/format.h"

namespace storage::chunked::toc {

// What partial retrieval keeps with a layer, as big data: the TOC as it stood in the blob, and the record
// below.
inline constexpr char kManifestKey[] = "zstd-chunked-manifest";
inline constexpr char kLayerDataKey[] = "zstd-chunked-layer-data";
struct chunkedLayerData {
  int64_t Format = 0;  // a drivers::DifferOutputFormat
  static constexpr auto JsonFields() { return std::tuple(Field("format", &chunkedLayerData::Format)); }
};

// ---- Reading ----

// A tar-split that describes the same members as its TOC.
struct TarSplit {
  std::string gzip;
  int64_t stream_size = 0;  // of the archive
};

struct Manifest {
  codec::Format encoding = codec::Format::kNone;  // of the blob's chunks
  std::string text;
  std::shared_ptr<const format::TOC> toc;
  int64_t offset = 0;  // of the TOC in the blob: no file's data goes beyond it
  std::optional<TarSplit> tar_split;
};

// What the tables of all layers of an image may take: they are kept until it is committed.
struct Allowance {
  Budget bytes{limits::kTocs, "bytes of tables"};
  Budget entries{limits::kTocEntries, "entries and attributes"};
};
// What those of one layer take.
struct Share {
  explicit Share(Allowance& all) : bytes(all.bytes), entries(all.entries) {}
  Charge bytes, entries;
};

// One request, for the positions that the annotations name. The digest is that of the compressed TOC.
Result<Manifest> readZstdChunkedManifest(const Context& ctx, RangeReader& source,
                                         const digest::Digest& toc_digest,
                                         const std::map<std::string, std::string>& annotations, Share& share);
// Two requests: the footer, then the TOC. The digest is that of the plain TOC. Its entries come without the
// three that eStargz adds for itself.
Result<Manifest> readEstargzChunkedManifest(const Context& ctx, RangeReader& source, int64_t blob_size,
                                            const digest::Digest& toc_digest, Share& share);

// The result has a list of entries, also where the text has none. Empty files without a digest get theirs.
// Counts entries and their attributes.
Result<format::TOC> unmarshalToc(std::string_view text, Charge& count);
// The same for who needs one entry at a time: all of them take three times the memory of their text.
using EntrySink = std::function<void(format::FileMetadata&& entry)>;
Result<format::TOC> unmarshalToc(std::string_view text, Charge& count, const EntrySink& take);

// Reads a plain tar-split to its end, and returns the size of the archive that it describes. Fails unless
// that archive has exactly the TOC's members in their order, and is put together from nothing but their
// content.
Result<int64_t> ensureTOCMatchesTarSplit(const format::TOC& toc, Reader& tar_split);

// The next stream of a request, which must have one.
Result<Reader*> NextRange(RangeStreams& streams);

// ---- One record a file ----

// A run of a file's content that can be decoded alone.
struct Chunk {
  ByteRange encoded;                  // in the blob; other data may follow the chunk's own
  int64_t size = 0;                   // plain
  const format::FileMetadata* entry;  // with its ChunkDigest and ChunkType
};

// Points into its TOC, which must outlive it.
struct fileMetadata {
  const format::FileMetadata* entry;
  char type = 0;              // a type flag of tar
  std::string name;           // clean, relative and without ".."; "." is the root
  std::vector<Chunk> chunks;  // all of a regular file's content
  bool skipSetAttrs = false;
};

// The members of the layer in their order. Fails unless their ranges ascend and end by the TOC, their chunks
// add up to their sizes, their names are distinct and lie inside the layer, and hard links lead to earlier
// members.
Result<std::vector<fileMetadata>> mergeTocEntries(const Manifest& manifest);

// Only the regular files, the first of each digest, named "ab/cdef…" after it and without attributes.
Result<std::vector<fileMetadata>> makeEntriesFlat(std::vector<fileMetadata> files);
Result<std::string> FlatName(const format::FileMetadata& regular_file);

Result<char> typeToTarType(std::string_view type);

// A name as fileMetadata has it; also for the targets of hard links.
Result<std::string> CleanName(const std::string& name);

// 'Ƥ' for 420: how messages quote a number.
std::string QuoteCodePoint(int64_t number);

}  // namespace storage::chunked::toc
