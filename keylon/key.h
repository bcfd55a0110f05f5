// Keys of legacy signed manifests, in the JSON web key form (RFC 7517): EC keys that sign and verify, RSA
// keys that only verify. A signed manifest carries the public key of each of its signers; nothing here says
// that a key can be trusted.
//
// Reading, verifying and signing may run in parallel. AddExtendedField and PEMBlock change the key, and a
// private key shares its extended members with the public key taken from it: do not call them while another
// thread uses either.
#pragma once

#include <openssl/types.h>

#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/io.h"
#include "base/json.h"

namespace keylon {

// What a PEM text would hold; the headers are the extended members that are texts.
struct PemBlock {
  std::string Type;
  std::map<std::string, std::string> Headers;
  std::string Bytes;  // DER
};

class PublicKey {
 public:
  virtual ~PublicKey() = default;

  virtual std::string KeyType() const = 0;  // "EC" or "RSA"
  // The fingerprint: twelve groups of four characters from A-Z and 2-7, with colons between them.
  virtual std::string KeyID() const = 0;
  virtual std::string String() const = 0;               // for people: "EC Public Key <ABCD:...>"
  virtual EVP_PKEY* CryptoPublicKey() const = 0;        // lives as long as this key
  virtual Result<std::string> MarshalJSON() const = 0;  // the JSON web key, members in name order

  // Success when `signature` is this key's over all of `data` under the algorithm, such as "ES256".
  virtual Status Verify(Reader& data, std::string_view algorithm, std::string_view signature) const = 0;

  // Members of the JSON form other than those that define the key.
  virtual void AddExtendedField(const std::string& name, const json::Value& value) = 0;
  virtual const json::Value* GetExtendedField(const std::string& name) const = 0;  // null when there is none

  // Also stores the key ID in the extended members: "kid" of a public key, "keyID" of a private one.
  virtual Result<PemBlock> PEMBlock() = 0;
};

struct SignedData {
  std::string signature;
  std::string algorithm;  // "ES256"
};

class PrivateKey : public PublicKey {
 public:
  virtual EVP_PKEY* CryptoPrivateKey() const = 0;
  virtual std::shared_ptr<const keylon::PublicKey> Public() const = 0;
  // Signs all of `data` with the algorithm that belongs to the key.
  virtual Result<SignedData> Sign(Reader& data) const = 0;
};

Result<std::shared_ptr<PublicKey>> UnmarshalPublicKeyJWK(std::string_view json);
Result<std::shared_ptr<PrivateKey>> GenerateECP256PrivateKey();

// Base64 of the URL-safe alphabet without padding. Decoding skips newlines and spaces, and lets padding pass.
std::string joseBase64UrlEncode(std::string_view bytes);
Result<std::string> joseBase64UrlDecode(std::string_view text);

}  // namespace keylon
