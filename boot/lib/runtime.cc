// The functions that g++ calls by itself, also in freestanding code.
#include "boot/lib/lib.h"

extern "C" {
// mem_move copes with overlap, which is more than memcpy has to promise.
void* memcpy(void* destination, const void* source, size_t n) {
  return boot::mem_move(destination, source, n);
}
void* memmove(void* destination, const void* source, size_t n) {
  return boot::mem_move(destination, source, n);
}
void* memset(void* destination, int byte, size_t n) { return boot::mem_fill(destination, byte, n); }
// Bytes compare as unsigned, and the first difference gives the sign; mem_equal only tells whether
// the blocks differ.
int memcmp(const void* a, const void* b, size_t n) {
  auto *x = static_cast<const uint8_t*>(a), *y = static_cast<const uint8_t*>(b);
  for (size_t i = 0; i < n; ++i)
    if (x[i] != y[i]) return x[i] - y[i];
  return 0;
}
}
