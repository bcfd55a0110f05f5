// A manifest list: first the images in it, one after the other (their layers side by side), then the list,
// which is changed to name the images as they were written.
#include <algorithm>
#include <map>
#include <set>
#include <tuple>

#include "base/http/http.h"
#include "base/log.h"
#include "base/text.h"
#include "image/copy/copier.h"
#include "image/docker/errors.h"
#include "image/manifest/list.h"
#include "image/manifest/list_edit.h"

namespace copy {

namespace {

using manifest::List;
using manifest::ListEdit;
using manifest::ListOp;
using manifest::ListUpdate;

enum class instanceCopyKind {
  kCopy = 0,   // its entry in the list is updated
  kClone = 1,  // in another compression; gets an entry of its own
};

struct instanceCopy {
  instanceCopyKind op = instanceCopyKind::kCopy;
  digest::Digest sourceDigest;
  bool copyForceCompressionFormat = false;
  // Of a clone:
  std::string artifactType;
  OptionCompressionVariant compressionVariant;
  std::optional<manifest::Platform> platform;
  std::map<std::string, std::string> annotations;
};

// Architecture, OS, its version, its features in order, and the variant; all empty without a platform.
using platformComparable = std::tuple<std::string, std::string, std::string, std::string, std::string>;

platformComparable comparable(const std::optional<manifest::Platform>& platform) {
  if (!platform) return {};
  std::vector<std::string> features = platform->OSFeatures;
  std::ranges::sort(features);
  return {platform->Architecture, platform->OS, platform->OSVersion, Join(features, ","), platform->Variant};
}

// The context is asked because a list can repeat one instance, with long annotations, thousands of times.
Result<ListUpdate> detailsOf(const Context& ctx, const List& list, const digest::Digest& instance) {
  TRY(ctx.Check());
  return TRY(list.Instance(instance), "getting details for instance {}", instance);
}

// The compressions that each platform has already.
using compressionMap = std::map<platformComparable, std::set<std::string>>;
Result<compressionMap> platformCompressionMap(const Context& ctx, const List& list,
                                              const std::vector<digest::Digest>& instances) {
  compressionMap map;
  for (const digest::Digest& instance : instances) {
    const ListUpdate details = TRY(detailsOf(ctx, list, instance));
    const auto& names = details.ReadOnly.CompressionAlgorithmNames;
    map[comparable(details.ReadOnly.Platform)].insert(names.begin(), names.end());
  }
  return map;
}

Result<std::vector<instanceCopy>> prepareInstanceCopies(const Context& ctx, const List& list,
                                                        const std::vector<digest::Digest>& instances,
                                                        const Options& options) {
  const bool specific = options.ImageListSelection == ImageListSelection::kCopySpecificImages;
  const auto& variants = options.EnsureCompressionVariantsExist;
  if (specific && !variants.empty()) {
    return Errorf("EnsureCompressionVariantsExist is not implemented for CopySpecificImages");
  }
  for (const OptionCompressionVariant& variant : variants) {
    const std::string_view name = variant.Algorithm ? variant.Algorithm->Name() : "";
    TRY(compression::AlgorithmByName(name), "invalid algorithm {} in option.EnsureCompressionVariantsExist",
        Quote(name));
  }
  compressionMap present = TRY(platformCompressionMap(ctx, list, instances));

  std::vector<instanceCopy> copies;
  for (size_t i = 0; i < instances.size(); ++i) {
    const digest::Digest& instance = instances[i];
    if (specific && std::ranges::find(options.Instances, instance) == options.Instances.end()) {
      LogDebug("Skipping instance {} ({}/{})", instance, i + 1, instances.size());
      continue;
    }
    const ListUpdate details = TRY(detailsOf(ctx, list, instance));
    const bool force = TRY(shouldRequireCompressionFormatMatch(options));
    copies.push_back({.sourceDigest = instance, .copyForceCompressionFormat = force});
    std::set<std::string>& compressions = present[comparable(details.ReadOnly.Platform)];
    for (const OptionCompressionVariant& variant : variants) {
      if (!compressions.insert(std::string(variant.Algorithm->Name())).second) continue;
      copies.push_back({.op = instanceCopyKind::kClone,
                        .sourceDigest = instance,
                        .artifactType = details.ReadOnly.ArtifactType,
                        .compressionVariant = variant,
                        .platform = details.ReadOnly.Platform,
                        .annotations = details.ReadOnly.Annotations});
    }
  }
  return copies;
}

// Copies one instance and returns how the list must change.
Result<ListEdit> copyInstance(const Context& ctx, copier& c, const instanceCopy& copy, size_t number,
                              size_t count) {
  TRY(copy.sourceDigest.Validate(), "copying image {}/{} from manifest list", number, count);
  auto unparsed = std::make_shared<view::UnparsedInstance>(*c.rawSource, copy.sourceDigest);
  if (copy.op == instanceCopyKind::kCopy) {
    LogDebug("Copying instance {} ({}/{})", copy.sourceDigest, number, count);
    c.Printf("Copying image {} ({}/{})\n", copy.sourceDigest, number, count);
    const auto copied =
        TRY(c.copySingleImage(ctx, std::move(unparsed), copy.sourceDigest, copy.copyForceCompressionFormat),
            "copying image {}/{} from manifest list", number, count);
    return ListEdit{.ListOperation = ListOp::kUpdateInstance,
                    .UpdateOldDigest = copy.sourceDigest,
                    .UpdateDigest = copied.manifestDigest,
                    .UpdateSize = static_cast<int64_t>(copied.manifest.size()),
                    .UpdateMediaType = copied.manifestMIMEType,
                    .UpdateCompressionAlgorithms = copied.compressionAlgorithms};
  }
  LogDebug("Replicating instance {} ({}/{})", copy.sourceDigest, number, count);
  c.Printf("Replicating image {} ({}/{})\n", copy.sourceDigest, number, count);
  const compressionOverride compression{copy.compressionVariant.Algorithm, copy.compressionVariant.Level};
  const auto copied = TRY(c.copySingleImage(ctx, std::move(unparsed), copy.sourceDigest, true, compression),
                          "replicating image {}/{} from manifest list", number, count);
  return ListEdit{.ListOperation = ListOp::kAddInstance,
                  .AddDigest = copied.manifestDigest,
                  .AddSize = static_cast<int64_t>(copied.manifest.size()),
                  .AddMediaType = copied.manifestMIMEType,
                  .AddArtifactType = copy.artifactType,
                  .AddPlatform = copy.platform,
                  .AddAnnotations = copy.annotations,
                  .AddCompressionAlgorithms = copied.compressionAlgorithms};
}

// The list format that goes with the format asked for.
std::string forcedListType(const std::string& forced) {
  if (forced == manifest::kSchema1Type || forced == manifest::kSignedSchema1Type ||
      forced == manifest::kSchema2Type) {
    return manifest::kSchema2ListType;
  }
  return forced == manifest::kOciManifestType ? manifest::kOciIndexType : forced;
}

// Whether the registry was too busy, failed itself, missed a part of the list or turned the user away.
bool refusesEveryFormat(const Error& error) {
  constexpr int kTooManyRequests = 429;
  if (error.Is(docker::ErrRegistryTooManyRequests)) return true;
  if (const auto* status = error.As<docker::unexpectedHTTPStatusError>())
    return status->status.starts_with('5');
  if (const auto* response = error.As<docker::unexpectedHTTPResponseError>()) {
    return response->status_code == kTooManyRequests;
  }
  constexpr std::string_view kCodes[] = {"TOOMANYREQUESTS", "UNAVAILABLE",  "MANIFEST_BLOB_UNKNOWN",
                                         "BLOB_UNKNOWN",    "UNAUTHORIZED", "DENIED"};
  const auto code = docker::RegistryErrorCodeOf(error);
  return code && std::ranges::find(kCodes, code->wire) != std::end(kCodes);
}

// Whether the list was not written for a reason that has nothing to do with its format. Another format could
// then only hide the trouble: the image would arrive with another digest than its publisher gave it.
bool failedWhateverTheFormat(const Context& ctx, const Error& error) {
  return ctx.Ended() || error.Is(ErrCanceled) || error.Is(ErrDeadlineExceeded) ||
         http::FailureOf(error) != http::Failure::kNone || refusesEveryFormat(error);
}

Error mustNotConvert(const std::string& type, const std::string& reason) {
  return Errorf(
      "Manifest list must be converted to type {} to be written to destination, but we cannot modify it: {}",
      Quote(type), Quote(reason));
}

// Writes the list in the first format that the destination takes, unless that is what it has there already
// (`present`), and returns it as written.
Result<std::string> writeList(const Context& ctx, copier& c, const ManifestBlob& original,
                              const List& original_list, const List& updated, const listConversionPlan& plan,
                              const std::string& reason, const std::optional<ManifestBlob>& present) {
  std::vector<std::string> types = {plan.selectedListMIMEType};
  types.insert(types.end(), plan.otherManifestMIMETypeCandidates.begin(),
               plan.otherManifestMIMETypeCandidates.end());
  std::vector<std::string> attempts;
  std::vector<Error> errors;
  for (const std::string& type : types) {
    LogDebug("Trying to use manifest list type {}…", type);
    std::unique_ptr<List> converted;
    if (type != updated.MIMEType()) {
      converted = TRY(updated.ConvertToMIMEType(type), "converting manifest list to list with MIME type {}",
                      Quote(type));
    }
    std::string text = (converted ? *converted : updated).Serialize();
    if (text == original_list.Serialize()) {
      text = original.Manifest;  // as it was formatted, so that its digest stays
    } else if (!reason.empty()) {
      return mustNotConvert(type, reason);
    } else {
      LogDebug("Manifest list has been updated");
    }
    if (present && present->Manifest == text) {
      c.Printf("Skipping: image already present at destination\n");
      return text;
    }
    if (errors.empty()) c.Printf("Writing manifest list to image destination\n");
    const Status put = c.dest->PutManifest(ctx, text, {});
    if (put) return text;
    LogDebug("Upload of manifest list type {} failed: {}", type, put.error());
    if (failedWhateverTheFormat(ctx, put.error())) {
      return Errorf("writing manifest list: {}", Wrap(put.error()));
    }
    attempts.push_back(fmt::format("{}({})", type, put.error()));
    errors.push_back(put.error());
    if (!reason.empty()) break;  // any other format would be a conversion
  }
  return Error("Uploading manifest list failed, attempted the following formats: " + Join(attempts, ", "),
               std::move(errors));
}

}  // namespace

Result<std::string> copier::copyMultipleImages(const Context& ctx) {
  const ManifestBlob original = TRY(unparsedToplevel->Manifest(ctx), "reading manifest list");
  const auto original_list = TRY(manifest::ListFromBlob(original.Manifest, original.MIMEType),
                                 "parsing manifest list {}", manifest::quotedStart(original.Manifest));
  const std::unique_ptr<List> updated = original_list->Clone();
  std::vector<Signature> signatures =
      TRY(sourceSignatures(ctx, *unparsedToplevel, "Getting image list signatures",
                           "Checking if image list destination supports signatures"));

  const auto name = dest->Reference()->DockerReference();
  if (name && name->Digest() &&
      !TRY(manifest::MatchesDigest(original.Manifest, *name->Digest()),
           "computing digest of source image's manifest")) {
    return Errorf("Digest of source image's manifest would not match destination reference");
  }
  const std::string reason = cannotModifyManifestReason(signatures);
  const listConversionPlan plan =
      TRY(determineListConversion(original.MIMEType, dest->SupportedManifestMIMETypes(),
                                  forcedListType(options.ForceManifestMIMEType)),
          "determining manifest list type to write to destination");
  if (plan.selectedListMIMEType != original_list->MIMEType() && !reason.empty()) {
    return mustNotConvert(plan.selectedListMIMEType, reason);
  }

  const std::vector<digest::Digest> instances = updated->Instances();
  const std::vector<instanceCopy> copies =
      TRY(prepareInstanceCopies(ctx, *updated, instances, options), "preparing instances for copy");
  // The policy judges the images as they are copied. Without any, the list would pass unasked.
  if (copies.empty())
    TRY(policyContext.IsRunningImageAllowed(ctx, *unparsedToplevel), "Source image rejected");
  Printf("Copying {} images generated from {} images in list\n", copies.size(), instances.size());
  std::vector<ListEdit> edits;
  for (size_t i = 0; i < copies.size(); ++i) {
    TRY(ctx.Check());
    edits.push_back(TRY(copyInstance(ctx, *this, copies[i], i + 1, copies.size())));
    // Our mark of a zstd image would change a list that has to stay as it is.
    if (!reason.empty()) edits.back().UpdateCompressionAlgorithms.clear();
  }
  TRY(updated->EditInstances(edits), "updating manifest list");

  // Registries may refuse to write a tag twice, and tell others of each push.
  std::optional<ManifestBlob> present;
  if (options.OptimizeDestinationImageAlreadyExists && signatures.empty() && signers.empty()) {
    present = manifestAtDestination(ctx, {});
  }
  std::string written = TRY(writeList(ctx, *this, original, *original_list, *updated, plan, reason, present));
  if (present && present->Manifest == written) return written;  // which was left alone

  for (Signature& signature : TRY(createSignatures(ctx, written, options.SignIdentity))) {
    signatures.push_back(std::move(signature));
  }
  Printf("Storing list signatures\n");
  TRY(dest->PutSignaturesWithFormat(ctx, signatures, {}), "writing signatures");
  return written;
}

}  // namespace copy
