// The image as an EFI application. Every way in from the firmware ends in efi_stub_entry, which prepares
// everything while boot services exist, leaves them, and enters the kernel; the only way back is efi_quit.
//
// Optional firmware data never stops the boot: such steps log and go on. What the kernel needs returns a
// status. Between the first ExitBootServices and the end of exit_boot nothing here may allocate, free or log.
#pragma once

#include "boot/efi/firmware.h"

namespace boot {

// ---- Entries ------------------------------------------------------------------------------------

extern fw_address efi_loaded_image;  // 0 on the handover paths

extern "C" {
// The firmware's own calling convention.
__attribute__((ms_abi)) efi_status efi_image_entry(fw_address image, fw_address system_table);
void efi_handover_entry_32();
void efi_handover_entry_64();
void efi_pe32_entry();
void efi_mixed_mode_continue();  // where boot_entry_32 goes on when efi_firmware_is_64bit is 0
[[noreturn]] void efi_handover_start(fw_address image, fw_address system_table, boot_params* params);
[[noreturn]] void efi_stub_entry(fw_address image, fw_address system_table, boot_params* params);
uint32_t efi_call_32bit(uint32_t function, const uint32_t arguments[8]);
}
[[noreturn]] void efi_quit(fw_address image, efi_status status);

// ---- Messages -----------------------------------------------------------------------------------

// printf's rules. Each call names its level; text without one is always shown and gets no prefix.
#define EFI_ERROR "\0013ERROR: "
#define EFI_WARNING "\0014WARNING: "
#define EFI_INFO "\0016"
#define EFI_DEBUG "\0017DEBUG: "
extern int32_t stub_console_level;     // messages of this level and above are not shown
int efi_log(const char* format, ...);  // efi_log(EFI_ERROR "Failed to read file\n"); -1 when cut to 255 bytes
void efi_write_text(const char* text);  // UTF-8
void efi_write_utf16(const char16* text);

// ---- Options and command line -------------------------------------------------------------------

extern bool opt_nokaslr, opt_noinitrd, opt_no5lvl, opt_nochunk, opt_disable_bus_master;
uint64_t efi_get_config_table(const efi_guid& guid);  // 0 without one
efi_status efi_read_options(const char* command_line);
char* efi_build_cmdline(fw_address loaded_image, int* length);  // UTF-8 in pool memory; nullptr: no memory
void efi_fix_load_options(const void** options, uint32_t* size);
enum measured_event { kMeasureInitrd = 0, kMeasureLoadOptions = 1 };
efi_status efi_measure_event(uint64_t address, uint64_t size, measured_event event);

struct linux_efi_initrd {
  uint64_t base, size;
};
// *initrd is left alone when there is no RAM disk.
efi_status efi_fetch_initrd(fw_address loaded_image, uint64_t soft_limit, uint64_t hard_limit,
                            linux_efi_initrd** initrd);
efi_status efi_load_cmdline_files(fw_address loaded_image, const char16* prefix, int prefix_size,
                                  uint64_t soft_limit, uint64_t hard_limit, uint64_t* address,
                                  uint64_t* size);

// ---- Graphics -----------------------------------------------------------------------------------

void efi_parse_video_options(const char* text);  // what follows "efifb:"
void efi_setup_graphics(boot_params* params);
efi_status efi_wait_key_press(uint64_t microseconds, fw::key* key);

// ---- Firmware data for the kernel ---------------------------------------------------------------

enum secure_boot_state : uint8_t {
  kSecureBootUnset,
  kSecureBootUnknown,
  kSecureBootDisabled,
  kSecureBootEnabled,
};
efi_status efi_rng_bytes(uint64_t size, void* buffer);
void efi_collect_rng_seed();
secure_boot_state efi_read_secure_boot_state();
void efi_copy_tpm_event_log();
void efi_preserve_pci_roms(boot_params* params);
void efi_attach_apple_properties(boot_params* params);
void append_setup_data(boot_params* params, setup_data* record);  // at the end of the chain; next must be 0

// ---- Memory -------------------------------------------------------------------------------------

struct efi_memory_map_record {
  uint64_t map_size, desc_size;
  uint32_t desc_version;
  uint64_t map_key, buffer_size;
  uint8_t descriptors[];
};
efi_status efi_fetch_memory_map(efi_memory_map_record** map, bool install);
efi_status efi_alloc_pages_below(uint64_t size, uint64_t* address, uint64_t max);  // EfiLoaderData
void efi_free_pages(uint64_t size, uint64_t address);                              // nothing for size 0
efi_status exit_boot(boot_params* params, fw_address image);
// True from the first ExitBootServices on, whatever it returned: no firmware call may follow.
extern bool efi_boot_services_gone;

struct exit_boot_state {
  boot_params* params;
  efi_info* info;
};
efi_status fill_efi_info(efi_memory_map_record* map, void* state);

efi_status efi_alloc_random_place(uint64_t size, uint64_t alignment, uint64_t* address, uint32_t random,
                                  efi_memory_type type, uint64_t limit);
void efi_allow_unaccepted_memory();
efi_status efi_setup_unaccepted_bitmap(uint32_t descriptor_count, efi_memory_map_record* map);
void efi_unprotect_range(uint64_t start, uint64_t size);

}  // namespace boot
