// Where firmware and EFI boot loaders enter, and how 64-bit code calls 32-bit firmware ("mixed mode"): the state that
// firmware left is kept, and for each call the processor goes back to it. All 32-bit code finds the image by its own
// address.

	.text
	.globl efi_pe32_entry, efi_handover_entry_32, efi_handover_entry_64, efi_mixed_mode_continue
	.hidden efi_pe32_entry, efi_handover_entry_32, efi_handover_entry_64, efi_mixed_mode_continue

// ---- 32-bit entries -----------------------------------------------------------------------------
	.code32

// The 32-bit handover entry: (image, system table, boot parameters). The 64-bit one lies exactly 0x200 behind it.
	.balign 16
efi_handover_entry_32:
	call 1f
1:	popl %ebx
	leal (zero_area_start - 1b)(%ebx), %edi
	leal (zero_area_end - 1b)(%ebx), %ecx
	subl %edi, %ecx
	shrl $2, %ecx
	xorl %eax, %eax
	cld
	rep stosl
	popl %eax				// the return address
	popl %ecx
	popl %edx
	popl %esi
	jmp efi_entry_32

	.org efi_handover_entry_32 + 0x200
	.code64
// The 64-bit handover entry, in the ordinary calling convention but reached by jumps with any stack alignment.
efi_handover_entry_64:
	andq $~15, %rsp
	call efi_handover_start
	.code32

// The entry for firmware that loads this file as a 32-bit application: (image, system table).
efi_pe32_entry:
	call check_cpu_long_mode
	testl %eax, %eax
	jz 1f
	movl $0x80000003, %eax			// EFI_UNSUPPORTED
	ret
1:	movl 4(%esp), %ecx
	movl 8(%esp), %edx
	xorl %esi, %esi

// ECX: image, EDX: system table, ESI: boot parameters or 0.
efi_entry_32:
	cli
	call 1f
1:	popl %ebx
	leal (efi32_boot_state - 1b)(%ebx), %edi
	sgdtl STATE_GDT(%edi)
	sidtl STATE_IDT(%edi)
	movw %cs, STATE_CS(%edi)
	movw %ds, STATE_DS(%edi)
	movl %ecx, STATE_IMAGE(%edi)
	movl %edx, STATE_SYSTEM_TABLE(%edi)
	movl %esi, STATE_PARAMS(%edi)
	movl %esp, STATE_STACK(%edi)
	movb $0, (efi_firmware_is_64bit - 1b)(%ebx)
	movl %cr0, %eax
	btrl $31, %eax				// PG
	movl %eax, %cr0
	leal (STATE_SCRATCH - BP_SCRATCH)(%edi), %esi	// all that boot_entry_32 wants of a page
	jmp boot_entry_32

// ---- 64-bit code --------------------------------------------------------------------------------
	.code64

efi_mixed_mode_continue:
	leaq efi32_boot_state(%rip), %rax
	movl STATE_STACK(%rax), %esp		// the firmware's: its functions may use 128 KB, more than boot_entry_32 has
	andq $~15, %rsp
	movl STATE_IMAGE(%rax), %edi
	movl STATE_SYSTEM_TABLE(%rax), %esi
	movl STATE_PARAMS(%rax), %edx
	testl %edx, %edx
	jz 1f
	call efi_stub_entry
1:	movl %edi, %ecx				// the firmware's own calling convention
	movl %esi, %edx
	subq $32, %rsp
	call efi_image_entry

// efi_call_32bit(EDI: function, RSI: eight words of arguments). Everything that the function sees lies below 4 GB.
	.globl efi_call_32bit
	.hidden efi_call_32bit
efi_call_32bit:
	pushq %rbp
	pushq %rbx
	pushq %r12				// these four need not survive 32-bit mode
	pushq %r13
	pushq %r14
	pushq %r15
	movl %ds, %eax
	pushq %rax
	movl %es, %eax
	pushq %rax
	movl %ss, %eax
	pushq %rax

	// On the stack: the arguments, then the tables to come back to.
	subq $64, %rsp
	movq (%rsi), %rax
	movq %rax, (%rsp)
	movq 8(%rsi), %rax
	movq %rax, 8(%rsp)
	movq 16(%rsi), %rax
	movq %rax, 16(%rsp)
	movq 24(%rsi), %rax
	movq %rax, 24(%rsp)
	sgdt 32(%rsp)
	sidt 48(%rsp)

	leaq 1f(%rip), %rbx
	leaq efi32_boot_state(%rip), %rbp
	lidt STATE_IDT(%rbp)
	lgdt STATE_GDT(%rbp)
	movzwl STATE_DS(%rbp), %edx
	movzwl STATE_CS(%rbp), %eax
	pushq %rax
	leaq efi_enter_32(%rip), %rax
	pushq %rax
	lretq
1:	movl %esp, %esp				// as above
	addq $64, %rsp
	movl %edi, %eax				// the result
	popq %rbx
	movl %ebx, %ss
	popq %rbx
	movl %ebx, %es
	popq %rbx
	movl %ebx, %ds
	xorl %ebx, %ebx
	movl %ebx, %fs
	movl %ebx, %gs
	popq %r15
	popq %r14
	popq %r13
	popq %r12
	popq %rbx
	popq %rbp
	ret

	.code32
efi_enter_32:
	movl %edx, %ds
	movl %edx, %es
	movl %edx, %fs
	movl %edx, %gs
	movl %edx, %ss
	movl %cr3, %eax
	movl %eax, %cr3				// flush the TLB
	movl %cr0, %eax
	btrl $31, %eax				// PG
	movl %eax, %cr0
	movl $0xc0000080, %ecx			// EFER
	rdmsr
	btrl $8, %eax				// LME
	wrmsr

	call *%edi
	movl %eax, %edi

	cli
	lidtl 48(%esp)
	lgdtl 32(%esp)
	movl %cr4, %eax
	btsl $5, %eax				// PAE
	movl %eax, %cr4
	movl %cr3, %eax
	movl %eax, %cr3
	movl $0xc0000080, %ecx
	rdmsr
	btsl $8, %eax
	wrmsr
	xorl %eax, %eax
	lldt %ax
	pushl $0x10
	pushl %ebx
	movl %cr0, %eax
	btsl $31, %eax
	movl %eax, %cr0
	lretl

// ---- What 32-bit firmware left; in initialised data, as the handover entry clears the rest -------
	.set STATE_GDT, 0			// limit and base; the upper half of a 64-bit base stays 0
	.set STATE_IDT, 16
	.set STATE_CS, 28
	.set STATE_DS, 30
	.set STATE_IMAGE, 32
	.set STATE_SYSTEM_TABLE, 36
	.set STATE_PARAMS, 40
	.set STATE_SCRATCH, 44
	.set STATE_STACK, 48
	.set BP_SCRATCH, 0x1e4
	.data
	.balign 16
efi32_boot_state:
	.skip 52
	.section .note.GNU-stack, "", @progbits
