// The one cipher of layers: AES-256 in counter mode, with an HMAC-SHA256 of the ciphertext under the same
// key.
//
// Hashing is four times as slow as the cipher, so the code is computed in a thread beside the stream. When
// decrypting, the last 10240 bytes are held back until the code is checked: a stream that was cut short or
// changed never arrives whole, and one shorter than that doesn't arrive at all.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <tuple>

#include "base/context.h"
#include "base/error.h"
#include "base/io.h"
#include "base/json.h"

namespace mirkal {

inline constexpr std::string_view kAes256CtrHmacSha256 = "AES_256_CTR_HMAC_SHA256";

using CipherOptions = std::map<std::string, json::Bytes>;

// Stored in the clear.
struct PublicLayerBlockCipherOptions {
  std::string CipherType;
  json::Bytes Hmac;
  mirkal::CipherOptions CipherOptions;
  static constexpr auto JsonFields() {
    using T = PublicLayerBlockCipherOptions;
    return std::tuple(Field("cipher", &T::CipherType), Field("hmac", &T::Hmac),
                      Field("cipheroptions", &T::CipherOptions));
  }
};

// Stored only wrapped for the recipients.
struct PrivateLayerBlockCipherOptions {
  json::Bytes SymmetricKey;
  std::string Digest;  // the one given with the layer
  mirkal::CipherOptions CipherOptions;
  static constexpr auto JsonFields() {
    using T = PrivateLayerBlockCipherOptions;
    return std::tuple(Field("symkey", &T::SymmetricKey), Field("digest", &T::Digest),
                      Field("cipheroptions", &T::CipherOptions));
  }
};

struct LayerBlockCipherOptions {
  PublicLayerBlockCipherOptions Public;
  PrivateLayerBlockCipherOptions Private;

  // The private option of this name, else the public one, else null. Anybody can write public options, and
  // the code doesn't cover them: they must not replace what was wrapped with the key.
  const json::Bytes* GetOpt(const std::string& name) const;
};

// The options that decrypt what the stream gave. Fails before the stream's end has been read.
using Finalizer = std::function<Result<LayerBlockCipherOptions>()>;

struct Encryption {
  std::unique_ptr<Reader> stream;
  Finalizer finalize;  // may be called after the stream is gone
};

// With a new random key and nonce.
Result<Encryption> Encrypt(const Context& ctx, std::unique_ptr<Reader> source);
Result<std::unique_ptr<Reader>> Decrypt(const Context& ctx, std::unique_ptr<Reader> source,
                                        const LayerBlockCipherOptions& options);

}  // namespace mirkal
