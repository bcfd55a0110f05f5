#include "base/poll.h"

#include <sys/eventfd.h>
#include <unistd.h>

#include <cerrno>
#include <vector>

Poller::Poller(const Context& ctx) : ctx_(ctx) {
  if (!ctx.Token().stop_possible()) return;
  wake_ = Fd(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
  cancelled_.emplace(ctx.Token(), [fd = wake_.Get()] {
    const uint64_t one = 1;
    [[maybe_unused]] const ssize_t written = write(fd, &one, sizeof one);
  });
}

Status Poller::Wait(std::span<pollfd> descriptors, std::optional<Context::Clock::duration> most) const {
  using std::chrono::milliseconds;
  if (!wake_ && ctx_.Token().stop_possible()) return MakeSystemError(EMFILE, "eventfd");
  std::vector<pollfd> all(descriptors.begin(), descriptors.end());
  all.push_back({.fd = wake_.Get(), .events = POLLIN});
  const auto until = most ? std::optional(Context::Clock::now() + *most) : std::nullopt;
  while (true) {
    TRY(ctx_.Check());
    auto end = ctx_.Deadline();
    if (until && (!end || *until < *end)) end = until;
    int timeout = -1;
    if (end) {
      // Rounded up, so that the last wait does not end just before the deadline and start over.
      const auto left = std::chrono::ceil<milliseconds>(*end - Context::Clock::now());
      timeout = static_cast<int>(std::clamp<int64_t>(left.count(), 0, 1 << 30));
    }
    const int ready = poll(all.data(), all.size(), timeout);
    if (ready < 0 && errno != EINTR) return MakeSystemError(errno, "poll");
    if (ready <= 0 && !(until && Context::Clock::now() >= *until)) continue;
    TRY(ctx_.Check());
    for (size_t i = 0; i < descriptors.size(); ++i) descriptors[i].revents = ready > 0 ? all[i].revents : 0;
    return {};
  }
}

Result<Fd> OpenWithoutWaiting(const std::string& path) {
  Result<Fd> fd = Open(path, O_RDONLY | O_NONBLOCK);
  if (!fd && fd.error().Errno() == EWOULDBLOCK) return Open(path, O_RDONLY);  // a file server holds a lease
  if (fd && fcntl(fd->Get(), F_SETFL, 0) != 0) return MakeSystemError(errno, "fcntl", path);
  return fd;
}

Result<size_t> WaitingReader::Read(std::span<char> buffer) {
  pollfd input{.fd = file_.Descriptor(), .events = POLLIN};
  TRY(poller_.Wait({&input, 1}));
  return file_.Read(buffer);
}

WaitingWriter::WaitingWriter(const Context& ctx, Fd fd, std::string path)
    : poller_(ctx), fd_(std::move(fd)), path_(std::move(path)) {
  fcntl(fd_.Get(), F_SETFL, fcntl(fd_.Get(), F_GETFL) | O_NONBLOCK);
}

Status WaitingWriter::Write(std::string_view data) {
  if (failed_) return *failed_;
  while (!data.empty()) {
    const ssize_t n = TEMP_FAILURE_RETRY(write(fd_.Get(), data.data(), data.size()));
    if (n >= 0) {
      data.remove_prefix(static_cast<size_t>(n));
      continue;
    }
    pollfd output{.fd = fd_.Get(), .events = POLLOUT};
    const Status ready =
        errno == EAGAIN ? poller_.Wait({&output, 1}) : Status(MakeSystemError(errno, "write", path_));
    if (!ready) return *(failed_ = ready.error());
  }
  return {};
}

Status WaitingWriter::Close() {
  const Status closed = fd_.Close();
  if (failed_) return *failed_;
  if (!closed) return MakeSystemError(closed.error().Errno(), "close", path_);
  return {};
}
