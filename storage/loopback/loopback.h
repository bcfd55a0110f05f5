// Loop devices: a file as a block device, so that the file system image in it can be mounted. The devices are
// shared with every process of the host; any thread may ask for one.
#pragma once

#include <string>

#include "base/error.h"
#include "base/file.h"

namespace storage::loopback {

// The causes are logged.
inline constexpr Sentinel ErrLoopbackAttachFailed{"loopback attach failed"};
inline constexpr Sentinel ErrNoLoopbackBackingFile{"Unable to get loopback backing file"};

// The kernel frees the device when `fd` is closed and nothing is mounted from it any more.
struct Device {
  std::string path;
  Fd fd;
};

// A free device that shows the file, read-only. After a failure none is left bound.
Result<Device> AttachLoopDeviceRO(const std::string& path);

}  // namespace storage::loopback
