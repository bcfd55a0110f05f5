// A container is a writable layer on its image's top layer. Where it wants other ID maps than that layer has,
// and the driver cannot shift owners when it mounts, every file needs another owner. That is done once for
// each mapping, in a copy of the top layer that the image remembers, so that the next such container costs
// nothing.
#include <set>

#include "base/log.h"
#include "base/text.h"
#include "storage/label/label.h"
#include "storage/store/state.h"

namespace storage {

namespace {

// A missing flag and one that holds another type both come out as the empty string.
std::string stringFlag(const FlagMap& flags, const char* name) {
  const auto flag = flags.find(name);
  const std::string* text = flag == flags.end() ? nullptr : flag->second.As<std::string>();
  return text ? *text : "";
}

// Puts labels into the flags unless they have both, and returns the one for mounts.
Result<std::string> chooseLabels(ContainerOptions& options) {
  label::Labels labels{stringFlag(options.Flags, containers::kProcessLabelFlag),
                       stringFlag(options.Flags, containers::kMountLabelFlag)};
  // True when exactly one of the two is empty. If both are, the next step makes a pair from
  // LabelOpts; if neither is, they stand as given.
  if (labels.ProcessLabel.empty() != labels.MountLabel.empty()) {
    return Errorf("ProcessLabel and Mountlabel must either not be specified or both specified");
  }
  if (labels.MountLabel.empty()) labels = TRY(label::InitLabels(options.LabelOpts));
  // Written back into the caller's options, because createRecord later saves the container from
  // the same object.
  options.Flags[containers::kProcessLabelFlag] = labels.ProcessLabel;
  options.Flags[containers::kMountLabelFlag] = labels.MountLabel;
  return labels.MountLabel;
}

// The first failure is the result; a later one is only logged.
void noteCleanUp(Result<int64_t>& result, std::string_view doing, const std::string& id,
                 const Error& failure) {
  // If measuring gave 1001 and unmounting then fails, the result becomes that error; a failed
  // deletion after it goes to the log.
  if (result) {
    result = Errorf("{} temporary layer {}: {}", doing, Quote(id), Wrap(failure));
  } else {
    LogError("Error {} temporary layer {}: {}", doing, Quote(id), failure);
  }
}

// One call of CreateContainer, with the locks that it has taken so far.
class ContainerCreation {
 public:
  ContainerCreation(StoreState& state, LayerStores layers) : state_(state), layers_(std::move(layers)) {}

  // Takes its locks in a fixed order: user namespaces, layer stores, image store, container store.
  // The layer is made before the record that names it, so a failed record has to undo the layer.
  Result<Container> Run(const std::string& id, const records::NameList& names, const std::string& image,
                        const std::string& layer_id, ContainerOptions options) {
    // A reference to the base part of `options`, so each assignment to it changes what createLayer
    // and createRecord are given.
    IDMappingOptions& mapping = options;
    mapping = withMaps(mapping);
    // Only containers with maps of their own can collide over IDs; the others skip this lock.
    if (mapping.AutoUserNs || !mapping.UIDMap.empty() || !mapping.GIDMap.empty()) {
      userns_lock_ = TRY(state_.usernsLock->Hold());
    }
    TRY(locks_.Write(layers_.primary()));
    // Comes before the automatic maps, since the size of the namespace may depend on the image's
    // files.
    if (!image.empty()) TRY(findImage(image));
    if (mapping.AutoUserNs) {
      // The chosen maps go into the options while AutoUserNs stays set, which keeps `inheriting`
      // from replacing them.
      const idtools::IDMappings chosen = TRY(getAutoUserNS(mapping.AutoUserNsOpts));
      mapping.UIDMap = chosen.UIDs();
      mapping.GIDMap = chosen.GIDs();
    }
    // Must precede createLayer, which passes the flag on to the layer.
    options.Volatile |= state_.options.TransientStore;
    const Layer layer = TRY(createLayer(layer_id, options));

    // The record keeps the maps that were asked for, not those that the layer has inherited.
    mapping = {.HostUIDMapping = mapping.UIDMap.empty(),
               .HostGIDMapping = mapping.GIDMap.empty(),
               .UIDMap = mapping.UIDMap,
               .GIDMap = mapping.GIDMap};
    // By now `mapping` has been rebuilt from its own lists: with UID maps but no GID maps,
    // HostUIDMapping is false and HostGIDMapping true.
    Result<Container> container = createRecord(id, names, layer.ID, options);
    if (container) return container;
    // Without a record nothing would refer to the layer. A failure to delete it is only logged, so
    // that the caller gets the error that came first.
    if (const Status deleted = layers_.primary().Delete(layer.ID); !deleted) {
      LogError("While recovering from a failure to create a container, error deleting layer {}: {}",
               Quote(layer.ID), deleted.error());
    }
    return container;
  }

 private:
  Status findImage(const std::string& id) {
    TRY(locks_.ReadAll(layers_.all));
    // Locked for writing even though the image is only read here, because mappedCopy may have to
    // add a layer to its record.
    TRY(locks_.Write(state_.imageStore()));
    home_ = TRY(locks_.Holder(state_.imageStores, id));
    if (!home_) return imageNotKnown(id);
    image_ = TRY(home_->Get(id));
    return {};
  }

  // Three cases decide the maps: without an image the store's defaults come in, with a top layer
  // that layer's maps do, and an image without layers leaves the request as it was.
  Result<Layer> createLayer(const std::string& id, ContainerOptions& options) {
    IDMappingOptions mapping = options;
    std::optional<Layer> parent;
    if (!image_) {
      mapping = inheriting(mapping, state_.options.UIDMap, state_.options.GIDMap);
    } else if (!image_->TopLayer.empty()) {
      parent = TRY(imageTopLayerForMapping(mapping));
      mapping = inheriting(mapping, parent->UIDMap, parent->GIDMap);
    }
    // The request points into `parent`, which therefore has to live until `create` returns.
    layers::CreateRequest request{
        .ID = id, .Parent = parent ? &*parent : nullptr, .StorageOpt = options.StorageOpt, .Writeable = true};
    request.MountLabel = TRY(chooseLabels(options));
    request.Options = {storedMapping(*layers_.driver, mapping)};
    // Set after the assignment above, which replaces the whole options object.
    request.Options.Volatile = options.Volatile;
    return TRY(layers_.primary().create(request)).layer;
  }

  // Automatic maps stand, whatever the options say about the host's IDs.
  static IDMappingOptions inheriting(const IDMappingOptions& wanted, const idtools::IDMapList& uids,
                                     const idtools::IDMapList& gids) {
    return wanted.AutoUserNs ? wanted : withMaps(wanted, uids, gids);
  }

  Result<Container> createRecord(const std::string& id, const records::NameList& names,
                                 const std::string& layer, const ContainerOptions& options) {
    // With automatic maps, getAutoUserNS has already taken this lock through the same `locks_`,
    // and it has been held since.
    TRY(locks_.Write(*state_.containerStore));
    return state_.containerStore->create(id, names, image_ ? image_->ID : "", layer, options);
  }

  // ---- The top layer in the container's mapping ----

  bool matches(const Layer& layer, const IDMappingOptions& wanted) const {
    const bool unmapped = layer.UIDMap.empty() && layer.GIDMap.empty();
    // A layer without maps fits whatever is wanted if the driver can shift owners while mounting,
    // so no copy is needed.
    if (unmapped && canUseShifting(*layers_.driver, wanted.UIDMap, wanted.GIDMap)) return true;
    if (wanted.HostUIDMapping && !layer.UIDMap.empty()) return false;
    if (wanted.HostGIDMapping && !layer.GIDMap.empty()) return false;
    // The lists must agree entry by entry; the same ranges in another order do not match.
    return layer.UIDMap == wanted.UIDMap && layer.GIDMap == wanted.GIDMap;
  }

  Result<Layer> imageTopLayerForMapping(const IDMappingOptions& wanted) {
    std::vector<std::string> candidates = image_->MappedTopLayers;
    // The original top layer goes first, so within a store it is preferred both as a match and as
    // the source of a copy.
    candidates.insert(candidates.begin(), image_->TopLayer);
    std::optional<Layer> fallback;
    // A copy is of use only if the image can remember it, which takes a record in the writable
    // store.
    bool may_copy = home_ == &state_.imageStore();
    for (const auto& store : layers_.all) {
      for (const std::string& id : candidates) {
        // Looks in this one store, while the parent on the next line may come from any of them. A
        // layer whose parent is gone is passed over.
        const Result<Layer> layer = findLayer(locks_, {store}, id);
        if (!layer || (!layer->Parent.empty() && !findLayer(locks_, layers_.all, layer->Parent))) continue;
        if (matches(*layer, wanted)) return layer;
        // The first usable layer stays the fallback, but the search goes on, as a later candidate
        // may match exactly.
        if (fallback) continue;
        fallback = *layer;
        may_copy &= store->IsReadWrite();
      }
    }
    if (!fallback) return ErrLayerNotKnown;
    // If the image or the fallback lies in a read-only store, the fallback is used as it is,
    // although its maps are not the wanted ones.
    return may_copy ? mappedCopy(*fallback, wanted) : *fallback;
  }

  Result<Layer> mappedCopy(const Layer& original, const IDMappingOptions& wanted) {
    std::optional<Layer> parent;
    if (!original.Parent.empty()) parent = TRY(findLayer(locks_, layers_.all, original.Parent));
    // The copy gets the original's parent, so it stands beside the original and not on top of it.
    // The original's ID goes into the options.
    layers::CreateRequest request{.Parent = parent ? &*parent : nullptr, .MountLabel = original.MountLabel};
    request.Options = {storedMapping(*layers_.driver, wanted), original.ID};
    const Layer copy =
        TRY(layers_.primary().create(request), "creating an ID-mapped copy of layer {}", Quote(original.ID))
            .layer;

    // An unregistered copy would never be found by a later container, so it is deleted again; if
    // that fails too, the message tells both errors.
    const Status registered = state_.imageStore().addMappedTopLayer(image_->ID, copy.ID);
    if (registered) return copy;
    Error failure = registered.error();
    if (const Status deleted = layers_.primary().Delete(copy.ID); !deleted) {
      failure = Errorf("deleting layer {}: {}: {}", Quote(copy.ID), deleted.error(), Wrap(failure));
    }
    return Errorf("registering ID-mapped layer with image {}: {}", Quote(image_->ID), Wrap(failure));
  }

  // ---- Automatic user namespaces ----

  Result<idtools::IDMappings> getAutoUserNS(const AutoUserNsOptions& wishes) {
    // Looked up once and kept in the shared state. Run holds the user namespace lock whenever it
    // gets here.
    if (!state_.availableIDs)
      state_.availableIDs = autouserns::getAvailableIDs(state_.options.RootAutoNsUser);
    const int64_t size = TRY(namespaceSize(wishes));

    TRY(locks_.Write(*state_.containerStore));
    idtools::IDMapList uids, gids;
    // The maps of all recorded containers are handed over as taken. The store stays locked until
    // the new record is saved, so the picture cannot change in between.
    for (const Container* other : state_.containerStore->View()) {
      uids.insert(uids.end(), other->UIDMap.begin(), other->UIDMap.end());
      gids.insert(gids.end(), other->GIDMap.begin(), other->GIDMap.end());
    }
    return autouserns::getAutoUserNSIDMappings(size, state_.availableIDs.value_or(autouserns::AvailableIDs()),
                                               {uids, gids}, wishes);
  }

  Result<int64_t> namespaceSize(const AutoUserNsOptions& wishes) {
    // A size that was asked for outright skips both the minimum and the maximum.
    if (wishes.Size != 0) return wishes.Size;
    int64_t size = std::max(wishes.InitialSize, state_.options.AutoNsMinSize);
    if (image_) size = std::max(size, TRY(getMaxSizeFromImage(wishes)));
    // The maximum itself is allowed. With a minimum of 1024, an image that needs 70000 and a
    // maximum of 65536, the call fails.
    if (size <= state_.options.AutoNsMaxSize) return size;
    return Errorf(
        "the container needs a user namespace with size {} that is bigger than the maximum value allowed "
        "with userns=auto {}",
        size, state_.options.AutoNsMaxSize);
  }

  Result<Layer> layerOfImage(const std::string& id) {
    Result<Layer> layer = findLayer(locks_, layers_.all, id);
    if (!layer) return Errorf("cannot find layer {}", Quote(id));
    return layer;
  }

  // Enough for the owners of all files, and for the users and groups that the image knows.
  Result<int64_t> getMaxSizeFromImage(const AutoUserNsOptions& wishes) {
    const Layer top = TRY(layerOfImage(image_->TopLayer));
    int64_t size = 0;
    std::set<std::string> seen;
    for (std::string id = top.ID; !id.empty() && seen.insert(id).second;) {
      const Layer layer = TRY(layerOfImage(id));
      // IDs start at 0, so a file owned by 1000 needs a namespace of 1001.
      for (const int64_t uid : layer.UIDs) size = std::max(size, uid + 1);
      for (const int64_t gid : layer.GIDs) size = std::max(size, gid + 1);
      id = layer.Parent;
    }
    const int64_t listed = TRY(largestListedID(top, wishes));
    return std::max(size, listed);
  }

  // Looks into a layer that is made for this alone: the top layer itself may lie in a read-only store.
  Result<int64_t> largestListedID(const Layer& top, const AutoUserNsOptions& wishes) {
    layers::LayerStore& layers = layers_.primary();
    layers::CreateRequest request{.Parent = &top};
    // Asks for the host's IDs on both sides, so the temporary layer has no maps of its own.
    request.Options.HostUIDMapping = request.Options.HostGIDMapping = true;
    const std::string id = TRY(layers.create(request)).layer.ID;

    Result<int64_t> largest;
    // From here on no step returns early: the layer has to be unmounted and deleted whether or not
    // the measuring worked.
    if (const Result<std::string> mount_point = layers.Mount(id, {})) {
      largest = autouserns::parseMountedFiles(*mount_point, wishes.PasswdFile, wishes.GroupFile);
      const Result<bool> unmounted = layers.unmount(id, /*force=*/true, /*conditional=*/false);
      if (!unmounted) noteCleanUp(largest, "unmounting", id, unmounted.error());
    } else {
      largest = mount_point.error();
    }
    if (const Status deleted = layers.Delete(id); !deleted)
      noteCleanUp(largest, "deleting", id, deleted.error());
    return largest;
  }

  StoreState& state_;
  const LayerStores layers_;
  lockfile::Held userns_lock_;  // until the record is saved, so that nobody else picks the same IDs
  // Declared after `userns_lock_` and so destroyed before it: the store locks go first, and the
  // next creation that needs IDs then sees this record.
  Locks locks_;
  std::optional<Image> image_;
  // Null for a container without an image. Otherwise it is the store where the image was found,
  // which may be read-only.
  images::ImageStore* home_ = nullptr;  // of the image
};

}  // namespace

Result<Container> Store::CreateContainer(const std::string& id, const NameList& names,
                                         const std::string& image, const std::string& layer_id,
                                         const std::string& metadata, const ContainerOptions& given) {
  // A copy, since creation fills in the labels, the maps and the volatile flag.
  ContainerOptions options = given;
  options.Metadata = metadata;
  ContainerCreation creation(*state_, TRY(state_->allLayerStores()));
  return creation.Run(id, names, image, layer_id, std::move(options));
}

}  // namespace storage
