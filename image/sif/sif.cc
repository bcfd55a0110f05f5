/*
 * Serves a SIF file through the image interfaces as one layer, one configuration and one manifest,
 * all made when a source is opened. NewReference resolves the path, and the reference keeps both
 * forms: the typed one for its text and for opening, the resolved one for policy lookups.
 * NewImageSource unpacks the file into a temporary directory, hashes the resulting archive, and
 * builds the configuration and the manifest from that digest. The source then answers from those
 * finished texts and the archive on disk until Close deletes the directory.
 */
#include "image/sif/sif.h"

#include "base/json.h"
#include "base/log.h"
#include "base/text.h"
#include "image/directory/explicit_path.h"
#include "image/manifest/config.h"
#include "image/manifest/manifest.h"
#include "image/manifest/oci_types.h"
#include "image/sif/convert.h"

namespace sif {

namespace {

class sifTransport : public ImageTransport {
 public:
  std::string Name() const override { return "sif"; }
  Result<ImageReferencePtr> ParseReference(std::string_view text) const override {
    return NewReference(std::string(text));
  }
  Status ValidatePolicyConfigurationScope(std::string_view scope) const override {
    return directory::ValidateScope(scope);
  }
};

class sifReference : public ImageReference {
 public:
  sifReference(std::string file, std::string resolved_file)
      : file_(std::move(file)), resolved_file_(std::move(resolved_file)) {}

  const ImageTransport& Transport() const override { return sif::Transport(); }
  std::string StringWithinTransport() const override { return file_; }
  std::optional<reference::Named> DockerReference() const override { return {}; }
  std::string PolicyConfigurationIdentity() const override { return resolved_file_; }
  std::vector<std::string> PolicyConfigurationNamespaces() const override {
    return directory::ParentDirectories(resolved_file_);
  }
  std::vector<std::string> LocalPaths() const override { return {resolved_file_}; }
  Result<std::unique_ptr<ImageSource>> NewImageSource(const Context& ctx,
                                                      const SystemContext& sys) const override;
  Result<std::unique_ptr<ImageDestination>> NewImageDestination(const Context&,
                                                                const SystemContext&) const override {
    return Errorf("\"sif:\" locations can only be read from, not written to");
  }
  Status DeleteImage(const Context&, const SystemContext&) const override {
    return Errorf("Deleting images not implemented for sif: images");
  }

 private:
  const std::string file_;           // as the user typed it
  const std::string resolved_file_;  // the same file, explicitly
};

class sifImageSource : public ImageSource {
 public:
  sifImageSource(ImageReferencePtr reference, TemporaryDirectory directory, std::string layer_file,
                 BlobInfo layer, std::string config, std::string manifest)
      : reference_(std::move(reference)),
        directory_(std::move(directory)),
        layer_file_(std::move(layer_file)),
        layer_(std::move(layer)),
        config_(std::move(config)),
        config_digest_(digest::FromBytes(config_)),
        manifest_(std::move(manifest)) {}
  ImageReferencePtr Reference() const override { return reference_; }
  // Afterwards GetBlob can no longer open the layer, while the manifest and the configuration
  // still come from memory.
  Status Close() override { return RemoveAll(directory_.Path()); }
  // Holds because the members are const and each GetBlob call makes a reader of its own, so no
  // read position is shared.
  bool HasThreadSafeGetBlob() const override { return true; }

  Result<ManifestBlob> GetManifest(const Context&, const InstanceDigest& instance) override {
    if (instance) return Errorf("manifest lists are not supported by the sif transport");
    return ManifestBlob{manifest_, manifest::kOciManifestType};
  }

  Result<BlobStream> GetBlob(const Context&, const BlobInfo& info, BlobInfoCache&) override {
    if (info.Digest == config_digest_) {
      return BlobStream{std::make_unique<StringReader>(config_), static_cast<int64_t>(config_.size())};
    }
    if (info.Digest == layer_.Digest) {
      return BlobStream{TRY(OpenFile(layer_file_), "opening {}", Quote(layer_file_)), layer_.Size};
    }
    return Errorf("no blob with digest {} found", Quote(info.Digest.String()));
  }

 private:
  const ImageReferencePtr reference_;
  const TemporaryDirectory directory_;
  const std::string layer_file_;
  const BlobInfo layer_;
  const std::string config_;
  // Computed from config_ in the constructor, so it must stay declared below it: members are
  // initialized in the order of their declaration, whatever the initializer list says.
  const digest::Digest config_digest_;
  const std::string manifest_;
};

Result<BlobInfo> getBlobInfo(const std::string& path) {
  const auto file = TRY(OpenFile(path), "opening {} for reading", Quote(path));
  LogDebug("Computing a digest of the SIF conversion output...");
  digest::Hasher hasher;
  // The digest is taken while the file is copied into this writer, and the size is the count that
  // the copy returns, so both describe the same bytes.
  FunctionWriter writer([&](std::string_view data) -> Status {
    hasher.Update(data);
    return {};
  });
  BlobInfo info;
  info.Size = TRY(Copy(writer, *file), "reading {}", Quote(path));
  info.Digest = hasher.Sum();
  LogDebug("... finished computing the digest of the SIF conversion output");
  return info;
}

std::string configuration(const SifFile& sif, const digest::Digest& layer, std::vector<std::string> command) {
  // Taken from the file's header and not from the clock, so converting the same file later does
  // not give a newer creation time.
  const Time created = Time::FromUnix(sif.Modified()).Local();
  manifest::ImageConfig config;
  config.Created = created;
  config.Architecture = sif.Architecture();
  config.OS = "linux";
  config.Config.Cmd = std::move(command);
  // This list wants digests of uncompressed layers. The archive is written without compression, so
  // the digest of the blob serves here too.
  config.RootFS = {"layers", {layer}};
  // Two steps for one layer: the second is marked as empty, so that the number of steps with a
  // layer matches the single entry in RootFS.
  config.History = {
      {.Created = created,
       .CreatedBy = fmt::format("/bin/sh -c #(nop) ADD file:{} in /", layer.Encoded()),
       .Comment = "imported from SIF, uuid: " + sif.Id()},
      {.Created = created, .CreatedBy = "/bin/sh -c #(nop) CMD [\"bash\"]", .EmptyLayer = true}};
  return json::Encode(config);
}

// Each step needs the one before it: the layer's digest goes into the configuration, and the
// digest and size of the encoded configuration go into the manifest. The configuration must
// therefore not change once the manifest has been built.
Result<std::unique_ptr<ImageSource>> sifReference::NewImageSource(const Context& ctx,
                                                                  const SystemContext& sys) const {
  const SifFile sif = TRY(SifFile::Open(file_), "loading SIF file");
  TemporaryDirectory directory =
      TRY(MkDirBigFileTemp(sys.BigFilesTemporaryDir, "sif"), "creating temp directory");
  Elements elements =
      TRY(convertSIFToElements(ctx, sif, directory.Path()), "converting rootfs from SquashFS to Tarball");
  BlobInfo layer = TRY(getBlobInfo(elements.layer), "gathering blob information");
  std::string config = configuration(sif, layer.Digest, std::move(elements.command));
  const manifest::ImageManifest manifest{
      .SchemaVersion = 2,
      .MediaType = manifest::kOciManifestType,
      .Config = {.MediaType = manifest::kOciConfigType,
                 .Digest = digest::FromBytes(config),
                 .Size = static_cast<int64_t>(config.size())},
      .Layers = {{{.MediaType = manifest::kOciLayerType, .Digest = layer.Digest, .Size = layer.Size}}}};
  // The source takes over the directory because the layer's archive lies in it and is opened again
  // for each request. The manifest holds its own copies of digests and sizes, so moving the layer
  // and the configuration here does not disturb its encoding.
  return std::make_unique<sifImageSource>(shared_from_this(), std::move(directory), std::move(elements.layer),
                                          std::move(layer), std::move(config), json::Encode(manifest));
}

}  // namespace

const ImageTransport& Transport() {
  // Made on the first call and kept until the program ends, so references can hand it out without
  // owning it.
  static const sifTransport transport;
  return transport;
}

Result<ImageReferencePtr> NewReference(const std::string& file) {
  std::string resolved = TRY(directory::ResolvePathToFullyExplicit(file));
  return std::make_shared<sifReference>(file, std::move(resolved));
}

}  // namespace sif
