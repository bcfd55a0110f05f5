/*
 * Builds, checks and indexes container records on top of ItemStore. A new container is assembled
 * and checked before it joins the store; only then are its first data items written, and the
 * result of that goes to finishCreation. Size and digest of an item are recorded when it is
 * written, or at the first question about an item that has only its file.
 */
#include "storage/containers/containers.h"

#include "base/path.h"
#include "storage/idset/idset.h"

namespace storage::containers {

namespace {

constexpr std::string_view kNoEmptyKey = "set empty name for {} big data item";

// With "/g" as dir and "/r" as volatile_dir, the files are "/g/containers.json" and
// "/r/volatile-containers.json".
records::Layout layoutOf(const std::string& dir, const std::string& volatile_dir) {
  return {
      .kind = "container",
      .dir = dir,
      .shown = dir,
      .files = {path::Join(dir, "containers.json"), path::Join(volatile_dir, "volatile-containers.json")}};
}

// Empty unless the flag is there and of this type.
template <class T>
T flagOf(const Container& container, const std::string& name) {
  const auto flag = container.Flags.find(name);
  const T* value = flag == container.Flags.end() ? nullptr : flag->second.As<T>();
  return value ? *value : T();
}

FlagMap initialFlags(const ContainerOptions& options) {
  FlagMap flags = options.Flags;
  // Set after the caller's flags are copied, so it replaces an entry of the same name there. A
  // list that is given but empty is stored too.
  if (options.MountOpts) {
    flags[kMountOptsFlag] = json::Value::List(options.MountOpts->begin(), options.MountOpts->end());
  }
  if (options.Volatile) flags[kVolatileFlag] = true;
  return flags;
}

}  // namespace

std::string MountLabel(const Container& container) { return flagOf<std::string>(container, kMountLabelFlag); }
std::string ProcessLabel(const Container& container) {
  return flagOf<std::string>(container, kProcessLabelFlag);
}

std::vector<std::string> MountOpts(const Container& container) {
  std::vector<std::string> options;
  for (const json::Value& value : flagOf<json::Value::List>(container, kMountOptsFlag)) {
    // Entries that are not strings are skipped; the others keep their order.
    if (const auto* option = value.As<std::string>()) options.push_back(*option);
  }
  return options;
}

// ---- Opening ----

ContainerStore::ContainerStore(const std::string& dir, const std::string& volatile_dir,
                               std::shared_ptr<lockfile::LockFile> lock)
    : ItemStore(layoutOf(dir, volatile_dir), {std::move(lock)}) {}

Result<std::shared_ptr<ContainerStore>> newContainerStore(const std::string& dir, const std::string& rundir,
                                                          bool transient) {
  const std::string& volatile_dir = transient ? rundir : dir;
  TRY(MkdirAll(dir, 0700));
  TRY(MkdirAll(volatile_dir, 0700));
  auto lock = TRY(lockfile::GetLockFile(path::Join(volatile_dir, "containers.lock")));
  auto store = std::make_shared<ContainerStore>(dir, volatile_dir, std::move(lock));
  // The guard has a name so that it lasts until the function returns; an unnamed one would be gone
  // at the end of this line.
  const records::Guard loaded = TRY(store->startWriting());
  return store;
}

Error ContainerStore::nameClash() const {
  return Errorf("container store is inconsistent and the current caller does not hold a write lock");
}

// Matches a whole layer ID. The index has room for one container a layer: of two on the same
// layer, the one indexed last is found.
Container* ContainerStore::lookupOther(const std::string& layer) const {
  const auto found = bylayer_.find(layer);
  return found == bylayer_.end() ? nullptr : found->second;
}

Result<std::string> ContainerStore::Lookup(const std::string& id) const { return TRY(find(id))->ID; }

// ---- Creation ----

Result<Container> ContainerStore::create(const std::string& id, const records::NameList& names,
                                         const std::string& image, const std::string& layer,
                                         const ContainerOptions& options) {
  Container container;
  container.ID = TRY(newID(id));
  // Checked for a random ID as well as for one that was asked for.
  if (byid(container.ID)) return ErrIDInUse;
  container.Names = records::dedupeStrings(names);
  for (const std::string& name : container.Names) {
    if (const Container* holder = byname(name)) {
      return Errorf(
          "the container name {} is already in use by {}. You have to remove that container to be able to "
          "reuse that name: {}",
          Quote(name), holder->ID, Wrap(ErrNameInUse));
    }
  }
  // The last checks that can refuse the container. So far only the local record has been filled,
  // so a return here leaves nothing to undo.
  TRY(idset::hasOverlappingRanges(options.UIDMap));
  TRY(idset::hasOverlappingRanges(options.GIDMap));
  container.ImageID = image;
  container.LayerID = layer;
  container.Metadata = options.Metadata;
  container.Created = Time::Now().Utc();
  container.UIDMap = options.UIDMap;
  container.GIDMap = options.GIDMap;
  container.Flags = initialFlags(options);
  container.volatileStore = options.Volatile;

  Container& added = add(std::move(container));
  // The status of writeFirstItems is passed on, not returned early with TRY: the record is already
  // in the store, and finishCreation has to learn of the failure.
  return finishCreation(added, writeFirstItems(added, options));
}

// Stops at the first item that fails. Unlike SetBigData, it does not save the records itself.
Status ContainerStore::writeFirstItems(Container& container, const ContainerOptions& options) {
  for (const ContainerBigDataOption& item : options.BigData) {
    TRY(requireKey(item.Key, kNoEmptyKey));
    TRY(writeItem(container, item.Key, item.Data, digest::FromBytes(item.Data)));
  }
  return {};
}

// ---- Big data ----

Status ContainerStore::SetBigData(const std::string& id, const std::string& key, std::string_view data) {
  TRY(requireKey(key, kNoEmptyKey));
  Container& container = *TRY(find(id));
  const bool changed = TRY(writeItem(container, key, data, digest::FromBytes(data)));
  // Without a change reported by writeItem, the records are not saved again.
  return changed ? saveFor(container) : Status();
}

// Records size and digest of an item that has only its file.
Status ContainerStore::measureItem(const Container& container, const std::string& key,
                                   const Sentinel& unreadable) {
  // Whatever the cause, a failed read becomes `unreadable`. After a good one SetBigData is given
  // the same bytes, which records size and digest together, so one measurement answers both
  // questions.
  const auto data = BigData(container.ID, key);
  if (!data) return unreadable;
  return SetBigData(container.ID, key, *data);
}

Result<int64_t> ContainerStore::BigDataSize(const std::string& id, const std::string& key) {
  TRY(requireKey(key, "retrieve size of {} big data with empty name"));
  const Container& container = *TRY(find(id));
  // `container` refers to the record in the store, so at() below finds the size that measureItem
  // has just recorded. A size already known is answered without reading the item.
  if (!container.BigDataSizes.contains(key)) TRY(measureItem(container, key, ErrSizeNotKnown));
  return container.BigDataSizes.at(key);
}

Result<digest::Digest> ContainerStore::BigDataDigest(const std::string& id, const std::string& key) {
  TRY(requireKey(key, "retrieve digest of {} big data value with empty name"));
  const Container& container = *TRY(find(id));
  // A failure returns here, so at() is reached only with the digest in place.
  if (!container.BigDataDigests.contains(key)) TRY(measureItem(container, key, ErrDigestNotKnown));
  return container.BigDataDigests.at(key);
}

}  // namespace storage::containers
