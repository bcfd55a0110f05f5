/*
 * Makes table entries from tar headers, streams the table as JSON into a zstd compressor, and
 * closes a layer with its skippable frames. Entries go through TocWriter one at a time; the
 * closing function then finishes the table, since its sizes are needed for the annotations and the
 * footer. Frames are written in the order table, tar-split record, footer, and the recorded
 * offsets depend on that order. The last function goes the other way and finds the table's digest
 * among the annotations.
 */
#include "storage/chunked/format/format.h"

#include <limits>

#include "base/text.h"

namespace storage::chunked::format {

namespace {

constexpr std::string_view kSkippableMagic = "\x50\x2a\x4d\x18";
constexpr std::string_view kFooterMagic = "GNUlInUx";
// Four bytes of magic and four of length.
constexpr uint64_t kFrameHeader = 8;

template <class T>
std::string littleEndian(T value) {
  std::string bytes;
  // Shifting gives the same bytes on every host: 0x01020304 becomes 04 03 02 01.
  for (size_t i = 0; i < sizeof value; ++i) bytes += static_cast<char>(value >> (8 * i));
  return bytes;
}

// One of a member's times as the table holds it, where a year has four digits.
Result<std::optional<Time>> tableTime(const tar::Header& header, Time time) {
  // The first second of year 0, which is allowed, and the first of year 10000, which is not.
  constexpr int64_t kYear0 = -62'167'219'200, kYear10000 = 253'402'300'800;
  if (time.Unix() < kYear0 || time.Unix() >= kYear10000) {
    return Errorf("a time of {} is outside of the years 0 to 9999", Quote(header.Name));
  }
  return time.IsZero() ? std::nullopt : std::optional(time);
}

}  // namespace

// toc::typeToTarType inverts this by trying each flag from kRegular to kFifo and passes on an
// error, so a flag in that range without a case would make it fail for the types behind it.
Result<std::string_view> GetType(char typeflag) {
  switch (typeflag) {
    case tar::kRegular:
      return "reg";
    case tar::kHardLink:
      return "hardlink";
    case tar::kSymlink:
      return "symlink";
    case tar::kCharDevice:
      return "char";
    case tar::kBlockDevice:
      return "block";
    case tar::kDirectory:
      return "dir";
    case tar::kFifo:
      return "fifo";
  }
  // As a number, because the flag may not be a printable character.
  return Errorf("unknown tarball type: {}", static_cast<unsigned char>(typeflag));
}

Result<FileMetadata> NewFileMetadata(const tar::Header& header) {
  FileMetadata m;
  m.Type = TRY(GetType(header.Typeflag));
  m.Name = header.Name;
  m.Linkname = header.Linkname;
  m.Mode = header.Mode;
  m.Size = header.Size;
  m.UID = header.Uid;
  m.GID = header.Gid;
  m.ModTime = TRY(tableTime(header, header.ModTime));
  m.AccessTime = TRY(tableTime(header, header.AccessTime));
  m.ChangeTime = TRY(tableTime(header, header.ChangeTime));
  m.Devmajor = header.Devmajor;
  m.Devminor = header.Devminor;
  for (const auto& [key, value] : header.PaxRecords) {
    // Attribute values are arbitrary bytes, which JSON text cannot carry, hence base64. The key
    // loses its PAX prefix.
    if (key.starts_with(tar::kXattrPrefix)) m.Xattrs[key.substr(tar::kXattrPrefix.size())] = Base64(value);
  }
  return m;
}

Status AppendZstdSkippableFrame(Writer& to, std::string_view data) {
  // The length field has 32 bits. The check comes first, so that a refused frame leaves nothing in
  // the output.
  if (data.size() > std::numeric_limits<uint32_t>::max()) {
    return Errorf("{} bytes are too many for a skippable zstd frame", data.size());
  }
  TRY(to.Write(std::string(kSkippableMagic) + littleEndian(static_cast<uint32_t>(data.size()))));
  return to.Write(data);
}

// The text is that of json::Encode for a TOC.
Status TocWriter::Add(const FileMetadata& entry) {
  // size_ is zero only until the first write, so it tells the opening from a comma: two entries
  // give the opening, an entry, "," and an entry, and Finish adds "]" and "}".
  TRY(write(size_ == 0 ? R"({"version":1,"entries":[)" : ","));
  return write(json::Encode(entry));
}

Status TocWriter::Finish(const digest::Digest& tar_split) {
  TRY(write(size_ == 0 ? R"({"version":1,"entries":null)" : "]"));
  if (!tar_split.Empty()) TRY(write(R"(,"tarSplitDigest":)" + json::Encode(tar_split)));
  TRY(write("}"));
  // Until this, part of the compressed text may still be inside the compressor.
  return zstd_.Close();
}

Status TocWriter::write(std::string_view text) {
  size_ += std::ssize(text);
  return zstd_.Write(text);
}

Status WriteZstdChunkedManifest(Writer& to, std::map<std::string, std::string>& annotations, int64_t offset,
                                const TarSplitData& tar_split, TocWriter& toc) {
  TRY(toc.Finish(tar_split.Digest));
  const auto toc_text_size = static_cast<uint64_t>(toc.UncompressedSize());
  // Positions point behind the frame header, at the content. With 1000 bytes of data and a table
  // of 200, the table is at 1008 and the tar-split at 1008 + 200 + 8 = 1216.
  const uint64_t toc_offset = static_cast<uint64_t>(offset) + kFrameHeader;
  const uint64_t toc_size = toc.Compressed().size();
  const uint64_t split_offset = toc_offset + toc_size + kFrameHeader;
  const uint64_t split_size = tar_split.Compressed.size();
  const auto annotate = [&](std::string_view key, std::string value) {
    annotations[std::string(key)] = std::move(value);
  };

  // Of the compressed bytes, so that a reader can check them before it decompresses anything.
  annotate(kManifestChecksumKey, digest::FromBytes(toc.Compressed()).String());
  annotate(kManifestPositionKey,
           fmt::format("{}:{}:{}:{}", toc_offset, toc_size, toc_text_size, kManifestType));
  TRY(AppendZstdSkippableFrame(to, toc.Compressed()));
  annotate(kTarSplitPositionKey,
           fmt::format("{}:{}:{}", split_offset, split_size, tar_split.UncompressedSize));
  TRY(AppendZstdSkippableFrame(to, tar_split.Compressed));

  std::string footer;
  // Seven numbers of 8 bytes and the 8 of the magic make the 64 of kFooterSize. The order of the
  // numbers is part of the format.
  for (const uint64_t number : {toc_offset, toc_size, toc_text_size, kManifestType, split_offset, split_size,
                                static_cast<uint64_t>(tar_split.UncompressedSize)}) {
    footer += littleEndian(number);
  }
  return AppendZstdSkippableFrame(to, footer + std::string(kFooterMagic));
}

Result<std::optional<digest::Digest>> GetTOCDigest(const std::map<std::string, std::string>& annotations) {
  const auto estargz = annotations.find(std::string(kEstargzTOCDigestKey));
  const auto chunked = annotations.find(std::string(kManifestChecksumKey));
  // With both present it would be open which table describes the layer, so neither is preferred.
  if (estargz != annotations.end() && chunked != annotations.end()) {
    return Errorf("both zstd:chunked and eStargz TOC found");
  }
  const auto found = estargz != annotations.end() ? estargz : chunked;
  if (found == annotations.end()) return std::optional<digest::Digest>();
  return std::optional(TRY(digest::Parse(found->second)));
}

}  // namespace storage::chunked::format
