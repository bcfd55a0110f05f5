// The 64-bit stub: what both ways in, loader/ and efi/, and the confidential guests of guest/ build on. That
// is the image's own symbols, page tables, unpacking and placing the kernel, and the firmware's tables as
// they lie in memory. Nothing here calls the firmware or a hypervisor.
#pragma once

#include "boot/lib/lib.h"

namespace boot {

extern "C" {

// ---- The image, as linked and as made by mkpayload ----------------------------------------------

extern const uint8_t image_start[];                 // offset 0: boot_entry_32
extern uint8_t zero_area_start[], zero_area_end[];  // cleared; all in front of it is copied with the image
extern const uint8_t image_end[];
extern uint8_t page_table_area[0x20000];
extern const uint8_t packed_kernel[];  // gzip
extern const uint32_t packed_kernel_size;
extern const uint32_t unpacked_kernel_size;  // the ELF file and its relocation lists
extern const uint32_t kernel_memory_span;    // from the kernel's first byte to its end, zeroed data included
extern const uint32_t kernel_relocation_span;  // from its first byte to its zeroed data
extern const char build_banner[];  // what was built, by whom; build_banner_size counts the final 0
extern const uint32_t build_banner_size;

// Template of the code that switches between 4- and 5-level paging, never run in place. Copy it below 4 GB,
// add the copy's address to the 32-bit word at paging_trampoline_fixup, and call it with a top-level table
// below 4 GB and a GDT loaded that has 32-bit code at 0x08 and 64-bit code at 0x10.
extern const uint8_t paging_mode_trampoline[];
extern const uint8_t paging_trampoline_size;    // bytes of code
extern const uint16_t paging_trampoline_fixup;  // offset in the template

}  // extern "C"

// The registers of an interrupted instruction. Handlers may change every register and ip.
struct exception_frame {
  uint64_t r15, r14, r13, r12, rbp, rbx, r11, r10, r9, r8, rax, rcx, rdx, rsi, rdi;
  uint64_t error_code;
  uint64_t ip, cs, flags, sp, ss;
};

// ---- Page tables --------------------------------------------------------------------------------

extern uint64_t phys_addr_mask;  // of a page-table entry; without cbit_mask once the map is built
extern uint64_t cbit_mask;       // the bit that marks memory encrypted; 0 outside AMD confidential guests
extern uint32_t five_level_paging;
extern uint32_t top_level_shift;  // address bit of the top-level index: 39, or 48 with five levels
extern uint64_t default_pte_mask;
extern uint64_t top_level_table;  // physical address

struct table_page_pool {
  uint8_t* base;
  uint64_t size, used;
};
void* alloc_table_page(void* pool);  // nullptr when the pool is used up; never returned

struct identity_map_info {
  void* (*alloc_page)(void* context);
  void* context;
  uint64_t leaf_flags;
  uint64_t offset;       // added to every physical address
  bool gigabyte_leaves;  // third-level entries may map 1 GB
  uint64_t table_flags;  // 0: the default
};
// Maps [start, end) with 2 MB pages; what is present already stays. 0, or kErrNoMemory.
int kernel_ident_mapping_init(identity_map_info* info, uint64_t* top_level, uint64_t start, uint64_t end);

// Begins the stub's own map at top_level_table, with tables from page_table_area; the caller loads CR3.
void start_identity_map();
void map_identity_range(uint64_t start, uint64_t end);  // in that map; fatal when its tables are full

// The entry that maps this 4 KB page alone: the 2 MB page around it is split. nullptr when no table is left.
uint64_t* small_page_entry(uint64_t address);
constexpr uint64_t kPagePresent = 0x1;

// Switches to five levels where the processor has them and the command line allows it, else to four.
extern "C" void choose_paging_levels(boot_params* params, void* switch_page);

// ---- The kernel ---------------------------------------------------------------------------------

constexpr uint64_t kKernelDefaultAddress = 0x1000000, kKernelAlignment = kLargePage,
                   kKernelMappingSize = kGigabyte, kKernelVirtualBase = 0xffffffff80000000;
constexpr uint64_t kUnpackFailed = ~uint64_t{0};

// Unpacks the carried kernel into `output`, moves its segments into place and relocates it to the virtual
// address. Returns the entry point's offset from `output`. Packed data that does not decode to what was
// packed calls `error` and, should that return, gives kUnpackFailed; a bad ELF file or relocation is always
// fatal.
uint64_t inflate_and_place_kernel(void* output, uint64_t virtual_address, void (*error)(const char* message));

// ---- Firmware tables, through the boot parameters -----------------------------------------------

struct efi_guid {
  uint32_t a;
  uint16_t b, c;
  uint8_t d[8];
};

enum efi_kind { kEfi64 = 0, kEfi32 = 1, kEfiNone = 2 };
efi_kind efi_boot_kind(const boot_params* params);
uint64_t efi_find_system_table(const boot_params* params);
int efi_config_table_array(const boot_params* params, uint64_t* array, uint32_t* count);  // 0 or kErrInvalid
uint64_t efi_find_config_table(const boot_params* params, uint64_t array, uint32_t count,
                               const efi_guid& guid);

// clang-format off
enum efi_memory_type : uint32_t {
  EfiReservedMemoryType, EfiLoaderCode, EfiLoaderData, EfiBootServicesCode, EfiBootServicesData,
  EfiRuntimeServicesCode, EfiRuntimeServicesData, EfiConventionalMemory, EfiUnusableMemory, EfiACPIReclaimMemory,
  EfiACPIMemoryNVS, EfiMemoryMappedIO, EfiMemoryMappedIOPortSpace, EfiPalCode, EfiPersistentMemory,
  EfiUnacceptedMemoryType,
};
// clang-format on
constexpr uint64_t EFI_MEMORY_WB = 0x8, EFI_MEMORY_XP = 0x4000, EFI_MEMORY_MORE_RELIABLE = 0x10000,
                   EFI_MEMORY_RO = 0x20000, EFI_MEMORY_SP = 0x40000;

struct efi_memory_descriptor {  // the firmware's descriptors may be longer: walk by the size that it reports
  uint32_t type, pad;
  uint64_t physical_start, virtual_start, pages, attribute;
};

// Memory with EFI_MEMORY_SP is kept for a special purpose, unless the firmware's way in has read
// "efi=nosoftreserve".
extern bool opt_nosoftreserve;
bool efi_honours_soft_reserved();

}  // namespace boot
