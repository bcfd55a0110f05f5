// Runs the GnuPG programs to get at the user's own keys.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "base/error.h"
#include "base/secret.h"

namespace mirkal::keywrap {

enum class GPGVersion { kUndetermined, k1, k2 };
// By which of "gpg2" and "gpg" runs.
GPGVersion GuessGPGVersion(const Context& ctx);

class GPGClient {
 public:
  // `version` is "v1", "v2" or anything else to find out ("unable to determine GPG version" without GnuPG).
  // An empty home is GnuPG's default.
  static Result<GPGClient> New(const Context& ctx, std::string_view version = "", std::string home = "");

  // All public keys, as a binary keyring.
  Result<std::string> ReadGPGPubRingFile(const Context& ctx) const;
  Result<Secret> GetGPGPrivateKey(const Context& ctx, uint64_t key_id, const Secret& passphrase) const;
  // What the program lists about a key.
  Result<std::string> GetKeyDetails(const Context& ctx, uint64_t key_id) const;
  Result<std::string> GetSecretKeyDetails(const Context& ctx, uint64_t key_id) const;
  // Key IDs among the recipients become the addresses that the program lists for them.
  std::vector<std::string> ResolveRecipients(const Context& ctx, std::vector<std::string> recipients) const;

 private:
  GPGClient(GPGVersion version, std::string home) : version_(version), home_(std::move(home)) {}
  Result<std::string> run(const Context& ctx, std::vector<std::string> arguments, int passphrase = -1) const;

  GPGVersion version_;
  std::string home_;
};

}  // namespace mirkal::keywrap
