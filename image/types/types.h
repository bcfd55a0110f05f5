// The vocabulary that every transport, the copy engine and the command line share. Like that of base/, it
// stands outside any namespace.
//
// An image lives in a place of some kind: an ImageTransport ("dir", "docker") parses the text behind its name
// into an ImageReference, and that opens an ImageSource to read the image or an ImageDestination to write it.
// There is one interface a side; what a transport cannot do is answered by the defaults here.
//
// Who opens a source or destination closes it, exactly once, on every path. They are used from one thread at
// a time, except for the blob operations where HasThreadSafeGetBlob or HasThreadSafePutBlob says so.
// References, transports and a SystemContext never change and may be shared; they outlive what was opened
// from them.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "base/digest.h"
#include "base/io.h"
#include "base/ranges.h"
#include "base/secret.h"
#include "base/time.h"
#include "image/docker/reference/reference.h"
#include "image/types/blobinfocache.h"
#include "image/types/signature.h"

namespace manifest {
struct ImageConfig;  // the OCI image configuration: image/manifest/config.h
}

enum class LayerCrypto { kKeep = 0, kEncrypt = 1, kDecrypt = 2 };

enum class OptionalBool : uint8_t { kUnset = 0, kYes = 1, kNo = 2 };
inline OptionalBool NewOptionalBool(bool b) { return b ? OptionalBool::kYes : OptionalBool::kNo; }

enum class ShortNameMode { kInvalid = 0, kDisabled = 1, kPermissive = 2, kEnforcing = 3 };

// One blob, a layer or a configuration. The last three fields are no manifest data: they tell a manifest
// update what was done to a blob that was copied or reused, and stay at their defaults elsewhere.
struct BlobInfo {
  digest::Digest Digest;  // empty: not known yet, a writer computes it
  int64_t Size = -1;      // -1: unknown
  std::vector<std::string> URLs;
  std::map<std::string, std::string> Annotations;
  std::string MediaType;
  LayerCompression CompressionOperation = LayerCompression::kKeep;
  const compression::Algorithm* CompressionAlgorithm = nullptr;
  LayerCrypto CryptoOperation = LayerCrypto::kKeep;
};

// Credentials of a registry. With an identity token, bearer tokens are obtained with it instead of the
// password.
struct DockerAuthConfig {
  std::string Username;
  Secret Password;
  Secret IdentityToken;
  bool Empty() const { return Username.empty() && Password.Empty() && IdentityToken.Empty(); }
  friend bool operator==(const DockerAuthConfig&, const DockerAuthConfig&) = default;
};

// The settings of one call: a command fills one for each image side. Every field is optional, and an empty
// one means the default of whoever reads it.
struct SystemContext {
  // Where configuration is found. The first is put in front of built-in absolute paths only.
  std::string RootForImplicitAbsolutePaths;
  std::string SignaturePolicyPath;
  std::string RegistriesDirPath;
  std::string SystemRegistriesConfPath;
  std::string SystemRegistriesConfDirPath;
  std::string UserShortNameAliasConfPath;
  std::optional<::ShortNameMode> ShortNameMode;
  bool GandroOnlyShortNamesIgnoreRegistriesConfAndForceDockerHub = false;

  // Credential files: the first of the three that is set, in the order AuthFilePath,
  // DockerCompatAuthFilePath, LegacyFormatAuthFilePath, is the only one consulted.
  std::string AuthFilePath;
  std::string LegacyFormatAuthFilePath;
  std::string DockerCompatAuthFilePath;

  // The platform wanted from a list of images. Empty: the running one.
  std::string ArchitectureChoice;
  std::string OSChoice;
  std::string VariantChoice;

  std::string BlobInfoCacheDir;
  std::vector<reference::Named> DockerArchiveAdditionalTags;
  std::string BigFilesTemporaryDir;  // empty: /var/tmp

  // OCI layouts.
  std::string OCICertPath;
  bool OCIInsecureSkipTLSVerify = false;  // only together with OCICertPath
  std::string OCISharedBlobDirPath;
  bool OCIAcceptUncompressedLayers = false;

  // Registries.
  std::string DockerCertPath;
  std::string DockerPerHostCertDirPath;
  OptionalBool DockerInsecureSkipTLSVerify = OptionalBool::kUnset;
  std::optional<::DockerAuthConfig> DockerAuthConfig;  // present and empty: anonymous
  Secret DockerBearerRegistryToken;
  std::string DockerRegistryUserAgent;
  bool DockerDisableV1Ping = false;
  bool DockerDisableDestSchema1MIMETypes = false;
  bool DockerLogMirrorChoice = false;
  std::optional<reference::Named> DockerCopiedTo;  // of a source: where its image goes
  std::string OSTreeTmpDirPath;
  bool DockerRegistryPushPrecomputeDigests = false;

  // The Docker engine.
  std::string DockerDaemonCertPath;
  std::string DockerDaemonHost;
  bool DockerDaemonInsecureSkipTLSVerify = false;

  // Directories; both set is refused.
  bool DirForceCompress = false;
  bool DirForceDecompress = false;

  // How layers are compressed when they are. Null: gzip; absent: the algorithm's own level.
  const compression::Algorithm* CompressionFormat = nullptr;
  std::optional<int> CompressionLevel;
};

// The digest of one image of a manifest list; absent: the top-level manifest.
using InstanceDigest = std::optional<digest::Digest>;

struct ManifestBlob {
  std::string Manifest;
  std::string MIMEType;
};

struct BlobStream {
  std::unique_ptr<Reader> Stream;  // not verified: put digest::Verify behind it
  int64_t Size = -1;
};

using ImageSourceChunk = ByteRange;

class Image;
class ImageSource;
class ImageDestination;
class UnparsedImage;

class ImageTransport {
 public:
  virtual ~ImageTransport() = default;
  virtual std::string Name() const = 0;
  // Parses what follows the name and its colon. The text of any reference parses to an equivalent one.
  virtual Result<std::shared_ptr<const class ImageReference>> ParseReference(std::string_view text) const = 0;
  // Whether a key of this transport's section of policy.json is well formed.
  virtual Status ValidatePolicyConfigurationScope(std::string_view scope) const = 0;
};

class ImageReference : public std::enable_shared_from_this<ImageReference> {
 public:
  virtual ~ImageReference() = default;
  virtual const ImageTransport& Transport() const = 0;
  virtual std::string StringWithinTransport() const = 0;
  // The registry name that the image is known by, for policy and signatures; absent when there is none.
  virtual std::optional<reference::Named> DockerReference() const = 0;
  // The most specific policy scope of this image, and the wider ones that contain it, most specific first.
  virtual std::string PolicyConfigurationIdentity() const = 0;
  virtual std::vector<std::string> PolicyConfigurationNamespaces() const = 0;
  // The files or directories that hold the image, or will; none where no path names them. By these a copy
  // notices that it would erase its own source.
  virtual std::vector<std::string> LocalPaths() const = 0;

  // The image as a parsed view; a list is resolved to the instance for the platform of `sys`. By default the
  // view of NewImageSource.
  virtual Result<std::unique_ptr<Image>> NewImage(const Context& ctx, const SystemContext& sys) const;
  virtual Result<std::unique_ptr<ImageSource>> NewImageSource(const Context& ctx,
                                                              const SystemContext& sys) const = 0;
  virtual Result<std::unique_ptr<ImageDestination>> NewImageDestination(const Context& ctx,
                                                                        const SystemContext& sys) const = 0;
  virtual Status DeleteImage(const Context& ctx, const SystemContext& sys) const = 0;
};
using ImageReferencePtr = std::shared_ptr<const ImageReference>;

// The reading end of one image.
class ImageSource {
 public:
  virtual ~ImageSource() = default;
  virtual ImageReferencePtr Reference() const = 0;
  virtual Status Close() { return {}; }

  // The top-level manifest, which may be a list, or the instance with that digest. A source that stores no
  // MIME type guesses it.
  virtual Result<ManifestBlob> GetManifest(const Context& ctx, const InstanceDigest& instance) = 0;
  // The cache may be used to find the blob elsewhere, and learns from it.
  virtual Result<BlobStream> GetBlob(const Context& ctx, const BlobInfo& info, BlobInfoCache& cache) = 0;
  virtual bool HasThreadSafeGetBlob() const { return false; }

  virtual bool SupportsGetBlobAt() const { return false; }
  virtual Result<std::unique_ptr<RangeStreams>> GetBlobAt(const Context& ctx, const BlobInfo& info,
                                                          const std::vector<ImageSourceChunk>& chunks);

  virtual Result<std::vector<Signature>> GetSignaturesWithFormat(const Context& ctx,
                                                                 const InstanceDigest& instance);
  // The layers to copy instead of those that the manifest lists, one for each; absent: those of the manifest.
  virtual Result<std::optional<std::vector<BlobInfo>>> LayerInfosForCopy(const Context& ctx,
                                                                         const InstanceDigest& instance);
};

struct PutBlobOptions {
  BlobInfoCache* Cache = nullptr;  // never null in a call
  bool IsConfig = false;
  bool EmptyLayer = false;        // the manifest marks the layer as empty
  std::optional<int> LayerIndex;  // base layer 0; absent for the configuration and when unknown
  // Optional. Ends a Read of the stream that waits for its source, for a destination that has failed
  // meanwhile.
  std::function<void()> InterruptStream;
};

struct PutBlobPartialOptions {
  BlobInfoCache* Cache = nullptr;
  int LayerIndex = 0;
};

struct UploadedBlob {
  digest::Digest Digest;
  int64_t Size = 0;
};

struct TryReusingBlobOptions {
  BlobInfoCache* Cache = nullptr;
  bool CanSubstitute = false;  // a blob with the same uncompressed content may be used instead
  bool EmptyLayer = false;
  std::optional<int> LayerIndex;
  std::optional<reference::Named> SrcRef;  // allows a mount from another repository of the same registry
  // The formats that the manifest may end up in, preferred first. Absent: any; an empty list admits no
  // compressed blob.
  std::optional<std::vector<std::string>> PossibleManifestFormats;
  const compression::Algorithm* RequiredCompression = nullptr;  // only a blob compressed with exactly this
  const compression::Algorithm* OriginalCompression =
      nullptr;               // the source blob's, as its manifest states it
  digest::Digest TOCDigest;  // of the layer's table of contents, or empty
};

struct ReusedBlob {
  digest::Digest Digest;
  int64_t Size = 0;
  LayerCompression CompressionOperation = LayerCompression::kKeep;  // how it differs from the source blob
  const compression::Algorithm* CompressionAlgorithm = nullptr;
  std::map<std::string, std::string> CompressionAnnotations;  // that the layer's descriptor must carry
  bool MatchedByTOCDigest = false;
};

// Whether the source blob itself, unchanged, may be reused under the options.
bool OriginalCandidateMatchesTryReusingBlobOptions(const TryReusingBlobOptions& options);

// Reads ranges of a blob for PutBlobPartial.
class BlobChunkAccessor {
 public:
  virtual ~BlobChunkAccessor() = default;
  virtual Result<std::unique_ptr<RangeStreams>> GetBlobAt(const Context& ctx, const BlobInfo& info,
                                                          const std::vector<ImageSourceChunk>& chunks) = 0;
};

// The writing end of one image. The order of calls is fixed: the layers (from several threads when
// HasThreadSafePutBlob), the configuration, the manifest, its signatures; for a list all of this for each
// instance, then the list's own manifest and signatures; Commit once; Close on every path. What was staged
// and not committed is discarded by Close.
class ImageDestination {
 public:
  struct Properties {
    std::vector<std::string> SupportedManifestMIMETypes;  // most preferred first; empty: every type
    LayerCompression DesiredLayerCompression = LayerCompression::kKeep;
    bool AcceptsForeignLayerURLs = false;  // layers with URLs may be left out
    bool MustMatchRuntimeOS = false;
    bool IgnoresEmbeddedDockerReference = false;
    bool HasThreadSafePutBlob = false;
    // Why signatures cannot be stored; absent when they can.
    std::optional<std::string> NoSignatures;
  };

  explicit ImageDestination(Properties properties) : properties_(std::move(properties)) {}
  virtual ~ImageDestination() = default;
  virtual ImageReferencePtr Reference() const = 0;
  virtual Status Close() { return {}; }

  const Properties& GetProperties() const { return properties_; }
  const std::vector<std::string>& SupportedManifestMIMETypes() const {
    return properties_.SupportedManifestMIMETypes;
  }
  LayerCompression DesiredLayerCompression() const { return properties_.DesiredLayerCompression; }
  bool AcceptsForeignLayerURLs() const { return properties_.AcceptsForeignLayerURLs; }
  bool MustMatchRuntimeOS() const { return properties_.MustMatchRuntimeOS; }
  bool IgnoresEmbeddedDockerReference() const { return properties_.IgnoresEmbeddedDockerReference; }
  bool HasThreadSafePutBlob() const { return properties_.HasThreadSafePutBlob; }
  // Success, or an error whose message says why signatures cannot be stored here. By default from the
  // properties.
  virtual Status SupportsSignatures(const Context& ctx);

  // Reads the stream to its end (the read that returns 0 decides whether it is genuine) and stores it. A
  // given sha256 digest is trusted: whoever hands over unverified bytes puts a verifying reader in between.
  virtual Result<UploadedBlob> PutBlobWithOptions(const Context& ctx, Reader& stream, const BlobInfo& info,
                                                  const PutBlobOptions& options) = 0;
  virtual bool SupportsPutBlobPartial() const { return false; }
  // Builds the blob from ranges that it fetches and what is already here. After any error the whole blob is
  // copied.
  virtual Result<UploadedBlob> PutBlobPartial(const Context& ctx, BlobChunkAccessor& accessor,
                                              const BlobInfo& info, const PutBlobPartialOptions& options);
  // Whether the blob is present, or can be made present without reading it; absent: upload it.
  virtual Result<std::optional<ReusedBlob>> TryReusingBlobWithOptions(
      const Context& ctx, const BlobInfo& info, const TryReusingBlobOptions& options) = 0;
  // A ManifestTypeRejectedError says that another format may succeed.
  virtual Status PutManifest(const Context& ctx, std::string_view manifest,
                             const InstanceDigest& instance) = 0;
  // Called after the manifest that they sign. An empty list stores nothing and succeeds everywhere. By
  // default only that.
  virtual Status PutSignaturesWithFormat(const Context& ctx, const std::vector<Signature>& signatures,
                                         const InstanceDigest& instance);
  // Makes the image final. The argument lets the destination read the top-level manifest and signatures
  // again.
  virtual Status Commit(const Context& ctx, UnparsedImage& top_level) = 0;

 private:
  Properties properties_;
};

// A destination refused a manifest because of its type.
struct ManifestTypeRejectedError {
  std::string message;
  std::string Message() const { return message; }
};
inline Error RejectManifestType(const Error& cause) {
  return Error::Of(ManifestTypeRejectedError{cause.Message()}, {cause});
}

// An image whose manifest has not been parsed.
class UnparsedImage {
 public:
  virtual ~UnparsedImage() = default;
  virtual ImageReferencePtr Reference() const = 0;
  virtual Result<ManifestBlob> Manifest(const Context& ctx) = 0;  // read once and kept
  virtual Result<std::vector<Signature>> UntrustedSignatures(const Context& ctx) = 0;
};

struct ImageInspectLayer {
  std::string MIMEType;
  digest::Digest Digest;
  int64_t Size = 0;
  std::map<std::string, std::string> Annotations;
};

struct ImageInspectInfo {
  std::string Tag;
  std::optional<Time> Created;
  std::string DockerVersion;
  std::optional<std::map<std::string, std::string>> Labels;
  std::string Architecture;
  std::string Variant;
  std::string Os;
  std::vector<std::string> Layers;  // digests, in the order of the manifest
  std::vector<ImageInspectLayer> LayersData;
  std::optional<std::vector<std::string>> Env;
  std::string Author;
};

// What a manifest conversion may need to know; requests no change.
struct ManifestUpdateInformation {
  ImageDestination* Destination = nullptr;
  std::vector<BlobInfo> LayerInfos;          // as they were written
  std::vector<digest::Digest> LayerDiffIDs;  // only when UpdatedImageNeedsLayerDiffIDs asked for them
};

struct ManifestUpdateOptions {
  std::optional<std::vector<BlobInfo>> LayerInfos;  // absent: kept; else one for each layer
  std::optional<reference::Named> EmbeddedDockerReference;
  std::string ManifestMIMEType;  // empty: kept
  ManifestUpdateInformation InformationOnly;
};

// A parsed view of one single-platform image. Close closes the source that it owns, if any.
class Image : public UnparsedImage {
 public:
  virtual Status Close() { return {}; }
  virtual BlobInfo ConfigInfo() const = 0;  // an empty digest when the format has no configuration blob
  virtual Result<std::string> ConfigBlob(const Context& ctx) = 0;
  virtual Result<manifest::ImageConfig> OCIConfig(const Context& ctx) = 0;
  virtual std::vector<BlobInfo> LayerInfos() const = 0;  // base layer first
  virtual Result<std::optional<std::vector<BlobInfo>>> LayerInfosForCopy(const Context& ctx) = 0;
  virtual bool EmbeddedDockerReferenceConflicts(const reference::Named& name) const = 0;
  virtual Result<ImageInspectInfo> Inspect(const Context& ctx) = 0;
  virtual bool UpdatedImageNeedsLayerDiffIDs(const ManifestUpdateOptions& options) const = 0;
  // A new image in memory with the changes applied; this one stays as it is.
  virtual Result<std::unique_ptr<Image>> UpdatedImage(const Context& ctx,
                                                      const ManifestUpdateOptions& options) = 0;
  virtual bool SupportsEncryption(const Context& ctx) const = 0;
  virtual bool CanChangeLayerCompression(std::string_view layer_mime_type) const = 0;
  virtual Result<int64_t> Size() { return -1; }
};
