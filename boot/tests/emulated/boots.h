// The ways to start the image, and what every one of them has to lead to.
#pragma once

#include "boot/tests/emulated/emulator.h"

namespace matrix {

// The kernel ran, every byte of it arrived, and its addresses are right.
void ExpectKernelIsWell(const Report& report);

inline const std::string kRamdisk = "ram disk",
                         kRamdiskSha256 = "6206c7bfe88d1632cc25a444732392015a716b1620c8be8953479a266ef32550";

// A disk from which a real boot loader starts, under old and new firmware, and runs `menu`. It holds the
// image as /bootpack and kRamdisk as /ramdisk.
std::string GrubDisk(const Scratch& scratch, const std::string& menu);

Arguments BiosArguments(const Scratch& scratch, const std::string& options, const std::string& ramdisk);
Report BootFromBios(const std::string& options, const std::string& ramdisk = "");

}  // namespace matrix
