// Calls into 32-bit firmware, which has narrower tables, arguments and statuses.
#include "boot/efi/firmware.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "boot/tests/simulated/machine.h"

namespace boot {
namespace {

// Lays out 32-bit tables in the machine's low memory and records what the simulated firmware is
// called with. Boot service i has the address 0xb000 + i, so called tells which position was
// picked.
struct Firmware32 : testing::Test {
  static constexpr uint32_t kSystemTable = 0x1000, kBootServices = 0x2000, kRuntimeServices = 0x3000;
  Machine machine;
  uint32_t called = 0, answer = 0;
  std::vector<uint32_t> words;

  Firmware32() {
    efi_firmware_is_64bit = 0;
    stub_system_table = kSystemTable;
    Put(kSystemTable + 0x3c, kBootServices);
    Put(kSystemTable + 0x38, kRuntimeServices);
    Put(kSystemTable + 0x40, 2);       // tables
    Put(kSystemTable + 0x44, 0x4000);  // 20 bytes each
    // The table pointer of entry 1, found only with a stride of 20 bytes.
    Put(0x4000 + 20 + 16, 0x12345678);
    for (int i = 0; i < 45; ++i) Put(kBootServices + 24 + 4 * i, 0xb000 + i);
    for (int i = 0; i < 14; ++i) Put(kRuntimeServices + 24 + 4 * i, 0xf000 + i);
    machine.firmware32 = [this](uint32_t function, const uint32_t* arguments) {
      called = function;
      // Copied, because the array belongs to the call and is gone when the test looks.
      words.assign(arguments, arguments + 8);
      return answer;
    };
  }
  // Both globals outlive the test and would send later ones down the 32-bit path.
  ~Firmware32() {
    efi_firmware_is_64bit = 1;
    stub_system_table = 0;
  }
  void Put(uint32_t at, uint32_t value) { memcpy(&machine.low[at], &value, 4); }
  using Words = std::vector<uint32_t>;
};

TEST_F(Firmware32, ArgumentsAndStatuses) {
  constexpr uint64_t kLong = 0x1122334455667788;
  EXPECT_EQ(fw::free_pages(kLong, 7), EFI_SUCCESS);
  EXPECT_EQ(called, 0xb003u);
  // The long address takes two words, low half first, and the page count follows.
  EXPECT_EQ(words, (Words{0x55667788, 0x11223344, 7, 0, 0, 0, 0, 0}));

  answer = 0x80000005;
  EXPECT_EQ(fw::set_timer(9, kLong), EFI_BUFFER_TOO_SMALL);
  EXPECT_EQ(words, (Words{9, 2, 0x55667788, 0x11223344, 0, 0, 0, 0}));
  answer = 4;  // a warning
  EXPECT_EQ(fw::stall(3), 4u);

  fw::exit(5, EFI_INVALID_PARAMETER);
  // 0x18 is 24, the position of the exit service.
  EXPECT_EQ(called, 0xb018u);
  EXPECT_EQ(words, (Words{5, 0x80000002, 0, 0, 0, 0, 0, 0}));

  Put(0x5000 + 8, 0xa002);  // the third function of a protocol
  fw::hash_log_extend(0x5000, 1, kLong, 2, nullptr);
  EXPECT_EQ(called, 0xa002u);
  // A full set of eight words; the flags take two even though their value is 1.
  EXPECT_EQ(words, (Words{0x5000, 1, 0, 0x55667788, 0x11223344, 2, 0, 0}));

  EXPECT_EQ(fw::config_table_count(), 2u);
  EXPECT_EQ(fw::config_table_entry(1).table, 0x12345678u);
}

}  // namespace
}  // namespace boot
