#include "boot/efi.h"

namespace boot {

efi_status efi_measure_event(uint64_t, uint64_t, measured_event) { return EFI_UNSUPPORTED; }

}  // namespace boot
