#include <stdarg.h>

#include "boot/setup/setup.h"

namespace setup {
namespace {

__attribute__((section(".bss.first"))) uint16_t serial_port;  // 0: none

constexpr uint32_t kClock = 115200, kDefaultBaud = 9600;
constexpr uint16_t kFirstPort = 0x3f8, kSecondPort = 0x2f8;
constexpr uint8_t kDivisorLatch = 0x80;

void put_serial(char c) {
  for (int wait = 0xffff; wait && !(in8(serial_port + 5) & 0x20); --wait) asm volatile("rep; nop");
  out8(c, serial_port);
}

void init_serial(uint16_t port, uint32_t baud) {
  out8(0x03, port + 3);  // 8 data bits, no parity, 1 stop bit
  out8(0, port + 1);
  out8(0, port + 2);
  out8(0x03, port + 4);  // DTR, RTS
  const uint32_t divisor = kClock / baud;
  const uint8_t control = in8(port + 3);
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
  return divisor ? kClock / divisor : kDefaultBaud;
}

uint32_t read_baud(const char* text) {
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
  if (at == value + 7 && starts_with(at, "0x")) {
    port = parse_number(&at, 16);
    if (!port) port = kFirstPort;
  } else if (starts_with(at, "ttyS")) {
    port = at[4] == '1' ? kSecondPort : kFirstPort;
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
  if (port) init_serial(port, *at == ',' ? read_baud(at + 1) : probe_baud(port));
}

char* put_number(char* to, uint32_t number, unsigned base, char ten) {
  char digits[10];
  int count = 0;
  do {
    const uint32_t digit = number % base;
    digits[count++] = digit < 10 ? '0' + digit : ten + digit - 10;
  } while (number /= base);
  while (count) *to++ = digits[--count];
  return to;
}

void format(char* to, const char* text, va_list arguments) {
  for (; *text; ++text) {
    if (*text != '%') {
      *to++ = *text;
      continue;
    }
    bool left = false;
    char fill = ' ';
    for (;;) {
      ++text;
      if (*text == '-')
        left = true;
      else if (*text == '0')
        fill = '0';
      else
        break;
    }
    int width = 0;
    for (; *text >= '0' && *text <= '9'; ++text) width = width * 10 + *text - '0';

    char* const start = to;
    switch (*text) {
      case 'c':
        *to++ = va_arg(arguments, int);
        break;
      case 's':
        for (const char* s = va_arg(arguments, const char*); *s;) *to++ = *s++;
        break;
      case 'd': {
        int number = va_arg(arguments, int);
        if (number < 0) {
          *to++ = '-';
          number = -number;
        }
        to = put_number(to, number, 10, 'a');
        break;
      }
      case 'x':
        to = put_number(to, va_arg(arguments, uint32_t), 16, 'a');
        break;
      case 'X':
        to = put_number(to, va_arg(arguments, uint32_t), 16, 'A');
        break;
      default:
        *to++ = *text;
    }
    const int missing = width - (to - start);
    if (missing <= 0) continue;
    if (!left)
      for (char* c = to; c-- > start;) c[missing] = *c;
    for (int i = 0; i < missing; ++i) (left ? to : start)[i] = left ? ' ' : fill;
    to += missing;
  }
  *to = 0;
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
  char buffer[1024];
  va_list arguments;
  va_start(arguments, text);
  format(buffer, text, arguments);
  va_end(arguments);
  print_text(buffer);
}

void format_text(char* buffer, const char* text, ...) {
  va_list arguments;
  va_start(arguments, text);
  format(buffer, text, arguments);
  va_end(arguments);
}

void early_console() {
  parse_earlyprintk();
  if (!serial_port) parse_console();
}

}  // namespace setup
