// The first 0x26c bytes of the file: one header for EFI firmware and one for boot loaders, both as data. Relative virtual
// addresses equal file offsets. IMAGE_ values are symbols of the protected-mode image, which starts at 0x5000.
#include "image_offsets.h"
#include "payload.h"

#define SETUP_SIZE 0x5000
#define PACKED_SIZE (IMAGE_packed_kernel_end - IMAGE_packed_kernel)
#define IN_FILE(symbol) (SETUP_SIZE + IMAGE_##symbol)

	.code16

// The memory that the image needs from its load address on. It moves to the end of it and unpacks the kernel from the
// start; the distance keeps the output from overtaking the input that it has not read yet. It also has to be at least as
// long as zeroed data and page tables: the copy's are in use while the original still runs.
	.set distance, (UNPACKED_SIZE - PACKED_SIZE + UNPACKED_SIZE / 256 + 0x20000 + 0xfff) & ~0xfff
	.if distance < IMAGE_image_end - IMAGE_zero_area_start
	.set distance, IMAGE_image_end - IMAGE_zero_area_start
	.endif
	.set init_size, IMAGE_image_end + distance
	.if init_size < MEMORY_SPAN
	.set init_size, MEMORY_SPAN
	.endif

	.section ".header", "a", @progbits
	.globl setup_start
setup_start:
	.ascii "MZ"
	.org 0x38
	.long 0x818223cd
	.long pe_header
pe_header:
	.ascii "PE\0\0"

	// COFF header
	.word 0x8664			// x86-64
	.word 4				// sections
	.long 0				// time stamp
	.long 0				// symbol table
	.long 1				// symbols
	.word section_table - optional_header
	.word 0x206			// executable, line numbers and debug information stripped

optional_header:
	.word 0x20b			// PE32+
	.byte 2, 20			// linker version
	.long IMAGE_data_start		// code
	.long IMAGE_image_end - IMAGE_data_start
	.long 0
	.long IN_FILE(efi_image_entry)
	.long SETUP_SIZE		// code base
	.quad 0				// image base
	.long 0x1000			// section alignment
	.long 0x200			// file alignment
	.word 0, 0			// operating system version
	.word 3, 0			// image version
	.word 0, 0			// subsystem version
	.long 0
	.long IN_FILE(image_end)	// image size
	.long 0x1000			// header size
	.long 0				// checksum
	.word 10			// EFI application
	.word 0x100			// NX compatible
	.quad 0, 0, 0, 0		// stack and heap
	.long 0				// loader flags
	.long 6				// data directories: all empty; signing fills in the fifth
	.quad 0, 0, 0, 0, 0, 0

	.macro pe_section name, virtual_size, start, size, characteristics
1:	.ascii "\name"
	.org 1b + 8
	.long \virtual_size, \start, \size, \start
	.long 0, 0, 0
	.long \characteristics
	.endm
section_table:
	.set text_size, IMAGE_data_start
	.set data_at, IN_FILE(data_start)
	.set data_room, IMAGE_image_end - IMAGE_data_start
	.set data_size, IMAGE_zero_area_start - IMAGE_data_start
	pe_section ".setup", 0x3000, 0x1000, 0x3000, 0x42000040
	pe_section ".compat", 0x1000, 0x4000, 0x1000, 0x42000040
	pe_section ".text", text_size, SETUP_SIZE, text_size, 0x60000020
	pe_section ".data", data_room, data_at, data_size, 0xc0000040
	.org 0x1f1, 0xff

	// Setup header of the boot protocol
	.globl loaded_header
loaded_header:
	.byte SETUP_SIZE / 512 - 1	// setup_sects
	.word 1				// root_flags: read-only
	.long IMAGE_zero_area_start / 16	// syssize
	.word 0				// ram_size
	.word 0xffff			// vid_mode: normal VGA
	.word 0				// root_dev
	.word 0xaa55			// boot_flag
	.globl setup_entry
setup_entry:
	.byte 0xeb, setup_code - 1f	// jump
1:
	.ascii "HdrS"
	.word 0x020f			// version 2.15
	.long 0				// realmode_swtch
	.word 0x1000			// start_sys_seg
	.word kernel_version - 0x200
	.byte 0				// type_of_loader
	.byte 1				// loadflags: loaded high
	.word 0x8000			// setup_move_size
	.long 0x100000			// code32_start
	.long 0, 0			// ramdisk_image, ramdisk_size
	.long 0				// bootsect_kludge
	.word setup_end + 512		// heap_end_ptr
	.byte 0, 0			// ext_loader_ver, ext_loader_type
	.long 0				// cmd_line_ptr
	.long 0x7fffffff		// initrd_addr_max
	.long 0x200000			// kernel_alignment
	.byte 1				// relocatable_kernel
	.byte 21			// min_alignment
	.word 0x7f			// xloadflags: 64-bit entry, above 4 GB, both EFI handovers, kexec, 5-level paging
	.long 0x7ff			// cmdline_size
	.long 0				// hardware_subarch
	.quad 0				// hardware_subarch_data
	.long IMAGE_packed_kernel	// payload_offset
	.long PACKED_SIZE		// payload_length
	.quad 0				// setup_data
	.quad 0x1000000			// pref_address
	.long init_size
	.long IMAGE_efi_handover_entry_32	// handover_offset
	.long IMAGE_kernel_info		// kernel_info_offset
	.globl setup_code
setup_code:

	.section ".compat", "a", @progbits
	.byte 1, 8			// an IA-32 entry point
	.word 0x014c
	.long IN_FILE(efi_pe32_entry)
	.byte 0

	.section ".version", "a", @progbits
	.globl kernel_version
kernel_version:
	.asciz BOOTPACK_BANNER

	.section ".signature", "a", @progbits
	.long 0x5a5aaa55
	.section .note.GNU-stack, "", @progbits
