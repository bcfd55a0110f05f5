/*
 * Tells which format a manifest has, takes its digest, refuses ambiguous or overlong documents and
 * hands the manifest of one image to the parser for its type. GuessMIMEType goes by the document
 * itself, in steps that each decode a little more. Digest depends on that guess, because a signed
 * schema 1 manifest is named by its signed text, which signedPayload recovers. FromBlob, by
 * contrast, goes by the type it is given, after NormalizedMIMEType has mapped unknown types to
 * schema 1. The functions share no state.
 */
#include "image/manifest/manifest.h"

#include <algorithm>
#include <utility>

#include "base/json.h"
#include "base/limits.h"
#include "base/text.h"
#include "image/manifest/oci.h"
#include "image/manifest/schema1.h"
#include "image/manifest/schema2.h"
#include "keylon/signature.h"

// Judges the blob as it stands, with its original compression as the candidate. Null there means
// uncompressed, which passes unless a compression is required.
bool OriginalCandidateMatchesTryReusingBlobOptions(const TryReusingBlobOptions& options) {
  return manifest::CandidateCompressionMatchesReuseConditions(
      options.PossibleManifestFormats, options.RequiredCompression, options.OriginalCompression);
}

namespace manifest {

namespace {

// Shared by the guess and by the signature check, so that both look at the same member.
constexpr char kSignatures[] = "signatures";

// The members that tell the type of a document. Each step reads only what it needs: the others may be of any
// type.
struct TypeMembers {
  std::string MediaType;
  // An absent version stays 0, which matches neither 1 nor 2 and so leaves the type unknown.
  int64_t SchemaVersion = 0;
  // Only its presence counts. An empty list makes the document a signed one; null counts as
  // absent.
  std::optional<json::Raw> Signatures;
  static constexpr auto JsonFields() {
    using T = TypeMembers;
    return std::tuple(Field("mediaType", &T::MediaType), Field("schemaVersion", &T::SchemaVersion),
                      Field(kSignatures, &T::Signatures));
  }
};
struct ConfigMember {
  struct Type {
    std::string MediaType;
    static constexpr auto JsonFields() { return std::tuple(Field("mediaType", &Type::MediaType)); }
  };
  Type Config;
  static constexpr auto JsonFields() { return std::tuple(Field("config", &ConfigMember::Config)); }
};
struct ManifestsMember {
  std::vector<Descriptor> Manifests;
  static constexpr auto JsonFields() { return std::tuple(Field("manifests", &ManifestsMember::Manifests)); }
};

// Kept raw because only presence matters here: a member of the wrong type must be noticed, not
// fail the decoding.
struct FormatMembers {
  std::optional<json::Raw> Config, FSLayers, History, Layers, Manifests;
  static constexpr auto JsonFields() {
    using T = FormatMembers;
    return std::tuple(Field("config", &T::Config), Field("fsLayers", &T::FSLayers),
                      Field("history", &T::History), Field("layers", &T::Layers),
                      Field("manifests", &T::Manifests));
  }
};

// The text that was signed, where the document is that text with nothing but its signatures added. The
// signature itself says how many bytes of the document belong to the text and how the text ends, so without
// this check a document could name any text as its own.
Result<std::string> signedPayload(std::string_view manifest) {
  const auto signature = TRY(keylon::ParsePrettySignature(manifest, kSignatures));
  // A negative length becomes a huge number here. The test below looks at the original value as
  // well, and it must come before substr, which throws when the start lies beyond the end.
  const auto length = static_cast<size_t>(signature.FormatLength());
  const Error forged("the signed manifest differs from what was signed by more than its signatures");
  if (signature.Signatures().empty() || signature.FormatLength() < 0 || length > manifest.size())
    return forged;
  // For the signed text {"schemaVersion":1} the length is 18 and the tail is "}". What follows
  // byte 18 in the document is then a comma, the signatures and the closing brace.
  const std::string_view added = TrimSpace(manifest.substr(length));
  json::Raw signatures;
  // The tail may be nothing but the closing brace, or it could bring members that the document
  // does not show. With its comma replaced by a brace, the added part must be an object with the
  // signatures as its sole member; this catches members placed before or behind them.
  if (!added.starts_with(',') || TrimSpace(signature.FormatTail()) != "}" ||
      !json::DecodeStrict("{" + std::string(added.substr(1)), {{kSignatures, json::Into(signatures)}})) {
    return forged;
  }
  return signature.Payload();
}

}  // namespace

std::string NormalizedMIMEType(std::string_view type) {
  // The comparison is exact. A known type with a parameter such as "; charset=utf-8" behind it
  // counts as unknown.
  for (const char* known :
       {kSchema1Type, kSignedSchema1Type, kSchema2Type, kSchema2ListType, kOciManifestType, kOciIndexType}) {
    if (type == known) return known;
  }
  return kSignedSchema1Type;
}

std::string GuessMIMEType(std::string_view manifest) {
  const auto members = json::Decode<TypeMembers>(manifest);
  if (!members) return "";
  // A media type from this list outweighs the schema version, so version 1 with the OCI index type
  // is an index. The schema 1 types are not in the list: a document that claims one of them is
  // still judged by its version and members.
  for (const char* trusted : {kOciIndexType, kOciManifestType, kSchema2Type, kSchema2ListType}) {
    if (members->MediaType == trusted) return trusted;
  }
  if (members->SchemaVersion == 1) return members->Signatures ? kSignedSchema1Type : kSchema1Type;
  if (members->SchemaVersion != 2) return "";

  const auto config = json::Decode<ConfigMember>(manifest);
  if (!config) return "";
  const std::string& config_type = config->Config.MediaType;
  if (config_type == kOciConfigType) return kOciManifestType;
  if (config_type == kSchema2ConfigType) return kSchema2Type;
  // Must come before the next decoding, which builds a descriptor for each entry.
  if (!CheckListLengths(manifest)) return "";
  const auto list = json::Decode<ManifestsMember>(manifest);
  if (!list) return "";
  if (list->Manifests.empty()) return kOciManifestType;
  // The result can be a string outside the six manifest types: a configuration of type "T" beside
  // a list with entries gives "T".
  return config_type.empty() ? kOciIndexType : config_type;
}

bool MIMETypeIsMultiImage(std::string_view type) { return type == kSchema2ListType || type == kOciIndexType; }

bool MIMETypeSupportsEncryption(std::string_view type) { return type == kOciManifestType; }

bool CompressionAlgorithmIsUniversallySupported(const compression::Algorithm& algorithm) {
  return algorithm.Name() == "gzip";
}

bool MIMETypeSupportsCompressionAlgorithm(std::string_view type, const compression::Algorithm& algorithm) {
  if (CompressionAlgorithmIsUniversallySupported(algorithm)) return true;
  return (algorithm.Name() == "zstd" || algorithm.Name() == "zstd:chunked") && type == kOciManifestType;
}

bool CandidateCompressionMatchesReuseConditions(const std::optional<std::vector<std::string>>& formats,
                                                const compression::Algorithm* required,
                                                const compression::Algorithm* candidate) {
  // The base name lets a variant stand in for its base but not the reverse: zstd:chunked satisfies
  // a demand for zstd, while plain zstd does not satisfy one for zstd:chunked.
  if (required && (!candidate || (candidate->Name() != required->Name() &&
                                  candidate->BaseVariantName() != required->Name()))) {
    return false;
  }
  // One suitable format is enough. For zstd, schema 2 says no and OCI says yes, so the two
  // together admit it.
  return !formats || !candidate || std::ranges::any_of(*formats, [&](const std::string& format) {
    return MIMETypeSupportsCompressionAlgorithm(format, *candidate);
  });
}

Result<digest::Digest> Digest(std::string_view manifest) {
  // If the signed text cannot be recovered, the error goes to the caller. Falling back to the
  // digest of all bytes would give the document a name that nobody signed.
  if (GuessMIMEType(manifest) == kSignedSchema1Type) return digest::FromBytes(TRY(signedPayload(manifest)));
  return digest::FromBytes(manifest);
}

Result<bool> MatchesDigest(std::string_view manifest, const digest::Digest& expected) {
  return TRY(Digest(manifest)) == expected;
}

Result<bool> IsNamedBy(std::string_view manifest, const digest::Digest& name) {
  // Comes first because the algorithm is taken from this name to hash the document.
  TRY(name.Validate());
  // A signed manifest can thus be named in two ways: by all its bytes, or, on the next line, by
  // its signed text.
  if (digest::FromBytes(manifest, name.Algorithm()) == name) return true;
  return MatchesDigest(manifest, name);
}

Status CheckListLengths(std::string_view document, int64_t most) {
  json::Input in(document);
  // An entry takes at least one byte, so a document of at most that many bytes cannot hold too
  // many. The sizes differ in signedness, hence cmp_less_equal. Anything but an object has no
  // members to count.
  if (std::cmp_less_equal(document.size(), most) || in.Peek() != '{') return {};
  std::string name;
  std::string_view value;
  for (bool member = in.Open('{'); member && in.Name(name); member = in.Next('{')) {
    if (in.Peek() != '[') {
      // Passed over whole: lists nested deeper are not counted.
      in.ReadText(value);
    } else {
      int64_t count = 0;
      for (bool entry = in.Open('['); entry && in.ReadText(value); entry = in.Next('[')) {
        // Stops at the first entry too many. The name comes from the document and may be of any
        // length, so the message takes 50 characters at most.
        if (++count > most) return Errorf("{} has more than {} entries", Quote(name.substr(0, 50)), most);
      }
    }
    if (in.Failed()) break;
  }
  return {};
}

Status CheckListLengths(std::string_view manifest) {
  return CheckListLengths(manifest, limits::kDescriptors);
}

Status ValidateUnambiguousManifestFormat(std::string_view manifest, std::string_view type, unsigned allowed) {
  // The five flags add up to 31, so a higher value is a mistake of the caller, not of the
  // document.
  if (allowed >= 32) return Errorf("internal error: invalid allowedManifestFields value {}", allowed);
  const auto members = TRY(json::Decode<FormatMembers>(manifest));
  std::vector<std::string> unexpected;
  auto check = [&](const char* name, const std::optional<json::Raw>& member, AllowedManifestFields field) {
    // With config and layers allowed the mask is 9. A "manifests" member has the flag 16, shares
    // no bit with it and is reported.
    if (member && !(allowed & field)) unexpected.emplace_back(name);
  };
  check("config", members.Config, kAllowedConfig);
  check("fsLayers", members.FSLayers, kAllowedFSLayers);
  check("history", members.History, kAllowedHistory);
  check("layers", members.Layers, kAllowedLayers);
  check("manifests", members.Manifests, kAllowedManifests);
  if (unexpected.empty()) return {};
  return Errorf("rejecting ambiguous manifest, unexpected fields {} in supposedly {}", Literal(unexpected),
                type);
}

std::string NonImageArtifactError::Message() const {
  // An OCI manifest around a Docker configuration is a mixture of formats rather than some other
  // artifact, so it gets its own message.
  if (mime_type == kSchema2ConfigType) {
    return fmt::format("invalid mixed OCI image with Docker v2s2 config ({})", Quote(mime_type));
  }
  return fmt::format("unsupported image-specific operation on artifact with type {}", Quote(mime_type));
}

Error NewNonImageArtifactError(const ImageManifest& manifest) {
  // The artifact type goes first; the configuration's type stands in only where that is empty.
  return Error::Of(NonImageArtifactError{manifest.ArtifactType.empty() ? manifest.Config.MediaType
                                                                       : manifest.ArtifactType});
}

Result<std::unique_ptr<Manifest>> FromBlob(std::string_view manifest, std::string_view type) {
  const std::string normalized = NormalizedMIMEType(type);
  if (MIMETypeIsMultiImage(normalized)) {
    return Errorf("Treating manifest lists as individual manifests is not implemented");
  }
  if (normalized == kOciManifestType) return std::make_unique<OCI1>(TRY(OCI1FromManifest(manifest)));
  if (normalized == kSchema2Type) return std::make_unique<Schema2>(TRY(Schema2FromManifest(manifest)));
  // Reached with both schema 1 types and, through the normalization, with any type that is not
  // known, such as "text/plain".
  return std::make_unique<Schema1>(TRY(Schema1FromManifest(manifest)));
}

}  // namespace manifest
