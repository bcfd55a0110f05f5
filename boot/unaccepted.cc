#include "boot/efi.h"
#include "boot/guest.h"

namespace boot {


void accept_pending_memory(uint64_t, uint64_t) {}
void efi_allow_unaccepted_memory() {}
efi_status efi_setup_unaccepted_bitmap(uint32_t, efi_memory_map_record*) { return EFI_SUCCESS; }
void efi_mark_unaccepted(uint64_t, uint64_t) {}
void bitmap_set_range(uint64_t*, uint32_t, uint32_t) {}
void bitmap_clear_range(uint64_t*, uint32_t, uint32_t) {}
uint32_t find_next_set_bit(const uint64_t*, uint32_t size, uint32_t) { return size; }
uint32_t find_next_clear_bit(const uint64_t*, uint32_t size, uint32_t) { return size; }

}  // namespace boot
