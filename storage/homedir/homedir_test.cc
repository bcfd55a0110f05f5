#include "storage/homedir/homedir.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/file.h"
#include "base/process.h"
#include "storage/reexec_testing.h"
#include "storage/unshare/unshare.h"

namespace storage::homedir {
namespace {

// The answers are found once in a process, so each case has one of its own, as the user "daemon".
const bool print = AddTestEntry("test-directories", [](int, char**) {
  if (setgid(1) != 0 || setuid(1) != 0) _exit(1);
  std::string text;
  for (const auto& directory : {unshare::HomeDir(), GetDataHome(), GetRuntimeDir(), GetRuntimeDir()}) {
    text += (directory ? *directory : directory.error().Message()) + "\n";
  }
  static_cast<void>(WriteAll(STDOUT_FILENO, text));
  _exit(0);
});

TEST(HomeDir, Directories) {
  if (geteuid() != 0) GTEST_SKIP() << "changes the user";
  const TemporaryDirectory temporary = *TemporaryDirectory::New("", "homedir-test-");
  const std::string root = temporary.Path(), run = root + "/storage-run-1";
  ASSERT_EQ(chmod(root.c_str(), 0777), 0);
  ASSERT_EQ(symlink("/usr", (root + "/link").c_str()), 0);
  const auto ask = [](const std::vector<std::string>& environment) {
    ProcessCommand command = reexec::Command({"test-directories"});
    command.environment = environment;
    return RunProcess({}, command)->out;
  };
  EXPECT_EQ(ask({"HOME=/h", "XDG_DATA_HOME=relative", "XDG_RUNTIME_DIR=" + root + "/link"}),
            "/h\nrelative\n/usr\n/usr\n");
  // The user database, and a directory of the user's own.
  EXPECT_EQ(ask({"HOME=", "TMPDIR=" + root}),
            "/usr/sbin\n/usr/sbin/.local/share\n" + run + "\n" + run + "\n");
  EXPECT_EQ(ask({"_VANTOR_ROOTLESS_UID=999999", "XDG_RUNTIME_DIR=/usr"}),
            "unable to resolve HOME directory: user: unknown userid 999999\n"
            "could not get either XDG_DATA_HOME or HOME\n/usr\n/usr\n");
  // Not one that others can write.
  ASSERT_EQ(chmod(run.c_str(), 0775), 0);
  const std::string refused =
      "path \"" + run + "\" exists and it is not writeable only by the current user\n";
  EXPECT_EQ(ask({"HOME=/h", "TMPDIR=" + root}), "/h\n/h/.local/share\n" + refused + refused);
}

}  // namespace
}  // namespace storage::homedir
