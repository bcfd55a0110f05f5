// One function per firmware call. This is the only place that knows whether the firmware is 64-bit, and
// called through its own tables with its own calling convention, or 32-bit, and called through
// efi_call_32bit. Everybody else sees 64-bit statuses and 64-bit addresses; an address of 0 is "none".
//
// Protocols, handles and events are firmware addresses (fw_address): their layout differs between the two
// widths, so nobody outside firmware.cc looks into them. Out parameters are written only on success, unless
// said otherwise. In mixed mode everything that the firmware reads or writes must lie below 4 GB; the image,
// its stack and its pool do.
#pragma once

#include "boot/boot.h"

namespace boot {

using efi_status = uint64_t;
using fw_address = uint64_t;
using char16 = char16_t;

constexpr efi_status kEfiError = uint64_t{1} << 63;
constexpr efi_status EFI_SUCCESS = 0, EFI_LOAD_ERROR = kEfiError | 1, EFI_INVALID_PARAMETER = kEfiError | 2,
                     EFI_UNSUPPORTED = kEfiError | 3, EFI_BUFFER_TOO_SMALL = kEfiError | 5,
                     EFI_NOT_READY = kEfiError | 6, EFI_DEVICE_ERROR = kEfiError | 7,
                     EFI_OUT_OF_RESOURCES = kEfiError | 9, EFI_NOT_FOUND = kEfiError | 14,
                     EFI_TIMEOUT = kEfiError | 18;

extern "C" {
extern uint8_t efi_firmware_is_64bit;  // 1; 0 in mixed mode
}
extern fw_address stub_system_table;

// Protocols that several files look for.
inline constexpr efi_guid kPciIo{
    0x4cf5b200, 0x68b8, 0x4ca5, {0x9e, 0xec, 0xb2, 0x3e, 0x3f, 0x50, 0x02, 0x9a}};
inline constexpr efi_guid kTcg2{0x607f766c, 0x7455, 0x42be, {0x93, 0x0b, 0xe4, 0xd7, 0x6d, 0xb2, 0x72, 0x0f}};
inline constexpr efi_guid kCcMeasurement{
    0x96751a3d, 0x72f4, 0x41a6, {0xa7, 0x94, 0xed, 0x5d, 0x0e, 0x67, 0xae, 0x6b}};

namespace fw {

// ---- System table -------------------------------------------------------------------------------

bool system_table_valid();  // signature "IBI SYST"
uint32_t revision();        // 0x20000: UEFI 2.0
const char16* vendor();
uint32_t config_table_count();
struct config_table {
  efi_guid guid;
  uint64_t table;
};
config_table config_table_entry(uint32_t index);
bool has_console_in();

// ---- Boot services ------------------------------------------------------------------------------

enum allocate_type : uint32_t { kAnyPages, kMaxAddress, kAtAddress };
// *address: in and out.
efi_status allocate_pages(allocate_type type, efi_memory_type memory, uint64_t pages, uint64_t* address);
efi_status free_pages(uint64_t address, uint64_t pages);
efi_status allocate_pool(efi_memory_type memory, uint64_t size, void** buffer);
efi_status free_pool(void* buffer);
// The out parameters are written also with EFI_BUFFER_TOO_SMALL.
efi_status get_memory_map(uint64_t* size, void* map, uint64_t* key, uint64_t* descriptor_size,
                          uint32_t* descriptor_version);
efi_status exit_boot_services(fw_address image, uint64_t key);
efi_status install_configuration_table(const efi_guid& guid, const void* table);  // nullptr removes it

efi_status locate_protocol(const efi_guid& guid, fw_address* protocol);
efi_status handle_protocol(fw_address handle, const efi_guid& guid, fw_address* protocol);
// Handles that carry a protocol. *size is in bytes of the firmware's own handle width, in and out; read the
// buffer with handle_at and handle_count.
efi_status locate_handles(const efi_guid& guid, uint64_t* size, void* buffer);
uint64_t handle_count(uint64_t size);
fw_address handle_at(const void* buffer, uint64_t index);
efi_status locate_device_path(const efi_guid& guid, fw_address* path, fw_address* handle);  // path: in/out
efi_status disconnect_controller(fw_address handle);

efi_status create_timer(fw_address* event);                   // EVT_TIMER without notification
efi_status set_timer(fw_address event, uint64_t hundred_ns);  // relative, once
efi_status wait_for_event(const fw_address* events, uint32_t count, uint64_t* index);
efi_status close_event(fw_address event);
efi_status stall(uint64_t microseconds);
efi_status exit(fw_address image, efi_status status);

// ---- Runtime services ---------------------------------------------------------------------------

// `attributes` may be nullptr. *size is written also with EFI_BUFFER_TOO_SMALL.
efi_status get_variable(const char16* name, const efi_guid& vendor, uint32_t* attributes, uint64_t* size,
                        void* data);
efi_status set_variable(const char16* name, const efi_guid& vendor, uint32_t attributes, uint64_t size,
                        const void* data);

// ---- Console ------------------------------------------------------------------------------------

efi_status output_string(const char16* text);
fw_address key_event();  // ConIn's WaitForKey
struct key {
  uint16_t scan_code;
  char16 unicode;
};
efi_status read_key(key* key);

// ---- Loaded image, files ------------------------------------------------------------------------

uint32_t load_options_size(fw_address loaded_image);  // bytes
const void* load_options(fw_address loaded_image);
fw_address device_handle(fw_address loaded_image);

efi_status open_volume(fw_address file_system, fw_address* root);
efi_status open_file(fw_address directory, const char16* name, fw_address* file);  // for reading
efi_status close_file(fw_address file);
efi_status read_file(fw_address file, uint64_t* size, void* buffer);
efi_status get_file_info(fw_address file, const efi_guid& type, uint64_t* size, void* buffer);
efi_status load_file(fw_address load_file2, fw_address path, uint64_t* size, void* buffer);
efi_status text_to_device_path(fw_address converter, const char16* text, fw_address* path);

// ---- Graphics -----------------------------------------------------------------------------------

struct gop_mode_info {  // EFI_GRAPHICS_OUTPUT_MODE_INFORMATION, alike on both widths
  uint32_t version, width, height, pixel_format;
  uint32_t red_mask, green_mask, blue_mask, reserved_mask;
  uint32_t pixels_per_scan_line;
};
struct gop_mode {
  uint32_t max_mode, mode;
  const gop_mode_info* info;
  uint64_t frame_buffer_base, frame_buffer_size;
};
gop_mode gop_current(fw_address gop);
efi_status gop_query(fw_address gop, uint32_t mode, gop_mode_info** info);  // free_pool(*info) afterwards
efi_status gop_set(fw_address gop, uint32_t mode);
efi_status uga_get_mode(fw_address uga, uint32_t* width, uint32_t* height, uint32_t* depth,
                        uint32_t* refresh);

// ---- Random numbers, TPM ------------------------------------------------------------------------

efi_status get_random(fw_address rng, const efi_guid* algorithm, uint64_t size, void* buffer);
// TCG2 and confidential-computing measurement protocols share the positions of these two.
efi_status hash_log_extend(fw_address protocol, uint64_t flags, uint64_t address, uint64_t size,
                           const void* event);
efi_status get_event_log(fw_address protocol, uint32_t format, uint64_t* location, uint64_t* last_entry,
                         bool* truncated);
efi_status cc_map_pcr(fw_address cc_measurement, uint32_t pcr, uint32_t* register_index);

// ---- PCI ----------------------------------------------------------------------------------------

efi_status pci_read16(fw_address pci_io, uint32_t offset, uint16_t* value);
efi_status pci_write16(fw_address pci_io, uint32_t offset, uint16_t value);
efi_status pci_location(fw_address pci_io, uint64_t* segment, uint64_t* bus, uint64_t* device,
                        uint64_t* function);
uint64_t pci_rom_size(fw_address pci_io);
const void* pci_rom_image(fw_address pci_io);

// ---- Others -------------------------------------------------------------------------------------

uint64_t apple_properties_version(fw_address properties);
efi_status apple_properties_get_all(fw_address properties, void* buffer, uint64_t* size);
efi_status clear_memory_attributes(fw_address memory_attribute, uint64_t start, uint64_t length,
                                   uint64_t attributes);
efi_status allow_unaccepted_memory(fw_address memory_acceptance);
struct gcd_descriptor {  // EFI_GCD_MEMORY_SPACE_DESCRIPTOR; memory_type 2 is system memory
  uint64_t base, length, capabilities, attributes;
  uint32_t memory_type;
};
bool dxe_services_valid(fw_address dxe_services);  // signature "DXE_SERV"
efi_status get_memory_space(fw_address dxe_services, uint64_t address, gcd_descriptor* descriptor);
efi_status set_memory_space_attributes(fw_address dxe_services, uint64_t start, uint64_t length,
                                       uint64_t attributes);

}  // namespace fw
}  // namespace boot
