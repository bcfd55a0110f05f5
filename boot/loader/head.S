// The entries of the boot protocol, and the way from there to the copy of the image at the end of its buffer:
//
//   L  where the loader put the image      B  start of the kernel's buffer: L rounded up, at least 16 MB
//   T  B + init_size - image_end: where the image moves to, so that the kernel can be unpacked from B on
//
// Nothing relocates this image. Inside this section `symbol - image_start` is an offset that the link can compute.
#include "boot/lib/boot_params.h"

#define LOWEST_KERNEL 0x1000000

	.section ".head.text", "ax", @progbits
	.code32
	.globl image_start, boot_entry_32
	.hidden image_start, boot_entry_32
image_start:
boot_entry_32:
	cld
	cli
	leal (BP_SCRATCH + 4)(%esi), %esp	// the only stack there is: one word of the boot parameters
	call 1f
1:	popl %ebp
	subl $(1b - image_start), %ebp		// L

	leal (boot_gdt - image_start)(%ebp), %eax
	movl %eax, 2(%eax)
	lgdt (%eax)
	movl $0x18, %eax
	movl %eax, %ds
	movl %eax, %es
	movl %eax, %fs
	movl %eax, %gs
	movl %eax, %ss
	leal (boot_stack_end - image_start)(%ebp), %esp
	pushl $0x08
	leal (1f - image_start)(%ebp), %eax
	pushl %eax
	lretl
1:
	call install_idt_32
	call check_cpu_long_mode
	testl %eax, %eax
	jnz unsuitable

	// Tables go to T, where the copy will find them. On 32-bit firmware nobody moves, and memory at T belongs to others:
	// there the tables are the loaded image's own.
	movl %ebp, %ebx
	cmpb $1, (efi_firmware_is_64bit - image_start)(%ebp)
	jne 2f
	movl BP_KERNEL_ALIGNMENT(%esi), %eax
	decl %eax
	addl %eax, %ebx
	notl %eax
	andl %eax, %ebx
	cmpl $LOWEST_KERNEL, %ebx
	jae 1f
	movl $LOWEST_KERNEL, %ebx
1:	addl BP_INIT_SIZE(%esi), %ebx
	subl $(image_end - image_start), %ebx
2:
	movl %cr4, %eax
	orl $0x20, %eax				// PAE
	movl %eax, %cr4

	call sev_cbit_position
	xorl %edx, %edx
	testl %eax, %eax
	jz 1f
	subl $32, %eax
	btsl %eax, %edx				// the C-bit, in the upper halves of table entries
	movl $1, (sev_status_bits - image_start)(%ebp)
1:
	// Map the low 4 GB in 2 MB pages: one top-level page, one third-level page, four directories.
	leal (page_table_area - image_start)(%ebx), %ebx
	movl %ebx, %edi
	xorl %eax, %eax
	movl $(0x6000 / 4), %ecx
	rep stosl
	leal 0x1007(%ebx), %eax
	movl %eax, (%ebx)
	addl %edx, 4(%ebx)
	leal 0x1000(%ebx), %edi
	movl $4, %ecx
1:	addl $0x1000, %eax
	movl %eax, (%edi)
	addl %edx, 4(%edi)
	addl $8, %edi
	loop 1b
	leal 0x2000(%ebx), %edi
	movl $0x183, %eax
	movl $2048, %ecx
1:	movl %eax, (%edi)
	addl %edx, 4(%edi)
	addl $0x200000, %eax
	addl $8, %edi
	loop 1b
	movl %ebx, %cr3

	movl $0xc0000080, %ecx			// EFER
	rdmsr
	btsl $8, %eax				// LME
	wrmsr
	xorl %eax, %eax
	lldt %ax
	movl $0x20, %eax
	ltr %ax

	call verify_cbit_32

	leal (boot_entry_64 - image_start)(%ebp), %eax
	cmpb $1, (efi_firmware_is_64bit - image_start)(%ebp)
	je 1f
	leal (efi_mixed_mode_continue - image_start)(%ebp), %eax
1:	pushl $0x10
	pushl %eax
	movl $0x80050033, %eax			// PE, MP, ET, NE, WP, AM, PG: long mode starts here
	movl %eax, %cr0
	lretl

unsuitable:
	hlt
	jmp unsuitable

	.code64
	.org 0x200
	.globl boot_entry_64
	.hidden boot_entry_64
boot_entry_64:
	cld
	cli
	xorl %eax, %eax
	movl %eax, %ds
	movl %eax, %es
	movl %eax, %ss
	movl %eax, %fs
	movl %eax, %gs

	leaq image_start(%rip), %rbp
	movl BP_KERNEL_ALIGNMENT(%rsi), %eax
	decl %eax
	addq %rax, %rbp
	notq %rax
	andq %rax, %rbp
	cmpq $LOWEST_KERNEL, %rbp
	jae 1f
	movl $LOWEST_KERNEL, %ebp
1:	movl BP_INIT_SIZE(%rsi), %ebx		// RBP: B
	subl $(image_end - image_start), %ebx
	addq %rbp, %rbx				// RBX: T
	leaq (boot_stack_end - image_start)(%rbx), %rsp
	jmp prepare_move

// R14: L, RBX: T. The copy can land on anything behind these lines, the rest of the code included.
move_image:
	// String copies that run backwards are slow: copy pieces no longer than the distance forwards, the last piece first.
	leaq zero_area_start(%rip), %r8
	subq %r14, %r8				// bytes left
	movq %rbx, %r9
	subq %r14, %r9
	andq $~7, %r9				// piece
1:	movq %r8, %rcx
	cmpq %r9, %rcx
	jbe 2f
	movq %r9, %rcx
2:	subq %rcx, %r8
	leaq (%r14, %r8), %rsi
	leaq (%rbx, %r8), %rdi
	shrq $3, %rcx
	rep movsq
	testq %r8, %r8
	jnz 1b

	subq %r14, %rbx				// the distance
	leaq boot_gdt(%rip), %rax
	addq %rbx, %rax
	leaq boot_gdt_pointer(%rip), %rcx
	movq %rax, 2(%rcx, %rbx)
	lgdt (%rcx, %rbx)
	leaq relocated_start(%rip), %rax
	addq %rbx, %rax
	jmp *%rax

	.text
prepare_move:
	leaq boot_gdt(%rip), %rax
	movq %rax, (boot_gdt_pointer + 2)(%rip)
	lgdt boot_gdt_pointer(%rip)
	pushq $0x10
	leaq 1f(%rip), %rax
	pushq %rax
	lretq
1:
	movq %rsi, %r15
	call install_early_idt
	movq %r15, %rdi
	call sev_guest_setup
	movq %r15, %rdi
	leaq paging_switch_page(%rip), %rsi
	leaq image_start(%rip), %r14
	subq %r14, %rsi
	addq %rbx, %rsi
	call choose_paging_levels
	pushq $0
	popfq

	jmp move_image

// In the copy. R15: boot parameters, RBP: B.
relocated_start:
	leaq zero_area_start(%rip), %rdi
	leaq page_table_area(%rip), %rcx	// which may hold the tables in use
	subq %rdi, %rcx
	shrq $3, %rcx
	xorl %eax, %eax
	rep stosq

	call install_boot_idt
	movq %r15, %rdi
	call build_boot_identity_map
	movq %r15, %rdi
	movq %rbp, %rsi
	call boot_unpack_kernel
	movq %r15, %rsi
	jmp *%rax

// ---- Exceptions in 64-bit mode: exception_frame on the stack, its address and the error code as arguments ---

	.macro exception_entry name, handler, pushes_error_code
	.globl \name
	.hidden \name
\name:
	.if !\pushes_error_code
	pushq $0
	.endif
	pushq %rdi
	pushq %rsi
	pushq %rdx
	pushq %rcx
	pushq %rax
	pushq %r8
	pushq %r9
	pushq %r10
	pushq %r11
	pushq %rbx
	pushq %rbp
	pushq %r12
	pushq %r13
	pushq %r14
	pushq %r15
	cld
	movq %rsp, %rdi
	movq 0x78(%rsp), %rsi
	pushq %rdi				// 22 words on an aligned stack: still aligned
	call \handler
	addq $8, %rsp
	popq %r15
	popq %r14
	popq %r13
	popq %r12
	popq %rbp
	popq %rbx
	popq %r11
	popq %r10
	popq %r9
	popq %r8
	popq %rax
	popq %rcx
	popq %rdx
	popq %rsi
	popq %rdi
	addq $8, %rsp
	iretq
	.endm

	exception_entry page_fault_entry, boot_page_fault_handler, 1
	exception_entry nmi_entry, ignore_nmi, 0
	exception_entry early_vc_entry, early_vc_handler, 1
	exception_entry boot_vc_entry, boot_vc_handler, 1

// ---- 32-bit helpers: they find the image by their own address -----------------------------------

	.code32
install_idt_32:
	call 1f
1:	popl %ecx
	leal (vc_handler_32 - 1b)(%ecx), %eax
	leal (stub_idt_32 - 1b)(%ecx), %edx
	movw %ax, (29 * 8)(%edx)
	movw $0x08, (29 * 8 + 2)(%edx)
	movw $0x8e00, (29 * 8 + 4)(%edx)
	shrl $16, %eax
	movw %ax, (29 * 8 + 6)(%edx)
	movl %edx, (stub_idt_32_pointer - 1b + 2)(%ecx)
	lidt (stub_idt_32_pointer - 1b)(%ecx)
	ret

	.globl check_cpu_long_mode
	.hidden check_cpu_long_mode
check_cpu_long_mode:
	pushfl
	pushl $0
	popfl
	pushl %ebx
	pushl %esi
	xorl %eax, %eax
	cpuid
	testl %eax, %eax
	jz 9f
	// A firmware setting of some Intel processors hides execute-disable, which the kernel needs.
	cmpl $0x756e6547, %ebx			// "GenuineIntel"
	jne 3f
	cmpl $0x49656e69, %edx
	jne 3f
	cmpl $0x6c65746e, %ecx
	jne 3f
	movl $1, %eax
	cpuid
	movl %eax, %ecx
	shrl $8, %ecx
	andl $0xf, %ecx				// family
	movl %eax, %edx
	shrl $16, %edx
	andl $0xff0, %edx
	orl %edx, %ecx				// extended family above it
	cmpl $6, %ecx
	ja 2f
	jb 3f
	movl %eax, %ecx
	shrl $4, %ecx
	andl $0xf, %ecx				// model
	shrl $12, %eax
	andl $0xf0, %eax
	orl %eax, %ecx
	cmpl $0xd, %ecx
	jb 3f
2:	movl $0x1a0, %ecx			// MISC_ENABLE
	rdmsr
	btrl $(34 - 32), %edx
	jnc 3f
	wrmsr
3:	movl $1, %eax
	cpuid
	andl $0x07008169, %edx			// FPU, PSE, MSR, PAE, CX8, CMOV, FXSR, SSE, SSE2
	cmpl $0x07008169, %edx
	jne 9f
	movl $0x80000000, %eax
	cpuid
	cmpl $0x80000001, %eax
	jb 9f
	movl $0x80000001, %eax
	cpuid
	btl $29, %edx				// long mode
	jnc 9f
	xorl %eax, %eax
	jmp 8f
9:	movl $1, %eax
8:	popl %esi
	popl %ebx
	popfl
	ret

// ---- Data ---------------------------------------------------------------------------------------

	.data
	.balign 16
	.globl boot_gdt, boot_gdt_pointer
	.hidden boot_gdt, boot_gdt_pointer
boot_gdt:
	.word boot_gdt_end - boot_gdt - 1	// null; for the first load these bytes describe the table itself
	.long 0
	.word 0
	.quad 0x00cf9a000000ffff		// 0x08 32-bit code
	.quad 0x00af9a000000ffff		// 0x10 64-bit code
	.quad 0x00cf92000000ffff		// 0x18 data
	.quad 0x0080890000000000		// 0x20 task state
	.quad 0
boot_gdt_end:
boot_gdt_pointer:
	.word boot_gdt_end - boot_gdt - 1
	.quad 0

	.balign 16
stub_idt_32:
	.fill 32, 8, 0
stub_idt_32_pointer:
	.word . - stub_idt_32 - 1
	.long 0

	.section ".bss.stack", "aw", @nobits
	.balign 16
	.skip 0x4000
boot_stack_end:

	.section ".page_tables", "aw", @nobits
	.globl page_table_area, paging_switch_page
	.hidden page_table_area, paging_switch_page
	.balign 4096
page_table_area:
	.skip 0x20000
paging_switch_page:
	.skip 4096

	.section .note.GNU-stack, "", @progbits
