// A boot loader for tests of the 16-bit set-up program: it enters it as odd loaders do, and stands between it and the
// BIOS where a test wants other answers than the emulator's. Instead of going on to 32-bit mode, the set-up program comes
// back here through its hook; then this prints what it has found out and ends the emulator.
//
// Disk: this program (3 sectors, `script` of setup_program.cc at 0x7e00), the set-up program (40), the command line (1).
	.code16
	.text
	.globl _start
	.set setup_segment, 0x8000
	.set boot_page, 0x4810
_start:
	cli
	xorw %ax, %ax
	movw %ax, %ds
	movw %ax, %es
	movw %ax, %ss
	movw $0x7c00, %sp
	sti
	cld
	movw $packet, %si
	movb $0x42, %ah
	int $0x13
	movw $packet_setup, %si
	movb $0x42, %ah
	int $0x13
	jmp loaded

	.balign 4
packet:
	.word 16, 2, 0x7e00, 0
	.quad 1
packet_setup:
	.word 16, 41, 0, setup_segment		// the command line follows at 0x5000
	.quad 3

	.org 510
	.word 0xaa55

script:
script_ss:		.word 0
script_sp:		.word 0
script_bad_smap:	.word 0			// the E820 call that gets a wrong answer, from 1; 0: none
script_e801:		.word 0			// answer E801 with these two
script_e801_ax:		.word 0
script_e801_bx:		.word 0
script_fast_clock:	.word 0			// every look at the clock finds another second
script_next_key:	.word 0			// address; 0: the BIOS's own keyboard
	.org 0x200 + 0x40

loaded:
	// The command line goes to 0x9f000.
	movw $0x9f00, %ax
	movw %ax, %es
	movw $(setup_segment + 0x500), %ax
	movw %ax, %ds
	xorw %si, %si
	xorw %di, %di
	movw $256, %cx
	rep movsw

	xorw %ax, %ax
	movw %ax, %ds
	.macro take_over number, handler, previous
	movl (\number * 4), %eax
	movl %eax, \previous
	movw $\handler, (\number * 4)
	movw $0, (\number * 4 + 2)
	.endm
	take_over 0x15, memory_service, previous_15
	take_over 0x16, keyboard_service, previous_16
	take_over 0x1a, clock_service, previous_1a

	movw $setup_segment, %ax
	movw %ax, %es
	movw $report, %es:0x208			// realmode_swtch
	movw $0, %es:0x20a
	movw script_ss, %ss
	movw script_sp, %sp
	movw %ax, %ds
	movw %ax, %fs
	movw %ax, %gs
	ljmp $setup_segment + 0x20, $0

// Answers to a caller go into the flags that IRET restores.
	.macro return_carry value
	pushw %bp
	movw %sp, %bp
	.if \value
	orb $1, 6(%bp)
	.else
	andb $~1, 6(%bp)
	.endif
	popw %bp
	iretw
	.endm

memory_service:
	cmpw $0xe820, %ax
	je 1f
	cmpw $0xe801, %ax
	je 2f
3:	ljmpw *%cs:previous_15
1:	incw %cs:e820_calls
	pushw %ax
	movw %cs:e820_calls, %ax
	cmpw %ax, %cs:script_bad_smap
	popw %ax
	jne 3b
	xorl %eax, %eax
	return_carry 0
2:	cmpw $0, %cs:script_e801
	je 3b
	movw %cs:script_e801_ax, %ax
	movw %cs:script_e801_bx, %bx
	xorw %cx, %cx
	xorw %dx, %dx
	return_carry 0

// Keys of the script: 0 ends it, 0xff means that no key is waiting at this look.
keyboard_service:
	cmpw $0, %cs:script_next_key
	je 1f
	cmpb $1, %ah
	jbe 2f
1:	ljmpw *%cs:previous_16
2:	pushw %si
	movw %cs:script_next_key, %si
	movb %cs:(%si), %al
	cmpb $0, %ah
	je 4f
	// Is there one?
	cmpb $0xff, %al
	je 3f
	testb %al, %al
	popw %si
	pushw %bp
	movw %sp, %bp
	jz 5f
	andb $~0x40, 6(%bp)
	popw %bp
	iretw
3:	incw %cs:script_next_key
	popw %si
	pushw %bp
	movw %sp, %bp
5:	orb $0x40, 6(%bp)
	popw %bp
	iretw
4:	// Take it.
	testb %al, %al
	jz 6f
	incw %cs:script_next_key
	cmpb $0xff, %al
	popw %si
	jne 7f
	jmp 2b
7:	iretw
6:	sti					// a key that never comes
	hlt
	jmp 6b

clock_service:
	cmpw $0, %cs:script_fast_clock
	je 1f
	cmpb $2, %ah
	jne 1f
	incb %cs:seconds
	movb %cs:seconds, %dh
	return_carry 0
1:	ljmpw *%cs:previous_1a

// The hook: the boot parameters, the divisors of both serial ports, and the screen.
report:
	cli
	movw $boot_page, %si
	movw $4096, %cx
	movw $text_params, %bx
	call print
1:	lodsb
	call print_hex
	loop 1b
	movw $text_divisors, %bx
	call print
	movw $0x3f8, %dx
	call print_divisor
	movw $0x2f8, %dx
	call print_divisor
	movw $text_screen, %bx
	call print
	movw $0xb800, %ax
	movw %ax, %ds
	xorw %si, %si
	movw $(80 * 60), %cx
2:	lodsw
	call print_char
	loop 2b
	movw $text_end, %bx
	call print
	movw $0x501, %dx
	movb $0x10, %al
	outb %al, %dx
3:	hlt
	jmp 3b

print_divisor:
	addw $3, %dx
	inb %dx, %al
	movb %al, %ah
	orb $0x80, %al
	outb %al, %dx
	subw $2, %dx
	inb %dx, %al
	movb %al, %bh
	decw %dx
	inb %dx, %al
	movb %al, %bl
	addw $3, %dx
	movb %ah, %al
	outb %al, %dx
	movb %bh, %al
	call print_hex
	movb %bl, %al
	call print_hex
	movb $' ', %al
	jmp print_char

print:						// CS:BX
	movb %cs:(%bx), %al
	incw %bx
	testb %al, %al
	jz 1f
	call print_char
	jmp print
1:	ret
print_hex:
	pushw %ax
	shrb $4, %al
	call print_digit
	popw %ax
	andb $15, %al
print_digit:
	addb $'0', %al
	cmpb $'9', %al
	jbe print_char
	addb $('a' - '9' - 1), %al
print_char:
	pushw %dx
	pushw %ax
	movw $0x3fb, %dx			// no divisor latch in the way
	inb %dx, %al
	andb $0x7f, %al
	outb %al, %dx
	movw $0x3fd, %dx
1:	inb %dx, %al
	testb $0x20, %al
	jz 1b
	popw %ax
	movw $0x3f8, %dx
	outb %al, %dx
	popw %dx
	ret

text_params:	.asciz "\nparams="
text_divisors:	.asciz "\ndivisors="
text_screen:	.asciz "\nscreen="
text_end:	.asciz "\nend=ok\n"
previous_15:	.long 0
previous_16:	.long 0
previous_1a:	.long 0
e820_calls:	.word 0
seconds:	.byte 0
	.org 0x600 - 0x60
keys:						// 0x81a0 in memory
	.fill 0x60, 1, 0
	.section .note.GNU-stack, "", @progbits
