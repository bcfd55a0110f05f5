// Where the kernel goes on the boot-protocol path: a random place in free memory and, apart from it, a random
// virtual address; and the ACPI tables that say which memory is there to stay.
#pragma once

#include "boot/boot.h"

namespace boot {

// Chooses both addresses. `*output` stays when there is no choice, `*virtual_address` when randomising is
// switched off.
void pick_kernel_addresses(uint64_t payload, uint64_t payload_size, uint64_t* output, uint64_t needed,
                           uint64_t* virtual_address);

// A hash over build banner and boot parameters, mixed with what the processor offers. `purpose` only names
// the caller.
uint64_t boot_random_u64(const char* purpose);

struct memory_region {
  uint64_t start, size;
};
constexpr int kMaxImmovableRegions = 2048;
extern memory_region immovable_regions[kMaxImmovableRegions];  // memory that is not hot-pluggable

// The physical address, 0 when there is none; fatal when EFI tables are announced but absent.
uint64_t locate_acpi_rsdp();
int read_srat_immovable();  // fills immovable_regions and returns how many there are; 0 on any problem

}  // namespace boot
