// The kernel that the image carries, for tests that unpack and place one.
#pragma once

#include <cstdint>
#include <span>

namespace boot {

void carry_kernel(std::span<const uint8_t> packed, uint32_t unpacked_size, uint32_t memory_span,
                  uint32_t relocation_span);

}  // namespace boot
