// The boot parameters page: what a boot loader or firmware tells the kernel, and what every stage of this
// image reads and completes. 4096 bytes, little-endian, packed; the field names are those of the x86 boot
// protocol. The same header serves the 16-bit set-up program, the 64-bit code and the carried test kernel;
// assembly takes the BP_ offsets.
#pragma once

#define BP_SCRATCH 0x1e4
#define BP_LOADFLAGS 0x211
#define BP_KERNEL_ALIGNMENT 0x230
#define BP_INIT_SIZE 0x260

#ifndef __ASSEMBLER__
#include <stddef.h>
#include <stdint.h>

#define PACKED __attribute__((packed))

struct PACKED screen_info {
  uint8_t orig_x, orig_y;
  uint16_t ext_mem_k;
  uint16_t orig_video_page;
  uint8_t orig_video_mode, orig_video_cols;
  uint8_t flags, unused;
  uint16_t orig_video_ega_bx;
  uint16_t unused2;
  uint8_t orig_video_lines, orig_video_isVGA;
  uint16_t orig_video_points;
  uint16_t lfb_width, lfb_height, lfb_depth;
  uint32_t lfb_base, lfb_size;
  uint16_t cl_magic, cl_offset;
  uint16_t lfb_linelength;
  uint8_t red_size, red_pos, green_size, green_pos, blue_size, blue_pos, rsvd_size, rsvd_pos;
  uint16_t vesapm_seg, vesapm_off;
  uint16_t pages;
  uint16_t vesa_attributes;
  uint32_t capabilities;
  uint32_t ext_lfb_base;
  uint8_t reserved[2];
};

struct PACKED ist_info {
  uint32_t signature, command, event, perf_level;
};

struct PACKED efi_info {
  uint32_t efi_loader_signature;  // kEfiSignature32, kEfiSignature64, or anything else: not started by EFI
  uint32_t efi_systab;
  uint32_t efi_memdesc_size, efi_memdesc_version;
  uint32_t efi_memmap, efi_memmap_size;
  uint32_t efi_systab_hi, efi_memmap_hi;
};
constexpr uint32_t kEfiSignature32 = 0x32334c45;  // "EL32"
constexpr uint32_t kEfiSignature64 = 0x34364c45;  // "EL64"

struct PACKED setup_header {
  uint8_t setup_sects;
  uint16_t root_flags;
  uint32_t syssize;
  uint16_t ram_size;
  uint16_t vid_mode;
  uint16_t root_dev;
  uint16_t boot_flag;
  uint16_t jump;
  uint32_t header;
  uint16_t version;
  uint32_t realmode_swtch;
  uint16_t start_sys_seg;
  uint16_t kernel_version;
  uint8_t type_of_loader;
  uint8_t loadflags;
  uint16_t setup_move_size;
  uint32_t code32_start;
  uint32_t ramdisk_image, ramdisk_size;
  uint32_t bootsect_kludge;
  uint16_t heap_end_ptr;
  uint8_t ext_loader_ver, ext_loader_type;
  uint32_t cmd_line_ptr;
  uint32_t initrd_addr_max;
  uint32_t kernel_alignment;
  uint8_t relocatable_kernel, min_alignment;
  uint16_t xloadflags;
  uint32_t cmdline_size;
  uint32_t hardware_subarch;
  uint64_t hardware_subarch_data;
  uint32_t payload_offset, payload_length;
  uint64_t setup_data;  // physical address of the first setup_data record, 0 without one
  uint64_t pref_address;
  uint32_t init_size;
  uint32_t handover_offset;
  uint32_t kernel_info_offset;
};
constexpr uint8_t kLoadedHigh = 0x01, kAddressRandomised = 0x02, kCanUseHeap = 0x80;  // loadflags

// One record of the chain that starts at setup_header::setup_data; `len` bytes of data follow it.
struct PACKED setup_data {
  uint64_t next;
  uint32_t type;
  uint32_t len;
};
constexpr uint32_t kSetupE820Ext = 1, kSetupPci = 3, kSetupEfi = 4, kSetupAppleProperties = 5,
                   kSetupCcBlob = 7, kSetupIndirect = 0x80000000;

struct PACKED boot_e820_entry {
  uint64_t addr, size;
  uint32_t type;
};
constexpr uint32_t kE820Ram = 1, kE820Reserved = 2, kE820Acpi = 3, kE820Nvs = 4, kE820Unusable = 5,
                   kE820Pmem = 7, kE820SoftReserved = 0xefffffff;
constexpr int kE820MaxEntries = 128;

struct PACKED edd_info {
  uint8_t device, version;
  uint16_t interface_support;
  uint16_t legacy_max_cylinder;
  uint8_t legacy_max_head, legacy_sectors_per_track;
  uint8_t params[74];  // the BIOS's device parameter block; its first word is the block's own length
};

struct PACKED boot_params {
  struct screen_info screen_info;
  uint8_t apm_bios_info[20];
  uint8_t pad1[4];
  uint64_t tboot_addr;
  struct ist_info ist_info;
  uint64_t acpi_rsdp_addr;
  uint8_t pad2[8];
  uint8_t hd0_info[16], hd1_info[16];
  uint8_t sys_desc_table[16];
  uint8_t olpc_ofw_header[16];
  uint32_t ext_ramdisk_image, ext_ramdisk_size, ext_cmd_line_ptr;
  uint8_t pad3[112];
  uint32_t cc_blob_address;
  uint8_t edid_info[128];
  struct efi_info efi_info;
  uint32_t alt_mem_k;
  uint32_t scratch;
  uint8_t e820_entries, eddbuf_entries, edd_mbr_sig_buf_entries;
  uint8_t kbd_status;
  uint8_t secure_boot;
  uint8_t pad4[2];
  uint8_t sentinel;  // not 0: the loader copied the image's first sectors and left everything else uncleared
  uint8_t pad5;
  setup_header hdr;
  uint8_t pad6[36];
  uint32_t edd_mbr_sig_buffer[16];
  boot_e820_entry e820_table[kE820MaxEntries];
  uint8_t pad7[48];
  edd_info eddbuf[6];
  uint8_t pad8[276];
};

// The entries of e820_table that are in use. A faulty loader may claim more than it holds.
inline int e820_count(const boot_params& params) {
  return params.e820_entries < kE820MaxEntries ? params.e820_entries : kE820MaxEntries;
}

#define BP_AT(field, offset) static_assert(offsetof(boot_params, field) == offset)
static_assert(sizeof(boot_params) == 4096 && sizeof(screen_info) == 64 && sizeof(edd_info) == 82);
static_assert(offsetof(screen_info, lfb_linelength) == 0x24 && offsetof(screen_info, pages) == 0x32);
static_assert(offsetof(screen_info, capabilities) == 0x36 && offsetof(screen_info, ext_lfb_base) == 0x3a);
static_assert(sizeof(setup_header) == 0x7b);
BP_AT(tboot_addr, 0x058);
BP_AT(acpi_rsdp_addr, 0x070);
BP_AT(hd0_info, 0x080);
BP_AT(ext_ramdisk_image, 0x0c0);
BP_AT(ext_cmd_line_ptr, 0x0c8);
BP_AT(cc_blob_address, 0x13c);
BP_AT(efi_info, 0x1c0);
BP_AT(scratch, BP_SCRATCH);
BP_AT(e820_entries, 0x1e8);
BP_AT(secure_boot, 0x1ec);
BP_AT(sentinel, 0x1ef);
BP_AT(hdr, 0x1f1);
BP_AT(hdr.loadflags, BP_LOADFLAGS);
BP_AT(hdr.kernel_alignment, BP_KERNEL_ALIGNMENT);
BP_AT(hdr.init_size, BP_INIT_SIZE);
BP_AT(edd_mbr_sig_buffer, 0x290);
BP_AT(e820_table, 0x2d0);
BP_AT(eddbuf, 0xd00);
#undef BP_AT
#endif
