// The fixture of tests that run in an AMD confidential guest.
#pragma once

#include <gtest/gtest.h>

#include <optional>
#include <string>
#include <vector>

#include "boot/guest/ghcb.h"
#include "boot/loader/loader.h"
#include "boot/tests/simulated/machine.h"

namespace boot {

// Has to agree with the 51 that the simulated leaf 0x8000001f returns in ebx.
inline constexpr uint64_t kCbit = uint64_t{1} << 51;

// An AMD confidential guest with a hypervisor that speaks both protocols and writes down what it is asked
// for.
struct SevGuest : ::testing::Test {
  Machine machine;
  boot_params params{};
  uint64_t status = 7;
  uint32_t extended_max = 0x8000001f, sev_leaf_eax = 2;

  // What the hypervisor answers.
  uint64_t lowest = 1, highest = 5, features = 1;
  std::function<void(ghcb*)> serve;
  hw::Cpuid live{0x11111111, 0x22222222, 0x33333333, 0x44444444};

  // What it was asked for.
  std::vector<std::string> log;
  std::optional<std::pair<int, int>> termination;
  std::vector<ghcb> calls;

  // The callbacks capture this, so the fixture must stay where it was constructed. The status MSR
  // stays 0 until start() puts status there.
  SevGuest() {
    reset();
    active_boot_params = &params;
    install_direct_port_access();
    machine.msr[0xc0010131] = 0;
    machine.cpuid = [this](uint32_t leaf, uint32_t) -> hw::Cpuid {
      if (leaf == 0x80000000) return {extended_max, 0, 0, 0};
      if (leaf == 0x8000001f) return {sev_leaf_eax, 51, 0, 0};
      if (leaf == 0) return {1, 0, 0, 0};
      if (leaf == 1) return {0, 0, 1u << 30, 0};
      return {};
    };
    machine.vmgexit = [this] {
      uint64_t& msr = machine.msr[0xc0010130];
      // A GHCB page is aligned to 4096 bytes, so the low 12 bits of its address are zero; anything
      // else in them is a request carried in the MSR itself.
      msr & 0xfff ? answer_msr(msr) : answer_ghcb(reinterpret_cast<ghcb*>(msr));
    };
  }
  ~SevGuest() { reset(); }

  // These globals outlive a test, so they are put back both before and after each one.
  static void reset() {
    sev_status_bits = cbit_mask = 0;
    phys_addr_mask = 0xfffffffffffff;
    ghcb_protocol_version = 0;
    active_ghcb = nullptr;
    cpuid_table_snapshot.count = 0;
    boot_cpu = {};
  }

  void answer_msr(uint64_t& msr) {
    // The 40 bits from bit 12 up, in decimal: an address of 0x5000 is logged as frame 5.
    const auto frame = [&] { return std::to_string(msr >> 12 & 0xffffffffff); };
    switch (msr & 0xfff) {
      case 0x002:
        // With highest 5 and lowest 1 this is 0x0005000100000001.
        msr = highest << 48 | lowest << 32 | 0x001;
        break;
      case 0x004: {
        // Bits 30 and 31 of the request choose the register: 1 selects ebx, and the answer is
        // 0x2222222200000005.
        const uint32_t values[] = {live.eax, live.ebx, live.ecx, live.edx};
        msr = uint64_t{values[msr >> 30 & 3]} << 32 | 0x005;
        break;
      }
      case 0x012:
        msr = (msr & ~uint64_t{0xfff}) | 0x013;
        break;
      case 0x014:
        log.push_back((msr >> 52 == 1 ? "private " : "shared ") + frame());
        msr = 0x015;
        break;
      case 0x080:
        msr = features << 12 | 0x081;
        break;
      case 0x100:
        // The first number comes from bits 12 to 15, the second from bits 16 to 23: 0x21100 gives
        // {1, 2}.
        termination = {msr >> 12 & 15, msr >> 16 & 0xff};
        break;
      default:
        ADD_FAILURE() << std::hex << msr;
    }
  }
  void answer_ghcb(ghcb* page) {
    // Copied before anything is cleared or answered, so that calls holds the request as it was
    // sent.
    calls.push_back(*page);
    page->exit_info_1 = page->exit_info_2 = 0;
    if (serve) serve(page);
  }

  // Through the firmware's or loader's part up to running on the stub's own tables.
  void start() {
    // The setup below reads the machine, so status and the random number must be in place first.
    // Clearing the log at the end leaves a test with only its own requests.
    machine.msr[0xc0010131] = status;
    machine.random = {1};
    sev_guest_setup(&params);
    build_boot_identity_map(&params);
    log.clear();
  }
  template <typename Code>
  std::optional<std::pair<int, int>> ending(Code code) {
    // Forgets an earlier request, so an empty result means that the code halted without asking for
    // termination.
    termination.reset();
    EXPECT_THROW(code(), Halted);
    return termination;
  }
};

}  // namespace boot
