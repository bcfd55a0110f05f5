	.section .text.efi_entry, "ax"
	.code32
	.globl efi_pe32_entry, efi_handover_entry_32, efi_handover_entry_64, efi_mixed_mode_continue
	.hidden efi_pe32_entry, efi_handover_entry_32, efi_handover_entry_64, efi_mixed_mode_continue
efi_pe32_entry:
efi_handover_entry_32:
	movl $0x80000003, %eax
	ret
	.org efi_handover_entry_32 + 0x200
	.code64
efi_handover_entry_64:
efi_mixed_mode_continue:
	hlt
	jmp efi_handover_entry_64
	.section .note.GNU-stack, "", @progbits
