// What the linker and mkpayload supply in the real image, and the assembly that an ordinary program cannot
// run. It does not include boot.h: there all of this is constant.
#include "boot/tests/simulated/image.h"

#include <cstring>

namespace boot {
extern "C" {
uint8_t packed_kernel[80 << 20];
uint32_t packed_kernel_size, unpacked_kernel_size, kernel_memory_span, kernel_relocation_span;
alignas(4096) uint8_t page_table_area[0x20000];
alignas(4096) uint8_t image_start[4096], zero_area_start[4096], zero_area_end[4096], image_end[4096];
char build_banner[] = "1.0 (tests)";
uint32_t build_banner_size = sizeof(build_banner);
uint8_t paging_mode_trampoline[256];
uint8_t paging_trampoline_size = 0x66;
uint16_t paging_trampoline_fixup = 0x60;
void page_fault_entry() {}
void nmi_entry() {}
void early_vc_entry() {}
void boot_vc_entry() {}
}

void carry_kernel(std::span<const uint8_t> packed, uint32_t unpacked_size, uint32_t memory_span,
                  uint32_t relocation_span) {
  memcpy(packed_kernel, packed.data(), packed.size());
  packed_kernel_size = packed.size();
  unpacked_kernel_size = unpacked_size;
  kernel_memory_span = memory_span;
  kernel_relocation_span = relocation_span;
}

}  // namespace boot
