/*
 * Reads JSON web keys into OpenSSL keys, writes them back as JSON or DER, and makes or checks
 * signatures with them. UnmarshalPublicKeyJWK decodes the text into a map and chooses a reader by
 * "kty"; the reader takes out the members it understands, builds the key, and hands what is left
 * to the key as its extended members. An EC key is bound to an entry of kCurves, which fixes its
 * hash and the width of its numbers, while an RSA key takes the algorithm that the caller names. A
 * private key wraps a public key over the same EVP_PKEY and leaves the key ID, the extended
 * members and Verify to it.
 */
#include "keylon/key.h"

#include <openssl/core_names.h>
#include <openssl/ec.h>
#include <openssl/err.h>
#include <openssl/rsa.h>

#include <algorithm>

#include "base/crypto.h"
#include "base/digest.h"
#include "base/text.h"

namespace keylon {

namespace {

using Members = json::Value::Object;

// ---- Algorithms ----

struct signatureAlgorithm {
  std::string_view algHeaderParam;  // its JOSE name
  // Goes to digest::Hasher and, for RSA, also to EVP_get_digestbyname, so it has to be a name that
  // both know.
  std::string_view hashID;
};
constexpr signatureAlgorithm kRsaAlgorithms[] = {
    {"RS256", digest::kSha256}, {"RS384", digest::kSha384}, {"RS512", digest::kSha512}};

struct Curve {
  std::string_view name;
  signatureAlgorithm algorithm;
  size_t octets;  // of a coordinate, and of a number below the curve's order
};
// Keys hold references to these entries, and GenerateECP256PrivateKey takes the first one by its
// index, so P-256 has to stay in front. A width is the bits of the curve rounded up to octets: 521
// bits need 66, since 65 octets hold just 520.
constexpr Curve kCurves[] = {{"P-256", {"ES256", digest::kSha256}, 32},
                             {"P-384", {"ES384", digest::kSha384}, 48},
                             {"P-521", {"ES512", digest::kSha512}, 66}};

// The match is exact, so "rs256" or "PS256" ends in the error.
Result<signatureAlgorithm> rsaSignatureAlgorithmByName(std::string_view name) {
  for (const signatureAlgorithm& algorithm : kRsaAlgorithms) {
    if (algorithm.algHeaderParam == name) return algorithm;
  }
  return Errorf("RSA Digital Signature Algorithm {} not supported", Quote(name));
}

// Reads `data` to its end, one buffer at a time, so the same reader cannot be hashed twice. A read
// of length zero ends the loop, and a failed read leaves the function through TRY. Just the first
// n octets of the buffer count, because those behind them may be left from an earlier read.
Result<std::string> hash(Reader& data, const signatureAlgorithm& algorithm) {
  digest::Hasher hasher(algorithm.hashID);
  std::string buffer(kBufferSize, '\0');
  while (const size_t n = TRY(data.Read(buffer))) hasher.Update(std::string_view(buffer).substr(0, n));
  return hasher.Bytes();
}

// ---- Key IDs ----

std::string keyIDFromCryptoKey(const EVP_PKEY* key) {
  const auto der = crypto::PublicKeyDer(key);
  // A key that cannot be written as DER gets an empty ID instead of an error.
  if (!der) return "";
  digest::Hasher hasher;
  hasher.Update(*der);
  // Base32 turns 5 octets into 8 characters, so 30 octets give 48 characters without padding. The
  // loop below cuts them into 12 groups of four, which with 11 colons makes an ID of 59
  // characters.
  const std::string text = Base32(std::string_view(hasher.Bytes()).substr(0, 30));
  std::string id;
  for (size_t i = 0; i < text.size(); i += 4) id += (i ? ":" : "") + text.substr(i, 4);
  return id;
}

// ---- Keys ----

// The extended members, which a private key shares with the public key taken from it.
class Extended {
 public:
  void Add(const std::string& name, const json::Value& value) { (*members_)[name] = value; }
  // The pointer leads into the map itself, so a later Add of the same name or a Set affects what
  // it points to.
  const json::Value* Get(const std::string& name) const {
    const auto found = members_->find(name);
    return found == members_->end() ? nullptr : &found->second;
  }
  const Members& All() const { return *members_; }
  // Replaces the contents of the map and not the pointer to it, so whoever shares the map sees the
  // new members.
  void Set(Members members) { *members_ = std::move(members); }

 private:
  std::shared_ptr<Members> members_ = std::make_shared<Members>();
};

// Texts become headers, and so does the list of hosts; other members have no place in a PEM text.
PemBlock createPemBlock(std::string type, std::string der, const Members& extended) {
  PemBlock block{std::move(type), {}, std::move(der)};
  for (const auto& [name, value] : extended) {
    // A "hosts" member that is a single text is taken here as it stands; the branch below deals
    // with a list.
    if (const auto* text = value.As<std::string>()) {
      block.Headers[name] = *text;
    } else if (const auto* list = value.As<json::Value::List>(); list && name == "hosts") {
      std::vector<std::string> hosts;
      for (const json::Value& host : *list) {
        if (const auto* text = host.As<std::string>()) hosts.push_back(*text);
      }
      // One entry that is not a text drops the whole header rather than shortening it: ["a","b"]
      // gives "a,b", but ["a",1] gives no header. An empty list passes this check.
      if (hosts.size() == list->size()) block.Headers[name] = Join(hosts, ",");
    }
  }
  return block;
}

// What the public keys of both types do alike.
class basicPublicKey : public PublicKey {
 public:
  std::string KeyID() const override { return id_; }
  std::string String() const override { return fmt::format("{} Public Key <{}>", KeyType(), id_); }
  EVP_PKEY* CryptoPublicKey() const override { return key_.get(); }
  void AddExtendedField(const std::string& name, const json::Value& value) override {
    extended.Add(name, value);
  }
  const json::Value* GetExtendedField(const std::string& name) const override { return extended.Get(name); }

  Result<PemBlock> PEMBlock() override {
    std::string der = TRY(crypto::PublicKeyDer(key_.get()),
                          "unable to serialize {} PublicKey to DER-encoded PKIX format", KeyType());
    // Comes after the DER has succeeded, so a failure leaves the extended members as they were. A
    // "kid" added earlier by a caller is overwritten.
    extended.Add("kid", id_);
    return createPemBlock("PUBLIC KEY", std::move(der), extended.All());
  }

  Extended extended;

 protected:
  // The ID is computed from key_ because the parameter has been moved from by then. This relies on
  // key_ being declared before id_, since members are initialized in the order of their
  // declaration.
  explicit basicPublicKey(std::shared_ptr<EVP_PKEY> key)
      : key_(std::move(key)), id_(keyIDFromCryptoKey(key_.get())) {}

  std::shared_ptr<EVP_PKEY> key_;
  std::string id_;
};

class ecPublicKey : public basicPublicKey {
 public:
  ecPublicKey(std::shared_ptr<EVP_PKEY> key, const Curve& curve)
      : basicPublicKey(std::move(key)), curve_(curve) {}

  std::string KeyType() const override { return "EC"; }

  // The defining members are written over a copy of the extended ones, so an extended field named
  // "x" or "kid" cannot displace the real value. ecPrivateKey starts from the same map and adds
  // "d".
  Members toMap() const {
    Members members = extended.All();
    members["kty"] = "EC";
    members["kid"] = id_;
    members["crv"] = std::string(curve_.name);
    members["x"] = member(OSSL_PKEY_PARAM_EC_PUB_X);
    members["y"] = member(OSSL_PKEY_PARAM_EC_PUB_Y);
    return members;
  }
  Result<std::string> MarshalJSON() const override { return json::Encode(toMap()); }
  // Asks for the number at the full width of the curve, because parseECCoordinate refuses a
  // coordinate of any other length. On P-256 that is 32 octets, or 43 characters once encoded.
  json::Value member(const char* number) const {
    return joseBase64UrlEncode(crypto::Number(key_.get(), number, curve_.octets));
  }

  // The curve settles the algorithm; the name given by the caller is just compared with it and
  // never selects a hash. Both this check and the one for the length come before `data` is read.
  Status Verify(Reader& data, std::string_view algorithm, std::string_view signature) const override {
    if (algorithm != curve_.algorithm.algHeaderParam) {
      return Errorf(
          "unable to verify signature: EC Public Key with curve {} does not support signature algorithm {}",
          Quote(curve_.name), Quote(algorithm));
    }
    // The signature is r followed by s, each at the full width of the curve: 64 octets for P-256,
    // 96 for P-384 and 132 for P-521. The halves can be cut apart below because this length is
    // certain.
    if (signature.size() != 2 * curve_.octets) {
      return Errorf("signature length is {} octets long, should be {}", signature.size(), 2 * curve_.octets);
    }
    const std::string digest = TRY(hash(data, curve_.algorithm), "error reading data to sign");

    // OpenSSL expects an ECDSA signature as a DER sequence of two integers, not as the two halves
    // side by side.
    const std::string der =
        crypto::SignatureDer(signature.substr(0, curve_.octets), signature.substr(curve_.octets));
    const crypto::KeyContext context(EVP_PKEY_CTX_new(key_.get(), nullptr));
    // EVP_PKEY_verify returns 0 for a signature that does not match and a negative number for
    // other failures. Comparing with 1 refuses both; a plain test for non-zero would accept the
    // negative ones.
    const bool valid = EVP_PKEY_verify_init(context.get()) == 1 &&
                       EVP_PKEY_verify(context.get(), crypto::Bytes(der), der.size(), crypto::Bytes(digest),
                                       digest.size()) == 1;
    // A failed check can leave entries in OpenSSL's error queue for this thread, where a later
    // call that reads the queue could take them for its own.
    ERR_clear_error();
    if (!valid) return Errorf("invalid signature");
    return {};
  }

  const Curve& curve() const { return curve_; }

 private:
  // Refers to an entry of kCurves, which lives as long as the program. A temporary Curve passed to
  // the constructor would leave this dangling.
  const Curve& curve_;
};

class ecPrivateKey : public PrivateKey {
 public:
  // key_ takes its copy before the parameter is moved into the public key, which holds because
  // key_ is declared first. Both then own the same EVP_PKEY.
  ecPrivateKey(std::shared_ptr<EVP_PKEY> key, const Curve& curve)
      : key_(key), public_(std::make_shared<ecPublicKey>(std::move(key), curve)) {}

  std::string KeyType() const override { return "EC"; }
  std::string KeyID() const override { return public_->KeyID(); }
  std::string String() const override { return fmt::format("EC Private Key <{}>", KeyID()); }
  EVP_PKEY* CryptoPublicKey() const override { return key_.get(); }
  EVP_PKEY* CryptoPrivateKey() const override { return key_.get(); }
  std::shared_ptr<const keylon::PublicKey> Public() const override { return public_; }
  void AddExtendedField(const std::string& name, const json::Value& value) override {
    public_->AddExtendedField(name, value);
  }
  const json::Value* GetExtendedField(const std::string& name) const override {
    return public_->GetExtendedField(name);
  }
  Status Verify(Reader& data, std::string_view algorithm, std::string_view signature) const override {
    return public_->Verify(data, algorithm, signature);
  }

  Result<std::string> MarshalJSON() const override {
    Members members = public_->toMap();
    members["d"] = public_->member(OSSL_PKEY_PARAM_PRIV_KEY);
    return json::Encode(members);
  }

  Result<PemBlock> PEMBlock() override {
    // A null pointer makes i2d_PrivateKey allocate the buffer, which then belongs to this method.
    unsigned char* der = nullptr;
    const int size = i2d_PrivateKey(key_.get(), &der);  // SEC 1, for an EC key
    if (size <= 0) {
      return Errorf("unable to serialize EC PrivateKey to DER-encoded PKIX format: {}",
                    Wrap(crypto::LastError()));
    }
    std::string bytes(reinterpret_cast<char*>(der), static_cast<size_t>(size));
    // The buffer holds the private number, so it is overwritten before it is freed. The copy above
    // has to come first.
    OPENSSL_clear_free(der, static_cast<size_t>(size));
    // Lands in the map of the public key, so the object that Public() returns shows "keyID" too.
    public_->extended.Add("keyID", KeyID());
    return createPemBlock("EC PRIVATE KEY", std::move(bytes), public_->extended.All());
  }

  // Puts one common prefix before whatever error the steps in sign() return.
  Result<SignedData> Sign(Reader& data) const override {
    return TRY(sign(data), "error producing signature");
  }

 private:
  Result<SignedData> sign(Reader& data) const {
    const Curve& curve = public_->curve();
    const std::string digest = TRY(hash(data, curve.algorithm), "error reading data");
    const crypto::KeyContext context(EVP_PKEY_CTX_new(key_.get(), nullptr));
    // EVP_PKEY_get_size gives the largest size a signature can have, 72 octets for P-256.
    // EVP_PKEY_sign then sets `size` to the length really used, which varies because DER integers
    // have no fixed width.
    std::string der(static_cast<size_t>(EVP_PKEY_get_size(key_.get())), '\0');
    size_t size = der.size();
    if (EVP_PKEY_sign_init(context.get()) != 1 ||
        EVP_PKEY_sign(context.get(), crypto::Bytes(der), &size, crypto::Bytes(digest), digest.size()) != 1) {
      return crypto::LastError();
    }
    // d2i_ECDSA_SIG moves the pointer it is given past what it has read, so it gets a variable of
    // its own.
    const unsigned char* begin = crypto::Bytes(std::string_view(der));
    const crypto::Owner<ECDSA_SIG, ECDSA_SIG_free> pair(
        d2i_ECDSA_SIG(nullptr, &begin, static_cast<long>(size)));
    SignedData result{std::string(2 * curve.octets, '\0'), std::string(curve.algorithm.algHeaderParam)};
    const int octets = static_cast<int>(curve.octets);
    // Fills with zeros on the left: on P-256 an r of 31 octets becomes 32, and s still starts at
    // octet 32, where Verify cuts the signature. Without the filling, about one signature in 128
    // would have a number out of place.
    BN_bn2binpad(ECDSA_SIG_get0_r(pair.get()), crypto::Bytes(result.signature), octets);
    BN_bn2binpad(ECDSA_SIG_get0_s(pair.get()), crypto::Bytes(result.signature) + octets, octets);
    return result;
  }

  std::shared_ptr<EVP_PKEY> key_;
  std::shared_ptr<ecPublicKey> public_;
};

class rsaPublicKey : public basicPublicKey {
 public:
  explicit rsaPublicKey(crypto::Key key) : basicPublicKey(std::move(key)) {}

  std::string KeyType() const override { return "RSA"; }

  Result<std::string> MarshalJSON() const override {
    Members members = extended.All();
    members["kty"] = "RSA";
    members["kid"] = id_;
    // No width is given for the RSA numbers, so they come out in their shortest form: an exponent
    // read as "AAEAAQ" (00 01 00 01) is written back as "AQAB" (01 00 01).
    members["n"] = joseBase64UrlEncode(crypto::Number(key_.get(), OSSL_PKEY_PARAM_RSA_N));
    members["e"] = joseBase64UrlEncode(crypto::Number(key_.get(), OSSL_PKEY_PARAM_RSA_E));
    return json::Encode(members);
  }

  Status Verify(Reader& data, std::string_view name, std::string_view signature) const override {
    // An RSA key works with any of the three hashes, so here the name from the caller does select
    // the algorithm, from kRsaAlgorithms alone.
    const signatureAlgorithm algorithm = TRY(rsaSignatureAlgorithmByName(name), "unable to verify Signature");
    const std::string digest = TRY(hash(data, algorithm), "error reading data to sign");
    const crypto::KeyContext context(EVP_PKEY_CTX_new(key_.get(), nullptr));
    // The copy into a std::string supplies the terminating zero that a string_view does not
    // promise.
    const EVP_MD* method = EVP_get_digestbyname(std::string(algorithm.hashID).c_str());
    // The steps depend on their order: padding and digest can be set only on a context that
    // verify_init has prepared. The digest method has to match the hash computed above, because
    // PKCS #1 v1.5 padding names the hash inside the signed block.
    if (EVP_PKEY_verify_init(context.get()) != 1 ||
        EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_PADDING) != 1 ||
        EVP_PKEY_CTX_set_signature_md(context.get(), method) != 1 ||
        EVP_PKEY_verify(context.get(), crypto::Bytes(signature), signature.size(), crypto::Bytes(digest),
                        digest.size()) != 1) {
      return Errorf("invalid {} signature: {}", name, Wrap(crypto::LastError()));
    }
    return {};
  }
};

// ---- Reading ----

// Takes a text out of the members: what is left in the end are the extended ones.
Result<std::string> stringFromMap(Members& members, const std::string& name) {
  const auto found = members.find(name);
  if (found == members.end()) return Errorf("{} value not specified", Quote(name));
  const auto* text = found->second.As<std::string>();
  if (!text) return Errorf("{} value must be a string", Quote(name));
  // Copied before the erase, which destroys the value that `text` points to. When the member is
  // missing or is no text, the map stays unchanged.
  std::string value = *text;
  members.erase(found);
  return value;
}

Result<std::string> numberFromMap(Members& members, const std::string& name) {
  const std::string text = TRY(stringFromMap(members, name));
  return TRY(joseBase64UrlDecode(text), "invalid base64 URL encoding");
}

// The length has to be exact, leading zeros included. For P-256, 42 characters decode to 31 octets
// and are refused, even if the number itself would fit.
Result<std::string> parseECCoordinate(Members& members, const std::string& name, const Curve& curve) {
  std::string octets = TRY(numberFromMap(members, name));
  if (octets.size() != curve.octets) {
    return Errorf("invalid number of octets: got {}, should be {}", octets.size(), curve.octets);
  }
  return octets;
}

Result<std::string> parseRSAPublicExponentParam(Members& members) {
  std::string octets = TRY(numberFromMap(members, "e"));
  // When the octets are all zero, the search returns npos and the erase empties the text, so empty
  // means zero below. Stripping first also keeps leading zeros out of the limit: 00 00 01 00 01
  // passes as three octets, while 01 00 00 00 01 is refused as five.
  octets.erase(0, octets.find_first_not_of('\0'));
  if (octets.empty()) return Errorf("the exponent is zero");
  if (octets.size() > 4) return Errorf("the exponent has more than 32 bits");
  return octets;
}

Result<std::shared_ptr<PublicKey>> ecPublicKeyFromMap(Members members) {
  const std::string name = TRY(stringFromMap(members, "crv"), "JWK EC Public Key curve identifier");
  // Points into kCurves itself, not at a copy, as the key will keep a reference to the entry.
  const auto* curve = std::find_if(std::begin(kCurves), std::end(kCurves),
                                   [&](const Curve& candidate) { return candidate.name == name; });
  if (curve == std::end(kCurves)) {
    return Errorf("JWK EC Public Key curve identifier not supported: {}\n", Quote(name));
  }
  const std::string x = TRY(parseECCoordinate(members, "x", *curve), "JWK EC Public Key x-coordinate");
  const std::string y = TRY(parseECCoordinate(members, "y", *curve), "JWK EC Public Key y-coordinate");
  crypto::Key point = TRY(crypto::MakeKey(crypto::EcNumbers{name, x, y, ""}), "JWK EC Public Key");
  auto key = std::make_shared<ecPublicKey>(std::move(point), *curve);
  // A "kid" is optional, but one that is given has to equal the computed ID, which is known only
  // once the key exists. Taking it out here also keeps it from the extended members.
  if (members.contains("kid")) {
    const std::string id = TRY(stringFromMap(members, "kid"), "JWK EC Public Key ID");
    if (id != key->KeyID()) return Errorf("JWK EC Public Key ID does not match: {}", id);
  }
  // By now "kty", "crv", "x", "y" and "kid" are gone from the map, so just the other members are
  // stored.
  key->extended.Set(std::move(members));
  return key;
}

Result<std::shared_ptr<PublicKey>> rsaPublicKeyFromMap(Members members) {
  const std::string n = TRY(numberFromMap(members, "n"), "JWK RSA Public Key modulus");
  const std::string e = TRY(parseRSAPublicExponentParam(members), "JWK RSA Public Key exponent");
  crypto::Key numbers = TRY(crypto::MakeKey(crypto::RsaNumbers{.n = n, .e = e}), "JWK RSA Public Key");
  auto key = std::make_shared<rsaPublicKey>(std::move(numbers));
  if (members.contains("kid")) {
    const std::string id = TRY(stringFromMap(members, "kid"), "JWK RSA Public Key ID");
    if (id != key->KeyID()) return Errorf("JWK RSA Public Key ID does not match: {}", id);
  }
  // The mere presence of "d" is enough, whatever its type. A "kid" that does not match is reported
  // before this.
  if (members.contains("d")) return Errorf("JWK RSA Public Key cannot contain private exponent");
  key->extended.Set(std::move(members));
  return key;
}

}  // namespace

Result<std::shared_ptr<PublicKey>> UnmarshalPublicKeyJWK(std::string_view text) {
  auto members = json::Decode<Members>(text);
  if (!members) return Errorf("decoding JWK Public Key JSON data: {}\n", Wrap(members.error()));
  // Takes "kty" out of the map, so neither reader sees it and it does not become an extended
  // member.
  const std::string type = TRY(stringFromMap(*members, "kty"), "JWK Public Key type");
  if (type == "EC") return ecPublicKeyFromMap(std::move(*members));
  if (type == "RSA") return rsaPublicKeyFromMap(std::move(*members));
  return Errorf("JWK Public Key type not supported: {}\n", Quote(type));
}

Result<std::shared_ptr<PrivateKey>> GenerateECP256PrivateKey() {
  std::shared_ptr<EVP_PKEY> key(EVP_EC_gen("P-256"), EVP_PKEY_free);
  if (!key) return Errorf("error generating EC P-256 key: {}", Wrap(crypto::LastError()));
  // The entry has to be the one for the curve generated above, since signing takes its hash and
  // number width from it.
  return std::make_shared<ecPrivateKey>(std::move(key), kCurves[0]);
}

std::string joseBase64UrlEncode(std::string_view bytes) { return Base64(bytes, Base64Form::kUrlRaw); }

Result<std::string> joseBase64UrlDecode(std::string_view text) {
  std::string clean;
  std::copy_if(text.begin(), text.end(), std::back_inserter(clean),
               [](char c) { return c != '\n' && c != ' '; });
  // A group of four characters carries three octets; a single character left over holds 6 bits,
  // too few for an octet. Padding that came with the text is counted as well.
  if (clean.size() % 4 == 1) return Errorf("illegal base64url string");
  // The outer remainder turns 4 into 0 when the text is already complete: "_-8" gets one "=",
  // while "_-8=" gets none.
  clean.append((4 - clean.size() % 4) % 4, '=');
  return FromBase64(clean, Base64Form::kUrl);
}

}  // namespace keylon
