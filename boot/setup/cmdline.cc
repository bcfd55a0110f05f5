/*
 * Looks up words and name=value pairs in the command line, which is read through peek8 because it
 * may lie outside the data segment. Both searches return -1 if reachable() fails, and otherwise
 * walk a fresh reader from word to word. Nothing is cached, so boot_page.hdr must be filled in
 * first.
 */
#include "boot/setup/setup.h"

namespace setup {
namespace {

// Zero counts as blank too, so loops that run to the next blank also stop at the end of the line.
bool is_blank(uint8_t c) { return c <= ' '; }

bool reachable() { return boot_page.hdr.cmd_line_ptr && boot_page.hdr.cmd_line_ptr < 0x100000; }

// Reads the command line byte by byte, up to its end or that of its segment, where it goes on with zeros.
struct reader {
  uint16_t segment = boot_page.hdr.cmd_line_ptr >> 4;
  uint32_t offset = boot_page.hdr.cmd_line_ptr & 15;
  uint8_t peek() const { return offset < 0x10000 ? peek8(segment, offset) : 0; }

  bool next_word() {
    while (peek() && is_blank(peek())) ++offset;
    return peek();
  }
  bool skip(const char* text) {  // up to the first difference
    for (; *text && peek() == uint8_t(*text); ++offset) ++text;
    return !*text;
  }
  void skip_word() {
    while (!is_blank(peek())) ++offset;
  }
};

}  // namespace

int find_word(const char* name) {
  if (!reachable()) return -1;
  reader line;
  const uint32_t start = line.offset;
  while (line.next_word()) {
    const int position = line.offset - start + 1;
    if (line.skip(name) && is_blank(line.peek())) return position;
    line.skip_word();
  }
  return 0;
}

int find_value(const char* name, char* buffer, int size) {
  if (!reachable()) return -1;
  int length = -1;
  for (reader line; line.next_word(); line.skip_word()) {
    // continue still runs skip_word, which goes on from the first difference to the end of this
    // word.
    if (!line.skip(name) || line.peek() != '=') continue;
    ++line.offset;
    length = 0;
    // Counting goes on past the buffer: with size 8, a value of 9 characters leaves 7 and a zero,
    // and returns 9.
    for (; !is_blank(line.peek()); ++line.offset, ++length)
      if (length < size - 1) buffer[length] = line.peek();
    buffer[length < size - 1 ? length : size - 1] = 0;
  }
  return length;
}

bool starts_with(const char* text, const char* prefix) {
  while (*prefix)
    if (*text++ != *prefix++) return false;
  return true;
}

uint32_t parse_number(const char** text, unsigned base) {
  const char* at = *text;
  const bool hex = at[0] == '0' && (at[1] | 0x20) == 'x';
  if (!base) base = hex ? 16 : at[0] == '0' ? 8 : 10;
  if (base == 16 && hex) at += 2;
  uint32_t number = 0;
  for (;; ++at) {
    // Setting bit 5 folds the case and leaves digits as they are.
    const uint8_t c = *at | 0x20;
    const unsigned digit = c >= 'a' ? c - 'a' + 10 : *at >= '0' && *at <= '9' ? *at - '0' : 99;
    if (digit >= base) break;
    number = number * base + digit;
  }
  *text = at;
  return number;
}

}  // namespace setup
