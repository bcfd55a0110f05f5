// Questions about a tree on disk, and the one walk over it that the drivers share.
#pragma once

#include <sys/stat.h>

#include <cstdint>
#include <functional>
#include <string>

#include "base/error.h"

namespace storage::directory {

struct DiskUsage {
  int64_t Size = 0;  // bytes
  int64_t InodeCount = 0;
};

// The sizes of all but directories, and the number of inodes with the root's. Several names of a file count
// once; what vanishes meanwhile is passed over.
Result<DiskUsage> Usage(const std::string& directory);

// Whether the file system tells the types of entries when a directory is listed. Leaves it as it found it.
Result<bool> SupportsDType(const std::string& directory);

// What Walk shows of one file. Valid during the call.
struct Entry {
  int parent;               // its open directory; AT_FDCWD for the root
  const std::string& name;  // in `parent`
  const std::string& path;  // the root's, and the way from there
  unsigned char type;       // DT_REG, DT_DIR ...; never DT_UNKNOWN
  int depth;                // 0 for the root

  Result<struct stat> Lstat() const;
};

// Ends nothing: returned by `visit` for a directory, what lies in it is left out.
inline constexpr Sentinel SkipDir{"skip this directory"};

// Calls `visit` for the root and all below it: a directory before what lies in it, siblings in the byte order
// of their names. `leave`, if given, follows the last entry of each directory that was entered. The first
// error ends the walk. Links are not followed and names may be of any depth, since each directory is opened
// from its parent. A directory below the root that vanishes meanwhile counts as empty.
using Visitor = std::function<Status(const Entry&)>;
Status Walk(const std::string& root, const Visitor& visit, const Visitor& leave = nullptr);

}  // namespace storage::directory
