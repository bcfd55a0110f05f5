// How blobs arrive: whole, into a file of the staging directory, or in part, into a staged layer.
//
// A layer's ID needs its DiffID, so a blob cannot be unpacked while it arrives. What can be done meanwhile is
// done on three threads: this one reads and writes the file, one decompresses, and one hashes the result.
#include "image/localstore/destination.h"

#include "base/limits.h"
#include "base/path.h"
#include "base/text.h"
#include "image/transports/blobs.h"
#include "storage/archive/compression.h"
#include "storage/chunked/differ/differ.h"

namespace localstore {

namespace {

constexpr size_t kMagicSize = 10;

ImageDestination::Properties storeProperties() {
  return {.SupportedManifestMIMETypes = {manifest::kOciManifestType, manifest::kSchema2Type,
                                         manifest::kSignedSchema1Type, manifest::kSchema1Type},
          .MustMatchRuntimeOS = true,
          .IgnoresEmbeddedDockerReference = true,
          .HasThreadSafePutBlob = true};
}

// A blob that cannot be decompressed from its first bytes on.
struct SetUpFailure {
  std::string text;
  std::string Message() const { return text; }
};

// Takes a blob, compressed or not, and has its plain bytes in `hasher` once it is closed. Later pushes may
// put the blob in place of any other with the same plain bytes.
std::unique_ptr<Writer> plainHasher(const Context& ctx, digest::Hasher& hasher, bool& compressed_twice) {
  return Consume(ctx, [&](const Context& ctx, Reader& blob) -> Status {
    auto plain = storage::archive::DecompressTwin(ctx, blob);
    if (!plain) {
      const Error& cause = plain.error();
      return Error::Of(SetUpFailure{"setting up to decompress blob: " + cause.Message()}, {cause});
    }
    const auto hash = [&hasher](std::string_view data) -> Status {
      hasher.Update(data);
      return {};
    };
    *plain = compression::NoteCompression(std::move(*plain), compressed_twice);
    TRY(Drain(*SeeBeside(std::move(*plain), hash)));
    return {};
  });
}

struct SpooledBlob {
  digest::Digest digest, diff_id;
  int64_t size = 0;
  bool compressed_twice = false;  // what stands for the plain form may then be another image's blob
};

// Returns only after the read that ends the stream, which is the one that decides whether `known` is true.
Result<SpooledBlob> spool(const Context& ctx, Reader& stream, const digest::Digest& known, Writer& file) {
  std::string head(kMagicSize, '\0');
  head.resize(TRY(ReadUpTo(stream, head)));
  const bool own_diff_id =
      codec::Detect(head) == codec::Format::kNone && (known.Empty() || known.Algorithm() == digest::kSha256);

  SpooledBlob blob;
  digest::Hasher raw, plain;
  const std::unique_ptr<Writer> decoder =
      own_diff_id ? nullptr : plainHasher(ctx, plain, blob.compressed_twice);
  FunctionWriter all([&](std::string_view data) -> Status {
    TRY(file.Write(data));
    if (known.Empty()) raw.Update(data);
    return decoder ? decoder->Write(data) : Status();
  });
  TRY(all.Write(head));
  blob.size = static_cast<int64_t>(head.size()) + TRY(Copy(all, stream));
  if (decoder) TRY(decoder->Close());
  TRY(file.Close());
  blob.digest = known.Empty() ? raw.Sum() : known;
  blob.diff_id = own_diff_id ? blob.digest : plain.Sum();
  return blob;
}

// The source's ranges of one blob, as the differ wants them.
class zstdFetcher : public RangeReader {
 public:
  zstdFetcher(BlobChunkAccessor& accessor, const BlobInfo& info) : accessor_(accessor), info_(info) {}
  Result<std::unique_ptr<RangeStreams>> Get(const Context& ctx,
                                            const std::vector<ByteRange>& ranges) override {
    return accessor_.GetBlobAt(ctx, info_, ranges);
  }

 private:
  BlobChunkAccessor& accessor_;
  const BlobInfo& info_;
};

}  // namespace

Result<std::unique_ptr<ImageDestination>> storageReference::NewImageDestination(
    const Context&, const SystemContext& sys) const {
  TemporaryDirectory directory =
      TRY(MkDirBigFileTemp(sys.BigFilesTemporaryDir, "storage"), "creating a temporary directory");
  return std::make_unique<storageImageDestination>(
      std::static_pointer_cast<const storageReference>(shared_from_this()), std::move(directory));
}

storageImageDestination::storageImageDestination(std::shared_ptr<const storageReference> reference,
                                                 TemporaryDirectory directory)
    : ImageDestination(storeProperties()),
      reference_(std::move(reference)),
      directory_(std::move(directory)) {}

Status storageImageDestination::Close() {
  index_to_additional_layer_.clear();
  for (const auto& [index, output] : diff_outputs_) std::ignore = store().CleanupStagedLayer(output);
  return RemoveAll(directory_.Keep());
}

// ---- Whole blobs ----

std::string storageImageDestination::computeNextBlobCacheFile() {
  return path::Join(directory_.Path(), std::to_string(++next_temp_file_id_));
}

Result<std::unique_ptr<FileWriter>> createStagingFile(const std::string& path) {
  Fd file = TRY(Open(path, O_WRONLY | O_CREAT | O_EXCL, 0600), "creating temporary file {}", Quote(path));
  return std::make_unique<FileWriter>(std::move(file), path);
}

Result<UploadedBlob> storageImageDestination::PutBlobWithOptions(const Context& ctx, Reader& stream,
                                                                 const BlobInfo& info,
                                                                 const PutBlobOptions& options) {
  const UploadedBlob blob = TRY(putBlobToPendingFile(ctx, stream, info, *options.Cache));
  if (!options.IsConfig && options.LayerIndex) {
    TRY(queueOrCommit(ctx, *options.LayerIndex, {blob.Digest, options.EmptyLayer}));
  }
  return blob;
}

Result<UploadedBlob> storageImageDestination::putBlobToPendingFile(const Context& ctx, Reader& stream,
                                                                   const BlobInfo& info,
                                                                   BlobInfoCache& cache) {
  if (!info.Digest.Empty()) TRY(info.Digest.Validate(), "invalid digest {}", Quote(info.Digest.String()));
  const std::string path = computeNextBlobCacheFile();
  const Result<SpooledBlob> blob = spool(ctx, stream, info.Digest, *TRY(createStagingFile(path)));
  if (!blob && blob.error().As<SetUpFailure>()) return blob.error();
  if (!blob) return Errorf("storing blob to file {}: {}", Quote(path), Wrap(blob.error()));
  if (info.Size >= 0 && info.Size != blob->size) return ErrStagedBlobSizeMismatch;
  {
    const std::lock_guard lock(lock_);
    blob_diff_ids_[blob->digest] = blob->diff_id;
    files_[blob->digest] = {path, blob->size};
  }
  if (!blob->compressed_twice) cache.RecordDigestUncompressedPair(blob->digest, blob->diff_id);
  return UploadedBlob{blob->digest, blob->size};
}

// Only once no blob arrives any more.
Result<std::string> storageImageDestination::getConfigBlob(const BlobInfo& info) const {
  if (info.Digest.Empty()) return Errorf("no digest supplied when reading blob");
  TRY(info.Digest.Validate(), "invalid digest supplied when reading blob");
  const stagedFile* file = lookup(files_, info.Digest);
  if (!file) return Errorf("blob not found");
  return TRY(ReadFile(file->path, limits::kManifest), "reading blob from file {}", Quote(file->path));
}

// ---- Blobs in part ----

// The layer is not queued: its record needs the image's configuration, which comes after all layers.
Result<UploadedBlob> storageImageDestination::PutBlobPartial(const Context& ctx, BlobChunkAccessor& accessor,
                                                             const BlobInfo& info,
                                                             const PutBlobPartialOptions& options) {
  if (!std::dynamic_pointer_cast<storage::drivers::DriverWithDiffer>(TRY(store().GraphDriver()))) {
    return storage::ErrOperationNotSupported;
  }
  zstdFetcher fetcher(accessor, info);
  const auto differ = TRY(storage::chunked::differ::GetDiffer(ctx, store(), info.Digest, info.Size,
                                                              info.Annotations, fetcher, tables_));
  auto output = TRY(store().ApplyDiffWithDiffer("", {}, *differ));
  if (const Status recorded = recordPartialPut(info, options, output); !recorded) {
    std::ignore = store().CleanupStagedLayer(output);
    return recorded.error();
  }
  const std::lock_guard lock(lock_);
  diff_outputs_[options.LayerIndex] = std::move(output);  // with tables of many megabytes
  return UploadedBlob{info.Digest, info.Size};
}

Status storageImageDestination::recordPartialPut(const BlobInfo& info, const PutBlobPartialOptions& options,
                                                 const storage::drivers::DriverWithDifferOutput& output) {
  const digest::Digest &diff_id = output.UncompressedDigest, &toc = output.TOCDigest;
  const bool read_whole = !diff_id.Empty();
  if (!read_whole && toc.Empty()) {
    return Errorf(
        "internal error: ApplyDiffWithDiffer succeeded with neither TOCDigest nor UncompressedDigest set");
  }
  if (read_whole && output.CompressedDigest != info.Digest) {
    return Errorf("internal error: ApplyDiffWithDiffer returned CompressedDigest {} not matching expected {}",
                  Quote(output.CompressedDigest.String()), Quote(info.Digest.String()));
  }
  const int index = options.LayerIndex;
  BlobInfoCache& cache = *options.Cache;
  const std::lock_guard lock(lock_);
  if (read_whole) {
    index_to_diff_id_[index] = blob_diff_ids_[info.Digest] = diff_id;
    if (!toc.Empty()) cache.RecordTOCUncompressedPair(toc, diff_id);
    cache.RecordDigestUncompressedPair(info.Digest, diff_id);
  } else {
    if (const digest::Digest known = cache.UncompressedDigestForTOC(toc); !known.Empty())
      index_to_diff_id_[index] = known;
    index_to_toc_digest_[index] = toc;
  }
  return {};
}

}  // namespace localstore
