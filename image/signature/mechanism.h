// OpenPGP for simple signing: messages are signed with the user's secret keys, and checked against the keys
// of the user or against a set of keys that nobody else sees.
//
// A key is named by its fingerprint: 40 upper-case hexadecimal digits. Many people sign with a subkey; then a
// signature has the subkey's fingerprint, while the key as a whole is known by that of its primary key. Both
// stand for the same owner (see AcceptedIdentity).
//
// A mechanism is used by one thread at a time.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "base/error.h"
#include "base/secret.h"

namespace signature {

class SigningMechanism {
 public:
  SigningMechanism(SigningMechanism&&) noexcept;
  SigningMechanism& operator=(SigningMechanism&&) noexcept;
  ~SigningMechanism();  // removes the keys that it was made with

  // The input as a signed message, not armoured. An unknown key is `key "…" not found`. With an empty
  // passphrase GnuPG asks the user when it needs one.
  Result<std::string> Sign(const Context& ctx, std::string_view input, const std::string& key_identity,
                           const Secret& passphrase);

  struct Verified {
    std::string contents;
    std::string key_identity;  // of the key or subkey that signed
  };
  // What a message with exactly one good signature says, and by whom. A bad one is an InvalidSignatureError.
  // Whether the signer is to be trusted is the caller's business.
  Result<Verified> Verify(const Context& ctx, std::string_view message);

  // The one of `accepted` that names the signer, by the fingerprint of its own key or of the primary key that
  // this is a subkey of; nothing when there is none.
  std::optional<std::string> AcceptedIdentity(const std::string& signer,
                                              const std::vector<std::string>& accepted);

 private:
  friend struct MechanismMaker;
  struct State;
  explicit SigningMechanism(std::unique_ptr<State> state);
  std::unique_ptr<State> state_;
};

// With the keys of the user.
Result<SigningMechanism> NewGPGSigningMechanism();

// With nothing but the public keys in these texts, and the fingerprints of those keys. Data without keys is
// no failure.
struct EphemeralMechanism {
  SigningMechanism mechanism;
  std::vector<std::string> key_identities;
};
Result<EphemeralMechanism> NewEphemeralGPGSigningMechanism(const std::vector<std::string>& key_blobs);

}  // namespace signature
