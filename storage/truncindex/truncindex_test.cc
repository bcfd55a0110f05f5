/*
 * Checks which prefixes lead to an ID once one has been deleted, and that random IDs are valid and
 * cannot be taken for numbers when cut short.
 */
#include "storage/truncindex/truncindex.h"

#include <gtest/gtest.h>

#include "storage/stringid/stringid.h"

namespace storage::truncindex {
namespace {

TEST(TruncIndex, ResolvesOnlyWhatIsUnique) {
  // "c d" is among the IDs given, yet the prefix "c" must find nothing below.
  TruncIndex index({"abc", "abcd", "b1", "b2", "c d", "", "z"});
  ASSERT_TRUE(index.Delete("b2"));
  const std::pair<const char*, const char*> cases[] = {
      {"abc", "Multiple IDs found with provided prefix: abc"},
      {"abcd", "abcd"},
      {"b", "b1"},
      {"z", "z"},
      {"c", "ID does not exist"},
      {"zz", "ID does not exist"},
      {"", "prefix can't be empty"},
  };
  for (const auto& [prefix, expected] : cases) {
    const auto id = index.Get(prefix);
    EXPECT_EQ(id ? *id : id.error().Message(), expected);
  }
  EXPECT_EQ(index.Add("z").error().Message(), "id already exists: 'z'");
  EXPECT_EQ(index.Delete("b2").error().Message(), "no such id: 'b2'");
}

// One draw in 280 begins with twelve decimal digits.
TEST(StringID, ShortFormsAreNoNumbers) {
  // Without a new draw for such IDs, 5000 draws would hold about 18 of them.
  for (int i = 0; i < 5000; ++i) {
    const std::string id = stringid::GenerateRandomID();
    ASSERT_TRUE(stringid::ValidateID(id));
    // An ID without letters fails too, since npos is not below 12.
    ASSERT_LT(id.find_first_of("abcdef"), 12u);
  }
  EXPECT_EQ(stringid::TruncateID("sha256:0123456789abcdef"), "0123456789ab");
  EXPECT_FALSE(stringid::ValidateID(std::string(64, 'A')));
}

}  // namespace
}  // namespace storage::truncindex
