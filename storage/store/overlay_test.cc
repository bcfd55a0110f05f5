// The store on the kernel's overlay: real mounts, staged layers, and damage that Check must find.
#include <gmock/gmock.h>

#include <thread>

#include "base/text.h"
#include "storage/drivers/driver_testing.h"
#include "storage/isolation_testing.h"
#include "storage/lockfile/lockfile.h"
#include "tests/support/message.h"
#include "tests/support/store.h"

namespace storage {
namespace {

using archive::Archive;
using drivers::Must;
using testing::HasSubstr;

// "layers: a b; images: x", with those kinds that have findings.
std::string summary(const CheckReport& report) {
  std::vector<std::string> parts;
  for (const auto& [kind, findings] : {std::pair("layers:", report.Layers),
                                       {"images:", report.Images},
                                       {"containers:", report.Containers}}) {
    // The heading becomes a part of its own first, so parts.back() exists once there are IDs to
    // append.
    if (!findings.empty()) parts.push_back(kind);
    for (const auto& [id, faults] : findings) parts.back() += " " + id;
  }
  return Join(parts, "; ");
}

// Puts every fault on a line of its own. An empty string therefore means that Check found nothing,
// which is how the tests below ask for a sound store.
std::string messages(const CheckReport& report) {
  std::string text;
  for (const auto* findings : {&report.Layers, &report.Images, &report.Containers}) {
    for (const auto& [id, faults] : *findings) {
      for (const Error& fault : faults) text += fault.Message() + "\n";
    }
  }
  return text;
}

std::string mountsBelow(const Scratch& scratch) {
  // The fifth field of mountinfo is the mount point. grep exits with 1 when nothing matches, and
  // "|| true" keeps an empty answer from looking like a failed command.
  return scratch.Run("cut -d ' ' -f 5 /proc/self/mountinfo | grep -F \"$PWD/\" || true");
}

// The images "one" and "two" on the layer "base", whose streams leave unsaid what they may.
void fill(const ScratchStore& store) {
  // The stream has no entry for the directory "implied", gives "bin/a" and its hard link the owner
  // 7, and holds "etc/gone" and "dir/old" for the next layer to remove.
  store.Put("base", "",
            Archive({{"etc/"},
                     {"etc/gone"},
                     {"/implied/f", "x", 0600},
                     {"link -> etc"},
                     {"dir/"},
                     {"dir/old"},
                     {"bin/"},
                     {"bin/a", "", 0755, 7},
                     {"bin/b => bin/a", "", 0755, 7}}));
  // The first whiteout deletes the base's "etc/gone"; the opaque marker hides whatever the base
  // has in "dir", here "dir/old".
  store.Put(
      "upper", "base",
      Archive({{"etc/.wh.gone"}, {"dir/.wh..wh..opq", "", 0600}, {"file", "content"}, {"hard => file"}}));
  store.Put("other", "base", Archive({{"other"}}));
  StringReader item("item");
  Must(store->SetLayerBigData("upper", "item", item));
  Must(store->CreateImage("one", {}, "upper", "", {.BigData = {{"item", "item"}}}));
  // This image shares only "base" with the other, so damage to "upper" must leave it alone.
  Must(store->CreateImage("two", {}, "other", ""));
}

// Each case gets a new store, damages it by a script and expects certain findings. Repair must
// then remove exactly what was reported, so that a second Check is silent and the image "two"
// still has its layer.
TEST(StoreOnOverlay, CheckFindsDamageAndRepairRemovesIt) {
  ISOLATE(Isolation::kRoot);
  struct Case {
    const char* damage;  // a script in the graph root
    const char* found;
    const char* message;
    const char* option = nullptr;
  };
  // Damage to one layer spreads upwards: the image on "upper" and the container made from that
  // image are reported with it.
  const char* const kUpper = "layers: upper; images: one; containers: box";
  // With a mask no container is made, so the same damage is expected without "box". The 3584 bytes
  // of "upper" are seven blocks of 512: four headers, one block for "content" and the two empty
  // blocks that end an archive.
  const Case cases[] = {
      {"true", "", ""},
      {"true", "", "", "overlay.force_mask=700"},
      {"echo changed > overlay/upper/diff/file", kUpper, "layer upper: "},
      {"echo changed > overlay/upper/diff/file", "layers: upper; images: one",
       "layer upper: ", "overlay.force_mask=700"},
      {"chown 5 overlay/upper/diff/file; touch overlay/upper/diff/file", kUpper, "/file(uid:0￫5,mtime:"},
      {"touch overlay/upper/diff/new", kUpper, "layer upper: +/new, layer content modified"},
      {"sed -i 's/\"diff-size\":3584/\"diff-size\":7/' overlay-layers/layers.json", kUpper,
       "layer upper: read 3584 bytes instead of 7 bytes: layer content incorrect size"},
      {"cp overlay-layers/{other,upper}.tar-split.gz", kUpper, "layer upper: layer content incorrect digest"},
      {"rm overlay-layers/upper/item", kUpper, "layer upper: data item \"item\": layer data item is missing"},
      {"echo > overlay-images/one/item", "images: one; containers: box",
       "image data item has incorrect size"},
      {"rm overlay-containers/box/item", "containers: box", "container data item is missing"},
      {"sed -i 's/\"id\":\"upper\",\"parent\":\"base\"/\"id\":\"upper\",\"parent\":\"lost\"/' "
       "overlay-layers/layers.json",
       kUpper, "image one: layer lost: image layer is missing"},
      {"sed -i 's/\"image\":\"one\"/\"image\":\"lost\"/' overlay-containers/containers.json; echo > "
       "overlay-containers/containers.lock",
       "containers: box", "image lost: image missing"},
      {"mkdir -p overlay/stray/diff", "layers: stray", "layer stray: layer in lower level storage driver"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.damage);
    StoreOptions options{.GraphDriverName = "overlay"};
    if (c.option) options.GraphDriverOptions = {c.option};
    const ScratchStore store(options);
    fill(store);
    // The driver makes no writable layers under a mask.
    if (!c.option) Must(store->CreateContainer("box", {}, "one", "", "", {.BigData = {{"item", "item"}}}));
    store.scratch.Run(std::string("cd graph;") + c.damage);
    Must(store->Shutdown(false));  // so that the layers are read again

    const CheckReport report = Must(store->Check({.LayerContents = true}));
    EXPECT_EQ(summary(report), c.found) << messages(report);
    EXPECT_THAT(messages(report), HasSubstr(c.message));
    for (const Error& failure : store->Repair(report)) ADD_FAILURE() << failure.Message();
    EXPECT_EQ(messages(Must(store->Check({.LayerContents = true}))), "");
    // The undamaged sibling has to come through Repair with its content intact.
    EXPECT_EQ(store.Export(Must(store->Image("two")).TopLayer), Archive({{"other"}}));
  }
}

TEST(StoreOnOverlay, RepairRemovesChildrenFirstAndSparesWhatHasComeIntoUse) {
  ISOLATE(Isolation::kRoot);
  const ScratchStore store({.GraphDriverName = "overlay"});
  store.Put("a", "", Archive({{"a"}}));
  store.Put("b", "a", Archive({{"b"}}));
  store.scratch.Run("mkdir -p graph/overlay/late/diff");
  EXPECT_EQ(summary(Must(store->Check())), "layers: late");
  // With a maximum age of zero a layer that no image or container uses counts at once. That adds
  // "a" and "b", which the Check above passed over.
  const CheckReport report = Must(store->Check({.LayerUnreferencedMaximumAge = std::chrono::seconds(0)}));
  EXPECT_EQ(summary(report), "layers: a b late");

  store.scratch.Run("rm -r graph/overlay/late");
  // The report still calls "late" a stray directory, but by now a proper layer has that ID. Repair
  // must look again before it deletes.
  store.Put("late", "", Archive({{"f", "content"}}));
  // The report names "a" before its child "b". Deleting in that order would fail on "a", so an
  // empty list of failures shows that the child went first.
  EXPECT_TRUE(store->Repair(report).empty());
  EXPECT_EQ(Must(store->Layers()).size(), 1u);
  EXPECT_EQ(store.Export("late"), Archive({{"f", "content"}}));
}

// A layer that was made meanwhile would look like a stray one. The image's item holds Check up.
TEST(StoreOnOverlay, NobodyMakesALayerBetweenThePassesOfCheck) {
  ISOLATE(Isolation::kRoot);
  const ScratchStore store({.GraphDriverName = "overlay"});
  fill(store);
  // Opening a pipe to read waits for a writer, so Check stops at this item until the test opens
  // the other end.
  store.scratch.Run("cd graph/overlay-images/one; rm item; mkfifo item");
  const Task check([&]() -> Status {
    TRY(store->Check());
    return {};
  });
  // This in turn waits for a reader, so once it returns Check is in the middle of its work. The
  // descriptor is declared after the task and closed before it; Check then reads the end of the
  // file and can finish.
  const Fd item = Must(Open(store.scratch.Path("graph/overlay-images/one/item"), O_WRONLY));
  for (const char* name : {"/storage.lock", "/overlay-layers/layers.lock"}) {
    const auto lock = Must(lockfile::GetLockFile(store->GraphRoot() + name));
    // Getting the lock is the failure here, since it means that somebody could make a layer now.
    // It is given back so that Check is not held up by the test.
    if (!lock->TryLock()) continue;
    ADD_FAILURE() << name << " is free";
    lock->Unlock();
  }
}

TEST(StoreOnOverlay, TheLifeOfAContainer) {
  ISOLATE(Isolation::kRoot);
  const ScratchStore store({.GraphDriverName = "overlay"});
  // The bind mounts put one range of 65536 IDs from 100000 in place of the system's own files,
  // which stay unchanged.
  store.scratch.Run(
      "echo vantor:100000:65536 > ids; mount --bind ids /etc/subuid; mount --bind ids /etc/subgid");
  fill(store);
  ContainerOptions options;
  options.AutoUserNs = true;
  const Container container = Must(store->CreateContainer("box", {}, "one", "own", "", options));
  // An entry reads container ID, host ID, length. The automatic choice takes 1024 IDs from the
  // start of the range, so the container's 0 to 1023 are the host's 100000 to 101023.
  EXPECT_EQ(container.UIDMap, (idtools::IDMapList{{0, 100000, 1024}}));

  const std::string root = Must(store->Mount("box", ""));
  EXPECT_THAT(mountsBelow(store.scratch), HasSubstr(root));
  // "file" belongs to 0 in its layer, which the host sees as 100000 through the mount. The new
  // file gets that owner too, so that it belongs to the container's root.
  EXPECT_EQ(
      store.scratch.Run("cd " + root + "; stat -c %u file; echo written > new; chown 100000:100000 new"),
      "100000\n");
  const std::vector<archive::Change> changes = Must(store->Changes("", "own"));
  ASSERT_EQ(changes.size(), 1u);
  EXPECT_EQ(changes[0].Path, "/new");
  // tar -xO prints the content of the members instead of unpacking them, so this shows that "/new"
  // is in the stream with what was written.
  EXPECT_EQ(store.scratch.Run("tar -xO", store.Export("own")), "written\n");
  EXPECT_EQ(messages(Must(store->Check({.LayerContents = true}))), "");

  store.scratch.Run("echo changed > graph/overlay/upper/diff/file");
  const CheckReport report = Must(store->Check({.LayerContents = true}));
  EXPECT_EQ(summary(report), "layers: upper; images: one; containers: box");
  // The container may not be removed, so the image and the layer that it needs cannot go either:
  // three findings, two failures. The next call lifts the restriction and clears all three.
  EXPECT_EQ(store->Repair(report, {.RemoveContainers = false}).size(), 2u);
  EXPECT_TRUE(store->Repair(report).empty());
  EXPECT_FALSE(store->Exists("box") || store->Exists("one") || store->Exists("upper"));

  const std::string other = Must(store->MountImage("two", {}, ""));
  // An image mount refuses writing, hence the "!" before touch. "etc/gone" is there because its
  // whiteout is in "upper", which is not below this image.
  EXPECT_EQ(store.scratch.Run("cd " + other + "; ! touch new; ls etc/gone other"), "etc/gone\nother\n");
  for (const bool force : {false, true}) {
    const auto refused = store->Shutdown(force);
    ASSERT_EQ(MessageOf(refused), "a layer is mounted: layer is in use by a container");
    EXPECT_EQ(*ValueOf<Store::NameList>(refused.error()), Store::NameList{"other"});
  }
  // Both refusals name the mounted layer, but the forced one has unmounted it as well. That is why
  // a plain Shutdown succeeds now and no mount is left.
  Must(store->Shutdown(false));
  EXPECT_EQ(mountsBelow(store.scratch), "");
}

// The driver makes such a copy upon its original, which the copy's record does not name.
TEST(StoreOnOverlay, TheOriginalOfAMappedCopyStaysAsLongAsTheCopy) {
  ISOLATE(Isolation::kRoot);
  const ScratchStore store({.GraphDriverName = "overlay"});
  const std::string top = "0";  // the first in any order by ID
  store.Put("base", "", Archive({{"a"}}));
  store.Put(top, "base", Archive({{"f", "content"}}));
  Must(store->CreateImage("x", {}, top, ""));
  Must(store->CreateImage("y", {}, top, ""));
  ContainerOptions options;
  // Two ranges with a gap between them, as container ID 49 is 5049 but 50 is 6000. The driver
  // answers such a map with a mapped copy of the layer.
  options.UIDMap = options.GIDMap = {{0, 5000, 50}, {50, 6000, 50}};
  Must(store->CreateContainer("box", {}, "x", "", "", options));
  // Stacks a new layer on the mapped copy instead of the original, so the copy stays needed after
  // the container is gone.
  store.Put("committed", Must(store->Image("x")).MappedTopLayers.at(0), Archive({{"g"}}));
  Must(store->CreateImage("z", {}, "committed", ""));
  Must(store->DeleteContainer("box"));

  // The list names the layers deleted along with the image. It is empty both times, although "y"
  // was the last image to name the original: "committed" needs the copy, and the copy needs the
  // original.
  EXPECT_EQ(Must(store->DeleteImage("x", true)), Store::NameList());
  EXPECT_EQ(Must(store->DeleteImage("y", true)), Store::NameList());
  EXPECT_TRUE(store->DeleteLayer(top).error().Is(ErrLayerHasChildLayers));
  CheckOptions check{.LayerUnreferencedMaximumAge = std::chrono::seconds(0), .LayerContents = true};
  EXPECT_EQ(messages(Must(store->Check(check))), "");
  // "f" comes from the original, so reading it through "z" shows that the chain below the copy is
  // whole.
  EXPECT_EQ(store.scratch.Run("cat " + Must(store->MountImage("z", {}, "")) + "/f"), "content");
  EXPECT_FALSE(Must(store->UnmountImage("z", false)));

  Must(store->Delete("z"));  // the record alone
  // Nothing uses the layers any more, and with a maximum age of zero Check reports all of them.
  // Repair has to take them from the top down to end with none.
  for (const Error& failure : store->Repair(Must(store->Check(check)))) ADD_FAILURE() << failure.Message();
  EXPECT_EQ(Must(store->Layers()).size(), 0u);
}

TEST(StoreOnOverlay, ALayerWithoutItsBaseMakesRoomUnlessItIsNeeded) {
  ISOLATE(Isolation::kRoot);
  const ScratchStore source({.GraphDriverName = "overlay"});
  source.Put("base", "", Archive({{"a"}}));
  // What is made anew has other links.
  const char* const kRemake = "cd overlay; mv l/* l/NEW; printf NEW > base/link";
  struct Case {
    const char* what;
    const char* shared;  // scripts in the shared store and in our own
    const char* own;
    const char* top_layer;
    const char* left;
  };
  // The last column lists what is left of our own layers, then the images that DeleteLostLayer
  // says still need the layer. "lost above other image" therefore means that nothing was deleted
  // because of "image".
  const Case cases[] = {
      {"sound, though the links to our own layers are lost", "", "rm graph/overlay/l/*", "",
       "lost above other"},
      {"sound, though those links lead elsewhere", "",
       "for l in graph/overlay/l/*; do ln -sfn /weird $l; done", "", "lost above other"},
      {"lost", kRemake, "", "", "other"},  // which is lost, too, but not in the way
      {"empty after a loss of power", "", ": > graph/overlay/lost/link", "", "other"},
      {"of zeros after a loss of power", "", "cd graph/overlay/lost; truncate -s 0 link; truncate -s 26 link",
       "", "other"},
      {"without the names below", "", "truncate -s 0 graph/overlay/*/lower", "", "other"},
      {"needed by an image", kRemake, "", "above", "lost above other image"},
      {"below one of another image store", kRemake, "rm -r graph/overlay/above", "", "lost above other"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    const Scratch shared;
    shared.Run("cp -a " + source->GraphRoot() + "/. .");
    // The shared store serves as an additional image store, so "base" is found there and only the
    // three layers put below are our own.
    const ScratchStore store(
        {.GraphDriverName = "overlay", .GraphDriverOptions = {"overlay.imagestore=" + shared.Path()}});
    for (const auto& [id, parent] : {std::pair("lost", "base"), {"above", "lost"}, {"other", "base"}}) {
      store.Put(id, parent, Archive({{id}}));
    }
    if (*c.top_layer) Must(store->CreateImage("image", {}, c.top_layer, ""));
    shared.Run(c.shared);
    store.scratch.Run(c.own);

    const std::vector<Image> needed_by = Must(store->DeleteLostLayer("lost"));
    // The call has to succeed whether or not there is anything to remove, as sound and needed
    // layers simply stay.
    Must(store->DeleteLostLayer("above"));
    Store::NameList left;
    for (const Layer& layer : Must(store->Layers())) {
      // Layers of the shared store are read-only here, which keeps "base" out of the list.
      if (!layer.ReadOnly) left.push_back(layer.ID);
    }
    for (const Image& image : needed_by) left.push_back(image.ID);
    EXPECT_EQ(Join(left, " "), c.left);
  }
}

// Through two objects, as two processes do.
TEST(StoreOnOverlay, TwoMeasureTheSameLayersAtOnce) {
  ISOLATE(Isolation::kRoot);
  const ScratchStore first({.GraphDriverName = "overlay"});
  fill(first);
  // The size of this one's copy stands nowhere either.
  Must(first->CreateLayer("unmeasured", "", {}, "", false));
  Must(first->CreateImage("three", {}, "unmeasured", ""));
  ContainerOptions options;
  options.UIDMap = options.GIDMap = {{0, 5000, 50}, {50, 6000, 50}};
  Must(first->CreateContainer("", {}, "three", "", "", options));

  const int64_t size = Must(first->DiffSize("other", "upper"));
  first->Free();
  // Opens the same roots once more after the first object has been freed, so each thread below
  // works with its own object on the same files.
  const ScratchStore second(
      {.RunRoot = first->RunRoot(), .GraphRoot = first->GraphRoot(), .GraphDriverName = "overlay"});
  const auto measure = [size](Store& store) -> Status {
    // Many rounds give the two a chance to meet. A size that differs from the one measured alone
    // would show that one had read what the other had only half written.
    for (int i = 0; i < 50; ++i) {
      const int64_t now = TRY(store.DiffSize("other", "upper"));
      if (now != size) return Errorf("{} instead of {}", now, size);
      TRY(store.ImageSize("three"));
    }
    return {};
  };
  Task other([&] { return measure(*second); });
  EXPECT_EQ(MessageOf(measure(*first)), "");
  // The second thread must be joined before its result can be read.
  EXPECT_EQ(MessageOf(other.Join()), "");
}

TEST(StoreOnOverlay, StreamsHaveTheOwnersThatAContainerSees) {
  ISOLATE(Isolation::kRoot);
  struct Case {
    const char* what;
    StoreOptions store;
    idtools::IDMapList map = {{0, 5000, 100}};
  };
  // With the plain map container ID 5 is host ID 5005. The split map agrees up to 49, so the same
  // expectations fit every case while the way of mapping differs.
  const Case cases[] = {
      {"stored with the maps", {.GraphDriverName = "vfs"}},
      {"on a mapped copy", {.GraphDriverName = "overlay"}, {{0, 5000, 50}, {50, 6000, 50}}},
      {"shifted by the kernel", {.GraphDriverName = "overlay"}},
      {"and compared through mounts",
       {.GraphDriverName = "overlay", .GraphDriverOptions = {"overlay.mountopt=metacopy=on"}}},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    const ScratchStore store(c.store);
    fill(store);
    ContainerOptions options;
    options.UIDMap = options.GIDMap = c.map;
    Must(store->CreateContainer("box", {}, "one", "written", "", options));
    Must(store->CreateContainer("twin", {}, "one", "applied", "", options));
    // Runs a script in the mounted root of a container, but as the host, so the owners it sees and
    // sets are host IDs.
    const auto inside = [&](const char* container, const std::string& script) {
      return store.scratch.Run("cd " + Must(store->Mount(container, "")) + "; " + script);
    };

    inside("box", "echo 123 > new; chown 5005:5006 new; chmod 700 etc");
    EXPECT_EQ(Must(store->Changes("", "written")).size(), 2u);
    // "123" and its newline are four bytes; the changed mode of "etc" adds none.
    EXPECT_EQ(Must(store->ContainerSize("box")), 4);
    Must(store->Unmount("box", true));
    const std::string tar = store.Export("written");
    // The stream must carry container IDs: 5005:5006 on disk becomes 5/6, and 5000, the owner of
    // "etc", becomes 0.
    EXPECT_EQ(store.scratch.Run("tar -tv --numeric-owner | awk '{print $2, $6}'", tar),
              "0/0 etc/\n5/6 new\n");

    StringReader stream(tar);
    Must(store->ApplyDiff("applied", stream));
    // Applying the stream turns the IDs back, so 5/6 is 5005:5006 again on disk. "file" was not in
    // the stream and keeps the owner it had from the image.
    EXPECT_EQ(inside("twin", "stat -c %u:%g etc new file"), "5000:5000\n5005:5006\n5000:5000\n");
    EXPECT_EQ(messages(Must(store->Check({.LayerContents = true}))), "");
  }
}

// Repair would delete them.
TEST(StoreOnOverlay, CheckFindsNothingInOddButSoundLayers) {
  ISOLATE(Isolation::kRoot);
  using Members = std::vector<archive::Member>;
  struct Case {
    const char* what;
    Members lower, upper;
  };
  // The kernel's overlay marks a deleted file by a character device numbered 0/0, so a device of
  // that kind in a stream looks just like a whiteout on disk. Other cases reach files through
  // links, or have whiteouts with nothing to delete.
  const Case cases[] = {
      {"through a link", {{"usr/"}, {"lib -> usr"}, {"lib/f"}}, {{"g"}}},
      {"through a lower layer's link", {{"usr/"}, {"lib -> usr"}}, {{"lib/f"}}},
      {"a hard link to a hard link", {{"z/a", "x"}, {"z/b => z/a"}, {"c => z/b"}}, {{"g"}}},
      {"whiteouts of nothing", {{"d/"}, {"d/.wh.x"}}, {{"e/.wh.none"}}},
      {"a whiteout behind its replacement", {{"d/"}, {"d/f"}}, {{"d/"}, {"d/g"}, {".wh.d"}}},
      {"a hard link with a header of its own", {{"a", "x"}, {"b => a"}, {"c => a", "", 0600, 7}}, {{"g"}}},
      {"a hard link through a link", {{"usr/"}, {"usr/f"}, {"lib -> usr"}, {"h => lib/f"}}, {{"g"}}},
      {"a hard link of aufs", {{".wh..wh.plnk/1.2", "x"}, {"a => .wh..wh.plnk/1.2"}}, {{"g"}}},
      {"a file in place of its own directory", {{"d/e/"}, {"d", "x"}}, {{"g"}}},
      {"a whiteout below a file", {{"f"}}, {{"f/.wh.g"}}},
      {"an opaque marker in the root", {{"f"}}, {{".wh..wh..opq"}, {"g"}}},
      {"a device that looks like a whiteout", {{"f"}}, {{"f", "", 0600, 0, tar::kCharDevice}}},
      {"markers that are hard links",
       {{"d/"}, {"d/f"}, {"g"}},
       {{"d/"}, {"d/h"}, {"d/.wh..wh..opq => d/h"}, {".wh.g => d/h"}}},
  };
  const Scratch old;
  // Times before 1970 are negative, which the octal field of a plain tar header cannot hold; the
  // pax format has a record for them. The -h makes touch change the link itself, not its target.
  const std::string before_1970 =
      old.Run("mkdir d; touch d/f; ln -s f d/l; touch -hd 1960-01-01 d/l d/f d; tar -c --format=pax d");
  for (const char* driver : {"vfs", "overlay"}) {
    const ScratchStore times({.GraphDriverName = driver});
    times.Put("old", "", before_1970);
    EXPECT_EQ(messages(Must(times->Check({.LayerContents = true}))), "") << driver;
    for (const Case& c : cases) {
      const ScratchStore store({.GraphDriverName = driver});
      store.Put("lower", "", Archive(c.lower));
      store.Put("upper", "lower", Archive(c.upper));
      EXPECT_EQ(messages(Must(store->Check({.LayerContents = true}))), "") << driver << ": " << c.what;
    }
  }
}

// Several threads at once copy up files and link them anew, which moves the times of directories.
TEST(StoreOnOverlay, CheckFindsNothingInAMappedCopy) {
  ISOLATE(Isolation::kRoot);
  std::vector<archive::Member> members;
  // Each round adds 32 members: a directory and a file, then ten times a directory, a file in it
  // and another hard link to the first file. That makes 1920 members, and eleven names for each of
  // the 60 linked files.
  for (int i = 0; i < 60; ++i) {
    const std::string directory = fmt::format("{}/", i), file = directory + "f";
    members.insert(members.end(), {{directory}, {file}});
    for (int j = 0; j < 10; ++j) {
      const std::string below = fmt::format("{}{}/", directory, j);
      members.insert(members.end(), {{below}, {below + "f"}, {fmt::format("{}{} => {}", file, j, file)}});
    }
  }
  const ScratchStore store({.GraphDriverName = "overlay"});
  store.Put("base", "", Archive(members));
  Must(store->CreateImage("image", {}, "base", ""));
  ContainerOptions options;
  options.UIDMap = options.GIDMap = {{0, 5000, 50}, {50, 6000, 50}};
  Must(store->CreateContainer("", {}, "image", "", "", options));
  EXPECT_EQ(messages(Must(store->Check({.LayerContents = true}))), "");
}

// A user namespace does not let its root make block devices, so "disk" cannot be on disk and Check
// must not complain of it. The pipe could be made, so its removal has to be the one finding.
TEST(StoreOnOverlay, CheckMissesNoDeviceThatAUserCouldNotMake) {
  ISOLATE(Isolation::kUserNamespace);
  const ScratchStore store({.GraphDriverName = "overlay"});
  store.Put("base", "", Archive({{"disk", "", 0600, 0, tar::kBlockDevice}, {"pipe|"}}));
  store.scratch.Run("rm graph/overlay/base/diff/pipe");
  EXPECT_EQ(messages(Must(store->Check({.LayerContents = true}))),
            "layer base: -/pipe, layer content modified\n");
}

TEST(StoreOnOverlay, KeepsItsHomeUnderEitherName) {
  ISOLATE(Isolation::kRoot);
  const std::string tar = Archive({{"f", "content"}});
  for (const char* first : {"overlay", "overlay2"}) {
    const Scratch scratch;
    // The first round creates the home, and the others open it again under either name or with
    // none given. Only the first puts "base"; the rest must find it.
    for (const char* name : {first, "overlay", "overlay2", ""}) {
      SCOPED_TRACE(fmt::format("{}, then {}", first, name));
      const ScratchStore store({.GraphRoot = scratch.Path(), .GraphDriverName = name});
      if (!store->Exists("base")) store.Put("base", "", tar);
      Must(store->Shutdown(false));
      EXPECT_EQ(store.Export("base"), tar);
      // The pattern fits "overlay" and "overlay2" alone, so a second home beside the first would
      // show as another line.
      EXPECT_EQ(scratch.Run("ls | grep -x 'overlay2\\?'"), std::string(first) + "\n");
    }
  }
}

TEST(StoreOnOverlay, SharesTheHomeThatAnotherProcessIsMaking) {
  ISOLATE(Isolation::kRoot);
  const Scratch scratch;
  // Holding this lock stops the second thread before it settles on a home, which leaves time to
  // make one for it.
  auto held = Must(Must(lockfile::GetLockFile(scratch.Path("storage.lock")))->Hold());
  std::thread second(
      [&] { const ScratchStore store({.GraphRoot = scratch.Path(), .GraphDriverName = "overlay2"}); });
  while (!Exists(scratch.Path("userns.lock"))) std::this_thread::yield();  // next it waits for the other lock
  // Plays the other process, which makes its home under the other name. Once the lock is released
  // the thread must take that one, although it asked for "overlay2".
  scratch.Run("mkdir overlay");
  held = {};
  second.join();
  EXPECT_FALSE(Exists(scratch.Path("overlay2")));
}

// Writes one file, and uses the store meanwhile, as partial retrieval does.
class FileDiffer : public drivers::Differ {
 public:
  FileDiffer(Store& store, std::string content) : store_(store), content_(std::move(content)) {}
  Result<drivers::DriverWithDifferOutput> ApplyDiff(const std::string& destination,
                                                    const archive::TarOptions&,
                                                    const drivers::DifferOptions&) override {
    // Calls back into the store while the store runs this differ. A lock that the store still held
    // for itself could make this wait for ever.
    TRY(store_.DifferTarget("base"));
    TRY(AtomicWriteFile(destination + "/file", content_, 0644));
    // The digest depends on the content, so layers staged from different contents can be told
    // apart by it.
    return drivers::DriverWithDifferOutput{.TOCDigest = digest::FromBytes(content_)};
  }

 private:
  Store& store_;
  const std::string content_;
};

TEST(StoreOnOverlay, StagedLayers) {
  ISOLATE(Isolation::kRoot);
  const ScratchStore store({.GraphDriverName = "overlay"});
  store.Put("base", "", Archive({{"a"}}));
  const auto stage = [&](const char* content) {
    FileDiffer differ(*store, content);
    return Must(store->ApplyDiffWithDiffer("", {}, differ));
  };
  // Asks for the directory anew each time, since replacing the layer may move it.
  const auto content = [&] { return Must(ReadFile(Must(store->DifferTarget("new")) + "/file", 100)); };
  const auto first = stage("first"), second = stage("second"), unused = stage("unused");
  // Staging records nothing: with three layers staged, the store still lists only "base".
  EXPECT_EQ(Must(store->Layers()).size(), 1u);

  ApplyStagedLayerOptions options{
      .ID = "new", .ParentLayer = "base", .DiffOutput = &first, .KeepExisting = true};
  options.DiffOptions.Flags["flag"] = "value";
  EXPECT_EQ(Must(store->ApplyStagedLayer(options)).Flags.at("flag"), json::Value("value"));
  EXPECT_EQ(Must(store->LayersByTOCDigest(first.TOCDigest)).at(0).Parent, "base");
  options.DiffOutput = &second;
  // KeepExisting protects a layer that already has the ID, so the second one is refused and the
  // content stays "first". Without the flag, the same call below replaces it.
  EXPECT_TRUE(store->ApplyStagedLayer(options).error().Is(ErrIDInUse));
  EXPECT_EQ(content(), "first");
  options.KeepExisting = false;
  Must(store->ApplyStagedLayer(options));
  EXPECT_EQ(content(), "second");
  // A staged layer that was not applied keeps its directory until it is cleaned up explicitly.
  Must(store->CleanupStagedLayer(unused));
  EXPECT_FALSE(Exists(unused.Target));
}

TEST(StoreOnOverlay, AdoptsALayerThatAnotherProgramServes) {
  ISOLATE(Isolation::kRoot);
  const Scratch served;
  const digest::Digest toc = digest::FromBytes("toc");
  // Lays out what the driver looks for: a directory named by the digest, with the files in "diff"
  // and, from the next line, the record in "info" that ReadInfo decodes.
  served.Run(fmt::format("mkdir -p {0}/diff; cd {0}; touch blob diff/f", toc));
  served.Write(toc.String() + "/info", json::Encode(Layer{.CompressedSize = 7, .TOCDigest = toc}));
  const ScratchStore store({.GraphDriverName = "overlay",
                            .GraphDriverOptions = {"overlay.additionallayerstore=" + served.Path()}});
  store.Put("base", "", Archive({{"a"}}));

  EXPECT_TRUE(store->LookupAdditionalLayer(digest::FromBytes(""), "").error().Is(ErrLayerNotKnown));
  const auto layer = Must(store->LookupAdditionalLayer(toc, ""));
  EXPECT_EQ(layer->CompressedSize(), 7);
  // A missing parent is refused without using up the handle, so the next call can adopt the layer
  // through the same object.
  EXPECT_TRUE(layer->PutAs("new", "none", {}).error().Is(ErrLayerNotKnown));
  EXPECT_EQ(Must(layer->PutAs("new", "base", {})).TOCDigest, toc);
  Must(store->CreateImage("image", {}, "new", ""));
  // The listing joins "a" from the base with "f" from the served directory, so the adopted layer
  // is really mounted on its new parent.
  EXPECT_EQ(served.Run("ls " + Must(store->MountImage("image", {}, ""))), "a\nf\n");
}

}  // namespace
}  // namespace storage
