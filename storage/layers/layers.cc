/*
 * Keeps the records of layers in step with the driver's trees, the tar-split files and the big
 * data beside them. Opening a store takes its lock and loads the records, and for a writable store
 * finishLoad then deletes the layers that are still marked incomplete. The same mark guards
 * deletion: it is saved before the first file goes, so an interrupted deletion is taken up by a
 * later load. Changes to the records are made in memory first and reach the disk through save,
 * which also holds the lock of the mount counts and writes them. Three digest indexes and the
 * label reservations follow the records through index and unindex.
 */
#include "storage/layers/layers.h"

#include <unistd.h>

#include <algorithm>

#include "base/log.h"
#include "base/path.h"
#include "storage/label/label.h"

namespace storage::layers {

// ---- Opening ----

struct LayerStore::Setup {
  std::string rundir, layerdir;
  bool transient = false;
  LockFiles lockfiles;
  std::shared_ptr<lockfile::LockFile> mounts_lockfile;
  std::shared_ptr<drivers::Driver> driver;

  // The second record file moves to the run directory when the store is transient, while the first
  // stays in the layer directory. With "/run/a" and "/var/b" these are
  // "/run/a/volatile-layers.json" and "/var/b/layers.json".
  records::Layout Layout() const {
    return {.kind = "layer",
            .dir = layerdir,
            .shown = layerdir,
            .files = {path::Join(layerdir, "layers.json"),
                      path::Join(transient ? rundir : layerdir, "volatile-layers.json")},
            .repairs = 3,
            .watch_times = true,
            .beside = ".tar-split.gz"};
  }
};

LayerStore::LayerStore(const Setup& setup)
    : RecordStore(setup.Layout(), setup.lockfiles),
      driver_(setup.driver),
      rundir_(setup.rundir),
      mountsLockfile_(setup.mounts_lockfile) {}

Result<std::shared_ptr<LayerStore>> newLayerStore(const std::string& rundir, const std::string& layerdir,
                                                  const std::string& imagedir,
                                                  std::shared_ptr<drivers::Driver> driver, bool transient) {
  LayerStore::Setup setup{.rundir = rundir, .layerdir = layerdir, .transient = transient, .driver = driver};
  TRY(MkdirAll(rundir, 0700));
  for (const std::string& dir : {layerdir, imagedir}) {
    // Without an image directory the store has a single lock.
    if (dir.empty()) continue;
    TRY(MkdirAll(dir, 0700));
    auto lock = TRY(lockfile::GetLockFile(path::Join(dir, "layers.lock")));
    // An image store in the graph root has the same lock, which would wait for itself.
    if (std::ranges::count(setup.lockfiles, lock) == 0) setup.lockfiles.push_back(std::move(lock));
  }
  setup.mounts_lockfile = TRY(lockfile::GetLockFile(path::Join(rundir, "mountpoints.lock")));
  auto store = std::make_shared<LayerStore>(setup);
  // Taking the guard loads the records, so a store that cannot be loaded is not returned. The lock
  // is given up when this function returns.
  const records::Guard loaded = TRY(store->startWriting());
  return store;
}

Result<std::shared_ptr<LayerStore>> newROLayerStore(const std::string& rundir, const std::string& layerdir,
                                                    std::shared_ptr<drivers::Driver> driver) {
  const auto lock = TRY(lockfile::GetROLockFile(path::Join(layerdir, "layers.lock")));
  // No lock file for mounts is given, so the pointer in this store is null. Code that uses it must
  // first make sure that the store is writable.
  auto store = std::make_shared<LayerStore>(
      LayerStore::Setup{.rundir = rundir, .layerdir = layerdir, .lockfiles = {lock}, .driver = driver});
  const records::Guard loaded = TRY(store->startReading());
  return store;
}

// ---- Loading and saving ----

Status LayerStore::prepare(Layer& layer) const {
  layer.ReadOnly = !IsReadWrite();
  return {};
}

void LayerStore::clearIndexes() {
  bycompressedsum_.Clear();
  byuncompressedsum_.Clear();
  bytocsum_.Clear();
  // Reservations are not kept per store, so a read-only store leaves them alone when it loads
  // again.
  if (IsReadWrite()) label::ClearLabels();
}

void LayerStore::index(Layer& layer) {
  bycompressedsum_.Add(layer.CompressedDigest, layer);
  byuncompressedsum_.Add(layer.UncompressedDigest, layer);
  bytocsum_.Add(layer.TOCDigest, layer);
  if (!layer.MountLabel.empty()) label::ReserveLabel(layer.MountLabel);
}

// The digests must be the ones that index saw, as the entries are looked up by them. To change a
// digest, take the layer out first and add it again afterwards.
void LayerStore::unindex(Layer& layer) {
  bycompressedsum_.Remove(layer.CompressedDigest, layer);
  byuncompressedsum_.Remove(layer.UncompressedDigest, layer);
  bytocsum_.Remove(layer.TOCDigest, layer);
  const auto shares_label = [&](const auto& other) {
    return other.get() != &layer && other->MountLabel == layer.MountLabel;
  };
  // A label is released with the last layer that has it. Of two layers with one label, removing
  // the first leaves the reservation in place. The layer itself may still be among the records, so
  // it is left out of the search.
  if (!layer.MountLabel.empty() && std::ranges::none_of(records(), shares_label)) {
    label::ReleaseLabel(layer.MountLabel);
  }
}

std::optional<Error> LayerStore::damage(const Layer& layer) const {
  // A read-only store cannot delete anything, so there an incomplete layer is not reported as
  // damage.
  if (!IsReadWrite() || !IsIncomplete(layer)) return std::nullopt;
  return Errorf("an incomplete layer exists and can't be cleaned up");
}

Status LayerStore::finishLoad(records::Locations repaired) {
  if (!IsReadWrite()) return {};
  mountsLastWrite_.reset();
  TRY(reloadMounts());

  // The layers are gathered first, because deleteInternal takes records out of the list that the
  // loop above walks through.
  std::vector<Layer*> incomplete;
  for (const auto& layer : records()) {
    if (IsIncomplete(*layer)) incomplete.push_back(layer.get());
  }
  std::vector<Error> failures;
  for (Layer* layer : incomplete) {
    const std::string id = Quote(layer->ID);
    LogWarning("Found incomplete layer {}, deleting it", id);
    // The location is read before the deletion, as the record is gone afterwards. It is added even
    // if the deletion then fails.
    repaired |= locationOf(*layer);
    const Status deleted = deleteInternal(*layer);
    if (!deleted) failures.push_back(Errorf("deleting layer {}: {}", id, Wrap(deleted.error())));
  }
  // One save covers the earlier repairs and all deletions. It comes before the failures are
  // reported, so that one layer that cannot be deleted does not keep the others from being
  // recorded as gone.
  if (repaired) TRY(saveRecords(repaired));
  return ListErrors(std::move(failures));
}

Status LayerStore::save(records::Locations locations) {
  // The lock is held until the counts are written. Without it another process could change them
  // between the reload and saveMounts, and its change would be lost.
  const auto mounts = mountsLockfile_->Hold();
  if (!mounts) {
    // The records in memory may already differ from the files, so they are marked for loading
    // again.
    markStale();
    return mounts.error();
  }
  TRY(saveRecords(locations));
  TRY(reloadMountsIfChanged());
  return saveMounts();
}

// For the steps that creation is made of. While a layer is incomplete nobody reads what else its record says.
Status LayerStore::saveIfComplete(const Layer& layer) {
  return IsIncomplete(layer) ? Status() : saveFor(layer);
}

// This is the data directory's path with an ending, so the file stands beside that directory and
// not in it. Removing one does not remove the other.
std::string LayerStore::tspath(const std::string& id) const { return datadir(id) + layout_.beside; }

// ---- Queries ----

std::vector<Layer> LayerStore::LayersByCompressedDigest(const digest::Digest& digest) const {
  return bycompressedsum_.Copies(digest);
}

std::vector<Layer> LayerStore::LayersByUncompressedDigest(const digest::Digest& digest) const {
  return byuncompressedsum_.Copies(digest);
}

std::vector<Layer> LayerStore::LayersByTOCDigest(const digest::Digest& digest) const {
  return bytocsum_.Copies(digest);
}

Result<int64_t> LayerStore::Size(const std::string& id) const {
  const Layer& layer = *TRY(find(id));
  // A size of 0 can be a real one, so -1 stands for a layer with neither digest, whose size is not
  // known.
  return layer.TOCDigest.Empty() && layer.UncompressedDigest.Empty() ? -1 : layer.UncompressedSize;
}

// ---- Big data ----

Result<std::unique_ptr<Reader>> LayerStore::BigData(const std::string& id, const std::string& key) const {
  if (key.empty()) {
    return Errorf("can't retrieve layer big data value for empty name: {}", Wrap(ErrBadBigDataName));
  }
  const Layer& layer = *TRY(find(id), "locating layer with ID {}", Quote(id));
  return TRY(OpenFile(datapath(layer.ID, key)));
}

Result<records::NameList> LayerStore::BigDataNames(const std::string& id) const {
  return TRY(find(id), "locating layer with ID {} to retrieve bigdata names", Quote(id))->BigDataNames;
}

Status LayerStore::SetBigData(const std::string& id, const std::string& key, Reader& data) {
  TRY(requireWritable("save data items associated with {}s"));
  return setBigData(*TRY(find(id), "locating layer with ID {} to write bigdata", Quote(id)), key, data);
}

Status LayerStore::setBigData(Layer& layer, const std::string& key, Reader& data) {
  if (key.empty()) return Errorf("can't set empty name for layer big data item: {}", Wrap(ErrBadBigDataName));
  const std::string item = datapath(layer.ID, key);
  TRY(MkdirAll(path::Dir(item), 0700));
  const auto file = TRY(AtomicFileWriter::New(item, 0600), "opening bigdata file");
  TRY(Copy(*file, data), "copying bigdata for the layer");
  TRY(file->Close(), "closing bigdata file for the layer");
  // The name is recorded once the file is closed, so a failed write adds no name. When the key is
  // already listed, the data is replaced and the record needs no change.
  if (std::ranges::count(layer.BigDataNames, key) > 0) return {};
  layer.BigDataNames.push_back(key);
  return saveIfComplete(layer);
}

// ---- Deletion ----

Status LayerStore::Delete(const std::string& id) {
  Layer& layer = *TRY(find(id));
  while (true) {
    const auto unmounted = unmount(layer.ID, /*force=*/false, /*conditional=*/true);
    // This tests whether the call succeeded, not the bool in it, and each success takes one from
    // the count. A layer that is mounted twice goes round two times, and the third call ends the
    // loop with ErrLayerIsNotMounted.
    if (unmounted) continue;
    if (!unmounted.error().Is(ErrLayerIsNotMounted)) return unmounted.error();
    break;
  }
  // The location has to be read while the record still exists.
  const records::Locations location = locationOf(layer);
  TRY(deleteInternal(layer));
  return save(location);
}

// The record is gone afterwards, from memory only.
Status LayerStore::deleteInternal(Layer& layer) {
  TRY(requireWritable("delete {}s"));
  if (!IsIncomplete(layer)) {
    // The mark is saved before anything is removed. A process that is killed halfway leaves a
    // marked record, and finishLoad completes the deletion. Layers that are already marked, as in
    // finishLoad and abandon, skip this save.
    layer.Flags[kIncompleteFlag] = true;
    if (const Status marked = saveFor(layer); !marked) {
      markStale();  // if the mark was written all the same, the next start finishes this
      return marked;
    }
  }
  const Status removed = OwnsFiles(layer.ID) ? driver_->Remove(layer.ID) : Status();
  // A tree that does not exist counts as removed, so a deletion that was interrupted after this
  // step can be repeated.
  if (!removed && !IsNotExist(removed.error())) {
    markStale();  // the next start tries again
    return removed;
  }
  // The files go before the record, since remove ends the life of the layer whose ID is used here.
  removeFiles(layer.ID);
  remove(layer);
  return {};
}

// What stands beside the record files, also the tar-split file that a killed process was still writing.
void LayerStore::removeFiles(const std::string& id) const {
  if (!OwnsFiles(id)) return;
  // The result is ignored, as a layer need not have this file.
  unlink(tspath(id).c_str());
  RemoveUnfinishedWrites(tspath(id));
  (void)RemoveAll(datadir(id));
}

// Those that only the driver knows, if it can tell.
Result<std::vector<std::string>> LayerStore::unrecordedLayers() const {
  auto ids = driver_->ListLayers();
  // A driver that cannot list its layers gives an empty list, so Wipe and GarbageCollect find
  // nothing more to do instead of failing.
  if (!ids && ids.error().Is(drivers::ErrDriverNotSupported)) return std::vector<std::string>();
  if (ids) std::erase_if(*ids, [this](const std::string& id) { return byid(id) != nullptr; });
  return ids;
}

Status LayerStore::Wipe() {
  TRY(requireWritable("delete {}s"));
  // Copies are used because each Delete takes a record out of the store.
  std::vector<Layer> newest_first = copies();
  // A layer is made after its parent, so newest first deletes children before the layers that they
  // stand on.
  std::ranges::sort(newest_first, std::greater(), &Layer::Created);
  for (const Layer& layer : newest_first) TRY(Delete(layer.ID));
  // The driver is asked after the records are gone, so what it still lists has no record.
  for (const std::string& id : TRY(unrecordedLayers())) TRY(driver_->Remove(id));
  return {};
}

Status LayerStore::GarbageCollect() {
  TRY(requireWritable("delete {}s"));
  for (const std::string& id : TRY(unrecordedLayers())) {
    // The driver's tree goes first. If that fails, the files beside the records stay, the rest of
    // the list is left for another call, and the error is returned.
    if (const Status removed = driver_->Remove(id); !removed) {
      LogDebug("removing driver layer {}", Quote(id));
      return removed;
    }
    LogDebug("removing {}", Quote(tspath(id)));
    LogDebug("removing {}", Quote(datadir(id)));
    removeFiles(id);
  }
  return {};
}

}  // namespace storage::layers
