// A reproducible stream of bytes with a mixture of noise and repetition.
#pragma once

#include <stdint.h>

namespace kernel {

class FillerBytes {
 public:
  uint8_t Next() {
    if (!left_) {
      state_ = state_ * 6364136223846793005 + 1442695040888963407;
      word_ = state_ >> 33;
      // Every other word is one of 64 that come again and again.
      if (word_ & 1) word_ = (word_ >> 1 & 63) * 0x9e3779b1;
      left_ = 4;
    }
    --left_;
    const uint8_t byte = word_;
    word_ >>= 8;
    return byte;
  }

 private:
  uint64_t state_ = 1;
  uint32_t word_ = 0;
  int left_ = 0;
};

}  // namespace kernel
