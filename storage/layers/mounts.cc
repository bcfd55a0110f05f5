// Who has mounted what is kept apart from the records, in the run directory, so that it ends with the
// machine's uptime as the mounts do. The mounts lock does not nest: while it is held, saveMounts is called
// and never save.
#include <set>

#include "base/path.h"
#include "storage/layers/layers.h"
#include "storage/mount/mount.h"
#include "storage/system/system.h"

namespace storage::layers {

namespace {

// One entry of the mounts file, which is a JSON array of these: {"id":"a","path":"/m/a","count":2}
// says that two callers share the mount of layer a.
struct layerMountPoint {
  std::string ID;
  std::string MountPoint;
  int64_t MountCount = 0;

  static constexpr auto JsonFields() {
    using T = layerMountPoint;
    return std::tuple(Field("id", &T::ID), Field("path", &T::MountPoint), Field("count", &T::MountCount));
  }
};

constexpr std::string_view kNoUpdates = "not allowed to update mount locations";
constexpr std::string_view kNoInformation = "no mount information";

}  // namespace

// ---- The file ----

std::string LayerStore::mountspath() const { return path::Join(rundir_, "mountpoints.json"); }

// Only a read-write store deals in mounts. For another one the error joins the refusal, the path
// of the mounts file and ErrReadOnlyStore.
Status LayerStore::requireMounts(std::string_view refusal) const {
  if (IsReadWrite()) return {};
  return Errorf("{} for layers at {}: {}", refusal, Quote(mountspath()), Wrap(ErrReadOnlyStore));
}

// Compares tokens and loads nothing. It takes the mounts lock itself, so a caller that already
// holds it must use reloadMountsIfChanged instead.
Result<bool> LayerStore::mountsModified() const {
  if (!IsReadWrite()) return false;
  const lockfile::Held mounts = TRY(mountsLockfile_->HoldForReading());
  return TRY(mountsLockfile_->GetLastWrite()) != mountsLastWrite_;
}

Status LayerStore::reloadMounts() {
  if (!IsReadWrite()) return {};
  const lockfile::Held mounts = TRY(mountsLockfile_->HoldForReading());
  return reloadMountsIfChanged();
}

// This and the next two with the mounts lock held.
Status LayerStore::reloadMountsIfChanged() {
  // Remembered only after loadMounts has succeeded, so a failed load is tried again at the next
  // call. The lock keeps writers out between reading the token and reading the file.
  const lockfile::LastWrite current = TRY(mountsLockfile_->GetLastWrite());
  if (current == mountsLastWrite_) return {};
  TRY(loadMounts());
  mountsLastWrite_ = current;
  return {};
}

Status LayerStore::loadMounts() {
  const std::string text = TRY(records::ReadIfExists(mountspath()));
  const auto mounts = TRY(json::Decode<std::vector<layerMountPoint>>(text.empty() ? "[]" : text),
                          "loading {}", Quote(mountspath()));
  // The file lists mounted layers only, so a layer that it leaves out has to lose its old path and
  // count first.
  for (const auto& layer : records()) {
    layer->MountPoint.clear();
    layer->MountCount = 0;
  }
  for (const layerMountPoint& mount : mounts) {
    // Entries of unknown layers are passed over, and the next saveMounts drops them from the file,
    // since it writes from the records.
    Layer* layer = lookup(mount.ID);
    if (!layer || mount.MountPoint.empty()) continue;
    layer->MountPoint = mount.MountPoint;
    layer->MountCount = mount.MountCount;
  }
  return {};
}

Status LayerStore::saveMounts() {
  std::vector<layerMountPoint> mounts;
  for (const auto& layer : records()) {
    // After the last unmount a layer still has its path but a count of 0. It is left out here, and
    // the reload at the end clears the path.
    if (layer->MountPoint.empty() || layer->MountCount <= 0) continue;
    mounts.push_back({layer->ID, layer->MountPoint, layer->MountCount});
  }
  mountsLastWrite_.reset();  // written or not, what counts from here on is the file
  // The token goes first: should writing the file fail, other processes still see a change and
  // read again, which costs them little.
  TRY(mountsLockfile_->RecordWrite());
  RemoveUnfinishedWrites(mountspath());
  TRY(records::WriteStoreFile(mountspath(), json::Encode(mounts)));
  return reloadMountsIfChanged();
}

// ---- Mounting ----

Result<std::string> LayerStore::Mount(const std::string& id, drivers::MountOpts options) {
  TRY(requireMounts(kNoUpdates));
  const lockfile::Held mounts = TRY(mountsLockfile_->Hold());
  // The count may have been changed by another process. Raising a stale one and saving it would
  // lose that process's mounts.
  TRY(reloadMountsIfChanged());
  Layer& layer = *TRY(find(id));

  // The count alone does not say that it is mounted: the mount may have ended with its namespace.
  if (layer.MountCount > 0 && TRY(mount::Mounted(layer.MountPoint))) {
    // Later callers share the existing mount, and the driver is not asked again. With a count of 1
    // this makes 2, and it then takes two unmounts to end it.
    ++layer.MountCount;
    TRY(saveMounts());
    return layer.MountPoint;
  }

  if (options.MountLabel.empty()) options.MountLabel = layer.MountLabel;
  const bool mapped = !options.UidMaps.empty() || !options.GidMaps.empty();
  const bool as_stored = options.UidMaps == layer.UIDMap && options.GidMaps == layer.GIDMap;
  // Asking for no maps, or for just the maps the layer is stored with, needs nothing special. Only
  // different ones need a driver that can shift IDs.
  if (mapped && !as_stored && !driver_->SupportsShifting()) {
    return Errorf("cannot mount layer {}: shifting not enabled", layer.ID);
  }
  const std::string mount_point = TRY(driver_->Get(layer.ID, options));
  // Without a path there is nothing to record, so count and file stay as they are.
  if (mount_point.empty()) return mount_point;
  layer.MountPoint = path::Clean(mount_point);
  ++layer.MountCount;
  // The path and count set above need no undoing in memory: saveMounts has reset mountsLastWrite_,
  // so the next reload takes them from the file.
  if (const Status saved = saveMounts(); !saved) {
    (void)driver_->Put(layer.ID);  // nobody would know of the mount
    return saved.error();
  }
  return mount_point;
}

// Compares text only. Mount stores cleaned paths, so the argument has to be cleaned too.
Layer* LayerStore::bymount(const std::string& mount_point) const {
  for (const auto& layer : records()) {
    if (layer->MountPoint == mount_point) return layer.get();
  }
  return nullptr;
}

// Takes a layer's ID or its mount path, and tells whether the layer is still mounted. From a count
// of 3 a plain call leaves 2 and returns true; with force the driver lets go at once, the count
// becomes 0 and the result is false. Only a conditional call objects to a count of 0.
Result<bool> LayerStore::unmount(const std::string& id, bool force, bool conditional) {
  TRY(requireMounts(kNoUpdates));
  const lockfile::Held mounts = TRY(mountsLockfile_->Hold());
  TRY(reloadMountsIfChanged());
  Layer* layer = lookup(id);
  if (!layer) layer = bymount(path::Clean(id));
  if (!layer) return ErrLayerNotKnown;
  if (conditional && layer->MountCount == 0) return ErrLayerIsNotMounted;

  const bool still_mounted = !force && layer->MountCount > 1;
  if (still_mounted) {
    --layer->MountCount;
  } else {
    // A mount that no longer exists counts as released. Any other failure returns before the count
    // changes, so the call can be repeated.
    if (const Status put = driver_->Put(layer->ID); !put && !IsNotExist(put.error())) return put.error();
    layer->MountCount = 0;
  }
  TRY(saveMounts());
  return still_mounted;
}

// ---- Queries ----

Result<int64_t> LayerStore::Mounted(const std::string& id) const {
  TRY(requireMounts(kNoInformation));
  // The count as of the last reload: neither the lock nor the file is consulted here.
  return TRY(find(id))->MountCount;
}

// Collects the owners of the directories above the mount point that the layer's ID maps do not
// cover. A layer without maps has none.
Result<Owners> LayerStore::ParentOwners(const std::string& id) const {
  TRY(requireMounts(kNoInformation));
  const lockfile::Held mounts = TRY(mountsLockfile_->HoldForReading());
  const Layer& layer = *TRY(find(id));
  const idtools::IDMappings mappings = MappingsOf(layer);
  if (mappings.Empty()) return Owners();
  if (layer.MountPoint.empty()) return ErrLayerIsNotMounted;
  if (const Status there = Lexists(layer.MountPoint); !there && IsNotExist(there.error())) {
    return ErrLayerIsNotMounted;
  }
  const idtools::IDPair root = TRY(idtools::GetRootUIDGID(layer.UIDMap, layer.GIDMap),
                                   "reading root ID values for layer {}", Quote(layer.ID));

  std::set<int64_t> uids, gids;
  // Starts at the parent and stops before the root: for /a/b/c it looks at /a/b and /a.
  for (std::string dir = path::Dir(layer.MountPoint); dir != "/" && dir != "."; dir = path::Dir(dir)) {
    // Where a directory is reached through a symbolic link, the link and its target may have
    // different owners, and both count.
    const system::StatT followed = TRY(system::Stat(dir), "read directory ownership");
    const system::StatT itself = TRY(system::Lstat(dir));
    for (const system::StatT& info : {followed, itself}) {
      // ToContainer takes a pair, so each ID is tested beside the root's other half, which the
      // maps cover. A failure is then due to the ID in question.
      if (!mappings.ToContainer({info.uid, root.GID})) uids.insert(info.uid);
      if (!mappings.ToContainer({root.UID, info.gid})) gids.insert(info.gid);
    }
  }
  return Owners{{uids.begin(), uids.end()}, {gids.begin(), gids.end()}};
}

}  // namespace storage::layers
