#include "boot/guest/ghcb.h"

#include "boot/lib/hw.h"

namespace boot {

INITIALISED uint16_t ghcb_protocol_version = 0;
ghcb* active_ghcb;
alignas(4096) ghcb ghcb_page;

static uint64_t ghcb_address() { return reinterpret_cast<uint64_t>(&ghcb_page); }

uint64_t ghcb_msr_request(uint64_t request) {
  const uint64_t before = hw::read_msr(kGhcbMsr);
  hw::write_msr(kGhcbMsr, request);
  hw::vmgexit();
  const uint64_t answer = hw::read_msr(kGhcbMsr), code = request & 0xfff;
  // Where the firmware's #VC handler, if it is still in charge, finds its own page.
  hw::write_msr(kGhcbMsr, before);
  // Answers have the next number, but for the first request, whose answer may also come unasked.
  return (answer & 0xfff) == (code == kMsrSevInfo ? code - 1 : code + 1) ? answer : 0;
}

void ghcb_terminate(unsigned reason_set, unsigned reason) {
  hw::write_msr(kGhcbMsr, kMsrTerminate | reason_set << 12 | reason << 16);
  hw::vmgexit();
  for (;;) hw::halt();
}

bool setup_boot_ghcb() {
  const uint64_t address = ghcb_address();
  if (mark_page_decrypted(address)) return false;
  mem_fill(&ghcb_page, 0, sizeof(ghcb_page));
  active_ghcb = &ghcb_page;
  if (snp_active()) {
    const uint64_t answer = ghcb_msr_request(address | kMsrRegisterGhcb);
    if (!answer || answer >> 12 != address >> 12) ghcb_terminate(kSnp, kGhcbNotRegistered);
  }
  return true;
}

bool is_ghcb_page(uint64_t address) { return align_down(address, kPage) == ghcb_address(); }

void shutdown_boot_ghcb() {
  if (!active_ghcb) return;
  if (!cpu_has_feature(kFeatureRdrand))
    boot_fatal("RDRAND instruction not supported - no trusted source of randomness available\n");
  if (mark_page_encrypted(ghcb_address())) boot_fatal("Can't map GHCB page encrypted");
  if (mark_page_not_present(ghcb_address())) boot_fatal("Can't unmap GHCB page");
}

// ---- Calls --------------------------------------------------------------------------------------

static unsigned valid_bit(const ghcb& page, ghcb_field field) {
  return (reinterpret_cast<uint64_t>(&(page.*field)) - reinterpret_cast<uint64_t>(&page)) / 8;
}

void ghcb_clear(ghcb* page) {
  page->exit_code = 0;
  page->valid[0] = page->valid[1] = 0;
}

void ghcb_set(ghcb* page, ghcb_field field, uint64_t value) {
  const unsigned bit = valid_bit(*page, field);
  page->*field = value;
  page->valid[bit / 64] |= uint64_t{1} << bit % 64;
}

bool ghcb_has(const ghcb& page, ghcb_field field) {
  const unsigned bit = valid_bit(page, field);
  return page.valid[bit / 64] >> bit % 64 & 1;
}

void ghcb_call(ghcb* page, uint64_t exit_code, uint64_t info_1, uint64_t info_2) {
  page->protocol_version = ghcb_protocol_version;
  page->usage = 0;
  ghcb_set(page, &ghcb::exit_code, exit_code);
  ghcb_set(page, &ghcb::exit_info_1, info_1);
  ghcb_set(page, &ghcb::exit_info_2, info_2);
  hw::write_msr(kGhcbMsr, reinterpret_cast<uint64_t>(page));
  hw::vmgexit();
}

ghcb_result ghcb_hypercall(ghcb* page, ghcb_fault* fault, uint64_t exit_code, uint64_t info_1,
                           uint64_t info_2) {
  ghcb_call(page, exit_code, info_1, info_2);
  const uint32_t outcome = page->exit_info_1;
  if (outcome == 0) return kGhcbDone;

  constexpr uint32_t kGeneralProtection = 13, kInvalidOpcode = 6, kExceptionType = 3;
  const uint64_t event = page->exit_info_2;
  const uint32_t vector = event & 0xff;
  const bool valid = event >> 31 & 1, has_error_code = event >> 11 & 1;
  if (outcome != 1 || !valid || (event >> 8 & 7) != kExceptionType ||
      (vector != kGeneralProtection && vector != kInvalidOpcode))
    return kGhcbFailed;
  fault->vector = vector;
  fault->error_code = has_error_code ? event >> 32 : 0;
  return kGhcbException;
}

}  // namespace boot
