// The grammar is one regular expression, composed from named pieces. Its separator may be empty, which makes
// a backtracking matcher take exponential time on hostile names; RE2 matches in linear time.
#include "image/docker/reference/reference.h"

#include <re2/re2.h>

#include <algorithm>

#include "base/text.h"

namespace reference {

namespace {

constexpr Sentinel kInvalidFormat{"invalid reference format"};
constexpr Sentinel kInvalidTag{"invalid tag format"};
constexpr Sentinel kInvalidDigest{"invalid digest format"};
constexpr Sentinel kUpperCase{"repository name must be lowercase"};
constexpr Sentinel kNoName{"repository name must have at least one component"};
constexpr Sentinel kTooLong{"repository name must not be more than 255 characters"};
constexpr Sentinel kNotCanonical{"repository name must be canonical"};

// Counts the domain, the slash and the path together, but not the tag or digest: "h/" and 253
// letters make 255 and pass, one letter more is refused.
constexpr size_t kMaxNameLength = 255;

// The groups made here and by repeated() do not capture, so the only numbered groups in a finished
// expression are those made with capture(). Parse relies on that when it takes groups by position.
std::string optional(const std::string& x) { return "(?:" + x + ")?"; }
std::string repeated(const std::string& x) { return "(?:" + x + ")+"; }
std::string capture(const std::string& x) { return "(" + x + ")"; }

// One character that may not be a dot or a hyphen, then up to 127 more: 128 in all.
constexpr char kTag[] = "[\\w][\\w.-]{0,127}";
// Checks the shape alone. Which algorithms exist, and how many digits each needs beyond the 32
// asked for here, is left to digest::Parse.
constexpr char kDigest[] = "[A-Za-z][A-Za-z0-9]*(?:[-_+.][A-Za-z][A-Za-z0-9]*)*[:][[:xdigit:]]{32,}";

std::string path() {
  const std::string alphanumeric = "[a-z0-9]+";
  // One dot, one or two underscores, or any number of hyphens. Kinds do not mix, as letters or
  // digits must follow each separator: "c---d" and "a__b" match, "a.-b" and "a___b" do not.
  const std::string separator = "(?:[._]|__|[-]*)";
  const std::string component = alphanumeric + optional(repeated(separator + alphanumeric));
  return component + optional(repeated("/" + component));
}

// Compiled on first use and never destroyed, so that it serves until the last thread has ended.
#define LAZY_PATTERN(name, source)                  \
  const RE2& name() {                               \
    static const RE2& pattern = *new RE2((source)); \
    return pattern;                                 \
  }
// The groups are name, tag and digest, in the order in which Parse receives them. There are no
// anchors because the callers use FullMatch, which also refuses a trailing newline.
LAZY_PATTERN(referencePattern,
             capture(NamePattern()) + optional(":" + capture(kTag)) + optional("@" + capture(kDigest)))
LAZY_PATTERN(namePattern, optional(capture(DomainPattern()) + "/") + capture(path()))
LAZY_PATTERN(tagPattern, kTag)
LAZY_PATTERN(digestPattern, kDigest)
LAZY_PATTERN(identifierPattern, "[a-f0-9]{64}")
#undef LAZY_PATTERN

// The domain and the rest of what a user typed. The first component is a domain only when it cannot be a
// repository's: with a dot or a port, or "localhost".
std::pair<std::string, std::string> splitDockerDomain(std::string_view text) {
  // Without a slash there is no domain to find, so "app:2" is all remainder, and its colon is not
  // mistaken for that of a port.
  const auto [first, rest, found] = Cut(text, "/");
  std::string domain(kDefaultDomain), remainder(text);
  if (found && (first.find_first_of(".:") != first.npos || first == "localhost")) {
    domain = first == kLegacyDefaultDomain ? kDefaultDomain : first;
    remainder = rest;
  }
  // Runs after the legacy domain has been rewritten, so "index.docker.io/app" also becomes
  // "docker.io" and "library/app". A tag or digest that is still attached does no harm, since
  // neither can contain a slash.
  if (domain == kDefaultDomain && remainder.find('/') == remainder.npos) {
    remainder = std::string(kOfficialPrefix) + "/" + remainder;
  }
  return {domain, remainder};
}

}  // namespace

// The one friend class of Named, through which the functions here fill its private fields. It
// checks nothing: callers pass parts that have matched the grammar or come from an existing Named.
class Builder {
 public:
  static Named Make(std::string domain, std::string path, std::optional<std::string> tag = {},
                    std::optional<digest::Digest> digest = {}) {
    Named named;
    named.domain_ = std::move(domain);
    named.path_ = std::move(path);
    named.tag_ = std::move(tag);
    named.digest_ = std::move(digest);
    return named;
  }

  // Undoes the defaults of ParseNormalizedNamed, leaving an empty domain; the result serves to
  // print text.
  static Named Familiar(const Named& name) {
    if (name.domain_ != kDefaultDomain) return name;
    std::string path = name.path_;
    const auto [first, rest, found] = Cut(name.path_, "/");
    // "library/" is dropped only before a single component. "library/a/b" must keep it, because
    // "a/b" would be read back as "docker.io/a/b", another repository.
    if (first == kOfficialPrefix && found && rest.find('/') == rest.npos) path = rest;
    return Make("", std::move(path), name.tag_, name.digest_);
  }
};

const std::string& DomainPattern() {
  static const std::string& pattern = *new std::string([] {
    // A component begins and ends with a letter or digit, with hyphens only between. Capitals are
    // allowed here, unlike in path().
    const std::string component = "(?:[a-zA-Z0-9]|[a-zA-Z0-9][a-zA-Z0-9-]*[a-zA-Z0-9])";
    return component + optional(repeated("\\." + component)) + optional(":[0-9]+");
  }());
  return pattern;
}

const std::string& NamePattern() {
  static const std::string& pattern = *new std::string(optional(DomainPattern() + "/") + path());
  return pattern;
}

std::string Named::Name() const { return domain_.empty() ? path_ : domain_ + "/" + path_; }

std::string Named::String() const {
  std::string text = Name();
  if (tag_) text += ":" + *tag_;
  if (digest_) text += "@" + digest_->String();
  return text;
}

// Matches the whole text first, then splits the name with a second expression, and last has the
// digest checked by its own parser. Nothing is added, so "app" keeps an empty domain.
Result<Named> Parse(std::string_view text) {
  std::string name, tag, encoded, domain, path;  // a group that takes no part is empty
  if (!RE2::FullMatch(text, referencePattern(), &name, &tag, &encoded)) {
    if (text.empty()) return kNoName;
    // Tried only after a failure, to give a better message: if the text matches once in lower
    // case, capitals were all that was wrong with it, as in "example.com/App".
    if (RE2::FullMatch(ToLower(text), referencePattern())) return kUpperCase;
    return kInvalidFormat;
  }
  if (name.size() > kMaxNameLength) return kTooLong;
  // The first component becomes the domain whenever a slash follows and it fits the domain's
  // grammar, even without a dot: "team/app/x" gives "team" and "app/x". splitDockerDomain is
  // stricter.
  if (!RE2::FullMatch(name, namePattern(), &domain, &path)) path = name;
  std::optional<digest::Digest> digest;
  if (!encoded.empty()) digest = TRY(digest::Parse(encoded));
  return Builder::Make(std::move(domain), std::move(path),
                       tag.empty() ? std::nullopt : std::optional(std::move(tag)), std::move(digest));
}

Result<Named> ParseNormalizedNamed(std::string_view text) {
  // Refuses exactly 64 lower-case hexadecimal digits and nothing more; 63 of them are an ordinary
  // repository name.
  if (RE2::FullMatch(text, identifierPattern())) {
    return Errorf("invalid repository name ({}), cannot specify 64-byte hexadecimal strings", text);
  }
  const auto [domain, remainder] = splitDockerDomain(text);
  // Cutting at the colon leaves the tag out of the check, so "app:Tag" is accepted. The domain was
  // split off before, so "Upper.example/a" passes too.
  const std::string_view repository = Cut(remainder, ":").before;
  if (ToLower(repository) != repository) {
    return Errorf("invalid reference format: repository name must be lowercase");
  }
  // Empty input arrives here as "docker.io/library/", and so fails as an invalid format, not with
  // the message for a missing name.
  return Parse(domain + "/" + remainder);
}

Result<Named> ParseNamed(std::string_view text) {
  Named named = TRY(ParseNormalizedNamed(text));
  // Normalises and compares: "app" comes back as "docker.io/library/app", which differs, so it is
  // refused.
  if (named.String() != text) return kNotCanonical;
  return named;
}

Result<Named> WithTag(const Named& name, std::string_view tag) {
  if (!RE2::FullMatch(tag, tagPattern())) return kInvalidTag;
  return Builder::Make(name.Domain(), name.Path(), std::string(tag), name.Digest());
}

Result<Named> WithDigest(const Named& name, const digest::Digest& digest) {
  // Matches the shape only, so a sha256 digest with 63 digits passes here, although digest::Parse
  // refuses it.
  if (!RE2::FullMatch(digest.String(), digestPattern())) return kInvalidDigest;
  return Builder::Make(name.Domain(), name.Path(), name.Tag(), digest);
}

bool IsNameOnly(const Named& name) { return !name.Tag() && !name.Digest(); }

Named TagNameOnly(const Named& name) {
  // A name with a digest but no tag is returned as it is, since the digest already picks the
  // image.
  return IsNameOnly(name) ? Builder::Make(name.Domain(), name.Path(), "latest") : name;
}

Named TrimNamed(const Named& name) { return Builder::Make(name.Domain(), name.Path()); }

std::string FamiliarName(const Named& name) { return Builder::Familiar(name).Name(); }

std::string FamiliarString(const Named& name) { return Builder::Familiar(name).String(); }

std::string UsualSpelling(std::string_view name) {
  // Without a slash the whole text counts as registry, as find() then returns a value larger than
  // the size.
  const size_t end = std::min(name.find('/'), name.size());
  std::string registry = ToLower(name.substr(0, end));
  constexpr std::string_view kDefaultPort = ":443";
  // The colon is part of what is compared, so "Host:443/App" becomes "host/App" while "host:8443"
  // keeps its port. The path keeps its case.
  if (registry.ends_with(kDefaultPort)) registry.resize(registry.size() - kDefaultPort.size());
  return registry.append(name.substr(end));
}

}  // namespace reference
