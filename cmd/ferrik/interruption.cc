#include "cmd/ferrik/interruption.h"

#include <poll.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <csignal>

#include "base/file.h"
#include "base/task.h"

namespace ferrik {

namespace {

constexpr int kCleanUpMilliseconds = 10'000;

std::atomic<int> g_received = 0;
int g_wake = -1;

void onSignal(int signal) {
  const int saved = errno;
  g_received = signal;
  [[maybe_unused]] const ssize_t n = write(g_wake, "", 1);
  errno = saved;
}

[[noreturn]] void dieOf(int signal) {
  std::signal(signal, SIG_DFL);
  std::raise(signal);
  _exit(128 + signal);
}

// A handler may do next to nothing, so a task waits for its word.
class Watch {
 public:
  static Watch& Get() {
    static Watch watch;
    return watch;
  }
  ~Watch() { done_.write = Fd(); }
  const Context& Interruptible() const { return cancelable_.Get(); }

 private:
  Watch() {
    auto wake = MakeDescriptorPipe();
    auto done = MakeDescriptorPipe();
    if (!wake || !done) return;  // then a signal ends the program as it always did
    wake_ = std::move(*wake);
    done_ = std::move(*done);
    g_wake = wake_.write.Get();
    task_ = Task([this]() -> Status {
      watch();
      return {};
    });
    if (!task_.Started()) return;  // likewise

    struct sigaction action = {};
    action.sa_handler = onSignal;
    action.sa_flags = static_cast<int>(SA_RESETHAND) | SA_RESTART;
    for (const int signal : {SIGHUP, SIGINT, SIGTERM}) {
      struct sigaction present;
      if (sigaction(signal, nullptr, &present) == 0 && present.sa_handler == SIG_DFL) {
        sigaction(signal, &action, nullptr);
      }
    }
  }

  void watch() {
    pollfd events[] = {{done_.read.Get(), 0, 0}, {wake_.read.Get(), POLLIN, 0}};
    while (poll(events, 2, -1) < 0) {
    }
    if (events[0].revents) return;
    cancelable_.Cancel();
    if (poll(events, 1, kCleanUpMilliseconds) == 0) dieOf(g_received);
  }

  Cancelable cancelable_;
  DescriptorPipe wake_, done_;
  Task task_;
};

}  // namespace

Context InterruptibleContext() { return Watch::Get().Interruptible(); }

void DieIfInterrupted() {
  if (const int signal = g_received) dieOf(signal);
}

}  // namespace ferrik
