/*
 * Refuses a name that is only a repository; either a tag or a digest is enough.
 */
#include "image/signature/common/signer.h"

namespace signature {

Status checkSignable(const reference::Named& identity) {
  if (!reference::IsNameOnly(identity)) return {};
  return Errorf("reference {} can’t be signed, it has neither a tag nor a digest", identity.String());
}

}  // namespace signature
