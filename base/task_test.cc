/*
 * Checks what the thread helpers do when no thread can be had, and that an RwLock taken on one
 * thread can be released on another.
 */
#include "base/task.h"

#include <gtest/gtest.h>

#include "base/io.h"
#include "tests/support/noise.h"

namespace {

// In a process of its own, where every thread wants a stack that cannot be had.
TEST(TaskDeathTest, WithoutAnyThread) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto check = [] {
    pthread_attr_t huge;
    pthread_attr_init(&huge);
    // A stack of 2^50 bytes is more than the system can map, so threads started from here on are
    // refused.
    pthread_attr_setstacksize(&huge, size_t{1} << 50);
    pthread_setattr_default_np(&huge);
    const auto refused = [](const auto& result) {
      return !result && result.error().Message().starts_with("starting a thread");
    };
    EXPECT_TRUE(refused(Task([] { return Status(); }).Join()));
    EXPECT_TRUE(refused(Drain(*Produce({}, [](const Context&, Writer&) { return Status(); }))));
    EXPECT_TRUE(refused(Consume({}, [](const Context&, Reader&) { return Status(); })->Write("x")));
    EXPECT_EQ(Pool::Shared().Submit([] { return 7; }).get(), 7);
    const std::string text = Noise(4 << 20);
    std::string seen;
    const auto see = [&](std::string_view piece) { return seen += piece, Status(); };
    const auto reader = ReadAhead(ReadAhead(std::make_unique<StringReader>(text)), see);
    EXPECT_TRUE(ReadAtMost(*reader, 4 << 20).value_or("") == text && seen == text);
    // Hands failed expectations to the parent as a non-zero exit status, without running
    // destructors or exit handlers.
    _exit(testing::Test::HasFailure());
  };
  EXPECT_EXIT(check(), testing::ExitedWithCode(0), "");
}

TEST(RwLock, AnotherThreadReleasesAndWritersComeFirst) {
  RwLock lock;
  lock.RLock();
  Task writer([&]() -> Status {
    lock.Lock();
    return {};
  });
  while (lock.TryRLock()) lock.RUnlock();  // until the writer waits
  // The temporary Task is joined at the end of this statement, so the reader is gone before the
  // writer is waited for.
  Task([&]() -> Status {
    lock.RUnlock();
    return {};
  });
  ASSERT_TRUE(writer.Join());
  EXPECT_FALSE(lock.TryRLock() || lock.TryLock());
  lock.Unlock();
  EXPECT_TRUE(lock.TryLock());
}

}  // namespace
