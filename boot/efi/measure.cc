// What decides about the boot and is not part of the signed image goes into the TPM's PCR 9, or into the
// measurement register that a confidential guest has in its place.
#include "boot/efi/efi.h"

namespace boot {
namespace {

constexpr struct {
  uint32_t pcr, event_id, length;
  char data[28];
} tagged_event_table[] = {
    {9, 0x8f3b22ec, 13, "Linux initrd"},
    {9, 0x8f3b22ed, 26, "LOADED_IMAGE::LoadOptions"},
};

struct PACKED measured_event_record {
  uint32_t size;
  uint32_t header_size;
  uint16_t header_version;
  uint32_t pcr;  // or the index of the measurement register
  uint32_t type;
  uint32_t event_id, length;
  char data[];
};
static_assert(sizeof(measured_event_record) == 26);

efi_status measure(fw_address protocol, uint32_t pcr, uint64_t address, uint64_t size, measured_event event) {
  const auto& entry = tagged_event_table[event];
  const uint32_t record_size = sizeof(measured_event_record) + entry.length;
  void* memory;
  efi_status status = fw::allocate_pool(EfiLoaderData, record_size, &memory);
  if (status != EFI_SUCCESS) return status;
  auto* record = static_cast<measured_event_record*>(memory);
  constexpr uint32_t kTaggedEvent = 6, kHeaderSize = 14;
  *record = {.size = record_size,
             .header_size = kHeaderSize,
             .header_version = 1,
             .pcr = pcr,
             .type = kTaggedEvent,
             .event_id = entry.event_id,
             .length = entry.length};
  memcpy(record->data, entry.data, entry.length);
  status = fw::hash_log_extend(protocol, 0, address, size, record);
  fw::free_pool(record);
  return status;
}

}  // namespace

efi_status efi_measure_event(uint64_t address, uint64_t size, measured_event event) {
  uint32_t pcr = tagged_event_table[event].pcr;
  fw_address protocol;
  efi_status status = fw::locate_protocol(kTcg2, &protocol);
  if (status != EFI_SUCCESS) {
    if (fw::locate_protocol(kCcMeasurement, &protocol) != EFI_SUCCESS) return EFI_UNSUPPORTED;
    status = fw::cc_map_pcr(protocol, pcr, &pcr);
  }
  if (status == EFI_SUCCESS) status = measure(protocol, pcr, address, size, event);
  if (status != EFI_SUCCESS)
    efi_log(EFI_WARNING "Failed to measure data for event %d: 0x%lx\n", int(event), status);
  return status;
}

}  // namespace boot
