// A 32-bit EFI application that starts the boot image as 32-bit firmware with support for it would: it loads the image,
// finds the entry for its own kind of processor in the image's .compat section, and calls it. Firmware may put this
// anywhere, so all addresses are relative to EBX.
	.code32
	.text
	.globl _start
	.set section_alignment, 0x1000
_start:
	.ascii "MZ"
	.org 0x3c
	.long pe - _start
pe:	.ascii "PE\0\0"
	.word 0x014c				// i386
	.word 1
	.long 0, 0, 0
	.word sections - optional, 0x0306	// executable, 32-bit, without debug information
optional:
	.word 0x10b				// PE32
	.byte 0, 0
	.long end - code, 0, 0
	.long entry - _start
	.long section_alignment, 0, 0		// code, data, image base
	.long section_alignment, 0x200
	.word 0, 0, 0, 0, 0, 0
	.long 0
	.long end - _start, section_alignment, 0
	.word 10, 0				// EFI application
	.long 0, 0, 0, 0, 0, 6
	.fill 6, 8, 0
sections:
	.ascii ".text\0\0\0"
	.long end - code, section_alignment, end - code, section_alignment
	.long 0, 0, 0
	.long 0xe0000020			// code, everything allowed

	.org section_alignment
code:
entry:						// (image, system table)
	pushl %ebp
	movl %esp, %ebp
	pushl %ebx
	pushl %esi
	pushl %edi
	subl $16, %esp
	call 1f
1:	popl %ebx
	movl 12(%ebp), %esi
	movl 0x3c(%esi), %esi			// boot services

	leal -16(%ebp), %edi			// the new image's handle
	pushl %edi
	pushl $(image_end - image)
	leal (image - 1b)(%ebx), %eax
	pushl %eax
	pushl $0
	pushl 8(%ebp)
	pushl $0
	call *(24 + 22 * 4)(%esi)		// LoadImage
	addl $24, %esp
	testl %eax, %eax
	jnz 9f

	leal -20(%ebp), %eax
	pushl %eax
	leal (loaded_image - 1b)(%ebx), %eax
	pushl %eax
	pushl (%edi)
	call *(24 + 16 * 4)(%esi)		// HandleProtocol
	addl $12, %esp
	testl %eax, %eax
	jnz 9f
	movl -20(%ebp), %eax
	movl $(options_end - options), 24(%eax)
	leal (options - 1b)(%ebx), %ecx
	movl %ecx, 28(%eax)
	movl 32(%eax), %eax			// where it was loaded
	addl 0x4004(%eax), %eax			// the entry named first in .compat
	pushl 12(%ebp)
	pushl (%edi)
	call *%eax
	addl $8, %esp
9:	leal -12(%ebp), %esp
	popl %edi
	popl %esi
	popl %ebx
	popl %ebp
	ret

loaded_image:
	.long 0x5b1b31a1
	.word 0x9562, 0x11d2
	.byte 0x8e, 0x3f, 0x00, 0xa0, 0xc9, 0x69, 0x72, 0x3b
options:
	.string16 "earlyprintk=serial launched"
options_end:
	.balign 4096
image:	.incbin "bootpack"
image_end:
	.balign 4096
end:
	.section .note.GNU-stack, "", @progbits
