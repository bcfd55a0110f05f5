// The kernel that the image carries when it is given no other. It reports over the first serial port what it was handed,
// one key=value a line, and then ends the emulator through its debug-exit port.
#include "boot/boot_params.h"
#include "boot/kernel/kernel.h"

namespace kernel {
namespace {

constexpr uint16_t kSerialPort = 0x3f8, kDebugExitPort = 0x501;

void put(char c) {
  while (!(in8(kSerialPort + 5) & 0x20)) {
  }
  out8(c, kSerialPort);
}

}  // namespace

void print(const char* text) {
  for (; *text; ++text) put(*text);
}
void print_hex(uint64_t value) {
  int shift = 60;
  while (shift && !(value >> shift)) shift -= 4;
  for (; shift >= 0; shift -= 4) put("0123456789abcdef"[value >> shift & 15]);
}

extern "C" void kernel_main(boot_params* params, uint64_t physical_base, uint64_t virtual_base, uint64_t) {
  line("kernel", "running");
  line("physical_base", physical_base);
  line("virtual_base", virtual_base);
  line("rsi", reinterpret_cast<uint64_t>(params));
  out8(0, kDebugExitPort);
}

}  // namespace kernel
