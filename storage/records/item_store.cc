/*
 * Keeps named items of data for image and container records, one file per item, with the sizes and
 * digests in the record. writeItem writes the file and changes the record in memory only;
 * finishCreation saves a new record once its items are there, or takes everything back. Delete
 * goes the other way, record first, so that a crash in between leaves at most a directory without
 * a record, which GarbageCollect removes if it is named like a generated ID.
 */
#include "storage/records/item_store.h"

#include <sys/stat.h>

#include <algorithm>

#include "base/limits.h"
#include "base/log.h"
#include "storage/stringid/stringid.h"
#include "storage/system/system.h"

namespace storage::records {

namespace {

// Tells whether the map has changed.
template <class Value>
bool assign(std::map<std::string, Value>& map, const std::string& key, const Value& value) {
  const auto [entry, added] = map.try_emplace(key, value);
  // try_emplace leaves an existing value alone; the exchange then stores the new one and compares
  // the old with it.
  return added || std::exchange(entry->second, value) != value;
}

}  // namespace

template <class Record>
Status ItemStore<Record>::requireKey(const std::string& key, std::string_view action) const {
  if (!key.empty()) return {};
  return Errorf("can't {}: {}", fmt::format(fmt::runtime(action), this->layout_.kind),
                Wrap(ErrBadBigDataName));
}

template <class Record>
Result<std::string> ItemStore<Record>::BigData(const std::string& id, const std::string& key) const {
  TRY(requireKey(key, "retrieve {} big data value for empty name"));
  // `id` may also be a name, while the directory is called after the record's ID.
  const Record& record = *TRY(this->find(id));
  return ReadFile(this->datapath(record.ID, key), limits::kStoreFile);
}

template <class Record>
Result<NameList> ItemStore<Record>::BigDataNames(const std::string& id) const {
  return TRY(this->find(id))->BigDataNames;
}

template <class Record>
Result<bool> ItemStore<Record>::writeItem(Record& record, const std::string& key, std::string_view data,
                                          const digest::Digest& digest) {
  // The file goes first, so a failed write leaves the record as it was.
  TRY(WriteStoreFile(this->datapath(record.ID, key), data));
  // The results are kept apart because `||` between the calls would skip the later ones after a
  // first change.
  const bool resized = assign<int64_t>(record.BigDataSizes, key, std::ssize(data));
  const bool altered = assign(record.BigDataDigests, key, digest);
  const bool added = std::ranges::count(record.BigDataNames, key) == 0;
  if (added) record.BigDataNames.push_back(key);
  return resized || altered || added;
}

template <class Record>
Status ItemStore<Record>::Delete(const std::string& id) {
  TRY(this->requireWritable("delete {}s"));
  Record& record = *TRY(this->find(id));
  // Copied, as remove destroys the record and its ID with it.
  const std::string own_id = record.ID;
  const Locations location = this->locationOf(record);
  this->remove(record);
  TRY(this->save(location));
  // An ID such as "a/b" would lie in the directory of "a", so its files are left alone.
  return this->OwnsFiles(own_id) ? RemoveAll(this->datadir(own_id)) : Status();
}

template <class Record>
Result<Record> ItemStore<Record>::finishCreation(Record& record, const Status& items) {
  const Status saved = items ? this->saveFor(record) : items;
  if (saved) return record;
  // Before remove, which ends the life of `record`.
  if (const Status removed = RemoveAll(this->datadir(record.ID)); !removed) {
    LogDebug("while cleaning up partially-created {} {} we failed to create: {}", this->layout_.kind,
             Quote(record.ID), removed.error());
  }
  this->remove(record);
  return saved.error();
}

template <class Record>
Status ItemStore<Record>::Wipe() {
  TRY(this->requireWritable("delete {}s"));
  // Walks copies, since Delete takes records out of the list itself.
  for (const Record& record : this->copies()) TRY(Delete(record.ID));
  return {};
}

template <class Record>
Status ItemStore<Record>::GarbageCollect() {
  TRY(this->requireWritable("delete {}s"));
  Status first_failure;
  for (const DirectoryEntry& entry : TRY(ReadDirectory(this->layout_.dir))) {
    if (!stringid::ValidateID(entry.name) || this->byid(entry.name)) continue;
    const std::string directory = this->datadir(entry.name);
    const auto info = system::Lstat(directory);
    if (!info || !S_ISDIR(info->mode)) continue;
    LogDebug("removing {}", Quote(directory));
    const Status removed = RemoveAll(directory);
    // True as long as nothing has failed: the first failure is kept and the other directories are
    // still removed.
    if (first_failure) first_failure = removed;
  }
  return first_failure;
}

template class ItemStore<Image>;
template class ItemStore<Container>;

}  // namespace storage::records
