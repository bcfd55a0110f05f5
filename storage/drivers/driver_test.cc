#include "storage/drivers/driver.h"

#include <gmock/gmock.h>

#include "base/text.h"
#include "storage/drivers/driver_testing.h"
#include "storage/drivers/filesystem.h"
#include "storage/drivers/hosts_testing.h"
#include "storage/drivers/vfs/vfs.h"
#include "storage/isolation_testing.h"
#include "tests/support/message.h"

namespace storage::drivers {
namespace {

using testing::HasSubstr;

TEST(Drivers, AreChosen) {
  ISOLATE(Isolation::kUserNamespace);  // the table of drivers is the process's
  MustRegister("good", vfs::Init);
  MustRegister("broken", [](const std::string&, const Options&) { return Errorf("it broke"); });
  MustRegister("unfit", [](const std::string& home, const Options&) -> Result<std::shared_ptr<Driver>> {
    // Leaves a home behind before it fails. The first row expects good alone in the root, so the
    // home of a driver that was passed over must be gone.
    TRY(MkdirAll(home + "/probe", 0700));
    // The wrapped error lets the choice go on to the next driver, whereas the plain one of broken
    // ends it.
    return Errorf("not here: {}", Wrap(ErrBackingFSUnsupported));
  });
  EXPECT_EQ(MessageOf(Register("good", vfs::Init)), "name already registered good");

  const struct {
    const char *what, *homes, *name, *priority, *failure, *homes_after;
  } kCases[] = {
      {"the first that works", "", "", "none unfit good vfs", "", "good"},
      {"a real failure ends it", "", "", "broken good", "it broke", ""},
      {"the prior one", "vfs", "", "good vfs", "", "vfs"},
      {"the prior one, where a better one works, too", "vfs", "", "", "", "vfs"},
      {"the prior one, though the list lacks it", "vfs", "", "good", "", "vfs"},
      {"no falling back from it", "unfit", "", "good unfit", "not here", "unfit"},
      {"several", "good vfs", "", "good", "contains several valid graphdrivers: good, vfs; Please",
       "good vfs"},
      {"by name", "vfs", "good", "vfs", "", "good vfs"},
      {"an unknown name", "", "none", "good", "failed to GetDriver graph none /", ""},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    const Scratch scratch, run;
    // The dot gives mkdir an operand where a row has no homes.
    scratch.Run(fmt::format("mkdir -p . {}", c.homes));
    Options options{.Root = scratch.Path(), .RunRoot = run.Path()};
    if (*c.priority) options.DriverPriority = Split(c.priority, " ");
    const auto driver = New(c.name, options);
    EXPECT_EQ(driver.has_value(), *c.failure == '\0');
    EXPECT_THAT(MessageOf(driver), HasSubstr(c.failure));
    EXPECT_EQ(scratch.Run("echo -n $(ls)"), c.homes_after);
  }
}

TEST(RefCounter, BelievesTheKernel) {
  bool mounted = true;
  RefCounter counter([&](const std::string&) { return mounted; });
  EXPECT_EQ(counter.Increment("a"), 2);  // somebody had mounted it before
  EXPECT_EQ(counter.Increment("a"), 3);
  // Not met before but mounted, so it starts with one holder: 1 - 1 = 0.
  EXPECT_EQ(counter.Decrement("b"), 0);
  mounted = false;
  // The stored 3 is dropped with the mount: 0 + 1 = 1, and a driver would have to mount again.
  EXPECT_EQ(counter.Increment("a"), 1);
  EXPECT_EQ(counter.Decrement("a"), -1);
  EXPECT_EQ(counter.Increment("a"), 1);
}

TEST(NaiveDiff, ReportsALayerThatCannotBeReleased) {
  ISOLATE(Isolation::kRoot);
  const Scratch scratch;
  AufsHost host;
  const auto driver = Must(GetDriver("aufs", {.Root = scratch.Path()}));
  MakeLayer(*driver, "base", "", {{"a"}});
  MakeLayer(*driver, "middle", "base", {{"b"}});
  MakeLayer(*driver, "top", "middle", {{"c"}});

  const int64_t asked = Time::Now().Unix();
  auto diff = Must(driver->Diff({.ID = "top", .Parent = "base"}));
  // One unmount fails. The second reading must repeat the stored error; another attempt to unmount
  // would succeed and hide it.
  host.kernel.busy_unmounts = 1;
  for (int i = 0; i < 2; ++i)
    EXPECT_EQ(MessageOf(Drain(*diff)), "unmounting layer top: device or resource busy");
  diff.reset();
  // Closing the stream waits for the second after the one in which Diff was called.
  EXPECT_GT(Time::Now().Unix(), asked);
  Must(driver->Cleanup());
}

}  // namespace
}  // namespace storage::drivers
