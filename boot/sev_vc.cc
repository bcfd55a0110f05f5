/*
 * Both handlers are empty and return without reading the frame.
 */
#include "boot/guest.h"

namespace boot {

void early_vc_handler(exception_frame*, uint64_t) {}
void boot_vc_handler(exception_frame*, uint64_t) {}

}  // namespace boot
