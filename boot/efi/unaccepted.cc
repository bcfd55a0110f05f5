// Tells the firmware that memory may be left unaccepted, and makes the bitmap in which guest/unaccepted.cc
// records it for the kernel.
#include "boot/efi/efi.h"
#include "boot/guest/guest.h"

namespace boot {
namespace {

constexpr efi_guid kMemoryAcceptance{
    0xc5a010fe, 0x38a7, 0x4531, {0x8a, 0x4a, 0x05, 0x00, 0xd2, 0xfd, 0x16, 0x49}};
constexpr uint64_t kUnit = kLargePage;

}  // namespace

void efi_allow_unaccepted_memory() {
  fw_address protocol;
  if (fw::locate_protocol(kMemoryAcceptance, &protocol) != EFI_SUCCESS) return;
  if (fw::allow_unaccepted_memory(protocol) != EFI_SUCCESS)
    efi_log(EFI_ERROR "Memory acceptance protocol failed\n");
}

efi_status efi_setup_unaccepted_bitmap(uint32_t count, efi_memory_map_record* map) {
  if (const uint64_t existing = efi_get_config_table(kUnacceptedMemoryTable)) {
    unaccepted_memory_table = reinterpret_cast<efi_unaccepted_memory*>(existing);
    if (unaccepted_memory_table->version == 1) return EFI_SUCCESS;
    efi_log(EFI_ERROR "Unknown version of unaccepted memory table\n");
    return EFI_UNSUPPORTED;
  }

  uint64_t start = ~uint64_t{0}, end = 0;
  for (uint32_t i = 0; i < count; ++i) {
    const auto& memory = *reinterpret_cast<efi_memory_descriptor*>(map->descriptors + i * map->desc_size);
    if (memory.type != EfiUnacceptedMemoryType) continue;
    if (memory.physical_start < start) start = memory.physical_start;
    const uint64_t memory_end = memory.physical_start + memory.pages * kPage;
    if (memory_end > end) end = memory_end;
  }
  if (start > end) return EFI_SUCCESS;

  start = align_down(start, kUnit);
  end = align_up(end, kUnit);
  // Whole words: that is how the bitmap is read.
  const uint64_t size = (end - start + 8 * kUnit - 1) / (8 * kUnit);
  const uint64_t allocated = sizeof(efi_unaccepted_memory) + align_up(size, 8);
  void* memory;
  efi_status status = fw::allocate_pool(EfiACPIReclaimMemory, allocated, &memory);
  if (status != EFI_SUCCESS) {
    efi_log(EFI_ERROR "Failed to allocate unaccepted memory config table\n");
    return status;
  }
  mem_fill(memory, 0, allocated);
  auto* table = static_cast<efi_unaccepted_memory*>(memory);
  table->version = 1;
  table->unit_size = kUnit;
  table->phys_base = start;
  table->size = size;
  status = fw::install_configuration_table(kUnacceptedMemoryTable, table);
  if (status != EFI_SUCCESS) {
    fw::free_pool(table);
    efi_log(EFI_ERROR "Failed to install unaccepted memory config table!\n");
    return status;
  }
  unaccepted_memory_table = table;
  return EFI_SUCCESS;
}

}  // namespace boot
