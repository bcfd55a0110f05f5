/*
 * Turns a private key into an encrypted PEM text and back. GenerateKeyPair encodes a new key as
 * PKCS #8, seal() encrypts that into a JSON envelope, and the envelope becomes the body of a PEM
 * block. loadPrivateKey goes the same way backwards, through open() and fromPkcs8(). Both
 * directions share derive(): the envelope carries the salt and the scrypt parameters, from which
 * open() arrives at the key that seal() used.
 */
#include "image/signature/sigstore/key_file.h"

#include <openssl/err.h>
#include <sodium.h>

#include "base/json.h"
#include "base/text.h"
#include "image/signature/sigstore/keys.h"

namespace signature::sigstore {

namespace {

// The older form is what every tool reads, so that is the one to write.
constexpr const char* kCosignType = "ENCRYPTED COSIGN PRIVATE KEY";
// Accepted when reading but not written; the envelope inside is treated the same for both types.
constexpr const char* kSigstoreType = "ENCRYPTED SIGSTORE PRIVATE KEY";

struct ScryptParams {
  int64_t N = 0, r = 0, p = 0;
  static constexpr auto JsonFields() {
    return std::tuple(Field("N", &ScryptParams::N), Field("r", &ScryptParams::r),
                      Field("p", &ScryptParams::p));
  }
};
struct Kdf {
  std::string name;
  ScryptParams params;
  json::Bytes salt;
  static constexpr auto JsonFields() {
    return std::tuple(Field("name", &Kdf::name), Field("params", &Kdf::params), Field("salt", &Kdf::salt));
  }
};
struct Cipher {
  std::string name;
  json::Bytes nonce;
  static constexpr auto JsonFields() {
    return std::tuple(Field("name", &Cipher::name), Field("nonce", &Cipher::nonce));
  }
};
// The JSON inside the PEM block. All but the ciphertext is readable without the passphrase, and
// the two names let open() refuse a scheme it does not know before it spends any work on it.
struct Envelope {
  Kdf kdf;
  Cipher cipher;
  json::Bytes ciphertext;
  static constexpr auto JsonFields() {
    return std::tuple(Field("kdf", &Envelope::kdf), Field("cipher", &Envelope::cipher),
                      Field("ciphertext", &Envelope::ciphertext));
  }
};

constexpr std::string_view kScrypt = "scrypt", kSecretbox = "nacl/secretbox";

// The same passphrase, salt and parameters give the same key. The narrowing casts lose nothing
// because seal() passes constants and open() checks the parameters beforehand; a new caller has to
// bound them as well.
Result<Secret> derive(const Secret& passphrase, const Kdf& kdf) {
  // scrypt fills as many bytes as the string has, so it gets the length of a secretbox key before
  // the call.
  std::string key(crypto_secretbox_KEYBYTES, '\0');
  const std::string& text = passphrase.Reveal();
  if (crypto_pwhash_scryptsalsa208sha256_ll(
          crypto::Bytes(text), text.size(), crypto::Bytes(kdf.salt), kdf.salt.size(),
          static_cast<uint64_t>(kdf.params.N), static_cast<uint32_t>(kdf.params.r),
          static_cast<uint32_t>(kdf.params.p), crypto::Bytes(key), key.size()) != 0) {
    return Errorf("deriving a key from the passphrase: {}", ErrnoText(errno));
  }
  return Secret(std::move(key));
}

Result<std::string> seal(const Secret& plain, const Secret& passphrase) {
  Envelope envelope;
  envelope.kdf.name = kScrypt;
  // scrypt works on 128 * N * r bytes, here 128 * 65536 * 8, which is 64 MiB. The values must stay
  // among those that open() accepts, or newly written files could not be read back.
  envelope.kdf.params = {.N = 65536, .r = 8, .p = 1};
  envelope.kdf.salt = TRY(crypto::RandomBytes(32), "unable to generate a random salt");
  envelope.cipher.name = kSecretbox;
  // New for each file, like the salt: two texts sealed under the same key and nonce would reveal
  // how they differ.
  envelope.cipher.nonce =
      TRY(crypto::RandomBytes(crypto_secretbox_NONCEBYTES), "unable to generate a random nonce");
  const Secret key = TRY(derive(passphrase, envelope.kdf));
  const std::string& text = plain.Reveal();
  // The box is 16 bytes longer than the text because of its authentication tag: 100 bytes become
  // 116. The call below gets no size for its output, so the room has to be there already.
  envelope.ciphertext.resize(text.size() + crypto_secretbox_MACBYTES);
  crypto_secretbox_easy(crypto::Bytes(envelope.ciphertext), crypto::Bytes(text), text.size(),
                        crypto::Bytes(envelope.cipher.nonce), crypto::Bytes(key.Reveal()));
  return json::Encode(envelope);
}

Result<Secret> open(std::string_view text, const Secret& passphrase) {
  const Envelope envelope = TRY(json::Decode<Envelope>(text));
  if (envelope.kdf.name != kScrypt) {
    return Errorf("encrypted: unknown kdf name {}", Quote(envelope.kdf.name));
  }
  if (envelope.cipher.name != kSecretbox) {
    return Errorf("encrypted: unknown cipher name {}", Quote(envelope.cipher.name));
  }
  // The file says how much memory and time to spend: only on what the tools of sigstore write.
  const ScryptParams& params = envelope.kdf.params;
  // Has to come before derive(), where the memory is claimed. The largest value let through,
  // 131072, costs 128 * 131072 * 8 bytes, which is 128 MiB.
  if (params.r != 8 || params.p != 1 || (params.N != 32768 && params.N != 65536 && params.N != 131072)) {
    return Errorf("unsupported scrypt parameters");
  }
  const Secret key = TRY(derive(passphrase, envelope.kdf));
  // crypto_secretbox_open_easy gets a bare pointer and reads the full nonce from it, so a shorter
  // one would be read past its end.
  if (envelope.cipher.nonce.size() != crypto_secretbox_NONCEBYTES) {
    return Errorf("encrypted: incorrect nonce size");
  }
  const json::Bytes& sealed = envelope.ciphertext;
  // 116 sealed bytes make room for 100. With fewer than 16 the subtraction would wrap around to a
  // huge size, so the text is left empty and the call below fails for want of a tag.
  std::string plain(sealed.size() < crypto_secretbox_MACBYTES ? 0 : sealed.size() - crypto_secretbox_MACBYTES,
                    '\0');
  // The tag is checked before anything is decrypted, so a wrong passphrase and a damaged file give
  // the same error.
  if (crypto_secretbox_open_easy(crypto::Bytes(plain), crypto::Bytes(sealed), sealed.size(),
                                 crypto::Bytes(envelope.cipher.nonce), crypto::Bytes(key.Reveal())) != 0) {
    return Errorf("encrypted: decryption failed");
  }
  return Secret(std::move(plain));
}

using PrivateKeyInfo = crypto::Owner<PKCS8_PRIV_KEY_INFO, PKCS8_PRIV_KEY_INFO_free>;

Result<Secret> toPkcs8(const EVP_PKEY* key) {
  const PrivateKeyInfo info(EVP_PKEY2PKCS8(key));
  // Given a null pointer, i2d allocates the buffer itself and leaves it to the caller, who wipes
  // it on freeing because it holds the unencrypted key. The -1 sends a failed conversion down the
  // same path as a failed encoding.
  unsigned char* der = nullptr;
  const int size = info ? i2d_PKCS8_PRIV_KEY_INFO(info.get(), &der) : -1;
  if (size < 0) return crypto::LastError();
  Secret secret(std::string(reinterpret_cast<char*>(der), static_cast<size_t>(size)));
  OPENSSL_clear_free(der, static_cast<size_t>(size));
  return secret;
}

Result<crypto::Key> fromPkcs8(const Secret& der) {
  const unsigned char* at = crypto::Bytes(der.Reveal());
  const PrivateKeyInfo info(d2i_PKCS8_PRIV_KEY_INFO(nullptr, &at, static_cast<long>(der.Reveal().size())));
  // A null `info` leads to a null key, so the one check below covers both steps.
  crypto::Key key(info ? EVP_PKCS82PKEY(info.get()) : nullptr);
  if (!key) return crypto::LastError();
  return key;
}

}  // namespace

Result<GenerateKeyPairResult> GenerateKeyPair(const Secret& passphrase) {
  const crypto::Key key = TRY(GenerateKey());
  const Secret plain = TRY(toPkcs8(key.get()), "x509 encoding private key");
  const std::string sealed = TRY(seal(plain, passphrase));
  const std::string public_key = TRY(PublicKeyToPem(key.get()));
  // The body of this block is the JSON envelope and not DER; MakePem takes any bytes.
  return GenerateKeyPairResult{public_key, MakePem(kCosignType, sealed)};
}

Result<crypto::Key> loadPrivateKey(std::string_view pem, const Secret& passphrase) {
  const auto block = crypto::TakePem(pem);
  if (!block) return Errorf("invalid pem block");
  if (block->type != kCosignType && block->type != kSigstoreType) {
    return Errorf("unsupported pem type: {}", block->type);
  }
  const Secret plain = TRY(open(block->der.Reveal(), passphrase), "decrypt");
  crypto::Key key = TRY(fromPkcs8(plain), "parsing private key");
  // Sign() and Verify() count on a supported type, and PKCS #8 can hold others.
  if (!IsSupported(key.get())) return Errorf("unsupported key type");
  return key;
}

}  // namespace signature::sigstore
