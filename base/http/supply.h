// The content of a request, read in a task one piece ahead of the transfer. A thread that waits for a stalled
// stream cannot hear that the server has refused the request, or has left. For transfer.cc.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string_view>

#include "base/error.h"
#include "base/function.h"
#include "base/task.h"

namespace http {

class Supply {
 public:
  // The task calls `read` as it would a Reader's Read, and `wake` whenever Ready has become true.
  Supply(UniqueFunction<Result<size_t>(std::span<char>)> read, UniqueFunction<void()> wake);
  ~Supply() { Stop(); }  // waits for the present `read`

  Status Started() const { return task_.Started(); }
  // Whether there are bytes, the end or an error for Read, which may be called only then.
  bool Ready() const;
  Result<size_t> Read(std::span<char> buffer);
  // From now on `wake` is not called, and no further `read` begins. Does not wait.
  void Stop();

 private:
  Status run();

  const UniqueFunction<Result<size_t>(std::span<char>)> read_;
  const UniqueFunction<void()> wake_;
  const std::unique_ptr<char[]> memory_;  // two pieces: one is read while the other is taken
  mutable std::mutex mutex_;
  std::condition_variable taken_;
  std::string_view piece_;
  std::optional<Status> end_;
  bool stopped_ = false;
  Task task_;  // joined first
};

}  // namespace http
