/*
 * Turns text that starts with "//" into references of the "docker" transport, prints them back,
 * and derives the names under which policies are looked up. ParseReference sorts the text into the
 * ordinary or the unknown-digest form, and both forms pass through newReference, which enforces
 * the rules for tags and digests. The policy methods and tagOrDigest rely on those rules having
 * been checked there.
 */
#include "image/docker/docker_transport.h"

#include "base/text.h"
#include "image/docker/docker.h"
#include "image/docker/policyconfiguration/policyconfiguration.h"

namespace docker {

namespace {

// The parser strips it and the printer appends it, so a printed unknown-digest reference parses
// back to the same form.
constexpr std::string_view kUnknownDigest = "@@unknown-digest@@";

class dockerTransport : public ImageTransport {
 public:
  std::string Name() const override { return "docker"; }
  Result<ImageReferencePtr> ParseReference(std::string_view text) const override {
    if (!text.starts_with("//")) return Errorf("docker: image reference {} does not start with //", text);
    text.remove_prefix(2);
    // TagNameOnly gives a bare name the tag "latest", so "//busybox" becomes
    // docker.io/library/busybox:latest and passes the name-only check in newReference.
    if (!text.ends_with(kUnknownDigest))
      return NewReference(reference::TagNameOnly(TRY(reference::ParseNormalizedNamed(text))));
    text.remove_suffix(kUnknownDigest.size());
    const reference::Named name = TRY(reference::ParseNormalizedNamed(text));
    // No default tag is added on this path, as the result must stay a bare name. For
    // "//busybox:1@@unknown-digest@@" the error shows the normalised name with the suffix put
    // back.
    if (!reference::IsNameOnly(name)) {
      return Errorf(
          "docker: image reference {} has unknown digest set but it contains either a tag or digest",
          Quote(name.String() + std::string(kUnknownDigest)));
    }
    return NewReferenceUnknownDigest(name);
  }
  Status ValidatePolicyConfigurationScope(std::string_view) const override { return {}; }
};

}  // namespace

const ImageTransport& Transport() {
  static const dockerTransport transport;
  return transport;
}

Result<dockerReferencePtr> newReference(const reference::Named& ref, bool unknown_digest) {
  const std::string familiar = reference::FamiliarString(ref);
  const bool name_only = reference::IsNameOnly(ref);
  if (name_only && !unknown_digest) {
    return Errorf("Docker reference {} is not for an unknown digest case; tag or digest is needed", familiar);
  }
  if (!name_only && unknown_digest) {
    return Errorf("Docker reference {} is for an unknown digest case but reference has a tag or digest",
                  familiar);
  }
  // A name with both, like "busybox:1@sha256:...", is not name-only and so passes the two checks
  // above.
  if (ref.Tag() && ref.Digest())
    return Errorf("Docker references with both a tag and digest are currently not supported");
  return std::make_shared<const dockerReference>(ref, unknown_digest);
}

Result<ImageReferencePtr> NewReference(const reference::Named& name) {
  return TRY(newReference(name, false));
}
Result<ImageReferencePtr> NewReferenceUnknownDigest(const reference::Named& name) {
  return TRY(newReference(name, true));
}

const ImageTransport& dockerReference::Transport() const { return docker::Transport(); }

std::string dockerReference::StringWithinTransport() const {
  return "//" + reference::FamiliarString(ref_) + std::string(unknown_digest_ ? kUnknownDigest : "");
}

std::string dockerReference::PolicyConfigurationIdentity() const {
  if (unknown_digest_) return ref_.Name();
  const auto identity = policyconfiguration::DockerReferenceIdentity(ref_);
  // newReference lets only names with a tag or a digest get here, so a failure is a broken
  // invariant and not bad input.
  if (!identity || identity->empty()) {
    Panic(fmt::format("Internal inconsistency: policyconfiguration.DockerReferenceIdentity returned {}, {}",
                      Quote(identity.value_or("")), identity ? "<nil>" : identity.error().Message()));
  }
  return *identity;
}

std::vector<std::string> dockerReference::PolicyConfigurationNamespaces() const {
  auto namespaces = policyconfiguration::DockerReferenceNamespaces(ref_);
  // For this form the repository name is already the identity, so it is not repeated as a scope:
  // "a.b/x" keeps "a.b" and "*.b".
  if (unknown_digest_ && !namespaces.empty() && namespaces[0] == ref_.Name())
    namespaces.erase(namespaces.begin());
  return namespaces;
}

Result<std::string> dockerReference::tagOrDigest() const {
  if (ref_.Digest()) return ref_.Digest()->String();
  if (ref_.Tag()) return *ref_.Tag();
  if (unknown_digest_) {
    return Errorf("Docker reference {} is for an unknown digest case, has neither a digest nor a tag",
                  Quote(reference::FamiliarString(ref_)));
  }
  // The constructor of dockerReference checks nothing itself, so an object made without
  // newReference could end here.
  return Errorf("Internal inconsistency: Reference {} unexpectedly has neither a digest nor a tag",
                reference::FamiliarString(ref_));
}

}  // namespace docker
