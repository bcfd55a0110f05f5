/*
 * Drives the zfs driver through GetDriver on a ZfsHost and checks the results with the programs
 * zfs, findmnt, stat and ls. The tests cover how a start finds its dataset or fails, the life of a
 * base layer and its clone, and holders that arrive together. Each one isolates itself as root and
 * works in its own scratch directory.
 */
#include <gmock/gmock.h>

#include <thread>

#include "storage/drivers/driver_testing.h"
#include "storage/drivers/hosts_testing.h"
#include "storage/isolation_testing.h"
#include "storage/mount/mount.h"
#include "tests/support/message.h"

namespace storage::drivers {
namespace {

using testing::HasSubstr;
using testing::IsSupersetOf;

TEST(Zfs, FindsItsDataset) {
  ISOLATE(Isolation::kRoot);
  const Scratch scratch;
  ZfsHost host;
  auto start = [&](const std::string& root, std::vector<std::string> options = {}) {
    return GetDriver("zfs", {.Root = scratch.Path(root), .DriverOptions = std::move(options)});
  };
  // No dataset is named and the root lies on no zfs mount.
  EXPECT_TRUE(start("root").error().Is(ErrPrerequisitesNotSatisfied));
  EXPECT_EQ(MessageOf(start("root", {"ZFS.Size=1"})), "unknown option zfs.size");
  EXPECT_THAT(MessageOf(start("root", {"zfs.fsname=tank/none"})),
              HasSubstr("cannot find root filesystem tank/none: exit status 1: \"zfs list"));

  scratch.Run("mkdir pool; zfs create -o mountpoint=legacy -o quota=32M tank/store");
  // The root used next is a directory inside this mount, so the dataset has to be found by device.
  Must(mount::Mount("tank/store", scratch.Path("pool"), "zfs", ""));
  scratch.Run("mkdir pool/root");
  // The quota of 32M comes back in bytes: 32 * 1024 * 1024 = 33554432.
  EXPECT_THAT(Must(start("pool/root"))->Status(), IsSupersetOf(StatusRows{{"Zpool", "tank"},
                                                                          {"Zpool Health", "ONLINE"},
                                                                          {"Parent Dataset", "tank/store"},
                                                                          {"Parent Quota", "33554432"},
                                                                          {"Compression", "off"}}));
  Must(mount::Unmount(scratch.Path("pool")));

  scratch.Run("rm /dev/zfs");
  // Naming a dataset does not help once the device is gone, since prerequisites are checked first.
  EXPECT_TRUE(start("root", {"zfs.fsname=tank"}).error().Is(ErrPrerequisitesNotSatisfied));
}

TEST(Zfs, CreatesMountsAndRemoves) {
  ISOLATE(Isolation::kRoot);
  const Scratch scratch;
  ZfsHost host;
  const Options options{.Root = scratch.Path("root"),
                        .DriverOptions = {"zfs.fsname=tank", "zfs.mountopt=xattr"}};
  const auto driver = Must(GetDriver("zfs", options));

  // Over what an interrupted attempt has left.
  MakeLayer(*driver, "base", "", {{"left over"}});
  // Made as a base layer too, so that creating the child below meets a taken name on the clone
  // path.
  MakeLayer(*driver, "child", "", {{"left over"}});
  // ID 0 in the layer is 5000 on the host, for a range of ten.
  const idtools::IDMapList map = {{0, 5000, 10}};
  Must(driver->Create("base", "", {.IDMappings = idtools::IDMappings(map, map)}));
  Must(driver->Create("child", "base", {.StorageOpt = {{"Size", "20M"}}}));
  // The base has no quota; the child's 20M is 20 * 1024 * 1024 = 20971520, accepted under the key
  // "Size".
  EXPECT_EQ(scratch.Run("zfs get -Hp -o value quota tank/base tank/child"), "0\n20971520\n");
  EXPECT_EQ(MessageOf(driver->Create("other", "", {.StorageOpt = {{"inodes", "5"}}})),
            "unknown option inodes");
  // A second driver knows the child only from the listing made at its start.
  EXPECT_TRUE(Must(GetDriver("zfs", options))->Exists("child"));

  const std::string root = Must(driver->Get("child", {.MountLabel = "L"}));
  EXPECT_EQ(host.kernel.mounts.back().data, "xattr,context=\"L\"");
  // The child shows the mode and owner given to the root of its base, as a clone carries them
  // along. The empty listing proves that the left-over file is gone.
  EXPECT_EQ(scratch.Run("cd " + root + "; stat -c '%a %u:%g' .; ls"), "555 5000:5000\n");
  Must(driver->Put("child"));

  // These options replace "xattr", and nosuid must survive the read-only remount.
  Must(driver->Get("child", {.Options = {"ro", "nosuid"}}));
  EXPECT_THAT(scratch.Run("findmnt -no VFS-OPTIONS " + root), testing::StartsWith("ro,nosuid"));
  Must(driver->Put("child"));
  EXPECT_FALSE(Exists(root));

  EXPECT_THAT(MessageOf(driver->Get("none", {})), HasSubstr("creating zfs mount: "));
  // The failed Get has removed the mount point it made.
  EXPECT_EQ(scratch.Run("ls root/zfs/graph"), "");
  EXPECT_TRUE(IsNotExist(driver->Remove("none").error()));
  EXPECT_FALSE(IsNotExist(driver->Remove("base").error()));  // it has a clone
  Must(driver->Remove("child"));
  // The snapshot behind the child was destroyed with -d, so it vanished together with its last
  // clone.
  EXPECT_EQ(scratch.Run("zfs list -H -t all -o name"), "tank\ntank/base\n");  // and no snapshot
}

TEST(Zfs, CountsHoldersThatComeAtOnce) {
  ISOLATE(Isolation::kRoot);
  const Scratch scratch;
  ZfsHost host;
  const auto driver = Must(GetDriver("zfs", {.Root = scratch.Path(), .DriverOptions = {"zfs.fsname=tank"}}));
  Must(driver->Create("base", "", {}));
  {
    // The threads join at the end of this block, so all three Gets are done before the first Put.
    std::vector<std::jthread> holders;
    for (int i = 0; i < 3; ++i)
      holders.emplace_back([&] { EXPECT_EQ(MessageOf(driver->Get("base", {})), ""); });
  }
  for (int i = 0; i < 3; ++i) {
    // Checked before each Put: the mount has to last until the third.
    EXPECT_TRUE(mount::Mounted(scratch.Path("zfs/graph/base")).value_or(false)) << i;
    Must(driver->Put("base"));
  }
  EXPECT_EQ(scratch.Run("ls zfs/graph"), "");
}

}  // namespace
}  // namespace storage::drivers
