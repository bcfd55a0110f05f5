// The whole way from a boot loader's jump to the kernel's entry, in guests that no emulator here can run.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/mman.h>

#include <cstring>

#include "boot/efi/efi.h"
#include "boot/loader/loader.h"
#include "boot/tests/simulated/image.h"
#include "boot/tests/simulated/kernel.h"
#include "boot/tests/simulated/sev_guest.h"

namespace boot {

extern "C" void boot_vc_entry();

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

constexpr uint64_t kRoom = 8 * kLargePage, kNeeded = 5 * kLargePage;

uint64_t AddressOf(const void* pointer) { return reinterpret_cast<uint64_t>(pointer); }

struct Row {
  const char* name;
  enum { kSnp, kTdx } guest;
  uint8_t sentinel;
};

// The loader was started by EFI firmware, which has not accepted the memory that the kernel goes to.
struct BootProtocol : SevGuest, testing::WithParamInterface<Row> {
  void* room = mmap(nullptr, kRoom + kLargePage, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  const uint64_t output = align_up(AddressOf(room), kLargePage);

  struct {
    uint32_t version, unit_size;
    uint64_t base, size, bitmap;
  } unaccepted{1, kLargePage, output, 1, 0xff};
  struct {
    efi_guid guid;
    void* table;
  } configuration{kUnacceptedMemoryTable, &unaccepted};
  uint64_t system_table[15] = {};

  std::string serial;                    // as it arrives in this kind of guest
  std::vector<uint64_t> accepted;        // large pages, as offsets from `output`
  std::vector<uint64_t> checked_tables;  // through which the encryption bit was tried

  BootProtocol() {
    const std::string payload = TestKernel().Build(), packed = Gzip(payload);
    carry_kernel({reinterpret_cast<const uint8_t*>(packed.data()), packed.size()}, payload.size(), 0x400000,
                 0x202000);
    strcpy(&hw::at<char>(0x20000), "nokaslr earlyprintk=serial");
    params.hdr.cmd_line_ptr = 0x20000;
    system_table[13] = 1;
    system_table[14] = AddressOf(&configuration);
    params.efi_info.efi_loader_signature = kEfiSignature64;
    params.efi_info.efi_systab = AddressOf(system_table);
    params.efi_info.efi_systab_hi = AddressOf(system_table) >> 32;
    params.secure_boot = kSecureBootEnabled;
    params.sentinel = GetParam().sentinel;
    params.ext_ramdisk_size = 0x55;  // not among the fields that every loader fills in
    GetParam().guest == Row::kSnp ? BecomeSnpGuest() : BecomeTdxGuest();
  }
  ~BootProtocol() {
    munmap(room, kRoom + kLargePage);
    unaccepted_memory_table = nullptr;
    serial_base_port = 0;
  }

  void Accept(uint64_t address) {
    EXPECT_EQ(hw::at<uint64_t>(address), 0u) << "written to before it was accepted";
    accepted.push_back(address - output);
  }
  void BecomeSnpGuest() {
    machine.msr[0xc0010131] = 7;
    machine.random = {42};
    machine.out = [this](uint32_t value, uint16_t port, int) {
      if (port == 0x3f8) serial += char(value);
    };
    machine.read_through_tables = [this](uint64_t top_level, uint64_t address) {
      checked_tables.push_back(top_level);
      return hw::at<uint64_t>(address);
    };
    machine.pvalidate = [this](uint64_t address, bool large, bool) {
      if (large) Accept(address);
      return hw::PvalidateResult{};
    };
    serve = [](ghcb* page) {  // a change of page states: all entries are done
      uint16_t header[2];
      memcpy(header, page->shared_buffer, sizeof(header));
      header[0] = header[1] + 1;
      memcpy(page->shared_buffer, header, sizeof(header));
    };
  }
  void BecomeTdxGuest() {
    machine.cpuid = [](uint32_t leaf, uint32_t) {  // "IntelTDX    "
      return leaf == 0x21 ? hw::Cpuid{0, 0x65746e49, 0x20202020, 0x5844546c} : hw::Cpuid{};
    };
    machine.tdcall = [this](uint64_t leaf, hw::TdxRegisters* registers) {
      if (leaf == 6) Accept(align_down(registers->rcx, kPage));
      if (leaf == 0 && registers->r13 && registers->r14 == 0x3f8) serial += char(registers->r15);
      registers->r11 = 0x20;  // what a port reads: the serial one is ready
      return 0;
    };
  }

  // Where the processor would go on a #VC exception; 0: nowhere.
  uint64_t VcHandler() {
    const auto* gate = &hw::at<uint16_t>(machine.idt.base + 29 * 16);
    const bool present = gate[2] >> 15;
    return present ? gate[0] | uint64_t{gate[3]} << 16 | uint64_t{gate[4]} << 32 | uint64_t{gate[5]} << 48
                   : 0;
  }
};

// The calls are those of head.S.
TEST_P(BootProtocol, LeadsToTheKernel) {
  const bool snp = GetParam().guest == Row::kSnp;
  install_early_idt();
  sev_guest_setup(&params);
  install_boot_idt();
  EXPECT_EQ(VcHandler(), snp ? reinterpret_cast<uint64_t>(boot_vc_entry) : 0);

  build_boot_identity_map(&params);
  EXPECT_EQ(checked_tables, snp ? std::vector{machine.cr3} : std::vector<uint64_t>{});
  map_identity_range(AddressOf(&ghcb_page), AddressOf(&ghcb_page + 1));  // the real image contains it

  EXPECT_EQ(boot_unpack_kernel(&params, output), output + 0x40);
  EXPECT_EQ(hw::at<uint32_t>(output + kLargePage), 0xfeedface);
  EXPECT_THAT(serial, HasSubstr("KASLR disabled"));
  EXPECT_EQ(machine.idt.limit, 0);

  EXPECT_EQ(params.efi_info.efi_loader_signature, kEfiSignature64);
  EXPECT_EQ(params.secure_boot, kSecureBootEnabled);
  EXPECT_EQ(params.ext_ramdisk_size, GetParam().sentinel ? 0 : 0x55u);

  EXPECT_THAT(accepted, ElementsAre(0, kLargePage, 2 * kLargePage, 3 * kLargePage, kNeeded - kLargePage));
  EXPECT_EQ(unaccepted.bitmap, 0xe0u);
  if (!snp) return;
  // The kernel takes all memory for private, so the page that was shared with the hypervisor is taken back.
  const std::string frame = std::to_string(AddressOf(&ghcb_page) / kPage);
  EXPECT_THAT(log, ElementsAre("shared " + frame, "private " + frame));
}

INSTANTIATE_TEST_SUITE_P(All, BootProtocol,
                         testing::Values(Row{"SevSnp", Row::kSnp, 0}, Row{"Tdx", Row::kTdx, 0},
                                         Row{"Sentinel", Row::kTdx, 0xff}),
                         [](const auto& row) { return row.param.name; });

}  // namespace
}  // namespace boot
