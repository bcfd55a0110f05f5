// Intel confidential guests, and the acceptance of memory on whichever platform this is.
#include "boot/guest/guest.h"
#include "boot/lib/hw.h"

namespace boot {
namespace {

constexpr uint64_t kVmcallLeaf = 0, kAcceptPageLeaf = 6;
constexpr uint64_t kExposedRegisters = 0xffcc;  // RDX, RBX, RSI, RDI, R8 to R15
constexpr uint64_t kIoInstruction = 30;

bool is_tdx_guest() {
  const hw::Cpuid leaf = hw::cpuid(0x21);
  const uint32_t name[] = {leaf.ebx, leaf.edx, leaf.ecx};
  return mem_equal(name, "IntelTDX    ", sizeof(name)) == 0;
}

// The hypervisor's answer; the record then holds what it returned.
uint64_t tdx_vmcall(hw::TdxRegisters* registers) {
  registers->rcx = kExposedRegisters;
  if (hw::tdcall(kVmcallLeaf, registers)) boot_fatal("TDVMCALL failed. TDX module bug?");
  return registers->r10;
}

hw::TdxRegisters port_request(uint16_t port, int size, bool write, uint32_t value) {
  hw::TdxRegisters registers{};
  registers.r11 = kIoInstruction;
  registers.r12 = size;
  registers.r13 = write;
  registers.r14 = port;
  registers.r15 = value;
  return registers;
}

uint8_t tdx_port_in_byte(uint16_t port) {
  hw::TdxRegisters registers = port_request(port, 1, false, 0);
  return tdx_vmcall(&registers) ? 0xff : registers.r11;
}

void tdx_port_out_byte(uint8_t value, uint16_t port) {
  hw::TdxRegisters registers = port_request(port, 1, true, value);
  tdx_vmcall(&registers);
}

void tdx_port_out_word(uint16_t value, uint16_t port) {
  hw::TdxRegisters registers = port_request(port, 2, true, value);
  tdx_vmcall(&registers);
}

uint64_t tdx_module_call(uint64_t leaf, uint64_t rcx) {
  hw::TdxRegisters registers{};
  registers.rcx = rcx;
  return hw::tdcall(leaf, &registers);
}

// Accepts one unit at the start of the range. Gives its size, 0 when none can be accepted.
uint64_t accept_largest_unit(uint64_t start, uint64_t end) {
  struct unit {
    uint64_t size, level;
  };
  static constexpr unit kUnits[] = {{kGigabyte, 2}, {kLargePage, 1}, {kPage, 0}};
  for (const unit& u : kUnits)
    if (start % u.size == 0 && end - start >= u.size &&
        tdx_module_call(kAcceptPageLeaf, start | u.level) == 0)
      return u.size;
  return 0;
}

enum tdx_state : uint8_t { kNotAsked, kIsTdx, kIsNotTdx };
tdx_state tdx;

}  // namespace

void detect_tdx_guest() {
  tdx = is_tdx_guest() ? kIsTdx : kIsNotTdx;
  if (tdx != kIsTdx) return;
  port_access_ops.in_byte = tdx_port_in_byte;
  port_access_ops.out_byte = tdx_port_out_byte;
  port_access_ops.out_word = tdx_port_out_word;
}

bool tdx_accept_range(uint64_t start, uint64_t end) {
  while (start < end) {
    const uint64_t done = accept_largest_unit(start, end);
    if (!done) return false;
    start += done;
  }
  return true;
}

void accept_memory_range(uint64_t start, uint64_t end) {
  if (tdx == kNotAsked) tdx = is_tdx_guest() ? kIsTdx : kIsNotTdx;
  if (tdx == kIsTdx) {
    if (!tdx_accept_range(start, end)) fatal_formatted("TDX: Failed to accept memory\n");
  } else if (snp_active()) {
    snp_accept_range(start, end);
  } else if (read_sev_status() & 4) {
    // Under the firmware's boot services: the stub has not set up anything of its own yet.
    snp_accept_range_msr(start, end);
  } else {
    fatal_formatted("Cannot accept memory: unknown platform\n");
  }
}

bool find_unaccepted_table() {
  if (efi_boot_kind(active_boot_params) == kEfiNone) return false;
  uint64_t array;
  uint32_t count;
  if (efi_config_table_array(active_boot_params, &array, &count)) {
    boot_warn("EFI config table not found.");
    return false;
  }
  const uint64_t table = efi_find_config_table(active_boot_params, array, count, kUnacceptedMemoryTable);
  if (!table) return false;
  if (hw::at<uint32_t>(table) != 1) fatal_formatted("Unknown version of unaccepted memory table\n");
  unaccepted_memory_table = static_cast<efi_unaccepted_memory*>(hw::physical(table));
  return true;
}

}  // namespace boot
