// Simple signing: a payload (see payload.h) signed as an ordinary OpenPGP message. The whole message is the
// signature that registries and local layouts store.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/digest.h"
#include "base/json.h"
#include "base/time.h"
#include "image/signature/mechanism.h"

namespace signature {

// What a signature says, after it was checked.
struct VerifiedSignature {
  digest::Digest DockerManifestDigest;
  std::string DockerReference;
};

// Signs a manifest under this name. An empty passphrase is none; one with a line break is refused.
Result<std::string> SignDockerManifest(const Context& ctx, std::string_view manifest,
                                       const std::string& docker_reference, SigningMechanism& mechanism,
                                       const std::string& key_identity, const Secret& passphrase);

// GnuPG would take the part in front of a line break, and the user would wonder why it is wrong.
Status checkPassphrase(const Secret& passphrase);

// Checks that one of these keys has signed this manifest under this name. A signature that is wrong in any
// way is an InvalidSignatureError.
struct VerifiedBy {
  VerifiedSignature signature;
  std::string key_identity;  // the one of the list
};
Result<VerifiedBy> VerifyImageManifestSignatureUsingKeyIdentityList(
    const Context& ctx, std::string_view signature, std::string_view manifest,
    const std::string& expected_reference, SigningMechanism& mechanism,
    const std::vector<std::string>& expected_key_identities);

// What an unknown message claims, for people to look at. The names of the members are those of its JSON form.
struct UntrustedSignatureInformation {
  digest::Digest UntrustedDockerManifestDigest;
  std::string UntrustedDockerReference;
  std::optional<std::string> UntrustedCreatorID;
  std::optional<Time> UntrustedTimestamp;   // in the local zone
  std::string UntrustedShortKeyIdentifier;  // 16 upper-case hexadecimal digits
  static constexpr auto JsonFields() {
    using T = UntrustedSignatureInformation;
    return std::tuple(Field("UntrustedDockerManifestDigest", &T::UntrustedDockerManifestDigest),
                      Field("UntrustedDockerReference", &T::UntrustedDockerReference),
                      Field("UntrustedCreatorID", &T::UntrustedCreatorID),
                      Field("UntrustedTimestamp", &T::UntrustedTimestamp),
                      Field("UntrustedShortKeyIdentifier", &T::UntrustedShortKeyIdentifier));
  }
};
Result<UntrustedSignatureInformation> GetUntrustedSignatureInformationWithoutVerifying(
    std::string_view signature);

// What a caller demands of a signature, asked in this order; the payload is read after the first.
struct SignatureRules {
  std::function<Status(const std::string& key_identity)> ValidateKeyIdentity;
  std::function<Status(const digest::Digest&)> ValidateSignedDockerManifestDigest;
  std::function<Status(const std::string&)> ValidateSignedDockerReference;
};
Result<VerifiedSignature> verifyAndExtractSignature(const Context& ctx, SigningMechanism& mechanism,
                                                    std::string_view signature, const SignatureRules& rules);

}  // namespace signature
