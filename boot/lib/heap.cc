#include "boot/lib/lib.h"

namespace boot {

uint64_t stub_heap_base, stub_heap_limit;
uint8_t stub_heap_area[0x10000];
int32_t heap_live_count;

namespace {
uint64_t heap_next;  // 0: not used yet
}  // namespace

void* heap_alloc(int32_t size) {
  if (size < 0) return nullptr;
  const uint64_t block = align_up(heap_next ? heap_next : stub_heap_base, 8);
  heap_next = block + size;
  if (stub_heap_limit && heap_next >= stub_heap_limit) return nullptr;
  ++heap_live_count;
  return reinterpret_cast<void*>(block);
}

void heap_free(void*) {
  if (--heap_live_count == 0) heap_next = stub_heap_base;
}

}  // namespace boot
