// The image records of one directory: "images.json" under "images.lock", and a directory of big data for each
// image. The store front opens one that it writes, and a read-only one for each additional image store.
// Locks, lookup, names, flags and deletion are those of storage/records/. An unknown image is
// ErrImageNotKnown.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "storage/records/item_store.h"
#include "storage/types/options.h"

namespace storage::images {

class ImageStore final : public records::ItemStore<Image> {
 public:
  ImageStore(const std::string& dir, std::shared_ptr<lockfile::LockFile> lock);  // see newImageStore

  std::vector<Image> Images() const { return copies(); }
  // By its own digest or that of one of its manifests. ErrImageNotKnown instead of an empty list.
  Result<std::vector<Image>> ByDigest(const digest::Digest& digest) const;
  Result<int64_t> BigDataSize(const std::string& id, const std::string& key) const;  // or ErrSizeNotKnown
  // As it is recorded, or ErrDigestNotKnown.
  Result<digest::Digest> BigDataDigest(const std::string& id, const std::string& key) const;

  // An empty ID asks for a random one. ErrIDInUse, ErrNameInUse; a failure leaves no image.
  Result<Image> create(const std::string& id, const records::NameList& names, const std::string& layer,
                       const ImageOptions& options);
  // An item whose key begins with "manifest" needs the function, and the image is found by its digest.
  Status SetBigData(const std::string& id, const std::string& key, std::string_view data,
                    const ManifestDigester& digest_manifest);
  Status addMappedTopLayer(const std::string& id, const std::string& layer);
  Status removeMappedTopLayer(const std::string& id, const std::string& layer);

 private:
  Error notFound(const std::string& id) const override;
  Error nameClash() const override { return ErrImageNameClash; }
  Status prepare(Image& image) const override;
  void clearIndexes() override { bydigest_.Clear(); }
  void index(Image& image) override;
  void unindex(Image& image) override;
  void named(Image& image, const std::string& name) override;

  Status writeFirstItems(Image& image, const ImageOptions& options);
  Result<bool> setItem(Image& image, const std::string& key, std::string_view data,
                       const digest::Digest& digest);

  records::DigestIndex<Image> bydigest_;
};

// Loaded, and with no lock held. Where two images have one name the later keeps it; a read-only store fails
// with ErrImageNameClash.
Result<std::shared_ptr<ImageStore>> newImageStore(const std::string& dir);
Result<std::shared_ptr<ImageStore>> newROImageStore(const std::string& dir);

bool bigDataNameIsManifest(std::string_view key);

}  // namespace storage::images
