/*
 * Looks up options in the kernel command line, which is read in place through a bounded reader.
 * One search copies the value of name=value, the other finds a bare word. The forms without an
 * address use active_boot_params, which must be set before they are called.
 */
#include "boot/lib/hw.h"
#include "boot/lib/lib.h"

namespace boot {

boot_params* active_boot_params;
namespace {

// The cast keeps bytes from 0x80 up from being negative and passing for blanks. The final 0 counts
// as a separator too, which closes the last word in find_option_word_at.
bool is_separator(char c) { return uint8_t(c) <= ' '; }

// The command line as a sequence of characters that ends at its 0 or after 64 KB, whichever comes first.
struct reader {
  const char* next;
  uint64_t left;

  // The limit is counted from the 16-byte boundary at or below the start: an address ending in 5
  // leaves 0xfffb characters.
  explicit reader(uint64_t address)
      : next(static_cast<const char*>(hw::physical(address))), left(0x10000 - address % 16) {}
  char take() {
    // Nothing advances at the end, so `left` is still above 0 if the text ended at its own 0.
    if (!left || !*next) return 0;
    --left;
    return *next++;
  }
};

}  // namespace

uint64_t command_line_address() {
  return uint64_t{active_boot_params->ext_cmd_line_ptr} << 32 | active_boot_params->hdr.cmd_line_ptr;
}

// The last occurrence wins. The result is the full length, or -1 without the option, even if the
// buffer took less: "tty" and 5 for ttyS0 with a size of 4. An address of 0 leaves the buffer
// untouched.
int find_option_value_at(uint64_t address, const char* name, char* buffer, int size) {
  if (!address) return -1;
  enum { kWordStart, kComparing, kSkipping, kCopying } state = kWordStart;
  int length = -1, stored = 0;
  const char* expected = name;
  reader text(address);
  while (const char c = text.take()) {
    if (is_separator(c)) {
      state = kWordStart;
      continue;
    }
    if (state == kWordStart) {
      state = kComparing;
      expected = name;
    }
    if (state == kCopying) {
      ++length;
      if (stored + 1 < size) buffer[stored++] = c;
    } else if (state == kComparing) {
      if (c == '=' && !*expected) {
        state = kCopying;
        length = stored = 0;
      } else if (c != *expected++) {
        state = kSkipping;
      }
    }
  }
  if (size > 0) buffer[stored] = 0;
  return length;
}

// Gives the position of the first matching word counted from 1, so 7 for nokaslr in "quiet
// nokaslr"; 0 if it is absent, -1 without a command line.
int find_option_word_at(uint64_t address, const char* name) {
  if (!address) return -1;
  reader text(address);
  const char* expected = name;
  bool matches = true;
  int word = 1;
  for (int position = 1;; ++position) {
    const char c = text.take();
    if (!is_separator(c)) {
      matches = matches && c == *expected;
      if (matches) ++expected;
      continue;
    }
    if (matches && !*expected && (c || text.left)) return word;  // no match for a word that the limit cut
    if (!c) return 0;
    expected = name;
    matches = true;
    word = position + 1;
  }
}

int find_option_value(const char* name, char* buffer, int size) {
  return find_option_value_at(command_line_address(), name, buffer, size);
}

int find_option_word(const char* name) { return find_option_word_at(command_line_address(), name); }

}  // namespace boot
