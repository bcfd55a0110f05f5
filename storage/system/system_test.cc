/*
 * Checks the storage helpers against the running kernel and file system rather than against fakes.
 * The fixture tests work in a temporary directory of their own, and those that need root or a
 * feature of the file system skip themselves. The plain tests cover option text, error messages
 * and the arithmetic of ID maps, and touch no files. In the longer tests the order of lines
 * matters, since later expectations build on the mounts, owners and attributes left by earlier
 * ones.
 */
#include "storage/system/system.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/file.h"
#include "storage/idmap/idmap.h"
#include "storage/idtools/idtools.h"
#include "storage/mount/mount.h"

namespace storage {
namespace {

using idtools::IDMap;
using idtools::IDMapList;
using idtools::IDPair;

class StorageSystem : public testing::Test {
 protected:
  // Must stay above root_, which is initialised from it: members are built in the order of their
  // declaration.
  const TemporaryDirectory directory_ = *TemporaryDirectory::New("", "system-test-");
  const std::string root_ = directory_.Path();
  std::string in(const std::string& name) const { return root_ + "/" + name; }
  // A failed assertion here leaves only this helper; the calling test is marked as failed but runs
  // on.
  void make(const std::string& name) { ASSERT_TRUE(CreateFile(in(name))); }
};

// The later of two opposite words wins, so "rw,ro" gives 1 and "ro,rw" gives 0. Words that set no
// flag pass into the data in their order, even an empty one: "nodev,,mode=755" leaves ",mode=755".
// Case counts, so "Ro" is data. The recursive forms add MS_REC, 0x4000, to MS_BIND, 0x1000, or to
// MS_SLAVE, 0x80000.
TEST(Mount, OptionsAsText) {
  const struct {
    const char* text;
    unsigned long flags;
    const char* data;
  } cases[] = {{"", 0, ""},
               {"ro,rw", 0, ""},
               {"rw,ro", 1, ""},
               {"defaults,noatime,size=10m", 0x400, "defaults,size=10m"},
               {"nodev,,mode=755", 4, ",mode=755"},
               {"rbind,rw", 0x5000, ""},
               {"rslave,Ro", 0x84000, "Ro"}};
  for (const auto& c : cases) {
    EXPECT_EQ(mount::ParseOptions(c.text), (std::pair<unsigned long, std::string>(c.flags, c.data)))
        << c.text;
  }
  EXPECT_EQ((mount::MountError{"mount", "/a", "/b", 0x1000, "", ENOENT}.Message()),
            "mount /a:/b, flags: 0x1000: no such file or directory");
  // An empty source takes its colon with it, and flags of zero are left out.
  EXPECT_EQ((mount::MountError{"umount", "", "/x", 0, "", EPERM}.Message()),
            "umount /x: operation not permitted");
}

TEST_F(StorageSystem, Times) {
  make("f");
  // The second time is the modification time. Nanoseconds in a signed 64-bit number reach only to
  // second 9223372036, so this one lies just beyond and is expected to be stored as 0.
  ASSERT_TRUE(system::Chtimes(in("f"), Time::FromUnix(-1), Time::FromUnix(9223372037)));
  EXPECT_EQ(system::Lstat(in("f"))->mtim.tv_sec, 0);
  ASSERT_TRUE(system::Chtimes(in("f"), Time::FromUnix(5), Time::FromUnix(7, 8)));
  EXPECT_EQ(system::Lstat(in("f"))->mtim.tv_nsec, 8);
  EXPECT_EQ(system::Fstat(999).error().Message(), "Fstat 999: bad file descriptor");
}

// A home directory mounted inside the tree keeps its content, and a neighbour with a longer name its mount.
TEST_F(StorageSystem, RemovesTreesWithMounts) {
  if (geteuid() != 0) GTEST_SKIP() << "mounting needs root";
  // "a b" holds a blank, which the kernel's mount table writes as an escape, and "ab" begins like
  // "a" without lying below it.
  for (const char* name : {"home", "a/mnt/x", "a b/m", "ab"}) ASSERT_TRUE(MkdirAll(in(name), 0755));
  make("home/kept");
  ASSERT_TRUE(mount::Mount(in("home"), in("a/mnt"), "none", "bind,ro"));
  ASSERT_TRUE(mount::Mount(in("home"), in("a/mnt"), "none", "bind"));  // already there: not a second one
  // EROFS shows two things: "ro" took effect on the bind mount, which Linux does not do in the
  // first mount call alone, and the second Mount without "ro" did not loosen it.
  EXPECT_EQ(CreateFile(in("a/mnt/new")).error().Errno(), EROFS);
  ASSERT_TRUE(mount::Mount("tmpfs", in("ab"), "tmpfs", "size=1m,private"));
  ASSERT_TRUE(mount::Mount("tmpfs", in("a b/m"), "tmpfs", ""));
  EXPECT_TRUE(*mount::Mounted(in("a/mnt")));  // on the same device as its parent
  EXPECT_FALSE(*mount::Mounted(in("a")));

  // The mount has to go before the tree does: deleting through a/mnt would run into the read-only
  // view of home. A path that does not exist counts as removed.
  EXPECT_TRUE(mount::EnsureRemoveAll(in("a")));
  EXPECT_TRUE(mount::EnsureRemoveAll(in("a b")));
  EXPECT_TRUE(mount::EnsureRemoveAll(in("none")));
  EXPECT_FALSE(Lexists(in("a")) || Lexists(in("a b")));
  EXPECT_TRUE(Exists(in("home/kept")));
  EXPECT_TRUE(*mount::Mounted(in("ab")));
  EXPECT_TRUE(mount::Unmount(in("ab")) && mount::Unmount(in("ab")));  // the second finds no mount

  // One mount, by whatever name, and a link's own name has none below it.
  ASSERT_EQ(symlink("home", in("link").c_str()), 0);
  // home is a plain directory at this point, and MakePrivate turns it into a mount point. The call
  // through the link must not stack a second mount there, so a single Unmount below leaves none.
  ASSERT_TRUE(mount::MakePrivate(in("home")) && mount::MakePrivate(in("link")));
  EXPECT_TRUE(mount::RecursiveUnmount(in("link")));
  EXPECT_TRUE(*mount::Mounted(in("home")));
  EXPECT_TRUE(mount::Unmount(in("home")));
  EXPECT_FALSE(*mount::Mounted(in("home")));
}

TEST(IdTools, Translates) {
  // Container IDs 0 to 65535 stand for host IDs 100000 to 165535, so 65536 and 99999 are the first
  // ones outside at either end.
  const IDMapList range = {{0, 100000, 65536}}, none;
  EXPECT_EQ(*idtools::RawToHost(65535, &range), 165535);
  EXPECT_EQ(idtools::RawToHost(65536, &range).error().Message(),
            "container ID 65536 cannot be mapped to a host ID");
  EXPECT_EQ(idtools::RawToContainer(99999, &range).error().Message(),
            "host ID 99999 cannot be mapped to a container ID");
  // A null map means no mapping and returns the ID as it is, while an empty list maps nothing and
  // fails.
  EXPECT_EQ(*idtools::RawToHost(7, nullptr), 7);
  EXPECT_FALSE(idtools::RawToHost(7, &none));
  // A map of a single ID names root's host ID even though it starts at 1000 and not at 0. An empty
  // list gives 0.
  EXPECT_EQ(*idtools::GetRootUIDGID({{1000, 5000, 1}}, {}), (IDPair{5000, 0}));

  const idtools::IDMappings mappings(range, range);
  // Root's own host ID, here 100000, comes back unchanged although it is no container ID of the
  // range. In the next case 70000 is unmapped and becomes the overflow ID 65534, while the group 1
  // is still translated.
  EXPECT_EQ(mappings.ToHostOverflow({100000, 100000}), (IDPair{100000, 100000}));
  EXPECT_EQ(mappings.ToHostOverflow({70000, 1}), (IDPair{65534, 100001}));
  EXPECT_EQ(idtools::IDMappings({{5, 5, 1}, {6, 6, 1}}, {}).RootPair(), (IDPair{-1, -1}));
  EXPECT_EQ(*idtools::IDMappings().ToHost({3, 4}), (IDPair{3, 4}));

  // The container side runs on from 0 to 1, but the host side jumps from 1000 to 100000. The order
  // of the list does not matter: below, 0 maps to 100 and 1 to 9 follow at 101 to 109.
  EXPECT_FALSE(idtools::IsContiguous({{0, 1000, 1}, {1, 100000, 65536}}));
  EXPECT_TRUE(idtools::IsContiguous({{1, 101, 9}, {0, 100, 1}}));
}

TEST_F(StorageSystem, SubordinateRanges) {
  const std::string file = in("subuid");
  const auto parse = [&](const std::string& text, const std::string& name) {
    EXPECT_TRUE(AtomicWriteFile(file, text, 0644, {.NoSync = true}));
    return idtools::parseSubidFile(file, name);
  };
  // "daemon" has the ID 1 on every Debian.
  const auto ranges =
      parse("x:1:2\ndaemon:200000:65536\n  # note\n\n1:100000:10\nother:bad:numbers", "daemon");
  ASSERT_TRUE(ranges);
  // Both the name and its number match, in the order of the file. The bad numbers of "other" do no
  // harm, because its line is not asked for.
  EXPECT_EQ(*ranges, (std::vector<idtools::subIDRange>{{200000, 65536}, {100000, 10}}));
  // The ranges are sorted by host ID and laid end to end from container ID 0: ten IDs at 100000,
  // then the rest from 10 on.
  EXPECT_EQ(idtools::createIDMap(*ranges), (IDMapList{{0, 100000, 10}, {10, 200000, 65536}}));
  EXPECT_EQ(parse("a:1:2\nb:3:4\n", "ALL")->size(), 2u);
  // The count of fields is checked even on a line for another name.
  EXPECT_EQ(parse("bob:1:2:3\n", "daemon").error().Message(),
            "cannot parse subuid/gid information: Format not correct for " + file + " file");
  EXPECT_TRUE(
      parse("daemon:x:2\n", "daemon")
          .error()
          .Message()
          .starts_with("string to int conversion failed during subuid/gid parsing of " + file + ": "));
}

TEST_F(StorageSystem, DirectoriesWithOwners) {
  if (geteuid() != 0) GTEST_SKIP() << "changing owners needs root";
  const auto owner = [&](const std::string& name) { return system::Lstat(in(name))->uid; };
  // Only directories that the call creates get the new owner, so the root directory stays with 0
  // and a second call changes nothing.
  ASSERT_TRUE(idtools::MkdirAllAndChownNew(in("x/y/z"), 0755, {1001, 1001}));
  EXPECT_TRUE(owner("x") == 1001 && owner("x/y") == 1001 && owner("x/y/z") == 1001 && owner("") == 0);
  ASSERT_TRUE(idtools::MkdirAllAndChownNew(in("x/y/z"), 0755, {7, 7}));
  EXPECT_EQ(owner("x/y/z"), 1001u);
  // Unlike the call above, this one also changes an existing last directory, but not its parents.
  ASSERT_TRUE(idtools::MkdirAs(in("x/y/z"), 0755, {7, 7}));
  EXPECT_TRUE(owner("x/y/z") == 7 && owner("x/y") == 1001);
  make("f");
  EXPECT_EQ(idtools::MkdirAs(in("f"), 0755, {}).error().Errno(), ENOTDIR);
  EXPECT_EQ(idtools::MkdirAllAs("r/s", 0755, {}).error().Message(), "path: r/s should be absolute");

  // Cut to 32 bits, this ID would become 0. The group 0xffffffff below would reach chown as -1,
  // which means "leave unchanged".
  EXPECT_FALSE(idtools::SafeLchown(in("f"), int64_t{1} << 32, 0));  // not root
  EXPECT_FALSE(idtools::SafeLchown(in("f"), 0, 0xffffffff));
  // The link points nowhere, so the change can succeed only on the link itself.
  ASSERT_EQ(symlink("none", in("l").c_str()), 0);
  EXPECT_TRUE(idtools::SafeLchown(in("l"), 5, 5));
  EXPECT_EQ(owner("l"), 5u);
}

TEST_F(StorageSystem, OverrideAttribute) {
  // The file type bits, 0100000, are dropped; the setuid bit stays.
  EXPECT_EQ(idtools::FormatVantorOverrideXattr(0, 0, 0104755), "0:0:04755");
  make("f");
  if (!system::Lsetxattr(in("f"), "user.test", "x")) GTEST_SKIP() << "no user attributes here";
  ASSERT_TRUE(idtools::SetVantorOverrideXattr(in("f"), {1, 2}, 04755));
  EXPECT_EQ(*idtools::GetVantorOverrideXattr(in("f")), std::pair(IDPair{1, 2}, mode_t{04755}));
  ASSERT_TRUE(system::Lsetxattr(in("f"), idtools::kOverrideXattr, "1:2"));
  EXPECT_EQ(idtools::GetVantorOverrideXattr(in("f")).error().Message(),
            "The number of clons in user.vantor.override_stat does not equal to 3");
  // Without the attribute this getter fails, whereas Lgetxattr succeeds with nullopt.
  EXPECT_FALSE(idtools::GetVantorOverrideXattr(root_));

  // Values and lists beyond the first buffer.
  const std::string big(1000, 'v');
  ASSERT_TRUE(system::Lsetxattr(in("f"), "user.big", big));
  ASSERT_TRUE(system::Lsetxattr(in("f"), "user." + std::string(200, 'n'), ""));
  EXPECT_EQ(**system::Lgetxattr(in("f"), "user.big"), big);
  EXPECT_EQ(**system::Lgetxattr(in("f"), "user." + std::string(200, 'n')), "");
  // user.test, the override attribute, user.big and the long name.
  EXPECT_EQ(system::Llistxattr(in("f"))->size(), 4u);
  EXPECT_EQ(*system::Lgetxattr(in("f"), "user.none"), std::nullopt);
}

TEST_F(StorageSystem, MountsWithMappedOwners) {
  if (geteuid() != 0) GTEST_SKIP() << "mapping owners needs root";
  ASSERT_TRUE(MkdirAll(in("source"), 0755));
  make("source/f");
  // Made before the process starts, so that a leaked descriptor would show: read returns 0 only
  // when no copy of the writing end is open, and would otherwise block.
  DescriptorPipe pipe = *MakeDescriptorPipe();
  auto process = idmap::CreateUsernsProcess({{0, 100000, 65536}}, {{0, 100000, 65536}});
  ASSERT_TRUE(process) << process.error().Message();
  pipe.write = Fd();
  char byte;
  EXPECT_EQ(read(pipe.read.Get(), &byte, 1), 0);  // the process holds no copy of the writing end
  for (int i = 0; i < 2; ++i) {                   // the target may exist
    const Status mounted = idmap::CreateIDMappedMount(in("source"), in("target"), process->Id());
    if (!mounted && mounted.error().Errno() == EINVAL) GTEST_SKIP() << "not supported by this file system";
    ASSERT_TRUE(mounted) << mounted.error().Message();
    // The file belongs to 0 in the source, which the map shows as 100000.
    EXPECT_EQ(system::Lstat(in("target/f"))->uid, 100000u);
    ASSERT_TRUE(mount::Unmount(in("target")));
  }
  const pid_t id = process->Id();
  { const idmap::UsernsProcess ended = std::move(*process); }
  // Signal 0 still reaches a zombie, so failure means that the process has ended and was also
  // waited for.
  EXPECT_EQ(kill(id, 0), -1);
  EXPECT_FALSE(idmap::CreateUsernsProcess({{0, 0, -5}}, {}));
}

}  // namespace
}  // namespace storage
