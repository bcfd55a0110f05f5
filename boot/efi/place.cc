// A random place in memory for the kernel: every aligned slot that could hold it is equally likely.
#include "boot/efi/efi.h"

namespace boot {
namespace {

struct slots {
  uint64_t first = 0, count = 0;
};

slots slots_in(const efi_memory_descriptor& memory, uint64_t size, uint64_t alignment, uint64_t limit) {
  if (memory.type != EfiConventionalMemory) return {};
  if (efi_honours_soft_reserved() && memory.attribute & EFI_MEMORY_SP) return {};
  uint64_t end = memory.physical_start + memory.pages * kPage - 1;
  if (end > limit) end = limit;
  if (end < size) return {};
  const uint64_t start = memory.physical_start ? memory.physical_start : 1;  // 0 is no address to unpack at
  const uint64_t first = align_up(start, alignment);
  const uint64_t last = align_down(end - size + 1, alignment);
  if (first > last) return {};
  return {first, (last - first) / alignment + 1};
}

}  // namespace

efi_status efi_alloc_random_place(uint64_t size, uint64_t alignment, uint64_t* address, uint32_t random,
                                  efi_memory_type type, uint64_t limit) {
  efi_memory_map_record* map;
  efi_status status = efi_fetch_memory_map(&map, false);
  if (status != EFI_SUCCESS) return status;
  if (alignment < kPage) alignment = kPage;
  size = align_up(size, kPage);

  const auto for_each = [&](auto visit) {  // until it returns true
    for (uint64_t at = 0; at + map->desc_size <= map->map_size; at += map->desc_size) {
      const auto& memory = *reinterpret_cast<efi_memory_descriptor*>(map->descriptors + at);
      if (visit(slots_in(memory, size, alignment, limit), bool(memory.attribute & EFI_MEMORY_MORE_RELIABLE)))
        return;
    }
  };
  uint64_t total = 0, reliable_total = 0;
  for_each([&](slots found, bool reliable) {
    total += found.count;
    if (reliable) reliable_total += found.count;
    return false;
  });
  if (reliable_total) total = reliable_total;

  uint64_t target = (total * random) >> 32;
  status = EFI_OUT_OF_RESOURCES;
  for_each([&](slots found, bool reliable) {
    if (reliable_total && !reliable) return false;
    if (target >= found.count) {
      target -= found.count;
      return false;
    }
    uint64_t place = found.first + target * alignment;
    status = fw::allocate_pages(fw::kAtAddress, type, size / kPage, &place);
    if (status == EFI_SUCCESS) *address = place;
    return true;
  });
  fw::free_pool(map);
  return status;
}

}  // namespace boot
