// Keys and signatures as sigstore has them. What a signature looks like depends on the key alone: ECDSA signs
// the SHA-256 digest (in DER), RSA too (PKCS #1 v1.5), Ed25519 the data themselves.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/crypto.h"
#include "base/error.h"

namespace signature::sigstore {

std::string MakePem(const std::string& type, std::string_view der);

// The key in the first block: a SubjectPublicKeyInfo, or an RSA key of PKCS #1.
Result<crypto::Key> PublicKeyFromPem(std::string_view pem);
// As a SubjectPublicKeyInfo.
Result<std::string> PublicKeyToPem(const EVP_PKEY* key);

bool IsSupported(const EVP_PKEY* key);  // ECDSA, RSA or Ed25519
// Of a supported key.
Result<std::string> Sign(EVP_PKEY* key, std::string_view data);
Status Verify(EVP_PKEY* key, std::string_view signature, std::string_view data);

// A fresh one on the curve P-256.
Result<crypto::Key> GenerateKey();

}  // namespace signature::sigstore
