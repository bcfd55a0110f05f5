// The 16-bit set-up program, entered by loaders and on BIOSes that the emulator does not offer (loader.S
// plays both).
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <functional>

#include "boot/lib/boot_params.h"
#include "boot/tests/emulated/boots.h"

namespace matrix {
namespace {

using testing::Each;
using testing::HasSubstr;
using testing::Not;

// Boots the start of the boot image from a raw disk behind a small loader and checks what the
// setup code leaves in boot_params and on the screen. For each Case the test takes defaults for a
// Script and a setup_header, lets `prepare` change them, and patches both into the bytes of the
// disk. The Report from Boot is then unpacked into a boot_params and a screen text, which `check`
// judges. Script is copied byte for byte into the loader, so the order and the 16-bit width of its
// fields must match what loader.S reads there.
struct Script {  // at `script` in loader.S
  uint16_t ss = 0x8000, sp = 0xf000;
  uint16_t bad_smap = 0;
  uint16_t answer_e801 = 0, e801_ax = 0, e801_bx = 0;
  uint16_t fast_clock = 0;
  uint16_t next_key = 0;
};

// Empty `keys` leave next_key at 0 and `prepare` may be null, but `check` is called untested, so a
// case has to supply it.
struct Case {
  const char* name;
  const char* command_line;  // nullptr: none
  std::function<void(Script&, setup_header&, std::string& file)> prepare;
  std::string keys;
  std::function<void(const boot_params&, const Report&, const std::string& screen)> check;
};

constexpr uint32_t kCommandLine = 0x9f000;

class SetupProgram : public testing::TestWithParam<Case> {};

TEST_P(SetupProgram, CopesWith) {
  const Case& c = GetParam();
  // The two key constants name one place: byte 0x5a0 of the loader lies at 0x7c00 + 0x5a0 = 0x81a0
  // once the BIOS has loaded it, so they must change together.
  constexpr size_t kSetupSize = 0x5000, kScriptAt = 0x200, kKeysAt = 0x5a0, kKeysInMemory = 0x81a0;
  std::string loader = ReadFile(LOADER_PATH), file = ReadFile(BootImage()).substr(0, kSetupSize);
  Script script;
  setup_header header;
  std::memcpy(&header, &file[0x1f1], sizeof(header));
  header.type_of_loader = 0xff;
  header.loadflags |= 0x80;
  // Bit 0x80 above declares this field valid. The boot protocol counts it from 0x200 into the
  // segment, so this heap ends at 0xe200, below the default stack pointer of 0xf000.
  header.heap_end_ptr = 0xe000;
  header.cmd_line_ptr = c.command_line ? kCommandLine : 0;
  if (!c.keys.empty()) script.next_key = kKeysInMemory;
  // Runs between the defaults and the copies below. A case must change the header through its
  // argument, because bytes it wrote at 0x1f1 of `file` would be overwritten.
  if (c.prepare) c.prepare(script, header, file);
  std::memcpy(&file[0x1f1], &header, sizeof(header));
  std::memcpy(&loader[kScriptAt], &script, sizeof(script));
  loader.replace(kKeysAt, c.keys.size(), c.keys);
  std::string line = c.command_line ? c.command_line : "";
  // Pads the line to a whole sector; the zeros also end the string.
  line.resize(512);

  Scratch scratch;
  std::string disk = loader + file + line;
  disk.resize(1 << 20);
  WriteFile(scratch / "disk", disk);
  const Report report =
      Boot(scratch, {"-drive", "format=raw,file=" + (scratch / "disk").string(), "-serial", "null"});
  ASSERT_EQ(report["end"], "ok") << report.text;

  const std::string& hex = report["params"];
  // Two digits for each byte: with the right length, the loop below fills the whole structure and
  // no substr starts past the end.
  ASSERT_EQ(hex.size(), 2 * sizeof(boot_params));
  boot_params params;
  for (size_t i = 0; i < sizeof(params); ++i)
    reinterpret_cast<uint8_t*>(&params)[i] = std::stoi(hex.substr(2 * i, 2), nullptr, 16);
  const std::string& cells = report["screen"];
  std::string screen;
  for (size_t i = 0; i + 80 <= cells.size(); i += 80)
    screen += cells.substr(i, cells.find_last_not_of(' ', i + 79) + 1 - i) + "\n";
  c.check(params, report, screen);
}

const char* const kEddMessage = "Probing EDD (edd=off to disable)... ok";

const Case kCases[] = {
    {"AStackOfItsOwn", "earlyprintk=serial",
     [](Script& s, setup_header&, std::string&) { s = {.ss = 0x7000, .sp = 0x4000}; }, "",
     [](const boot_params& p, const Report& r, const std::string&) {
       EXPECT_GT(p.e820_entries, 3);
       EXPECT_THAT(r.text, Not(HasSubstr("WARNING")));
     }},
    {"AHeapUpToTheEndOfTheSegment", "quiet",
     [](Script& s, setup_header& h, std::string&) {
       // Assigning a whole Script also puts next_key back to 0, so a case that types keys must set
       // single fields instead.
       s = {.ss = 0x7000, .sp = 0x4000};
       h.heap_end_ptr = 0xfc00;
     },
     "",
     [](const boot_params& p, const Report&, const std::string&) {
       EXPECT_EQ(p.edd_mbr_sig_buf_entries, 1);
     }},
    {"AnAncientLoader", "earlyprintk=serial",
     [](Script& s, setup_header& h, std::string&) {
       s = {.ss = 0x7000, .sp = 0x4000};
       // Keeps bit 0, loaded high, and drops 0x80, so the setup code may not rely on heap_end_ptr.
       // The disk's EDD data is still expected below, but no MBR signature.
       h.loadflags = 1;
     },
     "",
     [](const boot_params& p, const Report& r, const std::string&) {
       EXPECT_THAT(r.text, HasSubstr("WARNING: Ancient bootloader, some functionality may be limited!\r\n"));
       EXPECT_EQ(p.edd_mbr_sig_buf_entries, 0);
       EXPECT_EQ(p.eddbuf_entries, 1);
       // The stack is 1,024 bytes, and what overruns it arrives at the end of the page.
       const auto* end = reinterpret_cast<const uint8_t*>(&p + 1);
       EXPECT_THAT(std::vector(end - 0x100, end), Each(0));
     }},
    {"TheSmallestHeapBelowTheSmallestStack", "earlyprintk=serial",
     [](Script& s, setup_header& h, std::string&) {
       // Only the segment changes: sp stays at 0xf000 and next_key survives for the keys of this
       // case.
       s.ss = 0x7000;
       h.heap_end_ptr = 0x5c60;
       h.vid_mode = 0xfffd;
     },
     "\xff"
     "\rf01\r",
     [](const boot_params& p, const Report&, const std::string&) {
       EXPECT_EQ(p.hdr.vid_mode, 0xf01);
       EXPECT_EQ(p.screen_info.orig_video_mode, 3);
       EXPECT_EQ(p.screen_info.orig_video_lines, 50);
     }},
    {"TheOldWayToPassACommandLine", "edd=off",
     [](Script&, setup_header& h, std::string& file) {
       h.cmd_line_ptr = 0;
       // Little-endian, these are the old protocol's magic 0xa33f and the offset 0xf000; with
       // segment 0x9000 that gives 0x90000 + 0xf000 = 0x9f000. The explicit length is needed
       // because of the zero byte inside.
       file.replace(0x20, 4, std::string("\x3f\xa3\x00\xf0", 4));
     },
     "",
     [](const boot_params& p, const Report&, const std::string&) {
       EXPECT_EQ(p.hdr.cmd_line_ptr, kCommandLine);
       EXPECT_EQ(p.eddbuf_entries, 0);
     }},
    {"NoCommandLine", nullptr, nullptr, "",
     [](const boot_params& p, const Report&, const std::string& screen) {
       // Without a command line the setup code is expected to act as if both debug and quiet had
       // been given: the early console speaks, and the EDD probe runs silently.
       EXPECT_THAT(screen, HasSubstr("early console in setup code"));
       EXPECT_THAT(screen, Not(HasSubstr("Probing EDD")));
       EXPECT_EQ(p.eddbuf_entries, 1);
     }},
    {"ABiosThatForgetsTheMemoryMap", "quiet", [](Script& s, setup_header&, std::string&) { s.bad_smap = 3; },
     "", [](const boot_params& p, const Report&, const std::string&) { EXPECT_EQ(p.e820_entries, 0); }},
    {"MemoryBeyond16M", "quiet",
     [](Script& s, setup_header&, std::string&) {
       s.answer_e801 = 1;
       // ax counts KiB above 1 MiB and bx blocks of 64 KiB above 16 MiB. 0x3c00 KiB are the full
       // 15 MiB, so both ranges join: 0x3c00 + 0x100 * 64 = 0x7c00.
       s.e801_ax = 0x3c00;
       s.e801_bx = 0x100;
     },
     "", [](const boot_params& p, const Report&, const std::string&) { EXPECT_EQ(p.alt_mem_k, 0x7c00u); }},
    {"MemoryWithAHole", "quiet",
     [](Script& s, setup_header&, std::string&) {
       s.answer_e801 = 1;
       // 12 MiB end short of the 16 MiB mark, so the second range is not contiguous and must not
       // be added.
       s.e801_ax = 0x3000;
       s.e801_bx = 0x100;
     },
     "", [](const boot_params& p, const Report&, const std::string&) { EXPECT_EQ(p.alt_mem_k, 0x3000u); }},

    // The divisors of the first and second port; SeaBIOS leaves the first at 12 or 1.
    {"TheSecondPortAtFullSpeed", "earlyprintk=serial,0x2f8,115200", nullptr, "",
     [](const boot_params&, const Report& r, const std::string&) {
       // 115200 / 115200 = 1. The leading space keeps the first port, which may also be at 1, from
       // matching.
       EXPECT_THAT(r["divisors"], HasSubstr(" 0001 "));
     }},
    {"TheSecondPortByName", "earlyprintk=ttyS1", nullptr, "",
     [](const boot_params&, const Report& r, const std::string&) {
       // No speed is given, and the divisor 12 stands for the default of 115200 / 12 = 9600.
       EXPECT_THAT(r["divisors"], HasSubstr(" 000c "));
     }},
    {"APortNumberOfZero", "earlyprintk=serial,0x0,57600", nullptr, "",
     [](const boot_params&, const Report& r, const std::string&) {
       // Port 0 has to fall back to the first port, hence the first four digits; 115200 / 57600 =
       // 2.
       EXPECT_EQ(r["divisors"].substr(0, 4), "0002");
     }},
    {"AConsoleWithASpeed", "console=tty0 console=uart8250,io,0x2f8,38400n8", nullptr, "",
     [](const boot_params&, const Report& r, const std::string&) {
       EXPECT_THAT(r["divisors"], HasSubstr(" 0003 "));
     }},

    {"APaletteMode", "quiet", [](Script&, setup_header& h, std::string&) { h.vid_mode = 0x301; }, "",
     [](const boot_params& p, const Report&, const std::string&) {
       const screen_info& s = p.screen_info;
       EXPECT_EQ(s.lfb_depth, 8);
       EXPECT_THAT(s.red_size, testing::AnyOf(6, 8));  // the width of the DAC
       EXPECT_THAT((std::vector{s.green_size, s.blue_size, s.rsvd_size}), Each(s.red_size));
     }},

    // The menu. 0xff stands for a moment without a key.
    {"NobodyAtTheMenu", "quiet",
     [](Script& s, setup_header& h, std::string&) {
       // Lets the 30 seconds of the prompt pass quickly.
       s.fast_clock = 1;
       h.vid_mode = 0xfffd;
     },
     "\xff",
     [](const boot_params& p, const Report&, const std::string& screen) {
       EXPECT_THAT(
           screen,
           HasSubstr("Press <ENTER> to see video modes available, <SPACE> to continue, or wait 30 sec"));
       EXPECT_EQ(p.hdr.vid_mode, 0xf04);
     }},
    {"AModeFromTheMenu", "earlyprintk=serial",
     [](Script&, setup_header& h, std::string&) { h.vid_mode = 0xfffd; },
     "\xff"
     "x\rf0x\b7\r",
     [](const boot_params& p, const Report& r, const std::string&) {
       EXPECT_THAT(
           r.text,
           HasSubstr("Mode: Resolution:  Type: Mode: Resolution:  Type: Mode: Resolution:  Type: \r\n"
                     "0 F00   80x25      VGA   1 F01   80x50      VGA   2 F02   80x43      VGA   \r\n"));
       EXPECT_THAT(r.text, HasSubstr(" 1024x768x16  VESA  "));
       EXPECT_THAT(r.text, HasSubstr("additional modes: f0x\b \b7\r\n"));
       // The `x` before Enter must not end the prompt, and the one after `f0` is taken back by the
       // backspace, which leaves f07.
       EXPECT_EQ(p.hdr.vid_mode, 0xf07);
       EXPECT_EQ(p.screen_info.orig_video_lines, 60);
     }},
    {"AnUndefinedModeAndAScan", "earlyprintk=serial",
     [](Script&, setup_header& h, std::string&) { h.vid_mode = 0x3ff; },
     "\xff"
     "\rscan\rscan\rf01zz\b\b1\r",
     [](const boot_params& p, const Report& r, const std::string&) {
       EXPECT_THAT(r.text, HasSubstr("Undefined video mode number: 3ff\r\n"));
       // This result depends on an entry holding four characters: `f01z` is full, the second z is
       // dropped, two backspaces leave `f0`, and 1 makes `f01`. Without the limit it would be
       // `f011`.
       EXPECT_EQ(p.hdr.vid_mode, 0xf01);
       EXPECT_EQ(p.screen_info.orig_video_lines, 50);
     }},
};

// The names become parts of test names, so they must be unique and consist of letters, digits or
// underscores.
INSTANTIATE_TEST_SUITE_P(All, SetupProgram, testing::ValuesIn(kCases),
                         [](const auto& c) { return c.param.name; });

}  // namespace
}  // namespace matrix
