// The ways to start the image, and what every one of them has to lead to.
#pragma once

#include "boot/matrix/emulator.h"

namespace matrix {

// The kernel ran, every byte of it arrived, and its addresses are right.
void ExpectKernelIsWell(const Report& report);

Arguments BiosArguments(const Scratch& scratch, const std::string& options, const std::string& ramdisk);
Report BootFromBios(const std::string& options, const std::string& ramdisk = "");

}  // namespace matrix
