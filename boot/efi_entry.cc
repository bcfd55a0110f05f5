#include "boot/efi.h"

namespace boot {

fw_address efi_loaded_image;

efi_status efi_image_entry(fw_address, fw_address) { return EFI_UNSUPPORTED; }
void efi_handover_start(fw_address image, fw_address system_table, boot_params* params) {
  efi_stub_entry(image, system_table, params);
}
uint32_t efi_call_32bit(uint32_t, const uint32_t*) { return 0; }
void efi_quit(fw_address, efi_status) { for (;;) {} }

}  // namespace boot
