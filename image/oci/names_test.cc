/*
 * Pins which image names and scopes are accepted, and the exact error text for those that are not.
 */
#include "image/oci/names.h"

#include <gtest/gtest.h>

namespace oci {
namespace {

TEST(OciNames, Images) {
  for (const char* good : {"", "foo", "library/app:1.0", "a--b", "a@b+c_d/e"}) {
    EXPECT_TRUE(ValidateImageName(good)) << good;
  }
  // "a--b" passes above because "--" counts as one separator; "a..b" and "a---b" fail because no
  // single separator covers the gap between the letters.
  for (const char* bad : {"-x", "a/", "a..b", "a---b", "a b", "a\n", "/a"}) {
    EXPECT_EQ(ValidateImageName(bad).error().Message(), std::string("Invalid image ") + bad);
  }
}

TEST(OciNames, Scopes) {
  EXPECT_TRUE(ValidateScope("/a/b"));
  const struct {
    std::string scope, want;
  } cases[] = {
      {"", "Invalid scope : must be an absolute path"},
      {"/", "Invalid scope \"/\": Use the generic default scope \"\""},
      {"/a/../b", "Invalid scope /a/../b: Uses non-canonical path format, perhaps try with path /b"},
  };
  for (const auto& c : cases) EXPECT_EQ(ValidateScope(c.scope).error().Message(), c.want);
}

}  // namespace
}  // namespace oci
