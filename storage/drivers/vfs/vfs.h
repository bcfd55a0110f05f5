// The driver that works everywhere: a layer is a plain directory with its whole tree, and begins as a copy of
// its parent. Nothing is mounted and nothing is counted; the price is room and time.
//
//   <graph root>/vfs/dir/<id>          a layer
//   <image store>/vfs/dir/<id>         an image's layer, where an image store is configured
//   <additional store>/vfs/dir/<id>    somebody else's: read, and never changed
//
// Options: "vfs.imagestore" (additional stores, with commas) and "vfs.ignore_chown_errors", both also without
// "vfs".
#pragma once

#include "storage/drivers/driver.h"

namespace storage::drivers::vfs {

// The driver is a DiffGetterDriver as well.
Result<std::shared_ptr<Driver>> Init(const std::string& home, const Options& options);

}  // namespace storage::drivers::vfs
