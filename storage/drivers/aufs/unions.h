// Mounting and unmounting aufs unions.
#pragma once

#include <string>
#include <vector>

#include "base/error.h"

namespace storage::drivers::aufs {

// Whether the kernel has aufs and this process may use it. No module is loaded.
bool supportsAufs();
// Whether the kernel knows "dirperm1": only the topmost branch decides who may enter a directory. Tried once.
bool useDirperm();

// The read-only branches are listed from the nearest down; there may be any number. After a failure nothing
// is mounted.
Status aufsMount(const std::string& writable, const std::vector<std::string>& read_only,
                 const std::string& target, const std::string& options, const std::string& mount_label);
// One attempt; the failure is the kernel's own, such as EBUSY.
Status Unmount(const std::string& target);

}  // namespace storage::drivers::aufs
