// Reads the keys and certificates that wrappers are given. Each parser tries its forms in a fixed order, and
// the first that fits decides: which kind a file is taken for depends on it. Every message begins with
// `prefix`, the caller's own name, and ": ".
#pragma once

#include <string>
#include <string_view>
#include <variant>

#include "base/crypto.h"
#include "base/error.h"
#include "base/secret.h"
#include "mirkal/pkcs11/config.h"

namespace mirkal::keywrap {

// RFC 7517. A symmetric one has no key of OpenSSL's.
struct JsonWebKey {
  std::string Algorithm;  // what it is meant for; may be empty
  crypto::Key Key;
  bool IsPublic = false;  // and nothing more
};
Result<JsonWebKey> ParseJsonWebKey(std::string_view json);
// The public half of an EC key: {"crv":"P-256","kty":"EC","x":"…","y":"…"}.
std::string PublicJsonWebKey(const EVP_PKEY* key);

// RSA, EC (not for key agreement alone) or Ed25519; or a key in a token.
using AnyKey = std::variant<crypto::Key, JsonWebKey, pkcs11::Pkcs11KeyFileObject>;
EVP_PKEY* PlatformKey(const AnyKey& key);  // null for one in a token, and for a symmetric one

// DER (PKCS #8, PKCS #1, SEC 1), PEM (PKCS #8, PKCS #1, also with the old encryption), JWK, PKCS#11 key file.
Result<AnyKey> ParsePrivateKey(std::string_view data, const Secret& password, std::string_view prefix);
// DER or PEM (SubjectPublicKeyInfo), JWK, PKCS#11 key file.
Result<AnyKey> ParsePublicKey(std::string_view data, std::string_view prefix);
// DER or PEM.
Result<crypto::Certificate> ParseCertificate(std::string_view data, std::string_view prefix);

// Whether a password is missing or wrong. It goes by the text, as these errors may come from any parser.
bool IsPasswordError(const Error& error);

}  // namespace mirkal::keywrap
