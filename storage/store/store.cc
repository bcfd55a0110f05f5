/*
 * Keeps one list of open stores for the process and carries out the calls that concern a store as
 * a whole. GetStore completes the options, looks for a listed store that fits them and opens one
 * only if there is none; Free takes a store off the list. Settings are read straight from the
 * options in the state, while access to the driver goes through the graph lock first.
 */
#include "storage/store/store.h"

#include <mutex>

#include "base/path.h"
#include "storage/config/config.h"
#include "storage/store/state.h"

namespace storage {

namespace {

struct OpenedStores {
  std::mutex mutex;  // held while one is opened
  std::vector<std::shared_ptr<Store>> list;
};

OpenedStores& openedStores() {
  static OpenedStores& stores = *new OpenedStores;  // nothing closes a store, not even the end of the process
  return stores;
}

// Only the roots and the driver name count. A caller who asks for the same roots with other driver
// options gets the store as it was first opened.
bool serves(const Store& store, const StoreOptions& options) {
  return store.GraphRoot() == options.GraphRoot && store.RunRoot() == options.RunRoot &&
         (options.GraphDriverName.empty() || store.GraphDriverName() == options.GraphDriverName);
}

// A layer may be mounted several times, so this repeats until unmount reports that it is not
// mounted, which is the successful end. Another error stops the loop and is returned.
Status unmountCompletely(layers::LayerStore& layers, const std::string& id) {
  while (true) {
    const Result<bool> unmounted = layers.unmount(id, /*force=*/true, /*conditional=*/true);
    if (!unmounted) return unmounted.error().Is(ErrLayerIsNotMounted) ? Status() : unmounted.error();
  }
}

template <class RecordStore>
Status collectGarbage(RecordStore& store) {
  const records::Guard guard = TRY(store.startWriting());
  return store.GarbageCollect();
}

}  // namespace

Result<std::shared_ptr<Store>> GetStore(StoreOptions options) {
  const StoreOptions base = TRY(config::BaseStoreOptions());
  if (options.RunRoot.empty() && options.GraphRoot.empty()) {
    // A driver setting without a root is refused, since the default options taken below would
    // silently replace it.
    if (!options.GraphDriverName.empty() || !options.GraphDriverOptions.empty()) {
      return Errorf("no storage runroot or graphroot specified: {}", Wrap(ErrMissingStoreOptions));
    }
    options = base;
  }
  // A single missing root is filled in from the defaults, while the caller's other options stay.
  // Both must be absolute before serves compares them as text.
  options.GraphRoot = TRY(path::Absolute(options.GraphRoot.empty() ? base.GraphRoot : options.GraphRoot));
  options.RunRoot = TRY(path::Absolute(options.RunRoot.empty() ? base.RunRoot : options.RunRoot));

  OpenedStores& opened = openedStores();
  // Held across the opening too, so two threads that ask for the same new store get one object. A
  // failed opening returns before anything is listed.
  const std::lock_guard lock(opened.mutex);
  for (const std::shared_ptr<Store>& store : opened.list) {
    if (serves(*store, options)) return store;
  }
  opened.list.push_back(std::make_shared<Store>(TRY(StoreState::Open(std::move(options)))));
  return opened.list.back();
}

void Store::Free() {
  OpenedStores& opened = openedStores();
  const std::lock_guard lock(opened.mutex);
  // Only the list's reference goes; callers that still hold the store can go on using it, and the
  // next GetStore for its roots opens a new one.
  std::erase_if(opened.list, [this](const std::shared_ptr<Store>& store) { return store.get() == this; });
}

// ---- Settings ----

const std::string& Store::RunRoot() const { return state_->options.RunRoot; }
const std::string& Store::GraphRoot() const { return state_->options.GraphRoot; }
const std::string& Store::GraphDriverName() const { return state_->options.GraphDriverName; }
const std::string& Store::ImageStore() const { return state_->options.ImageStore; }
bool Store::TransientStore() const { return state_->options.TransientStore; }
const std::vector<std::string>& Store::GraphOptions() const { return state_->options.GraphDriverOptions; }
const std::map<std::string, std::string>& Store::PullOptions() const { return state_->options.PullOptions; }
const idtools::IDMapList& Store::UIDMap() const { return state_->options.UIDMap; }
const idtools::IDMapList& Store::GIDMap() const { return state_->options.GIDMap; }

Result<std::shared_ptr<drivers::Driver>> Store::GraphDriver() {
  return state_->graphDriver(TRY(state_->startUsingGraphDriver()));
}

// The digest's text becomes a file name, so joinBelow rejects one that would lead out of the locks
// directory, which load has created.
Result<std::shared_ptr<lockfile::LockFile>> Store::GetDigestLock(const digest::Digest& digest) {
  return lockfile::GetLockFile(TRY(joinBelow(state_->directory(RunRoot(), "locks"), digest.String())));
}

Result<drivers::StatusRows> Store::Status() { return TRY(state_->getLayerStore())->DriverStatus(); }

drivers::StatusRows Store::Version() const { return {{"Version", "1.55.0"}}; }

// ---- The whole store ----

Result<std::vector<std::string>> Store::Shutdown(bool force) {
  // Held to the end, so that the driver cannot be made anew elsewhere between the count of mounts
  // and the cleanup. The layer store is therefore fetched with this lock as proof, not by the
  // overload that takes it again.
  const lockfile::Held graph_lock = TRY(state_->startUsingGraphDriver());
  const std::shared_ptr<layers::LayerStore> layers = TRY(state_->getLayerStore(graph_lock));
  const records::Guard guard = TRY(layers->startWriting());

  std::vector<std::string> mounted;
  for (const storage::Layer* layer : layers->View()) {
    if (layer->MountCount != 0) mounted.push_back(layer->ID);
  }
  if (mounted.empty()) {
    // Recorded before the cleanup: even if that fails halfway, the next user sees the change and
    // does not go on with the old driver.
    TRY(state_->graphLock->RecordWrite(), "graphLock.RecordWrite failed");  // all make their drivers anew
    TRY(state_->graphDriver(graph_lock)->Cleanup());
    return mounted;
  }

  std::vector<Error> failures;
  for (const std::string& id : mounted) {
    // Without force nothing is unmounted. With it, a failure does not keep the remaining layers
    // from being tried, though only the first one is reported.
    if (const ::Status done = force ? unmountCompletely(*layers, id) : ::Status(); !done) {
      failures.push_back(done.error());
    }
  }
  if (!failures.empty()) return WithValue(mounted, failures.front());
  // Also the result when force has unmounted everything: the cleanup was not reached, and a
  // further call that finds no mounts performs it.
  return WithValue(mounted, Errorf("a layer is mounted: {}", Wrap(ErrLayerInUseByContainer)));
}

// Each store is locked by itself and released before the next. A failure does not stop the others;
// afterwards the first error is returned, in the order containers, images, layers.
Status Store::GarbageCollect() {
  const ::Status containers = collectGarbage(*state_->containerStore);
  const ::Status images = collectGarbage(state_->imageStore());
  const auto layer_store = state_->getLayerStore();
  const ::Status layers = layer_store ? collectGarbage(**layer_store) : layer_store.error();
  if (!containers) return containers;
  if (!images) return images;
  return layers;
}

}  // namespace storage
