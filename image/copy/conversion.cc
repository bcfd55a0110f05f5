/*
 * Chooses the manifest formats that a copy tries at its destination, in order of preference. For a
 * single image and for a list alike, the choice starts from the types that the destination names,
 * or from defaults if it names none, and a forced type replaces either. For a single image, types
 * that cannot carry the requested compression or encryption are then dropped, and if none is left,
 * noFormatFits words the error. The rest goes through an orderedSet with the source's own type in
 * front, so that an image stays unconverted where possible. Nothing is converted here.
 */
#include "image/copy/conversion.h"

#include "base/log.h"
#include "base/text.h"
#include "image/manifest/manifest.h"

namespace copy {

namespace {

using manifest::kOciIndexType;
using manifest::kOciManifestType;
using manifest::kSchema1Type;
using manifest::kSchema2ListType;
using manifest::kSchema2Type;
using manifest::kSignedSchema1Type;

// What a destination that names no types is taken to support.
const std::vector<std::string>& defaultManifestMIMETypes() {
  // The order matters: types without a preference of their own are tried in the order of this
  // list.
  static const std::vector<std::string> types = {kOciManifestType, kSchema2Type, kSignedSchema1Type,
                                                 kSchema1Type};
  return types;
}
const std::vector<std::string>& defaultListMIMETypes() {
  static const std::vector<std::string> types = {kSchema2ListType, kOciIndexType};
  return types;
}
// Preferred when the format has to change: what most registries can read.
constexpr const char* conversionTargetMIMETypes[] = {kSchema2Type, kSignedSchema1Type};

bool contains(const std::vector<std::string>& list, const std::string& value) {
  return std::ranges::find(list, value) != list.end();
}

// Nothing that the destination takes can carry what is asked for.
Error noFormatFits(const manifestConversionInputs& in, const compression::Algorithm* compression) {
  // A null compression means that the format asked for puts no limit on the manifest, or that none
  // was asked for. Encryption must then be the reason for the failure, since without either demand
  // every candidate would have fitted.
  const std::string& forced = in.forceManifestMIMEType;
  const std::string name = compression ? std::string(compression->Name()) : "";
  if (!forced.empty()) {
    if (compression && in.requiresOCIEncryption) {
      return Errorf(
          "compression using {}, and encryption, required together with format {}, which does not support "
          "both",
          name, forced);
    }
    if (!compression) {
      return Errorf("encryption required together with format {}, which does not support encryption", forced);
    }
    return Errorf("compression using {} required together with format {}, which does not support it", name,
                  forced);
  }
  if (in.destSupportedManifestMIMETypes.empty()) {
    return Errorf("compression using {} required, but none of the known manifest formats support it", name);
  }
  const std::string types = Join(in.destSupportedManifestMIMETypes, ", ");
  if (compression && in.requiresOCIEncryption) {
    return Errorf(
        "compression using {}, and encryption, required but the destination only supports MIME types [{}], "
        "none of which support both",
        name, types);
  }
  if (!compression) {
    return Errorf(
        "encryption required but the destination only supports MIME types [{}], none of which support "
        "encryption",
        types);
  }
  return Errorf(
      "compression using {} required but the destination only supports MIME types [{}], none of which "
      "support it",
      name, types);
}

}  // namespace

Result<bool> isMultiImage(const Context& ctx, UnparsedImage& image) {
  return manifest::MIMETypeIsMultiImage(TRY(image.Manifest(ctx)).MIMEType);
}

Result<manifestConversionPlan> determineManifestConversion(const manifestConversionInputs& in) {
  const std::string source = manifest::NormalizedMIMEType(in.srcMIMEType);
  if (source != in.srcMIMEType) {
    LogDebug("Source manifest MIME type {}, treating it as {}", Quote(in.srcMIMEType), Quote(source));
  }
  std::vector<std::string> candidates = in.destSupportedManifestMIMETypes;
  if (candidates.empty()) candidates = defaultManifestMIMETypes();
  // The forced type replaces the destination's list even if that list does not contain it.
  if (!in.forceManifestMIMEType.empty()) candidates = {in.forceManifestMIMEType};

  const compression::Algorithm* compression = in.requestedCompressionFormat;
  // Cleared so that it neither filters the candidates nor shows up as a reason in the error.
  if (compression && manifest::CompressionAlgorithmIsUniversallySupported(*compression))
    compression = nullptr;
  std::vector<std::string> fitting;
  for (const std::string& type : candidates) {
    if (in.requiresOCIEncryption && !manifest::MIMETypeSupportsEncryption(type)) continue;
    if (compression && !manifest::MIMETypeSupportsCompressionAlgorithm(type, *compression)) continue;
    fitting.push_back(type);
  }
  // Checked before the case of an unchangeable manifest, so a demand that no candidate can meet
  // fails there too.
  if (fitting.empty()) return noFormatFits(in, compression);

  // Only the source's type is planned, with no alternatives, even if it is not among the fitting
  // ones.
  if (!in.cannotModifyManifestReason.empty()) {
    LogDebug("We can't modify the manifest, hoping for the best...");
    return manifestConversionPlan{.preferredMIMEType = source};
  }

  // A type that is appended again keeps its first place. For an OCI source and a destination that
  // names kSignedSchema1Type and then kSchema2Type, with no further demands, the result is
  // kSchema2Type, kSignedSchema1Type, and a conversion is needed.
  orderedSet prioritized;
  if (contains(fitting, source)) prioritized.append(source);
  for (const char* type : conversionTargetMIMETypes) {
    if (contains(fitting, type)) prioritized.append(type);
  }
  for (const std::string& type : fitting) prioritized.append(type);

  const std::vector<std::string>& ordered = prioritized.List();
  LogDebug("Manifest has MIME type {}, ordered candidate list [{}]", source, Join(ordered, ", "));
  // There is a first element, as fitting is not empty and all of it was appended; the list of
  // others may be empty.
  manifestConversionPlan plan{.preferredMIMEType = ordered[0],
                              .preferredMIMETypeNeedsConversion = ordered[0] != source,
                              .otherMIMETypeCandidates = {ordered.begin() + 1, ordered.end()}};
  if (!plan.preferredMIMETypeNeedsConversion) {
    LogDebug("... will first try using the original manifest unmodified");
  }
  return plan;
}

Result<listConversionPlan> determineListConversion(const std::string& currentListMIMEType,
                                                   const std::vector<std::string>& destSupportedMIMETypes,
                                                   const std::string& forcedListMIMEType) {
  std::vector<std::string> supported = destSupportedMIMETypes;
  if (supported.empty()) supported = defaultListMIMETypes();
  if (!forcedListMIMEType.empty()) supported = {forcedListMIMEType};

  orderedSet prioritized;
  if (contains(supported, currentListMIMEType)) prioritized.append(currentListMIMEType);
  for (const std::string& type : supported) {
    // A destination names its types for single images in the same list, and these cannot hold a
    // list of images.
    if (manifest::MIMETypeIsMultiImage(type)) prioritized.append(type);
  }
  LogDebug("Manifest list has MIME type {}, ordered candidate list [{}]", Quote(currentListMIMEType),
           Join(supported, ", "));
  const std::vector<std::string>& ordered = prioritized.List();
  // Happens when the destination names only types for single images, or when the forced type is
  // one.
  if (ordered.empty()) {
    return Errorf("destination does not support any supported manifest list types ({})",
                  Plain(defaultListMIMETypes()));
  }
  listConversionPlan plan{.selectedListMIMEType = ordered[0],
                          .otherManifestMIMETypeCandidates = {ordered.begin() + 1, ordered.end()}};
  const std::string others = Plain(plan.otherManifestMIMETypeCandidates);
  if (plan.selectedListMIMEType != currentListMIMEType) {
    LogDebug("... will convert to {} first, and then try {}", plan.selectedListMIMEType, others);
  } else {
    LogDebug("... will use the original manifest list type, and then try {}", others);
  }
  return plan;
}

}  // namespace copy
