/*
 * Checks that values and sentinels are found through contexts, joins and hidden causes, but not
 * through an error that was merely printed.
 */
#include "base/error.h"

#include <gtest/gtest.h>

#include <memory>

namespace {

constexpr Sentinel kLost{"lost"};
struct Refused {
  int code;
  std::string Message() const { return fmt::format("refused with {}", code); }
};

// Odd numbers fail with both a value and a sentinel. Quarter(8) goes from 8 to 4 to 2; Quarter(3)
// fails in its first Half, which adds "halving 3: ", while Quarter(6) would fail in the second,
// without a context.
Result<std::unique_ptr<int>> Half(int n) {
  if (n % 2) return Error::Of(Refused{n}, {kLost});
  return std::make_unique<int>(n / 2);
}
Result<int> Quarter(int n) {
  const auto half = TRY(Half(n), "halving {}", n);
  return *TRY(Half(*half));
}

TEST(Error, FindsCausesThroughContextsAndJoins) {
  EXPECT_EQ(*Quarter(8), 2);
  const Error e = Quarter(3).error();
  EXPECT_EQ(e.Message(), "halving 3: refused with 3");
  EXPECT_EQ(e.As<Refused>()->code, 3);
  EXPECT_TRUE(e.Is(kLost));

  const Error joined = JoinErrors("none: ", "; ", ".", {MakeSystemError(ENOENT, "open", "/x"), e});
  EXPECT_EQ(joined.Message(), "none: open /x: no such file or directory; halving 3: refused with 3.");
  EXPECT_TRUE(joined.Is(kLost) && IsNotExist(joined));
  EXPECT_TRUE(JoinErrors("a", "b", "c", {e}).Same(e));

  const Error hidden = Errorf("only this{}", Hide(e));
  EXPECT_EQ(hidden.Message(), "only this");
  EXPECT_TRUE(hidden.Is(kLost));
  EXPECT_FALSE(Errorf("printed {}", e).Is(kLost));
}

}  // namespace
