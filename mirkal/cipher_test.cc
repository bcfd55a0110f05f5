/*
 * Checks the layer cipher against the openssl command line, with changed data and with bad
 * options. Each test starts from seal(), which encrypts a text and returns the ciphertext with the
 * options that decrypt it. Many sizes lie at or near the 10240 bytes that are held back.
 */
#include "mirkal/cipher.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "tests/support/scratch.h"

namespace mirkal {
namespace {

std::string text(size_t size) {
  std::string text(size, '\0');
  // The low 8 bits of i * i / 128: 0 up to i = 11, 1 from 12, 2 from 16. Being fixed, it makes
  // failures repeatable.
  for (size_t i = 0; i < size; ++i) text[i] = static_cast<char>(i * i >> 7);
  return text;
}

struct Sealed {
  std::string data;
  LayerBlockCipherOptions options;
};
Sealed seal(const std::string& plain) {
  auto encryption = Encrypt(Context(), std::make_unique<StringReader>(plain)).value();
  EXPECT_EQ(encryption.finalize().error().Message(), "Read()ing not complete, unable to finalize");
  Sealed sealed{ReadAtMost(*encryption.stream, 1 << 30).value(), {}};
  // Dropped first, to show that the finalizer works without the stream.
  encryption.stream.reset();
  sealed.options = encryption.finalize().value();
  return sealed;
}

TEST(Cipher, OpenSslAgrees) {
  const Scratch scratch;
  for (const size_t size : {0, 1, 10240, 10241, 300'000, 3'000'000}) {
    const std::string plain = text(size);
    const Sealed sealed = seal(plain);
    scratch.Write("layer", sealed.data);
    const std::string key = Hex(sealed.options.Private.SymmetricKey);
    EXPECT_EQ(scratch.Run("openssl enc -d -aes-256-ctr -in layer -K " + key + " -iv " +
                          Hex(sealed.options.Private.CipherOptions.at("nonce"))),
              plain);
    // Run over the encrypted file, since the code covers the ciphertext and not the plain text.
    EXPECT_EQ(scratch.Run("openssl dgst -sha256 -mac HMAC -binary -macopt hexkey:" + key + " layer"),
              sealed.options.Public.Hmac);
    auto reader = Decrypt(Context(), std::make_unique<StringReader>(sealed.data), sealed.options).value();
    EXPECT_EQ(ReadAtMost(*reader, 1 << 30).value(), plain);
  }
}

TEST(Cipher, HoldsTheEndBackUntilItIsGenuine) {
  for (const size_t size : {1, 10240, 10241, 262'144, 300'000, 1'000'000}) {
    const Sealed sealed = seal(text(size));
    // In turn: first byte changed, last byte changed, one byte cut off, one added. At size 1 the
    // first two are the same, and the cut leaves nothing.
    for (const int change : {0, 1, 2, 3}) {
      std::string data = sealed.data;
      if (change == 0) data[0] ^= 1;
      if (change == 1) data.back() ^= 1;
      if (change == 2) data.pop_back();
      if (change == 3) data += '\0';
      auto reader = Decrypt(Context(), std::make_unique<StringReader>(data), sealed.options).value();
      size_t arrived = 0;
      std::string buffer(7000, '\0');
      Result<size_t> n;
      while ((n = reader->Read(buffer)) && *n > 0) arrived += *n;
      // The loop also stops at a 0, the regular end, which would be wrong here.
      ASSERT_FALSE(n) << size << " " << change;
      EXPECT_EQ(n.error().Message(), "could not properly decrypt byte stream; exp hmac: '" +
                                         Hex(sealed.options.Public.Hmac) + "'");
      // For 10241 bytes, one more allows 2 to arrive, and one less allows none.
      EXPECT_LE(arrived, data.size() < 10240 ? 0 : data.size() - 10240);
      EXPECT_FALSE(reader->Read(buffer));
    }
  }
}

TEST(Cipher, RefusesOptions) {
  const Sealed sealed = seal("text");
  // Changes a copy, so the cases stay independent. Gives Decrypt's error or, if it succeeds, the
  // decrypted text, so "text" below means success.
  const auto error = [&](auto change) {
    LayerBlockCipherOptions options = sealed.options;
    change(options);
    const auto reader = Decrypt(Context(), std::make_unique<StringReader>(sealed.data), options);
    return reader ? ReadAtMost(**reader, 100).value() : reader.error().Message();
  };
  EXPECT_EQ(error([](auto& o) { o.Public.CipherType = ""; }), "no cipher type provided");
  EXPECT_EQ(error([](auto& o) { o.Public.CipherType = "x"; }), "unsupported cipher type: x");
  EXPECT_EQ(error([](auto& o) { o.Public.Hmac = ""; }), "HMAC is not provided for decryption process");
  EXPECT_EQ(error([](auto& o) { o.Private.SymmetricKey.pop_back(); }),
            "invalid key length of 31 bytes; need 32 bytes");
  // Encrypt puts the nonce only among the private options, so none is left after this.
  EXPECT_EQ(error([](auto& o) { o.Private.CipherOptions.clear(); }),
            "invalid nonce length of 0 bytes; need 16 bytes");
  // What anybody can write doesn't replace what was wrapped.
  EXPECT_EQ(error([](auto& o) { o.Public.CipherOptions["nonce"] = std::string(16, 'x'); }), "text");
}

}  // namespace
}  // namespace mirkal
