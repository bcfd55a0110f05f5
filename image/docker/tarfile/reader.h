// Reads the archives of image/docker/tarfile/writer.h, also those of other writers: only "manifest.json" and
// what it names is looked at.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/file.h"
#include "image/docker/tarfile/writer.h"
#include "image/types/types.h"

namespace docker::tarfile {

// An open archive. It never changes after it was made, so several sources and threads may read from it at
// once.
class Reader {
 public:
  // An uncompressed file is read in place. What is compressed or cannot be read twice goes into a temporary
  // file, which is removed by Close or with the Reader.
  static Result<std::unique_ptr<Reader>> FromFile(const Context& ctx, const SystemContext& sys,
                                                  const std::string& path);
  static Result<std::unique_ptr<Reader>> FromStream(const Context& ctx, const SystemContext& sys,
                                                    std::unique_ptr<::Reader> stream);
  Status Close();

  const std::vector<ManifestItem>& Manifest() const { return manifest_; }

  struct Chosen {
    const ManifestItem* item;
    std::optional<size_t> tag;  // its position in RepoTags, when the item was chosen by it
  };
  // By a tag, by a position, or, without both, the only one there is.
  Result<Chosen> ChooseManifestItem(const std::optional<reference::Named>& ref,
                                    std::optional<size_t> source_index) const;

  // The content of a member, or of what it links to.
  struct Component {
    std::unique_ptr<::Reader> stream;
    int64_t size;
  };
  Result<Component> OpenComponent(const std::string& path) const;
  Result<std::string> ReadComponent(const std::string& path, int64_t limit) const;

 private:
  struct Member {
    std::string name;  // as it is stored
    std::string link;  // of a symbolic link
    char type;
    int64_t offset, size;
  };

  Reader(std::shared_ptr<FileReader> file, std::optional<TemporaryFile> temporary)
      : file_(std::move(file)), temporary_(std::move(temporary)) {}
  static Result<std::unique_ptr<Reader>> open(std::shared_ptr<FileReader> file,
                                              std::optional<TemporaryFile> temporary);
  Status scan();
  Status findTags();
  Result<const Member*> find(const std::string& path) const;

  std::shared_ptr<FileReader> file_;  // null when closed
  std::optional<TemporaryFile> temporary_;
  std::map<std::string, Member> members_;  // by clean name; the first of a name counts
  Status scanned_;                         // what kept the scan from the end of the archive
  std::vector<ManifestItem> manifest_;
  std::map<std::string, Chosen> tags_;  // by normalized name; the first of a name counts
  Status tags_found_;                   // what kept the search from the end of the manifest
};

// One image of an archive. Layers are served uncompressed, however they are stored. Transports add Reference.
class Source : public ImageSource {
 public:
  // Closes the archive when it is its only owner.
  Source(std::shared_ptr<Reader> archive, bool close_archive, std::optional<reference::Named> ref,
         std::optional<size_t> source_index)
      : archive_(std::move(archive)),
        close_archive_(close_archive),
        ref_(std::move(ref)),
        source_index_(source_index) {}

  Status Close() override;
  Result<ManifestBlob> GetManifest(const Context& ctx, const InstanceDigest& instance) override;
  Result<BlobStream> GetBlob(const Context& ctx, const BlobInfo& info, BlobInfoCache& cache) override;
  bool HasThreadSafeGetBlob() const override { return true; }

 private:
  struct Layer {
    std::string path;
    int64_t size;  // uncompressed
  };
  struct Data {
    std::string config;
    digest::Digest config_digest;
    std::vector<digest::Digest> diff_ids;
    std::map<digest::Digest, Layer> layers;
  };
  const Result<Data>& data(const Context& ctx);
  Result<Data> load(const Context& ctx) const;
  Result<int64_t> uncompressedSize(const Context& ctx, const std::string& path) const;
  Result<std::map<digest::Digest, Layer>> prepareLayerData(const Context& ctx, const ManifestItem& item,
                                                           const std::vector<digest::Digest>& diff_ids) const;

  const std::shared_ptr<Reader> archive_;
  const bool close_archive_;
  const std::optional<reference::Named> ref_;
  const std::optional<size_t> source_index_;
  std::once_flag loaded_;
  std::optional<Result<Data>> data_;  // of the first call, also when it failed
};

}  // namespace docker::tarfile
