// The layer store on a driver that does what the test says. See drivers_test.cc for the real ones.
#include <gmock/gmock.h>

#include <csignal>

#include "base/log.h"
#include "base/path.h"
#include "storage/archive/tree_testing.h"
#include "storage/layers/layers_testing.h"
#include "storage/reexec_testing.h"
#include "storage/tarsplit/tarsplit.h"
#include "tests/support/scratch.h"

namespace storage::layers {
namespace {

using archive::Archive;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// Three members: a directory, a file of 7 bytes owned by 7, and a whiteout owned by 9. The
// whiteout leaves no file, so 9 is absent from the UIDs that a layer made of this records.
const std::string& Tar() {
  static const std::string tar = Archive({{"d/"}, {"d/f", "content", 0644, 7}, {".wh.gone", "", 0644, 9}});
  return tar;
}

// Members are destroyed in reverse order: the guard lets go of the lock before the store goes, and
// the scratch directory outlives both. The capture of the log starts only once the store is open.
// Each test begins as the writer, and must give up `writing` before another store or process can
// start.
class LayerStoreTest : public testing::Test {
 protected:
  LayerStoreTest() { logging::Capture(&log); }
  ~LayerStoreTest() override { logging::Capture(nullptr); }

  // Only the exact text fails, so a clean-up call with another name still works. "Create a" fails
  // before the driver has done anything, and "after Create a" once the directory is there.
  void FailAt(const std::string& failing) {
    driver->script = [failing](const std::string& call) { return call == failing ? Errorf("no") : Status(); };
  }
  // All that belongs to layers, on disk and in the records.
  std::string Left() {
    // The name filter drops the record and lock files, so what remains is each layer's own files
    // and trees, then the recorded ids. The driver may not have made `trees` yet, and grep fails
    // where no id is left, hence the mkdir and the `true`.
    return scratch.Run(
        "mkdir -p trees; find layers trees -mindepth 1 -maxdepth 1 ! -name '*layers.*'; "
        "grep -ho '\"id\":\"[^\"]*\"' layers/*.json || true");
  }
  // The old guard is dropped first, because a direct assignment would ask for the lock while still
  // holding it. The new start is what makes the store look at the disk again and repair it.
  void Restart() {
    writing = {};
    writing = store->startWriting().value();
  }

  std::string log;
  const Scratch scratch;
  const std::string root = path::Clean(scratch.Path());
  const std::shared_ptr<ScriptedDriver> driver = std::make_shared<ScriptedDriver>(root + "/trees");
  const std::shared_ptr<LayerStore> store = OpenLayers(root, driver);
  records::Guard writing = store->startWriting().value();
};

// ---- Content ----

class ByteByByte : public StringReader {
 public:
  using StringReader::StringReader;
  // Hands out one byte at a time, so code that takes a short read for the end, or expects a whole
  // magic number at once, fails.
  Result<size_t> Read(std::span<char> buffer) override { return StringReader::Read(buffer.first(1)); }
};

TEST_F(LayerStoreTest, RecordsWhatTheStreamWas) {
  const std::string gzip = scratch.Run("gzip", Tar());
  ByteByByte slow(gzip);
  const Layer layer = store->create({.Diff = &slow}).value().layer;
  EXPECT_EQ(layer.CompressionType, codec::Format::kGzip);
  EXPECT_EQ(layer.CompressedDigest, digest::FromBytes(gzip));
  EXPECT_EQ(layer.UncompressedDigest, digest::FromBytes(Tar()));
  EXPECT_THAT(layer.UIDs, ElementsAre(0, 7));
  EXPECT_THAT(layer.Flags, IsEmpty());
  EXPECT_EQ(store->Size(layer.ID).value(), std::ssize(Tar()));
  // Without a format in the options the stream comes back in the layer's own compression. It is
  // compared unpacked, as packing anew need not give the same gzip bytes.
  EXPECT_EQ(scratch.Run("gzip -d", DiffOf(*store, layer.ID, {}).value()), Tar());

  // sha256 digests are believed, and the size that comes with one.
  CreateRequest request;
  request.Options.OriginalDigest = digest::FromBytes("a");
  request.Options.OriginalSize = 1;
  request.Options.UncompressedDigest = digest::FromBytes("b");
  const Layer believed = Put(*store, request, gzip).value();
  EXPECT_EQ(believed.CompressedDigest, digest::FromBytes("a"));
  EXPECT_EQ(believed.CompressedSize, 1);
  EXPECT_EQ(store->LayersByUncompressedDigest(digest::FromBytes("b")).size(), 1u);
  // A sha512 digest is not taken over: both digests are computed from the stream, and the size of
  // 1 that is still in the request gives way to the real one.
  request.Options.OriginalDigest = request.Options.UncompressedDigest =
      digest::FromBytes("a", digest::kSha512);
  const Layer computed = Put(*store, request, gzip).value();
  EXPECT_EQ(computed.UncompressedDigest, layer.UncompressedDigest);
  EXPECT_EQ(computed.CompressedSize, std::ssize(gzip));

  // The first layer and `computed` share a compressed digest. New content must take the first out
  // of the index, which leaves one entry, and deleting `computed` leaves none. `layer` is a copy
  // and keeps the old digest for the lookup.
  StringReader nothing("");
  ASSERT_TRUE(store->ApplyDiff(layer.ID, nothing));
  ASSERT_EQ(store->LayersByCompressedDigest(layer.CompressedDigest).size(), 1u);
  ASSERT_TRUE(store->Delete(computed.ID));
  EXPECT_THAT(store->LayersByCompressedDigest(layer.CompressedDigest), IsEmpty());
  EXPECT_EQ(DiffOf(*store, layer.ID).value(), "");
}

TEST_F(LayerStoreTest, ABadStreamLeavesNoLayer) {
  const std::string gzip = scratch.Run("gzip", Tar() + std::string(4 << 20, '\0'));
  std::string bad_checksum = gzip;
  // A gzip ends in four bytes of checksum and four of length, so this flips a bit in the
  // checksum's third byte. The 4 MiB of zeros put it far behind the tar's end marker, where only a
  // reader that goes on to the end of the stream meets it.
  bad_checksum[gzip.size() - 6] ^= 1;
  std::vector<archive::Member> owned;  // by an owner each; such names are not unpacked
  // Ids 0 to 65536 are 65537 owners, one more than the limit.
  for (int id = 0; id <= 65'536; ++id) owned.push_back({fmt::format(".wh..wh.aufs/{}/", id), "", 0755, id});
  // An empty message matches any error. Cutting four bytes loses the gzip's length field, and 1027
  // bytes are two tar headers of 512 and 3 of the 7 content bytes. "a" and "./a" are one path. The
  // second sparse case packs the file that the first one made, which works because braced
  // initializers are evaluated in order.
  const std::pair<std::string, std::string> cases[] = {
      {bad_checksum, ""},  // found only far behind the archive's end
      {gzip.substr(0, gzip.size() - 4), ""},
      {Tar().substr(0, 1027), ""},
      {Archive({{"a", "1"}, {"./a", "2"}}), "duplicates of file paths not supported: \"./a\""},
      {Archive(owned), "more than 65536 users or groups"},
      {scratch.Run("truncate -s 1M holes; tar -cS holes"), "sparse tar members are not supported: \"holes\""},
      {scratch.Run("tar -cS --format=pax holes"), "sparse tar members are not supported: \"holes\""},
  };
  for (const auto& [stream, message] : cases) {
    const auto layer = Put(*store, {}, stream);
    ASSERT_FALSE(layer) << stream.size();
    EXPECT_THAT(layer.error().Message(), HasSubstr(message));
    EXPECT_EQ(Left(), "");
  }
}

TEST_F(LayerStoreTest, OnlyADoubtfulLayerIsReadBack) {
  const Layer base = Put(*store, {}, Archive({{"usr/"}, {"lib -> usr"}})).value();
  // In the last case the parent has `lib` as a link, so the file may end up somewhere other than
  // its name says. The second names directories late or not at all, but meets no link. Reading a
  // layer back needs a mount from this driver, so it shows as a "Get".
  const std::pair<std::string, bool> cases[] = {{Tar(), false},
                                                {Archive({{"usr/new/f", "x"}, {"./"}, {"usr/"}}), false},
                                                {Archive({{"lib/f", "x"}}), true}};
  for (const auto& [tar, doubtful] : cases) {
    const Layer layer = Put(*store, {.Parent = &base}, tar).value();
    EXPECT_EQ(std::ranges::count(driver->calls, "Get " + layer.ID), doubtful ? 1 : 0);
  }
}

TEST_F(LayerStoreTest, DiffChoosesItsSourceAndReleasesIt) {
  const Layer base = store->create({.ID = "base"})->layer;
  ASSERT_TRUE(store->create({.ID = "other"}));
  ASSERT_TRUE(Put(*store, {.ID = "top", .Parent = &base}, scratch.Run("xz", Tar())));
  // "t", "b" and "o" are shortened ids, so both sides of a diff go through the lookup.
  const auto against = [&](const std::string& from) {
    return ReadAtMost(*store->Diff(from, "t", {codec::Format::kNone}).value(), 1 << 20).value();
  };
  // "b" is the parent, so the recorded stream is rebuilt, and an unknown `from` gives the same.
  // Against "other" the driver has to compare, and its answer is the text from
  // ScriptedDriver::Diff. "base" was made without a stream, so it goes to the driver too.
  EXPECT_EQ(against("b"), Tar());
  EXPECT_EQ(against("unknown"), Tar());
  EXPECT_EQ(against("o"), "top against other");
  EXPECT_EQ(DiffOf(*store, "base").value(), "base against ");
  // No format is asked for, so the layer's own applies, and xz can be read but not written.
  EXPECT_EQ(store->Diff("", "top", {}).error().Message(), "unsupported compression format tar.xz");

  // The stream holds a mount from the moment it is made. Destroying it unread must give the mount
  // back, or the count would stay at 1.
  auto unread = store->Diff("", "top", {codec::Format::kZstd}).value();
  EXPECT_EQ(store->Mounted("top").value(), 1);
  unread.reset();
  EXPECT_EQ(store->Mounted("top").value(), 0);

  // "changed" has 7 bytes like "content", so the size agrees and only the checksum can tell.
  scratch.Write("trees/top/d/f", "changed");
  EXPECT_EQ(DiffOf(*store, "top", {codec::Format::kGzip}).error().Message(),
            "file integrity checksum failed for \"d/f\"");
  scratch.Run("truncate -s 40M trees/top/d/f");
  EXPECT_FALSE(DiffOf(*store, "top"));
  // The file is put right again, so that the failure can only come from the recorded tar-split,
  // which has lost the end of its gzip.
  scratch.Run("printf content >trees/top/d/f; truncate -s -4 layers/top.tar-split.gz");
  EXPECT_FALSE(DiffOf(*store, "top"));
}

TEST_F(LayerStoreTest, ACopyHasItsTemplatesContent) {
  // The driver's template copy does not ignore chown errors, so the file belongs to whoever runs
  // the test; another owner would need root.
  const std::string tar = Archive({{"f", "x", 0644, geteuid()}});
  const Layer original = Put(*store, {.ID = "original", .Names = {"name"}}, tar).value();
  CreateRequest request{.ID = "copy"};
  request.Options.TemplateLayer = "name";
  request.Options.UIDMap = {{0, 1000, 10}};
  driver->calls.clear();
  EXPECT_EQ(store->create(request).value().size, -1);
  // The template is given by name and reaches the driver as an id. The copy has a map that the
  // original lacks, which is why the driver must also change the owners.
  EXPECT_THAT(driver->calls, ElementsAre("CreateFromTemplate copy original", "UpdateLayerIDMap copy"));
  EXPECT_EQ(store->LayersByUncompressedDigest(original.UncompressedDigest).size(), 2u);
  // With the original gone, the copy can give the stream back only from a tar-split of its own.
  ASSERT_TRUE(store->Delete("original"));
  EXPECT_EQ(DiffOf(*store, "copy").value(), tar);
  // The id is taken now, and the error carries the layer that has it.
  EXPECT_EQ(ValueOf<Layer>(store->create(request).error())->UIDMap, request.Options.UIDMap);
}

// Writes the files of Tar().
class TarDiffer : public drivers::Differ {
 public:
  // Writes the file by hand and records how Tar() was laid out around it, so that the store can
  // later rebuild the exact stream from the two. The recorder writes as it is read, hence the
  // Drain, and `gzip` must be closed before `tar_split.text` is used, or the end would be missing.
  Result<drivers::DriverWithDifferOutput> ApplyDiff(const std::string& destination,
                                                    const archive::TarOptions&,
                                                    const drivers::DifferOptions&) override {
    TRY(records::WriteStoreFile(destination + "/d/f", "content"));
    StringWriter tar_split;
    const auto gzip = TRY(codec::GzipWriter(tar_split));
    TRY(Drain(*tarsplit::Record(std::make_unique<StringReader>(Tar()), *gzip)));
    TRY(gzip->Close());
    return drivers::DriverWithDifferOutput{.Size = 5,
                                           .BigData = {{"toc", "table"}},
                                           .TarSplit = tar_split.text,
                                           .TOCDigest = digest::FromBytes("toc")};
  }
};

TEST_F(LayerStoreTest, StagedContent) {
  TarDiffer differ;
  drivers::ApplyDiffWithDifferOpts options;
  options.Flags["expected"] = "x";
  auto output = store->ApplyDiffWithDiffer("", options, differ).value();
  // Holds references only, so `output` and `options` must outlive the call to create.
  const stagedLayerOptions staged{output, options};
  ASSERT_TRUE(store->create({.ID = "a", .Staged = &staged}));
  // A second store on the same directories sees only what was saved. Comparing all the flags also
  // shows that the incomplete mark is gone.
  writing = {};
  const auto other = OpenLayers(root, driver);
  writing = other->startWriting().value();
  EXPECT_EQ(other->LayersByTOCDigest(output.TOCDigest).at(0).Flags, options.Flags);
  EXPECT_THAT(other->BigDataNames("a").value(), ElementsAre("toc"));
  EXPECT_EQ(DiffOf(*other, "a").value(), Tar());

  // A layer that was there before survives big data that cannot be written.
  output = other->ApplyDiffWithDiffer("", options, differ).value();
  output.BigData[""] = "no key";
  EXPECT_TRUE(other->applyDiffFromStagingDirectory("a", output, options).error().Is(ErrBadBigDataName));
  EXPECT_EQ(DiffOf(*other, "a").value(), Tar());
}

// An additional layer store that has every layer, as a gzip blob.
struct ServingDriver : ScriptedDriver, drivers::AdditionalLayerStoreDriver {
  struct Served : drivers::AdditionalLayer {
    explicit Served(ServingDriver& d) : driver(d) {}
    ::Status CreateAs(const std::string& id, const std::string& parent) override {
      return driver.Create(id, parent, {});
    }
    // The id and names in this record must give way to those passed to PutAdditionalLayer, as the
    // lookups of "ours" show.
    Result<std::unique_ptr<Reader>> Info() override {
      return std::make_unique<StringReader>(R"({"id":"theirs","names":["theirs"],"compression":2})");
    }
    Result<std::unique_ptr<Reader>> Blob() override { return std::make_unique<StringReader>(driver.blob); }
    void Release() override { ++driver.released; }
    ServingDriver& driver;
  };
  using Found = Result<std::unique_ptr<drivers::AdditionalLayer>>;
  using ScriptedDriver::ScriptedDriver;
  Found LookupAdditionalLayer(const digest::Digest&, const std::string&) override {
    return drivers::ErrUnknownLayer;
  }
  Found LookupAdditionalLayerByID(const std::string&) override { return std::make_unique<Served>(*this); }

  std::string blob;
  int released = 0;
};

TEST_F(LayerStoreTest, AdoptsALayerOfAnAdditionalStore) {
  const auto serving = std::make_shared<ServingDriver>(root + "/trees");
  serving->blob = scratch.Run("gzip", Tar());
  ServingDriver::Served served(*serving);
  ASSERT_TRUE(store->PutAdditionalLayer("a", nullptr, {"ours"}, served));
  writing = {};
  // The adopting store runs on the plain driver. This one has the serving driver over the same
  // trees, so that Diff can find the layer's blob.
  const auto other = OpenLayers(root, serving);
  writing = other->startWriting().value();
  // With no format given, the blob comes back byte for byte; otherwise it is unpacked. It cannot
  // be turned into xz.
  EXPECT_EQ(DiffOf(*other, "ours", {}).value(), serving->blob);
  EXPECT_EQ(DiffOf(*other, "ours").value(), Tar());
  EXPECT_FALSE(DiffOf(*other, "ours", {codec::Format::kXz}));
  EXPECT_EQ(serving->released, 3);
}

// ---- Failures and crashes ----

Status CreateThenDelete(LayerStore& store) {
  // Big data gives the layer one more thing to clean up. The item is borrowed, and lives until the
  // function returns.
  StringReader item("item");
  CreateRequest request{.ID = "a"};
  request.Options.BigData = {{"key", &item}};
  TRY(Put(store, request, Tar()));
  return store.Delete("a");
}

// Each pair encloses one effect of the driver: stopped before it, and stopped after it. The texts
// must be just what ScriptedDriver::run passes to the script.
constexpr const char* kSteps[] = {"Create a",          "after Create a", "ApplyDiff a",
                                  "after ApplyDiff a", "Remove a",       "after Remove a"};

TEST_F(LayerStoreTest, AFailureAtAnyStepLeavesNothing) {
  for (const char* step : kSteps) {
    FailAt(step);
    EXPECT_FALSE(CreateThenDelete(*store)) << step;
    driver->script = nullptr;
    // A layer whose removal failed keeps its mark, and it is this start, with the driver working
    // again, that deletes it.
    Restart();
    EXPECT_EQ(Left(), "") << step;
    EXPECT_THAT(store->Layers(), IsEmpty()) << step;
  }
}

// Registers an entry point that the test binary runs in a process of its own, with the root and
// the step as arguments. SIGKILL cannot be caught, so no destructor or error path tidies up, and
// the system frees the lock.
const bool killed_at = AddTestEntry("test-layer-killed-at", [](int, char** argv) {
  const auto driver = std::make_shared<ScriptedDriver>(std::string(argv[1]) + "/trees");
  driver->script = [&](const std::string& call) {
    if (call == argv[2]) raise(SIGKILL);
    return Status();
  };
  const auto store = OpenLayers(argv[1], driver);
  const auto writing = store->startWriting();
  (void)CreateThenDelete(*store);
});

TEST_F(LayerStoreTest, AReaderRemovesWhatAKilledProcessLeft) {
  writing = {};
  for (const char* step : kSteps) {
    const Status ended = RunProcess({}, reexec::Command({"test-layer-killed-at", root, step}))->status;
    ASSERT_EQ(ended.error().Message(), "signal: killed") << step;
    // Even at "Create a", where the driver has made nothing yet, the marked record is on disk.
    // After "after Remove a" the tree is gone, but the record is not.
    EXPECT_NE(Left(), "") << step;
    const records::Guard reading = store->startReading().value();
    EXPECT_EQ(Left(), "") << step;
  }
  EXPECT_THAT(log, HasSubstr("Found incomplete layer"));
}

TEST_F(LayerStoreTest, RepairVisitsEveryIncompleteLayer) {
  writing = {};
  // Closes the id's quotes and adds the mark. "sound" has the text "true" in place of the boolean,
  // which does not count as a mark.
  const std::string mark = R"(","flags":{"incomplete":true}})";
  scratch.Write("layers/layers.json", R"([{"id":"a)" + mark + R"(,{"id":"b)" + mark + R"(,{"id":"c)" + mark +
                                          R"(,{"id":"sound","flags":{"incomplete":"true"}}])");
  scratch.Write("layers/volatile-layers.json", R"([{"id":"v)" + mark + "]");
  // One failure must not end the repair: a, c and the volatile v are deleted all the same, and b
  // keeps its mark for the next start.
  FailAt("Remove b");
  EXPECT_EQ(store->startReading().error().Message(), "1 error occurred:\n\t* deleting layer \"b\": no\n\n");
  EXPECT_EQ(Left(), "\"id\":\"b\"\n\"id\":\"sound\"\n");
  driver->script = nullptr;
  Restart();
  EXPECT_EQ(Left(), "\"id\":\"sound\"\n");
}

TEST_F(LayerStoreTest, NoticesAWriterThatLeavesTheTokenAlone) {
  ASSERT_TRUE(store->create({.ID = "a"}));
  writing = {};
  scratch.Run("echo '[{' >layers/layers.json; touch -d 2001-01-01 layers/layers.json");
  EXPECT_FALSE(store->startReading());
  EXPECT_FALSE(store->startWriting());
  // Both edits carry the same file time, so the time alone would not tell this one from the broken
  // one before it.
  scratch.Run(R"(echo '[{"id":"b"}]' >layers/layers.json; touch -d 2001-01-01 layers/layers.json)");
  Restart();
  EXPECT_TRUE(store->Exists("b") && !store->Exists("a"));
}

TEST_F(LayerStoreTest, WipeAndGarbageCollect) {
  for (const char* id : {"old", "new"}) ASSERT_TRUE(Put(*store, {.ID = id}, Tar()));
  scratch.Run("mkdir trees/stray layers/stray; touch layers/stray.tar-split.gz");
  // The cause sits inside another error and must still be recognized: a driver that cannot list
  // its layers gives GarbageCollect nothing to do, which is no failure.
  driver->script = [](const std::string&) {
    return Errorf("listing: {}", Wrap(drivers::ErrDriverNotSupported));
  };
  ASSERT_TRUE(store->GarbageCollect());
  driver->script = nullptr;
  ASSERT_TRUE(store->GarbageCollect());
  EXPECT_THAT(Left(), testing::Not(HasSubstr("stray")));
  scratch.Run("mkdir trees/stray");
  driver->calls.clear();
  ASSERT_TRUE(store->Wipe());
  // The driver is asked for its list only after the recorded layers are gone, so what it still
  // names is stray.
  EXPECT_THAT(driver->calls, ElementsAre("Remove new", "Remove old", "ListLayers", "Remove stray"));
  EXPECT_EQ(Left(), "");
}

// ---- Mounts ----

TEST_F(LayerStoreTest, MountsAreCountedAcrossProcesses) {
  ASSERT_TRUE(store->create({.ID = "layer", .Names = {"name"}}));
  writing = {};
  // Stands in for another process: it has its own records in memory and shares only the files and
  // the driver.
  const auto other = OpenLayers(root, driver);
  Restart();
  driver->calls.clear();
  // Neither this nor the refused mount below reaches the driver, as the list of calls at the end
  // shows.
  EXPECT_TRUE(store->unmount("name", false, true).error().Is(ErrLayerIsNotMounted));
  EXPECT_EQ(store->Mount("name", {.UidMaps = {{0, 1, 1}}}).error().Message(),
            "cannot mount layer layer: shifting not enabled");
  const std::string mount_point = store->Mount("name", {}).value();
  // A name, a shortened id and the full id all count for one layer, which makes three.
  ASSERT_TRUE(store->Mount("la", {}) && store->Mount("layer", {}));
  EXPECT_EQ(scratch.Read("run/mountpoints.json"),
            R"([{"id":"layer","path":")" + mount_point + R"(","count":3}])");

  writing = {};
  writing = other->startWriting().value();
  EXPECT_EQ(other->Mounted("name").value(), 3);
  // Goes from 3 to 2, so the layer is still mounted and the driver is not asked. The forced
  // unmount then fails in the driver, and the count must stay at 2, or a layer that is still
  // mounted would pass for a free one.
  EXPECT_TRUE(other->unmount("name", false, false).value());
  FailAt("Put layer");
  EXPECT_FALSE(other->unmount("name", true, false));
  EXPECT_EQ(other->Mounted("name").value(), 2);
  driver->script = nullptr;
  EXPECT_FALSE(other->unmount(mount_point + "/", true, false).value());
  // Each mount asks the driver, but only the end of the last one does a "Put". The two here are
  // the one that failed and the one that worked.
  EXPECT_THAT(driver->calls, ElementsAre("Get layer", "Get layer", "Get layer", "Put layer", "Put layer"));
  Restart();
  EXPECT_EQ(store->Get("name")->MountPoint, "");

  writing = {};
  // `1<>` opens the lock file without emptying it and overwrites the start of its token. The
  // changed token makes the store load the mounts again, and so meet the broken file.
  scratch.Run("echo another 1<>run/mountpoints.lock; echo '[{' >run/mountpoints.json");
  EXPECT_THAT(store->startReading().error().Message(), HasSubstr("run/mountpoints.json"));
}

TEST_F(LayerStoreTest, ParentOwners) {
  CreateRequest request{.ID = "mapped"};
  // The map covers the host ids 4000000 to 4000009. The directories above the mount point belong
  // to the user of the test, who is outside it and so is listed. There is no map for groups, hence
  // no GIDs.
  request.Options.UIDMap = {{0, 4000000, 10}};
  ASSERT_TRUE(store->create(request) && store->create({.ID = "plain"}));
  EXPECT_THAT(store->ParentOwners("plain").value().UIDs, IsEmpty());
  EXPECT_TRUE(store->ParentOwners("mapped").error().Is(ErrLayerIsNotMounted));
  ASSERT_TRUE(store->Mount("mapped", {}));
  EXPECT_THAT(store->ParentOwners("mapped").value().UIDs, testing::Contains(geteuid()));
  EXPECT_THAT(store->ParentOwners("mapped").value().GIDs, IsEmpty());
}

TEST(LayerStoreLocks, AnImageStoreIsLockedTooAndMayBeTheGraphRoot) {
  const Scratch scratch;
  const auto driver = std::make_shared<ScriptedDriver>(scratch.Path("trees"));
  // With one directory in both roles there is only one lock. Taking it twice would hang here.
  ASSERT_TRUE(newLayerStore(scratch.Path("run"), scratch.Path("a"), scratch.Path("a"), driver, false));
  const auto store =
      newLayerStore(scratch.Path("run"), scratch.Path("a"), scratch.Path("b"), driver, true).value();
  const records::Guard writing = store->startWriting().value();
  EXPECT_FALSE(lockfile::GetLockFile(scratch.Path("b/layers.lock")).value()->TryRLock());
  CreateRequest request;
  request.Options.Volatile = true;
  ASSERT_TRUE(store->create(request));
  // A volatile layer of a transient store is recorded in the run directory alone. The image store
  // gets no records, only the token in its lock.
  EXPECT_EQ(scratch.Run("find . -name '*layers.json'; stat -c %s b/layers.lock"),
            "./run/volatile-layers.json\n64\n");
}

}  // namespace
}  // namespace storage::layers
