// What stands behind a Store, for the files of this folder only: the driver and the record stores, and the
// means to lock them. A method gets the stores that it needs from here, starts them in the lock order with
// one Locks, and then calls nothing but those stores:
//
//   const LayerStores layers = TRY(state.allLayerStores());
//   Locks locks;
//   const Layer parent = TRY(findLayer(locks, layers.all, id));
//   TRY(locks.Write(*state.containerStore));
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "storage/autouserns/autouserns.h"
#include "storage/containers/containers.h"
#include "storage/images/images.h"
#include "storage/layers/layers.h"
#include "storage/lockfile/lockfile.h"
#include "storage/store/store.h"

namespace storage {

// The record stores that one operation has started. It stops them in reverse order. Asking for a store that
// it holds already does nothing, so a search may run over stores of which the first is being written.
class Locks {
 public:
  Locks() = default;
  Locks(const Locks&) = delete;
  ~Locks();

  Status Read(records::SharedState& store) { return start(store, false); }
  Status Write(records::SharedState& store) { return start(store, true); }

  template <class RecordStore>
  Status ReadAll(const std::vector<std::shared_ptr<RecordStore>>& stores) {
    for (const auto& store : stores) TRY(Read(*store));
    return {};
  }

  // The first of the stores that knows the identifier, or null. It and those before it stay held.
  template <class RecordStore>
  Result<RecordStore*> Holder(const std::vector<std::shared_ptr<RecordStore>>& stores,
                              const std::string& id) {
    for (const auto& store : stores) {
      TRY(Read(*store));
      if (store->Exists(id)) return store.get();
    }
    return nullptr;
  }

 private:
  struct Started {
    const records::SharedState* store;
    bool writing;
    records::Guard guard;
  };
  Status start(records::SharedState& store, bool writing);

  std::vector<Started> started_;
};

using LayerStoreList = std::vector<std::shared_ptr<layers::LayerStore>>;
using ImageStoreList = std::vector<std::shared_ptr<images::ImageStore>>;

// The driver and the layer stores of one moment. A reload replaces them; whoever has these goes on with them.
struct LayerStores {
  std::shared_ptr<drivers::Driver> driver;
  LayerStoreList all;  // the primary one, then the read-only ones

  layers::LayerStore& primary() const { return *all.front(); }
};

class StoreState {
 public:
  // Opens all but the layer stores, which wait for their first use. Both roots are set.
  static Result<std::shared_ptr<StoreState>> Open(StoreOptions options);

  // ---- These never change once it is open ----

  StoreOptions options;  // with the name that the driver reports
  std::shared_ptr<lockfile::LockFile> graphLock, usernsLock;
  ImageStoreList imageStores;    // the primary one, then the others
  ImageStoreList rwImageStores;  // those of them that are writable
  std::shared_ptr<containers::ContainerStore> containerStore;

  images::ImageStore& imageStore() const { return *imageStores.front(); }
  // "<root>/overlay-images" for the kind "images".
  std::string directory(const std::string& root, std::string_view kind) const;

  // ---- The driver and the layer stores. Functions that take the graph lock as a proof do not take it ----

  // Takes the graph lock, and makes the driver anew if some process has shut it down meanwhile.
  Result<lockfile::Held> startUsingGraphDriver();
  std::shared_ptr<drivers::Driver> graphDriver(const lockfile::Held&) const { return graphDriver_; }
  Result<std::shared_ptr<layers::LayerStore>> getLayerStore(const lockfile::Held& graph_lock);
  Result<std::shared_ptr<layers::LayerStore>> getLayerStore();
  Result<LayerStores> allLayerStores(const lockfile::Held& graph_lock);
  Result<LayerStores> allLayerStores();

  // Each adds to `locks`, which hold nothing yet, and returns the primary layer store.
  Result<layers::LayerStore*> writeToLayerStore(Locks& locks);
  // That, every writable image store and the container store.
  Result<layers::LayerStore*> writeToAllStores(Locks& locks);

  // The host IDs for automatic user namespaces, once some were found. Under usernsLock.
  std::optional<autouserns::AvailableIDs> availableIDs;

 private:
  Status load();
  Status openImageStores();
  Result<std::shared_ptr<drivers::Driver>> createGraphDriver() const;
  Result<LayerStoreList> getROLayerStores();

  std::string driverHome_;  // the name under which the driver is made; empty until one is chosen

  // Under graphLock.
  lockfile::LastWrite graphLockLastWrite_;
  std::shared_ptr<drivers::Driver> graphDriver_;
  std::shared_ptr<layers::LayerStore> layerStore_;
  std::optional<LayerStoreList> roLayerStores_;
};

// ---- What the families of methods share ----

// The first complete layer of that identifier, or ErrLayerNotKnown. The stores that were asked stay held.
Result<Layer> findLayer(Locks& locks, const LayerStoreList& stores, const std::string& id);

// The same for an image, or "image not known" with the identifier.
Result<Image> findImage(Locks& locks, const StoreState& state, const std::string& id);

// The layers of a store, each with the one that its files stand on, or "". That is its parent; but overlay
// builds a copy upon its original, which has the same parent. The texts are the records' own.
using LayersBelow = std::unordered_map<std::string_view, std::string_view>;
LayersBelow layersBelow(const layers::LayerStore& layers);

Error imageNotKnown(const std::string& id);
Error layerNotKnown(const std::string& id);

// The directory joined with a name that a caller gave, unless that leads anywhere but below it.
Result<std::string> joinBelow(const std::string& directory, const std::string& name);

// Whether a layer can be stored with the host's owners, as the driver applies these maps when it mounts.
bool canUseShifting(drivers::Driver& driver, const idtools::IDMapList& uids, const idtools::IDMapList& gids);

// The maps that are asked for: none on a side that wants the host's IDs, and the inherited one on a side that
// says nothing.
IDMappingOptions withMaps(IDMappingOptions wanted, const idtools::IDMapList& inherited_uids = {},
                          const idtools::IDMapList& inherited_gids = {});
// How a layer with these maps is stored.
IDMappingOptions storedMapping(drivers::Driver& driver, const IDMappingOptions& wanted);

// Creates a layer in the primary store, which `locks` holds for writing, on the parent of that identifier.
Result<layers::Created> putLayer(StoreState& state, Locks& locks, const LayerStores& layers,
                                 const std::string& parent, layers::CreateRequest request);

// An image of another store becomes writable by being created again, under its ID, in the primary one. This
// is what that takes; nothing when no other store has it.
struct Original {
  std::string TopLayer;
  ImageOptions Options;
  records::NameList Names;  // in any store, but for those that another image has by now
};
Result<Original> findOriginal(Locks& locks, const StoreState& state, const std::string& id);

}  // namespace storage
