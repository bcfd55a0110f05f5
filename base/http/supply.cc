/*
 * A task fills the two halves of one buffer in turn, while Read drains the other. A filled half
 * becomes piece_ only once the last one is used up. Zero bytes or an error set end_ and finish the
 * task.
 */
#include "base/http/supply.h"

#include "base/io.h"

namespace http {

Supply::Supply(UniqueFunction<Result<size_t>(std::span<char>)> read, UniqueFunction<void()> wake)
    : read_(std::move(read)),
      wake_(std::move(wake)),
      memory_(std::make_unique_for_overwrite<char[]>(2 * kBufferSize)),
      task_([this] { return run(); }) {}

Status Supply::run() {
  for (size_t half = 0;; half = 1 - half) {
    const std::span<char> room(memory_.get() + half * kBufferSize, kBufferSize);
    // Runs without the lock, so a stalled source does not block Ready, Read or Stop.
    const Result<size_t> got = read_(room);
    std::unique_lock lock(mutex_);
    taken_.wait(lock, [this] { return piece_.empty() || stopped_; });
    if (stopped_) return {};
    piece_ = {room.data(), got.value_or(0)};
    if (piece_.empty()) end_ = got ? Status() : Status(got.error());
    // Called under the lock: once Stop has returned, no wake can follow.
    wake_();
    if (end_) return {};
  }
}

bool Supply::Ready() const {
  const std::lock_guard lock(mutex_);
  return !piece_.empty() || end_;
}

Result<size_t> Supply::Read(std::span<char> buffer) {
  const std::lock_guard lock(mutex_);
  // An error returns here; after a clean end the empty piece_ gives 0.
  if (end_) TRY(*end_);
  const size_t n = piece_.copy(buffer.data(), buffer.size());
  piece_.remove_prefix(n);
  if (piece_.empty()) taken_.notify_one();
  return n;
}

void Supply::Stop() {
  const std::lock_guard lock(mutex_);
  stopped_ = true;
  taken_.notify_one();
}

}  // namespace http
