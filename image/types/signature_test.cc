/*
 * Checks the stored byte form of signatures in both directions: Blob must give the exact bytes and
 * FromBlob must give back an equal value. A second table pins the error message for each kind of
 * malformed blob.
 */
#include "image/types/signature.h"

#include <gtest/gtest.h>

namespace signature {
namespace {

using namespace std::string_literals;

// The s suffix keeps the zero bytes, at which a plain literal would end. Annotations come out
// sorted by name, and the payload bytes ff 3c become "/zw=" in base64. Absent optionals are
// written as null and read back as absent.
TEST(Signature, StoredForm) {
  const struct {
    Signature value;
    std::string blob;
  } cases[] = {
      {SimpleSigning{"\x89\x01\0x"s}, "\x89\x01\0x"s},
      {SimpleSigning{"no packet"}, "\0simple-signing\nno packet"s},
      {SimpleSigning{""}, "\0simple-signing\n"s},
      {Sigstore{"a/b", "\xff<"s, std::map<std::string, std::string>{{"z", "1"}, {"a", "&"}}},
       "\0sigstore-json\n"s + R"({"mimeType":"a/b","payload":"/zw=","annotations":{"a":"\u0026","z":"1"}})"},
      {Sigstore{"a/b", {}, {}},
       "\0sigstore-json\n"s + R"({"mimeType":"a/b","payload":null,"annotations":null})"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Blob(c.value), c.blob);
    const auto read = FromBlob(c.blob);
    ASSERT_TRUE(read) << read.error().Message();
    EXPECT_TRUE(*read == c.value);
  }
  // Only the first newline ends the format name; later ones belong to the signature.
  EXPECT_EQ(std::get<SimpleSigning>(*FromBlob("\0simple-signing\nx\n"s)).untrusted_signature, "x\n");
  EXPECT_TRUE(FromBlob("\x3d"));
}

TEST(Signature, RefusesOtherBlobs) {
  const struct {
    std::string blob, want;
  } cases[] = {
      {"", "empty signature blob"},
      {"\0\n"s, "unrecognized signature format \"\""},
      {"\0simple-signing"s, "invalid signature format, missing newline"},
      {"\0a\x7f\n"s, "invalid signature format, non-ASCII byte 0x7f"},
      {"\0a\xc3\n"s, "invalid signature format, non-ASCII byte 0xc3"},
      {"\x93", "unrecognized signature format, starting with binary 0x93"},
  };
  for (const auto& c : cases) {
    const auto read = FromBlob(c.blob);
    ASSERT_FALSE(read);
    EXPECT_EQ(read.error().Message(), c.want);
  }
  // "*" is not base64, so decoding the payload fails.
  EXPECT_FALSE(FromBlob("\0sigstore-json\n{\"payload\":\"*\"}"s));
}

}  // namespace
}  // namespace signature
