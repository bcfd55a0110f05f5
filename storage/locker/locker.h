// A mutex for every name, within one process. A name takes room only while somebody holds it or waits for it.
#pragma once

#include <condition_variable>
#include <mutex>
#include <set>
#include <string>

#include "base/error.h"

namespace storage::locker {

inline constexpr Sentinel ErrNoSuchLock{"no such lock"};

class Locker {
 public:
  void Lock(const std::string& name);
  // ErrNoSuchLock when nobody holds it.
  Status Unlock(const std::string& name);

 private:
  std::mutex mutex_;
  std::condition_variable released_;
  std::set<std::string> held_;
};

// Holds a name for as long as it lives.
class Guard {
 public:
  Guard(Locker& locker, std::string name) : locker_(locker), name_(std::move(name)) { locker_.Lock(name_); }
  Guard(const Guard&) = delete;
  ~Guard() { static_cast<void>(locker_.Unlock(name_)); }

 private:
  Locker& locker_;
  const std::string name_;
};

}  // namespace storage::locker
