/*
 * Checks that malformed digest texts are refused, and that a verifying reader fails at the end of
 * a blob whose content differs.
 */
#include "base/digest.h"

#include <gtest/gtest.h>

#include "base/io.h"

namespace {

TEST(Digest, ChecksAndVerifies) {
  const std::string empty = "sha256:e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855";
  EXPECT_EQ(digest::FromBytes("").String(), empty);
  EXPECT_TRUE(digest::Parse(empty));
  // The last text has the full 64 characters behind the colon, so a length check alone would let
  // "../" through.
  for (const char* bad : {"", "sha256:", ":ab", "sha256:E3B0", "md5:d41d8cd98f00b204e9800998ecf8427e",
                          "sha256:E3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855",
                          "sha256:../c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b8555"}) {
    EXPECT_FALSE(digest::Parse(bad)) << bad;
  }
  auto wrong = digest::Verify(std::make_unique<StringReader>("x"), digest::Digest(empty));
  const auto result = ReadAtMost(*wrong, 100);
  ASSERT_FALSE(result);
  EXPECT_TRUE(
      result.error().Message().starts_with("Digest did not match, expected " + empty + ", got sha256:2d71"));
  // The mismatch stays: reading on gives the same error value again, not an end of data.
  EXPECT_TRUE(Drain(*wrong).error().Same(result.error()));
  auto right = digest::Verify(std::make_unique<StringReader>("x"), digest::FromBytes("x", digest::kSha512));
  EXPECT_EQ(*ReadAtMost(*right, 1), "x");
}

}  // namespace
