// What everybody needs who works with keys of OpenSSL: owners for its objects, its errors as ours, random
// bytes, and keys put together from their numbers. Numbers are big-endian byte strings.
#pragma once

#include <openssl/evp.h>
#include <openssl/x509.h>

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/error.h"
#include "base/secret.h"

namespace crypto {

template <auto free>
struct Free {
  template <class T>
  void operator()(T* object) const {
    free(object);
  }
};
template <class T, auto free>
using Owner = std::unique_ptr<T, Free<free>>;

using Key = Owner<EVP_PKEY, EVP_PKEY_free>;
using KeyContext = Owner<EVP_PKEY_CTX, EVP_PKEY_CTX_free>;
using CipherContext = Owner<EVP_CIPHER_CTX, EVP_CIPHER_CTX_free>;
using DigestContext = Owner<EVP_MD_CTX, EVP_MD_CTX_free>;
using Bio = Owner<BIO, BIO_free>;
using Certificate = Owner<X509, X509_free>;

// What OpenSSL last complained about on this thread (its list is emptied), as an error of its own.
Error LastError();

// What one of OpenSSL's d2i functions makes of all of the data; "trailing data after the <what>" when it
// leaves some. `type` is for those that ask for the type of key first.
//
//   auto certificate = TRY(crypto::ParseDer<crypto::Certificate>(der, "certificate", d2i_X509));
template <class Owner>
Result<Owner> ParseDer(std::string_view der, std::string_view what, auto d2i, auto... type) {
  const auto* const begin = reinterpret_cast<const unsigned char*>(der.data());
  const unsigned char* end = begin;
  Owner parsed(d2i(type..., nullptr, &end, static_cast<long>(der.size())));
  if (!parsed) return LastError();
  if (end != begin + der.size()) return Errorf("trailing data after the {}", what);
  return parsed;
}

// From the system's cryptographic source.
Result<std::string> RandomBytes(size_t count);

inline unsigned char* Bytes(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }
inline const unsigned char* Bytes(std::string_view text) {
  return reinterpret_cast<const unsigned char*>(text.data());
}

// ---- Keys from their numbers, and back ----

struct EcNumbers {
  std::string curve;  // "P-256", "P-384", "P-521" or another name that OpenSSL knows
  std::string x, y;   // of the curve's length
  std::string d;      // empty for a public key
};
struct RsaNumbers {
  std::string n, e;
  std::string d, p, q, dp, dq, qi;  // empty for a public key
};
// A point that is not on its curve is an error.
Result<Key> MakeKey(const EcNumbers& numbers);
Result<Key> MakeKey(const RsaNumbers& numbers);
// A key of any type that is made of nothing but numbers, by OpenSSL's names for the type and for each number.
// Empty ones are left out.
Result<Key> MakeKey(const char* type, bool private_key,
                    const std::vector<std::pair<const char*, std::string_view>>& numbers);

// The two numbers of a DSA or ECDSA signature as OpenSSL wants them.
std::string SignatureDer(std::string_view r, std::string_view s);

// The number that OpenSSL calls by this name (OSSL_PKEY_PARAM_...), padded on the left to `width` or, with
// width 0, in its shortest form. Empty when the key has no such number.
std::string Number(const EVP_PKEY* key, const char* name, size_t width = 0);
// "P-256", "P-384" or "P-521"; for other curves OpenSSL's name, for other keys "".
std::string CurveName(const EVP_PKEY* key);

// The DER of the SubjectPublicKeyInfo.
Result<std::string> PublicKeyDer(const EVP_PKEY* key);

// ---- PEM ----

struct PemBlock {
  std::string type;     // "PUBLIC KEY"
  std::string headers;  // those of an encrypted key, say; mostly none
  Secret der;
};
// Takes the first block off the front of the text, with what stands before it; nothing when there is none.
std::optional<PemBlock> TakePem(std::string_view& text);

// ---- Encryption of short texts ----

enum class RsaPadding { kPkcs1, kOaepSha1, kOaepSha256 };  // OAEP: the same hash for the mask, no label
Result<std::string> RsaEncrypt(EVP_PKEY* key, RsaPadding padding, std::string_view data);
Result<std::string> RsaDecrypt(EVP_PKEY* key, RsaPadding padding, std::string_view data);

// The secret that two keys of one curve share: the private half of one, the public half of the other.
Result<std::string> SharedSecret(EVP_PKEY* own, EVP_PKEY* peer);

// AES key wrap (RFC 3394); the size of `key` says which AES. Unwrapping checks the integrity.
Result<std::string> WrapKey(std::string_view key, std::string_view data);
Result<std::string> UnwrapKey(std::string_view key, std::string_view data);

// AES-GCM with a tag of 16 bytes behind the ciphertext.
Result<std::string> SealGcm(std::string_view key, std::string_view nonce, std::string_view associated,
                            std::string_view data);
Result<std::string> OpenGcm(std::string_view key, std::string_view nonce, std::string_view associated,
                            std::string_view sealed);

}  // namespace crypto
