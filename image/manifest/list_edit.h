// What the two list formats do alike. `format` is the name that their messages use.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "base/text.h"
#include "image/manifest/list.h"

namespace manifest {

// The beginning of a document, for messages: a server's document may have MiB.
inline std::string quotedStart(std::string_view document) {
  constexpr size_t kMost = 1024;
  return Quote(document.substr(0, kMost)) + (document.size() > kMost ? "..." : "");
}

// Finds instances by the digests that they had before the first edit: where A becomes B and B becomes C, each
// edit still means the instance that the caller saw.
class InstanceFinder {
 public:
  template <class Instance>
  explicit InstanceFinder(const std::vector<Instance>& instances) {
    for (const Instance& instance : instances) before_.push_back({instance.Digest});
  }

  // The first one with that digest, preferring those not yet found; -1 when there is none.
  std::ptrdiff_t Find(const digest::Digest& digest) {
    auto same = [&](const Before& b) { return b.digest == digest; };
    auto found = std::ranges::find_if(before_, [&](const Before& b) { return same(b) && !b.found; });
    if (found == before_.end()) found = std::ranges::find_if(before_, same);
    if (found == before_.end()) return -1;
    found->found = true;
    return found - before_.begin();
  }

 private:
  struct Before {
    digest::Digest digest;
    bool found = false;
  };
  std::vector<Before> before_;
};

// Applies the digest, size and type of edit `number` (from 1) of `count`, and returns the instance.
template <class Instance>
Result<Instance*> updateInstance(std::vector<Instance>& instances, InstanceFinder& finder,
                                 const ListEdit& edit, size_t number, size_t count, std::string_view format) {
  TRY(edit.UpdateOldDigest.Validate(), "{}.EditInstances: Attempting to update {} which is an invalid digest",
      format, edit.UpdateOldDigest);
  TRY(edit.UpdateDigest.Validate(), "{}.EditInstances: Modified digest {} is an invalid digest", format,
      edit.UpdateDigest);
  const std::ptrdiff_t at = finder.Find(edit.UpdateOldDigest);
  if (at < 0) return Errorf("{}.EditInstances: digest {} not found", format, edit.UpdateOldDigest);
  Instance& instance = instances[static_cast<size_t>(at)];
  instance.Digest = edit.UpdateDigest;
  if (edit.UpdateSize < 0) {
    return Errorf("update {} of {} passed to {}.UpdateInstances had an invalid size ({})", number, count,
                  format, edit.UpdateSize);
  }
  instance.Size = edit.UpdateSize;
  if (edit.UpdateMediaType.empty()) {
    return Errorf("update {} of {} passed to {}.UpdateInstances had no media type (was {})", number, count,
                  format, Quote(instance.MediaType));
  }
  instance.MediaType = edit.UpdateMediaType;
  return &instance;
}

// The edits that updates by position mean.
template <class Instance>
Result<std::vector<ListEdit>> editsOfUpdates(const std::vector<Instance>& instances,
                                             const std::vector<ListUpdate>& updates,
                                             std::string_view format) {
  if (updates.size() > instances.size()) {
    return Errorf("{} updates passed to {}.UpdateInstances, but there are {} instances", updates.size(),
                  format, instances.size());
  }
  std::vector<ListEdit> edits;
  for (size_t i = 0; i < updates.size(); ++i) {
    edits.push_back({.ListOperation = ListOp::kUpdateInstance,
                     .UpdateOldDigest = instances[i].Digest,
                     .UpdateDigest = updates[i].Digest,
                     .UpdateSize = updates[i].Size,
                     .UpdateMediaType = updates[i].MediaType});
  }
  return edits;
}

}  // namespace manifest
