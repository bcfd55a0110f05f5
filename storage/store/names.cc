// What layers, images and containers have alike. An identifier that fits several kinds means the layer before
// the image, and the image before the container.
#include "storage/store/state.h"

namespace storage {

namespace {

// The fields that records of all three kinds share, so that one search can serve the getters
// below.
struct Described {
  std::string ID;
  records::NameList Names;
  std::string Metadata;
};

// The record that the first of the stores has of the identifier; none if none has.
template <class RecordStore>
Result<std::optional<Described>> describeIn(const std::vector<std::shared_ptr<RecordStore>>& stores,
                                            const std::string& id) {
  Locks locks;
  // No holder is not an error: the empty optional makes describe try the next kind. A failure to
  // lock or read does end the search.
  const RecordStore* store = TRY(locks.Holder(stores, id));
  if (!store) return std::nullopt;
  auto record = TRY(store->Get(id));
  return Described{std::move(record.ID), std::move(record.Names), std::move(record.Metadata)};
}

// Each kind is locked only while it is searched. The caller picks the error for an identifier that
// nothing has.
Result<Described> describe(StoreState& state, const std::string& id, const Sentinel& unknown) {
  const LayerStores layers = TRY(state.allLayerStores());
  std::optional<Described> found = TRY(describeIn(layers.all, id));
  if (!found) found = TRY(describeIn(state.imageStores, id));
  if (!found) found = TRY(describeIn(std::vector{state.containerStore}, id));
  if (!found) return unknown;
  return std::move(*found);
}

Status updateNames(StoreState& state, const std::string& id, const records::NameList& given,
                   records::updateNameOperation op) {
  const records::NameList names = records::dedupeStrings(given);
  {
    Locks locks;
    // The inner block drops the write lock on the layers before the images are locked.
    layers::LayerStore* layers = TRY(state.writeToLayerStore(locks));
    if (layers->Exists(id)) return layers->updateNames(id, names, op);
  }
  Locks locks;
  images::ImageStore& images = state.imageStore();
  TRY(locks.Write(images));
  if (const images::ImageStore* home = TRY(locks.Holder(state.imageStores, id))) {
    const std::string full_id = TRY(home->Get(id)).ID;
    if (home != &images) {
      // The image is in another store, whose record is left alone, so the primary store first gets
      // a copy with the original's names. Adding "c" to an image named "a" and "b" thus gives all
      // three. Without the old names "a" and "b" would be lost, because findImage heeds only the
      // primary copy from then on.
      const Original original = TRY(findOriginal(locks, state, full_id));
      TRY(images.create(full_id, original.Names, original.TopLayer, original.Options));
    }
    return images.updateNames(full_id, names, op);
  }
  TRY(locks.Write(*state.containerStore));
  if (state.containerStore->Exists(id)) return state.containerStore->updateNames(id, names, op);
  return ErrLayerNotKnown;
}

}  // namespace

// A failed lock or an unreadable store also comes out as false.
bool Store::Exists(const std::string& id) { return Lookup(id).has_value(); }

Result<std::string> Store::Lookup(const std::string& id) {
  return TRY(describe(*state_, id, ErrLayerNotKnown)).ID;
}

Result<Store::NameList> Store::Names(const std::string& id) {
  return TRY(describe(*state_, id, ErrLayerNotKnown)).Names;
}

Status Store::SetNames(const std::string& id, const NameList& names) {
  return updateNames(*state_, id, names, records::nameOpSet);
}

Status Store::AddNames(const std::string& id, const NameList& names) {
  return updateNames(*state_, id, names, records::nameOpAdd);
}

Status Store::RemoveNames(const std::string& id, const NameList& names) {
  return updateNames(*state_, id, names, records::nameOpRemove);
}

Result<std::string> Store::Metadata(const std::string& id) {
  return TRY(describe(*state_, id, ErrIDNotARecord)).Metadata;
}

Status Store::SetMetadata(const std::string& id, const std::string& metadata) {
  Locks locks;
  // All stores are locked for writing at once, so the identifier cannot change its kind between
  // the tests. For images only the primary store is asked.
  layers::LayerStore* layers = TRY(state_->writeToAllStores(locks));
  if (layers->Exists(id)) return layers->SetMetadata(id, metadata);
  if (state_->imageStore().Exists(id)) return state_->imageStore().SetMetadata(id, metadata);
  if (state_->containerStore->Exists(id)) return state_->containerStore->SetMetadata(id, metadata);
  return ErrIDNotARecord;
}

}  // namespace storage
