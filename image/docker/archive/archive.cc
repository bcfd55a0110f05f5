/*
 * Turns reference texts into references to a tar file and opens sources and destinations on it. A
 * reference may carry an open reader or writer that a Reader or Writer shares with it; without one
 * it opens the file itself, and what it opens is then closed by the source or destination. A
 * destination reports its commit to the Writer before closing it. Writer::Close goes by that
 * report when it decides whether a regular file keeps its content.
 */
#include "image/docker/archive/archive.h"

#include <sys/stat.h>
#include <unistd.h>

#include "base/text.h"
#include "image/transports/transports.h"

namespace docker::archive {

namespace {

class archiveTransport : public ImageTransport {
 public:
  std::string Name() const override { return "docker-archive"; }
  Result<ImageReferencePtr> ParseReference(std::string_view text) const override {
    return archive::ParseReference(text);
  }
  // References here have an empty policy identity and no namespaces, so a scope would have nothing
  // to match.
  Status ValidatePolicyConfigurationScope(std::string_view) const override {
    return Errorf("docker-archive: does not support any scopes except the default \"\" one");
  }
};

// What a text or an open archive selects. New checks the parts; the constructor does not, and is
// public just because std::make_shared has to reach it. The parts never change afterwards, but
// `opened_` does, so const methods may need the mutex.
class archiveReference : public ImageReference {
 public:
  struct Parts {
    std::string path;
    std::optional<reference::Named> ref;  // with a tag and without a digest
    std::optional<size_t> source_index;   // not together with `ref`
    // Null unless the reference is bound to an archive that is already open; sources then share
    // it.
    std::shared_ptr<tarfile::Reader> reader;
    // Null unless a Writer handed out the reference; destinations then leave closing to that
    // Writer's owner.
    std::shared_ptr<Writer> writer;
  };
  static Result<ImageReferencePtr> New(Parts parts) {
    // ParseReference cuts at the first colon, so the text of such a path could not be read back:
    // "a:b" would come out as path "a" with image "b".
    if (parts.path.find(':') != parts.path.npos) {
      return Errorf("Invalid docker-archive: reference: colon in path {} is not supported",
                    Quote(parts.path));
    }
    if (parts.ref && parts.source_index) {
      return Errorf("Invalid docker-archive: reference: cannot use both a tag and a source index");
    }
    // A name with both a tag and a digest passes parseTag, which asks just for the tag, and is
    // stopped here.
    if (parts.ref && parts.ref->Digest()) {
      return Errorf("docker-archive doesn't support digest references: {}", parts.ref->String());
    }
    return std::make_shared<archiveReference>(std::move(parts));
  }
  explicit archiveReference(Parts parts) : parts_(std::move(parts)) {}

  const ImageTransport& Transport() const override { return archive::Transport(); }
  // Gives a text that ParseReference accepts again, though with the name in full: "a.tar:busybox"
  // comes back as "a.tar:docker.io/library/busybox:latest".
  std::string StringWithinTransport() const override {
    if (parts_.ref) return parts_.path + ":" + parts_.ref->String();
    if (parts_.source_index) return fmt::format("{}:@{}", parts_.path, *parts_.source_index);
    return parts_.path;
  }
  std::optional<reference::Named> DockerReference() const override { return parts_.ref; }
  std::string PolicyConfigurationIdentity() const override { return ""; }
  std::vector<std::string> PolicyConfigurationNamespaces() const override { return {}; }
  std::vector<std::string> LocalPaths() const override { return {parts_.path}; }
  Result<std::unique_ptr<ImageSource>> NewImageSource(const Context&,
                                                      const SystemContext& sys) const override;
  Result<std::unique_ptr<ImageDestination>> NewImageDestination(const Context&,
                                                                const SystemContext& sys) const override;
  Status DeleteImage(const Context&, const SystemContext&) const override {
    return Errorf("Deleting images not implemented for docker-archive: images");
  }

  const Parts& Get() const { return parts_; }

 private:
  Result<std::shared_ptr<Writer>> openFile(const Context& ctx) const;

  const Parts parts_;
  mutable std::mutex mutex_;  // for the next one
  // The Writer of the latest destination. Holding it here keeps a pipe open between two attempts.
  mutable std::shared_ptr<Writer> opened_;
};

class archiveImageSource : public tarfile::Source {
 public:
  archiveImageSource(ImageReferencePtr reference, std::shared_ptr<tarfile::Reader> archive,
                     bool close_archive, const archiveReference::Parts& parts)
      : tarfile::Source(std::move(archive), close_archive, parts.ref, parts.source_index),
        reference_(std::move(reference)) {}
  ImageReferencePtr Reference() const override { return reference_; }

 private:
  const ImageReferencePtr reference_;
};

class archiveImageDestination : public tarfile::Destination {
 public:
  // The base is built before the members, so `writer` still points to the Writer when its
  // Archive() is taken; the move into `writer_` comes later.
  archiveImageDestination(const SystemContext& sys, ImageReferencePtr reference,
                          std::shared_ptr<Writer> writer, bool close_writer,
                          const std::optional<reference::Named>& tag)
      : tarfile::Destination(sys, writer->Archive(), tag),
        reference_(std::move(reference)),
        writer_(std::move(writer)),
        close_writer_(close_writer) {
    AddRepoTags(sys.DockerArchiveAdditionalTags);
  }
  ImageReferencePtr Reference() const override { return reference_; }

  // The mark must come before Close, which would otherwise take the finished archive for a useless
  // one and empty it.
  Status Commit(const Context&, UnparsedImage&) override {
    writer_->ImageCommitted();
    return Close();  // where a failure still counts
  }
  // The flag is cleared before closing, so a Close after Commit does nothing instead of failing on
  // an archive that is closed already. For a shared Writer it is false from the start.
  Status Close() override { return std::exchange(close_writer_, false) ? writer_->Close() : Status(); }

 private:
  const ImageReferencePtr reference_;
  const std::shared_ptr<Writer> writer_;
  bool close_writer_;  // it is ours and still open
};

Result<std::unique_ptr<ImageSource>> archiveReference::NewImageSource(const Context& ctx,
                                                                      const SystemContext& sys) const {
  std::shared_ptr<tarfile::Reader> archive = parts_.reader;
  if (!archive) archive = TRY(tarfile::Reader::FromFile(ctx, sys, parts_.path));
  // An archive that came with the reference may serve other sources too, so `close_archive` is
  // true just for one opened here.
  return std::make_unique<archiveImageSource>(shared_from_this(), std::move(archive), !parts_.reader, parts_);
}

// A pipe or device has one writer for all attempts to copy an image there: it cannot give back what it has
// got, and whoever reads a pipe takes its closing for the end.
Result<std::shared_ptr<Writer>> archiveReference::openFile(const Context& ctx) const {
  std::lock_guard lock(mutex_);
  // For a regular file each attempt gets a new Writer, as the last one may be closed, and
  // Writer::New checks lock and size again. If that fails, `opened_` keeps its old value.
  if (!opened_ || opened_->ToRegularFile()) return opened_ = TRY(Writer::New(ctx, parts_.path));
  // Writer::Close leaves a pipe open while nothing was written, so the same Writer can serve
  // again. After the first byte the count is above zero and the error below follows.
  if (!opened_->HasBegun()) return opened_;
  return Errorf("{} is no regular file and has already got an archive or a part of one", Quote(parts_.path));
}

Result<std::unique_ptr<ImageDestination>> archiveReference::NewImageDestination(
    const Context& ctx, const SystemContext& sys) const {
  // A position selects an image that is already in an archive; a new image cannot ask for one.
  if (parts_.source_index) {
    return Errorf("Destination reference must not contain a manifest index @{}", *parts_.source_index);
  }
  std::shared_ptr<Writer> writer = parts_.writer;
  if (!writer) writer = TRY(openFile(ctx));
  return std::make_unique<archiveImageDestination>(sys, shared_from_this(), std::move(writer), !parts_.writer,
                                                   parts_.ref);
}

// Expects the text with its "@", which is skipped. The number is read as signed so that "@-1" gets
// a message of its own instead of a general parse error.
Result<size_t> parseIndex(std::string_view text) {
  const auto index = TRY(ParseInteger<int64_t>(text.substr(1)), "Invalid source index {}", text);
  if (index < 0) return Errorf("Invalid source index @{}: must not be negative", index);
  return static_cast<size_t>(index);
}

// A bare name gets the tag "latest" from TagNameOnly. A name with just a digest gets none, so
// "x@sha256:..." ends in the error below.
Result<reference::Named> parseTag(std::string_view text) {
  const auto named =
      reference::TagNameOnly(TRY(reference::ParseNormalizedNamed(text), "docker-archive parsing reference"));
  if (!named.Tag()) return Errorf("reference does not include a tag: {}", named.String());
  return named;
}

}  // namespace

const ImageTransport& Transport() {
  static const archiveTransport transport;
  return transport;
}

Result<ImageReferencePtr> ParseReference(std::string_view text) {
  if (text.empty()) {
    return Errorf("docker-archive reference {} isn't of the form <path>[:<reference>]", text);
  }
  // Just the first colon separates: "a.tar:host:5000/x:1" gives the path "a.tar" and the image
  // "host:5000/x:1". `found` tells "a.tar" from "a.tar:", whose empty image goes to parseTag.
  const auto [path, image, found] = Cut(text, ":");
  archiveReference::Parts parts{.path = std::string(path)};
  if (found && image.starts_with('@')) {
    parts.source_index = TRY(parseIndex(image));
  } else if (found) {
    parts.ref = TRY(parseTag(image));
  }
  return archiveReference::New(std::move(parts));
}

// ---- Several images of one archive ----

Result<std::unique_ptr<Reader>> Reader::New(const Context& ctx, const SystemContext& sys,
                                            const std::string& path) {
  auto archive = TRY(tarfile::Reader::FromFile(ctx, sys, path));
  // The constructor is private, so std::make_unique cannot call it.
  return std::unique_ptr<Reader>(new Reader(path, std::move(archive)));
}

Result<Reader::Bound> Reader::ForReference(const Context& ctx, const SystemContext& sys,
                                           const ImageReference& reference) {
  const auto* ref = dynamic_cast<const archiveReference*>(&reference);
  if (!ref) {
    return Errorf("Internal error: NewReaderForReference called for a non-docker/archive ImageReference {}",
                  transports::ImageName(reference));
  }
  // A copy, so the caller's reference stays unbound. The new one keeps path and selection and
  // gains the open archive.
  archiveReference::Parts parts = ref->Get();
  if (parts.reader) {
    return Errorf("Internal error: NewReaderForReference called for a reader-bound reference {}",
                  ref->StringWithinTransport());
  }
  auto reader = TRY(New(ctx, sys, parts.path));
  parts.reader = reader->archive_;
  auto bound = TRY(archiveReference::New(std::move(parts)));
  return Bound{std::move(reader), std::move(bound)};
}

// The outer index is the position in the manifest. With the tags a:1 and a:2 on the first image,
// none on the second and b:1 on the third, the result is {a:1, a:2}, {@1}, {b:1}. One malformed
// tag fails the whole list.
Result<std::vector<std::vector<ImageReferencePtr>>> Reader::List() const {
  std::vector<std::vector<ImageReferencePtr>> images;
  const auto& items = archive_->Manifest();
  for (size_t i = 0; i < items.size(); ++i) {
    auto& references = images.emplace_back();
    for (const std::string& text : items[i].RepoTags) {
      auto tag =
          TRY(reference::ParseNormalizedNamed(text), "Invalid tag {} in manifest item @{}", Quote(text), i);
      if (!tag.Tag()) return Errorf("Invalid tag {} ({}): does not contain a tag", Quote(text), tag.String());
      references.push_back(
          TRY(archiveReference::New({.path = path_, .ref = std::move(tag), .reader = archive_}),
              "creating a reference for tag {} in manifest item @{}", Quote(text), i));
    }
    // Without a tag the position is the only way to name the image.
    if (references.empty()) {
      references.push_back(TRY(archiveReference::New({.path = path_, .source_index = i, .reader = archive_}),
                               "creating a reference for manifest item @{}", i));
    }
  }
  return images;
}

Result<std::vector<std::string>> Reader::ManifestTagsForReference(const ImageReference& reference) const {
  const auto* ref = dynamic_cast<const archiveReference*>(&reference);
  if (!ref) {
    return Errorf(
        "Internal error: ManifestTagsForReference called for a non-docker/archive ImageReference {}",
        transports::ImageName(reference));
  }
  // Takes just the selection from the reference and looks it up in this archive, whatever path the
  // reference has.
  const auto [item, tag] = TRY(archive_->ChooseManifestItem(ref->Get().ref, ref->Get().source_index));
  // `tag` is an index into RepoTags, so the caller gets the spelling of the archive and not the
  // normalized name.
  if (tag) return std::vector<std::string>{item->RepoTags[*tag]};
  return item->RepoTags;
}

Result<std::shared_ptr<Writer>> Writer::New(const Context& ctx, const std::string& path) {
  // Must be asked before Open, which creates a missing file. Close removes the file only if this
  // was true.
  const bool is_new = !Lexists(path);
  // Opened without O_TRUNC, so an existing archive is still whole when the size check below
  // refuses it.
  Fd file = TRY(Open(path, O_WRONLY | O_CREAT, 0644), "opening file {}", Quote(path));
  // While it is still empty, other copies would take it for theirs, and erase it when they fail.
  const bool is_ours = LockForWriting(file.Get()) && IsStillAt(path, file.Get());
  struct stat status;
  if (fstat(file.Get(), &status)) {
    return Errorf("statting file {}: {}", Quote(path), Wrap(MakeSystemError(errno, "stat", path)));
  }
  const bool regular = S_ISREG(status.st_mode);
  // The path is compared as well because another copy may remove its file between our opening and
  // our locking; we would then write to a file without a name. For a pipe or device the lock does
  // not matter.
  if (regular && !is_ours) return Errorf("another copy is writing to {}", Quote(path));
  if (regular && status.st_size != 0) {
    return Errorf("docker-archive doesn't support modifying existing images");
  }
  return std::shared_ptr<Writer>(new Writer(ctx, path, regular, is_new, std::move(file)));
}

Result<ImageReferencePtr> Writer::NewReference(const std::optional<reference::Named>& tag) {
  // The shared pointer keeps the Writer alive as long as the reference, and its presence makes
  // NewImageDestination bypass openFile.
  return archiveReference::New({.path = path_, .ref = tag, .writer = shared_from_this()});
}

void Writer::ImageCommitted() {
  std::lock_guard lock(mutex_);
  // Never reset: one complete image is enough to keep the file.
  had_commit_ = true;
}

// Finishes the archive, then empties the file if that failed or no image was committed, and
// removes it if this Writer created it. The file itself is closed last.
Status Writer::Close() {
  if (!regular_file_ && !HasBegun()) return {};
  Status closed = archive_.Close();
  // The first call has closed the descriptor, so there is nothing left to truncate.
  if (!closed && file_.Descriptor() < 0) return closed;  // for the second time
  std::lock_guard lock(mutex_);
  // What holds no complete image is no archive, and would only keep the next attempt from writing one.
  const bool useless = regular_file_ && !(closed && had_commit_);
  if (useless && ftruncate(file_.Descriptor(), 0)) {
    // errno is taken at once, before another call can change it.
    const Error refused = MakeSystemError(errno, "truncate", path_);
    closed = closed ? refused : Errorf("{} (and {})", Wrap(closed.error()), refused);
  }
  // After a failed close the file stays, but empty, and Writer::New accepts an empty file. The
  // path is compared again because someone may have put another file there, which must not be
  // removed.
  if (closed && useless && is_new_ && IsStillAt(path_, file_.Descriptor()) && unlink(path_.c_str())) {
    closed = MakeSystemError(errno, "remove", path_);
  }
  const Status file_closed = file_.Close();  // only now may another copy begin
  // An earlier failure outranks that of closing the file.
  return closed ? file_closed : closed;
}

}  // namespace docker::archive
