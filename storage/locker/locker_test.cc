/*
 * Lets four threads compete for one name of a Locker while another name is held, and checks that
 * no increment is lost.
 */
#include "storage/locker/locker.h"

#include <gtest/gtest.h>

#include <thread>

namespace storage::locker {
namespace {

TEST(Locker, KeepsThreadsApartByName) {
  Locker locker;
  const Guard other(locker, "other");  // holds up nobody
  int count = 0;
  {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) {
      threads.emplace_back([&] {
        for (int round = 0; round < 50; ++round) {
          const Guard guard(locker, "name");
          const int before = count;
          // Yielding between read and write invites lost updates; without the guard the count
          // could end below 4 * 50.
          std::this_thread::yield();
          count = before + 1;
        }
      });
    }
  }
  EXPECT_EQ(count, 200);
  EXPECT_TRUE(locker.Unlock("name").error().Is(ErrNoSuchLock));
}

}  // namespace
}  // namespace storage::locker
