// Sets of user or group IDs, held as intervals. The container store uses them to refuse maps that overlap,
// automatic user namespaces to find IDs that nobody has. A set is a value: no operation changes it.
#pragma once

#include <cstdint>
#include <vector>

#include "base/error.h"
#include "storage/idtools/idtools.h"

namespace storage::idset {

// The IDs from `start` up to, and without, `end`.
struct interval {
  int64_t start = 0, end = 0;

  bool IsZero() const { return end <= start; }
  int64_t length() const { return IsZero() ? 0 : end - start; }
  friend bool operator==(const interval&, const interval&) = default;
};

class idSet {
 public:
  idSet() = default;
  // In any order; they may overlap or be empty. No ID is negative: what lies below 0 is left out.
  explicit idSet(std::vector<interval> intervals);

  // Ascending, none empty, and no two touch.
  const std::vector<interval>& intervals() const { return intervals_; }
  int64_t size() const;

  idSet subtract(const idSet& other) const;
  // The lowest `count` IDs, or ErrNotEnoughUnusedIDs.
  Result<idSet> findAvailable(int64_t count) const;
  // Pairs these host IDs with the container's, lowest with lowest, until either set runs out.
  idtools::IDMapList zip(const idSet& container) const;

 private:
  std::vector<interval> intervals_;
};

idSet getHostIDs(const idtools::IDMapList& map);
idSet getContainerIDs(const idtools::IDMapList& map);

// Fails with ErrBadIDMappings, naming each range that shares an ID with an earlier one on either side.
Status hasOverlappingRanges(const idtools::IDMapList& map);

}  // namespace storage::idset
