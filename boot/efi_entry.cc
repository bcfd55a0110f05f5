#include "boot/efi.h"
#include "boot/hw.h"

namespace boot {

extern "C" const uint8_t zero_area_end[];

fw_address efi_loaded_image;

namespace {

constexpr efi_guid kLoadedImage{0x5b1b31a1, 0x9562, 0x11d2, {0x8e, 0x3f, 0x00, 0xa0, 0xc9, 0x69, 0x72, 0x3b}};

alignas(4096) boot_params own_boot_params;  // when no boot loader brings any

}  // namespace

efi_status efi_image_entry(fw_address image, fw_address system_table) {
  stub_system_table = system_table;
  if (!fw::system_table_valid()) efi_quit(image, EFI_INVALID_PARAMETER);
  const efi_status status = fw::handle_protocol(image, kLoadedImage, &efi_loaded_image);
  if (status) {
    efi_log(EFI_ERROR "Failed to get handle for LOADED_IMAGE_PROTOCOL\n");
    efi_quit(image, status);
  }
  setup_header& header = own_boot_params.hdr;
  header.root_flags = 1;
  header.vid_mode = 0xffff;
  header.type_of_loader = 0x21;

  int length;
  const auto command_line = reinterpret_cast<uint64_t>(efi_build_cmdline(efi_loaded_image, &length));
  if (!command_line) efi_quit(image, EFI_OUT_OF_RESOURCES);
  header.cmd_line_ptr = command_line;
  own_boot_params.ext_cmd_line_ptr = command_line >> 32;
  efi_stub_entry(image, system_table, &own_boot_params);
}

void efi_handover_start(fw_address image, fw_address system_table, boot_params* params) {
  mem_fill(const_cast<uint8_t*>(zero_area_start), 0, zero_area_end - zero_area_start);
  efi_stub_entry(image, system_table, params);
}

void efi_quit(fw_address image, efi_status status) {
  fw::exit(image, status);
  for (;;) hw::halt();
}

}  // namespace boot
