// The way in from a boot loader: from its jump to the running kernel, by the entries of the boot protocol.
//
//   boot_entry_32 -> boot_entry_64 -> copy to the end of the buffer -> relocated_start
//     -> boot_unpack_kernel -> kernel
//
// The stub moves to the end of the buffer that the loader reserved (init_size bytes), so that the kernel can
// be unpacked from its start. Interrupts stay off throughout; a page fault maps the 2 MB around the address
// and goes on.
#pragma once

#include "boot/boot.h"

namespace boot {

extern "C" {

// ---- Entries (head.S) ---------------------------------------------------------------------------

// ESI: boot parameters; 32-bit protected mode, flat segments, paging off. With efi_firmware_is_64bit 0 it
// only enters long mode, on the loaded image's own page tables, and goes on at efi_mixed_mode_continue; of
// the page it then uses nothing but the `scratch` word, which it overwrites.
void boot_entry_32();
// RSI: boot parameters; identity map of image, page and command line. When the paging depth has to be
// switched, the first megabyte and the whole init_size buffer must be mapped as well: no page fault is served
// that early.
void boot_entry_64();
// 32-bit code: EAX = 0 when the processor can run the kernel, else 1. Clobbers EBX, ECX, EDX; needs a stack.
void check_cpu_long_mode();

// ---- What they call -----------------------------------------------------------------------------

void install_early_idt();
void install_boot_idt();
void drop_boot_idt();
void boot_page_fault_handler(exception_frame* frame, uint64_t error_code);
void ignore_nmi(exception_frame* frame, uint64_t error_code);

void build_boot_identity_map(boot_params* params);
uint64_t boot_unpack_kernel(boot_params* params, uint64_t output);  // the kernel's entry address

}  // extern "C"

}  // namespace boot
