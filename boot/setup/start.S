// Where the boot loader enters the set-up program, how it calls the BIOS, and how it leaves 16-bit mode. The loader put
// the program at any segment, DS, ES and SS point at it, and CS points 0x20 paragraphs further on.
	.code16
	.section ".start", "ax", @progbits
start:
	movw %ds, %ax
	movw %ax, %es
	cld

	// A stack: the loader's, if it set SS, else above the program or the heap.
	movw %ss, %dx
	cmpw %ax, %dx
	movw %sp, %dx
	je 2f
	movw $setup_end, %dx
	testb $0x80, loadflags
	jz 1f
	movw heap_end_ptr, %dx
1:	addw $1024, %dx
	jnc 2f
	xorw %dx, %dx
2:	andw $~3, %dx
	jnz 3f
	movw $0xfffc, %dx
3:	movw %ax, %ss
	movzwl %dx, %esp
	sti

	pushw %ds
	pushw $4f
	lretw					// CS = DS
4:
	cmpl $0x5a5aaa55, signature
	jne bad_setup
	movw $zero_start, %di
	movw $setup_end, %cx
	xorl %eax, %eax
	subw %di, %cx
	shrw $2, %cx
	rep stosl
	calll setup_main
bad_setup:
	movl $no_signature, %eax
	calll print_text
1:	hlt
	jmp 1b

	.set loadflags, 0x211
	.set heap_end_ptr, 0x224
	.set signature, 0x4698

	.section .rodata
no_signature:
	.asciz "\007No setup signature found...\n"

// bios_call(EAX: interrupt, EDX: registers in, ECX: registers out or 0). The record is bios_registers of setup.h.
	.text
	.globl bios_call
bios_call:
	movb %al, 1f
	jmp 2f					// drop what was fetched of the instruction below
2:	pushfl
	pushw %fs
	pushw %gs
	pushal

	subw $44, %sp
	movw %dx, %si
	movw %sp, %di
	movw $11, %cx
	rep movsl
	popal
	popw %gs
	popw %fs
	popw %es
	popw %ds
	popfl

	.byte 0xcd				// INT
1:	.byte 0

	pushfl
	pushw %ds
	pushw %es
	pushw %fs
	pushw %gs
	pushal

	cld
	movw %cs, %ax
	movw %ax, %ds
	movw %ax, %es
	movzwl %sp, %esp
	movw 68(%esp), %di			// the caller's ECX
	testw %di, %di
	jz 3f
	movw %sp, %si
	movw $11, %cx
	rep movsl
3:	addw $44, %sp
	popal
	popw %gs
	popw %fs
	popfl
	retl

// enter_protected_mode(EAX: 32-bit entry, EDX: linear address of the boot parameters); does not return.
	.globl enter_protected_mode
enter_protected_mode:
	movl %edx, %esi
	xorl %ebx, %ebx
	movw %cs, %bx
	shll $4, %ebx
	addl %ebx, 2f				// the far jump takes a linear address
	jmp 1f
1:	movw $0x18, %cx
	movw $0x20, %di
	movl %cr0, %edx
	orb $1, %dl
	movl %edx, %cr0
	.byte 0x66, 0xea			// jump far, 32-bit
2:	.long protected_mode
	.word 0x10

	.code32
	.section ".text.32", "ax", @progbits
protected_mode:
	movl %ecx, %ds
	movl %ecx, %es
	movl %ecx, %fs
	movl %ecx, %gs
	movl %ecx, %ss
	addl %ebx, %esp
	ltr %di
	xorl %ecx, %ecx
	xorl %edx, %edx
	xorl %ebx, %ebx
	xorl %ebp, %ebp
	xorl %edi, %edi
	lldt %cx
	jmpl *%eax
	.section .note.GNU-stack, "", @progbits
