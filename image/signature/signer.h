// The signers that need nothing but a key.
//
// sigstore/signer.h makes signers that log in or record what they sign, sigstore/parameters.h those that a
// parameter file describes.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "image/signature/common/signer.h"

namespace signature {

// Signs with the secret OpenPGP key of that fingerprint, found in the user's GnuPG home. An empty passphrase
// is none.
Result<std::unique_ptr<Signer>> NewSimpleSigner(const std::string& key_fingerprint, const Secret& passphrase);
// Signs with the key of an encrypted sigstore private-key file. Without a passphrase it fails.
Result<std::unique_ptr<Signer>> NewSigstoreSigner(const std::string& private_key_file,
                                                  const std::optional<Secret>& passphrase);

}  // namespace signature
