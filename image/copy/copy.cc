/*
 * Runs one copy from the check of the options to the closing of both ends. Image opens the
 * destination, then the source, and hands both to copyBetween, which sets up the copier with its
 * cache, blob limit and signers. copyTopLevel then copies a single image, one image chosen from a
 * list, or the list, and the commit follows only if that succeeded. The source is closed before
 * the destination, and the result passes through closing each time. The copier methods at the end
 * prepare signers, read and create signatures, and say why a manifest must stay as it is.
 */
#include "image/copy/copy.h"

#include <unistd.h>

#include "base/file.h"
#include "base/log.h"
#include "base/path.h"
#include "base/text.h"
#include "image/blobinfocache/cache.h"
#include "image/copy/copier.h"
#include "image/directory/directory.h"
#include "image/directory/explicit_path.h"
#include "image/docker/docker.h"
#include "image/manifest/list.h"
#include "image/transports/transports.h"

namespace copy {

namespace {

using transports::ImageName;

// The enum has int beneath it, so a caller can cast any number into it. The check needs values
// without gaps and kCopySpecificImages as the last; a value added behind it must move the bound.
Status validateImageListSelection(ImageListSelection selection) {
  const int value = static_cast<int>(selection);
  if (value >= 0 && value <= static_cast<int>(ImageListSelection::kCopySpecificImages)) return {};
  return Errorf("Invalid value for options.ImageListSelection: {}", value);
}

bool supportsMultipleImages(const ImageDestination& destination) {
  const auto& types = destination.SupportedManifestMIMETypes();
  // An empty list of types means that the destination takes all of them, lists included.
  return types.empty() || std::ranges::any_of(types, manifest::MIMETypeIsMultiImage);
}

// The writer as the terminal that it leads to, or null.
FileWriter* terminalOf(Writer* writer) {
  auto* file = dynamic_cast<FileWriter*>(writer);
  return file && isatty(file->Descriptor()) ? file : nullptr;
}

// Closes a source or destination where its call ends. A failure to close stands in front of what went wrong
// before.
template <class End>
Result<std::string> closing(std::string_view side, End& end, Result<std::string> result) {
  // The end is closed whether or not the copy succeeded. If closing fails with x after a copy that
  // failed with y, the source's text is " (src: x): y".
  const Status closed = end.Close();
  if (closed) return result;
  if (!result) return Errorf(" ({}: {}): {}", side, closed.error(), Wrap(result.error()));
  // The copy itself succeeded, so the error carries the manifest and the caller can still get at
  // it.
  return Error::Of(NotClosedError{fmt::format(" ({}: {})", side, closed.error()), *result});
}

bool isInside(const std::string& path, const std::string& directory) {
  // Climbs from the path to its parents: /a/b/c is inside /a after trying /a/b/c, /a/b and /a. The
  // path must be absolute, because the climb ends at "/", which is itself compared first.
  return IsSameFile(path, directory) || (path != "/" && isInside(path::Dir(path), directory));
}

// Whether the source lies in the directory that the new image takes for itself.
bool wouldEraseSource(const ImageReference& destination, const ImageReference& source) {
  // Transports are compared by address, so this relies on directory::Transport returning the same
  // object each time.
  if (&destination.Transport() != &directory::Transport()) return false;
  return std::ranges::any_of(source.LocalPaths(), [&](const std::string& local) {
    // A local path that cannot be resolved counts as lying outside.
    const auto path = directory::ResolvePathToFullyExplicit(local);
    return path && isInside(*path, destination.PolicyConfigurationIdentity());
  });
}

// A unit of a semaphore, for a scope.
class heldUnit {
 public:
  ~heldUnit() {
    if (semaphore_) semaphore_->Release();
  }
  Status Acquire(const Context& ctx, Semaphore& semaphore) {
    TRY(semaphore.Acquire(ctx));
    // Set only once the unit is held, so that a failed Acquire leaves the destructor nothing to
    // release. One object remembers one unit and must not acquire a second.
    semaphore_ = &semaphore;
    return {};
  }

 private:
  Semaphore* semaphore_ = nullptr;
};

// Ties opening and closing the cache to a scope; the reference from Get is good only within it.
class openCache {
 public:
  explicit openCache(const SystemContext& sys) : cache_(blobinfocache::DefaultCache(sys)) { cache_->Open(); }
  ~openCache() { cache_->Close(); }
  BlobInfoCache& Get() { return *cache_; }

 private:
  std::unique_ptr<BlobInfoCache> cache_;
};

// One image of a list, as a single image.
Result<std::string> copySystemImage(const Context& ctx, copier& c, bool require_compression_format_match) {
  const std::string name = ImageName(*c.rawSource->Reference());
  const ManifestBlob blob = TRY(c.unparsedToplevel->Manifest(ctx), "reading manifest for {}", name);
  const auto list = TRY(manifest::ListFromBlob(blob.Manifest, blob.MIMEType),
                        "parsing primary manifest as list for {}", name);
  const digest::Digest instance =
      TRY(list->ChooseInstanceByCompression(c.options.SourceCtx, c.options.PreferGzipInstances),
          "choosing an image from manifest list {}", name);
  LogDebug("Source is a manifest list; copying (only) instance {} for current system", instance);
  auto unparsed = std::make_shared<view::UnparsedInstance>(*c.rawSource, instance);
  // The empty target instance makes this a single image of its own, so the manifest returned is
  // that of the image and not of the list.
  return TRY(c.copySingleImage(ctx, std::move(unparsed), {}, require_compression_format_match),
             "copying system image from manifest list")
      .manifest;
}

Result<std::string> copyTopLevel(const Context& ctx, copier& c) {
  const Options& options = c.options;
  const bool list = TRY(isMultiImage(ctx, *c.unparsedToplevel), "determining manifest MIME type for {}",
                        ImageName(*c.rawSource->Reference()));
  if (!list || options.ImageListSelection == ImageListSelection::kSystemImageOnly) {
    if (!options.EnsureCompressionVariantsExist.empty()) {
      return Errorf(
          "EnsureCompressionVariantsExist is not implemented when not creating a multi-architecture image");
    }
    const bool require_match = TRY(shouldRequireCompressionFormatMatch(options));
    if (list) return copySystemImage(ctx, c, require_match);
    return TRY(c.copySingleImage(ctx, c.unparsedToplevel, {}, require_match)).manifest;
  }
  if (!supportsMultipleImages(*c.dest)) {
    return Errorf(
        "copying multiple images: destination transport {} does not support copying multiple images as a "
        "group",
        Quote(c.dest->Reference()->Transport().Name()));
  }
  LogDebug("Source is a manifest list; copying {} instances",
           options.ImageListSelection == ImageListSelection::kAllImages ? "all" : "some");
  return c.copyMultipleImages(ctx);
}

// With both ends open.
Result<std::string> copyBetween(const Context& ctx, signature::PolicyContext& policy, ImageDestination& dest,
                                ImageSource& source, const Options& options) {
  copier c(policy, options);
  c.dest = &dest;
  c.rawSource = &source;
  c.progressOutput = terminalOf(options.ReportWriter);
  c.unparsedToplevel = std::make_shared<view::UnparsedInstance>(source);
  openCache cache(options.DestinationCtx);
  c.blobInfoCache = &cache.Get();

  heldUnit shared_unit;
  std::optional<Semaphore> own_limit;
  // When either end cannot work on several blobs at once, this call gets a limit of 1. It also
  // holds one unit of the shared semaphore throughout, so it still counts against the limit of the
  // other calls.
  if (!dest.HasThreadSafePutBlob() || !source.HasThreadSafeGetBlob()) {
    if (options.ConcurrentBlobCopiesSemaphore) {
      TRY(shared_unit.Acquire(ctx, *options.ConcurrentBlobCopiesSemaphore),
          "acquiring semaphore for concurrent blob copies");
    }
    own_limit.emplace(1);
  } else if (!options.ConcurrentBlobCopiesSemaphore) {
    // Without a shared semaphore, 0 becomes the default of 6 and 3 stays 3. With one,
    // MaxParallelDownloads is not looked at.
    own_limit.emplace(options.MaxParallelDownloads ? options.MaxParallelDownloads
                                                   : defaultMaxParallelDownloads);
  }
  c.concurrentBlobCopiesSemaphore = own_limit ? &*own_limit : options.ConcurrentBlobCopiesSemaphore;

  // Signers come before the copying, so a key that cannot be loaded ends the call before any blob
  // is moved.
  TRY(c.setupSigners());
  std::string manifest = TRY(copyTopLevel(ctx, c));
  TRY(dest.Commit(ctx, *c.unparsedToplevel), "committing the finished image");
  return manifest;
}

}  // namespace

Result<std::string> Image(const Context& ctx, signature::PolicyContext& policy,
                          const ImageReference& destination, const ImageReference& source,
                          const Options& options) {
  TRY(validateImageListSelection(options.ImageListSelection));
  // It matters whether the list is present, not whether it has entries: an empty one asks for
  // every layer.
  if (options.OciEncryptLayers && !options.OciEncryptConfig) {
    return Errorf("layers are to be encrypted, but no keys were given to encrypt them with");
  }
  // Has to come before the destination is opened, since that end takes the directory for itself.
  if (wouldEraseSource(destination, source)) {
    return Errorf("{} cannot be copied onto itself: {} takes the whole directory", ImageName(source),
                  ImageName(destination));
  }
  const auto dest = TRY(destination.NewImageDestination(ctx, options.DestinationCtx),
                        "initializing destination {}", ImageName(destination));
  SystemContext source_ctx = options.SourceCtx;
  if (&destination.Transport() == &docker::Transport())
    source_ctx.DockerCopiedTo = destination.DockerReference();
  // The source is opened inside the lambda so that a failure there still reaches the closing of
  // the destination below.
  const auto copy_from_source = [&]() -> Result<std::string> {
    const auto src = TRY(source.NewImageSource(ctx, source_ctx), "initializing source {}", ImageName(source));
    return closing("src", *src, copyBetween(ctx, policy, *dest, *src, options));
  };
  return closing("dest", *dest, copy_from_source());
}

Result<bool> shouldRequireCompressionFormatMatch(const Options& options) {
  if (options.ForceCompressionFormat && !options.DestinationCtx.CompressionFormat) {
    return Errorf("cannot use ForceCompressionFormat with undefined default compression format");
  }
  return options.ForceCompressionFormat;
}

// ---- Signatures ----

Status copier::setupSigners() {
  // Pointers in signers are either borrowed from the caller or owned by signersToClose. Their
  // order here is the order in which signatures are made.
  signers = options.Signers;
  if (!options.SignBy.empty()) {
    signersToClose.push_back(TRY(signature::NewSimpleSigner(options.SignBy, options.SignPassphrase)));
    signers.push_back(signersToClose.back().get());
  }
  if (!options.SignBySigstorePrivateKeyFile.empty()) {
    signersToClose.push_back(TRY(signature::NewSigstoreSigner(options.SignBySigstorePrivateKeyFile,
                                                              options.SignSigstorePrivateKeyPassphrase)));
    signers.push_back(signersToClose.back().get());
  }
  return {};
}

Result<std::vector<Signature>> copier::sourceSignatures(const Context& ctx, UnparsedImage& unparsed,
                                                        std::string_view getting_message,
                                                        std::string_view checking_message) {
  if (options.RemoveSignatures) return std::vector<Signature>();
  Printf("{}\n", getting_message);
  auto signatures = TRY(unparsed.UntrustedSignatures(ctx), "reading signatures");
  if (!signatures.empty()) {
    Printf("{}\n", checking_message);
    // Asked only when there are signatures, so an unsigned image can go to a destination that
    // cannot store any.
    TRY(dest->SupportsSignatures(ctx), "Can not copy signatures to {}", ImageName(*dest->Reference()));
  }
  return signatures;
}

Result<std::vector<Signature>> copier::createSignatures(const Context& ctx, std::string_view manifest,
                                                        const std::optional<reference::Named>& identity) {
  std::vector<Signature> signatures;
  // Leaves before a name is looked for, so an unsigned copy also works where the destination has
  // no Docker reference.
  if (signers.empty()) return signatures;
  std::optional<reference::Named> name = identity;
  if (!name) {
    name = dest->Reference()->DockerReference();
    if (!name) {
      return Errorf("Cannot determine canonical Docker reference for destination {}",
                    ImageName(*dest->Reference()));
    }
  } else if (reference::IsNameOnly(*name)) {
    return Errorf("Sign identity must be a fully specified reference {}", name->String());
  }
  const bool several = signers.size() > 1;
  for (size_t i = 0; i < signers.size(); ++i) {
    // One signer gives "Creating signature:", two give "Creating signature 1:" and "Creating
    // signature 2:".
    const std::string number = several ? fmt::format(" {}", i + 1) : "";
    Printf("Creating signature{}: {}\n", number, signers[i]->ProgressMessage());
    signatures.push_back(
        TRY(signers[i]->SignImageManifest(ctx, manifest, *name), "creating signature{}", number));
  }
  return signatures;
}

std::string copier::cannotModifyManifestReason(const std::vector<Signature>& signatures) const {
  if (options.PreserveDigests) return "Instructed to preserve digests";
  const auto name = dest->Reference()->DockerReference();
  // A changed manifest would have another digest than the one in the destination's name.
  if (name && name->Digest()) return "Destination specifies a digest";
  return signatures.empty() ? "" : "Would invalidate signatures";
}

}  // namespace copy
