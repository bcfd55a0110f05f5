// The overlay driver against the real kernel. What all drivers have in common is tested in the folder above.
#include "storage/drivers/overlay/overlay.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <thread>

#include "base/log.h"
#include "base/path.h"
#include "base/task.h"
#include "base/text.h"
#include "storage/archive/tree_testing.h"
#include "storage/chunked/format/format.h"
#include "storage/drivers/driver_testing.h"
#include "storage/drivers/quota/quota.h"
#include "storage/fsverity/fsverity.h"
#include "storage/isolation_testing.h"
#include "storage/mount/mount.h"
#include "storage/system/kernel_testing.h"
#include "tests/support/message.h"
#include "tests/support/plyfs.h"
#include "tests/support/scratch.h"
#include "tests/support/variable.h"

namespace storage::drivers::overlay {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// Comparing the message with "" makes a failed test print the error itself. ASSERT_OK returns from
// the enclosing function on failure, so it fits only functions that return void.
#define ASSERT_OK(result) ASSERT_EQ(MessageOf(result), "")
#define EXPECT_OK(result) EXPECT_EQ(MessageOf(result), "")

// Container IDs 0 to 65535 become host IDs 100000 to 165535, so a file of user 5 shows up as
// 100005.
const idtools::IDMapList kShifted = {{.ContainerID = 0, .HostID = 100000, .Size = 65536}};

// Turns success and failure into one string, so that a test can compare either directly. No more
// than 1 MiB is read, and an error while opening or reading gives "error: " and its message.
std::string textOf(const Result<std::unique_ptr<Reader>>& stream) {
  const Result<std::string> text = stream ? ReadAtMost(**stream, 1 << 20) : stream.error();
  return text ? *text : "error: " + MessageOf(text);
}

// A file system in memory for stores, since unmounting an overlay writes all that the one below it holds
// back. No mount but those of homes may be left at the end.
class Disk : public Scratch {
 public:
  Disk() { EXPECT_OK(mount::mount("tmpfs", Path(), "tmpfs", 0, "mode=755")); }
  ~Disk() {
    // Driver homes end in "overlay", and file systems that tests mount themselves end in "fs". A
    // layer that was left mounted ends in "merged" and is reported here.
    for (const mount::Info& mount : mount::GetMounts().Take()) {
      if (!mount.mountpoint.starts_with(Path())) continue;
      EXPECT_THAT(path::Base(mount.mountpoint), testing::AnyOf("overlay", "fs")) << mount.mountpoint;
    }
    EXPECT_OK(mount::Unmount(Path()));
  }

  // The run root is derived from the root's name, so opening the same root twice also shares the
  // answers that the first opening remembered there. Different roots on one disk share nothing.
  Result<std::shared_ptr<Driver>> TryToOpen(const std::string& root, std::vector<std::string> options = {},
                                            const std::string& image_store = "") const {
    TRY(MkdirAll(Path(root), 0755));
    return Init(Path(root + "/overlay"), {.RunRoot = Path(root + "-run"),
                                          .ImageStore = image_store.empty() ? "" : Path(image_store),
                                          .DriverOptions = std::move(options)});
  }
  std::shared_ptr<Driver> Open(const std::string& root, std::vector<std::string> options = {},
                               const std::string& image_store = "") const {
    return Must(TryToOpen(root, std::move(options), image_store));
  }

  // The output of a script that runs in the mounted layer.
  std::string In(Driver& driver, const std::string& id, const std::string& script,
                 const MountOpts& options = {}) const {
    // One balanced Get and Put around the script, so a layer that nobody else holds is unmounted
    // again on return. A failed Get is returned as text and needs no Put.
    const Result<std::string> merged = driver.Get(id, options);
    if (!merged) return "error: " + MessageOf(merged);
    const std::string output = Run("cd " + *merged + "; " + script);
    EXPECT_OK(driver.Put(id));
    return output;
  }
};

// A key that the driver does not report makes at() throw, so a misspelt one cannot pass as an
// empty value.
std::string statusOf(Driver& driver, const std::string& key) {
  const StatusRows rows = driver.Status();
  return std::map(rows.begin(), rows.end()).at(key);
}

// The kernel as a caller without CAP_SYS_ADMIN meets it.
class RefusingKernel : public system::StandInKernel {
 public:
  // Just the mount call is replaced; the other calls behave as StandInKernel has them. It is in
  // force for as long as the object lives, which is why tests put it into a block.
  Status Mount(const std::string&, const std::string& target, const std::string&, unsigned long,
               const std::string&) override {
    return MakeSystemError(EPERM, "mount", target);
  }
};

// Writes its layer with a script.
class ScriptDiffer : public Differ {
 public:
  ScriptDiffer(const Scratch& scratch, std::string script) : scratch_(scratch), script_(std::move(script)) {}
  Result<DriverWithDifferOutput> ApplyDiff(const std::string& destination, const archive::TarOptions&,
                                           const DifferOptions& options) override {
    // The options are noted before the script is looked at, so they can be checked even after a
    // failure. An empty script plays the failing download and leaves the destination untouched.
    asked = options;
    if (script_.empty()) return Errorf("no network");
    scratch_.Run("cd " + destination + "; " + script_);
    return DriverWithDifferOutput();
  }
  DifferOptions asked;

 private:
  const Scratch& scratch_;
  const std::string script_;
};

// Empty ID and parent make the driver write into a new staging directory, whose path comes back as
// Target. It stays until it is applied, cleaned up or pruned.
Result<DriverWithDifferOutput> stage(Driver& driver, const Scratch& scratch, const std::string& script) {
  ScriptDiffer differ(scratch, script);
  return dynamic_cast<DriverWithDiffer&>(driver).ApplyDiffWithDiffer("", "", {}, differ);
}

// ---- The start ----

TEST(Overlay, ProbesLeaveNothingAndRunOnce) {
  ISOLATE(Isolation::kRoot);
  const Disk disk;
  const StatusRows expected = {{"Backing Filesystem", "tmpfs"}, {"Supports d_type", "true"},
                               {"Native Overlay Diff", "true"}, {"Using metacopy", "false"},
                               {"Supports shifting", "true"},   {"Supports volatile", "true"}};
  // Both features are switched off by name, so the expected answers do not depend on the defaults
  // of the running kernel.
  const std::vector<std::string> options = {"mountopt=metacopy=off,redirect_dir=off"};
  EXPECT_EQ(disk.Open("s", options)->Status(), expected);
  // Of the probes' own directories nothing may remain in the home: the marker file and the link
  // directory are what an unused store consists of.
  EXPECT_EQ(disk.Run("ls -A s/overlay"), ".has-mount-program\nl\n");

  // Declared after the first opening, so it records the mounts of the second one alone. Making the
  // home private is a mount too, hence the look at the type instead of the count.
  const system::StandInKernel kernel;
  const auto again = disk.Open("s", options);
  EXPECT_EQ(again->Status(), expected);
  for (const auto& call : kernel.mounts) EXPECT_NE(call.type, "overlay") << call.target;
  // Without staging directories of others, Cleanup gives up the home's mount, which the second
  // opening had found in place.
  EXPECT_OK(again->Cleanup());
  EXPECT_FALSE(*mount::Mounted(disk.Path("s/overlay")));
}

TEST(Overlay, RefusesWhereItCannotWork) {
  ISOLATE(Isolation::kRoot);
  const Disk disk;
  // tmpfs would do without limits; asking for one turns the lack of quotas into an error.
  EXPECT_EQ(MessageOf(disk.TryToOpen("s", {"inodes=5"})),
            "storage option overlay.size and overlay.inodes only supported for backingFS XFS. Found tmpfs");

  // Builds an overlay to serve as the backing file system. The lower directory "auto" shows
  // through as fs/auto, the root used for the automatic choice further down.
  disk.Run(
      "mkdir -p fs lower/auto upper work; mount -t overlay -o lowerdir=lower,upperdir=upper,workdir=work o "
      "fs");
  EXPECT_TRUE(disk.TryToOpen("fs/s").error().Is(ErrBackingFSUnsupported));
  // That says nothing about the kernel, nor about another graph root with the same run root.
  EXPECT_OK(Init(disk.Path("overlay"), {.RunRoot = disk.Path("fs/s-run")}));
  // Nor does a refusal bar the next caller, remembered by an older version or not.
  disk.Run("mkdir -p c-run/overlay; printf 'as before' > c-run/overlay/overlay-false");
  {
    // The probe now meets a kernel that refuses to mount. One log line is expected for the
    // refusal, so that a caller trying several drivers is not flooded.
    const RefusingKernel kernel;
    std::string log;
    // Capture returns the former target, which is put back before the count, so later messages do
    // not end up in a string that is gone.
    std::string* const former = logging::Capture(&log);
    EXPECT_TRUE(disk.TryToOpen("c").error().Is(ErrDriverNotSupported));
    logging::Capture(former);
    EXPECT_EQ(std::ranges::count(log, '\n'), 1) << log;
  }
  // The same root and run root as just refused: had the refusal been remembered, this opening
  // would fail although mounting works again.
  EXPECT_OK(disk.TryToOpen("c"));

  // Two openings, because the first must leave nothing behind that would make the second choose
  // overlay. With an empty driver name, New picks one itself and falls back to vfs on this file
  // system.
  for (int opening = 0; opening < 2; ++opening) {
    const auto chosen = New("", {.Root = disk.Path("fs/auto"), .RunRoot = disk.Path("run")});
    ASSERT_OK(chosen);
    EXPECT_EQ((*chosen)->String(), "vfs");
  }
}

TEST(Overlay, LayersOfAMountProgramKeepNeedingIt) {
  ISOLATE(Isolation::kRoot);
  const Disk disk;
  // The fake program prints its working directory and arguments and exits with 3, so a Get through
  // it fails with a message that shows how it was called. The three stores hold a plain layer, one
  // with a whiteout file and one with an opaque attribute in the program's own form.
  disk.Run(R"(mkdir -p bin {plain,whiteout,attribute}/overlay/x/diff
              printf '#!/bin/sh\necho "$PWD $*" >&2; exit 3\n' > bin/tressfs; chmod +x bin/tressfs
              touch whiteout/overlay/x/diff/.wh.f; setfattr -n user.tressfs.opaque -v y attribute/overlay/x/diff)");
  const ScopedVariable programs = FirstInPath(disk.Path("bin"));
  // `used` is what the marker file should say afterwards. The native diff is expected exactly when
  // the program is not used, which the test writes as an inequality of "true" and "false".
  for (const auto& [root, used] :
       {std::pair("plain", "false"), {"whiteout", "true"}, {"attribute", "true"}}) {
    EXPECT_NE(statusOf(*disk.Open(root), "Native Overlay Diff"), used);
    EXPECT_EQ(disk.Read(std::string(root) + "/overlay/.has-mount-program"), used);
  }

  // From these options fsync=0 reaches the program, while nodev and metacopy=on do not appear
  // among its arguments. The mask turns into xattr_permissions=2, and a layer without a parent
  // gets its "empty" directory as the lower one.
  const auto driver = disk.Open("whiteout", {"force_mask=shared", "mountopt=nodev,fsync=0,metacopy=on"});
  ASSERT_OK(driver->CreateReadWrite("a", "", {}));
  EXPECT_THAT(
      MessageOf(driver->Get("a", {.UidMaps = kShifted, .GidMaps = kShifted})),
      testing::EndsWith(fmt::format("using mount program {0}: {1} -o "
                                    "lowerdir={1}/a/empty,upperdir={1}/a/diff,workdir={1}/a/work,fsync=0,"
                                    "uidmapping=:0:100000:65536,gidmapping=:0:100000:65536,xattr_permissions="
                                    "2 {1}/a/merged\n: exit status 3",
                                    disk.Path("bin/tressfs"), disk.Path("whiteout/overlay"))));
}

// ---- Layers come and go ----

TEST(Overlay, OwnersAndModesOfNewLayers) {
  ISOLATE(Isolation::kRoot);
  const Disk disk;
  const auto driver = disk.Open("s");
  // A strict umask would strip bits from plain mkdir calls. The modes below show that the driver
  // sets them itself.
  umask(077);
  ASSERT_OK(driver->Create("a", "", {.IDMappings = idtools::IDMappings(kShifted, kShifted)}));
  // User 0 of the layer's mapping is host user 100000, who owns the layer's directories. The link
  // directory belongs to the store and stays with 0.
  EXPECT_EQ(disk.Run("cd s/overlay; stat -c '%n %u %a' l a; cd a; stat -c '%n %u %a' */"),
            "l 0 755\na 100000 700\n"
            "diff/ 100000 555\nempty/ 100000 700\nmerged/ 100000 700\nwork/ 100000 700\n");
  // A new layer takes owner and mode of its root from its parent's "diff", including the sticky
  // bit.
  disk.Run("chown 7:8 s/overlay/a/diff; chmod 1777 s/overlay/a/diff");
  ASSERT_OK(driver->CreateReadWrite("b", "a", {}));
  EXPECT_EQ(disk.Run("stat -c '%u:%g %a' s/overlay/b/diff"), "7:8 1777\n");

  // With the mask, the directory itself is 0:0 and 755, and the real 7:8 and 1777 are kept in an
  // attribute. Two layers are made because "d" must take these from the attribute of "c"; its
  // visible mode would give 755.
  const auto masked = disk.Open("s", {"force_mask=shared"});
  ASSERT_OK(masked->Create("c", "b", {}));
  ASSERT_OK(masked->Create("d", "c", {}));
  EXPECT_EQ(disk.Run("cd s/overlay/d; stat -c '%u:%g %a' diff; getfattr --only-values -n "
                     "user.vantor.override_stat diff"),
            "0:0 755\n7:8:01777");
  EXPECT_THAT(MessageOf(masked->CreateReadWrite("e", "d", {})),
              HasSubstr("only supported with a mount_program"));
  EXPECT_THAT(MessageOf(driver->Create("e", "", {.StorageOpt = {{"size", "1"}}})),
              HasSubstr("only supported for ReadWrite"));
  EXPECT_THAT(MessageOf(driver->CreateReadWrite("e", "", {.StorageOpt = {{"size", "1"}}})),
              HasSubstr("'pquota'"));
  // The refused attempts at "e" leave no layer behind.
  EXPECT_THAT(*driver->ListLayers(), ElementsAre("a", "b", "c", "d"));
}

TEST(Overlay, NothingOfAnEarlierOrAFailedAttemptStays) {
  ISOLATE(Isolation::kRoot);
  const Disk disk;
  const auto driver = disk.Open("s");
  MakeLayer(*driver, "a", "", {{"old"}});
  // Creating an ID that exists replaces the whole layer. Were the directory reused, "old" would
  // still be listed.
  MakeLayer(*driver, "a", "", {{"new"}});
  EXPECT_EQ(disk.In(*driver, "a", "ls"), "new\n");

  // A directory in the place of the file "lower" makes reading it fail. Create must then take back
  // both the directory of "b" and its link, so that just the link of "a" is left.
  disk.Run("mkdir s/overlay/a/lower");  // cannot be read, so a child would lack layers
  EXPECT_FALSE(driver->Create("b", "a", {}));
  EXPECT_FALSE(driver->Exists("b"));
  EXPECT_EQ(disk.Run("readlink s/overlay/l/*"), "../a/diff\n");

  // An empty name stands for the layer's own link, and not for all.
  ASSERT_OK(driver->Create("c", "", {}));
  // Joined to the link directory, an empty name would give the directory itself, and removing that
  // would break the links of other layers. The second Remove shows that an absent layer is no
  // error.
  disk.Run(": > s/overlay/c/link");
  EXPECT_OK(driver->Remove("c"));
  EXPECT_OK(driver->Remove("c"));
  EXPECT_EQ(disk.Run("readlink s/overlay/l/*"), "../a/diff\n");
}

TEST(Overlay, LostLinksArePutBack) {
  ISOLATE(Isolation::kRoot);
  const Disk disk;
  const auto driver = disk.Open("s");
  MakeLayer(*driver, "a", "", {{"f"}});
  MakeLayer(*driver, "b", "a", {{"g"}});
  // Leaves a directory "staging" beside the layers, which the repairs below have to pass over when
  // they go through the home.
  ASSERT_OK(stage(*driver, disk, "true"));  // "staging" is no layer
  // In turn: the name file is missing, it is empty, the links are gone, their directory is gone,
  // and a link points elsewhere. The damage is done to the same store one after the other, so each
  // repair must also leave a state from which the next one works.
  for (const char* damage :
       {"rm b/link", ": > b/link", "rm l/*", "rm -r l", "ln -sfn /weird l/$(cat a/link)"}) {
    SCOPED_TRACE(damage);
    disk.Run(std::string("cd s/overlay; ") + damage);
    ASSERT_OK(driver->CreateReadWrite("c", "b", {}));
    EXPECT_EQ(disk.In(*driver, "c", "ls"), "f\ng\n");
  }
  // Metadata mends links as well, and then names real directories with the nearest parent first.
  disk.Run("rm s/overlay/l/*");
  EXPECT_EQ(driver->Metadata("c")->at("LowerDir"),
            disk.Path("s/overlay/b/diff:") + disk.Path("s/overlay/a/diff"));

  // Two links now lead to "a" while "b" has lost its name. The repair cannot settle this and gives
  // up after 10 rounds with an error, and does not loop forever.
  disk.Run("cd s/overlay; ln -s ../a/diff l/SECOND; rm b/link");
  EXPECT_THAT(MessageOf(driver->Create("d", "b", {})),
              HasSubstr("1 error occurred:\n\t* reached 10 iterations"));
}

// Whoever asks for a layer on lost files starts a repair, and holds no lock.
TEST(Overlay, ARepairDisturbsNobodyAndHidesNoLoss) {
  ISOLATE(Isolation::kRoot);
  const Disk disk;
  const auto driver = disk.Open("s");
  MakeLayer(*driver, "a", "", {{"f"}});
  MakeLayer(*driver, "lost", "a", {{"g"}});
  // "lost" keeps a link to a parent that no longer exists, so it can never be mended and each
  // question about it starts another repair.
  ASSERT_OK(driver->Remove("a"));
  MakeLayer(*driver, "emptied", "", {{"f"}});
  disk.Run(": > s/overlay/emptied/link");
  std::atomic<bool> done = false;
  // Runs beside the main thread until `done` is set. An error from HasFiles ends the task and is
  // reported by Join.
  Task repairs([&]() -> Status {
    while (!done) EXPECT_FALSE(TRY(driver->HasFiles("lost")));
    return {};
  });
  for (int round = 0; round < 150 && !HasFailure(); ++round) {
    // The empty string at the front is the parent of the first layer, so ids[i] is always the
    // parent of the layer just appended, and the 20 layers form one chain.
    std::vector<std::string> ids = {""};
    for (int i = 0; i < 20; ++i) {
      ids.push_back(fmt::format("{}.{}", round, i));
      EXPECT_OK(driver->Create(ids.back(), ids[i], {}));
      // A repair that runs at the same moment must not remove the link of a layer that was just
      // created.
      EXPECT_TRUE(Must(driver->HasFiles(ids.back())));
    }
    // Goes from the top of the chain down, so no layer loses its parent while it still exists. The
    // loop stops at the empty string.
    for (; ids.size() > 1; ids.pop_back()) EXPECT_OK(driver->Remove(ids.back()));
  }
  done = true;
  EXPECT_OK(repairs.Join());
  // The empty name file is the one trace of a loss of power, so the many repairs must not have
  // filled it. The links show that no removed layer got its link back either.
  EXPECT_FALSE(Must(driver->HasFiles("emptied")));
  EXPECT_EQ(disk.Run("readlink s/overlay/l/* | sort"), "../emptied/diff\n../lost/diff\n");
}

TEST(Overlay, AnotherStoreIsUsedAndNeverChanged) {
  ISOLATE(Isolation::kRoot);
  const Disk disk;
  const auto other = disk.Open("other");
  MakeLayer(*other, "a", "", {{"f"}});
  MakeLayer(*other, "b", "a", {{"g"}});
  // Taken before the second store is opened and compared at the very end, after mounts and
  // removals have gone through the other store's layers.
  const auto before = archive::Snapshot(disk.Path("other"));

  const auto driver = disk.Open("s", {"imagestore=" + disk.Path("other")});
  ASSERT_OK(driver->CreateReadWrite("c", "b", {}));
  EXPECT_EQ(disk.In(*driver, "c", "touch h; ls"), "f\ng\nh\n");
  // "b" belongs to the other store and is mounted read-only: the touch fails, and the shifted
  // owner shows that mappings still apply.
  EXPECT_EQ(disk.In(*driver, "b", "! touch h; stat -c %u f", {.UidMaps = kShifted, .GidMaps = kShifted}),
            "100000\n");
  // Mounting "b" must not create it here. The single-letter names are "c" and the link directory,
  // and nothing of the mount is left in the run home; grep exits with 1 on a count of 0, hence the
  // "|| true".
  EXPECT_EQ(disk.Run("ls -d s/overlay/?; ls s-run/overlay | grep -c ^b || true"),
            "s/overlay/c\ns/overlay/l\n0\n");

  // Removing a layer that another store owns succeeds without touching it. A layer "a" created
  // here then hides the other store's "a" until it is removed again.
  EXPECT_OK(driver->Remove("b"));
  MakeLayer(*driver, "a", "", {{"ours"}});
  EXPECT_EQ(disk.In(*driver, "a", "ls"), "ours\n");
  EXPECT_OK(driver->Remove("a"));
  EXPECT_EQ(archive::Difference(before, archive::Snapshot(disk.Path("other"))), "");
}

TEST(Overlay, ReadOnlyLayersGoToTheImageStore) {
  ISOLATE(Isolation::kRoot);
  const Disk disk;
  const auto driver = disk.Open("s", {}, "images");
  MakeLayer(*driver, "a", "", {{"f"}});
  ASSERT_OK(driver->CreateFromTemplate("b", "a", {}, "", {}, {}, false));
  // Goes from no mapping to the shifted one, so the files' owner 0 becomes 100000 in the image
  // store's copy.
  ASSERT_OK(driver->UpdateLayerIDMap("b", {}, {kShifted, kShifted}, ""));
  ASSERT_OK(driver->CreateReadWrite("c", "b", {}));
  EXPECT_EQ(disk.In(*driver, "c", "stat -c %u f"), "100000\n");
  // Just the writable "c" lies in the graph root; "a" and "b" went to the image store and are not
  // listed.
  EXPECT_THAT(*driver->ListLayers(), ElementsAre("c"));
  // Staging happens in the image store, beside the layers that the result will be moved into,
  // since a rename cannot cross file systems.
  EXPECT_THAT(stage(*driver, disk, "true")->Target,
              testing::StartsWith(disk.Path("images/overlay/staging/")));
  EXPECT_OK(driver->Remove("b"));
  EXPECT_EQ(disk.Run("cd images/overlay; ls; readlink l/*"), "a\nl\nstaging\n../a/diff\n");
}

TEST(Overlay, ItsOwnDirectoriesAreNoLayers) {
  ISOLATE(Isolation::kRoot);
  const Disk disk;
  const auto driver = disk.Open("s");
  MakeLayer(*driver, "a", "", {{"f"}});
  disk.Run("mkdir s/overlay/staging");
  // Both names are directories of the driver's own. Create has to refuse them, and Remove must
  // report success without deleting them, or the links of the whole store would go.
  for (const char* id : {"l", "staging"}) {
    EXPECT_FALSE(driver->Create(id, "", {})) << id;
    EXPECT_OK(driver->Remove(id));
  }
  EXPECT_EQ(disk.Run("cd s/overlay; ls; readlink l/*"), "a\nl\nstaging\n../a/diff\n");
}

// Project IDs and their inheritance are the real file system's; the limits are only noted.
TEST(Overlay, WritableLayersGetProjectsOfTheirOwn) {
  ISOLATE(Isolation::kRoot);
  const Disk disk;
  // A sparse file with a real XFS, mounted without project quotas. Opening works without limits,
  // and fails once a size is asked for.
  disk.Run("truncate -s 300M image; mkfs.xfs -q image; mkdir fs; mount -o loop image fs");
  EXPECT_OK(disk.TryToOpen("fs/s"));
  EXPECT_THAT(MessageOf(disk.TryToOpen("fs/s", {"size=1m"})),
              HasSubstr("does not support Project Quota: failed to set"));
  // Keeps the digits of what xfs_io prints, which leaves the project ID, or 0 for a directory
  // without a project.
  auto project = [&disk](const std::string& name) {
    return Must(ParseInteger<uint32_t>(disk.Run("xfs_io -rc lsproj fs/s/overlay/" + name + " | tr -dc 0-9")));
  };

  // From here on limits are recorded in `kernel.quotas` under their project ID, so the driver can
  // be opened with a size.
  system::StandInKernel kernel;
  auto driver = disk.Open("fs/s", {"size=1m", "inodes=50"});
  MakeLayer(*driver, "a", "", {{"f"}});
  ASSERT_OK(driver->CreateReadWrite("b", "a", {}));
  // The device node is gone and a leftover of an interrupted creation lies in its way. Creating
  // the next writable layer must make the node anew all the same.
  disk.Run("rm fs/s/overlay/backingFsBlockDev; touch fs/s/overlay/backingFsBlockDev.tmp");
  ASSERT_OK(driver->CreateReadWrite("c", "a", {.StorageOpt = {{"Size", "2k"}}}));
  EXPECT_EQ(MessageOf(driver->CreateReadWrite("d", "a", {.StorageOpt = {{"Color", "red"}}})),
            "unknown option color");
  disk.In(*driver, "b", "mkdir d; touch d/new");
  const uint32_t first = project("b");
  // Multiplication and remainder are done before the addition: inode 131 gives 1310000 %
  // 4294957295 + 10001 = 1320001. The largest result is 4294957294 + 10001 = 4294967295, which
  // just fits into 32 bits.
  EXPECT_EQ(first, 10001 + 10000 * std::stoul(disk.Run("stat -c %i fs/s/overlay")) % 4294957295);
  EXPECT_EQ(project("a"), 0u);
  // New files inherit the project from their directory, without which they would not count against
  // the layer's limit.
  EXPECT_EQ(project("b/diff/d/new"), first);
  EXPECT_EQ(project("c"), first + 1);
  // Block limits are counted in units of 512 bytes: 1 MiB is 2048 of them and 2 KiB is 4. "c"
  // overrides just the size, so it keeps the 50 inodes of the driver's options.
  EXPECT_EQ(kernel.quotas[first].d_blk_hardlimit, 2048u);
  EXPECT_EQ(kernel.quotas[first + 1].d_blk_hardlimit, 4u);
  EXPECT_EQ(kernel.quotas[first + 1].d_ino_hardlimit, 50u);
  // A second control finds the limits from the directory alone, so they do not live in the
  // driver's memory only.
  const auto control = Must(quota::NewControl(disk.Path("fs/s/overlay")));
  EXPECT_EQ(Must(control->GetQuota(disk.Path("fs/s/overlay/b"))),
            (quota::Quota{.Size = 1 << 20, .Inodes = 50}));

  // The staged tree is not in the project of "b", and XFS refuses to rename across projects with
  // EXDEV. The content of "b" has to survive the attempt.
  const DriverWithDifferOutput staged = Must(stage(*driver, disk, "touch f"));
  EXPECT_EQ(dynamic_cast<DriverWithDiffer&>(*driver)
                .ApplyDiffFromStagingDirectory("b", "a", staged, {})
                .error()
                .Errno(),
            EXDEV);
  EXPECT_EQ(disk.In(*driver, "b", "ls d"), "new\n");

  // Another process has its own count.
  ASSERT_OK(disk.Open("fs/s")->CreateReadWrite("others", "a", {}));
  // The first driver has not seen the ID that the second gave to "others". It must notice that
  // this one is taken and go on to the next, or the two layers would share one quota.
  ASSERT_OK(driver->CreateReadWrite("own", "a", {}));
  EXPECT_EQ(project("own"), project("others") + 1);
  for (const char* id : {"own", "others"}) ASSERT_OK(driver->Remove(id));

  // After a restart, the ID of a removed layer is given again; its limits are not.
  ASSERT_OK(driver->Remove("c"));
  driver = disk.Open("fs/s");
  // This driver was opened without limits. The ID that "c" had is free again, and the 2 KiB and 50
  // inodes still recorded for it have to be set to 0.
  ASSERT_OK(driver->CreateReadWrite("e", "a", {}));
  EXPECT_EQ(project("e"), first + 1);
  EXPECT_EQ(kernel.quotas[first + 1].d_blk_hardlimit + kernel.quotas[first + 1].d_ino_hardlimit, 0u);
  // Three units of 512 bytes are 1536. "a" has no project, so its usage is an error and not 0.
  kernel.quotas[first].d_bcount = 3;
  EXPECT_EQ(Must(driver->ReadWriteDiskUsage("b")).Size, 1536);
  EXPECT_THAT(MessageOf(driver->ReadWriteDiskUsage("a")), HasSubstr("quota not found for path : "));
}

// ---- Mounts ----

TEST(Overlay, TheFirstGetMountsAndTheLastPutUnmounts) {
  ISOLATE(Isolation::kRoot);
  const Disk disk;
  const auto driver = disk.Open("s");
  ASSERT_OK(driver->CreateReadWrite("a", "", {}));
  // This failed Get must not be counted: the Put further down still has to be the last one.
  EXPECT_THAT(MessageOf(driver->Get("a", {.Options = {"nonsense"}})),
              HasSubstr("creating overlay mount to "));
  const std::string merged = driver->Get("a", {}).value();
  // A second pair of Get and Put inside the first. The mount must outlive the inner Put, also
  // where that comes from another driver that shares just the run root.
  EXPECT_EQ(disk.In(*driver, "a", "touch f"), "");
  EXPECT_EQ(disk.In(*disk.Open("s"), "a", "ls"), "f\n");  // as another process would
  EXPECT_TRUE(*mount::Mounted(merged));
  EXPECT_OK(driver->Put("a"));
  EXPECT_FALSE(*mount::Mounted(merged));
  // One Put too many is accepted and changes nothing.
  EXPECT_OK(driver->Put("a"));
  EXPECT_TRUE(IsNotExist(driver->Get("none", {}).error()));

  EXPECT_EQ(disk.In(*driver, "a", "! touch g; ls", {.Options = {"ro"}}), "f\n");
  // Done twice because the kernel leaves a mark in the work directory of a volatile mount and
  // refuses to mount again while it is there. The driver has to remove it in between.
  for (int i = 0; i < 2; ++i) {
    EXPECT_THAT(disk.In(*driver, "a", "findmnt -no OPTIONS .", {.Volatile = true}), HasSubstr("volatile"));
  }
  const system::StandInKernel kernel;
  // The label contains a comma, which separates mount options, so it must reach the kernel in
  // quotes.
  EXPECT_EQ(disk.In(*driver, "a", "ls", {.MountLabel = "u:r:t:s0:c1,c2"}), "f\n");
  EXPECT_THAT(kernel.mounts.back().data, testing::EndsWith("/work,context=\"u:r:t:s0:c1,c2\""));
}

TEST(Overlay, MountDataOfAnyLength) {
  ISOLATE(Isolation::kRoot);
  const Disk disk;
  const auto driver = disk.Open("s");
  // Makes 502 layers, each with one file named after it, so counting files in a mount tells
  // whether a lower directory was lost. Layer n has n layers below it.
  for (int i = 0; i <= 501; ++i) {
    ASSERT_OK(driver->Create(std::to_string(i), i == 0 ? "" : std::to_string(i - 1), {}));
    disk.Write(fmt::format("s/overlay/{0}/diff/{0}", i), "");
  }
  // 500 lower directories are the most that are accepted: layer 500 shows its 501 files and the
  // new one. Layer 501 has one lower directory too many and is refused.
  EXPECT_EQ(disk.In(*driver, "500", "touch new; ls | wc -l"), "502\n");
  EXPECT_EQ(disk.In(*driver, "499", "! touch new; ls | wc -l", {.Options = {"ro"}}), "500\n");
  EXPECT_EQ(MessageOf(driver->Get("501", {})), "max depth exceeded");
  // The error arises in the re-executed process, and its text must come back to the caller.
  EXPECT_THAT(
      MessageOf(driver->Get("300", {.Options = {"nonsense"}})),
      HasSubstr("mountfrom re-exec output: creating overlay mount to " + disk.Path("s/overlay/300/merged")));

  // Around the size of a page, where the kernel would cut off the end of the last option.
  const std::string plain = fmt::format("lowerdir={0}/empty,upperdir={0}/diff,workdir={0}/work,volatile,",
                                        disk.Path("s/overlay/0"));
  for (const int over : {-1, 0, 1, 200}) {
    // Pads with empty options until the mount data is exactly one page plus `over` bytes long. The
    // final "volatile" takes the place of the one counted in `plain`, and as the last option it is
    // the one a cut would hit.
    const std::string padding(getpagesize() + over - plain.size(), ',');
    EXPECT_THAT(disk.In(*driver, "0", "findmnt -no OPTIONS .", {.Options = {padding, "volatile"}}),
                HasSubstr("volatile"));
  }
}

TEST(Overlay, NewOwnersAndShiftedMounts) {
  ISOLATE(Isolation::kRoot);
  const Disk disk;
  const auto driver = disk.Open("s");
  // User 0 is host user 1 in the first mapping and 2 in the second, so going from one to the other
  // moves an owner up by one.
  const idtools::IDMapList by_one = {{0, 1, 1000}}, by_two = {{0, 2, 1000}};
  MakeLayer(*driver, "a", "", {{.name = "f", .uid = 5}});
  ASSERT_OK(driver->CreateFromTemplate("b", "a", {}, "", {}, {}, false));
  umask(077);
  // File "f" goes from 5 to 6, and then from 6 back to container user 5 and on to 7. Earlier trees
  // are kept under numbers, the newest as diff1. The umask must not show in the modes.
  ASSERT_OK(driver->UpdateLayerIDMap("b", {}, {by_one, by_one}, ""));
  ASSERT_OK(driver->UpdateLayerIDMap("b", {by_one, by_one}, {by_two, by_two}, ""));
  EXPECT_EQ(disk.Run("cd s/overlay/b; stat -c '%n %u %a' diff diff*/*"),
            "diff 2 555\ndiff1/f 7 755\ndiff2/f 6 755\n");

  ASSERT_OK(driver->CreateReadWrite("c", "b", {}));
  MountOpts shifted{.UidMaps = kShifted, .GidMaps = kShifted};
  // "f" is stored with owner 7, so the shift shows it as 100007, in the layer itself and in one
  // above it.
  EXPECT_EQ(disk.In(*driver, "b", "stat -c %u . f", shifted), "100000\n100007\n");
  EXPECT_EQ(disk.In(*driver, "c", "stat -c %u . f", shifted), "100000\n100007\n");
  // Without shifting, the stored owner 7 is seen as it is.
  shifted.DisableShifting = true;
  EXPECT_EQ(disk.In(*driver, "c", "stat -c %u f", shifted), "7\n");
  // This driver has just made shifted mounts, so the answer shows that the variable is read when
  // asked and not only at the opening.
  setenv("_VANTOR_OVERLAY_DISABLE_IDMAP", "yes", 1);
  EXPECT_FALSE(driver->SupportsShifting());
}

TEST(Overlay, ALongChainInAUserNamespace) {
  ISOLATE(Isolation::kUserNamespace);
  const Disk disk;
  const auto driver = disk.Open("s", {"mountopt=metacopy=on"});
  // Metacopy is asked for in the options but not available in a user namespace, and the status has
  // to tell what is really in use.
  EXPECT_EQ(statusOf(*driver, "Using metacopy"), "false");
  EXPECT_EQ(MessageOf(disk.TryToOpen("s", {"use_plyfs=1"})), "plyfs is not supported in user namespaces");
  MakeLayer(*driver, "0", "", {{"d/"}, {"d/f"}});
  for (int i = 1; i <= 150; ++i) ASSERT_OK(driver->Create(std::to_string(i), std::to_string(i - 1), {}));
  // The new "d" must hide the old one's file through 150 layers. The first ls prints "f" and the
  // second prints nothing.
  EXPECT_EQ(disk.In(*driver, "150", "ls d; rm -r d; mkdir d; ls d", {.Volatile = true}), "f\n");
}

// ---- Contents ----

// With metacopy, an upper directory lacks the content of a file whose mode was changed.
TEST(Overlay, EachStoreDecidesWhetherUpperDirectoriesTellAll) {
  ISOLATE(Isolation::kRoot);
  const Disk disk;
  for (const std::string metacopy : {"off", "on"}) {
    // The two stores lie on one disk and differ just in this option, so neither may take over the
    // other's answer.
    const auto driver = disk.Open(metacopy, {"mountopt=metacopy=" + metacopy});
    EXPECT_EQ(statusOf(*driver, "Using metacopy") == "true", metacopy == "on");
    MakeLayer(*driver, "a", "", {{"f", "the content"}, {"d/"}, {"d/x"}});
    ASSERT_OK(driver->CreateReadWrite("b", "a", {}));
    // With metacopy the chmod copies up the attributes of "f" alone. Removing and remaking "d"
    // makes it opaque in the upper directory.
    disk.In(*driver, "b", "chmod 600 f; rm -r d; mkdir d");
    const std::string tar = textOf(driver->Diff({.ID = "b", .Parent = "a"}));
    EXPECT_EQ(disk.Run("tar -xO f", tar), "the content");
    // Read from the upper directory, the opaque "d" becomes one marker for the whole directory.
    // Comparing mounted trees finds the missing file instead and writes a whiteout for "x".
    EXPECT_THAT(disk.Run("tar -t", tar), HasSubstr(metacopy == "on" ? "d/.wh.x\n" : "d/.wh..wh..opq\n"));
  }
}

// A diff mounts with options of its own, under which the kernel might not follow a renamed directory.
TEST(Overlay, ARenamedDirectoryIsInTheDiff) {
  ISOLATE(Isolation::kRoot);
  const Disk disk;
  const auto driver = disk.Open("s", {"mountopt=redirect_dir=on"});
  MakeLayer(*driver, "a", "", {{"d/"}, {"d/f", "the content"}});
  ASSERT_OK(driver->CreateReadWrite("b", "a", {}));
  // With redirect_dir the rename is just an attribute on "e" that names the old directory, and the
  // upper directory holds no "f". The diff must bring the file all the same.
  disk.In(*driver, "b", "mv d e");
  EXPECT_EQ(disk.Run("tar -xO e/f", textOf(driver->Diff({.ID = "b", .Parent = "a"}))), "the content");
}

TEST(Overlay, ADiffLacksNoFileButThoseThatVanish) {
  ISOLATE(Isolation::kRoot);
  const Disk disk;
  const auto driver = disk.Open("s");
  MakeLayer(*driver, "a", "", {{"big", std::string(8 << 20, 'x')}, {"d/"}, {"e"}, {.name = "f", .uid = 5}});
  // Maps user 0 alone, so "f" of user 5 has no ID inside. Diff itself returns a stream, and the
  // error comes out while it is read, where leaving the file out would go unnoticed.
  const idtools::IDMapList only_root = {{0, 0, 1}};
  const auto unmapped = Drain(**driver->Diff({.ID = "a", .Mappings = {only_root, only_root}}));
  EXPECT_THAT(MessageOf(unmapped), HasSubstr("host ID 5 cannot be mapped"));

  // The first byte comes when the directory is listed, and the big file holds up what follows.
  const auto stream = driver->Diff({.ID = "a"}).Take();
  std::string tar(1, '\0');
  // Waits for exactly one byte, after which the names are known but "d" and "e" have not been read
  // yet.
  ASSERT_OK(ReadFull(*stream, tar));
  disk.Run("rm -r s/overlay/a/diff/[de]");
  // The limit of 16 MiB is above the size of the archive with its file of 8 MiB, so this reads to
  // the end. Files that vanished are left out without an error.
  tar += ReadAtMost(*stream, 16 << 20).value();
  EXPECT_EQ(disk.Run("tar -t", tar), "big\nf\n");
}

TEST(Overlay, SingleFilesNeverComeFromOutside) {
  ISOLATE(Isolation::kRoot);
  const Disk disk;
  const auto driver = disk.Open("s");
  const std::string secret = disk.Write("secret", "secret");
  MakeLayer(*driver, "a", "", {{"f", "lower"}, {"g", "below"}});
  // Holds a link that leads out of the layer and a pipe, which would block whoever opens it for
  // reading.
  MakeLayer(*driver, "b", "a", {{"f", "upper"}, {"out -> " + secret}, {"pipe|"}});
  const auto getter = dynamic_cast<DiffGetterDriver&>(*driver).DiffGetter("b").Take();
  // Names are taken relative to the layer's root, with "./" or "/" in front, and the topmost layer
  // that has the file wins.
  EXPECT_EQ(textOf(getter->Get("./f")), "upper");
  EXPECT_EQ(textOf(getter->Get("/g")), "below");
  for (const char* name : {"out", "../link", "pipe", "none"}) EXPECT_FALSE(getter->Get(name)) << name;
}

// ---- Staging ----

TEST(Overlay, AStagedTreeReplacesALayersContent) {
  ISOLATE(Isolation::kRoot);
  const Disk disk;
  // The second file system cannot exchange names.
  disk.Run("mkdir fs below; bindfs below fs");
  for (const std::string root : {"s", "fs/s"}) {
    SCOPED_TRACE(root);
    // The mount program fails whenever it is started, so the test also shows that staging and
    // applying need no mount.
    const auto driver = disk.Open(root, {"mount_program=/bin/false", "skip_mount_home=true"});
    auto& staging = dynamic_cast<DriverWithDiffer&>(*driver);
    auto run = [&](const std::string& script) { return disk.Run("cd " + root + "/overlay; " + script); };
    ASSERT_OK(driver->Create("a", "", {}));
    ASSERT_OK(driver->Create("b", "a", {}));
    // The mode of the parent's root should end up on "b", and the file "old" should disappear.
    run("chmod 711 a/diff; touch b/diff/old");

    // This script removes its own directory, so there is nothing to move. The layer has to keep
    // its content, and cleaning up the vanished target is still no error.
    DriverWithDifferOutput gone = stage(*driver, disk, "rmdir $PWD").value();
    gone.RootDirMode = 0755;
    EXPECT_FALSE(staging.ApplyDiffFromStagingDirectory("b", "a", gone, {}));
    EXPECT_EQ(run("ls b/diff"), "old\n");
    EXPECT_OK(staging.CleanupStagingDirectory(gone.Target));

    // The mode of the staged root is set by the driver, whatever the umask. After applying, it is
    // replaced by the 711 of the parent.
    umask(077);
    const DriverWithDifferOutput staged = stage(*driver, disk, "touch new").value();
    umask(022);
    EXPECT_EQ(run("stat -c %a " + staged.Target), "555\n");
    ASSERT_OK(staging.ApplyDiffFromStagingDirectory("b", "a", staged, {}));
    // The search covers the layer and the staging area, so "old" must be gone from both. What
    // remains beside "new" is the lock, until CleanupStagingDirectory is called.
    EXPECT_EQ(run("stat -c %a b/diff; find b/diff* staging/*/* -type f -printf '%f\\n'"),
              "711\nnew\nstaging.lock\n");
    EXPECT_OK(staging.CleanupStagingDirectory(staged.Target));
    // A failed download leaves no staging directory behind.
    EXPECT_EQ(MessageOf(stage(*driver, disk, "")), "no network");
    EXPECT_EQ(run("ls staging"), "");

    // A layer's own "diff", the directory above a target and an empty path are all refused.
    // Otherwise a wrong target could delete a layer or other people's staged work.
    for (const std::string& target : {*staging.DifferTarget("b"), path::Dir(staged.Target), std::string()}) {
      const std::string refusal = Quote(target) + " is not a staging directory";
      EXPECT_EQ(MessageOf(staging.CleanupStagingDirectory(target)), refusal);
      EXPECT_EQ(MessageOf(staging.ApplyDiffFromStagingDirectory("a", "", {.Target = target}, {})), refusal);
    }
  }
}

TEST(Overlay, PruningSparesWhatOthersAreStagingInThreads) {
  ISOLATE(Isolation::kRoot);
  const Disk disk;
  // Two drivers on one store stand for two users of it. Each may prune what it staged itself, and
  // has to leave alone what the other holds a lock on.
  const auto ours = disk.Open("s"), theirs = disk.Open("s");
  const std::string own = stage(*ours, disk, "true")->Target, other = stage(*theirs, disk, "true")->Target;
  EXPECT_OK(ours->Cleanup());
  EXPECT_FALSE(Exists(own));
  EXPECT_TRUE(Exists(other));
  // The home must stay mounted as long as "theirs" is staging below it.
  EXPECT_TRUE(*mount::Mounted(disk.Path("s/overlay")));

  // Between its creation and its lock, a directory is anybody's.
  struct : Differ {
    Result<DriverWithDifferOutput> ApplyDiff(const std::string& destination, const archive::TarOptions&,
                                             const DifferOptions&) override {
      // Creating the file fails if the pruner has removed the directory in the meantime.
      TRY(CreateFile(destination + "/f"));
      return DriverWithDifferOutput();
    }
  } differ;
  {
    // The destructor of a jthread asks it to stop and joins it, so pruning has ended when the
    // block is left.
    const std::jthread pruner([&](std::stop_token stop) {
      while (!stop.stop_requested()) EXPECT_OK(ours->Cleanup());
    });
    auto& staging = dynamic_cast<DriverWithDiffer&>(*theirs);
    // Many rounds, since the pruner has to hit the short time between creating a directory and
    // locking it.
    for (int i = 0; i < 2000; ++i) {
      const auto staged = staging.ApplyDiffWithDiffer("", "", {}, differ);
      ASSERT_OK(staged);
      ASSERT_OK(Exists(staged->Target + "/f"));
      ASSERT_OK(staging.CleanupStagingDirectory(staged->Target));
    }
  }
  // With nobody else staging, this Cleanup goes through to the unmounting.
  EXPECT_OK(theirs->Cleanup());
  EXPECT_EQ(disk.Run("ls s/overlay/staging"), "");
  EXPECT_FALSE(*mount::Mounted(disk.Path("s/overlay")));
}

TEST(Overlay, WhatKilledProcessesStagedGoesWithTheNextStagingOrRemoval) {
  ISOLATE(Isolation::kRoot);
  const Disk disk;
  const auto driver = disk.Open("s");
  // The store may replace its driver while a pull goes on.
  const std::string ours = stage(*driver, disk, "true")->Target,
                    earlier = stage(*disk.Open("s"), disk, "true")->Target;
  for (const bool by_staging : {true, false}) {
    // "killed" has a lock file that nobody holds, "committed" has one but no tree any more, and
    // "starting" has no lock file yet, as right after its creation. The last one is spared.
    disk.Run(R"(cd s/overlay/staging; mkdir -p killed/dir/d committed starting
                touch {killed,committed}/staging.lock; touch -d yesterday committed)");
    // Removing a layer that does not exist prunes as well.
    EXPECT_TRUE(by_staging ? stage(*driver, disk, "true").has_value() : driver->Remove("a").has_value());
    EXPECT_EQ(disk.Run("ls s/overlay/staging | grep '[a-z]'"), "starting\n");
    EXPECT_TRUE(Exists(ours) && Exists(earlier));
  }
}

TEST(Overlay, LayersAsImages) {
  ISOLATE(Isolation::kRoot);
  const Disk disk;
  InstallPlyfsBuilder(disk);
  const ScopedVariable programs = FirstInPath(disk.Path());
  {
    const RefusingKernel kernel;
    // With mounting refused, plyfs cannot be offered, and opening must fail instead of dropping
    // the option.
    EXPECT_FALSE(disk.TryToOpen("s", {"use_plyfs=true"}));
  }
  const auto driver = disk.Open("s", {"use_plyfs=true"});
  auto& staging = dynamic_cast<DriverWithDiffer&>(*driver);
  auto commit = [&](const std::string& id, const std::string& parent,
                    chunked::format::FileMetadata file) -> Status {
    // The content is stored under its digest, split after two characters: for the layer "a" that
    // is ab/acdef, which matches the digest in the table of contents below. The content of the
    // file is the layer's ID.
    ScriptDiffer differ(disk, "mkdir ab; printf " + id + " > ab/" + id + "cdef");
    DriverWithDifferOutput staged = TRY(staging.ApplyDiffWithDiffer("", "", {}, differ));
    EXPECT_EQ(differ.asked.Format, DifferOutputFormat::kFlat);
    file.Size = std::ssize(id);
    file.Digest = "sha256:ab" + id + "cdef";
    staged.Artifacts.TOC = std::make_shared<chunked::format::TOC>(chunked::format::TOC{.Entries = {{file}}});
    return staging.ApplyDiffFromStagingDirectory(id, parent, staged, {});
  };

  ASSERT_OK(driver->Create("a", "", {}));
  // The messages of the helper program have to reach the caller. After both failures the layer can
  // still be committed.
  EXPECT_EQ(MessageOf(commit("a", "", {.Type = "block", .Name = "p"})),
            "failed to convert json to erofs: exit status 2: cannot make /p");
  EXPECT_EQ(MessageOf(commit("a", "", {.Type = "door", .Name = "p"})),
            "failed to convert json to erofs: unknown type door");
  {
    system::StandInKernel kernel;
    ASSERT_OK(commit("a", "", {.Type = "reg", .Name = "etc/f", .Mode = 0640, .UID = 5}));
    const std::string image = "s/overlay/a/plyfs-data/plyfs.blob";
    const Fd sealed = Must(Open(disk.Path(image), O_RDONLY));
    // The file's measured digest is that of its bytes under this kernel, so the image was sealed
    // in its final state. Enabling it again is no error.
    EXPECT_EQ(Must(fsverity::MeasureVerity("image", sealed.Get())),
              digest::FromBytes(disk.Read(image)).Encoded());
    EXPECT_OK(fsverity::EnableVerity("image", sealed.Get()));
    for (const auto& [flags, data] : {std::pair("2", "ro,noacl"), {"1", "ro"}}) {
      // Overwrites the one byte at offset 8 and keeps the rest. The driver reads it from the image
      // to choose the mount options: with 2 it adds "noacl", with 1 it does not.
      disk.Run(fmt::format("printf '\\{}' | dd of={} bs=1 seek=8 conv=notrunc", flags, image));
      EXPECT_OK(Must(dynamic_cast<DiffGetterDriver&>(*driver).DiffGetter("a"))->Get("etc/f"));
      EXPECT_EQ(kernel.mounts.back().data, data);
    }
  }
  // An image has no upper directory that could take writes, so it has to be asked for with "ro".
  EXPECT_EQ(MessageOf(driver->Get("a", {})), "cannot mount a plyfs layer as writeable");
  EXPECT_EQ(disk.In(*driver, "a", "stat -c '%u %a' etc/f; cat etc/f", {.Options = {"ro"}}), "5 640\na");

  // So many that the lower directories are named by descriptors.
  std::string top = "a";
  for (int i = 0; i < 100; ++i) {
    const std::string id = fmt::format("l{}", i);
    // exchange hands over the former top as the parent and makes the new layer the top, which ends
    // as "l99" above "l98".
    ASSERT_OK(driver->Create(id, std::exchange(top, id), {}));
  }
  ASSERT_OK(commit(top, "l98", {.Type = "reg", .Name = "g", .Mode = 0644}));
  ASSERT_OK(driver->CreateReadWrite("c", top, {}));
  // Appending copies "g" up into "c": it held "l99" and now ends in "+". User 5 is shifted to
  // 100005 through the image.
  EXPECT_EQ(disk.In(*driver, "c", "stat -c %u etc/f; echo + >> g; cat etc/f g",
                    {.UidMaps = kShifted, .GidMaps = kShifted}),
            "100005\nal99+\n");

  // Images are compared and packed through mounts, which must not ask to write.
  EXPECT_EQ(Must(driver->Changes({.ID = top, .Parent = "l98"})).at(0).String(), "A /g");
  // Without a parent the size covers the whole stack: 1 byte of "a" and 3 bytes of "l99".
  EXPECT_EQ(Must(driver->DiffSize({.ID = top})), 4);
  EXPECT_EQ(disk.Run("tar -xO", textOf(driver->Diff({.ID = top}))), "al99");
  // Also once the option is gone: their "diff" is no tree, and a layer above them may lack contents.
  const auto plain = disk.Open("s");
  // A changed mode may copy up attributes alone, so the diff of "c" must fetch the content from
  // the image below.
  disk.In(*plain, "c", "chmod 600 etc/f");
  EXPECT_EQ(disk.Run("tar -xO etc/f", textOf(plain->Diff({.ID = "a"}))), "a");
  EXPECT_EQ(disk.Run("tar -xO etc/f", textOf(plain->Diff({.ID = "c", .Parent = top}))), "a");

  const system::StandInKernel kernel;
  // Images are mounted when a file is first looked for in them, from the top down. "g" is found in
  // the topmost one.
  auto getter = dynamic_cast<DiffGetterDriver&>(*driver).DiffGetter(top).Take();
  EXPECT_EQ(textOf(getter->Get("./g")), top);
  EXPECT_EQ(kernel.mounts.size(), 1u);  // the image below is not needed
  // This file does lie in the layer's "diff", but under its storage name. Names are looked up in
  // the image, where it does not exist.
  EXPECT_EQ(textOf(getter->Get("ab/l99cdef")), "error: getxattr ab/l99cdef: no such file or directory");
  EXPECT_EQ(textOf(Must(dynamic_cast<DiffGetterDriver&>(*driver).DiffGetter("l0"))->Get("etc/f")), "a");
  // Removes the stored content but leaves the image that names it. The diff must end in an error
  // and not contain an empty file.
  disk.Run("rm s/overlay/a/diff/ab/*");
  EXPECT_THAT(textOf(driver->Diff({.ID = "a"})), testing::EndsWith("/etc/f is missing"));
  const std::string attached = "[[ $(losetup -l) == *$PWD/* ]]";
  // Shows that a loop device is in use while the getter lives, without which the check after its
  // release would prove nothing.
  disk.Run(attached);
  getter.reset();
  EXPECT_THAT(disk.Run("ls s-run/overlay"), Not(HasSubstr("plyfs-mnt")));
  // The kernel frees loop devices in the background.
  disk.Run("for i in $(seq 600); do " + attached + " || exit 0; sleep 0.1; done; exit 1");
}

// ---- Additional layer stores ----

TEST(Overlay, ALayerThatAnotherProgramServes) {
  ISOLATE(Isolation::kRoot);
  const Disk disk;
  const digest::Digest toc = digest::FromBytes("toc");
  const std::string served = "full/cg==/" + toc.String();
  // The first store has a "diff" but neither "info" nor "blob", so the search has to go on to the
  // second one. There the directory above the digest stands for the reference "r".
  disk.Run("mkdir -p incomplete/" + toc.String() + "/diff " + served + "/diff; cd " + served +
           "; printf I > info; printf B > blob; printf F > diff/f");
  const auto driver =
      disk.Open("s", {"additionallayerstore=" + disk.Path("incomplete,") + disk.Path("full") + ":ref"});
  auto& stores = dynamic_cast<AdditionalLayerStoreDriver&>(*driver);
  EXPECT_TRUE(stores.LookupAdditionalLayer(toc, "other").error().Is(ErrUnknownLayer));
  // A digest is used as part of a path, so one that climbs out of the store with ".." is treated
  // as unknown although the directory exists.
  EXPECT_TRUE(
      stores.LookupAdditionalLayer(digest::Digest("../" + served), "other").error().Is(ErrUnknownLayer));

  std::string log;
  logging::Capture(&log);
  const auto layer = stores.LookupAdditionalLayer(toc, "r").Take();
  EXPECT_EQ(textOf(layer->Info()), "I");
  EXPECT_OK(layer->CreateAs("a", ""));
  EXPECT_OK(layer->CreateAs("b", ""));
  layer->Release();
  // Releasing twice must count as one, which the log confirms at the end.
  layer->Release();
  EXPECT_EQ(textOf((*stores.LookupAdditionalLayerByID("a"))->Blob()), "B");
  EXPECT_OK(driver->CreateReadWrite("c", "a", {}));
  // "c" is an ordinary layer above a served one and must not be mistaken for it, though its files
  // can be read through it.
  EXPECT_TRUE(stores.LookupAdditionalLayerByID("c").error().Is(ErrUnknownLayer));
  EXPECT_EQ(disk.In(*driver, "c", "cat f"), "F");
  EXPECT_EQ(textOf((*dynamic_cast<DiffGetterDriver&>(*driver).DiffGetter("c"))->Get("f")), "F");

  // Neither of these reaches through the link.
  EXPECT_OK(driver->Remove("a"));
  // The staged tree takes the place of the link in "b" and is not written through it.
  EXPECT_OK(dynamic_cast<DriverWithDiffer&>(*driver).ApplyDiffFromStagingDirectory(
      "b", "", *stage(*driver, disk, "touch g"), {}));
  EXPECT_EQ(disk.In(*driver, "b", "ls"), "g\n");
  EXPECT_OK(driver->Remove("b"));
  logging::Capture(nullptr);
  // The served directory is as it was, after one layer was removed and the other was overwritten.
  EXPECT_EQ(disk.Run("cd " + served + "; ls . diff"), ".:\nblob\ndiff\ninfo\n\ndiff:\nf\n");
  // uniq -c counts neighbouring lines, so this checks the order of uses and releases as well as
  // their number.
  EXPECT_EQ(disk.Run("grep -o 'during [a-z]*' | uniq -c | xargs", log),
            "3 during use 1 during release 1 during use 2 during release\n");
}

}  // namespace
}  // namespace storage::drivers::overlay
