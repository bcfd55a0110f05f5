// Manifests: the documents that say which configuration and layers make an image. Three formats describe one
// image (Docker schema 1, Docker schema 2, OCI) and stand behind the interface Manifest; two formats list
// images for several platforms (list.h). Here are the MIME types, the rules that hold for all formats, and
// the parser that picks the right one.
//
// A manifest comes from a server that nobody has to trust, under a type that the server chose. So its digest
// is taken over the exact bytes, and a document that could be read as two formats is refused.
//
// All functions may be called from any thread. A Manifest is a value of its owner: UpdateLayerInfos must not
// run beside other calls.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/digest.h"
#include "base/error.h"
#include "image/manifest/oci_types.h"
#include "image/types/types.h"

namespace manifest {

// ---- MIME types ----

inline constexpr char kSchema1Type[] = "application/vnd.docker.distribution.manifest.v1+json";
inline constexpr char kSignedSchema1Type[] = "application/vnd.docker.distribution.manifest.v1+prettyjws";
inline constexpr char kSchema2Type[] = "application/vnd.docker.distribution.manifest.v2+json";
inline constexpr char kSchema2ListType[] = "application/vnd.docker.distribution.manifest.list.v2+json";
inline constexpr char kOciManifestType[] = "application/vnd.oci.image.manifest.v1+json";
inline constexpr char kOciIndexType[] = "application/vnd.oci.image.index.v1+json";

inline constexpr char kSchema2ConfigType[] = "application/vnd.docker.container.image.v1+json";
inline constexpr char kOciConfigType[] = "application/vnd.oci.image.config.v1+json";

inline constexpr char kSchema2LayerType[] = "application/vnd.docker.image.rootfs.diff.tar";
inline constexpr char kSchema2LayerGzipType[] = "application/vnd.docker.image.rootfs.diff.tar.gzip";
inline constexpr char kSchema2ForeignLayerType[] = "application/vnd.docker.image.rootfs.foreign.diff.tar";
inline constexpr char kSchema2ForeignLayerGzipType[] =
    "application/vnd.docker.image.rootfs.foreign.diff.tar.gzip";
inline constexpr char kOciLayerType[] = "application/vnd.oci.image.layer.v1.tar";
inline constexpr char kOciLayerGzipType[] = "application/vnd.oci.image.layer.v1.tar+gzip";
inline constexpr char kOciLayerZstdType[] = "application/vnd.oci.image.layer.v1.tar+zstd";
// Layers that may not be handed on; they come from the URLs of their descriptors.
inline constexpr char kOciForeignLayerType[] = "application/vnd.oci.image.layer.nondistributable.v1.tar";
inline constexpr char kOciForeignLayerGzipType[] =
    "application/vnd.oci.image.layer.nondistributable.v1.tar+gzip";
inline constexpr char kOciForeignLayerZstdType[] =
    "application/vnd.oci.image.layer.nondistributable.v1.tar+zstd";
// What an encrypted OCI layer's type has behind the type of its plain form.
inline constexpr char kEncryptedSuffix[] = "+encrypted";

// The type itself when it is one of the six manifest types; for everything else, also for "" and
// "text/plain", the signed schema 1 type: what the oldest servers mean.
std::string NormalizedMIMEType(std::string_view type);
// The type that the document itself shows; empty when it shows none.
std::string GuessMIMEType(std::string_view manifest);
bool MIMETypeIsMultiImage(std::string_view type);
bool MIMETypeSupportsEncryption(std::string_view type);
bool MIMETypeSupportsCompressionAlgorithm(std::string_view type, const compression::Algorithm& algorithm);
bool CompressionAlgorithmIsUniversallySupported(const compression::Algorithm& algorithm);

// Whether a blob that exists in the candidate's compression (null: uncompressed) may be used where `required`
// (null: any) is asked for and the manifest will have one of the `formats` (absent: any; an empty list admits
// no compressed blob).
bool CandidateCompressionMatchesReuseConditions(const std::optional<std::vector<std::string>>& formats,
                                                const compression::Algorithm* required,
                                                const compression::Algorithm* candidate);

// ---- Digests ----

// The digest that names a manifest: the SHA-256 of its bytes, and for a signed schema 1 manifest of what was
// signed. The latter only where the document is exactly the signed text with the signatures added: nothing
// else in it could have been changed without changing the digest.
Result<digest::Digest> Digest(std::string_view manifest);
Result<bool> MatchesDigest(std::string_view manifest, const digest::Digest& expected);
// Whether this is the document that was asked for by its digest. Unlike above, that may be one of the bytes
// in another algorithm: servers and layouts name manifests in their own way.
Result<bool> IsNamedBy(std::string_view manifest, const digest::Digest& name);

// ---- Ambiguous documents ----

// The top-level members that tell the formats apart.
enum AllowedManifestFields : unsigned {
  kAllowedConfig = 1,
  kAllowedFSLayers = 2,
  kAllowedHistory = 4,
  kAllowedLayers = 8,
  kAllowedManifests = 16,
};
// Refuses a document with a member that belongs to another format than the one it was parsed as.
Status ValidateUnambiguousManifestFormat(std::string_view manifest, std::string_view type, unsigned allowed);

// Refuses a document in which a member lists more than `most` entries, without reading them into memory: call
// it before decoding descriptors. What else is wrong with the document is left to the decoding.
Status CheckListLengths(std::string_view document, int64_t most);
Status CheckListLengths(std::string_view manifest);  // limits::kDescriptors

// ---- Errors that callers recognise ----

// The OCI manifest describes no runnable image.
struct NonImageArtifactError {
  std::string mime_type;  // of the artifact or its configuration
  std::string Message() const;
};
Error NewNonImageArtifactError(const ImageManifest& manifest);

// The manifest format cannot express the layer's new compression; another one may.
struct ManifestLayerCompressionIncompatibilityError {
  std::string text;
  std::string Message() const { return text; }
};

// ---- One image ----

struct LayerInfo : BlobInfo {
  bool EmptyLayer = false;  // changes no files; only schema 1 can tell
};

// Fetches the configuration blob.
using ConfigGetter = std::function<Result<std::string>(const BlobInfo&)>;

class Manifest {
 public:
  virtual ~Manifest() = default;
  virtual BlobInfo ConfigInfo() const = 0;  // all empty for a format without a configuration blob
  virtual std::vector<LayerInfo> LayerInfos() const = 0;  // base layer first
  // Replaces the layers, in the same order. After a failure the manifest is not to be used.
  virtual Status UpdateLayerInfos(const std::vector<BlobInfo>& infos) = 0;
  // The hexadecimal ID under which a store keeps the image. `diff_ids`, one for each layer, matter for schema
  // 1 only.
  virtual Result<std::string> ImageID(const std::vector<digest::Digest>& diff_ids) const = 0;
  virtual Result<ImageInspectInfo> Inspect(const ConfigGetter& config) const = 0;
  virtual Result<std::string> Serialize() const = 0;
};

// Parses the manifest of one image under the type that a server gave it.
Result<std::unique_ptr<Manifest>> FromBlob(std::string_view manifest, std::string_view type);

}  // namespace manifest
