// Something that signs manifests: an OpenPGP key, a sigstore key. Made by whoever runs the copy; its maker
// destroys it.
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
  virtual Result<Signature> SignImageManifest(const Context& ctx, std::string_view manifest,
                                              const reference::Named& identity) = 0;
};

}  // namespace signature
