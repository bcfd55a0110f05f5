/*
 * Accepts a sigstore payload once one of the given keys has signed it and the caller's rules agree
 * with its claims. The signature is checked over the raw bytes of the payload, before they are
 * parsed. A failure at any step ends the call, so claims are returned only after all steps have
 * passed.
 */
#include "image/signature/sigstore/verify.h"

#include "base/text.h"
#include "image/signature/common/errors.h"
#include "image/signature/sigstore/keys.h"

namespace signature::sigstore {

namespace {

Status verifyWithAny(const std::vector<crypto::Key>& keys, std::string_view payload,
                     std::string_view signature) {
  // The whole list is checked first, so an unsupported key fails the call even if another one
  // would fit.
  for (const crypto::Key& key : keys) {
    if (!IsSupported(key.get())) return Errorf("unsupported public key type");
  }
  std::vector<std::string> failures;
  for (const crypto::Key& key : keys) {
    const Status genuine = Verify(key.get(), signature, payload);
    if (genuine) return {};
    failures.push_back(genuine.error().Message());
  }
  return Refuse<InvalidSignatureError>("cryptographic signature verification failed: {}",
                                       Join(failures, ", "));
}

}  // namespace

Result<UntrustedPayload> VerifySigstorePayload(const std::vector<crypto::Key>& keys, std::string_view payload,
                                               std::string_view base64_signature,
                                               const SigstorePayloadRules& rules) {
  const auto signature = FromBase64(base64_signature);
  if (!signature) return Refuse<InvalidSignatureError>("base64 decoding: {}", signature.error());
  // Otherwise both loops would run zero times and blame the signature, with no reasons after the
  // colon.
  if (keys.empty()) {
    return Errorf("Need at least one public key to verify the sigstore payload, but got 0");
  }
  TRY(verifyWithAny(keys, payload, *signature));
  const UntrustedPayload claims = TRY(UntrustedPayload::Decode(kSigstorePayload, payload));
  TRY(rules.CheckManifestDigest(claims.DockerManifestDigest));
  TRY(rules.CheckDockerReference(claims.DockerReference));
  return claims;
}

}  // namespace signature::sigstore
