// Hosts with file systems that the test machine's kernel lacks. Both mount over parts of the system and
// change PATH, so they belong into a test with Isolation::kRoot.
#pragma once

#include <optional>

#include "base/process.h"
#include "storage/system/kernel_testing.h"
#include "tests/support/scratch.h"

namespace storage::drivers {

// A real pool "tank", served by zfs-fuse. The stand-in mounts its datasets.
class ZfsHost {
 public:
  ZfsHost();
  system::StandInKernel kernel;

 private:
  Scratch scratch_;
  std::optional<Process> daemon_;
};

// /proc/filesystems names aufs, the stand-in mounts it, and auplink takes notes.
class AufsHost {
 public:
  AufsHost();
  std::string AuplinkCalls() const { return scratch_.Read("calls"); }  // the arguments, a line each time
  system::StandInKernel kernel;

 private:
  Scratch scratch_;
};

}  // namespace storage::drivers
