/*
 * Reads versions and constraints from text and decides which versions a constraint admits. A
 * constraint becomes a list of alternatives, each a list of conditions, and Check looks for one
 * alternative whose conditions all hold. The `given` count, set while parsing, travels with each
 * bound: holds needs it to tell 1.2, which covers a range, from 1.2.0, which has the same numbers.
 * Failures come back as an empty optional or an error, including numbers too large for 64 bits.
 */
#include "common/semver/semver.h"

#include <algorithm>

#include "base/regexp.h"
#include "base/text.h"

namespace semver {

namespace {

// Groups 1 to 3 are the numbers and group 4 the pre-release. The build part has no group, so it is
// checked for form and then dropped.
constexpr regexp::Regexp kVersion = regexp::Delayed(
    R"(^v?([0-9]+)(?:\.([0-9]+))?(?:\.([0-9]+))?(?:-([0-9A-Za-z-]+(?:\.[0-9A-Za-z-]+)*))?(?:\+[0-9A-Za-z-]+(?:\.[0-9A-Za-z-]+)*)?$)");
constexpr regexp::Regexp kWildcard =
    regexp::Delayed(R"(^v?(?:([0-9]+)\.)?(?:([0-9]+)\.)?[xX*](?:\.[xX*])*$)");

int compare(uint64_t a, uint64_t b) { return a < b ? -1 : a > b; }

// Numbers by their value, and before words.
int comparePart(const std::string& a, const std::string& b) {
  // Digits are compared as text, so their length has no limit: without leading zeros the longer
  // one is larger, and at equal length text order is number order. So 10 comes after 9, and 007
  // equals 7.
  const auto number = [](const std::string& text) {
    return text.find_first_not_of("0123456789") == text.npos;
  };
  if (number(a) != number(b)) return number(a) ? -1 : 1;
  if (number(a)) {
    const std::string_view x = std::string_view(a).substr(std::min(a.find_first_not_of('0'), a.size()));
    const std::string_view y = std::string_view(b).substr(std::min(b.find_first_not_of('0'), b.size()));
    if (x.size() != y.size()) return x.size() < y.size() ? -1 : 1;
    return x.compare(y);
  }
  return a.compare(b);
}

// Whether the first `count` numbers are the same.
bool sameStart(const Version& a, const Version& b, int count) {
  return std::equal(a.numbers, a.numbers + count, b.numbers);
}

}  // namespace

int Version::Compare(const Version& a, const Version& b) {
  for (int i = 0; i < 3; ++i) {
    if (const int order = compare(a.numbers[i], b.numbers[i])) return order;
  }
  // With one side empty, the flags 1 and 0 are compared, which puts the release after its
  // pre-release; with both empty the result is 0.
  if (a.prerelease.empty() || b.prerelease.empty())
    return compare(a.prerelease.empty(), b.prerelease.empty());
  for (size_t i = 0; i < a.prerelease.size() && i < b.prerelease.size(); ++i) {
    if (const int order = comparePart(a.prerelease[i], b.prerelease[i])) return order;
  }
  // All shared parts are equal here, so the shorter list comes first: rc before rc.1.
  return compare(a.prerelease.size(), b.prerelease.size());
}

std::optional<Version> Parse(std::string_view text) {
  const auto match = kVersion.FindStringSubmatch(text);
  if (!match) return {};
  Version version{.given = 0};
  // Stops at the first number left out; the rest stay 0. "1.2" gives 1, 2, 0 with `given` 2.
  for (size_t i = 0; i < 3 && !(*match)[i + 1].empty(); ++i) {
    const auto number = ParseInteger<uint64_t>((*match)[i + 1]);
    if (!number) return {};
    version.numbers[i] = *number;
    ++version.given;
  }
  if (!(*match)[4].empty()) version.prerelease = Split((*match)[4], ".");
  return version;
}

Result<Constraint> Constraint::Parse(std::string_view text) {
  Constraint constraint;
  for (const std::string& alternative : Split(text, "||")) {
    std::vector<Condition> conditions;
    std::string_view rest = TrimSpace(alternative);
    if (rest.empty()) return Errorf("improper constraint: {}", text);
    // parseCondition takes its condition off the front of `rest`. Each success removes a nonempty
    // word, so the loop ends. A comma must be followed by another condition.
    while (!rest.empty()) {
      auto condition = parseCondition(rest);
      if (!condition) return Errorf("improper constraint: {}", text);
      conditions.push_back(std::move(*condition));
      rest = TrimSpace(rest);
      if (!rest.starts_with(',')) continue;
      rest = TrimSpace(rest.substr(1));
      if (rest.empty()) return Errorf("improper constraint: {}", text);
    }
    constraint.alternatives_.push_back(std::move(conditions));
  }
  return constraint;
}

Result<Constraint::Condition> Constraint::parseCondition(std::string_view& text) {
  Condition condition;
  // Takes the whole run of operator characters, so "<>" is looked up as one operator and refused,
  // not read as "<".
  const size_t op_end = std::min(text.find_first_not_of("=!<>~^"), text.size());
  condition.op = text.substr(0, op_end);
  if (condition.op.empty()) condition.op = "=";
  if (condition.op == "=>") condition.op = ">=";
  if (condition.op == "=<") condition.op = "<=";
  if (condition.op == "~>") condition.op = "~";
  const std::vector<std::string> known = {"=", "!=", ">", "<", ">=", "<=", "~", "^"};
  if (std::find(known.begin(), known.end(), condition.op) == known.end()) return Errorf("unknown operator");
  text = TrimSpace(text.substr(op_end));

  const std::string_view word = text.substr(0, text.find_first_of(", \t"));
  text.remove_prefix(word.size());
  if (const auto version = semver::Parse(word)) {
    condition.version = *version;
    return condition;
  }
  // "1.x" fills one group and "*" none, so they get `given` 1 and 0, like versions with the last
  // numbers left out.
  const auto wildcard = kWildcard.FindStringSubmatch(word);
  if (!wildcard) return Errorf("no version");
  condition.version.given = 0;
  for (size_t i = 1; i < wildcard->size() && !(*wildcard)[i].empty(); ++i) {
    condition.version.numbers[i - 1] = TRY(ParseInteger<uint64_t>((*wildcard)[i]));
    ++condition.version.given;
  }
  return condition;
}

bool Constraint::holds(const Condition& condition, const Version& version) {
  const auto& [op, bound] = condition;
  const int order = Version::Compare(version, bound);
  // With `given` 0 this is true for every version, so "=*" matches any numbers and ">*" none.
  const bool inside = sameStart(version, bound, bound.given);  // one of those that the bound stands for
  if (op == "=") return bound.given == 3 ? order == 0 : inside;
  if (op == "!=") return bound.given == 3 ? order != 0 : !inside;
  // For >1.2 the bound is 1.2.0. Version 1.2.3 is above it but inside 1.2, so it is refused; 1.3.0
  // is the first release admitted.
  if (op == ">") return order > 0 && (bound.given == 3 || !inside);
  if (op == "<") return order < 0;
  if (op == ">=") return order >= 0;
  if (op == "<=") return order <= 0 || (bound.given < 3 && inside);
  // Not below the bound, and nothing changed that ~ (the minor number) or ^ (the first that is not 0) fixes.
  if (op == "~") return order >= 0 && sameStart(version, bound, std::min(bound.given, 2));
  // ^1.2.3 fixes one number, ^0.2 two and ^0.0.3 three. The loop stops at `given`, so ^0 fixes
  // just the major number; the min below covers `given` 0, where nothing is fixed.
  int fixed = 1;
  while (fixed < bound.given && bound.numbers[fixed - 1] == 0) ++fixed;
  return order >= 0 && sameStart(version, bound, std::min(fixed, bound.given));
}

bool Constraint::Check(const Version& version) const {
  return std::any_of(alternatives_.begin(), alternatives_.end(), [&](const auto& conditions) {
    // Asked per alternative: a pre-release named on one side of `||` does not admit pre-releases
    // on the other.
    const bool names_prerelease = std::any_of(conditions.begin(), conditions.end(), [](const Condition& c) {
      return !c.version.prerelease.empty();
    });
    return (version.prerelease.empty() || names_prerelease) &&
           std::all_of(conditions.begin(), conditions.end(),
                       [&](const Condition& c) { return holds(c, version); });
  });
}

}  // namespace semver
