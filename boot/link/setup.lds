/* The real-mode part of the file and of memory. The offsets are a contract with firmware, loaders and tools. */
OUTPUT_ARCH(i386)
ENTRY(setup_entry)
SECTIONS {
  . = 0;
  .header : { *(.header) }
  .text 0x26c : { *(.start) *(.text .text.*) }
  ASSERT(. <= 0x3880, "the set-up code is too large")
  .compat 0x4000 : { *(.compat) }
  .rodata 0x4020 : { *(.rodata .rodata.*) }
  ASSERT(. <= 0x4500, "the set-up data is too large")
  .version 0x4500 : { *(.version) . = ALIGN(4); *(.data .data.*) }
  ASSERT(. <= 0x4698, "the version text or the set-up data is too large")
  .signature 0x4698 : { *(.signature) }
  .bss 0x46a0 (NOLOAD) : {
    zero_start = .;
    *(.bss.first)
    ASSERT(. <= 0x170, "too much in front of the boot parameters");
    . = 0x170;
    *(.bss.boot_params)
    *(.bss .bss.* COMMON)
    ASSERT(. <= 0x13c0, "the set-up program has too many variables");
    . = 0x13c0;
    setup_end = .;
  }
  /DISCARD/ : { *(.note.*) *(.comment) *(.eh_frame) }
}
ASSERT(setup_code == 0x26c && setup_end == 0x5a60 && boot_page == 0x4810 && kernel_version == 0x4500, "the set-up program has moved")
