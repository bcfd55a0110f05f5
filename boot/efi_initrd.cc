#include "boot/efi.h"

namespace boot {

efi_status efi_fetch_initrd(fw_address, uint64_t, uint64_t, linux_efi_initrd**) { return EFI_SUCCESS; }
efi_status efi_load_cmdline_files(fw_address, const char16*, int, uint64_t, uint64_t, uint64_t*, uint64_t*) {
  return EFI_UNSUPPORTED;
}

}  // namespace boot
