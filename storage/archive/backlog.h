// Small jobs that do not depend on each other, done on the pool while their thread goes on. They travel in
// batches, since one file is too little work to hand over; a few jobs alone never leave the thread at all.
#pragma once

#include <deque>
#include <future>
#include <vector>

#include "base/error.h"
#include "base/function.h"

namespace storage::archive {

// Used by one thread, which is none of the pool's.
class Backlog {
 public:
  ~Backlog() { static_cast<void>(Settle()); }

  // `weight` is the memory that the job holds, in bytes. Waits while too much is under way, and may fail with
  // the error of an earlier job.
  Status Add(size_t weight, UniqueFunction<Status()> job);
  bool Empty() const { return batch_.empty() && under_way_.empty(); }
  // Returns when no job is left, with the first failure in their order. That failure stays: the jobs behind
  // it were dropped, and a caller may pass over an error that it takes for its own.
  Status Settle();

  static constexpr size_t kBatchWeight = 512 << 10;

 private:
  using Batch = std::vector<UniqueFunction<Status()>>;
  static Status run(Batch batch);
  void record(const Status& outcome);
  void awaitOldest();

  Batch batch_;
  size_t weight_ = 0;
  std::deque<std::future<Status>> under_way_;
  Status status_;
};

}  // namespace storage::archive
