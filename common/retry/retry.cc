/*
 * Runs an operation again while its error looks temporary. The loop in IfNecessary asks a
 * predicate after each failure and waits before the next run. The default predicate judges the
 * outermost error that it recognizes and otherwise descends through single causes.
 */
#include "common/retry/retry.h"

#include <algorithm>
#include <cerrno>

#include "base/http/http.h"
#include "base/log.h"
#include "base/text.h"
#include "image/docker/errors.h"

namespace retry {

namespace {

#ifndef ERESTART
#define ERESTART 85
#endif

// A list of what is worth a retry: a number that is not in it, such as ENOENT, is final.
bool retryableErrno(int number) {
  for (const int good : {ECONNREFUSED, EINTR, EAGAIN, EBUSY, ENETDOWN, ENETUNREACH, ENETRESET, ECONNABORTED,
                         ECONNRESET, ETIMEDOUT, EHOSTDOWN, EHOSTUNREACH, ERESTART}) {
    if (number == good) return true;
  }
  return false;
}

// The value that this error itself carries, not one of its causes.
template <class T>
const T* own(const Error& error) {
  // As() may find a value inside a cause; the same address there shows that it is not this error's
  // own.
  const T* value = error.As<T>();
  for (const Error& cause : error.Causes()) {
    if (value && cause.As<T>() == value) return nullptr;
  }
  return value;
}

// The reverse of retryableErrno: a code that is not listed counts as temporary.
bool retryableCode(const docker::RegistryErrorCode& code) {
  for (const char* final_code : {"UNAUTHORIZED", "DENIED", "NAME_UNKNOWN", "MANIFEST_UNKNOWN"}) {
    if (code.wire == final_code) return false;
  }
  return true;
}

// Whether this very error, not one of its causes, is a connection that ended before the answer did.
bool endedEarly(const Error& error) {
  // A failure found in a cause is left to the recursion in IsErrorRetryable.
  for (const Error& cause : error.Causes()) {
    if (http::FailureOf(cause) != http::Failure::kNone) return false;
  }
  return http::FailureOf(error) == http::Failure::kPrematureEnd;
}

}  // namespace

bool IsErrorRetryable(const Error& error) {
  // Checked first, so that a canceled operation is not run again whatever else its error carries.
  if (error.Is(ErrCanceled) || error.Is(ErrDeadlineExceeded)) return false;
  if (const auto* registry = own<docker::RegistryError>(error)) return retryableCode(registry->code);
  if (const auto* code = own<docker::RegistryErrorCode>(error)) return retryableCode(*code);
  // One final error makes the whole list final; an empty list is retryable. Lists must be handled
  // before the causes are counted below.
  if (const auto* list = own<docker::RegistryErrorList>(error))
    return std::ranges::all_of(list->errors, IsErrorRetryable);
  if (const auto* list = own<ErrorList>(error)) return std::ranges::all_of(list->errors, IsErrorRetryable);
  if (const auto* system = own<SystemError>(error)) return retryableErrno(system->number);
  if (endedEarly(error)) return true;
  if (error.Causes().empty()) return error.Is(docker::ErrRegistryTooManyRequests);
  // With several causes and no list type it is unclear which one matters, so the answer is no.
  return error.Causes().size() == 1 && IsErrorRetryable(error.Causes()[0]);
}

Status IfNecessary(const Context& ctx, const std::function<Status()>& operation, const Options& options) {
  const auto retryable = options.IsErrorRetryable ? options.IsErrorRetryable : IsErrorRetryable;
  Status result = operation();
  // MaxRetry 2 means at most three runs, and 0 just one. Without a set Delay, n = 3 waits 8 s; the
  // limit of 32 also keeps the nanoseconds within 64 bits.
  for (int n = 0; !result && n < options.MaxRetry && retryable(result.error()); ++n) {
    // Beyond a century the delay stops doubling.
    const auto delay = options.Delay.count()
                           ? options.Delay
                           : std::chrono::nanoseconds(std::chrono::seconds(int64_t{1} << std::min(n, 32)));
    LogWarning("Failed, retrying in {} ... ({}/{}). Error: {}", DurationText(delay), n + 1, options.MaxRetry,
               result.error());
    // When the context ends during the wait, the result of the last run is kept.
    if (!ctx.Sleep(delay)) break;
    result = operation();
  }
  return result;
}

}  // namespace retry
