// Old firmware: the 16-bit set-up program, then the 32-bit and 64-bit entries of the boot protocol.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "boot/tests/emulated/boots.h"

namespace matrix {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

const std::string kConsole = "earlyprintk=serial";

struct VideoRow {
  const char* option;
  uint64_t vid_mode;
  std::vector<uint64_t> text_screen;  // mode, columns, lines, font height
  uint64_t adapter = 1;
  std::vector<uint64_t> frame_buffer = {0, 0, 0};
};

class Video : public testing::TestWithParam<VideoRow> {};

TEST_P(Video, ModeIsSetAndReported) {
  const VideoRow& row = GetParam();
  const Report report = BootFromBios(kConsole + " vga=" + row.option);
  ExpectKernelIsWell(report);
  EXPECT_EQ(report.Number("vid_mode"), row.vid_mode);
  EXPECT_EQ(report.Numbers("text_screen"), row.text_screen);
  EXPECT_EQ(report.Number("adapter"), row.adapter);
  auto frame_buffer = report.Numbers("frame_buffer");
  // Only the first three numbers are compared, and a report without any becomes three zeros, the
  // default of a text mode row.
  frame_buffer.resize(3);
  EXPECT_EQ(frame_buffer, row.frame_buffer);
}

// 0x8f02 is 0x0f02 with bit 15, for the vertical end to be computed again, and 0x1950 is 25 rows *
// 256 + 80 columns. 0x317 is VESA mode 0x117: in graphics mode the set-up code does not record the
// mode again, so the text values are those from before the change. A row's name has its number in
// decimal, as in Mode65535, since test names take only letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(Bios, Video,
                         testing::Values(VideoRow{"normal", 0xffff, {3, 80, 25, 16}},
                                         VideoRow{"ext", 0xfffe, {3, 80, 50, 8}},
                                         VideoRow{"0xf06", 0xf06, {3, 80, 34, 14}},
                                         VideoRow{"0x8f02", 0x8f02, {3, 80, 43, 8}},
                                         VideoRow{"0x1950", 0x1950, {3, 80, 25, 16}},
                                         VideoRow{"0x317", 0x317, {3, 80, 25, 16}, 0x23, {1024, 768, 16}}),
                         [](const auto& row) { return "Mode" + std::to_string(row.param.vid_mode); });

TEST(Bios, WhatTheFirmwareKnowsReachesTheKernel) {
  Scratch scratch;
  // A disk with a signature at 0x1b8 of its first sector, and one without the final mark.
  std::string disk(1 << 20, '\0');
  // Little-endian, so this reads as 0x12345678 further down.
  disk.replace(0x1b8, 4, "\x78\x56\x34\x12");
  disk.replace(0x1fe, 2, "\x55\xaa");
  WriteFile(scratch / "disk", disk);
  Arguments arguments = BiosArguments(scratch, kConsole + ",0x3f8,115200 debug", kRamdisk);
  arguments.insert(arguments.end(), {"-drive", "format=raw,file=" + (scratch / "disk").string()});
  const Report report = Boot(scratch, arguments);
  ExpectKernelIsWell(report);
  EXPECT_THAT(report.text, HasSubstr("early console in setup code\r\n"));
  EXPECT_THAT(report.text, HasSubstr("Probing EDD (edd=off to disable)... ok\r\n"));
  EXPECT_EQ(report.Number("idt_limit"), 0u);
  // at() below throws if the report has no such key, so a failed start ends here with its own
  // messages.
  if (HasFailure()) return;
  EXPECT_EQ(report["ramdisk_sha256"], kRamdiskSha256);
  // The BIOS counts hard disks from 0x80.
  EXPECT_EQ(report.Number("edd"), 0x80u);
  EXPECT_EQ(report.Number("mbr_signature"), 0x12345678u);
  EXPECT_EQ(report["acpi_signature"], "ok");
  EXPECT_EQ(report["efi"], "none");
  // Each e820 entry is start, size and type, and type 1 is usable memory. The machine has 1024 MiB
  // by default, less what the firmware keeps, so over 1000 MiB must remain; alt_mem_k counts in
  // KiB, hence its shift by 10.
  uint64_t ram = 0;
  for (size_t i = 0; i < report.values.at("e820").size(); ++i)
    if (report.Numbers("e820", i)[2] == 1) ram += report.Numbers("e820", i)[1];
  EXPECT_GT(ram, 1000u << 20);
  EXPECT_GT(report.Number("alt_mem_k"), 1000u << 10);
}

// The first kernel starts a second image through the 64-bit entry. Its own page tables have as many levels as
// it was started with.
struct ChainRow {
  const char* name;
  // Options of the first kernel begin with a space, those of the second with a comma.
  const char *first, *second;
  uint64_t levels;
  const char* memory = "1024M";  // much of it: the image is loaded above 4 GB
};

class Chain : public testing::TestWithParam<ChainRow> {};

TEST_P(Chain, SecondImageCleansUpAndSwitchesPagingDepth) {
  const ChainRow& row = GetParam();
  Scratch scratch;
  // The boot image itself goes in as the RAM disk, from which the first kernel takes the second
  // image. The chain option holds the second command line with commas for its spaces, as a space
  // would end the option: ",no5lvl" arrives as " no5lvl".
  Arguments arguments = BiosArguments(
      scratch, kConsole + row.first + " chain=earlyprintk=serial" + row.second, ReadFile(BootImage()));
  arguments.insert(arguments.end(), {"-m", row.memory});
  const Report report = Boot(scratch, arguments);
  ExpectKernelIsWell(report);
  EXPECT_EQ(report["command_line"], kConsole + (row.second[0] ? " no5lvl" : ""));
  // Parse() drops what the first kernel reported once the second begins, so these are the second
  // one's levels.
  EXPECT_EQ(report.Number("paging_levels"), row.levels);
  // The page was full of the file's first bytes.
  EXPECT_EQ(report.Number("sentinel"), 0u);
  EXPECT_EQ(report["acpi_signature"], "ok");
  EXPECT_EQ(report["setup_data"], "0x1234 0x8");
}

INSTANTIATE_TEST_SUITE_P(
    Bios, Chain,
    testing::Values(ChainRow{"FiveToFive", "", "", 5}, ChainRow{"FiveToFour", "", ",no5lvl", 4},
                    ChainRow{"FourToFive", " no5lvl", "", 5}, ChainRow{"FourToFour", " no5lvl", ",no5lvl", 4},
                    // nokaslr keeps the boot parameters where loaders put them: below 4 GB.
                    ChainRow{"HighFourToFive", " nokaslr no5lvl", "", 5, "12G"},
                    ChainRow{"HighFiveToFour", " nokaslr", ",no5lvl", 4, "12G"}),
    [](const auto& row) { return row.param.name; });

class Grub : public testing::TestWithParam<const char*> {};

// The suffix selects GRUB's commands: linux and initrd use the 32-bit entry, linux16 and initrd16
// the 16-bit one.
TEST_P(Grub, StartsTheImage) {
  Scratch scratch;
  const std::string suffix = GetParam();
  const Report report = Boot(
      scratch, {"-cdrom", GrubDisk(scratch, "linux" + suffix + " /bootpack earlyprintk=serial one\ninitrd" +
                                                suffix + " /ramdisk\nboot\n")});
  ExpectKernelIsWell(report);
  EXPECT_EQ(report["command_line"], "BOOT_IMAGE=/bootpack earlyprintk=serial one");
  EXPECT_EQ(report["ramdisk_sha256"], kRamdiskSha256);
  // Only the 16-bit entry has asked the BIOS for disks.
  EXPECT_EQ(report.text.find("Probing EDD") != std::string::npos, suffix == "16");
}

INSTANTIATE_TEST_SUITE_P(Bios, Grub, testing::Values("", "16"),
                         [](const auto& row) { return *row.param ? "Entry16" : "Entry32"; });

TEST(Bios, AddressesAreRandomUnlessToldOtherwise) {
  const Report random = BootFromBios(kConsole), fixed = BootFromBios(kConsole + " nokaslr");
  ExpectKernelIsWell(random);
  ExpectKernelIsWell(fixed);
  EXPECT_THAT(fixed.text, HasSubstr("KASLR disabled: 'nokaslr' on cmdline."));
  EXPECT_EQ(fixed.Number("physical_base"), 0x1000000u);
  EXPECT_EQ(fixed.Number("virtual_base"), 0xffffffff81000000u);
  // Bit 1 of loadflags tells the kernel that its addresses were randomised.
  EXPECT_EQ(fixed.Number("loadflags") & 2, 0u);
  const Report again = BootFromBios(kConsole);
  // The two bases are compared as one string, so a single one may repeat by chance without a
  // failure.
  EXPECT_NE(random["physical_base"] + random["virtual_base"], again["physical_base"] + again["virtual_base"]);
  EXPECT_EQ(random.Number("loadflags") & 2, 2u);
}

TEST(Bios, LargeImageMovesOverItself) {
  for (const char* options : {"quiet", "quiet nokaslr"}) {
    Scratch scratch;
    ExpectKernelIsWell(Boot(scratch, {"-kernel", LARGE_PATH, "-append", options}));
  }
}

// The kernel lands high up more often than not.
TEST(Bios, MuchMemory) {
  // Nehalem has no five-level paging, so it stays at 4; max has it. 900G can start on a smaller
  // host because Boot() reserves none of it in advance.
  const struct {
    std::string memory, cpu;
    uint64_t levels;
  } cases[] = {{"12G", "Nehalem", 4}, {"900G", "max", 5}};
  for (const auto& c : cases) {
    Scratch scratch;
    const Report report =
        Boot(scratch, {"-kernel", BootImage(), "-append", "quiet", "-m", c.memory, "-cpu", c.cpu});
    ExpectKernelIsWell(report);
    EXPECT_EQ(report.Number("paging_levels"), c.levels);
  }
}

TEST(Bios, QuietIsQuiet) {
  Report report = BootFromBios(kConsole + " quiet edd=skipmbr");
  ExpectKernelIsWell(report);
  EXPECT_THAT(report.text, Not(HasSubstr("EDD")));
}

TEST(Bios, UnsuitableProcessorIsNamed) {
  // Family 6, model 13 from Intel is a Pentium M, some of which have PAE without reporting it.
  const std::string hides_pae = "qemu64,-pae,vendor=GenuineIntel,family=6,model=13",
                    sorry = "Unable to boot - please use a kernel appropriate for your CPU.\r\n";
  // Boot() stops the machine as soon as this text is on the serial port; if it never appears, the
  // run lasts until the machine ends or the limit passes, and the match fails. With forcepae the
  // boot goes on, so reaching the EDD probe is the proof.
  const struct {
    std::string cpu, options, end;
  } cases[] = {
      {"pentium3", "", "This kernel requires an x86-64 CPU, but only detected an i686 CPU.\r\n" + sorry},
      {hides_pae, "",
       "WARNING: PAE disabled. Use parameter 'forcepae' to enable at your own risk!\r\n"
       "This kernel requires the following features not present on the CPU:\r\npae \r\n" +
           sorry},
      {hides_pae, " forcepae", "WARNING: Forcing PAE in CPU flags\r\nProbing EDD"},
  };
  for (const auto& c : cases) {
    Scratch scratch;
    Arguments arguments = BiosArguments(scratch, kConsole + c.options, "");
    arguments.insert(arguments.end(), {"-cpu", c.cpu});
    EXPECT_THAT(Boot(scratch, arguments, c.end).text, HasSubstr(c.end));
  }
}

}  // namespace
}  // namespace matrix
