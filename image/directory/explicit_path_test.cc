/*
 * Checks the path functions against real symbolic links in a temporary directory and against short
 * fixed lists.
 */
#include "image/directory/explicit_path.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "base/file.h"

namespace directory {
namespace {

TEST(ExplicitPath, ResolvesAllButTheLastComponent) {
  const auto temporary = TemporaryDirectory::New("", "explicit-path");
  ASSERT_TRUE(temporary);
  // The temporary directory may itself lie behind a link, so the wanted values are built on its
  // resolved path.
  const std::string top = *ResolvePathToFullyExplicit(temporary->Path());
  ASSERT_TRUE(MkdirAll(top + "/real", 0755));
  ASSERT_EQ(symlink("real", (top + "/link").c_str()), 0);
  ASSERT_EQ(symlink("gone", (top + "/dangling").c_str()), 0);
  const struct {
    std::string path, want;
  } cases[] = {
      {top + "/link", top + "/real"},
      {top + "//link/./new", top + "/real/new"},
      {top + "/link/../new", top + "/new"},
      {top + "/missing/new", ""},
      {top + "/new/", ""},
      {top + "/new/..", ""},
      {top + "/dangling", ""},
  };
  for (const auto& c : cases) {
    const auto resolved = ResolvePathToFullyExplicit(c.path);
    // A failure counts as an empty string, so an empty `want` demands an error.
    EXPECT_EQ(resolved ? *resolved : "", c.want) << c.path;
  }
  // A relative name that does not exist still becomes absolute.
  EXPECT_EQ(ResolvePathToFullyExplicit("new-thing")->find('/'), 0u);
}

TEST(ExplicitPath, Parents) {
  EXPECT_EQ(ParentDirectories("/a/b/c"), (std::vector<std::string>{"/a/b", "/a"}));
  EXPECT_TRUE(ParentDirectories("/a").empty());
  EXPECT_TRUE(ParentDirectories("/").empty());
}

}  // namespace
}  // namespace directory
