/*
 * Reads OpenPGP keys of version 4, checks the signatures on them, chooses the key to encrypt to,
 * and wraps and unwraps session keys. ReadKeyRing() groups packets into entities and attaches each
 * readable signature to what it follows, without verifying it. AsRecipient() does the verifying,
 * and weighs revocations, lifetimes and flags to pick a key. EncryptSessionKey() and
 * DecryptSessionKey() are mirror images, so the layout, padding and key derivation of one must
 * change together with those of the other.
 */
#include "base/openpgp/key.h"

#include <openssl/core_names.h>
#include <openssl/err.h>
#include <openssl/rsa.h>

#include <algorithm>

#include "base/openpgp/cipher.h"

namespace openpgp {

namespace {

using std::string_view_literals::operator""sv;  // some hold a zero
using Bignum = crypto::Owner<BIGNUM, BN_clear_free>;

enum Algorithm : uint8_t {
  // Key::Read() gives this to a key whose algorithm publicNumbers() doesn't know; signing,
  // encrypting and decrypting code then refuses it.
  kUnknown = 0,
  kRsa = 1,
  kRsaEncrypt = 2,
  kRsaSign = 3,
  kElgamal = 16,
  kDsa = 17,
  kEcdh = 18,
  kEcdsa = 19,
  kEddsa = 22
};

bool isRsa(uint8_t algorithm) {
  return algorithm == kRsa || algorithm == kRsaEncrypt || algorithm == kRsaSign;
}

// How many numbers make up the public half.
size_t publicNumbers(uint8_t algorithm) {
  switch (algorithm) {
    case kRsa:
    case kRsaEncrypt:
    case kRsaSign:
      return 2;
    case kElgamal:
      return 3;
    case kDsa:
      return 4;
    case kEcdh:
    case kEcdsa:
    case kEddsa:
      // The one number is a point. Key::Read() takes a count of 1 as the sign that the curve's
      // identifier comes before it.
      return 1;
    default:
      return 0;
  }
}

constexpr std::string_view kCurve25519 = "\x2b\x06\x01\x04\x01\x97\x55\x01\x05\x01";
constexpr std::string_view kEd25519 = "\x2b\x06\x01\x04\x01\xda\x47\x0f\x01";
constexpr struct {
  std::string_view id, name;
  size_t size;  // of a coordinate
} kCurves[] = {{"\x2a\x86\x48\xce\x3d\x03\x01\x07"sv, "P-256", 32},
               {"\x2b\x81\x04\x00\x22"sv, "P-384", 48},
               {"\x2b\x81\x04\x00\x23"sv, "P-521", 66},
               {"\x2b\x24\x03\x03\x02\x08\x01\x01\x07"sv, "brainpoolP256r1", 32},
               {"\x2b\x24\x03\x03\x02\x08\x01\x01\x0b"sv, "brainpoolP384r1", 48},
               {"\x2b\x24\x03\x03\x02\x08\x01\x01\x0d"sv, "brainpoolP512r1", 64}};

// Numbers in packets come without leading zeros, so one of 32 bytes can arrive as 31; this puts
// the zero back. A number that is long enough stays as it is.
std::string padded(std::string_view number, size_t size) {
  return number.size() >= size ? std::string(number) : std::string(size - number.size(), '\0').append(number);
}
std::string reversed(std::string text) {
  std::reverse(text.begin(), text.end());
  return text;
}

// The key of a curve: `point` as packets have it, `secret` (big-endian) empty for a public key.
Result<crypto::Key> curveKey(std::string_view curve, std::string_view point, const std::string& secret = "") {
  if (curve == kCurve25519 || curve == kEd25519) {
    const int type = curve == kCurve25519 ? EVP_PKEY_X25519 : EVP_PKEY_ED25519;
    // A public point loses its first byte, the prefix that pointOf() puts there; min() keeps
    // substr() from throwing on an empty point. A secret must be padded before it is reversed, so
    // that the zeros end up behind it, where the small-endian form has its high bytes.
    const std::string raw = secret.empty() ? std::string(point.substr(std::min<size_t>(point.size(), 1)))
                                           : reversed(padded(secret, 32));  // the curve's own byte order
    crypto::Key key(secret.empty()
                        ? EVP_PKEY_new_raw_public_key(type, nullptr, crypto::Bytes(raw), raw.size())
                        : EVP_PKEY_new_raw_private_key(type, nullptr, crypto::Bytes(raw), raw.size()));
    if (!key) return crypto::LastError();
    return key;
  }
  for (const auto& known : kCurves) {
    if (known.id != curve) continue;
    // Only the uncompressed form, a 4 and then both coordinates in full, is taken: for P-256 that
    // is 1 + 2 * 32 = 65 bytes. The check also makes the substr() calls below stay in range.
    if (point.size() != 1 + 2 * known.size || point[0] != 4)
      return Errorf("openpgp: unsupported form of a point");
    return crypto::MakeKey(crypto::EcNumbers{std::string(known.name),
                                             std::string(point.substr(1, known.size)),
                                             std::string(point.substr(1 + known.size)), secret});
  }
  return Errorf("openpgp: unsupported curve");
}

// The encoding of a public key, and of the point that a curve's key pair has in a packet.
Result<std::string> pointOf(EVP_PKEY* key, std::string_view curve) {
  unsigned char* bytes = nullptr;
  // OpenSSL allocates the buffer, which is ours to free once it is copied.
  const size_t size = EVP_PKEY_get1_encoded_public_key(key, &bytes);
  if (size == 0) return crypto::LastError();
  // The raw key of this curve has no prefix of its own, so 0x40 is added here and taken off again
  // in curveKey(). The curves in kCurves already get their 4 from OpenSSL.
  std::string point(curve == kCurve25519 ? "\x40" : "");
  point.append(reinterpret_cast<char*>(bytes), size);
  OPENSSL_free(bytes);
  return point;
}

Result<std::string> hashOf(uint8_t hash, std::string_view data) {
  const EVP_MD* method = Method(hash);
  if (!method) return Errorf("openpgp: unsupported hash: {}", hash);
  // Room for the longest hash there is, cut to the real size afterwards.
  std::string sum(EVP_MAX_MD_SIZE, '\0');
  unsigned size = 0;
  EVP_Digest(data.data(), data.size(), crypto::Bytes(sum), &size, method, nullptr);
  sum.resize(size);
  return sum;
}

// ---- Elgamal, which OpenSSL doesn't have ----

std::string power(std::string_view base, std::string_view exponent, std::string_view modulus,
                  std::string_view factor = "\x01") {
  // Gives base^exponent * factor mod modulus, big-endian and without leading zeros, or an empty
  // string on failure. With 2, 5, 13 and a factor of 3: 32 mod 13 is 6, and 18 mod 13 is 5.
  const auto number = [](std::string_view bytes) {
    return Bignum(BN_bin2bn(crypto::Bytes(bytes), static_cast<int>(bytes.size()), nullptr));
  };
  const crypto::Owner<BN_CTX, BN_CTX_free> context(BN_CTX_secure_new());
  const Bignum result(BN_new()), m = number(modulus), e = number(exponent);
  // The exponent is secret in both directions, so OpenSSL is asked for the way whose timing
  // doesn't depend on it.
  BN_set_flags(e.get(), BN_FLG_CONSTTIME);
  if (BN_mod_exp(result.get(), number(base).get(), e.get(), m.get(), context.get()) != 1 ||
      BN_mod_mul(result.get(), result.get(), number(factor).get(), m.get(), context.get()) != 1) {
    // The failure is told by the empty result, so the error must not stay queued for a later,
    // unrelated call of LastError().
    ERR_clear_error();
    return "";
  }
  std::string bytes(static_cast<size_t>(BN_num_bytes(result.get())), '\0');
  BN_bn2bin(result.get(), crypto::Bytes(bytes));
  return bytes;
}

// The padding of PKCS #1 version 1.5: 0, 2, random bytes without a zero, 0, the data.
Result<std::string> pad(std::string_view data, size_t size) {
  // The 11 bytes are the 0, the 2, at least eight random ones and the 0 before the data.
  if (data.size() + 11 > size) return Errorf("openpgp: the key is too short");
  // This covers the first two bytes as well: for 35 bytes of data and a size of 256 it is 220
  // long, and 220 + 1 + 35 = 256.
  std::string block = TRY(crypto::RandomBytes(size - data.size() - 1));
  // unpad() ends the padding at the first zero, so none may occur by chance. The loop has to run
  // before the two fixed bytes are set, or it would replace the leading 0.
  for (char& c : block) {
    while (c == 0) c = TRY(crypto::RandomBytes(1))[0];
  }
  block[0] = 0;
  block[1] = 2;
  return block.append(1, '\0').append(data);
}
Result<std::string> unpad(std::string_view block) {  // which has lost its leading zero
  const size_t zero = block.find('\0');
  // The 2 and eight random bytes fill positions 0 to 8, so the zero can't come before position 9.
  // An empty block, as power() returns on failure, is refused here too.
  if (block.empty() || block[0] != 2 || zero == block.npos || zero < 9) return Errorf("openpgp: wrong key");
  return std::string(block.substr(zero + 1));
}

uint16_t sumOf(std::string_view bytes) {
  uint16_t sum = 0;
  // Bytes count as 0 to 255 whatever the sign of char, and the sum wraps at 65536.
  for (const char c : bytes) sum = static_cast<uint16_t>(sum + static_cast<uint8_t>(c));
  return sum;
}

}  // namespace

// ---- Keys ----

Result<Key> Key::Read(const Packet& packet) {
  Fields fields(packet.body);
  Key key;
  const uint8_t version = fields.Byte();
  // Another version is no error: an otherwise blank key goes back, so that one such key doesn't
  // make the whole keyring unreadable.
  if (version != 4) return key;
  key.created_ = fields.Integer(4);
  key.algorithm_ = fields.Byte();
  const size_t count = publicNumbers(key.algorithm_);
  if (count == 0) {
    key.algorithm_ = kUnknown;
    // Without knowing the algorithm there is no telling where the public half ends, so all of the
    // packet counts as the body.
    key.body_ = packet.body;
  } else {
    if (count == 1) key.curve_ = fields.Take(fields.Byte());
    for (size_t i = 0; i < count; ++i) key.numbers_.emplace_back(fields.Number());
    if (key.algorithm_ == kEcdh) key.derivation_ = fields.Take(fields.Byte());
    if (!fields.Ok()) return Errorf("openpgp: invalid data: truncated key");
    // What the fields above have used up is the public half. In a secret key's packet the rest is
    // the secret half, which must stay out of the fingerprint.
    key.body_ = packet.body.substr(0, packet.body.size() - fields.Rest().size());
  }
  if (packet.tag == kSecretKey || packet.tag == kSecretSubkey) key.secret_body_ = fields.Rest();

  // Needs body_, which SignedForm() wraps, so it comes after both branches have set it.
  key.fingerprint_ = TRY(hashOf(kSha1, key.SignedForm()));
  // The ID is the last 8 of the fingerprint's 20 bytes, the first of them highest.
  for (const char c : key.fingerprint_.substr(12)) key.id_ = key.id_ << 8 | static_cast<uint8_t>(c);
  return key;
}

// Goes by the algorithm alone; mayEncrypt() adds what the key's owner allows.
bool Key::CanEncrypt() const {
  return algorithm_ == kRsa || algorithm_ == kRsaEncrypt || algorithm_ == kElgamal || algorithm_ == kEcdh;
}

// The form in which a key is hashed, for its fingerprint and at the start of what signatures on it
// cover. A body of 269 bytes begins with 99 01 0d.
std::string Key::SignedForm() const { return '\x99' + BigEndian(body_.size(), 2) + body_; }

// The inner function gives TRY a Status to return through. Whatever goes wrong, be it a bad
// signature, an unknown hash or a truncated number, ends up as false, and the reason is dropped.
bool Key::Verify(uint8_t hash, std::string_view data, std::string_view signature) const {
  const auto check = [&]() -> Status {
    const std::string digest = TRY(hashOf(hash, data));
    Fields fields(signature);
    const std::string_view first = fields.Number();
    // An RSA signature is one number, the others are a pair.
    const std::string_view second = isRsa(algorithm_) ? std::string_view() : fields.Number();
    if (!fields.Ok()) return Errorf("openpgp: invalid data: truncated signature");

    if (algorithm_ == kEddsa) {
      const crypto::Key key = TRY(curveKey(curve_, numbers_[0]));
      // The signature is two halves of exactly 32 bytes, so each is padded by itself; padding the
      // joined string would shift the first half. The digest is passed as the message, because
      // that is what OpenPGP signs with this algorithm.
      const std::string both = padded(first, 32) + padded(second, 32);
      const crypto::DigestContext context(EVP_MD_CTX_new());
      if (EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, key.get()) != 1 ||
          EVP_DigestVerify(context.get(), crypto::Bytes(both), both.size(), crypto::Bytes(digest),
                           digest.size()) != 1) {
        return crypto::LastError();
      }
      return {};
    }

    crypto::Key key;
    std::string made;
    if (isRsa(algorithm_)) {
      key = TRY(crypto::MakeKey(crypto::RsaNumbers{.n = numbers_[0], .e = numbers_[1]}));
      // OpenSSL wants an RSA signature as long as the modulus.
      made = padded(first, numbers_[0].size());
    } else if (algorithm_ == kDsa) {
      key = TRY(crypto::MakeKey("DSA", false,
                                {{OSSL_PKEY_PARAM_FFC_P, numbers_[0]},
                                 {OSSL_PKEY_PARAM_FFC_Q, numbers_[1]},
                                 {OSSL_PKEY_PARAM_FFC_G, numbers_[2]},
                                 {OSSL_PKEY_PARAM_PUB_KEY, numbers_[3]}}));
      // OpenSSL takes the pair as one DER structure, not as two bare numbers.
      made = crypto::SignatureDer(first, second);
    } else if (algorithm_ == kEcdsa) {
      key = TRY(curveKey(curve_, numbers_[0]));
      made = crypto::SignatureDer(first, second);
    } else {
      return Errorf("openpgp: unsupported algorithm for signatures: {}", algorithm_);
    }
    const crypto::KeyContext context(EVP_PKEY_CTX_new(key.get(), nullptr));
    // RSA's padding names the hash, so OpenSSL has to be told which one to expect; for DSA and
    // ECDSA the digest is enough.
    if (EVP_PKEY_verify_init(context.get()) != 1 ||
        (isRsa(algorithm_) && (EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_PADDING) != 1 ||
                               EVP_PKEY_CTX_set_signature_md(context.get(), Method(hash)) != 1)) ||
        EVP_PKEY_verify(context.get(), crypto::Bytes(made), made.size(), crypto::Bytes(digest),
                        digest.size()) != 1) {
      return crypto::LastError();
    }
    return {};
  };
  return check().has_value();
}

Result<std::string> Key::EncryptSessionKey(std::string_view session_key) const {
  // The first byte of `session_key` is the cipher's number and isn't summed, so the argument must
  // not be empty. For AES-256 the data is 1 + 32 + 2 = 35 bytes.
  const std::string data = std::string(session_key) + BigEndian(sumOf(session_key.substr(1)), 2);
  // The packet starts with its version, 3, and then says which key can open it.
  const std::string head = '\x03' + BigEndian(id_, 8) + static_cast<char>(algorithm_);

  if (isRsa(algorithm_)) {
    const crypto::Key key = TRY(crypto::MakeKey(crypto::RsaNumbers{.n = numbers_[0], .e = numbers_[1]}));
    return head + WriteNumber(TRY(crypto::RsaEncrypt(key.get(), crypto::RsaPadding::kPkcs1, data)));
  }
  if (algorithm_ == kElgamal) {
    const std::string &p = numbers_[0], &g = numbers_[1], &y = numbers_[2];
    const std::string block = TRY(pad(data, p.size()));
    // Fresh for each message; the recipient never needs it, since the first number below lets them
    // compute the same mask from their secret.
    const std::string exponent = TRY(crypto::RandomBytes(p.size()));
    // The second number is the block times y^exponent, which DecryptSessionKey() divides out
    // again.
    return head + WriteNumber(power(g, exponent, p)) + WriteNumber(power(y, exponent, p, block));
  }
  if (algorithm_ == kEcdh) {
    const crypto::Key peer = TRY(curveKey(curve_, numbers_[0]));
    // Taking the parameters from the recipient's key puts the new key pair on the same curve.
    const crypto::KeyContext context(EVP_PKEY_CTX_new(peer.get(), nullptr));
    EVP_PKEY* made = nullptr;
    if (EVP_PKEY_keygen_init(context.get()) != 1 || EVP_PKEY_keygen(context.get(), &made) != 1) {
      return crypto::LastError();
    }
    // Takes over `made`, so that it is freed on the early returns below.
    const crypto::Key own(made);
    const std::string key = TRY(sharedKey(own.get(), peer.get()));
    // Fills up to a multiple of 8 with bytes that each hold the fill's length: 35 bytes get five
    // bytes of 5 and become 40. Data that fits already would get 8 more, so the last byte tells
    // the length in either case.
    const size_t fill = 8 - data.size() % 8;
    const std::string wrapped = TRY(crypto::WrapKey(key, data + std::string(fill, static_cast<char>(fill))));
    // The new pair's public point travels along, and with it the recipient reaches the same shared
    // secret.
    const std::string point = TRY(pointOf(own.get(), curve_));
    return head + WriteNumber(point) + static_cast<char>(wrapped.size()) + wrapped;
  }
  return Errorf("openpgp: cannot encrypt to public key of type {}", algorithm_);
}

// The shared secret, hashed together with what both sides know.
Result<std::string> Key::sharedKey(EVP_PKEY* own, EVP_PKEY* peer) const {
  // Byte 1 names the hash and byte 2 the cipher, so fewer than three bytes can't be used.
  if (derivation_.size() < 3) return Errorf("openpgp: invalid data: truncated key");
  const std::string secret = TRY(crypto::SharedSecret(own, peer));
  const auto size_of = [](const std::string& text) { return std::string(1, static_cast<char>(text.size())); };
  // Both directions call this on the recipient's Key, so curve_, derivation_ and fingerprint_ are
  // the same on either side. One different byte gives another key, and that includes the four
  // spaces that bring the sender's text to 20 bytes.
  std::string key =
      TRY(hashOf(static_cast<uint8_t>(derivation_[1]),
                 BigEndian(1, 4) + secret + size_of(curve_) + curve_ + static_cast<char>(kEcdh) +
                     size_of(derivation_) + derivation_ + "Anonymous Sender    " + fingerprint_));
  // Cut to what the named cipher needs: of a SHA-256 sum, AES-128 takes the first 16 bytes.
  key.resize(std::min(key.size(), KeySize(static_cast<uint8_t>(derivation_[2]))));
  return key;
}

Result<std::vector<Secret>> Key::secretNumbers(const Secret& passphrase) const {
  Fields fields(secret_body_);
  // 0 means that the numbers lie open. Otherwise they are encrypted, and the value also decides
  // which checksum follows them.
  const uint8_t usage = fields.Byte();
  Secret plain;
  if (usage == 0) {
    plain = Secret(std::string(fields.Rest()));
  } else {
    // 254 and 255 say how the passphrase is used; older keys only name the cipher.
    const bool full = usage >= 254;
    const uint8_t cipher = full ? fields.Byte() : usage;
    // The old way is fixed: the plain passphrase, hashed once with MD5 (1), without a salt.
    const StringToKey s2k = full ? StringToKey::Read(fields) : StringToKey{0, 1, "", 0};
    // Comes before the other checks because there are no secret numbers to decrypt in this case.
    if (s2k.mode > 100) return Errorf("openpgp: the secret key is kept elsewhere");
    if (KeySize(cipher) == 0) return Errorf("openpgp: unsupported cipher: {}", cipher);
    const std::string iv(fields.Take(BlockSize(cipher)));
    if (!fields.Ok()) return Errorf("openpgp: invalid data: truncated key");
    const std::string key = TRY(s2k.Key(passphrase, KeySize(cipher)));
    plain = Secret(TRY(Feedback(Direction::kDecrypt, cipher, key, iv, fields.Rest())));
  }

  const std::string_view text = plain.Reveal();
  // 254 puts a SHA-1 hash after the numbers, the rest a sum of two bytes. Unencrypted numbers
  // carry the sum as well.
  const size_t check = usage == 254 ? 20 : 2;
  if (text.size() < check) return Errorf("openpgp: invalid data: truncated key");
  const std::string_view numbers = text.substr(0, text.size() - check);
  // Decrypting with a wrong passphrase doesn't fail, it just gives other bytes; this comparison is
  // what notices.
  const std::string sum = usage == 254 ? TRY(hashOf(kSha1, numbers)) : BigEndian(sumOf(numbers), 2);
  if (sum != text.substr(numbers.size()))
    return Errorf("openpgp: the passphrase doesn't open the secret key");
  std::vector<Secret> result;
  for (Fields rest(numbers); !rest.Rest().empty() && rest.Ok();)
    result.emplace_back(std::string(rest.Number()));
  // Lets DecryptSessionKey() use the first number without asking whether there is one.
  if (result.empty()) return Errorf("openpgp: invalid data: truncated key");
  return result;
}

Result<Secret> Key::DecryptSessionKey(std::string_view values, const Secret& passphrase) const {
  // `values` is what follows the head that EncryptSessionKey() writes: version, ID and algorithm
  // are no longer in it.
  const std::vector<Secret> secret = TRY(secretNumbers(passphrase));
  Fields fields(values);
  const std::string first(fields.Number());
  std::string data;
  if (isRsa(algorithm_)) {
    const crypto::Key key =
        TRY(crypto::MakeKey(crypto::RsaNumbers{.n = numbers_[0], .e = numbers_[1], .d = secret[0].Reveal()}));
    // The number may have lost leading zeros, while RSA input must be as long as the modulus.
    data = TRY(crypto::RsaDecrypt(key.get(), crypto::RsaPadding::kPkcs1, padded(first, numbers_[0].size())));
  } else if (algorithm_ == kElgamal) {
    // c2 / c1^x, and dividing by it is raising it to p - 1 - x.
    const std::string& p = numbers_[0];
    // c1^(p-1) is 1 for a prime p, so c1^(p-1-x) undoes c1^x. With p = 23, x = 6, c1 = 10 and c2 =
    // 12 the exponent is 16, 10^16 mod 23 is 4, and 4 * 12 mod 23 gives the block, 2.
    const Bignum exponent(BN_bin2bn(crypto::Bytes(p), static_cast<int>(p.size()), nullptr));
    const std::string& x = secret[0].Reveal();
    BN_sub_word(exponent.get(), 1);
    BN_sub(exponent.get(), exponent.get(),
           Bignum(BN_bin2bn(crypto::Bytes(x), static_cast<int>(x.size()), nullptr)).get());
    std::string e(static_cast<size_t>(BN_num_bytes(exponent.get())), '\0');
    BN_bn2bin(exponent.get(), crypto::Bytes(e));
    // The second number is passed as the factor, so that one call both raises and multiplies.
    data = TRY(unpad(power(first, e, p, fields.Number())));
  } else if (algorithm_ == kEcdh) {
    const crypto::Key own = TRY(curveKey(curve_, numbers_[0], secret[0].Reveal()));
    // The sender's one-time point takes the place of a peer's key.
    const crypto::Key peer = TRY(curveKey(curve_, first));
    const std::string key = TRY(sharedKey(own.get(), peer.get()));
    const std::string_view wrapped = fields.Take(fields.Byte());
    data = TRY(crypto::UnwrapKey(key, wrapped));
    // The last byte says how much EncryptSessionKey() filled in: 40 bytes that end in 5 go back to
    // 35.
    const size_t fill = data.empty() ? 0 : static_cast<uint8_t>(data.back());
    if (fill > data.size()) return Errorf("openpgp: wrong key");
    data.resize(data.size() - fill);
  } else {
    return Errorf("openpgp: cannot decrypt with a key of type {}", algorithm_);
  }

  // The cipher's number, its key and the sum of the key's bytes.
  if (data.size() < 4 || BigEndian(sumOf(std::string_view(data).substr(1, data.size() - 3)), 2) !=
                             std::string_view(data).substr(data.size() - 2)) {
    return Errorf("openpgp: wrong key");
  }
  // Leaves the cipher's number and the key, the same form that EncryptSessionKey() takes.
  data.resize(data.size() - 2);
  return Secret(std::move(data));
}

// ---- Signatures ----

std::optional<Signature> Signature::Read(std::string_view body) {
  Fields fields(body);
  Signature signature;
  // Nothing returned means a signature to be passed over; ReadKeyRing() goes on without it.
  if (fields.Byte() != 4) return std::nullopt;
  signature.type = fields.Byte();
  fields.Byte();  // the algorithm is that of the key
  signature.hash = fields.Byte();
  const std::string_view hashed = fields.Take(fields.Integer(2));
  // The signature covers its own beginning: six bytes for version, type, algorithm, hash and the
  // area's length, then the area. verify() needs them exactly as they stood in the packet.
  signature.hashed = body.substr(0, 6 + hashed.size());
  const std::string_view unhashed = fields.Take(fields.Integer(2));
  fields.Take(2);  // the beginning of the hash
  signature.numbers = fields.Rest();
  if (!fields.Ok()) return std::nullopt;

  for (const std::string_view area : {hashed, unhashed}) {
    for (Fields packets(area); !packets.Rest().empty();) {
      // One byte gives a length up to 191, two bytes from 192 on, and 255 announces four more. 200
      // followed by 8 is (8 << 8) + 8 + 192 = 2248.
      size_t size = packets.Byte();
      if (size == 255) {
        size = packets.Integer(4);
      } else if (size >= 192) {
        size = ((size - 192) << 8) + packets.Byte() + 192;
      }
      Fields value(packets.Take(size));
      if (!packets.Ok()) return std::nullopt;
      // The length includes this type byte. Its high bit marks the entry as critical, so the
      // comparisons mask it off.
      const uint8_t type = value.Byte();
      // Anybody can write into the second area: only the hint to the signer is taken from there.
      if (area.data() == unhashed.data() && (type & 0x7f) != 16) continue;
      switch (type & 0x7f) {
        case 2:
          signature.created = value.Integer(4);
          break;
        case 3:
          signature.lifetime = value.Integer(4);
          break;
        case 9:
          signature.key_lifetime = value.Integer(4);
          break;
        case 11:
          signature.ciphers = value.Rest();
          break;
        case 16:
          // The ID has eight bytes and is read in two halves, the high one first.
          signature.issuer = uint64_t{value.Integer(4)} << 32;
          signature.issuer |= value.Integer(4);
          break;
        case 21:
          signature.hashes = value.Rest();
          break;
        case 25:
          signature.primary_user_id = value.Byte() != 0;
          break;
        case 27:
          signature.key_flags = value.Byte();
          break;
        default:
          // A critical entry that isn't understood voids the whole signature; without the critical
          // bit it is just skipped. 0x80 | 100 returns nothing, a plain 100 goes on.
          if ((type & 0x80) && (type & 0x7f) > 35) return std::nullopt;
      }
    }
  }
  return signature;
}

namespace {

enum SignatureType : uint8_t {
  kCertification = 0x10,  // to 0x13
  kSubkeyBinding = 0x18,
  kDirect = 0x1f,
  kKeyRevocation = 0x20,
  kSubkeyRevocation = 0x28,
  kCertificationRevocation = 0x30
};

bool certifies(uint8_t type) { return type >= kCertification && type <= kCertification + 3; }

bool verify(const Key& key, const Signature& signature, const std::string& about) {
  // The issuer is only a hint, and 0 stands for none. A hint at another key saves the costly
  // check, but a matching one proves nothing, so Verify() still decides.
  return (signature.issuer == 0 || signature.issuer == key.Id()) &&
         key.Verify(signature.hash,
                    about + signature.hashed + "\x04\xff" + BigEndian(signature.hashed.size(), 4),
                    signature.numbers);
}

// The newest signature of the key among those that `wanted` accepts, if it is one of these at all.
template <class Wanted>
const Signature* newest(const Key& key, const std::vector<Signature>& signatures, const std::string& about,
                        Wanted wanted) {
  const Signature* found = nullptr;
  for (const Signature& signature : signatures) {
    // The cheap tests come first, so that only a signature that would replace the present one is
    // verified. Among equal dates the later in the list wins.
    if (wanted(signature.type) && (!found || signature.created >= found->created) &&
        verify(key, signature, about)) {
      found = &signature;
    }
  }
  return found;
}

bool over(uint32_t since, uint32_t lifetime, int64_t now) {
  // A lifetime of 0 means no end. The sum is made in 64 bits, as two 32-bit values can pass
  // 4294967295. With 1000 and 60, the time is over from 1060 on.
  return lifetime != 0 && int64_t{since} + lifetime <= now;
}

bool mayEncrypt(const Key& key, const Signature& signature) {
  // A signature without flags sets no limit; with flags, one bit of 0x0c is enough.
  return key.CanEncrypt() && (!signature.key_flags || (*signature.key_flags & 0x0c));
}

}  // namespace

std::optional<Recipient> AsRecipient(const Entity& entity, int64_t now) {
  const Key& primary = entity.key;
  const std::string form = primary.SignedForm();
  const auto is = [](uint8_t wanted) { return [wanted](uint8_t type) { return type == wanted; }; };
  // One valid revocation by the key itself is final, whatever signatures are newer.
  if (newest(primary, entity.signatures, form, is(kKeyRevocation))) return std::nullopt;

  Recipient recipient;
  // The key's lifetime stands in its signature about itself, else in the newest about a user ID that has one.
  const Signature* direct = newest(primary, entity.signatures, form, is(kDirect));
  const Signature* limits = direct && direct->key_lifetime ? direct : nullptr;
  const Signature* preferred = nullptr;  // of the primary user ID, or of any while none says that it is that
  for (const UserId& user : entity.user_ids) {
    // What a certification covers: the key, then 0xb4, the length of the user ID in four bytes,
    // and its text.
    const std::string about = form + '\xb4' + BigEndian(user.text.size(), 4) + user.text;
    // Certifications and revocations compete in one search, so the newest has the last word: a
    // revoked user ID counts again if it was certified later.
    const Signature* signature = newest(primary, user.signatures, about, [](uint8_t type) {
      return certifies(type) || type == kCertificationRevocation;
    });
    if (!signature || !certifies(signature->type) || over(signature->created, signature->lifetime, now))
      continue;
    recipient.user_ids.push_back(user.text);
    // A lifetime from the direct signature is never replaced; among user IDs, the newer signature
    // that has one wins.
    if (signature->key_lifetime && (!limits || (limits != direct && signature->created > limits->created))) {
      limits = signature;
    }
    // The first usable user ID holds the place until one marked as primary comes; after that it
    // stays.
    if (!preferred || (signature->primary_user_id && !preferred->primary_user_id)) preferred = signature;
  }
  // Without a valid user ID there is no recipient. The key's lifetime counts from its own
  // creation, not from the signature's.
  if (!preferred || (limits && over(primary.Created(), limits->key_lifetime, now))) return std::nullopt;
  recipient.ciphers = preferred->ciphers;
  recipient.hashes = preferred->hashes;

  for (const Subkey& subkey : entity.subkeys) {
    // Signatures on a subkey are made by the primary key and cover both keys, so a binding can't
    // be moved to another primary.
    const std::string about = form + subkey.key.SignedForm();
    if (!subkey.key.CanEncrypt() || newest(primary, subkey.signatures, about, is(kSubkeyRevocation)))
      continue;
    const Signature* binding = newest(primary, subkey.signatures, about, is(kSubkeyBinding));
    // Two lifetimes apply here, that of the binding signature and that of the subkey, each with
    // its own start.
    if (!binding || !mayEncrypt(subkey.key, *binding) || over(binding->created, binding->lifetime, now) ||
        over(subkey.key.Created(), binding->key_lifetime, now)) {
      continue;
    }
    // Points into `entity`, which therefore has to outlive the recipient. The newest subkey wins,
    // and on equal dates the earlier in the list.
    if (!recipient.key || subkey.key.Created() > recipient.key->Created()) recipient.key = &subkey.key;
  }
  // The primary key is only used when no subkey will do. If it may not encrypt either, `key` stays
  // null and callers have to check for that.
  if (!recipient.key && mayEncrypt(primary, *preferred)) recipient.key = &primary;
  return recipient;
}

// ---- Keyrings ----

Result<std::vector<Entity>> ReadKeyRing(std::string_view data) {
  std::vector<Entity> entities;
  // Points into the vectors that grow below. Growing can move their elements, so each branch that
  // adds one sets this anew.
  std::vector<Signature>* signatures = nullptr;  // of what came last
  // Collects signatures on user attributes, which would otherwise land on the user ID before them.
  std::vector<Signature> ignored;
  PacketReader packets(data);
  while (const std::optional<Packet> packet = TRY(packets.Next())) {
    if (packet->tag == kPublicKey || packet->tag == kSecretKey) {
      entities.emplace_back().key = TRY(Key::Read(*packet));
      signatures = &entities.back().signatures;
      continue;
    }
    // Must come before the next check, as a marker may stand ahead of the first key.
    if (packet->tag == kMarker) continue;
    if (entities.empty()) return Errorf("openpgp: invalid data: first packet was not a public/private key");
    switch (packet->tag) {
      case kUserId:
        entities.back().user_ids.push_back({packet->body, {}});
        signatures = &entities.back().user_ids.back().signatures;
        break;
      case kPublicSubkey:
      case kSecretSubkey:
        entities.back().subkeys.emplace_back().key = TRY(Key::Read(*packet));
        signatures = &entities.back().subkeys.back().signatures;
        break;
      case kUserAttribute:
        signatures = &ignored;
        break;
      case kSignature:
        // A signature that can't be read is left out instead of failing the whole keyring.
        if (auto signature = Signature::Read(packet->body)) signatures->push_back(std::move(*signature));
        break;
      default:  // what programs note for themselves
        break;
    }
  }
  return entities;
}

}  // namespace openpgp
