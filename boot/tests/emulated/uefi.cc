// UEFI firmware of both widths, and boot loaders on it.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "boot/tests/emulated/boots.h"

namespace matrix {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// Boots the image under 64-bit and 32-bit UEFI firmware in the emulator, started directly, by a
// launcher or by GRUB, and checks the report that comes back. Each test joins argument lists for
// firmware, disk and kernel with operator+, passes them to Boot, and compares single values of the
// Report. ExpectFirmwareIsDescribed holds the checks shared by the starts that must hand the
// firmware's tables and memory map on. A Scratch holds the files of a boot and is declared before
// whatever uses them.
constexpr uint64_t kSecureBootDisabled = 2, kSecureBootEnabled = 3;

// The left operand is a copy, so the operands stay unchanged, and the order of the arguments is
// kept.
Arguments operator+(Arguments a, const Arguments& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

Arguments Firmware64(const Scratch& scratch) {
  return Firmware(scratch, "OVMF_CODE_4M.fd", "OVMF_VARS_4M.fd");
}
Arguments Firmware32(const Scratch& scratch) {
  return Firmware(scratch, "OVMF32_CODE_4M.secboot.fd", "OVMF32_VARS_4M.fd");
}
// Firmware that trusts the key which its package ships for tests.
Arguments SecureFirmware(const Scratch& scratch) {
  // The secboot build keeps its variables behind system management mode, so the machine needs SMM
  // and a flash device that accepts writes only from there.
  return Firmware(scratch, "OVMF_CODE_4M.secboot.fd", "OVMF_VARS_4M.snakeoil.fd") +
         Arguments{"-M", "q35,smm=on", "-global", "driver=cfi.pflash01,property=secure,value=on"};
}

// A disk without partitions: firmware starts EFI/BOOT/BOOTX64.EFI or BOOTIA32.EFI on it.
Arguments Disk(const Scratch& scratch,
               const std::vector<std::pair<std::string, std::filesystem::path>>& files) {
  // The name is fixed, so a Scratch has room for one such disk.
  const std::string disk = scratch / "disk.img";
  WriteFile(disk, "");
  std::filesystem::resize_file(disk, 64 << 20);
  RunTool({"mformat", "-i", disk, "-F", "::"});
  // mcopy does not create directories. Names in `files` can therefore only lie in the root, EFI or
  // EFI/BOOT.
  RunTool({"mmd", "-i", disk, "::/EFI", "::/EFI/BOOT"});
  for (const auto& [name, content] : files) RunTool({"mcopy", "-i", disk, content, "::/" + name});
  return {"-drive", "format=raw,file=" + disk};
}

void ExpectFirmwareIsDescribed(const Report& report, uint64_t width) {
  ExpectKernelIsWell(report);
  EXPECT_EQ(report.Numbers("efi").at(0), width);
  EXPECT_EQ(report["system_table"], "ok");
  EXPECT_NE(report["memory_map_table"], "");
  uint64_t ram = 0;
  // An e820 entry is start, size and type; type 1 is usable RAM. Summing the sizes makes the check
  // independent of how the firmware splits its map.
  for (size_t i = 0; i < report.values.at("e820").size(); ++i)
    if (report.Numbers("e820", i)[2] == 1) ram += report.Numbers("e820", i)[1];
  EXPECT_GT(ram, 950u << 20);
}

TEST(Uefi, StartsTheImageAsAnApplication) {
  Scratch scratch;
  const Report report =
      Boot(scratch, Firmware64(scratch) + BiosArguments(scratch, "earlyprintk=serial one", kRamdisk));
  ExpectFirmwareIsDescribed(report, 64);
  EXPECT_THAT(report.text,
              HasSubstr("EFI stub: Loaded initrd from LINUX_EFI_INITRD_MEDIA_GUID device path\r\n"));
  // The test passes no `initrd=initrd`; it is added on the way to the stub. The RAM disk still has
  // to come from the device path, as the message above shows.
  EXPECT_EQ(report["command_line"], "earlyprintk=serial one initrd=initrd");
  EXPECT_EQ(report["ramdisk_sha256"], kRamdiskSha256);
  // 0x70 is the adapter type for an EFI frame buffer.
  EXPECT_EQ(report.Number("adapter"), 0x70u);
  // Width, height, depth, bytes per line, address and size: 1280 pixels of 4 bytes make lines of
  // 5120 bytes.
  EXPECT_THAT(report.Numbers("frame_buffer"), ElementsAre(1280, 800, 32, 5120, 0xc0000000, 5120 * 800));
  EXPECT_EQ(report.Number("secure_boot"), kSecureBootDisabled);
  EXPECT_EQ(report.Number("paging_levels"), 5u);
  // Bit 1 records that the kernel's address was randomized; under nokaslr in the next test it must
  // be 0.
  EXPECT_EQ(report.Number("loadflags"), 2u);
}

TEST(Uefi, OptionsOfTheImageItself) {
  Scratch scratch;
  const Report report =
      Boot(scratch,
           Firmware64(scratch) +
               BiosArguments(scratch, "quiet nokaslr no5lvl noinitrd efi=disable_early_pci_dma", kRamdisk));
  ExpectFirmwareIsDescribed(report, 64);
  EXPECT_THAT(report.text, Not(HasSubstr("EFI stub")));
  // The address the kernel is linked for: 0xffffffff80000000 plus 16 MiB.
  EXPECT_EQ(report.Number("virtual_base"), 0xffffffff81000000u);
  EXPECT_EQ(report.Number("loadflags"), 0u);
  EXPECT_EQ(report.Number("paging_levels"), 4u);
  // A RAM disk is offered, but noinitrd must keep the stub from loading it.
  EXPECT_EQ(report["ramdisk"], "0x0 0x0");
}

TEST(Uefi, PlainProcessorWithMuchMemory) {
  Scratch scratch;
  // 12 GiB put memory above the 4 GiB line, and a Nehalem has neither five-level paging nor
  // RDRAND, so the boot has to do without both.
  const Report report =
      Boot(scratch, Firmware64(scratch) + Arguments{"-kernel", BootImage(), "-append", "quiet", "-m", "12G",
                                                    "-cpu", "Nehalem"});
  ExpectFirmwareIsDescribed(report, 64);
  EXPECT_EQ(report.Number("paging_levels"), 4u);
}

TEST(Uefi, Firmware32StartsTheImageThroughTheHandoverEntry) {
  Scratch scratch;
  const Report report =
      Boot(scratch, Firmware32(scratch) + BiosArguments(scratch, "earlyprintk=serial", kRamdisk));
  ExpectFirmwareIsDescribed(report, 32);
  EXPECT_EQ(report["ramdisk_sha256"], kRamdiskSha256);
  EXPECT_EQ(report.Number("adapter"), 0x70u);
}

TEST(Uefi, Firmware32StartsTheImageAsAnApplication) {
  Scratch scratch;
  // The disk holds nothing but the launcher and the test passes no command line, so the one
  // expected below has to come from the launcher.
  const Report report =
      Boot(scratch, Firmware32(scratch) + Disk(scratch, {{"EFI/BOOT/BOOTIA32.EFI", LAUNCHER_PATH}}));
  ExpectFirmwareIsDescribed(report, 32);
  EXPECT_EQ(report["command_line"], "earlyprintk=serial launched");
}

TEST(Uefi, GrubStartsTheKernel) {
  Scratch scratch;
  const Report report =
      Boot(scratch,
           Firmware64(scratch) +
               Arguments{"-cdrom",
                         GrubDisk(scratch, "linux /bootpack earlyprintk=serial\ninitrd /ramdisk\nboot\n")});
  ExpectKernelIsWell(report);
  EXPECT_EQ(report.Numbers("efi").at(0), 64u);
  EXPECT_EQ(report["acpi_signature"], "ok");
  EXPECT_EQ(report["ramdisk_sha256"], kRamdiskSha256);
  EXPECT_EQ(report.Number("idt_limit"), 0u);
}

TEST(Uefi, GrubStartsTheImageAsAnApplicationWithFiles) {
  Scratch scratch;
  // The menu is embedded in grub.efi, so root is first set to the disk where the image and both
  // RAM disk parts lie.
  WriteFile(scratch / "menu",
            "set root=(hd0)\n"
            "chainloader /bootpack initrd=/one.img video=efifb:auto,800x600 initrd=\\two.img\nboot\n");
  // The stub must join the files in the order of the command line. The cut after three bytes
  // leaves the second part at an unaligned place, and the digest only matches if no padding gets
  // between them.
  WriteFile(scratch / "one", kRamdisk.substr(0, 3));
  WriteFile(scratch / "two", kRamdisk.substr(3));
  RunTool({"grub-mkstandalone", "-O", "x86_64-efi", "-o", scratch / "grub.efi",
           "boot/grub/grub.cfg=" + (scratch / "menu").string()});
  const Report report =
      Boot(scratch, Firmware64(scratch) + Disk(scratch, {{"EFI/BOOT/BOOTX64.EFI", scratch / "grub.efi"},
                                                         {"bootpack", BootImage()},
                                                         {"one.img", scratch / "one"},
                                                         {"two.img", scratch / "two"}}));
  ExpectFirmwareIsDescribed(report, 64);
  EXPECT_THAT(report.text, HasSubstr("EFI stub: Loaded initrd from command line option\r\n"));
  EXPECT_EQ(report["ramdisk_sha256"], kRamdiskSha256);
  // Number gives the first value, the width; video= must have changed it from the 1280 of the
  // first test.
  EXPECT_EQ(report.Number("frame_buffer"), 800u);
}

TEST(Uefi, SecureBootWantsASignature) {
  Scratch scratch;
  const std::string key = scratch / "key", plain = scratch / "plain", signed_image = scratch / "signed";
  // Stores the test key without its passphrase, so that sbsign can run unattended.
  RunTool({"openssl", "rsa", "-passin", "pass:snakeoil", "-in", "/usr/share/ovmf/PkKek-1-snakeoil.key",
           "-out", key});
  // sbattach changes its file in place, so it gets a copy. Any signature must go first, since this
  // file also serves as the unsigned image below.
  std::filesystem::copy_file(BootImage(), plain);
  RunTool({"sbattach", "--remove", plain});
  RunTool({"sbsign", "--key", key, "--cert", "/usr/share/ovmf/PkKek-1-snakeoil.pem", "--output", signed_image,
           plain});
  {
    const Report report =
        Boot(scratch, SecureFirmware(scratch) + Disk(scratch, {{"EFI/BOOT/BOOTX64.EFI", signed_image}}));
    ExpectFirmwareIsDescribed(report, 64);
    EXPECT_EQ(report.Number("secure_boot"), kSecureBootEnabled);
  }
  // A second directory keeps the refused disk apart from the first, which has the same file name.
  Scratch other;
  const Report report =
      Boot(other, SecureFirmware(other) + Disk(other, {{"EFI/BOOT/BOOTX64.EFI", plain}}), "Access Denied");
  EXPECT_THAT(report.text, HasSubstr("Access Denied"));
  EXPECT_THAT(report.text, Not(HasSubstr("kernel=")));
}

TEST(Uefi, SecureFirmwareHandsAnUnsignedImageOver) {
  Scratch scratch;
  const std::string plain = scratch / "plain";
  std::filesystem::copy_file(BootImage(), plain);
  RunTool({"sbattach", "--remove", plain});
  const Report report =
      Boot(scratch, SecureFirmware(scratch) + Arguments{"-kernel", plain, "-append", "one"});
  ExpectFirmwareIsDescribed(report, 64);
  EXPECT_EQ(report["command_line"], "one");
  // 0x21 is what the stub enters when it builds the boot parameters itself, as it does when
  // started as an application.
  EXPECT_NE(report.Number("loader"), 0x21u);  // the loader's own boot parameters
}

TEST(Uefi, CommandLineAndRamDiskAreMeasured) {
  Scratch scratch;
  // Must run before Boot, because the emulator connects to this socket at its start, and is
  // destroyed only after Boot has returned.
  Background tpm({"swtpm", "socket", "--tpmstate", "dir=" + scratch.path().string(), "--ctrl",
                  "type=unixio,path=" + (scratch / "tpm").string(), "--tpm2"},
                 scratch / "tpm");
  const Report report =
      Boot(scratch, Firmware64(scratch) + BiosArguments(scratch, "one", kRamdisk) +
                        Arguments{"-device", "virtio-rng-pci", "-chardev",
                                  "socket,id=tpm,path=" + (scratch / "tpm").string(), "-tpmdev",
                                  "emulator,id=tpm0,chardev=tpm", "-device", "tpm-tis,tpmdev=tpm0"});
  ExpectFirmwareIsDescribed(report, 64);
  // The first digest below covers 17 characters and the zero, 36 bytes in UTF-16. The size 0x22,
  // or 34, beside it belongs to the event's own data, not to the hashed text.
  EXPECT_THAT(report.text, HasSubstr("EFI stub: Measured initrd data into PCR 9\r\n"));
  // Type, size and tag of the event, then the digest: of "one initrd=initrd" in UTF-16 with its final zero,
  // and of the RAM disk.
  EXPECT_THAT(
      report.values.at("pcr9_event"),
      ElementsAre("0x6 0x22 0x8f3b22ed c39b9bd67cf6d70c5d2b5ca0b08075e8920e1bc56c084f3abe5ef11ae9771ab0",
                  "0x6 0x15 0x8f3b22ec " + kRamdiskSha256));
  // The virtio-rng device gives the firmware a source for these 32 bytes.
  EXPECT_EQ(report.Number("random_seed"), 32u);
}

}  // namespace
}  // namespace matrix
