// Entered by the boot image at the kernel's physical address, in 64-bit mode on somebody else's page tables that map
// little more than what was unpacked, without an interrupt table, with RSI = boot parameters. Whatever is used before
// the own tables are in place lies in initialised data: nobody has cleared, or mapped, the rest.
//
// The own tables map all memory up to 64 TB as it is, and the kernel's window of 1 GB at its virtual base. The first 64 GB
// have pages of 2 MB, and are all there is on a processor without larger ones.
#define LOW_GIGABYTES 64
#define THIRD_LEVELS 128
	.section ".head.text", "ax", @progbits
	.code64
	.globl kernel_entry
kernel_entry:
	cli
	cld
	leaq initial_stack_end(%rip), %rsp
	movq %rsi, %r15
	movq %cr3, %r12				// reported later
	leaq kernel_entry(%rip), %r14		// physical base

	leaq kernel_gdt(%rip), %rax
	movq %rax, (kernel_gdt_pointer + 2)(%rip)
	lgdt kernel_gdt_pointer(%rip)
	movl $0x10, %eax
	movl %eax, %ds
	movl %eax, %es
	movl %eax, %ss
	xorl %eax, %eax
	movl %eax, %fs
	movl %eax, %gs

	leaq directories(%rip), %rdi
	movl $0x83, %eax
	movl $(512 * LOW_GIGABYTES), %ecx
1:	movq %rax, (%rdi)
	addq $0x200000, %rax
	addq $8, %rdi
	loop 1b
	leaq directories(%rip), %rax
	orq $3, %rax
	leaq third_level(%rip), %rdi
	movl $LOW_GIGABYTES, %ecx
1:	movq %rax, (%rdi)
	addq $0x1000, %rax
	addq $8, %rdi
	loop 1b
	movl $0x80000001, %eax
	cpuid
	btl $26, %edx				// pages of 1 GB
	jnc 2f
	movabsq $(LOW_GIGABYTES << 30 | 0x83), %rax
	movl $(512 * THIRD_LEVELS - LOW_GIGABYTES), %ecx
1:	movq %rax, (%rdi)
	addq $0x40000000, %rax
	addq $8, %rdi
	loop 1b
2:

	// The window: the slot of the kernel's virtual base maps its physical base, and so on upwards.
	movq $kernel_entry, %r13		// virtual base, as relocated
	movq %r13, %rcx
	shrq $21, %rcx
	andl $511, %ecx
	leaq window(%rip), %rdi
	leaq 0x83(%r14), %rax
1:	movq %rax, (%rdi, %rcx, 8)
	addq $0x200000, %rax
	incl %ecx
	cmpl $512, %ecx
	jb 1b
	leaq third_level_high(%rip), %rax
	leaq (window + 3)(%rip), %rcx
	movq %rcx, (510 * 8)(%rax)
	leaq fourth_level(%rip), %rdi
	orq $3, %rax
	movq %rax, (511 * 8)(%rdi)
	leaq (third_level + 3)(%rip), %rax
	xorl %ecx, %ecx
1:	movq %rax, (%rdi, %rcx, 8)
	addq $0x1000, %rax
	incl %ecx
	cmpl $THIRD_LEVELS, %ecx
	jb 1b
	movq %cr4, %rcx
	btl $12, %ecx				// five levels
	jnc 1f
	leaq fifth_level(%rip), %rax
	leaq 3(%rdi), %rcx
	movq %rcx, (%rax)
	movq %rcx, (511 * 8)(%rax)
	movq %rax, %rdi
1:	movq %rdi, %cr3

	movq $2f, %rax
	jmp *%rax
2:	// At the virtual address.
	movq $initial_stack_end, %rsp
	pushq $0x08
	movq $1f, %rax
	pushq %rax
	lretq
1:	leaq zero_start(%rip), %rdi
	leaq zero_end(%rip), %rcx
	subq %rdi, %rcx
	xorl %eax, %eax
	rep stosb
	movq %r15, %rdi
	movq %r14, %rsi
	movq %r13, %rdx
	movq %r12, %rcx
	call kernel_main
1:	hlt
	jmp 1b

// One word of each kind that has to be relocated; kernel_main compares them.
	.text
	.globl relocated_32, relocated_inverse
relocated_32:
	movq $kernel_entry, %rax
	ret
relocated_inverse:
	leaq absolute_symbol(%rip), %rax
	ret
	.globl distance_to_nothing
distance_to_nothing:
	leaq nothing(%rip), %rax
	ret
	.globl enter_image
enter_image:					// (entry, boot parameters)
	movq %rdi, %rax
	jmp *%rax

	.data
	.globl relocated_64
	.balign 8
relocated_64:
	.quad kernel_entry
	.globl address_of_nothing
address_of_nothing:
	.quad nothing				// a symbol that nobody defines stays 0
	.weak nothing
kernel_gdt:
	.quad 0, 0x00af9a000000ffff, 0x00cf92000000ffff
kernel_gdt_pointer:
	.word . - kernel_gdt - 1
	.quad 0
	.balign 4096
directories:
	.fill 512 * LOW_GIGABYTES, 8, 0
third_level:
	.fill 512 * THIRD_LEVELS, 8, 0
third_level_high:
	.fill 512, 8, 0
window:
	.fill 512, 8, 0
fourth_level:
	.fill 512, 8, 0
fifth_level:
	.fill 512, 8, 0
	.fill 16384, 1, 0
initial_stack_end:

	.section ".filler", "a", @progbits
	.globl filler, filler_end
filler:
	.incbin "filler.bin"
filler_end:
	.section .note.GNU-stack, "", @progbits
