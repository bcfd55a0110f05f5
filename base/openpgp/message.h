// OpenPGP messages: data encrypted for keys or under a passphrase, and data with signatures.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "base/error.h"
#include "base/openpgp/key.h"
#include "base/secret.h"

namespace openpgp {

// `data` for all of the recipients, unsigned, uncompressed and protected against changes. Fails when there is
// no cipher that all of them prefer.
Result<std::string> Encrypt(const std::vector<Recipient>& recipients, const Secret& data);

// What the message holds, opened with a secret key of the keyring, or with the passphrase itself. The
// passphrase also opens the secret keys; it is empty when there is none. Messages without protection against
// changes are refused. The context is asked between two tries.
Result<Secret> Decrypt(const Context& ctx, std::string_view message, const std::vector<Entity>& keys,
                       const Secret& passphrase);

// The keys that a message is encrypted for, as far as it names them.
Result<std::vector<uint64_t>> RecipientIds(std::string_view message);

// The data of a message that isn't encrypted, and the key that it says it was signed with. Nothing is
// verified.
struct UnverifiedMessage {
  std::string contents;
  std::optional<uint64_t> signer;  // absent: the message isn't signed
};
Result<UnverifiedMessage> ReadUnverified(std::string_view message);

}  // namespace openpgp
