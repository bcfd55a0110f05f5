// One single-platform manifest of any format behind one contract. A view never changes: UpdatedImage works on
// a copy.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "image/manifest/config.h"
#include "image/manifest/oci.h"
#include "image/manifest/schema1.h"
#include "image/manifest/schema2.h"
#include "image/types/types.h"

namespace view {

// The contract that ViewedImage forwards to, so code above it needs no switch on the format.
// Methods with a body give the answer that suits formats without the feature; a format that has it
// overrides them.
class genericManifest {
 public:
  virtual ~genericManifest() = default;
  virtual std::string manifestMIMEType() const = 0;
  virtual Result<std::string> serialize() const = 0;
  virtual BlobInfo ConfigInfo() const = 0;
  // Not const, like OCIConfig and Inspect, because a view may first have to fetch its
  // configuration and then keeps it.
  virtual Result<std::string> ConfigBlob(const Context& ctx) = 0;  // empty for schema 1
  virtual Result<manifest::ImageConfig> OCIConfig(const Context& ctx) = 0;
  virtual std::vector<BlobInfo> LayerInfos() const = 0;
  // Schema 1 overrides this because its manifest carries a repository name and tag. The other two
  // formats carry neither, so no reference can contradict them.
  virtual bool EmbeddedDockerReferenceConflicts(const reference::Named&) const { return false; }
  virtual Result<ImageInspectInfo> Inspect(const Context& ctx) = 0;
  // True tells the caller to fill in InformationOnly.LayerDiffIDs before it calls UpdatedImage.
  // Schema 1 overrides this, since its manifest has no diff IDs to put into a new configuration.
  virtual bool UpdatedImageNeedsLayerDiffIDs(const ManifestUpdateOptions&) const { return false; }
  virtual Result<std::unique_ptr<Image>> UpdatedImage(const Context& ctx,
                                                      const ManifestUpdateOptions& options) = 0;
  virtual bool SupportsEncryption() const { return false; }
  virtual bool CanChangeLayerCompression(std::string_view type) const = 0;
};

// An image that exists in memory only.
std::unique_ptr<Image> memoryImageFromManifest(std::unique_ptr<genericManifest> manifest);

// A converter makes a view of another format. It may rewrite the layer edits of its options to fit that
// format's layers.
using Converted = Result<std::unique_ptr<genericManifest>>;
using manifestConvertFn = std::function<Converted(const Context& ctx, ManifestUpdateOptions& options)>;

// Declared ahead because the conversions name each other's classes in their return types.
class manifestSchema2;
class manifestOCI1;

// Has no Configuration and so no pointer to a source: schema 1 keeps its history inside the
// manifest, and m is all that the view reads.
class manifestSchema1 : public genericManifest {
 public:
  explicit manifestSchema1(manifest::Schema1 manifest) : m(std::move(manifest)) {}
  // A constant, whatever type the manifest was served with.
  std::string manifestMIMEType() const override { return manifest::kSignedSchema1Type; }
  Result<std::string> serialize() const override { return m.Serialize(); }
  BlobInfo ConfigInfo() const override { return m.ConfigInfo(); }
  Result<std::string> ConfigBlob(const Context&) override { return std::string(); }
  Result<manifest::ImageConfig> OCIConfig(const Context& ctx) override;
  std::vector<BlobInfo> LayerInfos() const override;
  bool EmbeddedDockerReferenceConflicts(const reference::Named& name) const override;
  Result<ImageInspectInfo> Inspect(const Context&) override { return m.Inspect(nullptr); }
  bool UpdatedImageNeedsLayerDiffIDs(const ManifestUpdateOptions& options) const override;
  Result<std::unique_ptr<Image>> UpdatedImage(const Context& ctx,
                                              const ManifestUpdateOptions& options) override;
  bool CanChangeLayerCompression(std::string_view) const override { return true; }

  // Takes no Context, as there is no blob to fetch. The sizes and diff IDs that schema 1 lacks
  // come in through options.InformationOnly.
  Result<std::unique_ptr<manifestSchema2>> convertToManifestSchema2(ManifestUpdateOptions& options) const;

 private:
  manifest::Schema1 m;
};

// The configuration blob of a view: fetched from the source when it is first needed, or made by a conversion.
struct Configuration {
  // Borrowed, so it must outlive the view. manifestInstanceFromBlob sets this and leaves blob
  // empty, which puts the fetch off until somebody asks for the configuration.
  ImageSource* source = nullptr;
  // No value means not fetched yet, which is different from a blob that is empty.
  std::optional<std::string> blob;
  // `view` names the caller in messages.
  Result<std::string> Get(const Context& ctx, const BlobInfo& info, std::string_view view);
};

class manifestSchema2 : public genericManifest {
 public:
  manifestSchema2(Configuration configuration, manifest::Schema2 manifest)
      : configuration_(std::move(configuration)), m(std::move(manifest)) {}
  // Comes from the parsed manifest, while the other two views answer with a constant.
  std::string manifestMIMEType() const override { return m.MediaType; }
  Result<std::string> serialize() const override { return m.Serialize(); }
  BlobInfo ConfigInfo() const override { return m.ConfigInfo(); }
  Result<std::string> ConfigBlob(const Context& ctx) override;
  Result<manifest::ImageConfig> OCIConfig(const Context& ctx) override;
  std::vector<BlobInfo> LayerInfos() const override;
  Result<ImageInspectInfo> Inspect(const Context& ctx) override;
  Result<std::unique_ptr<Image>> UpdatedImage(const Context& ctx,
                                              const ManifestUpdateOptions& options) override;
  bool CanChangeLayerCompression(std::string_view type) const override {
    return m.CanChangeLayerCompression(type);
  }

  // Needs the configuration, hence the Context: the new image gets a rewritten one that holds just
  // the members OCI knows.
  Result<std::unique_ptr<manifestOCI1>> convertToManifestOCI1(const Context& ctx,
                                                              ManifestUpdateOptions& options);
  // Needs options.InformationOnly.Destination and fails when it is null: history steps without a
  // layer refer to an empty layer blob, which is uploaded there.
  Result<std::unique_ptr<manifestSchema1>> convertToManifestSchema1(const Context& ctx,
                                                                    ManifestUpdateOptions& options);

 private:
  Configuration configuration_;
  manifest::Schema2 m;
};

class manifestOCI1 : public genericManifest {
 public:
  manifestOCI1(Configuration configuration, manifest::OCI1 manifest)
      : configuration_(std::move(configuration)), m(std::move(manifest)) {}
  std::string manifestMIMEType() const override { return manifest::kOciManifestType; }
  Result<std::string> serialize() const override { return m.Serialize(); }
  BlobInfo ConfigInfo() const override { return m.ConfigInfo(); }
  Result<std::string> ConfigBlob(const Context& ctx) override;
  Result<manifest::ImageConfig> OCIConfig(const Context& ctx) override;
  std::vector<BlobInfo> LayerInfos() const override;
  Result<ImageInspectInfo> Inspect(const Context& ctx) override;
  Result<std::unique_ptr<Image>> UpdatedImage(const Context& ctx,
                                              const ManifestUpdateOptions& options) override;
  bool SupportsEncryption() const override { return true; }
  bool CanChangeLayerCompression(std::string_view type) const override {
    return m.CanChangeLayerCompression(type);
  }

  // The configuration keeps its bytes. A layer that schema 2 cannot hold is refused unless its
  // edit removes the obstacle: a zstd layer passes when the edit recompresses it to gzip, an
  // encrypted zstd layer when the edit decrypts it as well.
  Result<std::unique_ptr<manifestSchema2>> convertToManifestSchema2(ManifestUpdateOptions& options) const;

 private:
  Result<std::optional<std::vector<BlobInfo>>> layerEditsOfOCIOnlyFeatures(
      ManifestUpdateOptions& options) const;

  Configuration configuration_;
  manifest::OCI1 m;
};

}  // namespace view
