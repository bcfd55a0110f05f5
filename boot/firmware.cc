#include "boot/firmware.h"

namespace boot {

INITIALISED uint8_t efi_firmware_is_64bit = 1;
fw_address stub_system_table;

namespace fw {

bool system_table_valid() { return false; }
uint32_t revision() { return 0; }
const char16* vendor() { return nullptr; }
uint32_t config_table_count() { return 0; }
config_table config_table_entry(uint32_t) { return {}; }
bool has_console_in() { return false; }
efi_status allocate_pages(allocate_type, efi_memory_type, uint64_t, uint64_t*) { return EFI_UNSUPPORTED; }
efi_status free_pages(uint64_t, uint64_t) { return EFI_UNSUPPORTED; }
efi_status allocate_pool(efi_memory_type, uint64_t, void**) { return EFI_UNSUPPORTED; }
efi_status free_pool(void*) { return EFI_UNSUPPORTED; }
efi_status get_memory_map(uint64_t*, void*, uint64_t*, uint64_t*, uint32_t*) { return EFI_UNSUPPORTED; }
efi_status exit_boot_services(fw_address, uint64_t) { return EFI_UNSUPPORTED; }
efi_status install_configuration_table(const efi_guid&, const void*) { return EFI_UNSUPPORTED; }
efi_status locate_protocol(const efi_guid&, fw_address*) { return EFI_UNSUPPORTED; }
efi_status handle_protocol(fw_address, const efi_guid&, fw_address*) { return EFI_UNSUPPORTED; }
efi_status locate_handles(const efi_guid&, uint64_t*, void*) { return EFI_UNSUPPORTED; }
uint64_t handle_count(uint64_t) { return 0; }
fw_address handle_at(const void*, uint64_t) { return 0; }
efi_status locate_device_path(const efi_guid&, fw_address*, fw_address*) { return EFI_UNSUPPORTED; }
efi_status disconnect_controller(fw_address) { return EFI_UNSUPPORTED; }
efi_status create_timer(fw_address*) { return EFI_UNSUPPORTED; }
efi_status set_timer(fw_address, uint64_t) { return EFI_UNSUPPORTED; }
efi_status wait_for_event(const fw_address*, uint32_t, uint64_t*) { return EFI_UNSUPPORTED; }
efi_status close_event(fw_address) { return EFI_UNSUPPORTED; }
efi_status stall(uint64_t) { return EFI_UNSUPPORTED; }
efi_status exit(fw_address, efi_status) { return EFI_UNSUPPORTED; }
efi_status get_variable(const char16*, const efi_guid&, uint32_t*, uint64_t*, void*) { return EFI_UNSUPPORTED; }
efi_status set_variable(const char16*, const efi_guid&, uint32_t, uint64_t, const void*) { return EFI_UNSUPPORTED; }
efi_status output_string(const char16*) { return EFI_UNSUPPORTED; }
fw_address key_event() { return 0; }
efi_status read_key(key*) { return EFI_UNSUPPORTED; }
uint32_t load_options_size(fw_address) { return 0; }
const void* load_options(fw_address) { return nullptr; }
fw_address device_handle(fw_address) { return 0; }
efi_status open_volume(fw_address, fw_address*) { return EFI_UNSUPPORTED; }
efi_status open_file(fw_address, const char16*, fw_address*) { return EFI_UNSUPPORTED; }
efi_status close_file(fw_address) { return EFI_UNSUPPORTED; }
efi_status read_file(fw_address, uint64_t*, void*) { return EFI_UNSUPPORTED; }
efi_status get_file_info(fw_address, const efi_guid&, uint64_t*, void*) { return EFI_UNSUPPORTED; }
efi_status load_file(fw_address, fw_address, uint64_t*, void*) { return EFI_UNSUPPORTED; }
efi_status text_to_device_path(fw_address, const char16*, fw_address*) { return EFI_UNSUPPORTED; }
gop_mode gop_current(fw_address) { return {}; }
efi_status gop_query(fw_address, uint32_t, gop_mode_info**) { return EFI_UNSUPPORTED; }
efi_status gop_set(fw_address, uint32_t) { return EFI_UNSUPPORTED; }
efi_status uga_get_mode(fw_address, uint32_t*, uint32_t*, uint32_t*, uint32_t*) { return EFI_UNSUPPORTED; }
efi_status get_random(fw_address, const efi_guid*, uint64_t, void*) { return EFI_UNSUPPORTED; }
efi_status hash_log_extend(fw_address, uint64_t, uint64_t, uint64_t, const void*) { return EFI_UNSUPPORTED; }
efi_status get_event_log(fw_address, uint32_t, uint64_t*, uint64_t*, bool*) { return EFI_UNSUPPORTED; }
efi_status cc_map_pcr(fw_address, uint32_t, uint32_t*) { return EFI_UNSUPPORTED; }
efi_status pci_read16(fw_address, uint32_t, uint16_t*) { return EFI_UNSUPPORTED; }
efi_status pci_write16(fw_address, uint32_t, uint16_t) { return EFI_UNSUPPORTED; }
efi_status pci_location(fw_address, uint64_t*, uint64_t*, uint64_t*, uint64_t*) { return EFI_UNSUPPORTED; }
uint64_t pci_rom_size(fw_address) { return 0; }
const void* pci_rom_image(fw_address) { return nullptr; }
uint64_t apple_properties_version(fw_address) { return 0; }
efi_status apple_properties_get_all(fw_address, void*, uint64_t*) { return EFI_UNSUPPORTED; }
efi_status clear_memory_attributes(fw_address, uint64_t, uint64_t, uint64_t) { return EFI_UNSUPPORTED; }
efi_status allow_unaccepted_memory(fw_address) { return EFI_UNSUPPORTED; }
bool dxe_services_valid(fw_address) { return false; }
efi_status get_memory_space(fw_address, uint64_t, gcd_descriptor*) { return EFI_UNSUPPORTED; }
efi_status set_memory_space_attributes(fw_address, uint64_t, uint64_t, uint64_t) { return EFI_UNSUPPORTED; }

}  // namespace fw
}  // namespace boot
