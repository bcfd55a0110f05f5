/*
 * Collects a searchable table for each layer and answers where a digest's content may already lie.
 * Load first tries a layer's stored lookup file, mapped into memory where possible, and otherwise
 * builds one from the TOC and stores it. Both ways end in `complete`, which parses the bytes and
 * notes the layer's directory. Searches then go through the layers in the store's order, and
 * answers point into memory that the layers own.
 */
#include "storage/chunked/cache/cache.h"

#include <sys/mman.h>

#include <mutex>

#include "base/file.h"
#include "base/limits.h"
#include "base/log.h"
#include "base/text.h"
#include "storage/chunked/cache/lookup.h"
#include "storage/chunked/toc/toc.h"

namespace storage::chunked::cache {

namespace {

// Null where the layer has no such item.
Result<std::unique_ptr<Reader>> openBigData(LayerStore& store, const std::string& id,
                                            const std::string& key) {
  auto stream = store.LayerBigData(id, key);
  if (!stream && IsNotExist(stream.error())) return nullptr;
  return stream;
}

// A layer without this item gets the format of a default-constructed `chunkedLayerData`.
Result<int64_t> readOutputFormat(LayerStore& store, const std::string& id) {
  const auto stream = TRY(openBigData(store, id, toc::kLayerDataKey));
  if (!stream) return toc::chunkedLayerData().Format;
  const std::string text = TRY(ReadAtMost(*stream, limits::kStoreFile), "open manifest file");
  return TRY(json::Decode<toc::chunkedLayerData>(text)).Format;
}

}  // namespace

// One layer's lookup file, with the memory that it lies in.
class layersCache::layer {
 public:
  explicit layer(std::string id) : id_(std::move(id)) {}
  // A copy would unmap the same memory a second time, and its views would point into the original.
  layer(const layer&) = delete;
  ~layer() {
    if (!mapping_.empty() && munmap(const_cast<char*>(mapping_.data()), mapping_.size()) != 0) {
      LogWarning("Error Munmap: layer {}: {}", Quote(id_), ErrnoText(errno));
    }
  }

  // From the stored lookup file; null without one of this version that has tags.
  static Result<std::unique_ptr<layer>> Stored(LayerStore& store, const std::string& id) {
    const auto stream = TRY(openBigData(store, id, kCacheKey));
    if (!stream) return nullptr;
    auto result = std::make_unique<layer>(id);
    // Only a reader of a real file can be mapped. Whenever `map` gives up it leaves `mapping_`
    // empty, and the next line reads the stream instead. A mapping outlasts the stream, which is
    // closed on return.
    if (const auto* file = dynamic_cast<const FileReader*>(stream.get())) result->map(*file);
    if (result->mapping_.empty()) result->memory_ = TRY(ReadAtMost(*stream, limits::kStoreFile));
    return complete(store, std::move(result));
  }

  // From the stored TOC, and stores the lookup file; null where there is nothing to look up.
  static Result<std::unique_ptr<layer>> FromTOC(LayerStore& store, const std::string& id) {
    const int64_t output_format = TRY(readOutputFormat(store, id));
    const auto stream = TRY(openBigData(store, id, toc::kManifestKey));
    if (!stream) return nullptr;
    // The differs of an image all begin here: one of them does the work, and only its table is in memory.
    static std::mutex building;
    const std::lock_guard lock(building);
    // Looks again under the lock, since another thread may have stored the file while this one
    // waited. A stored file that can't be used counts as missing here and is overwritten below.
    if (auto stored = Stored(store, id); stored && *stored) return stored;
    const std::string text = TRY(ReadAtMost(*stream, limits::kStoreFile), "read manifest file");
    auto result = std::make_unique<layer>(id);
    result->memory_ = TRY(buildCacheFile(text, output_format));

    StringReader bytes(result->memory_);
    TRY(store.SetLayerBigData(id, kCacheKey, bytes));
    LogDebug("Written lookaside cache for layer {} with length {}", Quote(id), result->memory_.size());
    // Null if the new table has no tags, as for a layer with directories only.
    return complete(store, std::move(result));
  }

  // Takes the digest in binary form. The result's texts point into `target_` and the table's
  // bytes, so they are valid only as long as this layer.
  Result<std::optional<originFile>> Find(std::string_view raw_digest) const {
    const auto found = file_.Find(raw_digest);
    if (!found) return Errorf("{} for layer {}", Wrap(found.error()), Quote(id_));
    if (!*found) return std::optional<originFile>();
    return std::optional(originFile{target_, (*found)->name, (*found)->offset});
  }

 private:
  // Maps the file where that is possible.
  void map(const FileReader& file) {
    const Result<int64_t> size = file.Size();
    if (!size) return LogWarning("Error stat'ing cache file for layer {}: {}", Quote(id_), size.error());
    // mmap refuses a length of zero, so an empty file is sorted out first.
    if (*size == 0) return LogWarning("Cache file size is zero for layer {}: <nil>", Quote(id_));
    const auto length = static_cast<size_t>(*size);
    void* const memory = mmap(nullptr, length, PROT_READ, MAP_SHARED, file.Descriptor(), 0);
    if (memory == MAP_FAILED) {
      return LogWarning("Error mmap'ing cache file for layer {}: {}", Quote(id_), ErrnoText(errno));
    }
    // Turns off read-ahead, as lookups don't read the file in sequence. It is only a hint, so its
    // result is not checked.
    madvise(memory, length, MADV_RANDOM);
    // Set last, after every way to fail: a mapping that isn't empty is what the destructor unmaps
    // and what `complete` prefers to `memory_`.
    mapping_ = {static_cast<const char*>(memory), length};
  }

  // Makes a layer that has its bytes ready for searching.
  static Result<std::unique_ptr<layer>> complete(LayerStore& store, std::unique_ptr<layer> self) {
    const std::string_view bytes = self->mapping_.empty() ? std::string_view(self->memory_) : self->mapping_;
    // An error means damaged bytes and gets logged by Load; null means another version or no tags,
    // and leads to a rebuild without a message.
    const std::optional<cacheFile> file = TRY(readCacheFileFromMemory(bytes));
    if (!file) return nullptr;
    // The table refers to bytes held by this object. Handing on the unique_ptr leaves the object
    // where it is, so those references stay good.
    self->file_ = *file;
    self->target_ = TRY(store.DifferTarget(self->id_), "get checkout directory layer {}", Quote(self->id_));
    return self;
  }

  const std::string id_;
  std::string target_;
  std::string_view mapping_;  // empty: the bytes are in memory_
  std::string memory_;
  cacheFile file_;
};

// Defined here and not in the header, where `layer` is incomplete and its unique_ptr could not be
// destroyed.
layersCache::layersCache() = default;
layersCache::~layersCache() = default;

Result<std::unique_ptr<layersCache>> layersCache::Load(LayerStore& store) {
  // The constructor is private, so make_unique can't call it.
  std::unique_ptr<layersCache> cache(new layersCache);
  const std::vector<Layer> records = TRY(store.Layers());
  for (const Layer& record : records) {
    if (record.ReadOnly) continue;  // only the primary store tells where a layer's files are
    auto loaded = layer::Stored(store, record.ID);
    if (!loaded) LogInfo("Error loading cache file for layer {}: {}", Quote(record.ID), loaded.error());
    // Both an error and null from the stored file lead to the TOC. If that gives nothing either,
    // the layer is left out and the loop goes on.
    if (!loaded || !*loaded) loaded = layer::FromTOC(store, record.ID);
    if (!loaded) LogWarning("Error creating cache file for layer {}: {}", Quote(record.ID), loaded.error());
    if (loaded && *loaded) cache->layers_.push_back(std::move(*loaded));
  }
  return cache;
}

Result<std::optional<originFile>> layersCache::findDigestInternal(std::string_view digest) const {
  if (digest.empty()) return std::optional<originFile>();
  const std::string raw = TRY(makeBinaryDigest(digest));
  // The first match wins. An error in one layer's table ends the search instead of moving on to
  // the next.
  for (const auto& candidate : layers_) {
    if (const std::optional<originFile> found = TRY(candidate->Find(raw))) return found;
  }
  return std::optional<originFile>();
}

Result<std::optional<originFile>> layersCache::findFileInOtherLayers(const format::FileMetadata& entry,
                                                                     bool use_hard_links) const {
  // The fingerprint covers owner, mode and attributes besides the content, because hard links
  // share them all.
  const std::optional<originFile> found =
      TRY(findDigestInternal(use_hard_links ? calculateHardLinkFingerprint(entry) : entry.Digest));
  // Only a match at offset 0 can stand for a file's beginning; a chunk found at offset 200 of some
  // file gives nothing.
  return found && found->Offset == 0 ? found : std::nullopt;
}

}  // namespace storage::chunked::cache
