/*
 * Runs the store through its public calls on real directories with the vfs driver, and compares
 * records, exported streams and files on disk with what is expected. Tests fill scratch stores
 * with small tar archives made in memory, and some then edit the JSON record files underneath the
 * store. GetStore hands out one object for the same roots, so a test that needs the records read
 * afresh calls Free and opens the roots again, or calls Shutdown and goes on with the same object.
 * The closing test runs one create, export and delete loop in several threads of two processes;
 * the second process enters through a function registered under a name at start-up.
 */
#include "tests/support/store.h"

#include <gmock/gmock.h>

#include <thread>

#include "base/text.h"
#include "storage/drivers/driver_testing.h"
#include "storage/isolation_testing.h"
#include "storage/lockfile/lockfile.h"
#include "storage/reexec_testing.h"
#include "tests/support/message.h"

namespace storage {
namespace {

using archive::Archive;
using drivers::Must;
using testing::HasSubstr;
using Names = Store::NameList;

// A success gives false, and so does a failure of another kind, so EXPECT_TRUE around it catches
// both an unexpected success and the wrong error.
template <class T>
bool failsWith(const Result<T>& result, const Sentinel& sentinel) {
  return !result && result.error().Is(sentinel);
}

// Keeps the order in which the store lists its records, so a comparison checks that order as well.
// An empty list gives an empty string, which lets a test join several lists and compare the sum
// with "".
template <class Record>
std::string idsOf(const Result<std::vector<Record>>& records) {
  Names ids;
  for (const Record& record : records.value()) ids.push_back(record.ID);
  return Join(ids, " ");
}

// Puts text into a record file, as another program or a crash might.
void editRecords(const Scratch& scratch, const std::string& file, std::string_view from,
                 std::string_view to) {
  const std::string text = scratch.Read(file);
  // Without this check a changed record format would turn the edit into a no-op, and the test
  // would go on with sound records. A failed ASSERT leaves only this helper; the calling test
  // continues, but is marked as failed.
  ASSERT_THAT(text, HasSubstr(from));
  scratch.Write(file, ReplaceAll(text, from, to));
}

// A skip in SetUp keeps the test body from running, so the tests below may rely on being root.
class StoreOnVfs : public testing::Test {
  void SetUp() override {
    if (geteuid() != 0) GTEST_SKIP() << "needs root: a layer's files belong to it";
  }
};

// ---- Opening ----

TEST_F(StoreOnVfs, IsOpenedOnceForItsRoots) {
  const ScratchStore store;
  const std::string graph = store->GraphRoot(), run = store->RunRoot();
  // Both roots are spelled in another way but lead to the same directories. The same object must
  // come back, since two objects for one pair of roots would each have their own state.
  EXPECT_EQ(Must(GetStore({.RunRoot = run + "/.", .GraphRoot = graph + "/vfs/.."})), store.Shared());
  EXPECT_TRUE(failsWith(GetStore({.GraphDriverName = "vfs"}), ErrMissingStoreOptions));
  EXPECT_TRUE(failsWith(store->Image("none"), ErrImageNotKnown));
  EXPECT_FALSE(Exists(graph + "/vfs-layers")) << "a question about images has opened the layers";

  // A shutdown through one object makes the other begin again with a new driver.
  store.Put("base", "", Archive({{"a"}}));
  // Holding this pointer matters for the comparison at the end: while the old driver is alive, a
  // new one cannot be placed at its address and pass for it.
  const auto driver = Must(store->GraphDriver());
  store->Free();
  const ScratchStore second({.RunRoot = run, .GraphRoot = graph, .GraphDriverName = "vfs"});
  EXPECT_NE(second.Shared(), store.Shared());
  // Opening a second object does not disturb the first, which keeps its driver until the shutdown.
  EXPECT_EQ(Must(store->GraphDriver()), driver);
  EXPECT_EQ(Must(second->Shutdown(false)), Names());
  // The first object was not told of the shutdown; it has to notice by itself, replace its driver
  // and still find the layer on disk.
  EXPECT_NE(Must(store->GraphDriver()), driver);
  EXPECT_EQ(idsOf(store->Layers()), "base");
}

TEST_F(StoreOnVfs, IsNotBarredByADriverThatRefused) {
  const ScratchStore store;
  const std::string graph = store->GraphRoot();
  const StoreOptions refused{.RunRoot = store->RunRoot(),
                             .GraphRoot = graph,
                             .GraphDriverName = "overlay",
                             .GraphDriverOptions = {"overlay.none=1"}};
  EXPECT_THAT(MessageOf(GetStore(refused)), HasSubstr("Unknown option"));
  // A refused opening has to take back the driver directory it made. The second attempt below
  // fails in the same way, but finds the directory there beforehand and so must leave it.
  EXPECT_FALSE(Exists(graph + "/overlay")) << "the next opening would find two drivers";
  ASSERT_TRUE(MkdirAll(graph + "/overlay", 0700));
  EXPECT_FALSE(GetStore(refused));
  EXPECT_TRUE(Exists(graph + "/overlay")) << "somebody else has made it";
}

TEST_F(StoreOnVfs, OpensNoDirectoryTwice) {
  const Scratch scratch;
  scratch.Run("mkdir graph other; ln -s graph link");
  // Four spellings for two directories: the graph root itself, a symbolic link to it, another
  // directory, and that one again with "/." at its end. Comparing the plain strings would miss
  // three of the repetitions, counting the graph root that is open already.
  const std::string listed =
      fmt::format("vfs.imagestore={0}graph,{0}link,{0}other,{0}other/.", scratch.Path());
  const ScratchStore store(
      {.GraphRoot = scratch.Path("graph"), .GraphDriverName = "vfs", .GraphDriverOptions = {listed}});
  store.Put("base", "", Archive({{"a"}}));
  Must(store->CreateImage("image", {}, "base", ""));
  EXPECT_EQ(idsOf(store->Layers()) + " " + idsOf(store->Images()), "base image");
  EXPECT_EQ(Must(store->DeleteImage("image", true)), Names{"base"});
}

TEST_F(StoreOnVfs, DamagedRecordsAreAnError) {
  const ScratchStore store;
  store.Put("base", "", Archive({{"a"}}));
  // The list of records becomes a list within a list, which cannot be loaded as layers.
  editRecords(store.scratch, "graph/vfs-layers/layers.json", "[{", "[[{");
  store->Free();
  const ScratchStore again({store->RunRoot(), store->GraphRoot(), "", "", "vfs"});
  EXPECT_THAT(MessageOf(again->Layer("base")), HasSubstr("loading primary layer store data: loading \""));
  // Exists has no way to return an error, so records that cannot be loaded look like a missing
  // layer here. Only the call before it shows the reason.
  EXPECT_FALSE(again->Exists("base"));
}

// As a store may have it from before such IDs were refused.
TEST_F(StoreOnVfs, AContainerWithTheIDOfARecordFileTakesNoneAlong) {
  const ScratchStore store;
  for (const char* id : {"box", "old"}) Must(store->CreateContainer(id, {}, "", "", ""));
  // From here on the container's ID is also the name of the lock file beside the records. Deleting
  // a container removes what is stored under its ID, and that must not reach this file, nor the
  // records of "box".
  editRecords(store.scratch, "graph/vfs-containers/containers.json", R"("id":"old")",
              R"("id":"containers.lock")");
  store->Free();
  const ScratchStore again({store->RunRoot(), store->GraphRoot(), "", "", "vfs"});
  Must(again->DeleteContainer("containers.lock"));
  EXPECT_TRUE(Exists(store->GraphRoot() + "/vfs-containers/containers.lock"));
  EXPECT_EQ(idsOf(again->Containers()), "box");
}

// ---- Records ----

TEST_F(StoreOnVfs, LayersImagesAndContainers) {
  const ScratchStore store;
  const std::string tar = Archive({{"d/"}, {"d/f", "content"}});
  store.Put("base1", "", tar);
  // The parent is given as the prefix "bas", and the record must hold the full ID. The entry
  // ".wh.f" is a whiteout: it hides the file "f" of the layer below.
  EXPECT_EQ(store.Put("top1", "bas", Archive({{"d/.wh.f"}})).Parent, "base1");
  EXPECT_EQ(store.Export("base1"), tar);
  EXPECT_EQ(idsOf(store->LayersByUncompressedDigest(digest::FromBytes(tar))), "base1");
  EXPECT_TRUE(failsWith(store->LayersByCompressedDigest(digest::FromBytes("")), ErrLayerNotKnown));
  EXPECT_THAT(MessageOf(store->LayersByTOCDigest(digest::Digest("x"))),
              HasSubstr("looking for TOC matching digest \"x\""));
  EXPECT_TRUE(failsWith(store->CreateLayer("", "none", {}, "", false), ErrLayerNotKnown));
  EXPECT_TRUE(failsWith(store->Diff("", "none"), ErrLayerNotKnown));
  // The call asks for no parent, but the layer that comes with the error has "base1". That shows
  // it is the existing record and not an echo of the arguments.
  const auto again = store->CreateLayer("top1", "", {}, "", false);
  ASSERT_TRUE(failsWith(again, ErrIDInUse));
  EXPECT_EQ(ValueOf<Layer>(again.error())->Parent, "base1");

  // Metadata is given twice, as an argument and in the options, and the argument wins. "top" is
  // again a prefix, here of "top1".
  const Image image =
      Must(store->CreateImage("", {"both"}, "top", "wins", {.Metadata = "loses", .BigData = {{"k", "123"}}}));
  EXPECT_FALSE(image.Created.IsZero());
  EXPECT_EQ(Must(store->Metadata("both")), "wins");
  EXPECT_EQ(idsOf(store->ImagesByTopLayer("top")), image.ID);
  // The sum runs over the whole chain and the big data: the recorded size of "top1", the length of
  // the tar that "base1" was made of, and 3 bytes for the item "123".
  EXPECT_EQ(Must(store->ImageSize("both")), Must(store->LayerSize("top1")) + std::ssize(tar) + 3);
  EXPECT_TRUE(IsNotExist(store->ImageBigData("both", "other").error()));
  EXPECT_TRUE(failsWith(store->ImageBigData("none", "k"), ErrImageNotKnown));
  EXPECT_TRUE(IsNotExist(store->LayerBigData("top1", "other").error()));

  const Container container = Must(store->CreateContainer("", {"box"}, "both", "", ""));
  EXPECT_EQ(Must(store->ContainerByLayer(container.LayerID)).ID, container.ID);
  EXPECT_TRUE(failsWith(store->CreateLayer("", container.LayerID, {}, "", false), ErrParentLayerIsContainer));
  EXPECT_TRUE(failsWith(store->CreateContainer("", {"box"}, "both", "", ""), ErrNameInUse));
  EXPECT_THAT(MessageOf(store->CreateContainer("", {}, "", "", "", {.Flags = {{"MountLabel", "x"}}})),
              HasSubstr("both specified"));
  // The container refused for its taken name must not leave behind a layer made for it. Only the
  // layer of the first container stands beside the two older ones.
  EXPECT_EQ(idsOf(store->Layers()), "base1 top1 " + container.LayerID) << "a failure has left its layer";
  const int64_t empty = Must(store->ContainerSize("box"));
  Must(store->SetContainerBigData("box", "k", "12"));
  EXPECT_EQ(Must(store->ContainerBigData("box", "k")), "12");
  Must(store->SetContainerRunDirectoryFile("box", "sub/file", "123"));
  EXPECT_EQ(Must(store->FromContainerRunDirectory("box", "sub/file")), "123");
  // The size counts big data and the files in the run directory: 2 bytes for "12" and 3 for "123".
  EXPECT_EQ(Must(store->ContainerSize("box")), empty + 5);

  // A layer comes before an image of the same name.
  Must(store->AddNames("top1", {"both", "x", "both"}));
  EXPECT_EQ(Must(store->Lookup("both")), "top1");
  // The list passed in names "both" twice, and the record keeps it once, at its first place.
  EXPECT_EQ(Must(store->Names("both")), (Names{"both", "x"}));
  // The record is found by the very name that is being taken away, so the identifier has to be
  // resolved before the names change. A name it does not have is no error.
  Must(store->RemoveNames("x", {"x", "none"}));
  EXPECT_EQ(Must(store->Names("both")), Names{"both"});
  Must(store->SetMetadata("box", "mine"));
  EXPECT_EQ(Must(store->Container("box")).Metadata, "mine");

  EXPECT_TRUE(failsWith(store->DeleteLayer("base1"), ErrLayerHasChildLayers));
  EXPECT_TRUE(failsWith(store->DeleteLayer(container.LayerID), ErrLayerInUseByContainer));
  EXPECT_TRUE(failsWith(store->DeleteImage("both", true), ErrImageInUseByContainer));
  // The ID of its layer serves to identify a container, too. The search that follows finds nothing
  // named after the container in the graph root or elsewhere in the scratch directory.
  Must(store->DeleteContainer(container.LayerID));
  EXPECT_EQ(store.scratch.Run("find . -name " + container.ID), "");
  // Lookup answers "both" with the layer, but Delete asks the images before the layers, so the
  // same name means the image here.
  Must(store->Delete("both"));  // the image's record, and nothing else
  EXPECT_EQ(idsOf(store->Layers()) + idsOf(store->Images()) + idsOf(store->Containers()), "base1 top1");

  // One directory without a layer in the driver's tree, and one without an image beside the image
  // records. The collection removes both and keeps the two layers that have records.
  store.scratch.Run("mkdir graph/vfs/dir/stray graph/vfs-images/" + image.ID);
  Must(store->GarbageCollect());
  EXPECT_EQ(store.scratch.Run("ls graph/vfs/dir; find . -name " + image.ID), "base1\ntop1\n");
}

TEST_F(StoreOnVfs, ArgumentsStayInTheirDirectories) {
  const ScratchStore store;
  Must(store->CreateContainer("box", {}, "", "", ""));
  // No image "any" exists: the directory is made for an ID without asking for a record. The ID
  // therefore has to be checked as a path, as the loop below does.
  EXPECT_EQ(Must(store->ImageDirectory("any")), store->GraphRoot() + "/vfs-images/any/userdata");
  EXPECT_TRUE(store->GetDigestLock(digest::FromBytes("")));
  for (const char* name : {"../escaped", "a/../../escaped", "..", ""}) {
    EXPECT_FALSE(store->ImageDirectory(name)) << name;
    EXPECT_FALSE(store->ImageRunDirectory(name)) << name;
    EXPECT_FALSE(store->SetContainerDirectoryFile("box", name, "x")) << name;
    EXPECT_FALSE(store->GetDigestLock(digest::Digest(name))) << name;
  }
  EXPECT_FALSE(store->FromContainerDirectory("box", "../../containers.json"));
  EXPECT_EQ(store.scratch.Run("find . -name escaped"), "");
}

TEST_F(StoreOnVfs, AnAdditionalStoreIsOnlyRead) {
  const Scratch shared, nearer;
  const std::string tar = Archive({{"a"}}), half = Archive({{"b"}});
  {
    const ScratchStore source;
    source.Put("base", "", tar);
    source.Put("half", "", half);
    Must(source->CreateImage("image", {"old", "moved", "new"}, "base", "meta", {.BigData = {{"k", "data"}}}));
    Must(source->CreateImage("second", {"theirs", "taken", "hidden"}, "base", "",
                             {.BigData = {{"k", "more"}}}));
    shared.Run("cp -a " + source->GraphRoot() + "/. .");
    const ScratchStore other;
    Must(other->CreateImage("between", {"hidden"}, "", ""));
    Must(other->CreateImage("second", {"nearer"}, "", "", {.BigData = {{"k", "more"}}}));
    nearer.Run("cp -a " + other->GraphRoot() + "/. .");
  }
  editRecords(shared, "vfs-layers/layers.json", R"("id":"half")",
              R"("id":"half","flags":{"incomplete":true})");
  // The order of the list counts: "nearer" is asked before "shared", and the primary store before
  // both. The expectations on names below depend on it.
  const ScratchStore store({.GraphDriverName = "vfs",
                            .GraphDriverOptions = {"vfs.imagestore=" + nearer.Path() + "," + shared.Path()}});
  // Takes two names in the primary store that images of "shared" have, so by now they mean this
  // image.
  Must(store->CreateImage("newer", {"moved", "taken"}, "", ""));

  EXPECT_EQ(idsOf(store->Layers()), "base half");
  EXPECT_TRUE(failsWith(store->Layer("half"), ErrLayerNotKnown));
  EXPECT_TRUE(failsWith(store->LayersByUncompressedDigest(digest::FromBytes(half)), ErrLayerNotKnown));
  EXPECT_TRUE(failsWith(store->CreateImage("", {}, "half", ""), ErrLayerNotKnown));
  EXPECT_EQ(store.Export("base"), tar);
  EXPECT_TRUE(failsWith(store->Mount("base", ""), ErrReadOnlyStore));
  EXPECT_TRUE(failsWith(store->SetMetadata("base", ""), ErrIDNotARecord));
  EXPECT_TRUE(failsWith(store->DeleteImage("image", true), ErrIDNotAnImage));

  // An image is copied when it is changed, and its old names no longer count. So those of all stores are
  // taken along, but for the ones that mean another image by now.
  Must(store->AddNames("old", {"first"}));
  // "moved" is left out, because "newer" has it in the primary store.
  EXPECT_EQ(Must(store->Names("image")), (Names{"first", "old", "new"}));
  Must(store->SetNames("old", {"new"}));
  // The record in "shared" still lists "old", but the primary store now has its own copy of the
  // image, and the names of that copy are the ones that count.
  EXPECT_TRUE(failsWith(store->Image("old"), ErrImageNotKnown));
  EXPECT_EQ(Must(store->Image("new")).Metadata, "meta");
  // The ID exists in both additional stores, so the new record collects "nearer" from one and
  // "theirs" from the other before its own "mine". "taken" belongs to "newer" by now, and "hidden"
  // to "between", which is asked earlier than "shared".
  EXPECT_EQ(Must(store->CreateImage("second", {"mine"}, "base", "")).Names,
            (Names{"nearer", "theirs", "mine"}));
  EXPECT_EQ(Must(store->Names("newer")), (Names{"moved", "taken"}));
  EXPECT_EQ(Must(store->Image("hidden")).ID, "between");
  EXPECT_EQ(store.scratch.Read("graph/vfs-images/image/k") + store.scratch.Read("graph/vfs-images/second/k"),
            "datamore");

  store.Put("own", "base", half);
  Must(store->CreateImage("upper", {}, "own", ""));
  Must(store->DeleteImage("image", true));
  Must(store->DeleteImage("second", true));
  // "base" is the parent of "own" but lies in a read-only store, so the deletion stops above it.
  EXPECT_EQ(Must(store->DeleteImage("upper", true)), Names{"own"});
}

TEST_F(StoreOnVfs, AReadOnlyFileSystemWithoutLockFilesIsPassedOver) {
  ISOLATE(Isolation::kRoot);
  const ScratchStore source;
  source.Put("base", "", Archive({{"a"}}));
  Must(source->CreateImage("image", {}, "base", ""));
  // Neither store can be written. "empty" also lacks lock files, and none can be made there, so it
  // has to count as a store without records. "full" shows the source's graph root, where the lock
  // files exist already.
  source.scratch.Run("mkdir empty full; mount -t tmpfs -o ro none empty; mount --bind -o ro graph full");
  const ScratchStore store(
      {.GraphDriverName = "vfs",
       .GraphDriverOptions = {fmt::format("vfs.imagestore={0}empty,{0}full", source.scratch.Path())}});
  store.Put("own", "base", Archive({{"b"}}));
  EXPECT_EQ(idsOf(store->Layers()) + " " + idsOf(store->Images()), "own base image");
  source.scratch.Run("umount empty full");
}

TEST_F(StoreOnVfs, ATransientStoreForgetsItsContainersWithItsRunRoot) {
  const ScratchStore before({.GraphDriverName = "vfs", .TransientStore = true});
  before.Put("base", "", Archive({{"a"}}));
  Must(before->CreateImage("image", {}, "base", ""));
  const Container container =
      Must(before->CreateContainer("", {}, "image", "own", "", {.BigData = {{"k", "1"}}}));

  // Shares the graph root but gets a run root of its own. Layers and images are found again, while
  // the container and its layer "own" have no record any more, though their directories are still
  // in the graph root until the collection below.
  const ScratchStore after(
      {.GraphRoot = before->GraphRoot(), .GraphDriverName = "vfs", .TransientStore = true});
  EXPECT_EQ(idsOf(after->Layers()) + " " + idsOf(after->Images()) + idsOf(after->Containers()), "base image");
  Must(after->GarbageCollect());
  EXPECT_EQ(before.scratch.Run("ls graph/vfs/dir; find graph -name " + container.ID), "base\n");
}

// ---- Deletion ----

TEST_F(StoreOnVfs, WhatTheDeletionOfAnImageRemoves) {
  struct Case {
    const char* what;
    const char* layers;   // "id:parent"
    const char* images;   // "id:top layer", with "+mapped copy"; a "!" in front: in the graph root's store
    const char* removed;  // with the image "x"
    const char* container_layer = "";
    const char* circle = "";  // the layer that becomes the parent of the first
  };
  // Layers go from the top down until one is still needed. In "a shared base", "b" goes and "a"
  // stays, since "c" stands on it. With mapped copies, these go first; where one copy has to stay,
  // the top layer "b" stays as well, as the two cases after "mapped copies" show. In "a circle"
  // the walk along the parents must come to an end and remove nothing.
  const Case cases[] = {
      {"all its own", "a: b:a c:b", "x:c", "c b a"},
      {"a shared base", "a: b:a c:a", "x:b y:c", "b"},
      {"another image's top", "a: b:a c:b", "x:c y:b", "c"},
      {"no layers", "a:", "x:", ""},
      {"an image in the second store", "a: b:a", "x:b !y:a", "b"},
      {"an image in both", "a: b:a", "x:b !x:b", "b a"},
      {"mapped copies", "a: b:a m:a n:a", "x:b+m+n", "m n b a"},
      {"a copy with a child", "a: b:a m:a n:a c:m", "x:b+m+n", "n"},
      {"a copy that is another's top", "a: b:a m:a", "x:b+m !y:m", ""},
      {"a container's layer", "", "x:box", "", "box"},
      {"a circle", "a: b:a", "x:b", "", "", "b"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    const Scratch scratch;
    scratch.Run("mkdir -p {graph,images}/vfs-images");
    Names primary, second;
    for (const std::string& image : Split(c.images, " ")) {
      // The flag doubles as the offset that skips the "!": 1 for "!y:a", 0 for "x:b". From
      // "x:b+m+n" the cuts give the ID "x", the top layer "b" and the copies "m" and "n".
      const bool in_second = image.starts_with('!');
      const CutResult id = Cut(std::string_view(image).substr(in_second), ":"), top = Cut(id.after, "+");
      const Image record{.ID = std::string(id.before),
                         .TopLayer = std::string(top.before),
                         .MappedTopLayers = top.found ? Split(top.after, "+") : Names()};
      (in_second ? second : primary).push_back(json::Encode(record));
    }
    // With ImageStore set, that directory holds the primary image records, and the graph root's
    // store becomes a further one. The files are written before the store is opened.
    scratch.Write("images/vfs-images/images.json", "[" + Join(primary, ",") + "]");
    scratch.Write("graph/vfs-images/images.json", "[" + Join(second, ",") + "]");
    const ScratchStore store(
        {.GraphRoot = scratch.Path("graph"), .ImageStore = scratch.Path("images"), .GraphDriverName = "vfs"});
    for (const std::string& layer : *c.layers ? Split(c.layers, " ") : Names()) {
      // Layer IDs in the table are one character long: "b:a" gives the layer "b" on "a", and "a:"
      // a layer without a parent. The table lists parents before their children, as CreateLayer
      // needs them.
      Must(store->CreateLayer(layer.substr(0, 1), layer.substr(2), {}, "", false));
    }
    if (*c.container_layer) Must(store->CreateContainer("", {}, "", c.container_layer, ""));
    if (*c.circle) {
      editRecords(scratch, "graph/vfs-layers/layers.json", R"("id":"a")",
                  fmt::format(R"("id":"a","parent":"{}")", c.circle));
      // Makes the next call load the edited records. The two calls after it also follow parents,
      // and they have to return although "a" and "b" are each other's parent.
      Must(store->Shutdown(false));
      EXPECT_TRUE(store->ImageSize("x"));
      EXPECT_TRUE(store->Check());
    }

    const size_t before = Must(store->Layers()).size();
    // The trial run must name the same layers in the same order as the real deletion after it. The
    // count taken before both shows that exactly the layers named are gone.
    EXPECT_EQ(Join(Must(store->DeleteImage("x", false)), " "), c.removed);
    const Names removed = Must(store->DeleteImage("x", true));
    EXPECT_EQ(Join(removed, " "), c.removed);
    EXPECT_EQ(Must(store->Layers()).size(), before - removed.size());
    EXPECT_FALSE(store->Image("x"));
    if (const auto other = store->Image("y")) {
      EXPECT_TRUE(failsWith(store->DeleteLayer(other->TopLayer), ErrLayerInUseByImage));
    }
    Must(store->Wipe());
    EXPECT_EQ(idsOf(store->Layers()) + idsOf(store->Images()) + idsOf(store->Containers()), "");
  }
}

// ---- ID maps and mounts ----

TEST_F(StoreOnVfs, ContainersShareAMappedCopyOfTheTopLayer) {
  const ScratchStore store;
  store.Put("base", "", Archive({{"a"}}));
  store.Put("top", "base", Archive({{"b", "", 0755, 7}}));
  Must(store->CreateImage("image", {}, "top", ""));
  ContainerOptions options;
  // IDs 0 to 99 in the container are 5000 to 5099 on the host.
  options.UIDMap = options.GIDMap = {{0, 5000, 100}};
  const Container first = Must(store->CreateContainer("first", {}, "image", "", "", options));
  const Container second = Must(store->CreateContainer("second", {}, "image", "", "", options));
  const Container plain = Must(store->CreateContainer("plain", {}, "image", "", ""));
  const Names copies = Must(store->Image("image")).MappedTopLayers;
  // Two containers with equal maps need one copy between them. The container without maps stands
  // on the image's top layer itself.
  ASSERT_EQ(copies.size(), 1u);
  EXPECT_EQ(Must(store->Layer(first.LayerID)).Parent, copies[0]);
  EXPECT_EQ(Must(store->Layer(second.LayerID)).Parent, copies[0]);
  EXPECT_EQ(Must(store->Layer(plain.LayerID)).Parent, "top");
  // A layer created without maps takes over those of its parent.
  EXPECT_EQ(Must(store->CreateLayer("child", copies[0], {}, "", false)).UIDMap, options.UIDMap);

  EXPECT_TRUE(failsWith(store->ContainerParentOwners("first"), ErrLayerIsNotMounted));
  const std::string root = Must(store->Mount("first", ""));
  EXPECT_EQ(store.scratch.Run("cd " + root + "; stat -c %u a b"), "5000\n5007\n");
  // The directories above the mount point belong to the host's root, and 0 lies outside 5000 to
  // 5099.
  EXPECT_THAT(Must(store->ContainerParentOwners("first")).UIDs, testing::Contains(0));
  EXPECT_THAT(Must(store->LayerParentOwners(first.LayerID)).GIDs, testing::Contains(0));
  EXPECT_EQ(MessageOf(store->MountImage("image", {"ro", "rw"}, "")), " \"rw\" option not supported");
  Must(store->Mount("first", ""));
  Must(store->Mount(first.LayerID, ""));
  // Mounts by container and by layer ID share one count. Three mounts less one leave 2, so the
  // answer is true; the forced call drops the rest at once.
  EXPECT_TRUE(Must(store->Unmount("first", false)));
  EXPECT_EQ(Must(store->Mounted("first")), 2);
  EXPECT_FALSE(Must(store->Unmount("first", true)));

  for (const char* id : {"first", "second", "child"}) Must(store->Delete(id));
  // Works only now that the containers' layers and "child" are gone, which stood on the copy. The
  // image must then forget the copy, or its record would name a layer that no longer exists.
  Must(store->DeleteLayer(copies[0]));
  EXPECT_EQ(Must(store->Image("image")).MappedTopLayers, Names());
}

TEST_F(StoreOnVfs, AutomaticUserNamespacesFitTheImage) {
  ISOLATE(Isolation::kRoot);
  const ScratchStore store({.GraphDriverName = "vfs", .RootAutoNsUser = "tester"});
  // Gives the user 200000 IDs from 100000 on, enough for the ranges of all cases together.
  store.scratch.Run(
      "echo tester:100000:200000 > ids; mount --bind ids /etc/subuid; mount --bind ids /etc/subgid");
  struct Case {
    archive::Member member;
    uint32_t asked;
    int64_t size;  // 0: refused
  };
  // A small image gets 1024 IDs, and a file of owner 2000 needs 2001, since IDs start at 0. The
  // user 5000 in the image's passwd file leads to 5000. Owner 70000 would need more than the
  // automatic limit of 65536 and is refused, but the same image passes when 70001 is asked for
  // outright.
  const Case cases[] = {{{"f"}, 0, 1024},
                        {{"f", "", 0644, 2000}, 0, 2001},
                        {{"etc/passwd", "a:x:5000:1"}, 0, 5000},
                        {{"f", "", 0644, 70000}, 0, 0},
                        {{"f", "", 0644, 70000}, 70001, 70001}};
  ContainerOptions options;
  options.AutoUserNs = true;
  int64_t next = 100000;
  for (const Case& c : cases) {
    const Image image = Must(store->CreateImage("", {}, store.Put("", "", Archive({c.member})).ID, ""));
    const size_t layers = Must(store->Layers()).size();
    options.AutoUserNsOpts.Size = c.asked;
    const Result<Container> container = store->CreateContainer("", {}, image.ID, "", "", options);
    if (c.size == 0) {
      EXPECT_THAT(MessageOf(container),
                  HasSubstr("bigger than the maximum value allowed with userns=auto 65536"));
      EXPECT_EQ(Must(store->Layers()).size(), layers);
      continue;
    }
    EXPECT_EQ(Must(container).UIDMap, (idtools::IDMapList{{0, next, c.size}}));
    // The containers stay, so each range begins where the last one ended: 100000, 101024, 103025,
    // 108025.
    next += c.size;
  }

  // One more than the largest owner does not fit into 32 bits.
  Must(store->CreateImage("huge", {}, store.Put("", "", Archive({{"f", "", 0644, 77}})).ID, ""));
  // 4294967295 is the largest 32-bit number. The size must be reported as 4294967296 and not wrap
  // round to 0, which would look like a request for the default.
  editRecords(store.scratch, "graph/vfs-layers/layers.json", R"("uidset":[77])", R"("uidset":[4294967295])");
  Must(store->Shutdown(false));
  options.AutoUserNsOpts.Size = 0;
  EXPECT_THAT(MessageOf(store->CreateContainer("", {}, "huge", "", "", options)),
              HasSubstr("size 4294967296"));
}

// ---- Many at once ----

// Images on one base layer come and go. That layer goes with the last of them, so a worker may lose it
// between two calls; what it never sees is an image without its layers.
Status churn(Store& store, const std::string& worker) {
  const std::string base = Archive({{"base", "shared"}}), own = Archive({{worker, worker}});
  // Counts finished rounds only. A round that loses the base layer starts again with the same ID,
  // and with new streams, as PutLayer may have read the old ones to their end.
  for (int done = 0; done < 6;) {
    const std::string id = fmt::format("{}-{}", worker, done);
    StringReader base_stream(base), own_stream(own);
    const auto shared = store.PutLayer("base", "", {}, "", false, {}, &base_stream);
    // ErrIDInUse is the normal case here: another worker has made the base layer, and it serves
    // for all.
    if (!shared && !shared.error().Is(ErrIDInUse)) return shared.error();
    const auto layer = store.PutLayer(id, "base", {}, "", false, {}, &own_stream);
    // The base layer was deleted after the call above. Once this layer exists, its parent cannot
    // go, so the later steps need no such retry.
    if (failsWith(layer, ErrLayerNotKnown)) continue;
    if (!layer) return layer.error();
    TRY(store.CreateImage(id, {worker}, id, ""));
    TRY(store.CreateContainer(id, {}, worker, "", ""));
    for (const auto& [exported, tar] : {std::pair(id, own), {"base", base}}) {
      std::unique_ptr<Reader> stream = TRY(store.Diff("", exported));
      if (TRY(ReadAtMost(*stream, 1 << 20)) != tar) return Errorf("{} has other content", exported);
      // The stream holds a lock that another thread may release, and this tries it. The join comes
      // before any further call, because this worker must not enter the store while its own stream
      // still holds the lock.
      std::thread([&stream] { stream.reset(); }).join();
    }
    // The report covers the whole store, so a worker also sees faults in the layers and images of
    // the others, even half-way through their work.
    const CheckReport report = TRY(store.Check({.LayerDigests = false}));
    if (!report.Layers.empty()) return report.Layers.begin()->second.front();
    if (!report.Images.empty()) return report.Images.begin()->second.front();
    // The container goes first, as an image in use by one cannot be deleted.
    TRY(store.DeleteContainer(id));
    TRY(store.DeleteImage(worker, true));
    // Half-way through, the driver is released while the other workers go on. Nothing is mounted
    // in this test, so the shutdown has no reason to refuse.
    if (++done == 3) TRY(store.Shutdown(false));
  }
  return {};
}

Status churnInThreads(Store& store, const std::string& name) {
  // Each worker needs a name of its own, as its IDs are formed from it: "child1" to "child3" in
  // one process, "parent1" to "parent3" in the other. The third runs in the calling thread.
  Task first([&] { return churn(store, name + "1"); }), second([&] { return churn(store, name + "2"); });
  TRY(churn(store, name + "3"));
  TRY(first.Join());
  return second.Join();
}

// The initialiser runs before main, so the entry is known by the time the child process looks for
// it. Its two arguments are the run root and the graph root, in the order in which the test below
// passes them.
const bool registered = AddTestEntry("test-store-churn", [](int, char** argv) {
  const auto store = Must(GetStore({.RunRoot = argv[1], .GraphRoot = argv[2], .GraphDriverName = "vfs"}));
  Must(churnInThreads(*store, "child"));
});

TEST_F(StoreOnVfs, ThreadsAndProcessesCreateExportAndDelete) {
  const ScratchStore store;
  ProcessCommand command = reexec::Command({"test-store-churn", store->RunRoot(), store->GraphRoot()});
  command.err = 2;
  Process child = Must(Process::Start(command));
  EXPECT_EQ(MessageOf(churnInThreads(*store, "parent")), "");
  EXPECT_EQ(MessageOf(child.Wait()), "");
  // Checked only after both processes have ended. The last image to go takes the base layer along,
  // so neither a record nor a layer directory may remain.
  EXPECT_EQ(idsOf(store->Layers()) + idsOf(store->Images()) + store.scratch.Run("ls graph/vfs/dir"), "");
}

}  // namespace
}  // namespace storage
