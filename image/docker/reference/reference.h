// Names of images in registries: an optional domain, a repository path, and a tag, a digest, both or neither.
// Users type short names ("alpine"); everything behind the command line works on normalised ones
// ("docker.io/library/alpine").
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/digest.h"
#include "base/error.h"

namespace reference {

// The default registry: the domain that a short name gets, the older name of the same registry that is
// rewritten to it, and the host that serves its API.
inline constexpr std::string_view kDefaultDomain = "docker.io";
inline constexpr std::string_view kLegacyDefaultDomain = "index.docker.io";
inline constexpr std::string_view kDefaultApiHost = "registry-1.docker.io";
inline constexpr std::string_view kOfficialPrefix = "library";

// A parsed name. It never changes after parsing.
class Named {
 public:
  const std::string& Domain() const { return domain_; }  // empty only for what Parse was given without one
  const std::string& Path() const { return path_; }
  std::string Name() const;    // domain, slash, path
  std::string String() const;  // with tag and digest
  const std::optional<std::string>& Tag() const { return tag_; }
  const std::optional<digest::Digest>& Digest() const { return digest_; }

  friend bool operator==(const Named&, const Named&) = default;

 private:
  friend class Builder;
  std::string domain_, path_;
  std::optional<std::string> tag_;
  std::optional<digest::Digest> digest_;
};

// The full grammar, with no normalisation.
Result<Named> Parse(std::string_view text);
// What a user typed: adds the default domain and "library/" where they are missing.
Result<Named> ParseNormalizedNamed(std::string_view text);
// Only text that is already in normalised form.
Result<Named> ParseNamed(std::string_view text);

Result<Named> WithTag(const Named& name, std::string_view tag);             // keeps a digest
Result<Named> WithDigest(const Named& name, const digest::Digest& digest);  // keeps a tag
bool IsNameOnly(const Named& name);                                         // neither tag nor digest
Named TagNameOnly(const Named& name);                                       // adds "latest" where IsNameOnly
Named TrimNamed(const Named& name);                                         // drops tag and digest
std::string FamiliarName(const Named& name);                                // short text for people
std::string FamiliarString(const Named& name);

// A name, or its beginning, with the registry in lower case and without the port that it has anyway: names of
// one image are the same text then, however they were written.
std::string UsualSpelling(std::string_view name);

// The source texts of two expressions of the grammar, for those who anchor them in expressions of their own.
const std::string& DomainPattern();
const std::string& NamePattern();

}  // namespace reference
