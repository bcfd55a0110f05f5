// A simulated machine for tests: stands in for hw.cc, so that the 64-bit code of the stub runs as an ordinary
// program. Every test starts with `Machine machine;`, which becomes the machine that hw:: works on, and
// scripts what it needs.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "boot/lib/hw.h"

namespace boot {

struct Halted {};  // thrown by the HLT instruction: where a real machine would stop for ever

struct Machine {
  Machine();
  ~Machine();

  // The first MiB of memory. Everything above is the test's own memory, at its own addresses.
  std::vector<uint8_t> low = std::vector<uint8_t>(1 << 20);

  // Without a function, ports read 0xff and swallow what is written.
  std::function<uint8_t(uint16_t port)> in;
  std::function<void(uint32_t value, uint16_t port, int bytes)> out;

  std::function<hw::Cpuid(uint32_t leaf, uint32_t subleaf)> cpuid;  // default: all zero
  std::map<uint32_t, uint64_t> msr;                                 // absent ones read 0
  uint64_t cr0 = 0x80050033, cr2 = 0, cr3 = 0, cr4 = 0x20, flags = 2, xcr0 = 1, tsc = 0;
  uint64_t flags_writable = ~uint64_t{0};  // bits of `flags` that a write can change
  std::vector<uint64_t> random;            // what RDRAND answers, from the front; empty: it fails
  hw::FpuState fpu{0, 0x37f};

  // hw::call and, throwing afterwards, hw::enter_kernel.
  std::function<void(uint64_t code, uint64_t argument)> call;

  // Calls into 32-bit firmware, when efi_firmware_is_64bit is 0.
  std::function<uint32_t(uint32_t function, const uint32_t* words)> firmware32;

  std::function<void()> vmgexit;  // may read and change msr[0xc0010130]
  // Default: what is there.
  std::function<uint64_t(uint64_t top_level, uint64_t address)> read_through_tables;
  std::function<hw::PvalidateResult(uint64_t address, bool page_2mb, bool validate)> pvalidate;
  std::function<uint32_t(uint64_t address, bool page_2mb, uint64_t attributes)> rmpadjust;
  std::function<uint64_t(uint64_t leaf, hw::TdxRegisters* registers)> tdcall;

  hw::Descriptor idt{}, gdt{};
  std::vector<uint64_t> flushed;  // pages given to flush_cache_page
};

}  // namespace boot
