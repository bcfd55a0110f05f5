// The way out of real mode: interrupts off, the whole address space open, flat segments.
#include "boot/setup/setup.h"

namespace setup {
namespace {

void stop_interrupts() {
  if (const uint32_t hook = boot_page.hdr.realmode_swtch) {
    asm volatile("lcallw *%0" ::"m"(hook) : "eax", "ebx", "ecx", "edx", "esi", "edi", "memory", "cc");
    return;
  }
  asm volatile("cli");
  out8(0x80, 0x70);  // no NMI
  io_delay();
}

// The 8042's buffers; false without a controller or when it never becomes idle.
bool keyboard_controller_idle() {
  constexpr uint8_t kOutputFull = 1, kInputFull = 2;
  int absent = 32;
  for (int rounds = 100000; rounds; --rounds) {
    io_delay();
    const uint8_t status = in8(0x64);
    if (status == 0xff && !--absent) return false;
    if (status & kOutputFull) {
      io_delay();
      in8(0x60);
    } else if (!(status & kInputFull)) {
      return true;
    }
  }
  return false;
}

// With the 21st address line off, FFFF:0210 is 0000:0200.
bool a20_on(int rounds) {
  const uint16_t saved = peek16(0, 0x200);
  uint16_t word = saved;
  bool on = false;
  while (!on && rounds--) {
    poke16(0, 0x200, ++word);
    io_delay();
    on = peek16(0xffff, 0x210) != word;
  }
  poke16(0, 0x200, saved);
  return on;
}

bool enable_a20() {
  constexpr int kShort = 32, kLong = 2097152;
  for (int attempt = 0; attempt < 255; ++attempt) {
    if (a20_on(kShort)) return true;
    bios(0x15, 0x2401);
    if (a20_on(kShort)) return true;

    const bool has_controller = keyboard_controller_idle();
    if (a20_on(kShort)) return true;  // the BIOS may have been slow
    if (has_controller) {
      out8(0xd1, 0x64);
      keyboard_controller_idle();
      out8(0xdf, 0x60);
      keyboard_controller_idle();
      out8(0xff, 0x64);
      keyboard_controller_idle();
      if (a20_on(kLong)) return true;
    }
    out8((in8(0x92) & ~1) | 2, 0x92);  // bit 0 would reset the machine
    if (a20_on(kLong)) return true;
  }
  return false;
}

constexpr uint64_t kDescriptors[] = {0, 0, 0x00cf9b000000ffff, 0x00cf93000000ffff, 0x0000890010000067};

struct __attribute__((packed)) table_register {
  uint16_t limit;
  uint32_t base;
};

}  // namespace

void leave_real_mode() {
  stop_interrupts();
  if (!enable_a20()) {
    print("A20 gate not responding, unable to boot...\n");
    halt();
  }
  // The coprocessor, then the interrupt controllers: everything masked but the line between the two.
  out8(0, 0xf0);
  io_delay();
  out8(0, 0xf1);
  io_delay();
  out8(0xff, 0xa1);
  io_delay();
  out8(0xfb, 0x21);
  io_delay();

  const uint32_t base = data_segment() << 4;
  const table_register interrupts{0, 0};
  const table_register descriptors{sizeof(kDescriptors) - 1, base + reinterpret_cast<uint32_t>(kDescriptors)};
  asm volatile("lidtl %0; lgdtl %1" ::"m"(interrupts), "m"(descriptors));
  enter_protected_mode(boot_page.hdr.code32_start, base + reinterpret_cast<uint32_t>(&boot_page));
}

}  // namespace setup
