#include "common/password/password.h"

#include <fcntl.h>
#include <termios.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>

#include "base/poll.h"

namespace password {

namespace {

int g_wake = -1;  // the pipe that a signal writes into, while a password is read

void wake(int signal) {
  const int saved = errno;
  const char number = static_cast<char>(signal);
  [[maybe_unused]] const ssize_t n = write(g_wake, &number, 1);
  errno = saved;
}

// Turns the signals that would end the program, and the one that continues it after a stop, into a readable
// descriptor, as long as it lives.
class SignalPipe {
 public:
  SignalPipe() {
    if (pipe2(ends_, O_CLOEXEC | O_NONBLOCK) != 0) return;
    g_wake = ends_[1];
    struct sigaction action = {};
    action.sa_handler = wake;
    sigaction(SIGINT, &action, &interrupt_);
    sigaction(SIGTERM, &action, &terminate_);
    action.sa_flags = SA_RESTART;  // a call that stopped the program in the background then goes on
    sigaction(SIGCONT, &action, &continue_);
  }
  ~SignalPipe() {
    if (ends_[0] < 0) return;
    sigaction(SIGINT, &interrupt_, nullptr);
    sigaction(SIGTERM, &terminate_, nullptr);
    sigaction(SIGCONT, &continue_, nullptr);
    close(ends_[0]);
    close(ends_[1]);
  }
  int Get() const { return ends_[0]; }
  // The number of the next signal, once the descriptor is readable.
  int Take() const {
    char number = 0;
    return read(ends_[0], &number, 1) == 1 ? number : 0;
  }

 private:
  int ends_[2] = {-1, -1};
  struct sigaction interrupt_ = {}, terminate_ = {}, continue_ = {};
};

class SilentTerminal {
 public:
  SilentTerminal(int terminal, const termios& settings) : terminal_(terminal), saved_(settings) {}
  ~SilentTerminal() { tcsetattr(terminal_, TCSANOW, &saved_); }

 private:
  int terminal_;
  termios saved_;
};

}  // namespace

Result<Secret> Read(const Context& ctx, int terminal, const std::function<Status()>& prompt) {
  termios settings;
  if (tcgetattr(terminal, &settings) != 0) return MakeSystemError(errno);
  const SignalPipe signals;
  const SilentTerminal restore(terminal, settings);
  settings.c_lflag &= ~static_cast<tcflag_t>(ECHO);
  settings.c_lflag |= ICANON | ISIG;
  settings.c_iflag |= ICRNL;
  if (tcsetattr(terminal, TCSANOW, &settings) != 0) return MakeSystemError(errno);
  TRY(prompt());

  const Poller poller(ctx);
  std::string line;
  line.reserve(4096);  // the longest line that a terminal gives, so that no copy of it stays behind
  while (true) {
    pollfd ready[] = {{terminal, POLLIN, 0}, {signals.Get(), POLLIN, 0}};
    const Status waited = poller.Wait(ready);
    if (waited && ready[1].revents && signals.Take() == SIGCONT) {
      // Meanwhile the shell had the terminal, and has left echo switched on.
      tcsetattr(terminal, TCSANOW, &settings);
      continue;
    }
    if (!waited || ready[1].revents) {
      static_cast<void>(Secret(std::move(line)));
      tcflush(terminal, TCIFLUSH);  // or the shell would show what was typed so far
      return waited ? Errorf("interrupted") : waited.error();
    }
    if (!ready[0].revents) continue;
    char c;
    const ssize_t n = read(terminal, &c, 1);
    if (n < 0 && (errno == EINTR || errno == EAGAIN)) continue;
    if (n < 0) return MakeSystemError(errno, "read");
    if (n == 0 && line.empty()) return ErrUnexpectedEnd;
    if (n == 0 || c == '\n') return Secret(std::move(line));
    if (c == '\b' || c == 0x7f) {
      if (!line.empty()) line.pop_back();
    } else if (c != '\r') {
      line += c;
    }
  }
}

}  // namespace password
