/*
 * Keeps IDs in a set behind one mutex: Get shares the lock with other lookups, while Add, Delete
 * and Iterate hold it alone.
 */
#include "storage/truncindex/truncindex.h"

#include <mutex>

namespace storage::truncindex {

TruncIndex::TruncIndex(const std::vector<std::string>& ids) {
  for (const std::string& id : ids) (void)Add(id);
}

Status TruncIndex::Add(const std::string& id) {
  if (id.find(' ') != std::string::npos) return ErrIllegalCharacter;
  if (id.empty()) return ErrEmptyPrefix;
  const std::lock_guard guard(mutex_);
  if (!ids_.insert(id).second) return Errorf("id already exists: '{}'", id);
  return {};
}

Status TruncIndex::Delete(const std::string& id) {
  const std::lock_guard guard(mutex_);
  if (ids_.erase(id) == 0) return Errorf("no such id: '{}'", id);
  return {};
}

Result<std::string> TruncIndex::Get(const std::string& prefix) const {
  if (prefix.empty()) return ErrEmptyPrefix;
  const std::shared_lock guard(mutex_);
  const auto matches = [&](auto id) { return id != ids_.end() && id->starts_with(prefix); };
  // IDs with the prefix sort no earlier than the prefix itself, so the first one stands here and a
  // second directly behind it. With ab1, ab2 and b, "b" finds b and "ab" is ambiguous.
  const auto first = ids_.lower_bound(prefix);
  if (!matches(first)) return ErrIDDoesNotExist;
  if (matches(std::next(first))) return Error::Of(ErrAmbiguousPrefix{prefix});
  return *first;
}

void TruncIndex::Iterate(const std::function<void(const std::string& id)>& handler) const {
  const std::lock_guard guard(mutex_);
  for (const std::string& id : ids_) handler(id);
}

}  // namespace storage::truncindex
