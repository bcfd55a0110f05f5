// Instructions that only the hypervisor can carry out raise #VC in a guest whose registers are encrypted. The
// handlers here ask for them explicitly, and answer CPUID from the checked table wherever there is one.
//
// #VC can interrupt any code of the stub, so nothing here touches more than the frame, the GHCB and its own
// stack.
#include "boot/guest/ghcb.h"
#include "boot/guest/insn.h"
#include "boot/lib/hw.h"

namespace boot {

INITIALISED cpuid_table cpuid_table_snapshot = {};

namespace {

INITIALISED uint32_t cpuid_std_max = 0, cpuid_hyp_max = 0, cpuid_ext_max = 0;

constexpr uint64_t kOsXsave = 1 << 18, kProtectionKeys = 1 << 22;  // CR4
constexpr uint32_t kHighestExtendedLeaf = 0x80000000, kSevLeaf = 0x8000001f;

struct cpuid_request {
  uint32_t leaf, subleaf;
  uint32_t eax, ebx, ecx, edx;
};

struct vc_context {
  exception_frame* frame;
  decoded_insn insn;
  ghcb_fault fault;
};

[[noreturn]] void give_up() { ghcb_terminate(kGeneral, kUnserved); }

// ---- CPUID --------------------------------------------------------------------------------------

bool has_subleaves(uint32_t leaf) {
  static constexpr uint8_t kLeaves[] = {0x4,  0x7,  0xb,  0xd,  0xf,  0x10, 0x12,
                                        0x14, 0x17, 0x18, 0x1d, 0x1e, 0x1f};
  for (uint8_t known : kLeaves)
    if (leaf == known) return true;
  return leaf == 0x8000001d;
}

int msr_cpuid_query(cpuid_request* request) {
  if (request->subleaf && has_subleaves(request->leaf)) return kErrInvalid;
  const auto ask = [&](uint64_t number, uint32_t* value) {
    const uint64_t answer = ghcb_msr_request(uint64_t{request->leaf} << 32 | number << 30 | kMsrCpuid);
    *value = answer >> 32;
    return answer != 0;
  };
  return ask(0, &request->eax) && ask(1, &request->ebx) && ask(2, &request->ecx) && ask(3, &request->edx)
             ? 0
             : kErrIo;
}

uint64_t enabled_features() { return hw::read_cr4() & kOsXsave ? hw::xgetbv(0) : 1; }

bool ghcb_cpuid(ghcb* page, ghcb_fault* fault, uint64_t leaf, uint64_t subleaf) {
  ghcb_set(page, &ghcb::rax, leaf);
  ghcb_set(page, &ghcb::rcx, subleaf);
  ghcb_set(page, &ghcb::xcr0, enabled_features());
  return ghcb_hypercall(page, fault, kExitCpuid, 0, 0) == kGhcbDone && ghcb_has(*page, &ghcb::rax) &&
         ghcb_has(*page, &ghcb::rbx) && ghcb_has(*page, &ghcb::rcx) && ghcb_has(*page, &ghcb::rdx);
}

void hv_cpuid_query(ghcb* page, ghcb_fault* fault, cpuid_request* request) {
  if (!page) {
    if (msr_cpuid_query(request)) ghcb_terminate(kSnp, kHypervisorCpuidFailed);
    return;
  }
  if (!ghcb_cpuid(page, fault, request->leaf, request->subleaf)) ghcb_terminate(kSnp, kHypervisorCpuidFailed);
  request->eax = page->rax;
  request->ebx = page->rbx;
  request->ecx = page->rcx;
  request->edx = page->rdx;
}

const cpuid_table::entry* find_entry(const cpuid_request& request) {
  for (uint32_t i = 0; i < cpuid_table_snapshot.count; ++i) {
    const cpuid_table::entry& entry = cpuid_table_snapshot.entries[i];
    if (entry.leaf != request.leaf || (has_subleaves(entry.leaf) && entry.subleaf != request.subleaf))
      continue;
    // Of the save area's size, only the entries for minimal features are kept up to date by the code below.
    if (entry.leaf == 0xd && entry.subleaf < 2 && ((entry.xcr0 != 1 && entry.xcr0 != 3) || entry.xss))
      continue;
    return &entry;
  }
  return nullptr;
}

bool is_known_leaf(uint32_t leaf) {
  return leaf <= cpuid_std_max || (leaf >= 0x40000000 && leaf <= cpuid_hyp_max) ||
         (leaf >= 0x80000000 && leaf <= cpuid_ext_max);
}

// Bytes of the XSAVE area for the enabled features, 0 when the table does not describe them all.
uint32_t xsave_size(uint64_t enabled, bool compacted) {
  constexpr uint32_t kLegacyRegion = 0x240;
  uint32_t size = kLegacyRegion;
  uint64_t found = 0;
  for (uint32_t i = 0; i < cpuid_table_snapshot.count; ++i) {
    const cpuid_table::entry& entry = cpuid_table_snapshot.entries[i];
    if (entry.leaf != 0xd || entry.subleaf < 2 || entry.subleaf > 63) continue;
    const uint64_t feature = uint64_t{1} << entry.subleaf;
    if (!(enabled & feature) || found & feature) continue;
    found |= feature;
    if (compacted) {
      size += entry.eax;
    } else if (entry.eax + entry.ebx > size) {
      size = entry.eax + entry.ebx;
    }
  }
  return found == (enabled & ~uint64_t{3}) ? size : 0;
}

int adjust_xsave(cpuid_request* request) {
  constexpr uint32_t kCompaction = 1 << 1, kSupervisorState = 1 << 3, kXssMsr = 0xda0;
  if (request->subleaf > 1) return 0;
  uint64_t enabled = enabled_features();
  if (request->subleaf == 1) {
    if (!(request->eax & (kCompaction | kSupervisorState))) return kErrInvalid;
    if (request->eax & kSupervisorState) enabled |= hw::read_msr(kXssMsr);
  }
  request->ebx = xsave_size(enabled, request->subleaf == 1);
  return request->ebx ? 0 : kErrInvalid;
}

// What belongs to this processor, or to what it has enabled, is not in the table.
int adjust_to_processor(ghcb* page, ghcb_fault* fault, cpuid_request* request) {
  constexpr uint32_t kApic = 1 << 9, kOsXsaveSeen = 1 << 27, kKeysEnabled = 1 << 4;
  cpuid_request live{request->leaf, request->subleaf, 0, 0, 0, 0};
  switch (request->leaf) {
    case 0x1:
      hv_cpuid_query(page, fault, &live);
      request->ebx = (request->ebx & 0x00ffffff) | (live.ebx & 0xff000000);
      request->edx = (request->edx & ~kApic) | (live.edx & kApic);
      if (hw::read_cr4() & kOsXsave) request->ecx |= kOsXsaveSeen;
      return 0;
    case 0x7:
      request->ecx = (request->ecx & ~kKeysEnabled) | (hw::read_cr4() & kProtectionKeys ? kKeysEnabled : 0);
      return 0;
    case 0xb:
      live.subleaf = 0;
      hv_cpuid_query(page, fault, &live);
      request->edx = live.edx;
      return 0;
    case 0xd:
      return adjust_xsave(request);
    case 0x8000001e:
      hv_cpuid_query(page, fault, &live);
      request->eax = live.eax;
      request->ebx = (request->ebx & ~0xffu) | (live.ebx & 0xff);
      request->ecx = (request->ecx & ~0xffu) | (live.ecx & 0xff);
      return 0;
    default:
      return 0;
  }
}

int table_cpuid_query(ghcb* page, ghcb_fault* fault, cpuid_request* request) {
  if (!cpuid_table_snapshot.count) return kErrNotSupported;
  request->eax = request->ebx = request->ecx = request->edx = 0;
  if (const cpuid_table::entry* entry = find_entry(*request)) {
    request->eax = entry->eax;
    request->ebx = entry->ebx;
    request->ecx = entry->ecx;
    request->edx = entry->edx;
  } else if (!is_known_leaf(request->leaf)) {
    return 0;
  }
  return adjust_to_processor(page, fault, request);
}

void return_cpuid(exception_frame* frame, const cpuid_request& result) {
  frame->rax = result.eax;
  frame->rbx = result.ebx;
  frame->rcx = result.ecx;
  frame->rdx = result.edx;
}

ghcb_result serve_cpuid(ghcb* page, vc_context* context) {
  exception_frame* frame = context->frame;
  cpuid_request request{uint32_t(frame->rax), uint32_t(frame->rcx), 0, 0, 0, 0};
  const int error = table_cpuid_query(page, &context->fault, &request);
  if (!error) {
    return_cpuid(frame, request);
    return kGhcbDone;
  }
  if (error != kErrNotSupported || !ghcb_cpuid(page, &context->fault, frame->rax, frame->rcx))
    return kGhcbFailed;
  frame->rax = page->rax;
  frame->rbx = page->rbx;
  frame->rcx = page->rcx;
  frame->rdx = page->rdx;
  return kGhcbDone;
}

// ---- Other instructions -------------------------------------------------------------------------

ghcb_result serve_time_stamp(ghcb* page, vc_context* context, ghcb_exit exit_code) {
  const bool with_processor = exit_code == kExitRdtscp;
  const ghcb_result result = ghcb_hypercall(page, &context->fault, exit_code, 0, 0);
  if (result != kGhcbDone) return result;
  if (!ghcb_has(*page, &ghcb::rax) || !ghcb_has(*page, &ghcb::rdx)) return kGhcbFailed;
  if (with_processor && !ghcb_has(*page, &ghcb::rcx)) return kGhcbFailed;
  context->frame->rax = page->rax;
  context->frame->rdx = page->rdx;
  if (with_processor) context->frame->rcx = page->rcx;
  return kGhcbDone;
}

struct port_access {
  bool in, string, immediate_port, repeated;
  int size;  // bytes
  uint16_t port;
};

port_access decode_port_access(const vc_context& context) {
  const uint8_t opcode = context.insn.opcode.bytes[0];
  port_access access;
  access.in = !(opcode & 2);
  access.string = opcode < 0x70;
  access.immediate_port = opcode >> 4 == 0xe && !(opcode & 8);
  access.repeated = has_rep_prefix(&context.insn);
  access.size = !(opcode & 1) ? 1 : context.insn.operand_size == 2 ? 2 : 4;
  // The decoder extends immediates by their sign, which a port does not have.
  access.port = access.immediate_port ? context.insn.immediate.value & 0xff : context.frame->rdx;
  return access;
}

uint64_t describe(const port_access& access, int address_size) {
  constexpr uint64_t kDataSegment = 3 << 10;
  return uint64_t{access.port} << 16 | (access.string && !access.in ? kDataSegment : 0) | address_size << 6 |
         access.size << 4 | access.repeated << 3 | access.string << 2 | access.in;
}

// As many elements as fit into the buffer. While some are left the instruction is not passed, and so faults
// again.
ghcb_result serve_port_string(ghcb* page, vc_context* context, const port_access& access,
                              uint64_t description) {
  constexpr uint64_t kDirection = 1 << 10;
  exception_frame* frame = context->frame;
  const uint64_t room = sizeof(page->shared_buffer) / access.size, wanted = access.repeated ? frame->rcx : 1;
  const uint64_t count = wanted < room ? wanted : room;
  const int64_t step = frame->flags & kDirection ? -access.size : access.size;
  uint64_t& memory = access.in ? frame->rdi : frame->rsi;
  const auto element = [&](uint64_t i) { return hw::physical(memory + i * step); };

  for (uint64_t i = 0; i < count && !access.in; ++i)
    memcpy(page->shared_buffer + i * access.size, element(i), access.size);
  ghcb_set(page, &ghcb::scratch, reinterpret_cast<uint64_t>(page->shared_buffer));
  const ghcb_result result = ghcb_hypercall(page, &context->fault, kExitIoio, description, count);
  if (result != kGhcbDone) return result;
  for (uint64_t i = 0; i < count && access.in; ++i)
    memcpy(element(i), page->shared_buffer + i * access.size, access.size);

  memory += count * step;
  if (access.repeated) {
    frame->rcx -= count;
    if (frame->rcx) context->insn.length = 0;
  }
  return kGhcbDone;
}

ghcb_result serve_port(ghcb* page, vc_context* context) {
  const port_access access = decode_port_access(*context);
  const uint64_t description = describe(access, context->insn.address_size);
  if (access.string) return serve_port_string(page, context, access, description);

  const uint64_t mask = ~uint64_t{0} >> (64 - 8 * access.size);
  if (!access.in) ghcb_set(page, &ghcb::rax, context->frame->rax & mask);
  const ghcb_result result = ghcb_hypercall(page, &context->fault, kExitIoio, description, 0);
  if (result != kGhcbDone || !access.in) return result;
  if (!ghcb_has(*page, &ghcb::rax)) return kGhcbFailed;
  context->frame->rax = page->rax & mask;
  return kGhcbDone;
}

// The exit code comes from the hypervisor; it has to fit the instruction that is really there.
bool fits(const decoded_insn& insn, uint64_t exit_code) {
  const uint32_t opcode = insn.opcode.value;
  switch (exit_code) {
    case kExitRdtsc:
      return opcode == 0x310f;
    case kExitRdtscp:
      return opcode == 0x010f && insn.modrm.value == 0xf9;
    case kExitCpuid:
      return opcode == 0xa20f;
    case kExitIoio:
      return (opcode >= 0x6c && opcode <= 0x6f) || (opcode >= 0xe4 && opcode <= 0xe7) ||
             (opcode >= 0xec && opcode <= 0xef);
    default:
      return false;
  }
}

}  // namespace

void load_cpuid_table(uint64_t address, uint32_t size) {
  if (!address || size < kPage) ghcb_terminate(kSnp, kBadCpuidTable);
  const cpuid_table& table = hw::at<cpuid_table>(address);
  if (table.count < 1 || table.count > 64) ghcb_terminate(kSnp, kBadCpuidTable);
  memcpy(&cpuid_table_snapshot, &table, sizeof(table));
  for (uint32_t i = 0; i < cpuid_table_snapshot.count; ++i) {
    const cpuid_table::entry& entry = cpuid_table_snapshot.entries[i];
    if (entry.leaf == 0) cpuid_std_max = entry.eax;
    if (entry.leaf == 0x40000000) cpuid_hyp_max = entry.eax;
    if (entry.leaf == 0x80000000) cpuid_ext_max = entry.eax;
  }
}

void early_vc_handler(exception_frame* frame, uint64_t exit_code) {
  auto* instruction = static_cast<const uint8_t*>(hw::physical(frame->ip));
  if (exit_code != kExitCpuid || instruction[0] != 0x0f || instruction[1] != 0xa2) give_up();
  cpuid_request request{uint32_t(frame->rax), uint32_t(frame->rcx), 0, 0, 0, 0};
  ghcb_fault fault;
  int error = table_cpuid_query(nullptr, &fault, &request);
  if (error == kErrNotSupported) error = msr_cpuid_query(&request);
  if (error) give_up();
  return_cpuid(frame, request);
  // A hypervisor that hides the encryption would have the kernel write its secrets in the clear.
  if (request.leaf == kHighestExtendedLeaf && request.eax < kSevLeaf) give_up();
  if (request.leaf == kSevLeaf && !(request.eax & 2)) give_up();
  frame->ip += 2;
}

void boot_vc_handler(exception_frame* frame, uint64_t exit_code) {
  if (!active_ghcb && !setup_boot_ghcb()) give_up();
  ghcb* page = active_ghcb;
  ghcb_clear(page);
  vc_context context{};
  context.frame = frame;

  uint8_t code[15];
  memcpy(code, hw::physical(frame->ip), sizeof(code));
  if (decode_instruction(&context.insn, code, sizeof(code), 1) || !fits(context.insn, exit_code)) give_up();
  const ghcb_result result = exit_code == kExitCpuid ? serve_cpuid(page, &context)
                             : exit_code == kExitIoio
                                 ? serve_port(page, &context)
                                 : serve_time_stamp(page, &context, ghcb_exit(exit_code));
  if (result != kGhcbDone) give_up();
  frame->ip += context.insn.length;
}

}  // namespace boot
