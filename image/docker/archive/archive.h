// The "docker-archive" transport: images in files that the Docker engine's "image save" and "image load"
// exchange (image/docker/tarfile). A reference names the file and, when it holds several images, one of them
// by its tag or its position.
//
// A Reader or a Writer keeps one archive open for several images; the references that they hand out work on
// it.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/poll.h"
#include "image/docker/tarfile/reader.h"
#include "image/docker/tarfile/writer.h"
#include "image/types/types.h"

namespace docker::archive {

const ImageTransport& Transport();

// PATH, PATH:NAME[:TAG] or PATH:@POSITION.
Result<ImageReferencePtr> ParseReference(std::string_view text);

class Reader {
 public:
  static Result<std::unique_ptr<Reader>> New(const Context& ctx, const SystemContext& sys,
                                             const std::string& path);
  // Opens the archive of a reference, and binds the reference to it.
  struct Bound;
  static Result<Bound> ForReference(const Context& ctx, const SystemContext& sys,
                                    const ImageReference& reference);

  // For each image of the archive a reference for each of its tags, or one by its position.
  Result<std::vector<std::vector<ImageReferencePtr>>> List() const;
  // The tags that a reference selects here, as the archive has them: one, or all of the image.
  Result<std::vector<std::string>> ManifestTagsForReference(const ImageReference& reference) const;
  Status Close() { return archive_->Close(); }

 private:
  Reader(std::string path, std::shared_ptr<tarfile::Reader> archive)
      : path_(std::move(path)), archive_(std::move(archive)) {}
  const std::string path_;
  const std::shared_ptr<tarfile::Reader> archive_;
};
struct Reader::Bound {
  std::unique_ptr<Reader> reader;
  ImageReferencePtr reference;
};

// Writes one image after the other into a new archive, which nobody else writes to meanwhile. A file in which
// no image was committed is removed again, or left empty where it was there before, like a private temporary
// file or what /dev/stdout leads to.
class Writer : public std::enable_shared_from_this<Writer> {
 public:
  static Result<std::shared_ptr<Writer>> New(const Context& ctx, const std::string& path);

  // For an image with that tag, or without any. Its destination does not close this writer.
  Result<ImageReferencePtr> NewReference(const std::optional<reference::Named>& tag);
  // A pipe or device that has got nothing stays open, and untouched, until the writer is destroyed.
  Status Close();

  tarfile::Writer& Archive() { return archive_; }
  void ImageCommitted();
  bool ToRegularFile() const { return regular_file_; }
  bool HasBegun() const { return written_.Count > 0; }

 private:
  Writer(const Context& ctx, std::string path, bool regular_file, bool is_new, Fd file)
      : path_(std::move(path)),
        regular_file_(regular_file),
        is_new_(is_new),
        file_(ctx, std::move(file), path_),
        archive_(written_, /*may_block=*/!regular_file) {}

  const std::string path_;
  const bool regular_file_;
  const bool is_new_;
  WaitingWriter file_;
  WriteCounter written_{file_};
  tarfile::Writer archive_;
  std::mutex mutex_;
  bool had_commit_ = false;
};

}  // namespace docker::archive
