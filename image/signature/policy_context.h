// Whether an image may be used, by the trust policy (policy.json). Nothing of an image is parsed, and no blob
// is read, before the policy has allowed it.
#pragma once

#include <memory>

#include "image/types/types.h"

namespace signature {

class PolicyContext {
 public:
  virtual ~PolicyContext() = default;
  // Success: the image may be used. Otherwise an error that says why not; a PolicyRequirementError when it
  // was refused rather than impossible to tell. Reads the manifest and those signatures that the policy asks
  // for.
  virtual Status IsRunningImageAllowed(const Context& ctx, UnparsedImage& image) = 0;
};

}  // namespace signature
