/*
 * Keeps the held names in one set with one condition variable, so Unlock wakes all waiters and
 * each checks its own name.
 */
#include "storage/locker/locker.h"

namespace storage::locker {

void Locker::Lock(const std::string& name) {
  std::unique_lock lock(mutex_);
  released_.wait(lock, [&] { return !held_.contains(name); });
  held_.insert(name);
}

Status Locker::Unlock(const std::string& name) {
  const std::lock_guard lock(mutex_);
  if (held_.erase(name) == 0) return ErrNoSuchLock;
  released_.notify_all();
  return {};
}

}  // namespace storage::locker
