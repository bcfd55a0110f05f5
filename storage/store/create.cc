/*
 * Creates layers and images, and settles which ID maps a layer is stored with. PutLayer,
 * CreateLayer and staged layers all end in putLayer, which finds the parent, fills in missing maps
 * from it or from the store's options, and hands the request to the primary store. CreateImage
 * first has findOriginal gather what further image stores know of the same ID, lays the caller's
 * options over that, creates the record and then adds the names found. The caller's Locks collect
 * the holds on the way, so they last until the whole operation is over.
 */
#include "storage/store/state.h"

namespace storage {

namespace {

// The two must be different vectors: insert may not take iterators into the vector that it
// changes.
template <class T>
void append(std::vector<T>& list, const std::vector<T>& more) {
  list.insert(list.end(), more.begin(), more.end());
}

// Single values are replaced if the caller gave one, while lists grow and keep duplicates: digests
// {a} and {a, b} become {a, a, b}.
void merge(ImageOptions& into, const ImageOptions& given) {
  if (!given.CreationDate.IsZero()) into.CreationDate = given.CreationDate;
  if (!given.Digest.Empty()) into.Digest = given.Digest;
  if (!given.Metadata.empty()) into.Metadata = given.Metadata;
  append(into.Digests, given.Digests);
  append(into.BigData, given.BigData);
  append(into.NamesHistory, given.NamesHistory);
  into.Flags = given.Flags;
}

// The caller must hold the store, as findOriginal does. One item of big data that can't be read
// fails the whole, so no partial copy is made.
Result<ImageOptions> optionsOf(const images::ImageStore& store, const Image& image) {
  ImageOptions options{.CreationDate = image.Created,
                       .Digest = image.Digest,
                       .Digests = image.Digests,
                       .Metadata = image.Metadata,
                       .NamesHistory = image.NamesHistory,
                       .Flags = image.Flags};
  for (const std::string& key : image.BigDataNames) {
    std::string data = TRY(store.BigData(image.ID, key));
    digest::Digest digest = TRY(store.BigDataDigest(image.ID, key));
    options.BigData.push_back({key, std::move(data), std::move(digest)});
  }
  return options;
}

}  // namespace

// ---- ID maps ----

bool canUseShifting(drivers::Driver& driver, const idtools::IDMapList& uids, const idtools::IDMapList& gids) {
  // Both storedMapping and mountLayer decide by this, and must agree: a layer that was stored
  // without maps, because the driver can shift, needs the shift when it is mounted.
  return driver.SupportsShifting() && idtools::IsContiguous(uids) && idtools::IsContiguous(gids);
}

// Inheriting comes before the host flags. With HostUIDMapping set and no UID map given, the
// inherited one is filled in and then cleared; the other way round it would come back. UIDs and
// GIDs are settled separately.
IDMappingOptions withMaps(IDMappingOptions wanted, const idtools::IDMapList& inherited_uids,
                          const idtools::IDMapList& inherited_gids) {
  if (wanted.UIDMap.empty()) wanted.UIDMap = inherited_uids;
  if (wanted.GIDMap.empty()) wanted.GIDMap = inherited_gids;
  if (wanted.HostUIDMapping) wanted.UIDMap.clear();
  if (wanted.HostGIDMapping) wanted.GIDMap.clear();
  return wanted;
}

// If the driver can shift, the layer is stored with host IDs, and the maps are applied at mounting
// instead.
IDMappingOptions storedMapping(drivers::Driver& driver, const IDMappingOptions& wanted) {
  if (canUseShifting(driver, wanted.UIDMap, wanted.GIDMap))
    return {.HostUIDMapping = true, .HostGIDMapping = true};
  return {.HostUIDMapping = wanted.HostUIDMapping,
          .HostGIDMapping = wanted.HostGIDMapping,
          .UIDMap = wanted.UIDMap,
          .GIDMap = wanted.GIDMap};
}

// ---- Layers ----

Result<layers::Created> putLayer(StoreState& state, Locks& locks, const LayerStores& layers,
                                 const std::string& parent_id, layers::CreateRequest request) {
  // A copy that lives until create returns, because request.Parent will point to it. The caller
  // must hold the primary store for writing.
  std::optional<Layer> parent;
  if (!parent_id.empty()) parent = TRY(findLayer(locks, layers.all, parent_id));
  // Held from before the check until the caller's locks go, so no container can take the parent as
  // its own layer in the meantime.
  TRY(locks.Write(*state.containerStore));
  for (const Container* container : state.containerStore->View()) {
    if (parent && container->LayerID == parent->ID) return ErrParentLayerIsContainer;
  }

  IDMappingOptions& mapping = request.Options;
  // A parent's maps are inherited even if they are empty; the store's defaults serve layers
  // without a parent.
  mapping = parent ? withMaps(mapping, parent->UIDMap, parent->GIDMap)
                   : withMaps(mapping, state.options.UIDMap, state.options.GIDMap);
  // Comes after inheriting, since inherited maps also count in whether shifting is possible.
  mapping = storedMapping(*layers.driver, mapping);
  request.Parent = parent ? &*parent : nullptr;
  return layers.primary().create(request);
}

Result<Store::NewLayer> Store::PutLayer(const std::string& id, const std::string& parent,
                                        const NameList& names, const std::string& mount_label, bool writeable,
                                        const LayerOptions& options, Reader* diff) {
  const layers::CreateRequest request{.ID = id,
                                      .Names = names,
                                      .MountLabel = mount_label,
                                      .Options = options,
                                      .Writeable = writeable,
                                      .Diff = diff};
  const LayerStores layers = TRY(state_->allLayerStores());
  Locks locks;
  TRY(locks.Write(layers.primary()));
  layers::Created created = TRY(putLayer(*state_, locks, layers, parent, request));
  return NewLayer{std::move(created.layer), created.size};
}

Result<Layer> Store::CreateLayer(const std::string& id, const std::string& parent, const NameList& names,
                                 const std::string& mount_label, bool writeable,
                                 const LayerOptions& options) {
  // The null diff makes a layer without content, so the size that PutLayer reports is dropped.
  return TRY(PutLayer(id, parent, names, mount_label, writeable, options, nullptr)).layer;
}

// ---- Images ----

Result<Original> findOriginal(Locks& locks, const StoreState& state, const std::string& id) {
  Original original;
  bool found = false;
  // Starts at the second store. An empty ID skips the loop and leaves the result empty.
  for (size_t i = 1; i < state.imageStores.size() && !id.empty(); ++i) {
    images::ImageStore& store = *state.imageStores[i];
    TRY(locks.Read(store));
    const Result<Image> image = store.Get(id);
    if (!image || image->ID != id) continue;  // a name or a prefix is another image
    append(original.Names, image->Names);
    // Names are gathered from every match, the rest from the first. If stores 1 and 2 have the ID
    // under the names a and b, the result has both names, but the options of store 1.
    if (std::exchange(found, true)) continue;
    original.TopLayer = image->TopLayer;
    original.Options = TRY(optionsOf(store, *image));
  }
  original.Names = records::dedupeStrings(original.Names);
  // A name that has since gone to another image is dropped, so that CreateImage doesn't claim it
  // for the new one.
  std::erase_if(original.Names, [&](const std::string& name) {
    const Result<Image> named = findImage(locks, state, name);
    return named && named->ID != id && InSlice(named->Names, name);  // not the beginning of its ID
  });
  return original;
}

Result<Image> Store::CreateImage(const std::string& id, const NameList& names, const std::string& top_layer,
                                 const std::string& metadata, const ImageOptions& given) {
  Locks locks;
  std::string layer;
  if (!top_layer.empty()) {
    const LayerStores layers = TRY(state_->allLayerStores());
    // The given layer may be a name; the image records the ID.
    layer = TRY(findLayer(locks, layers.all, top_layer)).ID;
  }
  images::ImageStore& images = state_->imageStore();
  TRY(locks.Write(images));

  auto [original_layer, options, all_names] = TRY(findOriginal(locks, *state_, id));
  merge(options, given);
  // The caller's date comes first, then the original's, and the present time if neither has one.
  if (options.CreationDate.IsZero()) options.CreationDate = Time::Now().Utc();
  // The argument wins over the metadata in the options, whether given or from the original.
  if (!metadata.empty()) options.Metadata = metadata;
  const storage::Image image = TRY(images.create(id, names, layer, options));
  if (all_names.empty()) return image;

  append(all_names, names);
  const ::Status named = images.updateNames(image.ID, records::dedupeStrings(all_names), records::nameOpAdd);
  // The image exists by now, so it is returned along with the error.
  if (!named) return WithValue(image, named.error());
  // Read again, because the copy above was made before the names were added.
  return images.Get(image.ID);
}

}  // namespace storage
