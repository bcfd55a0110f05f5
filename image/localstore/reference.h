// A reference into one store, and how an image is laid out there. For the files of this folder.
#pragma once

#include <map>
#include <vector>

#include "base/json.h"
#include "image/localstore/localstore.h"

namespace localstore {

class storageReference : public ImageReference {
 public:
  storageReference(std::shared_ptr<const StoreTransport> transport, std::optional<reference::Named> named,
                   std::string id);

  const ImageTransport& Transport() const override { return *transport_; }
  std::string StringWithinTransport() const override;
  std::optional<reference::Named> DockerReference() const override { return named_; }
  std::string PolicyConfigurationIdentity() const override;
  std::vector<std::string> PolicyConfigurationNamespaces() const override;
  std::vector<std::string> LocalPaths() const override { return {}; }
  Result<std::unique_ptr<Image>> NewImage(const Context& ctx, const SystemContext& sys) const override;
  Result<std::unique_ptr<ImageSource>> NewImageSource(const Context& ctx,
                                                      const SystemContext& sys) const override;
  Result<std::unique_ptr<ImageDestination>> NewImageDestination(const Context& ctx,
                                                                const SystemContext& sys) const override;
  Status DeleteImage(const Context& ctx, const SystemContext& sys) const override;

  storage::Store& Store() const { return *store_; }
  const std::string& ID() const { return id_; }  // may be empty
  std::shared_ptr<const storageReference> WithID(std::string id) const;
  // How a user names an image of this store.
  std::string NameOf(const storage::Image& image) const;

  // The image that is meant. Its Digest is the one asked for, else its manifest's.
  Result<storage::Image> resolveImage(const SystemContext& sys) const;

 private:
  std::optional<storage::Image> findByName(const SystemContext& sys) const;
  std::string nameAndID() const;
  std::string storeName() const;
  std::string policyStore() const;

  const std::shared_ptr<const StoreTransport> transport_;
  const StorePtr store_;
  const std::optional<reference::Named> named_;  // with a tag or a digest
  const std::string id_;
};

// ---- The big data and metadata of an image. Its other blobs stand under their digests ----

inline constexpr char kManifestKey[] = "manifest";      // the one written last
inline constexpr char kSignaturesKey[] = "signatures";  // its signatures, one behind the other
Result<std::string> manifestBigDataKey(const digest::Digest& digest);
Result<std::string> signatureBigDataKey(const digest::Digest& instance);

// Where the signatures are to be cut apart.
struct storageImageMetadata {
  std::vector<int64_t> SignatureSizes;
  std::map<digest::Digest, std::vector<int64_t>> SignaturesSizes;
  static constexpr auto JsonFields() {
    return std::tuple(Field("signature-sizes", &storageImageMetadata::SignatureSizes, OmitEmpty),
                      Field("signatures-sizes", &storageImageMetadata::SignaturesSizes, OmitEmpty));
  }
};

// Of a layer that is known by its table of contents alone: the DiffID that its first image claimed.
inline constexpr char kExpectedLayerDiffIDFlag[] = "expected-layer-diffid";

// What a configuration says of its image's layers, the base first. Nothing has checked it.
Result<std::vector<digest::Digest>> claimedDiffIDs(std::string_view config);

// ---- Streams of the store, which takes no context ----

// The plain tar stream of a layer. It holds the store's lock: destroy it before the next call to the store.
Result<std::unique_ptr<Reader>> plainDiff(const Context& ctx, storage::Store& store,
                                          const std::string& layer);

}  // namespace localstore
