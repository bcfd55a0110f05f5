// What the stub has instead of an operating system and a C library: port access that can be replaced, the
// early console, a small heap, the kernel command line, option parsing, strings and numbers, a formatter, CPU
// features.
//
// The stub runs on one processor in one thread, before any kernel. Rules for the 64-bit code: it may be
// loaded anywhere and nothing relocates it, so no virtual functions, no constructors of globals and no tables
// of pointers or strings (use fixed-width character arrays); the link refuses them. Globals start zeroed, and
// those that must survive the move of the image, or that the firmware's entry sets before it clears them,
// carry INITIALISED.
#pragma once

#include <stdarg.h>
#include <stddef.h>
#include <stdint.h>

#include "boot/lib/boot_params.h"

// Puts a global into initialised data even when its value is 0. A plain `int x = 0;` lands in the area that
// is cleared after the image has moved itself.
#define INITIALISED __attribute__((section(".data")))

namespace boot {

// Results that are 0 or a negative error number.
constexpr int kErrIo = -5, kErrNoMemory = -12, kErrInvalid = -22, kErrRange = -34, kErrNoData = -61,
              kErrNotSupported = -95;

constexpr uint64_t kPage = 0x1000, kLargePage = 0x200000, kGigabyte = 0x40000000;
constexpr uint64_t align_down(uint64_t value, uint64_t alignment) { return value & ~(alignment - 1); }
constexpr uint64_t align_up(uint64_t value, uint64_t alignment) {
  return align_down(value + alignment - 1, alignment);
}
inline uint64_t address_of(const void* pointer) { return reinterpret_cast<uint64_t>(pointer); }

// The boot parameters page in use; set first thing on every path.
extern boot_params* active_boot_params;

// ---- Ports and console --------------------------------------------------------------------------

struct port_access_table {
  uint8_t (*in_byte)(uint16_t port);
  void (*out_byte)(uint8_t value, uint16_t port);
  void (*out_word)(uint16_t value, uint16_t port);
};
extern port_access_table port_access_ops;
void install_direct_port_access();  // fills port_access_ops with IN and OUT

extern uint32_t serial_base_port;           // 0: no serial output
extern uint32_t screen_lines, screen_cols;  // either 0: no screen output
extern uint64_t vga_memory;                 // 0xb0000 or 0xb8000
extern uint16_t vga_port;                   // 0x3b4 or 0x3d4

void serial_port_init(uint32_t port, uint32_t baud);
void parse_early_serial_options();  // "earlyprintk" and "console"; sets up the port that they name
void serial_write_char(char c);
void console_write_str(const char* text);
void console_write_hex(uint64_t value);  // 16 lower-case digits
void boot_warn(const char* text);
// The one fatal path: the text, " -- System halted", HLT for ever.
[[noreturn]] void boot_fatal(const char* text);
[[noreturn]] void overflow_abort();
[[noreturn]] void fatal_formatted(const char* format, ...) __attribute__((format(printf, 1, 2)));

// ---- Heap ---------------------------------------------------------------------------------------

// Recorded by boot_unpack_kernel or inflate_and_place_kernel.
extern uint64_t stub_heap_base, stub_heap_limit;
extern uint8_t stub_heap_area[0x10000];
extern int32_t heap_live_count;  // blocks handed out and not given back
void* heap_alloc(int32_t size);  // 8-aligned; nullptr when it does not fit
void heap_free(void* block);     // memory comes back only when the last live block is given back

// ---- Command line -------------------------------------------------------------------------------

uint64_t command_line_address();  // of active_boot_params; 0 without one
// The length of the last "name=value" and as much of the value as fits, terminated; -1: the name never had a
// value.
int find_option_value(const char* name, char* buffer, int size);
int find_option_value_at(uint64_t address, const char* name, char* buffer, int size);
// The position (from 1) of the word, 0: not there, -1: no command line at all.
int find_option_word(const char* name);
int find_option_word_at(uint64_t address, const char* name);

// ---- Option values ------------------------------------------------------------------------------

char* next_param(char* text, char** param, char** value);  // splits in place; *value is nullptr without "="
char* skip_blanks(const char* text);
// 0 none, 1 a number, 2 and a comma follows, 3 and a range follows.
int next_int_option(char** text, int* value);
char* int_option_list(const char* text, int count, int* array);
uint64_t parse_size(const char* text, char** end);  // with suffix K to E
bool list_has_item(const char* list, const char* item);

// ---- Bytes, strings, numbers --------------------------------------------------------------------

// Warns about, and survives, an unsafe overlap.
void* memcpy(void* destination, const void* source, size_t n);
void* mem_move(void* destination, const void* source, size_t n);
void* mem_fill(void* destination, int byte, size_t n);
int mem_equal(const void* a, const void* b, size_t n);  // 0: equal, 1: different
size_t str_length(const char* text);
size_t str_length_n(const char* text, size_t limit);
int str_compare(const char* a, const char* b);
int str_compare_n(const char* a, const char* b, size_t n);
char* str_find_char(const char* text, int byte);
char* str_find(const char* haystack, const char* needle);
uint32_t parse_decimal_u32(const char* text);
uint64_t parse_u64(const char* text, char** end, unsigned base);
int64_t parse_s64(const char* text, char** end, unsigned base);
int parse_u64_strict(const char* text, unsigned base, uint64_t* value);
int parse_ulong_strict(const char* text, unsigned base, uint64_t* value);

// printf's rules without floating point, plus %ls for UTF-16 text. Returns the length that the full output
// would have.
int efi_vsnprintf(char* buffer, size_t size, const char* format, va_list arguments);
int efi_snprintf(char* buffer, size_t size, const char* format, ...);

// ---- Processor ----------------------------------------------------------------------------------

struct cpu_record {
  bool probed;
  uint32_t vendor[3];  // 12 characters
  uint32_t level, family, model;
  uint32_t features[20];
};
extern cpu_record boot_cpu;  // filled by read_cpu_features

constexpr int kFeatureTsc = 4, kFeatureRdrand = 158;  // 32 x word + bit
void read_cpu_features();                             // runs once
bool cpu_has_feature(int number);                     // probes if needed
void cpuid_query(uint32_t leaf, uint32_t subleaf, uint32_t* eax, uint32_t* ebx, uint32_t* ecx, uint32_t* edx);
bool can_toggle_eflags(uint64_t mask);

}  // namespace boot
