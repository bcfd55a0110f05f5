// Firmware data that the kernel wants and cannot ask for later. None of it stops the boot.
#include "boot/efi.h"
#include "boot/guids.h"
#include "boot/hw.h"

namespace boot {
namespace {

constexpr efi_guid kRng{0x3152bca5, 0xeade, 0x433d, {0x86, 0x2e, 0xc0, 0x1c, 0xdc, 0x29, 0x1f, 0x44}};
constexpr efi_guid kRngRaw{0xe43176d7, 0xb6e8, 0x4827, {0xb7, 0x84, 0x7f, 0xfd, 0xc4, 0xb6, 0x85, 0x61}};
constexpr efi_guid kRandomSeedTable{
    0x1ce1e5bc, 0x7ceb, 0x42f2, {0x81, 0xe5, 0x8a, 0xad, 0xf1, 0x80, 0xf5, 0x7b}};
constexpr efi_guid kGlobalVariable{
    0x8be4df61, 0x93ca, 0x11d2, {0xaa, 0x0d, 0x00, 0xe0, 0x98, 0x03, 0x2b, 0x8c}};
constexpr efi_guid kShimVariable{
    0x605dab50, 0xe046, 0x4300, {0xab, 0xb6, 0x3d, 0xd8, 0x10, 0xdd, 0x8b, 0x23}};
constexpr efi_guid kTcg2FinalEvents{
    0x1e2ed096, 0x30e2, 0x4254, {0xbd, 0x89, 0x86, 0x3b, 0xbe, 0xf8, 0x23, 0x25}};
constexpr efi_guid kCcFinalEvents{
    0xdd4a4648, 0x2de7, 0x4665, {0x96, 0x4d, 0x21, 0xd9, 0xef, 0x5f, 0xb4, 0x46}};
constexpr efi_guid kEventLogTable{
    0xb7799cb0, 0xeca2, 0x4943, {0x96, 0x67, 0x1f, 0xae, 0x07, 0xb7, 0x47, 0xfa}};
constexpr efi_guid kAppleProperties{
    0x91bd12fe, 0xf6c3, 0x44fb, {0xa5, 0xb7, 0x51, 0x22, 0xab, 0x30, 0x3a, 0xe0}};

template <typename T>
T* allocate(efi_memory_type type, uint64_t size) {
  void* memory;
  return fw::allocate_pool(type, size, &memory) ? nullptr : static_cast<T*>(memory);
}

const char16* name16(const char16_t* text) { return reinterpret_cast<const char16*>(text); }

// ---- Random seed
// -----------------------------------------------------------------------------------------------

struct linux_efi_random_seed {
  uint32_t size;
  uint8_t bits[];
};

constexpr uint32_t kProtocolBytes = 32, kMaxEarlierSeed = 512;

bool fill_from_protocol(fw_address rng, uint8_t* bits) {
  efi_status status = fw::get_random(rng, &kRngRaw, kProtocolBytes, bits);
  if (status == EFI_UNSUPPORTED) status = fw::get_random(rng, nullptr, kProtocolBytes, bits);
  return status == EFI_SUCCESS;
}

// A seed that was used must never be used again, so it counts only when it could be deleted.
uint32_t take_from_variable(uint32_t planned, uint8_t* bits) {
  const char16* name = name16(u"RandomSeed");
  uint64_t size = planned;
  if (fw::get_variable(name, kRandomSeedTable, nullptr, &size, bits) == EFI_SUCCESS &&
      fw::set_variable(name, kRandomSeedTable, 0, 0, nullptr) == EFI_SUCCESS)
    return size;
  mem_fill(bits, 0, planned);
  return 0;
}

uint32_t size_of_seed_variable() {
  uint64_t size = 0;
  const efi_status status =
      fw::get_variable(name16(u"RandomSeed"), kRandomSeedTable, nullptr, &size, nullptr);
  return status == EFI_BUFFER_TOO_SMALL ? size : 0;
}

// ---- TPM event log
// --------------------------------------------------------------------------------------------------

enum log_format : uint32_t { kTcg12 = 1, kCryptoAgile = 2 };

struct linux_efi_tpm_eventlog {
  uint32_t size, final_events_preboot_size;
  uint8_t version;
  uint8_t log[];
};

struct PACKED tcg12_event {
  uint32_t pcr, type;
  uint8_t digest[20];
  uint32_t size;
  uint8_t data[];
};
static_assert(sizeof(tcg12_event) == 32);

struct PACKED spec_id_event {
  char signature[16];
  uint32_t platform;
  uint8_t version_minor, version_major, errata, uint_size;
  uint32_t algorithm_count;
  struct PACKED algorithm {
    uint16_t id, digest_size;
  } algorithms[];
};

struct PACKED agile_event {
  uint32_t pcr, type, digest_count;
  uint8_t digests[];
};

const spec_id_event* spec_id_of(const void* first_entry) {
  constexpr uint32_t kNoAction = 3;
  auto* entry = static_cast<const tcg12_event*>(first_entry);
  auto* spec_id = reinterpret_cast<const spec_id_event*>(entry->data);
  static constexpr uint8_t kNoDigest[sizeof(entry->digest)] = {};
  if (entry->pcr || entry->type != kNoAction || mem_equal(entry->digest, kNoDigest, sizeof(kNoDigest)))
    return nullptr;
  return mem_equal(spec_id->signature, "Spec ID Event03", 16) == 0 ? spec_id : nullptr;
}

// 0: not an event that can be understood.
uint32_t efi_tpm_event_size(const void* event_address, const void* first_entry) {
  const spec_id_event* spec_id = spec_id_of(first_entry);
  auto* event = static_cast<const agile_event*>(event_address);
  const uint32_t count = event->digest_count;
  if (!spec_id || !count || spec_id->algorithm_count != count) return 0;

  const uint8_t* at = event->digests;
  for (uint32_t i = 0; i < count; ++i) {
    uint16_t id;
    memcpy(&id, at, sizeof(id));
    uint32_t known = 0;
    while (known < count && spec_id->algorithms[known].id != id) ++known;
    if (known == count) return 0;
    at += sizeof(id) + spec_id->algorithms[known].digest_size;
  }
  uint32_t data_size;
  memcpy(&data_size, at, sizeof(data_size));
  if (!event->type && !data_size) return 0;
  return at + sizeof(data_size) + data_size - reinterpret_cast<const uint8_t*>(event);
}

struct event_log {
  log_format format;
  uint64_t location, last_entry;
  uint64_t final_events;  // a table of what was measured since the log was first asked for, or 0
};

bool find_event_log(event_log* log) {
  fw_address protocol;
  bool truncated;
  *log = {kCryptoAgile, 0, 0, 0};
  const auto get = [&] {
    return fw::get_event_log(protocol, log->format, &log->location, &log->last_entry, &truncated) ==
               EFI_SUCCESS &&
           log->location;
  };
  if (fw::locate_protocol(kTcg2, &protocol) == EFI_SUCCESS) {
    if (get()) {
      log->final_events = efi_get_config_table(kTcg2FinalEvents);
      return true;
    }
    log->format = kTcg12;
    return get();
  }
  if (fw::locate_protocol(kCcMeasurement, &protocol) || !get()) return false;
  log->final_events = efi_get_config_table(kCcFinalEvents);
  return true;
}

uint32_t size_of(const event_log& log) {
  if (!log.last_entry) return 0;
  const void* last = hw::physical(log.last_entry);
  const uint32_t last_size = log.format == kTcg12
                                 ? sizeof(tcg12_event) + static_cast<const tcg12_event*>(last)->size
                                 : efi_tpm_event_size(last, hw::physical(log.location));
  return log.last_entry - log.location + last_size;
}

uint32_t size_of_final_events(const event_log& log) {
  if (!log.final_events) return 0;
  const auto count = int32_t(hw::at<uint64_t>(log.final_events + 8));
  uint32_t total = 0;
  for (int32_t i = 0; i < count; ++i) {
    const uint32_t size =
        efi_tpm_event_size(hw::physical(log.final_events + 16 + total), hw::physical(log.location));
    if (!size) break;
    total += size;
  }
  return total;
}

// ---- PCI option ROMs
// ------------------------------------------------------------------------------------------------------

struct pci_setup_rom {
  setup_data head;
  uint16_t vendor, devid;
  uint32_t reserved;
  uint64_t pcilen, segment, bus, device, function;
  uint8_t romdata[];
};
static_assert(sizeof(pci_setup_rom) == 64);

bool identify(fw_address pci, pci_setup_rom* rom) {
  if (fw::pci_read16(pci, 0, &rom->vendor)) {
    efi_log(EFI_ERROR "Failed to read rom->vendor\n");
    return false;
  }
  if (fw::pci_read16(pci, 2, &rom->devid)) {
    efi_log(EFI_ERROR "Failed to read rom->devid\n");
    return false;
  }
  return fw::pci_location(pci, &rom->segment, &rom->bus, &rom->device, &rom->function) == EFI_SUCCESS;
}

void preserve_rom(boot_params* params, fw_address pci) {
  constexpr uint64_t kMaxRom = 16 << 20;
  const uint64_t size = fw::pci_rom_size(pci);
  const void* image = fw::pci_rom_image(pci);
  if (!image || !size || size > kMaxRom) return;
  auto* rom = allocate<pci_setup_rom>(EfiLoaderData, sizeof(pci_setup_rom) + size);
  if (!rom) {
    efi_log(EFI_ERROR "Failed to allocate memory for 'rom'\n");
    return;
  }
  mem_fill(rom, 0, sizeof(*rom));
  rom->head.type = kSetupPci;
  rom->head.len = sizeof(*rom) - sizeof(setup_data) + size;
  rom->pcilen = size;
  if (!identify(pci, rom)) {
    fw::free_pool(rom);
    return;
  }
  memcpy(rom->romdata, image, size);
  append_setup_data(params, &rom->head);
}

// A boolean variable of one byte.
efi_status read_flag(const char16_t* name, const efi_guid& vendor, uint8_t* value,
                     uint32_t* attributes = nullptr) {
  uint64_t size = 1;
  return fw::get_variable(name16(name), vendor, attributes, &size, value);
}

}  // namespace

void append_setup_data(boot_params* params, setup_data* record) {
  uint64_t last = 0;
  for (uint64_t at = params->hdr.setup_data; at; at = hw::at<setup_data>(at).next) last = at;
  const auto address = reinterpret_cast<uint64_t>(record);
  if (last) {
    hw::at<setup_data>(last).next = address;
  } else {
    params->hdr.setup_data = address;
  }
}

efi_status efi_rng_bytes(uint64_t size, void* buffer) {
  fw_address rng;
  if (const efi_status status = fw::locate_protocol(kRng, &rng)) return status;
  return fw::get_random(rng, nullptr, size, buffer);
}

void efi_collect_rng_seed() {
  fw_address rng = 0;
  fw::locate_protocol(kRng, &rng);
  const uint32_t variable_size = size_of_seed_variable();
  const uint32_t planned = (rng ? kProtocolBytes : 0) + variable_size;
  if (!planned) return;

  auto* earlier = reinterpret_cast<linux_efi_random_seed*>(efi_get_config_table(kRandomSeedTable));
  const uint32_t earlier_size = earlier && earlier->size <= kMaxEarlierSeed ? earlier->size : 0;
  const auto keep_earlier = [&] {
    if (earlier) efi_log(EFI_WARNING "Retaining bootloader-supplied seed only");
  };

  const uint64_t total = sizeof(linux_efi_random_seed) + uint64_t{planned} + earlier_size;
  auto* seed = allocate<linux_efi_random_seed>(EfiACPIReclaimMemory, total);
  if (!seed) {
    efi_log(EFI_WARNING "Failed to allocate memory for RNG seed.\n");
    return keep_earlier();
  }
  uint32_t size = 0;
  if (rng && fill_from_protocol(rng, seed->bits)) size = kProtocolBytes;
  if (variable_size) size += take_from_variable(variable_size, seed->bits + size);

  if (size) {
    if (earlier_size) memcpy(seed->bits + size, earlier->bits, earlier_size);
    seed->size = size + earlier_size;
    if (fw::install_configuration_table(kRandomSeedTable, seed) == EFI_SUCCESS) {
      if (earlier_size) {
        mem_fill(earlier->bits, 0, earlier_size);
        fw::free_pool(earlier);
      }
      return;
    }
  }
  mem_fill(seed, 0, total);
  fw::free_pool(seed);
  efi_log(EFI_WARNING "Failed to obtain seed from EFI_RNG_PROTOCOL or EFI variable\n");
  keep_earlier();
}

secure_boot_state efi_read_secure_boot_state() {
  uint8_t secure_boot = 0, setup_mode = 0, shim_disabled = 0;
  const efi_status status = read_flag(u"SecureBoot", kGlobalVariable, &secure_boot);
  if (status == EFI_NOT_FOUND) return kSecureBootDisabled;
  if (status) {
    efi_log(EFI_ERROR "Could not determine UEFI Secure Boot status.\n");
    return kSecureBootUnknown;
  }
  if (read_flag(u"SetupMode", kGlobalVariable, &setup_mode)) setup_mode = 0;
  if (!secure_boot || setup_mode == 1) return kSecureBootDisabled;

  // The user may switch the shim's checks off. A variable that outlives a reset could have been written by
  // anybody.
  constexpr uint32_t kNonVolatile = 1;
  uint32_t attributes = 0;
  if (read_flag(u"MokSBStateRT", kShimVariable, &shim_disabled, &attributes) == EFI_SUCCESS &&
      !(attributes & kNonVolatile) && shim_disabled == 1)
    return kSecureBootDisabled;
  efi_log(EFI_INFO "UEFI Secure Boot is enabled.\n");
  return kSecureBootEnabled;
}

void efi_copy_tpm_event_log() {
  event_log log;
  if (!find_event_log(&log)) return;
  const uint32_t size = size_of(log);
  const uint64_t total = sizeof(linux_efi_tpm_eventlog) + uint64_t{size};
  auto* table = allocate<linux_efi_tpm_eventlog>(EfiLoaderData, total);
  if (!table) {
    efi_log(EFI_ERROR "Unable to allocate memory for event log\n");
    return;
  }
  mem_fill(table, 0, total);
  table->size = size;
  table->final_events_preboot_size = size_of_final_events(log);
  table->version = log.format;
  memcpy(table->log, hw::physical(log.location), size);
  if (fw::install_configuration_table(kEventLogTable, table)) fw::free_pool(table);
}

void efi_preserve_pci_roms(boot_params* params) {
  uint64_t size = 0;
  if (fw::locate_handles(kPciIo, &size, nullptr) != EFI_BUFFER_TOO_SMALL) return;
  void* handles;
  if (fw::allocate_pool(EfiLoaderData, size, &handles)) {
    efi_log(EFI_ERROR "Failed to allocate memory for 'pci_handle'\n");
    return;
  }
  if (fw::locate_handles(kPciIo, &size, handles)) size = 0;
  for (uint64_t i = 0; i < fw::handle_count(size); ++i) {
    fw_address pci = 0;
    if (fw::handle_protocol(fw::handle_at(handles, i), kPciIo, &pci) == EFI_SUCCESS && pci)
      preserve_rom(params, pci);
  }
  fw::free_pool(handles);
}

void efi_attach_apple_properties(boot_params* params) {
  fw_address properties;
  if (fw::locate_protocol(kAppleProperties, &properties)) return;
  if (fw::apple_properties_version(properties) != 0x10000) {
    efi_log(EFI_ERROR "Unsupported properties proto version\n");
    return;
  }
  uint64_t size = 0;
  fw::apple_properties_get_all(properties, nullptr, &size);
  if (!size) return;
  for (;;) {
    auto* record = allocate<setup_data>(EfiLoaderData, sizeof(setup_data) + size);
    if (!record) {
      efi_log(EFI_ERROR "Failed to allocate memory for 'properties'\n");
      return;
    }
    const efi_status status = fw::apple_properties_get_all(properties, record + 1, &size);
    if (!status) {
      *record = {0, kSetupAppleProperties, uint32_t(size)};
      return append_setup_data(params, record);
    }
    fw::free_pool(record);  // never hand on what the firmware did not write
    if (status != EFI_BUFFER_TOO_SMALL) return;
  }
}

}  // namespace boot
