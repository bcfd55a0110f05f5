// Stands in for the makers of signers until they are there: a copy that asks for a signature fails at once.
#include "image/signature/signer.h"

namespace signature {

Result<std::unique_ptr<Signer>> NewSimpleSigner(const std::string&, const Secret&) {
  return Errorf("signing with OpenPGP keys is not supported in this build");
}

Result<std::unique_ptr<Signer>> NewSigstoreSigner(const std::string&, const std::optional<Secret>&) {
  return Errorf("signing with sigstore keys is not supported in this build");
}

}  // namespace signature
