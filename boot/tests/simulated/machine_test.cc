/*
 * Checks that low addresses reach the simulated first MiB, others the program's own memory, and
 * that halting throws.
 */
#include "boot/tests/simulated/machine.h"

#include <gtest/gtest.h>

#include "boot/boot.h"

namespace boot {
namespace {

TEST(Machine, LowMemoryIsSimulatedAndHighMemoryIsTheProgramsOwn) {
  Machine machine;
  hw::at<uint16_t>(0x413) = 639;
  // 639 is 0x27f, stored as 0x7f and then 0x02.
  EXPECT_EQ(machine.low[0x413] | machine.low[0x414] << 8, 639);
  int mine = 7;
  EXPECT_EQ(hw::at<int>(reinterpret_cast<uint64_t>(&mine)), 7);
  EXPECT_THROW(hw::halt(), Halted);
}

}  // namespace
}  // namespace boot
