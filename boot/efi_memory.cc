#include "boot/efi.h"
#include "boot/guest.h"
#include "boot/guids.h"
#include "boot/hw.h"

namespace boot {

bool efi_boot_services_gone;

namespace {

constexpr efi_guid kMemoryMapTable{
    0x800f683f, 0xd08b, 0x423a, {0xa2, 0x93, 0x96, 0x5c, 0x3c, 0x6f, 0xe2, 0xb4}};

// The map grows while it is being fetched and converted: by the allocations made for it.
constexpr uint64_t kSlackDescriptors = 8;

uint64_t page_count(uint64_t size) { return size / kPage + (size % kPage != 0); }

efi_status refetch_memory_map(efi_memory_map_record* map) {
  map->map_size = map->buffer_size;
  return fw::get_memory_map(&map->map_size, map->descriptors, &map->map_key, &map->desc_size,
                            &map->desc_version);
}

// ---- Leaving boot services --------------------------------------------------------------------------------

bool read_class(fw_address pci, uint16_t* device_class) {
  return fw::pci_read16(pci, 0x0a, device_class) == EFI_SUCCESS;
}

// Drivers would switch bus mastering on again, and bridges stop it for everything behind them.
void quiesce_device(fw_address handle, fw_address pci) {
  constexpr uint16_t kVgaDisplay = 0x0300;
  uint64_t segment, bus, device, function;
  uint16_t device_class;
  if (fw::pci_location(pci, &segment, &bus, &device, &function) || !bus) return;
  if (!read_class(pci, &device_class) || device_class == kVgaDisplay) return;
  fw::disconnect_controller(handle);
}

void close_bridge(fw_address pci) {
  constexpr uint16_t kPciBridge = 0x0604, kCommand = 0x04, kBusMaster = 0x0004;
  uint16_t device_class, command;
  if (!read_class(pci, &device_class) || device_class != kPciBridge) return;
  if (fw::pci_read16(pci, kCommand, &command) || !(command & kBusMaster)) return;
  if (fw::pci_write16(pci, kCommand, command & ~kBusMaster))
    efi_log(EFI_ERROR "Failed to disable PCI busmastering\n");
}

void efi_disable_bus_mastering() {
  uint64_t size = 0;
  efi_status status = fw::locate_handles(kPciIo, &size, nullptr);
  if (status != EFI_BUFFER_TOO_SMALL) {
    if (status != EFI_SUCCESS && status != EFI_NOT_FOUND)
      efi_log(EFI_ERROR "Failed to locate PCI I/O handles'\n");
    return;
  }
  void* handles;
  if (fw::allocate_pool(EfiLoaderData, size, &handles)) {
    efi_log(EFI_ERROR "Failed to allocate memory for 'pci_handle'\n");
    return;
  }
  if (fw::locate_handles(kPciIo, &size, handles)) {
    efi_log(EFI_ERROR "Failed to locate PCI I/O handles'\n");
    size = 0;
  }
  for (int pass = 0; pass < 2; ++pass) {
    for (uint64_t i = 0; i < fw::handle_count(size); ++i) {
      const fw_address handle = fw::handle_at(handles, i);
      fw_address pci = 0;
      if (fw::handle_protocol(handle, kPciIo, &pci) || !pci) continue;
      pass ? close_bridge(pci) : quiesce_device(handle, pci);
    }
  }
  fw::free_pool(handles);
}

efi_status efi_leave_boot_services(fw_address image, void* state,
                                   efi_status (*callback)(efi_memory_map_record* map, void* state)) {
  efi_memory_map_record* map;
  efi_status status = efi_fetch_memory_map(&map, true);
  if (status) return status;
  status = callback(map, state);
  if (status) {
    fw::free_pool(map);
    return status;
  }
  if (opt_disable_bus_master) efi_disable_bus_mastering();

  efi_boot_services_gone = true;
  status = fw::exit_boot_services(image, map->map_key);
  if (status != EFI_INVALID_PARAMETER) return status;
  // The map has changed since it was fetched. Once more, into the same memory: nothing may be allocated any
  // longer.
  status = refetch_memory_map(map);
  if (!status) status = callback(map, state);
  return status ? status : fw::exit_boot_services(image, map->map_key);
}

// ---- The e820 table ---------------------------------------------------------------------------------------

struct e820_overflow {
  setup_data head;
  boot_e820_entry entries[];
};

constexpr uint32_t kNoE820Entry = 0;

uint32_t e820_type_of(const efi_memory_descriptor& memory) {
  switch (memory.type) {
    case EfiReservedMemoryType:
    case EfiRuntimeServicesCode:
    case EfiRuntimeServicesData:
    case EfiMemoryMappedIO:
    case EfiMemoryMappedIOPortSpace:
    case EfiPalCode:
      return kE820Reserved;
    case EfiLoaderCode:
    case EfiLoaderData:
    case EfiBootServicesCode:
    case EfiBootServicesData:
    case EfiConventionalMemory:
      return memory.attribute & EFI_MEMORY_SP && efi_honours_soft_reserved() ? kE820SoftReserved : kE820Ram;
    case EfiUnusableMemory:
      return kE820Unusable;
    case EfiACPIReclaimMemory:
      return kE820Acpi;
    case EfiACPIMemoryNVS:
      return kE820Nvs;
    case EfiPersistentMemory:
      return kE820Pmem;
    case EfiUnacceptedMemoryType:
      return kE820Ram;
    default:
      return kNoE820Entry;
  }
}

efi_status efi_setup_e820(boot_params* params, e820_overflow* overflow, uint64_t overflow_size) {
  const efi_info& info = params->efi_info;
  const uint64_t map = info.efi_memmap | uint64_t{info.efi_memmap_hi} << 32;
  const uint32_t count = info.efi_memmap_size / info.efi_memdesc_size;
  boot_e820_entry* last = nullptr;
  uint32_t written = 0;
  for (uint32_t i = 0; i < count; ++i) {
    const auto& memory = hw::at<efi_memory_descriptor>(map + uint64_t{i} * info.efi_memdesc_size);
    const uint64_t size = memory.pages * kPage;
    const uint32_t type = e820_type_of(memory);
    if (type == kNoE820Entry) continue;
    if (memory.type == EfiUnacceptedMemoryType)
      efi_mark_unaccepted(memory.physical_start, memory.physical_start + size);
    if (last && last->type == type && last->addr + last->size == memory.physical_start) {
      last->size += size;
      continue;
    }
    if (written == kE820MaxEntries &&
        (!overflow || overflow_size < sizeof(setup_data) + sizeof(boot_e820_entry) * uint64_t{count - i}))
      return EFI_BUFFER_TOO_SMALL;
    last = written < kE820MaxEntries ? &params->e820_table[written]
                                     : &overflow->entries[written - kE820MaxEntries];
    *last = {memory.physical_start, size, type};
    ++written;
  }
  if (written > kE820MaxEntries) {
    overflow->head = {0, kSetupE820Ext, uint32_t(sizeof(boot_e820_entry) * (written - kE820MaxEntries))};
    append_setup_data(params, &overflow->head);
    written = kE820MaxEntries;
  }
  params->e820_entries = written;
  return EFI_SUCCESS;
}

// Everything whose size depends on the map has to be allocated while that is still possible.
efi_status efi_size_e820_overflow(e820_overflow** overflow, uint64_t* size) {
  efi_memory_map_record* map;
  efi_status status = efi_fetch_memory_map(&map, false);
  if (status) return status;
  const uint32_t count = map->map_size / map->desc_size, room = kE820MaxEntries - kSlackDescriptors;
  if (count > room) {
    *size = sizeof(setup_data) + sizeof(boot_e820_entry) * uint64_t{count - room};
    void* record = nullptr;
    status = fw::allocate_pool(EfiLoaderData, *size, &record);
    *overflow = static_cast<e820_overflow*>(record);
  }
  if (!status) status = efi_setup_unaccepted_bitmap(count, map);
  fw::free_pool(map);
  return status;
}

}  // namespace

efi_status efi_fetch_memory_map(efi_memory_map_record** map, bool install) {
  uint64_t size = 0, key, desc_size;
  uint32_t version;
  if (fw::get_memory_map(&size, nullptr, &key, &desc_size, &version) != EFI_BUFFER_TOO_SMALL)
    return EFI_LOAD_ERROR;
  size += kSlackDescriptors * desc_size;

  void* memory;
  const efi_memory_type type = install ? EfiACPIReclaimMemory : EfiLoaderData;
  efi_status status = fw::allocate_pool(type, sizeof(efi_memory_map_record) + size, &memory);
  if (status) return status;
  auto* record = static_cast<efi_memory_map_record*>(memory);
  if (install) {  // first, because installing may itself allocate and so change the map
    status = fw::install_configuration_table(kMemoryMapTable, record);
    if (status) {
      fw::free_pool(record);
      return status;
    }
  }
  record->buffer_size = size;
  status = refetch_memory_map(record);
  if (status) {
    if (install) fw::install_configuration_table(kMemoryMapTable, nullptr);
    fw::free_pool(record);
    return status;
  }
  *map = record;
  return EFI_SUCCESS;
}

efi_status efi_alloc_pages_below(uint64_t size, uint64_t* address, uint64_t max) {
  const uint64_t firmware_limit = efi_firmware_is_64bit ? ~uint64_t{0} : 0xffffffff;
  if (size > firmware_limit) return EFI_OUT_OF_RESOURCES;  // 32-bit firmware would see a smaller number
  uint64_t highest = align_down(max + 1, kPage) - 1;       // a limit inside the first page is none at all
  if (highest > firmware_limit) highest = firmware_limit;
  const efi_status status = fw::allocate_pages(fw::kMaxAddress, EfiLoaderData, page_count(size), &highest);
  if (!status) *address = highest;
  return status;
}

void efi_free_pages(uint64_t size, uint64_t address) {
  if (size) fw::free_pages(address, page_count(size));
}

bool efi_honours_soft_reserved() { return !opt_nosoftreserve; }

efi_status exit_boot(boot_params* params, fw_address image) {
  e820_overflow* overflow = nullptr;
  uint64_t overflow_size = 0;
  efi_status status = efi_size_e820_overflow(&overflow, &overflow_size);
  if (status) return status;
  exit_boot_state state{params, &params->efi_info};
  status = efi_leave_boot_services(image, &state, fill_efi_info);
  if (status) return status;
  params->alt_mem_k = 0x8000;
  return efi_setup_e820(params, overflow, overflow_size);
}

}  // namespace boot
