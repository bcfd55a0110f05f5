/*
 * Decides whether the processor can run the kernel, and says what is lacking if it can't.
 * validate_processor makes a first guess at the level, has read_features fill the shared cpu
 * record, and lets uncover_features switch on what may be hidden. missing0 and missing1 are worked
 * out from that record at each call, so a bit gained on the way counts at once. Until
 * validate_processor has run, processor_level gives 0.
 */
#include "boot/setup/setup.h"

namespace setup {
namespace {

// Features by word of 32: 0 is CPUID 1 EDX, 1 is CPUID 0x80000001 EDX, 4 and 6 the same leaves' ECX, 16 CPUID
// 7 ECX.
constexpr int kWords = 30;
constexpr uint32_t kSse = 1 << 25, kSse2 = 1 << 26, kCx8 = 1 << 8, kPae = 1 << 6, kLongMode = 1 << 29;
// Bits 0, 3, 5, 6, 8, 15, 24, 25 and 26, each of which has its name in kNames.
constexpr uint32_t kRequired0 = 0x07008169, kRequired1 = kLongMode;  // and nothing of the other words
constexpr int kRequiredLevel = 64;

struct cpu_info {
  int level, family, model;
  uint32_t vendor[3];
  uint32_t features[kWords];
};
__attribute__((section(".bss.first"))) cpu_info cpu;

struct feature_name {
  uint8_t word, bit;
  char name[5];
};
constexpr feature_name kNames[] = {
    {0, 0, "fpu"},   {0, 3, "pse"},  {0, 5, "msr"},   {0, 6, "pae"}, {0, 8, "cx8"},   {0, 15, "cmov"},
    {0, 24, "fxsr"}, {0, 25, "sse"}, {0, 26, "sse2"}, {1, 29, "lm"}, {3, 20, "nopl"},
};

// Flips the flags in EFLAGS and reads them back: a flag the processor lacks does not change. The
// first pushfl keeps a copy that the last popfl restores.
bool can_toggle(uint32_t mask) {
  uint32_t before, after;
  asm volatile("pushfl; pushfl; popl %0; movl %0, %1; xorl %2, %1; pushl %1; popfl; pushfl; popl %1; popfl"
               : "=&r"(before), "=&r"(after)
               : "ri"(mask));
  return (before ^ after) & mask;
}

struct cpuid_result {
  uint32_t eax, ebx, ecx, edx;
};
cpuid_result cpuid(uint32_t leaf) {
  cpuid_result r;
  asm volatile("cpuid" : "=a"(r.eax), "=b"(r.ebx), "=c"(r.ecx), "=d"(r.edx) : "a"(leaf), "c"(0));
  return r;
}
struct msr_value {
  uint32_t low, high;
};
msr_value read_msr(uint32_t msr) {
  msr_value v;
  asm volatile("rdmsr" : "=a"(v.low), "=d"(v.high) : "c"(msr));
  return v;
}
void write_msr(uint32_t msr, msr_value v) { asm volatile("wrmsr" ::"a"(v.low), "d"(v.high), "c"(msr)); }

bool has_fpu() {
  uint32_t cr0;
  asm volatile("movl %%cr0, %0" : "=r"(cr0));
  // With either of these bits set, the fninit below would trap instead of running.
  constexpr uint32_t kEmulateOrSwitched = 0xc;
  if (cr0 & kEmulateOrSwitched) asm volatile("movl %0, %%cr0" ::"r"(cr0 & ~kEmulateOrSwitched));
  // Without a coprocessor nothing is stored here, and the ones that remain fail the test. After
  // fninit the control word is 0x37f, of which the mask leaves 0x3f.
  uint16_t status = 0xffff, control = 0xffff;
  asm volatile("fninit; fnstsw %0; fnstcw %1" : "+m"(status), "+m"(control));
  return status == 0 && (control & 0x103f) == 0x3f;
}

void read_features() {
  // This lasts only where CPUID leaf 1 can't be read; otherwise the whole word is replaced below.
  if (has_fpu()) cpu.features[0] |= 1;
  // The ID flag can be changed only on processors that have CPUID.
  if (!can_toggle(0x200000)) return;
  const cpuid_result first = cpuid(0);
  cpu.vendor[0] = first.ebx;
  // EDX comes before ECX: in this order the registers spell the vendor's name, which is_vendor
  // reads as twelve characters in a row.
  cpu.vendor[1] = first.edx;
  cpu.vendor[2] = first.ecx;
  if (first.eax >= 1 && first.eax <= 0xffff) {
    const cpuid_result r = cpuid(1);
    cpu.features[4] = r.ecx;
    cpu.features[0] = r.edx;
    cpu.level = cpu.family = r.eax >> 8 & 15;
    cpu.model = r.eax >> 4 & 15;
    // For EAX 0x306a9 the family is 6 and the model 0xa; the extended bits add 0x30, which makes
    // 0x3a.
    if (cpu.family > 5) cpu.model |= r.eax >> 12 & 0xf0;
  }
  if (first.eax >= 7) cpu.features[16] = cpuid(7).ecx;
  const uint32_t extended = cpuid(0x80000000).eax;
  // Processors without extended leaves may answer with unrelated data, which the range check turns
  // away.
  if (extended >= 0x80000001 && extended <= 0x8000ffff) {
    const cpuid_result r = cpuid(0x80000001);
    cpu.features[6] = r.ecx;
    cpu.features[1] = r.edx;
  }
  if (cpu.features[1] & kLongMode) cpu.level = 64;
}

bool is_vendor(const char (&name)[13]) {
  for (int i = 0; i < 12; ++i)
    if (reinterpret_cast<const char*>(cpu.vendor)[i] != name[i]) return false;
  return true;
}

uint32_t missing0() { return kRequired0 & ~cpu.features[0]; }
uint32_t missing1() { return kRequired1 & ~cpu.features[1]; }

// Some processors have a feature and hide it.
void uncover_features() {
  // The comparisons are exact: a branch is taken only if its feature is all that word 0 lacks.
  if (missing0() == (kSse | kSse2) && is_vendor("AuthenticAMD")) {
    constexpr uint32_t kHwcr = 0xc0010015;
    msr_value v = read_msr(kHwcr);
    v.low &= ~(1 << 15);
    write_msr(kHwcr, v);
    read_features();
  } else if (missing0() == kCx8 && is_vendor("CentaurHauls") && cpu.model >= 6) {
    constexpr uint32_t kFcr = 0x1107;
    msr_value v = read_msr(kFcr);
    v.low |= 0x82;
    write_msr(kFcr, v);
    // Set by hand, since CPUID is not read again in this branch.
    cpu.features[0] |= kCx8;
  } else if (missing0() == kCx8 && is_vendor("GenuineTMx86")) {
    constexpr uint32_t kFeatureMask = 0x80860004;
    const msr_value v = read_msr(kFeatureMask);
    // The mask is opened for a single CPUID and then put back as it was.
    write_msr(kFeatureMask, {0xffffffff, v.high});
    cpu.features[0] = cpuid(1).edx;
    write_msr(kFeatureMask, v);
  } else if (missing0() == kPae && is_vendor("GenuineIntel") && cpu.family == 6 &&
             (cpu.model == 9 || cpu.model == 13)) {
    if (find_word("forcepae")) {
      print("WARNING: Forcing PAE in CPU flags\n");
      cpu.features[0] |= kPae;
    } else {
      print("WARNING: PAE disabled. Use parameter 'forcepae' to enable at your own risk!\n");
    }
  }
}

void level_name(char* to, int level) {
  if (level == 64) {
    copy(to, "x86-64", 7);
  } else {
    // Family 15 is shown as i686, like family 6.
    format_text(to, "i%d86", level == 15 ? 6 : level);
  }
}

void print_missing(int word, uint32_t missing) {
  // Shifting ends the loop behind the highest missing bit. A bit without a name is shown by its
  // numbers, bit 4 of word 0 as "0:4".
  for (int bit = 0; missing; ++bit, missing >>= 1) {
    if (!(missing & 1)) continue;
    const feature_name* found = nullptr;
    for (const feature_name& name : kNames)
      if (name.word == word && name.bit == bit) found = &name;
    if (found) {
      print("%s ", found->name);
    } else {
      print("%d:%d ", word, bit);
    }
  }
}

}  // namespace

int processor_level() { return cpu.level; }

bool validate_processor() {
  // The alignment check flag came with the 486. This guess stands only if CPUID gives no family.
  cpu.level = can_toggle(0x40000) ? 4 : 3;
  read_features();
  // Without long mode the processor is refused below anyway, so its model-specific registers are
  // left alone.
  if (missing0() && !missing1()) uncover_features();

  if (cpu.level < kRequiredLevel) {
    char required[8], detected[8];
    level_name(required, kRequiredLevel);
    level_name(detected, cpu.level);
    print("This kernel requires an %s CPU, ", required);
    print("but only detected an %s CPU.\n", detected);
    return false;
  }
  if (missing0() | missing1()) {
    print("This kernel requires the following features not present on the CPU:\n");
    print_missing(0, missing0());
    print_missing(1, missing1());
    print("\n");
    return false;
  }
  return true;
}

}  // namespace setup
