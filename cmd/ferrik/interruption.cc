#include "cmd/ferrik/interruption.h"

#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <csignal>

#include "base/file.h"
#include "base/poll.h"
#include "base/process.h"
#include "base/task.h"

namespace ferrik {

namespace {

using std::chrono::seconds;

// One Ctrl-C may arrive several times: from the terminal, and from the process that has started this one.
constexpr auto kEcho = seconds(1);
constexpr auto kCleanUp = seconds(10);

std::atomic<int> g_received = 0;
int g_wake = -1;

void onSignal(int signal) {
  const int saved = errno;
  g_received = signal;
  [[maybe_unused]] const ssize_t n = write(g_wake, "", 1);
  errno = saved;
}

// For those of our signals that `from` handles now: one that is ignored stays so.
void changeHandler(void (*from)(int), void (*to)(int)) {
  struct sigaction action = {};
  action.sa_handler = to;
  action.sa_flags = SA_RESTART;
  for (const int signal : {SIGHUP, SIGINT, SIGTERM}) {
    struct sigaction present;
    if (sigaction(signal, nullptr, &present) == 0 && present.sa_handler == from) {
      sigaction(signal, &action, nullptr);
    }
  }
}

// A handler may do next to nothing, so a task waits for its word.
class Watch {
 public:
  static Watch& Get() {
    static Watch watch;
    return watch;
  }
  ~Watch() {
    changeHandler(onSignal, SIG_DFL);
    done_.write = Fd();
  }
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
    changeHandler(SIG_DFL, onSignal);
  }

  void watch() {
    const Poller poller{Context()};
    pollfd events[] = {{done_.read.Get(), 0, 0}, {wake_.read.Get(), POLLIN, 0}};
    const std::span<pollfd> all(events), done = all.first(1);
    static_cast<void>(poller.Wait(all));
    if (done[0].revents) return;
    cancelable_.Cancel();
    static_cast<void>(poller.Wait(done, kEcho));
    if (done[0].revents) return;
    changeHandler(onSignal, SIG_DFL);  // whoever sends another one insists
    static_cast<void>(poller.Wait(done, kCleanUp - kEcho));
    if (!done[0].revents) DieOf(g_received);
  }

  Cancelable cancelable_;
  DescriptorPipe wake_, done_;
  Task task_;
};

}  // namespace

Context InterruptibleContext() { return Watch::Get().Interruptible(); }

void DieIfInterrupted() {
  if (const int signal = g_received) DieOf(signal);
}

}  // namespace ferrik
