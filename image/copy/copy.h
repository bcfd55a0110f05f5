// The copy engine: any image, from anywhere to anywhere.
//
//   const std::string manifest = TRY(copy::Image(ctx, policy, *destination, *source, options));
//
// One call copies one image, or a manifest list with its instances. The trust policy is asked first; then the
// layers go over side by side, each reused where the destination has it already, else read, verified and, as
// asked, decrypted, compressed anew and encrypted on the way, all in one pass; then the configuration, the
// manifest (in another format when the destination refuses the first) and the signatures. Nothing becomes
// visible at destinations that can hold it back before all of that has succeeded.
//
// Any number of calls may run at once. Nothing is tried again: whoever wants that calls again, and the blobs
// that arrived are found there.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/context.h"
#include "base/task.h"
#include "image/signature/policy_context.h"
#include "image/signature/signer.h"
#include "image/types/types.h"
#include "mirkal/config/config.h"

namespace copy {

// Which images of a manifest list are copied.
enum class ImageListSelection : int {
  kSystemImageOnly = 0,     // the one for the current platform, as a single image
  kAllImages = 1,           // all, and the list
  kCopySpecificImages = 2,  // those in Options::Instances, and the list, which goes on naming all
};

struct OptionCompressionVariant {
  const compression::Algorithm* Algorithm = nullptr;
  std::optional<int> Level;  // absent: the algorithm's default
};

enum class ProgressEvent : unsigned {
  kArtifactStarted = 0,
  kArtifactRead = 1,
  kArtifactDone = 2,     // also after a failure
  kArtifactSkipped = 3,  // the destination had it already; the only event of such a blob
};
struct ProgressProperties {
  ProgressEvent Event = ProgressEvent::kArtifactStarted;
  BlobInfo Artifact;          // as the source describes it
  uint64_t Offset = 0;        // bytes handed to the destination so far
  uint64_t OffsetUpdate = 0;  // since the event before
};

inline constexpr int64_t defaultMaxParallelDownloads = 6;

struct Options {
  // Signatures. New ones are added to those of the source, one by each signer: first the caller's, then one
  // with the OpenPGP key SignBy, then one with the sigstore key file.
  bool RemoveSignatures = false;              // leave those of the source behind
  std::vector<signature::Signer*> Signers{};  // borrowed
  std::string SignBy{};                       // fingerprint
  Secret SignPassphrase{};
  std::string SignBySigstorePrivateKeyFile{};
  std::optional<Secret> SignSigstorePrivateKeyPassphrase{};
  // What new signatures claim the image to be; needs a tag or a digest. Absent: the destination's name.
  std::optional<reference::Named> SignIdentity{};

  // Where people read what happens; null: nowhere. Live bars are drawn when it is a FileWriter on a terminal.
  Writer* ReportWriter = nullptr;
  SystemContext SourceCtx{};
  SystemContext DestinationCtx{};  // also: how layers are compressed, and which blob cache is used

  // Events for programs, never two at once; a slow receiver slows the copy. Only with an interval above 0,
  // which is the least time between two kArtifactRead of a blob.
  std::function<void(const ProgressProperties&)> Progress{};
  std::chrono::nanoseconds ProgressInterval{0};

  bool PreserveDigests = false;         // fail where a manifest would have to change
  std::string ForceManifestMIMEType{};  // for a list: its counterpart. Empty: whatever fits best

  copy::ImageListSelection ImageListSelection = copy::ImageListSelection::kSystemImageOnly;
  std::vector<digest::Digest> Instances{};
  OptionalBool PreferGzipInstances = OptionalBool::kUnset;

  std::optional<mirkal::EncryptConfig> OciEncryptConfig{};
  // Absent: none; an empty list: every layer. Negative numbers count from the last layer (-1).
  std::optional<std::vector<int>> OciEncryptLayers{};
  std::optional<mirkal::DecryptConfig> OciDecryptConfig{};  // absent: encrypted layers stay as they are

  // How many blobs are on their way at once, where both ends allow more than one: a limit shared with other
  // calls, else one of this call (0: defaultMaxParallelDownloads).
  Semaphore* ConcurrentBlobCopiesSemaphore = nullptr;
  unsigned MaxParallelDownloads = 0;

  // Look first whether the destination has exactly this image; then nothing is copied.
  bool OptimizeDestinationImageAlreadyExists = false;
  bool DownloadForeignLayers = false;  // copy layers with URLs also where the URLs would do
  // With kAllImages: add an image in each of these compressions for every platform that has none.
  std::vector<OptionCompressionVariant> EnsureCompressionVariantsExist{};
  bool ForceCompressionFormat = false;  // reuse no layer in another compression than DestinationCtx asks for
};

// Returns the manifest as it was written (of a list: the list). When both ends were closed badly after a
// successful copy, the error holds it, as a NotClosedError.
Result<std::string> Image(const Context& ctx, signature::PolicyContext& policy,
                          const ImageReference& destination, const ImageReference& source,
                          const Options& options = {});

// The image was copied and committed, but an end could not be closed.
struct NotClosedError {
  std::string text;
  std::string manifest;
  std::string Message() const { return text; }
};

}  // namespace copy
