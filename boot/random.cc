#include "boot/random.h"

namespace boot {

void pick_kernel_addresses(uint64_t, uint64_t, uint64_t*, uint64_t, uint64_t*) {}
uint64_t boot_random_u64(const char*) { return 0; }

}  // namespace boot
