// The program. Start-up is read here from top to bottom: nothing registers itself.
#include <unistd.h>

#include <algorithm>
#include <csignal>

#include "base/file.h"
#include "base/log.h"
#include "base/reexec.h"
#include "cmd/ferrik/app.h"
#include "image/alltransports/alltransports.h"
#include "mirkal/setup.h"
#include "storage/chrootarchive/chrootarchive.h"

int main(int argc, char** argv) {
  std::signal(SIGPIPE, SIG_IGN);

  // What this program runs when it is started again under another name.
  storage::chrootarchive::RegisterEntries();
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
  logging::Log(logging::Level::kFatal, "{}", status.error());
  return ferrik::isNotFoundImageError(status.error()) ? 2 : 1;
}
