/*
 * Sends data through compression, detection and decompression and expects the same bytes back,
 * with and without an explicit level. The failures of an unsupported compressor, a refused level
 * and an unknown name are checked too, as is input that must pass through unchanged.
 */
#include "image/compression/algorithm.h"

#include <gtest/gtest.h>

namespace compression {
namespace {

// Every algorithm that compresses is detected as its base variant, which gives the data back.
TEST(Compression, DetectsAndUndoesWhatItWrites) {
  const std::string tar(2048, '\0');
  for (const Algorithm* algorithm : {&Gzip, &Xz, &Zstd, &ZstdChunked}) {
    for (const std::optional<int> level : {std::optional<int>(), std::optional<int>(1)}) {
      StringWriter out;
      std::map<std::string, std::string> metadata;
      auto writer = *CompressStreamWithMetadata(out, metadata, level, *algorithm);
      ASSERT_TRUE(writer->Write(tar));
      ASSERT_TRUE(writer->Close());
      // Checked after Close, when the annotations are complete; only zstd:chunked adds some.
      EXPECT_EQ(metadata.size(), algorithm == &ZstdChunked ? 3u : 0u);

      auto detected = *DetectCompressionFormat(std::make_unique<StringReader>(out.text));
      ASSERT_TRUE(detected.algorithm);
      EXPECT_EQ(detected.algorithm->Name(), algorithm->BaseVariantName());
      // Shows that the bytes read for detection were put back.
      EXPECT_EQ(*ReadAtMost(*detected.stream, 1 << 20), out.text);

      StringReader input(out.text);
      // The input is only lent, so it is declared before the reader that uses it and destroyed
      // after it.
      auto plain = *AutoDecompress({}, Borrow(input));
      EXPECT_TRUE(plain.was_compressed);
      EXPECT_EQ(*ReadAtMost(*plain.stream, 1 << 20), tar);
    }
    EXPECT_EQ(*AlgorithmByName(algorithm->Name()), algorithm);
  }
  StringWriter out;
  std::map<std::string, std::string> metadata;
  EXPECT_EQ(CompressStreamWithMetadata(out, metadata, {}, Bzip2).error().Message(),
            "bzip2 compression not supported");
  EXPECT_FALSE(CompressStreamWithMetadata(out, metadata, 13, Gzip));
  EXPECT_EQ(AlgorithmByName("xz").error().Message(), "cannot find compressor for \"xz\"");
}

TEST(Compression, PassesOtherStreamsOn) {
  // Nothing at all, a gzip beginning too short to count, and 16 characters, of which detection
  // takes eight and leaves eight to be joined again.
  for (const std::string& text : {std::string(), std::string("\x1f\x8b"), std::string("plain and longer")}) {
    auto plain = *AutoDecompress({}, std::make_unique<StringReader>(text));
    EXPECT_FALSE(plain.was_compressed);
    EXPECT_EQ(*ReadAtMost(*plain.stream, 100), text);
  }
}

}  // namespace
}  // namespace compression
