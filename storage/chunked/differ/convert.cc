/*
 * Turns a layer that has no TOC into a local zstd:chunked blob. The download goes to one unnamed
 * file and its digest is compared before anything is decompressed; the plain tar is then
 * compressed into a second unnamed file. That file is served by ranges like a remote blob, so the
 * usual manifest reader can read it. The manifest can be read only once the compressor and the
 * writer beneath it are closed.
 */
#include "storage/chunked/differ/convert.h"

#include "base/file.h"
#include "base/section.h"
#include "base/text.h"
#include "storage/archive/compression.h"
#include "storage/chunked/compressor/compressor.h"

namespace storage::chunked::differ {

namespace {

using File = std::shared_ptr<FileReader>;

class seekableFile : public RangeReader {
 public:
  explicit seekableFile(File file) : file_(std::move(file)) {}

  Result<std::unique_ptr<RangeStreams>> Get(const Context&, const std::vector<ByteRange>& ranges) override {
    auto streams = std::make_unique<Streams>();
    for (const ByteRange& range : ranges) streams->sections.emplace_back(file_, range.Offset, range.Length);
    return streams;
  }

 private:
  struct Streams : RangeStreams {
    Result<Reader*> Next() override { return next < sections.size() ? &sections[next++] : nullptr; }
    std::vector<SectionReader> sections;
    size_t next = 0;
  };
  const File file_;
};

// With O_TMPFILE the file never gets a name, and the kernel frees it when the last descriptor is
// closed, on errors too. The file system of `directory` has to support this.
Result<File> createUnnamed(const std::string& directory) {
  Fd fd = TRY(Open(directory, O_TMPFILE | O_RDWR, 0600));
  return std::make_shared<FileReader>(std::move(fd), directory);
}

// Returns the digest of what it has copied.
Result<digest::Digest> copyAndDigest(const Context& ctx, Writer& to, Reader& from) {
  digest::Hasher hasher;
  FunctionWriter both([&](std::string_view data) -> Status {
    TRY(ctx.Check());
    hasher.Update(data);
    return to.Write(data);
  });
  TRY(Copy(both, from));
  // Closing comes before success is reported, since the last output may be written, and fail, only
  // here.
  TRY(to.Close());
  return hasher.Sum();
}

// Gives out the file only if its digest is the expected one. A negative size means that it is
// unknown, and the range then runs to the end.
Result<File> copyAllBlobToFile(const Context& ctx, RangeReader& source, const digest::Digest& expected,
                               int64_t size, const std::string& directory) {
  File file = TRY(createUnnamed(directory));
  // The writer gets a descriptor of its own, so closing it leaves `file` open for reading.
  FileWriter out(TRY(Duplicate(file->Descriptor())), directory);
  const ByteRange all{0, size < 0 ? ByteRange::kToEnd : static_cast<uint64_t>(size)};
  const auto streams = TRY(source.Get(ctx, {all}));
  Reader* const blob = TRY(toc::NextRange(*streams));
  const digest::Digest found = TRY(copyAndDigest(ctx, out, *blob));
  if (found != expected) {
    return Errorf("invalid digest to convert: expected {}, got {}", Quote(expected.String()),
                  Quote(found.String()));
  }
  return file;
}

}  // namespace

Result<ConvertedBlob> convertTarToZstdChunked(const Context& ctx, RangeReader& source,
                                              const digest::Digest& blob_digest, int64_t blob_size,
                                              const std::string& directory, toc::Share& share) {
  const File downloaded = TRY(copyAllBlobToFile(ctx, source, blob_digest, blob_size, directory));
  SectionReader blob(downloaded, 0, TRY(downloaded->Size()));
  const auto plain = TRY(archive::DecompressTwin(ctx, blob));

  const File converted = TRY(createUnnamed(directory));
  FileWriter out(TRY(Duplicate(converted->Descriptor())), directory);
  std::map<std::string, std::string> annotations;
  const auto chunked = TRY(compressor::ZstdCompressor(out, annotations, 1));
  // The source can be made while the file is still empty, because ranges are read only on request.
  ConvertedBlob result{.source = std::make_unique<seekableFile>(converted)};
  // The digest is taken of what goes into the compressor, so it is that of the plain tar.
  result.uncompressed_digest = TRY(copyAndDigest(ctx, *chunked, *plain));
  // copyAndDigest has closed the compressor; the file writer below it is closed here, before the
  // manifest is read back.
  TRY(out.Close());

  const std::optional<digest::Digest> toc_digest =
      TRY(format::GetTOCDigest(annotations), "internal error: parsing just-created zstd:chunked TOC digest");
  if (!toc_digest) return Errorf("internal error: just-created zstd:chunked missing TOC digest");
  result.manifest = TRY(toc::readZstdChunkedManifest(ctx, *result.source, *toc_digest, annotations, share),
                        "read zstd:chunked manifest");
  return result;
}

}  // namespace storage::chunked::differ
