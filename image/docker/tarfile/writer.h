// Archives in the form that the Docker engine's "image save" writes and its "image load" reads. Each holds
// one or more images: a configuration and layers named by their digests, and "manifest.json" that says what
// belongs together. For old engines the same layers are also there as directories of links, and
// "repositories" names the topmost of them.
//
// A Writer produces one archive strictly forward, so it may feed a pipe. Each image is written through a
// Destination of its own; transports derive theirs from it.
#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/tar.h"
#include "base/task.h"
#include "image/manifest/schema2.h"
#include "image/types/types.h"

namespace docker::tarfile {

// An element of "manifest.json".
struct ManifestItem {
  std::string Config;                                                  // the names of archive members
  std::vector<std::string> RepoTags;                                   // "docker.io/library/app:latest"
  std::vector<std::string> Layers;                                     // base layer first
  std::string Parent;                                                  // other writers' only
  std::map<digest::Digest, manifest::Schema2Descriptor> LayerSources;  // other writers' only

  static constexpr auto JsonFields() {
    using T = ManifestItem;
    return std::tuple(Field("Config", &T::Config), Field("RepoTags", &T::RepoTags),
                      Field("Layers", &T::Layers), Field("Parent", &T::Parent, OmitEmpty),
                      Field("LayerSources", &T::LayerSources, OmitEmpty));
  }
};

// Any thread may call it; members of the archive never interleave.
class Writer {
 public:
  // The sink is borrowed and stays open. One that `may_block` for as long as its reader likes, as a pipe
  // does, is written only during a call.
  explicit Writer(::Writer& sink, bool may_block = true) : may_block_(may_block), tar_(std::in_place, sink) {}

  // Writes what lists the images and ends the archive. Everything fails afterwards.
  Status Close();

  // A blob with known digest and size; one that the archive holds already is not read.
  Result<UploadedBlob> PutBlob(Reader& stream, const BlobInfo& info, bool is_config);
  // The same for a layer that waits in a temporary file. A large one is moved into the archive while the
  // caller prepares the next; if that fails, so does whatever is to be written after it, Close included.
  Result<UploadedBlob> PutSpooledLayer(std::unique_ptr<Reader> spooled, const BlobInfo& info);
  // The blob when the archive holds it.
  Result<std::optional<UploadedBlob>> FindBlob(const digest::Digest& digest);
  // Completes an image whose blobs are there.
  Status PutImage(const manifest::Schema2& manifest, const std::vector<reference::Named>& tags);

 private:
  using LayerConfig = std::map<std::string, json::Raw>;

  Status checkOpen() const;
  std::optional<UploadedBlob> findLocked(const digest::Digest& digest) const;
  Status beginFileLocked(const std::string& path, int64_t size);
  Status sendContent(const std::string& path, int64_t size, Reader& stream);
  Status sendFileLocked(const std::string& path, int64_t size, Reader& stream);
  Status sendBytesLocked(const std::string& path, std::string bytes);
  Status sendSymlinkLocked(const std::string& path, const std::string& target);
  Status writeLegacyMetadataLocked(const std::vector<manifest::Schema2Descriptor>& layers,
                                   const digest::Digest& config, const std::vector<reference::Named>& tags);
  Status ensureSingleLegacyLayerLocked(const std::string& id, const digest::Digest& layer,
                                       std::string config);
  Status ensureManifestItemLocked(const std::vector<manifest::Schema2Descriptor>& layers,
                                  const digest::Digest& config, const std::vector<reference::Named>& tags);

  const bool may_block_;
  std::mutex mutex_;                         // over all that follows
  std::optional<tar::ArchiveWriter> tar_;    // until the archive is closed
  std::map<digest::Digest, int64_t> blobs_;  // with their sizes
  std::map<digest::Digest, std::string> configs_;
  std::map<std::string, std::map<std::string, std::string>> repositories_;  // name, tag, legacy ID
  std::set<std::string> legacy_layers_;
  std::optional<std::vector<ManifestItem>> manifest_;
  std::map<digest::Digest, size_t> manifest_by_config_;
  Task move_;  // of the last spooled layer; tar_ is its own until it is joined
};

// Writes one image into an archive. Transports add Reference, Close and Commit.
class Destination : public ImageDestination {
 public:
  // The archive is borrowed. Without a tag the image gets none.
  Destination(const SystemContext& sys, Writer& archive, std::optional<reference::Named> tag,
              LayerCompression desired_compression = LayerCompression::kDecompress,
              bool must_match_os = false);

  void AddRepoTags(const std::vector<reference::Named>& tags);

  Result<UploadedBlob> PutBlobWithOptions(const Context& ctx, Reader& stream, const BlobInfo& info,
                                          const PutBlobOptions& options) override;
  Result<std::optional<ReusedBlob>> TryReusingBlobWithOptions(const Context& ctx, const BlobInfo& info,
                                                              const TryReusingBlobOptions& options) override;
  Status PutManifest(const Context& ctx, std::string_view manifest, const InstanceDigest& instance) override;

 private:
  const SystemContext& sys_;
  Writer& archive_;
  std::vector<reference::Named> repo_tags_;
};

}  // namespace docker::tarfile
