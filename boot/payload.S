// The carried kernel and what is known about it. BOOTPACK_BANNER comes from the build, the numbers from mkpayload.
#include "payload.h"

	.macro constant name, value
	.globl \name
	.hidden \name
	.balign 4
\name:	.long \value
	.endm

	.section ".payload", "a", @progbits
	.globl packed_kernel
	.hidden packed_kernel
packed_kernel:
	.incbin "payload.gz"
packed_kernel_end:

	.section .rodata
	constant packed_kernel_size, packed_kernel_end-packed_kernel
	constant unpacked_kernel_size, UNPACKED_SIZE
	constant kernel_memory_span, MEMORY_SPAN
	constant kernel_relocation_span, RELOCATION_SPAN

	.globl kernel_info
	.hidden kernel_info
	.balign 16
kernel_info:
	.ascii "LToP"
	.long kernel_info_end - kernel_info
	.long kernel_info_end - kernel_info
	.long 0x80000009			// the highest type of setup data that the kernel accepts
kernel_info_end:

	.globl build_banner, build_banner_size
	.hidden build_banner, build_banner_size
build_banner:
	.asciz BOOTPACK_BANNER
build_banner_end:
	constant build_banner_size, build_banner_end-build_banner

	.section .note.GNU-stack, "", @progbits
