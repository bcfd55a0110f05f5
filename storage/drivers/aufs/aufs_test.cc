/*
 * Runs the driver through GetDriver with AufsHost in place, whose record of mounts, failing
 * unmounts and auplink calls the tests inspect. The first test follows a long chain from creation
 * to Cleanup; the second breaks removals off at different steps and repeats them.
 */
#include <gmock/gmock.h>

#include "storage/drivers/driver_testing.h"
#include "storage/drivers/hosts_testing.h"
#include "storage/isolation_testing.h"
#include "tests/support/message.h"

namespace storage::drivers {
namespace {

using testing::HasSubstr;

TEST(Aufs, MountsChainsOfAnyLength) {
  ISOLATE(Isolation::kRoot);
  const Scratch scratch;
  AufsHost host;
  // Long names and options, so that a page is soon full.
  const std::string root = scratch.Run("p=$PWD/$(printf '%0200d/' 1 2 3)root; mkdir -p $p; echo -n $p");
  const std::string extra(700, 'o'), diff = root + "/aufs/diff/";
  const auto driver = Must(GetDriver("aufs", {.Root = root, .DriverOptions = {"AUFS.mountopt=" + extra}}));
  for (int i = 0; i < 7; ++i) {
    const std::string id = std::to_string(i);
    // Layers 0 to 2 each write "shared", so the union must show the 2 of the nearest one.
    MakeLayer(*driver, id, i ? std::to_string(i - 1) : "", {{"only" + id}, {i < 3 ? "shared" : "other", id}});
  }
  EXPECT_EQ(Must(ReadFile(root + "/aufs/layers/3", 100)), "2\n1\n0\n");
  EXPECT_THAT(driver->Status(),
              testing::IsSupersetOf(StatusRows{{"Dirs", "7"}, {"Dirperm1 Supported", "true"}}));

  // Drops what was recorded so far, including the mount of the dirperm1 probe that Status has set
  // off at the latest. The front is then the mount made by Get.
  host.kernel.mounts.clear();
  const std::string mounted = Must(driver->Get("6", {.MountLabel = "L"}));
  EXPECT_EQ(scratch.Run("cd " + mounted + "; echo only*; cat shared"),
            "only0 only1 only2 only3 only4 only5 only6\n2");
  // With paths of over 600 bytes and a page of 4096, layer 6 and four ancestors fit into the first
  // mount. Layers 1 and 0 follow in a remount each, so 0 comes last.
  EXPECT_EQ(host.kernel.mounts.front().data,
            fmt::format("br:{0}6=rw:{0}5=ro+wh:{0}4=ro+wh:{0}3=ro+wh:{0}2=ro+wh,dio,xino=/dev/shm/"
                        "aufs.xino,{1},dirperm1,context=\"L\"",
                        diff, extra));
  EXPECT_EQ(host.kernel.mounts.back().data, "append:" + diff + "0=ro+wh,context=\"L\"");

  // A base layer is its own directory, whatever was asked about it before.
  Must(driver->Put("0"));
  // The three inodes are the layer's directory, "only0" and "shared".
  EXPECT_EQ(Must(driver->ReadWriteDiskUsage("0")).InodeCount, 3);
  EXPECT_EQ(Must(driver->Get("0", {})), diff + "0");

  Must(driver->Cleanup());
  EXPECT_THAT(host.AuplinkCalls(), testing::EndsWith(mounted + " flush\n"));
  EXPECT_EQ(scratch.Run("ls " + mounted), "");
}

TEST(Aufs, RemovesInTwoSteps) {
  ISOLATE(Isolation::kRoot);
  const Scratch scratch;
  const Options options{.Root = scratch.Path()};
  EXPECT_TRUE(GetDriver("aufs", options).error().Is(ErrDriverNotSupported));
  AufsHost host;
  // A plain file in the place of the home makes the start fail even where aufs is supported.
  scratch.Run("touch aufs");
  EXPECT_FALSE(GetDriver("aufs", options));
  scratch.Run("rm aufs; mkdir -p aufs/{mnt,diff}/old-removing/file");
  const auto driver = Must(GetDriver("aufs", options));
  MakeLayer(*driver, "base", "", {{"file"}});
  MakeLayer(*driver, "child", "base", {{"file"}});

  Must(driver->Get("child", {}));
  // The first Remove uses up six of the seven failures. The second meets the last one, tries again
  // and succeeds.
  host.kernel.busy_unmounts = 7;
  EXPECT_THAT(MessageOf(driver->Remove("child")), HasSubstr("aufs: unmount error after retries: "));
  EXPECT_EQ(host.kernel.busy_unmounts, 1);
  EXPECT_TRUE(driver->Exists("child"));
  Must(driver->Remove("child"));

  Must(driver->Get("base", {}));
  // A target with content blocks the rename. By then the ancestor file is already gone, so the
  // repeated Remove has to cope with that as well as with the missing directory.
  scratch.Run("mkdir -p aufs/diff/base-removing/file");
  EXPECT_THAT(MessageOf(driver->Remove("base")), HasSubstr("this needs to be manually cleaned up"));
  scratch.Run("rm -r aufs/diff/base");
  Must(driver->Remove("base"));
  // Nothing is left in "mnt", "diff" or "layers", including the two leftovers made before the
  // start.
  EXPECT_EQ(scratch.Run("find aufs -mindepth 2"), "");
  Must(driver->Cleanup());
}

}  // namespace
}  // namespace storage::drivers
