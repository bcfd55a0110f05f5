// Layers as zfs datasets below one parent dataset: a base layer is a new one, every other a clone of a
// snapshot of its parent. They have no mount point of their own ("legacy"); the driver mounts each on
// <home>/graph/<id> for as long as it is used. Diffs and new owners are the naive ones.
//
// Options: "zfs.fsname" (the parent dataset; by default the one that holds the graph root) and
// "zfs.mountopt". A layer's storage option "size" becomes its quota.
#pragma once

#include "storage/drivers/driver.h"

namespace storage::drivers::zfs {

// ErrPrerequisitesNotSatisfied without the zfs program or /dev/zfs, or when no dataset is named and the graph
// root lies on none.
Result<std::shared_ptr<Driver>> Init(const std::string& home, const Options& options);

}  // namespace storage::drivers::zfs
