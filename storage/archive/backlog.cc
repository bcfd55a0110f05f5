/*
 * Gathers jobs into batches by weight, runs full batches on the shared pool and the unfinished
 * last one on the calling thread, and keeps the first failure in the order in which the jobs were
 * added.
 */
#include "storage/archive/backlog.h"

#include "base/task.h"

namespace storage::archive {

constexpr size_t kBatchesUnderWay = 12;

Status Backlog::run(Batch batch) {
  for (const auto& job : batch) TRY(job());
  return {};
}

void Backlog::record(const Status& outcome) {
  if (status_) status_ = outcome;
}

void Backlog::awaitOldest() {
  record(under_way_.front().get());
  under_way_.pop_front();
}

Status Backlog::Add(size_t weight, UniqueFunction<Status()> job) {
  batch_.push_back(std::move(job));
  weight_ += weight;
  if (weight_ < kBatchWeight) return {};
  weight_ = 0;
  under_way_.push_back(
      Pool::Shared().Submit([batch = std::exchange(batch_, {})]() mutable { return run(std::move(batch)); }));
  if (under_way_.size() == kBatchesUnderWay) awaitOldest();
  return status_;
}

Status Backlog::Settle() {
  weight_ = 0;
  const Status newest = run(std::exchange(batch_, {}));
  while (!under_way_.empty()) awaitOldest();
  // Recorded last, since the batches awaited above hold earlier jobs, whose failure must win.
  record(newest);
  return status_;
}

}  // namespace storage::archive
