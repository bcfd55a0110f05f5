// How much room a tree takes.
#pragma once

#include <cstdint>

namespace storage::directory {

struct DiskUsage {
  int64_t Size = 0;  // bytes
  int64_t InodeCount = 0;
};

}  // namespace storage::directory
