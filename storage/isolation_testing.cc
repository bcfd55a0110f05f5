/*
 * Runs the current gtest test again in a child process with namespaces of its own: the child finds
 * the marker in its environment, so RanIsolated returns false there and the test body goes on.
 */
#include "storage/isolation_testing.h"

#include <unistd.h>

#include <cstdlib>

#include "base/process.h"
#include "base/text.h"

namespace storage {

namespace {

constexpr char kMarker[] = "ISOLATED_TEST";

void runAgain(Isolation isolation) {
  const bool root = geteuid() == 0;
  // The skip returns from this function only; RanIsolated still returns true, which ends the test.
  if (isolation == Isolation::kRoot && !root) GTEST_SKIP() << "needs root";
  std::string launcher = "unshare --mount --pid --kill-child --mount-proc";
  if (isolation == Isolation::kUserNamespace) {
    launcher = "unshare --map-root-user --mount";
    if (root) launcher = "setpriv --reuid=65534 --regid=65534 --clear-groups " + launcher;
  }

  // By descriptor: another user may not be allowed into the build directory.
  const Fd program = Open("/proc/self/exe", O_PATH).value();
  const testing::TestInfo& test = *testing::UnitTest::GetInstance()->current_test_info();
  const std::vector<std::string> words =
      Split(fmt::format("env {}=1 {} /proc/self/fd/3 --gtest_filter={}.{}", kMarker, launcher,
                        test.test_suite_name(), test.name()),
            " ");
  const ProcessOutput output =
      RunProcess({}, {.program = "env", .arguments = words, .extra = {program.Get()}}).value();
  // A child that skips the test or matches none also exits with success, so one passed test is
  // asked for as well.
  EXPECT_TRUE(output.status && output.out.find("[  PASSED  ] 1 test") != output.out.npos)
      << output.out << output.err;
}

}  // namespace

bool RanIsolated(Isolation isolation) {
  if (std::getenv(kMarker)) return false;
  runAgain(isolation);
  return true;
}

}  // namespace storage
