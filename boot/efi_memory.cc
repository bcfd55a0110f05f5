#include "boot/efi.h"

namespace boot {

bool efi_boot_services_gone;

efi_status efi_fetch_memory_map(efi_memory_map_record**, bool) { return EFI_UNSUPPORTED; }
efi_status efi_alloc_pages_below(uint64_t, uint64_t*, uint64_t) { return EFI_UNSUPPORTED; }
void efi_free_pages(uint64_t, uint64_t) {}
bool efi_honours_soft_reserved() { return !opt_nosoftreserve; }
efi_status exit_boot(boot_params*, fw_address) { return EFI_UNSUPPORTED; }

}  // namespace boot
