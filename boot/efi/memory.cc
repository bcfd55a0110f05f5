// The firmware's memory map: read it, allocate below a limit, leave boot services with it, and tell the
// kernel about it in the boot protocol's own form, the e820 table.
#include "boot/efi/efi.h"
#include "boot/guest/guest.h"

namespace boot {

bool efi_boot_services_gone;

namespace {

constexpr int kSlackSlots = 8;  // the map may grow while it is being asked for
constexpr efi_guid kMemoryMapTable{
    0x800f683f, 0xd08b, 0x423a, {0xa2, 0x93, 0x96, 0x5c, 0x3c, 0x6f, 0xe2, 0xb4}};

uint64_t pages_for(uint64_t size) { return size / kPage + (size % kPage != 0); }

efi_status read_map(efi_memory_map_record* map) {
  map->map_size = map->buffer_size;
  return fw::get_memory_map(&map->map_size, map->descriptors, &map->map_key, &map->desc_size,
                            &map->desc_version);
}

// ---- PCI bus mastering --------------------------------------------------------------------------

constexpr uint32_t kPciCommand = 0x04, kPciClass = 0x0a;
constexpr uint16_t kVga = 0x0300, kBridge = 0x0604, kBusMaster = 0x0004;

void stop_drivers(fw_address handle) {
  fw_address pci;
  uint64_t segment, bus, device, function;
  uint16_t device_class;
  if (fw::handle_protocol(handle, kPciIo, &pci) != EFI_SUCCESS ||
      fw::pci_location(pci, &segment, &bus, &device, &function) != EFI_SUCCESS || bus == 0 ||
      fw::pci_read16(pci, kPciClass, &device_class) != EFI_SUCCESS || device_class == kVga)
    return;
  fw::disconnect_controller(handle);
}

void close_bridge(fw_address handle) {
  fw_address pci;
  uint16_t device_class, command;
  if (fw::handle_protocol(handle, kPciIo, &pci) != EFI_SUCCESS || !pci ||
      fw::pci_read16(pci, kPciClass, &device_class) != EFI_SUCCESS || device_class != kBridge ||
      fw::pci_read16(pci, kPciCommand, &command) != EFI_SUCCESS || !(command & kBusMaster))
    return;
  if (fw::pci_write16(pci, kPciCommand, command & ~kBusMaster) != EFI_SUCCESS)
    efi_log(EFI_ERROR "Failed to disable PCI busmastering\n");
}

// Devices behind a bridge can then no longer write to memory, whatever their drivers left them doing.
void efi_disable_bus_mastering() {
  uint64_t size = 0;
  efi_status status = fw::locate_handles(kPciIo, &size, nullptr);
  if (status != EFI_BUFFER_TOO_SMALL) {
    if (status != EFI_SUCCESS && status != EFI_NOT_FOUND)
      efi_log(EFI_ERROR "Failed to locate PCI I/O handles'\n");
    return;
  }
  void* handles;
  if (fw::allocate_pool(EfiLoaderData, size, &handles) != EFI_SUCCESS) {
    efi_log(EFI_ERROR "Failed to allocate memory for 'pci_handle'\n");
    return;
  }
  status = fw::locate_handles(kPciIo, &size, handles);
  if (status == EFI_SUCCESS) {
    for (uint64_t i = 0; i < fw::handle_count(size); ++i) stop_drivers(fw::handle_at(handles, i));
    for (uint64_t i = 0; i < fw::handle_count(size); ++i) close_bridge(fw::handle_at(handles, i));
  } else {
    efi_log(EFI_ERROR "Failed to locate PCI I/O handles'\n");
  }
  fw::free_pool(handles);
}

// ---- Leaving boot services ----------------------------------------------------------------------

efi_status efi_leave_boot_services(fw_address image, void* state,
                                   efi_status (*callback)(efi_memory_map_record* map, void* state)) {
  efi_memory_map_record* map;
  efi_status status = efi_fetch_memory_map(&map, true);
  if (status != EFI_SUCCESS) return status;
  status = callback(map, state);
  if (status != EFI_SUCCESS) {
    fw::free_pool(map);
    return status;
  }
  if (opt_disable_bus_master) efi_disable_bus_mastering();

  status = fw::exit_boot_services(image, map->map_key);
  efi_boot_services_gone = true;
  if (status != EFI_INVALID_PARAMETER) return status;

  // The map has changed since it was fetched. Once more, into the same memory: nothing may be allocated any
  // more.
  status = read_map(map);
  if (status != EFI_SUCCESS) return status;
  status = callback(map, state);
  if (status != EFI_SUCCESS) return status;
  return fw::exit_boot_services(image, map->map_key);
}

// ---- The e820 table -----------------------------------------------------------------------------

// Entries that do not fit into the boot parameters page: a setup_data record.
struct e820_overflow {
  setup_data* record = nullptr;
  uint64_t size = 0;
};

efi_status efi_size_e820_overflow(e820_overflow* overflow) {
  efi_memory_map_record* map;
  efi_status status = efi_fetch_memory_map(&map, false);
  if (status != EFI_SUCCESS) return status;
  const uint32_t count = map->map_size / map->desc_size;
  constexpr uint32_t kFits = kE820MaxEntries - kSlackSlots;
  if (count > kFits) {
    overflow->size = sizeof(setup_data) + sizeof(boot_e820_entry) * (count - kFits);
    void* record;
    status = fw::allocate_pool(EfiLoaderData, overflow->size, &record);
    overflow->record = static_cast<setup_data*>(record);
  }
  if (status == EFI_SUCCESS) status = efi_setup_unaccepted_bitmap(count, map);
  fw::free_pool(map);
  return status;
}

// 0: the kernel gets no entry.
uint32_t e820_type(const efi_memory_descriptor& memory) {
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
      return efi_honours_soft_reserved() && memory.attribute & EFI_MEMORY_SP ? kE820SoftReserved : kE820Ram;
    case EfiUnusableMemory:
      return kE820Unusable;
    case EfiACPIReclaimMemory:
      return kE820Acpi;
    case EfiACPIMemoryNVS:
      return kE820Nvs;
    case EfiPersistentMemory:
      return kE820Pmem;
    case EfiUnacceptedMemoryType:
      efi_mark_unaccepted(memory.physical_start, memory.physical_start + memory.pages * kPage);
      return kE820Ram;
    default:
      return 0;
  }
}

efi_status efi_setup_e820(boot_params* params, const e820_overflow& overflow) {
  const efi_info& efi = params->efi_info;
  const uint32_t count = efi.efi_memmap_size / efi.efi_memdesc_size;
  const uint64_t map = efi.efi_memmap | uint64_t{efi.efi_memmap_hi} << 32;
  boot_e820_entry* previous = nullptr;
  boot_e820_entry* next = params->e820_table;
  uint32_t written = 0;
  for (uint32_t i = 0; i < count; ++i) {
    const auto& memory =
        *reinterpret_cast<const efi_memory_descriptor*>(map + uint64_t{i} * efi.efi_memdesc_size);
    const uint32_t type = e820_type(memory);
    if (!type) continue;
    if (previous && previous->type == type && previous->addr + previous->size == memory.physical_start) {
      previous->size += memory.pages * kPage;
      continue;
    }
    if (written == kE820MaxEntries) {
      if (!overflow.record || overflow.size < sizeof(setup_data) + sizeof(boot_e820_entry) * (count - i))
        return EFI_BUFFER_TOO_SMALL;
      next = reinterpret_cast<boot_e820_entry*>(overflow.record + 1);
    }
    *next = {.addr = memory.physical_start, .size = memory.pages * kPage, .type = type};
    previous = next++;
    ++written;
  }
  if (written > kE820MaxEntries) {
    *overflow.record = {.next = 0,
                        .type = kSetupE820Ext,
                        .len = uint32_t(sizeof(boot_e820_entry) * (written - kE820MaxEntries))};
    append_setup_data(params, overflow.record);
    written = kE820MaxEntries;
  }
  params->e820_entries = written;
  return EFI_SUCCESS;
}

}  // namespace

efi_status efi_fetch_memory_map(efi_memory_map_record** map, bool install) {
  uint64_t size = 0, key, descriptor_size;
  uint32_t version;
  if (fw::get_memory_map(&size, nullptr, &key, &descriptor_size, &version) != EFI_BUFFER_TOO_SMALL)
    return EFI_LOAD_ERROR;

  size += kSlackSlots * descriptor_size;
  void* memory;
  efi_status status = fw::allocate_pool(install ? EfiACPIReclaimMemory : EfiLoaderData,
                                        sizeof(efi_memory_map_record) + size, &memory);
  if (status != EFI_SUCCESS) return status;
  auto* record = static_cast<efi_memory_map_record*>(memory);
  // Installed first, because installing may change the map.
  if (install) status = fw::install_configuration_table(kMemoryMapTable, record);
  if (status == EFI_SUCCESS) {
    record->buffer_size = size;
    status = read_map(record);
    if (status != EFI_SUCCESS && install) fw::install_configuration_table(kMemoryMapTable, nullptr);
  }
  if (status != EFI_SUCCESS) {
    fw::free_pool(record);
    return status;
  }
  *map = record;
  return EFI_SUCCESS;
}

efi_status efi_alloc_pages_below(uint64_t size, uint64_t* address, uint64_t max) {
  const uint64_t firmware_limit = efi_firmware_is_64bit ? ~uint64_t{0} : 0xffffffff;
  if (size > firmware_limit) return EFI_OUT_OF_RESOURCES;  // 32-bit firmware would see a smaller number
  uint64_t allocated = align_down(max + 1, kPage) - 1;     // a limit inside the first page is none at all
  if (allocated > firmware_limit) allocated = firmware_limit;
  const efi_status status = fw::allocate_pages(fw::kMaxAddress, EfiLoaderData, pages_for(size), &allocated);
  if (status == EFI_SUCCESS) *address = allocated;
  return status;
}

void efi_free_pages(uint64_t size, uint64_t address) {
  if (size) fw::free_pages(address, pages_for(size));
}

efi_status exit_boot(boot_params* params, fw_address image) {
  e820_overflow overflow;
  efi_status status = efi_size_e820_overflow(&overflow);
  if (status != EFI_SUCCESS) return status;
  exit_boot_state state{.params = params, .info = &params->efi_info};
  status = efi_leave_boot_services(image, &state, fill_efi_info);
  if (status != EFI_SUCCESS) return status;
  parse_early_serial_options();  // from here on a fatal error has no other way out
  params->alt_mem_k = 0x8000;
  return efi_setup_e820(params, overflow);
}

}  // namespace boot
