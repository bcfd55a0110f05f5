#include "boot/lib.h"

namespace boot {

port_access_table port_access_ops;
INITIALISED uint32_t serial_base_port = 0;
INITIALISED uint32_t screen_lines = 0, screen_cols = 0;
uint64_t vga_memory;
uint16_t vga_port;

void install_direct_port_access() {}
void serial_port_init(uint32_t, uint32_t) {}
void parse_early_serial_options() {}
void serial_write_char(char) {}
void console_write_str(const char*) {}
void console_write_hex(uint64_t) {}
void boot_warn(const char*) {}
void boot_fatal(const char*) { for (;;) {} }
void overflow_abort() { boot_fatal("detected buffer overflow"); }
void fatal_formatted(const char* format, ...) { boot_fatal(format); }

}  // namespace boot
