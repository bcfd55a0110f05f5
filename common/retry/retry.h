// Trying again what may succeed the next time: a lost connection, a registry that is busy; not a wrong
// password.
#pragma once

#include <chrono>
#include <functional>
#include <type_traits>

#include "base/context.h"
#include "base/error.h"

namespace retry {

bool IsErrorRetryable(const Error& error);

struct Options {
  int MaxRetry = 0;                                              // how often again, after the first time
  std::chrono::nanoseconds Delay{0};                             // 0: 1 s, 2 s, 4 s, ...
  std::function<bool(const Error&)> IsErrorRetryable = nullptr;  // null: the function above
};

// Runs the operation until it succeeds, its error is not worth another try, the tries are used up or the
// context ends; returns its last result.
Status IfNecessary(const Context& ctx, const std::function<Status()>& operation, const Options& options);

// The same for an operation that gives a value.
template <class F>
auto Fetch(const Context& ctx, F operation, const Options& options) -> std::invoke_result_t<F> {
  std::invoke_result_t<F> result = Errorf("not tried");
  const auto run = [&]() -> Status {
    result = operation();
    return result ? Status() : Status(result.error());
  };
  // The result's own error is the last one, too.
  static_cast<void>(IfNecessary(ctx, run, options));
  return result;
}

}  // namespace retry
