// Layers are shared: by images, also by those of a second writable image store, by containers, and by the
// layers above them. So every deletion holds all writable stores, and asks each of them before a layer goes.
// Records that use a layer are deleted before it, and children before their parents: wherever a deletion is
// cut short, what is left is whole.
#include <algorithm>
#include <ranges>
#include <unordered_map>
#include <unordered_set>

#include "base/file.h"
#include "base/path.h"
#include "base/task.h"
#include "base/text.h"
#include "storage/mount/mount.h"
#include "storage/store/state.h"

namespace storage {

namespace {

// The records of one image: there may be one in each writable store.
struct ImageRecord {
  images::ImageStore* store;
  Image image;
};

std::vector<ImageRecord> recordsOfImage(const StoreState& state, const std::string& id) {
  std::vector<ImageRecord> found;
  for (const auto& store : state.rwImageStores) {
    const std::string sought = found.empty() ? id : found.front().image.ID;
    Result<Image> image = store->Get(sought);
    if (image && (found.empty() || image->ID == sought)) found.push_back({store.get(), std::move(*image)});
  }
  return found;
}

// Finds the layers that nothing uses once an image is gone.
class UnusedLayers {
 public:
  UnusedLayers(const StoreState& state, const layers::LayerStore& layers,
               const std::vector<ImageRecord>& going)
      : containers_(*state.containerStore), going_(going), below_(layersBelow(layers)) {
    for (const auto& [layer, lower] : below_) ++children_[std::string(lower)];
    for (const auto& store : state.rwImageStores) {
      const auto own = std::ranges::find(going, store.get(), &ImageRecord::store);
      for (const Image* image : store->View()) {
        if (own != going.end() && own->image.ID == image->ID) continue;
        tops_.insert(image->TopLayer);
        tops_.insert(image->MappedTopLayers.begin(), image->MappedTopLayers.end());
      }
    }
  }

  // Children before their parents.
  std::vector<std::string> List() && {
    const auto goes = [this](const std::string& copy) { return take(copy).has_value(); };
    for (const auto& [store, image] : going_) {
      // One copy may stand on another.
      while (std::ranges::count_if(image.MappedTopLayers, goes) > 0) continue;
    }
    // Not every driver tells whether a copy needs its original.
    const auto stays = [this](const std::string& copy) {
      return below_.contains(copy) || children_[copy] > 0;
    };
    for (const auto& [store, image] : going_) {
      if (std::ranges::any_of(image.MappedTopLayers, stays)) continue;
      for (std::optional<std::string> next = image.TopLayer; next;) next = take(*next);
    }
    return std::move(list_);
  }

 private:
  // Lists the layer if the primary store has it and nothing uses it, and then returns the one below.
  std::optional<std::string> take(const std::string& id) {
    const auto layer = below_.find(id);
    if (layer == below_.end() || children_[id] > 0 || tops_.contains(id) || containers_.Exists(id)) return {};
    const std::string_view lower = layer->second;
    list_.push_back(id);
    below_.erase(layer);
    --children_[std::string(lower)];
    return std::string(lower);
  }

  const containers::ContainerStore& containers_;
  const std::vector<ImageRecord>& going_;
  LayersBelow below_;                                  // of the layers that are not listed
  std::unordered_map<std::string, int64_t> children_;  // how many of those stand on a layer
  std::unordered_set<std::string_view> tops_;          // of the images that stay
  std::vector<std::string> list_;
};

Status checkUnused(const StoreState& state, const layers::LayerStore& layers, const std::string& id) {
  const LayersBelow below = layersBelow(layers);
  for (const Layer* layer : layers.View()) {
    if (below.at(layer->ID) != id) continue;
    return Errorf("used by layer {}: {}", layer->ID, Wrap(ErrLayerHasChildLayers));
  }
  for (const auto& store : state.rwImageStores) {
    for (const Image* image : store->View()) {
      if (image->TopLayer != id) continue;
      return Errorf("layer {} used by image {}: {}", id, image->ID, Wrap(ErrLayerInUseByImage));
    }
  }
  for (const Container* container : state.containerStore->View()) {
    if (container->LayerID != id) continue;
    return Errorf("layer {} used by container {}: {}", id, container->ID, Wrap(ErrLayerInUseByContainer));
  }
  return {};
}

// The layer, and after it all that stand on it.
std::vector<std::string> withThoseAbove(const layers::LayerStore& layers, const std::string& id) {
  const LayersBelow below = layersBelow(layers);
  std::vector<std::string> found = {id};
  for (size_t i = 0; i < found.size(); ++i) {
    for (const auto& [layer, lower] : below) {
      if (lower == found[i] && !InSlice(found, std::string(layer))) found.emplace_back(layer);
    }
  }
  return found;
}

// Those in the graph root and in the run root, at the same time.
Status removeContainerDirectories(const StoreState& state, const std::string& id) {
  if (!state.containerStore->OwnsFiles(id)) return {};
  const auto remove = [&](const std::string& root) -> Status {
    return mount::EnsureRemoveAll(TRY(joinBelow(state.directory(root, "containers"), id)));
  };
  Task run_data([&] { return remove(state.options.RunRoot); });
  std::vector<Error> failures;
  for (const Status& removed : {remove(state.options.GraphRoot), run_data.Join()}) {
    if (!removed) failures.push_back(removed.error());
  }
  return ListErrors(std::move(failures));
}

// The "LowerDir" of overlay begins with the directory ".../ID/diff" of the layer right below.
std::string builtUpon(const layers::LayerStore& layers, const std::string& id) {
  const auto metadata = layers.DriverMetadata(id);
  if (!metadata || !metadata->contains("LowerDir")) return "";
  const std::string directories = metadata->at("LowerDir") + ":";
  return path::Base(Cut(directories, "/diff:").before);
}

}  // namespace

LayersBelow layersBelow(const layers::LayerStore& layers) {
  LayersBelow below;
  // A copy has other ID maps than its original, beside which it stands. So the driver is seldom asked.
  std::unordered_map<std::string_view, const Layer*> first_on;
  std::unordered_set<std::string_view> below_copies;
  for (const Layer* layer : layers.View()) {
    below[layer->ID] = layer->Parent;
    const Layer& first = *first_on.try_emplace(layer->Parent, layer).first->second;
    if (layer->UIDMap != first.UIDMap || layer->GIDMap != first.GIDMap) below_copies.insert(layer->Parent);
  }
  for (const Layer* layer : layers.View()) {
    if (!below_copies.contains(layer->Parent)) continue;
    if (const auto lower = below.find(builtUpon(layers, layer->ID)); lower != below.end()) {
      below[layer->ID] = lower->first;
    }
  }
  return below;
}

Status Store::DeleteLayer(const std::string& identifier) {
  Locks locks;
  layers::LayerStore* layers = TRY(state_->writeToAllStores(locks));
  if (!layers->Exists(identifier)) return ErrIDNotALayer;
  const std::string id = TRY(layers->Get(identifier)).ID;
  TRY(checkUnused(*state_, *layers, id));
  TRY(layers->Delete(id), "delete layer {}", id);

  for (const auto& store : state_->rwImageStores) {
    for (const storage::Image* image : store->View()) {
      if (!InSlice(image->MappedTopLayers, id)) continue;
      TRY(store->removeMappedTopLayer(image->ID, id), "remove mapped top layer {} from image {}", id,
          image->ID);
    }
  }
  return {};
}

Result<std::vector<Image>> Store::DeleteLostLayer(const std::string& id) {
  const Result<storage::Layer> lost = Layer(id);
  if (!lost) return {};
  const std::shared_ptr<drivers::Driver> driver = TRY(GraphDriver());
  if (TRY(driver->HasFiles(lost->ID))) return {};
  Locks locks;
  layers::LayerStore* layers = TRY(state_->writeToAllStores(locks));
  if (TRY(driver->HasFiles(lost->ID))) return {};  // somebody else has made it anew

  const std::vector<std::string> going = withThoseAbove(*layers, lost->ID);
  const auto goes = [&going](const std::string& layer) { return InSlice(going, layer); };
  std::vector<storage::Image> users;
  for (const auto& store : state_->rwImageStores) {
    for (const storage::Image* image : store->View()) {
      if (goes(image->TopLayer) || std::ranges::any_of(image->MappedTopLayers, goes)) users.push_back(*image);
    }
  }
  const auto stays = [&](const std::string& layer) {
    return !driver->Exists(layer) || !layers->Exists(layer) || state_->containerStore->Exists(layer);
  };
  if (!users.empty() || std::ranges::any_of(going, stays)) return users;
  for (const std::string& layer : going | std::views::reverse) TRY(layers->Delete(layer));
  return users;
}

Result<std::vector<std::string>> Store::DeleteImage(const std::string& id, bool commit) {
  Locks locks;
  layers::LayerStore* layers = TRY(state_->writeToAllStores(locks));
  const std::vector<ImageRecord> going = recordsOfImage(*state_, id);
  if (going.empty()) return ErrIDNotAnImage;
  for (const storage::Container* container : state_->containerStore->View()) {
    if (container->ImageID != going.front().image.ID) continue;
    return Errorf("image used by {}: {}", container->ID, Wrap(ErrImageInUseByContainer));
  }

  const std::vector<std::string> unused = UnusedLayers(*state_, *layers, going).List();
  if (!commit) return unused;
  for (const auto& [store, image] : going) TRY(store->Delete(image.ID));
  for (const std::string& layer : unused) TRY(layers->Delete(layer));
  return unused;
}

Status Store::DeleteContainer(const std::string& id) {
  Locks locks;
  layers::LayerStore* layers = TRY(state_->writeToAllStores(locks));
  const Result<storage::Container> container = state_->containerStore->Get(id);
  if (!container) return ErrIDNotAContainer;
  if (layers->Exists(container->LayerID)) TRY(layers->Delete(container->LayerID));
  TRY(removeContainerDirectories(*state_, container->ID));
  return state_->containerStore->Delete(container->ID);
}

Status Store::Delete(const std::string& id) {
  Locks locks;
  layers::LayerStore* layers = TRY(state_->writeToAllStores(locks));
  if (const Result<storage::Container> container = state_->containerStore->Get(id)) {
    if (!layers->Exists(container->LayerID)) return ErrIDNotALayer;
    TRY(layers->Delete(container->LayerID));
    TRY(state_->containerStore->Delete(container->ID));
    if (!state_->containerStore->OwnsFiles(container->ID)) return {};
    for (const std::string& root : {GraphRoot(), RunRoot()}) {
      const std::string directory = TRY(joinBelow(state_->directory(root, "containers"), container->ID));
      TRY(RemoveAll(path::Join(directory, "userdata")));
    }
    return {};
  }
  if (state_->imageStore().Exists(id)) return state_->imageStore().Delete(id);
  return layers->Exists(id) ? layers->Delete(id) : ErrLayerNotKnown;
}

Status Store::Wipe() {
  Locks locks;
  layers::LayerStore* layers = TRY(state_->writeToAllStores(locks));
  TRY(state_->containerStore->Wipe());
  for (const auto& images : state_->rwImageStores) TRY(images->Wipe());
  return layers->Wipe();
}

}  // namespace storage
