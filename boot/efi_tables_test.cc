#include <gtest/gtest.h>

#include <cstring>
#include <memory>

#include "boot/boot.h"
#include "boot/tests/simulated/machine.h"

namespace boot {
namespace {

constexpr efi_guid kWanted{1, 2, 3, {4}}, kOther{1, 2, 3, {5}};

TEST(EfiTables, AreFoundInBothWidthsAndWhereAPreviousKernelLeftThem) {
  Machine machine;
  auto params = std::make_unique<boot_params>();
  const auto put = [&](uint64_t at, const auto& value) {
    std::memcpy(&machine.low[at], &value, sizeof(value));
  };
  const auto find = [&]() -> uint64_t {
    uint64_t array;
    uint32_t count;
    return efi_config_table_array(params.get(), &array, &count)
               ? ~uint64_t{0}
               : efi_find_config_table(params.get(), array, count, kWanted);
  };
  EXPECT_EQ(find(), ~uint64_t{0});
  params->efi_info.efi_systab = 0x1000;
  EXPECT_EQ(find(), ~uint64_t{0});  // a table, but no firmware

  params->efi_info.efi_loader_signature = kEfiSignature64;
  put(0x1068, uint32_t{2});
  put(0x1070, uint64_t{0x2000});
  put(0x2000, kOther);
  put(0x2018, kWanted);
  put(0x2028, uint64_t{0x123456789a});
  EXPECT_EQ(find(), 0x123456789au);

  params->hdr.setup_data = 0x3000;
  put(0x3000, setup_data{.next = 0, .type = kSetupEfi, .len = 32});
  EXPECT_EQ(find(), 0x123456789au);  // the record names no address
  put(0x3020, uint64_t{0x4000});
  EXPECT_EQ(find(), 0u);
  put(0x4000, kWanted);
  put(0x4010, uint64_t{0x777});
  EXPECT_EQ(find(), 0x777u);

  params->efi_info.efi_loader_signature = kEfiSignature32;
  put(0x1040, uint32_t{2});
  put(0x1044, uint32_t{0x5000});
  put(0x5000, kOther);
  put(0x5014, kWanted);
  put(0x5024, uint32_t{0x888});
  EXPECT_EQ(find(), 0x888u);
}

}  // namespace
}  // namespace boot
