/*
 * Copies, fills and compares memory, searches terminated strings and parses numbers. Both copy
 * functions ask starts_inside whether a forward copy would overwrite source bytes before they are
 * read; only then does mem_move go backwards. The parsers end their loops on digit_value, which
 * gives a non-digit a value above any base up to 16. The strict ones report overflow and trailing
 * text, while the others wrap and stop at the first foreign character.
 */
#include "boot/lib/hw.h"
#include "boot/lib/lib.h"

namespace boot {
namespace {

using unaligned_word = uint64_t __attribute__((aligned(1), may_alias));

// Copying 8 bytes from 100 to 104 gives 4 < 8, so it overlaps harmfully; a destination below the
// source does not count, as a forward copy handles it.
bool starts_inside(const void* destination, const void* source, size_t n) {
  return uintptr_t(destination) > uintptr_t(source) && uintptr_t(destination) - uintptr_t(source) < n;
}

constexpr unsigned kNoDigit = 99;

unsigned digit_value(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  const char lower = c | 0x20;
  return lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : kNoDigit;
}

// Base 0 is resolved from the text: 16, 8 or 10. "0x" without a hex digit behind it counts as
// octal, so parse_u64 reads the 0 and stops at the x.
const char* skip_base_prefix(const char* text, unsigned* base) {
  const bool hex = text[0] == '0' && (text[1] | 0x20) == 'x';
  if (!*base) *base = hex && digit_value(text[2]) != kNoDigit ? 16 : text[0] == '0' ? 8 : 10;
  return *base == 16 && hex ? text + 2 : text;
}

}  // namespace

void* memcpy(void* destination, const void* source, size_t n) {
  if (starts_inside(destination, source, n)) {
    boot_warn("Avoiding potentially unsafe overlapping memcpy()!");
    return mem_move(destination, source, n);
  }
  hw::copy_forward(destination, source, n);
  return destination;
}

void* mem_move(void* destination, const void* source, size_t n) {
  if (!starts_inside(destination, source, n)) {
    hw::copy_forward(destination, source, n);
    return destination;
  }
  auto* to = static_cast<uint8_t*>(destination);
  auto* from = static_cast<const uint8_t*>(source);
  // Each word is loaded before its store, and the store only hits source bytes that were already
  // read, even when the blocks are less than 8 bytes apart.
  for (; n >= 8; n -= 8)
    *reinterpret_cast<unaligned_word*>(to + n - 8) = *reinterpret_cast<const unaligned_word*>(from + n - 8);
  while (n--) to[n] = from[n];
  return destination;
}

void* mem_fill(void* destination, int byte, size_t n) {
  auto* to = static_cast<uint8_t*>(destination);
  // The multiplication repeats the byte: 0xab becomes 0xabababababababab. The cast first drops the
  // upper bits of the int.
  const uint64_t word = uint64_t{uint8_t(byte)} * 0x0101010101010101;
  for (; n >= 8; n -= 8, to += 8) *reinterpret_cast<unaligned_word*>(to) = word;
  while (n--) *to++ = byte;
  return destination;
}

// Returns 0 when the blocks are equal and 1 when they differ.
int mem_equal(const void* a, const void* b, size_t n) {
  auto *x = static_cast<const uint8_t*>(a), *y = static_cast<const uint8_t*>(b);
  while (n && *x == *y) --n, ++x, ++y;
  return n != 0;
}

size_t str_length(const char* text) { return str_length_n(text, ~size_t{0}); }

size_t str_length_n(const char* text, size_t limit) {
  size_t length = 0;
  while (length < limit && text[length]) ++length;
  return length;
}

int str_compare(const char* a, const char* b) {
  while (*a && *a == *b) ++a, ++b;
  return uint8_t(*a) - uint8_t(*b);
}

int str_compare_n(const char* a, const char* b, size_t n) {
  for (; n; --n, ++a, ++b) {
    if (*a != *b) return uint8_t(*a) < uint8_t(*b) ? -1 : 1;
    // Both strings end here together, so nothing behind their terminators is read.
    if (!*a) break;
  }
  return 0;
}

// The match is tested before the terminator, so searching for 0 finds the end of the string.
char* str_find_char(const char* text, int byte) {
  for (; *text != char(byte); ++text)
    if (!*text) return nullptr;
  return const_cast<char*>(text);
}

char* str_find(const char* haystack, const char* needle) {
  const size_t length = str_length(needle);
  for (;; ++haystack) {
    if (str_compare_n(haystack, needle, length) == 0) return const_cast<char*>(haystack);
    if (!*haystack) return nullptr;
  }
}

uint32_t parse_decimal_u32(const char* text) {
  uint32_t value = 0;
  for (; digit_value(*text) < 10; ++text) value = value * 10 + digit_value(*text);
  return value;
}

uint64_t parse_u64(const char* text, char** end, unsigned base) {
  text = skip_base_prefix(text, &base);
  uint64_t value = 0;
  for (; digit_value(*text) < base; ++text) value = value * base + digit_value(*text);
  if (end) *end = const_cast<char*>(text);
  return value;
}

int64_t parse_s64(const char* text, char** end, unsigned base) {
  return *text == '-' ? -parse_u64(text + 1, end, base) : parse_u64(text, end, base);
}

// Accepts one leading '+' and one trailing newline. `value` is written only on success.
int parse_u64_strict(const char* text, unsigned base, uint64_t* value) {
  if (*text == '+') ++text;
  const char* const digits = text = skip_base_prefix(text, &base);
  uint64_t result = 0;
  for (; digit_value(*text) < base; ++text) {
    if (__builtin_mul_overflow(result, uint64_t{base}, &result) ||
        __builtin_add_overflow(result, uint64_t{digit_value(*text)}, &result))
      return kErrRange;
  }
  if (text == digits) return kErrInvalid;
  if (*text == '\n') ++text;
  if (*text) return kErrInvalid;
  *value = result;
  return 0;
}

int parse_ulong_strict(const char* text, unsigned base, uint64_t* value) {
  return parse_u64_strict(text, base, value);
}

}  // namespace boot
