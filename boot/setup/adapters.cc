// The three kinds of video card: the adapter's own text modes, VESA modes, and whatever else the BIOS can
// set.
#include "boot/setup/video.h"

namespace setup {
namespace {

// ---- VGA, EGA, CGA, MDA, HGC --------------------------------------------------------------------

constexpr video_mode kTextModes[] = {
    {0x0f00, 80, 25, 0}, {0x0f01, 80, 50, 0}, {0x0f02, 80, 43, 0}, {0x0f03, 80, 28, 0},
    {0x0f05, 80, 30, 0}, {0x0f06, 80, 34, 0}, {0x0f07, 80, 60, 0},
};
// The same number means 50 rows on VGA and 43 here: an 8-line font fits 50 times into 400 scan
// lines but 43 times into 350.
constexpr video_mode kEgaModes[] = {{0x0f00, 80, 25, 0}, {0x0f01, 80, 43, 0}};

// Fills in card 0 and returns how many entries of its list are valid. It also sets adapter, which
// detect_bios_modes relies on.
int detect_adapter() {
  video_card& card = video_cards[0];
  const bios_registers r = bios(0x10, 0x1200, 0x10);
  boot_page.screen_info.orig_video_ega_bx = r.ebx;
  card.mode_list = kTextModes;
  // The call went in with 0x10 in BL, and a BIOS that knows the function overwrites it. Of the VGA
  // list only the first entry, 80x25, is then offered.
  if (uint8_t(r.ebx) == 0x10) {  // not answered
    adapter = kCga;
    card.label = "CGA/MDA/HGC";
    return 1;
  }
  // The BIOS echoes the function number in AL only if it supports the call, which VGA brought in.
  if (uint8_t(bios(0x10, 0x1a00).eax) == 0x1a) {
    adapter = kVga;
    card.label = "VGA";
    boot_page.screen_info.orig_video_isVGA = 1;
    return sizeof(kTextModes) / sizeof(kTextModes[0]);
  }
  adapter = kEga;
  card.label = "EGA";
  card.mode_list = kEgaModes;
  return 2;
}

// The high byte is the first line of the cursor and the low byte the last: 0x0607 is the bottom
// two lines of an 8-line character.
void set_cursor_lines(uint16_t lines) {
  bios(0x10, 0x1201, 0x34);  // as given, not scaled to the font
  bios(0x10, 0x0100, 0, lines);
}
void set_8_point_font() {
  bios(0x10, 0x1112);
  bios(0x10, 0x1200, 0x20);  // a print-screen routine that knows more than 25 rows
  set_cursor_lines(0x0607);
}
void set_14_point_font() {
  bios(0x10, 0x1111);
  set_cursor_lines(0x0b0c);
}

void set_480_scan_lines() {
  static constexpr uint8_t registers[][2] = {{0x11, 0x0c}, {0x06, 0x0b}, {0x07, 0x3e}, {0x10, 0xea},
                                             {0x12, 0xdf}, {0x15, 0xe7}, {0x16, 0x04}};
  // Register 0x11 has to come first: its top bit write-protects registers 0 to 7, and 0x0c clears
  // it, so that 0x06 and 0x07 can be changed.
  for (const auto& r : registers) write_crtc(r[0], r[1]);
  // The register is read at 0x3cc but written at 0x3c2. The clock and port address bits are kept,
  // and both sync polarity bits are set, which tells the monitor to expect 480 lines.
  out8((in8(0x3cc) & 0x0d) | 0xe2, 0x3c2);
}
// The last line number has ten bits: the low eight go to register 0x12, bit 8 to bit 1 and bit 9
// to bit 6 of register 7. For 480 lines, 479 is 0x1df, which gives 0x3e and 0xdf.
void set_vertical_end(int lines) {
  --lines;
  write_crtc(0x07, 0x3c | (lines >> 7 & 0x02) | (lines >> 3 & 0x40));
  write_crtc(0x12, lines);
}

void set_basic_text_mode() {
  const bool monochrome = uint8_t(bios(0x10, 0x0f00).eax) == 7;
  bios(0x10, monochrome ? 7 : 3);
}

// Every mode is built on a fresh 80x25 mode, so that fonts and timings of an earlier choice do not
// linger. The row counts follow from scan lines divided by font height.
bool apply_adapter_mode(const video_mode& mode) {
  set_basic_text_mode();
  restore_screen = true;
  forced_columns = mode.columns;
  forced_rows = mode.rows;
  switch (mode.number) {
    case 0x0f01:
      set_8_point_font();
      break;
    case 0x0f02:
      bios(0x10, 0x1201, 0x30);  // 350 scan lines from the next mode change on
      // Setting the mode again brings the 350 lines into effect; at 8 lines a character they give
      // 43 rows.
      bios(0x10, 0x0003);
      set_8_point_font();
      break;
    case 0x0f03:
      set_14_point_font();
      break;
    case 0x0f05:
      set_480_scan_lines();
      set_vertical_end(480);
      break;
    case 0x0f06:
      set_480_scan_lines();
      set_14_point_font();
      // 34 rows of 14 lines need only 476, so the display ends there and no part of another row
      // shows.
      set_vertical_end(476);
      break;
    case 0x0f07:
      set_480_scan_lines();
      set_8_point_font();
      set_vertical_end(480);
      break;
  }
  return true;
}

// ---- VESA ---------------------------------------------------------------------------------------

struct __attribute__((packed)) vesa_controller {  // 256 bytes: the BIOS writes 512 when asked with "VBE2"
  uint32_t signature;
  uint16_t version;
  uint32_t oem_name;
  uint32_t capabilities;
  uint16_t mode_offset, mode_segment;
  uint16_t total_memory;  // 64 KB units
  uint8_t reserved[236];
};
struct __attribute__((packed)) vesa_mode {
  uint16_t attributes;
  uint8_t windows[14];
  uint16_t bytes_per_line;
  uint16_t width, height;
  uint8_t character[2], planes, bits_per_pixel, banks, memory_model, bank_size, image_pages, reserved;
  uint8_t red_size, red_pos, green_size, green_pos, blue_size, blue_pos, rsvd_size, rsvd_pos, direct_color;
  uint32_t frame_buffer;
  uint8_t rest[212];
};
// The BIOS writes through a bare address into these buffers, so a shorter struct would let it
// overwrite what follows.
static_assert(sizeof(vesa_controller) == 256 && sizeof(vesa_mode) == 256);
vesa_controller controller;
vesa_mode mode_info;

// 0x4f in AL means that the function exists, 0 in AH that it succeeded.
bool answered(const bios_registers& r) { return uint16_t(r.eax) == 0x004f; }
// Supported and with BIOS text output, but without the graphics bit.
bool is_text() { return (mode_info.attributes & 0x15) == 0x05; }
// Supported, colour, graphics and linear frame buffer must all be set.
bool is_linear_graphics() { return (mode_info.attributes & 0x99) == 0x99; }

// mode_info is shared by all callers and holds the last mode asked for. Clearing it first keeps
// fields that the BIOS leaves alone from showing the previous mode.
bool read_vesa_mode(uint16_t number) {
  clear(&mode_info, sizeof(mode_info));
  bios_registers in = bios_input(0x4f01, 0, number);
  in.edi = reinterpret_cast<uint32_t>(&mode_info);
  return answered(bios(0x10, in));
}

// The list grows on the heap from the address taken here, so nothing else may be taken from it
// until the loop ends. Versions before 1.2 are turned down.
int detect_vesa() {
  video_mode* modes = heap_take<video_mode>(0);
  video_cards[1].mode_list = modes;
  bios_registers in = bios_input(0x4f00);
  in.edi = reinterpret_cast<uint32_t>(&controller);
  constexpr uint32_t kVesa = 0x41534556;  // "VESA"
  if (!answered(bios(0x10, in)) || controller.signature != kVesa || controller.version <= 0x0101) return 0;

  int count = 0;
  for (uint16_t at = controller.mode_offset; heap_has(sizeof(video_mode)); at += 2) {
    const uint16_t number = peek16(controller.mode_segment, at);
    if (number == 0xffff) break;
    // Card 1 covers 0x200 mode numbers, so larger ones could not be told from those of other
    // cards.
    if (number & 0xfe00 || !read_vesa_mode(number)) continue;
    // Memory model 4 is packed pixels and 6 is direct colour.
    const bool usable_graphics = is_linear_graphics() && mode_info.planes == 1 &&
                                 (mode_info.memory_model == 4 || mode_info.memory_model == 6);
    if (!is_text() && !usable_graphics) continue;
    *heap_take<video_mode>(1) = {uint16_t(kVesaModes + number), mode_info.width, mode_info.height,
                                 uint16_t(is_text() ? 0 : mode_info.bits_per_pixel)};
    ++count;
  }
  return count;
}

uint8_t dac_width() {
  constexpr uint32_t kSwitchable = 1;
  if (!(controller.capabilities & kSwitchable)) return 6;
  // Asks for 8 bits per colour and takes the width that the BIOS reports back, which need not be
  // the one requested.
  const bios_registers r = bios(0x10, 0x4f08, 0x0800);
  return answered(r) ? high(r.ebx) : 6;
}

void describe_frame_buffer() {
  screen_info& screen = boot_page.screen_info;
  screen.orig_video_isVGA = 0x23;  // VESA linear frame buffer
  screen.vesa_attributes = mode_info.attributes;
  screen.lfb_linelength = mode_info.bytes_per_line;
  screen.lfb_width = mode_info.width;
  screen.lfb_height = mode_info.height;
  screen.lfb_depth = mode_info.bits_per_pixel;
  screen.pages = mode_info.image_pages;
  screen.lfb_base = mode_info.frame_buffer;
  screen.lfb_size = controller.total_memory;
  copy(&screen.red_size, &mode_info.red_size, 8);  // sizes and positions, in the same order
  // Palette modes have no colour fields within a pixel. The sizes give the width of the palette
  // entries instead, overwriting what was just copied.
  if (mode_info.bits_per_pixel <= 8) {
    screen.red_size = screen.green_size = screen.blue_size = screen.rsvd_size = dac_width();
    screen.red_pos = screen.green_pos = screen.blue_pos = screen.rsvd_pos = 0;
  }
  const bios_registers r = bios(0x10, 0x4f0a);
  if (answered(r)) {
    screen.vesapm_seg = r.es;
    screen.vesapm_off = r.edi;
  }
}

// Reads the mode information again, because detection left that of the last mode tried in the
// shared buffer and describe_frame_buffer takes its values from there. The global flags change
// only after the BIOS has accepted the mode.
bool apply_vesa_mode(const video_mode& mode) {
  uint16_t number = mode.number - kVesaModes;
  if (!read_vesa_mode(number)) return false;
  const bool text = is_text();
  if (!text) {
    if (!is_linear_graphics()) return false;
    number |= 0x4000;  // with the linear frame buffer
  }
  if (!answered(bios(0x10, 0x4f02, number))) return false;
  graphics_mode = !text;
  if (text) {
    forced_columns = mode.columns;
    forced_rows = mode.rows;
    restore_screen = true;
  } else {
    describe_frame_buffer();
  }
  return true;
}

// ---- Other BIOS modes ---------------------------------------------------------------------------

bool set_bios_mode(uint8_t mode) {
  bios(0x10, mode);
  restore_screen = true;
  // The BIOS gives no error for an unknown mode, so the current mode is read back. Bit 7 only says
  // whether the screen was cleared.
  const uint8_t now = bios(0x10, 0x0f00).eax & 0x7f;
  if (now == mode) return true;
  // Neither the wanted mode nor the original one is active, so the original is brought back.
  if (now != boot_page.screen_info.orig_video_mode) bios(0x10, boot_page.screen_info.orig_video_mode);
  return false;
}

bool apply_bios_mode(const video_mode& mode) { return set_bios_mode(mode.number - kBiosModes); }

// Judges the mode now set by the hardware registers: the graphics bits of the attribute and
// graphics controllers must be clear, and so must the low byte of the cursor position.
bool is_plain_text_mode() {
  in8(0x3da);  // the next write to 0x3c0 is an index
  out8(0x10, 0x3c0);
  const bool attribute_graphics = in8(0x3c1) & 1;
  in8(0x3da);
  out8(0x20, 0x3c0);  // display on again
  out8(0x06, 0x3ce);
  return !attribute_graphics && !(in8(0x3cf) & 1) && !read_crtc(0x0f);
}

// Finds modes by really switching to each, so the original mode is restored at the end. The order
// of the tests matters: listed modes are not set at all, and the register check and the row and
// column counts refer to the mode just set.
int detect_bios_modes() {
  if (adapter == kCga) return 0;
  video_mode* modes = heap_take<video_mode>(0);
  video_cards[2].mode_list = modes;
  const uint8_t before = boot_page.screen_info.orig_video_mode;
  int count = 0;
  for (uint8_t mode = 0x14; mode <= 0x7f && heap_has(sizeof(video_mode)); ++mode) {
    if (is_listed(kBiosModes + mode) || !set_bios_mode(mode) || !is_plain_text_mode()) continue;
    *heap_take<video_mode>(1) = {uint16_t(kBiosModes + mode), bios_columns(), bios_rows(), 0};
    ++count;
  }
  set_bios_mode(before);
  return count;
}

}  // namespace

// The positions are fixed, as each detect function writes to its own index. Detection of card 0
// has to come before card 2. The last two numbers are the first mode number and the size of the
// range.
video_card video_cards[3] = {
    {"VGA", apply_adapter_mode, detect_adapter, nullptr, 0, false, 0, 0},
    {"VESA", apply_vesa_mode, detect_vesa, nullptr, 0, false, kVesaModes, 0x200},
    {"BIOS", apply_bios_mode, detect_bios_modes, nullptr, 0, true, kBiosModes, 0x80},
};

}  // namespace setup
