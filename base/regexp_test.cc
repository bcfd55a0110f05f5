/*
 * Checks groups, offsets and missing matches with one expression.
 */
#include "base/regexp.h"

#include <gtest/gtest.h>

namespace {

TEST(Regexp, GroupsAndOffsets) {
  static const regexp::Regexp kPair = regexp::Delayed("([a-z]+)(x)?=([[:digit:]]*)");
  EXPECT_EQ(*kPair.FindStringSubmatch("--ab=12"), (std::vector<std::string>{"ab=12", "ab", "", "12"}));
  // The match starts behind the two dashes and "ab=12" is five bytes long: 2 to 7.
  EXPECT_EQ(*kPair.FindStringIndex("--ab=12"), (std::pair<size_t, size_t>(2, 7)));
  EXPECT_FALSE(kPair.MatchString("ab") || kPair.FindStringSubmatch("") || kPair.FindStringIndex("1=1"));
}

}  // namespace
