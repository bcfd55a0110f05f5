// The files of one layout, for its source, its destination and the deletion of images.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "base/digest.h"
#include "base/file.h"
#include "image/manifest/oci_types.h"

namespace oci::layout {

inline constexpr char kImageNameAnnotation[] = "org.opencontainers.image.ref.name";

class Files {
 public:
  // `shared_blobs`: where the blobs are instead, unless it is empty. `temporary`: see NewTemporaryReference.
  Files(std::string directory, std::string shared_blobs, bool temporary = false)
      : directory_(std::move(directory)), shared_blobs_(std::move(shared_blobs)), temporary_(temporary) {}

  const std::string& Directory() const { return directory_; }
  std::string IndexPath() const;
  // Whether the blobs are gone with the directory.
  bool HasTemporaryBlobs() const { return temporary_ && shared_blobs_.empty(); }
  bool HasSharedBlobs() const { return !shared_blobs_.empty(); }
  Result<std::string> BlobPath(const digest::Digest& digest) const;

  Result<manifest::ImageIndex> ReadIndex() const;
  Result<std::unique_ptr<FileReader>> OpenBlob(const digest::Digest& digest) const;
  Result<std::string> ReadManifest(const digest::Digest& digest) const;

  // Held from reading the index to replacing it, or what another process adds in between is lost. File
  // systems without locks do without.
  Result<Fd> LockIndex(const Context& ctx) const;

  // A new index, which takes the place of the old one when it is committed. That stays where a symbolic link
  // leads, and keeps its owner and access.
  Result<std::unique_ptr<AtomicFileWriter>> PrepareIndex(std::string_view text) const;

 private:
  Result<std::unique_ptr<FileReader>> open(const std::string& path, const std::string& name) const;

  const std::string directory_, shared_blobs_;
  const bool temporary_;
};

// Empty for an entry without a name.
std::string_view NameOf(const manifest::Descriptor& entry);
// The position in the index of the entry that a reference means.
Result<size_t> ChooseEntry(const manifest::ImageIndex& index, const std::string& image);

Status DeleteImage(const Context& ctx, const Files& files, const std::string& image);

}  // namespace oci::layout
