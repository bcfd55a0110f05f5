/*
 * Implements places for images in memory and the helpers that fill them and copy between them. At
 * wraps a shared Place in a reference, and the sources and destinations opened from it work
 * directly on that Place, so a test can set it up before a copy and inspect it afterwards. Reads
 * are answered from its maps and writes go into them, unless a function set by the test takes
 * over. Since blobs may be copied in several threads, the list of calls and the storing of blobs
 * are guarded by the Place's mutex. The layer contents come from command-line tools and are made
 * once per process.
 */
#include "image/copy/scripted_testing.h"

#include "base/json.h"
#include "image/manifest/oci.h"
#include "image/manifest/schema1.h"
#include "image/view/empty_layer.h"
#include "mirkal/setup.h"
#include "tests/support/scratch.h"

namespace copy {

namespace {

// No instance gives "", the key under which Place::Add files a manifest by default; otherwise the
// key is the digest as text.
std::string key(const InstanceDigest& instance) { return instance ? instance->String() : ""; }

// A reference has to name its transport, and this one does little more than exist. No text can be
// parsed into a place, so tests get their references from At.
class scriptedTransport : public ImageTransport {
 public:
  std::string Name() const override { return "scripted"; }
  Result<ImageReferencePtr> ParseReference(std::string_view) const override { return Errorf("not in tests"); }
  Status ValidatePolicyConfigurationScope(std::string_view) const override { return {}; }
};

// Shares ownership of the Place. Sources and destinations hold on to the reference, so the Place
// lives as long as any of them.
class scriptedReference : public ImageReference {
 public:
  explicit scriptedReference(std::shared_ptr<Place> place) : place(std::move(place)) {}
  const ImageTransport& Transport() const override {
    // Returned by reference, so it must outlive the call; one object without state serves all
    // places.
    static const scriptedTransport transport;
    return transport;
  }
  std::string StringWithinTransport() const override { return place->name ? place->name->String() : "place"; }
  std::optional<reference::Named> DockerReference() const override { return place->name; }
  std::string PolicyConfigurationIdentity() const override { return ""; }
  std::vector<std::string> PolicyConfigurationNamespaces() const override { return {}; }
  std::vector<std::string> LocalPaths() const override { return {}; }
  Result<std::unique_ptr<ImageSource>> NewImageSource(const Context&, const SystemContext&) const override;
  Result<std::unique_ptr<ImageDestination>> NewImageDestination(const Context&,
                                                                const SystemContext&) const override;
  Status DeleteImage(const Context&, const SystemContext&) const override { return Errorf("not in tests"); }

  const std::shared_ptr<Place> place;
};

// Serves the requested ranges of a blob in the order of the request, one stream for each.
class wholeRanges : public RangeStreams {
 public:
  wholeRanges(const std::string& blob, const std::vector<ImageSourceChunk>& chunks) {
    // Each range is a copy of its own: offset 10 with length 5 gives bytes 10 to 14. A range that
    // reaches past the end comes out shorter, and an offset beyond the end makes substr throw.
    for (const auto& chunk : chunks) streams_.emplace_back(blob.substr(chunk.Offset, chunk.Length));
  }
  // The streams stay owned by this object. The pointers remain valid because the vector doesn't
  // grow after the constructor; a null pointer marks the end.
  Result<Reader*> Next() override { return next_ < streams_.size() ? &streams_[next_++] : nullptr; }

 private:
  std::vector<StringReader> streams_;
  size_t next_ = 0;
};

// The plain reference to the Place is valid because ref_ keeps its owner alive. Though ref_ is
// const, the Place behind it is not, so calls can be noted.
class scriptedSource : public ImageSource {
 public:
  explicit scriptedSource(std::shared_ptr<const scriptedReference> ref) : ref_(ref), place_(*ref->place) {}
  ImageReferencePtr Reference() const override { return ref_; }
  Status Close() override { return place_.close_source; }
  Result<ManifestBlob> GetManifest(const Context&, const InstanceDigest& instance) override {
    const auto found = place_.manifests.find(key(instance));
    if (found == place_.manifests.end()) return Errorf("no manifest {}", key(instance));
    return found->second;
  }
  Result<BlobStream> GetBlob(const Context& ctx, const BlobInfo& info, BlobInfoCache&) override {
    place_.Note("GetBlob " + info.Digest.String());
    // A blob that the Place lacks is no error here: the content is then the text "missing", 7
    // bytes, and it is up to the reader to notice that it doesn't match the digest.
    std::string content = place_.Blob(info.Digest);
    // Taken before the content is moved away. It is also stated for streams from serve, so one
    // that breaks off early contradicts its size.
    const auto size = static_cast<int64_t>(content.size());
    const bool config = info.MediaType == manifest::kOciConfigType;
    if (place_.serve && !config) return BlobStream{TRY(place_.serve(ctx, info, std::move(content))), size};
    return BlobStream{std::make_unique<StringReader>(std::move(content)), size};
  }
  bool HasThreadSafeGetBlob() const override { return place_.thread_safe_get; }
  bool SupportsGetBlobAt() const override { return true; }
  Result<std::unique_ptr<RangeStreams>> GetBlobAt(const Context&, const BlobInfo& info,
                                                  const std::vector<ImageSourceChunk>& chunks) override {
    return std::make_unique<wholeRanges>(place_.Blob(info.Digest), chunks);
  }
  Result<std::vector<Signature>> GetSignaturesWithFormat(const Context&, const InstanceDigest& i) override {
    // An instance without signatures gets an empty list, not an error, since the lookup creates
    // the entry.
    return place_.signatures[key(i)];
  }
  Result<std::optional<std::vector<BlobInfo>>> LayerInfosForCopy(const Context&,
                                                                 const InstanceDigest&) override {
    return place_.layers_for_copy;
  }

 private:
  const std::shared_ptr<const scriptedReference> ref_;
  Place& place_;
};

// The base class gets the properties when the destination is opened, so a test has to set them
// before it copies.
class scriptedDestination : public ImageDestination {
 public:
  explicit scriptedDestination(std::shared_ptr<const scriptedReference> ref)
      : ImageDestination(ref->place->properties), ref_(ref), place_(*ref->place) {}
  ImageReferencePtr Reference() const override { return ref_; }
  Status Close() override { return place_.close_destination; }

  Result<UploadedBlob> PutBlobWithOptions(const Context& ctx, Reader& stream, const BlobInfo& info,
                                          const PutBlobOptions& options) override {
    place_.Note(std::string(options.IsConfig ? "PutConfig " : "PutBlob ") + info.Digest.String());
    // A test's function replaces the storing altogether: the call is noted, but the blob is in the
    // Place only if the function puts it there.
    if (place_.put && !options.IsConfig) return place_.put(ctx, stream, info);
    std::string content = TRY(ReadAtMost(stream, 1 << 30));
    // A stated digest is taken at its word. If a copy lets wrong content through, it lands under
    // that digest, where a test can find it.
    const digest::Digest digest = info.Digest.Empty() ? digest::FromBytes(content) : info.Digest;
    const auto size = static_cast<int64_t>(content.size());
    // Locked only after the stream has been read, so a stalled upload doesn't block the others.
    // Note takes the same mutex and must not be called while it is held.
    std::lock_guard lock(place_.mutex);
    place_.blobs[digest.String()] = std::move(content);
    return UploadedBlob{digest, size};
  }
  // Partial uploads are offered only if the test gave a function for them, so PutBlobPartial has
  // one to call.
  bool SupportsPutBlobPartial() const override { return place_.put_partial != nullptr; }
  Result<UploadedBlob> PutBlobPartial(const Context&, BlobChunkAccessor& accessor, const BlobInfo& info,
                                      const PutBlobPartialOptions&) override {
    return place_.put_partial(accessor, info);
  }
  Result<std::optional<ReusedBlob>> TryReusingBlobWithOptions(const Context&, const BlobInfo& info,
                                                              const TryReusingBlobOptions& options) override {
    place_.Note("TryReusingBlob " + info.Digest.String());
    // Without a function from the test nothing can be reused, and the copy has to upload.
    return place_.reuse ? place_.reuse(info, options) : std::optional<ReusedBlob>();
  }
  Status PutManifest(const Context&, std::string_view manifest, const InstanceDigest& instance) override {
    const std::string type = manifest::GuessMIMEType(manifest);
    place_.Note("PutManifest " + type);
    // Asked before anything is stored: a refused manifest shows up in the calls but leaves the
    // held manifests as they were.
    if (place_.put_manifest) TRY(place_.put_manifest(manifest));
    place_.manifests[key(instance)] = {std::string(manifest), type};
    return {};
  }
  Status PutSignaturesWithFormat(const Context&, const std::vector<Signature>& signatures,
                                 const InstanceDigest& instance) override {
    place_.signatures[key(instance)] = signatures;
    return {};
  }
  Status Commit(const Context&, UnparsedImage&) override {
    place_.committed = true;
    return {};
  }

 private:
  const std::shared_ptr<const scriptedReference> ref_;
  Place& place_;
};

Result<std::unique_ptr<ImageSource>> scriptedReference::NewImageSource(const Context&,
                                                                       const SystemContext&) const {
  // The source shares ownership of this reference, and with it of the Place. This needs a
  // reference that a shared_ptr owns already, as At makes them; for any other shared_from_this
  // throws.
  return std::make_unique<scriptedSource>(
      std::static_pointer_cast<const scriptedReference>(shared_from_this()));
}
Result<std::unique_ptr<ImageDestination>> scriptedReference::NewImageDestination(const Context&,
                                                                                 const SystemContext&) const {
  return std::make_unique<scriptedDestination>(
      std::static_pointer_cast<const scriptedReference>(shared_from_this()));
}

}  // namespace

ImageReferencePtr At(std::shared_ptr<Place> place) {
  return std::make_shared<scriptedReference>(std::move(place));
}

// Takes a ready-made image with the single layer "x", keeps its configuration and puts the given
// layers in place of its own. The configuration is not adapted, so it doesn't describe the new
// layers.
image_testing::TestImage OciImage(const std::vector<TestLayer>& layers, const std::string& architecture) {
  image_testing::TestImage image = image_testing::MakeImage(manifest::kOciManifestType, {"x"}, architecture);
  // A copy, because the list it comes from is emptied next.
  const auto config = image.blobs.back();
  image.blobs.clear();
  std::vector<manifest::Descriptor> descriptors;
  for (const TestLayer& layer : layers) {
    const auto size = static_cast<int64_t>(layer.content.size());
    descriptors.push_back({.MediaType = layer.type,
                           .Digest = digest::FromBytes(layer.content),
                           .Size = layer.stated_size < 0 ? size : layer.stated_size,
                           .URLs = layer.urls,
                           .Annotations = layer.annotations});
    image.blobs.emplace_back(manifest::BlobInfoFromOCI1Descriptor(descriptors.back()), layer.content);
  }
  image.blobs.push_back(config);
  image.manifest =
      manifest::OCI1FromComponents(
          {.MediaType = config.first.MediaType, .Digest = config.first.Digest, .Size = config.first.Size},
          descriptors)
          .Serialize()
          .value();
  return image;
}

std::string Schema1Manifest(const std::vector<digest::Digest>& layers, const std::string& name) {
  std::vector<manifest::Schema1FSLayers> fs_layers;
  std::vector<manifest::Schema1History> history;
  for (size_t i = 0; i < layers.size(); ++i) {
    // The layers come with the base first but the format lists the newest first, so both lists
    // grow at the front and stay parallel.
    fs_layers.insert(fs_layers.begin(), {layers[i]});
    // The ids are counted from 1 and written as 64 hexadecimal digits, and each parent is the id
    // before. Three layers get the ids 1, 2 and 3, where 3 names 2, 2 names 1 and 1 names none.
    std::string more = i > 0 ? fmt::format(R"("parent":"{:064x}",)", i) : "";
    if (layers[i].String() == view::kEmptyLayerGzipDigest) more += R"("throwaway":true,)";
    history.insert(
        history.begin(),
        {fmt::format(R"({{"id":"{:064x}",{}"created":"2020-01-01T00:00:00Z","architecture":"amd64",)"
                     R"("os":"linux","container_config":{{"Cmd":["step {}"]}}}})",
                     i + 1, more, i)});
  }
  const auto named = reference::ParseNormalizedNamed("example.com/" + name + ":latest").value();
  return manifest::Schema1FromComponents(named, fs_layers, history, "amd64").value().Serialize().value();
}

std::vector<manifest::LayerInfo> LayersOf(const std::string& manifest) {
  // The type is found from the content, so the manifest can be in any format that the copy chose.
  // One that can't be parsed ends the test in value().
  return manifest::FromBlob(manifest, manifest::GuessMIMEType(manifest)).value()->LayerInfos();
}

Result<std::string> Copy(const std::shared_ptr<Place>& from, const std::shared_ptr<Place>& to,
                         Options options, const Context& ctx) {
  // Declared here so that the directory outlives the copy that uses it.
  const Scratch scratch;
  AcceptAnything policy;
  // A directory set by the test is kept, so that several copies can share what the cache has
  // learned.
  if (options.DestinationCtx.BlobInfoCacheDir.empty())
    options.DestinationCtx.BlobInfoCacheDir = scratch.Path();
  return Image(ctx, policy, *At(to), *At(from), options);
}

void UseKeyWrappers() {
  // A static is initialized once per process, also when several threads get here together, so the
  // wrappers are registered a single time.
  static const bool registered = (mirkal::RegisterKeyWrappers(), true);
  static_cast<void>(registered);
}

const std::string& plainLayer() {
  // The numbers from 1 to 200000, one on a line, make a file of 1,288,895 bytes. The fixed time of
  // change keeps the moment of the test run out of the digest.
  static const std::string layer = Scratch().Run("seq 1 200000 > f; tar c --mtime=@0 f");
  return layer;
}
const std::string& gzipLayer() {
  // With -n neither a name nor a time goes into the header, so the result depends on the layer
  // alone.
  static const std::string layer = Scratch().Run("gzip -n", plainLayer());
  return layer;
}
const std::string& zstdLayer() {
  static const std::string layer = Scratch().Run("zstd -q", plainLayer());
  return layer;
}

}  // namespace copy
