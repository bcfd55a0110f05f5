// Something that signs manifests: an OpenPGP key, a sigstore key. Made by whoever runs the copy; its maker
// destroys it, which releases what it holds. Used by one thread at a time.
#pragma once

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

// Whether the name says which image it means: "reference … can’t be signed, it has neither a tag nor a
// digest".
Status checkSignable(const reference::Named& identity);

}  // namespace signature
