// The state of one call of copy::Image, and of each single image that it copies. The files of this folder:
//
//   copy.cc       opens and closes both ends, chooses what of a list is copied, signs
//   multiple.cc   a manifest list: its images one after the other, then the list
//   single.cc     one image: policy, format, layers, configuration, manifest, signatures
//   layers.cc     the layers side by side: reused, pulled in part, or read in full
//   blob.cc       one blob: verified, decrypted, compressed anew, encrypted, stored, in one pass
//   conversion.h  which manifest format comes next
//   progress.h    bars and events
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "image/copy/conversion.h"
#include "image/copy/copy.h"
#include "image/copy/progress.h"
#include "image/manifest/manifest.h"
#include "image/view/view.h"

namespace copy {

using compression::Algorithm;

struct copySingleImageResult {
  std::string manifest;  // as written
  std::string manifestMIMEType;
  digest::Digest manifestDigest;
  std::vector<const Algorithm*> compressionAlgorithms;  // of the layers as written
};

struct compressionOverride {
  const Algorithm* algorithm = nullptr;
  std::optional<int> level;
};

// Lives for one call. Everything but the events is settled before the first blob is copied and then only
// read.
struct copier {
  explicit copier(signature::PolicyContext& policy, const Options& o)
      : policyContext(policy), options(o), events(o) {}

  signature::PolicyContext& policyContext;
  const Options& options;
  ImageDestination* dest = nullptr;
  ImageSource* rawSource = nullptr;
  std::shared_ptr<view::UnparsedInstance> unparsedToplevel;
  BlobInfoCache* blobInfoCache = nullptr;
  Semaphore* concurrentBlobCopiesSemaphore = nullptr;
  FileWriter* progressOutput = nullptr;  // the report writer where it is a terminal, else null
  std::vector<signature::Signer*> signers;
  std::vector<std::unique_ptr<signature::Signer>> signersToClose;
  progressEvents events;
  std::mutex reportMutex;  // layers that are copied side by side report one after the other

  // A line for people. It may go to a terminal: a digest that came with the source is checked before.
  template <class... Args>
  void Printf(fmt::format_string<Args...> format, Args&&... args) {
    if (!options.ReportWriter) return;
    std::lock_guard lock(reportMutex);
    // A copy does not fail for want of a reader.
    static_cast<void>(options.ReportWriter->Write(fmt::format(format, std::forward<Args>(args)...)));
  }
  // Stands for the bar where none is drawn.
  void printCopyInfo(std::string_view kind, const BlobInfo& info) {
    if (!progressOutput) Printf("Copying {} {}\n", kind, info.Digest);
  }

  // copy.cc
  Status setupSigners();
  Result<std::vector<Signature>> sourceSignatures(const Context& ctx, UnparsedImage& unparsed,
                                                  std::string_view getting_message,
                                                  std::string_view checking_message);
  Result<std::vector<Signature>> createSignatures(const Context& ctx, std::string_view manifest,
                                                  const std::optional<reference::Named>& identity);
  // Why a manifest must stay as it is; empty when it may change.
  std::string cannotModifyManifestReason(const std::vector<Signature>& signatures) const;

  // single.cc. With a target instance the image is written as a part of a list, under its new digest.
  Result<copySingleImageResult> copySingleImage(const Context& ctx,
                                                std::shared_ptr<view::UnparsedInstance> unparsed,
                                                InstanceDigest target_instance,
                                                bool require_compression_format_match,
                                                const std::optional<compressionOverride>& compression = {});

  // What the destination has under its name, or as an instance of it; absent where that cannot be read.
  std::optional<ManifestBlob> manifestAtDestination(const Context& ctx, const InstanceDigest& instance);

  // multiple.cc. Returns the list as written.
  Result<std::string> copyMultipleImages(const Context& ctx);
};

// What is to be done with a blob on its way.
struct blobRequest {
  bool isConfig = false;
  bool toEncrypt = false;
  bool needsDiffID = false;
  std::optional<int> layerIndex;  // absent for a configuration
  bool emptyLayer = false;
};
struct copiedBlob {
  BlobInfo info;          // as the manifest must describe it
  digest::Digest diffID;  // of the uncompressed layer, when it was asked for
};

// One single-platform image. single.cc fills it before the layers are copied; the layers only read it.
struct imageCopier {
  copier& c;
  ManifestUpdateOptions manifestUpdates;
  std::unique_ptr<::Image> src;
  ManifestBlob srcManifest;
  manifestConversionPlan conversionPlan;
  bool diffIDsAreNeeded = false;
  std::string cannotModifyManifestReason;        // empty: it may change
  bool canSubstituteBlobs = false;               // a blob with the same content may replace the source's
  const Algorithm* compressionFormat = nullptr;  // null: gzip
  std::optional<int> compressionLevel;
  bool requireCompressionFormatMatch = false;

  // single.cc
  Status updateEmbeddedDockerReference();
  bool noPendingManifestUpdates() const;
  // Whether the manifest that is written has a type for layers in this compression (null: none). One that is
  // not converted keeps the types that it has.
  bool canDescribe(const Algorithm* compression) const;
  Result<std::optional<copySingleImageResult>> compareImageDestinationManifestEqual(
      const Context& ctx, const InstanceDigest& target_instance);
  struct writtenManifest {
    std::string manifest;
    digest::Digest digest;
  };
  Result<writtenManifest> copyUpdatedConfigAndManifest(const Context& ctx,
                                                       const InstanceDigest& target_instance);
  Status copyConfig(const Context& ctx, ::Image& image);

  // layers.cc. Returns the compressions of the layers as written and fills manifestUpdates.
  Result<std::vector<const Algorithm*>> copyLayers(const Context& ctx);
  // The layers that the source wants copied, where they are not those of the manifest.
  Result<std::optional<std::vector<BlobInfo>>> replacedLayers(const Context& ctx);
  Result<std::vector<copiedBlob>> copySideBySide(const Context& ctx, const std::vector<BlobInfo>& layers);
  Result<copiedBlob> copyLayer(const Context& ctx, BlobInfo layer, const blobRequest& request,
                               progressPool& pool, const std::optional<reference::Named>& source_reference);
  Result<std::optional<copiedBlob>> reuseLayer(const Context& ctx, const BlobInfo& layer,
                                               const blobRequest& request, progressPool& pool,
                                               const std::optional<reference::Named>& source_reference);
  Result<std::optional<copiedBlob>> pullLayerPartially(const Context& ctx, const BlobInfo& layer,
                                                       const blobRequest& request, progressPool& pool);

  // blob.cc. `info` describes the source: digest, size or -1, type and annotations. The source belongs to the
  // context of `transfer`, which is cancelled when nothing more is wanted of it.
  Result<copiedBlob> copyBlobFromStream(const Context& ctx, Cancelable& transfer,
                                        std::unique_ptr<Reader> source, const BlobInfo& info,
                                        const blobRequest& request, progressBar& bar);
};

bool isOciEncrypted(std::string_view media_type);
bool isEncrypted(const ::Image& image);  // whether any layer is

// What a layer's type and annotations say about its compression.
struct compressionEdits {
  LayerCompression operation = LayerCompression::kKeep;
  const Algorithm* algorithm = nullptr;
};
Result<compressionEdits> compressionEditsFromBlobInfo(const BlobInfo& info);

BlobInfo updatedBlobInfoFromUpload(const BlobInfo& source, const UploadedBlob& uploaded);
BlobInfo updatedBlobInfoFromReuse(const BlobInfo& source, const ReusedBlob& reused);

Result<bool> shouldRequireCompressionFormatMatch(const Options& options);

}  // namespace copy
