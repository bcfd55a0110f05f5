/*
 * Puts together what a start needs and judges how it went. BiosArguments() writes the RAM disk
 * into the caller's folder, and BootFromBios() keeps that folder until the machine has ended;
 * GrubDisk() builds a bootable CD image in it instead.
 */
#include "boot/tests/emulated/boots.h"

#include <gtest/gtest.h>

namespace matrix {

void ExpectKernelIsWell(const Report& report) {
  EXPECT_FALSE(report.timed_out);
  EXPECT_EQ(report["addresses"], "ok");
  EXPECT_EQ(report["filler"], "ok");
  EXPECT_EQ(report["end"], "ok") << report.text;
}

std::string GrubDisk(const Scratch& scratch, const std::string& menu) {
  const auto content = scratch / "content";
  WriteFile(content / "boot/grub/grub.cfg", menu);
  WriteFile(content / "ramdisk", kRamdisk);
  // copy_file() makes no folders; WriteFile() has created this one.
  std::filesystem::copy_file(BootImage(), content / "bootpack");
  RunTool({"grub-mkrescue", "-o", scratch / "disk.iso", content});
  return scratch / "disk.iso";
}

Arguments BiosArguments(const Scratch& scratch, const std::string& options, const std::string& ramdisk) {
  Arguments arguments = {"-kernel", BootImage(), "-append", options};
  if (!ramdisk.empty()) {
    WriteFile(scratch / "ramdisk", ramdisk);
    arguments.insert(arguments.end(), {"-initrd", scratch / "ramdisk"});
  }
  return arguments;
}

Report BootFromBios(const std::string& options, const std::string& ramdisk) {
  Scratch scratch;
  return Boot(scratch, BiosArguments(scratch, options, ramdisk));
}

}  // namespace matrix
