// The container records of a store: "containers.json" and "volatile-containers.json" under "containers.lock",
// and a directory of big data for each container. Locks, lookup, names, flags and deletion are those of
// storage/records/; a container is also found by the ID of its layer. An unknown one is ErrContainerNotKnown.
#pragma once

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "storage/records/item_store.h"
#include "storage/types/options.h"

namespace storage::containers {

// What stands in a container's flags; empty where they hold nothing of the right type.
inline constexpr char kMountLabelFlag[] = "MountLabel";
inline constexpr char kProcessLabelFlag[] = "ProcessLabel";
inline constexpr char kMountOptsFlag[] = "MountOpts";
inline constexpr char kVolatileFlag[] = "Volatile";
std::string MountLabel(const Container& container);
std::string ProcessLabel(const Container& container);
std::vector<std::string> MountOpts(const Container& container);

class ContainerStore final : public records::ItemStore<Container> {
 public:
  // See newContainerStore.
  ContainerStore(const std::string& dir, const std::string& volatile_dir,
                 std::shared_ptr<lockfile::LockFile> lock);

  std::vector<Container> Containers() const { return copies(); }
  Result<std::string> Lookup(const std::string& id) const;  // the full ID

  // An empty ID asks for a random one. ErrIDInUse, ErrNameInUse, ErrBadIDMappings; a failure leaves no
  // record.
  Result<Container> create(const std::string& id, const records::NameList& names, const std::string& image,
                           const std::string& layer, const ContainerOptions& options);
  Status SetBigData(const std::string& id, const std::string& key, std::string_view data);
  // Under startWriting: they record what is missing. ErrSizeNotKnown and ErrDigestNotKnown without the item.
  Result<int64_t> BigDataSize(const std::string& id, const std::string& key);
  Result<digest::Digest> BigDataDigest(const std::string& id, const std::string& key);

 private:
  Error notFound(const std::string&) const override { return ErrContainerNotKnown; }
  Error nameClash() const override;
  void clearIndexes() override { bylayer_.clear(); }
  void index(Container& container) override { bylayer_[container.LayerID] = &container; }
  void unindex(Container& container) override { bylayer_.erase(container.LayerID); }
  Container* lookupOther(const std::string& layer) const override;

  Status writeFirstItems(Container& container, const ContainerOptions& options);
  Status measureItem(const Container& container, const std::string& key, const Sentinel& unreadable);

  std::unordered_map<std::string, Container*> bylayer_;
};

// Loaded, and with no lock held. A transient store has its lock and its volatile records in `rundir`.
Result<std::shared_ptr<ContainerStore>> newContainerStore(const std::string& dir, const std::string& rundir,
                                                          bool transient);

}  // namespace storage::containers
