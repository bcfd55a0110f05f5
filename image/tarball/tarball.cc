/*
 * Describes layer archives as an OCI image. NewImageSource takes the paths one by one: inspect
 * works out a layer's two digests and media type, and the results go in the same order into the
 * configuration and the manifest, and into a map from digest to blob. The source it returns
 * answers from that map, with bytes in memory for standard input and the configuration, and with
 * files opened on demand for the rest. Sources of one reference share its buffered standard input,
 * which is read to its end at most once.
 */
#include "image/tarball/tarball.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "base/codec.h"
#include "base/file.h"
#include "base/poll.h"
#include "base/text.h"
#include "image/compression/algorithm.h"
#include "image/manifest/manifest.h"
#include "image/manifest/oci_types.h"
#include "image/transports/blobs.h"

namespace tarball {

namespace {

constexpr char kSeparator[] = ":";
constexpr char kStandardInput[] = "-";
constexpr char kDefaultComment[] = "imported from tarball";

class tarballTransport : public ImageTransport {
 public:
  std::string Name() const override { return "tarball"; }
  Result<ImageReferencePtr> ParseReference(std::string_view text) const override {
    // Opening each file here reports a bad path when the reference is made, not when the image is
    // read. The null pointer below leaves standard input unread until it is needed.
    std::vector<std::string> paths = Split(text, kSeparator);
    for (const std::string& path : paths) {
      if (path == kStandardInput) continue;
      if (const auto file = OpenWithoutWaiting(path); !file)
        return Errorf("error opening {}: {}", Quote(path), file.error());
    }
    return std::make_shared<tarballReference>(std::move(paths), nullptr);
  }
  Status ValidatePolicyConfigurationScope(std::string_view) const override {
    return Errorf("tarball: does not support any scopes except the default \"\" one");
  }
};

// ---- One layer ----

struct Layer {
  // digest covers the bytes as stored, diff_id the bytes after inflating; for a plain archive the
  // two are equal.
  digest::Digest digest, diff_id;
  int64_t size;
  Time time;
  const char* media_type;
};

// Reads a borrowed string at any position.
class StringAt : public ReaderAt {
 public:
  explicit StringAt(const std::string& text) : text_(text) {}
  Result<size_t> ReadAt(std::span<char> buffer, int64_t offset) override {
    // std::string::copy throws if the position lies past the end, so the offset is cut to the
    // size: for "layer" and offset 9, begin is 5 and 0 bytes are copied, which reads as the end.
    const auto begin = std::min(static_cast<size_t>(offset), text_.size());
    return text_.copy(buffer.data(), buffer.size(), begin);
  }

 private:
  const std::string& text_;
};

// From the start of a borrowed file.
class FromStart : public Reader {
 public:
  explicit FromStart(ReaderAt& file) : file_(file) {}
  Result<size_t> Read(std::span<char> buffer) override {
    const size_t got = TRY(file_.ReadAt(buffer, offset_));
    offset_ += static_cast<int64_t>(got);
    return got;
  }

 private:
  ReaderAt& file_;
  int64_t offset_ = 0;
};

// A layer in another compression would pass for a plain one, with a digest of its content that is wrong.
Status checkCompression(ReaderAt& content) {
  const auto detected = TRY(compression::DetectCompressionFormat(std::make_unique<FromStart>(content)));
  if (!detected.algorithm || detected.algorithm->Name() == "gzip") return {};
  return Errorf("it is compressed with {}; only plain and gzip-compressed tar files are supported",
                ToLower(detected.algorithm->Name()));
}

// Completes the digests and the type. Reading with inflating, and both digests, run side by side.
Status inspect(const Context& ctx, ReaderAt& content, Layer& layer) {
  TRY(checkCompression(content));
  // Whatever else has no gzip header is taken for a plain archive.
  const bool gzip =
      codec::Decompress(ctx, codec::Format::kGzip, std::make_unique<FromStart>(content)).has_value();
  // The check above read through a FromStart of its own, so this one begins at offset 0 again and
  // no byte is missing from the digest.
  const auto file = WhileRunning(ctx, std::make_unique<FromStart>(content));
  transports::Digester stored(*file, std::nullopt);
  if (gzip) {
    // The inflater pulls its input through stored, so one pass over the file feeds both hashers.
    // Two members holding "one" and "two" give a diff_id over "onetwo", while digest covers the
    // compressed bytes.
    const auto inflated = TRY(codec::Decompress(ctx, codec::Format::kGzip, Borrow(stored)));
    transports::Digester plain(*inflated, std::nullopt);
    TRY(Drain(plain));
    layer.diff_id = plain.Digest();
  }
  // For a plain archive this is the whole read. For gzip it takes what the inflater may have left,
  // since the digest has to cover the file to its last byte.
  TRY(Drain(stored));
  layer.digest = stored.Digest();
  if (!gzip) layer.diff_id = layer.digest;
  layer.media_type = gzip ? manifest::kOciLayerGzipType : manifest::kOciLayerType;
  return {};
}

Result<Layer> inspectFile(const Context& ctx, const std::string& path) {
  const auto file = std::make_unique<FileReader>(TRY(OpenWithoutWaiting(path)), path);
  struct stat status;
  // Asking the open descriptor and not the path ties size and time to the very file that is
  // hashed, even if the name passes to another file meanwhile.
  if (fstat(file->Descriptor(), &status)) {
    return Errorf("error reading size of {}: {}", Quote(path), Wrap(MakeSystemError(errno, "stat", path)));
  }
  Layer layer;
  layer.size = status.st_size;
  layer.time = Time::FromUnix(status.st_mtim.tv_sec, static_cast<int32_t>(status.st_mtim.tv_nsec)).Local();
  if (const Status read = inspect(ctx, *file, layer); !read)
    return Errorf("error reading {}: {}", Quote(path), read.error());
  return layer;
}

Result<Layer> inspectInput(const Context& ctx, const std::string& content) {
  Layer layer;
  layer.size = static_cast<int64_t>(content.size());
  // There is no file whose modification time could be used, so the layer is dated by the moment of
  // its inspection.
  layer.time = Time::Now();
  StringAt reader(content);
  if (const Status read = inspect(ctx, reader, layer); !read) {
    return Errorf("error reading {}: {}", Quote(kStandardInput), read.error());
  }
  return layer;
}

// ---- The source ----

struct tarballBlob {
  std::shared_ptr<const std::string> contents;  // null for a file
  std::string filename;
  int64_t size;
};

class SharedStringReader : public Reader {
 public:
  explicit SharedStringReader(std::shared_ptr<const std::string> text) : text_(std::move(text)) {}
  Result<size_t> Read(std::span<char> buffer) override {
    // position_ grows only by what was copied, so it stops at the size, where copy gives 0 and
    // does not throw.
    const size_t got = text_->copy(buffer.data(), buffer.size(), position_);
    position_ += got;
    return got;
  }

 private:
  const std::shared_ptr<const std::string> text_;
  size_t position_ = 0;
};

class tarballImageSource : public ImageSource {
 public:
  tarballImageSource(ImageReferencePtr reference, std::map<digest::Digest, tarballBlob> blobs,
                     std::string manifest)
      : reference_(std::move(reference)), blobs_(std::move(blobs)), manifest_(std::move(manifest)) {}
  ImageReferencePtr Reference() const override { return reference_; }

  Result<ManifestBlob> GetManifest(const Context&, const InstanceDigest& instance) override {
    if (instance) return Errorf("manifest lists are not supported by the \"tarball\" transport");
    return ManifestBlob{manifest_, manifest::kOciManifestType};
  }

  Result<BlobStream> GetBlob(const Context&, const BlobInfo& info, BlobInfoCache&) override {
    const auto found = blobs_.find(info.Digest);
    if (found == blobs_.end()) return Errorf("no blob with digest {} found", Quote(info.Digest.String()));
    const tarballBlob& blob = found->second;
    if (blob.contents) return BlobStream{std::make_unique<SharedStringReader>(blob.contents), blob.size};
    // Opened anew for each request, so that streams have positions of their own. The size was
    // measured when the source was made, so the file must stay unchanged while the source is in
    // use.
    return BlobStream{TRY(OpenFile(blob.filename)), blob.size};
  }

 private:
  const ImageReferencePtr reference_;
  const std::map<digest::Digest, tarballBlob> blobs_;
  const std::string manifest_;
};

}  // namespace

// ---- The reference ----

void tarballReference::ConfigUpdate(const manifest::ImageConfig& config,
                                    const std::map<std::string, std::string>& annotations) {
  config_ = config;
  for (const auto& [key, value] : annotations) annotations_[key] = value;
}

std::string tarballReference::StringWithinTransport() const { return Join(filenames_, kSeparator); }

std::vector<std::string> tarballReference::LocalPaths() const {
  std::vector<std::string> paths = filenames_;
  std::erase(paths, kStandardInput);
  return paths;
}

Result<std::shared_ptr<const std::string>> tarballReference::standardInput(const Context& ctx) const {
  // Held during the whole read, so a second source waits here and then finds stdin_ set instead of
  // competing for the same input.
  const std::lock_guard lock(mutex_);
  if (stdin_) return stdin_;
  WaitingReader reader(ctx, TRY(Duplicate(STDIN_FILENO), "error buffering stdin"), "stdin");
  TRY(Copy(stdin_so_far_, reader), "error buffering stdin");
  stdin_ = std::make_shared<const std::string>(std::move(stdin_so_far_.text));
  return stdin_;
}

Status tarballReference::AwaitStandardInput(const Context& ctx) const {
  if (std::ranges::find(filenames_, kStandardInput) != filenames_.end()) TRY(standardInput(ctx));
  return {};
}

Result<std::unique_ptr<ImageSource>> tarballReference::NewImageSource(const Context& ctx,
                                                                      const SystemContext&) const {
  std::string comment = kDefaultComment;
  if (!config_.History.empty() && !config_.History[0].Comment.empty()) comment = config_.History[0].Comment;

  std::map<digest::Digest, tarballBlob> blobs;
  manifest::ImageConfig config = config_;
  manifest::ImageManifest manifest{.SchemaVersion = 2, .Annotations = annotations_};
  // A given root file system and history would describe other layers than these, so both are
  // emptied in the copy and get one entry for each path. config_ itself stays as it was for the
  // next source.
  config.RootFS = {.Type = "layers"};
  config.History.clear();
  manifest.Layers.emplace();
  Time newest;
  for (const std::string& path : filenames_) {
    const bool input = path == kStandardInput;
    const auto content = input ? TRY(standardInput(ctx)) : nullptr;
    const Layer layer = TRY(input ? inspectInput(ctx, *content) : inspectFile(ctx, path));
    // The key is the digest, so equal layers share one entry: "-" named twice gives one blob, but
    // still two diff IDs, history entries and manifest layers.
    blobs[layer.digest] = {content, input ? "" : path, layer.size};
    config.RootFS.DiffIDs.push_back(layer.diff_id);
    config.History.push_back(
        {.Created = layer.time,
         .CreatedBy = fmt::format("/bin/sh -c #(nop) ADD file:{} in /", layer.diff_id.Encoded()),
         .Comment = comment});
    manifest.Layers->push_back({.MediaType = layer.media_type, .Digest = layer.digest, .Size = layer.size});
    newest = std::max(newest, layer.time);
  }
  // A time given through ConfigUpdate wins; otherwise the latest layer decides, so layers of 2020
  // and 2024 give 2024.
  if (!config.Created) config.Created = newest;
  if (config.Architecture.empty()) config.Architecture = "amd64";
  if (config.OS.empty()) config.OS = "linux";

  auto text = std::make_shared<const std::string>(json::Encode(config));
  const auto size = static_cast<int64_t>(text->size());
  // Digest and size belong to the exact text that is served later, and are taken before it is
  // moved into the map.
  manifest.Config = {.MediaType = manifest::kOciConfigType, .Digest = digest::FromBytes(*text), .Size = size};
  blobs[manifest.Config.Digest] = {std::move(text), "", size};
  return std::make_unique<tarballImageSource>(shared_from_this(), std::move(blobs), json::Encode(manifest));
}

Result<std::unique_ptr<ImageDestination>> tarballReference::NewImageDestination(const Context&,
                                                                                const SystemContext&) const {
  return Errorf("\"tarball:\" locations can only be read from, not written to");
}

Status tarballReference::DeleteImage(const Context&, const SystemContext&) const {
  for (const std::string& path : filenames_) {
    if (path == kStandardInput) continue;
    // A file already gone counts as deleted, so a path named twice does no harm. Another failure
    // ends the loop, with the earlier files already removed.
    if (unlink(path.c_str()) && errno != ENOENT) {
      return Errorf("error removing {}: {}", Quote(path), Wrap(MakeSystemError(errno, "remove", path)));
    }
  }
  return {};
}

const ImageTransport& Transport() {
  static const tarballTransport transport;
  return transport;
}

Result<std::shared_ptr<tarballReference>> NewReference(std::vector<std::string> filenames,
                                                       std::string stdin_content) {
  for (const std::string& path : filenames) {
    // A path such as "a:b" would come back from StringWithinTransport as two paths.
    if (path.find(kSeparator) != path.npos) {
      return Errorf("Invalid path {}: paths including the separator {} are not supported", Quote(path),
                    Quote(kSeparator));
    }
  }
  // The content is wrapped even if it is empty, so stdin_ is not null and descriptor 0 is never
  // read for this reference.
  return std::make_shared<tarballReference>(std::move(filenames),
                                            std::make_shared<const std::string>(std::move(stdin_content)));
}

}  // namespace tarball
