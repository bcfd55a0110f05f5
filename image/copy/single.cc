// One single-platform image, in the order in which it becomes safe to go on: the policy first, then
// everything that can be decided without moving data, then the layers, the configuration and the manifest,
// last the signatures.
#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "image/copy/copier.h"
#include "image/manifest/config.h"
#include "image/manifest/platform.h"
#include "image/transports/transports.h"

namespace copy {

namespace {

using transports::ImageName;

// A digest in the destination's name may be that of the image or of the list that it was chosen from.
Status checkDestinationDigest(const Context& ctx, copier& c, const ManifestBlob& image) {
  const auto name = c.dest->Reference()->DockerReference();
  // A name without a digest, or no name at all, promises nothing that the manifest could break.
  if (!name || !name->Digest()) return {};
  const auto matches = [&](const std::string& manifest) -> Result<bool> {
    return TRY(manifest::MatchesDigest(manifest, *name->Digest()),
               "computing digest of source image's manifest");
  };
  if (TRY(matches(image.Manifest))) return {};
  // The image may have been chosen from a list. If the list has digest L and its amd64 image
  // digest A, a destination ending in @L fails the first comparison and passes this one, while @A
  // passes the first.
  const ManifestBlob top_level = TRY(c.unparsedToplevel->Manifest(ctx), "reading manifest from source image");
  if (TRY(matches(top_level.Manifest))) return {};
  return Errorf("Digest of source image's manifest would not match destination reference");
}

// Warns those who copy an image to where it can't run.
Status checkImageDestinationForCurrentRuntime(const Context& ctx, const SystemContext& sys, ::Image& src,
                                              const ImageDestination& dest) {
  // A mismatch is only logged and the copy goes on. What does stop it is a configuration that
  // can't be parsed, but that is tried only for destinations that ask for the check.
  if (!dest.MustMatchRuntimeOS()) return {};
  const manifest::ImageConfig config = TRY(src.OCIConfig(ctx), "parsing image configuration");
  orderedSet wanted;
  for (const manifest::Platform& platform : manifest::WantedPlatforms(sys)) {
    // All three must agree, the variant too. The first match ends the search, so the list of
    // wanted platforms is complete only when it is needed for the message.
    if (platform.Architecture == config.Architecture && platform.OS == config.OS &&
        platform.Variant == config.Variant) {
      return {};
    }
    wanted.append(fmt::format("{}+{}+{}", platform.OS, platform.Architecture, Quote(platform.Variant)));
  }
  LogInfo("Image operating system mismatch: image uses OS {}+architecture {}+{}, expecting one of {}",
          Quote(config.OS), Quote(config.Architecture), Quote(config.Variant),
          Quote(Join(wanted.List(), ", ")));
  return {};
}

// True for errors that lie in the format itself: the destination refuses the type, or the type
// can't express the compression of a layer. Other failures would not go away with another format.
bool otherFormatMayHelp(const Error& error) {
  return error.As<ManifestTypeRejectedError>() ||
         error.As<manifest::ManifestLayerCompressionIncompatibilityError>();
}

// Settles the format and level for compressing layers. An override from the caller replaces both
// values together, so the level set for the destination is not combined with a format from
// elsewhere. Needs requireCompressionFormatMatch to be set already.
Status chooseCompression(imageCopier& ic, const std::optional<compressionOverride>& wanted) {
  const Options& options = ic.c.options;
  ic.compressionFormat = wanted ? wanted->algorithm : options.DestinationCtx.CompressionFormat;
  ic.compressionLevel = wanted ? wanted->level : options.DestinationCtx.CompressionLevel;
  if (!options.OciEncryptLayers || ic.compressionFormat != &compression::ZstdChunked) return {};
  // If the format was demanded, quietly using another would break that demand, so this is an
  // error. If it was only a setting, plain zstd takes its place with a warning.
  if (ic.requireCompressionFormatMatch) {
    return Errorf(
        "explicitly requested to combine zstd:chunked with encryption, which is not beneficial; use plain "
        "zstd instead");
  }
  LogWarning(
      "Compression using zstd:chunked is not beneficial for encrypted layers, using plain zstd instead");
  ic.compressionFormat = &compression::Zstd;
  return {};
}

// Tells whether the destination gets any encrypted layer. An encrypted source counts unless there
// is a configuration to decrypt it, and encryption on the way counts by the mere presence of the
// option, even with an empty list of layers.
bool arrivesEncrypted(const imageCopier& ic) {
  return (isEncrypted(*ic.src) && !ic.c.options.OciDecryptConfig) ||
         ic.c.options.OciEncryptLayers.has_value();
}

// Decides which manifest type to write first and which to fall back on. It reads the compression
// format and the reason against changes, so both must be settled before.
Status planConversion(imageCopier& ic) {
  ic.conversionPlan = TRY(
      determineManifestConversion({.srcMIMEType = ic.srcManifest.MIMEType,
                                   .destSupportedManifestMIMETypes = ic.c.dest->SupportedManifestMIMETypes(),
                                   .forceManifestMIMEType = ic.c.options.ForceManifestMIMEType,
                                   .requestedCompressionFormat = ic.compressionFormat,
                                   .requiresOCIEncryption = arrivesEncrypted(ic),
                                   .cannotModifyManifestReason = ic.cannotModifyManifestReason}));
  const manifestConversionPlan& plan = ic.conversionPlan;
  // Without a conversion the type stays empty, which is how noPendingManifestUpdates knows that
  // the manifest can go out as it is.
  if (plan.preferredMIMETypeNeedsConversion) ic.manifestUpdates.ManifestMIMEType = plan.preferredMIMEType;
  // Has to be known before the layers are copied. copyUpdatedConfigAndManifest runs after them and
  // can only refuse a conversion that turns out to need DiffIDs nobody prepared.
  ic.diffIDsAreNeeded = ic.src->UpdatedImageNeedsLayerDiffIDs(ic.manifestUpdates);
  return {};
}

// The image at the destination, when it is there already and the copy would add nothing to it.
Result<std::optional<copySingleImageResult>> alreadyThere(const Context& ctx, imageCopier& ic,
                                                          const InstanceDigest& target_instance, bool sign) {
  const bool encrypted = arrivesEncrypted(ic), no_updates = ic.noPendingManifestUpdates();
  LogDebug(
      "Checking if we can skip copying: has signatures={}, OCI encryption={}, no manifest updates={}, "
      "compression match required for reusing blobs={}",
      sign, encrypted, no_updates, ic.requireCompressionFormatMatch);
  // Each of these asks for more than the manifest that may be there: signatures to store, layers
  // to encrypt, a changed manifest, or a certain compression. Equal digests would then prove
  // nothing, so the destination isn't even asked.
  if (sign || encrypted || !no_updates || ic.requireCompressionFormatMatch) {
    return std::optional<copySingleImageResult>();
  }
  auto present = ic.compareImageDestinationManifestEqual(ctx, target_instance);
  // The error is logged and also returned, so it ends the copy. A destination that simply can't be
  // read doesn't come this way, because manifestAtDestination turns that into "not there".
  if (!present) LogWarning("Failed to compare destination image manifest: {}", present.error());
  return present;
}

// Writes the configuration and the manifest in the first format that the destination takes.
Result<copySingleImageResult> writeManifest(const Context& ctx, imageCopier& ic,
                                            const InstanceDigest& target_instance) {
  // The type only labels the result. What is really written follows from ic.manifestUpdates, so
  // that must be set to the same type before each attempt.
  const auto attempt = [&](const std::string& type) -> Result<copySingleImageResult> {
    auto written = TRY(ic.copyUpdatedConfigAndManifest(ctx, target_instance));
    return copySingleImageResult{
        .manifest = std::move(written.manifest), .manifestMIMEType = type, .manifestDigest = written.digest};
  };
  const manifestConversionPlan& plan = ic.conversionPlan;
  auto result = attempt(plan.preferredMIMEType);
  if (result) return result;
  LogDebug("Writing manifest using preferred type {} failed: {}", plan.preferredMIMEType, result.error());
  // With an error that another format can't cure, or with no other format to try, the first error
  // is returned unchanged.
  if (!otherFormatMayHelp(result.error()) || plan.otherMIMETypeCandidates.empty()) return result;

  std::vector<std::string> failures = {fmt::format("{}({})", plan.preferredMIMEType, result.error())};
  for (const std::string& type : plan.otherMIMETypeCandidates) {
    LogDebug("Trying to use manifest type {}…", type);
    // Replaces the type of the previous attempt; the other updates, such as those of the layers,
    // stay. The configuration is copied anew each time, since it can differ between formats.
    ic.manifestUpdates.ManifestMIMEType = type;
    result = attempt(type);
    if (result) return result;
    LogDebug("Upload of manifest type {} failed: {}", type, result.error());
    // In this loop any failure leads on to the next type. The final message lists them all in the
    // order tried, each as type(error).
    failures.push_back(fmt::format("{}({})", type, result.error()));
  }
  return Errorf("Uploading manifest failed, attempted the following formats: {}{}", Join(failures, ", "),
                Hide(result.error()));
}

}  // namespace

// Copies one image and returns the manifest as written, its type and digest, and the compression
// algorithms met. The many fields of ic are filled step by step and later steps read what earlier
// ones set, so the order of the calls matters.
Result<copySingleImageResult> copier::copySingleImage(const Context& ctx,
                                                      std::shared_ptr<view::UnparsedInstance> unparsed,
                                                      InstanceDigest target_instance,
                                                      bool require_compression_format_match,
                                                      const std::optional<compressionOverride>& compression) {
  // Lists have to be taken apart by the caller; here only one of their images, or an image that
  // stands alone, is accepted.
  if (TRY(isMultiImage(ctx, *unparsed), "determining manifest MIME type for {}",
          ImageName(*unparsed->Reference()))) {
    return Errorf("Unexpectedly received a manifest list instead of a manifest for a single image");
  }
  // Nothing of the image is parsed, and no blob or signature read, before the policy has allowed it.
  TRY(policyContext.IsRunningImageAllowed(ctx, *unparsed), "Source image rejected");

  imageCopier ic{.c = *this};
  ic.src = TRY(view::FromUnparsedImage(ctx, options.SourceCtx, unparsed), "initializing image from source {}",
               ImageName(*rawSource->Reference()));
  ic.srcManifest = TRY(unparsed->Manifest(ctx));
  TRY(checkDestinationDigest(ctx, *this, ic.srcManifest));
  TRY(checkImageDestinationForCurrentRuntime(ctx, options.DestinationCtx, *ic.src, *dest));
  std::vector<Signature> signatures =
      TRY(sourceSignatures(ctx, *unparsed, "Getting image source signatures",
                           "Checking if image destination supports signatures"));

  ic.manifestUpdates.InformationOnly.Destination = dest;
  // Must be known before the steps below: the replacing of blobs, the embedded name and the choice
  // of the type all depend on whether the manifest may change.
  ic.cannotModifyManifestReason = cannotModifyManifestReason(signatures);
  // Set before chooseCompression, which decides by it between an error and a warning.
  ic.requireCompressionFormatMatch = require_compression_format_match;
  TRY(chooseCompression(ic, compression));
  // What is signed names the blobs as they are here.
  ic.canSubstituteBlobs = ic.cannotModifyManifestReason.empty() && signers.empty();
  // Comes before the plan and the check for an existing image, since a new embedded name is a
  // pending update and both look at those.
  TRY(ic.updateEmbeddedDockerReference());
  TRY(planConversion(ic));

  if (options.OptimizeDestinationImageAlreadyExists) {
    if (auto present = TRY(alreadyThere(ctx, ic, target_instance, !signatures.empty() || !signers.empty()))) {
      Printf("Skipping: image already present at destination\n");
      return std::move(*present);
    }
  }

  // The layers go first and the manifest after them, so that it isn't written while blobs that it
  // names are still on their way.
  std::vector<const Algorithm*> algorithms = TRY(ic.copyLayers(ctx));
  copySingleImageResult result = TRY(writeManifest(ctx, ic, target_instance));
  result.compressionAlgorithms = std::move(algorithms);
  // For an image of a list this was the digest of the source manifest. A conversion changes it,
  // and the signatures must be filed under the manifest that was really written. Without an
  // instance it stays empty, which means the top level.
  if (target_instance) target_instance = result.manifestDigest;

  // Signs the bytes that were written, not those of the source. The new signatures follow the ones
  // that came along with the image.
  for (Signature& signature : TRY(createSignatures(ctx, result.manifest, options.SignIdentity))) {
    signatures.push_back(std::move(signature));
  }
  // Without signatures the destination isn't called at all, so it need not support them.
  if (!signatures.empty()) {
    Printf("Storing signatures\n");
    TRY(dest->PutSignaturesWithFormat(ctx, signatures, target_instance), "writing signatures");
  }
  return result;
}

// An embedded name that conflicts with the destination is scheduled for replacement. Only the
// pending updates change here; the manifest itself is rewritten in copyUpdatedConfigAndManifest.
Status imageCopier::updateEmbeddedDockerReference() {
  if (c.dest->IgnoresEmbeddedDockerReference()) return {};
  const ImageReferencePtr destination = c.dest->Reference();
  const auto name = destination->DockerReference();
  if (!name || !src->EmbeddedDockerReferenceConflicts(*name)) return {};
  // Fails now, before any layer has moved, and not only when the manifest is due.
  if (!cannotModifyManifestReason.empty()) {
    return Errorf(
        "Copying a schema1 image with an embedded Docker reference to {} (Docker reference {}) would change "
        "the manifest, which we cannot do: {}",
        ImageName(*destination), name->String(), Quote(cannotModifyManifestReason));
  }
  manifestUpdates.EmbeddedDockerReference = name;
  return {};
}

// Absent is not empty: an empty list of layers would be a change.
bool imageCopier::noPendingManifestUpdates() const {
  return !manifestUpdates.LayerInfos && !manifestUpdates.EmbeddedDockerReference &&
         manifestUpdates.ManifestMIMEType.empty();
}

// Tells whether the manifest to be written can state this compression. Only a planned conversion
// can make the answer no; with no compression, or with the manifest type left as it is, it is yes.
bool imageCopier::canDescribe(const Algorithm* compression) const {
  const std::string& converted = manifestUpdates.ManifestMIMEType;
  return !compression || converted.empty() ||
         manifest::MIMETypeSupportsCompressionAlgorithm(converted, *compression);
}

// Reads the manifest that the destination holds now, with the destination's own context. An image
// that isn't there yet is the normal case, so failures are only logged for debugging and the
// caller goes on to copy.
std::optional<ManifestBlob> copier::manifestAtDestination(const Context& ctx,
                                                          const InstanceDigest& instance) {
  const ImageReferencePtr reference = dest->Reference();
  const auto opened = reference->NewImageSource(ctx, options.DestinationCtx);
  if (!opened) {
    LogDebug("Unable to create destination image {} source: {}", ImageName(*reference), opened.error());
    return std::nullopt;
  }
  auto manifest = (*opened)->GetManifest(ctx, instance);
  static_cast<void>((*opened)->Close());  // only read from
  if (manifest) return std::move(*manifest);
  LogDebug("Unable to get destination image {}/{} manifest: {}", ImageName(*reference),
           instance ? instance->String() : "", manifest.error());
  return std::nullopt;
}

Result<std::optional<copySingleImageResult>> imageCopier::compareImageDestinationManifestEqual(
    const Context& ctx, const InstanceDigest& target_instance) {
  using Present = std::optional<copySingleImageResult>;
  const digest::Digest source = TRY(manifest::Digest(srcManifest.Manifest), "calculating manifest digest");
  auto manifest = c.manifestAtDestination(ctx, target_instance);
  if (!manifest) return Present();
  const digest::Digest present = TRY(manifest::Digest(manifest->Manifest), "calculating manifest digest");
  LogDebug("Comparing source and destination manifest digests: {} vs. {}", source, present);
  // A tag that points to another image ends here, and the copy takes its normal course.
  if (source != present) return Present();

  copySingleImageResult result{.manifest = std::move(manifest->Manifest),
                               .manifestMIMEType = std::move(manifest->MIMEType),
                               .manifestDigest = source};
  // The layers aren't copied, so the algorithms are taken from what the source manifest says of
  // them. Each is listed once, in order of appearance: layers in gzip, gzip and zstd give gzip,
  // zstd. Layers without one add nothing.
  for (const BlobInfo& layer : src->LayerInfos()) {
    const Algorithm* algorithm = TRY(compressionEditsFromBlobInfo(layer)).algorithm;
    auto& algorithms = result.compressionAlgorithms;
    if (algorithm && std::ranges::find(algorithms, algorithm) == algorithms.end()) {
      algorithms.push_back(algorithm);
    }
  }
  return Present(std::move(result));
}

// Applies the pending updates, then writes the configuration and last the manifest. writeManifest
// may call it several times with different types, so it starts from the source image each time and
// leaves the updates untouched.
Result<imageCopier::writtenManifest> imageCopier::copyUpdatedConfigAndManifest(
    const Context& ctx, const InstanceDigest& target_instance) {
  std::unique_ptr<::Image> updated;
  // Without updates the source's own bytes are written, which keeps their digest and any
  // signatures on them valid.
  if (!noPendingManifestUpdates()) {
    if (!cannotModifyManifestReason.empty()) {
      return Errorf("Internal error: copy needs an updated manifest but that was known to be forbidden: {}",
                    Quote(cannotModifyManifestReason));
    }
    // Can happen when a fallback type needs DiffIDs that the first plan did without. The layers
    // have already gone by, so it is too late to compute them.
    if (!diffIDsAreNeeded && src->UpdatedImageNeedsLayerDiffIDs(manifestUpdates)) {
      return Errorf("Can not convert image to {}, preparing DiffIDs for this case is not supported",
                    manifestUpdates.ManifestMIMEType);
    }
    updated = TRY(src->UpdatedImage(ctx, manifestUpdates), "creating an updated image manifest");
  }
  ::Image& image = updated ? *updated : *src;
  // Taken from the same image as the configuration copied next, so the two fit together. The
  // configuration goes first, because the manifest names it.
  std::string manifest = TRY(image.Manifest(ctx), "reading manifest").Manifest;
  TRY(copyConfig(ctx, image));

  c.Printf("Writing manifest to image destination\n");
  const digest::Digest digest = TRY(manifest::Digest(manifest));
  // The instance passed in only tells that this is an image of a list; its value is the digest
  // before any conversion. If it was A and the converted manifest has digest B, the manifest is
  // stored under B.
  const Status put =
      c.dest->PutManifest(ctx, manifest, target_instance ? InstanceDigest(digest) : InstanceDigest());
  if (!put) {
    LogDebug("Error {} while writing manifest {}", put.error(), Quote(manifest));
    // Wrapped and not just printed, because otherFormatMayHelp looks for the type of the error to
    // decide on another attempt.
    return Errorf("writing manifest: {}", Wrap(put.error()));
  }
  return writtenManifest{std::move(manifest), digest};
}

Status imageCopier::copyConfig(const Context& ctx, ::Image& image) {
  const BlobInfo info = image.ConfigInfo();
  // Some manifests, such as those of schema1, have no configuration blob, and then there is
  // nothing to copy.
  if (info.Digest.Empty()) return {};
  TRY(info.Digest.Validate());
  // The configuration counts against the same limit as other blobs in flight, so this may wait for
  // one of them to finish.
  TRY(c.concurrentBlobCopiesSemaphore->Acquire(ctx), "copying config");
  // Gives the unit back on every way out of the method. It is made only after Acquire has
  // succeeded, so a failed wait releases nothing.
  const std::unique_ptr<Semaphore, void (*)(Semaphore*)> unit(c.concurrentBlobCopiesSemaphore,
                                                              [](Semaphore* s) { s->Release(); });
  progressPool pool(c.progressOutput);
  progressBar bar = TRY(createProgressBar(pool, false, info, "config", "done"));
  c.printCopyInfo("config", info);
  // Asked of the image to be written, which after a conversion may have another configuration than
  // the source.
  std::string config = TRY(image.ConfigBlob(ctx), "reading config blob {}", info.Digest);
  Cancelable transfer(ctx);
  const copiedBlob copied = TRY(copyBlobFromStream(
      ctx, transfer, std::make_unique<StringReader>(std::move(config)), info, {.isConfig = true}, bar));
  bar.mark100PercentComplete();
  // The manifest already names the configuration by this digest. Had the bytes changed on the way,
  // the manifest would point to a blob that isn't there, so the copy stops before it is written.
  if (copied.info.Digest != info.Digest) {
    return Errorf("Internal error: copying uncompressed config blob {} changed digest to {}", info.Digest,
                  copied.info.Digest);
  }
  return {};
}

}  // namespace copy
