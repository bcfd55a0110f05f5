#include "boot/efi.h"

namespace boot {
namespace {

struct placement {
  uint64_t size, alignment, limit;

  uint64_t first_slot(const efi_memory_descriptor& memory) const {
    return align_up(memory.physical_start, alignment);
  }
  uint64_t count_slots(const efi_memory_descriptor& memory) const {
    if (memory.type != EfiConventionalMemory) return 0;
    if (memory.attribute & EFI_MEMORY_SP && efi_honours_soft_reserved()) return 0;
    uint64_t last_byte = memory.physical_start + memory.pages * kPage - 1;
    if (last_byte > limit) last_byte = limit;
    if (last_byte < size) return 0;
    const uint64_t first = first_slot(memory), last = align_down(last_byte - size + 1, alignment);
    return first > last ? 0 : (last - first) / alignment + 1;
  }
};

struct memory_map {
  efi_memory_map_record* record;

  uint64_t count() const { return record->map_size / record->desc_size; }
  efi_memory_descriptor& at(uint64_t i) const {
    return *reinterpret_cast<efi_memory_descriptor*>(record->descriptors + i * record->desc_size);
  }
};

// The map is thrown away afterwards, so `virtual_start` can hold a descriptor's number of slots.
efi_status allocate_slot(const memory_map& map, const placement& place, uint32_t random, efi_memory_type type,
                         uint64_t* address) {
  uint64_t total = 0, mirrored = 0;
  for (uint64_t i = 0; i < map.count(); ++i) {
    efi_memory_descriptor& memory = map.at(i);
    memory.virtual_start = place.count_slots(memory);
    total += memory.virtual_start;
    if (memory.attribute & EFI_MEMORY_MORE_RELIABLE) mirrored += memory.virtual_start;
  }
  uint64_t target = (mirrored ? mirrored : total) * random >> 32;
  for (uint64_t i = 0; i < map.count(); ++i) {
    const efi_memory_descriptor& memory = map.at(i);
    if (mirrored && !(memory.attribute & EFI_MEMORY_MORE_RELIABLE)) continue;
    if (target >= memory.virtual_start) {
      target -= memory.virtual_start;
      continue;
    }
    uint64_t chosen = place.first_slot(memory) + target * place.alignment;
    const efi_status status = fw::allocate_pages(fw::kAtAddress, type, place.size / kPage, &chosen);
    if (!status) *address = chosen;
    return status;
  }
  return EFI_OUT_OF_RESOURCES;
}

}  // namespace

efi_status efi_alloc_random_place(uint64_t size, uint64_t alignment, uint64_t* address, uint32_t random,
                                  efi_memory_type type, uint64_t limit) {
  memory_map map;
  efi_status status = efi_fetch_memory_map(&map.record, false);
  if (status) return status;
  const placement place{align_up(size, kPage), alignment < kPage ? kPage : alignment, limit};
  status = allocate_slot(map, place, random, type, address);
  fw::free_pool(map.record);
  return status;
}

}  // namespace boot
