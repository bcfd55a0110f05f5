#include "base/yaml.h"

#include <gmock/gmock.h>

#include "base/text.h"

namespace {

using namespace std::string_literals;

// The members of "it" as key=text.
Result<std::string> shown(std::string_view document) {
  const YamlValue file = TRY(YamlValue::Parse(document));
  std::vector<std::string> members;
  for (const auto& [key, value] : TRY(TRY(file.Member("it")).UniqueMembers())) {
    members.push_back(key + "=" + TRY(value.Text()));
  }
  return Join(members, " ");
}

TEST(Yaml, WritesOutAliasesAndMergesWithinBounds) {
  const std::string anchors = "a: &a {x: 1, y: 2}\nb: &b {<<: *a, y: 3, z: 4}\n";
  std::string vast = "l0: &l0 {x: 1}\n";
  for (int i = 1; i < 40; ++i) vast += fmt::format("l{0}: &l{0} {{<<: [*l{1}, *l{1}]}}\n", i, i - 1);
  const struct {
    std::string document, want;  // the end of an error
  } cases[] = {
      {"", ""},
      {"it: {v: 1.10, n: ~, q: '~'}", "v=1.10 n= q=~"},
      {anchors + "it: {<<: *a, x: own}", "x=own y=2"},
      {anchors + "it: {x: ~, <<: *b}", "x= y=3 z=4"},
      {anchors + "it: {<<: [*a, *b]}", "x=1 y=2 z=4"},
      {"it: {'<<': text}", "<<=text"},
      {"it: {<<: text}", "line 1: a mapping is expected"},
      {"it:\n  x: 1\n  x: 2", "line 3: \"x\" is defined twice"},
      {"it:\n  x: [1]", "line 2: a text is expected"},
      {"\nit: {", "line 2: end of map flow not found"},
      {"it:\n  x: \"a\n  y: b\n", "line 2: a quote is not closed"},
      {"it:\n  x: 'a\n  y: b\n  ", "line 2: a quote is not closed"},
      {"\xff\xfei\0t\0:\0 \0'\0a\0\n\0"s, "line 1: a quote is not closed"},  // UTF-16
      {"it:\n  x: |+\n    \"a\n\n", "x=\"a\n\n"},
      {"it: &it {<<: *it}", "the document is nested too deeply"},
      {vast, "the document expands to too much"},
  };
  for (const auto& c : cases) {
    const Result<std::string> got = shown(c.document);
    if (got) {
      EXPECT_EQ(*got, c.want) << c.document;
    } else {
      EXPECT_FALSE(c.want.empty()) << got.error().Message();
      EXPECT_THAT(got.error().Message(), testing::EndsWith(c.want));
    }
  }
}

}  // namespace
