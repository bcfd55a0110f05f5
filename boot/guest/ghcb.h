// How an AMD confidential guest talks to its hypervisor: a few bits at a time through one MSR, or through a
// page that both can read, the GHCB. For sev.cc and sev_vc.cc.
#pragma once

#include "boot/guest/guest.h"

namespace boot {

// ---- The MSR protocol ---------------------------------------------------------------------------

constexpr uint32_t kGhcbMsr = 0xc0010130, kSevStatusMsr = 0xc0010131;
constexpr uint64_t kMsrSevInfo = 0x002, kMsrCpuid = 0x004, kMsrRegisterGhcb = 0x012, kMsrPageState = 0x014,
                   kMsrFeatures = 0x080, kMsrTerminate = 0x100;

// The answer, or 0 when it is not the one that belongs to the request. Bits 0 to 11 hold the request's code.
uint64_t ghcb_msr_request(uint64_t request);

enum termination_set : unsigned { kGeneral = 0, kSnp = 1 };
enum general_reason : unsigned { kUnserved = 0, kNoCommonProtocol = 1, kSnpUnsupported = 2 };
enum snp_reason : unsigned {
  kGhcbNotRegistered = 0,
  kPageStateFailed = 1,
  kPvalidateFailed = 2,
  kNotVmpl0 = 3,
  kBadCpuidTable = 4,
  kHypervisorCpuidFailed = 5,
};

// ---- The GHCB -----------------------------------------------------------------------------------

struct ghcb {
  uint8_t pad1[0x1f8];
  uint64_t rax;
  uint8_t pad2[0x108];
  uint64_t rcx, rdx, rbx;
  uint8_t pad3[0x70];
  uint64_t exit_code, exit_info_1, exit_info_2, scratch;
  uint8_t pad4[0x38];
  uint64_t xcr0;
  uint64_t valid[2];  // bit n: the 8 bytes at 8 * n carry something
  uint8_t pad5[0x400];
  uint8_t shared_buffer[0x7f0];
  uint8_t pad6[0xa];
  uint16_t protocol_version;
  uint32_t usage;
};
static_assert(sizeof(ghcb) == 4096 && offsetof(ghcb, rcx) == 0x308 && offsetof(ghcb, exit_code) == 0x390);
static_assert(offsetof(ghcb, xcr0) == 0x3e8 && offsetof(ghcb, shared_buffer) == 0x800);
static_assert(offsetof(ghcb, protocol_version) == 0xffa);

using ghcb_field = uint64_t ghcb::*;
void ghcb_clear(ghcb* page);  // exit code and valid bits
void ghcb_set(ghcb* page, ghcb_field field, uint64_t value);
bool ghcb_has(const ghcb& page, ghcb_field field);

enum ghcb_exit : uint64_t {
  kExitRdtsc = 0x6e,
  kExitCpuid = 0x72,
  kExitIoio = 0x7b,
  kExitRdtscp = 0x87,
  kExitPageState = 0x80000010,
  kExitTerminate = 0x8000fffe,
};

struct ghcb_fault {  // what the hypervisor wants raised in the guest
  uint32_t vector, error_code;
};
enum ghcb_result { kGhcbDone = 0, kGhcbFailed = 2, kGhcbException = 4 };
void ghcb_call(ghcb* page, uint64_t exit_code, uint64_t info_1, uint64_t info_2);  // no look at the outcome
ghcb_result ghcb_hypercall(ghcb* page, ghcb_fault* fault, uint64_t exit_code, uint64_t info_1,
                           uint64_t info_2);

extern uint16_t ghcb_protocol_version;  // 0 until negotiated
extern ghcb* active_ghcb;               // nullptr until setup_boot_ghcb
extern ghcb ghcb_page;
bool setup_boot_ghcb();

// ---- The table of CPUID results that the processor has checked ----------------------------------

struct cpuid_table {
  uint32_t count, reserved_1;
  uint64_t reserved_2;
  struct entry {
    uint32_t leaf, subleaf;
    uint64_t xcr0, xss;
    uint32_t eax, ebx, ecx, edx;
    uint64_t reserved;
  } entries[64];
};
static_assert(sizeof(cpuid_table) == 3088);
extern cpuid_table cpuid_table_snapshot;                 // empty without SEV-SNP
void load_cpuid_table(uint64_t address, uint32_t size);  // ends the guest when there is no sound table

}  // namespace boot
