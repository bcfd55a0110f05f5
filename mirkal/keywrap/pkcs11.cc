/*
 * Wraps the key of a layer for public keys and for key files that point into a token, and unwraps
 * it with the token. WrapKeys gathers its recipients from two lists of parameters and makes one
 * blob for all of them; UnwrapKey gathers the key files and passes them on together. Both also
 * work out the module configuration, which WrapKeys takes from the decryption parameters nested in
 * its own configuration.
 */
#include "mirkal/keywrap/pkcs11.h"

#include "mirkal/keywrap/keys.h"
#include "mirkal/pkcs11/token.h"

namespace mirkal::keywrap {

namespace {

// Without a configuration no module may be loaded.
Result<pkcs11::Pkcs11Config> p11confFromParameters(const Parameters& parameters) {
  const auto& configs = Values(parameters, "pkcs11-config");
  return configs.empty() ? pkcs11::Pkcs11Config() : pkcs11::ParsePkcs11ConfigFile(configs[0].Reveal());
}

class pkcs11KeyWrapper : public KeyWrapper {
 public:
  std::string GetAnnotationID() const override { return "org.opencontainers.image.enc.keys.pkcs11"; }

  Result<std::string> WrapKeys(const Context& ctx, const EncryptConfig& config,
                               const Secret& options) const override {
    const auto modules = TRY(p11confFromParameters(config.DecryptConfig.Parameters));
    std::vector<AnyKey> keys;
    // The key files that UnwrapKey reads as private keys serve here as public ones, so whoever can
    // unwrap with such a file can also be a recipient by it.
    for (const char* list : {"pkcs11-pubkeys", "pkcs11-yamls"}) {
      for (const Secret& text : Values(config.Parameters, list)) {
        keys.push_back(TRY(ParsePublicKey(text.Reveal(), "PKCS11")));
      }
    }
    if (keys.empty()) return std::string();
    std::vector<pkcs11::PublicKey> recipients;
    // The recipients get pointers to elements of `keys`, so that vector must be complete before
    // this loop: if it grew later, its elements would move.
    for (const AnyKey& key : keys) {
      const auto* plain = std::get_if<crypto::Key>(&key);
      recipients.push_back({std::get_if<pkcs11::Pkcs11KeyFileObject>(&key), plain ? plain->get() : nullptr});
    }
    return TRY(pkcs11::EncryptMultiple(ctx, recipients, modules, options), "PKCS11 EncryptMulitple failed");
  }

  Result<Secret> UnwrapKey(const Context& ctx, const DecryptConfig& config,
                           std::string_view blob) const override {
    const auto& files = Values(config.Parameters, "pkcs11-yamls");
    if (files.empty()) return Errorf("No private keys found for PKCS11 decryption");
    const auto modules = TRY(p11confFromParameters(config.Parameters));
    std::vector<pkcs11::Pkcs11KeyFileObject> keys;
    for (const Secret& text : files) {
      AnyKey key = TRY(ParsePrivateKey(text.Reveal(), Secret(), "PKCS11"));
      // A key that isn't in a token is dropped without an error, but a text that can't be parsed
      // has already failed the call.
      if (auto* token = std::get_if<pkcs11::Pkcs11KeyFileObject>(&key)) keys.push_back(std::move(*token));
    }
    return TRY(pkcs11::Decrypt(ctx, keys, modules, blob),
               "PKCS11: No suitable private key found for decryption");
  }

  bool NoPossibleKeys(const Parameters& parameters) const override {
    return !parameters.contains("pkcs11-yamls");
  }
  std::vector<Secret> GetPrivateKeys(const Parameters& parameters) const override {
    return Values(parameters, "pkcs11-yamls");
  }
  // The blob isn't read for this, so the answer is the same whatever it holds.
  Result<std::vector<std::string>> GetRecipients(std::string_view) const override {
    return std::vector<std::string>{"[pkcs11]"};
  }
};

}  // namespace

std::unique_ptr<KeyWrapper> NewPkcs11KeyWrapper() { return std::make_unique<pkcs11KeyWrapper>(); }

}  // namespace mirkal::keywrap
