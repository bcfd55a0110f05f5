/*
 * Reads and writes the named data items of layers, images and containers, and adds up how much
 * each record takes. Layer and image questions go through firstAnswer, which asks one store after
 * another under read locks, while container questions go to the single container store under one
 * guard. Writes go to a writable store alone. The two larger sums lock layer stores before they
 * turn to images or containers, the same order that Check and CreateContainer keep, so that two
 * callers cannot wait for each other.
 */
#include <set>

#include "base/text.h"
#include "storage/directory/directory.h"
#include "storage/store/state.h"

namespace storage {

namespace {

// What the first store answers that can. If none can: `no_item` when one of them has the record, else
// `no_record`.
template <class RecordStore, class Ask>
auto firstAnswer(const std::vector<std::shared_ptr<RecordStore>>& stores, const std::string& id,
                 const Ask& ask, const Error& no_item, const Error& no_record)
    -> decltype(ask(*stores.front())) {
  // Declared outside the loop, so a lock taken for an earlier store is kept until the search is
  // over.
  Locks locks;
  bool known = false;
  for (const auto& store : stores) {
    // A store that cannot be locked ends the search with its error, even if a later one could have
    // answered.
    TRY(locks.Read(*store));
    // The error of a failed question is dropped; what the caller sees in the end is `no_item` or
    // `no_record`.
    if (auto answer = ask(*store)) return answer;
    // Asked only after a failure. If the first store has the record without the item and the
    // second has neither, `known` stays true and the result is `no_item`.
    known |= store->Exists(id);
  }
  return known ? no_item : no_record;
}

// Carries ENOENT beneath the text, for callers that look at the cause and not at the message.
Error fileDoesNotExist() { return Error("file does not exist", {MakeSystemError(ENOENT)}); }

// The top layer, its mapped copies and all below them, each once.
Result<int64_t> sizeOfLayers(Locks& locks, const LayerStoreList& stores, const Image& image) {
  // A stack of layers still to count. With top T and copy C, both on base B, the order is T, B, C;
  // the second B is popped and skipped, so the total is T + B + C.
  std::vector<std::string> waiting = image.MappedTopLayers;
  waiting.push_back(image.TopLayer);
  // The empty ID counts as done from the start, which ends each chain at its base layer and makes
  // an image without a top layer add nothing.
  std::set<std::string> counted = {""};
  int64_t total = 0;
  while (!waiting.empty()) {
    const std::string id = waiting.back();
    waiting.pop_back();
    if (!counted.insert(id).second) continue;
    const layers::LayerStore* store = TRY(locks.Holder(stores, id));
    // A layer that no store holds fails the whole sum; it is not taken as zero.
    if (!store) return layerNotKnown(id);
    const Layer layer = TRY(store->Get(id));
    // The recorded size is used where a digest is recorded. Otherwise the layer is measured, which
    // may need a mount and is why ImageSize holds the write lock.
    if (layer.UncompressedDigest.Empty()) {
      total +=
          TRY(store->DiffSize("", id), "size/digest of layer with ID {} could not be calculated", Quote(id));
    } else {
      total += layer.UncompressedSize;
    }
    waiting.push_back(layer.Parent);
  }
  return total;
}

template <class RecordStore>
Result<int64_t> sizeOfItems(RecordStore& store, std::string_view kind, const std::string& id) {
  const records::NameList keys =
      TRY(store.BigDataNames(id), "reading list of big data items for {} {}", kind, Quote(id));
  int64_t total = 0;
  for (const std::string& key : keys) {
    // The first size that cannot be read ends the sum, so a result never leaves an item out.
    total += TRY(store.BigDataSize(id, key), "reading size of big data item {} for {} {}", Quote(key), kind,
                 Quote(id));
  }
  return total;
}

}  // namespace

// ---- Layers ----

Result<Store::NameList> Store::ListLayerBigData(const std::string& id) {
  const LayerStores layers = TRY(state_->allLayerStores());
  return firstAnswer(
      layers.all, id, [&](auto& store) { return store.BigDataNames(id); },
      Errorf("locating big data for layer with ID {}: {}", Quote(id), Wrap(fileDoesNotExist())),
      layerNotKnown(id));
}

Result<std::unique_ptr<Reader>> Store::LayerBigData(const std::string& id, const std::string& key) {
  const LayerStores layers = TRY(state_->allLayerStores());
  return firstAnswer(
      layers.all, id, [&](auto& store) { return store.BigData(id, key); },
      Errorf("locating item named {} for layer with ID {}: {}", Quote(key), Quote(id),
             Wrap(fileDoesNotExist())),
      layerNotKnown(id));
}

Status Store::SetLayerBigData(const std::string& id, const std::string& key, Reader& data) {
  Locks locks;
  // writeToLayerStore puts its lock into `locks`, which has to outlive the use of the store it
  // returns.
  return TRY(state_->writeToLayerStore(locks))->SetBigData(id, key, data);
}

// ---- Images ----

Result<Store::NameList> Store::ListImageBigData(const std::string& id) {
  const auto ask = [&](auto& store) { return store.BigDataNames(id); };
  // Both errors are the same, so a caller cannot tell a missing image from one whose names could
  // not be listed.
  return firstAnswer(state_->imageStores, id, ask, imageNotKnown(id), imageNotKnown(id));
}

Result<std::string> Store::ImageBigData(const std::string& id, const std::string& key) {
  const auto ask = [&](auto& store) { return store.BigData(id, key); };
  const Error no_item = Errorf(
      "locating item named {} for image with ID {} (consider removing the image to resolve the issue): {}",
      Quote(key), Quote(id), Wrap(fileDoesNotExist()));
  return firstAnswer(state_->imageStores, id, ask, no_item, imageNotKnown(id));
}

Result<int64_t> Store::ImageBigDataSize(const std::string& id, const std::string& key) {
  const auto ask = [&](auto& store) { return store.BigDataSize(id, key); };
  return firstAnswer(state_->imageStores, id, ask, ErrSizeNotKnown, ErrSizeNotKnown);
}

Result<digest::Digest> Store::ImageBigDataDigest(const std::string& id, const std::string& key) {
  const auto ask = [&](auto& store) -> Result<digest::Digest> {
    const digest::Digest recorded = TRY(store.BigDataDigest(id, key));
    // TRY leaves the lambda only. A malformed digest thus counts as no answer, and the next store
    // is asked.
    TRY(recorded.Validate());
    return recorded;
  };
  return firstAnswer(state_->imageStores, id, ask, ErrItemDigestFailed, ErrItemDigestFailed);
}

Status Store::SetImageBigData(const std::string& id, const std::string& key, std::string_view data,
                              const ManifestDigester& digest_manifest) {
  // The guard needs a name: a temporary would be destroyed at the semicolon and give the lock back
  // before the write.
  const records::Guard guard = TRY(state_->imageStore().startWriting());
  return state_->imageStore().SetBigData(id, key, data, digest_manifest);
}

Result<int64_t> Store::ImageSize(const std::string& id) {
  const LayerStores layers = TRY(state_->allLayerStores());
  Locks locks;
  TRY(locks.Write(layers.primary()));  // a layer may have to be mounted to be measured
  TRY(locks.ReadAll(layers.all));
  const images::ImageStore* home = TRY(locks.Holder(state_->imageStores, id));
  if (!home) return imageNotKnown(id);
  const storage::Image image = TRY(home->Get(id));
  const int64_t of_layers = TRY(sizeOfLayers(locks, layers.all, image));
  return of_layers + TRY(sizeOfItems(*home, "image", id));
}

// ---- Containers ----

Result<Store::NameList> Store::ListContainerBigData(const std::string& id) {
  const records::Guard guard = TRY(state_->containerStore->startReading());
  return state_->containerStore->BigDataNames(id);
}

Result<std::string> Store::ContainerBigData(const std::string& id, const std::string& key) {
  const records::Guard guard = TRY(state_->containerStore->startReading());
  return state_->containerStore->BigData(id, key);
}

Result<int64_t> Store::ContainerBigDataSize(const std::string& id, const std::string& key) {
  // Starts to write although it only asks, so unlike ContainerBigData it does not share the store
  // with readers.
  const records::Guard guard = TRY(state_->containerStore->startWriting());
  return state_->containerStore->BigDataSize(id, key);
}

Result<digest::Digest> Store::ContainerBigDataDigest(const std::string& id, const std::string& key) {
  const records::Guard guard = TRY(state_->containerStore->startWriting());
  return state_->containerStore->BigDataDigest(id, key);
}

Status Store::SetContainerBigData(const std::string& id, const std::string& key, std::string_view data) {
  const records::Guard guard = TRY(state_->containerStore->startWriting());
  return state_->containerStore->SetBigData(id, key, data);
}

Result<int64_t> Store::ContainerSize(const std::string& id) {
  const LayerStores layers = TRY(state_->allLayerStores());
  Locks locks;
  TRY(locks.Write(layers.primary()));  // a layer may have to be mounted to be measured
  TRY(locks.ReadAll(layers.all));
  // Both paths are fetched before this function locks the container store. Starts do not nest, so
  // a call that locks that store itself could not run further down.
  const std::string data = TRY(ContainerDirectory(id));
  const std::string run_data = TRY(ContainerRunDirectory(id));
  TRY(locks.Write(*state_->containerStore));

  const storage::Container container = TRY(state_->containerStore->Get(id));
  const std::string& layer = container.LayerID;
  const layers::LayerStore* store = TRY(locks.Holder(layers.all, layer));
  if (!store) return layerNotKnown(layer);
  const idtools::IDMappings shift(container.UIDMap, container.GIDMap);
  // Four parts make the total: the container's own layer, its data items, and the two directories.
  // With 100, 5, 20 and 3 bytes the result is 128. The layers of its image are not included.
  int64_t total =
      TRY(store->DiffSize("", layer, shift), "determining size of layer with ID {}", Quote(layer));
  total += TRY(sizeOfItems(*state_->containerStore, "container", id));
  total += TRY(directory::Usage(data)).Size;
  return total + TRY(directory::Usage(run_data)).Size;
}

}  // namespace storage
