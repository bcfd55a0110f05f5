/*
 * Turns the ways in from the firmware into one call of efi_stub_entry with boot parameters. The
 * image entry stores the system table first, because the firmware calls start from it, and then
 * fills own_params; the handover entry clears the zero area and passes the caller's parameters on.
 */
#include "boot/efi/efi.h"
#include "boot/lib/hw.h"

namespace boot {

fw_address efi_loaded_image;

namespace {

// The boot parameters when no boot loader brought any.
alignas(4096) boot_params own_params;

constexpr efi_guid kLoadedImage{0x5b1b31a1, 0x9562, 0x11d2, {0x8e, 0x3f, 0x00, 0xa0, 0xc9, 0x69, 0x72, 0x3b}};

}  // namespace

efi_status efi_image_entry(fw_address image, fw_address system_table) {
  stub_system_table = system_table;
  if (!fw::system_table_valid()) efi_quit(image, EFI_INVALID_PARAMETER);
  const efi_status status = fw::handle_protocol(image, kLoadedImage, &efi_loaded_image);
  if (status != EFI_SUCCESS) {
    efi_log(EFI_ERROR "Failed to get handle for LOADED_IMAGE_PROTOCOL\n");
    efi_quit(image, status);
  }

  constexpr uint8_t kEfiStubLoader = 0x21;
  own_params.hdr.root_flags = 1;
  own_params.hdr.vid_mode = 0xffff;
  own_params.hdr.type_of_loader = kEfiStubLoader;
  int length;
  const char* command_line = efi_build_cmdline(efi_loaded_image, &length);
  if (!command_line) efi_quit(image, EFI_OUT_OF_RESOURCES);
  const auto address = reinterpret_cast<uint64_t>(command_line);
  own_params.hdr.cmd_line_ptr = address;
  // The address is split into halves: 0x123456000 gives 0x23456000 in the header and 1 here.
  own_params.ext_cmd_line_ptr = address >> 32;
  efi_stub_entry(image, system_table, &own_params);
}

void efi_handover_start(fw_address image, fw_address system_table, boot_params* params) {
  mem_fill(zero_area_start, 0, zero_area_end - zero_area_start);
  efi_stub_entry(image, system_table, params);
}

void efi_quit(fw_address image, efi_status status) {
  fw::exit(image, status);
  // fw::exit can come back with a status, but this function must not return.
  for (;;) hw::halt();
}

}  // namespace boot
