/*
 * Reads, measures, changes and mounts what layers hold. Comparing and mounting go through
 * startServing, which leaves the one store that has the layer started, while changes go through
 * writeToLayer, which holds the primary store. For diffs, shiftOf then supplies the ID maps of the
 * container that owns the layer. Where a call takes several locks, the order is graph driver,
 * layer store, container store. Staged content comes in two steps: ApplyDiffWithDiffer with an
 * empty target, then ApplyStagedLayer to keep the result or CleanupStagedLayer to drop it.
 */
#include <algorithm>

#include "base/text.h"
#include "storage/store/state.h"

namespace storage {

namespace {

// A layer store that has been started, and stops when this goes.
struct Serving {
  // Declared before the guard, so that it is destroyed after it: the store still exists when the
  // guard lets go.
  std::shared_ptr<layers::LayerStore> store;
  records::Guard guard;
};

// The store that holds a layer; the primary one for writing, as it may have to mount the layer.
Result<Serving> startServing(const LayerStores& layers, const std::string& id) {
  // The guard of a store without the layer ends with its round of the loop, so just the store that
  // is returned stays started. A store that can't be started ends the search with its error, even
  // if a later one has the layer.
  for (const auto& store : layers.all) {
    records::Guard guard = TRY(store->IsReadWrite() ? store->startWriting() : store->startReading());
    if (store->Exists(id)) return Serving{store, std::move(guard)};
  }
  return ErrLayerNotKnown;
}

// The primary store, held for writing, if it has the layer.
Result<layers::LayerStore*> writeToLayer(StoreState& state, Locks& locks, const std::string& id) {
  // The hold goes into the caller's locks, which must live as long as the returned pointer is
  // used.
  layers::LayerStore* layers = TRY(state.writeToLayerStore(locks));
  if (!layers->Exists(id)) return ErrLayerNotKnown;
  return layers;
}

// The maps of the container whose layer this is, if any. The layer's store is held.
Result<idtools::IDMappings> shiftOf(StoreState& state, const layers::LayerStore& layers,
                                    const std::string& layer) {
  // The caller may pass a name, but containers record the layer's ID, so that is resolved first.
  const std::string id = TRY(layers.Get(layer)).ID;
  const records::Guard guard = TRY(state.containerStore->startReading());
  const Result<Container> container = state.containerStore->Get(id);
  // The container store may answer with a container that matched in some other way, hence the
  // comparison. A layer without a container is no error: it gets empty maps, which means no shift.
  if (!container || container->LayerID != id) return idtools::IDMappings();
  return idtools::IDMappings(container->UIDMap, container->GIDMap);
}

Result<std::string> mountLayer(StoreState& state, const std::string& id, drivers::MountOpts options) {
  const lockfile::Held graph_lock = TRY(state.startUsingGraphDriver());
  const LayerStores layers = TRY(state.allLayerStores(graph_lock));
  // Without any maps there is nothing to shift, and DisableShifting stays as the caller set it.
  if (!options.UidMaps.empty() || !options.GidMaps.empty()) {
    options.DisableShifting = !canUseShifting(*layers.driver, options.UidMaps, options.GidMaps);
  }
  const Serving serving = TRY(startServing(layers, id));
  // startServing also finds layers in read-only stores, so the refusal has to come after the
  // search.
  if (!serving.store->IsReadWrite()) {
    return Errorf("mounting read/only store images is not allowed: {}", Wrap(ErrReadOnlyStore));
  }
  return serving.store->Mount(id, std::move(options));
}

// MountImage adds "ro" itself, which a caller's "rw" would contradict.
Status validateMountOptions(const std::vector<std::string>& options) {
  if (std::ranges::find(options, "rw") != options.end())
    return Errorf(" {} option not supported", Quote("rw"));
  return {};
}

// A missing flag, or one with a value other than JSON true, counts as not volatile.
bool isVolatile(const Container& container) {
  const auto flag = container.Flags.find(containers::kVolatileFlag);
  return flag != container.Flags.end() && flag->second == json::Value(true);
}

}  // namespace

// ---- Diffs ----

Result<int64_t> Store::ApplyDiff(const std::string& to, Reader& diff) {
  Locks locks;
  layers::LayerStore* layers = TRY(writeToLayer(*state_, locks, to));
  return layers->ApplyDiff(to, diff, TRY(shiftOf(*state_, *layers, to)));
}

// The store is chosen by the upper layer, to, and the maps are those of its container; from is
// passed on as given.
Result<std::vector<archive::Change>> Store::Changes(const std::string& from, const std::string& to) {
  const lockfile::Held graph_lock = TRY(state_->startUsingGraphDriver());
  const LayerStores layers = TRY(state_->allLayerStores(graph_lock));
  const Serving serving = TRY(startServing(layers, to));
  return serving.store->Changes(from, to, TRY(shiftOf(*state_, *serving.store, to)));
}

Result<std::unique_ptr<Reader>> Store::Diff(const std::string& from, const std::string& to,
                                            const DiffOptions& options) {
  const lockfile::Held graph_lock = TRY(state_->startUsingGraphDriver());
  const LayerStores layers = TRY(state_->allLayerStores(graph_lock));
  // Not const, because it is moved into the stream's owner below.
  Serving serving = TRY(startServing(layers, to));
  const idtools::IDMappings shift = TRY(shiftOf(*state_, *serving.store, to));
  std::unique_ptr<Reader> stream = TRY(serving.store->Diff(from, to, options, shift));
  // The caller reads the stream after this method has returned. The store therefore goes along as
  // the stream's owner, and stays started until the reader is destroyed. Everything that needs
  // serving must come before the move.
  return WithOwner(std::move(stream), std::make_shared<Serving>(std::move(serving)));
}

Result<bool> Store::HasStream(const std::string& id) {
  const LayerStores layers = TRY(state_->allLayerStores());
  Locks locks;
  const layers::LayerStore* store = TRY(locks.Holder(layers.all, id));
  // A null store means that none has the layer: the answer is then false, not an error.
  return store && store->HasStream(id);
}

Result<int64_t> Store::DiffSize(const std::string& from, const std::string& to) {
  const lockfile::Held graph_lock = TRY(state_->startUsingGraphDriver());
  const LayerStores layers = TRY(state_->allLayerStores(graph_lock));
  const Serving serving = TRY(startServing(layers, to));
  return serving.store->DiffSize(from, to, TRY(shiftOf(*state_, *serving.store, to)));
}

// ---- Mounts ----

Result<std::string> Store::Mount(const std::string& id, const std::string& mount_label) {
  // An ID that yields no container is taken for a layer's, and mounted without maps or options. A
  // container's own maps go along, and by them mountLayer decides on shifting. The store's
  // DisableVolatile wins over the container: with both set, true && !true gives false.
  const Result<storage::Container> container = Container(id);
  if (!container) return mountLayer(*state_, id, {.MountLabel = mount_label});
  return mountLayer(*state_, container->LayerID,
                    {.MountLabel = mount_label,
                     .UidMaps = container->UIDMap,
                     .GidMaps = container->GIDMap,
                     .Options = containers::MountOpts(*container),
                     .Volatile = isVolatile(*container) && !state_->options.DisableVolatile});
}

Result<std::string> Store::MountImage(const std::string& id, const std::vector<std::string>& mount_options,
                                      const std::string& mount_label) {
  const storage::Image image = TRY(Image(id));
  TRY(validateMountOptions(mount_options));
  drivers::MountOpts options{.MountLabel = mount_label, .Options = mount_options};
  // Added after the caller's options: {"nodev"} becomes {"nodev", "ro"}.
  options.Options.push_back("ro");
  return mountLayer(*state_, image.TopLayer, std::move(options));
}

Result<int64_t> Store::Mounted(const std::string& id) {
  // A container's ID is turned into that of its layer; anything else is taken for a layer as it
  // is.
  const std::string layer = ContainerLayerID(id).value_or(id);
  const auto layers = TRY(state_->getLayerStore());
  const records::Guard guard = TRY(layers->startReading());
  return layers->Mounted(layer);
}

Result<bool> Store::Unmount(const std::string& id, bool force) {
  const std::string layer = ContainerLayerID(id).value_or(id);
  // A variable of its own, since the hold has to last until unmount is done.
  Locks locks;
  return TRY(writeToLayer(*state_, locks, layer))->unmount(layer, force, /*conditional=*/false);
}

Result<bool> Store::UnmountImage(const std::string& id, bool force) {
  const storage::Image image = TRY(Image(id));
  // The top layer is what MountImage mounted, so the same one is released here.
  return Unmount(image.TopLayer, force);
}

// ---- Staged layers ----

Result<drivers::DriverWithDifferOutput> Store::ApplyDiffWithDiffer(
    const std::string& to, const drivers::ApplyDiffWithDifferOpts& options, drivers::Differ& differ) {
  // Staging takes as long as a download, and the differ asks this store for the files that it has already.
  if (to.empty()) return TRY(state_->getLayerStore())->ApplyDiffWithDiffer(to, options, differ);
  // With a target the layer must already be in the primary store, which stays held while the
  // differ works.
  Locks locks;
  return TRY(writeToLayer(*state_, locks, to))->ApplyDiffWithDiffer(to, options, differ);
}

// DiffOutput is dereferenced both for a new layer and for an existing one that is to be changed,
// so it must be set.
Result<Layer> Store::ApplyStagedLayer(const ApplyStagedLayerOptions& options) {
  const LayerStores layers = TRY(state_->allLayerStores());
  Locks locks;
  // Held before the lookup, so that no other writer can create the ID between the check and
  // putLayer, which also relies on this hold.
  TRY(locks.Write(layers.primary()));
  if (const Result<storage::Layer> existing = layers.primary().Get(options.ID)) {
    // The caller gets the layer and the error together, and can go on with the layer that is
    // there.
    if (options.KeepExisting) return WithValue(*existing, ErrIDInUse);
    TRY(layers.primary().applyDiffFromStagingDirectory(options.ID, *options.DiffOutput, options.DiffOptions));
    return existing;
  }
  // The request keeps just a pointer to this, so it has to live until putLayer returns.
  const layers::stagedLayerOptions staged{*options.DiffOutput, options.DiffOptions};
  const layers::CreateRequest request{.ID = options.ID,
                                      .Names = options.Names,
                                      .MountLabel = options.MountLabel,
                                      .Options = options.LayerOptions,
                                      .Writeable = options.Writeable,
                                      .Staged = &staged};
  return TRY(putLayer(*state_, locks, layers, options.ParentLayer, request)).layer;
}

Status Store::CleanupStagedLayer(const drivers::DriverWithDifferOutput& output) {
  Locks locks;
  return TRY(state_->writeToLayerStore(locks))->CleanupStagingDirectory(output.Target);
}

Result<std::string> Store::DifferTarget(const std::string& id) {
  Locks locks;
  // The lookup goes through writeToLayer, so a layer that is in another store gives
  // ErrLayerNotKnown.
  return TRY(writeToLayer(*state_, locks, id))->DifferTarget(id);
}

}  // namespace storage
