/*
 * Opens the driver and the record stores below the roots, and hands them out to operations.
 * Opening goes from the graph lock to the driver and only then to the image and container stores,
 * because their directories bear the name that the driver reports. Layer stores are made at first
 * use and kept. Before that use, startUsingGraphDriver compares the last write of the graph lock
 * with the one remembered here; if they differ, it replaces the driver and drops the primary layer
 * store that was built on it.
 */
#include "storage/store/state.h"

#include <unistd.h>

#include <algorithm>
#include <set>

#include "base/file.h"
#include "base/log.h"
#include "base/path.h"
#include "base/text.h"

namespace storage {

namespace {

// The overlay driver has two names, and keeps its files under the one that it is given, but both have the
// same records. So a store that has a directory of only one of them is opened with that name.
std::string homeOfDriver(const std::string& graph_root, const std::string& name) {
  // Other names, the empty one included, come back as they are. With both directories or neither
  // there is nothing to decide, so the given name stands; asked for "overlay2" where only
  // "overlay" exists, this answers "overlay".
  if (name != "overlay" && name != "overlay2") return name;
  const bool plain = Exists(path::Join(graph_root, "overlay")).has_value();
  const bool second = Exists(path::Join(graph_root, "overlay2")).has_value();
  if (plain == second) return name;
  return plain ? "overlay" : "overlay2";
}

// A path that cannot be resolved, for instance because it does not exist yet, is compared as it is
// spelled.
std::string resolved(const std::string& directory) { return RealPath(directory).value_or(directory); }

// Those of the roots that are not open already, each once and however they are spelled: a store that is open
// twice would wait for its own lock.
std::vector<std::string> withoutRepeats(const std::vector<std::string>& roots, std::set<std::string> open) {
  std::vector<std::string> fresh;
  for (const std::string& root : roots) {
    // The resolved path serves for the comparison alone. The caller gets the first spelling back,
    // which openImageStores relies on when it compares a root with its options.
    if (open.insert(resolved(root)).second) fresh.push_back(root);
  }
  return fresh;
}

// An additional store that lacks its lock file, where none can be made, is passed over.
template <class RecordStore>
Status addUnlessUnlockable(std::vector<std::shared_ptr<RecordStore>>& stores, const std::string& directory,
                           Result<std::shared_ptr<RecordStore>> opened) {
  // EROFS alone is forgiven. Other errors reach the TRY below and fail the opening.
  if (!opened && opened.error().Errno() == EROFS) {
    LogDebug("Ignoring creation of lockfiles on read-only file systems {}, {}", Quote(directory),
             opened.error());
    return {};
  }
  stores.push_back(TRY(std::move(opened)));
  return {};
}

}  // namespace

// ---- Locks ----

Locks::~Locks() {
  while (!started_.empty()) started_.pop_back();
}

// Stores are told apart by address. One held for writing also serves a later request to read; the
// reverse panics, because the guard in hand is for reading. So an operation that will write to a
// store must ask for that first.
Status Locks::start(records::SharedState& store, bool writing) {
  if (const auto held = std::ranges::find(started_, &store, &Started::store); held != started_.end()) {
    if (writing && !held->writing) Panic("a record store that is held for reading is about to be written");
    return {};
  }
  records::Guard guard = TRY(writing ? store.startWriting() : store.startReading());
  started_.push_back({&store, writing, std::move(guard)});
  return {};
}

// ---- Opening ----

Result<std::shared_ptr<StoreState>> StoreState::Open(StoreOptions options) {
  if (options.AutoNsMinSize == 0) options.AutoNsMinSize = 1024;
  if (options.AutoNsMaxSize == 0) options.AutoNsMaxSize = 65536;
  const auto state = std::make_shared<StoreState>();

  TRY(MkdirAll(options.RunRoot, 0700));
  TRY(MkdirAll(options.GraphRoot, 0700));
  state->graphLock = TRY(lockfile::GetLockFile(path::Join(options.GraphRoot, "storage.lock")));
  state->usernsLock = TRY(lockfile::GetLockFile(path::Join(options.GraphRoot, "userns.lock")));
  // Moved only now, since the lock paths above still need the graph root from it.
  state->options = std::move(options);
  TRY(state->load());
  return state;
}

Status StoreState::load() {
  {
    const lockfile::Held held = TRY(graphLock->Hold());
    // Read under the lock and before the driver is made, so that a later write by another process
    // shows up as a change in startUsingGraphDriver.
    graphLockLastWrite_ = TRY(graphLock->GetLastWrite());
    driverHome_ = homeOfDriver(options.GraphRoot, options.GraphDriverName);
    if (!options.ImageStore.empty()) TRY(MkdirAll(path::Join(options.ImageStore, driverHome_), 0700));
    const std::string home = path::Join(options.GraphRoot, driverHome_);
    // Must be asked before MkdirAll creates the directory. While no driver is chosen, home is the
    // graph root itself, which Open has made already, so the rmdir below does not apply to it.
    const bool is_new = !Lexists(home);
    TRY(MkdirAll(home, 0700));
    // The result is not unwrapped until the directory is cleared away, as a TRY here would return
    // first. rmdir removes only an empty directory, so files that the driver left there stay.
    auto driver = createGraphDriver();
    if (!driver && is_new) rmdir(home.c_str());  // the next opening would take it for a store of that driver
    graphDriver_ = TRY(std::move(driver));
    options.GraphDriverName = graphDriver_->String();
    // No name was given, so the driver was picked while being created. Fixing its home now makes a
    // reload ask for that same driver instead of choosing again.
    if (driverHome_.empty()) driverHome_ = homeOfDriver(options.GraphRoot, options.GraphDriverName);
  }
  TRY(openImageStores());

  const std::string containers = directory(options.GraphRoot, "containers");
  const std::string running = directory(options.RunRoot, "containers");
  TRY(MkdirAll(containers, 0700));
  TRY(MkdirAll(running, 0700));
  containerStore = TRY(containers::newContainerStore(containers, running, options.TransientStore));
  return MkdirAll(directory(options.RunRoot, "locks"), 0700);
}

// With an image store /b, a graph root /a and an additional store /c, imageStores becomes /b, /a,
// /c and rwImageStores /b, /a. Without an image store the graph root stands twice at the front,
// and withoutRepeats drops the second.
Status StoreState::openImageStores() {
  const std::string& primary = options.ImageStore.empty() ? options.GraphRoot : options.ImageStore;
  std::vector<std::string> roots = graphDriver_->AdditionalImageStores();
  roots.insert(roots.begin(), {primary, options.GraphRoot});

  for (const std::string& root : withoutRepeats(roots, {})) {
    const std::string images = directory(root, "images");
    if (root == primary || root == options.GraphRoot) {
      rwImageStores.push_back(TRY(images::newImageStore(images)));
      imageStores.push_back(rwImageStores.back());
    } else {
      TRY(addUnlessUnlockable(imageStores, images, images::newROImageStore(images)));
    }
  }
  return {};
}

// Gives the right path only once load has put the driver's own name into the options.
std::string StoreState::directory(const std::string& root, std::string_view kind) const {
  return path::Join(root, fmt::format("{}-{}", options.GraphDriverName, kind));
}

// ---- The driver ----

Result<std::shared_ptr<drivers::Driver>> StoreState::createGraphDriver() const {
  std::vector<std::string> priority = options.GraphDriverPriority;
  // No driver is named yet, but a lone "overlay2" directory decides between the two overlay names.
  // A priority of btrfs, overlay becomes btrfs, overlay2, and an empty one becomes overlay2 alone.
  if (driverHome_.empty() && homeOfDriver(options.GraphRoot, "overlay") == "overlay2") {
    if (priority.empty()) priority = {"overlay"};
    std::ranges::replace(priority, std::string("overlay"), std::string("overlay2"));
  }
  return drivers::New(driverHome_, {.Root = options.GraphRoot,
                                    .RunRoot = options.RunRoot,
                                    .ImageStore = options.ImageStore,
                                    .DriverPriority = priority,
                                    .DriverOptions = options.GraphDriverOptions});
}

// The lock stays held through the result, so Shutdown in another process cannot clean up the
// driver until the caller lets go.
Result<lockfile::Held> StoreState::startUsingGraphDriver() {
  lockfile::Held held = TRY(graphLock->Hold());
  const lockfile::LockFile::Change change = TRY(graphLock->ModifiedSince(graphLockLastWrite_));
  if (!change.modified) return held;

  std::shared_ptr<drivers::Driver> driver = TRY(createGraphDriver());
  // The open record stores lie in directories named after the driver, so a different one cannot
  // take over. Nothing has been replaced at this point, and the remembered write is unchanged, so
  // the next call tries the reload again.
  if (driver->String() != options.GraphDriverName) {
    return Errorf("graph driver name changed from {} to {} during reload", Quote(options.GraphDriverName),
                  Quote(driver->String()));
  }
  graphDriver_ = std::move(driver);
  layerStore_ = nullptr;
  graphLockLastWrite_ = change.current;
  return held;
}

// ---- The layer stores ----

Result<std::shared_ptr<layers::LayerStore>> StoreState::getLayerStore(const lockfile::Held&) {
  if (layerStore_) return layerStore_;
  // An image store that is a link to the graph root counts as none, so the same directory is not
  // handed over twice.
  const bool separate =
      !options.ImageStore.empty() && resolved(options.ImageStore) != resolved(options.GraphRoot);
  layerStore_ = TRY(layers::newLayerStore(
      directory(options.RunRoot, "layers"), directory(options.GraphRoot, "layers"),
      separate ? directory(options.ImageStore, "layers") : "", graphDriver_, options.TransientStore));
  return layerStore_;
}

Result<LayerStoreList> StoreState::getROLayerStores() {
  if (roLayerStores_) return *roLayerStores_;
  LayerStoreList stores;
  // The graph root and the image store belong to the primary layer store, hence they count as open
  // already.
  for (const std::string& root :
       withoutRepeats(graphDriver_->AdditionalImageStores(),
                      {resolved(options.GraphRoot), resolved(options.ImageStore)})) {
    const std::string running = directory(options.RunRoot, "layers"), layers = directory(root, "layers");
    TRY(addUnlessUnlockable(stores, layers, layers::newROLayerStore(running, layers, graphDriver_)));
  }
  // Kept only after the whole loop has succeeded, so a failure leaves no partial list and the next
  // call starts over.
  roLayerStores_ = stores;
  return stores;
}

Result<LayerStores> StoreState::allLayerStores(const lockfile::Held& graph_lock) {
  std::shared_ptr<layers::LayerStore> primary =
      TRY(getLayerStore(graph_lock), "loading primary layer store data");
  // This is a copy, so the primary store inserted below does not get into the kept list. It goes
  // to the front because LayerStores::primary looks there.
  LayerStoreList all = TRY(getROLayerStores(), "loading additional layer stores");
  all.insert(all.begin(), std::move(primary));
  return LayerStores{graphDriver_, std::move(all)};
}

// The graph lock is a temporary that ends with this call. The shared pointer stays valid after a
// reload, but may then refer to a store that has been replaced.
Result<std::shared_ptr<layers::LayerStore>> StoreState::getLayerStore() {
  return getLayerStore(TRY(startUsingGraphDriver()));
}

Result<LayerStores> StoreState::allLayerStores() { return allLayerStores(TRY(startUsingGraphDriver())); }

Result<layers::LayerStore*> StoreState::writeToLayerStore(Locks& locks) {
  const std::shared_ptr<layers::LayerStore> primary = TRY(getLayerStore());
  TRY(locks.Write(*primary));
  return primary.get();  // which its start keeps alive
}

// Layers, then images, then containers: operations that took them in different orders could wait
// for each other forever. After a failure the stores started so far stay held until `locks` is
// destroyed.
Result<layers::LayerStore*> StoreState::writeToAllStores(Locks& locks) {
  layers::LayerStore* primary = TRY(writeToLayerStore(locks));
  for (const auto& images : rwImageStores) TRY(locks.Write(*images));
  TRY(locks.Write(*containerStore));
  return primary;
}

}  // namespace storage
