// An image on its way into the store. For the files of this folder.
//
// Layers are shared between images under an ID that is computed from what is known of them, so everything
// here turns on what may be believed. A DiffID that we computed holds wherever its blob is used. A table of
// contents (TOC) describes the tree, but the blob digest beside it in a manifest is only a claim: what is
// known by TOC is kept by the layer's index, and never under a blob's digest.
#pragma once

#include <atomic>
#include <map>
#include <mutex>

#include "base/file.h"
#include "image/localstore/reference.h"
#include "image/manifest/manifest.h"
#include "storage/chunked/toc/toc.h"

namespace localstore {

class storageImageDestination : public ImageDestination {
 public:
  storageImageDestination(std::shared_ptr<const storageReference> reference, TemporaryDirectory directory);

  ImageReferencePtr Reference() const override { return reference_; }
  // Discards what is staged. Layers that have been committed stay.
  Status Close() override;

  Result<UploadedBlob> PutBlobWithOptions(const Context& ctx, Reader& stream, const BlobInfo& info,
                                          const PutBlobOptions& options) override;
  bool SupportsPutBlobPartial() const override { return true; }
  Result<UploadedBlob> PutBlobPartial(const Context& ctx, BlobChunkAccessor& accessor, const BlobInfo& info,
                                      const PutBlobPartialOptions& options) override;
  Result<std::optional<ReusedBlob>> TryReusingBlobWithOptions(const Context& ctx, const BlobInfo& info,
                                                              const TryReusingBlobOptions& options) override;
  Status PutManifest(const Context& ctx, std::string_view manifest, const InstanceDigest& instance) override;
  Status PutSignaturesWithFormat(const Context& ctx, const std::vector<Signature>& signatures,
                                 const InstanceDigest& instance) override;
  Status Commit(const Context& ctx, UnparsedImage& top_level) override;

 private:
  using Reuse = std::optional<ReusedBlob>;

  struct addedLayerInfo {
    digest::Digest digest;
    bool emptyLayer = false;
  };
  struct stagedFile {
    std::string path;
    int64_t size = 0;
    bool copyOfLayer = false;  // made from the store, and no blob of the image
  };
  // A layer is identified by its DiffID where that is known, else by its TOC.
  struct trustedLayerIdentityData {
    digest::Digest diffID, tocDigest;
    digest::Digest blobDigest;  // only if that blob is known to have this DiffID
    bool ByTOC() const { return diffID.Empty(); }
    std::string String() const;
  };
  struct imageIDs {
    std::string preferred;  // empty: a random one
    std::string bound;      // if another image has that one; empty: fail then
  };

  storage::Store& store() const { return reference_->Store(); }

  // destination.cc: blobs arrive.
  Result<UploadedBlob> putBlobToPendingFile(const Context& ctx, Reader& stream, const BlobInfo& info,
                                            BlobInfoCache& cache);
  std::string computeNextBlobCacheFile();
  Status recordPartialPut(const BlobInfo& info, const PutBlobPartialOptions& options,
                          const storage::drivers::DriverWithDifferOutput& output);
  Result<std::string> getConfigBlob(const BlobInfo& info) const;

  // reuse.cc: or are here already. All but the first are called with the lock.
  Result<Reuse> tryReusingBlobAsPending(const BlobInfo& info, const TryReusingBlobOptions& options);
  Result<Reuse> reuseAdditionalLayer(const BlobInfo& info, const TryReusingBlobOptions& options);
  Result<Reuse> reuseSameBlob(const BlobInfo& info);
  Result<Reuse> reuseByCachedDiffID(const BlobInfo& info, const TryReusingBlobOptions& options);
  Result<Reuse> reuseByTOC(const BlobInfo& info, const TryReusingBlobOptions& options);

  // layers.cc: they become layers, by one task at a time.
  std::optional<trustedLayerIdentityData> layerIdentity(int index, const digest::Digest& blob);
  Result<trustedLayerIdentityData> findLayerIdentity(int index, const BlobInfo& blob);
  Status queueOrCommit(const Context& ctx, int index, const addedLayerInfo& info);
  Status replaceIfLost(const std::string& layer);
  // False when the layer has to wait for the manifest.
  Result<bool> commitLayer(const Context& ctx, int index, const addedLayerInfo& info, int64_t size);
  struct newLayer {
    int index;
    std::string id, parent;
    trustedLayerIdentityData identity;
  };
  Result<bool> createNewLayer(const Context& ctx, const newLayer& layer);
  Result<bool> applyPartialPull(const newLayer& layer, storage::drivers::DriverWithDifferOutput& output);
  Status applyWholeBlob(const Context& ctx, const newLayer& layer);
  Result<std::string> copyStoredLayer(const Context& ctx, trustedLayerIdentityData& identity);
  Result<digest::Digest> untrustedLayerDiffID(int index);

  // commit.cc: and an image.
  Status checkNamedDigest(std::string_view top_level) const;
  void followConversion(const std::vector<manifest::LayerInfo>& layers);
  Result<std::string> commitAllLayers(const Context& ctx, const std::vector<manifest::LayerInfo>& layers);
  Result<storage::ImageOptions> imageOptions(const manifest::Manifest& parsed,
                                             const std::string& top_level) const;
  Result<imageIDs> computeID(const manifest::Manifest& parsed, const std::string& top_layer);

  const std::shared_ptr<const storageReference> reference_;
  TemporaryDirectory directory_;
  std::atomic<int32_t> next_temp_file_id_ = 0;
  storage::chunked::toc::Allowance tables_;  // of the partial pulls

  // Put after the last blob, by one thread.
  std::string manifest_;
  digest::Digest manifest_digest_;
  std::string signatures_;
  std::map<digest::Digest, std::string> signatureses_;
  storageImageMetadata metadata_;

  // Of the one task that commits layers.
  std::map<int, std::string> index_to_storage_id_;
  Budget owners_{limits::kImageOwners, "users and groups in the layers of an image"};
  std::optional<std::vector<digest::Digest>> untrusted_diff_id_values_;

  // For all below, until the manifest is put. The search for reuse waits for the store while it holds it:
  // never take it with a stream of the store open.
  std::mutex lock_;
  int current_index_ = 0;  // whoever delivers this layer commits it, and those that wait behind it
  std::map<int, addedLayerInfo> index_to_added_layer_info_;
  std::map<int, digest::Digest> index_to_diff_id_, index_to_toc_digest_;
  std::map<int, storage::drivers::DriverWithDifferOutput> diff_outputs_;
  std::map<int, std::unique_ptr<storage::AdditionalLayer>> index_to_additional_layer_;
  std::map<digest::Digest, digest::Digest> blob_diff_ids_;
  std::map<digest::Digest, stagedFile> files_;
};

// A new file of the staging directory. It is never synced: it does not outlive the copy.
Result<std::unique_ptr<FileWriter>> createStagingFile(const std::string& path);

// The first stored layer of a digest that may be copied onto any parent; none is no failure. It is one whose
// own stream the store has. The tree of any other was made for its parent: packed anew, it may have lost what
// it hid there.
using LayersByDigest = Result<std::vector<storage::Layer>> (storage::Store::*)(const digest::Digest&);
Result<std::optional<storage::Layer>> reusableLayer(storage::Store& store, LayersByDigest lookup,
                                                    const digest::Digest& digest);

// The value under a key, or null.
template <class Map>
auto* lookup(Map& map, const typename Map::key_type& key) {
  const auto found = map.find(key);
  return found == map.end() ? nullptr : &found->second;
}

}  // namespace localstore
