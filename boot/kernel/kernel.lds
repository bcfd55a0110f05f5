/* Linked to run 16 MB above the start of the kernel's window, and to be loaded at 16 MB. */
ENTRY(physical_entry)
absolute_symbol = 0x123000;
PHDRS {
  text PT_LOAD FLAGS(5);
  data PT_LOAD FLAGS(6);
}
SECTIONS {
  . = 0xffffffff81000000;
  .text : AT(ADDR(.text) - 0xffffffff80000000) { *(.head.text) *(.text .text.*) *(.rodata .rodata.*) *(.filler) } :text
  . = ALIGN(0x200000);
  .data : AT(ADDR(.data) - 0xffffffff80000000) { *(.data .data.*) } :data
  .bss : AT(ADDR(.bss) - 0xffffffff80000000) { zero_start = .; *(.bss .bss.* COMMON) zero_end = .; } :data
  physical_entry = kernel_entry - 0xffffffff80000000;
  /DISCARD/ : { *(.note.*) *(.comment) *(.eh_frame) }
}
