/*
 * Allocation always fails here, and freeing does nothing.
 */
#include "boot/lib.h"

namespace boot {

uint64_t stub_heap_base, stub_heap_limit;
uint8_t stub_heap_area[0x10000];

void* heap_alloc(int32_t) { return nullptr; }
void heap_free(void*) {}

}  // namespace boot
