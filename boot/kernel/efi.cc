// What EFI firmware and the boot image left in configuration tables.
#include "boot/kernel/kernel.h"

namespace kernel {
namespace {

// With 4 + 2 + 2 + 8 = 16 bytes there is no padding, so report_efi can compare a guid with raw
// table memory over sizeof(guid).
struct guid {
  uint32_t a;
  uint16_t b, c;
  uint8_t d[8];
};

struct known_table {
  guid id;
  void (*report)(uint64_t table);
};

// The size comes first and the seed from offset 4. The line gives the number of zero bytes rather
// than the seed, so a seed wiped to zeros shows two equal numbers.
void report_seed(uint64_t table) {
  const uint32_t size = at<uint32_t>(table);
  uint32_t zeros = 0;
  for (uint32_t i = 0; i < size; ++i) zeros += !at<uint8_t>(table + 4 + i);
  line("random_seed", size, zeros);
}
void report_ramdisk(uint64_t table) { line("ramdisk_table", at<uint64_t>(table), at<uint64_t>(table + 8)); }

// The events of PCR 9 in the crypto-agile log: type, size of the data, and its tag.
void report_event_log(uint64_t table) {
  const uint32_t size = at<uint32_t>(table);
  line("event_log", size, at<uint32_t>(table + 4), at<uint8_t>(table + 8));
  // The walk below knows only the layout that the value 2 marks, and an empty log has no first
  // event to take digest sizes from.
  if (at<uint8_t>(table + 8) != 2 || !size) return;
  const uint64_t log = table + 9, end = log + size;
  // The first event, in the old format, lists the digest algorithms and their sizes.
  const uint64_t algorithms = log + 32 + 24;
  // The first event has a 32-byte header that ends with the size of its data. If that is 37, the
  // next event starts at log + 69.
  uint64_t event = log + 32 + at<uint32_t>(log + 28);
  while (event + 12 <= end) {
    const uint32_t pcr = at<uint32_t>(event), type = at<uint32_t>(event + 4);
    uint64_t next = event + 12;
    uint64_t sha256_at = 0;
    // A digest carries its algorithm but not its length, so the list in the first event tells how
    // far to step. A SHA-256 digest (0xb) listed with 32 bytes moves `next` by 2 + 32.
    for (uint32_t digests = at<uint32_t>(event + 8); digests; --digests) {
      const uint16_t algorithm = at<uint16_t>(next);
      next += 2;
      if (algorithm == 0xb) sha256_at = next;
      for (uint32_t i = 0; i < at<uint32_t>(algorithms); ++i)
        if (at<uint16_t>(algorithms + 4 + i * 4) == algorithm) next += at<uint16_t>(algorithms + 6 + i * 4);
    }
    const uint32_t data = at<uint32_t>(next);
    if (pcr == 9) {
      char digest[65] = {};
      // The high half of a byte comes first: 0xa7 gives 'a' at an even i and '7' at the odd one
      // after it. Without a SHA-256 digest the text stays empty.
      for (int i = 0; sha256_at && i < 64; ++i)
        digest[i] = "0123456789abcdef"[at<uint8_t>(sha256_at + i / 2) >> (i % 2 ? 0 : 4) & 15];
      line("pcr9_event", type, data, at<uint32_t>(next + 4), digest);
    }
    event = next + 4 + data;
  }
}
void report_memory_map(uint64_t table) {
  line("memory_map_table", at<uint64_t>(table), at<uint64_t>(table + 8));
}
void report_unaccepted(uint64_t table) {
  line("unaccepted_table", at<uint32_t>(table), at<uint64_t>(table + 16));
}

constexpr known_table kTables[] = {
    {{0x1ce1e5bc, 0x7ceb, 0x42f2, {0x81, 0xe5, 0x8a, 0xad, 0xf1, 0x80, 0xf5, 0x7b}}, report_seed},
    {{0x5568e427, 0x68fc, 0x4f3d, {0xac, 0x74, 0xca, 0x55, 0x52, 0x31, 0xcc, 0x68}}, report_ramdisk},
    {{0xb7799cb0, 0xeca2, 0x4943, {0x96, 0x67, 0x1f, 0xae, 0x07, 0xb7, 0x47, 0xfa}}, report_event_log},
    {{0x800f683f, 0xd08b, 0x423a, {0xa2, 0x93, 0x96, 0x5c, 0x3c, 0x6f, 0xe2, 0xb4}}, report_memory_map},
    {{0xd5d1de3c, 0x105c, 0x44f9, {0x9e, 0xa9, 0xbc, 0xef, 0x98, 0x12, 0x00, 0x31}}, report_unaccepted},
};

}  // namespace

void report_efi(const boot_params& params) {
  const efi_info& efi = params.efi_info;
  const bool is64 = efi.efi_loader_signature == kEfiSignature64;
  if (!is64 && efi.efi_loader_signature != kEfiSignature32) {
    line("efi", "none");
    return;
  }
  line("efi", is64 ? "64" : "32", efi.efi_memdesc_size, efi.efi_memmap_size);
  const uint64_t system_table = efi.efi_systab | uint64_t{efi.efi_systab_hi} << 32;
  line("system_table", same(&at<char>(system_table), "IBI SYST", 8) ? "ok" : "wrong");
  // Pointers in the table are 8 or 4 bytes wide, which moves the entry count and the array pointer
  // behind it.
  const uint32_t count = at<uint32_t>(system_table + (is64 ? 0x68 : 0x40));
  uint64_t entry = is64 ? at<uint64_t>(system_table + 0x70) : at<uint32_t>(system_table + 0x44);
  // An entry is a 16-byte identifier and a pointer, hence 16 + 8 or 16 + 4 bytes.
  for (uint32_t i = 0; i < count; ++i, entry += is64 ? 24 : 20) {
    for (const known_table& known : kTables)
      if (same(&at<char>(entry), &known.id, sizeof(guid)))
        known.report(is64 ? at<uint64_t>(entry + 16) : at<uint32_t>(entry + 16));
  }
}

}  // namespace kernel
