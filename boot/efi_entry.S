// Entries from firmware, and calls into 32-bit firmware ("mixed mode"): there the stub runs in 64-bit mode all the same
// and drops back to the firmware's own mode, tables and segments for every call.
//
// Everything here lies below 4 GB in mixed mode. The 32-bit code finds data by its own address.
#include "boot/boot_params.h"

#define EFER 0xc0000080

// efi32_boot_state
#define FIRMWARE_GDT 0
#define FIRMWARE_IDT 10
#define FIRMWARE_CS 20
#define FIRMWARE_DS 22
#define IMAGE_HANDLE 24
#define SYSTEM_TABLE 28
#define BOOT_PARAMS 32
#define FIRST_STACK 36

	.text
	.code32
	.globl efi_pe32_entry, efi_handover_entry_32, efi_handover_entry_64, efi_mixed_mode_continue, efi_call_32bit
	.hidden efi_pe32_entry, efi_handover_entry_32, efi_handover_entry_64, efi_mixed_mode_continue, efi_call_32bit

// On the stack: return address, image handle, system table, boot parameters.
efi_handover_entry_32:
	cld
	call 1f
1:	popl %ebx
	leal (zero_area_start - 1b)(%ebx), %edi
	leal (zero_area_end - 1b)(%ebx), %ecx
	subl %edi, %ecx
	shrl $2, %ecx
	xorl %eax, %eax
	rep stosl
	movl 4(%esp), %ecx
	movl 8(%esp), %edx
	movl 12(%esp), %esi
	jmp efi_entry_32

	.org efi_handover_entry_32 + 0x200
	.code64
// RDI, RSI, RDX: image handle, system table, boot parameters. Some loaders jump here, so the stack may be anywhere.
efi_handover_entry_64:
	cld
	andq $~15, %rsp
	call efi_handover_start
	ud2

	.code32
// On the stack: return address, image handle, system table.
efi_pe32_entry:
	pushl %ebx
	call check_cpu_long_mode
	popl %ebx
	testl %eax, %eax
	jz 1f
	movl $0x80000003, %eax			// EFI_UNSUPPORTED
	ret
1:	movl 4(%esp), %ecx
	movl 8(%esp), %edx
	xorl %esi, %esi

// ECX, EDX, ESI: image handle, system table, boot parameters or 0.
efi_entry_32:
	call 1f
1:	popl %ebx
	leal (efi32_boot_state - 1b)(%ebx), %edi
	movl %ecx, IMAGE_HANDLE(%edi)
	movl %edx, SYSTEM_TABLE(%edi)
	movl %esi, BOOT_PARAMS(%edi)
	sgdtl FIRMWARE_GDT(%edi)
	sidtl FIRMWARE_IDT(%edi)
	movw %cs, FIRMWARE_CS(%edi)
	movw %ds, FIRMWARE_DS(%edi)
	movb $0, (efi_firmware_is_64bit - 1b)(%ebx)

	// boot_entry_32 uses no more of the page than one word as its first stack.
	testl %esi, %esi
	jnz 2f
	leal (FIRST_STACK - BP_SCRATCH)(%edi), %esi
2:	cli
	movl %cr0, %eax
	btrl $31, %eax				// PG
	movl %eax, %cr0
	leal (boot_entry_32 - 1b)(%ebx), %eax
	jmp *%eax

	.code64
efi_mixed_mode_continue:
	movl %esp, %esp				// the upper half is undefined after 32-bit mode
	movl (efi32_boot_state + IMAGE_HANDLE)(%rip), %edi
	movl (efi32_boot_state + SYSTEM_TABLE)(%rip), %esi
	movl (efi32_boot_state + BOOT_PARAMS)(%rip), %edx
	andq $~15, %rsp
	testl %edx, %edx
	jz 1f
	call efi_stub_entry
1:	movl %edi, %ecx				// the firmware's calling convention
	movl %esi, %edx
	subq $32, %rsp
	call efi_image_entry
	ud2

// uint32_t efi_call_32bit(uint32_t function, const uint32_t arguments[8])
efi_call_32bit:
	pushq %rbp
	pushq %rbx
	pushq %r12				// lost in legacy mode, like all registers that it does not have
	pushq %r13
	pushq %r14
	pushq %r15
	movl %ds, %eax
	pushq %rax
	movl %es, %eax
	pushq %rax
	movl %ss, %eax
	pushq %rax

	// From the top: eight argument words, this side's GDT and IDT.
	subq $64, %rsp
	movl %edi, %ebp
	movq %rsp, %rdi
	movl $4, %ecx
	rep movsq
	sgdt 32(%rsp)
	sidt 42(%rsp)

	leaq efi32_boot_state(%rip), %rdx
	lidt FIRMWARE_IDT(%rdx)
	lgdt FIRMWARE_GDT(%rdx)
	movzwl FIRMWARE_DS(%rdx), %ebx
	movzwl FIRMWARE_CS(%rdx), %eax
	pushq %rax
	leaq efi_enter_32(%rip), %rax
	pushq %rax
	lretq
return_64:
	movl %esp, %esp				// as above
	movl %ebx, %eax
	addq $64, %rsp
	popq %rcx
	movl %ecx, %ss
	popq %rcx
	movl %ecx, %es
	popq %rcx
	movl %ecx, %ds
	xorl %ecx, %ecx
	movl %ecx, %fs
	movl %ecx, %gs
	popq %r15
	popq %r14
	popq %r13
	popq %r12
	popq %rbx
	popq %rbp
	ret

	.code32
// EBP: function, EBX: data selector, ESP: the block above.
efi_enter_32:
	movl %ebx, %ds
	movl %ebx, %es
	movl %ebx, %fs
	movl %ebx, %gs
	movl %ebx, %ss
	movl %cr3, %eax
	movl %eax, %cr3
	movl %cr0, %eax
	btrl $31, %eax				// PG
	movl %eax, %cr0
	movl $EFER, %ecx
	rdmsr
	btrl $8, %eax				// LME
	wrmsr

	call *%ebp
	movl %eax, %ebx

	cli
	lidtl 42(%esp)
	lgdtl 32(%esp)
	movl %cr4, %eax
	btsl $5, %eax				// PAE
	movl %eax, %cr4
	movl %cr3, %eax
	movl %eax, %cr3
	movl $EFER, %ecx
	rdmsr
	btsl $8, %eax
	wrmsr
	xorl %eax, %eax
	lldt %ax
	call 1f
1:	popl %eax
	addl $(return_64 - 1b), %eax
	pushl $0x10
	pushl %eax
	movl %cr0, %eax
	btsl $31, %eax
	movl %eax, %cr0
	lretl

// Outside the area that the entries clear. LGDT and LIDT read ten bytes in 64-bit mode, SGDT and SIDT write six in 32-bit
// mode.
	.data
	.balign 8
efi32_boot_state:
	.fill 40, 1, 0

	.section .note.GNU-stack, "", @progbits
