// The main sequence behind a boot loader: map what it handed over and clean it up, start the console, choose
// the kernel's place, unpack it there.
#include "boot/guest/guest.h"
#include "boot/lib/hw.h"
#include "boot/loader/loader.h"
#include "boot/random.h"

namespace boot {

namespace {

uint8_t scratch_page[sizeof(boot_params)];

// Some loaders copy the image's first sectors over the page and clear nothing else. The image's own
// `sentinel` byte then shows up, and only what loaders are known to fill in can be trusted.
void sanitise(boot_params* params) {
  if (!params->sentinel) return;
  struct range {
    uint16_t offset, length;
  };
#define KEPT(field) \
  { offsetof(boot_params, field), sizeof(boot_params::field) }
  static constexpr range kept[] = {
      KEPT(screen_info),
      KEPT(apm_bios_info),
      KEPT(tboot_addr),
      KEPT(ist_info),
      KEPT(hd0_info),
      KEPT(hd1_info),
      KEPT(sys_desc_table),
      KEPT(olpc_ofw_header),
      KEPT(efi_info),
      KEPT(alt_mem_k),
      KEPT(scratch),
      KEPT(e820_entries),
      KEPT(eddbuf_entries),
      KEPT(edd_mbr_sig_buf_entries),
      KEPT(edd_mbr_sig_buffer),
      KEPT(secure_boot),
      KEPT(hdr),
      KEPT(e820_table),
      KEPT(eddbuf),
      KEPT(cc_blob_address),
  };
#undef KEPT
  mem_fill(scratch_page, 0, sizeof(scratch_page));
  for (const range& field : kept)
    memcpy(scratch_page + field.offset, reinterpret_cast<uint8_t*>(params) + field.offset, field.length);
  memcpy(params, scratch_page, sizeof(scratch_page));
}

void find_screen(const screen_info& screen) {
  const bool monochrome = screen.orig_video_mode == 7;
  vga_memory = monochrome ? 0xb0000 : 0xb8000;
  vga_port = monochrome ? 0x3b4 : 0x3d4;
  screen_lines = screen.orig_video_lines;
  screen_cols = screen.orig_video_cols;
}

}  // namespace

void build_boot_identity_map(boot_params* params) {
  start_identity_map();
  active_boot_params = params;
  map_identity_range(address_of(image_start), address_of(image_end));
  map_identity_range(address_of(params), address_of(params) + sizeof(*params));
  map_identity_range(command_line_address(), command_line_address() + 2048);
  sev_map_blob_pages(top_level_table);
  hw::write_cr3(top_level_table);

  // Only now: the loader need not have mapped these records, and a fault is mended in the tables that are in
  // use.
  for (uint64_t at = params->hdr.setup_data; at;) {
    map_identity_range(at, at + sizeof(setup_data));
    const auto& node = hw::at<setup_data>(at);
    map_identity_range(at, at + sizeof(node) + node.len);
    at = node.next;
  }
  check_snp_features();
}

uint64_t boot_unpack_kernel(boot_params* params, uint64_t output) {
  params->hdr.loadflags &= ~kAddressRandomised;
  active_boot_params = params;
  uint64_t virtual_address = kKernelDefaultAddress;

  sanitise(params);
  find_screen(params->screen_info);
  install_direct_port_access();
  detect_tdx_guest();
  parse_early_serial_options();
  params->acpi_rsdp_addr = locate_acpi_rsdp();

  const auto heap = reinterpret_cast<uint64_t>(stub_heap_area);
  stub_heap_base = heap;
  stub_heap_limit = heap + sizeof(stub_heap_area);

  const uint64_t needed =
      align_up(unpacked_kernel_size > kernel_memory_span ? unpacked_kernel_size : kernel_memory_span,
               kKernelAlignment);
  pick_kernel_addresses(reinterpret_cast<uint64_t>(packed_kernel), packed_kernel_size, &output, needed,
                        &virtual_address);

  if (output % kKernelAlignment) boot_fatal("Destination physical address inappropriately aligned");
  if (virtual_address % kKernelAlignment) boot_fatal("Destination virtual address inappropriately aligned");
  if (heap >= uint64_t{1} << 46) boot_fatal("Destination address too large");
  if (virtual_address + needed > kKernelMappingSize)
    boot_fatal("Destination virtual address is beyond the kernel mapping area");

  if (find_unaccepted_table()) accept_pending_memory(output, output + needed);
  const uint64_t entry = inflate_and_place_kernel(hw::physical(output), virtual_address, boot_fatal);
  drop_boot_idt();
  return output + entry;
}

}  // namespace boot
