/*
 * Carries out hw:: operations on the one Machine that a test has constructed, by reading or
 * changing its fields or by passing the arguments to a callback that the test has set. The
 * constructor publishes the object through a file-wide pointer and the destructor withdraws it, so
 * an operation that needs a Machine outside of that lifetime throws logic_error. Where hardware
 * would stop or not come back, Halted is thrown, and the test regains control.
 */
#include "boot/tests/simulated/machine.h"

#include <cstring>
#include <stdexcept>

namespace boot {
namespace {
// Not owned. A second Machine takes the place of the first, and destroying either clears the
// pointer, so they must not overlap in time.
Machine* current;

Machine& machine() {
  if (!current) throw std::logic_error("no Machine in this test");
  return *current;
}
}  // namespace

extern "C" uint32_t efi_call_32bit(uint32_t function, const uint32_t words[8]) {
  return machine().firmware32(function, words);
}

Machine::Machine() { current = this; }
Machine::~Machine() { current = nullptr; }

namespace hw {

// Only the start address is compared, so a range must not cross the 1 MiB line: address 0x413
// becomes &low[0x413], while 0x100000 is used as a pointer as it stands.
void* physical(uint64_t address) {
  return address < machine().low.size() ? &machine().low[address] : reinterpret_cast<void*>(address);
}
uint8_t in8(uint16_t port) { return machine().in ? machine().in(port) : 0xff; }
void out8(uint8_t value, uint16_t port) {
  if (machine().out) machine().out(value, port, 1);
}
void out16(uint16_t value, uint16_t port) {
  if (machine().out) machine().out(value, port, 2);
}
Cpuid cpuid(uint32_t leaf, uint32_t subleaf) {
  return machine().cpuid ? machine().cpuid(leaf, subleaf) : Cpuid{};
}
uint64_t read_msr(uint32_t msr) {
  auto found = machine().msr.find(msr);
  return found == machine().msr.end() ? 0 : found->second;
}
void write_msr(uint32_t msr, uint64_t value) { machine().msr[msr] = value; }
uint64_t read_cr0() { return machine().cr0; }
void write_cr0(uint64_t value) { machine().cr0 = value; }
uint64_t read_cr2() { return machine().cr2; }
uint64_t read_cr3() { return machine().cr3; }
void write_cr3(uint64_t value) { machine().cr3 = value; }
uint64_t read_cr4() { return machine().cr4; }
void write_cr4(uint64_t value) { machine().cr4 = value; }
uint64_t read_flags() { return machine().flags; }
// Bits outside flags_writable keep their old value. With flags 2 and bit 21 not writable, writing
// 0x200002 leaves 2, like a processor whose ID flag cannot be toggled.
void write_flags(uint64_t value) {
  machine().flags = (machine().flags & ~machine().flags_writable) | (value & machine().flags_writable);
}
bool rdrand(uint64_t* value) {
  if (machine().random.empty()) return false;
  *value = machine().random.front();
  // Each answer is given once; after the last one rdrand returns false and leaves *value
  // untouched.
  machine().random.erase(machine().random.begin());
  return true;
}
uint64_t rdtsc() { return machine().tsc; }
uint64_t xgetbv(uint32_t) { return machine().xcr0; }
FpuState reset_fpu() { return machine().fpu; }
void pause() {}
void halt() { throw Halted{}; }
void disable_interrupts() { machine().flags &= ~uint64_t{0x200}; }
void flush_cache_page(uint64_t address) { machine().flushed.push_back(address); }
void load_idt(const Descriptor& table) { machine().idt = table; }
void load_gdt(const Descriptor& table) { machine().gdt = table; }
void call(uint64_t code, uint64_t argument) {
  if (machine().call) machine().call(code, argument);
}
// The callback may return normally or be absent; the throw still keeps control from coming back to
// the caller.
void enter_kernel(uint64_t entry, uint64_t params) {
  call(entry, params);
  throw Halted{};
}
// Overlapping ranges are copied correctly, and a size of zero never reaches memmove, whatever the
// pointers are.
void copy_forward(void* destination, const void* source, uint64_t size) {
  if (size) memmove(destination, source, size);
}
void vmgexit() {
  if (machine().vmgexit) machine().vmgexit();
}
uint64_t read_through_tables(uint64_t top_level, uint64_t address) {
  return machine().read_through_tables ? machine().read_through_tables(top_level, address)
                                       : at<uint64_t>(address);
}
void halt_without_stack() { throw Halted{}; }
PvalidateResult pvalidate(uint64_t address, bool page_2mb, bool validate) {
  return machine().pvalidate ? machine().pvalidate(address, page_2mb, validate) : PvalidateResult{};
}
uint32_t rmpadjust(uint64_t address, bool page_2mb, uint64_t attributes) {
  return machine().rmpadjust ? machine().rmpadjust(address, page_2mb, attributes) : 0;
}
uint64_t tdcall(uint64_t leaf, TdxRegisters* registers) {
  return machine().tdcall ? machine().tdcall(leaf, registers) : 0;
}

}  // namespace hw
}  // namespace boot
