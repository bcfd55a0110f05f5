// The layers cache tells the differ where the store may have a file, or a chunk of one, already. It searches
// the lookup file (lookup.h) of every layer that was built from a TOC, and writes those that are missing.
//
// An answer is only what some TOC claimed, and its layer may be deleted at any time: whoever uses one checks
// the bytes. Each differ loads a cache of its own, which never changes; any number of threads may search it.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/io.h"
#include "storage/chunked/format/format.h"
#include "storage/types/records.h"

namespace storage::chunked::cache {

inline constexpr char kCacheKey[] = "chunked-manifest-cache";  // the lookup file, as big data of its layer

// What the cache asks of a Store; see there.
class LayerStore {
 public:
  virtual ~LayerStore() = default;
  virtual Result<std::vector<Layer>> Layers() = 0;
  virtual Result<std::unique_ptr<Reader>> LayerBigData(const std::string& id, const std::string& key) = 0;
  virtual Status SetLayerBigData(const std::string& id, const std::string& key, Reader& data) = 0;
  virtual Result<std::string> DifferTarget(const std::string& id) = 0;
};

// Where some content begins. The texts are the cache's, and live as long.
struct originFile {
  std::string_view Root;  // the directory of a layer
  std::string_view Path;  // as its TOC has it: to be resolved inside Root
  int64_t Offset = 0;
};

class layersCache {
 public:
  // Fails only when the layers cannot be listed; one that has a fault is logged and left out. Takes the
  // store's locks.
  static Result<std::unique_ptr<layersCache>> Load(LayerStore& store);
  ~layersCache();

  // In the first layer that has the digest. Nothing for an empty one; an invalid one is an error.
  Result<std::optional<originFile>> findDigestInternal(std::string_view digest) const;
  // The same at the beginning of a file; for a hard link, of a file with the same owner, mode and attributes.
  Result<std::optional<originFile>> findFileInOtherLayers(const format::FileMetadata& entry,
                                                          bool use_hard_links) const;

 private:
  class layer;
  layersCache();
  std::vector<std::unique_ptr<layer>> layers_;
};

}  // namespace storage::chunked::cache
