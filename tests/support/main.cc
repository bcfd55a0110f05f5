// The main of every test program. Some tests start the running program again under another name; those
// children must find their entry instead of running all tests.
//
// What a user's shell has set decides no test, and no test touches what a user has: the environment is always
// the same, and a home of its own takes up what the code under test keeps there.
#include <fnmatch.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>

#include "base/process.h"
#include "base/reexec.h"
#include "base/text.h"
#include "tests/support/machine.h"
#include "tests/support/scratch.h"

// A folder whose tests start the program again defines this in one of its *_testing.cc files.
extern "C" __attribute__((weak)) void RegisterTestEntries();

// The thread sanitizer does not see how OpenSSL counts references, and takes its last release for a race.
extern "C" const char* __tsan_default_suppressions() { return "called_from_lib:libcrypto.so.3\n"; }

namespace {

void setEnvironment(const std::string& home) {
  std::vector<std::string> others;
  for (char** variable = environ; *variable; ++variable) {
    const std::string name(Cut(*variable, "=").before);
    bool kept = false;  // where programs are, and what steers this one and its children
    for (const char* pattern : {"PATH", "LD_*", "TERM", "*SAN_OPTIONS", "*TEST*"})
      kept |= fnmatch(pattern, name.c_str(), 0) == 0;
    if (!kept) others.push_back(name);
  }
  for (const std::string& name : others) unsetenv(name.c_str());
  setenv("HOME", home.c_str(), 1);
  setenv("LC_ALL", "C.UTF-8", 1);
  setenv("TZ", "UTC", 1);
  umask(022);
}

// Root's store and cache are there, whatever the environment says.
void hideTheMachine() {
  constexpr char kOwn[] = "/var/lib/vantor";
  mkdir(kOwn, 0755);
  mounts_are_hidden =
      unshare(CLONE_NEWNS) == 0 && mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0;
  if (!mounts_are_hidden || mount("tests", kOwn, "tmpfs", 0, "mode=755") != 0)
    std::perror("The tests use this machine's own /var/lib/vantor");
}

}  // namespace

int main(int argc, char** argv) {
  IgnoreWriteSignals();
  if (RegisterTestEntries) RegisterTestEntries();
  if (reexec::Init(argc, argv)) return 0;
  // A shell's "&" and nohup leave these ignored, and the programs that tests interrupt would inherit that.
  for (const int signal : {SIGHUP, SIGINT}) std::signal(signal, SIG_DFL);
  const Scratch home;
  setEnvironment(home.Path());
  if (geteuid() == 0) hideTheMachine();
  testing::InitGoogleTest(&argc, argv);
  return RUN_ALL_TESTS();
}
