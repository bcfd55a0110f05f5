/*
 * Waits end by stop token or by deadline: a child context inherits its parent's deadline but gets
 * a token of its own, to which the parent's cancellation is forwarded.
 */
#include "base/context.h"

#include <algorithm>

Context Context::WithDeadline(Clock::time_point deadline) const {
  Context result = *this;
  result.deadline_ = deadline_ ? std::min(*deadline_, deadline) : deadline;
  return result;
}

Status Context::Check() const {
  if (token_.stop_requested()) return ErrCanceled;
  if (deadline_ && Clock::now() >= *deadline_) return ErrDeadlineExceeded;
  return {};
}

Status Context::Sleep(Clock::duration duration) const {
  std::mutex mutex;
  std::condition_variable_any never;
  std::unique_lock lock(mutex);
  const auto wake = Clock::now() + duration;
  never.wait_until(lock, token_, deadline_ ? std::min(*deadline_, wake) : wake, [] { return false; });
  // Reaching `wake` uncancelled is success even if the deadline has passed too; a 60 s sleep with
  // 1 ms left stops early and Check() says ErrDeadlineExceeded.
  return Clock::now() >= wake && !token_.stop_requested() ? Status() : Check();
}

Cancelable::Cancelable(const Context& parent)
    : context_(parent), parent_ended_(parent.Token(), Forward{source_}) {
  context_.token_ = source_.get_token();
}
