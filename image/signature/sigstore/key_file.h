// Files of private keys: PKCS #8, sealed under a passphrase. They are exchanged with the other tools of
// sigstore, so the form is fixed: scrypt makes a key of the passphrase, and NaCl's secretbox seals with it.
#pragma once

#include <string>
#include <string_view>

#include "base/crypto.h"
#include "base/error.h"
#include "base/secret.h"

namespace signature::sigstore {

struct GenerateKeyPairResult {
  std::string PublicKey;   // PEM
  std::string PrivateKey;  // PEM, encrypted
};
// A new ECDSA key on P-256. An empty passphrase is accepted.
Result<GenerateKeyPairResult> GenerateKeyPair(const Secret& passphrase);

// The key of such a file. A wrong passphrase is "decrypt: encrypted: decryption failed".
Result<crypto::Key> loadPrivateKey(std::string_view pem, const Secret& passphrase);

}  // namespace signature::sigstore
