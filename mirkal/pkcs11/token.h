// Encrypts and decrypts short texts with RSA keys that live in tokens: smart cards, security modules and
// programs that play one. They are reached through modules, libraries with the PKCS#11 interface.
//
// A module is foreign code that takes its settings from environment variables and may not get along with the
// libraries of this program. So every operation runs in a process of its own: it sets the variables of the
// key file, loads the module, does its work and ends, whatever state the module is in then. One runs at a
// time.
#pragma once

#include <openssl/types.h>

#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "base/error.h"
#include "base/secret.h"
#include "mirkal/pkcs11/config.h"

namespace mirkal::pkcs11 {

// Before reexec::Init: the entry of that process.
void RegisterEntry();

// Either one in a token, which does the work itself, or an RSA key, for which OpenSSL does it.
struct PublicKey {
  const Pkcs11KeyFileObject* token = nullptr;
  EVP_PKEY* rsa = nullptr;
};

// `data` for each of the keys, as one JSON text. The hash of the padding is SHA-256, or what
// MIRKAL_OAEP_HASHALG says ("sha1", "sha256"), or SHA-1 when it says nothing and a key is too short for the
// other.
Result<std::string> EncryptMultiple(const Context& ctx, const std::vector<PublicKey>& keys,
                                    const Pkcs11Config& config, const Secret& data);
// With the first key that can.
Result<Secret> Decrypt(const Context& ctx, const std::vector<Pkcs11KeyFileObject>& keys,
                       const Pkcs11Config& config, std::string_view blob);

}  // namespace mirkal::pkcs11
