#include "boot/lib.h"

namespace boot {

void read_cpu_features() {}
bool cpu_has_feature(int) { return false; }
void cpuid_query(uint32_t, uint32_t, uint32_t*, uint32_t*, uint32_t*, uint32_t*) {}
bool can_toggle_eflags(uint64_t) { return false; }

}  // namespace boot
