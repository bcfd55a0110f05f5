/*
 * Holds a store's records in memory, found by ID or name, and mirrors them in JSON files. load
 * builds a new set aside, checks it and only then replaces the old one. A change checks that the
 * store is writable, finds the record, alters it together with the maps that point to it, and then
 * rewrites the files of the locations concerned as a whole. The maps hold plain pointers to
 * records that records_.list owns, so the two must change together.
 */
#include "storage/records/record_store.h"

#include <algorithm>
#include <deque>

#include "base/limits.h"
#include "base/path.h"
#include "base/text.h"
#include "storage/stringid/stringid.h"
#include "storage/system/system.h"

namespace storage::records {

namespace {

// File 0 is bit 1, file 1 is bit 2, so that a set of files is an OR of them: 3 is both.
constexpr Locations locationOfFile(size_t file) { return 1u << file; }

// Zero for a file that is not there.
Result<Time> modificationTime(const std::string& file) {
  const auto info = system::Stat(file);
  if (info) return Time::FromUnix(info->mtim.tv_sec, static_cast<int32_t>(info->mtim.tv_nsec));
  if (IsNotExist(info.error())) return Time();
  return info.error();
}

// A null element reads as a record without an ID, and is refused as such. Not a vector: thousands of large
// records would be moved again and again, each time to new memory.
template <class Record>
Result<std::deque<Record>> decodeRecords(std::string_view text) {
  // A missing file comes here as empty text too, by way of ReadIfExists, and means no records.
  if (text.empty()) return std::deque<Record>();
  auto records = TRY(json::Decode<std::deque<Record>>(text));
  // IDs become paths, so one bad ID refuses the whole file before anything uses it.
  for (const Record& record : records) TRY(CheckID(record.ID));
  return records;
}

}  // namespace

Result<std::string> ReadIfExists(const std::string& file) {
  auto text = ReadFile(file, limits::kStoreFile);
  if (!text && IsNotExist(text.error())) return std::string();
  return text;
}

Status WriteStoreFile(const std::string& file, std::string_view content, const AtomicWriteOptions& options,
                      Time* modified) {
  // The limit is the one that ReadIfExists reads with, so no file is written that is too large to
  // be loaded again.
  if (std::ssize(content) > limits::kStoreFile) {
    return Errorf("writing {}: exceeded maximum allowed size of {} bytes", Quote(file), limits::kStoreFile);
  }
  // Makes a record's directory along with its first item.
  TRY(MkdirAll(path::Dir(file), 0700));
  return AtomicWriteFile(file, content, 0600, options, modified);
}

template <class Record>
RecordStore<Record>::RecordStore(Layout layout, LockFiles lockfiles)
    : SharedState(std::move(lockfiles), layout.repairs), layout_(std::move(layout)) {}

// ---- Loading ----

template <class Record>
Status RecordStore<Record>::load(bool locked_for_writing) {
  // Filled aside, so that an unreadable file leaves the present records as they are.
  Records loaded;
  for (size_t file = 0; file < layout_.files.size(); ++file) TRY(readFile(file, loaded));
  if (const std::optional<Error> fault = findFault(loaded)) {
    // A fault is mended only in a store open for writing and under the write lock. A read-only
    // store reports it; with a lesser lock the caller learns that it needs the write lock.
    if (!IsReadWrite()) return *fault;
    if (!locked_for_writing) return NeedsWriteLock(*fault);
  }

  // No step from here to finishLoad returns early, so the old set is never replaced by half of the
  // new one.
  clearIndexes();
  records_ = std::move(loaded);
  idindex_.emplace();
  for (const auto& record : records_.list) {
    (void)idindex_->Add(record->ID);
    index(*record);
  }
  return finishLoad(records_.clashes);
}

template <class Record>
Status RecordStore<Record>::readFile(size_t file, Records& into) const {
  const std::string& path = layout_.files[file];
  if (path.empty()) return {};
  // Taken before the file is read: if another process replaces it in between, the time kept is the
  // older one, and filesModified sees a difference.
  into.modified[file] = TRY(modificationTime(path));
  const auto text = ReadIfExists(path);
  // A failure with an errno goes up as it is; one without is wrapped as "loading ..." below, like
  // a decoding failure.
  if (!text && text.error().Errno() != 0) return text.error();
  auto decoded = text ? decodeRecords<Record>(*text) : text.error();

  std::deque<Record> read = TRY(std::move(decoded), "loading {}", Quote(path));
  for (; !read.empty(); read.pop_front()) {
    // Of records with the same ID the first counts, and earlier files come before later ones. With
    // names it is the other way round: claimNames gives them to the latest.
    if (into.byid.contains(read.front().ID)) continue;
    // Each record has its own allocation, so its address stays valid for the maps while the list
    // grows.
    Record& record = *into.list.emplace_back(std::make_unique<Record>(std::move(read.front())));
    // The file a record was read from decides this, whatever value was decoded.
    if constexpr (requires { record.volatileStore; })
      record.volatileStore = locationOfFile(file) == kVolatile;
    into.byid[record.ID] = &record;
    into.clashes |= claimNames(record, into);
    TRY(prepare(record));
  }
  return {};
}

// Enters the record's names and takes them from the records that had them, whose locations it returns.
template <class Record>
Locations RecordStore<Record>::claimNames(Record& record, Records& in) {
  Locations losers = 0;
  for (const std::string& name : record.Names) {
    // If A has the name "x" and B claims it, "x" now leads to B, A's list loses it, and A's
    // location is returned, since its file still has the old list.
    Record* former = std::exchange(in.byname[name], &record);
    // A record that lists a name twice meets itself here and must not lose it.
    if (!former || former == &record) continue;
    std::erase(former->Names, name);
    losers |= locationOf(*former);
  }
  return losers;
}

template <class Record>
std::optional<Error> RecordStore<Record>::findFault(const Records& loaded) const {
  // claimNames has already settled the clash in memory; the fault stands for the files, which
  // still have it.
  if (loaded.clashes) return nameClash();
  for (const auto& record : loaded.list) {
    if (auto fault = damage(*record)) return fault;
  }
  return std::nullopt;
}

template <class Record>
Result<bool> RecordStore<Record>::filesModified() const {
  if (!layout_.watch_times) return false;
  for (size_t file = 0; file < layout_.files.size(); ++file) {
    const Time modified = TRY(modificationTime(layout_.files[file]), "stat {}s file", layout_.kind);
    // Any difference counts, not just a later time, as a replaced file may bear an older one. A
    // file that is not there does not count as modified.
    if (!modified.IsZero() && modified != records_.modified[file]) return true;
  }
  return false;
}

// ---- Saving ----

template <class Record>
Locations RecordStore<Record>::locationOf(const Record& record) {
  // Record types without this field have the stable location only.
  if constexpr (requires { record.volatileStore; }) {
    if (record.volatileStore) return kVolatile;
  }
  return kStable;
}

template <class Record>
Status RecordStore<Record>::saveRecords(Locations locations) {
  Status saved = writeFiles(locations);
  // After a failed write the records in memory may hold changes that the files lack.
  if (!saved) markStale();
  return saved;
}

template <class Record>
Status RecordStore<Record>::writeFiles(Locations locations) {
  TRY(requireWritable("modify the {} store"));
  // The token first: a process that dies in between only makes the others read the old file again.
  TRY(recordWrite());
  for (size_t file = 0; file < layout_.files.size(); ++file) {
    const Locations location = locationOfFile(file);
    if (!(locations & location)) continue;
    // `tidied_` keeps this to the first write of each location, instead of searching for leftovers
    // at every save.
    if (!(tidied_ & location)) RemoveUnfinishedWrites(layout_.files[file]);
    tidied_ |= location;
    // Storing the new time keeps filesModified from taking this write for another process's. The
    // volatile file does without the sync.
    TRY(WriteStoreFile(layout_.files[file], encode(location), {.NoSync = location == kVolatile},
                       &records_.modified[file]));
  }
  return {};
}

template <class Record>
std::string RecordStore<Record>::encode(Locations location) const {
  std::string text = "[";
  for (const auto& record : records_.list) {
    if (locationOf(*record) != location) continue;
    // A size above 1 means that a record already follows the "[". With no record at all the text
    // is "[]".
    if (text.size() > 1) text += ',';
    text += json::Encode(*record);
  }
  text += ']';
  return text;
}

template <class Record>
Status RecordStore<Record>::requireWritable(std::string_view action) const {
  // The "{}" in the action takes the kind: for "image", "delete {}s" reads "delete images".
  if (IsReadWrite()) return {};
  return Errorf("not allowed to {} at {}: {}", fmt::format(fmt::runtime(action), layout_.kind),
                Quote(layout_.shown), Wrap(ErrReadOnlyStore));
}

// ---- Finding ----

template <class Record>
Record* RecordStore<Record>::byid(const std::string& id) const {
  const auto found = records_.byid.find(id);
  return found == records_.byid.end() ? nullptr : found->second;
}

template <class Record>
Record* RecordStore<Record>::byname(const std::string& name) const {
  const auto found = records_.byname.find(name);
  return found == records_.byname.end() ? nullptr : found->second;
}

template <class Record>
Record* RecordStore<Record>::lookup(const std::string& id) const {
  // Exact IDs win over names, and both over what lookupOther and the ID index find. The index only
  // yields a full ID, which byid turns into the record.
  if (Record* record = byid(id)) return record;
  if (Record* record = byname(id)) return record;
  if (Record* record = lookupOther(id)) return record;
  const auto full = idindex_->Get(id);
  return full ? byid(*full) : nullptr;
}

template <class Record>
Result<Record*> RecordStore<Record>::find(const std::string& id) const {
  if (Record* record = lookup(id)) return record;
  return notFound(id);
}

template <class Record>
bool RecordStore<Record>::OwnsFiles(const std::string& id) const {
  // Tells whether the directory of this ID is its own. "a/b" would lie inside that of "a", and the
  // lock file, names ending in `beside` and the record files belong to the store.
  if (id.find('/') != id.npos || id == layout_.kind + "s.lock") return false;
  if (!layout_.beside.empty() && id.ends_with(layout_.beside)) return false;
  return std::ranges::none_of(layout_.files, [&](const std::string& file) { return path::Base(file) == id; });
}

template <class Record>
Result<Record> RecordStore<Record>::Get(const std::string& id) const {
  return *TRY(find(id));
}

template <class Record>
Result<std::string> RecordStore<Record>::Metadata(const std::string& id) const {
  return TRY(find(id))->Metadata;
}

template <class Record>
std::vector<Record> RecordStore<Record>::copies() const {
  std::vector<Record> all;
  all.reserve(records_.list.size());
  for (const auto& record : records_.list) all.push_back(*record);
  return all;
}

template <class Record>
std::string RecordStore<Record>::datadir(const std::string& id) const {
  return path::Join(layout_.dir, id);
}

template <class Record>
std::string RecordStore<Record>::datapath(const std::string& id, const std::string& key) const {
  // The key "manifest" is its own file name, while "Key", with its capital, becomes "=S2V5".
  return datadir(id) + "/" + makeBigDataBaseName(key);
}

// ---- Changing ----

template <class Record>
Result<std::string> RecordStore<Record>::newID(const std::string& wanted) const {
  if (!wanted.empty()) {
    TRY(checkNewID(wanted));
    return wanted;
  }
  while (true) {
    std::string id = stringid::GenerateRandomID();
    // An ID that is taken is drawn again.
    if (!byid(id)) return id;
  }
}

template <class Record>
Status RecordStore<Record>::checkNewID(const std::string& id) const {
  TRY(CheckID(id));
  // This is about paths only, so an ID that a record already has passes.
  if (byid(id) || OwnsFiles(id)) return {};
  return Errorf("invalid ID {}: its files would lie among those of the store or of another {}", Quote(id),
                layout_.kind);
}

template <class Record>
Record& RecordStore<Record>::add(Record added) {
  // Changes memory only. The ID must be new, or the entry in `byid` would leave the earlier record
  // for this one.
  Record& record = *records_.list.emplace_back(std::make_unique<Record>(std::move(added)));
  records_.byid[record.ID] = &record;
  (void)idindex_->Add(record.ID);
  claimNames(record, records_);
  index(record);
  return record;
}

template <class Record>
void RecordStore<Record>::remove(Record& record) {
  // The steps before the last still read the record's ID and names. The last destroys it, so no
  // reference to it may be used afterwards.
  unindex(record);
  for (const std::string& name : record.Names) records_.byname.erase(name);
  (void)idindex_->Delete(record.ID);
  records_.byid.erase(record.ID);
  std::erase_if(records_.list, [gone = &record](const auto& listed) { return listed.get() == gone; });
}

template <class Record>
Status RecordStore<Record>::SetMetadata(const std::string& id, const std::string& metadata) {
  TRY(requireWritable("modify {} metadata"));
  Record& record = *TRY(find(id));
  record.Metadata = metadata;
  return saveFor(record);
}

template <class Record>
Status RecordStore<Record>::SetFlag(const std::string& id, const std::string& flag,
                                    const json::Value& value) {
  TRY(requireWritable("set flags on {}s"));
  Record& record = *TRY(find(id));
  record.Flags[flag] = value;
  return saveFor(record);
}

template <class Record>
Status RecordStore<Record>::ClearFlag(const std::string& id, const std::string& flag) {
  TRY(requireWritable("clear flags on {}s"));
  Record& record = *TRY(find(id));
  // Clearing a flag that is not set is no error, and the record is saved all the same.
  record.Flags.erase(flag);
  return saveFor(record);
}

template <class Record>
Status RecordStore<Record>::updateNames(const std::string& id, const NameList& names,
                                        updateNameOperation op) {
  TRY(requireWritable("change {} name assignments"));
  Record& record = *TRY(find(id));
  // Worked out before anything changes, so an invalid operation leaves record and maps as they
  // were.
  NameList updated = TRY(applyNameOperation(record.Names, names, op));
  // All old names go, as some may not be in the new list; claimNames enters those that stay again.
  for (const std::string& name : record.Names) records_.byname.erase(name);
  record.Names = std::move(updated);
  const Locations losers = claimNames(record, records_);
  for (const std::string& name : record.Names) named(record, name);
  // A stable record may lose a name to a volatile one; then both files are written, or the name
  // would clash at the next load.
  return save(locationOf(record) | losers);
}

// The member definitions stand in this source file, so each record type in use needs its
// instantiation here.
template class RecordStore<Layer>;
template class RecordStore<Image>;
template class RecordStore<Container>;

}  // namespace storage::records
