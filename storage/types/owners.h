// The distinct owners of a layer's members, as its record lists them.
#pragma once

#include <cstdint>
#include <set>
#include <vector>

#include "base/error.h"
#include "base/limits.h"

namespace storage {

class OwnerSets {
 public:
  void See(int64_t uid, int64_t gid) {
    add(uids_, uid);
    add(gids_, gid);
  }
  // Fails where there are more than a record takes.
  Status List(std::vector<uint32_t>& uids, std::vector<uint32_t>& gids) const {
    if (std::ssize(uids_) > limits::kLayerOwners || std::ssize(gids_) > limits::kLayerOwners) {
      return Errorf("the layer has more than {} users or groups", limits::kLayerOwners);
    }
    uids.assign(uids_.begin(), uids_.end());
    gids.assign(gids_.begin(), gids_.end());
    return {};
  }

 private:
  static void add(std::set<uint32_t>& ids, int64_t id) {
    if (std::ssize(ids) <= limits::kLayerOwners) ids.insert(static_cast<uint32_t>(id));
  }
  std::set<uint32_t> uids_, gids_;
};

}  // namespace storage
