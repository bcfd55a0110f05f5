// The 16-bit set-up program: what a BIOS boot loader runs. It asks the firmware about the machine, sets the
// display up, and hands the boot parameters page to the 32-bit entry of the protected-mode image.
//
//   start.S      entry, BIOS calls, the jump to 32-bit mode
//   header.S     the first bytes of the file: headers for firmware and for boot loaders
//   main.cc      the sequence
//   console.cc   output, early serial port, formatter
//   cmdline.cc   command line
//   cpu.cc       is this processor good enough
//   memory.cc    memory map
//   disks.cc     BIOS disk data
//   video.cc     choice of the video mode, saved screen
//   adapters.cc  the three kinds of video card
//   menu.cc      the list of modes to choose from
//   leave.cc     A20, interrupt controllers, descriptor tables
//
// Everything lies in one 64 KB segment: code, data, heap and stack. Code and data have fixed room
// (link/setup.lds), so small counts; there is no 64-bit division. Other segments are reached with peek and
// poke. The stack may be as small as 1,024 bytes, BIOS calls included, so buffers are globals or on the heap.
#pragma once

#include "boot/lib/boot_params.h"

namespace setup {

extern "C" {
extern boot_params boot_page;
extern const setup_header loaded_header;  // as the loader filled it in
extern uint8_t setup_start[], setup_end[];

struct bios_registers {
  uint32_t edi, esi, ebp, reserved, ebx, edx, ecx, eax;
  uint16_t gs, fs, es, ds;
  uint32_t eflags;
};
void bios_call(int interrupt, const bios_registers* in, bios_registers* out);
[[noreturn]] void enter_protected_mode(uint32_t entry, uint32_t params);
void print_text(const char* text);
[[noreturn]] void setup_main();
}

constexpr uint32_t kCarry = 1;

// A call that failed unless the BIOS says otherwise: carry set, segments as they are now, everything else 0.
bios_registers bios_input(uint32_t eax, uint32_t ebx = 0, uint32_t ecx = 0, uint32_t edx = 0);
inline bios_registers bios(int interrupt, const bios_registers& in) {
  bios_registers out;
  bios_call(interrupt, &in, &out);
  return out;
}
inline bios_registers bios(int interrupt, uint32_t eax, uint32_t ebx = 0, uint32_t ecx = 0,
                           uint32_t edx = 0) {
  return bios(interrupt, bios_input(eax, ebx, ecx, edx));
}
inline uint8_t high(uint32_t reg) { return reg >> 8; }

// ---- Machine ------------------------------------------------------------------------------------

inline uint8_t in8(uint16_t port) {
  uint8_t value;
  asm volatile("inb %1, %0" : "=a"(value) : "Nd"(port));
  return value;
}
inline void out8(uint8_t value, uint16_t port) { asm volatile("outb %0, %1" ::"a"(value), "Nd"(port)); }
inline void out16(uint16_t value, uint16_t port) { asm volatile("outw %0, %1" ::"a"(value), "Nd"(port)); }
inline void io_delay() { out8(0, 0x80); }
inline uint16_t data_segment() {
  uint16_t segment;
  asm("movw %%ds, %0" : "=rm"(segment));
  return segment;
}
uint8_t peek8(uint16_t segment, uint16_t offset);
uint16_t peek16(uint16_t segment, uint16_t offset);
void poke16(uint16_t segment, uint16_t offset, uint16_t value);
[[noreturn]] void halt();

void clear(void* start, uint32_t size);
void copy(void* to, const void* from, uint32_t size);

// ---- Console ------------------------------------------------------------------------------------

void put_char(char c);
void print(const char* format, ...);  // %d %x %X %c %s, width, '0', '-'
void format_text(char* buffer, const char* format, ...);
void early_console();

// ---- Command line -------------------------------------------------------------------------------

// Position of the word from 1, 0 without it. No command line, or one above 1 MB that cannot be read from
// here: -1, which callers take for "present".
int find_word(const char* name);
// Copies the value of the last "name=value", cut to the buffer. Its full length, or -1.
int find_value(const char* name, char* buffer, int size);
uint32_t parse_number(const char** text, unsigned base);  // base 0: by prefix
bool starts_with(const char* text, const char* prefix);

// ---- Heap: between the program and the stack ----------------------------------------------------

extern uint8_t* heap_next;
extern uint8_t* heap_limit;  // equal to setup_end when the loader allows no heap
inline void reset_heap() { heap_next = setup_end; }
inline bool heap_has(uint32_t size) { return int(heap_limit - heap_next) >= int(size); }
template <typename T>
T* heap_take(uint32_t count) {  // 2-aligned; the caller asked heap_has
  heap_next += reinterpret_cast<uint32_t>(heap_next) & 1;
  T* block = reinterpret_cast<T*>(heap_next);
  heap_next += count * sizeof(T);
  return block;
}

// ---- Steps --------------------------------------------------------------------------------------

bool validate_processor();  // prints what is missing
int processor_level();      // 3 to 15, 64 with long mode
void detect_memory();
void query_disks();
void set_video();
[[noreturn]] void leave_real_mode();

}  // namespace setup
