// The layout of zstd:chunked layers. To every zstd decoder such a layer is the plain tar stream. Behind the
// data stand three frames that decoders skip: a table of contents that says where the chunks of every file
// begin, the record from which the tar stream is put together again (storage/tarsplit), and a footer that
// locates both. The layer's annotations repeat the positions, so that a reader can fetch the table first and
// then only what it lacks.
//
// Written by storage/chunked/compressor, read by partial retrieval.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/codec.h"
#include "base/digest.h"
#include "base/error.h"
#include "base/io.h"
#include "base/json.h"
#include "base/tar.h"
#include "base/time.h"

namespace storage::chunked::format {

// Annotations of the layer.
inline constexpr std::string_view kManifestChecksumKey = "io.vantor.zstd-chunked.manifest-checksum";
inline constexpr std::string_view kManifestPositionKey = "io.vantor.zstd-chunked.manifest-position";
inline constexpr std::string_view kTarSplitPositionKey = "io.vantor.zstd-chunked.tarsplit-position";
// The digest of the table of contents of an eStargz layer.
inline constexpr std::string_view kEstargzTOCDigestKey = "containerd.io/snapshot/stargz/toc.digest";

inline constexpr uint64_t kManifestType = 1;  // the only one
inline constexpr size_t kFooterSize = 64;

inline constexpr std::string_view kTypeChunk = "chunk";   // a further chunk of the file before
inline constexpr std::string_view kChunkZeros = "zeros";  // of zero bytes only; "" is data

// An entry of the table: a member of the archive, or a further chunk of one.
struct FileMetadata {
  std::string Type;
  std::string Name;
  std::string Linkname;
  int64_t Mode = 0;
  int64_t Size = 0;
  int64_t UID = 0;
  int64_t GID = 0;
  std::optional<Time> ModTime, AccessTime, ChangeTime;
  int64_t Devmajor = 0;
  int64_t Devminor = 0;
  std::map<std::string, std::string> Xattrs;  // values in base64

  // Of members with content: its digest, and where its frames begin and end in the blob.
  std::string Digest;
  int64_t Offset = 0;
  int64_t EndOffset = 0;
  // Of all entries of a file with several chunks, the first of which the member's own entry describes.
  int64_t ChunkSize = 0;
  int64_t ChunkOffset = 0;  // within the content
  std::string ChunkDigest;
  std::string ChunkType;

  friend bool operator==(const FileMetadata&, const FileMetadata&) = default;

  static constexpr auto JsonFields() {
    using T = FileMetadata;
    return std::tuple(
        Field("type", &T::Type), Field("name", &T::Name), Field("linkName", &T::Linkname, OmitEmpty),
        Field("mode", &T::Mode, OmitEmpty), Field("size", &T::Size, OmitEmpty),
        Field("uid", &T::UID, OmitEmpty), Field("gid", &T::GID, OmitEmpty),
        Field("modtime", &T::ModTime, OmitEmpty), Field("accesstime", &T::AccessTime, OmitEmpty),
        Field("changetime", &T::ChangeTime, OmitEmpty), Field("devMajor", &T::Devmajor, OmitEmpty),
        Field("devMinor", &T::Devminor, OmitEmpty), Field("xattrs", &T::Xattrs, OmitEmpty),
        Field("digest", &T::Digest, OmitEmpty), Field("offset", &T::Offset, OmitEmpty),
        Field("endOffset", &T::EndOffset, OmitEmpty), Field("chunkSize", &T::ChunkSize, OmitEmpty),
        Field("chunkOffset", &T::ChunkOffset, OmitEmpty), Field("chunkDigest", &T::ChunkDigest, OmitEmpty),
        Field("chunkType", &T::ChunkType, OmitEmpty));
  }
};

struct TOC {
  int64_t Version = 1;
  std::optional<std::vector<FileMetadata>> Entries;  // absent, and written as null, when there are none
  digest::Digest TarSplitDigest;                     // of the compressed record; may be empty

  static constexpr auto JsonFields() {
    return std::tuple(Field("version", &TOC::Version), Field("entries", &TOC::Entries),
                      Field("tarSplitDigest", &TOC::TarSplitDigest, OmitEmpty));
  }
};

// The type of an entry for a type flag of tar, or "unknown tarball type: 55".
Result<std::string_view> GetType(char typeflag);
// What a tar header says of a member; digest, offsets and chunk fields stay empty.
Result<FileMetadata> NewFileMetadata(const tar::Header& header);

// The record of the tar stream as it goes into the blob.
struct TarSplitData {
  std::string Compressed;
  digest::Digest Digest;  // of Compressed
  int64_t UncompressedSize = 0;
};

// The text of a TOC, entry by entry. Only its compressed form is kept: the text of a million files has 300
// MB.
class TocWriter {
 public:
  explicit TocWriter(int level)
      : zstd_(compressed_, codec::ZstdPresetOf(level), codec::ZstdWriter::Frames::kManual) {}

  Status Add(const FileMetadata& entry);
  Status Finish(const digest::Digest& tar_split);
  // After Finish.
  const std::string& Compressed() const { return compressed_.text; }
  int64_t UncompressedSize() const { return size_; }

 private:
  Status write(std::string_view text);

  StringWriter compressed_;
  codec::ZstdWriter zstd_;
  int64_t size_ = 0;
};

// Writes the closing frames behind the data, whose length is `offset`, and sets the three annotations. The
// table has all its entries and is finished here. After an error the blob is worthless.
Status WriteZstdChunkedManifest(Writer& to, std::map<std::string, std::string>& annotations, int64_t offset,
                                const TarSplitData& tar_split, TocWriter& toc);

// Writes a frame that zstd decoders skip. It cannot hold 4 GiB.
Status AppendZstdSkippableFrame(Writer& to, std::string_view data);

// The digest of the table of contents that a layer's annotations name, of either format; nothing when they
// name none.
Result<std::optional<digest::Digest>> GetTOCDigest(const std::map<std::string, std::string>& annotations);

}  // namespace storage::chunked::format
