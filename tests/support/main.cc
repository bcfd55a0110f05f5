// The main of every test program. Some tests start the running program again under another name; those
// children must find their entry instead of running all tests.
#include <gtest/gtest.h>

#include <csignal>

#include "base/reexec.h"

// A folder whose tests start the program again defines this in one of its *_testing.cc files.
extern "C" __attribute__((weak)) void RegisterTestEntries();

// The thread sanitizer does not see how OpenSSL counts references, and takes its last release for a race.
extern "C" const char* __tsan_default_suppressions() { return "called_from_lib:libcrypto.so.3\n"; }

int main(int argc, char** argv) {
  std::signal(SIGPIPE, SIG_IGN);
  if (RegisterTestEntries) RegisterTestEntries();
  if (reexec::Init(argc, argv)) return 0;
  // A shell's "&" and nohup leave these ignored, and the programs that tests interrupt would inherit that.
  for (const int signal : {SIGHUP, SIGINT}) std::signal(signal, SIG_DFL);
  testing::InitGoogleTest(&argc, argv);
  return RUN_ALL_TESTS();
}
