// UEFI tables are a header followed by pointer-sized slots, so one slot number finds a function or field on
// firmware of either width. Only what has a fixed size inside needs an offset for each.
#include "boot/firmware.h"

#include "boot/efi.h"
#include "boot/hw.h"

namespace boot {

INITIALISED uint8_t efi_firmware_is_64bit = 1;
fw_address stub_system_table;

namespace fw {
namespace {

constexpr uint32_t kTableHeader = 24, kRevisionHeader = 8;

uint64_t native_word(uint64_t address) {
  return efi_firmware_is_64bit ? hw::at<uint64_t>(address) : hw::at<uint32_t>(address);
}
uint64_t slot(uint64_t table, uint32_t header, unsigned index) {
  return native_word(table + header + index * (efi_firmware_is_64bit ? 8 : 4));
}

// ---- Calls ------------------------------------------------------------------------------------------------

// An argument that has 64 bits on every firmware. All others are as wide as the firmware.
struct wide {
  uint64_t value;
};

uint64_t value_of(wide argument) { return argument.value; }
template <typename T>
uint64_t value_of(T* argument) {
  return reinterpret_cast<uint64_t>(argument);
}
uint64_t value_of(uint64_t argument) { return argument; }

struct argument_words {
  uint32_t words[8] = {};
  int count = 0;

  void add(wide argument) {
    words[count++] = argument.value;
    words[count++] = argument.value >> 32;
  }
  template <typename T>
  void add(T argument) {
    words[count++] = value_of(argument);
  }
};

template <typename>
using native_argument = uint64_t;

// For the few functions that return something else than a status.
template <typename... Arguments>
uint64_t call_for_value(uint64_t function, Arguments... arguments) {
  if (efi_firmware_is_64bit) {
    using native_function = uint64_t(__attribute__((ms_abi))*)(native_argument<Arguments>...);
    return reinterpret_cast<native_function>(function)(value_of(arguments)...);
  }
  argument_words words;
  (words.add(arguments), ...);
  return efi_call_32bit(function, words.words);
}

template <typename... Arguments>
efi_status call(uint64_t function, Arguments... arguments) {
  const uint64_t status = call_for_value(function, arguments...);
  return efi_firmware_is_64bit ? status : (status & 0x7fffffff) | (status & 0x80000000) << 32;
}

// Functions store their results as wide as the firmware is: the rest of the 64 bits has to be 0 before. By reference,
// because the call that stores it is an argument too.
template <typename T>
efi_status keep_on_success(efi_status status, const uint64_t& result, T* out) {
  if (status == EFI_SUCCESS) *out = T(result);
  return status;
}

// ---- Slots ------------------------------------------------------------------------------------------------

enum system_slot {
  kVendor = 0,
  kConIn = 3,
  kConOut = 5,
  kRuntime = 8,
  kBoot = 9,
  kTableCount = 10,
  kTables = 11
};
enum boot_slot {
  kAllocatePages = 2,
  kFreePages = 3,
  kGetMemoryMap = 4,
  kAllocatePool = 5,
  kFreePool = 6,
  kCreateEvent = 7,
  kSetTimer = 8,
  kWaitForEvent = 9,
  kCloseEvent = 11,
  kHandleProtocol = 16,
  kLocateHandle = 19,
  kLocateDevicePath = 20,
  kInstallConfigurationTable = 21,
  kExit = 24,
  kExitBootServices = 26,
  kStall = 28,
  kDisconnectController = 31,
  kLocateProtocol = 37,
};
enum runtime_slot { kGetVariable = 6, kSetVariable = 8 };
enum file_slot { kOpen = 0, kClose = 1, kRead = 3, kGetInfo = 7 };
enum pci_slot { kPciRead = 6, kPciWrite = 7, kGetLocation = 14 };
enum gcd_slot { kGetMemorySpaceDescriptor = 4, kSetMemorySpaceAttributes = 5 };

uint64_t system_field(system_slot index) { return slot(stub_system_table, kTableHeader, index); }
uint64_t boot_service(boot_slot index) { return slot(system_field(kBoot), kTableHeader, index); }
uint64_t runtime_service(runtime_slot index) { return slot(system_field(kRuntime), kTableHeader, index); }

}  // namespace

// ---- System table -----------------------------------------------------------------------------------------

bool system_table_valid() { return hw::at<uint64_t>(stub_system_table) == 0x5453595320494249; }
uint32_t revision() { return hw::at<uint32_t>(stub_system_table + 8); }
const char16* vendor() { return static_cast<const char16*>(hw::physical(system_field(kVendor))); }
uint32_t config_table_count() { return system_field(kTableCount); }
config_table config_table_entry(uint32_t index) {
  const uint64_t entry = system_field(kTables) + index * (efi_firmware_is_64bit ? 24 : 20);
  return {hw::at<efi_guid>(entry), native_word(entry + sizeof(efi_guid))};
}
bool has_console_in() { return system_field(kConIn) != 0; }

// ---- Boot services ----------------------------------------------------------------------------------------

efi_status allocate_pages(allocate_type type, efi_memory_type memory, uint64_t pages, uint64_t* address) {
  uint64_t result = *address;
  const efi_status status = call(boot_service(kAllocatePages), type, memory, pages, &result);
  return keep_on_success(status, result, address);
}
efi_status free_pages(uint64_t address, uint64_t pages) {
  return call(boot_service(kFreePages), wide{address}, pages);
}
efi_status allocate_pool(efi_memory_type memory, uint64_t size, void** buffer) {
  uint64_t result = 0;
  const efi_status status = call(boot_service(kAllocatePool), memory, size, &result);
  if (status == EFI_SUCCESS) *buffer = reinterpret_cast<void*>(result);
  return status;
}
efi_status free_pool(void* buffer) { return call(boot_service(kFreePool), buffer); }
efi_status get_memory_map(uint64_t* size, void* map, uint64_t* key, uint64_t* descriptor_size,
                          uint32_t* descriptor_version) {
  *key = *descriptor_size = 0;
  return call(boot_service(kGetMemoryMap), size, map, key, descriptor_size, descriptor_version);
}
efi_status exit_boot_services(fw_address image, uint64_t key) {
  return call(boot_service(kExitBootServices), image, key);
}
efi_status install_configuration_table(const efi_guid& guid, const void* table) {
  return call(boot_service(kInstallConfigurationTable), &guid, table);
}

efi_status locate_protocol(const efi_guid& guid, fw_address* protocol) {
  uint64_t result = 0;
  return keep_on_success(call(boot_service(kLocateProtocol), &guid, uint64_t{0}, &result), result, protocol);
}
efi_status handle_protocol(fw_address handle, const efi_guid& guid, fw_address* protocol) {
  uint64_t result = 0;
  return keep_on_success(call(boot_service(kHandleProtocol), handle, &guid, &result), result, protocol);
}
efi_status locate_handles(const efi_guid& guid, uint64_t* size, void* buffer) {
  constexpr uint64_t kByProtocol = 2;
  return call(boot_service(kLocateHandle), kByProtocol, &guid, uint64_t{0}, size, buffer);
}
uint64_t handle_count(uint64_t size) { return size / (efi_firmware_is_64bit ? 8 : 4); }
fw_address handle_at(const void* buffer, uint64_t index) {
  return slot(reinterpret_cast<uint64_t>(buffer), 0, index);
}
efi_status locate_device_path(const efi_guid& guid, fw_address* path, fw_address* handle) {
  uint64_t rest = *path, result = 0;
  const efi_status status = call(boot_service(kLocateDevicePath), &guid, &rest, &result);
  keep_on_success(status, rest, path);
  return keep_on_success(status, result, handle);
}
efi_status disconnect_controller(fw_address handle) {
  return call(boot_service(kDisconnectController), handle, uint64_t{0}, uint64_t{0});
}

efi_status create_timer(fw_address* event) {
  constexpr uint64_t kTimer = 0x80000000, kNone = 0;
  uint64_t result = 0;
  return keep_on_success(call(boot_service(kCreateEvent), kTimer, kNone, kNone, kNone, &result), result,
                         event);
}
efi_status set_timer(fw_address event, uint64_t hundred_ns) {
  constexpr uint64_t kRelative = 2;
  return call(boot_service(kSetTimer), event, kRelative, wide{hundred_ns});
}
efi_status wait_for_event(const fw_address* events, uint32_t count, uint64_t* index) {
  uint32_t narrow[4];
  const void* list = events;
  if (!efi_firmware_is_64bit) {
    for (uint32_t i = 0; i < count; ++i) narrow[i] = events[i];
    list = narrow;
  }
  uint64_t result = 0;
  return keep_on_success(call(boot_service(kWaitForEvent), uint64_t{count}, list, &result), result, index);
}
efi_status close_event(fw_address event) { return call(boot_service(kCloseEvent), event); }
efi_status stall(uint64_t microseconds) { return call(boot_service(kStall), microseconds); }
efi_status exit(fw_address image, efi_status status) {
  // As one word the status keeps its error bit: 63 becomes 31.
  const uint64_t result = efi_firmware_is_64bit ? status : uint32_t(status | status >> 32);
  return call(boot_service(kExit), image, result, uint64_t{0}, uint64_t{0});
}

// ---- Runtime services -------------------------------------------------------------------------------------

efi_status get_variable(const char16* name, const efi_guid& vendor, uint32_t* attributes, uint64_t* size,
                        void* data) {
  return call(runtime_service(kGetVariable), name, &vendor, attributes, size, data);
}
efi_status set_variable(const char16* name, const efi_guid& vendor, uint32_t attributes, uint64_t size,
                        const void* data) {
  return call(runtime_service(kSetVariable), name, &vendor, uint64_t{attributes}, size, data);
}

// ---- Console ----------------------------------------------------------------------------------------------

efi_status output_string(const char16* text) {
  const uint64_t console = system_field(kConOut);
  return call(slot(console, 0, 1), console, text);
}
fw_address key_event() { return slot(system_field(kConIn), 0, 2); }
efi_status read_key(key* key) {
  const uint64_t console = system_field(kConIn);
  return call(slot(console, 0, 1), console, key);
}

// ---- Loaded image, files ----------------------------------------------------------------------------------

uint32_t load_options_size(fw_address loaded_image) { return slot(loaded_image, 0, 6); }
const void* load_options(fw_address loaded_image) {
  return reinterpret_cast<void*>(slot(loaded_image, 0, 7));
}
fw_address device_handle(fw_address loaded_image) { return slot(loaded_image, 0, 3); }

efi_status open_volume(fw_address file_system, fw_address* root) {
  uint64_t result = 0;
  return keep_on_success(call(slot(file_system, kRevisionHeader, 0), file_system, &result), result, root);
}
efi_status open_file(fw_address directory, const char16* name, fw_address* file) {
  constexpr wide kForReading{1}, kNoAttributes{0};
  uint64_t result = 0;
  const efi_status status =
      call(slot(directory, kRevisionHeader, kOpen), directory, &result, name, kForReading, kNoAttributes);
  return keep_on_success(status, result, file);
}
efi_status close_file(fw_address file) { return call(slot(file, kRevisionHeader, kClose), file); }
efi_status read_file(fw_address file, uint64_t* size, void* buffer) {
  return call(slot(file, kRevisionHeader, kRead), file, size, buffer);
}
efi_status get_file_info(fw_address file, const efi_guid& type, uint64_t* size, void* buffer) {
  return call(slot(file, kRevisionHeader, kGetInfo), file, &type, size, buffer);
}
efi_status load_file(fw_address load_file2, fw_address path, uint64_t* size, void* buffer) {
  constexpr uint64_t kNotBootPolicy = 0;
  return call(slot(load_file2, 0, 0), load_file2, path, kNotBootPolicy, size, buffer);
}
efi_status text_to_device_path(fw_address converter, const char16* text, fw_address* path) {
  *path = call_for_value(slot(converter, 0, 1), text);
  return *path ? EFI_SUCCESS : EFI_OUT_OF_RESOURCES;
}

// ---- Graphics ---------------------------------------------------------------------------------------------

gop_mode gop_current(fw_address gop) {
  const uint64_t mode = slot(gop, 0, 3);
  const uint64_t base = mode + (efi_firmware_is_64bit ? 24 : 16);
  return {hw::at<uint32_t>(mode), hw::at<uint32_t>(mode + 4),
          static_cast<const gop_mode_info*>(hw::physical(native_word(mode + 8))), hw::at<uint64_t>(base),
          native_word(base + 8)};
}
efi_status gop_query(fw_address gop, uint32_t mode, gop_mode_info** info) {
  uint64_t size = 0, result = 0;
  const efi_status status = call(slot(gop, 0, 0), gop, uint64_t{mode}, &size, &result);
  if (status == EFI_SUCCESS) *info = reinterpret_cast<gop_mode_info*>(result);
  return status;
}
efi_status gop_set(fw_address gop, uint32_t mode) { return call(slot(gop, 0, 1), gop, uint64_t{mode}); }
efi_status uga_get_mode(fw_address uga, uint32_t* width, uint32_t* height, uint32_t* depth,
                        uint32_t* refresh) {
  return call(slot(uga, 0, 0), uga, width, height, depth, refresh);
}

// ---- Random numbers, TPM ----------------------------------------------------------------------------------

efi_status get_random(fw_address rng, const efi_guid* algorithm, uint64_t size, void* buffer) {
  return call(slot(rng, 0, 1), rng, algorithm, size, buffer);
}
efi_status hash_log_extend(fw_address protocol, uint64_t flags, uint64_t address, uint64_t size,
                           const void* event) {
  return call(slot(protocol, 0, 2), protocol, wide{flags}, wide{address}, wide{size}, event);
}
efi_status get_event_log(fw_address protocol, uint32_t format, uint64_t* location, uint64_t* last_entry,
                         bool* truncated) {
  uint8_t cut = 0;
  *location = *last_entry = 0;
  const efi_status status =
      call(slot(protocol, 0, 1), protocol, uint64_t{format}, location, last_entry, &cut);
  if (status == EFI_SUCCESS) *truncated = cut;
  return status;
}
efi_status cc_map_pcr(fw_address cc_measurement, uint32_t pcr, uint32_t* register_index) {
  return call(slot(cc_measurement, 0, 3), cc_measurement, uint64_t{pcr}, register_index);
}

// ---- PCI --------------------------------------------------------------------------------------------------

constexpr uint64_t kTwoBytes = 1, kOnce = 1;
efi_status pci_read16(fw_address pci_io, uint32_t offset, uint16_t* value) {
  return call(slot(pci_io, 0, kPciRead), pci_io, kTwoBytes, uint64_t{offset}, kOnce, value);
}
efi_status pci_write16(fw_address pci_io, uint32_t offset, uint16_t value) {
  return call(slot(pci_io, 0, kPciWrite), pci_io, kTwoBytes, uint64_t{offset}, kOnce, &value);
}
efi_status pci_location(fw_address pci_io, uint64_t* segment, uint64_t* bus, uint64_t* device,
                        uint64_t* function) {
  *segment = *bus = *device = *function = 0;
  return call(slot(pci_io, 0, kGetLocation), pci_io, segment, bus, device, function);
}
static uint64_t pci_rom(fw_address pci_io) { return pci_io + 18 * (efi_firmware_is_64bit ? 8 : 4); }
uint64_t pci_rom_size(fw_address pci_io) { return hw::at<uint64_t>(pci_rom(pci_io)); }
const void* pci_rom_image(fw_address pci_io) {
  return reinterpret_cast<void*>(native_word(pci_rom(pci_io) + 8));
}

// ---- Others -----------------------------------------------------------------------------------------------

uint64_t apple_properties_version(fw_address properties) { return slot(properties, 0, 0); }
efi_status apple_properties_get_all(fw_address properties, void* buffer, uint64_t* size) {
  return call(slot(properties, 0, 4), properties, buffer, size);
}
efi_status clear_memory_attributes(fw_address memory_attribute, uint64_t start, uint64_t length,
                                   uint64_t attributes) {
  return call(slot(memory_attribute, 0, 2), memory_attribute, wide{start}, wide{length}, wide{attributes});
}
efi_status allow_unaccepted_memory(fw_address memory_acceptance) {
  return call(slot(memory_acceptance, 0, 0), memory_acceptance);
}
bool dxe_services_valid(fw_address dxe_services) {
  return hw::at<uint64_t>(dxe_services) == 0x565245535f455844;
}
efi_status get_memory_space(fw_address dxe_services, uint64_t address, gcd_descriptor* descriptor) {
  struct {
    gcd_descriptor head;
    uint64_t handles[2];
  } full{};
  const efi_status status =
      call(slot(dxe_services, kTableHeader, kGetMemorySpaceDescriptor), wide{address}, &full);
  if (status == EFI_SUCCESS) *descriptor = full.head;
  return status;
}
efi_status set_memory_space_attributes(fw_address dxe_services, uint64_t start, uint64_t length,
                                       uint64_t attributes) {
  return call(slot(dxe_services, kTableHeader, kSetMemorySpaceAttributes), wide{start}, wide{length},
              wide{attributes});
}

}  // namespace fw
}  // namespace boot
