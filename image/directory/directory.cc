/*
 * Keeps one container image as plain files in a single directory and reads it back. A path is
 * resolved once into a reference, which then builds the file names for both reading and writing,
 * so the two sides agree on the layout. Opening a destination checks what the directory holds and
 * writes the version mark. The first blob lookup or write through that destination then clears out
 * an older image, under a lock, before it does its own work. Reading needs no preparation: each
 * call opens the files it wants.
 */
#include "image/directory/directory.h"

#include <mutex>

#include "base/budget.h"
#include "base/file.h"
#include "base/limits.h"
#include "base/log.h"
#include "base/path.h"
#include "base/text.h"
#include "image/directory/explicit_path.h"
#include "image/manifest/manifest.h"
#include "image/transports/blobs.h"

namespace directory {

namespace {

constexpr char kVersionFile[] = "version";
// The newline belongs to the mark. holdsImage compares the whole file with these 33 bytes, so a
// changed text makes directories with the former mark count as foreign.
constexpr std::string_view kVersion = "Directory Transport Version: 1.1\n";

class dirTransport : public ImageTransport {
 public:
  std::string Name() const override { return "dir"; }
  Result<ImageReferencePtr> ParseReference(std::string_view text) const override {
    return NewReference(std::string(text));
  }
  Status ValidatePolicyConfigurationScope(std::string_view scope) const override {
    return ValidateScope(scope);
  }
};

class dirReference : public ImageReference {
 public:
  // NewReference leaves being_replaced false. NewImageDestination sets it on the separate
  // reference that it gives to a destination with an older image to remove.
  dirReference(std::string path, std::string resolved_path, bool being_replaced = false)
      : path_(std::move(path)), resolved_path_(std::move(resolved_path)), being_replaced_(being_replaced) {}

  const ImageTransport& Transport() const override { return directory::Transport(); }
  std::string StringWithinTransport() const override { return path_; }
  std::optional<reference::Named> DockerReference() const override { return {}; }
  // Policy goes by the resolved path, so that different spellings of one directory share an
  // identity; for /a/b/c the namespaces below are /a/b and /a.
  std::string PolicyConfigurationIdentity() const override { return resolved_path_; }
  std::vector<std::string> PolicyConfigurationNamespaces() const override {
    return ParentDirectories(resolved_path_);
  }
  std::vector<std::string> LocalPaths() const override { return {resolved_path_}; }
  Result<std::unique_ptr<ImageSource>> NewImageSource(const Context&, const SystemContext&) const override;
  Result<std::unique_ptr<ImageDestination>> NewImageDestination(const Context&,
                                                                const SystemContext& sys) const override;
  Status DeleteImage(const Context&, const SystemContext&) const override {
    return Errorf("Deleting images not implemented for dir: images");
  }

  const std::string& ResolvedPath() const { return resolved_path_; }

  std::string VersionPath() const { return path::Join(path_, kVersionFile); }
  // Without an instance this is the image's own manifest. With one, the encoded digest goes in
  // front, so sha256:aa… gives aa….manifest.json, and several manifests fit side by side.
  Result<std::string> ManifestPath(const InstanceDigest& instance) const {
    if (!instance) return path::Join(path_, "manifest.json");
    return TRY(LayerPath(*instance)) + ".manifest.json";
  }
  Result<std::string> LayerPath(const digest::Digest& digest) const {
    // The digest becomes a file name, so it has to be well formed first. Otherwise
    // sha256:../version would lead to a file outside the directory.
    TRY(digest.Validate());
    return path::Join(path_, digest.Encoded());
  }
  // The index counts from 0 and the files from 1: index 0 is signature-1, or aa….signature-1 for
  // the instance sha256:aa….
  Result<std::string> SignaturePath(size_t index, const InstanceDigest& instance) const {
    const std::string name = fmt::format("signature-{}", index + 1);
    if (!instance) return path::Join(path_, name);
    return TRY(LayerPath(*instance)) + "." + name;
  }

 private:
  const std::string path_;           // as the user typed it; every file is found below it
  const std::string resolved_path_;  // the same directory, explicitly
  // It is the reference of a destination that still has to remove an older image. Whoever asks there what the
  // destination holds must not be shown that image: what is then left out of a copy would be gone.
  const bool being_replaced_;
};

class dirImageSource : public ImageSource {
 public:
  explicit dirImageSource(std::shared_ptr<const dirReference> ref) : ref_(std::move(ref)) {}
  ImageReferencePtr Reference() const override { return ref_; }

  Result<ManifestBlob> GetManifest(const Context&, const InstanceDigest& instance) override {
    std::string manifest = TRY(ReadFile(TRY(ref_->ManifestPath(instance)), limits::kManifest));
    // The type is not stored anywhere in the directory, so it has to be worked out from the
    // manifest's content.
    std::string type = manifest::GuessMIMEType(manifest);
    return ManifestBlob{std::move(manifest), std::move(type)};
  }

  Result<BlobStream> GetBlob(const Context&, const BlobInfo& info, BlobInfoCache&) override {
    auto file = TRY(OpenFile(TRY(ref_->LayerPath(info.Digest))));
    // The size comes from the opened file; of the caller's info only the digest is used, to find
    // the file.
    const int64_t size = TRY(file->Size());
    return BlobStream{std::move(file), size};
  }

  Result<std::vector<Signature>> GetSignaturesWithFormat(const Context& ctx,
                                                         const InstanceDigest& instance) override {
    // No digest tells what a signature has to be, and copies publish it: in a stranger's directory it could
    // be a link to any of the user's files. Only an absent file ends the list, not a link that leads nowhere.
    const Fd directory = TRY(Open(ref_->ResolvedPath(), O_PATH | O_DIRECTORY));
    std::vector<Signature> signatures;
    // One budget covers the whole list. The limit on each read below bounds a single file, but not
    // the sum of many.
    Budget budget(limits::kSignatures);
    for (;;) {
      // The number of signatures read so far is the index of the next one, so the first gap ends
      // the list: with signature-1 and signature-3 present, only the first is returned.
      const std::string path = TRY(ref_->SignaturePath(signatures.size(), instance));
      const Status present = Lexists(path);
      if (!present && IsNotExist(present.error())) return signatures;
      // Only the last path component is passed, to be looked up from the directory handle opened
      // above. A link to a neighbour in the directory still works.
      FileReader file(TRY(OpenRegularInRoot(directory.Get(), path::Base(path)),
                          "opening signature {} without leaving its directory", Quote(path)),
                      path);
      const std::string blob = TRY(ReadAtMost(file, limits::kManifest));
      signatures.push_back(TRY(signature::FromBlob(blob), "parsing signature {}", Quote(path)));
      TRY(budget.Take(signature::MemorySize(signatures.back())), "reading signature {}", Quote(path));
      TRY(ctx.Check());
    }
  }

 private:
  const std::shared_ptr<const dirReference> ref_;
};

// Each method that writes image files or looks for a blob calls eraseOldImage first, and a new one
// must do the same. If it wrote without that call, a later call would delete its file along with
// the old image.
class dirImageDestination : public ImageDestination {
 public:
  // `replaces`: the directory holds an older image, which goes when the new one really arrives.
  dirImageDestination(Properties properties, std::shared_ptr<const dirReference> ref, bool replaces)
      : ImageDestination(std::move(properties)), ref_(std::move(ref)), replaces_(replaces) {}
  ImageReferencePtr Reference() const override { return ref_; }

  Result<UploadedBlob> PutBlobWithOptions(const Context&, Reader& stream, const BlobInfo& info,
                                          const PutBlobOptions&) override {
    TRY(eraseOldImage());
    return transports::StoreBlobFile(
        stream, info, ref_->StringWithinTransport(), "dir-put-blob",
        [this](const digest::Digest& digest) { return ref_->LayerPath(digest); });
  }

  Result<std::optional<ReusedBlob>> TryReusingBlobWithOptions(const Context&, const BlobInfo& info,
                                                              const TryReusingBlobOptions& options) override {
    // This comes before the options are checked, so even a lookup that ends with the empty answer
    // below has removed the old image.
    TRY(eraseOldImage());
    if (!OriginalCandidateMatchesTryReusingBlobOptions(options)) return std::optional<ReusedBlob>();
    return transports::FindBlobFile(info,
                                    [this](const digest::Digest& digest) { return ref_->LayerPath(digest); });
  }

  Status PutManifest(const Context&, std::string_view manifest, const InstanceDigest& instance) override {
    TRY(eraseOldImage());
    return AtomicWriteFile(TRY(ref_->ManifestPath(instance)), manifest, 0644);
  }

  Status PutSignaturesWithFormat(const Context& ctx, const std::vector<Signature>& signatures,
                                 const InstanceDigest& instance) override {
    // An empty list writes no file but still removes the old image.
    TRY(eraseOldImage());
    for (size_t i = 0; i < signatures.size(); ++i) {
      TRY(ctx.Check());
      TRY(AtomicWriteFile(TRY(ref_->SignaturePath(i, instance)), signature::Blob(signatures[i]), 0644));
    }
    return {};
  }

  Status Commit(const Context&, UnparsedImage&) override { return {}; }  // every file is final when written

 private:
  // The old image stays until the first question for a blob or the first write: a copy may still fail before
  // that, because its source does not exist or is not allowed. A question must not find the old blobs.
  Status eraseOldImage() {
    // The lock is held for the whole removal, not just for the flag. Blobs may arrive in parallel,
    // and a second caller that went ahead early could have its new file deleted by the loop below.
    std::lock_guard lock(mutex_);
    if (!replaces_) return {};
    const std::string& directory = ref_->ResolvedPath();
    for (const DirectoryEntry& entry :
         TRY(ReadDirectory(directory), "erasing contents in {}", Quote(directory))) {
      // The mark stays, so that a directory that is half erased is still known as ours.
      if (entry.name == kVersionFile) continue;
      TRY(RemoveAll(path::Join(directory, entry.name)), "erasing contents in {}", Quote(directory));
    }
    LogDebug("overwriting existing container image directory {}", Quote(directory));
    // Cleared only once the loop has finished. A failed removal returns earlier with the flag
    // still set, so the next call tries again instead of mixing old and new files.
    replaces_ = false;
    return {};
  }

  const std::shared_ptr<const dirReference> ref_;
  std::mutex mutex_;
  // Guarded by mutex_. It starts true only for a directory that had entries and a valid mark, and
  // it never goes back to true.
  bool replaces_;
};

// Whether a directory with files in it is an image that we wrote; only that may be overwritten.
Result<bool> holdsImage(const dirReference& ref) {
  const std::string path = ref.VersionPath();
  // A missing mark is an answer, while any other failure is an error, so that an unreadable mark
  // is not reported as a foreign directory.
  if (const Status present = Exists(path); !present) {
    if (IsNotExist(present.error())) return false;
    return Errorf("checking if path exists {}: {}", Quote(path), Wrap(present.error()));
  }
  const auto file = TRY(OpenFile(path));
  // One byte more than the mark, so that a longer file shows. The mark followed by "x" reads as 34
  // bytes and does not match; a buffer of 33 would cut the "x" off and accept it.
  char content[kVersion.size() + 1];
  return std::string_view(content, TRY(ReadUpTo(*file, content))) == kVersion;
}

Result<std::unique_ptr<ImageSource>> dirReference::NewImageSource(const Context&,
                                                                  const SystemContext&) const {
  if (being_replaced_) return Errorf("the image in {} is being replaced", Quote(resolved_path_));
  // shared_from_this needs the reference to be owned by a shared_ptr already, which holds because
  // both places that create one use make_shared.
  return std::make_unique<dirImageSource>(std::static_pointer_cast<const dirReference>(shared_from_this()));
}

Result<std::unique_ptr<ImageDestination>> dirReference::NewImageDestination(const Context&,
                                                                            const SystemContext& sys) const {
  if (sys.DirForceCompress && sys.DirForceDecompress) {
    return Errorf("Cannot compress and decompress at the same time");
  }
  const std::string quoted = Quote(resolved_path_);
  bool replaces = false;
  // An empty or missing directory is taken as it is, and one with entries only if it carries the
  // mark. A plain file at this path exists too, but then fails in ReadDirectory.
  if (const Status present = Exists(resolved_path_); present) {
    if (!TRY(ReadDirectory(resolved_path_)).empty()) {
      if (!TRY(holdsImage(*this))) {
        return Errorf("not a vantor image directory, don't want to overwrite important data");
      }
      replaces = true;
    }
  } else if (IsNotExist(present.error())) {
    TRY(MkdirAll(resolved_path_, 0755), "unable to create directory {}", quoted);
  } else {
    return Errorf("checking for path {}: {}", quoted, Wrap(present.error()));
  }
  // The mark goes in before any image file. If a copy breaks off halfway, the next attempt still
  // recognises the directory and may overwrite it.
  TRY(AtomicWriteFile(VersionPath(), kVersion, 0644), "creating version file {}", Quote(VersionPath()));

  ImageDestination::Properties properties;
  // Both flags together were refused above, so the order of these tests does not matter; with
  // neither, layers stay as they are.
  properties.DesiredLayerCompression = sys.DirForceCompress     ? LayerCompression::kCompress
                                       : sys.DirForceDecompress ? LayerCompression::kDecompress
                                                                : LayerCompression::kKeep;
  properties.HasThreadSafePutBlob = true;
  // The destination gets a new reference because this one is const and may go on serving readers.
  // For a fresh directory replaces is false, and the new reference can open a source at once.
  return std::make_unique<dirImageDestination>(
      std::move(properties), std::make_shared<dirReference>(path_, resolved_path_, replaces), replaces);
}

}  // namespace

const ImageTransport& Transport() {
  static const dirTransport transport;
  return transport;
}

Result<ImageReferencePtr> NewReference(const std::string& path) {
  // The path is resolved here, once. The directory itself may be missing, but its parent must
  // exist or no reference is made.
  std::string resolved = TRY(ResolvePathToFullyExplicit(path));
  return std::make_shared<dirReference>(path, std::move(resolved));
}

}  // namespace directory
