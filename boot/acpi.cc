/*
 * Finds the ACPI root pointer and, through it, the SRAT, from which it collects the memory that is
 * not hot-pluggable. locate_acpi_rsdp asks the boot parameters, then EFI, then scans low memory.
 * read_srat_immovable does not search: it takes the address from the command line or from
 * acpi_rsdp_addr, so a located address has to be stored there first. Throughout, 0 means that
 * nothing was found.
 */
#include "boot/lib/hw.h"
#include "boot/random.h"

namespace boot {

// Only as many entries count as read_srat_immovable returned. After a 0 there may still be some
// from a walk that was given up.
memory_region immovable_regions[kMaxImmovableRegions];

namespace {

constexpr efi_guid kAcpi2Table{0x8868e871, 0xe4f1, 0x11d3, {0xbc, 0x22, 0x00, 0x80, 0xc7, 0x3c, 0x88, 0x81}};
constexpr efi_guid kAcpi1Table{0xeb9d2d30, 0x2d88, 0x11d3, {0x9a, 0x16, 0x00, 0x90, 0x27, 0x3f, 0xc1, 0x4d}};

// Revisions below 2 end after rsdt, at 20 bytes; the fields from length on may be read only from
// revision 2.
struct PACKED acpi_rsdp {
  char signature[8];
  uint8_t checksum;
  char oem[6];
  uint8_t revision;
  uint32_t rsdt;
  uint32_t length;
  uint64_t xsdt;
  uint8_t extended_checksum, reserved[3];
};
struct PACKED acpi_table {
  char signature[4];
  uint32_t length;
  uint8_t rest[28];
};
struct PACKED memory_affinity {
  uint8_t type, length;
  uint8_t domain[6];
  uint64_t base, size;
  uint32_t reserved;
  uint32_t flags;
};
static_assert(sizeof(acpi_rsdp) == 36 && sizeof(acpi_table) == 36 && offsetof(memory_affinity, flags) == 28);
constexpr uint8_t kMemoryAffinity = 1;
// The SRAT has 12 more bytes between the common 36-byte header and its first entry.
constexpr uint32_t kHotPluggable = 1 << 1, kSratHeader = 48;

// A table is valid when all its bytes, the checksum included, add up to 0 modulo 256: 0xf0 + 0x10
// wraps to 0.
uint8_t sum_of(const uint8_t* bytes, int count) {
  uint8_t sum = 0;
  while (count--) sum += *bytes++;
  return sum;
}

uint64_t scan_for_rsdp(uint32_t start, uint32_t end) {
  // The structure lies on a 16-byte boundary. mem_equal gives 0 for a match, and bytes[15] is the
  // revision, which decides whether the longer checksum must hold too.
  for (uint32_t at = start; at < end; at += 16) {
    auto* bytes = static_cast<const uint8_t*>(hw::physical(at));
    if (mem_equal(bytes, "RSD PTR ", 8) == 0 && sum_of(bytes, 20) == 0 &&
        (bytes[15] < 2 || sum_of(bytes, sizeof(acpi_rsdp)) == 0))
      return at;
  }
  return 0;
}

uint64_t efi_rsdp() {
  if (!efi_find_system_table(active_boot_params))
    boot_fatal("EFI support advertised, but unable to locate system table.");
  uint64_t array = 0;
  uint32_t count;
  if (efi_config_table_array(active_boot_params, &array, &count) || !array)
    boot_fatal("EFI config table not found.");
  const uint64_t rsdp = efi_find_config_table(active_boot_params, array, count, kAcpi2Table);
  return rsdp ? rsdp : efi_find_config_table(active_boot_params, array, count, kAcpi1Table);
}

uint64_t rsdp_in_use() {
  // Room for 0x, 16 hex digits and the final 0.
  char text[19];
  uint64_t address;
  if (find_option_value("acpi_rsdp", text, sizeof(text)) > 0 && parse_ulong_strict(text, 16, &address) == 0 &&
      address)
    return address;
  return active_boot_params->acpi_rsdp_addr;
}

uint64_t find_srat(uint64_t rsdp_address, bool prefer_rsdt) {
  const acpi_rsdp& rsdp = hw::at<acpi_rsdp>(rsdp_address);
  const bool narrow = prefer_rsdt || rsdp.revision <= 1 || !rsdp.xsdt;
  const uint64_t root = narrow ? rsdp.rsdt : rsdp.xsdt;
  const uint32_t entry_size = narrow ? 4 : 8;
  if (!root) return 0;
  const uint32_t length = hw::at<acpi_table>(root).length;
  // Also keeps the subtraction below from wrapping when the length is shorter than the header.
  if (length < sizeof(acpi_table) + entry_size) return 0;
  // Drops a partial last entry: a length of 50 leaves 14 bytes, which hold one 8-byte entry.
  const uint64_t end = root + sizeof(acpi_table) + (length - sizeof(acpi_table)) / entry_size * entry_size;
  for (uint64_t at = root + sizeof(acpi_table); at < end; at += entry_size) {
    const uint64_t table = narrow ? hw::at<uint32_t>(at) : hw::at<uint64_t>(at);
    if (table && mem_equal(hw::at<acpi_table>(table).signature, "SRAT", 4) == 0) return table;
  }
  return 0;
}

}  // namespace

uint64_t locate_acpi_rsdp() {
  if (active_boot_params->acpi_rsdp_addr) return active_boot_params->acpi_rsdp_addr;
  if (efi_boot_kind(active_boot_params) != kEfiNone) {
    if (const uint64_t rsdp = efi_rsdp()) return rsdp;
  }
  // The word at 0x40e is a real-mode segment, so 0x9fc0 stands for address 0x9fc00.
  const uint32_t extended_bios_data = hw::at<uint16_t>(0x40e) * 16;
  if (extended_bios_data > 0x400) {
    if (const uint64_t rsdp = scan_for_rsdp(extended_bios_data, extended_bios_data + 0x400)) return rsdp;
  }
  return scan_for_rsdp(0xe0000, 0x100000);
}

int read_srat_immovable() {
  char acpi[10];
  const int length = find_option_value("acpi", acpi, sizeof(acpi));
  if (length == 3 && str_compare(acpi, "off") == 0) return 0;
  const uint64_t rsdp = rsdp_in_use();
  if (!rsdp) return 0;
  const uint64_t srat = find_srat(rsdp, length == 4 && str_compare(acpi, "rsdt") == 0);
  if (!srat) return 0;

  const uint64_t end = srat + hw::at<acpi_table>(srat).length;
  int count = 0;
  // The type and length bytes must lie inside the table before they are read.
  for (uint64_t at = srat + kSratHeader; at + 2 < end;) {
    const memory_affinity& memory = hw::at<memory_affinity>(at);
    // A zero length would keep the walk on this entry forever.
    if (!memory.length) return 0;
    at += memory.length;
    if (memory.type != kMemoryAffinity) continue;
    if (!(memory.flags & kHotPluggable) && memory.size)
      immovable_regions[count++] = {memory.base, memory.size};
    // Filling the last slot gives up the whole result, so at most kMaxImmovableRegions - 1 regions
    // are reported and the index stays inside the array.
    if (count >= kMaxImmovableRegions) return 0;
  }
  return count;
}

}  // namespace boot
