#include "boot/efi.h"
#include "boot/guids.h"
#include "boot/hw.h"

namespace boot {
namespace {

constexpr efi_guid kGraphicsOutput{
    0x9042a9de, 0x23dc, 0x4a38, {0x96, 0xfb, 0x7a, 0xde, 0xd0, 0x80, 0x51, 0x6a}};
constexpr efi_guid kUgaDraw{0x982c298b, 0xf4fa, 0x41cb, {0xb8, 0x38, 0x77, 0xaa, 0x68, 0x8f, 0xb8, 0x39}};
constexpr efi_guid kConsoleOutDevice{
    0xd3b36f2c, 0xd551, 0x11d4, {0x9a, 0x46, 0x00, 0x90, 0x27, 0x3f, 0xc1, 0x4d}};

constexpr uint8_t kVideoTypeEfi = 0x70;
constexpr uint32_t kSkipQuirks = 1, k64BitBase = 2;  // screen_info::capabilities

enum pixel_format : uint32_t { kRgb = 0, kBgr = 1, kBitMask = 2, kBltOnly = 3 };
bool is_usable(const fw::gop_mode_info& mode) { return mode.pixel_format <= kBitMask; }

// ---- What the user asked for
// ------------------------------------------------------------------------------------

enum request_kind : uint32_t { kNoRequest, kModeNumber, kResolution, kAuto, kList };
constexpr int32_t kAnyFormat = -1;
struct {
  request_kind kind;
  uint32_t mode_or_width, height;
  int32_t format;
  uint8_t depth;  // 0: any
} video_request;

bool skip_word(const char** text, const char* word) {
  const size_t length = str_length(word);
  if (str_compare_n(*text, word, length) != 0) return false;
  *text += length;
  return true;
}

bool at_end_of_item(const char* text) { return !*text || *text == ','; }
bool is_digit(char c) { return c >= '0' && c <= '9'; }

uint32_t take_number(const char** text, unsigned base) {
  char* end;
  const uint32_t number = parse_u64(*text, &end, base);
  *text = end;
  return number;
}

bool parse_mode(const char* text) {
  if (!skip_word(&text, "mode=") || !is_digit(*text)) return false;
  const uint32_t mode = take_number(&text, 0);
  if (!at_end_of_item(text)) return false;
  video_request = {kModeNumber, mode, 0, 0, 0};
  return true;
}

bool parse_resolution(const char* text) {
  if (!is_digit(*text)) return false;
  const uint32_t width = take_number(&text, 10);
  if (!skip_word(&text, "x") || !is_digit(*text)) return false;
  const uint32_t height = take_number(&text, 10);
  int32_t format = kAnyFormat;
  uint8_t depth = 0;
  if (skip_word(&text, "-")) {
    if (skip_word(&text, "rgb")) {
      format = kRgb;
    } else if (skip_word(&text, "bgr")) {
      format = kBgr;
    } else if (is_digit(*text)) {
      depth = take_number(&text, 10);
    } else {
      return false;
    }
  }
  if (!at_end_of_item(text)) return false;
  video_request = {kResolution, width, height, format, depth};
  return true;
}

bool parse_keyword(const char* text, const char* word, request_kind kind) {
  if (!skip_word(&text, word) || !at_end_of_item(text)) return false;
  video_request = {kind, 0, 0, 0, 0};
  return true;
}

// ---- Modes
// ---------------------------------------------------------------------------------------------------------

struct mask_extent {
  uint8_t position, size;
};
mask_extent extent_of(uint32_t mask) {
  if (!mask) return {0, 0};
  const uint8_t lowest = __builtin_ctz(mask), highest = 31 - __builtin_clz(mask);
  return {lowest, uint8_t(highest - lowest + 1)};
}

uint8_t depth_of(const fw::gop_mode_info& mode) {
  if (mode.pixel_format != kBitMask) return 32;
  return extent_of(mode.red_mask | mode.green_mask | mode.blue_mask | mode.reserved_mask).size;
}

bool query(fw_address gop, uint32_t number, fw::gop_mode_info* mode) {
  fw::gop_mode_info* info;
  if (fw::gop_query(gop, number, &info)) return false;
  *mode = *info;
  fw::free_pool(info);
  return true;
}

uint32_t choose_by_number(fw_address gop, const fw::gop_mode& current) {
  const uint32_t wanted = video_request.mode_or_width;
  fw::gop_mode_info mode;
  if (wanted == current.mode) return wanted;
  if (wanted >= current.max_mode) {
    efi_log(EFI_ERROR "Requested mode is invalid\n");
  } else if (!query(gop, wanted, &mode)) {
    efi_log(EFI_ERROR "Couldn't get mode information\n");
  } else if (!is_usable(mode)) {
    efi_log(EFI_ERROR "Invalid PixelFormat\n");
  } else {
    return wanted;
  }
  return current.mode;
}

bool is_requested_resolution(const fw::gop_mode_info& mode) {
  return mode.width == video_request.mode_or_width && mode.height == video_request.height &&
         (video_request.format == kAnyFormat || uint32_t(video_request.format) == mode.pixel_format) &&
         (!video_request.depth || video_request.depth == depth_of(mode));
}

uint32_t choose_by_resolution(fw_address gop, const fw::gop_mode& current) {
  if (is_requested_resolution(*current.info)) return current.mode;
  for (uint32_t i = 0; i < current.max_mode; ++i) {
    fw::gop_mode_info mode;
    if (i != current.mode && query(gop, i, &mode) && is_usable(mode) && is_requested_resolution(mode))
      return i;
  }
  efi_log(EFI_ERROR "Couldn't find requested mode\n");
  return current.mode;
}

uint32_t choose_largest(fw_address gop, const fw::gop_mode& current) {
  uint32_t best = current.mode, best_area = current.info->width * current.info->height;
  uint8_t best_depth = depth_of(*current.info);
  for (uint32_t i = 0; i < current.max_mode; ++i) {
    fw::gop_mode_info mode;
    if (i == current.mode || !query(gop, i, &mode) || !is_usable(mode)) continue;
    const uint32_t area = mode.width * mode.height;
    const uint8_t depth = depth_of(mode);
    if (area < best_area || (area == best_area && depth <= best_depth)) continue;
    best = i;
    best_area = area;
    best_depth = depth;
  }
  return best;
}

void list_modes(fw_address gop, const fw::gop_mode& current) {
  static constexpr char kFormats[][4] = {"rgb", "bgr", "", "blt", "xxx"};
  efi_log("Available graphics modes are 0-%u\n", current.max_mode - 1);
  efi_log("  * = current mode\n  - = unusable mode\n");
  for (uint32_t i = 0; i < current.max_mode; ++i) {
    fw::gop_mode_info mode;
    if (!query(gop, i, &mode)) continue;
    const uint8_t depth = mode.pixel_format == kBitMask ? depth_of(mode) : 0;
    efi_log("Mode %3u %c%c: Resolution %ux%u-%s%.0hhu\n", i, i == current.mode ? '*' : ' ',
            is_usable(mode) ? ' ' : '-', mode.width, mode.height,
            kFormats[mode.pixel_format <= kBltOnly ? mode.pixel_format : 4], depth);
  }
  constexpr uint64_t kTenSeconds = 10'000'000;
  efi_log("\nPress any key to continue (or wait 10 seconds)\n");
  fw::key key;
  const efi_status status = efi_wait_key_press(kTenSeconds, &key);
  if (status == EFI_SUCCESS || status == EFI_TIMEOUT) return;
  efi_log(EFI_ERROR "Unable to read key, continuing in 10 seconds\n");
  fw::stall(kTenSeconds);
}

void set_requested_mode(fw_address gop) {
  const fw::gop_mode current = fw::gop_current(gop);
  uint32_t chosen = current.mode;
  switch (video_request.kind) {
    case kModeNumber:
      chosen = choose_by_number(gop, current);
      break;
    case kResolution:
      chosen = choose_by_resolution(gop, current);
      break;
    case kAuto:
      chosen = choose_largest(gop, current);
      break;
    case kList:
      list_modes(gop, current);
      break;
    default:
      break;
  }
  if (chosen != current.mode && fw::gop_set(gop, chosen)) efi_log(EFI_ERROR "Failed to set requested mode\n");
}

// ---- Description for the kernel
// ---------------------------------------------------------------------------------------

void describe_colours(screen_info* screen, mask_extent red, mask_extent green, mask_extent blue,
                      mask_extent reserved) {
  screen->red_pos = red.position;
  screen->red_size = red.size;
  screen->green_pos = green.position;
  screen->green_size = green.size;
  screen->blue_pos = blue.position;
  screen->blue_size = blue.size;
  screen->rsvd_pos = reserved.position;
  screen->rsvd_size = reserved.size;
}

void describe_gop(screen_info* screen, const fw::gop_mode& mode) {
  const fw::gop_mode_info& info = *mode.info;
  screen->orig_video_isVGA = kVideoTypeEfi;
  screen->lfb_width = info.width;
  screen->lfb_height = info.height;
  screen->lfb_base = mode.frame_buffer_base;
  screen->ext_lfb_base = mode.frame_buffer_base >> 32;
  screen->pages = 1;
  screen->capabilities = kSkipQuirks | (screen->ext_lfb_base ? k64BitBase : 0);

  if (info.pixel_format == kBitMask) {
    describe_colours(screen, extent_of(info.red_mask), extent_of(info.green_mask), extent_of(info.blue_mask),
                     extent_of(info.reserved_mask));
    screen->lfb_depth = screen->red_size + screen->green_size + screen->blue_size + screen->rsvd_size;
  } else {
    const bool rgb = info.pixel_format == kRgb;
    describe_colours(screen, {uint8_t(rgb ? 0 : 16), 8}, {8, 8}, {uint8_t(rgb ? 16 : 0), 8}, {24, 8});
    screen->lfb_depth = 32;
  }
  screen->lfb_linelength = info.pixels_per_scan_line * screen->lfb_depth / 8;
  screen->lfb_size = uint32_t{screen->lfb_linelength} * screen->lfb_height;
}

// All handles that carry a protocol; to be freed. `size` is what the firmware asked for.
efi_status fetch_handles(const efi_guid& protocol, uint64_t* size, void** handles) {
  if (const efi_status status = fw::allocate_pool(EfiLoaderData, *size, handles)) return status;
  const efi_status status = fw::locate_handles(protocol, size, *handles);
  if (status) fw::free_pool(*handles);
  return status;
}

// The one that shows the console, else the first that has a frame buffer.
fw_address choose_gop(const void* handles, uint64_t count) {
  fw_address first = 0;
  for (uint64_t i = 0; i < count; ++i) {
    const fw_address handle = fw::handle_at(handles, i);
    fw_address gop, console;
    if (fw::handle_protocol(handle, kGraphicsOutput, &gop) || !is_usable(*fw::gop_current(gop).info))
      continue;
    if (fw::handle_protocol(handle, kConsoleOutDevice, &console) == EFI_SUCCESS) return gop;
    if (!first) first = gop;
  }
  return first;
}

efi_status efi_pick_video_mode(screen_info* screen, uint64_t size) {
  void* handles;
  if (const efi_status status = fetch_handles(kGraphicsOutput, &size, &handles)) return status;
  const fw_address gop = choose_gop(handles, fw::handle_count(size));
  if (gop) {
    set_requested_mode(gop);
    describe_gop(screen, fw::gop_current(gop));
  }
  fw::free_pool(handles);
  return gop ? EFI_SUCCESS : EFI_NOT_FOUND;
}

void efi_setup_uga(screen_info* screen, uint64_t size) {
  void* handles;
  if (fetch_handles(kUgaDraw, &size, &handles)) return;
  uint32_t width = 0, height = 0;
  bool found = false;
  for (uint64_t i = 0; i < fw::handle_count(size); ++i) {
    const fw_address handle = fw::handle_at(handles, i);
    fw_address uga, pci;
    if (fw::handle_protocol(handle, kUgaDraw, &uga)) continue;
    const bool on_pci = fw::handle_protocol(handle, kPciIo, &pci) == EFI_SUCCESS;
    uint32_t w, h, depth, refresh;
    if (fw::uga_get_mode(uga, &w, &h, &depth, &refresh) || (found && !on_pci)) continue;
    width = w;
    height = h;
    found = true;
    if (on_pci) break;
  }
  fw::free_pool(handles);
  if (!width && !height) return;
  screen->orig_video_isVGA = kVideoTypeEfi;
  screen->lfb_depth = 32;
  screen->lfb_width = width;
  screen->lfb_height = height;
  describe_colours(screen, {16, 8}, {8, 8}, {0, 8}, {24, 8});
}

}  // namespace

void efi_parse_video_options(const char* text) {
  while (*text) {
    parse_mode(text) || parse_resolution(text) || parse_keyword(text, "auto", kAuto) ||
        parse_keyword(text, "list", kList);
    while (!at_end_of_item(text)) ++text;
    if (*text) ++text;
  }
}

void efi_setup_graphics(boot_params* params) {
  screen_info* screen = &params->screen_info;
  mem_fill(screen, 0, sizeof(*screen));
  uint64_t size = 0;
  efi_status status = fw::locate_handles(kGraphicsOutput, &size, nullptr);
  if (status == EFI_BUFFER_TOO_SMALL) status = efi_pick_video_mode(screen, size);
  if (status == EFI_SUCCESS) return;
  size = 0;
  if (fw::locate_handles(kUgaDraw, &size, nullptr) == EFI_BUFFER_TOO_SMALL) efi_setup_uga(screen, size);
}

efi_status efi_wait_key_press(uint64_t microseconds, fw::key* key) {
  if (!fw::has_console_in()) return EFI_UNSUPPORTED;
  fw_address timer;
  if (const efi_status status = fw::create_timer(&timer)) return status;
  efi_status status = fw::set_timer(timer, microseconds * 10);
  if (!status) {
    const fw_address events[] = {fw::key_event(), timer};
    uint64_t index;
    status = fw::wait_for_event(events, 2, &index);
    if (!status) status = index == 0 ? fw::read_key(key) : EFI_TIMEOUT;
  }
  fw::close_event(timer);
  return status;
}

}  // namespace boot
