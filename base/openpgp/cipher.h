// The symmetric side of OpenPGP: ciphers and hashes by their numbers, and keys made from passphrases.
#pragma once

#include <openssl/types.h>

#include <cstdint>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/openpgp/packet.h"
#include "base/secret.h"

namespace openpgp {

enum Cipher : uint8_t { kTripleDes = 2, kCast5 = 3, kBlowfish = 4, kAes128 = 7, kAes192 = 8, kAes256 = 9 };
enum Hash : uint8_t { kSha1 = 2, kSha256 = 8 };

size_t KeySize(uint8_t cipher);      // 0 for a cipher that is not supported
size_t BlockSize(uint8_t cipher);    // the same
const EVP_MD* Method(uint8_t hash);  // null for a hash that is not supported

enum class Direction { kDecrypt, kEncrypt };
// Cipher feedback over whole blocks. An empty `iv` stands for zeros.
Result<std::string> Feedback(Direction direction, uint8_t cipher, std::string_view key, std::string_view iv,
                             std::string_view data);

// How a passphrase becomes a key; the packet that needs it says so.
struct StringToKey {
  uint8_t mode = 0;  // 0 simple, 1 salted, 3 salted and iterated; 101: the secret isn't here at all
  uint8_t hash = 0;
  std::string salt;
  uint32_t count = 0;

  static StringToKey Read(Fields& fields);
  Result<std::string> Key(const Secret& passphrase, size_t size) const;
};

}  // namespace openpgp
