/*
 * Captures what is logged, to check that control characters and newlines stay escaped and that
 * debug messages are dropped by default.
 */
#include "base/log.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

TEST(Log, EscapesWhatAServerSays) {
  std::string lines;
  logging::Capture(&lines);
  LogWarning("said {}", "\x1b[2J\nlevel=info");
  LogDebug("not shown");
  logging::Capture(nullptr);
  EXPECT_EQ(std::count(lines.begin(), lines.end(), '\n'), 1);
  EXPECT_NE(lines.find(R"(level=warning msg="said \x1b[2J\nlevel=info")"), lines.npos);
}

}  // namespace
