/*
 * Signs manifests as OpenPGP messages and checks such messages against what a caller expects.
 * Signing packs the manifest's digest and the name into a payload and hands its encoding to the
 * mechanism. Verification gives a set of rules, closures over the expected values, to a general
 * routine that checks the message first, then the signer, and only then parses the signed text. A
 * separate reader extracts the same claims without checking the signature.
 */
#include "image/signature/simple_signing.h"

#include "base/openpgp/message.h"
#include "base/text.h"
#include "image/docker/reference/reference.h"
#include "image/manifest/manifest.h"
#include "image/signature/common/errors.h"
#include "image/signature/common/payload.h"

namespace signature {

namespace {
// What a date can be written for.
constexpr int64_t kFirstYear = -62167219200, kYear10000 = 253402300800;
}  // namespace

Status checkPassphrase(const Secret& passphrase) {
  if (passphrase.Reveal().find('\n') == std::string::npos) return {};
  return Errorf("invalid passphrase: must not contain a line break");
}

Result<std::string> SignDockerManifest(const Context& ctx, std::string_view manifest,
                                       const std::string& docker_reference, SigningMechanism& mechanism,
                                       const std::string& key_identity, const Secret& passphrase) {
  const digest::Digest digest = TRY(manifest::Digest(manifest));
  // Manifest and passphrase are both examined before the mechanism is called, so a bad one is
  // reported without a signing attempt.
  TRY(checkPassphrase(passphrase));
  const auto payload = UntrustedPayload::New(kSimpleSigningPayload, digest, docker_reference);
  return mechanism.Sign(ctx, TRY(payload.Encode(kSimpleSigningPayload)), key_identity, passphrase);
}

Result<VerifiedSignature> verifyAndExtractSignature(const Context& ctx, SigningMechanism& mechanism,
                                                    std::string_view signature, const SignatureRules& rules) {
  const SigningMechanism::Verified message = TRY(mechanism.Verify(ctx, signature));
  TRY(rules.ValidateKeyIdentity(message.key_identity));
  // The payload is parsed from the contents the mechanism returned, not from the raw input, and
  // only after the signer was accepted.
  const auto payload = TRY(UntrustedPayload::Decode(kSimpleSigningPayload, message.contents));
  TRY(rules.ValidateSignedDockerManifestDigest(payload.DockerManifestDigest));
  TRY(rules.ValidateSignedDockerReference(payload.DockerReference));
  return VerifiedSignature{payload.DockerManifestDigest, payload.DockerReference};
}

Result<VerifiedBy> VerifyImageManifestSignatureUsingKeyIdentityList(
    const Context& ctx, std::string_view signature, std::string_view manifest,
    const std::string& expected_reference, SigningMechanism& mechanism,
    const std::vector<std::string>& expected_key_identities) {
  const reference::Named expected = TRY(reference::ParseNormalizedNamed(expected_reference));
  VerifiedBy verified;
  const SignatureRules rules{
      .ValidateKeyIdentity = [&](const std::string& signer) -> Status {
        // The signer may be reported by a subkey while the list names the primary key, so the
        // mechanism does the matching, not a plain string comparison.
        const auto identity = mechanism.AcceptedIdentity(signer, expected_key_identities);
        if (!identity) {
          return Refuse<InvalidSignatureError>("Signature by {} does not match expected fingerprints {}",
                                               signer, Plain(expected_key_identities));
        }
        // Callers get the entry of their own list, which they can compare with what they passed
        // in.
        verified.key_identity = *identity;
        return {};
      },
      .ValidateSignedDockerManifestDigest = [&](const digest::Digest& digest) -> Status {
        // An error while computing the digest leaves through TRY as it is; only a real mismatch
        // becomes an InvalidSignatureError.
        if (TRY(manifest::MatchesDigest(manifest, digest))) return {};
        return Refuse<InvalidSignatureError>("Signature for docker digest {} does not match",
                                             Quote(digest.String()));
      },
      .ValidateSignedDockerReference = [&](const std::string& text) -> Status {
        const auto name = reference::ParseNormalizedNamed(text);
        if (!name) {
          return Refuse<InvalidSignatureError>("Invalid docker reference {} in signature", Quote(text));
        }
        // Both sides are normalized before the comparison, so a signed "busybox:1" fits an
        // expected "docker.io/library/busybox:1".
        if (name->String() == expected.String()) return {};
        return Refuse<InvalidSignatureError>("Docker reference {} does not match {}", Quote(text),
                                             Quote(expected_reference));
      }};
  // The rules write to and read from locals of this function by reference, so they must not
  // outlive the call.
  verified.signature = TRY(verifyAndExtractSignature(ctx, mechanism, signature, rules));
  return verified;
}

Result<UntrustedSignatureInformation> GetUntrustedSignatureInformationWithoutVerifying(
    std::string_view signature) {
  const openpgp::UnverifiedMessage message = TRY(openpgp::ReadUnverified(signature));
  // A message that merely stores a text can be read, too, but names no signer.
  if (!message.signer) return Errorf("The input is not a signature");
  const auto payload = TRY(UntrustedPayload::Decode(kSimpleSigningPayload, message.contents));
  UntrustedSignatureInformation information{
      .UntrustedDockerManifestDigest = payload.DockerManifestDigest,
      .UntrustedDockerReference = payload.DockerReference,
      .UntrustedCreatorID = payload.CreatorID,
      .UntrustedShortKeyIdentifier = fmt::format("{:016X}", *message.signer)};
  // Checked before the conversion to a Time. The upper bound is exclusive: 253402300799, the last
  // second of 9999, passes and 253402300800 is refused.
  if (payload.Timestamp && (*payload.Timestamp < kFirstYear || *payload.Timestamp >= kYear10000)) {
    return Refuse<InvalidSignatureError>("the timestamp {} is outside of the years 0 to 9999",
                                         *payload.Timestamp);
  }
  if (payload.Timestamp) information.UntrustedTimestamp = Time::FromUnix(*payload.Timestamp).Local();
  return information;
}

}  // namespace signature
