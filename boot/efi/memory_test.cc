/*
 * Checks the last steps before the kernel takes over, against a simulated firmware: turning the
 * memory map into e820 entries, allocating pages below a limit, switching off PCI bus mastering,
 * picking a random load address and recording memory that is not yet accepted. A test fills
 * firmware.memory, queues failures where it needs them, calls the function under test and compares
 * params, the console text or what a fixture recorded. The fixtures share one base whose
 * destructor resets global options, because those outlive a single test. PCI devices and processor
 * instructions are played by callbacks in the derived fixtures.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>

#include "boot/efi/efi.h"
#include "boot/guest/guest.h"
#include "boot/tests/simulated/firmware.h"
#include "boot/tests/simulated/machine.h"

namespace boot {
namespace {

using testing::HasSubstr;

// The constant is a uint64_t, so products such as 20 * M are computed in 64 bits.
constexpr uint64_t M = 1 << 20;

// The size comes in bytes and is stored in pages, so a remainder below kPage would be dropped. The
// two zeros are the padding and the virtual address.
efi_memory_descriptor Memory(uint32_t type, uint64_t start, uint64_t size, uint64_t attribute = 0) {
  return {type, 0, start, 0, size / kPage, attribute};
}

struct LeavingFirmware : testing::Test {
  Machine machine;
  Firmware firmware;
  boot_params params{};

  LeavingFirmware() {
    // Code that reads the global sees the same structure that the tests pass to exit_boot.
    active_boot_params = &params;
    // Memory still allocated when boot services end can no longer be given back, so these tests
    // may finish with allocations outstanding.
    firmware.AllowLeaks();
  }
  ~LeavingFirmware() {
    opt_nosoftreserve = opt_disable_bus_master = false;
    unaccepted_memory_table = nullptr;
  }
  // Prints the table as "start+size:type", with start and size in MB and the type in hex; a
  // reserved 2 MB entry at 3 MB becomes "3+2:2 ". Integer division hides anything below 1 MB, and
  // entries that spilled into setup_data do not appear.
  std::string E820() {
    std::string text;
    for (int i = 0; i < params.e820_entries; ++i) {
      const boot_e820_entry& entry = params.e820_table[i];
      char line[64];
      snprintf(line, sizeof(line), "%lu+%lu:%x ", entry.addr / M, entry.size / M, entry.type);
      text += line;
    }
    return text;
  }
};

// Neighbours merge when they touch and have the same e820 type: boot services data, free memory
// and loader code form 0+3:1, runtime code and MMIO form 3+2:2. Type 16 yields no entry, which
// leaves a hole at 9 MB. The EFI_MEMORY_SP range at 10 MB keeps a type of its own, and the hole at
// 12 MB keeps the last two ranges apart.
TEST_F(LeavingFirmware, MemoryTypesBecomeE820Entries) {
  firmware.memory = {
      Memory(EfiBootServicesData, 0, M),
      Memory(EfiConventionalMemory, M, M),
      Memory(EfiLoaderCode, 2 * M, M),
      Memory(EfiRuntimeServicesCode, 3 * M, M),
      Memory(EfiMemoryMappedIO, 4 * M, M),
      Memory(EfiACPIReclaimMemory, 5 * M, M),
      Memory(EfiACPIMemoryNVS, 6 * M, M),
      Memory(EfiUnusableMemory, 7 * M, M),
      Memory(EfiPersistentMemory, 8 * M, M),
      Memory(16, 9 * M, M),
      Memory(EfiConventionalMemory, 10 * M, M, EFI_MEMORY_SP),
      Memory(EfiConventionalMemory, 11 * M, M),
      Memory(EfiConventionalMemory, 13 * M, M),
  };
  ASSERT_EQ(exit_boot(&params, 1), EFI_SUCCESS);
  EXPECT_EQ(E820(), "0+3:1 3+2:2 5+1:3 6+1:4 7+1:5 8+1:7 10+1:efffffff 11+1:1 13+1:1 ");
  EXPECT_EQ(params.alt_mem_k, 0x8000u);
  EXPECT_EQ(params.efi_info.efi_loader_signature, kEfiSignature64);
  // The raw map is passed on whole, with all 13 descriptors, including those merged or dropped
  // above. The stride of 48 exceeds the 40 bytes of the standard descriptor, so code that steps by
  // its own structure size would misread the second one.
  EXPECT_EQ(params.efi_info.efi_memmap_size, 13u * 48);
}

// With the option set, EFI_MEMORY_SP no longer matters: both ranges count as plain RAM and merge
// into one.
TEST_F(LeavingFirmware, SoftReservationCanBeDeclined) {
  opt_nosoftreserve = true;
  firmware.memory = {Memory(EfiConventionalMemory, 0, M, EFI_MEMORY_SP), Memory(EfiConventionalMemory, M, M)};
  ASSERT_EQ(exit_boot(&params, 1), EFI_SUCCESS);
  EXPECT_EQ(E820(), "0+2:1 ");
}

// Entries that cannot be merged, so that each needs a place.
struct ManyEntries : LeavingFirmware, testing::WithParamInterface<int> {};

// Each range is 1 MB long and starts 2 MB after the one before, so a hole always prevents merging.
// The table in params takes 128 entries; the rest go into one setup_data node.
TEST_P(ManyEntries, SpillIntoSetupData) {
  const int count = GetParam();
  for (int i = 0; i < count; ++i) firmware.memory.push_back(Memory(EfiConventionalMemory, 2 * i * M, M));
  // A node that is already in the list shows that the overflow is linked behind it and does not
  // replace the head.
  setup_data first{};
  params.hdr.setup_data = reinterpret_cast<uint64_t>(&first);
  ASSERT_EQ(exit_boot(&params, 1), EFI_SUCCESS);
  EXPECT_EQ(params.e820_entries, std::min(count, 128));
  if (count <= 128) {
    EXPECT_EQ(first.next, 0u);
    return;
  }
  auto* overflow = reinterpret_cast<setup_data*>(first.next);
  EXPECT_EQ(overflow->type, kSetupE820Ext);
  EXPECT_EQ(overflow->next, 0u);
  // An entry takes 20 bytes: two 64-bit numbers and a 32-bit type, without padding. A count of 400
  // leaves 272 entries, or 5440 bytes. This must hold before the entries are read below.
  ASSERT_EQ(overflow->len, 20u * (count - 128));
  auto* entries = reinterpret_cast<boot_e820_entry*>(overflow + 1);
  // The last range has index count - 1 and the first 128 are elsewhere, so it sits at count - 129.
  // With 129 ranges that is entry 0, at 256 MB.
  EXPECT_EQ(entries[count - 129].addr, 2 * (count - 1) * M);
}
INSTANTIATE_TEST_SUITE_P(Around, ManyEntries, testing::Values(120, 121, 128, 129, 400));

// UEFI answers a stale map key with EFI_INVALID_PARAMETER; the map then has to be fetched again
// for a second attempt. One queued refusal makes the first attempt fail and lets the second
// succeed.
TEST_F(LeavingFirmware, ChangedMapIsFetchedAgainWithoutAllocating) {
  firmware.memory = {Memory(EfiConventionalMemory, 0, M)};
  firmware.exit_results = {EFI_INVALID_PARAMETER};
  EXPECT_EQ(exit_boot(&params, 1), EFI_SUCCESS);
  EXPECT_TRUE(efi_boot_services_gone);
}

TEST_F(LeavingFirmware, TwoRefusalsAreAFailure) {
  firmware.memory = {Memory(EfiConventionalMemory, 0, M)};
  firmware.exit_results = {EFI_INVALID_PARAMETER, EFI_INVALID_PARAMETER};
  EXPECT_EQ(exit_boot(&params, 1), EFI_INVALID_PARAMETER);
  // The flag is set although leaving failed: after a first attempt the firmware may have shut down
  // partly, so its boot services must not be used again.
  EXPECT_TRUE(efi_boot_services_gone);
}

TEST_F(LeavingFirmware, EarlierFailuresLeaveTheFirmwareInCharge) {
  firmware.memory = {Memory(EfiConventionalMemory, 0, M)};
  // The size query is made to succeed here, although it should report a buffer that is too small.
  // That contradiction becomes EFI_LOAD_ERROR, while the other failures come back unchanged.
  const struct {
    const char* service;
    efi_status given, expected;
  } cases[] = {{"GetMemoryMap size", EFI_SUCCESS, EFI_LOAD_ERROR},
               {"GetMemoryMap", EFI_DEVICE_ERROR, EFI_DEVICE_ERROR},
               {"AllocatePool", EFI_OUT_OF_RESOURCES, EFI_OUT_OF_RESOURCES},
               {"InstallConfigurationTable", EFI_DEVICE_ERROR, EFI_DEVICE_ERROR}};
  for (const auto& c : cases) {
    firmware.failures = {{c.service, c.given}};
    EXPECT_EQ(exit_boot(&params, 1), c.expected) << c.service;
    EXPECT_FALSE(efi_boot_services_gone);
    // A caller that gets control back still has a working firmware, so the buffers of the failed
    // attempt must have been returned.
    EXPECT_TRUE(firmware.pool.empty()) << c.service;
  }
}

TEST_F(LeavingFirmware, AllocationsRespectTheirLimit) {
  // The rows agree with rounding limit + 1 down to a page and subtracting 1, in wrapping 64-bit
  // arithmetic. 0x12345678 gives 0x12345000 - 1 = 0x12344fff. A limit of 0 gives 0 - 1, which is
  // no limit, just like ~0.
  const struct {
    uint64_t limit, given;
  } cases[] = {
      {~0ull, ~0ull}, {0xffffffff, 0xffffffff}, {0x12345678, 0x12344fff}, {0, ~0ull}, {0xfff, 0xfff}};
  for (const auto& c : cases) {
    // 7 is not page aligned, so an address that was never written would not be found in
    // firmware.pages.
    uint64_t address = 7;
    // One byte more than a page must take two pages, and freeing with the same byte count must
    // release both.
    EXPECT_EQ(efi_alloc_pages_below(kPage + 1, &address, c.limit), EFI_SUCCESS);
    EXPECT_EQ(firmware.limits.back(), c.given) << c.limit;
    EXPECT_EQ(firmware.pages.at(address).size, 2 * kPage);
    efi_free_pages(kPage + 1, address);
    EXPECT_TRUE(firmware.pages.empty());
  }
  uint64_t address = 7;
  // No wrap-around.
  EXPECT_EQ(efi_alloc_pages_below(~uint64_t{0}, &address, ~uint64_t{0}), EFI_OUT_OF_RESOURCES);
  // Rounding ~0 bytes up to whole pages would overflow to a tiny request. The request fails
  // instead and leaves the caller's variable as it was.
  EXPECT_EQ(address, 7u);
  efi_free_pages(0, 1);
}

// ---- PCI ----------------------------------------------------------------------------------------

struct PciDevice {
  // The table must stay the first member: the device's address is published as the protocol, and
  // the callbacks get that same pointer back as their PciDevice.
  uint64_t slots[20] = {};
  uint64_t bus;
  uint16_t device_class, command;
};

struct BusMastering : LeavingFirmware {
  // NativeAddress is given no object, so the callbacks need this pointer to find the running
  // fixture.
  static BusMastering* current;
  BusMastering() { current = this; }
  // Plays configuration space as single 16-bit reads: the class at 0x0a, the command register at 4
  // and 0xffff elsewhere. Class 0xdead makes the read fail.
  uint64_t Read(PciDevice* device, uint64_t width, uint64_t offset, uint64_t count, uint16_t* value) {
    EXPECT_TRUE(width == 1 && count == 1);
    *value = offset == 0x0a ? device->device_class : offset == 4 ? device->command : 0xffff;
    return device->device_class == 0xdead ? EFI_DEVICE_ERROR : EFI_SUCCESS;
  }
  uint64_t Write(PciDevice* device, uint64_t, uint64_t offset, uint64_t, uint16_t* value) {
    EXPECT_EQ(offset, 4u);
    device->command = *value;
    // Bus 9 reports a failure after the value has been stored, so the test can still see what was
    // written.
    return device->bus == 9 ? EFI_DEVICE_ERROR : EFI_SUCCESS;
  }
  uint64_t Location(PciDevice* device, uint64_t*, uint64_t* bus, uint64_t*, uint64_t*) {
    *bus = device->bus;
    return EFI_SUCCESS;
  }
};
BusMastering* BusMastering::current;

TEST_F(BusMastering, StopsAtTheBridges) {
  // The columns after the empty slots are bus, class and command. Class 0x0604 is a PCI bridge and
  // 0x0300 a display; bit 2 of the command, value 4, enables bus mastering.
  PciDevice devices[] = {{{}, 0, 0x0604, 7}, {{}, 1, 0x0200, 7}, {{}, 1, 0x0300, 7},
                         {{}, 1, 0xdead, 7}, {{}, 9, 0x0604, 4}, {{}, 1, 0x0604, 3}};
  for (PciDevice& device : devices) {
    device.slots[6] = NativeAddress<&BusMastering::Read>();
    device.slots[7] = NativeAddress<&BusMastering::Write>();
    device.slots[14] = NativeAddress<&BusMastering::Location>();
    firmware.Publish(kPciIo, &device);
  }
  firmware.memory = {Memory(EfiConventionalMemory, 0, M)};
  opt_disable_bus_master = true;
  ASSERT_EQ(exit_boot(&params, 1), EFI_SUCCESS);
  // Handles count from 1 in the order of publishing. The bridge on bus 0, the display and the
  // unreadable device keep their drivers; the other devices on buses other than 0 are
  // disconnected.
  EXPECT_EQ(firmware.disconnected, (std::vector<uint64_t>{2, 5, 6}));
  std::vector<uint16_t> commands;
  for (const PciDevice& device : devices) commands.push_back(device.command);
  // Only bridges lose bit 2: 7 becomes 3 and 4 becomes 0, while 3 had no such bit. The network
  // card keeps 7 although it was disconnected.
  EXPECT_EQ(commands, (std::vector<uint16_t>{3, 7, 7, 7, 0, 3}));
  // The failed write on bus 9 is reported once and does not stop the boot. The failed class read
  // is passed over silently.
  EXPECT_EQ(firmware.console, "EFI stub: ERROR: Failed to disable PCI busmastering\n");
}

// ---- Random place -------------------------------------------------------------------------------

TEST_F(LeavingFirmware, RandomPlaceComesFromFreeSlots) {
  const auto reliable = EFI_MEMORY_MORE_RELIABLE;
  // Memory from 3 to 9 MB holds two aligned 2 MB places, at 4 and 6 MB. The slot is count * random
  // >> 32, so 0x7fffffff still gives 0 and 0x80000000 gives 1. A limit of 7 MB rules out the
  // second place, which would end at 8. The later rows show that type 4 and EFI_MEMORY_SP ranges
  // are passed over, that more reliable memory displaces the rest, and that address 0 is not
  // handed out.
  const struct {
    std::vector<efi_memory_descriptor> memory;
    uint32_t random;
    uint64_t limit, expected;  // 0: nothing fits
  } cases[] = {
      {{Memory(7, 3 * M, 6 * M)}, 0, ~0ull, 4 * M},
      {{Memory(7, 3 * M, 6 * M)}, 0x7fffffff, ~0ull, 4 * M},
      {{Memory(7, 3 * M, 6 * M)}, 0x80000000, ~0ull, 6 * M},
      {{Memory(7, 3 * M, 6 * M)}, 0xffffffff, ~0ull, 6 * M},
      {{Memory(7, 3 * M, 6 * M)}, 0xffffffff, 7 * M, 4 * M},
      {{Memory(4, 0, 8 * M), Memory(7, 8 * M, M), Memory(7, 16 * M, 2 * M)}, 0, ~0ull, 16 * M},
      {{Memory(7, 2 * M, 8 * M), Memory(7, 20 * M, 2 * M, reliable)}, 0, ~0ull, 20 * M},
      {{Memory(7, 2 * M, 8 * M, EFI_MEMORY_SP), Memory(7, 20 * M, 2 * M)}, 0, ~0ull, 20 * M},
      {{Memory(7, 0, 6 * M)}, 0, ~0ull, 2 * M},
      {{Memory(7, 2 * M, M)}, 0, ~0ull, 0},
  };
  for (const auto& c : cases) {
    firmware.memory = c.memory;
    uint64_t address = 0;
    const efi_status status =
        efi_alloc_random_place(2 * M, 2 * M, &address, c.random, EfiLoaderCode, c.limit);
    EXPECT_EQ(status, c.expected ? EFI_SUCCESS : EFI_OUT_OF_RESOURCES);
    // The address starts as 0, so the last row also shows that a failure writes nothing.
    EXPECT_EQ(address, c.expected);
    EXPECT_TRUE(firmware.pool.empty());
  }
  firmware.memory = cases[0].memory;
  firmware.failures = {{"AllocatePages", EFI_NOT_FOUND}};
  uint64_t address = 0;
  EXPECT_EQ(efi_alloc_random_place(2 * M, 2 * M, &address, 0, EfiLoaderCode, ~0ull), EFI_NOT_FOUND);
}

// ---- Unaccepted memory --------------------------------------------------------------------------

struct Unaccepted : LeavingFirmware {
  // The ranges are half open and kept in bytes; Accepted() divides by M when it prints them.
  std::vector<std::pair<uint64_t, uint64_t>> accepted;  // in MB
  // Presents the machine as an AMD SEV-SNP guest, where pvalidate is the instruction that accepts
  // a page. The status register, the CPUID leaf and the reply left by vmgexit must be in place
  // before a test accepts memory.
  Unaccepted() {
    machine.msr[0xc0010131] = 7;
    machine.cpuid = [](uint32_t leaf, uint32_t) -> hw::Cpuid {
      return {leaf == 0x80000000 ? 0x8000001f : leaf == 0x8000001f ? 2u : 0, 0, 0, 0};
    };
    machine.vmgexit = [this] { machine.msr[0xc0010130] = 0x015; };
    machine.pvalidate = [this](uint64_t address, bool, bool) -> hw::PvalidateResult {
      // A page that starts where the last range ends extends it, so 256 consecutive calls appear
      // as a single 1 MB range. Each call counts as one kPage, whatever its flags say.
      if (accepted.empty() || accepted.back().second != address) accepted.emplace_back(address, address);
      accepted.back().second += kPage;
      return {};
    };
  }
  std::string Accepted() {
    std::string text;
    // The exchange empties the record, so each call reports what was accepted since the previous
    // one.
    for (auto [start, end] : std::exchange(accepted, {}))
      text += std::to_string(start / M) + "-" + std::to_string(end / M) + " ";
    return text;
  }
};

TEST_F(Unaccepted, WhatTheBitmapCannotExpressIsAcceptedAtOnce) {
  // One bit stands for 2 MB. Of 1 to 9 MB, the ragged edges are accepted at once and the units
  // from 2 to 8 MB become bits 1 to 3. The 3 MB range is accepted whole, although 4 to 6 would
  // fill a unit. In the last row bits count from the base of 6 MB, so 20 MB is bit (20 - 6) / 2 =
  // 7.
  const struct {
    std::vector<efi_memory_descriptor> memory;
    const char* accepted;
    uint64_t base, bits;
  } cases[] = {
      {{Memory(15, M, 8 * M)}, "1-2 8-9 ", 0, 0b1110},
      {{Memory(15, 4 * M, 3 * M)}, "4-7 ", 4 * M, 0},
      {{Memory(15, 6 * M, 4 * M), Memory(15, 20 * M, 6 * M)}, "", 6 * M, 0b1110000011},
  };
  for (const auto& c : cases) {
    firmware.memory = c.memory;
    efi_memory_map_record* map;
    ASSERT_EQ(efi_fetch_memory_map(&map, false), EFI_SUCCESS);
    ASSERT_EQ(efi_setup_unaccepted_bitmap(c.memory.size(), map), EFI_SUCCESS);
    for (const auto& memory : c.memory)
      efi_mark_unaccepted(memory.physical_start, memory.physical_start + memory.pages * kPage);
    EXPECT_EQ(Accepted(), c.accepted);
    ASSERT_NE(unaccepted_memory_table, nullptr);
    EXPECT_EQ(unaccepted_memory_table->phys_base, c.base);
    EXPECT_EQ(unaccepted_memory_table->unit_size, 2 * M);
    EXPECT_EQ(unaccepted_memory_table->bitmap[0], c.bits);
    EXPECT_EQ(firmware.Table(kUnacceptedMemoryTable), unaccepted_memory_table);
    // A table that is already installed would be reused, so it has to go before the next row can
    // get a bitmap with its own base.
    firmware.tables.clear();
    fw::install_configuration_table(kPciIo, nullptr);  // makes the firmware notice
  }
  // The last one: accept what is asked for, and only once.
  accept_pending_memory(0, 7 * M);
  // Whole units are accepted, so a request that ends at 7 MB reaches 8.
  EXPECT_EQ(Accepted(), "6-8 ");
  accept_pending_memory(7 * M, 21 * M);
  // The unit from 6 to 8 MB was cleared by the first request and is not accepted twice. Memory
  // between 10 and 20 MB has no bits and is left alone.
  EXPECT_EQ(Accepted(), "8-10 20-22 ");
  accept_pending_memory(0, ~0ull);
  EXPECT_EQ(Accepted(), "22-26 ");
  accept_pending_memory(0, ~0ull);
  EXPECT_EQ(Accepted(), "");
}

// The short range is accepted during exit_boot itself and therefore merges with the free memory
// before it.
TEST_F(Unaccepted, OneShortRangeDoesNotStopTheBoot) {
  firmware.memory = {Memory(EfiConventionalMemory, 0, M), Memory(15, M, M)};
  ASSERT_EQ(exit_boot(&params, 1), EFI_SUCCESS);
  EXPECT_EQ(E820(), "0+2:1 ");
  EXPECT_EQ(Accepted(), "1-2 ");
}

TEST_F(Unaccepted, TableOfAnEarlierStage) {
  // The bytes are version 1, then a unit size whose third byte is 0x20, which is 0x200000 or 2 MB,
  // then a base of 0. The size field follows at offset 16 and the bitmap at 24.
  alignas(8) uint8_t earlier[64] = {1, 0, 0, 0, 0, 0, 0x20};
  fw::install_configuration_table(kUnacceptedMemoryTable, earlier);
  firmware.memory = {Memory(15, 0, 8 * M)};
  reinterpret_cast<efi_unaccepted_memory*>(earlier)->size = 1;
  ASSERT_EQ(exit_boot(&params, 1), EFI_SUCCESS);
  // One bitmap byte covers 16 MB. The 8 MB marked here take its four low bits, in the existing
  // table and not in a new one.
  EXPECT_EQ(earlier[24], 0x0f);
}

TEST_F(Unaccepted, TableOfAnUnknownKindStopsTheBoot) {
  // Just the version is provided, so the table has to be refused before any later field is read.
  uint32_t unknown = 2;
  fw::install_configuration_table(kUnacceptedMemoryTable, &unknown);
  firmware.memory = {Memory(15, 0, 8 * M)};
  EXPECT_EQ(exit_boot(&params, 1), EFI_UNSUPPORTED);
  EXPECT_EQ(firmware.console, "EFI stub: ERROR: Unknown version of unaccepted memory table\n");
}

}  // namespace
}  // namespace boot
