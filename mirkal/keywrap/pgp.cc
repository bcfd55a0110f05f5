/*
 * Wraps the key of a layer as an OpenPGP message and finds the private key that opens one. For
 * wrapping, chooseKeys matches the user IDs of a key ring against the wanted recipients, and one
 * message is made for all the keys it chose. For unwrapping, the private key rings are tried one
 * after the other until one opens the message. The remaining methods only look at an annotation or
 * at the parameters and need no key.
 */
#include "mirkal/keywrap/pgp.h"

#include <algorithm>
#include <set>

#include "base/openpgp/message.h"
#include "base/text.h"
#include "base/time.h"
#include "mirkal/keywrap/mailbox.h"

namespace mirkal::keywrap {

namespace {

using openpgp::Entity;
using openpgp::Recipient;

// The keys whose user IDs have the name or the address of a recipient, once for each match. Keys that are
// revoked or expired or cannot encrypt, and user IDs that are no mailbox or that their key doesn't vouch for,
// are as good as absent.
Result<std::vector<Recipient>> chooseKeys(const std::vector<Entity>& ring,
                                          const std::vector<Secret>& recipients) {
  std::vector<Recipient> chosen;
  std::set<std::string> missing;
  // As this is a set, a recipient given twice is reported once, and one match settles it.
  for (const Secret& recipient : recipients) missing.insert(recipient.Reveal());
  const int64_t now = Time::Now().Unix();
  for (const Entity& entity : ring) {
    for (const openpgp::UserId& user : entity.user_ids) {
      const Result<Mailbox> mailbox = ParseMailbox(user.text);
      if (!mailbox) continue;
      for (const Secret& recipient : recipients) {
        const std::string& wanted = recipient.Reveal();
        // It stays in `missing` as well, so an empty recipient makes the whole call fail.
        if (wanted.empty()) continue;  // it would be the name of everybody who has none
        if (wanted != mailbox->name && wanted != mailbox->address) continue;
        // Made anew for each match, because the result is moved into `chosen`.
        auto usable = openpgp::AsRecipient(entity, now);
        if (!usable || !usable->key || std::ranges::count(usable->user_ids, user.text) == 0) continue;
        chosen.push_back(std::move(*usable));
        missing.erase(wanted);
      }
    }
  }
  if (!missing.empty()) {
    return Errorf("PGP: No key found for the following recipients: {}",
                  Join(std::vector<std::string>(missing.begin(), missing.end()), ", "));
  }
  return chosen;
}

class gpgKeyWrapper : public KeyWrapper {
 public:
  std::string GetAnnotationID() const override { return "org.opencontainers.image.enc.keys.pgp"; }

  Result<std::string> WrapKeys(const Context&, const EncryptConfig& config,
                               const Secret& options) const override {
    const auto& keyrings = Values(config.Parameters, "gpg-pubkeyringfile");
    const auto& recipients = Values(config.Parameters, "gpg-recipients");
    if (keyrings.empty()) return std::string();
    // The ring is read before the recipients are looked at, so a broken one is an error even when
    // nobody is named. Rings after the first are not used.
    const auto ring = TRY(openpgp::ReadKeyRing(keyrings[0].Reveal()), "unable to create entity list");
    if (recipients.empty()) return std::string();
    return openpgp::Encrypt(TRY(chooseKeys(ring, recipients), "unable to create entity list"), options);
  }

  Result<Secret> UnwrapKey(const Context& ctx, const DecryptConfig& config,
                           std::string_view blob) const override {
    const auto& keyrings = Values(config.Parameters, "gpg-privatekeys");
    const auto& passwords = Values(config.Parameters, "gpg-privatekeys-passwords");
    if (keyrings.empty()) return Errorf("GPG: Missing private key parameter");
    for (size_t i = 0; i < keyrings.size(); ++i) {
      // A ring that can't be read ends the search with an error, while one that merely doesn't
      // open the blob lets the next have its turn.
      const auto ring = TRY(openpgp::ReadKeyRing(keyrings[i].Reveal()), "unable to parse private keys");
      // Passwords belong to rings by position. A ring past the end of their list gets an empty
      // Secret.
      if (auto options = openpgp::Decrypt(ctx, blob, ring, i < passwords.size() ? passwords[i] : Secret())) {
        return options;
      }
    }
    return Errorf("PGP: No suitable key found to unwrap key");
  }

  bool NoPossibleKeys(const Parameters& parameters) const override {
    return !parameters.contains("gpg-privatekeys");
  }
  std::vector<Secret> GetPrivateKeys(const Parameters& parameters) const override {
    return Values(parameters, "gpg-privatekeys");
  }

  Result<std::vector<uint64_t>> GetKeyIdsFromPacket(std::string_view annotation) const override {
    std::vector<uint64_t> ids;
    // The parts are messages from separate wrappings, and each may name several recipients. The
    // IDs are gathered in that order, and repeated ones stay.
    for (const std::string& part : Split(annotation, ",")) {
      const std::string packets = TRY(FromBase64(part), "could not decode base64 encoded PGP packet");
      const auto found = TRY(openpgp::RecipientIds(packets), "reading the next PGP packet failed");
      ids.insert(ids.end(), found.begin(), found.end());
    }
    return ids;
  }
  Result<std::vector<std::string>> GetRecipients(std::string_view annotation) const override {
    std::vector<std::string> recipients;
    // An ID of 255 becomes "0xff"; leading zeros are not written.
    for (const uint64_t id : TRY(GetKeyIdsFromPacket(annotation)))
      recipients.push_back(fmt::format("{:#x}", id));
    return recipients;
  }
};

}  // namespace

std::unique_ptr<KeyWrapper> NewGpgKeyWrapper() { return std::make_unique<gpgKeyWrapper>(); }

}  // namespace mirkal::keywrap
