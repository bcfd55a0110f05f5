/*
 * Builds an archive in a single forward pass behind one mutex. Blobs go in first and are
 * remembered by digest, PutImage then adds the legacy directories of an image and notes its
 * manifest entry in memory, and Close writes the two indexes and ends the archive. One large
 * spooled layer may still be on its way in through `move_` after its call has returned, so
 * whatever writes a header joins that task first. Destination sits in front of this for a single
 * image: it spools input whose digest or size is unknown, and hands blobs, manifest and tags to
 * the shared Writer.
 */
#include "image/docker/tarfile/writer.h"

#include <algorithm>

#include "base/limits.h"
#include "base/log.h"
#include "base/text.h"
#include "image/manifest/manifest.h"
#include "image/transports/blobs.h"

namespace docker::tarfile {

namespace {

constexpr int64_t kSmallLayer = 4 << 20;  // is in the archive before a thread would pay

// The digest becomes part of a member name, so it is validated before its encoded part is used:
// "sha256:ab..." gives "ab....json".
Result<std::string> configPath(const digest::Digest& digest) {
  TRY(digest.Validate());
  return std::string(digest.Encoded()) + ".json";
}

// PutBlob, the legacy links and the "Layers" of the manifest all take the name from here, which
// keeps them pointing at the same member.
Result<std::string> physicalLayerPath(const digest::Digest& digest) {
  TRY(digest.Validate());
  return std::string(digest.Encoded()) + ".tar";
}

// Turns plain text into an encoded JSON string, so that it can stand in a LayerConfig beside
// values copied verbatim from the configuration.
json::Raw raw(const std::string& text) { return json::Raw(json::Encode(text)); }

}  // namespace

// ---- Members of the archive ----

Status Writer::checkOpen() const {
  if (!tar_) return Errorf("Internal error: trying to use an already closed tarfile.Writer");
  return {};
}

// Until the running task is joined, `tar_` belongs to it, and a header written now would land
// inside that layer's content. An error of that layer comes out here and stops the new member.
Status Writer::beginFileLocked(const std::string& path, int64_t size) {
  TRY(move_.Join());
  LogDebug("Sending as tar file {}", path);
  return tar_->WriteHeader({.Name = path, .Size = size, .Mode = 0444});
}

// Touches nothing but `tar_`, because it may run in the task while another call holds the mutex.
// The header has already promised `size` bytes, so any other count is an error.
Status Writer::sendContent(const std::string& path, int64_t size, Reader& stream) {
  const int64_t copied = TRY(Copy(*tar_, stream));
  if (copied != size) {
    return Errorf("Size mismatch when copying {}, expected {}, got {}", path, size, copied);
  }
  return {};
}

Status Writer::sendFileLocked(const std::string& path, int64_t size, Reader& stream) {
  TRY(beginFileLocked(path, size));
  return sendContent(path, size, stream);
}

Status Writer::sendBytesLocked(const std::string& path, std::string bytes) {
  // Taken before the bytes are moved into the reader.
  const auto size = static_cast<int64_t>(bytes.size());
  StringReader stream(std::move(bytes));
  return sendFileLocked(path, size, stream);
}

Status Writer::sendSymlinkLocked(const std::string& path, const std::string& target) {
  // Links don't pass through beginFileLocked, so they have to join the running task themselves.
  TRY(move_.Join());
  LogDebug("Sending as tar link {} -> {}", path, target);
  return tar_->WriteHeader({.Typeflag = tar::kSymlink, .Name = path, .Linkname = target});
}

// ---- Blobs ----

std::optional<UploadedBlob> Writer::findLocked(const digest::Digest& digest) const {
  // The size returned is the recorded one. A hit may also be a large layer whose content is still
  // being moved in.
  const auto known = blobs_.find(digest);
  if (known == blobs_.end()) return {};
  return UploadedBlob{digest, known->second};
}

Result<std::optional<UploadedBlob>> Writer::FindBlob(const digest::Digest& digest) {
  std::lock_guard lock(mutex_);
  TRY(checkOpen());
  // An empty digest is an error and not a miss, so callers can't mistake it for a blob that has to
  // be sent.
  if (digest.Empty()) return Errorf("Can not check for a blob with unknown digest");
  return findLocked(digest);
}

Result<UploadedBlob> Writer::PutBlob(Reader& stream, const BlobInfo& info, bool is_config) {
  std::lock_guard lock(mutex_);
  TRY(checkOpen());
  if (const auto known = findLocked(info.Digest)) return *known;
  if (is_config) {
    TRY(move_.Join());  // a failure of the last layer is not the configuration's
    // Read whole, up to the limit, because PutImage later copies members of the configuration into
    // the topmost legacy layer.
    std::string config = TRY(ReadAtMost(stream, limits::kManifest), "reading Config file stream");
    const std::string path = TRY(configPath(info.Digest));
    StringReader bytes(config);
    // The header gets the announced size, not the length just read, so a configuration that
    // differs from its BlobInfo fails in sendContent.
    TRY(sendFileLocked(path, info.Size, bytes), "writing Config file");
    configs_[info.Digest] = std::move(config);
  } else {
    TRY(sendFileLocked(TRY(physicalLayerPath(info.Digest)), info.Size, stream));
  }
  // Recorded only after the content went in, so a blob that failed here is not reported as
  // present.
  blobs_[info.Digest] = info.Size;
  return UploadedBlob{info.Digest, info.Size};
}

Result<UploadedBlob> Writer::PutSpooledLayer(std::unique_ptr<Reader> spooled, const BlobInfo& info) {
  // Decided before locking, since PutBlob takes the same non-recursive mutex. The limit is 4 << 20
  // = 4194304 bytes: a layer of exactly that size is written during the call, one byte more may go
  // to a task.
  if (may_block_ || info.Size <= kSmallLayer) return PutBlob(*spooled, info, false);
  std::lock_guard lock(mutex_);
  TRY(checkOpen());
  if (const auto known = findLocked(info.Digest)) return *known;
  const std::string path = TRY(physicalLayerPath(info.Digest));
  TRY(beginFileLocked(path, info.Size));
  // The path and size are captured by value because the task outlives this call. The content is
  // shared so that the lambda can be copied into the task and still be run below if the task
  // doesn't start.
  const auto move = [this, path, size = info.Size, content = std::shared_ptr(std::move(spooled))] {
    return sendContent(path, size, *content);
  };
  if (Task task(move); task.Started()) {
    // The previous task was joined in beginFileLocked, so nothing unfinished is overwritten.
    move_ = std::move(task);
  } else {
    TRY(move());
  }
  // With a running task this is recorded ahead of the outcome; a failure then shows at the next
  // join.
  blobs_[info.Digest] = info.Size;
  return UploadedBlob{info.Digest, info.Size};
}

// ---- Images ----

Status Writer::PutImage(const manifest::Schema2& manifest, const std::vector<reference::Named>& tags) {
  std::lock_guard lock(mutex_);
  TRY(checkOpen());
  const auto layers = manifest.LayersDescriptors.value_or(std::vector<manifest::Schema2Descriptor>());
  const digest::Digest& config = manifest.ConfigDescriptor.Digest;
  // The configuration must have been put before, as the topmost legacy layer is built from it.
  // This step writes members, while the next one only updates what Close will write.
  TRY(writeLegacyMetadataLocked(layers, config, tags));
  return ensureManifestItemLocked(layers, config, tags);
}

// Old engines know a layer by an ID that stands for it and for everything below it, and for the topmost layer
// also for the configuration. Images that share lower layers share their directories.
Status Writer::writeLegacyMetadataLocked(const std::vector<manifest::Schema2Descriptor>& layers,
                                         const digest::Digest& config,
                                         const std::vector<reference::Named>& tags) {
  // `chain` identifies the layer contents so far, `parent` is the legacy ID of the layer below;
  // both go into the next ID.
  std::string chain, parent;
  for (size_t i = 0; i < layers.size(); ++i) {
    LayerConfig layer;
    if (!parent.empty()) layer["parent"] = raw(parent);
    // The loop doesn't run for an image without layers, so the subtraction can't wrap. A single
    // layer is base and topmost at once: it has no parent but does get the configuration's values.
    if (i == layers.size() - 1) {
      // The values are copied as they stand: another order of members, or 1.0 for 1, would be another ID.
      const auto image =
          TRY((json::Decode<std::map<std::string, json::Raw>>(configs_[config])), "unmarshaling config");
      for (const char* name :
           {"architecture", "config", "container", "container_config", "created", "docker_version", "os"}) {
        const auto value = image.find(name);
        layer[name] = value == image.end() ? json::Raw("null") : value->second;
      }
    }
    const digest::Digest& digest = layers[i].Digest;
    TRY(digest.Validate());
    // For layers A, B, C the chain is A, then H(A + " " + B), then the hash of that result, a
    // space and C.
    chain = chain.empty() ? digest.String() : digest::FromBytes(chain + " " + digest.String()).String();
    // "layer_id" is there only while the ID is computed; the stored JSON has "id" in its place.
    // The map keeps its keys sorted, so equal input gives the same ID.
    layer["layer_id"] = raw(chain);
    const std::string id(digest::FromBytes(json::Encode(layer)).Encoded());
    layer.erase("layer_id");
    layer["id"] = raw(id);
    TRY(ensureSingleLegacyLayerLocked(id, digest, json::Encode(layer)));
    parent = id;
  }
  if (parent.empty()) return {};
  // A later image with the same name and tag takes the entry over.
  for (const auto& tag : tags) repositories_[tag.Name()][tag.Tag().value_or("")] = parent;
  return {};
}

Status Writer::ensureSingleLegacyLayerLocked(const std::string& id, const digest::Digest& layer,
                                             std::string config) {
  // Equal IDs mean equal layers below and equal settings, so a directory shared between images is
  // written once.
  if (legacy_layers_.contains(id)) return {};
  // The link lives in the directory of the ID, hence the step up to the layer in the root of the
  // archive.
  const std::string target = "../" + TRY(physicalLayerPath(layer));
  TRY(sendSymlinkLocked(id + "/layer.tar", target), "creating layer symbolic link");
  TRY(sendBytesLocked(id + "/VERSION", "1.0"), "writing VERSION file");
  TRY(sendBytesLocked(id + "/json", std::move(config)), "writing config json file");
  legacy_layers_.insert(id);
  return {};
}

Status Writer::ensureManifestItemLocked(const std::vector<manifest::Schema2Descriptor>& layers,
                                        const digest::Digest& config,
                                        const std::vector<reference::Named>& tags) {
  ManifestItem item;
  for (const auto& layer : layers) item.Layers.push_back(TRY(physicalLayerPath(layer.Digest)));
  item.Config = TRY(configPath(config));

  if (!manifest_) manifest_.emplace();
  // The index is the size before the push: the first configuration gets 0, the next new one 1. A
  // configuration seen before keeps its index, and its entry must match in names and layers.
  const auto [position, is_new] = manifest_by_config_.emplace(config, manifest_->size());
  if (is_new) {
    manifest_->push_back(std::move(item));
  } else if (const ManifestItem& old = (*manifest_)[position->second]; old.Config != item.Config) {
    return Errorf("Internal error: Trying to reuse ManifestItem values with configs {} vs. {}",
                  Quote(old.Config), Quote(item.Config));
  } else if (old.Layers != item.Layers) {
    return Errorf("Internal error: Trying to reuse ManifestItem values with layers {} vs. {}",
                  Literal(old.Layers), Literal(item.Layers));
  }
  // Taken after push_back, which may have moved the elements. Tags of a repeated image are added
  // to its entry, without duplicates and in the order given.
  std::vector<std::string>& known = (*manifest_)[position->second].RepoTags;
  for (const auto& tag : tags) {
    const std::string text = tag.Name() + ":" + tag.Tag().value_or("");
    if (std::find(known.begin(), known.end(), text) == known.end()) known.push_back(text);
  }
  return {};
}

Status Writer::Close() {
  std::lock_guard lock(mutex_);
  TRY(checkOpen());
  // Writing this member joins the last task, so a layer that failed late makes Close fail and the
  // archive gets no index.
  TRY(sendBytesLocked("manifest.json", json::Encode(manifest_)));
  TRY(sendBytesLocked("repositories", json::Encode(repositories_)));
  TRY(tar_->Close());
  tar_.reset();
  return {};
}

// ---- The destination ----

namespace {

ImageDestination::Properties properties(LayerCompression compression, bool must_match_os) {
  ImageDestination::Properties properties;
  properties.SupportedManifestMIMETypes = {manifest::kSchema2Type};
  properties.DesiredLayerCompression = compression;
  properties.MustMatchRuntimeOS = must_match_os;
  properties.NoSignatures = "Storing signatures for docker tar files is not supported";
  return properties;
}

}  // namespace

Destination::Destination(const SystemContext& sys, Writer& archive, std::optional<reference::Named> tag,
                         LayerCompression desired_compression, bool must_match_os)
    : ImageDestination(properties(desired_compression, must_match_os)), sys_(sys), archive_(archive) {
  if (tag) repo_tags_.push_back(std::move(*tag));
}

// Counts only for a PutManifest that comes later, since the tags are handed to the archive there.
void Destination::AddRepoTags(const std::vector<reference::Named>& tags) {
  repo_tags_.insert(repo_tags_.end(), tags.begin(), tags.end());
}

Result<UploadedBlob> Destination::PutBlobWithOptions(const Context& ctx, Reader& stream, const BlobInfo& info,
                                                     const PutBlobOptions& options) {
  if (info.Size != -1 && !info.Digest.Empty()) return archive_.PutBlob(stream, info, options.IsConfig);
  // A member's header comes before its content. The archive may take that later; not after `ctx` has ended.
  LogDebug("docker tarfile: input with unknown size, streaming to disk first ...");
  BlobInfo complete = info;
  auto spooled = WhileRunning(ctx, TRY(transports::ComputeBlobInfo(sys_, stream, complete)));
  LogDebug("... streaming done");
  // Configurations always go through PutBlob, because only that path keeps their text for
  // PutImage.
  if (options.IsConfig) return archive_.PutBlob(*spooled, complete, true);
  return archive_.PutSpooledLayer(std::move(spooled), complete);
}

Result<std::optional<ReusedBlob>> Destination::TryReusingBlobWithOptions(
    const Context&, const BlobInfo& info, const TryReusingBlobOptions& options) {
  // Candidates ruled out by the options count as not found, so the caller simply sends the blob.
  if (!OriginalCandidateMatchesTryReusingBlobOptions(options)) return std::optional<ReusedBlob>();
  const auto known = TRY(archive_.FindBlob(info.Digest));
  if (!known) return std::optional<ReusedBlob>();
  return std::optional(ReusedBlob{.Digest = known->Digest, .Size = known->Size});
}

Status Destination::PutManifest(const Context&, std::string_view manifest, const InstanceDigest& instance) {
  if (instance) return Errorf("Manifest lists are not supported for docker tar files");
  const auto parsed = TRY(json::Decode<manifest::Schema2>(manifest), "parsing manifest");
  if (parsed.SchemaVersion != 2 || parsed.MediaType != manifest::kSchema2Type) {
    return Errorf("Unsupported manifest type, need a Docker schema 2 manifest");
  }
  // The tags collected up to now are the ones recorded; with none, the image is listed without a
  // name.
  return archive_.PutImage(parsed, repo_tags_);
}

}  // namespace docker::tarfile
