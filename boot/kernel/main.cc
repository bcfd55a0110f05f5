/*
 * Checks that the kernel was loaded and relocated correctly, then prints the processor state and
 * the boot parameters as lines on the serial port. Control starts in kernel_main, which runs the
 * self-checks first and then hands the parameter page to one report function after another. Their
 * output goes through line() to print and print_hex, which poll the port and keep no state. The
 * run ends by starting a second image or by writing to the debug-exit port.
 */
#include "boot/kernel/filler.h"
#include "boot/kernel/kernel.h"

namespace kernel {
namespace {

constexpr uint16_t kSerialPort = 0x3f8, kDebugExitPort = 0x501;

// The verdict words of the report; a failed check is printed and the run goes on.
const char* passed(bool ok) { return ok ? "ok" : "wrong"; }

// Each term reads an address that was stored or computed in a different way, and one wrong term
// fails the whole check. The two about nothing must come out as 0 wherever the kernel was placed.
bool addresses_right(uint64_t virtual_base) {
  return relocated_64 == virtual_base && relocated_32() == virtual_base &&
         relocated_inverse() == reinterpret_cast<uint64_t>(absolute_symbol) && !address_of_nothing &&
         !distance_to_nothing();
}

// The generator starts from its fixed state and gives one byte for each byte compared, so a single
// lost or added byte also upsets the comparison of what follows.
bool filler_right() {
  FillerBytes expected;
  for (const uint8_t* byte = filler; byte < filler_end; ++byte)
    if (*byte != expected.Next()) return false;
  return true;
}

void report_processor(uint64_t cr3) {
  uint64_t cr0, cr4, flags;
  asm volatile("mov %%cr0, %0; mov %%cr4, %1; pushf; pop %2" : "=r"(cr0), "=r"(cr4), "=r"(flags));
  line("cr0", cr0);
  line("cr3", cr3);
  line("cr4", cr4);
  // Bit 12 of CR4 is LA57, which turns on five-level paging.
  line("paging_levels", cr4 >> 12 & 1 ? "5" : "4");
  // sidt stores a 2-byte limit directly followed by an 8-byte base. Unpacked, the compiler would
  // put 6 bytes of padding between them and `base` would not match.
  struct __attribute__((packed)) {
    uint16_t limit;
    uint64_t base;
  } idt;
  asm volatile("sidt %0" : "=m"(idt));
  line("idt_limit", idt.limit);
}

void report_screen(const screen_info& s) {
  line("text_screen", s.orig_video_mode, s.orig_video_cols, s.orig_video_lines, s.orig_video_points);
  line("cursor", s.orig_x, s.orig_y);
  line("adapter", s.orig_video_isVGA);
  line("frame_buffer", s.lfb_width, s.lfb_height, s.lfb_depth, s.lfb_linelength, s.lfb_base, s.lfb_size);
  line("colours", s.red_size, s.red_pos, s.green_size, s.green_pos, s.blue_size, s.blue_pos, s.rsvd_size,
       s.rsvd_pos);
  line("video_capabilities", s.capabilities, s.ext_lfb_base);
}

void report_memory(const boot_params& p) {
  // e820_count caps the number at the 128 entries that the table holds.
  for (int i = 0; i < e820_count(p); ++i)
    line("e820", p.e820_table[i].addr, p.e820_table[i].size, p.e820_table[i].type);
  line("alt_mem_k", p.alt_mem_k);
  line("ext_mem_k", p.screen_info.ext_mem_k);
  // The header has room for the low halves only; the high ones are in the ext_ fields. An image at
  // 0x1000 with an extension of 1 lies at 0x100001000.
  const uint64_t disk = p.hdr.ramdisk_image | uint64_t{p.ext_ramdisk_image} << 32;
  const uint64_t size = p.hdr.ramdisk_size | uint64_t{p.ext_ramdisk_size} << 32;
  line("ramdisk", disk, size);
  // Without a RAM disk the address means nothing, so the hash is left out.
  if (size) line("ramdisk_sha256", sha256(&at<uint8_t>(disk), size).hex);
}

void report_setup_data(const boot_params& p) {
  // The records form a linked list by physical address, and a `next` of 0 ends it.
  for (uint64_t node = p.hdr.setup_data; node; node = at<setup_data>(node).next)
    line("setup_data", at<setup_data>(node).type, at<setup_data>(node).len);
}

void report_disks(const boot_params& p) {
  for (int i = 0; i < p.eddbuf_entries; ++i) {
    const edd_info& disk = p.eddbuf[i];
    line("edd", disk.device, disk.version, disk.interface_support, disk.legacy_max_cylinder,
         disk.legacy_max_head, disk.legacy_sectors_per_track);
  }
  for (int i = 0; i < p.edd_mbr_sig_buf_entries; ++i) line("mbr_signature", p.edd_mbr_sig_buffer[i]);
}

}  // namespace

void print(const char* text) {
  for (; *text; ++text) {
    // Bit 5 of the line status register says that the transmitter can take another byte; writing
    // earlier could lose one.
    while (!(in8(kSerialPort + 5) & 0x20)) {
    }
    out8(*text, kSerialPort);
  }
}
void print_hex(uint64_t value) {
  // 64 bits need at most 16 digits, and the last byte stays 0 to end the text.
  char digits[17] = {};
  int at = 16;
  // Digits are stored from the right: 0x1a0 puts '0', 'a' and '1' at 15, 14 and 13. Testing after
  // the store makes 0 print as "0".
  do digits[--at] = "0123456789abcdef"[value & 15];
  while (value >>= 4);
  print(digits + at);
}

// Goes by size and does not stop at a 0 byte, so it suits identifiers as well as text. A size of 0
// counts as equal.
bool same(const void* a, const void* b, size_t size) {
  for (size_t i = 0; i < size; ++i)
    if (static_cast<const uint8_t*>(a)[i] != static_cast<const uint8_t*>(b)[i]) return false;
  return true;
}

const char* command_line(const boot_params& params) {
  const uint64_t address = params.hdr.cmd_line_ptr | uint64_t{params.ext_cmd_line_ptr} << 32;
  return address ? &at<const char>(address) : "";
}

// Compares at the start of each word and accepts only a complete name. In "chained chain=x" the
// name "chain" fails at the 'e', the rest of that word is skipped, and the result points to "x".
// It points into the command line itself, which goes on behind the value, so the caller must stop
// at the blank.
const char* find_option(const char* line, const char* name) {
  while (*line) {
    while (*line == ' ') ++line;
    const char* rest = name;
    while (*rest && *line == *rest) ++line, ++rest;
    if (!*rest && (*line == '=' || *line == ' ' || !*line)) return line + (*line == '=');
    while (*line && *line != ' ') ++line;
  }
  return nullptr;
}

extern "C" void kernel_main(boot_params* params, uint64_t physical_base, uint64_t virtual_base,
                            uint64_t cr3) {
  const boot_params& p = *params;
  print("\n");  // whatever the firmware left on the line
  line("kernel", "running");
  line("addresses", passed(addresses_right(virtual_base)));
  line("filler", passed(filler_right()));
  line("boot_params", reinterpret_cast<uint64_t>(params));
  line("physical_base", physical_base);
  line("virtual_base", virtual_base);
  report_processor(cr3);
  line("loader", p.hdr.type_of_loader);
  line("loadflags", p.hdr.loadflags);
  line("command_line", command_line(p));
  report_memory(p);
  line("acpi_rsdp", p.acpi_rsdp_addr);
  if (p.acpi_rsdp_addr) line("acpi_signature", passed(same(&at<char>(p.acpi_rsdp_addr), "RSD PTR ", 8)));
  line("vid_mode", p.hdr.vid_mode);
  report_screen(p.screen_info);
  report_disks(p);
  line("speedstep", p.ist_info.signature, p.ist_info.command, p.ist_info.event, p.ist_info.perf_level);
  line("keyboard", p.kbd_status);
  line("sentinel", p.sentinel);
  line("tboot_addr", p.tboot_addr);
  line("secure_boot", p.secure_boot);
  report_setup_data(p);
  report_efi(p);
  // A bare "chain" at the end of the line gives an empty text, not nullptr, and still starts the
  // second image. That call does not return, so "end=ok" is missing from such a report.
  if (const char* options = find_option(command_line(p), "chain"))
    start_second_image(p, physical_base, options);
  line("end", "ok");
  out8(0x10, kDebugExitPort);
}

}  // namespace kernel

extern "C" {  // g++ calls these by itself
void* memset(void* to, int byte, size_t size) {
  // The string instruction advances its destination register, so it works on a copy and `to`
  // remains for the result.
  void* start = to;
  asm volatile("rep stosb" : "+D"(start), "+c"(size) : "a"(byte) : "memory");
  return to;
}
// Copies upwards from the first byte, so the ranges must not overlap with `to` inside the source.
void* memcpy(void* to, const void* from, size_t size) {
  void* start = to;
  asm volatile("rep movsb" : "+D"(start), "+S"(from), "+c"(size) : : "memory");
  return to;
}
}
