	.text
	.code32
	.globl sev_cbit_position, verify_cbit_32, vc_handler_32
	.hidden sev_cbit_position, verify_cbit_32, vc_handler_32
sev_cbit_position:
	xorl %eax, %eax
verify_cbit_32:
	ret
vc_handler_32:
	hlt
	jmp vc_handler_32
	.section .note.GNU-stack, "", @progbits
