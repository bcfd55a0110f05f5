/*
 * Checks the identity map and the choice of paging depth on a simulated machine, whose control
 * registers are plain fields and whose ports, CPUID and calls are lambdas. Lookup walks the tables
 * from the simulated CR3, so the tests see what a processor would see, and Fault hands a fault
 * straight to the handler. The trampoline is not run: tests that expect a switch replace
 * machine_.call and look at the low memory it is given. The paging state is global, so the fixture
 * sets it back around each test.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/mman.h>

#include <cstring>
#include <memory>
#include <string>

#include "boot/guest/guest.h"
#include "boot/lib/hw.h"
#include "boot/loader/loader.h"
#include "boot/tests/simulated/machine.h"

namespace boot {
namespace {

// The machine has two paging depths, and its serial port is heard.
class Paging : public testing::Test {
 protected:
  Paging() {
    // Leaf 0 promises leaves up to 0x16, so leaf 7 may be asked. Its ecx bit 16 follows la57_,
    // which a test can still change later, since the lambda reads it on each call.
    machine_.cpuid = [this](uint32_t leaf, uint32_t) {
      return leaf == 0 ? hw::Cpuid{.eax = 0x16} : leaf == 7 ? hw::Cpuid{.ecx = la57_ << 16} : hw::Cpuid{};
    };
    // In a UART's line status 0x20 means ready to send, so output does not wait.
    machine_.in = [](uint16_t) { return 0x20; };
    machine_.out = [this](uint32_t value, uint16_t port, int) {
      if (port == 0x3f8) console_ += char(value);
    };
    install_direct_port_access();
    serial_base_port = 0x3f8;
    five_level_paging = 0;
    top_level_shift = 39;
    params_->hdr.cmd_line_ptr = 0x8000;
    SetCommandLine("quiet");
  }
  // These globals outlive the fixture; Depth sets cbit_mask, which would otherwise end up in the
  // entries of later tests.
  ~Paging() {
    serial_base_port = 0;
    cbit_mask = 0;
  }
  void SetCommandLine(const char* text) { strcpy(reinterpret_cast<char*>(&machine_.low[0x8000]), text); }

  // What the processor would find: the entry that maps the address, 0 when none does.
  uint64_t Lookup(uint64_t address) {
    auto* table = reinterpret_cast<uint64_t*>(machine_.cr3);
    for (int shift = top_level_shift;; shift -= 9) {
      const uint64_t entry = table[address >> shift & 511];
      if (!(entry & 1)) return 0;
      if (shift == 12 || entry & 0x80) return entry;
      table = reinterpret_cast<uint64_t*>(entry & 0xffffffffff000);
    }
  }
  // A page fault as the processor reports it.
  void Fault(uint64_t address, uint64_t error_code) {
    exception_frame frame{.ip = reinterpret_cast<uint64_t>(image_start) + 0x1234};
    machine_.cr2 = address;
    boot_page_fault_handler(&frame, error_code);
  }

  Machine machine_;
  std::unique_ptr<boot_params> params_ = std::make_unique<boot_params>();
  std::string console_;
  uint32_t la57_ = 1;
};

constexpr uint64_t kSomewhere = 0x7654321000;

TEST_F(Paging, MapHoldsWhatIsNeededAndGrowsWithFaults) {
  // A chain of records that the loader did not map is followed only in the new tables.
  struct {
    setup_data header;
    uint8_t data[16];
  } second{{.next = 0, .type = 9, .len = 16}, {}}, first{{.next = 0, .type = 9, .len = 16}, {}};
  first.header.next = reinterpret_cast<uint64_t>(&second);
  params_->hdr.setup_data = reinterpret_cast<uint64_t>(&first);
  alignas(4096) static uint8_t loaders_table[4096];
  // CR3 points outside page_table_area, so no early table is kept and the new top table is the
  // area's first page.
  machine_.cr3 = reinterpret_cast<uint64_t>(loaders_table);
  build_boot_identity_map(params_.get());

  EXPECT_EQ(machine_.cr3, reinterpret_cast<uint64_t>(page_table_area));
  for (const void* needed : {static_cast<const void*>(image_start), static_cast<const void*>(params_.get()),
                             static_cast<const void*>(&second)}) {
    const auto address = reinterpret_cast<uint64_t>(needed);
    EXPECT_EQ(Lookup(address), align_down(address, kLargePage) | 0x1e3);
  }
  EXPECT_EQ(Lookup(kSomewhere), 0u);
  // Error code 2 is a write to a page that is not present, the kind of fault that the map answers
  // by growing.
  Fault(kSomewhere, 2);
  EXPECT_EQ(Lookup(kSomewhere), align_down(kSomewhere, kLargePage) | 0x1e3);

  // Mapping again takes no page: the area has room for 32, so this would otherwise run out.
  for (int i = 0; i < 100; ++i) map_identity_range(kSomewhere, kSomewhere + 1);
  // Every gigabyte takes one, and the end of the area is the end.
  EXPECT_THROW(map_identity_range(0x100000000, 0x100000000 + 40 * kGigabyte), Halted);
  EXPECT_THAT(console_, testing::HasSubstr("Error: kernel_ident_mapping_init() failed"));
}

TEST_F(Paging, EarlyTablesOfTheImageStayInUse) {
  memset(page_table_area, 0, sizeof(page_table_area));
  machine_.cr3 = reinterpret_cast<uint64_t>(page_table_area);
  auto* early = reinterpret_cast<uint64_t*>(page_table_area);
  early[0] = reinterpret_cast<uint64_t>(page_table_area + 0x1000) | 7;
  // As 64-bit words, index 512 begins the second page and 1025 is slot 1 of the third, so this
  // chain maps the 2 MB at 0x200000. Its flags 0x183 differ from the 0x1e3 of new leaves, which
  // shows that the entry was kept and not written anew.
  early[512] = reinterpret_cast<uint64_t>(page_table_area + 0x2000) | 7;
  early[1024 + 1] = 0x200183;
  build_boot_identity_map(params_.get());
  EXPECT_EQ(machine_.cr3, reinterpret_cast<uint64_t>(page_table_area));
  EXPECT_EQ(Lookup(0x234567), 0x200183u);
}

TEST_F(Paging, UnexpectedFaultsAreReported) {
  build_boot_identity_map(params_.get());
  // Bit 0 set means that the page was present, so mapping it cannot help. The report gives the
  // address rounded down to 2 MB: 0x7654321000 becomes 0x7654200000.
  EXPECT_THROW(Fault(kSomewhere, 3), Halted);
  EXPECT_THAT(console_, testing::HasSubstr("Unexpected page-fault:\r\n"
                                           "Error Code: 0000000000000003\r\n"
                                           "CR2: 0x0000007654200000\r\n"
                                           "RIP relative to _head: 0x0000000000001234\r\n"));
  EXPECT_THAT(console_, testing::HasSubstr("Stopping.\r\n\r\n\r\n -- System halted"));
}

TEST_F(Paging, OnePageOfALargeOneChanges) {
  build_boot_identity_map(params_.get());
  // Twice 2 MB, so that one aligned large page lies wholly inside wherever the region starts.
  auto* region = static_cast<uint8_t*>(
      mmap(nullptr, 2 * kLargePage, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
  const uint64_t page = align_up(reinterpret_cast<uint64_t>(region), kLargePage) + 5 * kPage;
  map_identity_range(page, page + 1);
  EXPECT_EQ(mark_page_not_present(page + 8), 0);
  EXPECT_EQ(Lookup(page), 0u);
  // 0x163 is 0x1e3 without the large bit: the neighbours stay mapped, now as 4 KB pages.
  EXPECT_EQ(Lookup(page - kPage), (page - kPage) | 0x163);
  EXPECT_EQ(Lookup(page + kPage), (page + kPage) | 0x163);
  munmap(region, 2 * kLargePage);
}

struct DepthCase {
  const char* name;
  const char* options;
  bool supported, five_now;
  bool switches;
  uint32_t shift;
};

class Depth : public Paging, public testing::WithParamInterface<DepthCase> {};

TEST_P(Depth, IsSwitchedOnlyWhenItHasToBe) {
  la57_ = GetParam().supported;
  SetCommandLine(GetParam().options);
  alignas(4096) static uint64_t top[512], below[512];
  alignas(4096) static uint8_t switch_page[4096];
  cbit_mask = uint64_t{1} << 51;  // entries carry it, addresses do not
  top[0] = reinterpret_cast<uint64_t>(below) | cbit_mask | 0x67;
  below[3] = 0x12345067;
  machine_.cr3 = reinterpret_cast<uint64_t>(top);
  machine_.cr4 = GetParam().five_now ? 0x1020 : 0x20;
  const std::vector<uint8_t> low_before = machine_.low;
  int switches = 0;
  // Looks at the tables at the moment of the call. Going down to four levels, slot 3 shows that
  // below was copied, as slot 3 of top is 0; going up, slot 0 has to lead to the old top.
  machine_.call = [&](uint64_t code, uint64_t table) {
    ++switches;
    const auto* entries = reinterpret_cast<uint64_t*>(&machine_.low[table]);
    EXPECT_EQ(code, table + kPage);
    if (GetParam().five_now) {
      EXPECT_EQ(entries[3], below[3]);
    } else {
      EXPECT_EQ(entries[0], reinterpret_cast<uint64_t>(top) | 0x67);
    }
  };
  choose_paging_levels(params_.get(), switch_page);
  EXPECT_EQ(switches, GetParam().switches);
  EXPECT_EQ(top_level_shift, GetParam().shift);
  // Equal only if both borrowed pages got their old contents back.
  EXPECT_EQ(machine_.low, low_before);
  EXPECT_EQ(machine_.cr3,
            reinterpret_cast<uint64_t>(switches ? switch_page : reinterpret_cast<uint8_t*>(top)));
}

// FiveToFour has the option as its second word. FourStays and NotSupported both end at shift 39,
// one because of the option, the other because of the CPUID bit.
INSTANTIATE_TEST_SUITE_P(All, Depth,
                         testing::Values(DepthCase{"FourToFive", "quiet", true, false, true, 48},
                                         DepthCase{"FiveStays", "quiet", true, true, false, 48},
                                         DepthCase{"FiveToFour", "a no5lvl", true, true, true, 39},
                                         DepthCase{"FourStays", "no5lvl", true, false, false, 39},
                                         DepthCase{"NotSupported", "quiet", false, false, false, 39}),
                         [](const auto& c) { return c.param.name; });

TEST_F(Paging, TrampolineIgnoresWhatLiesBehindTheMemoryMap) {
  params_->e820_table[kE820MaxEntries - 1] = {0, 0x50000, kE820Ram};
  const boot_e820_entry behind{0, 0x30000, kE820Ram};
  std::memcpy(params_->pad7, &behind, sizeof(behind));
  // 255 claims more entries than the table holds. The search starts at the last entry, so an
  // uncapped count could meet the RAM behind the table first and give 0x2e000 instead of 0x50000 -
  // 0x2000.
  params_->e820_entries = 255;
  uint64_t place = 0;
  machine_.call = [&](uint64_t, uint64_t table) { place = table; };
  alignas(4096) static uint8_t switch_page[4096];
  choose_paging_levels(params_.get(), switch_page);
  EXPECT_EQ(place, 0x4e000u);
}

// extended_bios is a segment and memory_kb a count of kilobytes, as the BIOS data area holds them.
struct PlaceCase {
  const char* name;
  uint16_t extended_bios, memory_kb;
  std::vector<boot_e820_entry> map;
  uint32_t efi_signature;
  uint64_t expected;
};

class TrampolinePlace : public Paging, public testing::WithParamInterface<PlaceCase> {};

TEST_P(TrampolinePlace, IsFreeLowMemory) {
  const PlaceCase& c = GetParam();
  hw::at<uint16_t>(0x40e) = c.extended_bios;
  hw::at<uint16_t>(0x413) = c.memory_kb;
  std::copy(c.map.begin(), c.map.end(), params_->e820_table);
  params_->e820_entries = c.map.size();
  params_->efi_info.efi_loader_signature = c.efi_signature;
  uint64_t place = 0;
  machine_.call = [&](uint64_t, uint64_t table) { place = table; };
  alignas(4096) static uint8_t switch_page[4096];
  choose_paging_levels(params_.get(), switch_page);
  EXPECT_EQ(place, c.expected);
}

// Each result is the limit less two pages: 600 KB is 0x96000 and gives 0x94000, segment 0x9000 is
// 0x90000 and gives 0x8e000. InTheLastRamBelow passes over the high and the reserved entry, then
// rounds 0x50800 down to 0x50000. EfiHasNoBiosData ignores its 300 KB, which would give 0x49000.
INSTANTIATE_TEST_SUITE_P(
    All, TrampolinePlace,
    testing::Values(PlaceCase{"NothingKnown", 0, 0, {}, 0, 0x9d000},
                    PlaceCase{"BelowTheEndOfMemory", 0, 600, {}, 0, 0x94000},
                    PlaceCase{"BelowTheExtendedBios", 0x9000, 639, {{0, 0x9fc00, 1}}, 0, 0x8e000},
                    PlaceCase{"InTheLastRamBelow",
                              0x9fc0,
                              639,
                              {{0, 0x50800, 1}, {0x60000, 0x3f000, 2}, {0x100000, 1 << 20, 1}},
                              0,
                              0x4e000},
                    PlaceCase{
                        "NotInARangeTooShort", 0, 639, {{0, 0x50000, 1}, {0x9e000, 0x1c00, 1}}, 0, 0x4e000},
                    PlaceCase{"EfiHasNoBiosData", 0x8000, 300, {{0, 0xa0000, 1}}, kEfiSignature64, 0x9d000}),
    [](const auto& c) { return c.param.name; });

}  // namespace
}  // namespace boot
