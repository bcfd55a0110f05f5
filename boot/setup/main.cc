/*
 * Runs the set-up steps in order and provides the register sets, far memory access and block
 * copies they use. setup_main copies the loader's header first, because the console, the command
 * line and the heap depend on it. The steps after that leave their answers in boot_page, and the
 * last one does not return.
 */
#include "boot/setup/setup.h"

namespace setup {

// The page that the kernel gets; everything else of this program is left behind.
__attribute__((section(".bss.boot_params"))) boot_params boot_page;

__attribute__((section(".bss.first"))) uint8_t* heap_next;
__attribute__((section(".bss.first"))) uint8_t* heap_limit;

namespace {

constexpr uint8_t kCanUseHeap = 0x80;

void copy_header() {
  copy(&boot_page.hdr, &loaded_header, sizeof(loaded_header));
  constexpr uint16_t kOldCommandLineMagic = 0xa33f;
  // Loaders of the old boot protocol leave the pointer 0 and put a magic number and an offset into
  // this segment instead.
  if (boot_page.hdr.cmd_line_ptr || peek16(data_segment(), 0x20) != kOldCommandLineMagic) return;
  const uint16_t offset = peek16(data_segment(), 0x22);
  // An offset inside the part that moves with the program counts from this segment, a larger one
  // from 0x9000: there 0x9800 becomes linear 0x99800.
  const uint32_t segment = offset < boot_page.hdr.setup_move_size ? data_segment() : 0x9000;
  boot_page.hdr.cmd_line_ptr = (segment << 4) + offset;
}

void find_heap() {
  // Equal pointers mean an empty heap, and that is how it stays if the loader does not offer one.
  heap_next = heap_limit = setup_end;
  if (!(boot_page.hdr.loadflags & kCanUseHeap)) {
    print("WARNING: Ancient bootloader, some functionality may be limited!\n");
    return;
  }
  // Leaves 1,024 bytes below this frame for the stack, whatever the loader's heap end says.
  const uint32_t stack_end = reinterpret_cast<uint32_t>(__builtin_frame_address(0)) - 1024;
  // The boot protocol stores the end less 0x200, so 0xde00 stands for 0xe000.
  uint32_t end = boot_page.hdr.heap_end_ptr + 512;
  if (end > stack_end) end = stack_end;
  heap_limit = reinterpret_cast<uint8_t*>(end);
}

void set_up_keyboard() {
  boot_page.kbd_status = bios(0x16, 0x0200).eax;
  bios(0x16, 0x0305);  // fastest repeat rate, shortest delay
}

void query_speedstep() {
  if (processor_level() <= 5) return;                             // some old BIOSes crash
  const bios_registers r = bios(0x15, 0xe980, 0, 0, 0x47534943);  // "GSIC"
  boot_page.ist_info = {.signature = r.eax, .command = r.ebx, .event = r.ecx, .perf_level = r.edx};
}

}  // namespace

void setup_main() {
  copy_header();
  early_console();
  if (find_word("debug")) print("early console in setup code\n");
  find_heap();
  // Must come before query_speedstep, which would find level 0 and skip its call.
  if (!validate_processor()) {
    print("Unable to boot - please use a kernel appropriate for your CPU.\n");
    halt();
  }
  bios(0x15, 0xec00, 2);  // the system will run in long mode
  detect_memory();
  set_up_keyboard();
  query_speedstep();
  query_disks();
  set_video();
  leave_real_mode();
}

bios_registers bios_input(uint32_t eax, uint32_t ebx, uint32_t ecx, uint32_t edx) {
  bios_registers r;
  clear(&r, sizeof(r));
  r.eax = eax;
  r.ebx = ebx;
  r.ecx = ecx;
  r.edx = edx;
  r.ds = r.es = data_segment();
  asm("movw %%fs, %0" : "=rm"(r.fs));
  asm("movw %%gs, %0" : "=rm"(r.gs));
  r.eflags = kCarry;
  return r;
}

uint8_t peek8(uint16_t segment, uint16_t offset) {
  uint8_t value;
  // FS keeps the new segment afterwards, so callers must not count on its value.
  asm volatile("movw %1, %%fs; movb %%fs:(%2), %0" : "=q"(value) : "r"(segment), "r"(uint32_t{offset}));
  return value;
}
uint16_t peek16(uint16_t segment, uint16_t offset) {
  // The offset wraps within the segment: at 0xffff the high byte comes from offset 0.
  return peek8(segment, offset) | peek8(segment, offset + 1) << 8;
}
void poke16(uint16_t segment, uint16_t offset, uint16_t value) {
  asm volatile("movw %1, %%fs; movw %0, %%fs:(%2)" ::"r"(value), "r"(segment), "r"(uint32_t{offset})
               : "memory");
}

void halt() {
  // An interrupt ends hlt, hence the loop.
  for (;;) asm volatile("hlt");
}

void clear(void* start, uint32_t size) {
  asm volatile("rep stosb" : "+D"(start), "+c"(size) : "a"(0) : "memory");
}
void copy(void* to, const void* from, uint32_t size) {
  asm volatile("rep movsb" : "+D"(to), "+S"(from), "+c"(size) : : "memory");
}

}  // namespace setup

extern "C" {  // g++ calls these by itself
void* memset(void* to, int byte, uint32_t size) {
  // stosb moves its pointer on, while memset has to return the original one.
  void* start = to;
  asm volatile("rep stosb" : "+D"(start), "+c"(size) : "a"(byte) : "memory");
  return to;
}
void* memcpy(void* to, const void* from, uint32_t size) {
  setup::copy(to, from, size);
  return to;
}
}
