/*
 * Lets the user pick a video mode at the keyboard. ask_for_mode drops keys typed earlier, waits
 * for ENTER, then shows the modes in video_cards and reads a number; "scan" probes the cards again
 * and repeats the list. SPACE, a timeout and an empty entry all give kModeCurrent.
 */
#include "boot/setup/video.h"

namespace setup {
namespace {

bool key_pending() {
  const bios_registers r = bios(0x16, 0x0100);
  constexpr uint32_t kZero = 0x40;
  return !(r.eflags & kZero);
}
char read_key() { return bios(0x16, 0x0000).eax; }  // 0: a key without a character

constexpr int kNoKey = -1;  // the time is up

int read_key_within(int seconds) {
  // The clock reports its seconds in BCD, which does no harm here, as only changes are counted.
  const auto clock_seconds = [] { return high(bios(0x1a, 0x0200).edx); };
  uint8_t last = clock_seconds();
  while (seconds) {
    // The cast keeps keys within 0 to 255, apart from kNoKey.
    if (key_pending()) return uint8_t(read_key());
    const uint8_t now = clock_seconds();
    if (now != last) {
      last = now;
      --seconds;
    }
  }
  return kNoKey;
}

void show_modes() {
  int total = 0;
  for (const video_card& card : video_cards) total += card.mode_count;
  const int columns = total >= 20 ? 3 : 1;
  for (int i = 0; i < columns; ++i) print("Mode: Resolution:  Type: ");
  put_char('\n');

  char key = '0';
  int column = 0;
  for (const video_card& card : video_cards) {
    for (const video_mode* mode = card.mode_list; mode < card.mode_list + card.mode_count; ++mode) {
      if (!mode->columns || !mode->rows) continue;
      char rows[16];
      format_text(rows, mode->depth ? "%dx%d" : "%d", mode->rows, mode->depth);
      // A mode without a number is shown by its size: 80x25 gives 0x1950.
      print("%c %03X %4dx%-7s %-6s", key, mode->number ? mode->number : (mode->rows << 8) + mode->columns,
            mode->columns, rows, card.label);
      if (++column == columns) {
        put_char('\n');
        column = 0;
      }
      // The labels run from 0 to 9 and a to z; entries after that get a blank.
      key = key == '9' ? 'a' : key == 'z' || key == ' ' ? ' ' : key + 1;
    }
  }
  if (column) put_char('\n');
}

// Up to four letters and digits; the number they form with digits up to z. 0 characters: kModeCurrent.
uint32_t read_mode_number() {
  char entered[4];
  int length = 0;
  for (;;) {
    const char key = read_key();
    const char lower = key | 0x20;
    if (key == '\r') break;
    if (key == '\b' && length) {
      print("\b \b");
      --length;
    } else if (((key >= '0' && key <= '9') || (lower >= 'a' && lower <= 'z')) && length < 4) {
      entered[length++] = key;
      put_char(key);
    }
  }
  put_char('\n');
  if (!length) return kModeCurrent;
  uint32_t number = 0;
  for (int i = 0; i < length; ++i) {
    const char lower = entered[i] | 0x20;
    // Digits above f carry into the next place: "scan" is 28, 12, 10, 23 and gives 0x1ccb7.
    number = number * 16 + (lower >= 'a' ? lower - 'a' + 10 : entered[i] - '0');
  }
  return number;
}

}  // namespace

uint16_t ask_for_mode() {
  print("Press <ENTER> to see video modes available, <SPACE> to continue, or wait 30 sec\n");
  while (key_pending()) read_key();
  for (;;) {
    // Any other key sounds the bell and starts the 30 seconds anew.
    const int key = read_key_within(30);
    if (key == ' ' || key == kNoKey) return kModeCurrent;
    if (key == '\r') break;
    put_char('\a');
  }
  for (;;) {
    show_modes();
    print("Enter a video mode or \"scan\" to scan for additional modes: ");
    constexpr uint32_t kScan = 0x1ccb7;  // what "scan" amounts to
    const uint32_t answer = read_mode_number();
    // Compared before the result is narrowed, since kScan does not fit 16 bits.
    if (answer != kScan) return answer;
    probe_cards(true);
  }
}

}  // namespace setup
