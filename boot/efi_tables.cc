// Firmware tables, found through the boot parameters: for use where the firmware itself can no longer be
// asked.
#include "boot/boot.h"
#include "boot/lib/hw.h"

namespace boot {

bool opt_nosoftreserve;

efi_kind efi_boot_kind(const boot_params* params) {
  switch (params->efi_info.efi_loader_signature) {
    case kEfiSignature64:
      return kEfi64;
    case kEfiSignature32:
      return kEfi32;
    default:
      return kEfiNone;
  }
}

uint64_t efi_find_system_table(const boot_params* params) {
  return params->efi_info.efi_systab | uint64_t{params->efi_info.efi_systab_hi} << 32;
}

// A kernel that was started by another one gets the address at which the tables then stood.
static uint64_t tables_of_previous_kernel(const boot_params* params) {
  for (uint64_t at = params->hdr.setup_data; at; at = hw::at<setup_data>(at).next)
    if (hw::at<setup_data>(at).type == kSetupEfi) return hw::at<uint64_t>(at + sizeof(setup_data) + 0x10);
  return 0;
}

int efi_config_table_array(const boot_params* params, uint64_t* array, uint32_t* count) {
  const uint64_t system_table = efi_find_system_table(params);
  if (!array || !count || !system_table) return kErrInvalid;
  switch (efi_boot_kind(params)) {
    case kEfi64:
      *count = hw::at<uint32_t>(system_table + 0x68);
      *array = tables_of_previous_kernel(params);
      if (!*array) *array = hw::at<uint64_t>(system_table + 0x70);
      return 0;
    case kEfi32:
      *count = hw::at<uint32_t>(system_table + 0x40);
      *array = hw::at<uint32_t>(system_table + 0x44);
      return 0;
    default:
      return kErrInvalid;
  }
}

uint64_t efi_find_config_table(const boot_params* params, uint64_t array, uint32_t count,
                               const efi_guid& guid) {
  const efi_kind kind = efi_boot_kind(params);
  if (kind == kEfiNone) return 0;
  for (uint32_t i = 0; i < count; ++i, array += kind == kEfi64 ? 24 : 20) {
    if (mem_equal(hw::physical(array), &guid, sizeof(guid))) continue;
    return kind == kEfi64 ? hw::at<uint64_t>(array + 16) : hw::at<uint32_t>(array + 16);
  }
  return 0;
}

bool efi_honours_soft_reserved() { return !opt_nosoftreserve; }

}  // namespace boot
