#include "base/toml.h"

#include <gtest/gtest.h>

#include "tests/support/scratch.h"

TEST(Toml, AKeyOfEndlessPartsIsAnError) {
  const Scratch scratch;
  for (const auto& [parts, fine] : {std::pair(5000, true), {400'000, false}}) {
    std::string key = "a";
    for (int i = 1; i < parts; ++i) key += ".a";
    EXPECT_EQ(TomlTable::Read(scratch.Write("file", key + " = 1")).has_value(), fine);
  }
}
