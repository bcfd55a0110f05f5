// The 32-bit part of an AMD confidential guest: before there are page tables, the position of the C-bit must be known,
// and CPUID, which tells it, may itself need the hypervisor. Nothing relocates this code: it finds data by its own
// address.

#define GHCB_MSR 0xc0010130
#define SEV_STATUS_MSR 0xc0010131
#define SEV_LEAF 0x8000001f

	.text
	.code32
	.globl sev_cbit_position, verify_cbit_32, vc_handler_32
	.hidden sev_cbit_position, verify_cbit_32, vc_handler_32, sev_status_bits, cbit_check_word

sev_cbit_position:
	pushl %ebx
	pushl %ecx
	pushl %edx
	movl $0x80000000, %eax
	cpuid
	cmpl $SEV_LEAF, %eax
	jb 1f
	movl $SEV_LEAF, %eax
	cpuid
	btl $1, %eax
	jnc 1f
	movl $SEV_STATUS_MSR, %ecx
	rdmsr
	btl $0, %eax
	jnc 1f
	movl %ebx, %eax
	andl $0x3f, %eax
	cmpl $32, %eax				// no address bit that a kernel could spare; 0 would switch the encryption off
	jb end_guest
	jmp 2f
1:	xorl %eax, %eax
2:	popl %edx
	popl %ecx
	popl %ebx
	ret

// Writes a random number without paging and reads it back through the new tables. Wrong tables scramble all data, so the
// numbers stay in registers meanwhile.
verify_cbit_32:
	pushl %eax
	pushl %ebx
	pushl %ecx
	pushl %edx
	pushl %edi
	call 1f
1:	popl %edi
	cmpl $0, (sev_status_bits - 1b)(%edi)
	je 6f
2:	rdrand %ebx
	jnc 2b
3:	rdrand %ecx
	jnc 3b
	leal (cbit_check_word - 1b)(%edi), %edi
	movl %ebx, (%edi)
	movl %ecx, 4(%edi)
	movl %cr0, %edx
	movl $0x80000001, %eax			// PG, PE
	movl %eax, %cr0
	cmpl (%edi), %ebx
	jne 5f
	cmpl 4(%edi), %ecx
	jne 5f
	movl %edx, %cr0
6:	popl %edi
	popl %edx
	popl %ecx
	popl %ebx
	popl %eax
	ret
5:	hlt
	jmp 5b

// EAX: number of the register (0 EAX to 3 EDX), EDX: leaf. EAX = 0 and the value in EDX, or EAX = -1. Clobbers ECX.
msr_cpuid_request_32:
	shll $30, %eax
	orl $4, %eax
	movl $GHCB_MSR, %ecx
	wrmsr
	rep; vmmcall				// VMGEXIT
	rdmsr
	andl $0x3fffffff, %eax
	subl $5, %eax
	jz 1f
	movl $-1, %eax
1:	ret

// On the stack: exit code, EIP, CS, EFLAGS. Only CPUID is served, and only where it stands: the exit code comes from the
// hypervisor.
vc_handler_32:
	pushl %eax
	pushl %ebx
	pushl %ecx
	pushl %edx
	pushl %esi
	cmpl $0x72, 20(%esp)
	jne end_guest
	movl 24(%esp), %esi
	cmpw $0xa20f, (%esi)
	jne end_guest
	movl %eax, %ebx				// the leaf
	xorl %esi, %esi
1:	movl %esi, %eax
	movl %ebx, %edx
	call msr_cpuid_request_32
	testl %eax, %eax
	jnz end_guest
	negl %esi
	movl %edx, 16(%esp, %esi, 4)		// the registers were pushed in the protocol's order
	negl %esi
	incl %esi
	cmpl $4, %esi
	jb 1b

	// A hypervisor that hides the encryption would have the kernel write its secrets in the clear.
	movl 16(%esp), %eax
	cmpl $0x80000000, %ebx
	jne 2f
	cmpl $SEV_LEAF, %eax
	jb end_guest
2:	cmpl $SEV_LEAF, %ebx
	jne 3f
	btl $1, %eax
	jnc end_guest
3:	addl $2, 24(%esp)			// past the instruction
	popl %esi
	popl %edx
	popl %ecx
	popl %ebx
	popl %eax
	addl $4, %esp
	iretl

end_guest:
	movl $0x100, %eax
	xorl %edx, %edx
	movl $GHCB_MSR, %ecx
	wrmsr
	rep; vmmcall
1:	hlt
	jmp 1b

	.section .note.GNU-stack, "", @progbits
