/*
 * Runs the video options and the frame buffer description against simulated firmware. The fixture
 * plays the graphics device: it fills the slots of a protocol with the addresses of its own
 * methods, which answer from a fixed table of modes. A test publishes that protocol, usually
 * passes an option through ModeAfter, and then checks the mode number, the screen_info or the
 * console text. The parsed option outlives a single call, so the order of cases matters and the
 * fixture's destructor resets it.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>

#include "boot/efi/efi.h"
#include "boot/tests/simulated/firmware.h"
#include "boot/tests/simulated/machine.h"

namespace boot {
namespace {

using testing::HasSubstr;

constexpr efi_guid kGraphicsOutput{
    0x9042a9de, 0x23dc, 0x4a38, {0x96, 0xfb, 0x7a, 0xde, 0xd0, 0x80, 0x51, 0x6a}};
constexpr efi_guid kUgaDraw{0x982c298b, 0xf4fa, 0x41cb, {0xb8, 0x38, 0x77, 0xaa, 0x68, 0x8f, 0xb8, 0x39}};
constexpr efi_guid kConsoleOut{0xd3b36f2c, 0xd551, 0x11d4, {0x9a, 0x46, 0x00, 0x90, 0x27, 0x3f, 0xc1, 0x4d}};

using Info = fw::gop_mode_info;
// The index is the mode number. After the first field come width, height, pixel format, the red,
// green, blue and reserved masks, and the pixels per scan line. Mode 0 has lines of 832 pixels for
// a width of 800, so a mix-up of the two shows.
const Info kModes[] = {
    {0, 800, 600, 1, 0, 0, 0, 0, 832},                          // BGR, the current one
    {0, 1024, 768, 0, 0, 0, 0, 0, 1024},                        // RGB
    {0, 1024, 768, 2, 0xf800, 0x7e0, 0x1f, 0, 1024},            // 16 bits
    {0, 640, 480, 2, 0xff0000, 0xff00, 0xff, 0xff000000, 640},  // 32 bits, by masks
    {0, 4096, 4096, 3, 0, 0, 0, 0, 4096},                       // no frame buffer
    {0, 1024, 768, 1, 0, 0, 0, 0, 1024},                        // BGR
};

struct Screen {  // a graphics output protocol; its functions take it as their first argument
  uint64_t slots[4];
  // The base lies above 4 GiB, so that both halves of the address have something to hold.
  struct {
    uint32_t count, number;
    const Info* info;
    uint64_t info_size, base, size;
  } mode = {6, 0, &kModes[0], sizeof(Info), 0x1'8000'0000, 0};
};

struct Graphics : testing::Test {
  static Graphics* current;
  Machine machine;
  Firmware firmware;
  boot_params params;
  Screen screen, other;
  efi_status set_status = EFI_SUCCESS;
  // Beyond the table, so by default no query fails.
  uint32_t missing_mode = 99;

  Graphics() {
    current = this;
    // Filled with junk, so that a field which efi_setup_graphics fails to clear is noticed.
    memset(&params, 0xee, sizeof(params));
    // The slots follow the protocol's layout: query, set, a block transfer that isn't filled in
    // here, and the pointer to the mode.
    for (Screen* s : {&screen, &other}) {
      s->slots[0] = NativeAddress<&Graphics::Query>();
      s->slots[1] = NativeAddress<&Graphics::Set>();
      s->slots[3] = reinterpret_cast<uint64_t>(&s->mode);
    }
  }
  // The request is kept outside the fixture and would leak into the next test. Asking for mode 0,
  // which screens start in, makes it harmless.
  ~Graphics() { efi_parse_video_options("mode=0"); }

  uint64_t Query(Screen* from, uint64_t number, uint64_t* size, Info** info) {
    if (number == missing_mode) return EFI_DEVICE_ERROR;
    EXPECT_LT(number, from->mode.count);
    // A pool copy rather than a pointer into kModes, because the code under test frees what it
    // gets.
    void* copy;
    fw::allocate_pool(EfiLoaderData, sizeof(Info), &copy);
    *info = static_cast<Info*>(copy);
    **info = kModes[number];
    *size = sizeof(Info);
    return EFI_SUCCESS;
  }
  // The info pointer moves along with the number, as the description is read from it after the
  // switch.
  uint64_t Set(Screen* on, uint64_t number) {
    if (set_status) return set_status;
    on->mode.number = number;
    on->mode.info = &kModes[number];
    return EFI_SUCCESS;
  }
  // The word behind the function's address in the protocol serves as the width, so each device can
  // report its own.
  uint64_t GetMode(uint64_t* uga, uint32_t* width, uint32_t* height, uint32_t* depth, uint32_t* refresh) {
    *width = uga[1];
    *height = 480;
    *depth = *refresh = 0;
    return EFI_SUCCESS;
  }
  uint32_t ModeAfter(const char* option) {
    // Back to mode 0 first, or a switch made by an earlier case would decide what counts as
    // current.
    screen.mode.number = 0;
    screen.mode.info = &kModes[0];
    efi_parse_video_options(option);
    efi_setup_graphics(&params);
    return screen.mode.number;
  }
  // Position and size in turn, for red, green, blue and reserved.
  std::vector<int> Colours() {
    const screen_info& si = params.screen_info;
    return {si.red_pos,  si.red_size,  si.green_pos, si.green_size,
            si.blue_pos, si.blue_size, si.rsvd_pos,  si.rsvd_size};
  }
};
Graphics* Graphics::current;

TEST_F(Graphics, ModeByOption) {
  firmware.Publish(kGraphicsOutput, &screen);
  // The cases build on each other: "mode=3x" gives 3 only because the request before it stands.
  // "1024x768" takes the lowest of modes 1, 2 and 5, and "auto" passes over the larger mode 4
  // because it has no frame buffer.
  const struct {
    const char* option;
    uint32_t mode;
    const char* message;
  } cases[] = {
      {"mode=0x3", 3, ""},
      {"mode=03", 3, ""},
      {"mode=3x", 3, ""},  // an item that makes no sense changes nothing
      {"mode=6", 0, "Requested mode is invalid"},
      {"mode=4", 0, "Invalid PixelFormat"},
      {"800x600", 0, ""},
      {"800x600-rgb", 0, "Couldn't find requested mode"},
      {"1024x768", 1, ""},
      {"1024x768-bgr", 5, ""},
      {"1024x768-16", 2, ""},
      {"1024x768-24", 0, "Couldn't find requested mode"},
      {"4096x4096", 0, "Couldn't find requested mode"},
      {"auto", 1, ""},
      {"auto,list,640x480", 3, ""},
      {"640x480,foo,autox", 3, ""},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(ModeAfter(c.option), c.mode) << c.option;
    // Cases without a message must leave the console empty.
    EXPECT_EQ(firmware.TakeConsole(), *c.message ? "EFI stub: ERROR: " + std::string(c.message) + "\n" : "")
        << c.option;
  }
  // Mode 3 is in range but its query now fails, which is a different message from an invalid
  // number.
  missing_mode = 3;
  EXPECT_EQ(ModeAfter("mode=3"), 0u);
  EXPECT_EQ(firmware.TakeConsole(), "EFI stub: ERROR: Couldn't get mode information\n");
  set_status = EFI_DEVICE_ERROR;
  EXPECT_EQ(ModeAfter("mode=1"), 0u);
  EXPECT_EQ(firmware.TakeConsole(), "EFI stub: ERROR: Failed to set requested mode\n");
}

TEST_F(Graphics, ListOfModes) {
  firmware.Publish(kGraphicsOutput, &screen);
  // A mode whose query fails is left out of the list, though the heading still counts it as 0-5.
  missing_mode = 5;
  ModeAfter("list");
  const std::string list =
      "Available graphics modes are 0-5\n  * = current mode\n  - = unusable mode\n"
      "Mode   0 * : Resolution 800x600-bgr\n"
      "Mode   1   : Resolution 1024x768-rgb\n"
      "Mode   2   : Resolution 1024x768-16\n"
      "Mode   3   : Resolution 640x480-32\n"
      "Mode   4  -: Resolution 4096x4096-blt\n"
      "\nPress any key to continue (or wait 10 seconds)\n<timer 10 s>";
  EXPECT_EQ(firmware.TakeConsole(), list);
  // A key ends the wait early but changes nothing in the text.
  firmware.key_pressed = true;
  ModeAfter("list");
  EXPECT_EQ(firmware.TakeConsole(), list);
  // An error other than a timeout must lead to the message and the plain delay.
  firmware.failures = {{"WaitForEvent", EFI_UNSUPPORTED}};
  ModeAfter("list");
  EXPECT_EQ(firmware.TakeConsole(),
            list + "EFI stub: ERROR: Unable to read key, continuing in 10 seconds\n<stall 10 s>");
}

TEST_F(Graphics, FrameBufferIsDescribed) {
  const screen_info& si = params.screen_info;
  firmware.Publish(kGraphicsOutput, &screen);
  ModeAfter("mode=0");
  EXPECT_EQ(si.orig_video_isVGA, 0x70);
  // Checks both at once: 800 * 10000 + 600 = 8000600.
  EXPECT_EQ(si.lfb_width * 10000 + si.lfb_height, 800 * 10000 + 600);
  EXPECT_EQ(si.lfb_depth, 32);
  EXPECT_EQ(si.lfb_linelength, 832 * 4);
  EXPECT_EQ(si.lfb_size, 832u * 4 * 600);
  EXPECT_EQ(si.lfb_base, 0x80000000u);
  EXPECT_EQ(si.ext_lfb_base, 1u);
  EXPECT_EQ(si.capabilities, 3u);
  EXPECT_EQ(si.pages, 1);
  // Not set by the description, so 0 shows that the junk was cleared.
  EXPECT_EQ(si.orig_x, 0);
  EXPECT_EQ(Colours(), (std::vector<int>{16, 8, 8, 8, 0, 8, 24, 8}));
  // Below 4 GiB the upper half is 0, and the 64-bit flag must go: capabilities drop from 3 to 1.
  screen.mode.base = 0xc0000000;
  ModeAfter("mode=1");
  EXPECT_EQ(si.capabilities, 1u);
  EXPECT_EQ(Colours(), (std::vector<int>{0, 8, 8, 8, 16, 8, 24, 8}));
  ModeAfter("mode=2");
  EXPECT_EQ(si.lfb_depth, 16);
  EXPECT_EQ(si.lfb_linelength, 2048);
  // Five bits at 11, six at 5 and five at 0, from masks 0xf800, 0x7e0 and 0x1f; the empty reserved
  // mask gives 0 and 0.
  EXPECT_EQ(Colours(), (std::vector<int>{11, 5, 5, 6, 0, 5, 0, 0}));
}

TEST_F(Graphics, TheConsolesScreenIsPreferred) {
  screen.mode.info = &kModes[4];  // unusable
  firmware.Publish(kGraphicsOutput, &screen);
  efi_setup_graphics(&params);
  EXPECT_EQ(params.screen_info.orig_video_isVGA, 0);
  screen.mode.info = &kModes[0];
  other.mode.info = &kModes[1];
  // With two usable screens the first wins, until the console protocol is put on this same handle.
  const uint64_t handle = firmware.Publish(kGraphicsOutput, &other);
  efi_setup_graphics(&params);
  EXPECT_EQ(params.screen_info.lfb_width, 800);
  firmware.Publish(kConsoleOut, &other, handle);
  efi_setup_graphics(&params);
  EXPECT_EQ(params.screen_info.lfb_width, 1024);
}

TEST_F(Graphics, OlderProtocol) {
  efi_setup_graphics(&params);
  const screen_info nothing{};
  EXPECT_EQ(memcmp(&params.screen_info, &nothing, sizeof(nothing)), 0);
  const uint64_t get_mode = NativeAddress<&Graphics::GetMode>();
  // The widths differ only to tell which device was chosen. Devices stay published from one call
  // to the next, so each check sees all the earlier ones as well.
  uint64_t ugas[][2] = {{get_mode, 640}, {get_mode, 641}, {get_mode, 642}, {get_mode, 643}};
  const auto width_with = [&](uint64_t* uga, bool on_pci) {
    const uint64_t handle = firmware.Publish(kUgaDraw, uga);
    if (on_pci) firmware.Publish(kPciIo, uga, handle);
    efi_setup_graphics(&params);
    return params.screen_info.lfb_width;
  };
  EXPECT_EQ(width_with(ugas[0], false), 640);
  EXPECT_EQ(width_with(ugas[1], false), 640);
  EXPECT_EQ(width_with(ugas[2], true), 642);
  // The first device on PCI stays chosen when another one on PCI follows.
  EXPECT_EQ(width_with(ugas[3], true), 642);
  EXPECT_EQ(params.screen_info.orig_video_isVGA, 0x70);
  EXPECT_EQ(Colours(), (std::vector<int>{16, 8, 8, 8, 0, 8, 24, 8}));
}

}  // namespace
}  // namespace boot
