/*
 * Checks the set operations on one small example, and the overlap check by its exact messages.
 */
#include "storage/idset/idset.h"

#include <gtest/gtest.h>

#include "storage/types/errors.h"
#include "tests/support/message.h"

namespace storage::idset {
namespace {

using Intervals = std::vector<interval>;

TEST(IDSet, Arithmetic) {
  // Unsorted on purpose, with an inverted interval, two that touch and one inside another.
  const idSet set({{20, 25}, {10, 12}, {7, 3}, {25, 30}, {21, 22}});
  EXPECT_EQ(set.intervals(), (Intervals{{10, 12}, {20, 30}}));
  // The holes cover a start, lie inside, and reach past the end.
  EXPECT_EQ(set.subtract(idSet({{0, 11}, {22, 23}, {25, 27}, {29, 99}})).intervals(),
            (Intervals{{11, 12}, {20, 22}, {23, 25}, {27, 29}}));
  EXPECT_EQ(set.subtract(idSet({{0, 99}})).size(), 0);
  EXPECT_EQ(set.findAvailable(5)->intervals(), (Intervals{{10, 12}, {20, 23}}));
  // The set holds 2 + 10 = 12 IDs, so 13 is the first count to fail.
  EXPECT_TRUE(set.findAvailable(13).error().Is(ErrNotEnoughUnusedIDs));
  EXPECT_EQ(set.zip(idSet({{0, 3}, {5, 7}})), (idtools::IDMapList{{0, 10, 2}, {2, 20, 1}, {5, 21, 2}}));
}

TEST(IDSet, OverlappingRanges) {
  // Neighbours and a size of 0 do not conflict. In the last case 20:109:1 clashes on the host side
  // alone, and 5:200 on the container side, with an end that overflows.
  const std::pair<idtools::IDMapList, std::string> cases[] = {
      {{{0, 100, 10}, {10, 110, 10}, {5, 105, 0}}, ""},
      {{{0, 100, 10}, {9, 109, 10}},
       "the specified UID and/or GID mapping 9:109:10 conflicts with other mappings: invalid mappings "
       "specified"},
      {{{0, 100, 10}, {20, 109, 1}, {5, 200, INT64_MAX}},
       "the specified UID and/or GID mappings 20:109:1, 5:200:9223372036854775807 conflict with other "
       "mappings: invalid mappings specified"}};
  for (const auto& [map, message] : cases) {
    const Status checked = hasOverlappingRanges(map);
    EXPECT_EQ(MessageOf(checked), message);
  }
}

}  // namespace
}  // namespace storage::idset
