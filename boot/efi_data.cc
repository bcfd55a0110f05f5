#include "boot/efi.h"

namespace boot {

efi_status efi_rng_bytes(uint64_t, void*) { return EFI_UNSUPPORTED; }
void efi_collect_rng_seed() {}
secure_boot_state efi_read_secure_boot_state() { return kSecureBootUnknown; }
void efi_copy_tpm_event_log() {}
void efi_preserve_pci_roms(boot_params*) {}
void efi_attach_apple_properties(boot_params*) {}
void append_setup_data(boot_params*, setup_data*) {}

}  // namespace boot
