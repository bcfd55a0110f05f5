/*
 * Tests the codecs in both directions: streams made by command-line tools go through Decompress,
 * and the output of the writers goes back through the tools. Plain drives the reading side with a
 * chosen size for the pieces of input and for the output buffer; Compress drives the writing side
 * with a chosen size for each Write. Sample gives the same text for the same size, so that streams
 * from separate runs can be compared byte for byte. Other tests damage streams, cancel a context
 * or let the target fail, and compare the error that arrives. gzip, pigz, zstd, xz and bzip2 must
 * be installed.
 */
#include "base/codec.h"

#include <gtest/gtest.h>
#include <libdeflate.h>

#include <random>

#include "base/text.h"
#include "tests/support/message.h"
#include "tests/support/scratch.h"

namespace codec {
namespace {

// Compressible, and never the same for long.
std::string Sample(size_t size) {
  // The seed is fixed: the comparisons of compressed output below rest on equal text from each
  // call.
  std::mt19937 random(1);
  std::string text;
  while (text.size() < size) text += fmt::format("{} the line of {:x}\n", text.size() / 7, random() % 10000);
  text.resize(size);
  return text;
}

// Gives at most `step` bytes at a time.
class SlowReader : public Reader {
 public:
  SlowReader(std::string text, size_t step) : reader_(std::move(text)), step_(step) {}
  Result<size_t> Read(std::span<char> buffer) override {
    return reader_.Read(buffer.first(std::min(step_, buffer.size())));
  }

 private:
  StringReader reader_;
  size_t step_;
};

// Returns the whole plain text or the first error, be it from the header check in Decompress or
// from a later Read; what was decoded before an error is dropped.
Result<std::string> Plain(Format format, std::string compressed, size_t step = 1 << 20,
                          size_t room = 1 << 20) {
  auto reader = TRY(Decompress({}, format, std::make_unique<SlowReader>(std::move(compressed), step)));
  std::string plain, buffer(room, '\0');
  while (const size_t n = TRY(reader->Read(buffer))) plain.append(buffer, 0, n);
  return plain;
}

struct Tool {
  Format format;
  std::string command;
};
const Tool kTools[] = {{Format::kGzip, "gzip"},
                       {Format::kGzip, "pigz -b 128 -p 3"},
                       {Format::kZstd, "zstd"},
                       {Format::kXz, "xz"},
                       {Format::kBzip2, "bzip2"}};

// Every member to the true end of the input, whatever the pieces; and nothing else behind them.
TEST(Codec, ReadsWhatToolsWrite) {
  const Scratch scratch;
  const std::string sample = Sample(1 << 20), small = "small";
  scratch.Write("a", sample);
  scratch.Write("b", small);
  scratch.Write("empty", "");
  for (const auto& [format, command] : kTools) {
    const std::string compress = command + " -c ";
    // Four members in a row. The empty one adds nothing to the plain text, but the reader has to
    // pass over it to reach the last.
    const std::string stream =
        scratch.Run(compress + "b;" + compress + "a;" + compress + "empty;" + compress + "b");
    EXPECT_EQ(Detect(stream.substr(0, 6)), format);
    EXPECT_TRUE(*Plain(format, stream) == small + sample + small) << command;
    // Without the large sample, so that twelve pairs of step and room stay quick. With a room of 1
    // the decoder must stop and resume after each byte of output.
    const std::string little = scratch.Run(compress + "b;" + compress + "empty;" + compress + "b");
    for (const size_t step : {1, 2, 7, 19}) {
      for (const size_t room : {1, 3, 1000})
        EXPECT_EQ(*Plain(format, little, step, room), small + small) << command;
    }
    const auto outcome = [&](const std::string& damaged) {
      const auto plain = Plain(format, damaged);
      return OutcomeOf(plain);
    };
    // Errors carry the name of the format, not of the tool, and pigz writes gzip.
    const std::string name = command.substr(0, command.find(' ')) == "pigz" ? "gzip" : command;
    // All plain bytes may be out by now, but the last member is not complete, and that alone must
    // make the end an error.
    EXPECT_EQ(outcome(stream.substr(0, stream.size() - 1)), "unexpected end of data") << command;
    EXPECT_EQ(outcome(stream.substr(0, stream.size() / 2)), "unexpected end of data") << command;
    EXPECT_EQ(outcome(""), name + ": invalid header");
    EXPECT_EQ(outcome("plain text"), name + ": invalid header");
    EXPECT_NE(outcome(stream + "garbage"), "success") << command;
    // A multiple of four, as xz demands of padding between or after streams. For xz the library
    // itself checks these zeros; for the others DecodingReader does.
    const std::string zeros(300'000, '\0');
    EXPECT_EQ(outcome(stream + zeros), "success") << command;
    EXPECT_NE(outcome(stream + zeros + "x"), "success") << command;
    std::string flipped = stream;
    flipped[flipped.size() / 2] ^= 0x10;
    EXPECT_TRUE(outcome(flipped).starts_with(name + ": ")) << command << outcome(flipped);
  }
}

// All that is left to decode lies in memory already, where no context of the compressed stream counts.
TEST(Codec, DecodingEndsWithItsContext) {
  const Scratch scratch;
  scratch.Write("a", std::string(4 << 20, 'a'));
  for (const auto& [format, command] : kTools) {
    Cancelable reading;
    const auto plain =
        *Decompress(reading.Get(), format, std::make_unique<StringReader>(scratch.Run(command + " -c a")));
    char byte;
    EXPECT_TRUE(plain->Read({&byte, 1}));
    // The source knows no context, so the error can only come from the wrapper that Decompress
    // puts around its reader.
    reading.Cancel();
    EXPECT_EQ(OutcomeOf(Drain(*plain)), "context canceled") << command;
  }
}

// All that a header can hold, with a checksum of its own.
TEST(Codec, ReadsLongGzipHeaders) {
  // Joined to itself below, so that a header is also read after the decoder has begun anew behind
  // a first member.
  const std::string stream = *FromBase64("H4sIHgAAAAAAAwUAZXh0cmFuYW1lAGNvbW1lbnQAA6XLSM3JyQcAhqYQNgUAAAA=");
  for (const size_t step : {1, 2, 7, 100}) {
    const auto plain = Plain(Format::kGzip, stream + stream, step);
    EXPECT_EQ(plain ? *plain : plain.error().Message(), "hellohello");
  }
}

// After this failure the library claims more input than it was given.
TEST(Codec, CorruptGzip) {
  // Decode must return before it calls take: with 28 bytes given and 30 claimed, 28 - 30 would
  // wrap around to a huge prefix to remove.
  const auto plain = Plain(Format::kGzip, *FromBase64("H4sIAI+kLmsC/0pOpCoCAADiUFWmH1EAAAAAAA=="));
  EXPECT_EQ(OutcomeOf(plain), "gzip: corrupt data");
}

// A few bytes that ask for a dictionary of 4 GiB.
TEST(Codec, XzMemoryIsLimited) {
  std::string stream = Scratch().Run("xz -c", "small");
  constexpr size_t kBlockHeader = 12, kDictionary = kBlockHeader + 4;
  // The first byte of a block header holds its size in units of four bytes, less one, and the last
  // four bytes are its checksum. A 2 there means (2 + 1) * 4 = 12 bytes, of which 8 are summed.
  const size_t size = (static_cast<size_t>(stream[kBlockHeader]) + 1) * 4 - 4;
  ASSERT_EQ(stream.substr(kBlockHeader + 2, 2), "\x21\x01");  // LZMA2, with one byte of properties
  stream[kDictionary] = 40;
  // Without a matching checksum the header would be refused as corrupt before its dictionary size
  // counts. It is stored with the lowest byte first.
  const uint32_t crc = libdeflate_crc32(0, stream.data() + kBlockHeader, size);
  for (size_t i = 0; i < 4; ++i) stream[kBlockHeader + size + i] = static_cast<char>(crc >> (8 * i));
  EXPECT_EQ(Plain(Format::kXz, stream).error().Message(), "xz: the stream needs too much memory");
}

template <class MakeWriter>
std::string Compress(std::string_view data, size_t step, const MakeWriter& make) {
  StringWriter out;
  auto writer = make(out);
  for (size_t i = 0; i < data.size(); i += step) EXPECT_TRUE(writer->Write(data.substr(i, step)));
  EXPECT_TRUE(writer->Close());
  return out.text;
}

// The tools read what we write, and it depends on the data alone, not on how it was written.
TEST(Codec, WritesWhatToolsRead) {
  using MakeWriter = std::unique_ptr<Writer> (*)(Writer&);
  const struct {
    std::string command;
    MakeWriter make;
  } cases[] = {
      {"gzip", [](Writer& to) { return *GzipWriter(to); }},
      {"pigz", [](Writer& to) { return *GzipWriter(to, 1); }},
      {"xz", [](Writer& to) { return *XzWriter(to); }},
      {"zstd", [](Writer& to) -> std::unique_ptr<Writer> { return std::make_unique<ZstdWriter>(to); }},
      {"zstd",
       [](Writer& to) -> std::unique_ptr<Writer> {
         // No EndFrame is called here before Close, so 9 MiB become a single frame, compressed in
         // pieces of 4, 4 and 1 MiB. The automatic writer above makes three frames of them.
         return std::make_unique<ZstdWriter>(to, ZstdPreset::kFastest, ZstdWriter::Frames::kManual);
       }},
  };
  const Scratch scratch;
  // Nothing, the least, exactly one full gzip member, and enough for several pieces of either
  // format.
  for (const size_t size : {size_t{0}, size_t{1}, size_t{1} << 20, size_t{9} << 20}) {
    const std::string sample = Sample(size);
    for (const auto& [command, make] : cases) {
      if (command == "xz" && size > 1 << 20) continue;  // slow, and no different
      const std::string whole = Compress(sample, size + 1, make);
      EXPECT_FALSE(whole.empty());
      EXPECT_TRUE(scratch.Run(command + " -dc", whole) == sample) << command << size;
      // Divides neither 1 MiB nor 4 MiB, so that the cuts fall in the middle of a Write.
      EXPECT_TRUE(Compress(sample, 77777, make) == whole) << command << size;
    }
  }
  StringWriter out;
  EXPECT_EQ(GzipWriter(out, 13).error().Message(), "gzip: invalid compression level: 13");
}

// Each frame, small or large, can be taken out of the stream by its offsets.
TEST(Codec, ZstdFramesStandAlone) {
  StringWriter out;
  ZstdWriter writer(out, ZstdPreset::kFastest, ZstdWriter::Frames::kManual);
  std::vector<std::string> frames;
  // 10 bytes wait in the batch until the 9 MiB frame outgrows 4 MiB and pushes them out ahead of
  // its first piece. Exactly 4 MiB still counts as small. The single byte goes to the pool
  // together with the 300 KiB, which pass the batch limit, and the last 5 bytes go at Close.
  for (const size_t size : {10, 9 << 20, 4 << 20, 1, 300 << 10, 5}) {
    frames.push_back(Sample(size));
    ASSERT_TRUE(writer.Write(frames.back()));
    EXPECT_EQ(*writer.EndFrame(), frames.size());
    EXPECT_EQ(*writer.EndFrame(), frames.size());  // nothing was written: no frame
  }
  ASSERT_TRUE(writer.Close());
  EXPECT_EQ(writer.FrameOffset(frames.size()), static_cast<int64_t>(out.text.size()));
  for (size_t i = 0; i < frames.size(); ++i) {
    const int64_t begin = writer.FrameOffset(i), end = writer.FrameOffset(i + 1);
    EXPECT_TRUE(*Plain(Format::kZstd, out.text.substr(begin, end - begin)) == frames[i]) << i;
  }
}

// All writers share the memory for what is under way. Those that hold it may never write again.
TEST(Codec, IdleWritersHoldUpNoOther) {
  const std::string sample = Sample(9 << 20), zeros(5 << 20, '\0');
  const auto make = [](Writer& to) { return std::make_unique<ZstdWriter>(to, ZstdPreset::kFastest); };
  const std::string alone = Compress(sample, 1 << 20, make);
  StringWriter nowhere;
  std::vector<std::unique_ptr<Writer>> idle;
  // Each leaves a piece of at least 4 MiB under way, 56 MiB in all and more than the 48 MiB of
  // kUnderWay. A writer with nothing under way may submit all the same, so none of these blocks,
  // nor does the one below.
  for (int i = 0; i < 14; ++i) ASSERT_TRUE(idle.emplace_back(make(nowhere))->Write(zeros));
  EXPECT_TRUE(Compress(sample, 1 << 20, make) == alone);
}

TEST(Codec, WriteFailuresArriveAndStay) {
  const std::string sample = Sample(9 << 20);
  constexpr static Sentinel kFull{"disk full"};
  FunctionWriter full([](std::string_view) -> Status { return kFull; });
  std::vector<std::unique_ptr<Writer>> writers;
  writers.push_back(*GzipWriter(full));
  writers.push_back(std::make_unique<ZstdWriter>(full));
  for (auto& writer : writers) {
    // The first Write may succeed, since a failure shows only when a compressed piece is written
    // out. Submit must do that once enough pieces wait, so the loop ends.
    Status status;
    while (status) status = writer->Write(sample);
    EXPECT_TRUE(status.error().Is(kFull));
    // One byte would merely be buffered; it is the stored failure that refuses it.
    EXPECT_TRUE(writer->Write("x").error().Is(kFull));
    EXPECT_TRUE(writer->Close().error().Is(kFull));
  }
}

}  // namespace
}  // namespace codec
