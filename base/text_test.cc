/*
 * Checks the text helpers against finished strings, and with them the RFC 3339 form of times.
 * Tables pair a computed result with the wanted text, and loops compare the two. Some failing
 * calls have their message compared word for word, so rewording such an error means changing it
 * here too.
 */
#include "base/text.h"

#include <gtest/gtest.h>

#include "base/time.h"

namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

TEST(Text, MessageForms) {
  const struct {
    std::string got, want;
  } cases[] = {
      {Quote("a\"\\\n\x1b\x7f"), R"("a\"\\\n\x1b\x7f")"},
      {Quote("é\xff\u200b\u20ac"), "\"é\\xff\\u200b\u20ac\""},
      {Literal({"a", "b\t"}), R"([]string{"a", "b\t"})"},
      {Plain(std::map<std::string, std::string>{{"b", "2"}, {"a", "1"}}), "map[a:1 b:2]"},
      {DurationText(seconds(64)), "1m4s"},
      {DurationText(seconds(3600)), "1h0m0s"},
      {DurationText(milliseconds(1500)), "1.5s"},
      {DurationText(std::chrono::microseconds(2050)), "2.05ms"},
      {Base64("any+?>", Base64Form::kUrlRaw), "YW55Kz8-"},
      {Base64("a"), "YQ=="},
      {*FromBase64("YQ=="), "a"},
      {*FromBase64("YW55Kz8-", Base64Form::kUrlRaw), "any+?>"},
      {Time().Text(), "0001-01-01T00:00:00Z"},
      {Time::Parse("2024-02-29T23:59:59.120+05:30")->Text(), "2024-02-29T23:59:59.12+05:30"},
      {Time::Parse("2024-02-29T23:59:59.120+05:30")->Utc().Text(), "2024-02-29T18:29:59.12Z"},
  };
  for (const auto& c : cases) EXPECT_EQ(c.got, c.want);
  // In order: padding absent, padding half there, text behind the padding, a foreign character,
  // and one character, which is too few bits for a byte.
  for (const char* bad : {"YQ", "YQ=", "YQ==a", "Y*==", "Y"}) EXPECT_FALSE(FromBase64(bad)) << bad;
  // The first has each number in range and fails because 2023 has no 29 February; the others lack
  // an offset, lack the T, or name hour 24.
  for (const char* bad :
       {"2023-02-29T00:00:00Z", "2024-01-01T00:00:00", "2024-01-01 00:00:00Z", "2024-01-01T24:00:00Z"}) {
    EXPECT_FALSE(Time::Parse(bad)) << bad;
  }
  // Simple folding maps one character to one, so ß does not equal SS, while the Kelvin sign U+212A
  // folds to k.
  EXPECT_TRUE(EqualFold("StraßE\u212a", "sTRASSE") == false && EqualFold("ÄK", "ä\u212a"));
  EXPECT_FALSE(ParseInteger<int>("12x"));
  EXPECT_FALSE(ParseInteger<int>("4294967296"));
  EXPECT_FALSE(ParseInteger<unsigned>("-1"));
}

TEST(Lists, OptionsAndFolding) {
  EXPECT_EQ(*ParseKeyValueOpt(" a = b=c "), (std::pair<std::string, std::string>("a", "b=c")));
  EXPECT_EQ(ParseKeyValueOpt("ab").error().Message(), "unable to parse key/value option: ab");
  EXPECT_EQ(Base32("foobar"), "MZXW6YTBOI======");
  EXPECT_TRUE(InSlice({"x", "Ab"}, "aB"));
  EXPECT_EQ(RemoveFromSlice({"x", "Ab", "y"}, "aB"), (std::vector<std::string>{"x", "y"}));
}

// Fractions of a byte are cut off: 0.3 * 1024 is 307.2 and gives 307. 8192p is 2^13 * 2^50 = 2^63,
// one more than int64_t holds.
TEST(Text, SizesWithUnits) {
  const std::pair<const char*, const char*> kCases[] = {
      {"0", "0"},
      {"7b", "7"},
      {"10 k", "10240"},
      {"1.5k", "1536"},
      {"0.3K", "307"},
      {"10GiB", "10737418240"},
      {"1pb", "1125899906842624"},
      {"10kk", "invalid suffix: 'kk'"},
      {"1bb", "invalid suffix: 'bb'"},
      {"", "invalid size: ''"},
      {"-1k", "invalid size: '-1k'"},
      {"1.2.3", "invalid size: '1.2.3'"},
      {"1  k", "invalid size: '1  k'"},
      {"8192p", "invalid size: '8192p'"},
  };
  for (const auto& [text, expected] : kCases) {
    const Result<int64_t> size = ParseSize(text);
    EXPECT_EQ(size ? std::to_string(*size) : size.error().Message(), expected) << text;
  }
}

}  // namespace
