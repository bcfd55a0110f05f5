// Something that signs manifests: an OpenPGP key, a sigstore key. Made by whoever runs the copy; its maker
// destroys it.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "image/types/types.h"

namespace signature {

class Signer {
 public:
  virtual ~Signer() = default;
  // A line for people, printed before signing: "Signing image using a sigstore signature".
  virtual std::string ProgressMessage() const = 0;
  virtual Result<Signature> SignImageManifest(const Context& ctx, std::string_view manifest,
                                              const reference::Named& identity) = 0;
};

// Signs with the secret OpenPGP key of that fingerprint, found in the user's GnuPG home. An empty passphrase
// is none.
Result<std::unique_ptr<Signer>> NewSimpleSigner(const std::string& key_fingerprint, const Secret& passphrase);
// Signs with the key of an encrypted sigstore private-key file. Without a passphrase it fails.
Result<std::unique_ptr<Signer>> NewSigstoreSigner(const std::string& private_key_file,
                                                  const std::optional<Secret>& passphrase);

}  // namespace signature
