// The one table of compression algorithms. Entries are process-wide values that never change; records refer
// to them by pointer, null meaning none. Two entries are the same algorithm when their names are equal.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/io.h"

namespace compression {

// Decompresses `in` to its true end, or that of the context. The result owns the input (lend it with Borrow).
using DecompressorFunc = Result<std::unique_ptr<Reader>> (*)(const Context& ctx, std::unique_ptr<Reader> in);
// What is written to the result arrives compressed at `to` once the result is closed; `to` stays open.
// Annotations that describe what was written may be added to `metadata`, complete when Close has returned. No
// level: the default.
using CompressorFunc = Result<std::unique_ptr<Writer>> (*)(Writer& to,
                                                           std::map<std::string, std::string>& metadata,
                                                           std::optional<int> level);

class Algorithm {
 public:
  constexpr Algorithm(std::string_view name, std::string_view base_variant, std::string_view prefix,
                      DecompressorFunc decompressor, CompressorFunc compressor)
      : name_(name),
        base_variant_(base_variant),
        prefix_(prefix),
        decompressor_(decompressor),
        compressor_(compressor) {}
  Algorithm(const Algorithm&) = delete;

  std::string_view Name() const { return name_; }
  std::string_view BaseVariantName() const { return base_variant_; }  // the algorithm that can decompress it
  std::string_view Prefix() const { return prefix_; }                 // magic bytes; empty: never detected
  DecompressorFunc Decompressor() const { return decompressor_; }
  CompressorFunc Compressor() const { return compressor_; }

  friend bool operator==(const Algorithm& a, const Algorithm& b) { return a.name_ == b.name_; }

 private:
  std::string_view name_, base_variant_, prefix_;
  DecompressorFunc decompressor_;
  CompressorFunc compressor_;
};

extern const Algorithm Gzip, Bzip2, Xz, Zstd, ZstdChunked;

Result<const Algorithm*> AlgorithmByName(std::string_view name);

struct Detected {
  const Algorithm* algorithm = nullptr;  // null: not compressed
  std::unique_ptr<Reader> stream;        // the whole input again, from its first byte
};
Result<Detected> DetectCompressionFormat(std::unique_ptr<Reader> in);

// The same stream. Notes as it passes whether it begins as compressed data does.
std::unique_ptr<Reader> NoteCompression(std::unique_ptr<Reader> in, bool& compressed);

struct Decompressed {
  std::unique_ptr<Reader> stream;
  bool was_compressed = false;
};
Result<Decompressed> AutoDecompress(const Context& ctx, std::unique_ptr<Reader> in);

Result<std::unique_ptr<Writer>> CompressStreamWithMetadata(Writer& to,
                                                           std::map<std::string, std::string>& metadata,
                                                           std::optional<int> level,
                                                           const Algorithm& algorithm);

}  // namespace compression
