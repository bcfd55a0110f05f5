// Which paths of a tree an archive leaves out. Patterns are shell-like: "*" and "?" stay within one name,
// "**" crosses directories, and a pattern matches a path and everything below it. A leading "!" takes back in
// what earlier patterns excluded; the last one that matches decides.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace re2 {
class RE2;
}

namespace storage::fileutils {

class Pattern {
 public:
  Pattern(std::string cleaned, bool exclusion);
  Pattern(Pattern&&) noexcept;
  ~Pattern();
  // Whether it began with "!".
  bool Exclusion() const { return exclusion_; }
  // The cleaned text, without "!".
  const std::string& String() const { return cleaned_; }

 private:
  friend class PatternMatcher;
  Result<bool> match(const std::string& path) const;
  Status compile() const;

  std::string cleaned_;
  bool exclusion_;
  mutable std::unique_ptr<re2::RE2> regexp_;  // made when first needed
};

struct MatchResult {
  bool isMatched = false;  // the path is excluded
  unsigned matches = 0;    // how many plain patterns matched
  unsigned excludes = 0;   // and how many with "!"
};

// Used by one thread at a time.
class PatternMatcher {
 public:
  // Fails for the first bad pattern: "illegal exclusion pattern: \"!\"" or path::ErrBadPattern.
  static Result<PatternMatcher> New(const std::vector<std::string>& patterns);

  // `path` is relative to the top of the tree. Bytes that are not UTF-8 match as U+FFFD, one each.
  Result<MatchResult> MatchesResult(std::string_view path) const;
  Result<bool> IsMatch(std::string_view path) const;
  bool Exclusions() const { return exclusions_; }
  const std::vector<Pattern>& Patterns() const { return patterns_; }

 private:
  std::vector<Pattern> patterns_;
  bool exclusions_ = false;
};

}  // namespace storage::fileutils
