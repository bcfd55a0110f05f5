#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>

#include "boot/efi/efi.h"
#include "boot/tests/simulated/firmware.h"
#include "boot/tests/simulated/machine.h"

namespace boot {
namespace {

using testing::HasSubstr;

constexpr efi_guid kRng{0x3152bca5, 0xeade, 0x433d, {0x86, 0x2e, 0xc0, 0x1c, 0xdc, 0x29, 0x1f, 0x44}};
constexpr efi_guid kSeedTable{0x1ce1e5bc, 0x7ceb, 0x42f2, {0x81, 0xe5, 0x8a, 0xad, 0xf1, 0x80, 0xf5, 0x7b}};
constexpr efi_guid kTcg2FinalEvents{
    0x1e2ed096, 0x30e2, 0x4254, {0xbd, 0x89, 0x86, 0x3b, 0xbe, 0xf8, 0x23, 0x25}};
constexpr efi_guid kEventLogTable{
    0xb7799cb0, 0xeca2, 0x4943, {0x96, 0x67, 0x1f, 0xae, 0x07, 0xb7, 0x47, 0xfa}};
constexpr efi_guid kAppleProperties{
    0x91bd12fe, 0xf6c3, 0x44fb, {0xa5, 0xb7, 0x51, 0x22, 0xab, 0x30, 0x3a, 0xe0}};

template <typename... Values>
std::string Bytes(Values... values) {
  std::string bytes;
  (bytes.append(reinterpret_cast<const char*>(&values), sizeof(values)), ...);
  return bytes;
}

struct FirmwareData : testing::Test {
  static FirmwareData* current;
  Machine machine;
  Firmware firmware;
  boot_params params{};

  uint64_t rng[2] = {0, NativeAddress<&FirmwareData::GetRandom>()};
  bool raw_algorithm = true;
  efi_status random_status = EFI_SUCCESS;

  uint64_t tpm[2] = {0, NativeAddress<&FirmwareData::GetEventLog>()};
  std::string logs[3];     // by format
  int64_t last_entry = 0;  // offset in the log; -1: none

  uint64_t apple[5] = {0x10000, 0, 0, 0, NativeAddress<&FirmwareData::GetAll>()};
  std::vector<std::string> properties = {""};  // what the successive calls find
  efi_status properties_status = EFI_SUCCESS;

  FirmwareData() { current = this; }

  uint64_t GetRandom(uint64_t, const efi_guid* algorithm, uint64_t size, char* buffer) {
    if (algorithm && !raw_algorithm) return EFI_UNSUPPORTED;
    if (random_status) return random_status;
    memset(buffer, algorithm ? 'r' : 'd', size);
    return EFI_SUCCESS;
  }
  uint64_t GetEventLog(uint64_t, uint64_t format, uint64_t* location, uint64_t* last, uint8_t* truncated) {
    if (logs[format].empty()) return EFI_UNSUPPORTED;
    *location = reinterpret_cast<uint64_t>(logs[format].data());
    *last = last_entry < 0 ? 0 : *location + last_entry;
    *truncated = false;
    return EFI_SUCCESS;
  }
  uint64_t GetAll(uint64_t, char* buffer, uint64_t* size) {
    const std::string value = properties.front();
    const uint64_t room = *size;
    *size = value.size();
    if (!buffer || room < value.size()) {
      if (properties.size() > 1) properties.erase(properties.begin());
      return EFI_BUFFER_TOO_SMALL;
    }
    if (!properties_status) value.copy(buffer, value.size());
    return properties_status;
  }

  std::string Seed() {
    auto* table = static_cast<uint8_t*>(firmware.Table(kSeedTable));
    if (!table) return "none";
    uint32_t size;
    memcpy(&size, table, 4);
    return std::string(reinterpret_cast<char*>(table + 4), size);
  }
  std::string EventLog() {
    auto* table = static_cast<char*>(firmware.Table(kEventLogTable));
    if (!table) return "none";
    uint32_t size;
    memcpy(&size, table, 4);
    EXPECT_EQ(firmware.pool.at(reinterpret_cast<uint64_t>(table)).size, 12u + size);
    const std::string text(table, 9 + size);
    EXPECT_EQ(std::string(table + 9 + size, 3), std::string(3, '\0'));
    fw::install_configuration_table(kEventLogTable, nullptr);
    fw::free_pool(table);
    return text;
  }
};
FirmwareData* FirmwareData::current;

// ---- Random seed --------------------------------------------------------------------------------

TEST_F(FirmwareData, SeedFromAllSources) {
  efi_collect_rng_seed();
  EXPECT_EQ(Seed(), "none");
  EXPECT_EQ(firmware.console, "");

  const uint64_t handle = firmware.Publish(kRng, rng);
  firmware.variables[u"RandomSeed"] = {7, std::string(64, 'v')};
  efi_collect_rng_seed();
  EXPECT_EQ(Seed(), std::string(32, 'r') + std::string(64, 'v'));
  EXPECT_TRUE(firmware.variables.empty());

  raw_algorithm = false;  // and the earlier table goes on, behind the new bytes
  efi_collect_rng_seed();
  EXPECT_EQ(Seed(), std::string(32, 'd') + std::string(32, 'r') + std::string(64, 'v'));
  EXPECT_EQ(firmware.pool.size(), 1u);
  EXPECT_EQ(firmware.pool.begin()->second.type, EfiACPIReclaimMemory);

  random_status = EFI_DEVICE_ERROR;
  firmware.variables[u"RandomSeed"] = {7, "seed"};
  firmware.failures = {{"SetVariable", EFI_DEVICE_ERROR}};  // not deleted: not used
  efi_collect_rng_seed();
  EXPECT_EQ(Seed().size(), 128u);
  EXPECT_EQ(firmware.TakeConsole(),
            "EFI stub: WARNING: Failed to obtain seed from EFI_RNG_PROTOCOL or EFI variable\n"
            "EFI stub: WARNING: Retaining bootloader-supplied seed only");
  firmware.failures = {{"AllocatePool", EFI_OUT_OF_RESOURCES}};
  efi_collect_rng_seed();
  EXPECT_THAT(firmware.TakeConsole(), HasSubstr("WARNING: Failed to allocate memory for RNG seed.\n"));

  uint64_t number = 0;
  EXPECT_EQ(efi_rng_bytes(8, &number), EFI_DEVICE_ERROR);
  random_status = EFI_SUCCESS;
  EXPECT_EQ(efi_rng_bytes(8, &number), EFI_SUCCESS);
  EXPECT_EQ(number, 0x6464646464646464u);
  (void)handle;
}

TEST_F(FirmwareData, OverlongEarlierSeedIsLeftAlone) {
  std::string earlier = Bytes(uint32_t{600}) + std::string(600, 'e');
  fw::install_configuration_table(kSeedTable, earlier.data());
  firmware.Publish(kRng, rng);
  efi_collect_rng_seed();
  EXPECT_EQ(Seed(), std::string(32, 'r'));
  EXPECT_EQ(earlier[4], 'e');
}

// ---- Secure boot --------------------------------------------------------------------------------

TEST_F(FirmwareData, SecureBootState) {
  const std::string on("\1"), off("\0", 1);
  using Variables = decltype(firmware.variables);
  const struct {
    Variables variables;
    efi_status failure;
    int state;
  } cases[] = {
      {{}, 0, 2},
      {{{u"SecureBoot", {6, off}}}, 0, 2},
      {{{u"SecureBoot", {6, on}}}, 0, 3},
      {{{u"SecureBoot", {6, on}}, {u"SetupMode", {6, on}}}, 0, 2},
      {{{u"SecureBoot", {6, on}}, {u"SetupMode", {6, off}}, {u"MokSBStateRT", {6, on}}}, 0, 2},
      {{{u"SecureBoot", {6, on}}, {u"SetupMode", {6, off}}, {u"MokSBStateRT", {7, on}}}, 0, 3},
      {{{u"SecureBoot", {6, on}}, {u"SetupMode", {6, off}}, {u"MokSBStateRT", {6, off}}}, 0, 3},
      {{{u"SecureBoot", {6, on}}}, EFI_DEVICE_ERROR, 1},
  };
  for (const auto& c : cases) {
    firmware.variables = c.variables;
    if (c.failure) firmware.failures = {{"GetVariable", c.failure}};
    EXPECT_EQ(efi_read_secure_boot_state(), c.state) << &c - cases;
    EXPECT_EQ(firmware.TakeConsole(), c.state == 3 ? "EFI stub: UEFI Secure Boot is enabled.\n"
                                      : c.state == 1
                                          ? "EFI stub: ERROR: Could not determine UEFI Secure Boot status.\n"
                                          : "");
  }
}

// ---- TPM event log ------------------------------------------------------------------------------

std::string SpecId() {
  const std::string data = std::string("Spec ID Event03\0", 16) + Bytes(uint32_t{0}, uint32_t{0x02000200}) +
                           Bytes(uint32_t{2}, uint16_t{4}, uint16_t{20}, uint16_t{11}, uint16_t{32}) + '\0';
  return Bytes(uint32_t{0}, uint32_t{3}) + std::string(20, '\0') + Bytes(uint32_t(data.size())) + data;
}
std::string AgileEvent(const std::string& data, uint16_t second_algorithm = 11) {
  return Bytes(uint32_t{4}, uint32_t{13}, uint32_t{2}, uint16_t{11}) + std::string(32, 'x') +
         Bytes(second_algorithm) + std::string(second_algorithm == 4 ? 20 : 32, 'y') +
         Bytes(uint32_t(data.size())) + data;
}

TEST_F(FirmwareData, EventLogIsCopiedToItsEnd) {
  efi_copy_tpm_event_log();
  EXPECT_EQ(EventLog(), "none");
  firmware.Publish(kTcg2, tpm);
  efi_copy_tpm_event_log();
  EXPECT_EQ(EventLog(), "none");

  const std::string old_event =
      Bytes(uint32_t{1}, uint32_t{2}) + std::string(20, 'd') + Bytes(uint32_t{3}) + "abc";
  logs[1] = old_event + old_event + "behind the log";
  last_entry = old_event.size();
  efi_copy_tpm_event_log();
  EXPECT_EQ(EventLog(),
            Bytes(uint32_t(2 * old_event.size()), uint32_t{0}, uint8_t{1}) + old_event + old_event);

  const std::string log = SpecId() + AgileEvent("one", 4) + AgileEvent("two");
  logs[2] = log + "behind the log";
  last_entry = log.size() - AgileEvent("two").size();
  const std::string final_events = Bytes(uint64_t{1}, uint64_t{2}) + AgileEvent("three") +
                                   AgileEvent("four", 4) + AgileEvent("not counted");
  fw::install_configuration_table(kTcg2FinalEvents, final_events.data());
  efi_copy_tpm_event_log();
  EXPECT_EQ(EventLog(),
            Bytes(uint32_t(log.size()), uint32_t(AgileEvent("three").size() + AgileEvent("four", 4).size()),
                  uint8_t{2}) +
                log);

  const std::string broken = Bytes(uint64_t{1}, uint64_t{2}) + AgileEvent("x", 99) + AgileEvent("y");
  fw::install_configuration_table(kTcg2FinalEvents, broken.data());
  last_entry = -1;
  efi_copy_tpm_event_log();
  EXPECT_EQ(EventLog(), Bytes(uint32_t{0}, uint32_t{0}, uint8_t{2}));
}

// ---- PCI option ROMs ----------------------------------------------------------------------------

struct RomDevice {
  uint64_t slots[18] = {};
  uint64_t rom_size;
  const void* rom;
  int failing = -1;  // offset that cannot be read; 99: the location
};

struct Roms : FirmwareData {
  static Roms* current;
  Roms() { current = this; }
  uint64_t Read(RomDevice* device, uint64_t, uint64_t offset, uint64_t, uint16_t* value) {
    *value = 0x1000 + offset;
    return device->failing == int(offset) ? EFI_DEVICE_ERROR : EFI_SUCCESS;
  }
  uint64_t Location(RomDevice* device, uint64_t* segment, uint64_t* bus, uint64_t* number,
                    uint64_t* function) {
    *segment = 1;
    *bus = 2;
    *number = 3;
    *function = 4;
    return device->failing == 99 ? EFI_DEVICE_ERROR : EFI_SUCCESS;
  }
};
Roms* Roms::current;

TEST_F(Roms, AppendedToSetupData) {
  firmware.AllowLeaks();
  const std::string large(0x1000001, 'L');
  RomDevice devices[] = {{{}, 5, "first"},
                         {{}, 0, "x"},
                         {{}, 5, nullptr},
                         {{}, 5, "x", 0},
                         {{}, 5, "x", 2},
                         {{}, 5, "x", 99},
                         {{}, 0x1000001, large.data()},
                         {{}, 0x1000000, large.data()}};
  for (RomDevice& device : devices) {
    device.slots[6] = NativeAddress<&Roms::Read>();
    device.slots[14] = NativeAddress<&Roms::Location>();
    firmware.Publish(kPciIo, &device);
  }
  setup_data earlier{};
  params.hdr.setup_data = reinterpret_cast<uint64_t>(&earlier);
  efi_preserve_pci_roms(&params);
  const std::string head = Bytes(uint16_t{0x1000}, uint16_t{0x1002}, uint32_t{0});
  const std::string place = Bytes(uint64_t{1}, uint64_t{2}, uint64_t{3}, uint64_t{4});
  auto* first = reinterpret_cast<setup_data*>(earlier.next);
  ASSERT_EQ(first->type, 3u);
  ASSERT_EQ(first->len, 48u + 5);
  EXPECT_EQ(std::string(reinterpret_cast<char*>(first + 1), first->len),
            head + Bytes(uint64_t{5}) + place + "first");
  auto* second = reinterpret_cast<setup_data*>(first->next);
  EXPECT_EQ(second->len, 48u + 0x1000000);
  EXPECT_EQ(second->next, 0u);
  EXPECT_EQ(firmware.console,
            "EFI stub: ERROR: Failed to read rom->vendor\nEFI stub: ERROR: Failed to read rom->devid\n");
  EXPECT_EQ(firmware.pool.size(), 2u);
}

// ---- Device properties --------------------------------------------------------------------------

TEST_F(FirmwareData, DeviceProperties) {
  const auto attached = [&]() -> std::string {
    params.hdr.setup_data = 0;
    efi_attach_apple_properties(&params);
    auto* record = reinterpret_cast<setup_data*>(params.hdr.setup_data);
    if (!record) return "none";
    EXPECT_EQ(record->type, 5u);
    const std::string blob(reinterpret_cast<char*>(record + 1), record->len);
    fw::free_pool(record);
    return blob;
  };
  EXPECT_EQ(attached(), "none");
  firmware.Publish(kAppleProperties, apple);
  EXPECT_EQ(attached(), "none");
  properties = {"short", "has grown meanwhile"};
  EXPECT_EQ(attached(), "has grown meanwhile");
  properties_status = EFI_DEVICE_ERROR;  // nothing that the firmware did not write goes to the kernel
  EXPECT_EQ(attached(), "none");
  EXPECT_EQ(firmware.console, "");
  apple[0] = 0x10001;
  EXPECT_EQ(attached(), "none");
  EXPECT_EQ(firmware.console, "EFI stub: ERROR: Unsupported properties proto version\n");
}

}  // namespace
}  // namespace boot
