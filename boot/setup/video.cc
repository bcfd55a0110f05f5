// Puts the display into the mode that the boot loader asked for, keeps the text that was on it, and records
// the result for the kernel.
#include "boot/setup/video.h"

namespace setup {

adapter_kind adapter;
uint16_t forced_columns, forced_rows;
bool restore_screen, graphics_mode;

namespace {

uint16_t text_segment;
struct {
  uint16_t columns, rows, x, y;
  uint16_t* cells;  // nullptr: not saved
} saved;

// BIOS function 3 returns the row in DH, the column in DL, and the cursor's first and last scan
// line in CH and CL.
void record_cursor() {
  screen_info& screen = boot_page.screen_info;
  const bios_registers r = bios(0x10, 0x0300);
  screen.orig_x = r.edx;
  screen.orig_y = high(r.edx);
  const uint8_t start = high(r.ecx), end = r.ecx;
  constexpr uint8_t kNoCursor = 1;
  // Bit 5 of the start line hides the cursor, and so does a start greater than the end, such as 14
  // to 13.
  if (start & 0x20 || (start & 0x1f) > (end & 0x1f)) screen.flags |= kNoCursor;
}

void record_mode() {
  screen_info& screen = boot_page.screen_info;
  record_cursor();
  const bios_registers r = bios(0x10, 0x0f00);
  screen.orig_video_mode = r.eax & 0x7f;
  screen.orig_video_page = high(r.ebx);
  text_segment = screen.orig_video_mode == 7 ? 0xb000 : 0xb800;
  screen.orig_video_points = font_height();
  screen.orig_video_cols = forced_columns ? forced_columns : bios_columns();
  screen.orig_video_lines = forced_rows ? forced_rows : adapter == kCga ? 25 : bios_rows();
}

void save_screen() {
  const screen_info& screen = boot_page.screen_info;
  saved.columns = screen.orig_video_cols;
  saved.rows = screen.orig_video_lines;
  saved.x = screen.orig_x;
  saved.y = screen.orig_y;
  const uint32_t cells = saved.columns * saved.rows;
  // 80x25 needs 4000 bytes, and 512 more have to stay free. If the heap is short, cells stays
  // nullptr and bring_screen_back() does nothing.
  if (!heap_has(cells * 2 + 512)) return;
  saved.cells = heap_take<uint16_t>(cells);
  for (uint32_t i = 0; i < cells; ++i) saved.cells[i] = peek16(text_segment, i * 2);
}

void bring_screen_back() {
  if (!restore_screen || graphics_mode || !saved.cells) return;
  const screen_info& screen = boot_page.screen_info;
  constexpr uint16_t kBlank = 0x0720;  // grey on black
  uint16_t at = 0;
  for (int y = 0; y < screen.orig_video_lines; ++y)
    for (int x = 0; x < screen.orig_video_cols; ++x, at += 2)
      poke16(text_segment, at,
             y < saved.rows && x < saved.columns ? saved.cells[y * saved.columns + x] : kBlank);
  // The old position may lie outside a smaller mode: row 40 becomes 24 when there are 25 lines.
  if (saved.x >= screen.orig_video_cols) saved.x = screen.orig_video_cols - 1;
  if (saved.y >= screen.orig_video_lines) saved.y = screen.orig_video_lines - 1;
  bios(0x10, 0x0200, 0, 0, saved.y << 8 | saved.x);
  record_cursor();
}

// The display shows as many scan lines as the rows need at the font's height.
void recalculate_vertical_end() {
  // Bit 7 of register 0x11 write-protects registers 0 to 7, and 0x07 is changed below.
  write_crtc(0x11, read_crtc(0x11) & 0x7f);  // unlock
  // An 8-line font and 43 rows give 343, or 0x157: 0x57 goes to register 0x12, bit 8 to bit 1 of
  // register 0x07, and bit 9, here 0, to its bit 6.
  const uint16_t end = uint8_t(font_height()) * (forced_rows ? forced_rows : bios_rows()) - 1;
  write_crtc(0x12, end);
  write_crtc(0x07, (read_crtc(0x07) & 0xbd) | (end >> 7 & 0x02) | (end >> 3 & 0x40));
}

// Takes a menu place, a mode number or a size, whichever fits first in card order; as a size,
// 0x1950 is 25 * 256 + 80.
bool apply_number(uint16_t number) {
  int position = 0;
  for (video_card& card : video_cards) {
    for (const video_mode* mode = card.mode_list; mode < card.mode_list + card.mode_count; ++mode) {
      const bool visible = mode->columns || mode->rows;
      if ((visible && number == position) || number == mode->number ||
          number == (mode->rows << 8) + mode->columns)
        return card.apply(*mode);
      // Modes without a size take no place in the count, which runs on from card to card.
      position += visible;
    }
  }
  for (video_card& card : video_cards)
    if (number >= card.extra_first && number < card.extra_first + card.extra_count)
      return card.apply({number, 0, 0, 0});
  return false;
}

bool set_mode(uint16_t mode) {
  if (mode == kModeCurrent) return true;
  // 0xffff and 0xfffe have bit 15 set themselves, so they are translated before kRecalculate is
  // looked at.
  if (mode == kModeNormal) mode = kMode80x25;
  if (mode == kModeExtended) mode = kMode8Point;
  if (!apply_number(mode & ~kRecalculate)) return false;
  if (mode & kRecalculate) recalculate_vertical_end();
  return true;
}

}  // namespace

uint16_t crtc_port() { return in8(0x3cc) & 1 ? 0x3d4 : 0x3b4; }
uint8_t read_crtc(uint8_t index) {
  out8(index, crtc_port());
  return in8(crtc_port() + 1);
}
void write_crtc(uint8_t index, uint8_t value) { out16(value << 8 | index, crtc_port()); }

bool is_listed(uint16_t number) {
  for (const video_card& card : video_cards)
    for (int i = 0; i < card.mode_count; ++i)
      if (card.mode_list[i].number == number) return true;
  return false;
}

void probe_cards(bool needs_scan) {
  static bool probed[2];
  if (probed[needs_scan]) return;
  probed[needs_scan] = true;
  for (video_card& card : video_cards)
    if (card.needs_scan == needs_scan) card.mode_count = card.detect();
}

void set_video() {
  uint16_t mode = boot_page.hdr.vid_mode;
  reset_heap();
  record_mode();
  // Has to come before set_mode(), since a mode change may clear the text.
  save_screen();
  probe_cards(false);
  for (;;) {
    if (mode == kModeAsk) mode = ask_for_mode();
    if (set_mode(mode)) break;
    print("Undefined video mode number: %x\n", mode);
    mode = kModeAsk;
  }
  // Keeps the number as it was asked for: set_mode() translates its own copy, so 0xffff stays
  // 0xffff.
  boot_page.hdr.vid_mode = mode;
  // In graphics mode the text values from the first call stay.
  if (!graphics_mode) record_mode();
  bring_screen_back();
}

}  // namespace setup
