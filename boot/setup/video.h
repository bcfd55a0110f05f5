// Video modes and the cards that have them. A mode number is 16 bits; the boot loader's `vid_mode` holds one:
//
//   0xffff, 0xfffe   80x25, 80x50 (80x43)       0x0100-0x017f   BIOS mode 0x00-0x7f
//   0xfffd           ask                        0x0200-0x03ff   VESA mode 0x000-0x1ff
//   0x0f00-0x0f07    text modes of the adapter  others          place in the menu, or rows x 256 + columns
//
// Bit 15 on top: afterwards compute the vertical display end from the font height again.
#pragma once

#include "boot/setup/setup.h"

namespace setup {

constexpr uint16_t kModeNormal = 0xffff, kModeExtended = 0xfffe, kModeAsk = 0xfffd, kMode80x25 = 0x0f00,
                   kMode8Point = 0x0f01, kModeCurrent = 0x0f04, kBiosModes = 0x0100, kVesaModes = 0x0200,
                   kRecalculate = 0x8000;

struct video_mode {
  uint16_t number;
  uint16_t columns, rows;
  uint16_t depth;  // bits per pixel; 0: text
};

struct video_card {
  const char* label;
  bool (*apply)(const video_mode& mode);
  int (*detect)();  // finds the modes, fills mode_list; their number
  const video_mode* mode_list;
  int mode_count;
  bool needs_scan;
  uint16_t extra_first, extra_count;  // numbers that may work without being listed
};
extern video_card video_cards[3];

enum adapter_kind : uint8_t { kCga, kEga, kVga };
extern adapter_kind adapter;                  // kCga until the adapter was probed
extern uint16_t forced_columns, forced_rows;  // of the last mode set; 0: ask the BIOS
extern bool restore_screen;                   // the last mode change cleared it
extern bool graphics_mode;

bool is_listed(uint16_t number);
void probe_cards(bool needs_scan);  // once for each kind
uint16_t ask_for_mode();            // the menu

// The BIOS's own variables.
inline uint16_t bios_columns() { return peek16(0, 0x44a); }
inline uint16_t bios_rows() { return peek8(0, 0x484) + 1; }
inline uint16_t font_height() { return peek16(0, 0x485); }

uint16_t crtc_port();
uint8_t read_crtc(uint8_t index);
void write_crtc(uint8_t index, uint8_t value);

}  // namespace setup
