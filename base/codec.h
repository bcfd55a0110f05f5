// Compressed streams: gzip, zstd, xz and bzip2, behind one function that reads them all and one writer a
// format.
//
// Readers go on to the true end of their input, over every member, frame or stream that follows the first
// one: a layer is often made of thousands. Zeros may follow the last, as archivers fill up their blocks;
// anything else there is an error, and so is an input that ends halfway.
//
// Compression is bound by the processor, so gzip and zstd cut their input into pieces, compress these on the
// process-wide pool as members and frames of their own, and write them in order. Where the cuts lie depends
// on the data alone: the same bytes give the same output on every machine, and digests stay what they are.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/io.h"

namespace codec {

// The numbers are stored in the records of layers and never change.
enum class Format { kNone = 0, kBzip2 = 1, kGzip = 2, kXz = 3, kZstd = 4 };

// The bytes that a stream of the format begins with; none for kNone.
constexpr std::string_view Magic(Format format) {
  using namespace std::string_view_literals;
  constexpr std::string_view kMagics[] = {"", "BZh", "\x1f\x8b\x08", "\xfd\x37zXZ\0"sv, "\x28\xb5\x2f\xfd"};
  return kMagics[static_cast<int>(format)];
}
// The format of a stream that begins with `head`; kNone for all others. Six bytes are enough, fewer are no
// error.
Format Detect(std::string_view head);

// The plain bytes of a compressed stream; of any stream, unchanged, for kNone. Fails at once when the stream
// does not begin with a header of the format, and later with the codec's error when it is damaged. Its reads
// end with the context, whatever that of the compressed stream is: a kilobyte may stand for gigabytes.
Result<std::unique_ptr<Reader>> Decompress(const Context& ctx, Format format, std::unique_ptr<Reader> stream);

// Writers compress what is written and pass it on to a borrowed writer, which they do not close. The
// compressed stream is complete only after Close.

// Levels are those of the codec, 0 to 12; another one is an error. Without one it is 6.
Result<std::unique_ptr<Writer>> GzipWriter(Writer& to, std::optional<int> level = std::nullopt);

Result<std::unique_ptr<Writer>> XzWriter(Writer& to);

enum class ZstdPreset { kFastest, kDefault, kBetter, kBest };
// 2 and less, 3 to 5, 6 to 9, 10 and more.
ZstdPreset ZstdPresetOf(int level);

class ZstdWriter : public Writer {
 public:
  enum class Frames {
    kAutomatic,  // wherever it serves speed
    kManual,     // only where EndFrame is called
  };
  explicit ZstdWriter(Writer& to, ZstdPreset preset = ZstdPreset::kDefault,
                      Frames frames = Frames::kAutomatic);
  ~ZstdWriter() override;

  Status Write(std::string_view data) override;
  Status Close() override;

  // Ends the present frame, if anything was written to it; what follows begins a new one. Frames are
  // compressed while the caller goes on, so where one begins is known only later: until then it has a
  // number. Returns the number of the frame that begins here.
  Result<size_t> EndFrame();
  // Where the frame of this number begins in the output, or where the last one ends; -1 until that is known.
  int64_t FrameOffset(size_t number) const;
  int64_t Written() const;  // after Close: the size of the output

 private:
  struct Impl;
  std::unique_ptr<Impl> impl_;
};

}  // namespace codec
