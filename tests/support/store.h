// A local store for one test, in a scratch directory of its own:
//
//   ScratchStore store;                                            // on vfs
//   ScratchStore store({.GraphDriverName = "overlay"});            // mounts: in a mount namespace only
//   const storage::Layer base = store.Put("base", "", tar);
//   EXPECT_TRUE(store->DeleteLayer("base"));
//
// The test program calls drivers::RegisterAll and chrootarchive::RegisterEntries in its RegisterTestEntries.
#pragma once

#include <memory>
#include <stdexcept>
#include <string>

#include "storage/store/store.h"
#include "tests/support/scratch.h"

class ScratchStore {
 public:
  // Roots that the options lack are "graph" and "run" in the scratch directory. A failure ends the test.
  explicit ScratchStore(storage::StoreOptions options = {.GraphDriverName = "vfs"}) {
    if (options.GraphRoot.empty()) options.GraphRoot = scratch.Path("graph");
    if (options.RunRoot.empty()) options.RunRoot = scratch.Path("run");
    store_ = orThrow(storage::GetStore(std::move(options)));
  }
  ~ScratchStore() {
    if (!store_->Shutdown(/*force=*/true)) static_cast<void>(store_->Shutdown(/*force=*/true));
    store_->Free();
  }

  storage::Store* operator->() const { return store_.get(); }
  storage::Store& operator*() const { return *store_; }
  const std::shared_ptr<storage::Store>& Shared() const { return store_; }

  // A layer of this tar stream, and the plain stream of a layer.
  storage::Layer Put(const std::string& id, const std::string& parent, std::string tar) const {
    StringReader stream(std::move(tar));
    return orThrow(store_->PutLayer(id, parent, {}, "", /*writeable=*/false, {}, &stream)).layer;
  }
  std::string Export(const std::string& id) const {
    return orThrow(ReadAtMost(*orThrow(store_->Diff("", id, {codec::Format::kNone})), 1 << 30));
  }

  const Scratch scratch;

 private:
  template <class T>
  static T orThrow(Result<T> result) {
    if (!result) throw std::runtime_error(result.error().Message());
    return std::move(result).Take();
  }

  std::shared_ptr<storage::Store> store_;
};
