/*
 * Runs each constraint over one fixed list of versions and compares the admitted ones, joined in
 * list order, with the expected text. A second loop holds texts that Parse must refuse.
 */
#include "common/semver/semver.h"

#include <gtest/gtest.h>

#include "base/text.h"

namespace semver {
namespace {

TEST(Semver, AdmitsVersions) {
  const std::string versions =
      "0.0.3 0.0.4 0.2.3 0.3.0 1 v1.2 1.2.3 1.2.4-rc.2 1.2.4-rc.10 1.2.4 1.3.0+b.1 1.10.0 2.0.0-beta 2.0 "
      "2.1.1 11";
  // `want` repeats the versions as they are spelled in the list, so "v1.2" keeps its v; "improper"
  // marks a constraint that must not parse. In the row with rc.3, rc.10 is admitted because 10 is
  // compared as a number, and 2.0.0-beta because it comes before 2.0.0.
  const struct {
    const char *constraint, *want;
  } cases[] = {
      {"1.2.3", "1.2.3"},
      {"=1.2", "v1.2 1.2.3 1.2.4"},
      {"1.x", "1 v1.2 1.2.3 1.2.4 1.3.0+b.1 1.10.0"},
      {"!=1, >=0.3, <11", "0.3.0 2.0 2.1.1"},
      {"!=1.2.3 >1 <2", ""},
      {">1.2", "1.3.0+b.1 1.10.0 2.0 2.1.1 11"},
      {"> 1.2.3 < 2", "1.2.4 1.3.0+b.1 1.10.0"},
      {">=1.2.4, =<1.3", "1.2.4 1.3.0+b.1"},
      {"~1.2.3", "1.2.3 1.2.4"},
      {"~>1", "1 v1.2 1.2.3 1.2.4 1.3.0+b.1 1.10.0"},
      {"^1.2.3", "1.2.3 1.2.4 1.3.0+b.1 1.10.0"},
      {"^0.2", "0.2.3"},
      {"^0.0.3", "0.0.3"},
      {"^0", "0.0.3 0.0.4 0.2.3 0.3.0"},
      {">=1.2.4-rc.3, <2", "1.2.4-rc.10 1.2.4 1.3.0+b.1 1.10.0 2.0.0-beta"},
      {"0.0.4||11", "0.0.4 11"},
      {"*", "0.0.3 0.0.4 0.2.3 0.3.0 1 v1.2 1.2.3 1.2.4 1.3.0+b.1 1.10.0 2.0 2.1.1 11"},
      {"", "improper"},
      {"1.2 ||", "improper"},
      {"<>1", "improper"},
      {">=", "improper"},
      {"1.2,", "improper"},
      {"latest", "improper"},
  };
  for (const auto& c : cases) {
    const auto constraint = Constraint::Parse(c.constraint);
    if (!constraint) {
      EXPECT_STREQ(c.want, "improper") << c.constraint;
      continue;
    }
    std::vector<std::string> admitted;
    for (const std::string& text : Split(versions, " ")) {
      if (constraint->Check(Parse(text).value())) admitted.push_back(text);
    }
    EXPECT_EQ(Join(admitted, " "), c.want) << c.constraint;
  }
  // The last text has the form of a version, but its 20 digits exceed the largest 64-bit number,
  // 18446744073709551615.
  for (const char* text : {"latest", "1.2.3.4", "1.", "v", "1.2-", "99999999999999999999"}) {
    EXPECT_FALSE(Parse(text)) << text;
  }
}

}  // namespace
}  // namespace semver
