/*
 * Converts keys between PEM and OpenSSL's form, and makes and checks signatures with them. Sign
 * and Verify both let digestFor() choose the digest from the type of the key, so the two agree
 * without the caller naming an algorithm.
 */
#include "image/signature/sigstore/keys.h"

#include <openssl/ec.h>
#include <openssl/err.h>
#include <openssl/pem.h>

#include "base/text.h"

namespace signature::sigstore {

namespace {

// The digest that a key of this type signs; Ed25519 has its own.
const EVP_MD* digestFor(const EVP_PKEY* key) {
  // Null is what OpenSSL requires for Ed25519; given a digest, the initialisation would fail.
  return EVP_PKEY_get_base_id(key) == EVP_PKEY_ED25519 ? nullptr : EVP_sha256();
}

}  // namespace

std::string MakePem(const std::string& type, std::string_view der) {
  const crypto::Bio out(BIO_new(BIO_s_mem()));
  PEM_write_bio(out.get(), type.c_str(), "", crypto::Bytes(der), static_cast<long>(der.size()));
  char* text = nullptr;
  const long size = BIO_get_mem_data(out.get(), &text);
  // The text belongs to the memory BIO and goes away with `out`, so it is copied. It has no
  // closing zero byte, hence the length.
  return std::string(text, static_cast<size_t>(size));
}

Result<crypto::Key> PublicKeyFromPem(std::string_view pem) {
  const auto block = crypto::TakePem(pem);
  if (!block) return Errorf("PEM decoding failed");
  const std::string& der = block->der.Reveal();
  if (block->type == "PUBLIC KEY") return crypto::ParseDer<crypto::Key>(der, "public key", d2i_PUBKEY);
  // A PKCS #1 block does not name its algorithm, so the type has to be passed along.
  if (block->type == "RSA PUBLIC KEY")
    return crypto::ParseDer<crypto::Key>(der, "public key", d2i_PublicKey, EVP_PKEY_RSA);
  return Errorf("unknown public key PEM type {}", Quote(block->type));
}

Result<std::string> PublicKeyToPem(const EVP_PKEY* key) {
  return MakePem("PUBLIC KEY", TRY(crypto::PublicKeyDer(key)));
}

bool IsSupported(const EVP_PKEY* key) {
  const int type = EVP_PKEY_get_base_id(key);
  return type == EVP_PKEY_EC || type == EVP_PKEY_RSA || type == EVP_PKEY_ED25519;
}

Result<std::string> Sign(EVP_PKEY* key, std::string_view data) {
  const crypto::DigestContext context(EVP_MD_CTX_new());
  // This is an upper bound. For ECDSA on P-256 it is 72 bytes, while a DER signature often has 70
  // or 71; the string is cut to the true size after signing.
  std::string signature(static_cast<size_t>(EVP_PKEY_get_size(key)), '\0');
  size_t size = signature.size();
  // Signs in a single call because Ed25519 cannot take its data in pieces.
  if (EVP_DigestSignInit(context.get(), nullptr, digestFor(key), nullptr, key) != 1 ||
      EVP_DigestSign(context.get(), crypto::Bytes(signature), &size, crypto::Bytes(data), data.size()) != 1) {
    return crypto::LastError();
  }
  signature.resize(size);
  return signature;
}

Status Verify(EVP_PKEY* key, std::string_view signature, std::string_view data) {
  const crypto::DigestContext context(EVP_MD_CTX_new());
  // OpenSSL gives 0 for a wrong signature and may give a negative number for other errors, so only
  // 1 counts as genuine.
  const bool genuine = EVP_DigestVerifyInit(context.get(), nullptr, digestFor(key), nullptr, key) == 1 &&
                       EVP_DigestVerify(context.get(), crypto::Bytes(signature), signature.size(),
                                        crypto::Bytes(data), data.size()) == 1;
  // A failed check leaves entries in OpenSSL's queue, which a later LastError() could report as
  // its own.
  ERR_clear_error();
  if (genuine) return {};
  return Errorf("invalid signature when validating with the {} key", EVP_PKEY_get0_type_name(key));
}

Result<crypto::Key> GenerateKey() {
  crypto::Key key(EVP_EC_gen("P-256"));
  if (!key) return crypto::LastError();
  return key;
}

}  // namespace signature::sigstore
