// What a policy consists of, as policy.json has it: the five requirements and the six rules for the identity
// that a signature claims. An absent list or datum and an empty one are different: an empty list of keys is a
// policy that accepts nobody, an absent one means that the keys are elsewhere.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "image/signature/policy.h"

namespace signature {

// ---- Identities: does the reference in a signature speak of this image? ----

class PolicyReferenceMatch {
 public:
  virtual ~PolicyReferenceMatch() = default;
  // Whatever cannot be parsed does not match.
  virtual bool matchesDockerReference(const UnparsedImage& image,
                                      std::string_view signature_reference) const = 0;
};
using PolicyReferenceMatchPtr = std::shared_ptr<const PolicyReferenceMatch>;

// The same tag, or the same digest.
struct prmMatchExact : PolicyReferenceMatch {
  bool matchesDockerReference(const UnparsedImage& image,
                              std::string_view signature_reference) const override;
};
// The same tag, or any tag of the repository for an image that is named by its digest.
struct prmMatchRepoDigestOrExact : PolicyReferenceMatch {
  bool matchesDockerReference(const UnparsedImage& image,
                              std::string_view signature_reference) const override;
};
struct prmMatchRepository : PolicyReferenceMatch {
  bool matchesDockerReference(const UnparsedImage& image,
                              std::string_view signature_reference) const override;
};
// The image's own name does not count in these two.
struct prmExactReference : PolicyReferenceMatch {
  explicit prmExactReference(std::string reference) : DockerReference(std::move(reference)) {}
  bool matchesDockerReference(const UnparsedImage& image,
                              std::string_view signature_reference) const override;
  std::string DockerReference;
};
struct prmExactRepository : PolicyReferenceMatch {
  explicit prmExactRepository(std::string repository) : DockerRepository(std::move(repository)) {}
  bool matchesDockerReference(const UnparsedImage& image,
                              std::string_view signature_reference) const override;
  std::string DockerRepository;
};
// As prmMatchRepoDigestOrExact, after the prefix of the image's name was replaced: for mirrors.
struct prmRemapIdentity : PolicyReferenceMatch {
  prmRemapIdentity(std::string prefix, std::string signed_prefix)
      : Prefix(std::move(prefix)), SignedPrefix(std::move(signed_prefix)) {}
  bool matchesDockerReference(const UnparsedImage& image,
                              std::string_view signature_reference) const override;
  std::string Prefix, SignedPrefix;

 private:
  bool refMatchesPrefix(const reference::Named& name) const;
  Result<reference::Named> remapReferencePrefix(const reference::Named& name) const;
};

// ---- Requirements ----

struct prInsecureAcceptAnything : PolicyRequirement {
  Status isRunningImageAllowed(const Context& ctx, UnparsedImage& image) const override;
};

struct prReject : PolicyRequirement {
  Status isRunningImageAllowed(const Context& ctx, UnparsedImage& image) const override;
};

// Known to the format and never met.
struct prSignedBaseLayer : PolicyRequirement {
  Status isRunningImageAllowed(const Context& ctx, UnparsedImage& image) const override;
  PolicyReferenceMatchPtr BaseLayerIdentity;
};

// A simple signature by one of some OpenPGP keys.
struct prSignedBy : PolicyRequirement {
  Status isRunningImageAllowed(const Context& ctx, UnparsedImage& image) const override;

  std::string KeyType;
  std::string KeyPath;
  std::optional<std::vector<std::string>> KeyPaths;
  std::optional<json::Bytes> KeyData;
  PolicyReferenceMatchPtr SignedIdentity;

 private:
  Status isSignatureAuthorAccepted(const Context& ctx, UnparsedImage& image, std::string_view blob) const;
};

// Whom a certificate authority must have certified, after a login at which issuer.
struct prSigstoreSignedFulcio {
  std::string CAPath;
  std::optional<json::Bytes> CAData;
  std::string OIDCIssuer;
  std::string SubjectEmail;
};

struct sigstoreSignedTrustRoot;

// A sigstore signature, by one of some keys or with a certificate of an authority.
struct prSigstoreSigned : PolicyRequirement {
  Status isRunningImageAllowed(const Context& ctx, UnparsedImage& image) const override;

  std::string KeyPath;
  std::optional<std::vector<std::string>> KeyPaths;
  std::optional<json::Bytes> KeyData;
  std::optional<std::vector<json::Bytes>> KeyDatas;
  std::optional<prSigstoreSignedFulcio> Fulcio;
  std::string RekorPublicKeyPath;
  std::optional<std::vector<std::string>> RekorPublicKeyPaths;
  std::optional<json::Bytes> RekorPublicKeyData;
  std::optional<std::vector<json::Bytes>> RekorPublicKeyDatas;
  PolicyReferenceMatchPtr SignedIdentity;

 private:
  Status isSignatureAccepted(const Context& ctx, UnparsedImage& image, const Sigstore& signature) const;
  Result<sigstoreSignedTrustRoot> prepareTrustRoot() const;
};

// ---- What evaluating them shares ----

// Where a requirement has its keys; at most one of them is set.
struct bytesSources {
  std::string_view inconsistency;  // the message when more than one is
  const std::string& path;
  std::optional<std::vector<std::string>> paths = {};
  std::optional<json::Bytes> datum = {};
  std::optional<std::vector<json::Bytes>> data = {};
};
// The contents of each; absent when no source is set.
Result<std::optional<std::vector<std::string>>> loadBytesFromConfigSources(const bytesSources& sources);

// The answer after no signature was accepted: the only reason as it is, or all of them in one; `without`
// when there was no signature.
Error noneAccepted(const std::vector<Error>& reasons, const Error& without);

}  // namespace signature
