/*
 * Writes text to the screen through the BIOS and, once serial_port is set, to that port as well;
 * it also formats text for the console or a buffer. early_console takes the port from the command
 * line, trying "console" only if "earlyprintk" has set none. print and format_text share format,
 * which sends its characters through a sink.
 */
#include <stdarg.h>

#include "boot/setup/setup.h"

namespace setup {
namespace {

__attribute__((section(".bss.first"))) uint16_t serial_port;  // 0: none

constexpr uint32_t kClock = 115200, kDefaultBaud = 9600;
constexpr uint16_t kFirstPort = 0x3f8, kSecondPort = 0x2f8;
constexpr uint8_t kDivisorLatch = 0x80;

void put_serial(char c) {
  // Waits until the transmitter can take a byte, but for at most 65,535 rounds, so that a dead
  // port slows the output and does not hang it.
  for (int wait = 0xffff; wait && !(in8(serial_port + 5) & 0x20); --wait) asm volatile("rep; nop");
  out8(c, serial_port);
}

void init_serial(uint16_t port, uint32_t baud) {
  out8(0x03, port + 3);  // 8 data bits, no parity, 1 stop bit
  // The line control write above also closes the divisor latch, so this reaches the interrupt
  // enable register: put_serial polls and needs no interrupts.
  out8(0, port + 1);
  out8(0, port + 2);
  out8(0x03, port + 4);  // DTR, RTS
  // 9600 baud gives 12. The rate must not be 0, which read_baud and probe_baud see to.
  const uint32_t divisor = kClock / baud;
  const uint8_t control = in8(port + 3);
  // While the latch is open, offsets 0 and 1 are the two bytes of the divisor. It must be closed
  // again before put_serial can send data through offset 0.
  out8(control | kDivisorLatch, port + 3);
  out8(divisor, port);
  out8(divisor >> 8, port + 1);
  out8(control & ~kDivisorLatch, port + 3);
  serial_port = port;
}

uint32_t probe_baud(uint16_t port) {
  const uint8_t control = in8(port + 3);
  out8(control | kDivisorLatch, port + 3);
  const uint8_t low = in8(port);
  const uint32_t divisor = low | in8(port + 1) << 8;
  out8(control, port + 3);
  // A divisor of 12 means 9600 baud; 0 would be a division by zero and gives the default.
  return divisor ? kClock / divisor : kDefaultBaud;
}

uint32_t read_baud(const char* text) {
  // Text without digits parses as 0, so a missing rate ends up as the default.
  const uint32_t baud = parse_number(&text, 0);
  return baud ? baud : kDefaultBaud;
}

// earlyprintk=serial,0x2f8,115200  =serial,ttyS1,115200  =ttyS0
void parse_earlyprintk() {
  char value[32];
  if (find_value("earlyprintk", value, sizeof(value)) <= 0) return;
  const char* at = value;
  uint16_t port = 0;
  if (starts_with(at, "serial")) {
    port = kFirstPort;
    at += 6;
  }
  if (*at == ',') ++at;
  // The position is 7 only behind "serial,", so a port number is accepted there and not at the
  // start of the value.
  if (at == value + 7 && starts_with(at, "0x")) {
    port = parse_number(&at, 16);
    if (!port) port = kFirstPort;
  } else if (starts_with(at, "ttyS")) {
    port = at[4] == '1' ? kSecondPort : kFirstPort;
    // A bare "ttyS" ends here, and the step must not pass its closing zero.
    at += at[4] ? 5 : 4;
  }
  if (*at == ',') ++at;
  if (port) init_serial(port, read_baud(at));
}

// console=uart8250,io,0x3f8,115200n8
void parse_console() {
  char value[64];
  if (find_value("console", value, sizeof(value)) <= 0) return;
  const char* at = value;
  if (starts_with(at, "uart8250,io,")) {
    at += 12;
  } else if (starts_with(at, "uart,io,")) {
    at += 8;
  } else {
    return;
  }
  const uint16_t port = parse_number(&at, 0);
  // "115200n8" gives 115200, as parsing stops at the 'n'. Without a comma the port keeps its
  // present rate, which is read before init_serial programs the port again.
  if (port) init_serial(port, *at == ',' ? read_baud(at + 1) : probe_baud(port));
}

// Where formatted text goes. Nothing is collected on the way to the console: the stack has no room for a
// line.
struct sink {
  char* buffer;  // nullptr: the console

  void put(char c) {
    if (buffer) {
      *buffer++ = c;
    } else {
      put_char(c);
    }
  }
};

// Writes the digits in front of `end` and returns the first.
char* digits_before(char* end, uint32_t number, unsigned base, char ten) {
  // The body runs before the test, so 0 still gives one digit. The last digit comes first: 305 in
  // base 16 is stored as 1, 3, 1 from the end backwards.
  do {
    const uint32_t digit = number % base;
    *--end = digit < 10 ? '0' + digit : ten + digit - 10;
  } while (number /= base);
  return end;
}

struct field {
  bool left = false;
  char fill = ' ';
  int width = 0;
};

// Reads the flags and the width behind a '%'.
field read_field(const char*& text) {
  field found;
  // Leading zeros are taken as a flag, so "03" means width 3 filled with '0'. Afterwards text is
  // at the conversion letter.
  for (; *text == '-' || *text == '0'; ++text) {
    if (*text == '-') found.left = true;
    if (*text == '0') found.fill = '0';
  }
  for (; *text >= '0' && *text <= '9'; ++text) found.width = found.width * 10 + *text - '0';
  return found;
}

void put_field(sink& to, const field& shape, const char* text) {
  // Text longer than the width makes this negative: nothing is filled in, and nothing is cut off.
  int missing = shape.width;
  for (const char* c = text; *c; ++c) --missing;
  for (; !shape.left && missing > 0; --missing) to.put(shape.fill);
  while (*text) to.put(*text++);
  for (; missing > 0; --missing) to.put(' ');
}

void format(sink& to, const char* text, va_list arguments) {
  for (; *text; ++text) {
    if (*text != '%') {
      to.put(*text);
      continue;
    }
    const field shape = read_field(++text);
    char room[sizeof("-2147483648")];
    char* value = room + sizeof(room) - 1;  // filled from the end
    *value = 0;
    switch (*text) {
      case 'c':
        *--value = va_arg(arguments, int);
        break;
      case 's':
        value = va_arg(arguments, char*);
        break;
      case 'd': {
        const int number = va_arg(arguments, int);
        // Negating as unsigned also works for -2147483648, whose positive counterpart does not fit
        // an int.
        value = digits_before(value, number < 0 ? -uint32_t(number) : number, 10, 'a');
        if (number < 0) *--value = '-';
        break;
      }
      case 'x':
      case 'X':
        value = digits_before(value, va_arg(arguments, uint32_t), 16, *text == 'x' ? 'a' : 'A');
        break;
      // Other letters stand for themselves, which makes "%%" print one '%'.
      default:
        *--value = *text;
    }
    put_field(to, shape, value);
  }
}

}  // namespace

void put_char(char c) {
  if (c == '\n') put_char('\r');
  bios(0x10, 0x0e00 | uint8_t(c), 0x0007);
  if (serial_port) put_serial(c);
}

void print_text(const char* text) {
  while (*text) put_char(*text++);
}

void print(const char* text, ...) {
  sink console{nullptr};
  va_list arguments;
  va_start(arguments, text);
  format(console, text, arguments);
  va_end(arguments);
}

void format_text(char* buffer, const char* text, ...) {
  sink to{buffer};
  va_list arguments;
  va_start(arguments, text);
  format(to, text, arguments);
  va_end(arguments);
  // Each put has moved the sink's pointer, so this zero lands right behind the text. The caller's
  // buffer needs room for both.
  to.put(0);
}

void early_console() {
  parse_earlyprintk();
  if (!serial_port) parse_console();
}

}  // namespace setup
