/*
 * Writes TOML files with very long dotted keys and checks which of them TomlTable::Read accepts.
 * The limit applies to the sum over nested lines, and dots in strings are told from dots in keys.
 */
#include "base/toml.h"

#include <gmock/gmock.h>

#include "tests/support/message.h"
#include "tests/support/scratch.h"

TEST(Toml, KeysOfEndlessPartsAreAnError) {
  const Scratch scratch;
  const struct {
    int parts, nested;
    bool fine;
  } cases[] = {{5000, 1, true}, {400'000, 1, false}, {4900, 101, false}, {20, 101, true}};
  // 4900 parts pass on one line, but 101 nested lines of 4899 dots make 494799 and fail.
  for (const auto& [parts, nested, fine] : cases) {
    std::string key = "a";
    for (int i = 1; i < parts; ++i) key += ".a";
    std::string text = key + " = 1";
    for (int i = 1; i < nested; ++i) text = key + " = [\n{" + text + "}]";
    EXPECT_EQ(TomlTable::Read(scratch.Write("file", text)).has_value(), fine) << parts << " " << nested;
  }

  // Strings may have as many dots as they like, but hide none behind them.
  std::string key = "a";
  for (int i = 1; i < 30'000; ++i) key += ".a";
  const struct {
    const char* before;
    bool fine;
  } lines[] = {
      {R"(a = ["\\\"", '\', "'", )", true}, {"# don't\na = [", true}, {"a = [\"\"\"\n\"\"\"\"\"\", ", false}};
  for (const auto& [before, fine] : lines) {
    const auto read = [&](const std::string& item) {
      return MessageOf(TomlTable::Read(scratch.Write("file", before + item + "]")));
    };
    // A line with triple quotes has its dots counted even inside strings, so the last case is
    // refused both ways.
    EXPECT_EQ(read("'" + key + "'").empty(), fine) << before;
    EXPECT_THAT(read("{" + key + " = 1}"), testing::StartsWith("more than")) << before;
  }
}
