// Something that signs manifests: an OpenPGP key, a sigstore key. Made by whoever runs the copy; its maker
// destroys it, which releases what it holds. Used by one thread at a time.
//
// sigstore/signer.h makes signers that log in or record what they sign, sigstore/parameters.h those that a
// parameter file describes.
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
  // The name must have a tag or a digest.
  virtual Result<Signature> SignImageManifest(const Context& ctx, std::string_view manifest,
                                              const reference::Named& identity) = 0;
};

// Signs with the secret OpenPGP key of that fingerprint, found in the user's GnuPG home. An empty passphrase
// is none.
Result<std::unique_ptr<Signer>> NewSimpleSigner(const std::string& key_fingerprint, const Secret& passphrase);
// Signs with the key of an encrypted sigstore private-key file. Without a passphrase it fails.
Result<std::unique_ptr<Signer>> NewSigstoreSigner(const std::string& private_key_file,
                                                  const std::optional<Secret>& passphrase);

// Whether the name says which image it means: "reference … can’t be signed, it has neither a tag nor a
// digest".
Status checkSignable(const reference::Named& identity);

}  // namespace signature
