#include "image/signature/policy_types.h"

namespace signature {

Status prSigstoreSigned::isRunningImageAllowed(const Context&, UnparsedImage&) const {
  return Refuse<PolicyRequirementError>("sigstore signatures cannot be checked yet");
}

}  // namespace signature
