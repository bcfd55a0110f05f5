// All that partial retrieval asks of the store.
#include "storage/store/store.h"

#include "storage/chunked/differ/differ.h"

namespace storage::chunked::differ {

namespace {

// Forwards each call to the store unchanged, so that the differ depends on the cache's interface
// and not on the store's.
class StoredLayers : public cache::LayerStore {
 public:
  explicit StoredLayers(Store& store) : store_(store) {}

  Result<std::vector<Layer>> Layers() override { return store_.Layers(); }
  Result<std::unique_ptr<Reader>> LayerBigData(const std::string& id, const std::string& key) override {
    return store_.LayerBigData(id, key);
  }
  Status SetLayerBigData(const std::string& id, const std::string& key, Reader& data) override {
    return store_.SetLayerBigData(id, key, data);
  }
  Result<std::string> DifferTarget(const std::string& id) override { return store_.DifferTarget(id); }

 private:
  // Borrowed, not owned: the store must outlive this object.
  Store& store_;
};

}  // namespace

Result<std::unique_ptr<drivers::Differ>> GetDiffer(const Context& ctx, Store& store,
                                                   const digest::Digest& blob_digest, int64_t blob_size,
                                                   const std::map<std::string, std::string>& annotations,
                                                   RangeReader& source, toc::Allowance& allowance) {
  // Lives on the stack and is gone when this function returns, so nothing that outlasts the call
  // to NewDiffer may hold on to it.
  StoredLayers layers(store);
  return NewDiffer(ctx, layers, store.PullOptions(), blob_digest, blob_size, annotations, source, allowance);
}

}  // namespace storage::chunked::differ
