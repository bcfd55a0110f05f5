#include "common/retry/retry.h"

#include <cerrno>

#include "base/http.h"
#include "base/log.h"
#include "base/text.h"
#include "image/docker/errors.h"

namespace retry {

namespace {

#ifndef ERESTART
#define ERESTART 85
#endif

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
  const T* value = error.As<T>();
  for (const Error& cause : error.Causes()) {
    if (value && cause.As<T>() == value) return nullptr;
  }
  return value;
}

}  // namespace

bool IsErrorRetryable(const Error& error) {
  if (error.Is(ErrCanceled) || error.Is(ErrDeadlineExceeded)) return false;
  if (const auto* registry = own<docker::RegistryError>(error)) {
    for (const char* final_code : {"UNAUTHORIZED", "DENIED", "NAME_UNKNOWN", "MANIFEST_UNKNOWN"}) {
      if (registry->code.wire == final_code) return false;
    }
    return true;
  }
  if (const auto* list = own<docker::RegistryErrorList>(error)) {
    for (const Error& member : list->errors) {
      if (!IsErrorRetryable(member)) return false;
    }
    return true;
  }
  if (const auto* system = own<SystemError>(error)) return retryableErrno(system->number);
  if (error.Joined()) return false;
  if (error.Causes().size() == 1) return IsErrorRetryable(error.Causes()[0]);
  switch (http::FailureOf(error)) {
    case http::Failure::kPrematureEnd:
    case http::Failure::kReset:
    case http::Failure::kTimeout:
      return true;
    default:
      return false;
  }
}

Status IfNecessary(const Context& ctx, const std::function<Status()>& operation, const Options& options) {
  const auto retryable = options.IsErrorRetryable ? options.IsErrorRetryable : IsErrorRetryable;
  Status result = operation();
  for (int n = 0; !result && n < options.MaxRetry && retryable(result.error()); ++n) {
    // Beyond a century the delay stops doubling.
    const auto delay = options.Delay.count()
                           ? options.Delay
                           : std::chrono::nanoseconds(std::chrono::seconds(int64_t{1} << std::min(n, 32)));
    LogWarning("Failed, retrying in {} ... ({}/{}). Error: {}", DurationText(delay), n + 1, options.MaxRetry,
               result.error());
    if (!ctx.Sleep(delay)) break;
    result = operation();
  }
  return result;
}

}  // namespace retry
