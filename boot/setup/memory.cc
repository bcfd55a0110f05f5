/*
 * Asks the BIOS about memory in three independent ways and leaves the answers in boot_page.
 */
#include "boot/setup/setup.h"

namespace setup {
namespace {

constexpr uint32_t kSmap = 0x534d4150;

void read_e820() {
  static boot_e820_entry entry;
  int count = 0;
  uint32_t next = 0;
  do {
    bios_registers in = bios_input(0xe820, next, sizeof(entry), kSmap);
    in.edi = reinterpret_cast<uint32_t>(&entry);
    const bios_registers out = bios(0x15, in);
    // Ends the list but keeps the entries read so far.
    if (out.eflags & kCarry) break;
    if (out.eax != kSmap) {  // not an answer to this question: then none of them were
      count = 0;
      break;
    }
    boot_page.e820_table[count++] = entry;
    next = out.ebx;
  } while (next && count < kE820MaxEntries);
  boot_page.e820_entries = count;
}

void read_e801() {
  bios_registers r = bios(0x15, 0xe801);
  if (r.eflags & kCarry) return;
  if (uint16_t(r.ecx) || uint16_t(r.edx)) {
    r.eax = r.ecx;
    r.ebx = r.edx;
  }
  constexpr uint32_t kUpTo16M = 15 << 10;
  const uint32_t low = uint16_t(r.eax);
  if (low > kUpTo16M) return;
  // BX counts 64 KB blocks above 16 MB and is added only if the memory below has no gap: 256
  // blocks give 16384 + 15360 = 31744 KB.
  boot_page.alt_mem_k = low == kUpTo16M ? (uint16_t(r.ebx) << 6) + low : low;
}

}  // namespace

void detect_memory() {
  read_e820();
  read_e801();
  boot_page.screen_info.ext_mem_k = bios(0x15, 0x8800).eax;
}

}  // namespace setup
