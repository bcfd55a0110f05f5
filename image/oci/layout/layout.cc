/*
 * Reads and writes images in an OCI layout directory. The transport turns text into a reference,
 * and the reference opens a source or a destination, handing each a Files object that finds the
 * index and the blobs. A source picks its index entry once, on opening, and then serves manifests
 * and blobs by digest. A destination puts files on disk as they arrive and notes their digests,
 * but the image is listed only when Commit, under the index lock, adds its entry to the index as
 * it then stands. Puts therefore come first and Commit last.
 */
#include "image/oci/layout/layout.h"

#include <sys/stat.h>

#include <mutex>
#include <set>

#include "base/http/http.h"
#include "base/json.h"
#include "base/limits.h"
#include "base/path.h"
#include "base/text.h"
#include "image/directory/explicit_path.h"
#include "image/manifest/manifest.h"
#include "image/oci/layout/files.h"
#include "image/oci/names.h"
#include "image/tlsclientconfig/tlsclientconfig.h"
#include "image/transports/blobs.h"

namespace oci::layout {

namespace {

struct LayoutVersion {
  std::string version = "1.0.0";
  static constexpr auto JsonFields() {
    return std::tuple(json::Field("imageLayoutVersion", &LayoutVersion::version));
  }
};

class ociTransport : public ImageTransport {
 public:
  std::string Name() const override { return "oci"; }
  // The image part may hold colons itself: "/dir:app:1.0" gives the path "/dir" and the image
  // "app:1.0", and "/dir" alone gives an empty image.
  Result<ImageReferencePtr> ParseReference(std::string_view text) const override {
    const auto [path, image] = SplitPathAndImage(text);
    return NewReference(path, image);
  }
  Status ValidatePolicyConfigurationScope(std::string_view scope) const override {
    return ValidateScope(scope);
  }
};

// Immutable, and owned by a shared_ptr from the start: sources and destinations keep it alive
// through shared_from_this, so it has to be made with make_shared as in newReference.
class ociReference : public ImageReference {
 public:
  ociReference(std::string directory, std::string resolved_directory, std::string image, bool temporary)
      : directory_(std::move(directory)),
        resolved_directory_(std::move(resolved_directory)),
        image_(std::move(image)),
        temporary_(temporary) {}

  const ImageTransport& Transport() const override { return layout::Transport(); }
  // The colon is written even when the image is empty, so "/dir" comes back as "/dir:", which
  // parses to the same reference.
  std::string StringWithinTransport() const override { return directory_ + ":" + image_; }
  std::optional<reference::Named> DockerReference() const override { return {}; }
  // The image name is left out, so policy applies to the directory as a whole and not to single
  // images in it.
  std::string PolicyConfigurationIdentity() const override { return resolved_directory_; }
  std::vector<std::string> PolicyConfigurationNamespaces() const override {
    return PolicyNamespaces(resolved_directory_);
  }
  std::vector<std::string> LocalPaths() const override { return {resolved_directory_}; }
  Result<std::unique_ptr<ImageSource>> NewImageSource(const Context&,
                                                      const SystemContext& sys) const override;
  Result<std::unique_ptr<ImageDestination>> NewImageDestination(const Context&,
                                                                const SystemContext& sys) const override;
  Status DeleteImage(const Context& ctx, const SystemContext& sys) const override {
    return layout::DeleteImage(ctx, FilesFor(sys), image_);
  }

  const std::string& Image() const { return image_; }
  // Made anew for each call, because the shared blob directory comes with the SystemContext and
  // not with the reference.
  Files FilesFor(const SystemContext& sys) const {
    return Files(directory_, sys.OCISharedBlobDirPath, temporary_);
  }

 private:
  const std::string directory_;           // as the user typed it; every file is found below it
  const std::string resolved_directory_;  // the same directory, explicitly
  const std::string image_;
  const bool temporary_;
};

// ---- Reading ----

class ociImageSource : public ImageSource {
 public:
  // `position` must be a valid index into a list that is present, as ChooseEntry returns it.
  // entry_ refers into index_, so index_ has to be declared, and thus initialized, before it.
  ociImageSource(std::shared_ptr<const ociReference> ref, Files files, manifest::ImageIndex index,
                 size_t position, http::Options options)
      : ref_(std::move(ref)),
        files_(std::move(files)),
        index_(std::move(index)),
        entry_((*index_.Manifests)[position]),
        client_(std::move(options)) {}
  ImageReferencePtr Reference() const override { return ref_; }
  Status Close() override {
    client_.CloseIdle();
    return {};
  }

  // Without an instance this serves the entry chosen on opening. The bytes are checked against the
  // digest before they are returned, so a file with other content under that name gives an error
  // and not a manifest.
  Result<ManifestBlob> GetManifest(const Context&, const InstanceDigest& instance) override {
    const digest::Digest digest = instance.value_or(entry_.Digest);
    std::string type = instance ? typeInIndex(digest) : entry_.MediaType;
    std::string manifest = TRY(files_.ReadManifest(digest));
    if (!TRY(manifest::IsNamedBy(manifest, digest), "computing manifest digest")) {
      return Errorf("Manifest does not match its digest {}", digest);
    }
    // Happens for an entry without a media type, and for an instance that index.json does not list
    // directly, such as one that only a nested index names.
    if (type.empty()) type = manifest::GuessMIMEType(manifest);
    return ManifestBlob{std::move(manifest), std::move(type)};
  }

  Result<BlobStream> GetBlob(const Context& ctx, const BlobInfo& info, BlobInfoCache&) override {
    if (!info.URLs.empty()) {
      BlobStream external = TRY(getExternalBlob(ctx, info.URLs));
      // A null stream without an error means that no address was http or https, and the layout's
      // own file is used. When such an address was tried and failed, TRY has already returned the
      // error, and there is no fallback to the file.
      if (external.Stream) return external;
    }
    auto file = TRY(files_.OpenBlob(info.Digest));
    const int64_t size = TRY(file->Size());
    return BlobStream{std::move(file), size};
  }

 private:
  std::string typeInIndex(const digest::Digest& digest) const {
    if (index_.Manifests) {
      for (const auto& entry : *index_.Manifests) {
        if (entry.Digest == digest) return entry.MediaType;
      }
    }
    return "";
  }

  // A layer that may not be handed on, from the first address that has it. No stream when no address is one
  // that we speak to: the layout may hold the layer itself. Each failure tells of all before it, so they are
  // few.
  Result<BlobStream> getExternalBlob(const Context& ctx, const std::vector<std::string>& urls) {
    Error failures("failed fetching external blob from all urls");
    int tried = 0;
    for (const std::string& text : urls) {
      auto url = Url::Parse(text);
      if (!url || (url->scheme != "http" && url->scheme != "https")) continue;
      // Only http and https addresses count. With a limit of 32, the 33rd of them is not sent but
      // ends the search with the failures of the 32 before it; reaching it means that all of those
      // failed.
      if (tried++ == limits::kLayerURLs) {
        return Errorf("no more than {} urls are tried: {}", limits::kLayerURLs, Wrap(failures));
      }
      auto response = client_.Send(ctx, {.url = std::move(*url)});
      if (!response) {
        // Each failure wraps the earlier ones, so the message begins with the latest address and
        // ends with the initial text.
        failures = Errorf("fetching {} failed {}: {}", Quote(text), response.error(), Wrap(failures));
      } else if (response->status != 200) {
        failures = Errorf("fetching {} failed, response code not 200: {}", Quote(text), Wrap(failures));
      } else {
        const int64_t size = response->ContentLength();
        return BlobStream{std::move(response->body), size};
      }
    }
    if (tried) return failures;
    return BlobStream{};
  }

  const std::shared_ptr<const ociReference> ref_;
  const Files files_;
  const manifest::ImageIndex index_;
  const manifest::Descriptor& entry_;  // of the index
  http::Client client_;                // for layers that live elsewhere
};

// ---- Writing ----

Status ensureDirectory(const std::string& path) {
  // Any failure of Exists, not just a missing path, goes on to MkdirAll, whose error is then the
  // one reported.
  if (Exists(path)) return {};
  return MkdirAll(path, 0755);
}

// The entry replaces an unnamed one of the same manifest. Older images of its name lose the name, not their
// place.
void addManifest(manifest::ImageIndex& index, manifest::Descriptor entry) {
  // The list is created only when there is an entry to add, so a commit without manifests on a new
  // layout writes null and not an empty array.
  if (!index.Manifests) index.Manifests.emplace();
  if (const std::string_view name = NameOf(entry); !name.empty()) {
    for (auto& older : *index.Manifests) {
      if (NameOf(older) == name) older.Annotations.erase(kImageNameAnnotation);
    }
  }
  // This must follow the loop above, which may just have unnamed the same manifest. Writing "a"
  // again for the manifest it already names first strips the old entry and then replaces it here,
  // so there is still one entry at its old place. Writing "a" for another manifest leaves the old
  // one unnamed and appends the new one.
  for (auto& older : *index.Manifests) {
    if (older.Digest == entry.Digest && NameOf(older).empty()) {
      older = std::move(entry);
      return;
    }
  }
  index.Manifests->push_back(std::move(entry));
}

Result<manifest::ImageIndex> presentOrNewIndex(const Files& files) {
  const Status present = Exists(files.IndexPath());
  // Only a missing index counts as a new layout. Any other failure is left for ReadIndex to
  // report, or an index that merely could not be read would be replaced by an empty one.
  if (!present && IsNotExist(present.error())) return manifest::ImageIndex{.SchemaVersion = 2};
  return files.ReadIndex();
}

class ociImageDestination : public ImageDestination {
 public:
  ociImageDestination(Properties properties, std::shared_ptr<const ociReference> ref, Files files)
      : ImageDestination(std::move(properties)), ref_(std::move(ref)), files_(std::move(files)) {}
  ImageReferencePtr Reference() const override { return ref_; }

  Result<UploadedBlob> PutBlobWithOptions(const Context&, Reader& stream, const BlobInfo& info,
                                          const PutBlobOptions&) override {
    // The last argument is true only if the blobs vanish with a temporary layout; blobs in a
    // shared directory outlive it and do not get that treatment.
    const UploadedBlob stored = TRY(transports::StoreBlobFile(
        stream, info, files_.Directory(), "oci-put-blob",
        [this](const digest::Digest& digest) { return newBlobPath(digest); }, files_.HasTemporaryBlobs()));
    relyOn(stored.Digest);
    return stored;
  }

  Result<std::optional<ReusedBlob>> TryReusingBlobWithOptions(const Context&, const BlobInfo& info,
                                                              const TryReusingBlobOptions& options) override {
    if (!OriginalCandidateMatchesTryReusingBlobOptions(options)) return std::optional<ReusedBlob>();
    // Looks up the path with BlobPath and not newBlobPath, since a mere search should create no
    // directories.
    const auto found = TRY(transports::FindBlobFile(
        info, [this](const digest::Digest& digest) { return files_.BlobPath(digest); }));
    // A reused blob needs the check in Commit as much as a written one: the image it came from may
    // be deleted in the meantime.
    if (found) relyOn(found->Digest);
    return found;
  }

  Status PutManifest(const Context&, std::string_view manifest, const InstanceDigest& instance) override {
    const digest::Digest digest = instance ? *instance : TRY(manifest::Digest(manifest));
    TRY(AtomicWriteFile(TRY(newBlobPath(digest)), manifest, 0644));
    relyOn(digest);
    // An instance is found through the list that names its digest, so its file is stored but it
    // gets no entry of its own in the index.
    if (instance) return {};
    manifest::Descriptor entry;
    entry.MediaType = manifest::GuessMIMEType(manifest);
    entry.Digest = digest;
    entry.Size = static_cast<int64_t>(manifest.size());
    if (!ref_->Image().empty()) entry.Annotations[kImageNameAnnotation] = ref_->Image();
    entries_.push_back(std::move(entry));
    return {};
  }

  // The index may have got other images since this one was begun, and blobs may have gone with
  // an image that was deleted: until the entry stands, nothing says that this one needs them.
  Status Commit(const Context& ctx, UnparsedImage&) override {
    // Lives until the function returns, so that checking the blobs, reading the index and
    // replacing it happen under one lock.
    const Fd lock = TRY(files_.LockIndex(ctx));
    // Reads blobs_ without mutex_, so all puts must have returned before Commit is called. The
    // first missing blob ends the commit before the index is touched.
    for (const digest::Digest& blob : blobs_)
      TRY(Exists(TRY(files_.BlobPath(blob))), "blob {} was removed while the image was being written", blob);
    manifest::ImageIndex index = TRY(presentOrNewIndex(files_));
    for (const auto& entry : entries_) addManifest(index, entry);
    // Comes before the index, whose replacement is the last step: if this write fails, the image
    // is not listed.
    TRY(AtomicWriteFile(path::Join(files_.Directory(), "oci-layout"), json::Encode(LayoutVersion()), 0644));
    return TRY(files_.PrepareIndex(json::Encode(index)))->Commit();
  }

 private:
  void relyOn(const digest::Digest& blob) {
    std::lock_guard lock(mutex_);
    blobs_.insert(blob);
  }

  // Creates the parent too, because it depends on the digest's algorithm, as in "blobs/sha256",
  // and NewImageDestination makes no more than "blobs".
  Result<std::string> newBlobPath(const digest::Digest& digest) const {
    std::string path = TRY(files_.BlobPath(digest));
    TRY(ensureDirectory(path::Dir(path)));
    return path;
  }

  const std::shared_ptr<const ociReference> ref_;
  const Files files_;
  std::vector<manifest::Descriptor> entries_;  // for the index
  std::mutex mutex_;                           // of `blobs_`, while blobs arrive side by side
  std::set<digest::Digest> blobs_;             // written or reused
};

// ---- Opening ----

Result<std::unique_ptr<ImageSource>> ociReference::NewImageSource(const Context&,
                                                                  const SystemContext& sys) const {
  http::Options options;
  options.tls.cipher_suites = http::RegistryCipherSuites();
  // Without a certificate directory, OCIInsecureSkipTLSVerify has no effect and certificates are
  // verified as usual.
  if (!sys.OCICertPath.empty()) {
    TRY(tlsclientconfig::SetupCertificates(sys.OCICertPath, options.tls));
    options.tls.skip_verify = sys.OCIInsecureSkipTLSVerify;
  }
  Files files = FilesFor(sys);
  manifest::ImageIndex index = TRY(files.ReadIndex());
  // A position and not a pointer, as the index is moved into the source afterwards.
  const size_t position = TRY(ChooseEntry(index, image_));
  return std::make_unique<ociImageSource>(std::static_pointer_cast<const ociReference>(shared_from_this()),
                                          std::move(files), std::move(index), position, std::move(options));
}

Result<std::unique_ptr<ImageDestination>> ociReference::NewImageDestination(const Context&,
                                                                            const SystemContext& sys) const {
  Files files = FilesFor(sys);
  TRY(presentOrNewIndex(files));  // a broken one is reported before anything is copied
  TRY(ensureDirectory(directory_));
  TRY(ensureDirectory(path::Join(directory_, "blobs")));

  ImageDestination::Properties properties;
  properties.SupportedManifestMIMETypes = {manifest::kOciManifestType, manifest::kOciIndexType};
  properties.DesiredLayerCompression =
      sys.OCIAcceptUncompressedLayers ? LayerCompression::kKeep : LayerCompression::kCompress;
  properties.AcceptsForeignLayerURLs = true;
  // Holds for blobs_ because relyOn takes mutex_; entries_ has no lock, so this promise does not
  // extend to PutManifest.
  properties.HasThreadSafePutBlob = true;
  // This text is the error for a caller that passes signatures; passing an empty list succeeds.
  properties.NoSignatures = "Pushing signatures for OCI images is not supported";
  return std::make_unique<ociImageDestination>(
      std::move(properties), std::static_pointer_cast<const ociReference>(shared_from_this()),
      std::move(files));
}

Result<ImageReferencePtr> newReference(const std::string& directory, const std::string& image,
                                       bool temporary) {
  // The resolved path serves policy and LocalPaths, while files are opened by the path as given.
  // Resolving comes first, so its error wins over those of the two checks.
  std::string resolved = TRY(directory::ResolvePathToFullyExplicit(directory));
  TRY(ValidateOCIPath(directory));
  TRY(ValidateImageName(image));
  return std::make_shared<ociReference>(directory, std::move(resolved), image, temporary);
}

}  // namespace

const ImageTransport& Transport() {
  static const ociTransport transport;
  return transport;
}

Result<ImageReferencePtr> NewReference(const std::string& directory, const std::string& image) {
  return newReference(directory, image, false);
}

Result<ImageReferencePtr> NewTemporaryReference(const std::string& directory, const std::string& image) {
  return newReference(directory, image, true);
}

}  // namespace oci::layout
