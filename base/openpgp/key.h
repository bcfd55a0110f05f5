// OpenPGP keys. A keyring is a row of entities: a primary key with its user IDs and subkeys, held together by
// signatures of the primary key. Anybody can hang a user ID or a subkey on a key that isn't theirs; what
// counts is what the primary key has signed.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/crypto.h"
#include "base/error.h"
#include "base/openpgp/packet.h"
#include "base/secret.h"

namespace openpgp {

// One key of a key packet. A version or an algorithm that isn't known is no error: such a key stands in its
// place and can do nothing.
class Key {
 public:
  static Result<Key> Read(const Packet& packet);

  uint64_t Id() const { return id_; }
  uint32_t Created() const { return created_; }
  bool IsSecret() const { return !secret_body_.empty(); }
  bool CanEncrypt() const;  // by its algorithm

  // `session_key` (a cipher's number and its key) for the owner of this key, as the body of a packet; and the
  // reverse, with the secret half and what stands behind the algorithm's number in the body.
  Result<std::string> EncryptSessionKey(std::string_view session_key) const;
  Result<Secret> DecryptSessionKey(std::string_view values, const Secret& passphrase) const;

  // What signatures of and about this key cover of it.
  std::string SignedForm() const;
  // Whether this key made a signature, given by its numbers, over data with this hash.
  bool Verify(uint8_t hash, std::string_view data, std::string_view signature) const;

 private:
  Result<std::vector<Secret>> secretNumbers(const Secret& passphrase) const;
  Result<std::string> sharedKey(EVP_PKEY* own, EVP_PKEY* peer) const;  // ECDH

  uint8_t algorithm_ = 0;  // 0: not known
  uint32_t created_ = 0;
  std::vector<std::string> numbers_;  // the public ones, in the packet's order
  std::string curve_;                 // by its object identifier
  std::string derivation_;            // ECDH: the hash and the cipher that make a key of the shared secret
  std::string body_;                  // the public part of the packet
  std::string secret_body_;           // and what follows it
  std::string fingerprint_;
  uint64_t id_ = 0;
};

// What a signature of a key about itself, its user IDs or its subkeys says.
struct Signature {
  uint8_t type = 0;
  uint8_t hash = 0;
  std::string hashed;   // what it covers of itself
  std::string numbers;  // the signature proper
  uint64_t issuer = 0;  // 0 when it doesn't say
  uint32_t created = 0;
  uint32_t lifetime = 0;      // in seconds; 0: it never expires
  uint32_t key_lifetime = 0;  // the same of the key it is about
  std::optional<uint8_t> key_flags;
  bool primary_user_id = false;
  std::string ciphers, hashes;  // preferred, by their numbers

  // Nothing for versions other than 4, and where something critical isn't understood.
  static std::optional<Signature> Read(std::string_view packet_body);
};

struct UserId {
  std::string text;
  std::vector<Signature> signatures;
};
struct Subkey {
  openpgp::Key key;
  std::vector<Signature> signatures;
};
struct Entity {
  openpgp::Key key;
  std::vector<Signature> signatures;
  std::vector<UserId> user_ids;
  std::vector<Subkey> subkeys;
};

// A binary keyring, public or secret. Text, armour and messages are errors; no data is an empty keyring.
Result<std::vector<Entity>> ReadKeyRing(std::string_view data);

// An entity that messages can be encrypted for.
struct Recipient {
  std::vector<std::string> user_ids;  // those that the key has signed and not revoked
  const openpgp::Key* key = nullptr;  // the newest usable key for encryption; null when there is none
  std::string ciphers, hashes;        // preferred
};
// Nothing when the key is revoked or expired at this moment (in seconds since 1970), or has signed no user
// ID. Points into the entity.
std::optional<Recipient> AsRecipient(const Entity& entity, int64_t now);

}  // namespace openpgp
