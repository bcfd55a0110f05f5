#include "boot/efi.h"
#include "boot/guids.h"

namespace boot {
namespace {

struct tagged_event {
  uint32_t pcr, id, length;
  char data[26];
};
constexpr tagged_event tagged_event_table[] = {
    {9, 0x8f3b22ec, 13, "Linux initrd"},
    {9, 0x8f3b22ed, 26, "LOADED_IMAGE::LoadOptions"},
};

struct PACKED event_record {
  uint32_t size, header_size;
  uint16_t header_version;
  uint32_t pcr, type;
  uint32_t id, length;
};
static_assert(sizeof(event_record) == 26);

efi_status measure(fw_address protocol, uint32_t pcr, const tagged_event& event, uint64_t address,
                   uint64_t size) {
  constexpr uint32_t kHeaderSize = 14, kEventTag = 6;
  void* memory;
  const uint32_t total = sizeof(event_record) + event.length;
  if (const efi_status status = fw::allocate_pool(EfiLoaderData, total, &memory)) return status;
  auto* record = static_cast<event_record*>(memory);
  *record = {total, kHeaderSize, 1, pcr, kEventTag, event.id, event.length};
  memcpy(record + 1, event.data, event.length);
  const efi_status status = fw::hash_log_extend(protocol, 0, address, size, record);
  fw::free_pool(record);
  return status;
}

}  // namespace

efi_status efi_measure_event(uint64_t address, uint64_t size, measured_event number) {
  const tagged_event& event = tagged_event_table[number];
  uint32_t pcr = event.pcr;
  fw_address protocol;
  efi_status status = EFI_SUCCESS;
  if (fw::locate_protocol(kTcg2, &protocol)) {
    if (fw::locate_protocol(kCcMeasurement, &protocol)) return EFI_UNSUPPORTED;
    status = fw::cc_map_pcr(protocol, event.pcr, &pcr);
  }
  if (!status) status = measure(protocol, pcr, event, address, size);
  if (status) efi_log(EFI_WARNING "Failed to measure data for event %d: 0x%lx\n", int(number), status);
  return status;
}

}  // namespace boot
