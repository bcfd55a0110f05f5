// Whether an image may be used, by the trust policy (policy.json). Nothing of an image is parsed, and no blob
// is read, before the policy has allowed it.
//
//   auto context = signature::NewPolicyContext(TRY(signature::DefaultPolicy(sys)));
//   TRY(context->IsRunningImageAllowed(ctx, image));
//   ...
//   Status torn_down = context->Destroy();
//
// A context is used by one thread at a time.
#pragma once

#include <memory>

#include "image/signature/policy.h"
#include "image/types/types.h"

namespace signature {

class PolicyContext {
 public:
  virtual ~PolicyContext() = default;
  // Success: the image may be used. Otherwise an error that says why not; a PolicyRequirementError when it
  // was refused rather than impossible to tell. Reads the manifest and those signatures that the policy asks
  // for.
  virtual Status IsRunningImageAllowed(const Context& ctx, UnparsedImage& image) = 0;
  // Ends it: every later call fails. Whoever made the context calls this on every way out and reports a
  // failure beside its own result.
  virtual Status Destroy() { return {}; }
};

std::unique_ptr<PolicyContext> NewPolicyContext(Policy policy);

}  // namespace signature
