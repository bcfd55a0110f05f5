#include "image/oci/archive/archive.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/file.h"
#include "base/log.h"
#include "base/poll.h"
#include "base/text.h"
#include "image/directory/explicit_path.h"
#include "image/oci/layout/layout.h"
#include "image/oci/names.h"
#include "image/transports/transports.h"
#include "storage/archive/archive.h"

namespace oci::archive {

namespace {

class ociArchiveTransport : public ImageTransport {
 public:
  std::string Name() const override { return "oci-archive"; }
  Result<ImageReferencePtr> ParseReference(std::string_view text) const override {
    const auto [path, image] = SplitPathAndImage(text);
    return NewReference(path, image);
  }
  Status ValidatePolicyConfigurationScope(std::string_view scope) const override {
    return ValidateScope(scope);
  }
};

class ociArchiveReference : public ImageReference {
 public:
  // `being_replaced`: as a destination knows itself. The archive that is there will be gone when it is done,
  // so nothing may be found in it.
  ociArchiveReference(std::string file, std::string resolved_file, std::string image,
                      bool being_replaced = false)
      : file_(std::move(file)),
        resolved_file_(std::move(resolved_file)),
        image_(std::move(image)),
        being_replaced_(being_replaced) {}

  const ImageTransport& Transport() const override { return archive::Transport(); }
  std::string StringWithinTransport() const override { return file_ + ":" + image_; }
  std::optional<reference::Named> DockerReference() const override { return {}; }
  std::string PolicyConfigurationIdentity() const override { return resolved_file_; }
  std::vector<std::string> PolicyConfigurationNamespaces() const override {
    return PolicyNamespaces(resolved_file_);
  }
  std::vector<std::string> LocalPaths() const override { return {resolved_file_}; }
  Result<std::unique_ptr<ImageSource>> NewImageSource(const Context& ctx,
                                                      const SystemContext& sys) const override;
  Result<std::unique_ptr<ImageDestination>> NewImageDestination(const Context& ctx,
                                                                const SystemContext& sys) const override;
  Status DeleteImage(const Context&, const SystemContext&) const override {
    return Errorf("Deleting images not implemented for oci: images");
  }

  const std::string& ResolvedFile() const { return resolved_file_; }
  const std::string& Image() const { return image_; }

 private:
  const std::string file_;           // as the user typed it
  const std::string resolved_file_;  // the same file, explicitly
  const std::string image_;
  const bool being_replaced_;
};

// ---- The temporary layout ----

struct TemporaryLayout {
  TemporaryDirectory directory;
  ImageReferencePtr reference;
};

Result<TemporaryLayout> createOCIRef(const SystemContext& sys, const std::string& image) {
  TemporaryDirectory directory =
      TRY(MkDirBigFileTemp(sys.BigFilesTemporaryDir, "oci"), "creating temp directory");
  auto reference = TRY(layout::NewTemporaryReference(directory.Path(), image));
  return TemporaryLayout{std::move(directory), std::move(reference)};
}

// What to report after `cause`, when the temporary directory goes with it.
Error afterCleanUp(const TemporaryLayout& layout, Error cause) {
  const std::string& path = layout.directory.Path();
  const Status removed = RemoveAll(path);
  if (removed) return cause;
  return Errorf("deleting temp directory {}: {}", Quote(path), Wrap(removed.error()));
}

Result<TemporaryLayout> createUntarTempDir(const Context& ctx, const SystemContext& sys,
                                           const ociArchiveReference& ref) {
  Result<Fd> file = OpenWithoutWaiting(ref.ResolvedFile());
  if (!file && IsNotExist(file.error())) return Error::Of(ArchiveFileNotFoundError{ref.ResolvedFile()});
  WaitingReader archive(ctx, TRY(std::move(file)), ref.ResolvedFile());
  TemporaryLayout layout = TRY(createOCIRef(sys, ref.Image()), "creating oci reference");
  const std::string& path = layout.directory.Path();
  const Status unpacked = storage::archive::Untar(ctx, archive, path, {.NoLchown = true, .NoDevices = true});
  if (!unpacked) {
    return afterCleanUp(layout, Errorf("untarring file {}: {}", Quote(path), Wrap(unpacked.error())));
  }
  return layout;
}

// A writer that puts a new file in the place of an archive, with the same owner and access, when it is
// closed. None where the archive can only be overwritten: it is no regular file, is mounted by itself, lies
// in somebody else's folder, has too long a name for a temporary one beside it, or an owner or access list
// that we cannot give the new one.
Result<std::unique_ptr<AtomicFileWriter>> newFileFor(const std::string& archive) {
  TRY(Open(archive, O_WRONLY));  // nobody replaces what he may not write to
  auto file = AtomicFileWriter::New(archive, 0666, {.KeepOwner = true, .KeepMode = true});
  if (file) return (*file)->KeepsAll() ? std::move(*file) : nullptr;
  const int number = file.error().Errno();
  if (number == EACCES || number == EPERM || number == EROFS || number == ENAMETOOLONG) return nullptr;
  return file.error();
}

// The emptied archive. Two copies that write to one file at once would leave a mixture of both, so the second
// waits.
Result<Fd> openAlone(const Context& ctx, const std::string& archive) {
  for (bool waits = false;; waits = true) {
    Fd file = TRY(Open(archive, O_WRONLY | O_CREAT, 0666));
    struct stat status;
    if (fstat(file.Get(), &status) != 0) return MakeSystemError(errno, "fstat", archive);
    if (!S_ISREG(status.st_mode)) return file;
    if (LockForWriting(file.Get()) && IsStillAt(archive, file.Get())) {
      if (ftruncate(file.Get(), 0) != 0) return MakeSystemError(errno, "truncate", archive);
      return file;
    }
    if (!waits) LogInfo("Waiting for another copy, which is writing to {}", Quote(archive));
    TRY(ctx.Sleep(std::chrono::milliseconds(20)));
  }
}

// An entry that cannot be packed is an error: an archive without it would be broken. So is a file that was
// cut off, and it goes, or is left empty where it was there before: it may be a private one. But an archive
// that the image was read from, and which may be the only one to have it, stays until the new one is
// complete.
Status tarDirectory(const Context& ctx, const std::string& directory, const std::string& archive,
                    bool is_source) {
  const auto stream = TRY(storage::archive::TarWithOptions(
                              directory, {.ChownOpts = storage::idtools::IDPair{0, 0}, .Strict = true}),
                          "retrieving stream of bytes from {}", Quote(directory));
  const auto content = WhileRunning(ctx, Borrow(*stream));
  if (is_source) {
    if (const auto file = TRY(newFileFor(archive), "creating tar file {}", Quote(archive))) {
      TRY(Copy(*file, *content));
      return file->Close();
    }
  }
  TRY(ctx.Check());  // while an older archive is still there
  const bool is_new = !Lexists(archive);
  Fd fd = TRY(openAlone(ctx, archive), "creating tar file {}", Quote(archive));
  const Fd lock = TRY(Duplicate(fd.Get()));  // until it is clear whether the archive stays
  WaitingWriter file(ctx, std::move(fd), archive);
  const auto copied = Copy(file, *content);
  const Status written = copied ? file.Close() : copied.error();
  const bool goes = is_new && IsStillAt(archive, lock.Get());
  if (!written && (goes ? unlink(archive.c_str()) : ftruncate(lock.Get(), 0)) != 0) {
    LogDebug("What was written to {} stays there", Quote(archive));
  }
  return written;
}

// ---- Reading ----

class ociArchiveImageSource : public ImageSource {
 public:
  ociArchiveImageSource(ImageReferencePtr reference, TemporaryLayout layout,
                        std::unique_ptr<ImageSource> source)
      : reference_(std::move(reference)), layout_(std::move(layout)), unpacked_(std::move(source)) {}
  ImageReferencePtr Reference() const override { return reference_; }

  Status Close() override {
    const Status closed = unpacked_->Close();
    if (const Status removed = RemoveAll(layout_.directory.Path()); !removed) {
      LogDebug("error deleting tmp dir: {}", removed.error());
    }
    return closed;
  }

  Result<ManifestBlob> GetManifest(const Context& ctx, const InstanceDigest& instance) override {
    return unpacked_->GetManifest(ctx, instance);
  }
  Result<BlobStream> GetBlob(const Context& ctx, const BlobInfo& info, BlobInfoCache& cache) override {
    return unpacked_->GetBlob(ctx, info, cache);
  }
  bool SupportsGetBlobAt() const override { return unpacked_->SupportsGetBlobAt(); }
  Result<std::unique_ptr<RangeStreams>> GetBlobAt(const Context& ctx, const BlobInfo& info,
                                                  const std::vector<ImageSourceChunk>& chunks) override {
    return unpacked_->GetBlobAt(ctx, info, chunks);
  }

 private:
  const ImageReferencePtr reference_;
  const TemporaryLayout layout_;
  const std::unique_ptr<ImageSource> unpacked_;
};

Result<std::unique_ptr<ImageSource>> ociArchiveReference::NewImageSource(const Context& ctx,
                                                                         const SystemContext& sys) const {
  if (being_replaced_) return Errorf("the archive {} is being replaced", Quote(resolved_file_));
  TemporaryLayout layout = TRY(createUntarTempDir(ctx, sys, *this), "creating temp directory");
  auto source = layout.reference->NewImageSource(ctx, sys);
  if (!source) {
    Error cause = source.error();
    if (cause.As<layout::ImageNotFoundError>()) cause = Error::Of(ImageNotFoundError{image_});
    return afterCleanUp(layout, std::move(cause));
  }
  return std::make_unique<ociArchiveImageSource>(shared_from_this(), std::move(layout), std::move(*source));
}

// ---- Writing ----

class ociArchiveImageDestination : public ImageDestination {
 public:
  ociArchiveImageDestination(std::shared_ptr<const ociArchiveReference> reference, TemporaryLayout layout,
                             std::unique_ptr<ImageDestination> destination)
      : ImageDestination(oneBlobAtATime(destination->GetProperties())),
        reference_(std::move(reference)),
        layout_(std::move(layout)),
        unpacked_(std::move(destination)) {}
  ImageReferencePtr Reference() const override { return reference_; }

  Status Close() override {
    const Status closed = unpacked_->Close();
    if (const Status removed = RemoveAll(layout_.directory.Path()); !removed) {
      LogDebug("Error deleting temporary directory: {}", removed.error());
    }
    return closed;
  }

  Result<UploadedBlob> PutBlobWithOptions(const Context& ctx, Reader& stream, const BlobInfo& info,
                                          const PutBlobOptions& options) override {
    return unpacked_->PutBlobWithOptions(ctx, stream, info, options);
  }
  bool SupportsPutBlobPartial() const override { return unpacked_->SupportsPutBlobPartial(); }
  Result<UploadedBlob> PutBlobPartial(const Context& ctx, BlobChunkAccessor& accessor, const BlobInfo& info,
                                      const PutBlobPartialOptions& options) override {
    return unpacked_->PutBlobPartial(ctx, accessor, info, options);
  }
  Result<std::optional<ReusedBlob>> TryReusingBlobWithOptions(const Context& ctx, const BlobInfo& info,
                                                              const TryReusingBlobOptions& options) override {
    return unpacked_->TryReusingBlobWithOptions(ctx, info, options);
  }
  Status PutManifest(const Context& ctx, std::string_view manifest, const InstanceDigest& instance) override {
    return unpacked_->PutManifest(ctx, manifest, instance);
  }

  Status Commit(const Context& ctx, UnparsedImage& top_level) override {
    TRY(unpacked_->Commit(ctx, top_level), "storing image {}", Quote(reference_->Image()));
    const std::string& archive = reference_->ResolvedFile();
    const ImageReferencePtr source = top_level.Reference();
    const bool is_source = source && transports::IsStoredIn(*source, archive);
    return tarDirectory(ctx, layout_.directory.Path(), archive, is_source);
  }

 private:
  static Properties oneBlobAtATime(Properties properties) {
    properties.HasThreadSafePutBlob = false;
    return properties;
  }

  const std::shared_ptr<const ociArchiveReference> reference_;
  const TemporaryLayout layout_;
  const std::unique_ptr<ImageDestination> unpacked_;
};

Result<std::unique_ptr<ImageDestination>> ociArchiveReference::NewImageDestination(
    const Context& ctx, const SystemContext& sys) const {
  TemporaryLayout layout = TRY(createOCIRef(sys, image_), "creating oci reference");
  auto destination = layout.reference->NewImageDestination(ctx, sys);
  if (!destination) return afterCleanUp(layout, destination.error());
  return std::make_unique<ociArchiveImageDestination>(
      std::make_shared<ociArchiveReference>(file_, resolved_file_, image_, true), std::move(layout),
      std::move(*destination));
}

}  // namespace

std::string ImageNotFoundError::Message() const {
  return fmt::format("no descriptor found for reference {}", Quote(image));
}

std::string ArchiveFileNotFoundError::Message() const {
  return fmt::format("archive file not found: {}", Quote(path));
}

const ImageTransport& Transport() {
  static const ociArchiveTransport transport;
  return transport;
}

Result<ImageReferencePtr> NewReference(const std::string& file, const std::string& image) {
  std::string resolved = TRY(directory::ResolvePathToFullyExplicit(file));
  TRY(ValidateOCIPath(file));
  TRY(ValidateImageName(image));
  return std::make_shared<ociArchiveReference>(file, std::move(resolved), image);
}

}  // namespace oci::archive
