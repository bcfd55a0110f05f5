/*
 * Answers queries about layers, images and containers by searching the stores in the order in
 * which the state lists them. The stores are read-locked through a Locks object or a guard that
 * lasts until the method returns, and the records are handed out as copies. findLayer and
 * findImage take the Locks of their caller, so a longer operation such as PutAs keeps what they
 * have locked. The searches by digest differ in how they say that nothing matched: layers give an
 * error, images an empty list.
 */
#include <algorithm>
#include <iterator>

#include "base/text.h"
#include "storage/store/state.h"

namespace storage {

namespace {

template <class Record>
void append(std::vector<Record>& list, std::vector<Record> more) {
  std::ranges::move(more, std::back_inserter(list));
}

using DigestLookup = std::vector<Layer> (layers::LayerStore::*)(const digest::Digest&) const;

// The three public searches by digest differ only in the index that the member pointer names and
// in the words for the error. The digest is validated before any lock is taken.
Result<std::vector<Layer>> layersByMappedDigest(StoreState& state, DigestLookup lookup,
                                                const digest::Digest& digest, std::string_view sought) {
  TRY(digest.Validate(), "looking for {} matching digest {}", sought, Quote(digest.String()));
  const LayerStores layers = TRY(state.allLayerStores());
  Locks locks;
  TRY(locks.ReadAll(layers.all));
  std::vector<Layer> found;
  for (const auto& store : layers.all) append(found, (*store.*lookup)(digest));
  // Half-made layers are dropped before the test for emptiness, so a digest that only such layers
  // have counts as unknown.
  std::erase_if(found, IsIncomplete);
  if (found.empty()) return ErrLayerNotKnown;
  return found;
}

// The caller holds a read lock on the store, so the layer cannot go between the test and the
// reading of its owners.
Result<ParentOwners> ownersAbove(const layers::LayerStore& layers, const std::string& id) {
  if (!layers.Exists(id)) return ErrLayerNotKnown;
  layers::Owners owners = TRY(layers.ParentOwners(id));
  return ParentOwners{std::move(owners.UIDs), std::move(owners.GIDs)};
}

// One layer that the driver offers but no store has recorded yet. ReadInfo has to succeed before
// the digest and the size mean anything; LookupAdditionalLayer sees to that before it hands the
// object out. PutAs makes a recorded layer of it.
class additionalLayer final : public AdditionalLayer {
 public:
  additionalLayer(std::shared_ptr<StoreState> state, std::shared_ptr<drivers::Driver> driver,
                  std::unique_ptr<drivers::AdditionalLayer> handler)
      : state_(std::move(state)), driver_(std::move(driver)), handler_(std::move(handler)) {}
  // The body of a destructor runs before the members go, so the handle is released while the
  // driver still exists.
  ~additionalLayer() override { handler_->Release(); }

  Status ReadInfo() {
    layer_ = TRY(layers::ReadLayerInfo(*handler_));
    return {};
  }

  digest::Digest TOCDigest() const override { return layer_.TOCDigest; }
  int64_t CompressedSize() const override { return layer_.CompressedSize; }

  Result<Layer> PutAs(const std::string& id, const std::string& parent_id,
                      const std::vector<std::string>& names) override {
    const LayerStores layers = TRY(state_->allLayerStores());
    Locks locks;
    // The lock comes before the search for the parent, and findLayer adds its read locks to the
    // same object. The parent thus stays in place until the new layer is recorded.
    TRY(locks.Write(layers.primary()));
    std::optional<Layer> parent;
    if (!parent_id.empty()) parent = TRY(findLayer(locks, layers.all, parent_id));
    // A null parent makes a base layer. That happens only for an empty parent_id, since an unknown
    // parent has already returned ErrLayerNotKnown.
    return layers.primary().PutAdditionalLayer(id, parent ? &*parent : nullptr, names, *handler_);
  }

 private:
  const std::shared_ptr<StoreState> state_;
  const std::shared_ptr<drivers::Driver> driver_;  // outlives its handle
  const std::unique_ptr<drivers::AdditionalLayer> handler_;
  Layer layer_;
};

}  // namespace

Error imageNotKnown(const std::string& id) {
  return Errorf("locating image with ID {}: {}", Quote(id), Wrap(ErrImageNotKnown));
}

Error layerNotKnown(const std::string& id) {
  return Errorf("locating layer with ID {}: {}", Quote(id), Wrap(ErrLayerNotKnown));
}

// ---- Layers ----

// A read-only store cannot delete what a killed process has left half made, so it still lists that.
Result<Layer> findLayer(Locks& locks, const LayerStoreList& stores, const std::string& id) {
  for (const auto& store : stores) {
    // Stores are locked one by one as the search reaches them, and those behind the first match
    // stay unlocked. A failed lock ends the search, whereas a failed Get only moves it on to the
    // next store.
    TRY(locks.Read(*store));
    if (Result<Layer> layer = store->Get(id); layer && !IsIncomplete(*layer)) return layer;
  }
  return ErrLayerNotKnown;
}

Result<Layer> Store::Layer(const std::string& id) {
  const LayerStores layers = TRY(state_->allLayerStores());
  Locks locks;
  return findLayer(locks, layers.all, id);
}

// Unlike findLayer, this drops no incomplete layers, and an ID that two stores have is listed
// twice.
Result<std::vector<Layer>> Store::Layers() {
  const LayerStores layers = TRY(state_->allLayerStores());
  Locks locks;
  TRY(locks.ReadAll(layers.all));
  std::vector<storage::Layer> all;
  for (const auto& store : layers.all) append(all, store->Layers());
  return all;
}

Result<std::vector<Layer>> Store::LayersByCompressedDigest(const digest::Digest& digest) {
  return layersByMappedDigest(*state_, &layers::LayerStore::LayersByCompressedDigest, digest,
                              "compressed layers");
}

Result<std::vector<Layer>> Store::LayersByUncompressedDigest(const digest::Digest& digest) {
  return layersByMappedDigest(*state_, &layers::LayerStore::LayersByUncompressedDigest, digest, "layers");
}

Result<std::vector<Layer>> Store::LayersByTOCDigest(const digest::Digest& digest) {
  return layersByMappedDigest(*state_, &layers::LayerStore::LayersByTOCDigest, digest, "TOC");
}

Result<int64_t> Store::LayerSize(const std::string& id) {
  const LayerStores layers = TRY(state_->allLayerStores());
  Locks locks;
  const layers::LayerStore* store = TRY(locks.Holder(layers.all, id));
  return store ? store->Size(id) : ErrLayerNotKnown;
}

// Asks only the store that getLayerStore returns, so a layer that just an additional store has is
// unknown here.
Result<ParentOwners> Store::LayerParentOwners(const std::string& id) {
  const auto layers = TRY(state_->getLayerStore());
  const records::Guard guard = TRY(layers->startReading());
  return ownersAbove(*layers, id);
}

Result<std::unique_ptr<AdditionalLayer>> Store::LookupAdditionalLayer(const digest::Digest& toc,
                                                                      const std::string& image_reference) {
  const std::shared_ptr<drivers::Driver> driver = TRY(GraphDriver());
  // Not every driver can offer such layers. One that cannot gives the same answer as one that does
  // not have this layer, so callers need to handle only ErrLayerNotKnown.
  auto* offering = dynamic_cast<drivers::AdditionalLayerStoreDriver*>(driver.get());
  if (!offering) return ErrLayerNotKnown;
  auto handler = offering->LookupAdditionalLayer(toc, image_reference);
  if (!handler && handler.error().Is(drivers::ErrUnknownLayer)) return ErrLayerNotKnown;
  if (!handler) return handler.error();
  // The object owns the handle before ReadInfo runs, so a failure to read still releases it.
  auto layer = std::make_unique<additionalLayer>(state_, driver, std::move(*handler));
  TRY(layer->ReadInfo());
  return layer;
}

// ---- Images ----

Result<Image> findImage(Locks& locks, const StoreState& state, const std::string& id) {
  // The loop asks the primary store about matches from other stores without locking it for that.
  // It therefore relies on the primary store coming first in the list, where its own round has
  // locked it.
  const images::ImageStore& primary = state.imageStore();
  for (const auto& store : state.imageStores) {
    TRY(locks.Read(*store));
    Result<Image> image = store->Get(id);
    // Once the primary store has a copy of an image, only the names of that copy count.
    if (image && (store.get() == &primary || !primary.Exists(image->ID))) return image;
  }
  return imageNotKnown(id);
}

Result<Image> Store::Image(const std::string& id) {
  Locks locks;
  return findImage(locks, *state_, id);
}

Result<std::vector<Image>> Store::Images() {
  Locks locks;
  TRY(locks.ReadAll(state_->imageStores));
  std::vector<storage::Image> all;
  for (const auto& store : state_->imageStores) append(all, store->Images());
  return all;
}

Result<std::vector<Image>> Store::ImagesByTopLayer(const std::string& layer) {
  // Turns a name into an ID, and makes an unknown layer an error instead of an empty list. The
  // locks on the layers are dropped before those on the images are taken.
  const std::string id = TRY(Layer(layer)).ID;
  Locks locks;
  TRY(locks.ReadAll(state_->imageStores));
  std::vector<storage::Image> found;
  for (const auto& store : state_->imageStores) {
    for (const storage::Image* image : store->View()) {
      // An image also counts if the layer is one of its mapped copies, not just its recorded top
      // layer.
      if (image->TopLayer == id || InSlice(image->MappedTopLayers, id)) found.push_back(*image);
    }
  }
  return found;
}

Result<std::vector<Image>> Store::ImagesByDigest(const digest::Digest& digest) {
  Locks locks;
  TRY(locks.ReadAll(state_->imageStores));
  std::vector<storage::Image> found;
  for (const auto& store : state_->imageStores) {
    auto images = store->ByDigest(digest);
    // A store without the digest is passed over. Any other error enters the branch, where TRY
    // returns it.
    if (images || !images.error().Is(ErrImageNotKnown)) append(found, TRY(std::move(images)));
  }
  return found;
}

// ---- Containers ----

Result<Container> Store::Container(const std::string& id) {
  const records::Guard guard = TRY(state_->containerStore->startReading());
  return state_->containerStore->Get(id);
}

Result<std::vector<Container>> Store::Containers() {
  const records::Guard guard = TRY(state_->containerStore->startReading());
  return state_->containerStore->Containers();
}

Result<std::string> Store::ContainerLayerID(const std::string& id) { return TRY(Container(id)).LayerID; }

Result<Container> Store::ContainerByLayer(const std::string& layer) {
  // The records hold layer IDs, so a name must be resolved before the comparison.
  const std::string id = TRY(Layer(layer)).ID;
  const records::Guard guard = TRY(state_->containerStore->startReading());
  for (const storage::Container* container : state_->containerStore->View()) {
    if (container->LayerID == id) return *container;
  }
  return ErrContainerNotKnown;
}

Result<ParentOwners> Store::ContainerParentOwners(const std::string& id) {
  const auto layers = TRY(state_->getLayerStore());
  Locks locks;
  // Both locks are held together, so the layer cannot be deleted between reading the container and
  // reading the owners.
  TRY(locks.Read(*layers));
  TRY(locks.Read(*state_->containerStore));
  const storage::Container container = TRY(state_->containerStore->Get(id));
  return ownersAbove(*layers, container.LayerID);
}

}  // namespace storage
