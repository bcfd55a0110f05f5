#include "base/path.h"

#include <gtest/gtest.h>

namespace {

TEST(Path, Text) {
  const struct {
    std::string got, want;
  } cases[] = {
      {path::Clean(""), "."},
      {path::Clean("/../a//b/./c/../"), "/a/b"},
      {path::Clean("a/../../b/"), "../b"},
      {path::Join("a", "", "/b/", "../c"), "a/c"},
      {path::Join("", ""), ""},
      {path::Base("/a/b//"), "b"},
      {path::Base("//"), "/"},
      {path::Base(""), "."},
      {path::Dir("/a/b"), "/a"},
      {path::Dir("a"), "."},
      {path::Dir("/a"), "/"},
      {path::Dir("a/b/"), "a/b"},
      {*path::Relative("/a/b", "/a/c/d"), "../c/d"},
      {*path::Relative("a", "a/"), "."},
  };
  for (const auto& c : cases) EXPECT_EQ(c.got, c.want);
  EXPECT_FALSE(path::Relative("../a", "b"));
  EXPECT_TRUE(path::IsBelow("/s/a/b", "/s/a") && path::IsBelow("/s/a", "/s/a") && path::IsBelow("/s", "/"));
  EXPECT_FALSE(path::IsBelow("/s/ab", "/s/a"));

  const struct {
    const char *pattern, *name;
    int want;  // -1: malformed
  } matches[] = {{"*.txt", "a.txt", 1}, {"*.txt", "d/a.txt", 0}, {"a*b*c", "axbxbc", 1},
                 {"[a-c]?", "bz", 1},   {"[^a-c]", "b", 0},      {"\\*", "*", 1},
                 {"\\*", "a", 0},       {"é?", "éü", 1},         {"x*[^a]*b", "xc/b", 1},
                 {"", "", 1},           {"[", "a", -1},          {"a\\", "b", -1},
                 {"[]a]", "]", -1},     {"[-x]", "x", -1},       {"b[", "a", -1},
                 {"*", "", 1}};
  for (const auto& m : matches) {
    const auto got = path::Match(m.pattern, m.name);
    EXPECT_EQ(got ? *got : -1, m.want) << m.pattern << " " << m.name;
  }
}

}  // namespace
