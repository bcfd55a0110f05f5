/*
 * Builds layer blobs in memory from a tar and pulls them into directories. The plain builders
 * compress an archive and note the digest of its TOC in the annotations, if it has one; Forged
 * takes such a blob apart, lets the test change its tables and puts it together again. Blobs are
 * read back through TestBlob::Get, which checks and counts the ranges asked for. TestStore::Pull
 * runs a differ over a blob and files the result under the names that LayerBigData opens, so that
 * later pulls can use the layer.
 */
#include "storage/chunked/differ/blob_testing.h"

#include "base/codec.h"
#include "base/tar.h"
#include "storage/chunked/compressor/compressor.h"
#include "storage/chunked/differ/differ.h"
#include "storage/chunked/toc/toc.h"

namespace storage::chunked {

namespace {

struct Streams : RangeStreams {
  // The pointer goes into the vector, so all readers have to be added before the first call. Null
  // marks the end.
  Result<Reader*> Next() override { return next < readers.size() ? &readers[next++] : nullptr; }
  std::vector<StringReader> readers;
  size_t next = 0;
};

// Closing matters as much as writing: a compressor completes its output only then.
void writeAll(Writer& writer, std::string_view data) { EXPECT_TRUE(writer.Write(data) && writer.Close()); }

std::string gzip(std::string_view data) {
  StringWriter out;
  writeAll(*codec::GzipWriter(out, 1).value(), data);
  return out.text;
}

}  // namespace

Result<std::unique_ptr<RangeStreams>> TestBlob::Get(const Context&, const std::vector<ByteRange>& ranges) {
  // Counted before the check below, so refused requests show up as well.
  requests.push_back(ranges.size());
  if (ranges.size() > most_ranges) return Error::Of(BadPartialRequestError{"400 Bad Request"});
  auto streams = std::make_unique<Streams>();
  uint64_t end = 0;
  for (const ByteRange& range : ranges) {
    // Ranges must be in order, without overlap and not empty. One may start right where the last
    // ended: 0 to 10, then 10 to 20.
    EXPECT_TRUE(range.Offset >= end && range.Length > 0);
    end = range.Offset + range.Length;
    fetched += range.Length;
    // Without the clamp, substr would throw for an offset past the end. With 100 bytes, a range of
    // 20 at offset 90 yields 10 bytes, yet `fetched` grows by 20.
    streams->readers.emplace_back(bytes.substr(std::min(range.Offset, bytes.size()), range.Length));
  }
  return streams;
}

TestBlob ZstdChunked(const std::string& archive) {
  TestBlob blob;
  StringWriter out;
  writeAll(*compressor::ZstdCompressor(out, blob.annotations, 1).value(), archive);
  blob.bytes = std::move(out.text);
  return blob;
}

// The annotations stay empty, which sends NewDiffer down the path that converts.
TestBlob Gzipped(const std::string& archive) {
  TestBlob blob;
  blob.bytes = gzip(archive);
  return blob;
}

// Every chunk begins a gzip member, which goes on to the next chunk: over padding and headers.
TestBlob Estargz(const std::string& archive) {
  constexpr int64_t kChunk = 100'000;
  TestBlob blob;
  format::TOC toc{.Entries = Entries{{.Type = "reg", .Name = ".no.prefetch.landmark", .Size = 1}}};
  StringReader stream(archive);
  tar::ArchiveReader members(stream);
  // All of the archive before this position is already compressed into blob.bytes.
  int64_t written = 0;
  while (const tar::Header* header = members.Next().value()) {
    format::FileMetadata entry = format::NewFileMetadata(*header).value();
    const int64_t begin = members.ContentOffset(), size = header->Size;
    // The loop below does not run for an empty entry, so it is listed here.
    if (size == 0) toc.Entries->push_back(entry);
    entry.Digest = digest::FromBytes(archive.substr(begin, size)).String();
    for (int64_t at = 0; at < size; at += kChunk) {
      // For a file's first chunk this is whatever lies since the last chunk began: that chunk,
      // padding and headers. For later ones it is just the previous chunk.
      blob.bytes += gzip(archive.substr(written, begin + at - written));
      written = begin + at;
      // The member for this chunk is appended only in a later step, so it will start at the
      // present end of the blob.
      entry.Offset = std::ssize(blob.bytes);
      entry.ChunkOffset = at;
      // The last chunk is marked by 0. A file of 250,000 bytes gets sizes 100,000, 100,000 and 0,
      // and the last digest covers 50,000 bytes.
      entry.ChunkSize = size - at > kChunk ? kChunk : 0;
      entry.ChunkDigest = digest::FromBytes(archive.substr(written, std::min(kChunk, size - at))).String();
      // The first entry carries the full metadata and the digest of the whole file; what replaces
      // it has only type and name.
      toc.Entries->push_back(std::exchange(entry, {.Type = "chunk", .Name = header->Name}));
    }
  }
  // The two blocks that end the tar are left out, as the index follows as one more member of the
  // same archive.
  blob.bytes += gzip(archive.substr(written, archive.size() - 2 * tar::kBlock - written));

  const std::string text = json::Encode(toc);
  StringWriter last;
  tar::ArchiveWriter writer(last);
  EXPECT_TRUE(writer.WriteHeader({.Name = "stargz.index.json", .Size = std::ssize(text)}));
  writeAll(writer, text);
  using namespace std::string_literals;
  // The size is taken before the index is appended, so it is the offset of the index: 4096 becomes
  // 0000000000001000. The `s` suffix keeps the zero bytes, at which a plain literal would be cut
  // off.
  const std::string footer = "\x1f\x8b\x08\x04\0\0\0\0\0\xff\x1a\0SG\x16\0"s +
                             fmt::format("{:016x}STARGZ", blob.bytes.size()) +
                             "\x01\0\0\xff\xff\0\0\0\0\0\0\0\0"s;
  blob.bytes += gzip(last.text) + footer;
  blob.annotations[std::string(format::kEstargzTOCDigestKey)] = digest::FromBytes(text).String();
  return blob;
}

// The compressed files are kept from byte 0 on, so offsets in entries that were not forged still
// hold.
TestBlob Forged(const std::string& archive, const std::function<void(Entries&)>& forge_toc,
                const std::function<void(std::string&)>& forge_tar_split) {
  TestBlob honest = ZstdChunked(archive);
  const digest::Digest toc_digest = **format::GetTOCDigest(honest.annotations);
  // An allowance of its own, so that reading the honest tables does not count towards that of a
  // store.
  toc::Allowance allowance;
  toc::Share share(allowance);
  const toc::Manifest manifest =
      toc::readZstdChunkedManifest({}, honest, toc_digest, honest.annotations, share).value();
  Entries entries = *manifest.toc->Entries;
  if (forge_toc) forge_toc(entries);

  const auto plain =
      codec::Decompress({}, codec::Format::kGzip, std::make_unique<StringReader>(manifest.tar_split->gzip));
  std::string records = ReadAtMost(**plain, 1 << 30).value();
  if (forge_tar_split) forge_tar_split(records);
  StringWriter packed;
  codec::ZstdWriter zstd(packed);
  writeAll(zstd, records);
  // Without a forger the digest is left empty, which stands for no tar-split.
  const format::TarSplitData tar_split{
      packed.text, forge_tar_split ? digest::FromBytes(packed.text) : digest::Digest(), std::ssize(records)};

  TestBlob blob;
  StringWriter out;
  out.text = honest.bytes.substr(0, manifest.offset - 8);  // without the header of the TOC's frame
  format::TocWriter toc(1);
  for (const format::FileMetadata& entry : entries) EXPECT_TRUE(toc.Add(entry));
  EXPECT_TRUE(format::WriteZstdChunkedManifest(out, blob.annotations, std::ssize(out.text), tar_split, toc));
  blob.bytes = std::move(out.text);
  return blob;
}

Result<std::unique_ptr<Reader>> TestStore::LayerBigData(const std::string& id, const std::string& key) {
  return TRY(OpenFile(scratch.Path(id + "." + key)));
}

Status TestStore::SetLayerBigData(const std::string& id, const std::string& key, Reader& data) {
  scratch.Write(id + "." + key, TRY(ReadAtMost(data, 1 << 30)));
  return {};
}

Result<drivers::DriverWithDifferOutput> TestStore::Pull(const std::string& id, TestBlob& blob,
                                                        const Context& ctx) {
  const auto differ = TRY(differ::NewDiffer(ctx, *this, pull_options, digest::FromBytes(blob.bytes),
                                            std::ssize(blob.bytes), blob.annotations, blob, allowance));
  // NewDiffer has already read the TOC, if there is one. A blob to be converted is downloaded in
  // ApplyDiff, and so is counted.
  blob.requests.clear();
  blob.fetched = 0;
  TRY(MkdirAll(scratch.Path(id), 0755));
  drivers::DriverWithDifferOutput output =
      TRY(differ->ApplyDiff(scratch.Path(id), tar_options, differ_options));
  // The layer is listed last, so a pull that fails leaves a directory but no layer for later pulls
  // to search.
  for (const auto& [key, data] : output.BigData) scratch.Write(id + "." + key, data);
  layers.emplace_back().ID = id;
  return output;
}

}  // namespace storage::chunked
