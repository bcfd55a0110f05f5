#include "base/toml.h"

#include <gtest/gtest.h>

#include "tests/support/scratch.h"

TEST(Toml, KeysOfEndlessPartsAreAnError) {
  const Scratch scratch;
  const struct {
    int parts, nested;
    bool fine;
  } cases[] = {{5000, 1, true}, {400'000, 1, false}, {4900, 101, false}, {20, 101, true}};
  for (const auto& [parts, nested, fine] : cases) {
    std::string key = "a";
    for (int i = 1; i < parts; ++i) key += ".a";
    std::string text = key + " = 1";
    for (int i = 1; i < nested; ++i) text = key + " = [\n{" + text + "}]";
    EXPECT_EQ(TomlTable::Read(scratch.Write("file", text)).has_value(), fine) << parts << " " << nested;
  }
}
