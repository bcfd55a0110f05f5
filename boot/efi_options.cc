#include "boot/efi.h"

namespace boot {

bool opt_nokaslr, opt_noinitrd, opt_no5lvl, opt_nochunk, opt_nosoftreserve, opt_disable_bus_master;

uint64_t efi_get_config_table(const efi_guid&) { return 0; }
efi_status efi_read_options(const char*) { return EFI_SUCCESS; }
char* efi_build_cmdline(fw_address, int*) { return nullptr; }
void efi_fix_load_options(const void**, uint32_t*) {}

}  // namespace boot
