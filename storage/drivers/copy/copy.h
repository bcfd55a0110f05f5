// Copies of files and trees with all that a layer keeps of them, by the cheapest way that the file system
// has: shared blocks, else a copy inside the kernel, else through a buffer.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>

#include "base/error.h"

namespace storage::drivers::copy {

// What is still worth trying: a way that was refused once is not asked for again. Threads may share one.
struct FastPaths {
  std::atomic<bool> Clone = true;  // FICLONE
  std::atomic<bool> Range = true;  // copy_file_range
};

// The content of a regular file of `size` bytes into an empty open one. Both descriptors stand at the start;
// where they stand afterwards is open. A source that has shrunk meanwhile is copied as far as it goes.
Status CopyRegularToFile(int source, int destination, int64_t size, FastPaths& fast);
Status CopyRegularToFile(const std::string& source, int destination, int64_t size, FastPaths& fast);

// Makes `destination`, which may exist, a copy of the tree: owners, modes, times, hard links and, if asked,
// the attributes security.capability, system.posix_acl_access, user.* and trusted.overlay.opaque. No link is
// followed. A rootless process leaves out devices and the last attribute. After a failure, what was copied
// stays. Uses the pool, so no job of the pool may call it.
Status DirCopy(const std::string& source, const std::string& destination, bool copy_xattrs);

}  // namespace storage::drivers::copy
