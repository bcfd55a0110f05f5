// The main sequence on UEFI firmware. The kernel is placed and unpacked first, while the firmware still
// manages memory; then everything that the kernel can only learn from the firmware is collected; then the
// firmware is left behind.
#include "boot/efi.h"
#include "boot/guest.h"
#include "boot/hw.h"
#include "boot/random.h"

namespace boot {
namespace {

constexpr efi_guid kDxeServices{0x05ad34ba, 0x6f02, 0x4214, {0x95, 0x2e, 0x4d, 0xa0, 0x39, 0x8e, 0x2b, 0xb9}};
constexpr efi_guid kMemoryAttribute{
    0xf4560cf6, 0x40ec, 0x4b4a, {0xa1, 0x92, 0xbf, 0x1d, 0x57, 0xd0, 0xb1, 0x89}};

fw_address stub_dxe_services;
fw_address efi_memattr;
uint8_t* low_trampoline_copy;

uint64_t address_of(const void* pointer) { return reinterpret_cast<uint64_t>(pointer); }

template <size_t size>
bool vendor_starts_with(const char16_t (&text)[size]) {
  return mem_equal(fw::vendor(), text, sizeof(text)) == 0;
}

[[noreturn]] void fail(fw_address image, efi_status status, const char* reason) {
  if (reason) efi_log(EFI_ERROR "%s\n", reason);
  efi_log(EFI_ERROR "efi_stub_entry() failed!\n");
  efi_quit(image, status);
}

// The firmware's tables are dead, also when it refused to go: only the stub's own console is left.
[[noreturn]] void fail_without_firmware(const char* reason) {
  install_direct_port_access();
  detect_tdx_guest();
  parse_early_serial_options();
  boot_fatal(reason);
}

void refuse_unsupported_snp(fw_address image) {
  const uint64_t unsupported = snp_unsupported_features(read_sev_status());
  if (!unsupported) return;
  efi_log(EFI_ERROR "Unsupported SEV-SNP features detected: 0x%llx\n", (unsigned long long)unsupported);
  efi_quit(image, EFI_UNSUPPORTED);
}

void find_memory_protection_services() {
  stub_dxe_services = efi_get_config_table(kDxeServices);
  if (stub_dxe_services && !fw::dxe_services_valid(stub_dxe_services)) {
    efi_log(EFI_WARNING "Ignoring DXE services table: invalid signature\n");
    stub_dxe_services = 0;
  }
  efi_memattr = 0;
  fw::locate_protocol(kMemoryAttribute, &efi_memattr);
}

// ---- The kernel -------------------------------------------------------------------------------------------

void efi_decompress_error(const char* message) { efi_log(EFI_WARNING "Decompression failed: %s\n", message); }

uint64_t draw_seed() {
  uint64_t seed = 0;
  if (efi_rng_bytes(sizeof(seed), &seed)) seed = 0;
  return seed ^ boot_random_u64("EFI");
}

uint64_t virtual_address_for(uint32_t random) {
  const uint64_t room = kKernelMappingSize - kKernelDefaultAddress - kernel_memory_span;
  return align_down(kKernelDefaultAddress + (room * random >> 32), kKernelAlignment);
}

efi_status place_kernel(boot_params* params, uint64_t* entry) {
  const uint64_t span = kernel_memory_span, unpacked = unpacked_kernel_size;
  const uint64_t size = align_up(unpacked > span ? unpacked : span, kKernelAlignment);
  uint64_t virtual_address = kKernelDefaultAddress;
  uint32_t place = 0;
  if (!opt_nokaslr) {
    const uint64_t seed = draw_seed();
    place = uint32_t(seed);
    virtual_address = virtual_address_for(seed >> 32);
    if (fw::revision() <= 0x20000 && vendor_starts_with(u"American Megatrends")) {
      efi_log(EFI_DEBUG "AMI firmware v2.0 or older detected - disabling physical KASLR\n");
      place = 0;
    }
    params->hdr.loadflags |= kAddressRandomised;
  }

  uint64_t address;
  const uint64_t limit = efi_firmware_is_64bit ? ~uint64_t{0} : 0xffffffff;
  const efi_status status =
      efi_alloc_random_place(size, kKernelAlignment, &address, place, EfiLoaderCode, limit);
  if (status) return status;
  const uint64_t offset =
      inflate_and_place_kernel(hw::physical(address), virtual_address, efi_decompress_error);
  if (offset == kUnpackFailed) {
    efi_free_pages(size, address);
    return EFI_LOAD_ERROR;
  }
  efi_unprotect_range(address, span);
  *entry = address + offset;
  return EFI_SUCCESS;
}

// ---- Paging depth -----------------------------------------------------------------------------------------

constexpr uint64_t kFiveLevels = 1 << 12;  // CR4.LA57

bool processor_has_five_levels() { return hw::cpuid(0).eax >= 7 && hw::cpuid(7).ecx >> 16 & 1; }

// The switch needs code and a table below 4 GB, which can only be had from the firmware.
efi_status efi_setup_5level_paging() {
  if (!efi_firmware_is_64bit || !processor_has_five_levels()) return EFI_SUCCESS;
  uint64_t address;
  if (const efi_status status = efi_alloc_pages_below(2 * kPage, &address, 0xffffffff)) return status;
  auto* copy = static_cast<uint8_t*>(hw::physical(address));
  memcpy(copy, paging_mode_trampoline, paging_trampoline_size);
  mem_fill(copy + paging_trampoline_size, 0x90, kPage - paging_trampoline_size);
  *reinterpret_cast<uint32_t*>(copy + paging_trampoline_fixup) += address;
  low_trampoline_copy = copy;
  efi_unprotect_range(address, kPage);
  return EFI_SUCCESS;
}

void efi_switch_paging_depth() {
  const bool present = hw::read_cr4() & kFiveLevels;
  if (present == !opt_no5lvl || !low_trampoline_copy) return;

  constexpr uint64_t kAddressBits = 0xffffffffff000, kTableFlags = 0x67;
  auto* second_page = reinterpret_cast<uint64_t*>(low_trampoline_copy + kPage);
  uint64_t root = address_of(second_page);
  if (!present) {
    mem_fill(second_page, 0, kPage);
    second_page[0] = hw::read_cr3() | kTableFlags;
  } else {
    const uint64_t four_level_root = hw::at<uint64_t>(hw::read_cr3() & kAddressBits) & kAddressBits;
    if (four_level_root >> 32) {
      memcpy(second_page, hw::physical(four_level_root), kPage);
    } else {
      root = four_level_root;
    }
  }
  // Null, 32-bit code at 0x08, 64-bit code at 0x10: what the trampoline expects.
  static const uint64_t kDescriptors[] = {0, 0x00cf9b000000ffff, 0x00af9b000000ffff};
  hw::load_gdt({sizeof(kDescriptors) - 1, address_of(kDescriptors)});
  hw::call(address_of(low_trampoline_copy), root);
}

// ---- What the kernel learns from the firmware -------------------------------------------------------------

efi_status find_ramdisk(boot_params* params) {
  linux_efi_initrd* initrd = nullptr;
  const efi_status status =
      efi_fetch_initrd(efi_loaded_image, params->hdr.initrd_addr_max, ~uint64_t{0}, &initrd);
  if (status || !initrd || !initrd->size) return status;
  params->hdr.ramdisk_image = initrd->base;
  params->ext_ramdisk_image = initrd->base >> 32;
  params->hdr.ramdisk_size = initrd->size;
  params->ext_ramdisk_size = initrd->size >> 32;
  return EFI_SUCCESS;
}

void collect_firmware_data(boot_params* params) {
  if (!params->secure_boot) params->secure_boot = efi_read_secure_boot_state();
  efi_collect_rng_seed();
  efi_copy_tpm_event_log();
  efi_setup_graphics(params);
  efi_preserve_pci_roms(params);
  if (vendor_starts_with(u"Apple")) efi_attach_apple_properties(params);
  efi_allow_unaccepted_memory();
}

}  // namespace

void efi_unprotect_range(uint64_t start, uint64_t size) {
  const uint64_t first = align_down(start, kPage), end = align_up(start + size, kPage);
  if (efi_memattr) {
    fw::clear_memory_attributes(efi_memattr, first, end - first, EFI_MEMORY_XP);
    return;
  }
  if (!stub_dxe_services) return;
  fw::gcd_descriptor space;
  for (uint64_t at = start, next; at < start + size; at = next) {
    constexpr uint32_t kSystemMemory = 2;
    if (fw::get_memory_space(stub_dxe_services, at, &space)) return;
    next = space.base + space.length;
    if (space.memory_type != kSystemMemory || !(space.attributes & (EFI_MEMORY_RO | EFI_MEMORY_XP))) continue;
    const uint64_t from = first > space.base ? first : space.base, to = end < next ? end : next;
    const efi_status status =
        fw::set_memory_space_attributes(stub_dxe_services, from, to - from, EFI_MEMORY_WB);
    if (status)
      efi_log(EFI_WARNING "Unable to unprotect memory range [%08lx,%08lx]: %lx\n", from, to, status);
  }
}

efi_status fill_efi_info(efi_memory_map_record* map, void* state) {
  efi_info& info = *static_cast<exit_boot_state*>(state)->info;
  const uint64_t descriptors = address_of(map->descriptors);
  info.efi_loader_signature = efi_firmware_is_64bit ? kEfiSignature64 : kEfiSignature32;
  info.efi_systab = stub_system_table;
  info.efi_systab_hi = stub_system_table >> 32;
  info.efi_memdesc_size = map->desc_size;
  info.efi_memdesc_version = map->desc_version;
  info.efi_memmap = descriptors;
  info.efi_memmap_hi = descriptors >> 32;
  info.efi_memmap_size = map->map_size;
  return EFI_SUCCESS;
}

void efi_stub_entry(fw_address image, fw_address system_table, boot_params* params) {
  active_boot_params = params;
  stub_system_table = system_table;
  if (!fw::system_table_valid()) efi_quit(image, EFI_INVALID_PARAMETER);
  refuse_unsupported_snp(image);
  find_memory_protection_services();

  efi_status status = efi_setup_5level_paging();
  if (status) fail(image, status, "efi_setup_5level_paging() failed!");
  status = efi_read_options(
      static_cast<const char*>(command_line_address() ? hw::physical(command_line_address()) : nullptr));
  if (status) fail(image, status, "Failed to parse options");
  uint64_t entry;
  status = place_kernel(params, &entry);
  if (status) fail(image, status, "Failed to decompress kernel");
  status = find_ramdisk(params);
  if (status) fail(image, status, nullptr);
  collect_firmware_data(params);

  status = exit_boot(params, image);
  if (status && efi_boot_services_gone) fail_without_firmware("exit_boot() failed!");
  if (status) fail(image, status, "exit_boot() failed!");
  hw::disable_interrupts();  // nobody is left to serve them, and paging may be switched off for a moment

  sev_guest_setup(params);
  efi_switch_paging_depth();
  hw::enter_kernel(entry, address_of(params));
}

}  // namespace boot
