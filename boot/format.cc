#include "boot/lib.h"

namespace boot {

int efi_vsnprintf(char*, size_t, const char*, va_list) { return 0; }
int efi_snprintf(char*, size_t, const char*, ...) { return 0; }

}  // namespace boot
