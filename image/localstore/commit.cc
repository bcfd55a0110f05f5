// From layers to an image. All of this runs after the last blob, on one thread.
//
// An image's ID is the digest of its configuration or, when layers are known by their TOCs, a digest of
// these; other programs on the store compute the same. Neither ties configuration and layers together, so a
// hostile image could take the ID of another and be found under its names. Where there is a doubt, the image
// gets an ID that is bound to both.
#include <algorithm>
#include <set>

#include "base/limits.h"
#include "base/log.h"
#include "base/text.h"
#include "image/localstore/destination.h"
#include "image/manifest/schema1.h"

namespace localstore {

namespace {

// The record that a commit writes.
struct NewImage {
  std::string top_layer;
  digest::Digest config;  // empty for schema 1
  storage::ImageOptions options;
};

Error differentTopLayer(const std::string& id) {
  LogDebug("error creating image: image with ID {} exists, but uses different layers", Quote(id));
  return Errorf("image with ID {} already exists, but uses a different top layer: {}", Quote(id),
                Wrap(storage::ErrIDInUse));
}

// Success when the stored image may be overwritten with the new one; else ErrIDInUse.
Status checkSameImage(const storage::Image& stored, const NewImage& image) {
  if (stored.TopLayer != image.top_layer) return differentTopLayer(stored.ID);
  // An image keeps its configuration under its digest. Without either, there is nothing to tell them apart.
  const auto& keys = stored.BigDataNames;
  if (image.config.Empty() || std::ranges::count(keys, image.config.String()) > 0) return {};
  if (std::ranges::none_of(keys, [](const std::string& key) { return digest::Parse(key).has_value(); }))
    return {};
  return Errorf("image with ID {} already exists, but uses a different configuration: {}", Quote(stored.ID),
                Wrap(storage::ErrIDInUse));
}

Status updateImage(storage::Store& store, const std::string& id, const storage::ImageOptions& options) {
  const std::string image = Quote(id);
  LogDebug("reusing image ID {}", image);
  for (const storage::ImageBigDataOption& item : options.BigData) {
    const Status saved = store.SetImageBigData(id, item.Key, item.Data, manifest::Digest);
    if (!saved) LogDebug("error saving big data {} for image {}: {}", Quote(item.Key), image, saved.error());
    TRY(Status(saved), "saving big data {} for image {}", Quote(item.Key), image);
  }
  const Status saved = store.SetMetadata(id, options.Metadata);
  if (!saved) LogDebug("error saving metadata for image {}: {}", image, saved.error());
  TRY(Status(saved), "saving metadata for image {}", image);
  LogDebug("saved image metadata {}", Quote(options.Metadata));
  return {};
}

struct SavedImage {
  std::string id;
  bool created;
};

// Fails with ErrIDInUse, and changes nothing, when the ID is another image's.
Result<SavedImage> saveImage(storage::Store& store, const std::string& id, const NewImage& image) {
  // Also one of a read-only store, whose names and data a new record with its ID would take over.
  if (const auto stored = store.Image(id); stored && stored->ID == id) TRY(checkSameImage(*stored, image));

  const Result<storage::Image> created = store.CreateImage(id, {}, image.top_layer, "", image.options);
  if (created) {
    LogDebug("created new image ID {} with metadata {}", Quote(created->ID), Quote(created->Metadata));
    return SavedImage{created->ID, true};
  }
  if (!created.error().Is(storage::ErrIDInUse)) {
    LogDebug("error creating image: {}", Quote(created.error().Message()));
    return Errorf("creating image {}: {}", Quote(id), Wrap(created.error()));
  }
  TRY(checkSameImage(TRY(store.Image(id), "reading image {}", Quote(id)), image));
  TRY(updateImage(store, id, image.options));
  return SavedImage{id, false};
}

// An image that was made for a name which it cannot get is deleted again. One that was there before stays.
Status nameImage(storage::Store& store, const SavedImage& image, const std::string& name) {
  const std::string id = Quote(image.id);
  const Status added = store.AddNames(image.id, {name});
  if (added) {
    LogDebug("added name {} to image {}", Quote(name), id);
    return {};
  }
  if (image.created) {
    LogError("Updating image {} (old names []) failed, deleting it", id);
    if (const auto deleted = store.DeleteImage(image.id, true); !deleted) {
      LogError("Error deleting incomplete image {}: {}", id, deleted.error());
    }
  }
  return Errorf("adding names {} to image {}: {}", name, id, Wrap(added.error()));
}

// Moves the entries to the indexes that `moves` gives them, and drops the others.
template <class T>
void renumber(std::map<int, T>& entries, const std::map<int, int>& moves) {
  std::map<int, T> moved;
  for (auto& [index, entry] : entries) {
    if (const int* to = lookup(moves, index)) moved.emplace(*to, std::move(entry));
  }
  entries = std::move(moved);
}

}  // namespace

// ---- What waits for the commit ----

Status storageImageDestination::PutManifest(const Context&, std::string_view manifest,
                                            const InstanceDigest&) {
  manifest_digest_ = TRY(manifest::Digest(manifest));
  manifest_ = manifest;
  return {};
}

Status storageImageDestination::PutSignaturesWithFormat(const Context&,
                                                        const std::vector<Signature>& signatures,
                                                        const InstanceDigest& instance) {
  std::string blobs;
  std::vector<int64_t> sizes;
  for (const Signature& one : signatures) {
    const std::string blob = signature::Blob(one);
    blobs += blob;
    sizes.push_back(static_cast<int64_t>(blob.size()));
  }
  if (!instance) {
    signatures_ = blobs;
    metadata_.SignatureSizes = sizes;
  }
  if (const digest::Digest target = instance.value_or(manifest_digest_); !target.Empty()) {
    signatureses_[target] = blobs;
    metadata_.SignaturesSizes[target] = sizes;
  }
  return {};
}

// ---- The commit ----

Status storageImageDestination::Commit(const Context& ctx, UnparsedImage& top_level_image) {
  if (manifest_digest_.Empty()) {
    return Errorf("Internal error: storageImageDestination.Commit() called without PutManifest()");
  }
  const std::string top_level = TRY(top_level_image.Manifest(ctx), "retrieving top-level manifest").Manifest;
  TRY(checkNamedDigest(top_level));
  const auto parsed =
      TRY(manifest::FromBlob(manifest_, manifest::GuessMIMEType(manifest_)), "parsing manifest");

  NewImage image{.config = parsed->ConfigInfo().Digest};
  image.top_layer = TRY(commitAllLayers(ctx, parsed->LayerInfos()));
  image.options = TRY(imageOptions(*parsed, top_level));
  const imageIDs ids =
      reference_->ID().empty() ? TRY(computeID(*parsed, image.top_layer)) : imageIDs{reference_->ID(), ""};

  Result<SavedImage> saved = saveImage(store(), ids.preferred, image);
  if (!saved && saved.error().Is(storage::ErrIDInUse) && !ids.bound.empty())
    saved = saveImage(store(), ids.bound, image);
  if (!saved) return saved.error();

  const Status usable = replaceIfLost(image.top_layer);
  const auto name = reference_->DockerReference();
  // An image that cannot be used takes its name from no other.
  if (name && (usable || !store().Image(name->String()))) TRY(nameImage(store(), *saved, name->String()));
  return usable;
}

// A name with a digest must be true of the image, or of what it was copied from.
Status storageImageDestination::checkNamedDigest(std::string_view top_level) const {
  const auto name = reference_->DockerReference();
  if (!name || !name->Digest()) return {};
  for (const std::string_view candidate : {std::string_view(manifest_), top_level}) {
    if (TRY(manifest::MatchesDigest(candidate, *name->Digest()))) return {};
  }
  return Errorf("Manifest to be saved does not match expected digest {}", *name->Digest());
}

// The layers arrived under their indexes in the source's manifest. A conversion from or to schema 1 has since
// dropped or added the entries of empty steps; the real layers keep their order.
void storageImageDestination::followConversion(const std::vector<manifest::LayerInfo>& layers) {
  std::set<int> arrived;
  for (const auto& [index, output] : diff_outputs_) arrived.insert(index);
  for (const auto& [index, info] : index_to_added_layer_info_) {
    if (!info.emptyLayer) arrived.insert(index);
  }
  const auto real = std::ranges::count(layers, false, &manifest::LayerInfo::EmptyLayer);
  if (std::ssize(arrived) != real) return;  // some were put without an index

  std::map<int, int> moves;
  auto from = arrived.begin();
  for (int index = 0; index < std::ssize(layers); ++index) {
    if (!layers[index].EmptyLayer) moves[*from++] = index;
  }
  renumber(index_to_storage_id_, moves);
  renumber(index_to_diff_id_, moves);
  renumber(index_to_toc_digest_, moves);
  renumber(diff_outputs_, moves);
  renumber(index_to_additional_layer_, moves);
}

// Returns the top layer's ID; empty for an image without layers.
Result<std::string> storageImageDestination::commitAllLayers(const Context& ctx,
                                                             const std::vector<manifest::LayerInfo>& layers) {
  followConversion(layers);
  std::string top;
  for (int index = 0; index < std::ssize(layers); ++index) {
    const manifest::LayerInfo& layer = layers[index];
    if (!TRY(commitLayer(ctx, index, {layer.Digest, layer.EmptyLayer}, layer.Size))) {
      return Errorf(
          "Internal error: storageImageDestination.Commit(): commitLayer() not ready to commit for layer {}",
          Quote(layer.Digest.String()));
    }
    top = index_to_storage_id_[index];
  }
  return top;
}

Result<storage::ImageOptions> storageImageDestination::imageOptions(const manifest::Manifest& parsed,
                                                                    const std::string& top_level) const {
  storage::ImageOptions options;
  const auto inspected = parsed.Inspect([this](const BlobInfo& info) { return getConfigBlob(info); });
  if (inspected && inspected->Created) {
    LogDebug("setting image creation date to {}", inspected->Created->Text());
    options.CreationDate = *inspected->Created;
  }
  const auto add = [&options](std::string key, std::string data, digest::Digest digest = {}) {
    if (digest.Empty()) digest = digest::FromBytes(data);
    options.BigData.push_back({std::move(key), std::move(data), std::move(digest)});
  };

  std::set<digest::Digest> layers;
  for (const manifest::LayerInfo& layer : parsed.LayerInfos()) layers.insert(layer.Digest);
  for (const auto& [digest, file] : files_) {
    if (file.copyOfLayer || layers.contains(digest)) continue;
    std::string data = TRY(ReadFile(file.path, limits::kStoreFile), "copying non-layer blob {} to image",
                           Quote(digest.String()));
    add(digest.String(), std::move(data));
  }
  if (!top_level.empty() && top_level != manifest_) {
    const digest::Digest digest = TRY(manifest::Digest(top_level), "digesting top-level manifest");
    const std::string key = TRY(manifestBigDataKey(digest));
    add(key, top_level, digest);
  }
  const std::string own_key = TRY(manifestBigDataKey(manifest_digest_));
  add(own_key, manifest_, manifest_digest_);
  add(kManifestKey, manifest_, manifest_digest_);
  if (!signatures_.empty()) add(kSignaturesKey, signatures_);
  for (const auto& [instance, blobs] : signatureses_) {
    const std::string key = TRY(signatureBigDataKey(instance));
    add(key, blobs);
  }
  options.Metadata = json::Encode(metadata_);
  return options;
}

auto storageImageDestination::computeID(const manifest::Manifest& parsed, const std::string& top_layer)
    -> Result<imageIDs> {
  const std::vector<manifest::LayerInfo> layers = parsed.LayerInfos();
  std::vector<digest::Digest> diff_ids;  // of the real layers; empty for one that is known by its TOC
  std::string toc_input = "@With TOC:";
  for (int index = 0; index < std::ssize(layers); ++index) {
    const auto identity = layerIdentity(index, layers[index].Digest);
    if (!identity && !layers[index].EmptyLayer) {
      return Errorf("internal inconsistency: layer ({}, {}) not found", index,
                    Quote(layers[index].Digest.String()));
    }
    if (!layers[index].EmptyLayer) diff_ids.push_back(identity->diffID);
    toc_input += (identity && identity->ByTOC() ? identity->tocDigest.String() : "") + "|";
  }
  const bool by_toc = std::ranges::any_of(diff_ids, &digest::Digest::Empty);

  const bool schema1 = dynamic_cast<const manifest::Schema1*>(&parsed) != nullptr;
  if (schema1 && by_toc) {
    LogInfo("v2s1 image uses a layer identified by TOC with unknown diffID; choosing a random image ID");
    return imageIDs{};
  }
  const std::string ordinary = TRY(parsed.ImageID(diff_ids));
  if (schema1) return imageIDs{ordinary, ""};  // which is computed from the DiffIDs

  const std::string bound(digest::FromBytes(ordinary + toc_input + top_layer).Encoded());
  const auto claims = claimedDiffIDs(getConfigBlob(parsed.ConfigInfo()).value_or(""));
  const auto agree = [](const digest::Digest& claim, const digest::Digest& known) {
    return known.Empty() || claim == known;
  };
  if (!claims || !std::ranges::equal(*claims, diff_ids, agree)) return imageIDs{bound, ""};
  if (!by_toc) return imageIDs{ordinary, ""};

  const std::string id(digest::FromBytes(toc_input).Encoded());
  LogDebug("Ordinary storage image ID {}; a layer was looked up by TOC, so using image ID {}", ordinary, id);
  return imageIDs{id, bound};
}

}  // namespace localstore
