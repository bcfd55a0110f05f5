/*
 * Reaches the firmware's tables and protocols by position and hides whether their pointers have 8
 * bytes or 4. A wrapper picks its function with function_at; call then passes the arguments
 * through a native ms_abi pointer or, cut into 32-bit words, through efi_call_32bit, and brings
 * the status to 64 bits. Pointers and handles that the firmware returns land in 64-bit slots
 * first, and store copies them out on success. The services are found through stub_system_table,
 * so it and efi_firmware_is_64bit must be set before the first of these calls.
 */
#include "boot/efi/firmware.h"

#include "boot/efi/efi.h"
#include "boot/lib/hw.h"

namespace boot {

INITIALISED uint8_t efi_firmware_is_64bit = 1;
fw_address stub_system_table;

namespace fw {
namespace {

// Firmware pointers and sizes have its own width, so a record's members lie at one offset on 64-bit firmware
// and at another on 32-bit firmware.
uint64_t pointer_at(fw_address record, unsigned offset64, unsigned offset32) {
  return efi_firmware_is_64bit ? hw::at<uint64_t>(record + offset64) : hw::at<uint32_t>(record + offset32);
}
uint32_t word_at(fw_address record, unsigned offset64, unsigned offset32) {
  return hw::at<uint32_t>(record + (efi_firmware_is_64bit ? offset64 : offset32));
}

// A function is the n-th pointer behind the head of its table.
constexpr unsigned kServicesHead = 24, kNoHead = 0, kRevisionHead = 8;
// The head has the same size on both widths; only the pointers behind it shrink. Boot service 5
// lies at 24 + 40 = 64 or at 24 + 20 = 44. Any member of pointer size can be read this way, not
// just functions.
uint64_t function_at(fw_address table, unsigned head, unsigned index) {
  return pointer_at(table, head + 8 * index, head + 4 * index);
}

// An argument that has 64 bits everywhere: 32-bit firmware takes it as two words.
struct wide {
  uint64_t value;
};

// The arguments of one call, which may need at most eight words. Words that are not used stay 0
// and are passed along, since efi_call_32bit takes an array of eight.
struct words32 {
  uint32_t words[8] = {};
  int count = 0;
  void add(uint32_t word) { words[count++] = word; }
  void add(wide both) {
    add(uint32_t(both.value));
    add(uint32_t(both.value >> 32));
  }
};

constexpr uint64_t bits(uint64_t value) { return value; }
constexpr uint64_t bits(wide both) { return both.value; }
uint64_t bits(const void* pointer) { return reinterpret_cast<uint64_t>(pointer); }
// Cuts sizes, counts and addresses to the 32 bits that such firmware expects, so they must be
// below 4 GB there. A parameter that is 64 bits wide even in 32-bit firmware has to come as wide,
// or the arguments after it would move up by one word.
constexpr uint32_t narrow(uint64_t value) { return value; }
constexpr wide narrow(wide both) { return both; }
uint32_t narrow(const void* pointer) { return reinterpret_cast<uint64_t>(pointer); }

// Gives uint64_t for whatever type, so that the pack expands to one 64-bit parameter per argument.
template <typename>
using word64 = uint64_t;

// The plain result, for the few functions that return no status.
template <typename... Arguments>
uint64_t call_plain(uint64_t function, Arguments... arguments) {
  if (efi_firmware_is_64bit) {
    using native = uint64_t(__attribute__((ms_abi))*)(word64<Arguments>...);
    // Widening is harmless for narrower parameters: ms_abi gives each integer a whole register or
    // 8-byte stack slot, and the function reads just the part it needs.
    return reinterpret_cast<native>(function)(bits(arguments)...);
  }
  words32 words;
  (words.add(narrow(arguments)), ...);
  return efi_call_32bit(function, words.words);
}

template <typename... Arguments>
efi_status call(uint64_t function, Arguments... arguments) {
  const uint64_t status = call_plain(function, arguments...);
  // 32-bit firmware marks errors in bit 31, the constants here in bit 63. 0x80000005 becomes
  // 0x8000000000000005, which is EFI_BUFFER_TOO_SMALL; a warning such as 4 has no such bit and
  // stays as it is.
  constexpr uint64_t kError32 = 1u << 31;
  if (efi_firmware_is_64bit || !(status & kError32)) return status;
  return (status & ~kError32) | kEfiError;
}

fw_address boot_services() { return pointer_at(stub_system_table, 0x60, 0x3c); }
fw_address runtime_services() { return pointer_at(stub_system_table, 0x58, 0x38); }
fw_address console_in() { return pointer_at(stub_system_table, 0x30, 0x24); }
fw_address console_out() { return pointer_at(stub_system_table, 0x40, 0x2c); }

template <typename... Arguments>
efi_status boot_service(unsigned index, Arguments... arguments) {
  return call(function_at(boot_services(), kServicesHead, index), arguments...);
}
// For protocols that begin with their functions. The protocol's own address goes first, as the
// function's This argument.
template <typename... Arguments>
efi_status protocol(fw_address self, unsigned index, Arguments... arguments) {
  return call(function_at(self, kNoHead, index), self, arguments...);
}
// For protocols that begin with a 64-bit revision, which takes 8 bytes on both widths.
template <typename... Arguments>
efi_status protocol_with_revision(fw_address self, unsigned index, Arguments... arguments) {
  return call(function_at(self, kRevisionHead, index), self, arguments...);
}

// Stores what the firmware wrote into a slot of its own width; the slot started with a cleared upper half. It
// is looked at only here, after the call whose status is the other argument.
efi_status store(efi_status status, uint64_t* to, const uint64_t& slot) {
  if (status == EFI_SUCCESS) *to = slot;
  return status;
}

constexpr uint32_t kByProtocol = 2;

}  // namespace

// ---- System table -------------------------------------------------------------------------------

bool system_table_valid() { return hw::at<uint64_t>(stub_system_table) == 0x5453595320494249; }
uint32_t revision() { return hw::at<uint32_t>(stub_system_table + 8); }
const char16* vendor() { return &hw::at<char16>(pointer_at(stub_system_table, 0x18, 0x18)); }
uint32_t config_table_count() { return word_at(stub_system_table, 0x68, 0x40); }
// An entry is a 16-byte GUID and a pointer, without padding on 32-bit firmware. The index is not
// checked and must be below config_table_count().
config_table config_table_entry(uint32_t index) {
  const fw_address entry =
      pointer_at(stub_system_table, 0x70, 0x44) + index * (efi_firmware_is_64bit ? 24 : 20);
  return {hw::at<efi_guid>(entry), pointer_at(entry, 16, 16)};
}
bool has_console_in() { return console_in(); }

// ---- Boot services ------------------------------------------------------------------------------

efi_status allocate_pages(allocate_type type, efi_memory_type memory, uint64_t pages, uint64_t* address) {
  // The slot starts with the caller's address because kMaxAddress and kAtAddress read it as the
  // limit or the place wanted.
  uint64_t slot = *address;
  return store(boot_service(2, type, memory, pages, &slot), address, slot);
}
// A physical address has 64 bits in 32-bit firmware too, while the page count has the firmware's
// own width.
efi_status free_pages(uint64_t address, uint64_t pages) { return boot_service(3, wide{address}, pages); }
efi_status get_memory_map(uint64_t* size, void* map, uint64_t* key, uint64_t* descriptor_size,
                          uint32_t* descriptor_version) {
  // Both slots are copied out whatever the status, since a caller that learns the needed size also
  // wants the descriptor size. size itself goes to the firmware directly: 32-bit firmware sees and
  // changes only its low half, so the upper half must be 0 on entry.
  uint64_t key_slot = 0, size_slot = 0;
  const efi_status status = boot_service(4, size, map, &key_slot, &size_slot, descriptor_version);
  *key = key_slot;
  *descriptor_size = size_slot;
  return status;
}
efi_status allocate_pool(efi_memory_type memory, uint64_t size, void** buffer) {
  uint64_t slot = 0;
  const efi_status status = boot_service(5, memory, size, &slot);
  if (status == EFI_SUCCESS) *buffer = hw::physical(slot);
  return status;
}
efi_status free_pool(void* buffer) { return boot_service(6, buffer); }

efi_status create_timer(fw_address* event) {
  constexpr uint32_t kTimerEvent = 0x80000000;
  uint64_t slot = 0;
  return store(boot_service(7, kTimerEvent, 0, 0, 0, &slot), event, slot);
}
efi_status set_timer(fw_address event, uint64_t hundred_ns) {
  constexpr uint32_t kRelative = 2;
  return boot_service(8, event, kRelative, wide{hundred_ns});
}
efi_status wait_for_event(const fw_address* events, uint32_t count, uint64_t* index) {
  uint64_t slot = 0;
  // 64-bit firmware can read the caller's array as it is. 32-bit firmware expects 4-byte events
  // side by side, so they are copied, and only on that path are more than four refused.
  if (efi_firmware_is_64bit) return store(boot_service(9, count, events, &slot), index, slot);
  uint32_t events32[4];
  if (count > 4) return EFI_INVALID_PARAMETER;
  for (uint32_t i = 0; i < count; ++i) events32[i] = events[i];
  return store(boot_service(9, count, events32, &slot), index, slot);
}
efi_status close_event(fw_address event) { return boot_service(11, event); }

efi_status handle_protocol(fw_address handle, const efi_guid& guid, fw_address* protocol) {
  uint64_t slot = 0;
  return store(boot_service(16, handle, &guid, &slot), protocol, slot);
}
efi_status locate_handles(const efi_guid& guid, uint64_t* size, void* buffer) {
  return boot_service(19, kByProtocol, &guid, 0, size, buffer);
}
uint64_t handle_count(uint64_t size) { return size / (efi_firmware_is_64bit ? 8 : 4); }
fw_address handle_at(const void* buffer, uint64_t index) {
  return efi_firmware_is_64bit ? static_cast<const uint64_t*>(buffer)[index]
                               : static_cast<const uint32_t*>(buffer)[index];
}
efi_status locate_device_path(const efi_guid& guid, fw_address* path, fw_address* handle) {
  // The firmware reads the path and moves it on to the part that the found handle does not cover,
  // so this slot cannot start at 0.
  uint64_t path_slot = *path, handle_slot = 0;
  const efi_status status = boot_service(20, &guid, &path_slot, &handle_slot);
  if (status == EFI_SUCCESS) *path = path_slot;
  return store(status, handle, handle_slot);
}
efi_status install_configuration_table(const efi_guid& guid, const void* table) {
  return boot_service(21, &guid, table);
}
efi_status exit(fw_address image, efi_status status) {
  // The shift copies the error bit from 63 to 31 before the upper half is cut off:
  // 0x8000000000000002 arrives as 0x80000002. The two zeros stand for no exit data.
  return boot_service(24, image, efi_firmware_is_64bit ? status : status | status >> 32, 0, 0);
}
// The key must come from the latest get_memory_map. If the map has changed since, the firmware
// refuses, and the map must be fetched again.
efi_status exit_boot_services(fw_address image, uint64_t key) { return boot_service(26, image, key); }
efi_status stall(uint64_t microseconds) { return boot_service(28, microseconds); }
// Without a driver and a child named, all drivers are disconnected from the controller.
efi_status disconnect_controller(fw_address handle) { return boot_service(31, handle, 0, 0); }
efi_status locate_protocol(const efi_guid& guid, fw_address* protocol) {
  uint64_t slot = 0;
  return store(boot_service(37, &guid, 0, &slot), protocol, slot);
}

// ---- Runtime services ---------------------------------------------------------------------------

efi_status get_variable(const char16* name, const efi_guid& vendor, uint32_t* attributes, uint64_t* size,
                        void* data) {
  return call(function_at(runtime_services(), kServicesHead, 6), name, &vendor, attributes, size, data);
}
efi_status set_variable(const char16* name, const efi_guid& vendor, uint32_t attributes, uint64_t size,
                        const void* data) {
  return call(function_at(runtime_services(), kServicesHead, 8), name, &vendor, attributes, size, data);
}

// ---- Console ------------------------------------------------------------------------------------

efi_status output_string(const char16* text) { return protocol(console_out(), 1, text); }
// The third member is an event rather than a function, but it has pointer size, so function_at
// reads it as well.
fw_address key_event() { return function_at(console_in(), kNoHead, 2); }
efi_status read_key(key* key) { return protocol(console_in(), 1, key); }

// ---- Loaded image, files ------------------------------------------------------------------------

uint32_t load_options_size(fw_address loaded_image) { return word_at(loaded_image, 48, 24); }
const void* load_options(fw_address loaded_image) {
  const uint64_t options = pointer_at(loaded_image, 56, 28);
  return options ? hw::physical(options) : nullptr;
}
fw_address device_handle(fw_address loaded_image) { return pointer_at(loaded_image, 24, 12); }

efi_status open_volume(fw_address file_system, fw_address* root) {
  uint64_t slot = 0;
  return store(protocol_with_revision(file_system, 0, &slot), root, slot);
}
efi_status open_file(fw_address directory, const char16* name, fw_address* file) {
  constexpr uint64_t kRead = 1;
  uint64_t slot = 0;
  // Open mode and attributes are 64-bit parameters on both widths.
  return store(protocol_with_revision(directory, 0, &slot, name, wide{kRead}, wide{0}), file, slot);
}
efi_status close_file(fw_address file) { return protocol_with_revision(file, 1); }
efi_status read_file(fw_address file, uint64_t* size, void* buffer) {
  return protocol_with_revision(file, 3, size, buffer);
}
efi_status get_file_info(fw_address file, const efi_guid& type, uint64_t* size, void* buffer) {
  return protocol_with_revision(file, 7, &type, size, buffer);
}
efi_status load_file(fw_address load_file2, fw_address path, uint64_t* size, void* buffer) {
  constexpr bool kBootPolicy = false;
  return protocol(load_file2, 0, path, kBootPolicy, size, buffer);
}
efi_status text_to_device_path(fw_address converter, const char16* text, fw_address* path) {
  // This function returns a pointer, not a status. Through call, an address such as 0x80001000
  // from 32-bit firmware would be changed as if it were an error.
  const uint64_t converted = call_plain(function_at(converter, kNoHead, 1), text);
  return store(converted ? EFI_SUCCESS : EFI_OUT_OF_RESOURCES, path, converted);
}

// ---- Graphics -----------------------------------------------------------------------------------

gop_mode gop_current(fw_address gop) {
  // The mode record holds two 32-bit words, the info pointer, the info's size, the 64-bit frame
  // buffer address and its size. The address therefore lies at 8 + 8 + 8 = 24 or 8 + 4 + 4 = 16.
  // info points into the firmware's record and is not a copy.
  const fw_address mode = function_at(gop, kNoHead, 3);
  return {.max_mode = hw::at<uint32_t>(mode),
          .mode = hw::at<uint32_t>(mode + 4),
          .info = &hw::at<gop_mode_info>(pointer_at(mode, 8, 8)),
          .frame_buffer_base = hw::at<uint64_t>(mode + (efi_firmware_is_64bit ? 24 : 16)),
          .frame_buffer_size = pointer_at(mode, 32, 24)};
}
efi_status gop_query(fw_address gop, uint32_t mode, gop_mode_info** info) {
  uint64_t size = 0, slot = 0;
  const efi_status status = protocol(gop, 0, mode, &size, &slot);
  if (status == EFI_SUCCESS) *info = &hw::at<gop_mode_info>(slot);
  return status;
}
efi_status gop_set(fw_address gop, uint32_t mode) { return protocol(gop, 1, mode); }
efi_status uga_get_mode(fw_address uga, uint32_t* width, uint32_t* height, uint32_t* depth,
                        uint32_t* refresh) {
  return protocol(uga, 0, width, height, depth, refresh);
}

// ---- Random numbers, TPM ------------------------------------------------------------------------

efi_status get_random(fw_address rng, const efi_guid* algorithm, uint64_t size, void* buffer) {
  return protocol(rng, 1, algorithm, size, buffer);
}
efi_status hash_log_extend(fw_address measurement, uint64_t flags, uint64_t address, uint64_t size,
                           const void* event) {
  // Three wide values, the protocol and the event make exactly the eight words that words32 can
  // hold.
  return protocol(measurement, 2, wide{flags}, wide{address}, wide{size}, event);
}
efi_status get_event_log(fw_address measurement, uint32_t format, uint64_t* location, uint64_t* last_entry,
                         bool* truncated) {
  // Both addresses are 64-bit values on either width, so the firmware may write to the caller's
  // variables without slots.
  return protocol(measurement, 1, format, location, last_entry, truncated);
}
efi_status cc_map_pcr(fw_address cc_measurement, uint32_t pcr, uint32_t* register_index) {
  return protocol(cc_measurement, 3, pcr, register_index);
}

// ---- PCI ----------------------------------------------------------------------------------------

constexpr uint32_t kWidth16 = 1;
efi_status pci_read16(fw_address pci_io, uint32_t offset, uint16_t* value) {
  return protocol(pci_io, 6, kWidth16, offset, 1, value);
}
efi_status pci_write16(fw_address pci_io, uint32_t offset, uint16_t value) {
  return protocol(pci_io, 7, kWidth16, offset, 1, &value);
}
// Clearing comes first because 32-bit firmware fills only the low half of each number.
efi_status pci_location(fw_address pci_io, uint64_t* segment, uint64_t* bus, uint64_t* device,
                        uint64_t* function) {
  *segment = *bus = *device = *function = 0;
  return protocol(pci_io, 14, segment, bus, device, function);
}
uint64_t pci_rom_size(fw_address pci_io) {
  return hw::at<uint64_t>(pci_io + 18 * (efi_firmware_is_64bit ? 8 : 4));
}
const void* pci_rom_image(fw_address pci_io) {
  // Behind 18 pointers and the 8-byte ROM size, so at 152 or 80.
  const uint64_t image = pointer_at(pci_io, 18 * 8 + 8, 18 * 4 + 8);
  return image ? hw::physical(image) : nullptr;
}

// ---- Others -------------------------------------------------------------------------------------

uint64_t apple_properties_version(fw_address properties) { return pointer_at(properties, 0, 0); }
efi_status apple_properties_get_all(fw_address properties, void* buffer, uint64_t* size) {
  // The version takes position 0, so the functions count from 1.
  return protocol(properties, 4, buffer, size);
}
efi_status clear_memory_attributes(fw_address memory_attribute, uint64_t start, uint64_t length,
                                   uint64_t attributes) {
  return protocol(memory_attribute, 2, wide{start}, wide{length}, wide{attributes});
}
efi_status allow_unaccepted_memory(fw_address memory_acceptance) { return protocol(memory_acceptance, 0); }
bool dxe_services_valid(fw_address dxe_services) {
  return hw::at<uint64_t>(dxe_services) == 0x565245535f455844;
}
efi_status get_memory_space(fw_address dxe_services, uint64_t address, gcd_descriptor* descriptor) {
  // The firmware's descriptor goes on with two handles that gcd_descriptor leaves out. Without
  // room for them the firmware would write past the end, so it fills this larger record and only
  // the front part is copied.
  struct {
    gcd_descriptor descriptor;
    uint64_t handles[2];
  } space = {};
  const efi_status status =
      call(function_at(dxe_services, kServicesHead, 4), wide{address}, &space.descriptor);
  if (status == EFI_SUCCESS) *descriptor = space.descriptor;
  return status;
}
efi_status set_memory_space_attributes(fw_address dxe_services, uint64_t start, uint64_t length,
                                       uint64_t attributes) {
  return call(function_at(dxe_services, kServicesHead, 5), wide{start}, wide{length}, wide{attributes});
}

}  // namespace fw
}  // namespace boot
