/*
 * Checks that cancelling an outer context ends a pipe read, a semaphore wait and a sleep under the
 * inner one, and that a deadline of its own ends a wait as well.
 */
#include "base/context.h"

#include <gtest/gtest.h>

#include "base/io.h"
#include "base/task.h"

namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

TEST(Context, EndsEveryWait) {
  Cancelable outer;
  Cancelable inner(outer.Get());
  Pipe pipe = MakePipe(inner.Get());
  Task waiter([&]() -> Status {
    TRY(Drain(*pipe.reader));
    return {};
  });
  Semaphore none(0);
  Task taker([&]() -> Status { return none.Acquire(inner.Get()); });
  outer.Cancel();
  EXPECT_TRUE(waiter.Join().error().Is(ErrCanceled));
  EXPECT_TRUE(taker.Join().error().Is(ErrCanceled));
  EXPECT_TRUE(inner.Get().Sleep(seconds(60)).error().Is(ErrCanceled));
  EXPECT_TRUE(Context().WithTimeout(milliseconds(1)).Sleep(seconds(60)).error().Is(ErrDeadlineExceeded));
  EXPECT_TRUE(none.Acquire(Context().WithTimeout(milliseconds(1))).error().Is(ErrDeadlineExceeded));
  // Acquiring both permits without a deadline returns only if the failed attempts above took none
  // of them.
  none.Release(2);
  EXPECT_TRUE(none.Acquire({}, 2));
}

}  // namespace
