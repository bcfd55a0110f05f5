// The whole way from the firmware's call to the kernel's first instruction.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/mman.h>

#include <cstring>
#include <set>

#include "boot/efi/efi.h"
#include "boot/guest/guest.h"
#include "boot/lib/hw.h"
#include "boot/tests/simulated/firmware.h"
#include "boot/tests/simulated/image.h"
#include "boot/tests/simulated/kernel.h"
#include "boot/tests/simulated/machine.h"

namespace boot {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

constexpr efi_guid kDxeServices{0x05ad34ba, 0x6f02, 0x4214, {0x95, 0x2e, 0x4d, 0xa0, 0x39, 0x8e, 0x2b, 0xb9}};
constexpr efi_guid kMemoryAttribute{
    0xf4560cf6, 0x40ec, 0x4b4a, {0xa1, 0x92, 0xbf, 0x1d, 0x57, 0xd0, 0xb1, 0x89}};
constexpr uint64_t kRoom = 0x4000000, kErrorStatus = EFI_DEVICE_ERROR;

struct MainFlow : testing::Test {
  static MainFlow* current;
  Machine machine;
  Firmware firmware;
  boot_params params{};
  std::string options, serial;
  uint8_t* room;
  std::vector<std::pair<uint64_t, uint64_t>> calls;  // code and argument; the last one enters the kernel

  uint64_t attributes[3] = {0, 0, NativeAddress<&MainFlow::ClearAttributes>()};
  uint64_t dxe[9] = {0x565245535f455844,
                     0,
                     0,
                     0,
                     0,
                     0,
                     0,
                     NativeAddress<&MainFlow::GetSpace>(),
                     NativeAddress<&MainFlow::SetSpace>()};
  std::vector<std::pair<uint64_t, uint64_t>> unprotected;  // address, length
  bool unaccepted_allowed = false;

  MainFlow() {
    current = this;
    firmware.AllowLeaks();
    // 2 MB more than the kernel's slots, to align them.
    room = static_cast<uint8_t*>(mmap(nullptr, kRoom + kLargePage, PROT_READ | PROT_WRITE,
                                      MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0));
    firmware.memory = {{EfiConventionalMemory, 0, Start(), 0, kRoom / kPage, 0}};
    machine.call = [this](uint64_t code, uint64_t argument) { calls.emplace_back(code, argument); };
    machine.out = [this](uint32_t value, uint16_t port, int) {
      if (port == 0x3f8) serial += char(value);
    };
    machine.in = [](uint16_t) { return 0x20; };
    machine.random = std::vector<uint64_t>(100, 0x123456789);
    boot_cpu = {};
    stub_heap_base = 0;
    static const auto payload = TestKernel().Build(), packed = Gzip(payload);
    carry_kernel({reinterpret_cast<const uint8_t*>(packed.data()), packed.size()}, payload.size(), 0x400000,
                 0x202000);
  }
  ~MainFlow() {
    munmap(room, kRoom + kLargePage);
    opt_nokaslr = opt_no5lvl = false;
    stub_console_level = 7;
    serial_base_port = 0;
    stub_heap_base = cbit_mask = sev_status_bits = 0;
    while (heap_live_count > 0) heap_free(nullptr);  // a fatal error leaves the heap in use
    boot_cpu = {};
  }
  uint64_t Start() { return align_up(reinterpret_cast<uint64_t>(room), kLargePage); }
  void RestartFirmware() {
    firmware.~Firmware();
    new (&firmware) Firmware;
    firmware.AllowLeaks();
    firmware.memory = {{EfiConventionalMemory, 0, Start(), 0, kRoom / kPage, 0}};
  }

  // The status that went back to the firmware; none when that cannot happen any more.
  std::optional<efi_status> Run(const char* command_line = "") {
    options = command_line;
    const auto address = reinterpret_cast<uint64_t>(options.c_str());
    params.hdr.cmd_line_ptr = address;
    params.ext_cmd_line_ptr = address >> 32;
    calls.clear();
    try {
      efi_stub_entry(1, stub_system_table, &params);
    } catch (const Quit& quit) {
      return quit.status;
    } catch (const Halted&) {
      return {};
    }
  }
  bool KernelEntered() {
    return firmware.exited && !calls.empty() && calls.back().second == reinterpret_cast<uint64_t>(&params);
  }
  uint64_t KernelPlace() { return calls.back().first - 0x40; }
  uint64_t KernelVirtualBase() {  // from a word that was relocated
    return *reinterpret_cast<uint64_t*>(KernelPlace() + 0x100) - 0x77 - ::boot::kKernelVirtualBase;
  }

  uint64_t ClearAttributes(uint64_t, uint64_t start, uint64_t length, uint64_t what) {
    EXPECT_EQ(what, EFI_MEMORY_XP);
    unprotected.emplace_back(start, length);
    return EFI_SUCCESS;
  }
  // Memory in pieces of 4 MB from the start of the room on, of which every other one is protected.
  uint64_t GetSpace(uint64_t address, fw::gcd_descriptor* space) {
    const uint64_t number = (address - Start()) / 0x400000;
    *space = {Start() + number * 0x400000, 0x400000, 0, number % 2 ? 0 : EFI_MEMORY_XP, 2};
    return EFI_SUCCESS;
  }
  uint64_t SetSpace(uint64_t start, uint64_t length, uint64_t what) {
    EXPECT_EQ(what, EFI_MEMORY_WB);
    unprotected.emplace_back(start, length);
    return kErrorStatus;
  }
  uint64_t GetProperties(uint64_t, char* buffer, uint64_t* size) {
    *size = 1;
    if (!buffer) return EFI_BUFFER_TOO_SMALL;
    *buffer = 'p';
    return EFI_SUCCESS;
  }
  uint64_t AllowUnaccepted(uint64_t) {
    unaccepted_allowed = !firmware.exited;
    return EFI_SUCCESS;
  }
};
MainFlow* MainFlow::current;

TEST_F(MainFlow, EntersTheKernelWithoutInterrupts) {
  machine.flags = 0x202;
  EXPECT_EQ(Run("a=b"), std::nullopt);
  ASSERT_TRUE(KernelEntered());
  EXPECT_EQ(machine.flags & 0x200, 0u);
  EXPECT_TRUE(params.hdr.loadflags & kAddressRandomised);
  EXPECT_EQ(params.secure_boot, kSecureBootDisabled);
  EXPECT_EQ(params.e820_entries, 1);
  EXPECT_EQ(firmware.console, "");
}

TEST_F(MainFlow, SecureBootStateOfALoaderStays) {
  params.secure_boot = kSecureBootEnabled;
  EXPECT_EQ(Run(), std::nullopt);
  EXPECT_EQ(params.secure_boot, kSecureBootEnabled);
}

TEST_F(MainFlow, DevicePropertiesComeFromOneVendorOnly) {
  constexpr efi_guid kProperties{
      0x91bd12fe, 0xf6c3, 0x44fb, {0xa5, 0xb7, 0x51, 0x22, 0xab, 0x30, 0x3a, 0xe0}};
  uint64_t protocol[5] = {0x10000, 0, 0, 0, NativeAddress<&MainFlow::GetProperties>()};
  for (const std::u16string vendor : {u"Apples", u"Apple"}) {
    RestartFirmware();
    firmware.SetVendor(vendor);
    firmware.Publish(kProperties, protocol);
    ASSERT_EQ(Run(), std::nullopt);
    ASSERT_EQ(params.hdr.setup_data != 0, vendor == u"Apple");
  }
  EXPECT_EQ(hw::at<setup_data>(params.hdr.setup_data).type, kSetupAppleProperties);
}

// Otherwise the firmware accepts all memory itself, which takes long.
TEST_F(MainFlow, FirmwareMayLeaveMemoryUnaccepted) {
  constexpr efi_guid kAcceptance{
      0xc5a010fe, 0x38a7, 0x4531, {0x8a, 0x4a, 0x05, 0x00, 0xd2, 0xfd, 0x16, 0x49}};
  uint64_t protocol[1] = {NativeAddress<&MainFlow::AllowUnaccepted>()};
  firmware.Publish(kAcceptance, protocol);
  EXPECT_EQ(Run(), std::nullopt);
  EXPECT_TRUE(unaccepted_allowed);
}

TEST_F(MainFlow, EncryptedGuestIsSetUp) {
  machine.msr[0xc0010131] = 1;
  machine.cpuid = [](uint32_t leaf, uint32_t) -> hw::Cpuid {
    if (leaf == 0x8000001f) return {2, 51, 0, 0};
    return {leaf == 0x80000000 ? 0x8000001f : 0, 0, 0, 0};
  };
  params.cc_blob_address = 7;  // what a loader left there must not reach the kernel
  EXPECT_EQ(Run(), std::nullopt);
  EXPECT_TRUE(KernelEntered());
  EXPECT_EQ(cbit_mask, uint64_t{1} << 51);
  EXPECT_EQ(params.cc_blob_address, 0u);
}

TEST_F(MainFlow, AddressesAreRandomUnlessDeclined) {
  EXPECT_EQ(Run("nokaslr"), std::nullopt);
  EXPECT_EQ(KernelPlace(), Start());
  EXPECT_EQ(KernelVirtualBase(), kKernelDefaultAddress);
  EXPECT_FALSE(params.hdr.loadflags & kAddressRandomised);
  opt_nokaslr = false;

  boot_cpu.probed = true;
  boot_cpu.features[0] = 1 << kFeatureTsc;
  std::set<uint64_t> places, bases, old_places;
  for (const bool old : {false, true}) {
    for (int i = 0; i < 30; ++i) {
      machine.tsc += 0x123456789abcdef;
      RestartFirmware();
      firmware.SetVendor(old ? u"American Megatrends" : u"American Megatrendz", 0x20000);
      ASSERT_EQ(Run(), std::nullopt);
      (old ? old_places : places).insert(KernelPlace());
      bases.insert(KernelVirtualBase());
    }
  }
  EXPECT_GT(places.size(), 8u);
  EXPECT_GT(bases.size(), 20u);
  EXPECT_THAT(old_places, ElementsAre(Start()));
}

TEST_F(MainFlow, FailuresGoBackToTheFirmware) {
  const std::string end = "EFI stub: ERROR: efi_stub_entry() failed!\n";
  firmware.failures = {{"AllocatePool", EFI_OUT_OF_RESOURCES}};
  EXPECT_EQ(Run("x"), EFI_OUT_OF_RESOURCES);
  EXPECT_EQ(firmware.TakeConsole(), "EFI stub: ERROR: Failed to parse options\n" + end);

  firmware.failures = {{"AllocatePages", EFI_NOT_FOUND}};
  EXPECT_EQ(Run(), EFI_NOT_FOUND);
  EXPECT_EQ(firmware.TakeConsole(), "EFI stub: ERROR: Failed to decompress kernel\n" + end);

  firmware.failures = {{"LocateDevicePath", kErrorStatus}};
  EXPECT_EQ(Run(), kErrorStatus);
  EXPECT_EQ(firmware.TakeConsole(), "EFI stub: ERROR: Failed to load initrd: 0x8000000000000007\n" + end);

  firmware.failures = {{"InstallConfigurationTable", kErrorStatus}};
  EXPECT_EQ(Run(), kErrorStatus);
  EXPECT_EQ(firmware.TakeConsole(), "EFI stub: ERROR: exit_boot() failed!\n" + end);

  firmware.failures.clear();
  carry_kernel({reinterpret_cast<const uint8_t*>("no kernel"), 9}, 100, 0x400000, 0x202000);
  EXPECT_EQ(Run(), EFI_LOAD_ERROR);
  EXPECT_THAT(firmware.TakeConsole(), HasSubstr("WARNING: Decompression failed: "));

  machine.msr[0xc0010131] = 7 | 8;
  machine.cpuid = [](uint32_t leaf, uint32_t) -> hw::Cpuid {
    return {leaf == 0x80000000 ? 0x8000001f : leaf == 0x8000001f ? 2u : 0, 0, 0, 0};
  };
  EXPECT_EQ(Run(), EFI_UNSUPPORTED);
  EXPECT_EQ(firmware.TakeConsole(), "EFI stub: ERROR: Unsupported SEV-SNP features detected: 0x8\n");

  *reinterpret_cast<uint64_t*>(stub_system_table) = 1;
  EXPECT_EQ(Run(), EFI_INVALID_PARAMETER);
}

TEST_F(MainFlow, ApplicationBringsItsOwnBootParameters) {
  constexpr efi_guid kLoadedImage{
      0x5b1b31a1, 0x9562, 0x11d2, {0x8e, 0x3f, 0x00, 0xa0, 0xc9, 0x69, 0x72, 0x3b}};
  const auto enter = [&](uint64_t image) -> std::optional<efi_status> {
    try {
      efi_image_entry(image, stub_system_table);
    } catch (const Quit& quit) {
      return quit.status;
    } catch (const Halted&) {
    }
    return {};
  };
  EXPECT_EQ(enter(1), EFI_UNSUPPORTED);
  EXPECT_EQ(firmware.TakeConsole(), "EFI stub: ERROR: Failed to get handle for LOADED_IMAGE_PROTOCOL\n");

  const char16_t text[] = u"nokaslr one";
  uint64_t loaded_image[9] = {0, 0, 0, 0, 0, 0, sizeof(text), reinterpret_cast<uint64_t>(text)};
  const uint64_t image = firmware.Publish(kLoadedImage, loaded_image);
  firmware.failures = {{"AllocatePool", EFI_OUT_OF_RESOURCES}};
  // Without a command line there is no boot, and that is no success.
  EXPECT_EQ(enter(image), EFI_OUT_OF_RESOURCES);
  firmware.failures.clear();

  EXPECT_EQ(enter(image), std::nullopt);
  ASSERT_TRUE(firmware.exited);
  const auto& own = *reinterpret_cast<boot_params*>(calls.back().second);
  EXPECT_EQ(reinterpret_cast<uint64_t>(&own) % kPage, 0u);
  EXPECT_EQ(own.hdr.type_of_loader, 0x21);
  EXPECT_EQ(own.hdr.vid_mode, 0xffff);
  EXPECT_EQ(own.hdr.root_flags, 1);
  EXPECT_STREQ(reinterpret_cast<char*>(command_line_address()), "nokaslr one");
  efi_loaded_image = 0;
}

// Once ExitBootServices was called the firmware can neither print nor be returned to.
TEST_F(MainFlow, LateFailuresUseTheStubsOwnConsole) {
  firmware.exit_results = {kErrorStatus};
  EXPECT_EQ(Run("earlyprintk=serial"), std::nullopt);
  EXPECT_FALSE(KernelEntered());
  EXPECT_THAT(serial, HasSubstr("exit_boot() failed!\r\n\r\n -- System halted"));
  EXPECT_EQ(firmware.console, "");
}

TEST_F(MainFlow, MemoryThatNobodyCanAcceptStopsTheBoot) {
  firmware.memory.push_back({EfiUnacceptedMemoryType, 0, 0x100000, 0, 256, 0});
  EXPECT_EQ(Run("earlyprintk=serial"), std::nullopt);
  EXPECT_TRUE(calls.empty());
  EXPECT_THAT(serial, HasSubstr("Cannot accept memory: unknown platform\r\n\r\n -- System halted"));
}

TEST_F(MainFlow, MapThatOutgrowsItsTableStopsTheBoot) {
  firmware.on_memory_map = [&, calls = 0]() mutable {
    // Placing the kernel asks twice, sizing the table twice; then the map is taken for good.
    if (++calls != 5) return;
    for (uint64_t i = 0; i < 200; ++i)
      firmware.memory.push_back({EfiConventionalMemory, 0, i << 21, 0, 1, 0});
  };
  EXPECT_EQ(Run("earlyprintk=serial"), std::nullopt);
  EXPECT_TRUE(firmware.exited);
  EXPECT_TRUE(calls.empty());
  EXPECT_THAT(serial, HasSubstr("exit_boot() failed!"));
}

TEST_F(MainFlow, KernelMemoryMayBeExecuted) {
  fw::install_configuration_table(kDxeServices, dxe);
  EXPECT_EQ(Run("nokaslr"), std::nullopt);
  EXPECT_EQ(unprotected, (std::vector<std::pair<uint64_t, uint64_t>>{{Start(), 0x400000}}));
  EXPECT_THAT(firmware.console, HasSubstr("WARNING: Unable to unprotect memory range ["));
}

TEST_F(MainFlow, NewerProtectionProtocolComesFirst) {
  dxe[0] = 1;
  fw::install_configuration_table(kDxeServices, dxe);
  firmware.Publish(kMemoryAttribute, attributes);
  EXPECT_EQ(Run("nokaslr"), std::nullopt);
  EXPECT_EQ(unprotected, (std::vector<std::pair<uint64_t, uint64_t>>{{Start(), 0x400000}}));
  EXPECT_EQ(firmware.console, "EFI stub: WARNING: Ignoring DXE services table: invalid signature\n");
}

TEST_F(MainFlow, PagingDepthIsSwitchedOnTheWay) {
  machine.cpuid = [](uint32_t leaf, uint32_t) -> hw::Cpuid {
    return {leaf == 0 ? 7u : 0, 0, leaf == 7 ? 1u << 16 : 0, 0};
  };
  machine.cr3 = 0x5000;
  EXPECT_EQ(Run(), std::nullopt);
  ASSERT_EQ(calls.size(), 2u);
  const uint64_t copy = calls[0].first, root = calls[0].second;
  EXPECT_EQ(firmware.pages.at(copy).size, 2 * kPage);
  EXPECT_EQ(root, copy + kPage);
  EXPECT_EQ(*reinterpret_cast<uint64_t*>(root), 0x5067u);
  EXPECT_EQ(*reinterpret_cast<uint32_t*>(copy + paging_trampoline_fixup), uint32_t(copy));
  EXPECT_EQ(*reinterpret_cast<uint8_t*>(copy + kPage - 1), 0x90);
  EXPECT_EQ(machine.gdt.limit, 0x17);
}

TEST_F(MainFlow, FiveLevelsCanBeDeclined) {
  machine.cpuid = [](uint32_t leaf, uint32_t) -> hw::Cpuid {
    return {leaf == 0 ? 7u : 0, 0, leaf == 7 ? 1u << 16 : 0, 0};
  };
  machine.cr4 |= 1 << 12;
  machine.cr3 = 0x5000;
  cbit_mask = uint64_t{1} << 51;
  const uint64_t below = cbit_mask | 0x6067;
  memcpy(&machine.low[0x5000], &below, 8);
  EXPECT_EQ(Run("no5lvl"), std::nullopt);
  ASSERT_EQ(calls.size(), 2u);
  EXPECT_EQ(calls[0].second, 0x6000u);
}

}  // namespace
}  // namespace boot
