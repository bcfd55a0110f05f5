/*
 * Finds, reads and locks the index and blobs of a layout directory, and picks the index entry that
 * an image name means. Blobs come from the directory itself or from a shared one, and a layout
 * marked temporary is read only through lookups confined to its root. Text is checked against
 * limits before it is decoded. A change to the index takes the lock first, then reads, prepares
 * the new text and commits it, all while the lock is held, as DeleteImage does.
 */
#include "image/oci/layout/files.h"

#include <fcntl.h>
#include <sys/file.h>

#include "base/budget.h"
#include "base/json.h"
#include "base/limits.h"
#include "base/log.h"
#include "base/path.h"
#include "base/text.h"
#include "image/manifest/manifest.h"
#include "image/oci/layout/layout.h"

namespace oci::layout {

namespace {

constexpr char kIndexFile[] = "index.json";
constexpr char kBlobDirectory[] = "blobs";

// Turns sha256:ab... into sha256/ab.... Callers validate the digest first, because its text
// becomes part of a path.
std::string blobName(const digest::Digest& digest) {
  return path::Join(digest.Algorithm(), digest.Encoded());
}

// Charges the strings and numbers of one value, however deep they stand. What is wrong with it is left to the
// decoding.
Status charge(json::Input& in, Budget& budget) {
  const char bracket = in.Peek();
  std::string name;
  std::string_view value;
  // Only values cost something, not names or brackets: {"a":[1,2],"b":"c"} takes 3.
  if (bracket != '{' && bracket != '[') {
    in.ReadText(value);
    return budget.Take(1);
  }
  for (bool more = in.Open(bracket); more; more = in.Next(bracket)) {
    if (bracket == '{' && !in.Name(name)) break;
    TRY(charge(in, budget));
  }
  return {};
}

Status checkIndex(std::string_view text) {
  TRY(manifest::CheckListLengths(text, limits::kOCILayoutEntries));
  // A value needs at least one byte of text, so a text this short cannot hold too many and the
  // walk is spared.
  if (std::ssize(text) <= limits::kOCILayoutValues) return {};
  json::Input in(text);
  Budget values(limits::kOCILayoutValues, "values");
  return charge(in, values);
}

}  // namespace

std::string ImageNotFoundError::Message() const {
  return fmt::format("no descriptor found for reference {}", Quote(image));
}

std::string Files::IndexPath() const { return path::Join(directory_, kIndexFile); }

Result<std::string> Files::BlobPath(const digest::Digest& digest) const {
  TRY(digest.Validate(), "unexpected digest reference {}", digest);
  // A shared directory has no "blobs" level: the algorithm's folder stands directly in it.
  if (!shared_blobs_.empty()) return path::Join(shared_blobs_, blobName(digest));
  return path::Join(directory_, kBlobDirectory, blobName(digest));
}

// Both arguments mean the same file: path is complete, name is relative to directory_. In a
// temporary layout name is looked up beneath the root descriptor and must be a regular file, so a
// link cannot lead out and a pipe cannot block.
Result<std::unique_ptr<FileReader>> Files::open(const std::string& path, const std::string& name) const {
  if (!temporary_) return OpenFile(path);
  const Fd root = TRY(Open(directory_, O_PATH | O_DIRECTORY));
  return std::make_unique<FileReader>(TRY(OpenRegularInRoot(root.Get(), name)), path);
}

Result<manifest::ImageIndex> Files::ReadIndex() const {
  const auto file = TRY(open(IndexPath(), kIndexFile));
  const std::string text = TRY(ReadAtMost(*file, limits::kOCILayoutIndex));
  TRY(checkIndex(text), "reading {}", IndexPath());
  return json::DecodeFirst<manifest::ImageIndex>(text);
}

Result<std::unique_ptr<FileReader>> Files::OpenBlob(const digest::Digest& digest) const {
  const std::string path = TRY(BlobPath(digest));
  // Shared blobs lie outside directory_, so a lookup confined to it could not find them.
  if (!shared_blobs_.empty()) return OpenFile(path);
  return open(path, path::Join(kBlobDirectory, blobName(digest)));
}

Result<std::string> Files::ReadManifest(const digest::Digest& digest) const {
  std::string text = TRY(ReadAtMost(*TRY(OpenBlob(digest)), limits::kManifest));
  TRY(manifest::CheckListLengths(text));
  return text;
}

// The directory is locked and not index.json, since a commit puts a new file in its place and a
// lock on the old one would not stop those who open the new. The lock lasts as long as the
// returned descriptor. Trying every 10 ms instead of blocking lets the context end the wait.
Result<Fd> Files::LockIndex(const Context& ctx) const {
  Fd directory = TRY(Open(directory_, O_RDONLY | O_DIRECTORY));
  int tries = 0;
  while (flock(directory.Get(), LOCK_EX | LOCK_NB) != 0 && (errno == EWOULDBLOCK || errno == EINTR)) {
    // Whoever still has it after a second may be the script that runs us: both would wait for ever.
    if (++tries == 100) LogInfo("Waiting for another program, which has locked {}", Quote(directory_));
    TRY(ctx.Sleep(std::chrono::milliseconds(10)));
  }
  return directory;
}

// The old index stays in place until the caller commits the writer.
Result<std::unique_ptr<AtomicFileWriter>> Files::PrepareIndex(std::string_view text) const {
  auto writer = TRY(AtomicFileWriter::New(IndexPath(), 0644, {.KeepOwner = true, .KeepMode = true}));
  TRY(writer->Write(text));
  return writer;
}

// The view points into the entry, which must outlive it. An entry without a name gives an empty
// view.
std::string_view NameOf(const manifest::Descriptor& entry) {
  const auto name = entry.Annotations.find(kImageNameAnnotation);
  return name == entry.Annotations.end() ? std::string_view() : name->second;
}

// The result is a position in index.Manifests, which is therefore present whenever this succeeds.
Result<size_t> ChooseEntry(const manifest::ImageIndex& index, const std::string& image) {
  const std::vector<manifest::Descriptor> none;
  const auto& entries = index.Manifests ? *index.Manifests : none;
  if (image.empty()) {
    if (entries.size() != 1) return Errorf("more than one image in oci, choose an image");
    return 0;
  }
  std::optional<size_t> docker;  // what a copy writes that may not change the manifest
  std::vector<std::string> unsupported;
  for (size_t i = 0; i < entries.size(); ++i) {
    if (NameOf(entries[i]) != image) continue;
    const std::string& type = entries[i].MediaType;
    // An OCI type wins wherever it stands: with a Docker entry at 0 and an OCI one at 1, both of
    // that name, the result is 1. Among Docker entries alone the first wins.
    if (type == manifest::kOciManifestType || type == manifest::kOciIndexType) return i;
    if (manifest::NormalizedMIMEType(type) != type) {
      unsupported.push_back(Quote(type));
    } else if (!docker) {
      docker = i;
    }
  }
  if (docker) return *docker;
  if (unsupported.empty()) return Error::Of(ImageNotFoundError{image});
  return Errorf("reference {} matches unsupported manifest MIME types {}", Quote(image), Plain(unsupported));
}

}  // namespace oci::layout
