#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "boot/guest/guest.h"
#include "boot/tests/simulated/machine.h"

namespace boot {
namespace {

struct TdxGuest : ::testing::Test {
  Machine machine;
  boot_params params{};
  std::vector<uint64_t> accepted;
  uint64_t refused = 0;  // a level that the module does not accept

  TdxGuest() {
    active_boot_params = &params;
    install_direct_port_access();
    identify("IntelTDX    ");
    machine.tdcall = [this](uint64_t leaf, hw::TdxRegisters* registers) -> uint64_t {
      EXPECT_EQ(leaf, 6u);
      if (refused && (registers->rcx & 3) == refused) return 1;
      accepted.push_back(registers->rcx);
      return 0;
    };
  }
  ~TdxGuest() {  // the stub remembers what it has detected
    machine.cpuid = nullptr;
    detect_tdx_guest();
  }
  void identify(const char* name) {
    machine.cpuid = [name](uint32_t leaf, uint32_t) {
      hw::Cpuid result{};
      if (leaf != 0x21) return result;
      memcpy(&result.ebx, name, 4);
      memcpy(&result.edx, name + 4, 4);
      memcpy(&result.ecx, name + 8, 4);
      return result;
    };
  }
};

TEST_F(TdxGuest, AcceptsInTheLargestUnits) {
  const struct {
    uint64_t start, end, refused;
    bool result;
    std::vector<uint64_t> accepted;
  } cases[] = {
      {0x40000000, 0x80200000, 0, true, {0x40000002, 0x80000001}},
      {0x1000, 0x3000, 0, true, {0x1000, 0x2000}},
      {0x1ff000, 0x401000, 0, true, {0x1ff000, 0x200001, 0x400000}},
      {0x1800, 0x3000, 0, false, {}},
      {0x1000, 0x1000, 0, true, {}},
      {0x200000, 0x201800, 0, false, {0x200000}},
  };
  for (const auto& c : cases) {
    accepted.clear();
    EXPECT_EQ(tdx_accept_range(c.start, c.end), c.result) << std::hex << c.start;
    EXPECT_EQ(accepted, c.accepted);
  }
  accepted.clear();
  refused = 2;
  EXPECT_TRUE(tdx_accept_range(0x40000000, 0x80000000));
  EXPECT_EQ(accepted.size(), 512u);
  EXPECT_EQ(accepted.back(), 0x7fe00001u);
}

TEST_F(TdxGuest, PortsAreAskedFor) {
  identify("IntelTDX   x");
  detect_tdx_guest();
  machine.in = [](uint16_t) { return 0x42; };
  EXPECT_EQ(port_access_ops.in_byte(0x60), 0x42);

  identify("IntelTDX    ");
  detect_tdx_guest();
  hw::TdxRegisters last{};
  uint64_t status = 0, refusal = 0;
  machine.tdcall = [&](uint64_t leaf, hw::TdxRegisters* registers) {
    EXPECT_EQ(leaf, 0u);
    EXPECT_EQ(registers->rcx, 0xffccu);
    EXPECT_EQ(registers->r10, 0u);
    EXPECT_EQ(registers->r11, 30u);
    last = *registers;
    registers->r10 = refusal;
    registers->r11 = 0x1234;
    return status;
  };
  const auto request = [&] { return std::vector{last.r12, last.r13, last.r14, last.r15}; };
  EXPECT_EQ(port_access_ops.in_byte(0x60), 0x34);
  EXPECT_EQ(request(), (std::vector<uint64_t>{1, 0, 0x60, 0}));
  port_access_ops.out_byte(0xab, 0x80);
  EXPECT_EQ(request(), (std::vector<uint64_t>{1, 1, 0x80, 0xab}));
  port_access_ops.out_word(0xabcd, 0x80);
  EXPECT_EQ(request(), (std::vector<uint64_t>{2, 1, 0x80, 0xabcd}));
  refusal = 1;
  EXPECT_EQ(port_access_ops.in_byte(0x60), 0xff);
  status = 1;
  EXPECT_THROW(port_access_ops.in_byte(0x60), Halted);
  install_direct_port_access();
}

}  // namespace
}  // namespace boot
