// Questions about a tree on disk, and the one walk over it that the drivers share.
#pragma once

#include <sys/stat.h>

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "base/error.h"
#include "base/file.h"

namespace storage::directory {

struct DiskUsage {
  int64_t Size = 0;  // bytes
  int64_t InodeCount = 0;
};

// The sizes of all but directories, and the number of inodes with the root's. Several names of a file count
// once; what vanishes meanwhile is passed over. Uses the pool.
Result<DiskUsage> Usage(const std::string& directory);

// Whether the file system tells the types of entries when a directory is listed. Leaves it as it found it.
Result<bool> SupportsDType(const std::string& directory);

// The names of the directories in one, in their byte order. A link to a directory is none.
Result<std::vector<std::string>> Subdirectories(const std::string& directory);

// ---- Walking ----

// What a walk shows of one file. Valid during the call.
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
// of their names. The first error ends the walk. Links are not followed, and paths may be of any length,
// since each directory is opened from its parent. A directory below the root that vanishes meanwhile counts
// as empty.
using Visitor = std::function<Status(const Entry&)>;
Status Walk(const std::string& root, const Visitor& visit);

// An open directory with what it held when it was listed.
struct Listing {
  Fd fd;
  std::string path;
  std::vector<DirectoryEntry> entries;  // no type is DT_UNKNOWN

  std::string Path(const std::string& name) const { return path + "/" + name; }
  Result<struct stat> Lstat(const std::string& name) const;
};
using Job = std::function<Status(const Listing&)>;
// Whether a walk goes on without a directory below the root that cannot be listed.
using Tolerance = bool (*)(const Error&);

// The same walk for work that takes system calls for every file. `plan` sees the directories only, on the
// calling thread, and returns the job for each. That runs on the pool, once all directories below have been
// planned. All jobs have ended when this returns, so no job of the pool may call it.
Status WalkInParallel(const std::string& root, const std::function<Result<Job>(const Entry&)>& plan,
                      Tolerance tolerated = nullptr);

}  // namespace storage::directory
