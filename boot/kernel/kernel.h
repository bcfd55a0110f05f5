// The small kernel that the image carries when it is given no other. It reports over the first serial port
// what it was handed, one key=value a line, and ends the emulator through its debug-exit port. With "chain"
// on the command line it takes its RAM disk for another boot image and starts that.
#pragma once

#include <stddef.h>
#include <stdint.h>

#include "boot/lib/boot_params.h"

namespace kernel {

inline uint8_t in8(uint16_t port) {
  uint8_t value;
  asm volatile("inb %1, %0" : "=a"(value) : "Nd"(port));
  return value;
}
inline void out8(uint8_t value, uint16_t port) { asm volatile("outb %0, %1" ::"a"(value), "Nd"(port)); }

// Memory is mapped as it is.
template <typename T>
T& at(uint64_t address) {
  return *reinterpret_cast<T*>(address);
}

extern "C" {
extern char kernel_entry[], zero_end[];  // first and last byte, at their virtual addresses
extern const uint8_t filler[], filler_end[];
extern const uint64_t relocated_64;
uint64_t relocated_32();
uint64_t relocated_inverse();
extern char absolute_symbol[];
extern const uint64_t address_of_nothing;
uint64_t distance_to_nothing();
[[noreturn]] void enter_image(uint64_t entry, uint64_t params);
}

void print(const char* text);
void print_hex(uint64_t value);  // without leading zeros

// One line of the report: numbers in hexadecimal, separated by blanks.
inline void item(const char* value) { print(value); }
inline void item(uint64_t value) {
  print("0x");
  print_hex(value);
}
template <typename First, typename... Rest>
void line(const char* key, First first, Rest... rest) {
  print(key);
  print("=");
  item(first);
  ((print(" "), item(rest)), ...);
  print("\n");
}

bool same(const void* a, const void* b, size_t size);
struct sha256_text {
  char hex[65];
};
extern "C" {
void* memset(void* to, int byte, size_t size);
void* memcpy(void* to, const void* from, size_t size);
}
sha256_text sha256(const uint8_t* data, uint64_t size);

const char* command_line(const boot_params& params);  // "" without one
// What follows "name=", up to the next blank, or the text behind a bare word; nullptr without it.
const char* find_option(const char* line, const char* name);

void report_efi(const boot_params& params);  // firmware tables
[[noreturn]] void start_second_image(const boot_params& params, uint64_t physical_base, const char* options);

}  // namespace kernel
