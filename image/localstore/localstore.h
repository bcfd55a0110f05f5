// The transport "vantor-storage": images in the local store, where every layer is an unpacked tree that all
// images share.
//
//   vantor-storage:[driver@/graph/root+/run/root:options]name:tag@ID      every part is optional
//
// On the way in, blobs are staged as files (destination.cc) or found in the store (reuse.cc), become layers
// in the manifest's order while later ones still arrive (layers.cc), and get an image record (commit.cc). On
// the way out (source.cc) layers are plain tar streams, since the store keeps no compressed form.
//
// Parsing a reference opens its store. An ordinary user's process must be in its user namespace by then.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "image/types/types.h"
#include "storage/store/store.h"

namespace localstore {

inline constexpr char kTransportName[] = "vantor-storage";

inline constexpr Sentinel ErrBadStorageReference{"invalid reference"};
inline constexpr Sentinel ErrRelativeStorePath{"path name is not absolute"};
inline constexpr Sentinel ErrStagedBlobSizeMismatch{"blob size mismatch"};
inline constexpr const Sentinel& ErrImageNotInStore = storage::ErrIDNotAnImage;

using StorePtr = std::shared_ptr<storage::Store>;

// The setters are for a program's set-up; the rest may be called by any thread. Every reference has an object
// of its own that holds its store: compare transports by name.
class StoreTransport : public ImageTransport {
 public:
  std::string Name() const override { return kTransportName; }
  Result<ImageReferencePtr> ParseReference(std::string_view text) const override;
  Status ValidatePolicyConfigurationScope(std::string_view scope) const override;

  // The same in a given store: a store that the text names is ignored.
  Result<ImageReferencePtr> ParseStoreReference(const StorePtr& store, std::string_view text) const;
  // A name with a tag or a digest, a full ID, or both.
  Result<ImageReferencePtr> NewStoreReference(const StorePtr& store, std::optional<reference::Named> name,
                                              std::string id) const;

  // The store of references that name none: that of storage.conf, opened on first use, unless one was set.
  Result<StorePtr> GetStore() const;
  StorePtr GetStoreIfSet() const;
  void SetStore(StorePtr store);

  // The ID maps with which stores are opened.
  const storage::idtools::IDMapList& DefaultUIDMap() const { return default_uid_map_; }
  const storage::idtools::IDMapList& DefaultGIDMap() const { return default_gid_map_; }
  void SetDefaultUIDMap(storage::idtools::IDMapList map) { default_uid_map_ = std::move(map); }
  void SetDefaultGIDMap(storage::idtools::IDMapList map) { default_gid_map_ = std::move(map); }

  // The stored image that a reference of any transport stands for; else ErrImageNotKnown.
  Result<storage::Image> GetImage(const ImageReference& reference) const;
  Result<storage::Image> GetStoreImage(storage::Store& store, const ImageReference& reference) const;

 private:
  Result<StorePtr> openSpecifiedStore(std::string_view specifier) const;

  mutable std::mutex mutex_;
  mutable StorePtr store_;
  storage::idtools::IDMapList default_uid_map_, default_gid_map_;
};

StoreTransport& Transport();

}  // namespace localstore
