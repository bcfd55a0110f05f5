// A record store whose records own nothing but their big data: small named items, each a file in the record's
// directory, whose sizes and digests stand in the record. Those of images and of containers.
#pragma once

#include "storage/records/record_store.h"

namespace storage::records {

template <class Record>
class ItemStore : public RecordStore<Record> {
 public:
  // A missing item is IsNotExist; an empty key is ErrBadBigDataName, here and wherever there is a key.
  Result<std::string> BigData(const std::string& id, const std::string& key) const;
  Result<NameList> BigDataNames(const std::string& id) const;

  // The record, then its directory.
  Status Delete(const std::string& id);
  Status Wipe();
  // Removes the directories that are named like a generated ID and belong to no record.
  Status GarbageCollect();

 protected:
  using RecordStore<Record>::RecordStore;

  // ErrBadBigDataName for an empty key, with "can't <action>". A "{}" in the action stands for the kind.
  Status requireKey(const std::string& key, std::string_view action) const;
  // Writes the item and enters it in the record, which is not saved. Tells whether that changed the record.
  Result<bool> writeItem(Record& record, const std::string& key, std::string_view data,
                         const digest::Digest& digest);
  // Ends a creation, whose items come first and whose record is saved once: so no crash leaves a record
  // without its items. If `items` or the save has failed, nothing is left, also on a full disk.
  Result<Record> finishCreation(Record& record, const Status& items);
};

extern template class ItemStore<Image>;
extern template class ItemStore<Container>;

}  // namespace storage::records
