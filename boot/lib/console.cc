// Output while there is neither firmware nor kernel: a UART, when the command line names one, and the text
// screen that the BIOS left.
#include "boot/lib/hw.h"
#include "boot/lib/lib.h"

namespace boot {

// Port access in this file goes through these pointers, so they must be filled in before the first
// output or serial set-up.
port_access_table port_access_ops;
// 0 means that there is no serial port, and console_write_str then skips that half.
INITIALISED uint32_t serial_base_port = 0;
// While either is 0 nothing is written to the screen.
INITIALISED uint32_t screen_lines = 0, screen_cols = 0;
uint64_t vga_memory;
uint16_t vga_port;

void install_direct_port_access() {
  port_access_ops.in_byte = hw::in8;
  port_access_ops.out_byte = hw::out8;
  port_access_ops.out_word = hw::out16;
}

namespace {

enum uart_register : uint16_t {  // relative to the base port
  kData = 0,
  kDivisorLow = 0,  // this and the next while the divisor latch is on
  kDivisorHigh = 1,
  kInterruptEnable = 1,
  kFifoControl = 2,
  kLineControl = 3,
  kModemControl = 4,
  kLineStatus = 5,
};
constexpr uint8_t kEightBitsNoParity = 0x03, kDivisorLatch = 0x80, kReadyToSend = 0x03,
                  kTransmitterEmpty = 0x20;
constexpr uint32_t kUartClock = 115200, kDefaultBaud = 9600, kFirstPort = 0x3f8, kSecondPort = 0x2f8;

// Also keeps a rate of 0 from reaching the division in serial_port_init.
uint32_t or_default_baud(uint32_t baud) { return baud ? baud : kDefaultBaud; }

uint8_t in(uint32_t port) { return port_access_ops.in_byte(uint16_t(port)); }
void out(uint8_t value, uint32_t port) { port_access_ops.out_byte(value, uint16_t(port)); }

// Reads the rate that the port is already set to: a divisor of 12 means 115200 / 12 = 9600. The
// divisor shows at offsets 0 and 1 only while the latch bit is on, so the old control value is put
// back afterwards.
uint32_t probe_baud(uint32_t port) {
  const uint8_t control = in(port + kLineControl);
  out(control | kDivisorLatch, port + kLineControl);
  const uint32_t low = in(port + kDivisorLow), divisor = low | in(port + kDivisorHigh) << 8;
  out(control, port + kLineControl);
  return divisor ? kUartClock / divisor : kDefaultBaud;
}

// Moves *text past the prefix on a match and leaves it alone otherwise, so that callers can try
// one form after another.
bool skip_text(char** text, const char* prefix) {
  const size_t length = str_length(prefix);
  if (str_compare_n(*text, prefix, length) != 0) return false;
  *text += length;
  return true;
}

// serial[,0xPORT|,ttySn][,BAUD] or ttySn[,BAUD]; anything else names no port.
void parse_earlyprintk(char* text) {
  uint32_t port = 0;
  if (skip_text(&text, "serial")) port = kFirstPort;
  // The comma is skipped in either case, but an explicit 0x address is accepted only after
  // "serial".
  const bool may_name_port = skip_text(&text, ",") && port;
  if (may_name_port && str_compare_n(text, "0x", 2) == 0) {
    char* end;
    // An address of 0 is ignored and the port chosen before stays.
    if (const uint32_t given = parse_u64(text, &end, 16)) {
      port = given;
      text = end;
    }
  } else if (skip_text(&text, "ttyS")) {
    // '1' selects the second port and everything else the first. The check on the next line keeps
    // the pointer from passing the end of the text.
    port = *text == '1' ? kSecondPort : kFirstPort;
    if (*text) ++text;
  }
  skip_text(&text, ",");
  const uint32_t baud = or_default_baud(parse_u64(text, nullptr, 0));
  if (port) serial_port_init(port, baud);
}

// Without a rate the port keeps the one it has: "uart,io,0x3f8" probes it, "uart,io,0x3f8,115200"
// sets it.
void parse_console(char* text) {
  if (!skip_text(&text, "uart8250,io,") && !skip_text(&text, "uart,io,")) return;
  const uint32_t port = parse_u64(text, &text, 0);
  if (!port) return;
  serial_port_init(port,
                   skip_text(&text, ",") ? or_default_baud(parse_u64(text, nullptr, 0)) : probe_baud(port));
}

// Works on a copy of the cursor, which console_write_str loads before the text and stores after
// it.
struct text_screen {
  uint32_t x, y;

  uint64_t cell(uint32_t column, uint32_t line) {
    return vga_memory + 2 * (column + uint64_t{screen_cols} * line);
  }

  void scroll() {
    // Source and target overlap, hence a move. On 80 by 25 it shifts 24 * 80 * 2 = 3840 bytes.
    mem_move(hw::physical(vga_memory), hw::physical(cell(0, 1)), (screen_lines - 1) * screen_cols * 2);
    for (uint32_t column = 0; column < screen_cols; ++column)
      hw::at<volatile char>(cell(column, screen_lines - 1)) = ' ';
  }
  void next_line() {
    x = 0;
    if (y + 1 < screen_lines) {
      ++y;
    } else {
      scroll();
    }
  }
  // Wraps as soon as the last column is filled, which keeps x below screen_cols. A newline right
  // after a full line therefore leaves an empty one.
  void put(char c) {
    if (c == '\n') return next_line();
    hw::at<volatile char>(cell(x, y)) = c;
    if (++x >= screen_cols) next_line();
  }
  void move_cursor() {
    const uint32_t position = x + screen_cols * y;
    // Registers 14 and 15 of the display controller hold the high and low byte of the cursor
    // position, selected through the index port and written through the one after it. Position 165
    // is sent as 0 and 0xa5.
    out(14, vga_port);
    out(position >> 8, vga_port + 1);
    out(15, vga_port);
    out(position, vga_port + 1);
  }
};

}  // namespace

// The rate must not be 0; callers replace that with the default.
void serial_port_init(uint32_t port, uint32_t baud) {
  out(kEightBitsNoParity, port + kLineControl);
  out(0, port + kInterruptEnable);
  out(0, port + kFifoControl);
  out(kReadyToSend, port + kModemControl);

  // The divisor for 9600 is 115200 / 9600 = 12.
  const uint32_t divisor = kUartClock / baud;
  const uint8_t control = in(port + kLineControl);
  out(control | kDivisorLatch, port + kLineControl);
  out(divisor, port + kDivisorLow);
  out(divisor >> 8, port + kDivisorHigh);
  // With the latch off again, offset 0 takes data instead of the divisor.
  out(control & ~kDivisorLatch, port + kLineControl);
  // From here on console_write_str sends to this port.
  serial_base_port = port;
}

void parse_early_serial_options() {
  char value[64];
  if (find_option_value("earlyprintk", value, 32) > 0) parse_earlyprintk(value);
  // "console" counts only if "earlyprintk" has set up no port. An absent option gives -1 and an
  // empty one 0, and both are passed over.
  if (!serial_base_port && find_option_value("console", value, sizeof(value)) > 0) parse_console(value);
}

void serial_write_char(char c) {
  // The wait is bounded: after 0xffff reads the character is sent regardless, so a port that does
  // not answer cannot stop the boot.
  for (int reads = 0; reads < 0xffff && !(in(serial_base_port + kLineStatus) & kTransmitterEmpty); ++reads)
    hw::pause();
  out(c, serial_base_port + kData);
}

void console_write_str(const char* text) {
  if (serial_base_port) {
    for (const char* c = text; *c; ++c) {
      // A terminal needs the carriage return to go back to the first column.
      if (*c == '\n') serial_write_char('\r');
      serial_write_char(*c);
    }
  }
  if (!screen_lines || !screen_cols) return;
  screen_info& cursor = active_boot_params->screen_info;
  text_screen screen{cursor.orig_x, cursor.orig_y};
  while (*text) screen.put(*text++);
  // Stored in the boot parameters, so the next call goes on where this text ended.
  cursor.orig_x = screen.x;
  cursor.orig_y = screen.y;
  screen.move_cursor();
}

void console_write_hex(uint64_t value) {
  // 16 digits and the final 0.
  char digits[17];
  efi_snprintf(digits, sizeof(digits), "%016lx", value);
  console_write_str(digits);
}

void boot_warn(const char* text) {
  console_write_str("\n\n");
  console_write_str(text);
  console_write_str("\n\n");
}

void boot_fatal(const char* text) {
  boot_warn(text);
  console_write_str(" -- System halted");
  // An interrupt can end a halt, hence the loop.
  for (;;) hw::halt();
}

void overflow_abort() { boot_fatal("detected buffer overflow"); }

void fatal_formatted(const char* format, ...) {
  char text[1024];
  va_list arguments;
  va_start(arguments, format);
  efi_vsnprintf(text, sizeof(text), format, arguments);
  va_end(arguments);
  // Measures what was stored, because the count that efi_vsnprintf returns may exceed the buffer.
  // One final newline is dropped, as boot_warn adds its own.
  const size_t length = str_length(text);
  if (length && text[length - 1] == '\n') text[length - 1] = 0;
  boot_fatal(text);
}

}  // namespace boot
