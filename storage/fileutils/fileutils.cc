/*
 * Translates shell-like patterns into regular expressions and applies them to paths in order.
 * PatternMatcher::New cleans and checks the patterns; each is compiled on its first match and then
 * kept. Patterns and paths both pass through asUtf8, so a byte that is not UTF-8 is replaced alike
 * on either side and can still match.
 */
#include "storage/fileutils/fileutils.h"

#include <re2/re2.h>

#include "base/log.h"
#include "base/path.h"
#include "base/text.h"

namespace storage::fileutils {

namespace {

// The expression engine matches no byte that is not UTF-8: a name in another encoding below an excluded
// directory would slip through.
std::string asUtf8(std::string_view text) {
  std::string result;
  while (!text.empty()) AppendRune(result, NextRune(text));
  return result;
}

}  // namespace

Pattern::Pattern(std::string cleaned, bool exclusion) : cleaned_(std::move(cleaned)), exclusion_(exclusion) {}
Pattern::Pattern(Pattern&&) noexcept = default;
Pattern::~Pattern() = default;

Status Pattern::compile() const {
  const std::string text = asUtf8(cleaned_);
  std::string expression = "^";
  for (size_t i = 0; i < text.size(); ++i) {
    switch (text[i]) {
      case '*':
        if (text[i + 1] != '*') {  // the end reads as NUL
          expression += "[^/]*";
          break;
        }
        ++i;
        // The slash after "**" is swallowed, as the group brings its own and may match nothing.
        if (text[i + 1] == '/') ++i;
        expression += i + 1 == text.size() ? ".*" : "(.*/)?";
        break;
      case '?':
        expression += "[^/]";
        break;
      case '.':
      case '$':
        expression += '\\';
        expression += text[i];
        break;
      case '\\':
        if (i + 1 == text.size()) return path::ErrBadPattern;
        expression += text[i];
        expression += text[++i];
        break;
      default:
        expression += text[i];
    }
  }
  // The optional tail makes a pattern for a directory cover what lies below it, while "dir" still
  // does not match "dir2".
  expression += "(/.*)?$";
  re2::RE2::Options options;
  options.set_log_errors(false);
  options.set_dot_nl(true);  // a name may hold a line end
  auto compiled = std::make_unique<re2::RE2>(expression, options);
  if (!compiled->ok()) return path::ErrBadPattern;
  regexp_ = std::move(compiled);
  return {};
}

Result<bool> Pattern::match(const std::string& path) const {
  if (!regexp_) TRY(compile());
  // A partial match is enough, since the expression is anchored at both ends.
  return re2::RE2::PartialMatch(path, *regexp_);
}

Result<PatternMatcher> PatternMatcher::New(const std::vector<std::string>& patterns) {
  PatternMatcher matcher;
  for (const std::string& text : patterns) {
    if (TrimSpace(text).empty()) continue;
    std::string cleaned = path::Clean(TrimSpace(text));
    const bool exclusion = cleaned.starts_with('!');
    if (exclusion) {
      if (cleaned == "!") return Errorf("illegal exclusion pattern: \"!\"");
      // Cleaned again without the "!": " !/keep.txt" ends up as "keep.txt". Plain patterns keep a
      // leading slash.
      cleaned = path::Clean(std::string_view(cleaned).substr(1));
      if (cleaned.starts_with('/')) cleaned.erase(0, 1);
      matcher.exclusions_ = true;
    }
    // Only the syntax matters here, so the match itself is ignored. "a[" fails at this point, but
    // "a(" passes and fails when it is first compiled.
    TRY(path::Match(cleaned, "."));
    matcher.patterns_.emplace_back(std::move(cleaned), exclusion);
  }
  return matcher;
}

Result<MatchResult> PatternMatcher::MatchesResult(std::string_view path) const {
  const std::string text = asUtf8(path);
  MatchResult result;
  for (const Pattern& pattern : patterns_) {
    if (!TRY(pattern.match(text))) continue;
    // Each match overwrites the verdict, so the order of the patterns counts.
    result.isMatched = !pattern.Exclusion();
    ++(pattern.Exclusion() ? result.excludes : result.matches);
  }
  if (result.matches > 0) LogDebug("Skipping excluded path: {}", path);
  return result;
}

Result<bool> PatternMatcher::IsMatch(std::string_view path) const {
  return !patterns_.empty() && TRY(MatchesResult(path)).isMatched;
}

}  // namespace storage::fileutils
