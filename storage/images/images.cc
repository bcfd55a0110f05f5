/*
 * Keeps image records and lets an image be found by digest as well as by what the base class
 * offers. The overrides hold a digest index in step with the records. Both the items of a new
 * image and later changes to big data go through setItem, which writes the item, works out the
 * image's digests again and moves its index entries. Digests are validated before an image is
 * indexed under them.
 */
#include "storage/images/images.h"

#include <algorithm>

#include "base/path.h"

namespace storage::images {

namespace {

records::Layout layoutOf(const std::string& dir) {
  const std::string imagespath = path::Join(dir, "images.json");
  return {.kind = "image", .dir = dir, .shown = imagespath, .files = {imagespath, ""}};
}

Status validateItemDigest(const std::string& key, const digest::Digest& digest) {
  TRY(digest.Validate(), "validating digest {} for big data item {}", Quote(digest.String()), Quote(key));
  return {};
}

// An image is found by its own digest and by those of its manifests, the first of which becomes its own where
// it has none.
Status recomputeDigests(Image& image) {
  // The list is built aside and assigned last, so a digest that fails validation leaves the image
  // as it was. With an empty Digest and manifest items that yield A, B and A in that order,
  // Digests becomes {A, B} and Digest becomes A. From then on A counts as the image's own and
  // stays first, even if the item it came from is replaced.
  std::vector<digest::Digest> digests;
  if (!image.Digest.Empty()) {
    TRY(image.Digest.Validate(), "validating image digest {}", Quote(image.Digest.String()));
    digests.push_back(image.Digest);
  }
  for (const auto& [key, digest] : image.BigDataDigests) {
    if (!bigDataNameIsManifest(key)) continue;
    TRY(validateItemDigest(key, digest));
    // index() adds the image once for each entry, so a repeated digest would be entered twice.
    if (std::ranges::count(digests, digest) == 0) digests.push_back(digest);
  }
  if (!digests.empty()) image.Digest = digests.front();
  image.Digests = std::move(digests);
  return {};
}

}  // namespace

bool bigDataNameIsManifest(std::string_view key) { return key.starts_with("manifest"); }

// ---- Opening ----

ImageStore::ImageStore(const std::string& dir, std::shared_ptr<lockfile::LockFile> lock)
    : ItemStore(layoutOf(dir), {std::move(lock)}) {}

Result<std::shared_ptr<ImageStore>> newImageStore(const std::string& dir) {
  // The lock file is inside this directory, so the directory has to exist first.
  TRY(MkdirAll(dir, 0700));
  auto store = std::make_shared<ImageStore>(dir, TRY(lockfile::GetLockFile(path::Join(dir, "images.lock"))));
  const records::Guard loaded = TRY(store->startWriting());
  return store;
}

Result<std::shared_ptr<ImageStore>> newROImageStore(const std::string& dir) {
  auto store =
      std::make_shared<ImageStore>(dir, TRY(lockfile::GetROLockFile(path::Join(dir, "images.lock"))));
  const records::Guard loaded = TRY(store->startReading());
  return store;
}

Error ImageStore::notFound(const std::string& id) const {
  return Errorf("locating image with ID {}: {}", Quote(id), Wrap(ErrImageNotKnown));
}

Status ImageStore::prepare(Image& image) const {
  image.ReadOnly = !IsReadWrite();
  TRY(recomputeDigests(image), "computing digests for image with ID {} ({})", Quote(image.ID),
      Plain(image.Names));
  return {};
}

void ImageStore::index(Image& image) {
  // unindex() relies on Digests still being what it was here, so code that changes the list must
  // unindex first and index afterwards.
  for (const digest::Digest& digest : image.Digests) bydigest_.Add(digest, image);
}

void ImageStore::unindex(Image& image) {
  for (const digest::Digest& digest : image.Digests) bydigest_.Remove(digest, image);
}

// ---- Queries ----

Result<std::vector<Image>> ImageStore::ByDigest(const digest::Digest& digest) const {
  std::vector<Image> found = bydigest_.Copies(digest);
  if (found.empty()) {
    return Errorf("locating image with digest {}: {}", Quote(digest.String()), Wrap(ErrImageNotKnown));
  }
  return found;
}

Result<int64_t> ImageStore::BigDataSize(const std::string& id, const std::string& key) const {
  TRY(requireKey(key, "retrieve size of {} big data with empty name"));
  const Image& image = *TRY(find(id));
  if (image.BigDataSizes.contains(key)) return image.BigDataSizes.at(key);
  // Without a recorded size the whole item is read and measured. A failure to read it is reported
  // as ErrSizeNotKnown, and the measured size is not recorded.
  const auto data = BigData(image.ID, key);
  if (!data) return ErrSizeNotKnown;
  return std::ssize(*data);
}

Result<digest::Digest> ImageStore::BigDataDigest(const std::string& id, const std::string& key) const {
  TRY(requireKey(key, "retrieve digest of {} big data value with empty name"));
  const Image& image = *TRY(find(id));
  // Not worked out from the data, as a size is: a manifest's digest comes from the function given
  // to SetBigData, which is not at hand here.
  if (!image.BigDataDigests.contains(key)) return ErrDigestNotKnown;
  return image.BigDataDigests.at(key);
}

// ---- Changes ----

Result<Image> ImageStore::create(const std::string& id, const records::NameList& names,
                                 const std::string& layer, const ImageOptions& options) {
  TRY(requireWritable("create new {}s"));
  // Up to add() only this local record is filled in, so an ID or name in use or a bad digest
  // returns with the store unchanged.
  Image image;
  image.ID = TRY(newID(id));
  if (byid(image.ID)) return Errorf("an image with ID {} already exists: {}", Quote(id), Wrap(ErrIDInUse));
  image.Names = records::dedupeStrings(names);
  for (const std::string& name : image.Names) {
    if (const Image* holder = byname(name)) {
      return Errorf("image name {} is already associated with image {}: {}", Quote(name), Quote(holder->ID),
                    Wrap(ErrNameInUse));
    }
  }
  image.Digest = options.Digest;
  image.NamesHistory = options.NamesHistory;
  image.TopLayer = layer;
  image.Metadata = options.Metadata;
  image.Created = options.CreationDate.IsZero() ? Time::Now().Utc() : options.CreationDate;
  image.Flags = options.Flags;
  TRY(recomputeDigests(image), "validating digests for new image");

  Image& added = add(std::move(image));
  // The status of the items is handed on instead of returned at once, because the image is already
  // in the store and finishCreation must learn of a failure.
  return finishCreation(added, writeFirstItems(added, options));
}

Status ImageStore::writeFirstItems(Image& image, const ImageOptions& options) {
  for (const ImageBigDataOption& item : options.BigData) {
    // A manifest that comes without a digest gets that of its plain bytes here, whereas SetBigData
    // insists on a digest function.
    TRY(setItem(image, item.Key, item.Data,
                item.Digest.Empty() ? digest::FromBytes(item.Data) : item.Digest));
  }
  return {};
}

Status ImageStore::SetBigData(const std::string& id, const std::string& key, std::string_view data,
                              const ManifestDigester& digest_manifest) {
  TRY(requireWritable("save data items associated with {}s"));
  Image& image = *TRY(find(id));
  const bool manifest = bigDataNameIsManifest(key);
  if (manifest && !digest_manifest) {
    return Errorf("digesting manifest: no manifest digest callback provided: {}", Wrap(ErrDigestNotKnown));
  }
  const digest::Digest digest =
      manifest ? TRY(digest_manifest(data), "digesting manifest") : digest::FromBytes(data);
  const bool changed = TRY(setItem(image, key, data, digest));
  return changed ? saveFor(image) : Status();
}

// Tells whether the record, which is not saved, has changed.
Result<bool> ImageStore::setItem(Image& image, const std::string& key, std::string_view data,
                                 const digest::Digest& digest) {
  TRY(requireKey(key, "set empty name for {} big data item"));
  // Before anything changes: a record with a bad digest would fail every later load.
  if (bigDataNameIsManifest(key)) {
    TRY(validateItemDigest(key, digest), "loading recomputing image digest information for {}", image.ID);
  }
  const bool changed = TRY(writeItem(image, key, data, digest));
  // The order matters. If Digests is {A, B} and the manifest item goes from B to C, the image
  // leaves A and B, the list becomes {A, C}, and it is entered under those. Recomputing first
  // would leave a stale entry under B.
  unindex(image);
  TRY(recomputeDigests(image));
  index(image);
  return changed;
}

void ImageStore::named(Image& image, const std::string& name) {
  image.NamesHistory.insert(image.NamesHistory.begin(), name);
  image.NamesHistory = records::dedupeStrings(image.NamesHistory);
}

Status ImageStore::addMappedTopLayer(const std::string& id, const std::string& layer) {
  Image& image = *TRY(find(id));
  image.MappedTopLayers.push_back(layer);
  return saveFor(image);
}

Status ImageStore::removeMappedTopLayer(const std::string& id, const std::string& layer) {
  Image& image = *TRY(find(id));
  // Removing a layer that is not listed is no error and saves nothing.
  if (!InSlice(image.MappedTopLayers, layer)) return {};
  image.MappedTopLayers = RemoveFromSlice(image.MappedTopLayers, layer);
  return saveFor(image);
}

}  // namespace storage::images
