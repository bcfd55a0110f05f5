/*
 * Runs tables of names through the strict and the normalising parser and compares each result,
 * success or error, as one line of text. Names that the normalising parser accepts are also
 * printed in short form and parsed again, which ties the parsers and the printers to each other.
 * Further tests cover replacing tags and digests, and the length of the exported expressions.
 */
#include "image/docker/reference/reference.h"

#include <gtest/gtest.h>

namespace reference {
namespace {

// As long as a sha256 digest in hexadecimal, and also just long enough to be refused as a bare
// name; the cases cut digits off to get the wrong length.
const std::string kHex(64, 'a');

// Puts a separator before each part, so that an absent domain shows: "|app" has none, "host|app"
// has one. Errors become text too, which lets one column of a table hold both.
std::string outcome(const Result<Named>& result) {
  if (!result) return "error: " + result.error().Message();
  std::string text = result->Domain() + "|" + result->Path();
  if (result->Tag()) text += "|:" + *result->Tag();
  if (result->Digest()) text += "|@" + result->Digest()->String();
  return text;
}

// Many cases come in pairs on either side of a limit: tags of 128 and 129 characters, names of 255
// and 256.
TEST(Reference, Parse) {
  const std::string digest = "sha256:" + kHex;
  const struct {
    std::string text, want;
  } cases[] = {
      {"", "error: repository name must have at least one component"},
      {":tag", "error: invalid reference format"},
      {"app", "|app"},
      {"host/app", "host|app"},
      {"team/app/x:1@" + digest, "team|app/x|:1|@" + digest},
      {"localhost:5000/a__b/c---d.e:V1.0_x", "localhost:5000|a__b/c---d.e|:V1.0_x"},
      {"example.com/App", "error: repository name must be lowercase"},
      {"a___b", "error: invalid reference format"},
      {"a..b", "error: invalid reference format"},
      {"a.-b", "error: invalid reference format"},
      {"app\n", "error: invalid reference format"},
      {"app:" + std::string(128, 'T'), "|app|:" + std::string(128, 'T')},
      {"app:" + std::string(129, 't'), "error: invalid reference format"},
      {"app:.x", "error: invalid reference format"},
      {"app:-x", "error: invalid reference format"},
      {"app@sha256:" + kHex.substr(1), "error: invalid digest length"},
      {"app@md5:" + kHex.substr(32), "error: unsupported digest algorithm"},
      {"h/" + std::string(253, 'a') + ":tag", "h|" + std::string(253, 'a') + "|:tag"},
      {"h/" + std::string(254, 'a'), "error: repository name must not be more than 255 characters"},
      // Exponential for a matcher that backtracks.
      {std::string(100000, 'a') + "!", "error: invalid reference format"},
  };
  // The text is cut for the failure message, as one case is 100001 characters long.
  for (const auto& c : cases) EXPECT_EQ(outcome(Parse(c.text)), c.want) << c.text.substr(0, 300);
}

TEST(Reference, WhatUsersType) {
  const struct {
    std::string text, want, familiar;
  } cases[] = {
      {"app", "docker.io|library/app", "app"},
      {"app:2", "docker.io|library/app|:2", "app:2"},
      {"team/app", "docker.io|team/app", "team/app"},
      {"localhost/app", "localhost|app", "localhost/app"},
      {"host:5000/a/b", "host:5000|a/b", "host:5000/a/b"},
      {"Upper.example/a", "Upper.example|a", "Upper.example/a"},
      {"index.docker.io/app", "docker.io|library/app", "app"},
      {"docker.io/library/a/b", "docker.io|library/a/b", "library/a/b"},
      {"app:Tag", "docker.io|library/app|:Tag", "app:Tag"},
      {"team/App", "error: invalid reference format: repository name must be lowercase", ""},
      {kHex, "error: invalid repository name (" + kHex + "), cannot specify 64-byte hexadecimal strings", ""},
      {kHex.substr(1), "docker.io|library/" + kHex.substr(1), kHex.substr(1)},
      {"", "error: invalid reference format", ""},
  };
  for (const auto& c : cases) {
    const auto named = ParseNormalizedNamed(c.text);
    EXPECT_EQ(outcome(named), c.want);
    // A refused name has no value to print or to parse again, so its third column stays empty.
    if (!named) continue;
    EXPECT_EQ(FamiliarString(*named), c.familiar);
    // The normalised text must parse to the same parts, so normalising twice changes nothing.
    EXPECT_EQ(outcome(ParseNamed(named->String())), c.want);
    // What the user typed passes ParseNamed only where it was in full form already, as
    // "host:5000/a/b" is and "app" is not.
    EXPECT_EQ(outcome(ParseNamed(c.text)),
              named->String() == c.text ? c.want : "error: repository name must be canonical");
  }
}

TEST(Reference, TagsAndDigests) {
  const Named app = *ParseNormalizedNamed("app");
  // Constructing a Digest from text does not check it; further down, "sha256:x" is refused only by
  // WithDigest.
  const digest::Digest digest("sha256:" + kHex);
  const Named pinned = *WithDigest(app, digest);
  EXPECT_EQ(WithTag(pinned, "v1")->String(), "docker.io/library/app:v1@" + digest.String());
  EXPECT_EQ(WithTag(*WithTag(app, "v1"), "v2")->String(), "docker.io/library/app:v2");
  EXPECT_EQ(TagNameOnly(app).String(), "docker.io/library/app:latest");
  EXPECT_EQ(TagNameOnly(pinned), pinned);
  EXPECT_EQ(TrimNamed(*WithTag(pinned, "v1")), app);
  EXPECT_EQ(WithTag(app, "a/b").error().Message(), "invalid tag format");
  EXPECT_EQ(WithDigest(app, digest::Digest("sha256:x")).error().Message(), "invalid digest format");
  // 63 digits are enough here, because WithDigest asks for the shape and not for the algorithm's
  // length.
  EXPECT_TRUE(WithDigest(app, digest::Digest("sha256:" + kHex.substr(1))));
}

// Others put these texts inside expressions of their own: their length shows any change of the grammar.
TEST(Reference, PatternTexts) {
  // A component takes 51 characters, its optional repetition 63 and the optional port 12, which
  // makes 126. The name adds 6 for the slash and its group, and 99 for the path: 231.
  EXPECT_EQ(DomainPattern().size(), 126u);
  EXPECT_EQ(NamePattern().size(), 231u);
}

}  // namespace
}  // namespace reference
