/*
 * Does set arithmetic on half-open intervals of IDs. The idSet constructor brings its input into a
 * normal form, ascending and merged, on which the other operations rely; they may hand it empty or
 * inverted pieces, which it drops. hasOverlappingRanges compares the map entries directly instead,
 * since merging would hide the conflicts.
 */
#include "storage/idset/idset.h"

#include <algorithm>
#include <limits>

#include "base/text.h"
#include "storage/types/errors.h"

namespace storage::idset {

namespace {

// Maps come from files, so the sum may not fit.
interval range(int64_t start, int64_t size) {
  int64_t end = 0;
  if (size <= 0) return {};
  // An end beyond int64_t is clamped: start 5 with size INT64_MAX ends at INT64_MAX.
  if (__builtin_add_overflow(start, size, &end)) end = std::numeric_limits<int64_t>::max();
  return {start, end};
}

bool intersect(const interval& a, const interval& b) {
  // Neighbours do not meet: for 0-10 and 10-20 the later start, 10, is not below the earlier end,
  // 10.
  return std::max(a.start, b.start) < std::min(a.end, b.end);
}

bool overlap(const idtools::IDMap& a, const idtools::IDMap& b) {
  return intersect(range(a.ContainerID, a.Size), range(b.ContainerID, b.Size)) ||
         intersect(range(a.HostID, a.Size), range(b.HostID, b.Size));
}

}  // namespace

idSet::idSet(std::vector<interval> intervals) {
  // Once sorted by start, an interval can only extend the last one kept or begin a new one.
  // Raising negative starts to 0 below keeps that order.
  std::ranges::sort(intervals, {}, &interval::start);
  for (interval next : intervals) {
    next.start = std::max<int64_t>(next.start, 0);
    if (next.IsZero()) continue;
    // Strictly less, so touching intervals merge: 20-25 and 25-30 become 20-30.
    if (intervals_.empty() || intervals_.back().end < next.start) {
      intervals_.push_back(next);
    } else {
      // The maximum, since the next may lie inside: 21-22 must not shorten 20-25.
      intervals_.back().end = std::max(intervals_.back().end, next.end);
    }
  }
}

int64_t idSet::size() const {
  int64_t sum = 0;
  for (const interval& piece : intervals_) sum += piece.length();
  return sum;
}

idSet idSet::subtract(const idSet& other) const {
  std::vector<interval> left;
  // `rest` is what remains to the right of the holes seen so far, which works because the holes
  // ascend. Taking 0-11 from 10-12 pushes the inverted piece 10-0, which the constructor drops,
  // and leaves 11-12.
  for (interval rest : intervals_) {
    for (const interval& hole : other.intervals_) {
      if (!intersect(rest, hole)) continue;
      left.push_back({rest.start, hole.start});
      rest.start = hole.end;
    }
    left.push_back(rest);
  }
  return idSet(std::move(left));
}

Result<idSet> idSet::findAvailable(int64_t count) const {
  std::vector<interval> lowest;
  for (const interval& piece : intervals_) {
    if (count <= 0) break;
    // Five IDs from 10-12 and 20-30 take 10-12 whole, then 20-23. A count of 0 or less gives an
    // empty set.
    lowest.push_back(range(piece.start, std::min(count, piece.length())));
    count -= lowest.back().length();
  }
  if (count > 0) return ErrNotEnoughUnusedIDs;
  return idSet(std::move(lowest));
}

idtools::IDMapList idSet::zip(const idSet& container) const {
  std::vector<interval> hosts = intervals_, containers = container.intervals_;
  idtools::IDMapList map;
  auto outer = hosts.begin(), inner = containers.begin();
  while (outer != hosts.end() && inner != containers.end()) {
    // Each turn uses up at least one interval, so the loop ends. Hosts 10-12 and 20-30 with
    // containers 0-3 and 5-7 give sizes 2, 1 and 2.
    const int64_t size = std::min(outer->length(), inner->length());
    map.push_back({.ContainerID = inner->start, .HostID = outer->start, .Size = size});
    outer->start += size;
    inner->start += size;
    if (outer->IsZero()) ++outer;
    if (inner->IsZero()) ++inner;
  }
  return map;
}

idSet getHostIDs(const idtools::IDMapList& map) {
  std::vector<interval> intervals;
  for (const idtools::IDMap& entry : map) intervals.push_back(range(entry.HostID, entry.Size));
  return idSet(std::move(intervals));
}

idSet getContainerIDs(const idtools::IDMapList& map) {
  std::vector<interval> intervals;
  for (const idtools::IDMap& entry : map) intervals.push_back(range(entry.ContainerID, entry.Size));
  return idSet(std::move(intervals));
}

Status hasOverlappingRanges(const idtools::IDMapList& map) {
  std::vector<std::string> conflicts;
  for (auto entry = map.begin(); entry != map.end(); ++entry) {
    // Looks only at earlier entries, so of two that clash the later is named, and just once.
    if (std::any_of(map.begin(), entry, [&](const auto& earlier) { return overlap(earlier, *entry); })) {
      conflicts.push_back(fmt::format("{}:{}:{}", entry->ContainerID, entry->HostID, entry->Size));
    }
  }
  if (conflicts.empty()) return {};
  if (conflicts.size() == 1) {
    return Errorf("the specified UID and/or GID mapping {} conflicts with other mappings: {}", conflicts[0],
                  Wrap(ErrBadIDMappings));
  }
  return Errorf("the specified UID and/or GID mappings {} conflict with other mappings: {}",
                Join(conflicts, ", "), Wrap(ErrBadIDMappings));
}

}  // namespace storage::idset
