#include "boot/efi.h"

namespace boot {

void efi_unprotect_range(uint64_t, uint64_t) {}
efi_status fill_efi_info(efi_memory_map_record*, void*) { return EFI_SUCCESS; }
void efi_stub_entry(fw_address image, fw_address, boot_params*) { efi_quit(image, EFI_UNSUPPORTED); }

}  // namespace boot
