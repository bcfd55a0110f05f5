// Describes the firmware's frame buffer to the kernel, after switching to the mode that a "video=efifb:"
// option asks for.
#include "boot/efi/efi.h"

namespace boot {
namespace {

constexpr efi_guid kGraphicsOutput{
    0x9042a9de, 0x23dc, 0x4a38, {0x96, 0xfb, 0x7a, 0xde, 0xd0, 0x80, 0x51, 0x6a}};
constexpr efi_guid kUgaDraw{0x982c298b, 0xf4fa, 0x41cb, {0xb8, 0x38, 0x77, 0xaa, 0x68, 0x8f, 0xb8, 0x39}};
constexpr efi_guid kConsoleOut{0xd3b36f2c, 0xd551, 0x11d4, {0x9a, 0x46, 0x00, 0x90, 0x27, 0x3f, 0xc1, 0x4d}};

// The order matters, since is_usable takes everything up to kBitMask. A kBltOnly mode has no frame
// buffer to write to directly, and larger values are formats unknown here, so both are refused.
enum pixel_format : uint32_t { kRgb, kBgr, kBitMask, kBltOnly };
bool is_usable(uint32_t format) { return format <= kBitMask; }

constexpr uint8_t kEfiFrameBuffer = 0x70;                   // orig_video_isVGA
constexpr uint32_t kSkipQuirks = 1, k64BitFrameBuffer = 2;  // capabilities

// Holds the last option understood, from efi_parse_video_options until choose_mode reads it. It
// starts zeroed and thus as kNone, which leaves the firmware's mode alone.
struct {
  enum : uint32_t { kNone, kModeNumber, kResolution, kAuto, kList } kind;
  // kind tells which of the two holds: mode for kModeNumber, width for kResolution.
  union {
    uint32_t mode, width;
  };
  uint32_t height;
  int32_t format;  // -1: any
  uint8_t depth;   // 0: any
} video_request;

// ---- Options ------------------------------------------------------------------------------------

bool is_digit(char c) { return c >= '0' && c <= '9'; }
// Takes a word off the text.
bool take(const char** text, const char* word) {
  const size_t length = str_length(word);
  if (str_compare_n(*text, word, length)) return false;
  *text += length;
  return true;
}
// Without a leading digit it fails and leaves both text and number untouched. Base 0 goes by the
// number's own prefix, so "0x3" and "03" both give 3.
bool take_number(const char** text, unsigned base, uint32_t* number) {
  if (!is_digit(**text)) return false;
  char* end;
  *number = parse_u64(*text, &end, base);
  *text = end;
  return true;
}
// The item parsers insist on this after their last character, so "mode=3x" and "autox" are refused
// as a whole.
bool at_end(const char* text) { return !*text || *text == ','; }

bool parse_mode_number(const char** text) {
  // Works on a copy of the position: a refused item leaves *text at its start for the next parser,
  // and video_request is written only once the whole item fits.
  const char* at = *text;
  uint32_t mode;
  if (!take(&at, "mode=") || !take_number(&at, 0, &mode) || !at_end(at)) return false;
  *text = at;
  video_request.kind = video_request.kModeNumber;
  video_request.mode = mode;
  return true;
}

bool parse_resolution(const char** text) {
  const char* at = *text;
  uint32_t width, height, depth = 0;
  int32_t format = -1;
  if (!take_number(&at, 10, &width) || !take(&at, "x") || !take_number(&at, 10, &height)) return false;
  // A dash brings either a format or a depth, not both: "1024x768-bgr" leaves depth at 0,
  // "1024x768-16" leaves format at -1.
  if (take(&at, "-")) {
    if (take(&at, "rgb")) {
      format = kRgb;
    } else if (take(&at, "bgr")) {
      format = kBgr;
    } else if (!take_number(&at, 10, &depth)) {
      return false;
    }
  }
  if (!at_end(at)) return false;
  *text = at;
  video_request.kind = video_request.kResolution;
  video_request.width = width;
  video_request.height = height;
  video_request.format = format;
  video_request.depth = depth;
  return true;
}

// The enum type has no name, so kind comes as a plain number and is cast back through decltype.
bool parse_word(const char** text, const char* word, uint32_t kind) {
  const char* at = *text;
  if (!take(&at, word) || !at_end(at)) return false;
  *text = at;
  video_request.kind = decltype(video_request.kind)(kind);
  return true;
}

// ---- Choice of the mode -------------------------------------------------------------------------

uint8_t pixel_depth(const fw::gop_mode_info& info) {
  if (info.pixel_format != kBitMask) return 32;
  // The span from the lowest to the highest bit in use: masks 0xf800, 0x7e0 and 0x1f join to
  // 0xffff, giving 32 - 16 - 0 = 16. The builtins are undefined for 0, hence the test.
  const uint32_t mask = info.red_mask | info.green_mask | info.blue_mask | info.reserved_mask;
  return mask ? 32 - __builtin_clz(mask) - __builtin_ctz(mask) : 0;
}

// A mode's description, copied: the firmware's has to be given back.
bool query(fw_address gop, uint32_t mode, fw::gop_mode_info* info) {
  fw::gop_mode_info* found;
  if (fw::gop_query(gop, mode, &found) != EFI_SUCCESS) return false;
  *info = *found;
  fw::free_pool(found);
  return true;
}

// Each refusal logs its reason and falls back to the current mode, which choose_mode takes as
// nothing to switch.
uint32_t choose_number(fw_address gop, const fw::gop_mode& current) {
  const uint32_t wanted = video_request.mode;
  if (wanted == current.mode) return current.mode;
  fw::gop_mode_info info;
  if (wanted >= current.max_mode) {
    efi_log(EFI_ERROR "Requested mode is invalid\n");
  } else if (!query(gop, wanted, &info)) {
    efi_log(EFI_ERROR "Couldn't get mode information\n");
  } else if (!is_usable(info.pixel_format)) {
    efi_log(EFI_ERROR "Invalid PixelFormat\n");
  } else {
    return wanted;
  }
  return current.mode;
}

uint32_t choose_resolution(fw_address gop, const fw::gop_mode& current) {
  const auto matches = [](const fw::gop_mode_info& info) {
    return info.width == video_request.width && info.height == video_request.height &&
           (video_request.format < 0 || info.pixel_format == uint32_t(video_request.format)) &&
           (!video_request.depth || pixel_depth(info) == video_request.depth);
  };
  // The current mode goes first, so that a screen which already fits isn't switched to an equal
  // mode with a lower number.
  if (matches(*current.info)) return current.mode;
  for (uint32_t mode = 0; mode < current.max_mode; ++mode) {
    fw::gop_mode_info info;
    // The order of the tests counts: info is filled only if query succeeds. Among several fitting
    // modes the lowest number wins.
    if (mode != current.mode && query(gop, mode, &info) && is_usable(info.pixel_format) && matches(info))
      return mode;
  }
  efi_log(EFI_ERROR "Couldn't find requested mode\n");
  return current.mode;
}

uint32_t choose_largest(fw_address gop, const fw::gop_mode& current) {
  uint32_t best = current.mode;
  uint32_t best_area = current.info->width * current.info->height;
  uint8_t best_depth = pixel_depth(*current.info);
  for (uint32_t mode = 0; mode < current.max_mode; ++mode) {
    fw::gop_mode_info info;
    if (mode == current.mode || !query(gop, mode, &info) || !is_usable(info.pixel_format)) continue;
    const uint32_t area = info.width * info.height;
    const uint8_t depth = pixel_depth(info);
    // Area decides, and depth only breaks a tie. Full equality keeps the earlier choice, with the
    // current mode first of all: from 800x600, 1024x768 at 32 bits wins by 786432 to 480000, and a
    // later 1024x768 at 16 bits doesn't replace it.
    if (area < best_area || (area == best_area && depth <= best_depth)) continue;
    best = mode;
    best_area = area;
    best_depth = depth;
  }
  return best;
}

uint32_t list_modes(fw_address gop, const fw::gop_mode& current) {
  efi_log("Available graphics modes are 0-%u\n", current.max_mode - 1);
  efi_log("  * = current mode\n  - = unusable mode\n");
  for (uint32_t mode = 0; mode < current.max_mode; ++mode) {
    fw::gop_mode_info info;
    if (!query(gop, mode, &info)) continue;
    // Indexed by pixel format. kBitMask has an empty name because its depth is printed instead,
    // and index 4 stands for formats beyond kBltOnly.
    static constexpr char names[][4] = {"rgb", "bgr", "", "blt", "xxx"};
    const uint32_t format = info.pixel_format <= kBltOnly ? info.pixel_format : 4;
    // The precision of 0 in "%.0hhu" makes a zero print as no characters at all, so "rgb" isn't
    // followed by a number.
    const uint8_t depth = info.pixel_format == kBitMask ? pixel_depth(info) : 0;  // 0 is not shown
    efi_log("Mode %3u %c%c: Resolution %ux%u-%s%.0hhu\n", mode, mode == current.mode ? '*' : ' ',
            is_usable(info.pixel_format) ? ' ' : '-', info.width, info.height, names[format], depth);
  }
  efi_log("\nPress any key to continue (or wait 10 seconds)\n");
  constexpr uint64_t kTenSeconds = 10'000'000;
  fw::key key;
  const efi_status status = efi_wait_key_press(kTenSeconds, &key);
  // If waiting itself fails, a plain delay still leaves time to read the list. A timeout has
  // already used up the ten seconds.
  if (status != EFI_SUCCESS && status != EFI_TIMEOUT) {
    efi_log(EFI_ERROR "Unable to read key, continuing in 10 seconds\n");
    fw::stall(kTenSeconds);
  }
  return current.mode;
}

void choose_mode(fw_address gop) {
  // A snapshot from before any switch; the choosers compare against it and return its mode number
  // when nothing should change.
  const fw::gop_mode current = fw::gop_current(gop);
  uint32_t mode = current.mode;
  switch (video_request.kind) {
    case video_request.kNone:
      return;
    case video_request.kModeNumber:
      mode = choose_number(gop, current);
      break;
    case video_request.kResolution:
      mode = choose_resolution(gop, current);
      break;
    case video_request.kAuto:
      mode = choose_largest(gop, current);
      break;
    case video_request.kList:
      mode = list_modes(gop, current);
      break;
  }
  // A failed switch is only logged. The caller asks for the current mode again, so the description
  // follows what the firmware really shows.
  if (mode != current.mode && fw::gop_set(gop, mode) != EFI_SUCCESS)
    efi_log(EFI_ERROR "Failed to set requested mode\n");
}

// ---- Description --------------------------------------------------------------------------------

void set_field(uint32_t mask, uint8_t* size, uint8_t* position) {
  *position = mask ? __builtin_ctz(mask) : 0;
  *size = mask ? 32 - __builtin_clz(mask) - *position : 0;
}

void describe(screen_info* si, const fw::gop_mode& mode) {
  const fw::gop_mode_info& info = *mode.info;
  si->orig_video_isVGA = kEfiFrameBuffer;
  si->lfb_width = info.width;
  si->lfb_height = info.height;
  // The address is split into 32-bit halves: 0x180000000 gives lfb_base 0x80000000 and
  // ext_lfb_base 1. A nonzero upper half also sets k64BitFrameBuffer.
  si->lfb_base = mode.frame_buffer_base;
  si->ext_lfb_base = mode.frame_buffer_base >> 32;
  si->capabilities = kSkipQuirks | (si->ext_lfb_base ? k64BitFrameBuffer : 0);
  si->pages = 1;
  if (info.pixel_format == kBitMask) {
    uint8_t size, position;
    // For mask 0xf800 the lowest bit is 11 and the size 32 - 16 - 11 = 5. An empty mask gives 0
    // for both, which is usual for the reserved bits of 16-bit modes.
    set_field(info.red_mask, &size, &position);
    si->red_size = size, si->red_pos = position;
    set_field(info.green_mask, &size, &position);
    si->green_size = size, si->green_pos = position;
    set_field(info.blue_mask, &size, &position);
    si->blue_size = size, si->blue_pos = position;
    set_field(info.reserved_mask, &size, &position);
    si->rsvd_size = size, si->rsvd_pos = position;
    si->lfb_depth = si->red_size + si->green_size + si->blue_size + si->rsvd_size;
    // Lines can be longer than the visible width, so the length comes from pixels_per_scan_line:
    // 1024 pixels of 16 bits make 2048 bytes.
    si->lfb_linelength = info.pixels_per_scan_line * si->lfb_depth / 8;
  } else {
    si->red_size = si->green_size = si->blue_size = si->rsvd_size = 8;
    // Positions count from the lowest bit of a little-endian pixel, so the colour named first in
    // the format sits at 0 and the one named last at 16.
    si->red_pos = info.pixel_format == kRgb ? 0 : 16;
    si->green_pos = 8;
    si->blue_pos = info.pixel_format == kRgb ? 16 : 0;
    si->rsvd_pos = 24;
    si->lfb_depth = 32;
    si->lfb_linelength = info.pixels_per_scan_line * 4;
  }
  // Covers the unseen end of each line too: 832 pixels * 4 bytes * 600 lines = 1996800.
  si->lfb_size = uint32_t{si->lfb_linelength} * si->lfb_height;
}

// All handles with a protocol, in memory that `free` gives back.
struct handle_list {
  void* buffer = nullptr;
  // In bytes. It must be set to what a locate_handles call without a buffer reported, and fetch
  // passes it on by address, so handles are counted from it only afterwards.
  uint64_t size;
  efi_status fetch(const efi_guid& guid) {
    efi_status status = fw::allocate_pool(EfiLoaderData, size, &buffer);
    if (status != EFI_SUCCESS) return status;
    status = fw::locate_handles(guid, &size, buffer);
    // After a failed fetch nothing is left to give back; callers call free only after a successful
    // one.
    if (status != EFI_SUCCESS) free();
    return status;
  }
  void free() { fw::free_pool(buffer); }
};

// The one that the firmware's console shows on, else the first that can be used. 0: none.
fw_address find_gop(const handle_list& handles) {
  fw_address first = 0;
  for (uint64_t i = 0; i < fw::handle_count(handles.size); ++i) {
    const fw_address handle = fw::handle_at(handles.buffer, i);
    fw_address gop, console;
    if (fw::handle_protocol(handle, kGraphicsOutput, &gop) != EFI_SUCCESS) continue;
    // Judged by the mode the output is in now, since choose_mode runs only after an output is
    // picked.
    if (!is_usable(fw::gop_current(gop).info->pixel_format)) continue;
    // Only the presence of the protocol on the same handle counts; the interface itself isn't
    // used.
    if (fw::handle_protocol(handle, kConsoleOut, &console) == EFI_SUCCESS) return gop;
    if (!first) first = gop;
  }
  return first;
}

efi_status efi_pick_video_mode(screen_info* si, uint64_t size) {
  handle_list handles{.size = size};
  const efi_status status = handles.fetch(kGraphicsOutput);
  if (status != EFI_SUCCESS) return status;
  const fw_address gop = find_gop(handles);
  if (gop) {
    choose_mode(gop);
    // Asked anew, because choose_mode may have changed the mode and with it the size, format and
    // line length.
    describe(si, fw::gop_current(gop));
  }
  handles.free();
  // EFI_NOT_FOUND leaves si as it was and sends efi_setup_graphics on to the older protocol.
  return gop ? EFI_SUCCESS : EFI_NOT_FOUND;
}

void efi_setup_uga(screen_info* si, uint64_t size) {
  handle_list handles{.size = size};
  if (handles.fetch(kUgaDraw) != EFI_SUCCESS) return;
  uint32_t width = 0, height = 0;
  bool found = false, has_pci = false;
  // The first device that reports a mode is taken, a later one replaces it only if it is on PCI,
  // and the first one on PCI ends the search. With widths 640 and 641 off PCI and then 642 on it,
  // 642 is chosen.
  for (uint64_t i = 0; i < fw::handle_count(handles.size) && !has_pci; ++i) {
    const fw_address handle = fw::handle_at(handles.buffer, i);
    fw_address uga, pci;
    uint32_t this_width, this_height, depth, refresh;
    if (fw::handle_protocol(handle, kUgaDraw, &uga) != EFI_SUCCESS) continue;
    const bool on_pci = fw::handle_protocol(handle, kPciIo, &pci) == EFI_SUCCESS;
    if (fw::uga_get_mode(uga, &this_width, &this_height, &depth, &refresh) != EFI_SUCCESS ||
        (found && !on_pci))
      continue;
    width = this_width;
    height = this_height;
    found = true;
    has_pci = on_pci;
  }
  handles.free();
  if (!width && !height) return;
  // Only size and colour layout are filled in here; the address and line length stay zero from the
  // fill in efi_setup_graphics.
  si->orig_video_isVGA = kEfiFrameBuffer;
  si->lfb_depth = 32;
  si->lfb_width = width;
  si->lfb_height = height;
  si->red_size = si->green_size = si->blue_size = si->rsvd_size = 8;
  si->red_pos = 16;
  si->green_pos = 8;
  si->blue_pos = 0;
  si->rsvd_pos = 24;
}

}  // namespace

void efi_parse_video_options(const char* text) {
  while (*text) {
    // A later item overrides an earlier one: "auto,list,640x480" ends as a resolution. An item
    // that no parser takes is skipped up to its comma and keeps the earlier request.
    if (!parse_mode_number(&text) && !parse_resolution(&text) &&
        !parse_word(&text, "auto", video_request.kAuto) && !parse_word(&text, "list", video_request.kList)) {
      while (!at_end(text)) ++text;
    }
    // Steps over the comma, but not over the terminating zero, which has to end the loop.
    if (*text) ++text;
  }
}

void efi_setup_graphics(boot_params* params) {
  screen_info* si = &params->screen_info;
  // The fields that aren't described below must read as zero, and all of them do when no screen is
  // found.
  mem_fill(si, 0, sizeof(*si));
  uint64_t size = 0;
  efi_status status = fw::locate_handles(kGraphicsOutput, &size, nullptr);
  // With no buffer, this status means that handles exist and that size now holds the bytes they
  // need.
  if (status == EFI_BUFFER_TOO_SMALL) status = efi_pick_video_mode(si, size);
  if (status == EFI_SUCCESS) return;
  // The first search may have left its own size here, which would no longer go with a null buffer.
  size = 0;
  if (fw::locate_handles(kUgaDraw, &size, nullptr) == EFI_BUFFER_TOO_SMALL) efi_setup_uga(si, size);
}

efi_status efi_wait_key_press(uint64_t microseconds, fw::key* key) {
  if (!fw::has_console_in()) return EFI_UNSUPPORTED;
  fw_address timer;
  efi_status status = fw::create_timer(&timer);
  if (status != EFI_SUCCESS) return status;
  // Timers count in units of 100 ns, so 10000000 microseconds become 100000000 units.
  status = fw::set_timer(timer, microseconds * 10);
  if (status == EFI_SUCCESS) {
    // The position matters: index 0 means a key, index 1 that the time is up.
    const fw_address events[] = {fw::key_event(), timer};
    uint64_t index;
    status = fw::wait_for_event(events, 2, &index);
    if (status == EFI_SUCCESS) status = index == 0 ? fw::read_key(key) : EFI_TIMEOUT;
  }
  // Reached on every path once the timer exists, including when it couldn't be set.
  fw::close_event(timer);
  return status;
}

}  // namespace boot
