// Interrupt tables of the 64-bit code. Three follow each other: first only #VC, served without a shared page;
// then page faults, NMIs and #VC with it; and none at all when the kernel is entered.
#include "boot/guest/guest.h"
#include "boot/lib/hw.h"
#include "boot/loader/loader.h"

namespace boot {

extern "C" {
void page_fault_entry();
void nmi_entry();
void early_vc_entry();
void boot_vc_entry();
}

namespace {

constexpr int kNmi = 2, kPageFault = 14, kVmmCommunication = 29;

// The processor reads this layout, so the order and sizes are fixed; the handler's address is
// split into 16, 16 and 32 bits.
struct gate {
  uint16_t offset_low, selector;
  uint8_t stack, attributes;
  uint16_t offset_middle;
  uint32_t offset_high, reserved;
};
static_assert(sizeof(gate) == 16);
INITIALISED gate stub_idt[32] = {};

// A null handler yields attributes of 0, which marks the gate as not present.
void set_gate(int vector, void (*handler)()) {
  const auto address = reinterpret_cast<uint64_t>(handler);
  stub_idt[vector] = {.offset_low = uint16_t(address),
                      .selector = 0x10,
                      .stack = 0,
                      .attributes = uint8_t(handler ? 0x8f : 0),  // present, 64-bit trap gate
                      .offset_middle = uint16_t(address >> 16),
                      .offset_high = uint32_t(address >> 32),
                      .reserved = 0};
}

void load_stub_idt() {
  // The limit is the offset of the last valid byte: 32 gates of 16 bytes give 511.
  hw::load_idt({.limit = sizeof(stub_idt) - 1, .base = reinterpret_cast<uint64_t>(stub_idt)});
}

[[noreturn]] void report_page_fault(const char* heading, const exception_frame& frame, uint64_t error_code,
                                    uint64_t address) {
  console_write_str(heading);
  console_write_str("\nError Code: ");
  console_write_hex(error_code);
  console_write_str("\nCR2: 0x");
  console_write_hex(address);
  console_write_str("\nRIP relative to _head: 0x");
  console_write_hex(frame.ip - reinterpret_cast<uint64_t>(image_start));
  console_write_str("\n");
  boot_fatal("Stopping.\n");
}

}  // namespace

void install_early_idt() {
  set_gate(kVmmCommunication, early_vc_entry);
  load_stub_idt();
}

// Reuses the table of install_early_idt, so the #VC gate must be rewritten or cleared here.
// sev_status_bits has to be known by now.
void install_boot_idt() {
  set_gate(kPageFault, page_fault_entry);
  set_gate(kNmi, nmi_entry);
  const bool sev_es = sev_status_bits & 2;
  set_gate(kVmmCommunication, sev_es ? boot_vc_entry : nullptr);
  load_stub_idt();
}

// The shared page is given up while the #VC gate still works. Afterwards the table's limit is 0,
// so no exception can be delivered any more and everything still touched must be mapped.
void drop_boot_idt() {
  shutdown_boot_ghcb();
  hw::load_idt({});
}

// Serves a missing mapping by adding the whole large page around it: a fault at 0x2345678 maps
// 0x2200000 up to 0x2400000.
void boot_page_fault_handler(exception_frame* frame, uint64_t error_code) {
  constexpr uint64_t kProtection = 1, kUser = 4, kReservedBit = 8;
  const uint64_t fault = hw::read_cr2();
  const uint64_t region = align_down(fault, kLargePage);
  // Any of these bits means that the fault is more than an absent page for the stub's own access,
  // so mapping would not cure it.
  if (error_code & (kProtection | kUser | kReservedBit))
    report_page_fault("Unexpected page-fault:", *frame, error_code, region);
  if (is_ghcb_page(fault)) report_page_fault("Page-fault on GHCB page:", *frame, error_code, region);
  map_identity_range(region, region + kLargePage);
}

// Clearing the interrupt flag does not hold back NMIs, so they need a present gate even though
// nothing is done.
void ignore_nmi(exception_frame*, uint64_t) {}

}  // namespace boot
