/*
 * Two functions do nothing and two return false; no memory is touched.
 */
#include "boot/guest.h"

namespace boot {

void detect_tdx_guest() {}
bool tdx_accept_range(uint64_t, uint64_t) { return false; }
void accept_memory_range(uint64_t, uint64_t) {}
bool find_unaccepted_table() { return false; }

}  // namespace boot
