#include "boot/lib/hw.h"

namespace boot::hw {

void* physical(uint64_t address) { return reinterpret_cast<void*>(address); }

uint8_t in8(uint16_t port) {
  uint8_t value;
  asm volatile("inb %1, %0" : "=a"(value) : "Nd"(port));
  return value;
}
void out8(uint8_t value, uint16_t port) { asm volatile("outb %0, %1" ::"a"(value), "Nd"(port)); }
void out16(uint16_t value, uint16_t port) { asm volatile("outw %0, %1" ::"a"(value), "Nd"(port)); }

Cpuid cpuid(uint32_t leaf, uint32_t subleaf) {
  Cpuid r;
  asm volatile("cpuid" : "=a"(r.eax), "=b"(r.ebx), "=c"(r.ecx), "=d"(r.edx) : "a"(leaf), "c"(subleaf));
  return r;
}

uint64_t read_msr(uint32_t msr) {
  uint32_t low, high;
  asm volatile("rdmsr" : "=a"(low), "=d"(high) : "c"(msr) : "memory");
  return uint64_t{high} << 32 | low;
}
void write_msr(uint32_t msr, uint64_t value) {
  asm volatile("wrmsr" ::"c"(msr), "a"(uint32_t(value)), "d"(uint32_t(value >> 32)) : "memory");
}

#define CONTROL_REGISTER(cr)                                      \
  uint64_t read_##cr() {                                          \
    uint64_t value;                                               \
    asm volatile("mov %%" #cr ", %0" : "=r"(value) : : "memory"); \
    return value;                                                 \
  }
CONTROL_REGISTER(cr0)
CONTROL_REGISTER(cr2)
CONTROL_REGISTER(cr3)
CONTROL_REGISTER(cr4)
#undef CONTROL_REGISTER
void write_cr0(uint64_t value) { asm volatile("mov %0, %%cr0" ::"r"(value) : "memory"); }
void write_cr3(uint64_t value) { asm volatile("mov %0, %%cr3" ::"r"(value) : "memory"); }
void write_cr4(uint64_t value) { asm volatile("mov %0, %%cr4" ::"r"(value) : "memory"); }

uint64_t read_flags() {
  uint64_t flags;
  asm volatile("pushf; pop %0" : "=r"(flags) : : "memory");
  return flags;
}
void write_flags(uint64_t value) { asm volatile("push %0; popf" ::"r"(value) : "memory", "cc"); }

bool rdrand(uint64_t* value) {
  bool done;
  asm volatile("rdrand %0" : "=r"(*value), "=@ccc"(done));
  return done;
}
uint64_t rdtsc() {
  uint32_t low, high;
  asm volatile("rdtsc" : "=a"(low), "=d"(high));
  return uint64_t{high} << 32 | low;
}
uint64_t xgetbv(uint32_t index) {
  uint32_t low, high;
  asm volatile("xgetbv" : "=a"(low), "=d"(high) : "c"(index));
  return uint64_t{high} << 32 | low;
}

FpuState reset_fpu() {
  FpuState state{0xffff, 0xffff};
  asm volatile("fninit; fnstsw %0; fnstcw %1" : "+m"(state.status), "+m"(state.control));
  return state;
}

void pause() { asm volatile("pause"); }
void halt() { asm volatile("hlt" ::: "memory"); }
void disable_interrupts() { asm volatile("cli" ::: "memory"); }
void flush_cache_page(uint64_t address) {
  asm volatile("mfence" ::: "memory");
  for (uint64_t line = address & ~uint64_t{0xfff}, end = line + 0x1000; line < end; line += 64)
    asm volatile("clflush (%0)" ::"r"(line) : "memory");
}

void load_idt(const Descriptor& table) { asm volatile("lidt %0" ::"m"(table) : "memory"); }
void load_gdt(const Descriptor& table) { asm volatile("lgdt %0" ::"m"(table) : "memory"); }

void call(uint64_t code, uint64_t argument) { reinterpret_cast<void (*)(uint64_t)>(code)(argument); }
void enter_kernel(uint64_t entry, uint64_t params) {
  asm volatile("jmp *%0" ::"r"(entry), "S"(params) : "memory");
  __builtin_unreachable();
}
void copy_forward(void* destination, const void* source, uint64_t size) {
  uint64_t words = size / 8, rest = size % 8;
  asm volatile("rep movsq" : "+D"(destination), "+S"(source), "+c"(words) : : "memory");
  asm volatile("rep movsb" : "+D"(destination), "+S"(source), "+c"(rest) : : "memory");
}

void vmgexit() { asm volatile("rep; vmmcall" ::: "memory"); }

uint64_t read_through_tables(uint64_t top_level, uint64_t address) {
  constexpr uint64_t kGlobalPages = 0x80;
  const uint64_t cr3 = read_cr3(), cr4 = read_cr4();
  uint64_t word;
  asm volatile(
      "mov %[without_global], %%cr4; mov %[top_level], %%cr3; mov (%[address]), %[word];"
      "mov %[cr3], %%cr3; mov %[cr4], %%cr4"
      : [word] "=&r"(word)
      : [without_global] "r"(cr4 & ~kGlobalPages), [top_level] "r"(top_level), [address] "r"(address),
        [cr3] "r"(cr3), [cr4] "r"(cr4)
      : "memory");
  return word;
}
void halt_without_stack() {
  asm volatile("mov $-0x1000, %rsp; 1: hlt; jmp 1b");
  __builtin_unreachable();
}

PvalidateResult pvalidate(uint64_t address, bool page_2mb, bool validate) {
  PvalidateResult result;
  asm volatile(".byte 0xf2, 0x0f, 0x01, 0xff"
               : "=@ccc"(result.unchanged), "=a"(result.code)
               : "a"(address), "c"(uint32_t{page_2mb}), "d"(uint32_t{validate})
               : "memory");
  return result;
}

uint32_t rmpadjust(uint64_t address, bool page_2mb, uint64_t attributes) {
  uint32_t code;
  asm volatile(".byte 0xf3, 0x0f, 0x01, 0xfe"
               : "=a"(code)
               : "a"(address), "c"(uint64_t{page_2mb}), "d"(attributes)
               : "memory", "cc");
  return code;
}

uint64_t tdcall(uint64_t leaf, TdxRegisters* registers) {
  // RBP is not part of the interface, so it holds the record while all others are in use.
  asm volatile(R"(
      push %%rbp
      push %%rbx
      mov %1, %%rbp
      mov 0(%%rbp), %%rcx
      mov 8(%%rbp), %%rdx
      mov 16(%%rbp), %%r8
      mov 24(%%rbp), %%r9
      mov 32(%%rbp), %%r10
      mov 40(%%rbp), %%r11
      mov 48(%%rbp), %%r12
      mov 56(%%rbp), %%r13
      mov 64(%%rbp), %%r14
      mov 72(%%rbp), %%r15
      mov 80(%%rbp), %%rbx
      mov 88(%%rbp), %%rdi
      mov 96(%%rbp), %%rsi
      .byte 0x66, 0x0f, 0x01, 0xcc
      mov %%rcx, 0(%%rbp)
      mov %%rdx, 8(%%rbp)
      mov %%r8, 16(%%rbp)
      mov %%r9, 24(%%rbp)
      mov %%r10, 32(%%rbp)
      mov %%r11, 40(%%rbp)
      mov %%r12, 48(%%rbp)
      mov %%r13, 56(%%rbp)
      mov %%r14, 64(%%rbp)
      mov %%r15, 72(%%rbp)
      mov %%rbx, 80(%%rbp)
      mov %%rdi, 88(%%rbp)
      mov %%rsi, 96(%%rbp)
      pop %%rbx
      pop %%rbp
      xor %%ecx, %%ecx
      xor %%edx, %%edx
      xor %%r8d, %%r8d
      xor %%r9d, %%r9d
      xor %%r10d, %%r10d
      xor %%r11d, %%r11d
      xor %%edi, %%edi
      xor %%esi, %%esi)"
               : "+a"(leaf), "+D"(registers)
               :
               : "rcx", "rdx", "rsi", "r8", "r9", "r10", "r11", "r12", "r13", "r14", "r15", "memory", "cc");
  return leaf;
}

}  // namespace boot::hw
