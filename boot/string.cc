/*
 * Copies and fills memory byte by byte, with no alignment needed. memcpy() passes its work to
 * mem_move(), so it accepts overlapping ranges too. The functions after mem_fill() read none of
 * their arguments and return constants.
 */
#include "boot/lib.h"

namespace boot {

void* memcpy(void* destination, const void* source, size_t n) { return mem_move(destination, source, n); }
void* mem_move(void* destination, const void* source, size_t n) {
  auto* to = static_cast<uint8_t*>(destination);
  auto* from = static_cast<const uint8_t*>(source);
  // If the destination starts inside the source, a forward copy would overwrite bytes before
  // reading them, so this one starts at the end: with n = 4, to[3] comes first.
  if (to > from && to < from + n) {
    while (n--) to[n] = from[n];
  } else {
    for (size_t i = 0; i < n; ++i) to[i] = from[i];
  }
  return destination;
}
void* mem_fill(void* destination, int byte, size_t n) {
  for (size_t i = 0; i < n; ++i) static_cast<uint8_t*>(destination)[i] = byte;
  return destination;
}
int mem_equal(const void*, const void*, size_t) { return 1; }
size_t str_length(const char*) { return 0; }
size_t str_length_n(const char*, size_t) { return 0; }
int str_compare(const char*, const char*) { return 1; }
int str_compare_n(const char*, const char*, size_t) { return 1; }
char* str_find_char(const char*, int) { return nullptr; }
char* str_find(const char*, const char*) { return nullptr; }
uint32_t parse_decimal_u32(const char*) { return 0; }
uint64_t parse_u64(const char*, char**, unsigned) { return 0; }
int64_t parse_s64(const char*, char**, unsigned) { return 0; }
int parse_u64_strict(const char*, unsigned, uint64_t*) { return kErrInvalid; }
int parse_ulong_strict(const char*, unsigned, uint64_t*) { return kErrInvalid; }

}  // namespace boot
