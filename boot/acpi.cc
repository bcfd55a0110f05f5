#include "boot/random.h"

namespace boot {

uint64_t locate_acpi_rsdp() { return 0; }
int read_srat_immovable() { return 0; }

}  // namespace boot
