// What the firmware knows and the kernel wants: random bytes, the secure-boot state, the TPM's event log,
// option ROMs and device properties. All of it is optional: a step that fails says so, and the boot goes on.
#include "boot/efi/efi.h"

namespace boot {
namespace {

constexpr efi_guid kRng{0x3152bca5, 0xeade, 0x433d, {0x86, 0x2e, 0xc0, 0x1c, 0xdc, 0x29, 0x1f, 0x44}};
constexpr efi_guid kRawAlgorithm{
    0xe43176d7, 0xb6e8, 0x4827, {0xb7, 0x84, 0x7f, 0xfd, 0xc4, 0xb6, 0x85, 0x61}};
constexpr efi_guid kSeedTable{0x1ce1e5bc, 0x7ceb, 0x42f2, {0x81, 0xe5, 0x8a, 0xad, 0xf1, 0x80, 0xf5, 0x7b}};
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

// ---- Random seed --------------------------------------------------------------------------------

struct linux_efi_random_seed {
  uint32_t size;
  uint8_t bits[];
};
constexpr uint32_t kSeedFromProtocol = 32, kLongestEarlierSeed = 512;
constexpr char16 kSeedVariable[] = u"RandomSeed";

efi_status read_protocol_seed(fw_address rng, uint8_t* to) {
  const efi_status status = fw::get_random(rng, &kRawAlgorithm, kSeedFromProtocol, to);
  return status == EFI_UNSUPPORTED ? fw::get_random(rng, nullptr, kSeedFromProtocol, to) : status;
}

// A seed is good for one boot only: it counts when it could be deleted.
bool take_variable_seed(const uint64_t size, uint8_t* to) {
  uint64_t read = size;  // more, when the variable has grown since it was measured
  if (fw::get_variable(kSeedVariable, kSeedTable, nullptr, &read, to) == EFI_SUCCESS && read == size &&
      fw::set_variable(kSeedVariable, kSeedTable, 0, 0, nullptr) == EFI_SUCCESS)
    return true;
  mem_fill(to, 0, size);
  return false;
}

// ---- TPM event log ------------------------------------------------------------------------------

struct linux_efi_tpm_eventlog {
  uint32_t size, final_events_preboot_size;
  uint8_t version;
  uint8_t log[];
};
constexpr uint32_t kFormat12 = 1, kFormat2 = 2;

struct PACKED first_event {  // in the TCG 1.2 form, also in logs of the newer one
  uint32_t pcr, type;
  uint8_t digest[20];
  uint32_t size;
  uint8_t signature[16];
  uint8_t versions[8];
  uint32_t algorithm_count;
  struct PACKED {
    uint16_t id, size;
  } algorithms[];
};

bool is_spec_id(const first_event& first) {
  constexpr uint32_t kNoAction = 3;
  if (first.pcr || first.type != kNoAction || mem_equal(first.signature, "Spec ID Event03", 16)) return false;
  for (uint8_t byte : first.digest)
    if (byte) return false;
  return true;
}

// Bytes of one event of a crypto-agile log, 0 when it makes no sense. The log's first event says how long
// digests are.
uint64_t efi_tpm_event_size(uint64_t event, uint64_t log) {
  struct PACKED event_head {
    uint32_t pcr, type, digest_count;
  };
  const auto& first = *reinterpret_cast<const first_event*>(log);
  const auto& head = *reinterpret_cast<const event_head*>(event);
  if (!is_spec_id(first) || !first.algorithm_count || first.algorithm_count != head.digest_count) return 0;

  uint64_t at = event + sizeof(head);
  for (uint32_t digest = 0; digest < head.digest_count; ++digest) {
    const uint16_t id = *reinterpret_cast<const uint16_t*>(at);
    uint32_t i = 0;
    while (i < first.algorithm_count && first.algorithms[i].id != id) ++i;
    if (i == first.algorithm_count) return 0;
    at += sizeof(id) + first.algorithms[i].size;
  }
  const uint32_t data_size = *reinterpret_cast<const uint32_t*>(at);
  if (!head.type && !data_size) return 0;
  return at + sizeof(data_size) + data_size - event;
}

struct event_log {
  uint32_t format;
  uint64_t location = 0, last_entry = 0;
  uint64_t final_events = 0;  // a table of events since the log was first asked for; 0: none
};

bool find_event_log(event_log* log) {
  fw_address protocol;
  bool truncated;
  const auto read = [&](uint32_t format) {
    log->format = format;
    log->location = log->last_entry = 0;
    return fw::get_event_log(protocol, format, &log->location, &log->last_entry, &truncated) == EFI_SUCCESS &&
           log->location;
  };
  if (fw::locate_protocol(kTcg2, &protocol) == EFI_SUCCESS) {
    if (!read(kFormat2)) return read(kFormat12);
    log->final_events = efi_get_config_table(kTcg2FinalEvents);
    return true;
  }
  if (fw::locate_protocol(kCcMeasurement, &protocol) != EFI_SUCCESS || !read(kFormat2)) return false;
  log->final_events = efi_get_config_table(kCcFinalEvents);
  return true;
}

uint64_t log_size(const event_log& log) {
  if (!log.last_entry) return 0;
  const uint64_t last_size = log.format == kFormat12
                                 ? 32 + *reinterpret_cast<const uint32_t*>(log.last_entry + 28)
                                 : efi_tpm_event_size(log.last_entry, log.location);
  return log.last_entry - log.location + last_size;
}

uint32_t final_events_size(const event_log& log) {
  if (!log.final_events) return 0;
  constexpr uint64_t kHead = 16;  // version, number of events
  const auto count = int32_t(*reinterpret_cast<const uint64_t*>(log.final_events + 8));
  uint64_t size = 0;
  for (int32_t i = 0; i < count; ++i) {
    const uint64_t event_size = efi_tpm_event_size(log.final_events + kHead + size, log.location);
    if (!event_size) break;
    size += event_size;
  }
  return size;
}

// ---- PCI option ROMs ----------------------------------------------------------------------------

struct pci_setup_rom {
  setup_data header;
  uint16_t vendor, devid;
  uint32_t unused;
  uint64_t pcilen, segment, bus, device, function;
  uint8_t romdata[];
};
static_assert(sizeof(pci_setup_rom) == 64);
constexpr uint64_t kLargestRom = 0x1000000;

// nullptr: there is none, or it cannot be read.
pci_setup_rom* copy_rom(fw_address pci) {
  const void* image = fw::pci_rom_image(pci);
  const uint64_t size = fw::pci_rom_size(pci);
  if (!image || !size || size > kLargestRom) return nullptr;
  void* memory;
  if (fw::allocate_pool(EfiLoaderData, sizeof(pci_setup_rom) + size, &memory) != EFI_SUCCESS) {
    efi_log(EFI_ERROR "Failed to allocate memory for 'rom'\n");
    return nullptr;
  }
  mem_fill(memory, 0, sizeof(pci_setup_rom));
  auto* rom = static_cast<pci_setup_rom*>(memory);
  rom->header = {
      .next = 0, .type = kSetupPci, .len = uint32_t(sizeof(pci_setup_rom) - sizeof(setup_data) + size)};
  rom->pcilen = size;
  constexpr uint32_t kVendorId = 0, kDeviceId = 2;
  if (fw::pci_read16(pci, kVendorId, &rom->vendor) != EFI_SUCCESS) {
    efi_log(EFI_ERROR "Failed to read rom->vendor\n");
  } else if (fw::pci_read16(pci, kDeviceId, &rom->devid) != EFI_SUCCESS) {
    efi_log(EFI_ERROR "Failed to read rom->devid\n");
  } else if (fw::pci_location(pci, &rom->segment, &rom->bus, &rom->device, &rom->function) == EFI_SUCCESS) {
    memcpy(rom->romdata, image, size);
    return rom;
  }
  fw::free_pool(rom);
  return nullptr;
}

bool variable_is_one(const char16* name) {
  uint8_t value = 0;
  uint64_t size = sizeof(value);
  return fw::get_variable(name, kGlobalVariable, nullptr, &size, &value) == EFI_SUCCESS && value == 1;
}

}  // namespace

efi_status efi_rng_bytes(uint64_t size, void* buffer) {
  fw_address rng;
  const efi_status status = fw::locate_protocol(kRng, &rng);
  return status == EFI_SUCCESS ? fw::get_random(rng, nullptr, size, buffer) : status;
}

void efi_collect_rng_seed() {
  fw_address rng = 0;
  uint64_t protocol_size = 0, variable_size = 0;
  if (fw::locate_protocol(kRng, &rng) == EFI_SUCCESS) protocol_size = kSeedFromProtocol;
  if (fw::get_variable(kSeedVariable, kSeedTable, nullptr, &variable_size, nullptr) != EFI_BUFFER_TOO_SMALL)
    variable_size = 0;
  if (!protocol_size && !variable_size) return;

  auto* earlier = reinterpret_cast<linux_efi_random_seed*>(efi_get_config_table(kSeedTable));
  const bool appended = earlier && earlier->size <= kLongestEarlierSeed;
  const uint64_t planned = protocol_size + variable_size + (appended ? earlier->size : 0);

  void* memory;
  if (fw::allocate_pool(EfiACPIReclaimMemory, sizeof(linux_efi_random_seed) + planned, &memory) !=
      EFI_SUCCESS) {
    efi_log(EFI_WARNING "Failed to allocate memory for RNG seed.\n");
  } else {
    auto* seed = static_cast<linux_efi_random_seed*>(memory);
    mem_fill(seed, 0, sizeof(*seed) + planned);
    uint32_t size = 0;
    if (protocol_size && read_protocol_seed(rng, seed->bits) == EFI_SUCCESS) size += protocol_size;
    if (variable_size && take_variable_seed(variable_size, seed->bits + size)) size += variable_size;
    if (size) {
      if (appended) {
        memcpy(seed->bits + size, earlier->bits, earlier->size);
        size += earlier->size;
      }
      seed->size = size;
      if (fw::install_configuration_table(kSeedTable, seed) == EFI_SUCCESS) {
        if (appended) {
          mem_fill(earlier->bits, 0, earlier->size);
          fw::free_pool(earlier);
        }
        return;
      }
    }
    mem_fill(seed, 0, sizeof(*seed) + planned);
    fw::free_pool(seed);
    efi_log(EFI_WARNING "Failed to obtain seed from EFI_RNG_PROTOCOL or EFI variable\n");
  }
  if (earlier) efi_log(EFI_WARNING "Retaining bootloader-supplied seed only");
}

secure_boot_state efi_read_secure_boot_state() {
  uint8_t value = 0;
  uint64_t size = sizeof(value);
  const efi_status status = fw::get_variable(u"SecureBoot", kGlobalVariable, nullptr, &size, &value);
  if (status == EFI_NOT_FOUND) return kSecureBootDisabled;
  if (status != EFI_SUCCESS) {
    efi_log(EFI_ERROR "Could not determine UEFI Secure Boot status.\n");
    return kSecureBootUnknown;
  }
  if (!value || variable_is_one(u"SetupMode")) return kSecureBootDisabled;

  // Whoever controls the machine may have told the loader not to check. Only the loader can set a volatile
  // variable.
  constexpr uint32_t kNonVolatile = 1;
  uint32_t attributes;
  size = sizeof(value);
  if (fw::get_variable(u"MokSBStateRT", kShimVariable, &attributes, &size, &value) == EFI_SUCCESS &&
      !(attributes & kNonVolatile) && value == 1)
    return kSecureBootDisabled;
  efi_log(EFI_INFO "UEFI Secure Boot is enabled.\n");
  return kSecureBootEnabled;
}

void efi_copy_tpm_event_log() {
  event_log log;
  if (!find_event_log(&log)) return;
  const uint64_t size = log_size(log);
  void* memory;
  if (fw::allocate_pool(EfiLoaderData, sizeof(linux_efi_tpm_eventlog) + size, &memory) != EFI_SUCCESS) {
    efi_log(EFI_ERROR "Unable to allocate memory for event log\n");
    return;
  }
  mem_fill(memory, 0, sizeof(linux_efi_tpm_eventlog) + size);
  auto* table = static_cast<linux_efi_tpm_eventlog*>(memory);
  table->size = size;
  table->final_events_preboot_size = final_events_size(log);
  table->version = log.format;
  memcpy(table->log, reinterpret_cast<const void*>(log.location), size);
  if (fw::install_configuration_table(kEventLogTable, table) != EFI_SUCCESS) fw::free_pool(table);
}

void efi_preserve_pci_roms(boot_params* params) {
  uint64_t size = 0;
  efi_status status = fw::locate_handles(kPciIo, &size, nullptr);
  if (status != EFI_BUFFER_TOO_SMALL) return;
  void* handles;
  if (fw::allocate_pool(EfiLoaderData, size, &handles) != EFI_SUCCESS) {
    efi_log(EFI_ERROR "Failed to allocate memory for 'pci_handle'\n");
    return;
  }
  status = fw::locate_handles(kPciIo, &size, handles);
  for (uint64_t i = 0; status == EFI_SUCCESS && i < fw::handle_count(size); ++i) {
    fw_address pci;
    if (fw::handle_protocol(fw::handle_at(handles, i), kPciIo, &pci) != EFI_SUCCESS || !pci) continue;
    if (pci_setup_rom* rom = copy_rom(pci)) append_setup_data(params, &rom->header);
  }
  fw::free_pool(handles);
}

void efi_attach_apple_properties(boot_params* params) {
  fw_address properties;
  if (fw::locate_protocol(kAppleProperties, &properties) != EFI_SUCCESS) return;
  if (fw::apple_properties_version(properties) != 0x10000) {
    efi_log(EFI_ERROR "Unsupported properties proto version\n");
    return;
  }
  uint64_t size = 0;
  fw::apple_properties_get_all(properties, nullptr, &size);
  if (!size) return;

  setup_data* record;
  efi_status status;
  do {
    void* memory;
    if (fw::allocate_pool(EfiLoaderData, sizeof(setup_data) + size, &memory) != EFI_SUCCESS) {
      efi_log(EFI_ERROR "Failed to allocate memory for 'properties'\n");
      return;
    }
    record = static_cast<setup_data*>(memory);
    status = fw::apple_properties_get_all(properties, record + 1, &size);
    if (status != EFI_SUCCESS) fw::free_pool(record);
  } while (status == EFI_BUFFER_TOO_SMALL);
  if (status != EFI_SUCCESS) return;  // what the record holds is not properties
  *record = {.next = 0, .type = kSetupAppleProperties, .len = uint32_t(size)};
  append_setup_data(params, record);
}

void append_setup_data(boot_params* params, setup_data* record) {
  const auto address = reinterpret_cast<uint64_t>(record);
  if (!params->hdr.setup_data) {
    params->hdr.setup_data = address;
    return;
  }
  auto* last = reinterpret_cast<setup_data*>(params->hdr.setup_data);
  while (last->next) last = reinterpret_cast<setup_data*>(last->next);
  last->next = address;
}

}  // namespace boot
