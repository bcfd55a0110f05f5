// The layers of one image, side by side. Each takes the cheapest way that is safe: the destination has it
// already; the destination fetches only the parts that it lacks; or the whole of it is read.
#include <algorithm>
#include <map>
#include <mutex>

#include "base/log.h"
#include "base/text.h"
#include "image/copy/copier.h"
#include "image/transports/transports.h"
#include "storage/chunked/format/format.h"

namespace copy {

namespace {

namespace format = storage::chunked::format;
using format::GetTOCDigest;

// Whether the annotation says what lies where in one compressed blob. Of its substitute that would be false,
// and beside the substitute's own table of contents it would make the layer unreadable.
bool describesOneBlob(std::string_view annotation) {
  return annotation == format::kManifestChecksumKey || annotation == format::kManifestPositionKey ||
         annotation == format::kTarSplitPositionKey || annotation == format::kEstargzTOCDigestKey;
}

// Compares field by field, so a replacement counts as one even when only its type or compression
// differs and the digest is the same. Algorithms are compared by address.
bool equal(const BlobInfo& a, const BlobInfo& b) {
  return a.Digest == b.Digest && a.Size == b.Size && a.URLs == b.URLs && a.Annotations == b.Annotations &&
         a.MediaType == b.MediaType && a.CompressionOperation == b.CompressionOperation &&
         a.CompressionAlgorithm == b.CompressionAlgorithm && a.CryptoOperation == b.CryptoOperation;
}

bool layerDigestsDiffer(const std::vector<BlobInfo>& a, const std::vector<BlobInfo>& b) {
  return !std::ranges::equal(a, b, {}, &BlobInfo::Digest, &BlobInfo::Digest);
}

// Which layers are to be encrypted.
Result<std::vector<bool>> layersToEncrypt(const std::optional<std::vector<int>>& wanted,
                                          const std::vector<manifest::LayerInfo>& layers) {
  // No choice leaves each layer as it is, and an empty list marks each one. With a filled list
  // they start unmarked and the loop marks those named, so naming a layer twice does no harm.
  std::vector<bool> encrypt(layers.size(), wanted && wanted->empty());
  if (!wanted) return encrypt;
  const auto n = std::ssize(layers);
  for (const int layer : *wanted) {
    // Negative numbers count from the end. Of 3 layers -1 is index 2 and -3 is index 0, while -4
    // gives -1 and is refused, as 3 is.
    const int64_t index = layer < 0 ? n + layer : layer;
    if (index < 0 || index >= n) {
      return Errorf("when choosing layers to encrypt, layer index {} out of range ({} layers exist)", layer,
                    n);
    }
    const auto chosen = static_cast<size_t>(index);
    // A conversion drops it, and the user would take the layer below for encrypted.
    if (layers[chosen].EmptyLayer) {
      return Errorf("when choosing layers to encrypt, layer index {} names a step that changed no files",
                    layer);
    }
    encrypt[chosen] = true;
  }
  return encrypt;
}

// Ends a blob that goes on past the size that its manifest states: a server could send for ever.
class sizeLimitReader : public Reader {
 public:
  // Needs a known size: with -1 the first read would fail, and copyLayer therefore adds the limit
  // only for a size above zero.
  sizeLimitReader(std::unique_ptr<Reader> source, const BlobInfo& info)
      : source_(std::move(source)), digest_(info.Digest), size_(info.Size), left_(info.Size) {}
  Result<size_t> Read(std::span<char> buffer) override {
    // The count goes below zero with the first byte too many and stays there, so later reads fail
    // without touching the source. With a size of 10, reads of 6 and 4 leave 0 and pass, and so
    // does a last one of 0 bytes; reads of 6 and 5 leave -1 and fail.
    if (left_ >= 0) {
      const size_t n = TRY(source_->Read(buffer));
      left_ -= static_cast<int64_t>(n);
      if (left_ >= 0) return n;
    }
    return Errorf("blob {} is larger than the {} bytes that its manifest states", digest_, size_);
  }

 private:
  std::unique_ptr<Reader> source_;
  const digest::Digest digest_;
  const int64_t size_;
  int64_t left_;
};

// Runs one job a layer, each in a thread that starts only when a unit of the semaphore is free, and that is
// gone before the next ones start: a hostile manifest names tens of thousands of layers.
class layerTasks {
 public:
  explicit layerTasks(Semaphore& semaphore, size_t count) : semaphore_(semaphore), tasks_(count) {}

  // Blocks until a unit is free. The unit passes to the task once that has started, and is given
  // back here if it does not. The index must be below the count given at construction.
  Status Start(const Context& ctx, size_t index, UniqueFunction<void()> job) {
    TRY(semaphore_.Acquire(ctx));
    if (const Status running = ctx.Check(); !running) {  // the unit may come from a layer that ended with it
      semaphore_.Release();
      return running;
    }
    std::vector<size_t> ended;
    {
      std::lock_guard lock(mutex_);
      ended.swap(ended_);
    }
    // Replacing a task joins its thread. That happens outside the lock, so layers that end
    // meanwhile can still record themselves, and it is brief, since a recorded thread has finished
    // its job.
    for (const size_t i : ended) tasks_[i] = Task();
    tasks_[index] = Task([this, index, job = std::move(job)]() -> Status {
      job();
      {
        std::lock_guard lock(mutex_);
        ended_.push_back(index);
      }
      // Comes after the index was recorded, so whoever gets this unit finds the ended task and
      // joins it before starting another. The other way round finished threads could pile up.
      semaphore_.Release();
      return {};
    });
    const Status started = tasks_[index].Started();
    if (!started) semaphore_.Release();
    return started;
  }

 private:
  Semaphore& semaphore_;
  std::mutex mutex_;
  std::vector<size_t> ended_;
  // Must stay the last member: members are destroyed in reverse order, so the threads end while
  // the mutex and the list that they use still exist.
  std::vector<Task> tasks_;  // joined first
};

}  // namespace

// Reads the compression off the media type. A plain type gives the operation for decompressing
// without an algorithm. For types not listed here, encrypted ones among them, the result is empty
// and says that nothing is known.
Result<compressionEdits> compressionEditsFromBlobInfo(const BlobInfo& info) {
  const std::string& type = info.MediaType;
  if (type == manifest::kOciLayerType || type == manifest::kSchema2LayerType) {
    return compressionEdits{.operation = LayerCompression::kDecompress};
  }
  if (type == manifest::kOciLayerGzipType || type == manifest::kSchema2LayerGzipType) {
    return compressionEdits{.algorithm = &compression::Gzip};
  }
  if (type == manifest::kOciLayerZstdType) {
    // Only the annotations tell zstd with a table of contents from plain zstd, as both have the
    // same type. If they cannot be read the error ends the copy of the layer.
    const auto toc = TRY(GetTOCDigest(info.Annotations));
    return compressionEdits{.algorithm = toc ? &compression::ZstdChunked : &compression::Zstd};
  }
  return compressionEdits{};
}

BlobInfo updatedBlobInfoFromReuse(const BlobInfo& source, const ReusedBlob& reused) {
  BlobInfo info = source;
  info.Digest = reused.Digest;
  info.Size = reused.Size;
  info.URLs.clear();
  info.CompressionOperation = reused.CompressionOperation;
  info.CompressionAlgorithm = reused.CompressionAlgorithm;
  // The type says how a layer was compressed before it was encrypted. What a cache took the ciphertext for
  // must not change it.
  if (isOciEncrypted(source.MediaType)) {
    info.CompressionOperation = LayerCompression::kKeep;
    info.CompressionAlgorithm = nullptr;
  } else if (reused.Digest == source.Digest) {
    // The same digest means the same bytes, so what the source said about compression fills the
    // gaps that the destination left. For another digest the gaps stay, since the source's
    // compression need not hold for it.
    if (info.CompressionOperation == LayerCompression::kKeep) {
      info.CompressionOperation = source.CompressionOperation;
    }
    if (!info.CompressionAlgorithm) info.CompressionAlgorithm = source.CompressionAlgorithm;
  }
  if (reused.Digest != source.Digest) {
    std::erase_if(info.Annotations, [](const auto& a) { return describesOneBlob(a.first); });
  }
  // Comes after the removal, or the substitute's own table of contents would be removed with the
  // old one. A layer with an estargz digest and a note mine=1, replaced by a chunked zstd blob,
  // ends with the new checksum and mine=1.
  for (const auto& [key, value] : reused.CompressionAnnotations) info.Annotations[key] = value;
  return info;
}

Result<std::optional<std::vector<BlobInfo>>> imageCopier::replacedLayers(const Context& ctx) {
  const std::vector<BlobInfo> layers = src->LayerInfos();
  auto replacements = TRY(src->LayerInfosForCopy(ctx));
  // An equal list counts as no replacement, so a copy that must keep its manifest is not refused
  // for it.
  if (!replacements || std::ranges::equal(*replacements, layers, equal)) return std::nullopt;
  if (!cannotModifyManifestReason.empty()) {
    return Errorf("Copying this image would require changing layer representation, which we cannot do: {}",
                  Quote(cannotModifyManifestReason));
  }
  if (replacements->size() != layers.size()) {
    return Errorf("the source has {} layers to copy for the {} layers of the manifest", replacements->size(),
                  layers.size());
  }
  return replacements;
}

Result<std::vector<copiedBlob>> imageCopier::copySideBySide(const Context& ctx,
                                                            const std::vector<BlobInfo>& layers) {
  const Options& options = c.options;
  const auto parsed = TRY(manifest::FromBlob(srcManifest.Manifest, srcManifest.MIMEType));
  const std::vector<manifest::LayerInfo> manifest_layers = parsed->LayerInfos();
  if (manifest_layers.size() != layers.size()) {
    return Errorf("Internal error: {} layers in an image whose manifest has {}", layers.size(),
                  manifest_layers.size());
  }
  const std::vector<bool> encrypt = TRY(layersToEncrypt(options.OciEncryptLayers, manifest_layers));
  const std::optional<reference::Named> source_reference = c.rawSource->Reference()->DockerReference();

  // An image can have a layer several times. The first one is copied and the others then reuse it: side by
  // side they would meet in the destination, and a registry may fail while it links a blob.
  struct FirstCopy {
    std::mutex running;
    std::optional<bool> succeeded;
  };
  std::map<std::string, FirstCopy> same;
  // With equal digests D at 0, 1 and 2 and only 2 to be encrypted, the keys are D, D and D2: the
  // first two share one copy and the third is on its own.
  const auto key = [&](size_t i) {  // an encrypted layer is another one each time
    return layers[i].Digest.String() + (encrypt[i] ? std::to_string(i) : "");
  };
  // Makes an entry for each key before the threads start. After that the map is only looked up and
  // not changed, so the threads need no lock for it.
  for (size_t i = 0; i < layers.size(); ++i) same[key(i)];

  const auto copyOne = [&](size_t i, progressPool& pool) -> Result<copiedBlob> {
    const BlobInfo& layer = layers[i];
    const bool is_foreign =
        !options.DownloadForeignLayers && c.dest->AcceptsForeignLayerURLs() && !layer.URLs.empty();
    if (encrypt[i] && isOciEncrypted(layer.MediaType)) {
      LogWarning("Layer {} is encrypted already and stays as it is: the new keys do not open it",
                 layer.Digest);
    } else if (encrypt[i] && is_foreign) {
      LogWarning("Layer {} stays unencrypted: only its URLs are copied", layer.Digest);
    }
    if (is_foreign) {
      if (diffIDsAreNeeded) return Errorf("getting DiffID for foreign layers is unimplemented");
      LogDebug("Skipping foreign layer {} copy to {}", Quote(layer.Digest.String()),
               c.dest->Reference()->Transport().Name());
      return copiedBlob{.info = layer};
    }
    FirstCopy& first = same.at(key(i));
    // The first thread here finds succeeded unset and keeps the lock for its whole copy. The
    // others wait, see the outcome and let go at once, so that they run side by side from then on;
    // succeeded is not written again.
    std::unique_lock is_first(first.running);
    if (first.succeeded) is_first.unlock();
    if (!first.succeeded.value_or(true)) return copiedBlob();  // the image fails with the first one's error
    const blobRequest request{.toEncrypt = encrypt[i],
                              .layerIndex = static_cast<int>(i),
                              .emptyLayer = manifest_layers[i].EmptyLayer};
    auto copied = copyLayer(ctx, layer, request, pool, source_reference);
    if (is_first) first.succeeded = copied.has_value();
    return copied;
  };

  // Filled by position, so the results keep the order of the manifest whichever layer ends first.
  // Each thread writes its own element, which needs no lock.
  std::vector<copiedBlob> copied(layers.size());
  // Only the error of the lowest layer is kept: a source can make thousands fail, with a long text each.
  std::mutex mutex;
  size_t failed = layers.size();
  Status failure, started;
  {
    progressPool pool(c.progressOutput);
    // Declared after the pool, so that it is destroyed first: leaving the block joins the threads
    // while the pool and the results still exist, and only then are the errors read.
    layerTasks tasks(*c.concurrentBlobCopiesSemaphore, layers.size());
    for (size_t i = 0; i < layers.size() && started; ++i) {
      started = tasks.Start(ctx, i, [&, i] {
        auto result = copyOne(i, pool);
        if (result) {
          copied[i] = std::move(*result);
          return;
        }
        std::lock_guard lock(mutex);
        // If layers 5, 2 and 4 fail in this order, the error of 5 is replaced by that of 2, and
        // that of 4 is dropped.
        if (i < failed) failed = i, failure = result.error();
      });
    }
  }
  TRY(started, "copying layer");
  TRY(failure);
  return copied;
}

Result<std::vector<const Algorithm*>> imageCopier::copyLayers(const Context& ctx) {
  const auto replaced = TRY(replacedLayers(ctx));
  const std::vector<BlobInfo> layers = replaced ? *replaced : src->LayerInfos();
  std::vector<copiedBlob> results = TRY(copySideBySide(ctx, layers));

  std::vector<BlobInfo> written;
  std::vector<digest::Digest> diff_ids;
  std::vector<const Algorithm*> algorithms;
  for (copiedBlob& copied : results) {
    const Algorithm* algorithm = copied.info.CompressionAlgorithm;
    if (algorithm && std::ranges::find(algorithms, algorithm) == algorithms.end()) {
      algorithms.push_back(algorithm);
    }
    written.push_back(std::move(copied.info));
    diff_ids.push_back(std::move(copied.diffID));
  }
  manifestUpdates.InformationOnly.LayerInfos = written;
  if (diffIDsAreNeeded) manifestUpdates.InformationOnly.LayerDiffIDs = std::move(diff_ids);
  // Set only when the list has changed. Left unset, the manifest need not be written anew because
  // of its layers. The information above gets its own copy, since the list is moved from here.
  if (replaced || layerDigestsDiffer(layers, written)) manifestUpdates.LayerInfos = std::move(written);
  return algorithms;
}

Result<copiedBlob> imageCopier::copyLayer(const Context& ctx, BlobInfo layer, const blobRequest& asked,
                                          progressPool& pool,
                                          const std::optional<reference::Named>& source_reference) {
  TRY(layer.Digest.Validate());
  if (layer.CompressionOperation == LayerCompression::kKeep && !layer.CompressionAlgorithm) {
    const compressionEdits edits = TRY(compressionEditsFromBlobInfo(layer));
    layer.CompressionOperation = edits.operation;
    layer.CompressionAlgorithm = edits.algorithm;
  }
  c.printCopyInfo("blob", layer);

  blobRequest request = asked;
  digest::Digest cached_diff_id;
  if (diffIDsAreNeeded) {
    cached_diff_id = c.blobInfoCache->UncompressedDigest(layer.Digest);
    request.needsDiffID = cached_diff_id.Empty();
  }
  const bool encrypting_or_decrypting =
      request.toEncrypt || (isOciEncrypted(layer.MediaType) && c.options.OciDecryptConfig);
  // The cheap ways do not pass the whole content through here, so they cannot compute a DiffID,
  // encrypt or decrypt. Reuse is tried first, as it moves no data, then the partial pull.
  if (!request.needsDiffID && !encrypting_or_decrypting) {
    auto copied = TRY(reuseLayer(ctx, layer, request, pool, source_reference));
    if (!copied) copied = TRY(pullLayerPartially(ctx, layer, request, pool));
    if (copied) {
      copied->diffID = cached_diff_id;
      return std::move(*copied);
    }
  }

  progressBar bar = TRY(createProgressBar(pool, false, layer, "blob", "done"));
  Cancelable transfer(ctx);
  BlobStream blob =
      TRY(c.rawSource->GetBlob(transfer.Get(), layer, *c.blobInfoCache), "reading blob {}", layer.Digest);
  if (layer.Size > 0) blob.Stream = std::make_unique<sizeLimitReader>(std::move(blob.Stream), layer);
  const BlobInfo info{.Digest = layer.Digest,
                      .Size = blob.Size,
                      .Annotations = layer.Annotations,
                      .MediaType = layer.MediaType};
  copiedBlob copied = TRY(copyBlobFromStream(ctx, transfer, std::move(blob.Stream), info, request, bar));
  if (request.needsDiffID) {
    LogDebug("Computed DiffID {} for layer {}", copied.diffID, layer.Digest);
  } else {
    copied.diffID = cached_diff_id;
  }
  bar.mark100PercentComplete();
  return copied;
}

Result<std::optional<copiedBlob>> imageCopier::reuseLayer(
    const Context& ctx, const BlobInfo& layer, const blobRequest& request, progressPool& pool,
    const std::optional<reference::Named>& source_reference) {
  const bool can_change = src->CanChangeLayerCompression(layer.MediaType);
  LogDebug("Checking if we can reuse blob {}: general substitution = {}, compression for MIME type {} = {}",
           layer.Digest, canSubstituteBlobs, Quote(layer.MediaType), can_change);
  // The annotations of an encrypted layer tell of the layer inside, which cannot stand in for it.
  const auto toc = isOciEncrypted(layer.MediaType) ? std::nullopt : TRY(GetTOCDigest(layer.Annotations));
  // The destination learns each format that the manifest may still take, the preferred one first,
  // so it can judge whether a substitute could be described.
  std::vector<std::string> formats = {conversionPlan.preferredMIMEType};
  formats.insert(formats.end(), conversionPlan.otherMIMETypeCandidates.begin(),
                 conversionPlan.otherMIMETypeCandidates.end());
  const TryReusingBlobOptions options{
      .Cache = c.blobInfoCache,
      .CanSubstitute = canSubstituteBlobs && can_change,
      .EmptyLayer = request.emptyLayer,
      .LayerIndex = request.layerIndex,
      .SrcRef = source_reference,
      .PossibleManifestFormats = std::move(formats),
      .RequiredCompression = requireCompressionFormatMatch ? compressionFormat : nullptr,
      .OriginalCompression = layer.CompressionAlgorithm,
      .TOCDigest = toc.value_or(digest::Digest())};
  const auto reused = TRY(c.dest->TryReusingBlobWithOptions(ctx, layer, options),
                          "trying to reuse blob {} at destination", layer.Digest);
  if (!reused) return std::optional<copiedBlob>();

  LogDebug("Skipping blob {} (already present):", layer.Digest);
  const BlobInfo shown{.Digest = reused->Digest, .Size = 0};
  progressBar bar = TRY(createProgressBar(
      pool, false, shown, "blob",
      reused->MatchedByTOCDigest ? "skipped: already exists (found by TOC)" : "skipped: already exists"));
  bar.mark100PercentComplete();
  c.events.Send({.Event = ProgressEvent::kArtifactSkipped, .Artifact = layer});
  return std::optional(copiedBlob{.info = updatedBlobInfoFromReuse(layer, *reused)});
}

Result<std::optional<copiedBlob>> imageCopier::pullLayerPartially(const Context& ctx, const BlobInfo& layer,
                                                                  const blobRequest& request,
                                                                  progressPool& pool) {
  // None of these is an error: an empty result sends copyLayer to the whole blob. The algorithm
  // has to be one that the planned format can name, since the layer would be taken as it is.
  if (isOciEncrypted(layer.MediaType) || !canDescribe(layer.CompressionAlgorithm) ||
      !c.rawSource->SupportsGetBlobAt() || !c.dest->SupportsPutBlobPartial()) {
    return std::optional<copiedBlob>();
  }
  progressBar bar = TRY(createProgressBar(pool, true, layer, "blob", "done"));
  blobChunkAccessorProxy accessor(*c.rawSource, bar);
  const auto uploaded = c.dest->PutBlobPartial(
      ctx, accessor, layer, {.Cache = c.blobInfoCache, .LayerIndex = request.layerIndex.value_or(0)});
  // A failure here is only logged and the bar is aborted, as copyLayer then starts the layer again
  // from the beginning.
  if (!uploaded) {
    LogDebug("Failed to retrieve partial blob: {}", uploaded.error());
    bar.Abort(true);
    return std::optional<copiedBlob>();
  }
  if (layer.Size != -1) {
    // What was not fetched counts as found at the destination. Of 100 bytes with 40 fetched, the
    // refill is 60 and the bar goes to 100. The current value must be read before it is set.
    bar.SetRefill(layer.Size - bar.Current());
    bar.SetCurrent(layer.Size);
  }
  bar.mark100PercentComplete();
  LogDebug("Retrieved partial blob {}", uploaded->Digest);
  return std::optional(copiedBlob{.info = updatedBlobInfoFromUpload(layer, *uploaded)});
}

}  // namespace copy
