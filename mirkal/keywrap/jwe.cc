#include "mirkal/keywrap/jwe.h"

#include <openssl/crypto.h>
#include <openssl/hmac.h>

#include <algorithm>
#include <optional>

#include "base/crypto.h"
#include "base/digest.h"
#include "base/json.h"
#include "base/limits.h"
#include "base/text.h"
#include "mirkal/keywrap/keys.h"

namespace mirkal::keywrap {

namespace {

std::string encode(std::string_view bytes) { return Base64(bytes, Base64Form::kUrlRaw); }
Result<std::string> decode(std::string_view text) { return FromBase64(text, Base64Form::kUrlRaw); }

// ---- The stored form ----

// The members of all headers that are understood here.
struct Header {
  std::string alg, enc, zip, apu, apv;
  json::Raw epk;  // the sender's key of this one message
  std::vector<std::string> crit;
  static constexpr auto JsonFields() {
    using T = Header;
    return std::tuple(Field("alg", &T::alg, OmitEmpty), Field("enc", &T::enc, OmitEmpty),
                      Field("epk", &T::epk, OmitEmpty), Field("zip", &T::zip, OmitEmpty),
                      Field("apu", &T::apu, OmitEmpty), Field("apv", &T::apv, OmitEmpty),
                      Field("crit", &T::crit, OmitEmpty));
  }
};

struct JweRecipient {
  json::Raw header;
  std::string encrypted_key;
  static constexpr auto JsonFields() {
    return std::tuple(Field("header", &JweRecipient::header, OmitEmpty),
                      Field("encrypted_key", &JweRecipient::encrypted_key, OmitEmpty));
  }
};

// With `recipients` in the general form; in the flattened one with the members of the only recipient itself.
struct Jwe {
  std::string protected_header;
  json::Raw unprotected, header;
  std::string encrypted_key;
  std::vector<JweRecipient> recipients;
  std::string aad, iv, ciphertext, tag;
  static constexpr auto JsonFields() {
    using T = Jwe;
    return std::tuple(
        Field("protected", &T::protected_header), Field("unprotected", &T::unprotected, OmitEmpty),
        Field("header", &T::header, OmitEmpty), Field("encrypted_key", &T::encrypted_key, OmitEmpty),
        Field("recipients", &T::recipients, OmitEmpty), Field("aad", &T::aad, OmitEmpty), Field("iv", &T::iv),
        Field("ciphertext", &T::ciphertext), Field("tag", &T::tag));
  }
};

// ---- Key management ----

// How many bytes of key the algorithm wraps with after a key agreement; 0 for the others.
size_t agreedSize(std::string_view algorithm) {
  if (algorithm == "ECDH-ES+A128KW") return 16;
  if (algorithm == "ECDH-ES+A192KW") return 24;
  if (algorithm == "ECDH-ES+A256KW") return 32;
  return 0;
}

std::optional<crypto::RsaPadding> rsaPadding(std::string_view algorithm) {
  if (algorithm == "RSA-OAEP") return crypto::RsaPadding::kOaepSha1;
  if (algorithm == "RSA-OAEP-256") return crypto::RsaPadding::kOaepSha256;
  return std::nullopt;
}

std::string number(size_t value) {  // as 32 bits
  std::string bytes(4, '\0');
  for (size_t i = 4; i-- > 0; value >>= 8) bytes[i] = static_cast<char>(value);
  return bytes;
}

// The shared secret, hashed with what it is for (RFC 7518, section 4.6).
Result<std::string> agree(EVP_PKEY* own, EVP_PKEY* peer, const Header& header) {
  const std::string secret = TRY(crypto::SharedSecret(own, peer));
  const std::string apu = TRY(decode(header.apu)), apv = TRY(decode(header.apv));
  const size_t size = agreedSize(header.alg);
  digest::Hasher hasher;
  hasher.Update(number(1) + secret + number(header.alg.size()) + header.alg + number(apu.size()) + apu +
                number(apv.size()) + apv + number(size * 8));
  return hasher.Bytes().substr(0, size);
}

struct WrappedKey {
  Header header;  // "alg", and what goes with it
  std::string key;
};

Result<WrappedKey> wrapFor(EVP_PKEY* recipient, const std::string& algorithm, const Secret& content_key) {
  WrappedKey result{{.alg = algorithm}, ""};
  if (const auto padding = rsaPadding(algorithm)) {
    result.key = TRY(crypto::RsaEncrypt(recipient, *padding, content_key.Reveal()));
    return result;
  }
  if (!recipient || !EVP_PKEY_is_a(recipient, "EC")) return Errorf("{} needs an EC key", algorithm);
  const std::string curve = crypto::CurveName(recipient);
  if (!curve.starts_with("P-")) return Errorf("a JWE cannot name the curve {}", curve);
  const crypto::Key own(EVP_EC_gen(curve.c_str()));
  if (!own) return crypto::LastError();
  result.header.epk = json::Raw(PublicJsonWebKey(own.get()));
  const std::string key = TRY(agree(own.get(), recipient, result.header));
  result.key = TRY(crypto::WrapKey(key, content_key.Reveal()));
  return result;
}

Result<Secret> unwrapWith(EVP_PKEY* key, const Header& header, std::string_view wrapped) {
  if (const auto padding = rsaPadding(header.alg)) {
    return Secret(TRY(crypto::RsaDecrypt(key, *padding, wrapped)));
  }
  const JsonWebKey sender = TRY(ParseJsonWebKey(header.epk.text));
  if (crypto::CurveName(key).empty() || crypto::CurveName(key) != crypto::CurveName(sender.Key.get())) {
    return Errorf("the key is on another curve");
  }
  const std::string agreed = TRY(agree(key, sender.Key.get(), header));
  return Secret(TRY(crypto::UnwrapKey(agreed, wrapped)));
}

// ---- Content ----

struct ContentCipher {
  std::string_view name;
  size_t key_size;
  const EVP_MD* (*hash)();  // null for GCM; else the first half of the key is for the authentication
};
constexpr ContentCipher kContentCiphers[] = {
    {"A128GCM", 16, nullptr},          {"A192GCM", 24, nullptr},          {"A256GCM", 32, nullptr},
    {"A128CBC-HS256", 32, EVP_sha256}, {"A192CBC-HS384", 48, EVP_sha384}, {"A256CBC-HS512", 64, EVP_sha512}};

const ContentCipher* contentCipher(std::string_view name) {
  const auto* found = std::find_if(std::begin(kContentCiphers), std::end(kContentCiphers),
                                   [&](const ContentCipher& c) { return c.name == name; });
  return found == std::end(kContentCiphers) ? nullptr : found;
}

Result<Secret> openCbc(const ContentCipher& cipher, std::string_view key, std::string_view iv,
                       std::string_view associated, std::string_view data, std::string_view tag) {
  const size_t half = cipher.key_size / 2;
  const std::string covered =
      std::string(associated).append(iv).append(data) + number(0) + number(associated.size() * 8);
  unsigned char code[EVP_MAX_MD_SIZE];
  HMAC(cipher.hash(), key.data(), static_cast<int>(half), crypto::Bytes(covered), covered.size(), code,
       nullptr);
  if (tag.size() != half || iv.size() != 16 || CRYPTO_memcmp(code, tag.data(), half) != 0) {
    return Errorf("message authentication failed");
  }
  const EVP_CIPHER* method = half == 16   ? EVP_aes_128_cbc()
                             : half == 24 ? EVP_aes_192_cbc()
                                          : EVP_aes_256_cbc();
  const crypto::CipherContext context(EVP_CIPHER_CTX_new());
  std::string out(data.size() + 16, '\0');
  int size = 0, last = 0;
  if (EVP_DecryptInit_ex2(context.get(), method, crypto::Bytes(key.substr(half)), crypto::Bytes(iv),
                          nullptr) != 1 ||
      EVP_DecryptUpdate(context.get(), crypto::Bytes(out), &size, crypto::Bytes(data),
                        static_cast<int>(data.size())) != 1 ||
      EVP_DecryptFinal_ex(context.get(), crypto::Bytes(out) + size, &last) != 1) {
    return crypto::LastError();
  }
  out.resize(static_cast<size_t>(size + last));
  return Secret(std::move(out));
}

// ---- A message that was read ----

struct ParsedJwe {
  std::string associated;  // the protected header and "aad", as they were written
  Header shared;           // the protected header over the unprotected one
  struct Recipient {
    Header header;  // its own
    std::string key;
  };
  std::vector<Recipient> recipients;
  std::string iv, ciphertext, tag;
};

// What all recipients share goes before what one says for itself.
Header combine(const Header& shared, Header own) {
  for (const auto member : {&Header::alg, &Header::enc, &Header::zip, &Header::apu, &Header::apv}) {
    if (!(shared.*member).empty()) own.*member = shared.*member;
  }
  if (!shared.epk.Empty()) own.epk = shared.epk;
  if (!shared.crit.empty()) own.crit = {shared.crit[0]};  // none is supported, so one is as good as all
  return own;
}

Result<ParsedJwe> parse(std::string_view text) {
  Jwe jwe;
  if (!TrimSpace(text).starts_with('{')) {  // the compact form
    const std::vector<std::string> parts = Split(TrimSpace(text), ".");
    if (parts.size() != 5) return Errorf("a compact JWE has five parts");
    jwe = {.protected_header = parts[0],
           .encrypted_key = parts[1],
           .iv = parts[2],
           .ciphertext = parts[3],
           .tag = parts[4]};
  } else {
    jwe = TRY(json::Decode<Jwe>(text));
  }
  if (jwe.recipients.empty()) jwe.recipients.push_back({jwe.header, jwe.encrypted_key});
  if (std::ssize(jwe.recipients) > limits::kJweRecipients) return Errorf("too many recipients");

  ParsedJwe parsed;
  parsed.associated = jwe.aad.empty() ? jwe.protected_header : jwe.protected_header + "." + jwe.aad;
  parsed.iv = TRY(decode(jwe.iv));
  parsed.ciphertext = TRY(decode(jwe.ciphertext));
  parsed.tag = TRY(decode(jwe.tag));
  const json::Raw protected_header(TRY(decode(jwe.protected_header)));
  for (const json::Raw& part : {jwe.unprotected, protected_header}) {
    if (!part.Empty()) TRY(json::DecodeInto(part.text, parsed.shared));
  }
  for (const JweRecipient& recipient : jwe.recipients) {
    Header header;
    if (!recipient.header.Empty()) TRY(json::DecodeInto(recipient.header.text, header));
    const std::string& alg = parsed.shared.alg.empty() ? header.alg : parsed.shared.alg;
    const std::string& enc = parsed.shared.enc.empty() ? header.enc : parsed.shared.enc;
    if (!agreedSize(alg) && !rsaPadding(alg)) return Errorf("unexpected key algorithm {}", alg);
    if (!contentCipher(enc)) return Errorf("unexpected content encryption {}", enc);
    std::string key = TRY(decode(recipient.encrypted_key));
    parsed.recipients.push_back({std::move(header), std::move(key)});
  }
  return parsed;
}

Result<Secret> decryptAs(const ParsedJwe::Recipient& recipient, const ParsedJwe& jwe, EVP_PKEY* key) {
  const Header header = combine(jwe.shared, recipient.header);
  if (!header.crit.empty()) return Errorf("unsupported crit header");
  if (!header.zip.empty()) return Errorf("unsupported compression");
  const ContentCipher& cipher = *contentCipher(header.enc);
  const Secret content_key = TRY(unwrapWith(key, header, recipient.key));
  if (content_key.Reveal().size() != cipher.key_size) return Errorf("invalid key length");
  if (cipher.hash)
    return openCbc(cipher, content_key.Reveal(), jwe.iv, jwe.associated, jwe.ciphertext, jwe.tag);
  return Secret(TRY(crypto::OpenGcm(content_key.Reveal(), jwe.iv, jwe.associated, jwe.ciphertext + jwe.tag)));
}

// ---- The wrapper ----

Result<std::string> keyAlgorithm(const AnyKey& key) {
  if (const auto* jwk = std::get_if<JsonWebKey>(&key); jwk && !jwk->Algorithm.empty()) {
    if (!agreedSize(jwk->Algorithm) && !rsaPadding(jwk->Algorithm)) {
      return Errorf("{} is an unsupported JWE key algorithm", jwk->Algorithm);
    }
    return jwk->Algorithm;
  }
  const auto* plain = std::get_if<crypto::Key>(&key);
  return std::string(plain && EVP_PKEY_is_a(plain->get(), "EC") ? "ECDH-ES+A256KW" : "RSA-OAEP");
}

class jweKeyWrapper : public KeyWrapper {
 public:
  std::string GetAnnotationID() const override { return "org.opencontainers.image.enc.keys.jwe"; }

  Result<std::string> WrapKeys(const Context&, const EncryptConfig& config,
                               const Secret& options) const override {
    std::vector<AnyKey> keys;
    std::vector<std::string> algorithms;
    for (const Secret& text : Values(config.Parameters, "pubkeys")) {
      keys.push_back(TRY(ParsePublicKey(text.Reveal(), "JWE")));
      algorithms.push_back(TRY(keyAlgorithm(keys.back())));
    }
    if (keys.empty()) return std::string();
    if (std::ssize(keys) > limits::kJweRecipients) {
      return Errorf("a JWE can have at most {} recipients", limits::kJweRecipients);
    }

    const Secret content_key(TRY(crypto::RandomBytes(32), "JWE Encrypt failed"));
    std::vector<WrappedKey> wrapped;
    for (size_t i = 0; i < keys.size(); ++i) {
      wrapped.push_back(TRY(wrapFor(PlatformKey(keys[i]), algorithms[i], content_key),
                            "could not create the multi-recipient JWE encrypter"));
    }
    return seal(wrapped, content_key, options);
  }

  Result<Secret> UnwrapKey(const Context& ctx, const DecryptConfig& config,
                           std::string_view blob) const override {
    const auto jwe = parse(blob);
    if (!jwe) return Errorf("could not parse the JWE");
    const auto& keys = Values(config.Parameters, "privkeys");
    const auto& passwords = Values(config.Parameters, "privkeys-passwords");
    if (keys.empty()) return Errorf("No private keys found for JWE decryption");
    if (keys.size() != passwords.size()) {
      return Errorf("Private key password array length must be same as that of private keys");
    }
    for (size_t i = 0; i < keys.size(); ++i) {
      const AnyKey key = TRY(ParsePrivateKey(keys[i].Reveal(), passwords[i], "JWE"));
      if (!PlatformKey(key)) continue;
      for (const ParsedJwe::Recipient& recipient : jwe->recipients) {
        TRY(ctx.Check());
        if (auto options = decryptAs(recipient, *jwe, PlatformKey(key))) return options;
      }
    }
    return Errorf("JWE: No suitable private key found for decryption");
  }

  bool NoPossibleKeys(const Parameters& parameters) const override {
    return !parameters.contains("privkeys");
  }
  std::vector<Secret> GetPrivateKeys(const Parameters& parameters) const override {
    return Values(parameters, "privkeys");
  }
  Result<std::vector<std::string>> GetRecipients(std::string_view) const override {
    return std::vector<std::string>{"[jwe]"};
  }

 private:
  // What concerns all recipients goes into the protected header; with only one that is everything.
  static Result<std::string> seal(std::vector<WrappedKey>& wrapped, const Secret& content_key,
                                  const Secret& options) {
    Jwe jwe;
    Header common;
    if (wrapped.size() == 1) {
      common = wrapped[0].header;
      jwe.encrypted_key = encode(wrapped[0].key);
    } else {
      for (const WrappedKey& recipient : wrapped) {
        jwe.recipients.push_back({json::Raw(json::Encode(recipient.header)), encode(recipient.key)});
      }
    }
    common.enc = "A256GCM";
    jwe.protected_header = encode(json::Encode(common));
    const std::string iv = TRY(crypto::RandomBytes(12), "JWE Encrypt failed");
    const std::string sealed =
        TRY(crypto::SealGcm(content_key.Reveal(), iv, jwe.protected_header, options.Reveal()),
            "JWE Encrypt failed");
    jwe.iv = encode(iv);
    jwe.ciphertext = encode(std::string_view(sealed).substr(0, sealed.size() - 16));
    jwe.tag = encode(std::string_view(sealed).substr(sealed.size() - 16));
    return json::Encode(jwe);
  }
};

}  // namespace

std::unique_ptr<KeyWrapper> NewJweKeyWrapper() { return std::make_unique<jweKeyWrapper>(); }

}  // namespace mirkal::keywrap
