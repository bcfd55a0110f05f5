// The program. Start-up is read here from top to bottom: nothing registers itself.
#include <fmt/format.h>

#include <csignal>

#include "base/reexec.h"
#include "storage/chrootarchive/chrootarchive.h"

int main(int argc, char** argv) {
  std::signal(SIGPIPE, SIG_IGN);
  storage::chrootarchive::RegisterEntries();
  if (reexec::Init(argc, argv)) return 0;
  fmt::print(stderr, "usage: ferrik COMMAND\n");
  return 1;
}
