/*
 * Starts the image through the emulator's own kernel loader, with options and an optional ramdisk,
 * and checks the report of that boot.
 */
#include "boot/matrix/boots.h"

#include <gtest/gtest.h>

namespace matrix {

void ExpectKernelIsWell(const Report& report) {
  EXPECT_FALSE(report.timed_out);
  EXPECT_EQ(report["addresses"], "ok");
  EXPECT_EQ(report["filler"], "ok");
  EXPECT_EQ(report["end"], "ok") << report.text;
}

Arguments BiosArguments(const Scratch& scratch, const std::string& options, const std::string& ramdisk) {
  Arguments arguments = {"-kernel", BootImage(), "-append", options};
  if (!ramdisk.empty()) {
    // The emulator gets a path, not the contents, so the scratch directory has to outlive the
    // boot.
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
