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

// Opens for reading what may be a FIFO, without waiting for a writer: that is left to a WaitingReader.
Result<Fd> OpenWithoutWaiting(const std::string& path);

// Reads from a terminal, a pipe or a file until the context ends.
class WaitingReader : public Reader {
 public:
  // `path` is for messages.
  WaitingReader(const Context& ctx, Fd fd, std::string path = "")
      : poller_(ctx), file_(std::move(fd), std::move(path)) {}
  Result<size_t> Read(std::span<char> buffer) override;

 private:
  Poller poller_;
  FileReader file_;
};

// Writes to a file, a pipe or a terminal until the context ends, also when nobody reads.
class WaitingWriter : public Writer {
 public:
  // `fd` was opened for this writer alone: whoever shares it would find that it no longer blocks. `path` is
  // for messages.
  WaitingWriter(const Context& ctx, Fd fd, std::string path = "");
  Status Write(std::string_view data) override;
  Status Close() override;
  int Descriptor() const { return fd_.Get(); }

 private:
  Poller poller_;
  Fd fd_;
  std::string path_;
  std::optional<Error> failed_;
};
