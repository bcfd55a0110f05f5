// Every instruction that only a kernel may run, and every fixed address of the machine, as a function.
// Nothing else in the 64-bit code contains inline assembly, so that all of it also runs as an ordinary
// program: hw.cc is the real machine, tests/simulated/machine.cc (tests only) a simulated one that can be
// scripted.
#pragma once

#include <stdint.h>

namespace boot::hw {

// The memory at a physical address. The stub runs on an identity map, so this is the address itself; the
// simulated machine keeps the first MiB (BIOS data area, VGA memory, ROMs) in an array and takes everything
// above as it is.
void* physical(uint64_t address);

template <typename T>
T& at(uint64_t address) {
  return *static_cast<T*>(physical(address));
}

// Direct port access. Everything but hw and the port routines themselves goes through port_access_ops
// (lib.h), which a TDX guest replaces.
uint8_t in8(uint16_t port);
void out8(uint8_t value, uint16_t port);
void out16(uint16_t value, uint16_t port);

struct Cpuid {
  uint32_t eax, ebx, ecx, edx;
};
Cpuid cpuid(uint32_t leaf, uint32_t subleaf = 0);

uint64_t read_msr(uint32_t msr);
void write_msr(uint32_t msr, uint64_t value);

uint64_t read_cr0();
void write_cr0(uint64_t value);
uint64_t read_cr2();
uint64_t read_cr3();
void write_cr3(uint64_t value);
uint64_t read_cr4();
void write_cr4(uint64_t value);
uint64_t read_flags();
void write_flags(uint64_t value);

bool rdrand(uint64_t* value);  // one attempt; false: no number was ready
uint64_t rdtsc();
uint64_t xgetbv(uint32_t index);

struct FpuState {
  uint16_t status, control;
};
// FNINIT, then the status and control words; both start as 0xffff, and stay so without an FPU.
FpuState reset_fpu();

void pause();
void halt();  // one HLT; callers loop
void disable_interrupts();
void flush_cache_page(uint64_t address);  // memory fence, then CLFLUSH on every 64-byte line of the 4 KB page

struct __attribute__((packed)) Descriptor {  // what LGDT and LIDT read
  uint16_t limit;
  uint64_t base;
};
void load_idt(const Descriptor& table);
void load_gdt(const Descriptor& table);

// Calls code of this stub that was copied elsewhere (the paging trampoline).
void call(uint64_t code, uint64_t argument);
[[noreturn]] void enter_kernel(uint64_t entry, uint64_t params);  // a jump with RSI = params

// One string copy from the front to the back, many times faster than a loop. Right for overlapping ranges
// only when the destination lies below the source.
void copy_forward(void* destination, const void* source, uint64_t size);

// Confidential guests.
void vmgexit();
// The word at an address as other page tables show it. Touches no other data meanwhile: with wrong tables it
// all is scrambled, the stack included.
uint64_t read_through_tables(uint64_t top_level, uint64_t address);
[[noreturn]] void halt_without_stack();  // a hypervisor that looks for the reason finds RSP at -4096
struct PvalidateResult {
  uint32_t code;   // EAX: 0 done, 6 size mismatch, else a failure
  bool unchanged;  // carry flag: the page already was in the requested state
};
PvalidateResult pvalidate(uint64_t address, bool page_2mb, bool validate);
uint32_t rmpadjust(uint64_t address, bool page_2mb, uint64_t attributes);  // 0: done

struct TdxRegisters {
  uint64_t rcx, rdx, r8, r9, r10, r11, r12, r13, r14, r15, rbx, rdi, rsi;
};
// TDCALL with RAX = leaf and all thirteen registers loaded from, and stored back to, the record. Returns RAX.
uint64_t tdcall(uint64_t leaf, TdxRegisters* registers);

}  // namespace boot::hw
