/*
 * Runs the address choice and the ACPI table reader against a simulated machine. The placement
 * tests describe memory in the boot parameters, draw addresses hundreds or thousands of times with
 * a changing time-stamp counter, and compare the set of results with the slots worked out by hand.
 * Other tests feed the random number source directly, or write ACPI tables byte by byte into the
 * machine's low memory. The boot code works on global state, so the fixture sets it up for each
 * test and clears part of it afterwards.
 */
#include "boot/random.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <set>
#include <string>

#include "boot/tests/simulated/machine.h"

namespace boot {
namespace {

constexpr uint64_t M = 1 << 20, G = 1 << 30, kOutput = 16 * M;

// Places the kernel many times over the same memory, so that every slot comes up: the set of results is the
// set of places that the code considers free.
struct Placement : ::testing::Test {
  Machine machine;
  boot_params params{};
  // A fixed seed makes every run draw the same sequence.
  std::mt19937_64 random{1};

  Placement() {
    active_boot_params = &params;
    install_direct_port_access();
    stub_heap_base = reinterpret_cast<uint64_t>(stub_heap_area);
    stub_heap_limit = stub_heap_base + sizeof(stub_heap_area);
    boot_cpu = {};
    boot_cpu.probed = true;
    // With the time-stamp counter as the only source, a result depends on machine.tsc and the
    // parameters alone.
    boot_cpu.features[0] = 1 << kFeatureTsc;
    params.hdr.init_size = 4 * M;
  }
  ~Placement() {
    boot_cpu = {};
    stub_heap_base = stub_heap_limit = 0;
  }
  void command_line(const char* text) {
    strcpy(reinterpret_cast<char*>(&machine.low[0x20000]), text);
    params.hdr.cmd_line_ptr = 0x20000;
  }
  void e820(std::initializer_list<boot_e820_entry> entries) {
    params.e820_entries = entries.size();
    std::copy(entries.begin(), entries.end(), params.e820_table);
  }
  // The number of draws must be well above the number of slots, or some slots never come up and a
  // comparison for equality fails.
  std::set<uint64_t> places(uint64_t needed, int draws = 600) {
    std::set<uint64_t> found;
    for (int i = 0; i < draws; ++i) {
      machine.tsc = random();
      // Starts from the same output address every time. If it is still there afterwards, no place
      // was found, so kOutput in the result stands for "not moved".
      uint64_t output = kOutput, virtual_address = kKernelDefaultAddress;
      pick_kernel_addresses(kOutput + 3 * M, M, &output, needed, &virtual_address);
      found.insert(output);
    }
    return found;
  }
};

// Both ends are included: {32 MB, 36 MB} gives 32, 34 and 36 MB. The second number is the last
// start address, not the end of the memory.
std::set<uint64_t> slots(std::initializer_list<std::pair<uint64_t, uint64_t>> runs) {
  std::set<uint64_t> all;
  for (auto [first, last] : runs)
    for (uint64_t at = first; at <= last; at += 2 * M) all.insert(at);
  return all;
}

TEST_F(Placement, KeepsClearOfEverythingInUse) {
  const std::set<uint64_t> none = {kOutput};
  const struct {
    const char* options;
    std::set<uint64_t> places;
  } cases[] = {
      // 4 MB each; 16 MB to 20 MB hold image and buffer, 22 MB to 31 MB the RAM disk.
      {"", slots({{32 * M, 60 * M}})},
      {"quiet nokaslr", none},
      {"mem=40M", slots({{32 * M, 36 * M}})},
      {"mem=nopentium mem=40M", slots({{32 * M, 36 * M}})},
      {"mem=0 mem=40M", slots({{32 * M, 60 * M}})},
      {"mem hugepages memmap hugepagesz mem=40M", slots({{32 * M, 36 * M}})},
      {"-- mem=40M", slots({{32 * M, 60 * M}})},
      {"memmap=40M", slots({{32 * M, 36 * M}})},
      {"memmap=4M$38M", slots({{32 * M, 34 * M}, {42 * M, 60 * M}})},
      {"memmap=4M@38M", slots({{32 * M, 60 * M}})},
      {"memmap=exactmap,4M$38M", slots({{32 * M, 60 * M}})},
      {"memmap=1M!35M,1M#45M", slots({{36 * M, 40 * M}, {46 * M, 60 * M}})},
      {"memmap=0xffffffffffffffff$48M", slots({{32 * M, 44 * M}})},
      {"memmap=1M$33M,1M$35M,1M$37M,1M$39M", slots({{40 * M, 60 * M}})},
      {"memmap=1M$33M,1M$35M,1M$37M,1M$39M,1M$41M", none},
      {"memmap=1M$33M,1M$35M,1M$37M,1M$39M memmap=1M$41M", none},
      {"memmap=1M$33M memmap=1M$35M memmap=1M$37M memmap=1M$39M memmap=1M$41M", none},
      {"efi_fake_mem=8M@32M:0x40000", slots({{40 * M, 60 * M}})},
      {"efi_fake_mem=8M@32M:0x10000,8M@56M:0x40000", slots({{32 * M, 52 * M}})},
      {"mem=19M", none},
  };
  // Usable memory ends at 64 MB, so the last place for 4 MB is 60 MB. What lies below 640 KB is
  // under the minimum of 16 MB.
  e820({{0, 0x9f000, kE820Ram}, {16 * M, 48 * M, kE820Ram}, {64 * M, G, kE820Reserved}});
  params.hdr.ramdisk_image = 22 * M;
  params.hdr.ramdisk_size = 9 * M;
  for (const auto& c : cases) {
    command_line(c.options);
    EXPECT_EQ(places(4 * M), c.places) << c.options;
    // The flag must be set in every case but nokaslr, even where the kernel does not move.
    EXPECT_EQ(!(params.hdr.loadflags & kAddressRandomised), strstr(c.options, "nokaslr") != nullptr);
    // The flag is never cleared by the code under test, so it would carry over to the next case.
    params.hdr.loadflags = 0;
  }
  params.hdr.cmd_line_ptr = 0;  // no command line at all is not a refusal
  EXPECT_EQ(places(4 * M), slots({{32 * M, 60 * M}}));
}

TEST_F(Placement, WhatLiesBehindTheMemoryMapIsNoMemory) {
  // The last entry the table can hold is valid, and the zeroed ones before it are not RAM. The
  // count of 255 claims more than the table has, so reading on would find the entry behind it and
  // offer places from 64 MB up.
  params.e820_table[kE820MaxEntries - 1] = {32 * M, 4 * M, kE820Ram};
  const boot_e820_entry behind{64 * M, 64 * M, kE820Ram};
  std::memcpy(params.pad7, &behind, sizeof(behind));
  params.e820_entries = 255;
  EXPECT_EQ(places(4 * M), std::set{32 * M});
}

TEST_F(Placement, SetupDataAndWhatItPointsToStay) {
  e820({{32 * M, 16 * M, kE820Ram}});
  struct {
    setup_data head;
    uint32_t type, reserved;
    uint64_t length, address;
  } node{{0, kSetupIndirect, 24}, kSetupE820Ext, 0, M, 38 * M};
  params.hdr.setup_data = reinterpret_cast<uint64_t>(&node);
  // The block at 38 to 39 MB costs only the slot at 38 MB, as a kernel of 2 MB at 36 MB ends right
  // where it begins.
  EXPECT_EQ(places(2 * M), slots({{32 * M, 36 * M}, {40 * M, 46 * M}}));
  // An indirect entry that names another indirect one protects no block, so 38 MB is free again.
  node.type = kSetupIndirect;
  EXPECT_EQ(places(2 * M), slots({{32 * M, 46 * M}}));
}

TEST_F(Placement, RegionOfExactlyTheSizeIsOneSlot) {
  // The second region has 2 MB to spare and so two slots. The third starts one byte too late:
  // rounded up to 98 MB, it has little more than 2 MB left and yields none.
  e820({{32 * M, 4 * M, kE820Ram}, {64 * M, 6 * M, kE820Ram}, {96 * M + 1, 4 * M, kE820Ram}});
  EXPECT_EQ(places(4 * M), slots({{32 * M, 32 * M}, {64 * M, 66 * M}}));
}

TEST_F(Placement, GigabytePagesStayWhole) {
  e820({{G - 6 * M, 3 * G + 10 * M, kE820Ram}});
  command_line("hugepagesz=1G hugepages=2");
  auto expected = slots({{G - 6 * M, G - 2 * M}, {3 * G, 4 * G + 2 * M}});
  // There are 517 slots here, hence the many draws. The default 600 would miss a good part of
  // them, so the next line checks only that each place is allowed.
  EXPECT_EQ(places(2 * M, 12000).size(), expected.size());
  for (uint64_t place : places(2 * M)) EXPECT_TRUE(expected.count(place)) << place / M;
  // More pages are asked for than the three that exist, so all of 1 GB to 4 GB is kept and only
  // the edges remain.
  command_line("hugepagesz=1G hugepages=9");
  EXPECT_EQ(places(2 * M), slots({{G - 6 * M, G - 2 * M}, {4 * G, 4 * G + 2 * M}}));
  // The later 2M makes the count refer to small pages, and the whole region is open again.
  command_line("hugepagesz=1G hugepagesz=2M hugepages=9");
  EXPECT_GT(places(2 * M).size(), 100u);
}

TEST_F(Placement, EfiMap) {
  struct {
    efi_memory_descriptor memory;
    // Makes each descriptor longer than the struct, so the test fails if the code steps by its own
    // size instead of the reported one.
    uint64_t longer;
  } map[] = {
      {{EfiConventionalMemory, 0, 32 * M, 0, 4 * M / kPage, 0}, 1},
      {{EfiUnacceptedMemoryType, 0, 40 * M, 0, 4 * M / kPage, 0}, 1},
      {{EfiLoaderData, 0, 48 * M, 0, 4 * M / kPage, 0}, 1},
      {{EfiConventionalMemory, 0, 56 * M, 0, 4 * M / kPage, 0}, 1},
  };
  const auto address = reinterpret_cast<uint64_t>(map);
  params.efi_info = {kEfiSignature64, 0, sizeof(map[0]),         1, uint32_t(address),
                     sizeof(map),     0, uint32_t(address >> 32)};
  e820({{64 * M, 4 * M, kE820Ram}});  // does not count
  EXPECT_EQ(places(2 * M), slots({{32 * M, 34 * M}, {40 * M, 42 * M}, {56 * M, 58 * M}}));
  // One more reliable region is enough to rule out all the others.
  map[3].memory.attribute = EFI_MEMORY_MORE_RELIABLE;
  EXPECT_EQ(places(2 * M), slots({{56 * M, 58 * M}}));
  // A descriptor size of 0 makes the map unreadable. The e820 entry is still not used instead, and
  // the kernel stays put.
  params.efi_info.efi_memdesc_size = 0;
  EXPECT_EQ(places(2 * M), (std::set{kOutput}));
}

TEST_F(Placement, VirtualAddressesFillTheMappingArea) {
  e820({{32 * M, 64 * M, kE820Ram}});
  std::set<uint64_t> found;
  // About 17 draws for each of the 474 slots, so that each comes up at least once.
  for (int i = 0; i < 8000; ++i) {
    machine.tsc = random();
    uint64_t output = kOutput, virtual_address = 0;
    pick_kernel_addresses(kOutput, M, &output, 0x3e00000, &virtual_address);
    found.insert(virtual_address);
  }
  EXPECT_EQ(found, slots({{kKernelDefaultAddress, kKernelDefaultAddress + 473 * 2 * M}}));
}

TEST_F(Placement, RandomNumbersComeFromWhatTheMachineHas) {
  const auto draw = [&] { return boot_random_u64("test"); };
  machine.tsc = 1;
  const uint64_t first = draw();
  machine.tsc = 2;
  EXPECT_NE(draw(), first);
  // With no features left, the code has to fall back on the timer ports.
  boot_cpu.features[0] = 0;
  int reads = 0;
  uint8_t count = 0;
  machine.in = [&](uint16_t port) -> uint8_t {
    EXPECT_EQ(port, 0x40);
    // Reads come in threes: status, low, high. The first status has the not-loaded bit set, so
    // that round is thrown away; the fourth read is the status of the second round and is 0. That
    // makes six reads.
    return reads++ == 0 ? 0x40 : reads % 3 == 1 ? 0 : count;  // the first read-back finds no count yet
  };
  const uint64_t timer = draw();
  EXPECT_EQ(reads, 6);
  count = 1;
  EXPECT_NE(draw(), timer);
  // With the hardware generator answering, the timer must not be touched, and the one number
  // queued must be used up.
  boot_cpu.features[kFeatureRdrand / 32] = 1u << kFeatureRdrand % 32;
  reads = 0;
  machine.random = {7};
  draw();
  EXPECT_EQ(reads, 0);
  EXPECT_TRUE(machine.random.empty());
}

// ---- ACPI ---------------------------------------------------------------------------------------

void put_checksum(uint8_t* bytes, int count, int position) {
  bytes[position] = 0;
  uint8_t sum = 0;
  for (int i = 0; i < count; ++i) sum += bytes[i];
  bytes[position] = -sum;
}

TEST_F(Placement, RootPointerInTheBios) {
  uint8_t* rsdp = &machine.low[0xf0010];
  memcpy(rsdp, "RSD PTR ", 8);
  // The signature alone is not enough; the checksum is still missing.
  EXPECT_EQ(locate_acpi_rsdp(), 0u);
  put_checksum(rsdp, 20, 8);
  EXPECT_EQ(locate_acpi_rsdp(), 0xf0010u);
  // From revision 2 on, a second checksum covers all 36 bytes. The 1 at offset 33 lies outside the
  // first 20, so the old checksum holds while the long one fails.
  rsdp[15] = 2;
  rsdp[33] = 1;
  put_checksum(rsdp, 20, 8);
  EXPECT_EQ(locate_acpi_rsdp(), 0u);
  put_checksum(rsdp, 36, 32);
  EXPECT_EQ(locate_acpi_rsdp(), 0xf0010u);
  // Sets the segment of the extended BIOS data area to 0x9000, which is address 0x90000. The copy
  // sits in the last 16-byte step of its first kilobyte and must win over the one in the BIOS.
  machine.low[0x40f] = 0x90;
  memcpy(&machine.low[0x903f0], rsdp, 36);
  EXPECT_EQ(locate_acpi_rsdp(), 0x903f0u);
  // An address from the boot parameters comes first and is returned as it stands.
  params.acpi_rsdp_addr = 5;
  EXPECT_EQ(locate_acpi_rsdp(), 5u);
}

TEST_F(Placement, HotPluggableMemoryIsNeverChosen) {
  e820({{32 * M, 32 * M, kE820Ram}});
  // Everything stands in low memory, within reach of the 32-bit table.
  const auto word = [&](uint32_t at, uint64_t value, int size) { memcpy(&machine.low[at], &value, size); };
  params.acpi_rsdp_addr = 0x30000;
  word(0x30000 + 15, 2, 1);
  word(0x30000 + 16, 0x31000, 4);  // the old table: empty
  word(0x31004, 40, 4);
  word(0x30000 + 24, 0x32000, 8);
  // Room for two 8-byte entries behind the 36-byte header. The first stays 0 and must be passed
  // over; the second leads to the SRAT.
  word(0x32004, 36 + 2 * 8, 4);
  word(0x32000 + 44, 0x33000, 8);
  memcpy(&machine.low[0x33000], "SRAT", 4);
  uint32_t end = 0x33000 + 48;
  // Appends a memory record of type 1 and length 40. In the flags, bit 0 means enabled and bit 1
  // hot-pluggable.
  const auto affinity = [&](uint64_t base, uint64_t size, uint32_t flags) {
    word(end, 1 | 40 << 8, 2);
    word(end + 8, base, 8);
    word(end + 16, size, 8);
    word(end + 28, flags, 4);
    end += 40;
  };
  affinity(0, 40 * M, 1);
  word(end, 0 | 16 << 8, 2);  // a processor
  end += 16;
  // The only hot-pluggable range, 40 to 48 MB. 56 to 64 MB has no record at all and is therefore
  // not chosen either.
  affinity(40 * M, 8 * M, 3);
  affinity(48 * M, 8 * M, 1);
  word(0x33004, end - 0x33000, 4);

  const auto fixed = slots({{32 * M, 36 * M}, {48 * M, 52 * M}}), all = slots({{32 * M, 60 * M}});
  EXPECT_EQ(places(4 * M), fixed);
  // Both options keep the code from the new table, and without an SRAT all memory counts as fixed.
  for (const char* ignored : {"acpi=off", "acpi=rsdt"}) {
    command_line(ignored);
    EXPECT_EQ(places(4 * M), all) << ignored;
  }
  params.acpi_rsdp_addr = 0;
  command_line("acpi_rsdp=0x30000");
  EXPECT_EQ(places(4 * M), fixed);
  // A length of 0 would keep a reader on the same record for ever. The whole table is given up,
  // and all places are free again.
  word(0x33000 + 48 + 1, 0, 1);  // a record without a length
  EXPECT_EQ(places(4 * M), all);
}

}  // namespace
}  // namespace boot
