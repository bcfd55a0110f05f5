// The pieces of the small kernel that the image carries by default.
#pragma once

#include <stdint.h>

namespace kernel {

inline uint8_t in8(uint16_t port) {
  uint8_t value;
  asm volatile("inb %1, %0" : "=a"(value) : "Nd"(port));
  return value;
}
inline void out8(uint8_t value, uint16_t port) { asm volatile("outb %0, %1" ::"a"(value), "Nd"(port)); }

void print(const char* text);
void print_hex(uint64_t value);  // without leading zeros

inline void line(const char* key, const char* value) {
  print(key);
  print("=");
  print(value);
  print("\n");
}
inline void line(const char* key, uint64_t value) {
  print(key);
  print("=0x");
  print_hex(value);
  print("\n");
}

}  // namespace kernel
