/*
 * Maps the numbers that packets use to OpenSSL's ciphers and hashes, runs data through a cipher,
 * and makes keys from passphrases. Questions about a cipher go through the kCiphers table, and a
 * number that isn't in it comes out as size 0 or an error. To open a secret key, a caller reads a
 * StringToKey from the packet, asks Key() for KeySize() bytes and hands these to Feedback().
 */
#include "base/openpgp/cipher.h"

#include <openssl/provider.h>

#include <algorithm>

#include "base/crypto.h"

namespace openpgp {

namespace {

struct CipherInfo {
  uint8_t id;
  const char* name;
  size_t key_size, block_size;
  bool legacy;  // OpenSSL keeps it in a provider that isn't loaded by default
};
constexpr CipherInfo kCiphers[] = {
    {kTripleDes, "DES-EDE3-CFB", 24, 8, false}, {kCast5, "CAST5-CFB", 16, 8, true},
    {kBlowfish, "BF-CFB", 16, 8, true},         {kAes128, "AES-128-CFB", 16, 16, false},
    {kAes192, "AES-192-CFB", 24, 16, false},    {kAes256, "AES-256-CFB", 32, 16, false},
    {11, "CAMELLIA-128-CFB", 16, 16, false},    {12, "CAMELLIA-192-CFB", 24, 16, false},
    {13, "CAMELLIA-256-CFB", 32, 16, false}};

const CipherInfo* find(uint8_t cipher) {
  const auto* found = std::find_if(std::begin(kCiphers), std::end(kCiphers),
                                   [cipher](const CipherInfo& info) { return info.id == cipher; });
  return found == std::end(kCiphers) ? nullptr : found;
}

// A library context of its own, so that nothing else in the program starts to accept old ciphers.
OSSL_LIB_CTX* legacy() {
  // Made once, at the first call, and kept until the program ends; C++ lets just one thread run
  // this even if several arrive together.
  static OSSL_LIB_CTX* const context = [] {
    OSSL_LIB_CTX* made = OSSL_LIB_CTX_new();
    OSSL_PROVIDER_load(made, "legacy");
    return made;
  }();
  return context;
}

}  // namespace

size_t KeySize(uint8_t cipher) { return find(cipher) ? find(cipher)->key_size : 0; }
size_t BlockSize(uint8_t cipher) { return find(cipher) ? find(cipher)->block_size : 0; }

const EVP_MD* Method(uint8_t hash) {
  switch (hash) {
    case 1:
      return EVP_md5();
    case kSha1:
      return EVP_sha1();
    case 3:
      return EVP_ripemd160();
    case kSha256:
      return EVP_sha256();
    case 9:
      return EVP_sha384();
    case 10:
      return EVP_sha512();
    case 11:
      return EVP_sha224();
    default:
      return nullptr;
  }
}

Result<std::string> Feedback(Direction direction, uint8_t cipher, std::string_view key, std::string_view iv,
                             std::string_view data) {
  const CipherInfo* info = find(cipher);
  if (!info || key.size() != info->key_size) return Errorf("openpgp: unsupported cipher: {}", cipher);
  // A null context is OpenSSL's default one.
  const crypto::Owner<EVP_CIPHER, EVP_CIPHER_free> method(
      EVP_CIPHER_fetch(info->legacy ? legacy() : nullptr, info->name, nullptr));
  if (!method) return Errorf("openpgp: cipher {}: {}", info->name, Wrap(crypto::LastError()));

  const std::string start = iv.empty() ? std::string(info->block_size, '\0') : std::string(iv);
  const crypto::CipherContext context(EVP_CIPHER_CTX_new());
  // Feedback mode turns the cipher into a stream, so the output is as long as the input, without
  // padding or a final call.
  std::string out(data.size(), '\0');
  int size = 0;
  // The size is checked first, since OpenSSL reads a whole block from `start` without knowing how
  // long it is.
  if (start.size() != info->block_size ||
      EVP_CipherInit_ex2(context.get(), method.get(), crypto::Bytes(key), crypto::Bytes(start),
                         direction == Direction::kEncrypt, nullptr) != 1 ||
      EVP_CipherUpdate(context.get(), crypto::Bytes(out), &size, crypto::Bytes(data),
                       static_cast<int>(data.size())) != 1) {
    return crypto::LastError();
  }
  return out;
}

StringToKey StringToKey::Read(Fields& fields) {
  StringToKey s2k;
  s2k.mode = fields.Byte();
  s2k.hash = fields.Byte();
  if (s2k.mode == 1 || s2k.mode == 3) s2k.salt = fields.Take(8);
  if (s2k.mode == 3) {
    const uint8_t coded = fields.Byte();
    // The low four bits are a mantissa and the high four an exponent: 0x60 gives 16 << 12 = 65536,
    // 0xff gives 31 << 21 = 65011712.
    s2k.count = (16u + (coded & 15)) << ((coded >> 4) + 6);
  }
  return s2k;
}

// The passphrase is hashed as often as it takes; each further hash starts with one zero byte more.
Result<std::string> StringToKey::Key(const Secret& passphrase, size_t size) const {
  const EVP_MD* method = Method(hash);
  if (!method || (mode != 0 && mode != 1 && mode != 3)) {
    return Errorf("openpgp: unsupported way to make a key from a passphrase: mode {}, hash {}", mode, hash);
  }
  const std::string text = salt + passphrase.Reveal();
  // Counted in bytes, not rounds. Modes 0 and 1 leave `count` at 0 and so hash the text once; a
  // count below the text's length still takes all of it.
  const size_t total = std::max<size_t>(text.size(), count);
  std::string key;
  // With SHA-1 and a size of 32, two hashes give 40 bytes, of which resize() keeps the first 32.
  for (size_t zeros = 0; key.size() < size; ++zeros) {
    const crypto::DigestContext context(EVP_MD_CTX_new());
    EVP_DigestInit_ex(context.get(), method, nullptr);
    EVP_DigestUpdate(context.get(), std::string(zeros, '\0').data(), zeros);
    for (size_t done = 0; done < total; done += text.size()) {
      EVP_DigestUpdate(context.get(), text.data(), std::min(text.size(), total - done));
      // An empty text would never move `done` on.
      if (text.empty()) break;
    }
    unsigned char sum[EVP_MAX_MD_SIZE];
    unsigned sum_size = 0;
    EVP_DigestFinal_ex(context.get(), sum, &sum_size);
    key.append(reinterpret_cast<char*>(sum), sum_size);
  }
  key.resize(size);
  return key;
}

}  // namespace openpgp
