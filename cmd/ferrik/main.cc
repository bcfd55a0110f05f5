// The program. Start-up is read here from top to bottom: nothing registers itself.
#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>

#include "base/file.h"
#include "base/log.h"
#include "base/process.h"
#include "base/reexec.h"
#include "cmd/ferrik/app.h"
#include "cmd/ferrik/interruption.h"
#include "image/alltransports/alltransports.h"
#include "mirkal/setup.h"
#include "storage/chrootarchive/chrootarchive.h"
#include "storage/drivers/register/register.h"

namespace {

// "ferrik list-tags ... | head -1": who reads our output has enough, and that is no failure worth a message.
bool readerHasGone(const Error& error) {
  pollfd output{STDOUT_FILENO, 0, 0};
  return error.Errno() == EPIPE && poll(&output, 1, 0) == 1 && (output.revents & POLLERR);
}

// A file that gets the number of a closed standard descriptor would receive our messages.
void openStandardDescriptors() {
  for (const int fd : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
    if (fcntl(fd, F_GETFD) < 0) open("/dev/null", O_RDWR);  // gets the lowest free number: this one
  }
}

}  // namespace

int main(int argc, char** argv) {
  openStandardDescriptors();
  std::signal(SIGCHLD, SIG_DFL);  // ignored, as some daemons pass it on, it hides how a child has ended
  IgnoreWriteSignals();
  RaiseDescriptorLimit();

  // What this program runs when it is started again under another name.
  storage::chrootarchive::RegisterEntries();
  storage::drivers::RegisterAll();
  mirkal::RegisterEntries();
  if (reexec::Init(argc, argv)) return 0;

  mirkal::RegisterKeyWrappers();
  alltransports::Register();

  ferrik::globalOptions global;
  const ferrik::CommandPtr root = ferrik::createApp(global);
  const Status status = [&]() -> Status {
    FileWriter out(TRY(Duplicate(STDOUT_FILENO), "standard output"));
    TRY(commandline::Execute(*root, commandline::Arguments(argv + std::min(argc, 1), argv + argc), out));
    return out.Close();
  }();
  if (status) return 0;
  if (readerHasGone(status.error())) DieOf(SIGPIPE);
  logging::Log(logging::Level::kFatal, "{}", status.error());
  ferrik::DieIfInterrupted();
  return ferrik::isNotFoundImageError(status.error()) ? 2 : 1;
}
