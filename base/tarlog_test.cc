/*
 * Feeds the logger one byte at a time with an archive that has a tail, with plain noise and with a
 * cut archive.
 */
#include "base/tarlog.h"

#include <gtest/gtest.h>

namespace tar {
namespace {

TEST(TarLog, ReportsMembersAndRefusesNothing) {
  StringWriter archive;
  ArchiveWriter writer(archive);
  for (const char* name : {"a", "b"})
    ASSERT_TRUE(writer.WriteHeader({.Name = name, .Size = 1}) && writer.Write("x"));
  ASSERT_TRUE(writer.Close());
  std::string names;
  const auto see = [&](const Header& header) { names += header.Name; };
  for (const std::string& text :
       {archive.text + "garbage", std::string(2000, 'x'), archive.text.substr(0, 700)}) {
    const auto logger = NewLogger(see);
    for (const char c : text) ASSERT_TRUE(logger->Write({&c, 1}));
    ASSERT_TRUE(logger->Close());
    names += ".";
  }
  // The cut at 700 bytes loses the second header, which starts at 1024.
  EXPECT_EQ(names, "ab..a.");
}

}  // namespace
}  // namespace tar
