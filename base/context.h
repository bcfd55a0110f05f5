// A Context says how long the caller is willing to wait: until it is cancelled or its deadline passes. It is
// the first parameter of everything that waits for the outside (registries, helper programs, people), it is a
// value, and it may be kept. A stream belongs to the context of the call that opened it: when that ends, a
// blocked read returns ErrCanceled or ErrDeadlineExceeded, which is what makes every join finite.
#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <stop_token>

#include "base/error.h"

inline constexpr Sentinel ErrCanceled{"context canceled"};
inline constexpr Sentinel ErrDeadlineExceeded{"context deadline exceeded"};

class Context {
 public:
  using Clock = std::chrono::steady_clock;

  Context() = default;  // never ends

  // The same context with an earlier end; a later deadline than the present one changes nothing.
  Context WithDeadline(Clock::time_point deadline) const;
  Context WithTimeout(Clock::duration timeout) const { return WithDeadline(Clock::now() + timeout); }

  // Success, ErrCanceled or ErrDeadlineExceeded.
  Status Check() const;
  bool Ended() const { return !Check(); }

  // Waits until the time has passed or the context ends, whichever is first.
  Status Sleep(Clock::duration duration) const;

  // Waits on `changed` until `ready()` holds (success) or the context ends. `lock` is held when `ready` is
  // called and on return.
  template <class Ready>
  Status Wait(std::condition_variable_any& changed, std::unique_lock<std::mutex>& lock, Ready ready) const {
    if (deadline_) {
      if (changed.wait_until(lock, token_, *deadline_, ready)) return {};
    } else if (changed.wait(lock, token_, ready)) {
      return {};
    }
    return Check();
  }

  // For code that waits in a way of its own (poll, a library's loop): a std::stop_callback on the token wakes
  // it.
  const std::stop_token& Token() const { return token_; }
  const std::optional<Clock::time_point>& Deadline() const { return deadline_; }

 private:
  friend class Cancelable;
  std::stop_token token_;
  std::optional<Clock::time_point> deadline_;
};

// A context that its owner can end early. Destroying it cancels, so that nothing started under it outlives
// its scope.
class Cancelable {
 public:
  explicit Cancelable(const Context& parent = Context());
  ~Cancelable() { Cancel(); }
  Cancelable(const Cancelable&) = delete;
  Cancelable& operator=(const Cancelable&) = delete;

  const Context& Get() const { return context_; }
  void Cancel() { source_.request_stop(); }

 private:
  struct Forward {
    std::stop_source source;
    void operator()() const { std::stop_source(source).request_stop(); }
  };
  std::stop_source source_;
  Context context_;
  std::stop_callback<Forward> parent_ended_;
};
