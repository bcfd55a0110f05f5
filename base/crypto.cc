/*
 * Turns OpenSSL's key, signature, PEM and cipher calls into functions over byte strings, owned
 * handles and Results. Keys are built by pushing numbers into a parameter builder that merely
 * borrows them, and fromParams makes the key while they are still alive. RSA encryption and
 * decryption share one template, while AES wrapping and GCM share helpers that take the direction
 * as a flag. OpenSSL queues its errors per thread, so LastError empties the queue when it reads
 * it, and places where failure is an ordinary answer clear it themselves.
 */
#include "base/crypto.h"

#include <openssl/core_names.h>
#include <openssl/ec.h>
#include <openssl/err.h>
#include <openssl/param_build.h>
#include <openssl/pem.h>
#include <openssl/rand.h>
#include <openssl/rsa.h>

#include <climits>
#include <vector>

#include "base/text.h"

namespace crypto {

namespace {

using Bignum = Owner<BIGNUM, BN_clear_free>;
using ParamBuilder = Owner<OSSL_PARAM_BLD, OSSL_PARAM_BLD_free>;
using Params = Owner<OSSL_PARAM, OSSL_PARAM_free>;

// Reads big-endian bytes. Empty input gives the number zero, not null, so callers must sort out
// absent numbers themselves.
Bignum number(std::string_view bytes) {
  return Bignum(BN_bin2bn(Bytes(bytes), static_cast<int>(bytes.size()), nullptr));
}

// Numbers pushed into the builder must live until this returns, because OSSL_PARAM_BLD_to_param is
// what copies their values. `selection` tells OpenSSL whether to expect a public key or a key
// pair.
Result<Key> fromParams(const char* type, int selection, OSSL_PARAM_BLD* builder) {
  const Params params(OSSL_PARAM_BLD_to_param(builder));
  const KeyContext context(EVP_PKEY_CTX_new_from_name(nullptr, type, nullptr));
  EVP_PKEY* key = nullptr;
  if (!params || !context || EVP_PKEY_fromdata_init(context.get()) != 1 ||
      EVP_PKEY_fromdata(context.get(), &key, selection, params.get()) != 1) {
    return LastError();
  }
  return Key(key);
}

}  // namespace

Error LastError() {
  // The newest entry is taken and the older ones dropped, so that none of them is blamed for a
  // later failure. With an empty queue the code is 0 and the text becomes "cryptographic failure
  // 0x0".
  const unsigned long code = ERR_peek_last_error();
  ERR_clear_error();
  const char* reason = code ? ERR_reason_error_string(code) : nullptr;
  return Error(reason ? std::string(reason) : fmt::format("cryptographic failure {:#x}", code));
}

Result<std::string> RandomBytes(size_t count) {
  std::string bytes(count, '\0');
  if (RAND_bytes(Bytes(bytes), static_cast<int>(count)) != 1) return LastError();
  return bytes;
}

Result<Key> MakeKey(const EcNumbers& numbers) {
  const ParamBuilder builder(OSSL_PARAM_BLD_new());
  // The uncompressed form of a point: a byte 4, then x and y at full length, so 1 + 32 + 32 = 65
  // bytes on P-256. A coordinate that lost its leading zeros would make the length wrong.
  const std::string point = "\x04" + numbers.x + numbers.y;
  OSSL_PARAM_BLD_push_utf8_string(builder.get(), OSSL_PKEY_PARAM_GROUP_NAME, numbers.curve.c_str(), 0);
  OSSL_PARAM_BLD_push_octet_string(builder.get(), OSSL_PKEY_PARAM_PUB_KEY, point.data(), point.size());
  // Declared out here because the builder keeps a pointer to it until fromParams has run. For a
  // public key it is a zero that is never pushed.
  const Bignum d = number(numbers.d);
  if (numbers.d.empty()) return fromParams("EC", EVP_PKEY_PUBLIC_KEY, builder.get());
  OSSL_PARAM_BLD_push_BN(builder.get(), OSSL_PKEY_PARAM_PRIV_KEY, d.get());
  return fromParams("EC", EVP_PKEY_KEYPAIR, builder.get());
}

Result<Key> MakeKey(const RsaNumbers& numbers) {
  return MakeKey("RSA", !numbers.d.empty(),
                 {{OSSL_PKEY_PARAM_RSA_N, numbers.n},
                  {OSSL_PKEY_PARAM_RSA_E, numbers.e},
                  {OSSL_PKEY_PARAM_RSA_D, numbers.d},
                  {OSSL_PKEY_PARAM_RSA_FACTOR1, numbers.p},
                  {OSSL_PKEY_PARAM_RSA_FACTOR2, numbers.q},
                  {OSSL_PKEY_PARAM_RSA_EXPONENT1, numbers.dp},
                  {OSSL_PKEY_PARAM_RSA_EXPONENT2, numbers.dq},
                  {OSSL_PKEY_PARAM_RSA_COEFFICIENT1, numbers.qi}});
}

Result<Key> MakeKey(const char* type, bool private_key,
                    const std::vector<std::pair<const char*, std::string_view>>& numbers) {
  const ParamBuilder builder(OSSL_PARAM_BLD_new());
  std::vector<Bignum> kept;  // the builder only borrows them
  for (const auto& [name, value] : numbers) {
    // An empty value means the number is absent; pushed, it would count as zero.
    if (value.empty()) continue;
    // When the vector grows it moves the owners, not the BIGNUMs, so pointers already handed to
    // the builder stay valid.
    kept.push_back(number(value));
    OSSL_PARAM_BLD_push_BN(builder.get(), name, kept.back().get());
  }
  return fromParams(type, private_key ? EVP_PKEY_KEYPAIR : EVP_PKEY_PUBLIC_KEY, builder.get());
}

std::string SignatureDer(std::string_view r, std::string_view s) {
  const Owner<ECDSA_SIG, ECDSA_SIG_free> pair(ECDSA_SIG_new());
  // ECDSA_SIG_set0 takes over both numbers, hence release(): keeping them owned here would free
  // them twice.
  ECDSA_SIG_set0(pair.get(), number(r).release(), number(s).release());
  // The first call only measures. The second writes and moves its pointer past the end, which is
  // why it gets a separate variable.
  std::string der(static_cast<size_t>(i2d_ECDSA_SIG(pair.get(), nullptr)), '\0');
  unsigned char* end = Bytes(der);
  i2d_ECDSA_SIG(pair.get(), &end);
  return der;
}

std::string Number(const EVP_PKEY* key, const char* name, size_t width) {
  BIGNUM* raw = nullptr;
  if (EVP_PKEY_get_bn_param(key, name, &raw) != 1) {
    // A missing number is an ordinary answer, so its error must not linger in the queue.
    ERR_clear_error();
    return "";
  }
  const Bignum number(raw);
  const size_t shortest = static_cast<size_t>(BN_num_bytes(raw));
  // The width pads but never truncates: a 31-byte coordinate with width 32 gets one leading zero,
  // while a 33-byte number stays at 33.
  std::string bytes(std::max(width, shortest), '\0');
  BN_bn2binpad(raw, Bytes(bytes), static_cast<int>(bytes.size()));
  return bytes;
}

std::string CurveName(const EVP_PKEY* key) {
  char name[80];
  size_t size = 0;
  if (!EVP_PKEY_is_a(key, "EC") ||
      EVP_PKEY_get_utf8_string_param(key, OSSL_PKEY_PARAM_GROUP_NAME, name, sizeof name, &size) != 1) {
    return "";
  }
  // OpenSSL's size leaves out the terminating zero, so the view holds the name alone.
  const std::string_view found(name, size);
  if (found == "prime256v1") return "P-256";
  if (found == "secp384r1") return "P-384";
  if (found == "secp521r1") return "P-521";
  return std::string(found);
}

Result<std::string> PublicKeyDer(const EVP_PKEY* key) {
  unsigned char* der = nullptr;
  // Given a null pointer, i2d_PUBKEY allocates the buffer itself; it is copied and then has to go
  // back through OPENSSL_free.
  const int size = i2d_PUBKEY(key, &der);
  if (size <= 0) return LastError();
  std::string bytes(reinterpret_cast<char*>(der), static_cast<size_t>(size));
  OPENSSL_free(der);
  return bytes;
}

std::optional<PemBlock> TakePem(std::string_view& text) {
  // BIO_new_mem_buf takes its length as an int, so longer text is turned away before the cast.
  if (text.empty() || text.size() > INT_MAX) return std::nullopt;
  const Bio in(BIO_new_mem_buf(text.data(), static_cast<int>(text.size())));
  char *name = nullptr, *headers = nullptr;
  unsigned char* data = nullptr;
  long size = 0;
  const bool found = PEM_read_bio(in.get(), &name, &headers, &data, &size) == 1;
  // Running out of blocks is how a caller's loop normally ends, and PEM_read_bio records that as
  // an error. `text` is left as it was in that case.
  ERR_clear_error();
  if (!found) return std::nullopt;
  // What the BIO has not read is the rest of the text: with 100 bytes and 30 pending, the first 70
  // are dropped.
  text.remove_prefix(text.size() - BIO_pending(in.get()));
  PemBlock block{name, headers,
                 Secret(std::string(reinterpret_cast<char*>(data), static_cast<size_t>(size)))};
  OPENSSL_free(name);
  OPENSSL_free(headers);
  // The block may be a private key, so the buffer is wiped as it is freed, after the copy into
  // Secret.
  OPENSSL_clear_free(data, static_cast<size_t>(size));
  return block;
}

// ---- Encryption of short texts ----

namespace {

using Cipher = Owner<EVP_CIPHER, EVP_CIPHER_free>;

Status setPadding(EVP_PKEY_CTX* context, RsaPadding padding) {
  const bool oaep = padding != RsaPadding::kPkcs1;
  // For PKCS #1 padding the hash chosen here goes unused, as the OAEP settings below are skipped.
  const EVP_MD* hash = padding == RsaPadding::kOaepSha256 ? EVP_sha256() : EVP_sha1();
  if (EVP_PKEY_CTX_set_rsa_padding(context, oaep ? RSA_PKCS1_OAEP_PADDING : RSA_PKCS1_PADDING) != 1 ||
      (oaep && (EVP_PKEY_CTX_set_rsa_oaep_md(context, hash) != 1 ||
                EVP_PKEY_CTX_set_rsa_mgf1_md(context, hash) != 1))) {
    return LastError();
  }
  return {};
}

// One of the two operations, which look alike to OpenSSL.
template <class Init, class Run>
Result<std::string> rsa(Init init, Run run, EVP_PKEY* key, RsaPadding padding, std::string_view data) {
  if (!EVP_PKEY_is_a(key, "RSA")) return Errorf("not an RSA key");
  const KeyContext context(EVP_PKEY_CTX_new(key, nullptr));
  if (init(context.get()) != 1) return LastError();
  // Padding belongs to an operation, so it can be set only after `init` has chosen one.
  TRY(setPadding(context.get(), padding));
  // The output is at most as long as the modulus, 256 bytes for a 2048-bit key. `run` reads the
  // capacity from `size` and stores the true length there, which is shorter after decryption.
  std::string out(static_cast<size_t>(EVP_PKEY_get_size(key)), '\0');
  size_t size = out.size();
  if (run(context.get(), Bytes(out), &size, Bytes(data), data.size()) != 1) return LastError();
  out.resize(size);
  return out;
}

// "AES-256-GCM", by the size of the key.
Result<Cipher> aes(std::string_view key, std::string_view mode) {
  if (key.size() != 16 && key.size() != 24 && key.size() != 32) return Errorf("invalid key length");
  Cipher cipher(EVP_CIPHER_fetch(nullptr, fmt::format("AES-{}-{}", key.size() * 8, mode).c_str(), nullptr));
  if (!cipher) return LastError();
  return cipher;
}

Result<std::string> keyWrap(bool encrypt, std::string_view key, std::string_view data) {
  const Cipher cipher = TRY(aes(key, "WRAP"));
  const CipherContext context(EVP_CIPHER_CTX_new());
  // OpenSSL refuses the wrap modes through this interface unless the flag is set before the cipher
  // is.
  EVP_CIPHER_CTX_set_flags(context.get(), EVP_CIPHER_CTX_FLAG_WRAP_ALLOW);
  // Wrapping adds 8 bytes, so a 16-byte key becomes 24 and this leaves room to spare. A single
  // update does the whole job, and on unwrapping it is also what fails when the integrity check
  // does.
  std::string out(data.size() + 16, '\0');
  int size = 0;
  if (EVP_CipherInit_ex2(context.get(), cipher.get(), Bytes(key), nullptr, encrypt, nullptr) != 1 ||
      EVP_CipherUpdate(context.get(), Bytes(out), &size, Bytes(data), static_cast<int>(data.size())) != 1) {
    return LastError();
  }
  out.resize(static_cast<size_t>(size));
  return out;
}

constexpr size_t kTagSize = 16;

Result<CipherContext> gcm(bool encrypt, std::string_view key, std::string_view nonce,
                          std::string_view associated) {
  const Cipher cipher = TRY(aes(key, "GCM"));
  CipherContext context(EVP_CIPHER_CTX_new());
  int size = 0;
  // The order matters: the cipher first, then the nonce length, and only then key and nonce, since
  // the nonce is read at the length set by then. The update without an output buffer feeds in the
  // associated data, which must precede the text.
  if (EVP_CipherInit_ex2(context.get(), cipher.get(), nullptr, nullptr, encrypt, nullptr) != 1 ||
      EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_AEAD_SET_IVLEN, static_cast<int>(nonce.size()), nullptr) !=
          1 ||
      EVP_CipherInit_ex2(context.get(), nullptr, Bytes(key), Bytes(nonce), encrypt, nullptr) != 1 ||
      EVP_CipherUpdate(context.get(), nullptr, &size, Bytes(associated),
                       static_cast<int>(associated.size())) != 1) {
    return LastError();
  }
  return context;
}

}  // namespace

Result<std::string> RsaEncrypt(EVP_PKEY* key, RsaPadding padding, std::string_view data) {
  return rsa(EVP_PKEY_encrypt_init, EVP_PKEY_encrypt, key, padding, data);
}

Result<std::string> RsaDecrypt(EVP_PKEY* key, RsaPadding padding, std::string_view data) {
  return rsa(EVP_PKEY_decrypt_init, EVP_PKEY_decrypt, key, padding, data);
}

Result<std::string> SharedSecret(EVP_PKEY* own, EVP_PKEY* peer) {
  const KeyContext context(EVP_PKEY_CTX_new(own, nullptr));
  size_t size = 0;
  // The derive call without a buffer only asks for the size; the second one fills the secret and
  // may correct the size downwards.
  if (EVP_PKEY_derive_init(context.get()) != 1 || EVP_PKEY_derive_set_peer(context.get(), peer) != 1 ||
      EVP_PKEY_derive(context.get(), nullptr, &size) != 1) {
    return LastError();
  }
  std::string secret(size, '\0');
  if (EVP_PKEY_derive(context.get(), Bytes(secret), &size) != 1) return LastError();
  secret.resize(size);
  return secret;
}

Result<std::string> WrapKey(std::string_view key, std::string_view data) { return keyWrap(true, key, data); }
Result<std::string> UnwrapKey(std::string_view key, std::string_view data) {
  return keyWrap(false, key, data);
}

Result<std::string> SealGcm(std::string_view key, std::string_view nonce, std::string_view associated,
                            std::string_view data) {
  const CipherContext context = TRY(gcm(true, key, nonce, associated));
  std::string out(data.size() + kTagSize, '\0');
  int size = 0;
  // GCM puts out as many bytes as it takes in, so 5 bytes of data end up as 21 with the tag. The
  // final call writes nothing but completes the tag, which can be fetched only afterwards.
  if (EVP_CipherUpdate(context.get(), Bytes(out), &size, Bytes(data), static_cast<int>(data.size())) != 1 ||
      EVP_CipherFinal_ex(context.get(), Bytes(out) + data.size(), &size) != 1 ||
      EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_AEAD_GET_TAG, kTagSize, Bytes(out) + data.size()) != 1) {
    return LastError();
  }
  return out;
}

Result<std::string> OpenGcm(std::string_view key, std::string_view nonce, std::string_view associated,
                            std::string_view sealed) {
  if (sealed.size() < kTagSize) return Errorf("message authentication failed");
  const CipherContext context = TRY(gcm(false, key, nonce, associated));
  const std::string_view data = sealed.substr(0, sealed.size() - kTagSize);
  // The tag is copied because the control call wants a mutable pointer. Of 21 sealed bytes, the
  // first 5 are data and the last 16 the tag.
  std::string tag(sealed.substr(data.size())), out(sealed.size(), '\0');
  int size = 0;
  // The tag has to be set before the final call, which compares it. Until that succeeds the
  // decrypted bytes are unauthenticated, so on failure `out` is dropped and only the error
  // returned.
  if (EVP_CipherUpdate(context.get(), Bytes(out), &size, Bytes(data), static_cast<int>(data.size())) != 1 ||
      EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_AEAD_SET_TAG, kTagSize, tag.data()) != 1 ||
      EVP_CipherFinal_ex(context.get(), Bytes(out) + data.size(), &size) != 1) {
    ERR_clear_error();
    return Errorf("message authentication failed");
  }
  out.resize(data.size());
  return out;
}

}  // namespace crypto
