/*
 * Checks the choice of IDs with literal maps, and the scan of account files with small images that
 * shell scripts build in scratch directories. Neither needs a store or real subordinate IDs.
 */
#include "storage/autouserns/autouserns.h"

#include <gtest/gtest.h>

#include "storage/types/errors.h"
#include "tests/support/scratch.h"

namespace storage::autouserns {
namespace {

using idtools::IDMapList;

TEST(AutoUserNs, TakesTheLowestFreeIDs) {
  const idset::idSet granted({{1000, 1200}});
  struct Case {
    IDMapList in_use, additional, chosen;  // chosen: none when there are too few
  };
  // The grant is 1000 to 1199. In the last case 1050 to 1150 are taken, which leaves 50 and 49
  // IDs, one too few.
  const Case cases[] = {
      {{}, {}, {{0, 1000, 100}}},
      {{{0, 1010, 50}}, {}, {{0, 1000, 10}, {10, 1060, 90}}},
      {{}, {{5, 1000, 1}}, {{0, 1001, 5}, {6, 1006, 94}, {5, 1000, 1}}},
      {{{0, 1050, 101}}, {}, {}},
  };
  for (const Case& c : cases) {
    const auto maps = getAutoUserNSIDMappings(100, {granted, granted}, {c.in_use, {}},
                                              {.AdditionalUIDMappings = c.additional});
    if (c.chosen.empty()) {
      EXPECT_TRUE(!maps && maps.error().Is(ErrNotEnoughUnusedIDs));
      continue;
    }
    EXPECT_EQ(maps.value().UIDs(), c.chosen);
    // Only the user side has maps in use or additional ones, so the groups must come out
    // untouched.
    EXPECT_EQ(maps.value().GIDs(), (IDMapList{{0, 1000, 100}}));
  }
}

TEST(AutoUserNs, ReadsTheAccountsOfTheImageOnly) {
  // Links resolve with the image as their root, so the last one points to itself and yields 0.
  const std::pair<const char*, int64_t> cases[] = {
      {"printf 'a:x:5000:7\\nnobody:x:9000:9000\\nb:x:65534:65534\\n#c:x:9000:1\\njunk' > etc/passwd", 5000},
      {"echo a:x:1:6000:: > etc/passwd; echo g:x:5:9000 > etc/group", 6000},
      {"echo g:x:7000: > own; ln -s /own etc/group", 7000},
      {"mkfifo etc/passwd; ln -s /dev/zero etc/group", 0},
      {"ln -s /etc/passwd etc/passwd", 0}};
  for (const auto& [script, largest] : cases) {
    const Scratch image;
    image.Run(std::string("mkdir etc;") + script);
    EXPECT_EQ(parseMountedFiles(image.Path(), "", ""), largest) << script;
  }
}

}  // namespace
}  // namespace storage::autouserns
