/*
 * Finds out what kind of key or certificate some bytes hold by trying one form after the other.
 * The helpers give null for "not this form", so the Parse functions can go on from plain DER to
 * PEM and, for keys, to a JSON web key and at last a PKCS #11 key file. Once the data proves to be
 * PEM, its result or error is final. PEM with a DEK-Info header is decrypted first, and the texts
 * of its password errors are what IsPasswordError looks for.
 */
#include "mirkal/keywrap/keys.h"

#include <openssl/core_names.h>
#include <openssl/err.h>
#include <openssl/pem.h>

#include <cstring>

#include "base/json.h"
#include "base/text.h"

namespace mirkal::keywrap {

namespace {

// ---- DER ----

// Null unless all of the data is of this form: the forms are tried one after the other.
template <class Owner>
Owner parseOrNull(std::string_view der, auto d2i, auto... type) {
  // The reason for a failure is dropped, since one form that doesn't fit says little about the
  // data. Only traditional passes a type, which d2i_PrivateKey takes in front of its other
  // arguments.
  auto parsed = crypto::ParseDer<Owner>(der, "key", d2i, type...);
  return parsed ? std::move(*parsed) : nullptr;
}

// Takes null as well, so callers can pass on a failed parse. A key of another kind, such as
// X25519, is treated like data of another form, even though it parsed well.
crypto::Key onlyKnown(crypto::Key key) {
  const bool known = key && (EVP_PKEY_is_a(key.get(), "RSA") || EVP_PKEY_is_a(key.get(), "EC") ||
                             EVP_PKEY_is_a(key.get(), "ED25519"));
  return known ? std::move(key) : nullptr;
}

crypto::Key pkcs8(std::string_view der) {
  using Info = crypto::Owner<PKCS8_PRIV_KEY_INFO, PKCS8_PRIV_KEY_INFO_free>;
  const auto info = parseOrNull<Info>(der, d2i_PKCS8_PRIV_KEY_INFO);
  crypto::Key key(info ? EVP_PKCS82PKEY(info.get()) : nullptr);
  // A failed try would leave its errors in OpenSSL's queue for this thread, where a later call
  // could take them for its own.
  ERR_clear_error();
  return onlyKnown(std::move(key));
}

// PKCS #1 or SEC 1.
crypto::Key traditional(int type, std::string_view der) {
  auto key = parseOrNull<crypto::Key>(der, d2i_PrivateKey, type);
  // The key counts only if it really is of the type asked for, so that a try for RSA can't yield
  // an EC key.
  return key && EVP_PKEY_get_base_id(key.get()) == type ? std::move(key) : nullptr;
}

crypto::Key subjectPublicKeyInfo(std::string_view der) {
  return onlyKnown(parseOrNull<crypto::Key>(der, d2i_PUBKEY));
}

crypto::Certificate certificate(std::string_view der) {
  return parseOrNull<crypto::Certificate>(der, d2i_X509);
}

// ---- Encrypted PEM ----

// One wrong password in 256 leaves something that looks like padding, so what was in front of it decides.
bool isOneSequence(std::string_view der) {
  const unsigned char* at = crypto::Bytes(der);
  long size = 0;
  int type = 0, tag_class = 0;
  const int form = ASN1_get_object(&at, &size, &type, &tag_class, static_cast<long>(der.size()));
  ERR_clear_error();
  // The form equals this constant only for a header that was read well and has a definite length.
  // The content must also end where the data ends: 30 03 02 01 05 passes, as two bytes of header
  // and three of content make five, while one more byte at the end fails.
  return form == V_ASN1_CONSTRUCTED && type == V_ASN1_SEQUENCE &&
         at + size == crypto::Bytes(der) + der.size();
}

Result<Secret> decrypted(crypto::PemBlock block, const Secret& password) {
  // OpenSSL calls this for the password and hands back the pointer given to PEM_do_header. The
  // result is the length, without a closing zero.
  const auto give = [](char* buffer, int size, int, void* secret) {
    const std::string& text = static_cast<const Secret*>(secret)->Reveal();
    // A password that doesn't fit is refused rather than cut, as a cut one would only decrypt to
    // nonsense.
    if (text.size() > static_cast<size_t>(size)) return -1;
    memcpy(buffer, text.data(), text.size());
    return static_cast<int>(text.size());
  };
  EVP_CIPHER_INFO cipher;
  // A copy, because PEM_do_header decrypts in place and then sets the size to that of the plain
  // data, which is shorter by the padding.
  std::string data = block.der.Reveal();
  long size = static_cast<long>(data.size());
  // The first call fills in the cipher and its IV from the headers, so the second must not run
  // unless that worked.
  if (PEM_get_EVP_CIPHER_INFO(block.headers.data(), &cipher) != 1 ||
      PEM_do_header(&cipher, crypto::Bytes(data), &size, give, const_cast<Secret*>(&password)) != 1) {
    return crypto::LastError();
  }
  data.resize(static_cast<size_t>(size));
  return Secret(std::move(data));
}

// ---- JSON web keys ----

struct JwkFields {
  std::string kty, alg, crv;
  // Text only until ParseJsonWebKey decodes each of them in place; from then on they hold raw
  // bytes.
  std::string n, e, d, p, q, dp, dq, qi, x, y, k;  // base64url
  static constexpr auto JsonFields() {
    using T = JwkFields;
    return std::tuple(Field("kty", &T::kty), Field("alg", &T::alg), Field("crv", &T::crv), Field("n", &T::n),
                      Field("e", &T::e), Field("d", &T::d), Field("p", &T::p), Field("q", &T::q),
                      Field("dp", &T::dp), Field("dq", &T::dq), Field("qi", &T::qi), Field("x", &T::x),
                      Field("y", &T::y), Field("k", &T::k));
  }
};

}  // namespace

Result<JsonWebKey> ParseJsonWebKey(std::string_view text) {
  JwkFields fields = TRY(json::Decode<JwkFields>(text));
  // All the numbers are decoded before the type is looked at, so bad base64url fails the whole key
  // even in a field that its type doesn't use.
  for (std::string* number : {&fields.n, &fields.e, &fields.d, &fields.p, &fields.q, &fields.dp, &fields.dq,
                              &fields.qi, &fields.x, &fields.y, &fields.k}) {
    *number = TRY(FromBase64(*number, Base64Form::kUrlRaw));
  }
  // A key without d counts as public. That holds for RSA, EC and OKP, while the branch for "oct"
  // sets it by itself, as its secret is in k.
  JsonWebKey result{fields.alg, nullptr, fields.d.empty()};
  if (fields.kty == "RSA") {
    if (fields.n.empty() || fields.e.empty()) return Errorf("JWK: invalid RSA key, missing n/e values");
    result.Key = TRY(crypto::MakeKey(crypto::RsaNumbers{fields.n, fields.e, fields.d, fields.p, fields.q,
                                                        fields.dp, fields.dq, fields.qi}));
  } else if (fields.kty == "EC") {
    if (fields.crv != "P-256" && fields.crv != "P-384" && fields.crv != "P-521") {
      return Errorf("JWK: unsupported elliptic curve {}", Quote(fields.crv));
    }
    result.Key = TRY(crypto::MakeKey(crypto::EcNumbers{fields.crv, fields.x, fields.y, fields.d}));
  } else if (fields.kty == "OKP" && fields.crv == "Ed25519") {
    // With d present, x isn't used, since OpenSSL derives the public half from the private one.
    // Ed25519 needs 32 bytes either way; another length gives null and the error below.
    result.Key.reset(
        fields.d.empty()
            ? EVP_PKEY_new_raw_public_key(EVP_PKEY_ED25519, nullptr, crypto::Bytes(fields.x), fields.x.size())
            : EVP_PKEY_new_raw_private_key(EVP_PKEY_ED25519, nullptr, crypto::Bytes(fields.d),
                                           fields.d.size()));
    if (!result.Key) return crypto::LastError();
  } else if (fields.kty == "oct" && !fields.k.empty()) {
    // Key stays null for a symmetric key, so PlatformKey gives null for it too.
    result.IsPublic = false;
  } else {
    return Errorf("JWK: unsupported key type {}", Quote(fields.kty));
  }
  return result;
}

std::string PublicJsonWebKey(const EVP_PKEY* key) {
  const std::string curve = crypto::CurveName(key);
  // A JWK has the coordinates at the full width of the curve, leading zeros included. P-521 needs
  // 66 bytes, as 521 / 8 is just over 65. The last case also takes any other name, so the key
  // should be on one of these three curves.
  const size_t size = curve == "P-256" ? 32 : curve == "P-384" ? 48 : 66;
  const auto number = [&](const char* name) {
    return Base64(crypto::Number(key, name, size), Base64Form::kUrlRaw);
  };
  return json::Encode(std::map<std::string, std::string>{{"kty", "EC"},
                                                         {"crv", curve},
                                                         {"x", number(OSSL_PKEY_PARAM_EC_PUB_X)},
                                                         {"y", number(OSSL_PKEY_PARAM_EC_PUB_Y)}});
}

// The pointer still belongs to the key passed in and is valid only as long as that is. Null means
// that OpenSSL has no key to work with, so callers have to check.
EVP_PKEY* PlatformKey(const AnyKey& key) {
  if (const auto* plain = std::get_if<crypto::Key>(&key)) return plain->get();
  if (const auto* jwk = std::get_if<JsonWebKey>(&key)) return jwk->Key.get();
  return nullptr;
}

Result<AnyKey> ParsePrivateKey(std::string_view data, const Secret& password, std::string_view prefix) {
  if (auto key = pkcs8(data)) return key;
  if (auto key = traditional(EVP_PKEY_RSA, data)) return key;
  if (auto key = traditional(EVP_PKEY_EC, data)) return key;

  if (auto block = crypto::TakePem(data)) {
    Secret der = block->der;
    // This header marks PEM whose content is encrypted as a whole; without it the password isn't
    // used.
    if (block->headers.find("DEK-Info") != std::string::npos) {
      if (password.Empty()) return Errorf("{}: Missing password for encrypted private key", prefix);
      auto plain = decrypted(std::move(*block), password);
      // Failed decryption and plain data of the wrong shape get the same message, because a wrong
      // password can cause either.
      if (!plain || !isOneSequence(plain->Reveal()))
        return Errorf("{}: Wrong password: could not decrypt private key", prefix);
      der = std::move(*plain);
    }
    if (auto key = pkcs8(der.Reveal())) return key;
    if (auto key = traditional(EVP_PKEY_RSA, der.Reveal())) return key;
    return Errorf("{}: Could not parse private key: {}", prefix, "neither PKCS #8 nor a PKCS #1 RSA key");
  }

  // A JWK that fails to parse, or is only public, isn't reported as such: the data goes on to the
  // last form, and the caller sees the error of that one.
  if (auto jwk = ParseJsonWebKey(data); jwk && !jwk->IsPublic) return std::move(*jwk);
  return TRY(pkcs11::ParsePkcs11KeyFile(data));
}

Result<AnyKey> ParsePublicKey(std::string_view data, std::string_view prefix) {
  if (auto key = subjectPublicKeyInfo(data)) return key;
  if (const auto block = crypto::TakePem(data)) {
    if (auto key = subjectPublicKeyInfo(block->der.Reveal())) return key;
    return Errorf("{}: Could not parse public key: {}", prefix, "not an RSA, EC or Ed25519 key");
  }
  // A private JWK isn't taken for its public half; it goes on to the PKCS #11 form like data that
  // is no JWK.
  if (auto jwk = ParseJsonWebKey(data); jwk && jwk->IsPublic && jwk->Key) return std::move(*jwk);
  return TRY(pkcs11::ParsePkcs11KeyFile(data));
}

Result<crypto::Certificate> ParseCertificate(std::string_view data, std::string_view prefix) {
  if (auto found = certificate(data)) return found;
  const auto block = crypto::TakePem(data);
  if (!block) return Errorf("{}: Could not PEM decode x509 certificate", prefix);
  if (auto found = certificate(block->der.Reveal())) return found;
  return Errorf("{}: Could not parse x509 certificate: {}", prefix, "not a certificate");
}

// Goes by the text alone, in any case of letters. "Missing password for encrypted private key" and
// "Wrong password: could not decrypt private key" from ParsePrivateKey both match, so a change to
// their words must keep these.
bool IsPasswordError(const Error& error) {
  const std::string text = ToLower(error.Message());
  const auto has = [&](const char* word) { return text.find(word) != text.npos; };
  return has("password") && (has("missing") || has("wrong"));
}

}  // namespace mirkal::keywrap
