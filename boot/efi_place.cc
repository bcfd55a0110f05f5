#include "boot/efi.h"

namespace boot {

efi_status efi_alloc_random_place(uint64_t, uint64_t, uint64_t*, uint32_t, efi_memory_type, uint64_t) {
  return EFI_UNSUPPORTED;
}

}  // namespace boot
