/*
 * Builds an Image over a source. FromReference opens the source and FromSource wraps it in an
 * UnparsedInstance, whose Manifest fetches and checks the top-level manifest.
 * manifestInstanceFromBlob then follows lists down to one instance and picks the view class for
 * its format. The SourcedImage that results keeps the manifest as served beside the view of the
 * instance. An image without a source is wrapped by memoryImageFromManifest instead, and gets its
 * manifest by serializing its view.
 */
#include "image/view/view.h"

#include "image/manifest/list.h"
#include "image/manifest/manifest.h"
#include "image/view/format_view.h"

Result<std::unique_ptr<Image>> ImageReference::NewImage(const Context& ctx, const SystemContext& sys) const {
  return view::FromReference(ctx, sys, *this);
}

namespace view {

namespace {

// A list may name another list. Real ones do not; a server could go on for ever.
constexpr int kMostNestedLists = 16;

// Chooses, fetches and checks the instance that a list has for the wanted platform.
Result<ManifestBlob> resolveList(const Context& ctx, const SystemContext& sys, ImageSource& source,
                                 const ManifestBlob& list, std::string_view type) {
  // Affects the wording of messages; the parser gets the type itself.
  const bool oci = type == manifest::kOciIndexType;
  const auto parsed = TRY(manifest::ListFromBlob(list.Manifest, type), "parsing {}",
                          oci ? "OCI1 index" : "schema2 manifest list");
  const digest::Digest chosen = TRY(parsed->ChooseInstance(sys), "choosing image instance");
  auto instance = TRY(source.GetManifest(ctx, chosen), "fetching target platform image selected from {}",
                      oci ? "image index" : "manifest list");
  // Asking by digest does not make the source answer with that content. This check ties the
  // instance to its list, as UnparsedInstance::Manifest ties the top-level manifest to the
  // caller's digest.
  if (!TRY(manifest::MatchesDigest(instance.Manifest, chosen), "computing manifest digest")) {
    return Errorf("Image manifest does not match selected manifest digest {}", chosen);
  }
  return instance;
}

// The blob is taken by value: the loop replaces it with the chosen instance, while the caller
// keeps the list for SourcedImage::Manifest.
Result<std::unique_ptr<genericManifest>> manifestInstanceFromBlob(const Context& ctx,
                                                                  const SystemContext& sys,
                                                                  ImageSource& source, ManifestBlob blob) {
  std::string type = manifest::NormalizedMIMEType(blob.MIMEType);
  for (int lists = 0; manifest::MIMETypeIsMultiImage(type); ++lists) {
    // Counts the lists already resolved. With 16 nested lists the loop ends on the instance; a
    // seventeenth is refused before anything that it names is fetched.
    if (lists == kMostNestedLists)
      return Errorf("more than {} manifest lists inside each other", kMostNestedLists);
    blob = TRY(resolveList(ctx, sys, source, blob, type));
    // Must follow the new blob, or the loop would go on judging the previous list.
    type = manifest::NormalizedMIMEType(blob.MIMEType);
  }
  const Configuration configuration{.source = &source};
  if (type == manifest::kOciManifestType) {
    return std::make_unique<manifestOCI1>(configuration, TRY(manifest::OCI1FromManifest(blob.Manifest)));
  }
  if (type == manifest::kSchema2Type) {
    return std::make_unique<manifestSchema2>(configuration,
                                             TRY(manifest::Schema2FromManifest(blob.Manifest)));
  }
  // Whatever is neither a list, OCI nor schema 2 ends here, so it is left to the schema 1 parser
  // to refuse text of another kind.
  return std::make_unique<manifestSchema1>(TRY(manifest::Schema1FromManifest(blob.Manifest)));
}

// An image whose operations are answered by the view of its manifest.
class ViewedImage : public Image {
 public:
  explicit ViewedImage(std::unique_ptr<genericManifest> view) : view_(std::move(view)) {}

  BlobInfo ConfigInfo() const override { return view_->ConfigInfo(); }
  Result<std::string> ConfigBlob(const Context& ctx) override { return view_->ConfigBlob(ctx); }
  Result<manifest::ImageConfig> OCIConfig(const Context& ctx) override { return view_->OCIConfig(ctx); }
  std::vector<BlobInfo> LayerInfos() const override { return view_->LayerInfos(); }
  bool EmbeddedDockerReferenceConflicts(const reference::Named& name) const override {
    return view_->EmbeddedDockerReferenceConflicts(name);
  }
  Result<ImageInspectInfo> Inspect(const Context& ctx) override { return view_->Inspect(ctx); }
  bool UpdatedImageNeedsLayerDiffIDs(const ManifestUpdateOptions& options) const override {
    return view_->UpdatedImageNeedsLayerDiffIDs(options);
  }
  Result<std::unique_ptr<Image>> UpdatedImage(const Context& ctx,
                                              const ManifestUpdateOptions& options) override {
    return view_->UpdatedImage(ctx, options);
  }
  bool SupportsEncryption(const Context&) const override { return view_->SupportsEncryption(); }
  bool CanChangeLayerCompression(std::string_view type) const override {
    return view_->CanChangeLayerCompression(type);
  }

 protected:
  // Protected because memoryImage also serializes it.
  std::unique_ptr<genericManifest> view_;
};

class SourcedImage : public ViewedImage {
 public:
  SourcedImage(std::shared_ptr<UnparsedInstance> unparsed, ManifestBlob manifest,
               std::unique_ptr<genericManifest> view)
      : ViewedImage(std::move(view)), unparsed_(std::move(unparsed)), manifest_(std::move(manifest)) {}

  void Own(std::unique_ptr<ImageSource> source, int64_t size) {
    owned_ = std::move(source);
    size_ = size;
  }

  // Without a call of Own the source is borrowed: closing it stays with its owner, and this
  // reports success.
  Status Close() override { return owned_ ? owned_->Close() : Status(); }
  ImageReferencePtr Reference() const override { return unparsed_->Reference(); }
  Result<ManifestBlob> Manifest(const Context&) override { return manifest_; }
  Result<std::vector<Signature>> UntrustedSignatures(const Context& ctx) override {
    return unparsed_->UntrustedSignatures(ctx);
  }
  // Asks with the instance that the caller named, not with the one chosen from a list.
  Result<std::optional<std::vector<BlobInfo>>> LayerInfosForCopy(const Context& ctx) override {
    return unparsed_->Source().LayerInfosForCopy(ctx, unparsed_->Instance());
  }
  Result<int64_t> Size() override { return size_; }

 private:
  // Declared before unparsed_ and so destroyed after it, because unparsed_ refers to the source.
  // Null when the source is borrowed.
  std::unique_ptr<ImageSource> owned_;
  std::shared_ptr<UnparsedInstance> unparsed_;
  ManifestBlob manifest_;  // of a list: the list
  int64_t size_ = -1;
};

class memoryImage : public ViewedImage {
 public:
  using ViewedImage::ViewedImage;
  // An image in memory has no location, so callers must be ready for null.
  ImageReferencePtr Reference() const override { return nullptr; }
  // Written once: the signature of a schema 1 manifest is new each time.
  Result<ManifestBlob> Manifest(const Context&) override {
    // When serializing fails, TRY returns before the assignment and the next call tries again.
    if (!serialized_) serialized_ = TRY(view_->serialize());
    return ManifestBlob{*serialized_, view_->manifestMIMEType()};
  }
  Result<std::vector<Signature>> UntrustedSignatures(const Context&) override {
    return Errorf("Internal error: Image.Signatures() is not supported for images modified in memory");
  }
  Result<std::optional<std::vector<BlobInfo>>> LayerInfosForCopy(const Context&) override {
    return std::optional<std::vector<BlobInfo>>();
  }

 private:
  std::optional<std::string> serialized_;
};

Result<std::unique_ptr<SourcedImage>> newSourcedImage(const Context& ctx, const SystemContext& sys,
                                                      std::shared_ptr<UnparsedInstance> unparsed) {
  auto blob = TRY(unparsed->Manifest(ctx));
  auto view = TRY(manifestInstanceFromBlob(ctx, sys, unparsed->Source(), blob));
  // The moves come last, because building the view reads both the blob and the source behind
  // unparsed.
  return std::make_unique<SourcedImage>(std::move(unparsed), std::move(blob), std::move(view));
}

}  // namespace

Result<ManifestBlob> UnparsedInstance::Manifest(const Context& ctx) {
  if (manifest_) return *manifest_;
  auto blob = TRY(source_.GetManifest(ctx, instance_));
  std::optional<digest::Digest> expected = instance_;
  // The instance digest goes first, then a digest in the reference's name. With a tag alone, as in
  // repo/app:v1, there is nothing to compare and the answer is accepted as it comes.
  if (!expected) {
    const auto name = source_.Reference()->DockerReference();
    if (name) expected = name->Digest();
  }
  if (expected && !TRY(manifest::MatchesDigest(blob.Manifest, *expected), "computing manifest digest")) {
    return Errorf("Manifest does not match provided manifest digest {}", *expected);
  }
  manifest_ = std::move(blob);
  return *manifest_;
}

Result<std::vector<Signature>> UnparsedInstance::UntrustedSignatures(const Context& ctx) {
  // An optional, so that an empty list also counts as fetched.
  if (!signatures_) signatures_ = TRY(source_.GetSignaturesWithFormat(ctx, instance_));
  return *signatures_;
}

std::unique_ptr<Image> memoryImageFromManifest(std::unique_ptr<genericManifest> manifest) {
  return std::make_unique<memoryImage>(std::move(manifest));
}

Result<std::unique_ptr<Image>> FromUnparsedImage(const Context& ctx, const SystemContext& sys,
                                                 std::shared_ptr<UnparsedInstance> unparsed) {
  // TRY unwraps the Result so that the pointer to SourcedImage can convert to one to Image.
  return TRY(newSourcedImage(ctx, sys, std::move(unparsed)));
}

Result<std::unique_ptr<Image>> FromSource(const Context& ctx, const SystemContext& sys,
                                          std::unique_ptr<ImageSource>& source, int64_t size) {
  auto image = TRY(newSourcedImage(ctx, sys, std::make_shared<UnparsedInstance>(*source)));
  // Stands after everything that can fail, so until here the source is still the caller's. Moving
  // the pointer leaves the source object in place, and the references that the instance and the
  // view hold stay valid.
  image->Own(std::move(source), size);
  return image;
}

Result<std::unique_ptr<Image>> FromReference(const Context& ctx, const SystemContext& sys,
                                             const ImageReference& reference) {
  auto source = TRY(reference.NewImageSource(ctx, sys));
  auto image = FromSource(ctx, sys, source);
  // FromSource took nothing on failure, so the pointer is still set and the source has to be
  // closed here. On success it is null and the image does the closing.
  if (!image) (void)source->Close();  // what failed first is what the caller must hear
  return image;
}

}  // namespace view
