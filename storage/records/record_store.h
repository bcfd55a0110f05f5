// What the stores of layers, images and containers have in common: a list of records with IDs, names, flags
// and metadata, found by ID, by name or by a unique prefix of the ID, and kept in one or two JSON files that
// every change rewrites in one step. A store adds its further indexes, its repairs and its texts.
//
// Queries run under startReading or startWriting, changes under startWriting; callers get copies. A read-only
// store refuses changes with ErrReadOnlyStore. A change that could not be saved is forgotten at the next
// start.
#pragma once

#include <array>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "storage/records/names.h"
#include "storage/records/shared_state.h"
#include "storage/truncindex/truncindex.h"
#include "storage/types/errors.h"
#include "storage/types/records.h"

namespace storage::records {

// A set of record files. The volatile one is never synced.
using Locations = unsigned;
inline constexpr Locations kStable = 1, kVolatile = 2;

struct Layout {
  std::string kind;                  // "layer", for messages
  std::string dir;                   // holds a directory of big data for each record
  std::string shown;                 // the path by which messages name the store
  std::array<std::string, 2> files;  // the stable one and, if there is one, the volatile one
  int repairs = 1;                   // by one reader
  bool watch_times = false;          // a file with another modification time is loaded again
  std::string beside{};              // ends the name of a further file of each record, if it has one
};

// Files of a store that are read whole. One that is missing reads as empty. One is written in one step, with
// its directory and for the owner only, and is refused where it would be too large to be read again.
Result<std::string> ReadIfExists(const std::string& file);
Status WriteStoreFile(const std::string& file, std::string_view content,
                      const AtomicWriteOptions& options = {}, Time* modified = nullptr);

template <class Record>
class RecordStore : public SharedState {
 public:
  bool Exists(const std::string& id) const { return lookup(id) != nullptr; }
  Result<Record> Get(const std::string& id) const;
  Result<std::string> Metadata(const std::string& id) const;
  // False where the ID names files of the store's own, or has a slash: as a path it leads into the directory
  // of another ID, and some drivers take only its last element. No new record gets such an ID. Whoever
  // deletes an old one that has it leaves those files alone.
  bool OwnsFiles(const std::string& id) const;
  // Every record without a copy: the addresses hold until the start ends or the record is deleted.
  std::vector<const Record*> View() const {
    std::vector<const Record*> view;
    for (const auto& record : records_.list) view.push_back(record.get());
    return view;
  }

  Status SetMetadata(const std::string& id, const std::string& metadata);
  Status SetFlag(const std::string& id, const std::string& flag, const json::Value& value);
  Status ClearFlag(const std::string& id, const std::string& flag);
  // A name that another record has moves to this one.
  Status updateNames(const std::string& id, const NameList& names, updateNameOperation op);

 protected:
  RecordStore(Layout layout, LockFiles lockfiles);

  // ---- What a store adds ----

  virtual Error notFound(const std::string& id) const = 0;
  virtual Error nameClash() const = 0;
  // Completes a record that was read.
  virtual Status prepare(Record&) const { return {}; }
  // Further indexes, and the lookup in them that comes before prefixes.
  virtual void clearIndexes() = 0;
  virtual void index(Record& record) = 0;
  virtual void unindex(Record& record) = 0;
  virtual Record* lookupOther(const std::string&) const { return nullptr; }
  virtual void named(Record&, const std::string& /*name*/) {}
  // Why a load that meets this record needs the write lock.
  virtual std::optional<Error> damage(const Record&) const { return std::nullopt; }
  // Ends a load: saves the files whose records lost a name, if any.
  virtual Status finishLoad(Locations repaired) { return repaired ? saveRecords(repaired) : Status(); }
  virtual Status save(Locations locations) { return saveRecords(locations); }

  // ---- What it gets. Records keep their addresses until they are removed or loaded again ----

  const std::vector<std::unique_ptr<Record>>& records() const { return records_.list; }
  std::vector<Record> copies() const;
  Record* byid(const std::string& id) const;
  Record* byname(const std::string& name) const;
  Record* lookup(const std::string& id) const;
  Result<Record*> find(const std::string& id) const;  // or notFound

  // The ID for a new record: the wanted one, which may be in use, or for an empty one an unused one.
  Result<std::string> newID(const std::string& wanted) const;
  Status checkNewID(const std::string& id) const;
  // In memory only. The ID and the names of a new record are unused.
  Record& add(Record record);
  void remove(Record& record);

  static Locations locationOf(const Record& record);
  Status saveFor(const Record& record) { return save(locationOf(record)); }
  Status saveRecords(Locations locations);
  // "not allowed to <action> at <store>" for a read-only store. A "{}" in the action stands for the kind.
  Status requireWritable(std::string_view action) const;

  std::string datadir(const std::string& id) const;
  std::string datapath(const std::string& id, const std::string& key) const;

  const Layout layout_;

 private:
  struct Records {
    std::vector<std::unique_ptr<Record>> list;  // those of the stable file, of the volatile one, new ones
    std::unordered_map<std::string_view, Record*> byid;  // by the record's own text
    std::unordered_map<std::string, Record*> byname;
    std::array<Time, 2> modified;  // of the files, as they were read or written
    Locations clashes = 0;         // the files of the records that lost a name while they were read
  };

  Status load(bool locked_for_writing) final;
  Result<bool> filesModified() const final;
  Status readFile(size_t file, Records& into) const;
  std::string encode(Locations location) const;
  Status writeFiles(Locations locations);
  static Locations claimNames(Record& record, Records& in);
  std::optional<Error> findFault(const Records& loaded) const;

  Records records_;
  std::optional<truncindex::TruncIndex> idindex_;
  Locations tidied_ = 0;  // the files beside which the first save has removed unfinished ones
};

// The records that have a digest, in the order in which they got it. The empty digest is never listed. A
// digest is not copied: it must be the record's own, and stay as it is until it is removed.
template <class Record>
class DigestIndex {
 public:
  void Clear() { records_.clear(); }
  void Add(const digest::Digest& digest, const Record& record) {
    if (!digest.Empty()) records_.emplace(digest.String(), &record);
  }
  void Remove(const digest::Digest& digest, const Record& record) {
    auto [at, end] = records_.equal_range(digest.String());
    while (at != end) at = at->second == &record ? records_.erase(at) : std::next(at);
  }
  std::vector<Record> Copies(const digest::Digest& digest) const {
    std::vector<Record> copies;
    for (auto [at, end] = records_.equal_range(digest.String()); at != end; ++at)
      copies.push_back(*at->second);
    return copies;
  }

 private:
  std::multimap<std::string_view, const Record*> records_;
};

extern template class RecordStore<Layer>;
extern template class RecordStore<Image>;
extern template class RecordStore<Container>;

}  // namespace storage::records
