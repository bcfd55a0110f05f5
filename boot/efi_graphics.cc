#include "boot/efi.h"

namespace boot {

void efi_parse_video_options(const char*) {}
void efi_setup_graphics(boot_params*) {}
efi_status efi_wait_key_press(uint64_t, fw::key*) { return EFI_UNSUPPORTED; }

}  // namespace boot
