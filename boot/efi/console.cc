#include "boot/efi/efi.h"

namespace boot {

int32_t stub_console_level = 7;

namespace {

constexpr char kLevelMark = 1;
constexpr int kUnmarked = -1;

int level_of(const char* format) {
  if (format[0] != kLevelMark) return kUnmarked;
  return format[1] >= '0' && format[1] <= '7' ? format[1] - '0' : kUnmarked;
}

bool has_known_mark(const char* format) {
  return level_of(format) != kUnmarked || (format[0] == kLevelMark && format[1] == 'c');
}

// Takes one character of UTF-8. What is not valid counts byte by byte, each as the character of its own
// value.
uint32_t next_utf8(const char** text) {
  auto* bytes = reinterpret_cast<const uint8_t*>(*text);
  ++*text;
  const uint32_t first = bytes[0];
  const int length = first >> 5 == 6 ? 2 : first >> 4 == 14 ? 3 : first >> 3 == 30 ? 4 : 1;
  if (length == 1) return first;
  uint32_t value = first & (0x7f >> length);
  for (int i = 1; i < length; ++i) {
    if (bytes[i] >> 6 != 2) return first;
    value = value << 6 | (bytes[i] & 0x3f);
  }
  const uint32_t smallest = length == 2 ? 0x80 : length == 3 ? 0x800 : 0x10000;
  if (value < smallest || value > 0x10ffff || value >> 11 == 0xd800 >> 11) return first;
  *text += length - 1;
  return value;
}

}  // namespace

void efi_write_utf16(const char16* text) { fw::output_string(text); }

void efi_write_text(const char* text) {
  constexpr int kUnits = 128;
  char16 piece[kUnits];
  int used = 0;
  while (*text) {
    if (*text == '\n') piece[used++] = '\r';
    const uint32_t c = next_utf8(&text);
    if (c < 0x10000) {
      piece[used++] = c;
    } else {
      piece[used++] = 0xd7c0 + (c >> 10);
      piece[used++] = 0xdc00 + (c & 0x3ff);
    }
    if (*text && used < kUnits - 2) continue;  // the next character may need two units, and the end one
    piece[used] = 0;
    efi_write_utf16(piece);
    used = 0;
  }
}

int efi_log(const char* format, ...) {
  const int level = level_of(format);
  if (level >= stub_console_level) return 0;
  if (level != kUnmarked) efi_write_text("EFI stub: ");
  if (has_known_mark(format)) format += 2;

  char text[256];
  va_list arguments;
  va_start(arguments, format);
  const int length = efi_vsnprintf(text, sizeof(text), format, arguments);
  va_end(arguments);
  efi_write_text(text);
  if (length < int(sizeof(text))) return length;
  efi_write_text("[Message truncated]\n");
  return -1;
}

}  // namespace boot
