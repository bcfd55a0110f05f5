/* The protected-mode image: linked at 0, run anywhere. Everything from image_start to zero_area_start is copied when the
   image moves; on EFI firmware everything before .data may be write-protected. */
ENTRY(boot_entry_32)
SECTIONS {
  . = 0;
  .head : { KEEP(*(.head.text)) }
  .payload : { KEEP(*(.payload)) }
  .text : { *(.text .text.*) }
  .rodata : { *(.rodata .rodata.*) }
  . = ALIGN(4096);
  .data : { data_start = .; *(.data .data.*) . = ALIGN(512); }
  .bss : {
    zero_area_start = .;
    *(.bss.stack)
    *(.bss .bss.* COMMON)
    . = ALIGN(4096);
    zero_area_end = .;
  }
  .page_tables : { *(.page_tables) }
  image_end = .;

  /* Nobody relocates this image and nobody calls constructors. */
  .refused : { *(.got) *(.got.plt) *(.plt) *(.rela.*) *(.init_array*) *(.ctors*) *(.tbss*) *(.tdata*) }
  ASSERT(SIZEOF(.refused) == 0, "the image must not need relocation or constructors")
  /DISCARD/ : { *(.interp) *(.dynamic) *(.dynsym) *(.dynstr) *(.hash) *(.gnu.*) *(.note.*) *(.comment) *(.eh_frame) }
}
ASSERT(boot_entry_32 == 0 && boot_entry_64 == 0x200, "the boot protocol fixes both entries")
ASSERT(efi_handover_entry_64 == efi_handover_entry_32 + 0x200, "the 64-bit handover entry lies 0x200 behind the other")
