// Watches an archive that passes by and reports the header of each member.
#pragma once

#include <functional>
#include <memory>

#include "base/io.h"
#include "base/tar.h"

namespace tar {

// Calls `see` for each member, in order, on the thread that writes. What is written is never refused: a
// stream that is no archive, or is damaged, only ends the calls early.
std::unique_ptr<Writer> NewLogger(std::function<void(const Header&)> see);

}  // namespace tar
