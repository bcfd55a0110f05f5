// What happens inside the process that runs a module (see token.h).
#pragma once

#include <optional>
#include <string>

#include "base/error.h"
#include "base/secret.h"
#include "mirkal/pkcs11/uri.h"

namespace mirkal::pkcs11 {

// The token did not take the PIN.
inline constexpr Sentinel ErrLoginRefused{"login refused"};

// The padding of RSA-OAEP, by its hash: the mask uses the same one, and the label is empty.
enum class Oaep { kSha1, kSha256 };

// The one for encrypting `data_size` bytes with a key of `modulus_size` bytes (0: not known).
Result<Oaep> ChooseHash(size_t modulus_size, size_t data_size);
std::string HashName(Oaep hash);  // "sha1" or "sha256"

struct TokenCiphertext {
  std::string data;
  Oaep hash;
};
Result<TokenCiphertext> publicEncryptOAEP(const Pkcs11Uri& uri, const Pkcs11Config& config,
                                          const Secret& data);
Result<Secret> privateDecryptOAEP(const Pkcs11Uri& uri, const Pkcs11Config& config, Oaep hash,
                                  const std::string& data);

}  // namespace mirkal::pkcs11
