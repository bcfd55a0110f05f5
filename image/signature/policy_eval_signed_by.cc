// Simple signatures against the OpenPGP keys of a policy. Each signature is checked with a keyring of its own
// that holds exactly those keys.
#include <algorithm>

#include "base/text.h"
#include "image/manifest/manifest.h"
#include "image/signature/policy_types.h"
#include "image/signature/simple_signing.h"

namespace signature {

// One accepted signature is enough, and the rest are then left unchecked. Signatures of other
// kinds are passed over without a reason being recorded.
Status prSignedBy::isRunningImageAllowed(const Context& ctx, UnparsedImage& image) const {
  std::vector<std::string> blobs;
  for (const ::Signature& signature : TRY(image.UntrustedSignatures(ctx))) {
    if (const auto* simple = std::get_if<SimpleSigning>(&signature))
      blobs.push_back(simple->untrusted_signature);
  }
  // GnuPG takes its time, and an image can have a signature for each of a hundred names.
  std::ranges::stable_partition(blobs, [&](const std::string& blob) {
    // The claim is unverified and only sets the order: blobs that name this image come first, and
    // every other one is still tried after them. If only the third of A, B, C matches, the order
    // becomes C, A, B. A blob that cannot be parsed goes to the back.
    const auto claim = GetUntrustedSignatureInformationWithoutVerifying(blob);
    return claim && SignedIdentity->matchesDockerReference(image, claim->UntrustedDockerReference);
  });
  std::vector<Error> reasons;
  for (const std::string& blob : blobs) {
    const Status accepted = isSignatureAuthorAccepted(ctx, image, blob);
    if (accepted) return {};
    // When this fails, its error is returned at once in place of the refusals collected so far.
    TRY(ctx.Check());  // which is no refusal
    reasons.push_back(accepted.error());
  }
  return noneAccepted(reasons,
                      Refuse<PolicyRequirementError>("A signature was required, but no signature exists"));
}

Status prSignedBy::isSignatureAuthorAccepted(const Context& ctx, UnparsedImage& image,
                                             std::string_view blob) const {
  if (KeyType != "GPGKeys") return Errorf("Unimplemented \"keyType\" value {}", Quote(KeyType));
  const bytesSources sources{
      .inconsistency =
          "Internal inconsistency: not exactly one of \"keyPath\", \"keyPaths\" and \"keyData\" specified",
      .path = KeyPath,
      .paths = KeyPaths,
      .datum = KeyData};
  const auto keys = TRY(loadBytesFromConfigSources(sources));
  if (!keys) return Error(std::string(sources.inconsistency));
  EphemeralMechanism trusted = TRY(NewEphemeralGPGSigningMechanism(*keys));
  // With no imported key there is no identity that a signer could match, so this stops before the
  // blob is looked at.
  if (trusted.key_identities.empty()) return Refuse<PolicyRequirementError>("No public keys imported");

  // The callbacks tie the signature to the policy's keys, to this image's manifest and to its
  // name. They capture local variables by reference, so they may only run during this call.
  TRY(verifyAndExtractSignature(
      ctx, trusted.mechanism, blob,
      {.ValidateKeyIdentity = [&](const std::string& signer) -> Status {
         if (trusted.mechanism.AcceptedIdentity(signer, trusted.key_identities)) return {};
         return Refuse<PolicyRequirementError>("Signature by key {} is not accepted", signer);
       },
       .ValidateSignedDockerManifestDigest = [&](const digest::Digest& digest) -> Status {
         // TRY returns from the callback here, so a manifest that cannot be read gives its own
         // error and not a digest mismatch.
         if (TRY(manifest::MatchesDigest(TRY(image.Manifest(ctx)).Manifest, digest))) return {};
         return Refuse<PolicyRequirementError>("Signature for digest {} does not match", digest);
       },
       .ValidateSignedDockerReference = [&](const std::string& reference) -> Status {
         if (SignedIdentity->matchesDockerReference(image, reference)) return {};
         return Refuse<PolicyRequirementError>("Signature for identity {} is not accepted", Quote(reference));
       }}));
  return {};
}

}  // namespace signature
