// What the three stores have in common, tried on each of them.
#include <gmock/gmock.h>

#include "base/path.h"
#include "storage/containers/containers.h"
#include "storage/images/images.h"
#include "storage/layers/layers_testing.h"
#include "storage/reexec_testing.h"
#include "tests/support/scratch.h"

namespace storage::records {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

// Layers, Images and Containers give the typed tests one vocabulary: Open makes a store over a
// directory, All lists its records and Create adds one. A test reaches them through TypeParam, so
// its body runs unchanged against the three stores.
struct Layers {
  static constexpr char kFile[] = "layers.json";
  // IDs that lead to files of the store, or of the record "x".
  static constexpr std::array kTaken = {"layers.json", "layers.lock", "volatile-layers.json", "x/item",
                                        "x.tar-split.gz"};
  static auto Open(const std::string& dir) {
    return layers::newLayerStore(dir + "/run", dir, "",
                                 std::make_shared<layers::ScriptedDriver>(dir + "/trees"), false);
  }
  static auto All(layers::LayerStore& store) { return store.Layers(); }
  static auto Create(layers::LayerStore& store, const std::string& id, const NameList& names = {}) {
    return store.create({.ID = id, .Names = names});
  }
};

struct Images {
  static constexpr char kFile[] = "images.json";
  static constexpr std::array kTaken = {"images.json", "images.lock", "x/item"};
  static auto Open(const std::string& dir) { return images::newImageStore(dir); }
  static auto All(images::ImageStore& store) { return store.Images(); }
  static auto Create(images::ImageStore& store, const std::string& id, const NameList& names = {}) {
    // The big data item gives the record a directory of its own, so a test can see whether a
    // refused creation left one behind.
    return store.create(id, names, "", {.BigData = {{"item", "data"}}});
  }
};

struct Containers {
  static constexpr char kFile[] = "containers.json";
  static constexpr std::array kTaken = {"containers.json", "containers.lock", "volatile-containers.json",
                                        "x/item"};
  static auto Open(const std::string& dir) { return containers::newContainerStore(dir, "", false); }
  static auto All(containers::ContainerStore& store) { return store.Containers(); }
  static auto Create(containers::ContainerStore& store, const std::string& id, const NameList& names = {}) {
    return store.create(id, names, "", "layer of " + id, {.BigData = {{"item", "data"}}});
  }
};

// "a[x y] b[]", as a reader sees it; or why it cannot read.
template <class Kind>
std::string Listing(auto& store) {
  // Held until the string is complete. A failed start comes back as text, so the same comparison
  // serves for listings and errors.
  const auto reading = store.startReading();
  if (!reading) return reading.error().Message();
  std::vector<std::string> records;
  for (const auto& record : Kind::All(store)) records.push_back(record.ID + Plain(record.Names));
  return Join(records, " ");
}

template <class Kind>
class Records : public testing::Test {
 protected:
  // As another program does it: a new token, then the file.
  void WriteAsAnother(const std::string& content) {
    // The lock file of layers.json is layers.lock. Its new content is what tells a store that has
    // already loaded to load again. The shell's 1<> opens it without truncating, so the bytes are
    // replaced in place.
    const std::string lock = ReplaceAll(Kind::kFile, ".json", ".lock");
    scratch.Run("head -c 64 /dev/urandom 1<>" + lock + "; cat >" + Kind::kFile, content);
  }
  const Scratch scratch;
  const std::string dir = path::Clean(scratch.Path());
};
using Kinds = testing::Types<Layers, Images, Containers>;
TYPED_TEST_SUITE(Records, Kinds);

TYPED_TEST(Records, FilesAreLoadedAndRepaired) {
  const auto store = TypeParam::Open(this->dir).value();
  EXPECT_FALSE(Exists(this->scratch.Path(TypeParam::kFile)));
  // Keys may differ in case and unknown ones are ignored. A name repeated within one record stays,
  // but of two records with one ID the first wins, and of two with one name the last: a loses both
  // its x to b and keeps y. An empty file and null both mean no records.
  const std::pair<const char*, const char*> cases[] = {
      {R"([{"ID":"a","unknown":[1],"Names":["x","x"]},{"id":"b"}])", "a[x x] b[]"},    {"", ""},
      {R"([{"id":"a","names":["first"]},{"id":"a","names":["second"]}])", "a[first]"}, {"null", ""},
      {R"([{"id":"a","names":["x","y","x"]},{"id":"b","names":["x"]}])", "a[y] b[x]"},
  };
  for (const auto& [file, listing] : cases) {
    this->WriteAsAnother(file);
    EXPECT_EQ(Listing<TypeParam>(*store), listing) << file;
  }
  // The last case was repaired by a mere reader: its load asked for the write lock, and the names
  // without the clash were saved.
  EXPECT_THAT(this->scratch.Read(TypeParam::kFile), StartsWith(R"([{"id":"a","names":["y"],)"));
}

TYPED_TEST(Records, ADamagedFileFailsEveryStartAndIsKept) {
  const auto store = TypeParam::Open(this->dir).value();
  const std::string loading = "loading " + Quote(this->dir + "/" + TypeParam::kFile) + ": ";
  // Broken JSON, wrong types, a null record, a missing ID and IDs that work as paths fail alike.
  // The last ID is ".." and a zero byte, at which a C path would end. The incomplete flag must not
  // lead to a repair here, as the file has to stay the same.
  for (const char* file :
       {R"([{"id":"a"},{"id)", R"({"id":"a"})", R"([{"id":7}])", R"([{"id":"a"},null])",
        R"([{"flags":{"incomplete":true}}])", R"([{"id":"..","flags":{"incomplete":true}}])",
        R"([{"id":"a/./b"}])", R"([{"id":"..\u0000"}])"}) {
    this->WriteAsAnother(file);
    EXPECT_THAT(Listing<TypeParam>(*store), StartsWith(loading));
    // The reader's failed load has already noted the lock file's token, so this start depends on
    // the store remembering that its records are stale.
    EXPECT_FALSE(store->startWriting()) << file;
    EXPECT_FALSE(TypeParam::Open(this->dir)) << file;
    EXPECT_EQ(this->scratch.Read(TypeParam::kFile), file);
  }
  this->WriteAsAnother(R"([{"id":"mended"}])");
  EXPECT_EQ(Listing<TypeParam>(*store), "mended[]");
}

TYPED_TEST(Records, TheNextWriterRemovesASaveThatWasKilled) {
  const std::string left = this->scratch.Write(fmt::format(".tmp-{}123", TypeParam::kFile), "[");
  const auto store = TypeParam::Open(this->dir).value();
  const Guard writing = store->startWriting().value();
  ASSERT_TRUE(TypeParam::Create(*store, "a"));
  EXPECT_FALSE(Exists(left));
}

TYPED_TEST(Records, LookupNamesAndDeletion) {
  const auto store = TypeParam::Open(this->dir).value(), other = TypeParam::Open(this->dir).value();
  {
    const Guard writing = store->startWriting().value();
    ASSERT_TRUE(TypeParam::Create(*store, "abc", {"x", "y", "x"}));
    ASSERT_TRUE(TypeParam::Create(*store, "abcd", {"z"}));
    ASSERT_TRUE(TypeParam::Create(*store, "def", {"abc", "ab"}));
    EXPECT_TRUE(TypeParam::Create(*store, "abc").error().Is(ErrIDInUse));
    // One taken name refuses the whole record, so "free" must not stay behind; the lookups below
    // check it.
    EXPECT_TRUE(TypeParam::Create(*store, "new", {"free", "z"}).error().Is(ErrNameInUse));
    for (const char* id : {"..", ".", "/a", "a/../.."}) EXPECT_FALSE(TypeParam::Create(*store, id)) << id;

    // An exact ID comes before a name, so abc is not def, which bears that name. A name comes
    // before a prefix, so ab is def although it also begins abc and abcd. The prefix d fits only
    // def.
    for (const auto& [asked, id] : {std::pair("abc", "abc"), {"ab", "def"}, {"d", "def"}, {"y", "abc"}}) {
      EXPECT_EQ(store->Get(asked).value().ID, id);
    }
    for (const char* asked : {"", "a", "free"}) EXPECT_FALSE(store->Exists(asked)) << asked;

    // z stands for abcd, which gets w and takes x from abc. In the next call x therefore means
    // abcd already: it loses z, while y belongs to abc and is not touched.
    ASSERT_TRUE(store->updateNames("z", {"w", "x"}, nameOpAdd));
    ASSERT_TRUE(store->updateNames("x", {"z", "y"}, nameOpRemove));
    EXPECT_FALSE(store->Exists("z"));
    ASSERT_TRUE(store->Delete("d"));
    // With def gone, ab is no longer a name, only a prefix that abc and abcd share.
    EXPECT_FALSE(store->Exists("ab"));
    ASSERT_TRUE(store->SetFlag("y", "kept", 1) && store->SetFlag("y", "gone", 2) &&
                store->ClearFlag("y", "gone"));
  }
  EXPECT_EQ(Listing<TypeParam>(*other), "abc[y] abcd[w x]");
  const Guard writing = other->startWriting().value();
  EXPECT_EQ(json::Encode(other->Get("y")->Flags), R"({"kept":1})");
  ASSERT_TRUE(other->Wipe());
  EXPECT_EQ(this->scratch.Read(TypeParam::kFile), "[]");
}

TYPED_TEST(Records, NoIDLeadsToOtherFiles) {
  const auto store = TypeParam::Open(this->dir).value();
  // These are files of the ordinary record x. The bad IDs come in through the JSON file, since
  // Create would refuse them.
  this->scratch.Run("mkdir -p x trees/x; touch x/item trees/x/item x.tar-split.gz");
  std::vector<std::string> records = {R"({"id":"x"})"};
  for (const char* id : TypeParam::kTaken) records.push_back(fmt::format(R"({{"id":"{}"}})", id));
  this->WriteAsAnother("[" + Join(records, ",") + "]");
  const auto files = [&] { return this->scratch.Run("find . ! -path './run*' ! -name 'volatile*'"); };
  const std::string before = files();
  const Guard writing = store->startWriting().value();
  for (const char* id : TypeParam::kTaken) {
    // While the old record exists, its ID is in use. After the deletion it is free in the index,
    // and still refused because it leads to files of the store or of x.
    EXPECT_TRUE(TypeParam::Create(*store, id).error().Is(ErrIDInUse)) << id;
    EXPECT_TRUE(store->Delete(id)) << id;
    EXPECT_EQ(files(), before) << id;
    EXPECT_FALSE(TypeParam::Create(*store, id)) << id;
    EXPECT_FALSE(store->Exists(id)) << id;
  }
  EXPECT_FALSE(TypeParam::Create(*store, "y/x"));
}

TYPED_TEST(Records, AChangeThatWasNotSavedIsForgotten) {
  const auto store = TypeParam::Open(this->dir).value();
  const std::string file = TypeParam::kFile;
  {
    const Guard writing = store->startWriting().value();
    ASSERT_TRUE(TypeParam::Create(*store, "a"));
    // With a directory in the file's place the save fails, since a file cannot be renamed over a
    // directory. Unlike taking away permissions, this also works for root.
    this->scratch.Run("mv " + file + " aside; mkdir " + file);
    EXPECT_FALSE(store->Delete("a"));
    EXPECT_FALSE(TypeParam::Create(*store, "b"));
    EXPECT_FALSE(Exists(this->scratch.Path("b")));
    this->scratch.Run("rmdir " + file + "; mv aside " + file);
  }
  // The failed calls may have changed the memory, so this start has to load the file, where a
  // exists and b never did.
  EXPECT_EQ(Listing<TypeParam>(*store), "a[]");
}

// ---- Several writers ----

constexpr int kRounds = 15;

// Adds records of its own, and counts in a shared one.
template <class Kind>
Status Count(auto& store) {
  for (int round = 0; round < kRounds; ++round) {
    // This guard is a temporary and ends with the statement. Kept any longer, it would block the
    // writing start of the same thread.
    TRY(store.startReading());
    const Guard writing = TRY(store.startWriting());
    TRY(Kind::Create(store, ""));
    // Reading and writing back happen under one writing guard; otherwise two writers could read
    // the same text and one mark would be lost.
    TRY(store.SetMetadata("counter", TRY(store.Metadata("counter")) + "|"));
  }
  return {};
}

// Registers a child's work under a name such as test-count-layers.json, so that the test can run
// it in another process. The directory comes as argv[1], and a failure shows as exit status 1.
template <class Kind>
bool AddCountingEntry() {
  return AddTestEntry(std::string("test-count-") + Kind::kFile, [](int, char** argv) {
    if (!Count<Kind>(*Kind::Open(argv[1]).value())) _exit(1);
  });
}
const bool counting =
    AddCountingEntry<Layers>() && AddCountingEntry<Images>() && AddCountingEntry<Containers>();

TYPED_TEST(Records, ProcessesAndThreadsLoseNoChange) {
  const auto store = TypeParam::Open(this->dir).value();
  {
    const Guard writing = store->startWriting().value();
    ASSERT_TRUE(TypeParam::Create(*store, "counter"));
  }
  const auto command = reexec::Command({std::string("test-count-") + TypeParam::kFile, this->dir});
  std::vector<Task> writers;
  // Two processes and two threads: the processes meet at the lock files, while the threads share
  // one store object and so depend on its in-process lock as well.
  for (int i = 0; i < 2; ++i) {
    writers.emplace_back([&] { return RunProcess({}, command)->status; });
    writers.emplace_back([&] { return Count<TypeParam>(*store); });
  }
  for (Task& writer : writers) EXPECT_TRUE(writer.Join());
  const Guard reading = store->startReading().value();
  // Four writers of 15 rounds leave 60 marks and 60 records, plus the counter itself. A store that
  // saved from outdated memory would fall short in either.
  EXPECT_EQ(store->Metadata("counter")->size(), 4u * kRounds);
  EXPECT_EQ(TypeParam::All(*store).size(), 4u * kRounds + 1);
}

// ---- What only some have ----

TEST(ReadOnlyRecords, AreNeverRepairedOrChanged) {
  const Scratch scratch;
  const std::string incomplete = R"([{"id":"a","flags":{"incomplete":true}}])";
  const std::string clash = R"([{"id":"a","names":["x"]},{"id":"b","names":["x"]}])";
  scratch.Write("layers.json", incomplete);
  scratch.Write("images.json", clash);
  // Removing the clash would need a write, so a read-only store cannot even be opened on it. The
  // incomplete layer below does not stop the opening.
  EXPECT_TRUE(images::newROImageStore(scratch.Path()).error().Is(ErrImageNameClash));
  const auto store = layers::newROLayerStore("/run", scratch.Path(), nullptr).value();
  {
    const Guard reading = store->startReading().value();
    EXPECT_TRUE(store->Get("a")->ReadOnly);
    EXPECT_EQ(
        store->SetFlag("a", "f", true).error().Message(),
        "not allowed to set flags on layers at " + Quote(scratch.Path()) + ": " + ErrReadOnlyStore.text);
    EXPECT_TRUE(store->Delete("a").error().Is(ErrReadOnlyStore));
    EXPECT_TRUE(store->Mount("a", {.Options = {"ro"}}).error().Is(ErrReadOnlyStore));
  }
  EXPECT_EQ(scratch.Read("layers.json"), incomplete);
  scratch.Write("layers.json", clash);
  // No lock token is written here, so only the file's modification time can show the change. An
  // old date makes it differ from the loaded one however quickly the test runs.
  scratch.Run("touch -d 2001-01-01 layers.json");
  EXPECT_TRUE(store->startReading().error().Is(ErrLayerNameClash));
}

// A store that another process damages again whenever it has been repaired.
class NeverSound : public SharedState {
 public:
  NeverSound(const std::string& lock, int repairs)
      : SharedState({lockfile::GetLockFile(lock).value()}, repairs) {}
  int repaired = 0;

 private:
  // Reports a change at each start, so a repair never satisfies the next reader.
  Result<bool> filesModified() const override { return true; }
  Status load(bool locked_for_writing) override {
    if (!locked_for_writing) return NeedsWriteLock(Errorf("damaged"));
    ++repaired;
    return {};
  }
};

TEST(Repairs, AReaderGivesUp) {
  const Scratch scratch;
  // With a limit of 1 the reader tries, repairs, tries again and gives up. With 3 there are four
  // tries and three repairs.
  for (const auto& [repairs, text] : {std::pair(1, "(even after successfully cleaning up once:) damaged"),
                                      {3, "(even after 3 cleanup attempts:) damaged"}}) {
    const auto state = std::make_shared<NeverSound>(scratch.Path("lock"), repairs);
    EXPECT_EQ(state->startReading().error().Message(), text);
    EXPECT_EQ(state->repaired, repairs);
  }
}

// One list of fields reads and writes a file, so a wrong key would go unnoticed.
TEST(LayerRecords, AllKeysOfTheFile) {
  const digest::Digest one("sha256:1"), two("sha256:2"), three("sha256:3");
  // The mount point, the mount count and the read-only and volatile marks are set too, and must be
  // absent from the text.
  const Layer layer{.ID = "i",
                    .Names = {"n"},
                    .Parent = "p",
                    .Metadata = "m",
                    .MountLabel = "l",
                    .MountPoint = "/mnt",
                    .MountCount = 1,
                    .Created = Time::FromUnix(1),
                    .CompressedDigest = one,
                    .CompressedSize = 10,
                    .UncompressedDigest = two,
                    .TOCDigest = three,
                    .UncompressedSize = 20,
                    .CompressionType = codec::Format::kGzip,
                    .UIDs = {1, 2},
                    .GIDs = {3},
                    .Flags = {{"f", true}},
                    .UIDMap = {{0, 1000, 1}},
                    .GIDMap = {{0, 2000, 2}},
                    .ReadOnly = true,
                    .volatileStore = true,
                    .BigDataNames = {"k"}};
  EXPECT_EQ(json::Encode(layer),
            R"({"id":"i","names":["n"],"parent":"p","metadata":"m","mountlabel":"l",)"
            R"("created":"1970-01-01T00:00:01Z","compressed-diff-digest":"sha256:1","compressed-size":10,)"
            R"("diff-digest":"sha256:2","toc-digest":"sha256:3","diff-size":20,"compression":2,)"
            R"("uidset":[1,2],"gidset":[3],"flags":{"f":true},)"
            R"("uidmap":[{"container_id":0,"host_id":1000,"size":1}],)"
            R"("gidmap":[{"container_id":0,"host_id":2000,"size":2}],"big-data-names":["k"]})");
}

TEST(ContainerRecords, AllKeysOfTheFile) {
  const Container container{.ID = "i",
                            .Names = {"n"},
                            .ImageID = "image",
                            .LayerID = "layer",
                            .Metadata = "m",
                            .BigDataNames = {"k"},
                            .BigDataSizes = {{"k", 1}},
                            .BigDataDigests = {{"k", digest::Digest("sha256:1")}},
                            .Created = Time::FromUnix(1),
                            .UIDMap = {{0, 1000, 1}},
                            .GIDMap = {{0, 2000, 2}},
                            .Flags = {{"f", true}},
                            .volatileStore = true};
  EXPECT_EQ(
      json::Encode(container),
      R"({"id":"i","names":["n"],"image":"image","layer":"layer","metadata":"m","big-data-names":["k"],)"
      R"("big-data-sizes":{"k":1},"big-data-digests":{"k":"sha256:1"},"created":"1970-01-01T00:00:01Z",)"
      R"("uidmap":[{"container_id":0,"host_id":1000,"size":1}],)"
      R"("gidmap":[{"container_id":0,"host_id":2000,"size":2}],"flags":{"f":true}})");
}

TEST(ImageRecords, AFileThatIsTooLargeIsNamed) {
  const Scratch scratch;
  scratch.Run("truncate -s 257M images.json");
  EXPECT_THAT(
      images::newImageStore(scratch.Path()).error().Message(),
      StartsWith("loading " + Quote(scratch.Path("images.json")) + ": exceeded maximum allowed size"));
}

TEST(ImageRecords, ManifestsGiveDigestsAndNamesAHistory) {
  const Scratch scratch;
  const auto store = images::newImageStore(scratch.Path()).value();
  const ManifestDigester by_bytes = [](std::string_view text) { return digest::FromBytes(text); };
  const digest::Digest one = digest::FromBytes("1"), two = digest::FromBytes("2");
  {
    const Guard writing = store->startWriting().value();
    ASSERT_TRUE(store->create("i", {"a"}, "top",
                              {.CreationDate = Time::FromUnix(1, 0, 3600), .BigData = {{"manifest", "1"}}}));
    // A new name goes to the front of names but to the end of the history.
    ASSERT_TRUE(store->updateNames("i", {"b"}, nameOpAdd));
    // Removing M takes away m, so mapped layers are compared without regard to case.
    ASSERT_TRUE(store->addMappedTopLayer("i", "m") && store->addMappedTopLayer("i", "n") &&
                store->removeMappedTopLayer("i", "M"));
    EXPECT_EQ(scratch.Read("images.json"),
              fmt::format(
                  R"([{{"id":"i","digest":"{0}","names":["b","a"],"names-history":["a","b"],"layer":"top",)"
                  R"("mapped-layers":["n"],"big-data-names":["manifest"],"big-data-sizes":{{"manifest":1}},)"
                  R"("big-data-digests":{{"manifest":"{0}"}},"created":"1970-01-01T01:00:01+01:00"}}])",
                  one));

    // A key that begins with manifest needs a digester, and a malformed digest is refused too.
    // Manifest with a capital passes without one below.
    EXPECT_TRUE(store->SetBigData("i", "manifest-2", "2", nullptr).error().Is(ErrDigestNotKnown));
    EXPECT_FALSE(store->SetBigData("i", "manifest", "3", [](auto) { return digest::Digest("bad"); }));
    ASSERT_TRUE(store->SetBigData("i", "manifest-2", "2", by_bytes));
    for (const auto& [key, file] : {std::pair("Manifest", "=TWFuaWZlc3Q="), {"a??", "=YT8"}}) {
      ASSERT_TRUE(store->SetBigData("i", key, key, nullptr));
      EXPECT_EQ(scratch.Read(std::string("i/") + file), key);
    }
    EXPECT_EQ(store->ByDigest(two).value().size(), 1u);

    // A save puts a new file in place, so an equal inode and time show that storing the same data
    // again saved nothing.
    const std::string inode = scratch.Run("stat -c '%i %y' images.json");
    ASSERT_TRUE(store->SetBigData("i", "manifest-2", "2", by_bytes));
    EXPECT_EQ(scratch.Run("stat -c '%i %y' images.json"), inode);
    EXPECT_TRUE(
        store->create("j", {}, "", {.BigData = {{"fine", "1"}, {"", "2"}}}).error().Is(ErrBadBigDataName));
  }
  const auto other = images::newImageStore(scratch.Path()).value();
  const Guard writing = other->startWriting().value();
  EXPECT_THAT(other->Get("i")->Digests, ElementsAre(one, two));
  EXPECT_EQ(other->BigData("a", "manifest").value(), "1");
  EXPECT_TRUE(IsNotExist(other->BigData("a", "missing").error()));
  EXPECT_TRUE(other->BigDataSize("a", "missing").error().Is(ErrSizeNotKnown));
  EXPECT_FALSE(other->Exists("j"));

  ASSERT_TRUE(other->Delete("a"));
  EXPECT_TRUE(other->ByDigest(one).error().Is(ErrImageNotKnown));
  const std::string kept = other->create("", {}, "", {.BigData = {{"k", "v"}}})->ID, file(64, 'f');
  // Only the directory of 64 letters a is collected: it looks like an ID and has no record. The
  // name notes does not look like one, and the 64 letters f name a plain file.
  scratch.Run("mkdir notes " + std::string(64, 'a') + "; touch " + file);
  ASSERT_TRUE(other->GarbageCollect());
  EXPECT_THAT(Split(scratch.Run("ls"), "\n"),
              testing::UnorderedElementsAre(kept, file, "images.json", "images.lock", "notes", ""));
}

TEST(ContainerRecords, VolatileOnesLiveInTheRunDirectory) {
  const Scratch scratch;
  const auto open = [&] {
    return containers::newContainerStore(scratch.Path("graph"), scratch.Path("run"), true).value();
  };
  {
    const auto store = open();
    const Guard writing = store->startWriting().value();
    ASSERT_TRUE(
        store->create("v", {"name"}, "image", "lv", {.MountOpts = NameList{"nodev"}, .Volatile = true}));
    EXPECT_EQ(scratch.Run("ls graph run"), "graph:\n\nrun:\ncontainers.lock\nvolatile-containers.json\n");
    ASSERT_TRUE(store->create("s", {}, "image", "ls", {.BigData = {{"k", "v"}}}));
    // The volatile file is read last, and would win the name back if it were not saved too.
    ASSERT_TRUE(store->updateNames("s", {"name"}, nameOpSet));
    ContainerOptions overlapping;
    // Container IDs 0 to 9 and 5 to 14 share 5 to 9. The host ranges, 1000 to 1009 and 2000 to
    // 2009, do not meet.
    overlapping.GIDMap = {{0, 1000, 10}, {5, 2000, 10}};
    EXPECT_TRUE(store->create("", {}, "", "l", overlapping).error().Is(ErrBadIDMappings));
  }
  const auto store = open();
  EXPECT_EQ(Listing<Containers>(*store), "s[name] v[]");
  const Guard writing = store->startWriting().value();
  EXPECT_THAT(containers::MountOpts(store->Get("lv").value()), ElementsAre("nodev"));
  scratch.Write("graph/s/unrecorded", "12345");
  // The file has no recorded size, so the call measures it and saves the result with the digest,
  // which changes the JSON file although it looks like a query.
  EXPECT_EQ(store->BigDataSize("s", "unrecorded").value(), 5);
  EXPECT_THAT(scratch.Read("graph/containers.json"), HasSubstr(digest::FromBytes("12345").String()));
  ASSERT_TRUE(store->Delete("ls"));
  EXPECT_FALSE(store->Exists("ls") || Exists(scratch.Path("graph/s")));
}

}  // namespace
}  // namespace storage::records
