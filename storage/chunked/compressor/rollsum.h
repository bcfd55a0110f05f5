// A checksum over the last 64 bytes that moves along with them. Where its low bits are all ones a chunk ends:
// equal stretches of two files are cut at equal places, however far they have moved.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

namespace storage::chunked::compressor {

class RollSum {
 public:
  void Roll(char byte) {
    const uint32_t added = static_cast<uint8_t>(byte), dropped = window_[index_];
    s1_ += added - dropped;
    s2_ += s1_ - kWindow * (dropped + kOffset);
    window_[index_] = static_cast<uint8_t>(byte);
    index_ = (index_ + 1) % kWindow;
  }
  bool OnSplitWithBits(int bits) const {
    const uint32_t mask = (uint32_t{1} << bits) - 1;
    return (s2_ & mask) == mask;
  }

 private:
  static constexpr uint32_t kWindow = 64;
  static constexpr uint32_t kOffset = 31;
  uint32_t s1_ = kWindow * kOffset;
  uint32_t s2_ = kWindow * (kWindow - 1) * kOffset;
  std::array<uint8_t, kWindow> window_{};
  uint32_t index_ = 0;
};

}  // namespace storage::chunked::compressor
