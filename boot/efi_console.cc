#include "boot/efi.h"

namespace boot {

int32_t stub_console_level = 7;

int efi_log(const char*, ...) { return 0; }
void efi_write_text(const char*) {}
void efi_write_utf16(const char16*) {}

}  // namespace boot
