// Chunked blobs and a store of layers for tests of partial retrieval.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "base/ranges.h"
#include "storage/chunked/cache/cache.h"
#include "storage/chunked/toc/toc.h"
#include "storage/drivers/driver.h"
#include "tests/support/noise.h"
#include "tests/support/scratch.h"

namespace storage::chunked {

// A blob in memory, which counts what is fetched of it.
class TestBlob : public RangeReader {
 public:
  Result<std::unique_ptr<RangeStreams>> Get(const Context& ctx,
                                            const std::vector<ByteRange>& ranges) override;

  std::string bytes;
  std::map<std::string, std::string> annotations;
  size_t most_ranges = SIZE_MAX;  // more are a bad request
  std::vector<size_t> requests;   // the number of ranges in each
  uint64_t fetched = 0;
};

using Entries = std::vector<format::FileMetadata>;

TestBlob ZstdChunked(const std::string& archive);
TestBlob Estargz(const std::string& archive);
TestBlob Gzipped(const std::string& archive);  // without a TOC
// As zstd:chunked, but with a forged TOC, and without a tar-split unless one is forged as well.
TestBlob Forged(const std::string& archive, const std::function<void(Entries&)>& forge_toc,
                const std::function<void(std::string&)>& forge_tar_split = nullptr);

// Layers are directories, and their big data are files.
class TestStore : public cache::LayerStore {
 public:
  Result<std::vector<Layer>> Layers() override { return layers; }
  Result<std::unique_ptr<Reader>> LayerBigData(const std::string& id, const std::string& key) override;
  Status SetLayerBigData(const std::string& id, const std::string& key, Reader& data) override;
  Result<std::string> DifferTarget(const std::string& id) override { return scratch.Path(id); }

  // Builds a layer in the directory `id`, and keeps it if that succeeds. What the blob has counted
  // afterwards is without its tables.
  Result<drivers::DriverWithDifferOutput> Pull(const std::string& id, TestBlob& blob,
                                               const Context& ctx = {});

  Scratch scratch;
  std::vector<Layer> layers;
  toc::Allowance allowance;  // of all pulls, as if they were one image
  std::map<std::string, std::string> pull_options = {{"convert_images", "TRUE"}};
  archive::TarOptions tar_options = {.WhiteoutFormat = archive::WhiteoutFormat::kOverlay};
  drivers::DifferOptions differ_options;
};

}  // namespace storage::chunked
