/*
 * Ties each compression algorithm to the codec functions that read and write it, and finds the
 * right entry by name or by the first bytes of a stream. Detection consumes those bytes and then
 * puts them back in front, so the caller goes on with the stream it returns. AutoDecompress builds
 * on this and runs the decompressor of the entry found. Compression takes the entry from the
 * caller and goes through its function pointer.
 */
#include "image/compression/algorithm.h"

#include <algorithm>
#include <array>

#include "base/codec.h"
#include "base/log.h"
#include "base/text.h"
#include "storage/chunked/compressor/compressor.h"

namespace compression {

namespace {

using codec::Format;
using Metadata = std::map<std::string, std::string>;

// The format is a template argument because a table entry holds a bare function pointer, which
// cannot carry a captured value.
template <Format kFormat>
Result<std::unique_ptr<Reader>> decompress(const Context& ctx, std::unique_ptr<Reader> in) {
  return codec::Decompress(ctx, kFormat, std::move(in));
}

Result<std::unique_ptr<Writer>> gzipCompressor(Writer& to, Metadata&, std::optional<int> level) {
  return codec::GzipWriter(to, level);
}
Result<std::unique_ptr<Writer>> bzip2Compressor(Writer&, Metadata&, std::optional<int>) {
  return Errorf("bzip2 compression not supported");
}
Result<std::unique_ptr<Writer>> xzCompressor(Writer& to, Metadata&, std::optional<int>) {
  return codec::XzWriter(to);
}
Result<std::unique_ptr<Writer>> zstdCompressor(Writer& to, Metadata&, std::optional<int> level) {
  const auto preset = level ? codec::ZstdPresetOf(*level) : codec::ZstdPreset::kDefault;
  return std::make_unique<codec::ZstdWriter>(to, preset);
}

// Enough for every prefix.
constexpr size_t kDetectionLength = 8;

}  // namespace

// With constinit the entries are set up at compile time, so static initializers elsewhere can
// already use them.
constinit const Algorithm Gzip("gzip", "gzip", codec::Magic(Format::kGzip), decompress<Format::kGzip>,
                               gzipCompressor);
constinit const Algorithm Bzip2("bzip2", "bzip2", codec::Magic(Format::kBzip2), decompress<Format::kBzip2>,
                                bzip2Compressor);
constinit const Algorithm Xz("Xz", "Xz", codec::Magic(Format::kXz), decompress<Format::kXz>, xzCompressor);
constinit const Algorithm Zstd("zstd", "zstd", codec::Magic(Format::kZstd), decompress<Format::kZstd>,
                               zstdCompressor);
// Its output begins as plain zstd does, so it shares that decompressor and is detected as Zstd;
// the empty prefix keeps it out of detection.
constinit const Algorithm ZstdChunked("zstd:chunked", "zstd", "", decompress<Format::kZstd>,
                                      storage::chunked::compressor::ZstdCompressor);

static constexpr std::array kAlgorithms = {&Gzip, &Bzip2, &Xz, &Zstd, &ZstdChunked};

Result<const Algorithm*> AlgorithmByName(std::string_view name) {
  for (const Algorithm* algorithm : kAlgorithms) {
    // The match is exact, including case: "Xz" is found, "xz" is not.
    if (algorithm->Name() == name) return algorithm;
  }
  return Errorf("cannot find compressor for {}", Quote(name));
}

Result<Detected> DetectCompressionFormat(std::unique_ptr<Reader> in) {
  std::string head(kDetectionLength, '\0');
  // A stream shorter than eight bytes shrinks the buffer to what arrived, so no padding zeros
  // reach the detection or the rebuilt stream.
  head.resize(TRY(ReadUpTo(*in, head)));
  const std::string_view prefix = codec::Magic(codec::Detect(head));
  Detected detected;
  for (const Algorithm* algorithm : kAlgorithms) {
    // Without the check for an empty prefix, a stream with no magic bytes would match ZstdChunked.
    if (!prefix.empty() && algorithm->Prefix() == prefix) detected.algorithm = algorithm;
  }
  if (detected.algorithm) {
    LogDebug("Detected compression format {}", detected.algorithm->Name());
  } else {
    LogDebug("No compression detected");
  }
  detected.stream = Prepend(std::move(head), std::move(in));
  return detected;
}

// The flag is held by reference and must outlive the reader. It is not written until data passes,
// and may change until eight bytes have been seen.
std::unique_ptr<Reader> NoteCompression(std::unique_ptr<Reader> in, bool& compressed) {
  return std::make_unique<TeeReader>(
      std::move(in), [&compressed, head = std::string()](std::string_view data) mutable -> Status {
        if (head.size() == kDetectionLength) return {};
        // Reads may be of any size: chunks of 3 and 10 bytes add 3, then 5.
        head += data.substr(0, kDetectionLength - head.size());
        compressed = codec::Detect(head) != Format::kNone;
        return {};
      });
}

Result<Decompressed> AutoDecompress(const Context& ctx, std::unique_ptr<Reader> in) {
  Detected detected = TRY(DetectCompressionFormat(std::move(in)), "detecting compression");
  // The original reader has been moved from, so even uncompressed data is handed back through the
  // rebuilt stream.
  if (!detected.algorithm) return Decompressed{std::move(detected.stream), false};
  auto plain =
      TRY(detected.algorithm->Decompressor()(ctx, std::move(detected.stream)), "initializing decompression");
  return Decompressed{std::move(plain), true};
}

Result<std::unique_ptr<Writer>> CompressStreamWithMetadata(Writer& to,
                                                           std::map<std::string, std::string>& metadata,
                                                           std::optional<int> level,
                                                           const Algorithm& algorithm) {
  return algorithm.Compressor()(to, metadata, level);
}

}  // namespace compression
