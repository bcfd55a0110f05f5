// An image out of the store. Manifests, configuration and signatures come back as they were stored. Layers
// come back as the plain tar streams that they were made of, so LayerInfosForCopy replaces every layer of the
// manifest by its DiffID.
//
// A layer's stream holds the store's lock. It is therefore spooled into a file at once, and a slow
// destination keeps nobody else from the store.
#include <unistd.h>

#include <algorithm>
#include <set>

#include "base/file.h"
#include "base/log.h"
#include "base/section.h"
#include "base/text.h"
#include "image/localstore/reference.h"
#include "image/manifest/manifest.h"
#include "image/view/empty_layer.h"
#include "image/view/view.h"

namespace localstore {

namespace {

BlobStream fromMemory(std::string bytes) {
  // The size must be taken before the bytes are moved away.
  const auto size = static_cast<int64_t>(bytes.size());
  return BlobStream{std::make_unique<StringReader>(std::move(bytes)), size};
}

// Schema 1 and schema 2 images share one layer type, and an unknown manifest type gives an empty
// one.
std::string plainLayerType(std::string_view manifest_type) {
  if (manifest_type == manifest::kOciManifestType) return manifest::kOciLayerType;
  for (const char* type : {manifest::kSchema2Type, manifest::kSignedSchema1Type, manifest::kSchema1Type}) {
    if (manifest_type == type) return manifest::kSchema2LayerType;
  }
  return "";
}

// A layer that is known by its table of contents was never hashed, and its flag is the unchecked claim of
// whichever image came first. So the claim of this image's own configuration counts, where it makes one.
Result<digest::Digest> expectedDiffID(const storage::Layer& layer, const digest::Digest& own_claim) {
  const std::string id = Quote(layer.ID);
  // With neither digest there is nothing that identifies the content, so no claim is accepted
  // either.
  if (layer.TOCDigest.Empty())
    return Errorf("uncompressed digest and TOC digest for layer {} is unknown", id);
  // An empty claim means that the configuration gave none for this layer, and then the flag is
  // used.
  std::string text = own_claim.String();
  if (text.empty()) {
    const auto flag = layer.Flags.find(kExpectedLayerDiffIDFlag);
    // Flags can hold values of several types, so a flag that is set but is no string is reported
    // apart from a missing one.
    const std::string* claim = flag == layer.Flags.end() ? nullptr : flag->second.As<std::string>();
    if (!claim) {
      return Errorf("TOC digest {} for layer {} is present but {} flag is not {}",
                    Quote(layer.TOCDigest.String()), id, Quote(kExpectedLayerDiffIDFlag),
                    flag == layer.Flags.end() ? "set" : "a string");
    }
    text = *claim;
  }
  // Either claim is plain text from outside the store's own checks, so it must at least parse as a
  // digest.
  return TRY(digest::Parse(text), "parsing expected diffID {} for layer {}", Quote(text), id);
}

// The store has no layers for the steps that a schema 1 manifest marks as empty.
Result<std::vector<BlobInfo>> buildLayerInfosForCopy(const std::vector<manifest::LayerInfo>& listed,
                                                     const std::vector<BlobInfo>& physical) {
  // Merges two lists, both with the base first. If the manifest lists a layer, an empty step and
  // another layer, and the store has A and B, the result is A, the empty gzip layer, B.
  std::vector<BlobInfo> infos;
  size_t used = 0;
  for (const manifest::LayerInfo& layer : listed) {
    if (layer.EmptyLayer) {
      infos.push_back({.Digest = digest::Digest(view::kEmptyLayerGzipDigest),
                       .Size = view::EmptyLayerGzip.size(),
                       .MediaType = layer.MediaType});
      continue;
    }
    if (used == physical.size()) return Errorf("expected more than {} physical layers to exist", used);
    infos.push_back(physical[used++]);
  }
  // Both counts must match exactly. A spare stored layer would otherwise be dropped silently and
  // the copy would lack its files.
  if (used != physical.size()) return Errorf("used only {} out of {} physical layers", used, physical.size());
  return infos;
}

// Serves one image that Open has looked up. Later reads go by that image's ID, and the layer maps,
// filled as layers are asked for, tie DiffIDs to stored layers.
class storageImageSource : public ImageSource {
 public:
  static Result<std::unique_ptr<storageImageSource>> Open(const storageReference& reference,
                                                          const SystemContext& sys);

  ImageReferencePtr Reference() const override { return reference_; }
  // GetBlob may run in several threads at once, which is why mutex_ guards the layer maps.
  bool HasThreadSafeGetBlob() const override { return true; }
  Result<ManifestBlob> GetManifest(const Context& ctx, const InstanceDigest& instance) override;
  Result<BlobStream> GetBlob(const Context& ctx, const BlobInfo& info, BlobInfoCache&) override;
  Result<std::vector<Signature>> GetSignaturesWithFormat(const Context&,
                                                         const InstanceDigest& instance) override;
  Result<std::optional<std::vector<BlobInfo>>> LayerInfosForCopy(const Context& ctx,
                                                                 const InstanceDigest& instance) override;
  // Of all that the store holds for the image.
  Result<int64_t> getSize();

 private:
  storage::Store& store() const { return reference_->Store(); }
  Result<std::string> topLevelManifest();
  Result<std::vector<storage::Layer>> layerChain();
  std::optional<std::string> layerForBlob(const digest::Digest& digest);
  Result<BlobStream> spoolLayer(const Context& ctx, const std::string& layer);

  std::shared_ptr<const storageReference> reference_;  // with the image's ID
  storage::Image image_;
  std::string temporary_directory_;
  storageImageMetadata metadata_;
  // The top-level manifest only. Empty means that it hasn't been read yet.
  std::string cached_manifest_;

  std::mutex mutex_;  // for the two maps, and never held during a call to the store
  std::map<digest::Digest, std::string> digest_to_layer_id_;
  std::map<digest::Digest, size_t> layer_position_;  // layers with one DiffID take turns
};

Result<std::unique_ptr<storageImageSource>> storageImageSource::Open(const storageReference& reference,
                                                                     const SystemContext& sys) {
  auto source = std::make_unique<storageImageSource>();
  source->image_ = TRY(reference.resolveImage(sys));
  // The ID is fixed here, so that later reads stay with this image even if its name moves to
  // another.
  source->reference_ = reference.WithID(source->image_.ID);
  source->temporary_directory_ = sys.BigFilesTemporaryDir;
  // An image without metadata keeps the empty size lists, and so reports no signatures.
  if (!source->image_.Metadata.empty()) {
    TRY(json::DecodeInto(source->image_.Metadata, source->metadata_), "decoding metadata for source image");
  }
  return source;
}

// ---- Manifests and signatures ----

// What the reference's digest names, which may be a list; else the image's own.
Result<std::string> storageImageSource::topLevelManifest() {
  if (const auto name = reference_->DockerReference(); name && name->Digest()) {
    auto named = store().ImageBigData(image_.ID, TRY(manifestBigDataKey(*name->Digest())));
    // A manifest with content is returned, and so is a real read error. If the entry is missing or
    // empty, the image's own manifest is read below.
    if (named ? !named->empty() : !IsNotExist(named.error())) return named;
  }
  return store().ImageBigData(image_.ID, kManifestKey);
}

Result<ManifestBlob> storageImageSource::GetManifest(const Context&, const InstanceDigest& instance) {
  std::string text;
  // An instance is read by its digest each time, past the cache, and must exist: there is no
  // fallback to another manifest.
  if (instance) {
    const std::string key = TRY(manifestBigDataKey(*instance));
    text = TRY(store().ImageBigData(image_.ID, key), "reading manifest for image instance {}",
               Quote(instance->String()));
  } else {
    if (cached_manifest_.empty()) cached_manifest_ = TRY(topLevelManifest());
    text = cached_manifest_;
  }
  // The type is guessed from the text, so this must come before the text is moved into the result.
  std::string type = manifest::GuessMIMEType(text);
  return ManifestBlob{std::move(text), std::move(type)};
}

Result<std::vector<Signature>> storageImageSource::GetSignaturesWithFormat(const Context&,
                                                                           const InstanceDigest& instance) {
  const std::string key = instance ? TRY(signatureBigDataKey(*instance)) : kSignaturesKey;
  const std::string_view label = instance ? instance->Encoded() : "default instance";
  // For an instance that the metadata doesn't know, the map adds an empty list, which yields no
  // signatures.
  const std::vector<int64_t>& sizes =
      instance ? metadata_.SignaturesSizes[*instance] : metadata_.SignatureSizes;
  std::vector<Signature> signatures;
  // With no sizes the store isn't asked for the data at all, so an unsigned image is not an error.
  if (sizes.empty()) return signatures;

  const std::string lookup =
      fmt::format("looking up signatures data for image {} ({})", Quote(image_.ID), label);
  const std::string data = TRY(store().ImageBigData(image_.ID, key), "{}", lookup);
  size_t offset = 0;
  for (const size_t size : sizes) {  // a negative one is beyond any data
    // offset never exceeds the data, so this subtraction can't wrap, whereas adding a huge size to
    // offset could. With 8 bytes and sizes 3 and 5 the cuts are (0, 3) and (3, 5), and offset ends
    // at 8.
    if (size > data.size() - offset) {
      return Errorf("{}: expected at least {} bytes, only found {}", lookup, offset + size, data.size());
    }
    const std::string_view blob = std::string_view(data).substr(offset, size);
    signatures.push_back(TRY(signature::FromBlob(blob), "parsing signature at ({}, {})", offset, size));
    offset += size;
  }
  // Leftover bytes mean that sizes and data don't belong together, so nothing is returned, not
  // even the signatures that parsed.
  if (offset != data.size()) {
    return Errorf("signatures data ({}) contained {} extra bytes", label, data.size() - offset);
  }
  return signatures;
}

// ---- Layers ----

// The base layer first. A failure carries the ID of the layer that could not be read.
Result<std::vector<storage::Layer>> storageImageSource::layerChain() {
  std::vector<storage::Layer> chain;
  std::set<std::string> seen;
  // Walks from the top layer through the parents until one has none. An image without a top layer
  // gives an empty chain.
  for (std::string id = image_.TopLayer; !id.empty(); id = chain.back().Parent) {
    // An ID that was already visited becomes an error, since a loop among the parents would
    // otherwise never end.
    Result<storage::Layer> layer =
        seen.insert(id).second ? store().Layer(id) : Errorf("it is its own ancestor");
    if (!layer) return storage::WithValue(id, layer.error());
    chain.push_back(std::move(*layer));
  }
  // Manifests and configurations list the base first, and callers match the chain against them by
  // position.
  std::ranges::reverse(chain);
  return chain;
}

Result<std::optional<std::vector<BlobInfo>>> storageImageSource::LayerInfosForCopy(
    const Context& ctx, const InstanceDigest& instance) {
  const std::string image = Quote(image_.ID);
  const ManifestBlob blob = TRY(GetManifest(ctx, instance), "reading image manifest for {}", image);
  // A list names other manifests and has no layers of its own, so an instance has to be chosen
  // first.
  if (manifest::MIMETypeIsMultiImage(blob.MIMEType)) {
    return Errorf("can't copy layers for a manifest list (shouldn't be attempted)");
  }
  const auto parsed =
      TRY(manifest::FromBlob(blob.Manifest, blob.MIMEType), "parsing image manifest for {}", image);
  // The result is kept whole, because the message below needs the layer's ID out of the error.
  // layerChain attaches it to each of its failures.
  const auto chain = layerChain();
  if (!chain) {
    const std::string& layer = *storage::ValueOf<std::string>(chain.error());
    return Errorf("reading layer {} in image {}: {}", Quote(layer), image, Wrap(chain.error()));
  }
  std::vector<digest::Digest> claims;
  const digest::Digest config = parsed->ConfigInfo().Digest;  // schema 1 has none
  // The configuration is read only if some layer lacks its DiffID. Other images never depend on it
  // being readable.
  if (!config.Empty() &&
      std::ranges::any_of(*chain, &digest::Digest::Empty, &storage::Layer::UncompressedDigest)) {
    claims = TRY(claimedDiffIDs(TRY(store().ImageBigData(image_.ID, config.String()))),
                 "parsing the configuration of image {}", image);
  }
  // Gives each layer a slot. Missing claims become empty digests, which send expectedDiffID to the
  // flag, and surplus ones are cut off.
  claims.resize(chain->size());

  std::vector<BlobInfo> physical;
  for (const storage::Layer& layer : *chain) {
    BlobInfo info{.Digest = layer.UncompressedDigest, .MediaType = plainLayerType(blob.MIMEType)};
    if (info.Digest.Empty()) {
      // One entry is added per pass, so the number of entries so far is the position of this layer
      // in the chain.
      info.Digest = TRY(expectedDiffID(layer, claims[physical.size()]));  // and its size is a claim, too
    } else {
      // Any negative size becomes -1, the mark of an unknown size.
      info.Size = std::max<int64_t>(layer.UncompressedSize, -1);
    }
    const std::lock_guard lock(mutex_);
    // The first layer with a DiffID keeps the entry, and a repeated call changes nothing. A layer
    // without an uncompressed digest is found by its claimed DiffID only through this map, so this
    // method has to run before GetBlob is asked for it.
    digest_to_layer_id_.try_emplace(info.Digest, layer.ID);
    physical.push_back(std::move(info));
  }
  return std::optional(TRY(buildLayerInfosForCopy(parsed->LayerInfos(), physical),
                           "creating LayerInfosForCopy of image {}", image));
}

// The image's own layer of that DiffID where LayerInfosForCopy has named it, else any of the store's.
std::optional<std::string> storageImageSource::layerForBlob(const digest::Digest& digest) {
  std::unique_lock lock(mutex_);
  if (const auto own = digest_to_layer_id_.find(digest); own != digest_to_layer_id_.end()) {
    // Copied while the lock is held, since it is released before the store is called.
    const std::string id = own->second;
    lock.unlock();
    // If the image's own layer has gone, no other layer is tried, and GetBlob goes on to the big
    // data.
    return store().Layer(id) ? std::optional(id) : std::nullopt;
  }
  lock.unlock();
  // A failed lookup counts as "no such layer", because the digest may belong to a configuration or
  // another blob.
  const auto layers = store().LayersByUncompressedDigest(digest);
  if (!layers) return std::nullopt;
  lock.lock();
  // The counter starts at 0 for a new digest. With two layers, calls in a row give positions 0, 1,
  // 0, which spreads parallel reads over both.
  return (*layers)[layer_position_[digest]++ % layers->size()].ID;
}

Result<BlobStream> storageImageSource::spoolLayer(const Context& ctx, const std::string& layer) {
  Fd file;
  std::string path;
  {
    TemporaryFile named = TRY(CreateBigFileTemp(temporary_directory_, ""));
    // The open descriptor is taken out before the block ends, where the named file is removed. The
    // data stays readable through the descriptor.
    file = named.TakeDescriptor();
    path = named.Path();
  }  // Without a name, the file is gone with its reader however the program ends.
  FunctionWriter writer([&](std::string_view data) { return WriteAll(file.Get(), data, path); });
  // The layer's reader lives only within this statement, so the store's lock is free before the
  // caller gets the stream. The size is the count of bytes copied, not what the store has on
  // record.
  const int64_t size = TRY(Copy(writer, *TRY(plainDiff(ctx, store(), layer))));
  auto reader = std::make_shared<FileReader>(std::move(file), std::move(path));
  // Writing has left the descriptor at the end of the file, so the section names its start, 0,
  // explicitly.
  return BlobStream{std::make_unique<SectionReader>(std::move(reader), 0, size), size};
}

Result<BlobStream> storageImageSource::GetBlob(const Context& ctx, const BlobInfo& info, BlobInfoCache&) {
  // The digest also serves as a big data key below, so a malformed one is refused before any
  // lookup.
  TRY(info.Digest.Validate());
  const std::string& digest = info.Digest.String();
  // Must come first: LayerInfosForCopy hands out this digest for empty steps, and the store has no
  // layer for them.
  if (digest == view::kEmptyLayerGzipDigest) return fromMemory(std::string(view::EmptyLayerGzip));
  if (const std::optional<std::string> layer = layerForBlob(info.Digest)) {
    LogDebug("exporting filesystem layer {} without compression for blob {}", Quote(*layer), Quote(digest));
    return spoolLayer(ctx, *layer);
  }
  // Reached for blobs that are no layers, such as the configuration. If the image has no such
  // entry either, this is where the call fails.
  std::string item = TRY(store().ImageBigData(image_.ID, digest));
  LogDebug("exporting opaque data as blob {}", Quote(digest));
  return fromMemory(std::move(item));
}

Result<int64_t> storageImageSource::getSize() {
  const std::string image = Quote(image_.ID);
  int64_t sum = 0;
  for (const std::string& key : TRY(store().ListImageBigData(image_.ID), "reading image {}", image)) {
    sum +=
        TRY(store().ImageBigDataSize(image_.ID, key), "reading data blob size {} for {}", Quote(key), image);
  }
  for (const int64_t size : metadata_.SignatureSizes) sum += size;
  for (const storage::Layer& layer : TRY(layerChain())) {
    // A layer known by its table of contents may lack a size. Any other layer needs both a DiffID
    // and a size, or the sum would be silently too small.
    if (layer.TOCDigest.Empty() && (layer.UncompressedDigest.Empty() || layer.UncompressedSize < 0)) {
      return Errorf("size for layer {} is unknown, failing getSize()", Quote(layer.ID));
    }
    // An unknown size adds nothing: layers of 100 and -1 add up to 100.
    sum += std::max<int64_t>(layer.UncompressedSize, 0);
  }
  return sum;
}

}  // namespace

Result<std::unique_ptr<ImageSource>> storageReference::NewImageSource(const Context&,
                                                                      const SystemContext& sys) const {
  return TRY(storageImageSource::Open(*this, sys));
}

Result<std::unique_ptr<Image>> storageReference::NewImage(const Context& ctx,
                                                          const SystemContext& sys) const {
  auto own = TRY(storageImageSource::Open(*this, sys));
  // getSize belongs to the concrete class, so it must be called before the source is handed on as
  // a plain ImageSource. An image whose size can't be found is not opened at all.
  const int64_t size = TRY(own->getSize());
  std::unique_ptr<ImageSource> source = std::move(own);
  return view::FromSource(ctx, sys, source, size);
}

}  // namespace localstore
