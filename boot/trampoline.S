// Switches between 4- and 5-level paging. That works only with paging off, so only from a copy of this code below 4 GB,
// and without touching the stack while in 32-bit mode. Argument: the new top-level table, below 4 GB.
	.section .rodata
	.globl paging_mode_trampoline, paging_trampoline_size, paging_trampoline_fixup
	.hidden paging_mode_trampoline, paging_trampoline_size, paging_trampoline_fixup
	.code64
paging_mode_trampoline:
	pushq %r15
	pushq %r14
	pushq %r13
	pushq %r12
	pushq %rbp
	pushq %rbx
	movq %rsp, %rbx
	shrq $32, %rbx				// 32-bit code keeps only the lower half of RSP
	pushq $0x08
	leaq compatibility_mode(%rip), %rax
	pushq %rax
	lretq
back:
	shlq $32, %rbx
	orq %rbx, %rsp
	popq %rbx
	popq %rbp
	popq %r12
	popq %r13
	popq %r14
	popq %r15
	retq

	.code32
compatibility_mode:
	movl %cr0, %eax
	btrl $31, %eax				// PG
	movl %eax, %cr0
	movl %edi, %cr3
	movl $0xc0000080, %ecx			// EFER
	rdmsr
	btsl $8, %eax				// LME
	jc 1f					// written only when it changes: a TDX guest may not
	wrmsr
1:	movl %cr4, %eax
	btcl $12, %eax				// LA57
	movl %eax, %cr4
	movl %cr0, %eax
	btsl $31, %eax
	movl %eax, %cr0
	ljmpl $0x10, $(back - paging_mode_trampoline)
trampoline_end:
paging_trampoline_fixup:
	.word trampoline_end - 6 - paging_mode_trampoline
paging_trampoline_size:
	.byte trampoline_end - paging_mode_trampoline

	.section .note.GNU-stack, "", @progbits
