// One life of a few layers, on every driver.
#include <gmock/gmock.h>
#include <sys/stat.h>

#include "storage/drivers/driver_testing.h"
#include "storage/drivers/hosts_testing.h"
#include "storage/drivers/naive.h"
#include "storage/isolation_testing.h"
#include "storage/mount/mount.h"
#include "tests/support/message.h"
#include "tests/support/scratch.h"

namespace storage::drivers {
namespace {

using testing::Contains;
using testing::IsEmpty;
using testing::Not;
using testing::UnorderedElementsAre;

// One parameter of the suite. Rows that need nothing from the host leave prepare empty, so it has
// to be tested before it is called.
struct Row {
  const char* name;
  const char* driver;
  Isolation isolation;
  // Sets the host up, may add options, and returns what must live as long as the driver.
  std::function<std::shared_ptr<void>(const Scratch&, Options&)> prepare;
};

// GoogleTest finds this by its argument's type and prints the name in place of the bytes of the
// row.
void PrintTo(const Row& row, std::ostream* out) { *out << row.name; }

// A mount program must give a FUSE mount, and understands the whiteouts of archives. This one copies the
// lower layers, with the kernel's whiteouts, for an overlay of the kernel's, and shows that through bindfs.
constexpr char kMountProgram[] = R"script(#!/bin/bash -e
work=$(mktemp -d -p "${0%/*}") lowers=
for lower in $(grep -oP 'lowerdir=\K[^,]*' <<< "$2" | tr : ' '); do
  copy=$(mktemp -d -p "$work") lowers=$lowers:$copy
  cp -a "$lower/." "$copy"
  for marker in $(find "$copy" -name '.wh.*'); do
    time=$(stat -c %y "${marker%/*}")
    rm "$marker"
    case $marker in
      *.opq) setfattr -n trusted.overlay.opaque -v y "${marker%/*}" ;;
      *) mknod "${marker/.wh./}" c 0 0 ;;
    esac
    touch -d "$time" "${marker%/*}"
  done
done
mount -t overlay -o "lowerdir=${lowers#:}$(grep -oP ',.*' <<< "$2" || true)" overlay "$work"
bindfs -o attr_timeout=0 "$work" "$3"
)script";

// The script makes its work directories beside itself, so the copies of the layers land in the
// tmpfs mounted here. Nothing has to outlive the call, hence the null result.
std::shared_ptr<void> withMountProgram(const Scratch& scratch, Options& options) {
  scratch.Run("mkdir program; mount -t tmpfs program program");
  options.DriverOptions = {"mount_program=" + scratch.Write("program/mount", kMountProgram)};
  scratch.Run("chmod +x program/mount");
  return nullptr;
}

const Row kRows[] = {
    {"Overlay", "overlay", Isolation::kRoot},
    {"OverlayInUserNamespace", "overlay", Isolation::kUserNamespace},
    {"OverlayByMountProgram", "overlay", Isolation::kRoot, withMountProgram},
    {"Vfs", "vfs", Isolation::kRoot},
    {"VfsInUserNamespace", "vfs", Isolation::kUserNamespace},
    {"Zfs", "zfs", Isolation::kRoot,
     [](const Scratch&, Options& options) {
       options.DriverOptions = {"zfs.fsname=tank"};
       return std::make_shared<ZfsHost>();
     }},
    {"Aufs", "aufs", Isolation::kRoot, [](const Scratch&, Options&) { return std::make_shared<AufsHost>(); }},
};

// The steps of one test. They build on each other and must run in the order of the test body:
// buildImage makes base and middle, runContainer puts top over them, compareWithParent and rebuild
// read top, and removeAll expects exactly the six layers that have come together by then.
class EveryDriver : public testing::TestWithParam<Row> {
 protected:
  std::map<std::string, std::string> tree(const std::string& id) {
    const MountedLayer layer = Must(MountedLayer::Get(*driver_, id, {.Options = {"ro"}}));
    auto snapshot = archive::Snapshot(layer.Path());
    snapshot.erase("/");  // no archive holds it
    return snapshot;
  }

  std::vector<std::string> names(const std::string& id) {
    std::vector<std::string> found;
    for (const auto& [name, what] : tree(id)) found.push_back(name);
    return found;
  }

  // The stream is a temporary that lives until the text has been read, so the layer is held for
  // the whole reading and released before the caller goes on.
  std::string diff(const std::string& id, const std::string& parent) {
    return Must(ReadAtMost(*Must(driver_->Diff({.ID = id, .Parent = parent})), 1 << 20));
  }

  // Compares plain prefixes, so callers end the directory with a slash; root/vfs would also match
  // a sibling root/vfs2.
  std::vector<std::string> mountsBelow(const std::string& directory) {
    std::vector<std::string> found;
    for (const mount::Info& mount : Must(mount::GetMounts())) {
      if (mount.mountpoint.starts_with(directory)) found.push_back(mount.mountpoint);
    }
    return found;
  }

  void buildImage() {
    MakeLayer(*driver_, "base", "",
              {{"etc/"},
               {"etc/kept", "kept"},
               {"etc/edited", "old"},
               {"etc/gone", "x"},
               {"etc/doomed", "x"},
               {"etc/link -> kept"},
               {"bin/"},
               {"bin/su", "program", 04755},
               {"bin/alias => bin/su", "", 04755},
               {"cache/"},
               {"cache/stale", "x"},
               {"var/"},
               {"var/old", "x"}});
    // The first marker hides a single file of base, the opaque one all that base has in cache:
    // stale goes, while fresh from the same layer stays.
    MakeLayer(*driver_, "middle", "base",
              {{"etc/"}, {"etc/.wh.gone"}, {"cache/"}, {"cache/.wh..wh..opq"}, {"cache/fresh", "new"}});
    EXPECT_THAT(names("middle"), UnorderedElementsAre("/bin", "/bin/alias", "/bin/su", "/cache",
                                                      "/cache/fresh", "/etc", "/etc/doomed", "/etc/edited",
                                                      "/etc/kept", "/etc/link", "/var", "/var/old"));
    // A whiteout hides the file in the child and must not delete it from the parent.
    EXPECT_THAT(names("base"), Contains("/etc/gone"));
    // 0100000 for a regular file plus 04755. The set-user-ID bit, which a chown can clear, and the
    // bits that the umask of the test would cut must both survive unpacking.
    EXPECT_THAT(tree("middle")["/bin/su"], testing::StartsWith("104755 "));
  }

  void runContainer() {
    Must(driver_->CreateReadWrite("top", "middle", {}));
    const std::string root = Must(driver_->Get("top", {}));
    EXPECT_EQ(Must(driver_->Get("top", {})), root);
    Must(driver_->Put("top"));  // one holder is left
    // No archive held the root, so the driver itself sets its mode. A bare mkdir with 0555 under
    // the umask 077 would leave 500.
    EXPECT_EQ(scratch_.Run("stat -c %a " + root), "555\n");
    // The new var replaces a directory of the parent, so the driver has to record that var/old no
    // longer shows through.
    scratch_.Run("cd " + root + R"(
      echo -n edited > etc/edited; rm etc/doomed
      rm -r var; mkdir var; echo -n new > var/new; ln var/new var/again)");
    // A lower bound, as a driver may count more than the 9 bytes written here.
    EXPECT_GE(Must(driver_->ReadWriteDiskUsage("top")).Size, 9);
    Must(driver_->Put("top"));
  }

  void compareWithParent() {
    std::vector<std::string> changes;
    for (const auto& change : Must(driver_->Changes({.ID = "top", .Parent = "middle"}))) {
      changes.push_back(change.String());
    }
    // Other entries, such as those of changed directories, may come as well, so these three need
    // not be the whole list.
    EXPECT_THAT(changes, testing::IsSupersetOf({"C /etc/edited", "D /etc/doomed", "A /var/new"}));
    EXPECT_THAT(changes, Not(Contains(testing::HasSubstr("kept"))));
    // 6 bytes of "edited" and 3 of "new"; the hard link var/again must not count a second time.
    EXPECT_EQ(Must(driver_->DiffSize({.ID = "top", .Parent = "middle"})), 9);
    if (auto* getter = dynamic_cast<DiffGetterDriver*>(driver_.get())) {
      const auto files = Must(getter->DiffGetter("top"));
      // The leading dots must stop at the root of the layer, as in a chroot, so the name still
      // finds the layer's own file.
      EXPECT_EQ(Must(ReadAtMost(*Must(files->Get("../etc/edited")), 100)), "edited");
    }
  }

  // From the diff against the parent, against nothing, and from the layer as a template.
  void rebuild() {
    for (const auto& [id, parent] : {std::pair("replayed", "middle"), {"flat", ""}}) {
      // The new layer gets the same parent that the diff is taken against, since a diff holds just
      // what differs from that parent.
      Must(driver_->Create(id, parent, {}));
      Must(Apply(*driver_, id, parent, diff("top", parent)));
      EXPECT_EQ(archive::Difference(tree("top"), tree(id)), "") << id;
    }
    Must(driver_->CreateFromTemplate("twin", "top", {}, "middle", {}, {}, true));
    EXPECT_EQ(archive::Difference(tree("top"), tree("twin")), "");
    // The comparison would also pass if top itself still showed var/old, so this looks for the
    // name.
    EXPECT_THAT(names("replayed"), Not(Contains("/var/old")));
  }

  void removeAll() {
    Must(driver_->Diff({.ID = "top", .Parent = "base"}));  // never read: the layer is released all the same
    // Children stand before their parents, which must not go while a layer still builds on them.
    const std::vector<std::string> layers = {"twin", "flat", "replayed", "top", "middle", "base"};
    // A driver that cannot list its layers returns an error here, and the check is skipped.
    if (const auto listed = driver_->ListLayers()) {
      EXPECT_THAT(*listed, testing::UnorderedElementsAreArray(layers));
    }
    // A mount left here would mean a Get without its Put. The closing slash leaves out a mount on
    // the driver's home itself, which may last until Cleanup.
    EXPECT_THAT(mountsBelow(scratch_.Path("root/") + GetParam().driver + "/"), IsEmpty());
    for (const std::string& id : layers) {
      EXPECT_TRUE(driver_->Exists(id)) << id;
      EXPECT_EQ(MessageOf(driver_->Remove(id)), "");
      EXPECT_FALSE(driver_->Exists(id)) << id;
    }
    const Status again = driver_->Remove("top");
    // Removing a layer twice may succeed or report that it does not exist; any other error fails.
    EXPECT_TRUE(again || IsNotExist(again.error())) << MessageOf(again);
    Must(driver_->Cleanup());
    EXPECT_THAT(mountsBelow(scratch_.Path("root/")), IsEmpty());
  }

  // Members are destroyed from the last to the first: the driver goes while its host still runs,
  // and the host before the directories that both use.
  const Scratch scratch_;
  std::shared_ptr<void> host_;
  std::shared_ptr<Driver> driver_;
};

TEST_P(EveryDriver, KeepsLayers) {
  ISOLATE(GetParam().isolation);
  Options options{.Root = scratch_.Path("root"), .RunRoot = scratch_.Path("run")};
  scratch_.Run("mkdir root run");
  // Set after the two directories are made, so they keep their usual modes while the driver works
  // under the strict mask.
  umask(077);  // as on a hardened server
  // Comes before New, which needs the finished options and a host that already offers the file
  // system.
  if (GetParam().prepare) host_ = GetParam().prepare(scratch_, options);
  driver_ = Must(New(GetParam().driver, options));

  buildImage();
  runContainer();
  compareWithParent();
  rebuild();
  removeAll();
}

// The row's name becomes part of the test's name, so it must be unique and consist of letters,
// digits or underscores.
INSTANTIATE_TEST_SUITE_P(Drivers, EveryDriver, testing::ValuesIn(kRows),
                         [](const auto& info) { return info.param.name; });

}  // namespace
}  // namespace storage::drivers
