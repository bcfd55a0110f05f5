// Jobs on the shared pool that stand and fall together. Used by one thread, which is not of the pool.
#pragma once

#include <future>
#include <mutex>
#include <optional>
#include <vector>

#include "base/context.h"
#include "base/task.h"

namespace storage::chunked::differ {

// A job takes neighbouring files until it has this many, or this much content: threads that create files in
// one directory wait for each other.
struct BatchSize {
  int files = 0;
  int64_t bytes = 0;

  void Add(int64_t size) {
    ++files;
    bytes += size;
  }
  bool Full() const { return files >= 64 || bytes >= 4 << 20; }
};

class Jobs {
 public:
  explicit Jobs(const Context& ctx) : scope_(ctx) {}
  ~Jobs() {
    scope_.Cancel();
    join();
  }

  // Ends at the first failure. Jobs watch it.
  const Context& Ctx() const { return scope_.Get(); }

  void Submit(UniqueFunction<Status()> job) {
    running_.push_back(Pool::Shared().Submit([this, job = std::move(job)]() mutable {
      const auto own = std::move(job);  // what it holds goes now, not with the future
      Note(own());
    }));
  }

  // Counts a failure of the caller's own like that of a job.
  void Note(const Status& status) {
    if (status) return;
    const std::lock_guard lock(mutex_);
    if (!failed_) failed_ = status.error();
    scope_.Cancel();
  }

  // Waits for all, and returns the first failure.
  Status Wait() {
    join();
    return failed_ ? Status(*failed_) : Status();
  }

 private:
  void join() {
    for (const std::future<void>& job : running_) job.wait();
  }

  Cancelable scope_;
  std::vector<std::future<void>> running_;
  std::mutex mutex_;
  std::optional<Error> failed_;
};

}  // namespace storage::chunked::differ
