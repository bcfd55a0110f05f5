// A layer that is retrieved in pieces is written before its ID is known, so into a directory of its own:
//
//   staging/NUMBER/dir             the tree, later exchanged for the layer's "diff"
//   staging/NUMBER/staging.lock    held by the process that owns it
//
// One that nobody holds was left by a process that died, or is done with; anybody may remove it. Any thread
// may call, without the store's locks.
#pragma once

#include <sys/types.h>

#include <map>
#include <mutex>
#include <string>

#include "base/error.h"
#include "storage/lockfile/lockfile.h"

namespace storage::drivers::overlay {

class Staging {
 public:
  // `root` lies on the mount that has the layers, and is made when it is needed.
  explicit Staging(std::string root) : root_(std::move(root)) {}

  // Keeps what it holds for the life of the process: a store may replace its driver while a pull goes on.
  ~Staging();

  // A new, empty "dir", held until one of the next three. Removes the abandoned ones first.
  Result<std::string> Begin(mode_t mode);
  // Takes over the lock of a "dir"; an empty one if we do not hold it. Any other path is refused with
  // `"/tmp/x" is not a staging directory`.
  Result<lockfile::Held> Take(const std::string& target);
  // Removes a "dir" with its staging directory, committed or not; refuses what Take refuses.
  Status Discard(const std::string& target);
  // Lets go of all of ours, removes those that nobody holds, and returns whether others are left.
  bool pruneStagingDirectories();
  // Removes what processes left that died, and disturbs none that lives.
  void RemoveAbandoned();

 private:
  Result<std::string> tryToBegin(mode_t mode);

  const std::string root_;
  std::mutex mutex_;
  std::map<std::string, lockfile::Held> stagingDirsLocks_;
};

// Puts the staged tree in the place of `entry`, a directory or a link, and removes what was there. After a
// failure both are as they were; where the file system can exchange names, also after a crash.
Status replaceWithStaged(const std::string& target, const std::string& entry);

}  // namespace storage::drivers::overlay
