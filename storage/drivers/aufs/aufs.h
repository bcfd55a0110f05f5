// The driver for the union file system that came before overlay. A layer holds its own files only, with
// whiteouts as they stand in archives, and is seen through a union with its ancestors'. A base layer is never
// mounted.
//
//   <home>/diff/<id>      the layer's own files
//   <home>/mnt/<id>       where the union is mounted
//   <home>/layers/<id>    the IDs of its ancestors, a line each, the nearest first
//
// A directory is removed under the name "<id>-removing"; the next start finishes what was interrupted.
// Option: "aufs.mountopt".
#pragma once

#include "storage/drivers/driver.h"

namespace storage::drivers::aufs {

// The driver is a DiffGetterDriver as well. Makes the home a private mount, until Cleanup.
Result<std::shared_ptr<Driver>> Init(const std::string& home, const Options& options);

}  // namespace storage::drivers::aufs
