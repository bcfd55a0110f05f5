/*
 * Checks how options change the chosen labels and that generated levels do not repeat, using a
 * policy text of its own so that the host's SELinux state does not matter.
 */
#include "storage/label/label.h"

#include <gmock/gmock.h>

#include <set>

#include "base/text.h"

namespace storage::label {
namespace {

// The commented line comes first and would parse as a label, so a lookup that failed to pass over
// it would show in the results.
constexpr char kContexts[] = R"(# process = "commented:out:here"
process = "u:system_r:container_t:s0"
ro_file = "u:object_r:container_ro_file_t:s0"
file="u:object_r:container_file_t:s0"
)";

TEST(Label, OptionsReplaceParts) {
  const auto chosen = [](const std::vector<std::string>& options) {
    const auto labels = ChooseLabels(kContexts, options);
    // Joined by a space, so an empty process label shows as a leading space.
    return labels ? labels->ProcessLabel + " " + labels->MountLabel : labels.error().Message();
  };
  const Labels usual = ChooseLabels(kContexts, {}).value();
  EXPECT_THAT(usual.ProcessLabel, testing::MatchesRegex("u:system_r:container_t:s0:c[0-9]+,c[0-9]+"));
  EXPECT_EQ(usual.MountLabel,
            ReplaceAll(usual.ProcessLabel, "system_r:container_t", "object_r:container_file_t"));
  EXPECT_EQ(chosen({"user:v", "role:r", "type:t", "filetype:f", "level:s0:c1,c2"}),
            "v:r:t:s0:c1,c2 v:object_r:f:s0:c1,c2");
  EXPECT_EQ(chosen({"disable"}), " u:object_r:container_file_t:s0:c0.c1023");
  EXPECT_EQ(chosen({"colour:red"}), "unknown label option \"colour:red\"");
  // Without contexts the options are not even checked.
  EXPECT_EQ(ChooseLabels("", {"colour:red"}).value().MountLabel, "");
  EXPECT_EQ(FormatMountLabel("ro", "u:r:t:s0:c1,c2"), "ro,context=\"u:r:t:s0:c1,c2\"");
}

// So many that chance alone would give some level twice.
TEST(Label, NoLevelIsGivenTwice) {
  std::set<std::string> labels;
  for (int i = 0; i < 5000; ++i) ASSERT_TRUE(labels.insert(ChooseLabels(kContexts, {})->MountLabel).second);
  // The reservations belong to the whole process and would otherwise outlast this test.
  ClearLabels();
}

}  // namespace
}  // namespace storage::label
