#include "boot/setup/setup.h"

namespace setup {
namespace {

constexpr int kParameterBytes = 0x4a, kBytesPerSector = 24;  // offset in the parameter block

// The two readers are not inlined: their registers would stay on the small stack while query_disks prints.

// False when the BIOS has no extended services for the drive.
[[gnu::noinline]] bool read_drive(uint8_t drive, edd_info* info) {
  clear(info, sizeof(*info));
  bios_registers r = bios(0x13, 0x4100, 0x55aa, 0, drive);
  if (r.eflags & kCarry || uint16_t(r.ebx) != 0xaa55) return false;
  info->device = drive;
  info->version = high(r.eax);
  info->interface_support = r.ecx;

  info->params[0] = kParameterBytes;
  bios_registers in = bios_input(0x4800, 0, 0, drive);
  in.esi = reinterpret_cast<uint32_t>(info->params);
  bios(0x13, in);

  in = bios_input(0x0800, 0, 0, drive);
  in.es = 0;
  r = bios(0x13, in);
  if (!(r.eflags & kCarry)) {
    info->legacy_max_cylinder = high(r.ecx) + ((r.ecx & 0xc0) << 2);
    info->legacy_max_head = high(r.edx);
    info->legacy_sectors_per_track = r.ecx & 0x3f;
  }
  return true;
}

[[gnu::noinline]] void read_mbr_signature(uint8_t drive, const edd_info& info) {
  uint32_t sector = info.params[kBytesPerSector] | info.params[kBytesPerSector + 1] << 8;
  if (!sector) sector = 512;
  // Aligned as a linear address, so that no transfer crosses a 64 KB boundary.
  const uint32_t base = data_segment() << 4;
  const uint32_t start = base + reinterpret_cast<uint32_t>(setup_end);
  const uint32_t buffer = (start + sector - 1) / sector * sector - base;
  if (heap_limit == setup_end || buffer + sector > boot_page.hdr.heap_end_ptr) return;

  auto* bytes = reinterpret_cast<uint8_t*>(buffer);
  clear(bytes, sector);
  if (bios(0x13, 0x0201, buffer, 1, drive).eflags & kCarry) return;
  const int slot = drive - 0x80;
  copy(&boot_page.edd_mbr_sig_buffer[slot], bytes + 0x1b8, 4);
  if (bytes[sector - 2] == 0x55 && bytes[sector - 1] == 0xaa) boot_page.edd_mbr_sig_buf_entries = slot + 1;
}

}  // namespace

void query_disks() {
  bool signatures = true;
  char value[8];
  if (find_value("edd", value, sizeof(value)) > 0) {
    const auto is = [&](const char* word, int length) { return starts_with(value, word) && !value[length]; };
    if (is("off", 3)) return;
    if (is("skipmbr", 7) || is("skip", 4)) signatures = false;
  }
  const bool quiet = find_word("quiet");
  if (!quiet) print("Probing EDD (edd=off to disable)... ");
  for (int drive = 0x80; drive < 0x90; ++drive) {
    edd_info info;
    if (read_drive(drive, &info) && boot_page.eddbuf_entries < 6)
      boot_page.eddbuf[boot_page.eddbuf_entries++] = info;
    if (signatures) read_mbr_signature(drive, info);
  }
  if (!quiet) print("ok\n");
}

}  // namespace setup
