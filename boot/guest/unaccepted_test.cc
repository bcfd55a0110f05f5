/*
 * Runs 500 pseudo-random set and clear operations on a bitmap and on a plain vector of bits, then
 * compares both searches with a simple scan of the vector. The seed is fixed, so a failing round
 * can be repeated.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "boot/guest/guest.h"

namespace boot {
namespace {

TEST(Bitmaps, AgreeWithAListOfBits) {
  uint64_t bitmap[4] = {};
  std::vector<bool> bits(256);
  uint32_t random = 1;
  for (int round = 0; round < 500; ++round) {
    random = random * 1664525 + 1013904223;
    // The modulus keeps first + count within 256: from 250, count is at most 6.
    const uint32_t first = random >> 24, count = (random >> 16 & 0xff) % (257 - first);
    const bool set = random >> 15 & 1;
    set ? bitmap_set_range(bitmap, first, count) : bitmap_clear_range(bitmap, first, count);
    for (uint32_t i = first; i < first + count; ++i) bits[i] = set;
    // Less than the 256 bits in use, so hits and starting points behind the limit occur too.
    const uint32_t size = 200;
    uint32_t next_set = first, next_clear = first;
    while (next_set < size && !bits[next_set]) ++next_set;
    while (next_clear < size && bits[next_clear]) ++next_clear;
    ASSERT_EQ(find_next_set_bit(bitmap, size, first), std::min(next_set, size)) << round;
    ASSERT_EQ(find_next_clear_bit(bitmap, size, first), std::min(next_clear, size)) << round;
  }
}

}  // namespace
}  // namespace boot
