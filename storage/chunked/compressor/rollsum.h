// A checksum over the last 64 bytes that moves along with them. Where its low bits are all ones a chunk ends:
// equal stretches of two files are cut at equal places, however far they have moved.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>
#include <utility>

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

  // Rolls on until a byte after which OnSplitWithBits holds; returns how many bytes that took and whether
  // there was one.
  std::pair<size_t, bool> RollToSplit(std::string_view data, int bits) {
    size_t i = 0;
    for (; i < data.size() && i < kWindow; ++i) {
      Roll(data[i]);
      if (OnSplitWithBits(bits)) return {i + 1, true};
    }
    if (i == data.size()) return {i, false};
    // From here on the bytes that leave the window are in the data, too, which makes this fast.
    const auto* bytes = reinterpret_cast<const uint8_t*>(data.data());
    const uint32_t mask = (uint32_t{1} << bits) - 1;
    uint32_t s1 = s1_, s2 = s2_;
    do {
      const uint32_t dropped = bytes[i - kWindow];
      s1 += bytes[i] - dropped;
      s2 += s1 - kWindow * (dropped + kOffset);
    } while (++i < data.size() && (s2 & mask) != mask);
    s1_ = s1;
    s2_ = s2;
    for (size_t k = i - kWindow; k < i; ++k, index_ = (index_ + 1) % kWindow) window_[index_] = bytes[k];
    return {i, OnSplitWithBits(bits)};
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
