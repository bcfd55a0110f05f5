/*
 * Fills boot_cpu with the processor's vendor, family, model and feature bits, using CPUID where it
 * exists. cpu_has_feature triggers the probe itself, so callers need no set-up. The probe runs
 * once and later calls use the stored record.
 */
#include "boot/lib/hw.h"
#include "boot/lib/lib.h"

namespace boot {

cpu_record boot_cpu;

namespace {

constexpr uint64_t kCr0Emulation = 1 << 2, kCr0TaskSwitched = 1 << 3, kFlagCpuid = 1 << 21;

// Emulation and task-switched must be off first, since FPU instructions trap with them set. A
// reset FPU has status 0 and control word 0x37f, which the mask reduces to 0x3f.
bool has_fpu() {
  const uint64_t cr0 = hw::read_cr0();
  if (cr0 & (kCr0Emulation | kCr0TaskSwitched)) hw::write_cr0(cr0 & ~(kCr0Emulation | kCr0TaskSwitched));
  const hw::FpuState state = hw::reset_fpu();
  return state.status == 0 && (state.control & 0x103f) == 0x3f;
}

void read_leaf_1() {
  const hw::Cpuid leaf = hw::cpuid(1);
  // Added with OR to keep the FPU bit that has_fpu may have set.
  boot_cpu.features[0] |= leaf.edx;
  boot_cpu.features[4] = leaf.ecx;
  const uint32_t family = leaf.eax >> 8 & 15;
  boot_cpu.family = boot_cpu.level = family == 15 ? family + (leaf.eax >> 20 & 0xff) : family;
  // The extended model forms the high digit: 0x306a9 is family 6, model 0x3a.
  boot_cpu.model = (leaf.eax >> 4 & 15) | (boot_cpu.family >= 6 ? leaf.eax >> 12 & 0xf0 : 0);
}

}  // namespace

void read_cpu_features() {
  if (boot_cpu.probed) return;
  boot_cpu.probed = true;
  if (has_fpu()) boot_cpu.features[0] |= 1;
  // Without a changeable ID flag there is no CPUID instruction to run.
  if (!can_toggle_eflags(kFlagCpuid)) return;

  const hw::Cpuid vendor = hw::cpuid(0);
  boot_cpu.vendor[0] = vendor.ebx;
  boot_cpu.vendor[1] = vendor.edx;
  boot_cpu.vendor[2] = vendor.ecx;
  if (vendor.eax >= 1 && vendor.eax <= 0xffff) read_leaf_1();
  if (vendor.eax > 6) boot_cpu.features[16] = hw::cpuid(7).ecx;
  const uint32_t extended = hw::cpuid(0x80000000).eax;
  // Checks that the answer is a plausible highest leaf before relying on extended leaves.
  if (extended >= 0x80000001 && extended <= 0x8000ffff) {
    const hw::Cpuid leaf = hw::cpuid(0x80000001);
    boot_cpu.features[1] = leaf.edx;
    boot_cpu.features[6] = leaf.ecx;
  }
}

bool cpu_has_feature(int number) {
  read_cpu_features();
  // A number is word * 32 + bit, so 528 means bit 16 of word 16.
  return boot_cpu.features[number / 32] >> number % 32 & 1;
}

void cpuid_query(uint32_t leaf, uint32_t subleaf, uint32_t* eax, uint32_t* ebx, uint32_t* ecx,
                 uint32_t* edx) {
  const hw::Cpuid result = hw::cpuid(leaf, subleaf);
  *eax = result.eax;
  *ebx = result.ebx;
  *ecx = result.ecx;
  *edx = result.edx;
}

bool can_toggle_eflags(uint64_t mask) {
  const uint64_t before = hw::read_flags();
  // A flag that the processor does not implement keeps its old value, so the second read shows no
  // change. The original flags are restored before the result is formed.
  hw::write_flags(before ^ mask);
  const uint64_t after = hw::read_flags();
  hw::write_flags(before);
  return ((before ^ after) & mask) != 0;
}

}  // namespace boot
