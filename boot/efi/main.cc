// The one sequence that every start by EFI firmware ends in. The kernel is unpacked while boot services still
// exist, so that nothing can fail for want of memory afterwards; the last firmware call is ExitBootServices.
#include "boot/efi/efi.h"
#include "boot/guest/guest.h"
#include "boot/lib/hw.h"
#include "boot/random.h"

namespace boot {
namespace {

constexpr efi_guid kDxeServices{0x05ad34ba, 0x6f02, 0x4214, {0x95, 0x2e, 0x4d, 0xa0, 0x39, 0x8e, 0x2b, 0xb9}};
constexpr efi_guid kMemoryAttribute{
    0xf4560cf6, 0x40ec, 0x4b4a, {0xa1, 0x92, 0xbf, 0x1d, 0x57, 0xd0, 0xb1, 0x89}};
constexpr uint64_t kFourGigabytes = uint64_t{1} << 32;

fw_address stub_dxe_services, efi_memattr;  // 0: none
uint8_t* low_trampoline_copy;

bool is_vendor(const char16* name, uint64_t size) { return !mem_equal(fw::vendor(), name, size); }

// ---- The kernel's place -------------------------------------------------------------------------

void efi_decompress_error(const char* message) { efi_log(EFI_WARNING "Decompression failed: %s\n", message); }

uint64_t random_seed() {
  uint64_t seed;
  if (efi_rng_bytes(sizeof(seed), &seed) != EFI_SUCCESS) seed = 0;
  return seed ^ boot_random_u64("EFI");
}

// Sets *entry to the address to enter the kernel at.
efi_status place_kernel(boot_params* params, uint64_t* entry) {
  const uint64_t size =
      align_up(unpacked_kernel_size > kernel_memory_span ? unpacked_kernel_size : kernel_memory_span,
               kKernelAlignment);
  uint64_t virtual_address = kKernelDefaultAddress;
  uint64_t seed = 0;
  if (!opt_nokaslr) {
    seed = random_seed();
    const uint64_t range = kKernelMappingSize - kKernelDefaultAddress - kernel_memory_span;
    virtual_address = align_down(kKernelDefaultAddress + ((range * (seed >> 32)) >> 32), kKernelAlignment);
    if (fw::revision() <= 0x20000 && is_vendor(u"American Megatrends", 40)) {
      efi_log(EFI_DEBUG "AMI firmware v2.0 or older detected - disabling physical KASLR\n");
      seed = align_down(seed, kFourGigabytes);
    }
    params->hdr.loadflags |= kAddressRandomised;
  }

  uint64_t place;
  const efi_status status =
      efi_alloc_random_place(size, kKernelAlignment, &place, uint32_t(seed), EfiLoaderCode,
                             efi_firmware_is_64bit ? ~uint64_t{0} : kFourGigabytes - 1);
  if (status != EFI_SUCCESS) return status;
  const uint64_t offset =
      inflate_and_place_kernel(reinterpret_cast<void*>(place), virtual_address, efi_decompress_error);
  if (offset == kUnpackFailed) {
    efi_free_pages(size, place);
    return EFI_LOAD_ERROR;
  }
  efi_unprotect_range(place, kernel_memory_span);
  *entry = place + offset;
  return EFI_SUCCESS;
}

// ---- Paging depth -------------------------------------------------------------------------------

bool cpu_has_five_levels() { return hw::cpuid(0).eax >= 7 && hw::cpuid(7).ecx >> 16 & 1; }

// Prepares the switch while memory below 4 GB can still be had: one page for the code, one for a top-level
// table.
efi_status efi_setup_5level_paging() {
  if (!efi_firmware_is_64bit || !cpu_has_five_levels()) return EFI_SUCCESS;
  uint64_t address;
  const efi_status status = efi_alloc_pages_below(2 * kPage, &address, kFourGigabytes - 1);
  if (status != EFI_SUCCESS) return status;
  low_trampoline_copy = reinterpret_cast<uint8_t*>(address);
  constexpr uint8_t kNop = 0x90;
  mem_fill(low_trampoline_copy, kNop, kPage);
  memcpy(low_trampoline_copy, paging_mode_trampoline, paging_trampoline_size);
  *reinterpret_cast<uint32_t*>(low_trampoline_copy + paging_trampoline_fixup) += address;
  efi_unprotect_range(address, kPage);
  return EFI_SUCCESS;
}

void efi_switch_paging_depth() {
  constexpr uint64_t kFiveLevels = 0x1000;  // CR4.LA57
  const bool wanted = !opt_no5lvl;
  if (wanted == !!(hw::read_cr4() & kFiveLevels) || !low_trampoline_copy) return;

  uint8_t* const spare = low_trampoline_copy + kPage;
  auto root = reinterpret_cast<uint64_t>(spare);
  if (wanted) {
    mem_fill(spare, 0, kPage);
    *reinterpret_cast<uint64_t*>(spare) = hw::read_cr3() | 0x67;
  } else {
    const uint64_t address_bits = phys_addr_mask & ~cbit_mask & ~(kPage - 1);
    const uint64_t below = hw::at<uint64_t>(hw::read_cr3() & address_bits) & address_bits;
    if (below < kFourGigabytes) {
      root = below;
    } else {
      memcpy(spare, hw::physical(below), kPage);
    }
  }
  // The firmware's own table need not have these selectors.
  static constexpr uint64_t descriptors[] = {0, 0x00cf9b000000ffff, 0x00af9b000000ffff};
  hw::load_gdt({.limit = sizeof(descriptors) - 1, .base = reinterpret_cast<uint64_t>(descriptors)});
  hw::call(reinterpret_cast<uint64_t>(low_trampoline_copy), root);
}

// ---- Steps --------------------------------------------------------------------------------------

void find_memory_services() {
  stub_dxe_services = efi_get_config_table(kDxeServices);
  if (stub_dxe_services && !fw::dxe_services_valid(stub_dxe_services)) {
    efi_log(EFI_WARNING "Ignoring DXE services table: invalid signature\n");
    stub_dxe_services = 0;
  }
  if (fw::locate_protocol(kMemoryAttribute, &efi_memattr) != EFI_SUCCESS) efi_memattr = 0;
}

void take_ramdisk(boot_params* params, const linux_efi_initrd& ramdisk) {
  if (!ramdisk.size) return;
  params->hdr.ramdisk_image = ramdisk.base;
  params->ext_ramdisk_image = ramdisk.base >> 32;
  params->hdr.ramdisk_size = ramdisk.size;
  params->ext_ramdisk_size = ramdisk.size >> 32;
}

[[noreturn]] void fail(fw_address image, efi_status status, const char* what) {
  if (efi_boot_services_gone) {
    // Neither the firmware's console nor its way out exist any more.
    parse_early_serial_options();
    boot_fatal(what);
  }
  if (what) efi_log(EFI_ERROR "%s\n", what);
  efi_log(EFI_ERROR "efi_stub_entry() failed!\n");
  efi_quit(image, status);
}

}  // namespace

efi_status fill_efi_info(efi_memory_map_record* map, void* state) {
  const auto descriptors = reinterpret_cast<uint64_t>(map->descriptors);
  *static_cast<exit_boot_state*>(state)->info = {
      .efi_loader_signature = efi_firmware_is_64bit ? kEfiSignature64 : kEfiSignature32,
      .efi_systab = uint32_t(stub_system_table),
      .efi_memdesc_size = uint32_t(map->desc_size),
      .efi_memdesc_version = map->desc_version,
      .efi_memmap = uint32_t(descriptors),
      .efi_memmap_size = uint32_t(map->map_size),
      .efi_systab_hi = uint32_t(stub_system_table >> 32),
      .efi_memmap_hi = uint32_t(descriptors >> 32),
  };
  return EFI_SUCCESS;
}

void efi_unprotect_range(uint64_t start, uint64_t size) {
  const uint64_t first = align_down(start, kPage), last = align_up(start + size, kPage);
  if (efi_memattr) {
    fw::clear_memory_attributes(efi_memattr, first, last - first, EFI_MEMORY_XP);
    return;
  }
  if (!stub_dxe_services) return;
  constexpr uint32_t kSystemMemory = 2;
  fw::gcd_descriptor space;
  for (uint64_t at = start; at < start + size; at = space.base + space.length) {
    if (fw::get_memory_space(stub_dxe_services, at, &space) != EFI_SUCCESS) return;
    if (space.memory_type != kSystemMemory || !(space.attributes & (EFI_MEMORY_RO | EFI_MEMORY_XP))) continue;
    const uint64_t from = first > space.base ? first : space.base;
    const uint64_t to = last < space.base + space.length ? last : space.base + space.length;
    const efi_status status =
        fw::set_memory_space_attributes(stub_dxe_services, from, to - from, EFI_MEMORY_WB);
    if (status != EFI_SUCCESS)
      efi_log(EFI_WARNING "Unable to unprotect memory range [%08lx,%08lx]: %lx\n", from, to, status);
  }
}

void efi_stub_entry(fw_address image, fw_address system_table, boot_params* params) {
  active_boot_params = params;
  stub_system_table = system_table;
  if (!fw::system_table_valid()) efi_quit(image, EFI_INVALID_PARAMETER);
  install_direct_port_access();
  detect_tdx_guest();
  if (const uint64_t unsupported = snp_unsupported_features(read_sev_status())) {
    efi_log(EFI_ERROR "Unsupported SEV-SNP features detected: 0x%llx\n", unsupported);
    efi_quit(image, EFI_UNSUPPORTED);
  }
  find_memory_services();

  efi_status status = efi_setup_5level_paging();
  if (status != EFI_SUCCESS) fail(image, status, "efi_setup_5level_paging() failed!");
  status = efi_read_options(reinterpret_cast<const char*>(command_line_address()));
  if (status != EFI_SUCCESS) fail(image, status, "Failed to parse options");
  uint64_t entry;
  status = place_kernel(params, &entry);
  if (status != EFI_SUCCESS) fail(image, status, "Failed to decompress kernel");

  linux_efi_initrd* ramdisk = nullptr;
  status = efi_fetch_initrd(efi_loaded_image, params->hdr.initrd_addr_max, ~uint64_t{0}, &ramdisk);
  if (status != EFI_SUCCESS) fail(image, status, nullptr);  // it has said why
  if (ramdisk) take_ramdisk(params, *ramdisk);

  if (params->secure_boot == kSecureBootUnset) params->secure_boot = efi_read_secure_boot_state();
  efi_collect_rng_seed();
  efi_copy_tpm_event_log();
  efi_setup_graphics(params);
  efi_preserve_pci_roms(params);
  if (is_vendor(u"Apple", 12)) efi_attach_apple_properties(params);
  efi_allow_unaccepted_memory();

  status = exit_boot(params, image);
  if (status != EFI_SUCCESS) fail(image, status, "exit_boot() failed!");
  hw::disable_interrupts();  // nobody is left to serve them
  sev_guest_setup(params);
  efi_switch_paging_depth();
  hw::enter_kernel(entry, reinterpret_cast<uint64_t>(params));
}

}  // namespace boot
