#include "boot/efi.h"

namespace boot {

efi_status efi_rng_bytes(uint64_t, void*) { return EFI_UNSUPPORTED; }
void efi_collect_rng_seed() {}
secure_boot_state efi_read_secure_boot_state() { return kSecureBootUnknown; }
void efi_copy_tpm_event_log() {}
void efi_preserve_pci_roms(boot_params*) {}
void efi_attach_apple_properties(boot_params*) {}
void append_setup_data(boot_params* params, setup_data* record) {
  uint64_t address = params->hdr.setup_data;
  if (!address) {
    params->hdr.setup_data = reinterpret_cast<uint64_t>(record);
    return;
  }
  auto* last = reinterpret_cast<setup_data*>(address);
  while (last->next) last = reinterpret_cast<setup_data*>(last->next);
  last->next = reinterpret_cast<uint64_t>(record);
}

}  // namespace boot
