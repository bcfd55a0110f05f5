// Old firmware: the 16-bit set-up program, then the 32-bit and 64-bit entries of the boot protocol.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "boot/matrix/boots.h"

namespace matrix {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

const std::string kConsole = "earlyprintk=serial";

// The defaults describe a plain text mode; only a graphics row has to name another adapter and a
// frame buffer.
struct VideoRow {
  const char* option;
  uint64_t vid_mode;
  std::vector<uint64_t> text_screen;  // mode, columns, lines, font height
  uint64_t adapter = 1;
  std::vector<uint64_t> frame_buffer = {0, 0, 0};
};

class Video : public testing::TestWithParam<VideoRow> {};

// Boots once per row with the `vga=` option and compares what the started kernel reports with the
// row.
TEST_P(Video, ModeIsSetAndReported) {
  const VideoRow& row = GetParam();
  const Report report = BootFromBios(kConsole + " vga=" + row.option);
  ExpectKernelIsWell(report);
  EXPECT_EQ(report.Number("vid_mode"), row.vid_mode);
  EXPECT_EQ(report.Numbers("text_screen"), row.text_screen);
  EXPECT_EQ(report.Number("adapter"), row.adapter);
  auto frame_buffer = report.Numbers("frame_buffer");
  // Only the first three numbers, width, height and depth, are compared; a shorter list is filled
  // up with zeros.
  frame_buffer.resize(3);
  EXPECT_EQ(frame_buffer, row.frame_buffer);
}

// Test names are built from vid_mode in decimal, so 0xf06 becomes Mode3846, and two rows must not
// share a vid_mode. The 0x317 row still expects the 80x25 text screen next to its 1024x768 frame
// buffer.
INSTANTIATE_TEST_SUITE_P(Bios, Video,
                         testing::Values(VideoRow{"normal", 0xffff, {3, 80, 25, 16}},
                                         VideoRow{"ext", 0xfffe, {3, 80, 50, 8}},
                                         VideoRow{"0xf06", 0xf06, {3, 80, 34, 14}},
                                         VideoRow{"0x8f02", 0x8f02, {3, 80, 43, 8}},
                                         VideoRow{"0x1950", 0x1950, {3, 80, 25, 16}},
                                         VideoRow{"0x317", 0x317, {3, 80, 25, 16}, 0x23, {1024, 768, 16}}),
                         [](const auto& row) { return "Mode" + std::to_string(row.param.vid_mode); });

// Follows firmware data through the set-up program to the kernel's report: disk signature, memory
// map, ACPI and the ram disk.
TEST(Bios, WhatTheFirmwareKnowsReachesTheKernel) {
  Scratch scratch;
  // A disk with a signature at 0x1b8 of its first sector, and one without the final mark.
  std::string disk(1 << 20, '\0');
  // Stored low byte first, so the kernel must report 0x12345678 below.
  disk.replace(0x1b8, 4, "\x78\x56\x34\x12");
  // The boot mark fills the last two bytes of the 512-byte sector.
  disk.replace(0x1fe, 2, "\x55\xaa");
  WriteFile(scratch / "disk", disk);
  Arguments arguments = BiosArguments(scratch, kConsole + ",0x3f8,115200 debug", "ram disk");
  arguments.insert(arguments.end(), {"-drive", "format=raw,file=" + (scratch / "disk").string()});
  const Report report = Boot(scratch, arguments);
  ExpectKernelIsWell(report);
  EXPECT_THAT(report.text, HasSubstr("early console in setup code\r\n"));
  EXPECT_THAT(report.text, HasSubstr("Probing EDD (edd=off to disable)... ok\r\n"));
  EXPECT_EQ(report.Number("idt_limit"), 0u);
  // The checks below read more report fields, which are of no use once the basic ones have failed.
  if (HasFailure()) return;
  EXPECT_EQ(report["ramdisk_sha256"], "6206c7bfe88d1632cc25a444732392015a716b1620c8be8953479a266ef32550");
  // 0x80 is the BIOS number of the first hard disk.
  EXPECT_EQ(report.Number("edd"), 0x80u);
  EXPECT_EQ(report.Number("mbr_signature"), 0x12345678u);
  EXPECT_EQ(report["acpi_signature"], "ok");
  EXPECT_EQ(report["efi"], "none");
  // Each e820 entry is start, size and type; type 1 is usable memory, so only those sizes are
  // added up.
  uint64_t ram = 0;
  for (size_t i = 0; i < report.values.at("e820").size(); ++i)
    if (report.Numbers("e820", i)[2] == 1) ram += report.Numbers("e820", i)[1];
  EXPECT_GT(ram, 1000u << 20);
  // This field counts in KiB, so the bound is the same 1000 MiB as for the sum in bytes above.
  EXPECT_GT(report.Number("alt_mem_k"), 1000u << 10);
}

// Looks for the absence of the probing line that the test above requires, while the kernel must
// still start properly.
TEST(Bios, QuietIsQuiet) {
  Report report = BootFromBios(kConsole + " quiet edd=skipmbr");
  ExpectKernelIsWell(report);
  EXPECT_THAT(report.text, Not(HasSubstr("EDD")));
}

// A processor without 64-bit mode must end in the refusal message, so there is no kernel report to
// check, only the console text.
TEST(Bios, UnsuitableProcessorIsNamed) {
  Scratch scratch;
  Arguments arguments = BiosArguments(scratch, kConsole, "");
  arguments.insert(arguments.end(), {"-cpu", "pentium3"});
  const Report report = Boot(scratch, arguments, "appropriate for your CPU.\r\n");
  EXPECT_THAT(report.text, HasSubstr("This kernel requires an x86-64 CPU, but only detected an i686 CPU.\r\n"
                                     "Unable to boot - please use a kernel appropriate for your CPU.\r\n"));
}

}  // namespace
}  // namespace matrix
