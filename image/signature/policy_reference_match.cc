// Each rule answers one question: does the reference that was signed speak of the image that is about to be
// used? Whatever does not parse has not been signed.
#include "image/signature/policy_types.h"

namespace signature {

namespace {

struct Names {
  reference::Named image, signed_name;
};

// The image's own name, and the one in the signature; absent when the image has none or the other is no name.
std::optional<Names> parseImageAndDockerReference(const UnparsedImage& image, std::string_view signed_text) {
  const auto name = image.Reference()->DockerReference();
  const auto signed_name = reference::ParseNormalizedNamed(signed_text);
  if (!name || !signed_name) return std::nullopt;
  return Names{*name, *signed_name};
}

std::optional<Names> parseDockerReferences(std::string_view configured, std::string_view signed_text) {
  const auto name = reference::ParseNormalizedNamed(configured);
  const auto signed_name = reference::ParseNormalizedNamed(signed_text);
  if (!name || !signed_name) return std::nullopt;
  return Names{*name, *signed_name};
}

bool sameReference(const Names& names) {
  return !reference::IsNameOnly(names.image) && !reference::IsNameOnly(names.signed_name) &&
         names.image.String() == names.signed_name.String();
}

bool sameRepository(const Names& names) { return names.image.Name() == names.signed_name.Name(); }

bool matchRepoDigestOrExactReferenceValues(const Names& names) {
  if (reference::IsNameOnly(names.signed_name)) return false;
  if (names.image.Tag()) return names.image.String() == names.signed_name.String();
  // The digest that the user asked for was checked when the manifest was read.
  return names.image.Digest() && sameRepository(names);
}

}  // namespace

bool prmMatchExact::matchesDockerReference(const UnparsedImage& image, std::string_view signed_text) const {
  const auto names = parseImageAndDockerReference(image, signed_text);
  return names && sameReference(*names);
}

bool prmMatchRepoDigestOrExact::matchesDockerReference(const UnparsedImage& image,
                                                       std::string_view signed_text) const {
  const auto names = parseImageAndDockerReference(image, signed_text);
  return names && matchRepoDigestOrExactReferenceValues(*names);
}

bool prmMatchRepository::matchesDockerReference(const UnparsedImage& image,
                                                std::string_view signed_text) const {
  const auto names = parseImageAndDockerReference(image, signed_text);
  return names && sameRepository(*names);
}

bool prmExactReference::matchesDockerReference(const UnparsedImage&, std::string_view signed_text) const {
  const auto names = parseDockerReferences(DockerReference, signed_text);
  return names && sameReference(*names);
}

bool prmExactRepository::matchesDockerReference(const UnparsedImage&, std::string_view signed_text) const {
  const auto names = parseDockerReferences(DockerRepository, signed_text);
  return names && sameRepository(*names);
}

bool prmRemapIdentity::matchesDockerReference(const UnparsedImage& image,
                                              std::string_view signed_text) const {
  auto names = parseImageAndDockerReference(image, signed_text);
  if (!names) return false;
  const auto remapped = remapReferencePrefix(names->image);
  return remapped && matchRepoDigestOrExactReferenceValues({*remapped, names->signed_name});
}

// However the registry is written, though a prefix with a port is only for names with one; and by whole
// components: the prefix "a.example/ns" is not one of "a.example/ns2/x", nor "a.example" one of
// "a.example:5000/x".
bool prmRemapIdentity::refMatchesPrefix(const reference::Named& name) const {
  if (Prefix.find(':') != Prefix.npos && name.Domain().find(':') == std::string::npos) return false;
  const std::string repository = reference::UsualSpelling(name.Name());
  const std::string prefix = reference::UsualSpelling(Prefix);
  return repository == prefix || repository.starts_with(prefix + "/");
}

Result<reference::Named> prmRemapIdentity::remapReferencePrefix(const reference::Named& name) const {
  if (!refMatchesPrefix(name)) return name;
  const std::string usual = reference::UsualSpelling(name.String());
  return reference::ParseNamed(SignedPrefix + usual.substr(reference::UsualSpelling(Prefix).size()));
}

}  // namespace signature
