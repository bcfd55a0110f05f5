// Waiting for descriptors under a context.
#pragma once

#include <poll.h>

#include <functional>
#include <optional>
#include <span>
#include <stop_token>

#include "base/context.h"
#include "base/file.h"

// Make one for a stream and use it for all its waits: it holds a descriptor that wakes the wait when the
// context is cancelled.
class Poller {
 public:
  explicit Poller(const Context& ctx);

  // Returns when a descriptor is ready (see poll), the optional time has passed (success as well), or with
  // the context's error.
  Status Wait(std::span<pollfd> descriptors,
              std::optional<Context::Clock::duration> most = std::nullopt) const;

 private:
  Context ctx_;
  Fd wake_;
  std::optional<std::stop_callback<std::function<void()>>> cancelled_;
};

// Reads from a terminal or a pipe until the context ends.
class WaitingReader : public Reader {
 public:
  WaitingReader(const Context& ctx, Fd fd) : poller_(ctx), file_(std::move(fd)) {}
  Result<size_t> Read(std::span<char> buffer) override;

 private:
  Poller poller_;
  FileReader file_;
};
