// One blob on its way from the source to the destination.
//
// The destination pulls, through a chain of readers that each do one thing:
//
//   source > verify > count > decrypt > detect > [DiffID] > decompress > compress > encrypt > events > dest
//
// The slow stages work beside each other, so that a blob is as fast as the slowest: the source is read, its
// digest computed, the decoder run and the DiffID computed each by a task of ReadAhead or SeeBeside, and the
// compression is fed by one of Produce.
//
// Every reader borrows from the one before it, so that after the upload what is left of the chain can be
// taken down from the outer end and the rest still read. Nothing that a task reads from, or writes to, may be
// touched before it has ended.
#include <functional>

#include "base/log.h"
#include "base/text.h"
#include "image/copy/copier.h"
#include "image/transports/blobs.h"
#include "mirkal/layer.h"
#include "storage/chunked/format/format.h"

namespace copy {

namespace {

using storage::chunked::format::GetTOCDigest;

constexpr std::string_view kEncryptionAnnotations = "org.opencontainers.image.enc";

UniqueFunction<Status(std::string_view)> hashInto(digest::Hasher& hasher) {
  return [&hasher](std::string_view data) -> Status {
    hasher.Update(data);
    return {};
  };
}

// Compares a blob with its digest where it ends.
class blobVerifier {
 public:
  explicit blobVerifier(const digest::Digest& expected)
      : expected_(expected), hasher_(expected.Algorithm()) {}

  // The blob, whose last read fails if it is another. The verifier must outlive it.
  std::unique_ptr<Reader> Check(std::unique_ptr<Reader> source) {
    return ReadAhead(std::move(source), hashInto(hasher_), [this] { return compare(); });
  }

  // Both false until the source has ended. Reading may happen in another thread: ask only after the end, or
  // an error, has arrived here.
  bool validationSucceeded = false;
  bool validationFailed = false;

 private:
  Status compare() {
    const digest::Digest actual = hasher_.Sum();
    validationSucceeded = actual == expected_;
    validationFailed = !validationSucceeded;
    if (validationFailed) return Errorf("Digest did not match, expected {}, got {}", expected_, actual);
    return {};
  }

  const digest::Digest expected_;
  digest::Hasher hasher_;
};

// Shows in the destination's message that it was the reading that failed.
class errorAnnotationReader : public Reader {
 public:
  explicit errorAnnotationReader(Reader& reader) : reader_(reader) {}
  Result<size_t> Read(std::span<char> buffer) override { return ReadThroughView(*this, buffer); }
  Result<std::string_view> View(std::span<char> spare) override {
    return TRY(reader_.View(spare), "happened during read");
  }

 private:
  Reader& reader_;
};

enum class bpcOperation : int {
  kKeepOpaque = 1,  // not known, or not to be changed
  kKeepCompressed = 2,
  kKeepUncompressed = 3,
  kCompressUncompressed = 4,
  kRecompressCompressed = 5,
  kDecompressCompressed = 6,
};

// What happens to the compression of a blob, and what is known of it afterwards.
struct compressionStep {
  bpcOperation operation = bpcOperation::kKeepOpaque;
  LayerCompression uploadedOperation = LayerCompression::kKeep;
  const Algorithm* uploadedAlgorithm = nullptr;
  // Names for the blob cache; never empty.
  std::string srcCompressorBaseVariantName = kUnknownCompression;
  std::string uploadedCompressorBaseVariantName = kUnknownCompression;
  std::string uploadedCompressorSpecificVariantName = kUnknownCompression;

  bool Decompresses() const {
    return operation == bpcOperation::kRecompressCompressed ||
           operation == bpcOperation::kDecompressCompressed;
  }
  bool Compresses() const {
    return operation == bpcOperation::kRecompressCompressed ||
           operation == bpcOperation::kCompressUncompressed;
  }
};

// Of a layer that was encrypted: that of the layer inside.
const Algorithm* expectedCompression(std::string_view media_type) {
  if (isOciEncrypted(media_type))
    media_type.remove_suffix(std::string_view(manifest::kEncryptedSuffix).size());
  if (media_type == manifest::kOciLayerGzipType || media_type == manifest::kSchema2LayerGzipType) {
    return &compression::Gzip;
  }
  return media_type == manifest::kOciLayerZstdType ? &compression::Zstd : nullptr;
}

// Decompresses a layer, and notes whether somebody had compressed it twice. What comes out then may be
// another image's blob, and must not be remembered as the plain form of anything.
Result<std::unique_ptr<Reader>> decompress(const Context& ctx, const Algorithm& algorithm,
                                           std::unique_ptr<Reader> layer, bool& compressed_twice) {
  return compression::NoteCompression(TRY(algorithm.Decompressor()(ctx, std::move(layer))), compressed_twice);
}

// Computes the digest of the uncompressed form of what is written to it, in a thread of its own.
std::unique_ptr<Writer> diffIDWriter(const Context& ctx, const Algorithm& algorithm, digest::Digest& result,
                                     bool& compressed_twice) {
  return Consume(ctx, [&](const Context& ctx, Reader& reader) -> Status {
    auto plain = TRY(decompress(ctx, algorithm, Borrow(reader), compressed_twice));
    digest::Hasher hasher;
    TRY(Drain(*SeeBeside(std::move(plain), hashInto(hasher))));
    result = hasher.Sum();
    return {};
  });
}

class blobPipeline {
 public:
  blobPipeline(imageCopier& ic, const Context& ctx, Cancelable& transfer, const BlobInfo& source,
               const blobRequest& request)
      : ic_(ic),
        c_(ic.c),
        ctx_(ctx),
        transfer_(transfer),
        srcInfo_(source),
        request_(request),
        info_(source) {}

  // Whatever still runs reads from the source: that ends first.
  ~blobPipeline() {
    reporting_.reset();
    transfer_.Cancel();
    dismantle(0);
  }

  Result<copiedBlob> Run(std::unique_ptr<Reader> source, progressBar& bar) {
    TRY(verifySource(std::move(source), bar), "preparing to verify blob {}", srcInfo_.Digest);
    TRY(decrypt());
    TRY(detectCompression());
    compression_ = chooseCompression();
    TRY(changeCompression());
    TRY(encrypt());

    const UploadedBlob uploaded = TRY(upload(), "writing blob");
    bool ended = TRY(hasEnded());
    // The compression has ended after this: its annotations are complete, and its input may be read here. It
    // must not wait for a source of which nothing more is wanted.
    if (!request_.needsDiffID) transfer_.Cancel();
    dismantle(original_);

    copiedBlob copied{.info = updatedBlobInfoFromUpload(info_, uploaded)};
    TRY(describe(copied.info));
    if (request_.needsDiffID) {
      copied.diffID = TRY(finishDiffID());
      ended = true;
    }
    if (!info_.Digest.Empty() && info_.Digest != uploaded.Digest) {
      return Errorf("Internal error writing blob {}, blob with digest {} saved with digest {}",
                    srcInfo_.Digest, info_.Digest, uploaded.Digest);
    }
    if (ended && verifier_->validationSucceeded) {
      TRY(recordValidatedDigestData(uploaded.Digest, copied.diffID));
    }
    return copied;
  }

 private:
  // Puts a reader on top of the chain, which it borrows from through top().
  template <class R>
  R& stack(std::unique_ptr<R> reader) {
    R& result = *reader;
    chain_.push_back(std::move(reader));
    return result;
  }
  Reader& top() { return *chain_.back(); }
  std::unique_ptr<Reader> borrowTop() { return Borrow(top()); }
  // Destroys the chain from its outer end down to a length.
  void dismantle(size_t length) {
    while (chain_.size() > length) chain_.pop_back();
  }

  Status verifySource(std::unique_ptr<Reader> source, progressBar& bar) {
    const digest::Digest& digest = srcInfo_.Digest;
    if (const Status valid = digest.Validate(); !valid) {
      const bool unsupported = valid.error().Is(digest::ErrUnsupportedAlgorithm);
      return Errorf("invalid digest specification {}: {}{}", Quote(digest.String()), Wrap(valid.error()),
                    unsupported ? " " + Quote(digest.Algorithm()) : "");
    }
    source = WhileRunning(transfer_.Get(), std::move(source));
    stack(verifier_.emplace(digest).Check(bar.ProxyReader(std::move(source))));
    return {};
  }

  Status decrypt() {
    if (!isOciEncrypted(info_.MediaType) || !c_.options.OciDecryptConfig) return {};
    if (!ic_.cannotModifyManifestReason.empty()) {
      return Errorf("layer {} should be decrypted, but we can’t modify the manifest: {}", srcInfo_.Digest,
                    ic_.cannotModifyManifestReason);
    }
    stack(TRY(mirkal::DecryptLayer(transfer_.Get(), &*c_.options.OciDecryptConfig, borrowTop(),
                                   {.Annotations = info_.Annotations}),
              "decrypting layer {}", srcInfo_.Digest));
    info_.Digest = {};
    info_.Size = -1;
    std::erase_if(info_.Annotations,
                  [](const auto& a) { return a.first.starts_with(kEncryptionAnnotations); });
    decrypting_ = true;
    if (request_.toEncrypt) {
      return Errorf("Unable to support both decryption and encryption in the same copy");
    }
    return {};
  }

  Status detectCompression() {
    auto detected =
        TRY(compression::DetectCompressionFormat(borrowTop()), "reading blob {}", srcInfo_.Digest);
    stack(std::move(detected.stream));
    original_ = chain_.size();
    detected_ = detected.algorithm;
    if (!detected_) return {};
    // The magic bytes of both are the same; only the annotations tell.
    if (detected_ == &compression::Zstd && TRY(GetTOCDigest(srcInfo_.Annotations))) {
      detected_ = &compression::ZstdChunked;
    }
    const Algorithm* expected = expectedCompression(info_.MediaType);
    if (expected && expected->Name() != detected_->BaseVariantName()) {
      LogDebug("blob {} with type {} should be compressed with {}, but compressor appears to be {}",
               srcInfo_.Digest, srcInfo_.MediaType, expected->Name(), detected_->BaseVariantName());
    }
    return {};
  }

  compressionStep chooseCompression() const {
    const std::string detected(detected_ ? detected_->BaseVariantName() : kUncompressed);
    const bool may_change = ic_.src->CanChangeLayerCompression(info_.MediaType);
    if (!may_change) {
      LogDebug("Compression change for blob {} ({}) not supported", srcInfo_.Digest, Quote(info_.MediaType));
    }
    // A layer whose type the new manifest lacks goes out in another form, also when it was decrypted here.
    // The type counts, not the bytes: a conversion looks at nothing else.
    const bool must_change = detected_ && !ic_.canDescribe(expectedCompression(info_.MediaType));
    if (must_change || (may_change && !request_.isConfig && ic_.cannotModifyManifestReason.empty())) {
      const LayerCompression desired = c_.dest->DesiredLayerCompression();
      const Algorithm* format = ic_.compressionFormat;
      if (must_change && !format) format = &compression::Gzip;
      if (desired == LayerCompression::kCompress && !detected_) {
        LogDebug("Compressing blob on the fly");
        return compressed(bpcOperation::kCompressUncompressed, LayerCompression::kCompress,
                          format ? *format : compression::Gzip, detected);
      }
      if (desired == LayerCompression::kCompress && format && format->Name() != detected_->Name() &&
          format->Name() != detected_->BaseVariantName()) {
        LogDebug("Blob will be converted");
        return compressed(bpcOperation::kRecompressCompressed, LayerCompression::kKeep, *format, detected);
      }
      if (must_change || (desired == LayerCompression::kDecompress && detected_)) {
        LogDebug("Blob will be decompressed");
        return {.operation = bpcOperation::kDecompressCompressed,
                .uploadedOperation = LayerCompression::kDecompress,
                .srcCompressorBaseVariantName = detected,
                .uploadedCompressorBaseVariantName = kUncompressed};
      }
    }
    LogDebug("Using original blob without modification");
    compressionStep kept{.srcCompressorBaseVariantName = detected,
                         .uploadedCompressorBaseVariantName = detected};
    if (may_change && detected_) {
      kept.operation = bpcOperation::kKeepCompressed;
      kept.uploadedAlgorithm = detected_;
    } else if (may_change) {
      kept.operation = bpcOperation::kKeepUncompressed;
      kept.uploadedOperation = LayerCompression::kDecompress;
    }
    return kept;
  }

  static compressionStep compressed(bpcOperation operation, LayerCompression uploaded,
                                    const Algorithm& algorithm, const std::string& detected) {
    const bool base = algorithm.Name() == algorithm.BaseVariantName();
    return {
        .operation = operation,
        .uploadedOperation = uploaded,
        .uploadedAlgorithm = &algorithm,
        .srcCompressorBaseVariantName = detected,
        .uploadedCompressorBaseVariantName = std::string(algorithm.BaseVariantName()),
        .uploadedCompressorSpecificVariantName = base ? kUnknownCompression : std::string(algorithm.Name())};
  }

  // Also sees to the DiffID, where the layer's uncompressed content passes, or in a thread beside.
  Status changeCompression() {
    if (compression_.Decompresses()) {
      auto plain = TRY(decompress(transfer_.Get(), *detected_, borrowTop(), compressed_twice_));
      stack(ReadAhead(std::move(plain), request_.needsDiffID ? hashInto(diff_id_hasher_) : nullptr));
    } else if (request_.needsDiffID && !detected_) {
      stack(SeeBeside(borrowTop(), hashInto(diff_id_hasher_)));
    } else if (request_.needsDiffID) {
      diff_id_writer_ = diffIDWriter(transfer_.Get(), *detected_, diff_id_, compressed_twice_);
      stack(std::make_unique<TeeReader>(
          borrowTop(), [this](std::string_view data) { return diff_id_writer_->Write(data); }));
    }
    if (request_.needsDiffID) original_ = chain_.size();
    if (compression_.Compresses()) stack(compressedStream(*compression_.uploadedAlgorithm));
    // What the source said about the blob is true no longer.
    if (compression_.Compresses() || compression_.Decompresses()) info_ = BlobInfo{};
    return {};
  }

  std::unique_ptr<Reader> compressedStream(const Algorithm& algorithm) {
    Reader& input = top();
    return Produce(ctx_, [this, &input, &algorithm](const Context&, Writer& to) -> Status {
      const auto compressor = TRY(
          compression::CompressStreamWithMetadata(to, uploadedAnnotations_, ic_.compressionLevel, algorithm));
      TRY(Copy(*compressor, input));
      return compressor->Close();
    });
  }

  Status encrypt() {
    if (!request_.toEncrypt || isOciEncrypted(srcInfo_.MediaType) || !c_.options.OciEncryptConfig) return {};
    if (!ic_.cannotModifyManifestReason.empty()) {
      return Errorf("layer {} should be encrypted, but we can’t modify the manifest: {}", srcInfo_.Digest,
                    ic_.cannotModifyManifestReason);
    }
    auto encrypted = TRY(mirkal::EncryptLayer(ctx_, &*c_.options.OciEncryptConfig, borrowTop(),
                                              {srcInfo_.Digest, srcInfo_.Annotations}),
                         "encrypting blob {}", srcInfo_.Digest);
    if (!encrypted.stream) {
      return Errorf("encrypting blob {}: it has the keys of an encrypted layer, but the type {}",
                    srcInfo_.Digest, Quote(srcInfo_.MediaType));
    }
    stack(std::move(encrypted.stream));
    finalizeEncryption_ = std::move(encrypted.finalize);
    info_.Digest = {};
    info_.Size = -1;
    return {};
  }

  Result<UploadedBlob> upload() {
    if (c_.events.Wanted()) reporting_.emplace(top(), c_.events, srcInfo_);
    errorAnnotationReader reader(reporting_ ? *reporting_ : top());
    const PutBlobOptions options{.Cache = c_.blobInfoCache,
                                 .IsConfig = request_.isConfig,
                                 .EmptyLayer = request_.emptyLayer,
                                 .LayerIndex = request_.layerIndex,
                                 .InterruptStream = [this] { transfer_.Cancel(); }};
    return c_.dest->PutBlobWithOptions(ctx_, reader, info_, options);
  }

  // Whether a blob is genuine is decided by the read that finds its end. A destination that stopped at the
  // size it expected has not made that one. (One that did not want the blob at all may leave the rest.)
  Result<bool> hasEnded() {
    char more;
    const Result<size_t> last = top().Read({&more, 1});
    if (last) return *last == 0;
    if (verifier_->validationFailed) {
      return Errorf("Internal error writing blob {}, digest verification failed but was ignored{}",
                    srcInfo_.Digest, Hide(last.error()));
    }
    return Errorf("reading blob {}: {}", srcInfo_.Digest, Wrap(last.error()));
  }

  Status describe(BlobInfo& written) {
    written.CompressionOperation = compression_.uploadedOperation;
    written.CompressionAlgorithm = compression_.uploadedAlgorithm;
    for (const auto& [key, value] : uploadedAnnotations_) written.Annotations[key] = value;
    if (decrypting_) written.CryptoOperation = LayerCrypto::kDecrypt;
    if (!finalizeEncryption_) return {};
    written.CryptoOperation = LayerCrypto::kEncrypt;
    for (auto& [key, value] : TRY(finalizeEncryption_(ctx_), "Unable to finalize encryption")) {
      written.Annotations[key] = value;
    }
    return {};
  }

  // The destination may have left the rest of the blob; the DiffID is that of all of it.
  Result<digest::Digest> finishDiffID() {
    LogDebug("Consuming rest of the original blob to satisfy getOriginalLayerCopyWriter");
    TRY(Drain(top()), "reading input blob {}", srcInfo_.Digest);
    if (!diff_id_writer_) return diff_id_hasher_.Sum();
    TRY(diff_id_writer_->Close(), "computing layer DiffID");
    return diff_id_;
  }

  // `diff_id` is empty unless it was asked for.
  Status recordValidatedDigestData(const digest::Digest& written, const digest::Digest& diff_id) {
    BlobInfoCache& cache = *c_.blobInfoCache;
    const digest::Digest& source = srcInfo_.Digest;
    if (!decrypting_ && !finalizeEncryption_ && !compressed_twice_) {
      if (!diff_id.Empty()) cache.RecordDigestUncompressedPair(source, diff_id);
      switch (compression_.operation) {
        case bpcOperation::kKeepOpaque:
        case bpcOperation::kKeepCompressed:
        case bpcOperation::kRecompressCompressed:
          break;  // the uncompressed digest is not known
        case bpcOperation::kKeepUncompressed:
          cache.RecordDigestUncompressedPair(source, source);
          break;
        case bpcOperation::kCompressUncompressed:
          cache.RecordDigestUncompressedPair(written, source);
          if (const auto toc =
                  TRY(GetTOCDigest(uploadedAnnotations_), "parsing just-created compression annotations")) {
            cache.RecordTOCUncompressedPair(*toc, source);
          }
          break;
        case bpcOperation::kDecompressCompressed:
          cache.RecordDigestUncompressedPair(source, written);
          break;
      }
    }
    // Later copies that pass ciphertext on find it uncompressed: the cache must not hear two things.
    const std::string& uploaded_base = compression_.uploadedCompressorBaseVariantName;
    const std::string& source_base = compression_.srcCompressorBaseVariantName;
    if (finalizeEncryption_) {
      cache.RecordDigestCompressorData(written, {kUncompressed, kUnknownCompression, {}});
    } else if (uploaded_base != kUnknownCompression &&
               !(compressed_twice_ && uploaded_base == kUncompressed)) {
      cache.RecordDigestCompressorData(
          written, {uploaded_base, compression_.uploadedCompressorSpecificVariantName, uploadedAnnotations_});
    }
    if (source != written && source_base != kUnknownCompression) {
      cache.RecordDigestCompressorData(source,
                                       {decrypting_ ? kUncompressed : source_base, kUnknownCompression, {}});
    }
    return {};
  }

  imageCopier& ic_;
  copier& c_;
  const Context& ctx_;
  Cancelable& transfer_;
  const BlobInfo& srcInfo_;
  const blobRequest& request_;

  BlobInfo info_;  // of what the top of the chain yields
  const Algorithm* detected_ = nullptr;
  compressionStep compression_;
  std::map<std::string, std::string> uploadedAnnotations_;  // written by the compression until it has ended
  bool decrypting_ = false;
  mirkal::EncryptLayerFinalizer finalizeEncryption_;
  std::optional<blobVerifier> verifier_;
  bool compressed_twice_ = false;  // noted by the reader or writer that decompresses
  digest::Digest diff_id_;
  digest::Hasher diff_id_hasher_;
  std::unique_ptr<Writer> diff_id_writer_;

  std::vector<std::unique_ptr<Reader>> chain_;
  std::optional<progressReader> reporting_;
  size_t original_ = 0;  // the length of the chain up to the layer as it was before compression
};

}  // namespace

bool isOciEncrypted(std::string_view media_type) { return media_type.ends_with(manifest::kEncryptedSuffix); }

bool isEncrypted(const ::Image& image) {
  for (const BlobInfo& layer : image.LayerInfos()) {
    if (isOciEncrypted(layer.MediaType)) return true;
  }
  return false;
}

BlobInfo updatedBlobInfoFromUpload(const BlobInfo& source, const UploadedBlob& uploaded) {
  BlobInfo info = source;
  info.Digest = uploaded.Digest;
  info.Size = uploaded.Size;
  info.URLs.clear();
  return info;
}

Result<copiedBlob> imageCopier::copyBlobFromStream(const Context& ctx, Cancelable& transfer,
                                                   std::unique_ptr<Reader> source, const BlobInfo& info,
                                                   const blobRequest& request, progressBar& bar) {
  blobPipeline pipeline(*this, ctx, transfer, info, request);
  return pipeline.Run(std::move(source), bar);
}

}  // namespace copy
