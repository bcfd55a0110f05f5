/*
 * Opens the vfs driver by name through GetDriver on real directories below a Scratch, and checks
 * error texts and what shell commands then find on disk. The tests cover refused options and
 * calls, access lists, the border between the driver's own stores and somebody else's, and the
 * change of owners. All but the first run isolated, as root or in a user namespace.
 */
#include <gmock/gmock.h>

#include "base/text.h"
#include "storage/drivers/driver_testing.h"
#include "storage/isolation_testing.h"
#include "tests/support/message.h"
#include "tests/support/scratch.h"

namespace storage::drivers {
namespace {

using testing::HasSubstr;

TEST(Vfs, RefusesWhatItCannotDo) {
  const Scratch scratch;
  // Keys are matched in lower case, which is why vfs.Size comes back as vfs.size.
  const std::pair<const char*, const char*> kCases[] = {
      {"VFS.mountopt=ro", "vfs driver does not support mount options"},
      {"vfs.Size=1", "vfs driver does not support vfs.size options"},
      {".ignore_chown_errors=yes", "\"yes\": invalid syntax"},
      {"nothing", "unable to parse key/value option: nothing"},
  };
  for (const auto& [option, message] : kCases) {
    EXPECT_EQ(MessageOf(GetDriver("vfs", {.Root = scratch.Path(), .DriverOptions = {option}})), message);
  }
  EXPECT_FALSE(Exists(scratch.Path("vfs"))) << "the next opening would take the store for one of vfs";
  const auto driver = Must(GetDriver("vfs", {.Root = scratch.Path()}));
  EXPECT_EQ(MessageOf(driver->Create("a", "", {.StorageOpt = {{"size", "1G"}}})),
            "--storage-opt is not supported for vfs");
  // No layer "a" exists here; Get looks at the options before the directory.
  EXPECT_EQ(MessageOf(driver->Get("a", {.Options = {"ro", "noatime"}})),
            "vfs driver does not support mount options");
  EXPECT_EQ(MessageOf(driver->Remove("")), "invalid layer ID \"\"");
  EXPECT_TRUE(IsNotExist(driver->Create("a", "none", {}).error()));
  EXPECT_FALSE(driver->Exists("a"));
}

TEST(Vfs, AnAccessListStaysUntilALayerListsItsFileWithout) {
  ISOLATE(Isolation::kRoot);
  const Scratch scratch;
  // user::rwx user:5:rwx group::--- mask::rwx other::---
  const std::string list = Must(FromBase64("AgAAAAEABwD/////AgAHAAUAAAAEAAAA/////xAABwD/////IAAAAP////8="));
  const std::map<std::string, std::string> with = {{"SCHILY.xattr.system.posix_acl_access", list}};
  const auto driver = Must(GetDriver("vfs", {.Root = scratch.Path()}));
  MakeLayer(
      *driver, "a", "",
      {{.name = "d/", .records = with}, {.name = "e/", .records = with}, {.name = "f", .records = with}});
  // b begins as a copy of a and lists e/ alone, without the record, so e loses its access list
  // while d and f keep theirs.
  MakeLayer(*driver, "b", "a", {{"e/"}});
  // awk skips the line with the total, a + at the end marks an access list, and tr drops the dot
  // that ls shows for a security label.
  EXPECT_EQ(scratch.Run("cd vfs/dir/b; ls -l | awk 'NR > 1 {print $1}' | tr -d ."),
            "drwxrwx---+\ndrwxr-xr-x\n-rwxrwx---+\n");
}

TEST(Vfs, ChangesOnlyItsOwnStores) {
  ISOLATE(Isolation::kUserNamespace);
  const Scratch scratch;
  // Each store gets a leftover "new". Create has to clear those in root and images, and leave the
  // one in b alone.
  scratch.Run("mkdir -p {b,root,images}/vfs/dir/new/stale b/vfs/dir/theirs/file");
  const auto driver = Must(
      GetDriver("vfs", {.Root = scratch.Path("root"),
                        .ImageStore = scratch.Path("images"),
                        .DriverOptions = {"vfs.imagestore=/none," + scratch.Path("b"), ".imagestore="}}));
  EXPECT_THAT(driver->AdditionalImageStores(), testing::ElementsAre("/none", scratch.Path("b")));
  const auto theirs = archive::Snapshot(scratch.Path("b"));

  MakeLayer(*driver, "new", "theirs", {{"mine"}});
  EXPECT_EQ(Must(driver->Get("new", {})), scratch.Path("images/vfs/dir/new"));
  EXPECT_EQ(scratch.Run("ls images/vfs/dir/new"), "file\nmine\n");
  Must(driver->CreateReadWrite("container", "new", {}));
  EXPECT_THAT(Must(driver->ListLayers()), testing::ElementsAre("container"));

  EXPECT_FALSE(Apply(*driver, "theirs", "", archive::Archive({{"mine"}})));
  EXPECT_FALSE(driver->UpdateLayerIDMap("theirs", {}, {}, ""));
  // The second "new" is gone already and "theirs" is in neither of the driver's own stores;
  // removing them succeeds and changes nothing.
  for (const char* id : {"container", "new", "new", "theirs"}) Must(driver->Remove(id));
  EXPECT_EQ(scratch.Run("find {root,images}/vfs/dir -mindepth 1"), "");
  EXPECT_EQ(archive::Difference(theirs, archive::Snapshot(scratch.Path("b"))), "");
}

TEST(Vfs, GivesALayerOtherOwners) {
  ISOLATE(Isolation::kRoot);
  const Scratch scratch;
  const auto driver = Must(GetDriver("vfs", {.Root = scratch.Path()}));
  // Host ID 1001 is 1 in the container and becomes 5001. 1050 is 50, beyond the ten IDs of the new
  // map, so big ends up with 65534.
  const idtools::IDMapList old_map = {{0, 1000, 100}}, new_map = {{0, 5000, 10}};
  const idtools::IDMappings before(old_map, old_map), after(new_map, new_map);
  Must(driver->Create("layer", "", {.IDMappings = before}));
  const std::string enter = "cd " + Must(driver->Get("layer", {})) + "; ";
  EXPECT_EQ(scratch.Run(enter + "stat -c '%a %u' ."), "555 1000\n");
  // su has two names for one inode, so changing it once per name would map 5001 again, which the
  // old map lacks. A change of owner clears set-user-ID bits and capabilities, so these have to be
  // put back. The link must change but not its target, and the 0 in the layer's own overflowuid
  // must not be used for big.
  scratch.Run("touch outside; " + enter + R"(
    mkdir -p proc/sys/kernel; echo 0 > proc/sys/kernel/overflowuid
    touch su big; ln su proc/again; ln -s $OLDPWD/outside link
    chown -h 1001:1002 su link; chown 1050:1000 big; chmod 4755 su; setcap cap_net_raw=p su)");

  Must(driver->UpdateLayerIDMap("layer", before, after, ""));
  EXPECT_EQ(
      scratch.Run(
          enter +
          "stat -c '%n %a %u:%g %h' su proc/again link; stat -c %u . proc big $OLDPWD/outside; getcap su"),
      "su 4755 5001:5002 2\nproc/again 4755 5001:5002 2\nlink 777 5001:5002 1\n"
      "5000\n5000\n65534\n0\nsu cap_net_raw=p\n");

  // 65534 is not mapped: neither new owners nor a diff may pass over that file.
  EXPECT_THAT(MessageOf(driver->UpdateLayerIDMap("layer", after, after, "")),
              HasSubstr("error during chown: mapping host ID pair idtools.IDPair{UID:65534, GID:5000} for "
                        "\"big\" to container"));
  Must(driver->Create("empty", "", {}));
  for (const char* parent : {"", "empty"}) {
    // Diff itself succeeds; the error comes while the stream is read, with a parent and without.
    const auto diff = Must(driver->Diff({.ID = "layer", .Mappings = after, .Parent = parent}));
    EXPECT_THAT(MessageOf(Drain(*diff)), HasSubstr("65534 cannot be mapped")) << parent;
  }
}

}  // namespace
}  // namespace storage::drivers
