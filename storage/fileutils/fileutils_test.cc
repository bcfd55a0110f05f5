/*
 * Checks the pattern matcher with a table of patterns, paths and expected verdicts, then its
 * counts and its errors. Every row builds a new matcher, so no compiled expression carries over.
 */
#include "storage/fileutils/fileutils.h"

#include <gtest/gtest.h>

#include "base/path.h"
#include "base/text.h"

namespace storage::fileutils {
namespace {

TEST(PatternMatcher, Patterns) {
  const struct {
    std::vector<std::string> patterns;
    const char* path;
    bool excluded;
  } cases[] = {
      {{" ", ""}, "a", false},
      {{"*.txt"}, "a.txt", true},
      {{"*.txt"}, "a.txt/inner", true},
      {{"*.txt"}, "dir/a.txt", false},
      {{"**/*.txt"}, "a.txt", true},
      {{"**/*.txt"}, "x/y/a.txt", true},
      {{"a/**/b"}, "a/x/y/b", true},
      {{"a/**/b"}, "a/b", true},
      {{"a/**"}, "a/x", true},
      {{"dir"}, "dir/x/y", true},
      {{"dir"}, "dir2", false},
      {{"dir"}, "a/dir", false},
      {{"dir"}, "dir/caf\xe9\n", true},
      {{"caf\xe9"}, "caf\xe9", true},
      {{"a\\*b"}, "a*b", true},
      {{"a\\*b"}, "axb", false},
      {{"/abs"}, "abs", false},
      {{"./x/../y"}, "y", true},
      {{"[a-c]x"}, "bx", true},
      {{"a$?.b"}, "a$x.b", true},
      {{"*.txt", "!keep.txt"}, "keep.txt", false},
      {{"*.txt", " !/keep.txt"}, "keep.txt", false},
      {{"!keep.txt", "*.txt"}, "keep.txt", true},
  };
  for (const auto& c : cases) {
    // The results are dereferenced directly, so each row needs patterns that are valid and
    // compile.
    EXPECT_EQ(*PatternMatcher::New(c.patterns)->IsMatch(c.path), c.excluded)
        << Literal(c.patterns) << " on " << c.path;
  }
  // Both patterns match "keep.txt", so each count is 1 although the path ends up included.
  const auto both = *PatternMatcher::New({"*.txt", "!keep.txt"})->MatchesResult("keep.txt");
  EXPECT_TRUE(both.matches == 1 && both.excludes == 1);

  EXPECT_EQ(PatternMatcher::New({" ! "}).error().Message(), "illegal exclusion pattern: \"!\"");
  // An open bracket and a trailing backslash are rejected when the matcher is built.
  for (const char* bad : {"a[", "a\\"})
    EXPECT_TRUE(PatternMatcher::New({bad}).error().Is(path::ErrBadPattern)) << bad;
  // The parenthesis is legal in a shell pattern but not in the resulting expression, so the error
  // appears only at the first match.
  EXPECT_TRUE(PatternMatcher::New({"a("})->IsMatch("x").error().Is(path::ErrBadPattern));
}

}  // namespace
}  // namespace storage::fileutils
