// Blobs that need not be fetched. The search goes from the surest knowledge to the cheapest claim, and what
// it finds is only noted: a stored layer that is wanted on another parent is copied when its turn comes.
#include "base/text.h"
#include "image/localstore/destination.h"

namespace localstore {

namespace {

using StoredLayer = std::optional<storage::Layer>;

// Finds a layer by the digest of its plain tar stream, and adds that digest to the message of a
// failed lookup.
Result<StoredLayer> layerWithDiffID(storage::Store& store, const digest::Digest& diff_id) {
  return TRY(reusableLayer(store, &storage::Store::LayersByUncompressedDigest, diff_id),
             "looking for layers with digest {}", Quote(diff_id.String()));
}

// The manifest needs a size. Where the blob's is not known, only the plain layer can stand in for it.
std::optional<ReusedBlob> reusedBlobFromLayerLookup(const StoredLayer& layer, const BlobInfo& info,
                                                    const TryReusingBlobOptions& options) {
  if (!layer) return std::nullopt;
  // With a known size the caller's digest and size go back unchanged, even if the layer was found
  // by another digest, so the manifest can stay as it is.
  if (info.Size != -1) return ReusedBlob{.Digest = info.Digest, .Size = info.Size};
  // Naming the plain layer instead changes the manifest, so the caller must allow it and the
  // layer's DiffID must be known.
  if (!options.CanSubstitute || layer->UncompressedDigest.Empty()) return std::nullopt;
  return ReusedBlob{.Digest = layer->UncompressedDigest,
                    .Size = layer->UncompressedSize,
                    .CompressionOperation = LayerCompression::kDecompress};
}

}  // namespace

// The lookup is a pointer to a member of the store, so one function serves searches by plain,
// compressed and table of contents digest. An unknown layer is an empty result here, and any other
// error goes to the caller.
Result<StoredLayer> reusableLayer(storage::Store& store, LayersByDigest lookup,
                                  const digest::Digest& digest) {
  auto found = (store.*lookup)(digest);
  if (!found && found.error().Is(storage::ErrLayerNotKnown)) return std::nullopt;
  for (const storage::Layer& layer : TRY(std::move(found))) {
    // A layer whose stream can't be had is of no use for a copy. An error from this check counts
    // as "no", and the search moves on to the next layer.
    if (store.HasStream(layer.ID).value_or(false)) return layer;
  }
  return std::nullopt;
}

Result<std::optional<ReusedBlob>> storageImageDestination::TryReusingBlobWithOptions(
    const Context& ctx, const BlobInfo& info, const TryReusingBlobOptions& options) {
  // A candidate that doesn't meet the caller's options ends the search before the store is asked.
  if (!OriginalCandidateMatchesTryReusingBlobOptions(options)) return Reuse();
  const Reuse reused = TRY(tryReusingBlobAsPending(info, options));
  // The digest that was found is queued, which may differ from the one asked for. By now the
  // search has let go of lock_, so queueOrCommit starts without it.
  if (reused && options.LayerIndex)
    TRY(queueOrCommit(ctx, *options.LayerIndex, {reused->Digest, options.EmptyLayer}));
  return reused;
}

// Runs the searches in turn and stops at the first hit. What they learn is noted in the
// destination's maps, by blob digest or by layer index.
Result<std::optional<ReusedBlob>> storageImageDestination::tryReusingBlobAsPending(
    const BlobInfo& info, const TryReusingBlobOptions& options) {
  if (info.Digest.Empty()) return Errorf("Can not check for a blob with unknown digest");
  // A missing table of contents digest is fine, but a malformed one is an error even if the blob
  // itself could be found.
  for (const digest::Digest& digest : {info.Digest, options.TOCDigest}) {
    if (!digest.Empty()) TRY(digest.Validate(), "Can not check for a blob with invalid digest");
  }
  // Matches by table of contents are noted under the layer's index, so without an index they can't
  // be used. The helpers rely on this check when they dereference LayerIndex.
  const bool by_toc = !options.TOCDigest.Empty() && options.LayerIndex;
  // Held through all the searches, because the helpers read and write the shared maps without
  // locking.
  const std::lock_guard lock(lock_);
  Reuse found;
  if (by_toc && options.SrcRef) found = TRY(reuseAdditionalLayer(info, options));
  if (!found) found = TRY(reuseSameBlob(info));
  if (!found) found = TRY(reuseByCachedDiffID(info, options));
  if (!found && by_toc) found = TRY(reuseByTOC(info, options));
  return found;
}

Result<std::optional<ReusedBlob>> storageImageDestination::reuseAdditionalLayer(
    const BlobInfo& info, const TryReusingBlobOptions& options) {
  const digest::Digest& toc = options.TOCDigest;
  auto found = store().LookupAdditionalLayer(toc, options.SrcRef->String());
  if (!found && found.error().Is(storage::ErrLayerNotKnown)) return Reuse();
  auto layer = TRY(std::move(found), "looking for compressed layers with digest {} and labels",
                   Quote(info.Digest.String()));
  // Checked before anything is noted, so a mismatch leaves no trace in the maps.
  if (layer->TOCDigest() != toc) {
    return Errorf("additional layer for TOCDigest {} reports unexpected TOCDigest {}", Quote(toc.String()),
                  Quote(layer->TOCDigest().String()));
  }
  // The size has to be read before the layer is moved into the map below.
  const ReusedBlob reused{.Digest = info.Digest, .Size = layer->CompressedSize()};
  index_to_toc_digest_[*options.LayerIndex] = toc;
  index_to_additional_layer_[*options.LayerIndex] = std::move(layer);
  return Reuse(reused);
}

// This very blob is staged, or is the stream that a layer gives, or the one that it was made of.
Result<std::optional<ReusedBlob>> storageImageDestination::reuseSameBlob(const BlobInfo& info) {
  const digest::Digest& blob = info.Digest;
  const auto ofSize = [&](int64_t size) { return Reuse(ReusedBlob{.Digest = blob, .Size = size}); };
  // A staged blob needs no layer, and nothing is noted about its DiffID here.
  if (const stagedFile* file = lookup(files_, blob)) return ofSize(file->size);

  if (const StoredLayer plain = TRY(layerWithDiffID(store(), blob))) {
    // The blob is itself the plain stream, so it is its own DiffID.
    blob_diff_ids_[blob] = blob;
    return ofSize(plain->UncompressedSize);
  }
  const StoredLayer pulled = TRY(reusableLayer(store(), &storage::Store::LayersByCompressedDigest, blob),
                                 "looking for compressed layers with digest {}", Quote(blob.String()));
  if (!pulled) return Reuse();
  const storage::Layer& layer = *pulled;
  // Without a DiffID there would be nothing to note for this blob, so the search fails instead of
  // going on.
  if (layer.UncompressedDigest.Empty()) {
    return Errorf(
        "internal error: compressed layer {} (for compressed digest {}) does not have an uncompressed digest",
        Quote(layer.ID), Quote(blob.String()));
  }
  blob_diff_ids_[blob] = layer.UncompressedDigest;
  return ofSize(layer.CompressedSize != 0 ? layer.CompressedSize : info.Size);  // a converted layer has none
}

Result<std::optional<ReusedBlob>> storageImageDestination::reuseByCachedDiffID(
    const BlobInfo& info, const TryReusingBlobOptions& options) {
  // With no size and no substitution, reusedBlobFromLayerLookup would turn down every layer, so
  // the lookups are spared.
  if (!options.CanSubstitute && info.Size == -1) return Reuse();
  const digest::Digest diff_id = options.Cache->UncompressedDigest(info.Digest);
  // A blob that is its own DiffID has already been looked for in reuseSameBlob.
  if (diff_id.Empty() || diff_id == info.Digest) return Reuse();
  const Reuse reused = reusedBlobFromLayerLookup(TRY(layerWithDiffID(store(), diff_id)), info, options);
  if (reused) blob_diff_ids_[info.Digest] = diff_id;
  return reused;
}

Result<std::optional<ReusedBlob>> storageImageDestination::reuseByTOC(const BlobInfo& info,
                                                                      const TryReusingBlobOptions& options) {
  const digest::Digest& toc = options.TOCDigest;
  const digest::Digest diff_id = options.Cache->UncompressedDigestForTOC(toc);
  Reuse reused;
  // A layer found by DiffID is preferred. The table of contents is searched only if this gives
  // nothing, and only then is it noted for the index.
  if (!diff_id.Empty())
    reused = reusedBlobFromLayerLookup(TRY(layerWithDiffID(store(), diff_id)), info, options);
  if (!reused) {
    const StoredLayer layer = TRY(reusableLayer(store(), &storage::Store::LayersByTOCDigest, toc),
                                  "looking for layers with TOC digest {}", Quote(toc.String()));
    reused = reusedBlobFromLayerLookup(layer, info, options);
    if (!reused) return reused;
    index_to_toc_digest_[*options.LayerIndex] = toc;
  }
  // Noted for either kind of match, as long as the cache knew the DiffID.
  if (!diff_id.Empty()) index_to_diff_id_[*options.LayerIndex] = diff_id;
  reused->MatchedByTOCDigest = true;
  return reused;
}

}  // namespace localstore
