// From blobs to layers. A layer can only be made on its parent, but blobs arrive in any order. There is no
// thread for this: whoever delivers the layer that is next commits it, and goes on with those that have been
// waiting behind it. Every other task only leaves a note, so downloads go on while layers are unpacked.
//
// A layer's ID follows from its identity and its parent's ID. Two pulls, of one image or of two with the same
// base, therefore ask for the same IDs, and whichever comes second takes what the first has made.
#include "base/log.h"
#include "base/text.h"
#include "image/localstore/destination.h"
#include "image/transports/blobs.h"

namespace localstore {

namespace {

// Another writer has made the layer first.
template <class T>
Status unlessInUse(const Result<T>& made) {
  return made || made.error().Is(storage::ErrIDInUse) ? Status() : made.error();
}

}  // namespace

// ---- Identity ----

std::string storageImageDestination::trustedLayerIdentityData::String() const {
  return fmt::format("{}/{}/{}", Quote(blobDigest.String()), Quote(tocDigest.String()),
                     Quote(diffID.String()));
}

// What is known for the index comes first: the blob's DiffID says nothing about a tree that was built from a
// TOC which stood beside its digest.
auto storageImageDestination::layerIdentity(int index, const digest::Digest& blob)
    -> std::optional<trustedLayerIdentityData> {
  const std::lock_guard lock(lock_);
  trustedLayerIdentityData identity;
  if (const digest::Digest* diff_id = lookup(index_to_diff_id_, index)) identity.diffID = *diff_id;
  if (const digest::Digest* toc = lookup(index_to_toc_digest_, index)) identity.tocDigest = *toc;
  const bool known = !identity.diffID.Empty() || !identity.tocDigest.Empty();
  const digest::Digest* of_blob = lookup(blob_diff_ids_, blob);
  if (!known && !of_blob) return std::nullopt;
  if (!known) identity.diffID = *of_blob;
  if (of_blob && *of_blob == identity.diffID) identity.blobDigest = blob;
  return identity;
}

// Also for a blob that was never put or asked for, if the store has it.
auto storageImageDestination::findLayerIdentity(int index, const BlobInfo& blob)
    -> Result<trustedLayerIdentityData> {
  if (const auto identity = layerIdentity(index, blob.Digest)) return *identity;
  const std::string quoted = Quote(blob.Digest.String());
  LogDebug("looking for diffID for blob={}", blob.Digest);
  if (!TRY(tryReusingBlobAsPending(blob, {.Cache = &SharedNoCache()}),
           "checking for a layer based on blob {}", quoted)) {
    return Errorf("error determining uncompressed digest for blob {}", quoted);
  }
  if (const auto identity = layerIdentity(index, blob.Digest)) return *identity;
  return Errorf("we have blob {}, but don't know its layer ID", quoted);
}

// ---- The queue ----

// After a failure current_index_ stays, so later layers only leave their notes. Nothing waits for it to move.
Status storageImageDestination::queueOrCommit(const Context& ctx, int index, const addedLayerInfo& info) {
  std::unique_lock lock(lock_);
  index_to_added_layer_info_[index] = info;
  if (index != current_index_) return {};
  for (; index_to_added_layer_info_.contains(index); ++index) {
    const addedLayerInfo next = index_to_added_layer_info_[index];
    lock.unlock();
    if (!TRY(commitLayer(ctx, index, next, -1))) return {};
    lock.lock();
  }
  current_index_ = index;
  return {};
}

Result<bool> storageImageDestination::commitLayer(const Context& ctx, int index, const addedLayerInfo& info,
                                                  int64_t size) {
  if (index_to_storage_id_.contains(index)) return true;
  if (index > 0 && !index_to_storage_id_.contains(index - 1)) {
    return Errorf("Internal error: commitLayer called with previous layer {} not committed yet", index - 1);
  }
  const std::string parent = index > 0 ? index_to_storage_id_[index - 1] : "";
  if (info.emptyLayer) {
    index_to_storage_id_[index] = parent;
    return true;
  }

  const trustedLayerIdentityData identity =
      TRY(findLayerIdentity(index, {.Digest = info.digest, .Size = size}));
  std::string id = identity.ByTOC() ? fmt::format("@TOC={}", identity.tocDigest.Encoded())
                                    : std::string(identity.diffID.Encoded());
  if (identity.ByTOC() || !parent.empty()) id = digest::FromBytes(parent + "+" + id).Encoded();

  TRY(replaceIfLost(id));
  if (!store().Layer(id) && !TRY(createNewLayer(ctx, {index, id, parent, identity}))) return false;
  const storage::Layer made = TRY(store().Layer(id), "reading layer {}", Quote(id));
  TRY(owners_.Take(std::ssize(made.UIDs) + std::ssize(made.GIDs)));
  index_to_storage_id_[index] = made.ID;
  return true;
}

// Lets a new layer take the place of one that stands on lost files. Fails where images need the old one.
Status storageImageDestination::replaceIfLost(const std::string& layer) {
  std::vector<std::string> images;
  for (const storage::Image& image : TRY(store().DeleteLostLayer(layer))) {
    images.push_back(reference_->NameOf(image));
  }
  if (images.empty()) return {};
  return Errorf(
      "layer {} cannot be used, as files are missing: mount the store that has them or, if they are lost, "
      "delete {} and copy again what is needed",
      Quote(layer), Join(images, ", "));
}

// ---- Creation ----

Result<bool> storageImageDestination::createNewLayer(const Context& ctx, const newLayer& layer) {
  TRY(ctx.Check());
  std::unique_lock lock(lock_);
  auto* const output = lookup(diff_outputs_, layer.index);
  auto* const additional = lookup(index_to_additional_layer_, layer.index);
  lock.unlock();

  if (output) return applyPartialPull(layer, *output);
  if (additional) {
    TRY(unlessInUse((*additional)->PutAs(layer.id, layer.parent, {})),
        "failed to put layer from digest and labels");
  } else {
    TRY(applyWholeBlob(ctx, layer));
  }
  return true;
}

Result<bool> storageImageDestination::applyPartialPull(const newLayer& layer,
                                                       storage::drivers::DriverWithDifferOutput& output) {
  storage::ApplyStagedLayerOptions options{
      .ID = layer.id, .ParentLayer = layer.parent, .DiffOutput = &output, .KeepExisting = true};
  output.UncompressedDigest = layer.identity.diffID;
  if (layer.identity.ByTOC()) {
    if (manifest_.empty()) {
      LogDebug("Skipping commit for layer {}, manifest not yet available", Quote(layer.id));
      return false;
    }
    const digest::Digest claimed = TRY(untrustedLayerDiffID(layer.index));
    TRY(claimed.Validate());
    LogDebug("Setting uncompressed digest to {} for layer {}", Quote(claimed.String()), Quote(layer.id));
    options.DiffOptions.Flags[kExpectedLayerDiffIDFlag] = claimed.String();
  }
  TRY(unlessInUse(store().ApplyStagedLayer(options)), "failed to put layer using a partial pull");
  return true;
}

Status storageImageDestination::applyWholeBlob(const Context& ctx, const newLayer& layer) {
  trustedLayerIdentityData identity = layer.identity;
  std::unique_lock lock(lock_);
  const stagedFile* staged = lookup(files_, identity.blobDigest);
  std::string path = staged ? staged->path : "";
  lock.unlock();
  if (!staged) path = TRY(copyStoredLayer(ctx, identity));

  const auto blob = WhileRunning(ctx, TRY(OpenFile(path), "opening file {}", Quote(path)));
  storage::LayerOptions options;  // with both digests given, the store hashes nothing
  options.OriginalDigest = identity.blobDigest;
  options.UncompressedDigest = identity.diffID;
  options.Until = ctx;
  TRY(unlessInUse(store().PutLayer(layer.id, layer.parent, {}, "", false, options, blob.get())),
      "adding layer with blob {}", identity.String());
  return {};
}

// The store has the content, but on another parent. Stages its plain stream, returns the file, and makes
// `identity` that of the file.
Result<std::string> storageImageDestination::copyStoredLayer(const Context& ctx,
                                                             trustedLayerIdentityData& identity) {
  std::optional<storage::Layer> found;
  const auto search = [&](LayersByDigest lookup, const digest::Digest& digest) {
    if (!found && !digest.Empty()) found = reusableLayer(store(), lookup, digest).value_or(std::nullopt);
  };
  search(&storage::Store::LayersByUncompressedDigest, identity.diffID);
  search(&storage::Store::LayersByTOCDigest, identity.tocDigest);
  search(&storage::Store::LayersByCompressedDigest, identity.blobDigest);
  if (!found) return Errorf("layer for blob {} not found", identity.String());
  const storage::Layer& stored = *found;
  if (identity.diffID.Empty()) identity.diffID = stored.UncompressedDigest;

  stagedFile file{.path = computeNextBlobCacheFile(), .copyOfLayer = true};
  {
    auto diff = TRY(plainDiff(ctx, store(), stored.ID), "reading layer {} for blob {}", Quote(stored.ID),
                    identity.String());
    // A record that another tool made may hold a DiffID that is not known here.
    if (identity.diffID.Validate()) diff = ReadAhead(digest::Verify(std::move(diff), identity.diffID));
    const auto writer = TRY(createStagingFile(file.path));
    file.size = TRY(Copy(*writer, *diff), "storing blob to file {}", Quote(file.path));
    TRY(writer->Close(), "storing blob to file {}", Quote(file.path));
  }
  identity.blobDigest = identity.diffID;
  if (!identity.diffID.Empty()) {
    const std::lock_guard lock(lock_);
    blob_diff_ids_[identity.diffID] = identity.diffID;
    files_[identity.diffID] = file;
  }
  return file.path;
}

// What the image's configuration claims; nothing has compared it with the layer.
Result<digest::Digest> storageImageDestination::untrustedLayerDiffID(int index) {
  if (!untrusted_diff_id_values_) {
    const std::string type = manifest::GuessMIMEType(manifest_);
    if (type != manifest::kOciManifestType) {
      return Errorf("determining DiffID for manifest type {} is not yet supported", Quote(type));
    }
    const auto parsed = TRY(manifest::FromBlob(manifest_, type), "parsing manifest");
    untrusted_diff_id_values_ = TRY(claimedDiffIDs(TRY(getConfigBlob(parsed->ConfigInfo()))));
  }
  const std::vector<digest::Digest>& claims = *untrusted_diff_id_values_;
  if (static_cast<size_t>(index) >= claims.size()) {
    return Errorf("image config has only {} DiffID values, but a layer with index {} exists", claims.size(),
                  index);
  }
  return claims[index];
}

}  // namespace localstore
