// Images through the destination into a store on vfs, and through the source out again. What needs mounts
// or a registry is in tests/ferrik/store_test.cc.
#include "image/localstore/localstore.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <deque>
#include <latch>
#include <thread>

#include "base/codec.h"
#include "base/limits.h"
#include "base/tar.h"
#include "base/task.h"
#include "base/text.h"
#include "image/blobinfocache/cache.h"
#include "image/manifest/manifest.h"
#include "storage/chunked/compressor/compressor.h"
#include "tests/support/images.h"
#include "tests/support/store.h"

namespace localstore {
namespace {

using image_testing::MakeImage;
using image_testing::TestImage;
using testing::ElementsAre;
using testing::HasSubstr;

// The hex part of a digest, without the algorithm's prefix, which is the form of the layer IDs
// expected below. A base layer's ID is the hex of its plain tar; a layer above one has
// hex(parent's ID + "+" + hex(its own plain tar)).
std::string hex(std::string_view text) { return std::string(digest::FromBytes(text).Encoded()); }

// The unparsed image that Commit takes as the top level. It carries a manifest text alone, which
// may be that of a list while the destination was given the manifest of one instance.
class TopLevel : public UnparsedImage {
 public:
  explicit TopLevel(std::string manifest) : manifest_(std::move(manifest)) {}
  ImageReferencePtr Reference() const override { return nullptr; }
  Result<ManifestBlob> Manifest(const Context&) override { return ManifestBlob{manifest_, ""}; }
  Result<std::vector<Signature>> UntrustedSignatures(const Context&) override { return {}; }

 private:
  std::string manifest_;
};

class LocalStore : public testing::Test {
 protected:
  void SetUp() override {
    // A skip in SetUp also keeps the test's body from running.
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
  }
  std::string layer(const std::string& name) const {
    // The file's name is also its content. The fixed mtime makes every call for one name give the
    // same bytes, so a test can call this again to work out the digest or the layer ID that it
    // expects. The file stays behind in the scratch directory, and some shell commands below use
    // it.
    return store.scratch.Run(fmt::format("echo {0} > {0}; tar -c --mtime=@1 {0}", name));
  }
  ImageReferencePtr at(const std::string& name) const {
    return Transport().ParseStoreReference(store.Shared(), name).value();
  }
  std::unique_ptr<ImageDestination> open(const std::string& name) const {
    // With sys, blobs are staged below the scratch directory, where tests look for
    // container_images_* and swap the staged files.
    return at(name)->NewImageDestination({}, sys).value();
  }

  // One blob, as the copy engine brings it: asked for first, and checked while it is read.
  Status offer(ImageDestination& to, const TestImage& image, int index) {
    const auto& [info, content] = image.blobs[index];
    // The blobs are the layers in the manifest's order, then the configuration. With two layers,
    // index 2 is the configuration.
    const bool config = index + 1 == std::ssize(image.blobs);
    const std::optional<int> at = config ? std::nullopt : std::optional(index);
    // Only layers are asked for. The configuration has no layer index and is put each time.
    if (!config && TRY(to.TryReusingBlobWithOptions({}, info, {.Cache = cache.get(), .LayerIndex = at})))
      return {};
    // Counts the layers that the store could not supply. It goes up before the put, so a put that
    // fails counts too.
    fetched += !config;
    const auto stream = digest::Verify(std::make_unique<StringReader>(content), info.Digest);
    TRY(to.PutBlobWithOptions({}, *stream, info,
                              {.Cache = cache.get(), .IsConfig = config, .LayerIndex = at}));
    return {};
  }
  // A whole pull in the order that the destination is used: blobs, manifest, signatures, commit,
  // close. The first failure ends it, and the destination is then dropped without Commit or Close.
  // Without a top_level the image's own manifest serves as the top level.
  Status pull(const std::string& name, const TestImage& image, const std::string& top_level = "",
              const std::vector<Signature>& signatures = {}) {
    const auto to = open(name);
    for (int i = 0; i < std::ssize(image.blobs); ++i) TRY(offer(*to, image, i));
    TRY(to->PutManifest({}, image.manifest, {}));
    TRY(to->PutSignaturesWithFormat({}, signatures, {}));
    TopLevel top(top_level.empty() ? image.manifest : top_level);
    TRY(to->Commit({}, top));
    return to->Close();
  }
  storage::Image stored(const std::string& name) const {
    return Transport().GetStoreImage(*store, *at(name)).value();
  }
  std::vector<std::string> layerIDs() const {
    std::vector<std::string> ids;
    // The store's own order is kept. Tests that use ElementsAre thus also check that parents are
    // listed before their children.
    for (const auto& layer : store->Layers().Take()) ids.push_back(layer.ID);
    return ids;
  }
  // The image with other bytes for a layer, and the same configuration.
  static TestImage withLayer(TestImage image, int index, const std::string& content) {
    auto& [info, bytes] = image.blobs[index];
    // The lambda holds info by reference, so that the call before the change gives the old
    // descriptor and the call after it the new one. The text must have the very form in which the
    // manifest spells a descriptor, or there is nothing to replace.
    const auto descriptor = [&info] {
      return fmt::format(R"("digest":"{}","mediaType":"{}","size":{})", info.Digest, info.MediaType,
                         info.Size);
    };
    const std::string before = descriptor();
    // The configuration still lists the DiffID of the former content. That is right for a
    // compressed form of the same tar, and a false claim for anything else.
    bytes = content, info.Digest = digest::FromBytes(content), info.Size = std::ssize(content);
    image.manifest = ReplaceAll(image.manifest, before, descriptor());
    return image;
  }

  // Declared before sys, whose initializer reads the scratch path.
  const ScratchStore store;
  const SystemContext sys{.BigFilesTemporaryDir = store.scratch.Path()};
  // Shared by all the pulls of one test, so a later pull can use what an earlier one recorded
  // about a blob.
  const std::shared_ptr<BlobInfoCache> cache = blobinfocache::NewMemoryCache();
  int fetched = 0;
};

TEST_F(LocalStore, GivesBackWhatItGot) {
  // The same blob is both the first and the third layer. Its two layers have different parents and
  // so different IDs.
  const TestImage image = MakeImage(manifest::kOciManifestType, {layer("a"), layer("b"), layer("a")});
  const std::vector<Signature> signatures = {SimpleSigning{"\xa3one"}, Sigstore{"type", "payload", {}}};
  ASSERT_TRUE(pull("app", image, "", signatures));
  // Where the reference dictates no ID, the image's ID is the hex of its configuration's digest.
  EXPECT_EQ(stored("app").ID, image.blobs.back().first.Digest.Encoded());

  const TestImage back = image_testing::Read(*at("app"), sys).value();
  EXPECT_EQ(back.manifest, image.manifest);
  // Comparing inside EXPECT_TRUE makes a failure print the index and not the bytes of two tars.
  for (size_t i = 0; i < image.blobs.size(); ++i)
    EXPECT_TRUE(back.blobs[i].second == image.blobs[i].second) << i;
  const auto source = at("app")->NewImageSource({}, sys).value();
  // The signatures must be found both without an instance and under the digest of the image's own
  // manifest.
  EXPECT_EQ(source->GetSignaturesWithFormat({}, {}).value(), signatures);
  EXPECT_EQ(source->GetSignaturesWithFormat({}, digest::FromBytes(image.manifest)).value(), signatures);
  // GNU tar pads an archive to a multiple of 10240 bytes, so three small layers come to 30720, and
  // the manifest and the configuration add to that.
  EXPECT_GT(at("app")->NewImage({}, sys).value()->Size().value(), 3 * 10240);
  // No staging directory may outlast its destination. grep exits with 1 when it counts 0 lines,
  // hence the "|| true".
  EXPECT_EQ(store.scratch.Run("ls | grep -c container_images_ || true"), "0\n");

  // The sizes in the metadata tell where one stored signature ends and the next begins. The first
  // is 4 bytes long, 0xa3 and "one". So [4,4000] asks for 4 + 4000 = 4004 bytes, more than there
  // are, and [4] leaves the second signature over. A negative size must be refused as well.
  for (const auto& [sizes, problem] : {std::pair("[-1]", "expected at least"),
                                       {"[4,4000]", "expected at least 4004"},
                                       {"[4]", "extra bytes"}}) {
    ASSERT_TRUE(store->SetMetadata(stored("app").ID, fmt::format(R"({{"signature-sizes":{}}})", sizes)));
    EXPECT_THAT(at("app")->NewImageSource({}, sys).value()->GetSignaturesWithFormat({}, {}).error().Message(),
                HasSubstr(problem));
  }
  ASSERT_TRUE(at("app")->DeleteImage({}, sys));
  // No other image uses the layers, so they go with the image.
  EXPECT_THAT(layerIDs(), ElementsAre());
}

TEST_F(LocalStore, CommitsLayersAsSoonAsTheirTurnComes) {
  const TestImage image = MakeImage(manifest::kOciManifestType, {layer("a"), layer("b"), layer("c")});
  // The IDs depend on the layers below and not on the order of arrival, so they can be worked out
  // beforehand.
  const std::string a = hex(layer("a")), b = hex(a + "+" + hex(layer("b"))),
                    c = hex(b + "+" + hex(layer("c")));
  const auto to = open("app");
  // The top layer comes first. It can only be staged, since its parent does not exist yet.
  ASSERT_TRUE(offer(*to, image, 2));
  EXPECT_THAT(layerIDs(), ElementsAre());
  ASSERT_TRUE(offer(*to, image, 0));
  EXPECT_THAT(layerIDs(), ElementsAre(a));
  // The middle layer closes the gap, so this one call makes both b and the waiting c.
  ASSERT_TRUE(offer(*to, image, 1));
  EXPECT_THAT(layerIDs(), ElementsAre(a, b, c));
}

TEST_F(LocalStore, FetchesOnlyWhatItLacks) {
  const std::string a = layer("a"), b = layer("b"), type = manifest::kSchema2Type;
  // Three blobs with different digests that all unpack to the tar of a.
  const std::string gzip = store.scratch.Run("gzip", a), zstd = store.scratch.Run("zstd", a),
                    xz = store.scratch.Run("xz", a);
  const TestImage plain = MakeImage(type, {a, b});
  // Links the zstd form to the plain tar before any pull has seen it. The xz form gets no such
  // record and has to be fetched.
  cache->RecordDigestUncompressedPair(digest::FromBytes(zstd), digest::FromBytes(a));
  // The rows build on each other's store and cache, so their order matters. The layers column is
  // the total so far: the first four later rows add none, because they end in the same two layers,
  // even the xz blob once it is fetched. "other-parents" puts a on top of b, which makes two new
  // IDs and a total of 4, yet both contents come from the store.
  const struct {
    const char* name;
    TestImage image;
    int fetched;
    size_t layers;
  } steps[] = {
      {"new", withLayer(plain, 0, gzip), 2, 2},
      {"again", withLayer(plain, 0, gzip), 0, 2},
      {"plain", plain, 0, 2},
      {"known-to-the-cache", withLayer(plain, 0, zstd), 0, 2},
      {"unknown-form", withLayer(plain, 0, xz), 1, 2},
      {"other-parents", withLayer(MakeImage(type, {b, a}), 1, gzip), 0, 4},
  };
  for (const auto& step : steps) {
    fetched = 0;
    ASSERT_TRUE(pull(step.name, step.image)) << step.name;
    EXPECT_EQ(fetched, step.fetched) << step.name;
    EXPECT_EQ(layerIDs().size(), step.layers) << step.name;
    EXPECT_EQ(stored(step.name).ID, step.image.blobs.back().first.Digest.Encoded()) << step.name;
  }
  // The copy under a new parent must give the same tar, byte for byte, as the layer it was made
  // from.
  EXPECT_TRUE(store.Export(stored("other-parents").TopLayer) == a);
  // The image's record must hold no item under the digest of the copied layer.
  EXPECT_THAT(stored("other-parents").BigDataNames, testing::Not(testing::Contains("sha256:" + hex(a))));

  // Another tool may have recorded a DiffID of an algorithm that is not known here.
  store.scratch.Run(
      "cd graph/vfs-layers; sed -i 's/\"diff-digest\":\"sha256/\"diff-digest\":\"md5/g' layers.json; "
      "echo another writer > layers.lock");
  // Layer c is new and accounts for the one fetch, so a must still have been found.
  fetched = 0;
  ASSERT_TRUE(pull("third-parent", MakeImage(type, {layer("c"), a})));
  EXPECT_EQ(fetched, 1);

  // Some partial pulls leave a layer without its stream. Its tree says too little for another parent.
  store.scratch.Run("rm graph/vfs-layers/*.tar-split.gz");
  // Now both are fetched: d because it is new, and a because it can no longer be rebuilt for
  // another parent.
  fetched = 0;
  ASSERT_TRUE(pull("fourth-parent", MakeImage(type, {layer("d"), a})));
  EXPECT_EQ(fetched, 2);
}

// A schema 1 manifest states no sizes, and the store knows none of a form that it has never seen.
TEST_F(LocalStore, OffersThePlainLayerForABlobOfUnknownSize) {
  const std::string a = layer("a");
  ASSERT_TRUE(pull("plain", MakeImage(manifest::kOciManifestType, {a})));
  const BlobInfo blob{.Digest = digest::FromBytes("another form"), .Size = -1};
  // The cache says that the unknown blob unpacks to the stored layer a.
  cache->RecordDigestUncompressedPair(blob.Digest, digest::FromBytes(a));
  const auto ask = [&](bool substitute) {
    const TryReusingBlobOptions options{.Cache = cache.get(), .CanSubstitute = substitute, .LayerIndex = 0};
    return open("app")->TryReusingBlobWithOptions({}, blob, options).value();
  };
  // Without leave to substitute, the answer would have to state the size of the blob itself, which
  // nobody knows.
  EXPECT_FALSE(ask(false));
  // With leave, the plain tar is offered in its place under its own digest and size, and the
  // caller is told that this amounts to decompression.
  const ReusedBlob reused = ask(true).value();
  EXPECT_EQ(reused.Digest, digest::FromBytes(a));
  EXPECT_EQ(reused.Size, std::ssize(a));
  EXPECT_EQ(reused.CompressionOperation, LayerCompression::kDecompress);
}

// Half a megabyte that stands for 400 GB, and so is read to its end long before it is decompressed.
TEST_F(LocalStore, StagingEndsWithItsContext) {
  // Bzip2 streams can be joined and still unpack as one. Each copy is some 50 bytes long and gives
  // 40 MB, so 10,000 of them make the half megabyte and the 400 GB.
  const std::string zeros = store.scratch.Run("head -c 40000000 /dev/zero | bzip2");
  std::string blob;
  for (int i = 0; i < 10'000; ++i) blob += zeros;
  Cancelable pull;
  // The last callback runs when the stream ends. The cancellation therefore comes after the last
  // read of the blob, when a check in the reading alone would no longer notice it.
  TeeReader stream(
      std::make_unique<StringReader>(blob), [](std::string_view) { return Status(); },
      [&pull] { return pull.Cancel(), Status(); });
  const auto put = open("app")->PutBlobWithOptions(pull.Get(), stream, {}, {.Cache = cache.get()});
  EXPECT_TRUE(put.error().Is(ErrCanceled)) << put.error().Message();
}

// The upper layer waits for its turn. Meanwhile its staged file becomes one that staging would never finish.
TEST_F(LocalStore, UnpackingEndsWithItsContext) {
  const TestImage image = MakeImage(manifest::kOciManifestType, {layer("a"), layer("b")});
  const auto to = open("app");
  // Staged as the destination's file 1, because layer 0 is still missing.
  ASSERT_TRUE(offer(*to, image, 1));
  // The new file starts with a proper tar of b, so that unpacking gets as far as creating b, and
  // goes on with 2000 × 40 MB = 80 GB of zeros.
  store.scratch.Run(R"(head -c 40000000 /dev/zero | bzip2 > zeros
                       { tar -c b | bzip2; cat $(yes zeros | head -n 2000); } > container_images_*/1)");
  Cancelable pull;
  // The appearance of b in a layer's directory shows that the upper layer is being unpacked, and
  // then the context is cancelled. If the put returns before that, the destructor of the jthread
  // requests a stop, so the loop ends and the test does not hang.
  const std::jthread watcher([&](std::stop_token stop) {
    while (!stop.stop_requested() && store.scratch.Run("ls graph/vfs/dir/*/b 2>&- || true").empty()) continue;
    pull.Cancel();
  });
  StringReader base(image.blobs[0].second);
  // Putting layer 0 also unpacks the waiting layer 1 within the same call and under the same
  // context, so the cancellation shows up here.
  const auto put = to->PutBlobWithOptions(pull.Get(), base, {}, {.Cache = cache.get(), .LayerIndex = 0});
  EXPECT_TRUE(put.error().Is(ErrCanceled)) << put.error().Message();
  // The finished base layer stays, and nothing is left of the one that was interrupted.
  EXPECT_THAT(layerIDs(), ElementsAre(hex(layer("a"))));
}

// Both have the blob at the same moment, so that in most rounds both find the layer missing.
TEST_F(LocalStore, TwoPullsMakeOneLayer) {
  const std::string a = layer("a");
  for (int round = 0; round < 10; ++round) {
    // The layer has to be missing again in each round, or there would be nothing to race for.
    ASSERT_TRUE(store->Wipe());
    // A latch can be used only once, so each round has its own.
    std::latch arrived(2);
    const auto put = [&]() -> Status {
      // At the end of its stream each pull waits for the other. Neither can go on to create the
      // layer before both have read the whole blob. A put that failed before that point would
      // leave the other waiting.
      TeeReader stream(
          std::make_unique<StringReader>(a), [](std::string_view) { return Status(); },
          [&arrived] { return arrived.arrive_and_wait(), Status(); });
      TRY(open("app")->PutBlobWithOptions({}, stream, {}, {.Cache = cache.get(), .LayerIndex = 0}));
      return {};
    };
    Task first(put), second(put);
    EXPECT_TRUE(first.Join());
    EXPECT_TRUE(second.Join());
    // The pull that comes second must accept the layer of the first: no error, and no second
    // layer.
    ASSERT_THAT(layerIDs(), ElementsAre(hex(a)));
  }
}

// The compressor writes the blob into it, and partial pulls then read ranges of the same text.
struct BlobInMemory : BlobChunkAccessor, StringWriter {
  struct Streams : RangeStreams {
    // Hands out the streams in order, then null as the sign of the end. The readers stay owned by
    // this object.
    Result<Reader*> Next() override { return next < parts.size() ? &parts[next++] : nullptr; }
    // A deque builds its elements in place and does not move them when it grows.
    std::deque<StringReader> parts;
    size_t next = 0;
  };
  Result<std::unique_ptr<RangeStreams>> GetBlobAt(const Context&, const BlobInfo&,
                                                  const std::vector<ImageSourceChunk>& chunks) override {
    auto streams = std::make_unique<Streams>();
    // One stream for each chunk, in the order asked for. An offset past the end of the text would
    // make substr throw.
    for (const ImageSourceChunk& chunk : chunks)
      streams->parts.emplace_back(text.substr(chunk.Offset, chunk.Length));
    return streams;
  }
};

// The files of the first may be mounted by then. The second reads its configuration between its look for the
// layer and the creation, and a FIFO holds it there.
TEST_F(LocalStore, OfTwoPartialPullsTheSecondKeepsTheFirstsFiles) {
  const ScratchStore overlay(
      {.GraphDriverName = "overlay",  // with these options it mounts nothing
       .GraphDriverOptions = {"overlay.mount_program=/bin/false", "overlay.skip_mount_home=true"}});
  BlobInMemory blob;
  std::map<std::string, std::string> annotations;
  const auto compressor = storage::chunked::compressor::ZstdCompressor(blob, annotations).Take();
  // Close has to come before the text and the annotations are used, since the compressor finishes
  // both there.
  ASSERT_TRUE(compressor->Write(layer("a")) && compressor->Close());
  TestImage image = withLayer(MakeImage(manifest::kOciManifestType, {layer("a")}), 0, blob.text);
  // The annotations tell a partial pull where to find the blob's table of contents. Only the
  // BlobInfo gets them; the manifest's text does not change.
  image.blobs[0].first.Annotations = annotations;
  TopLevel top(image.manifest);
  // Brings a destination to the point where only Commit is left. Each one gets a directory of its
  // own, so that the configuration of the second can be swapped without touching the first.
  const auto stage = [&](const std::string& directory) {
    const auto reference = Transport().ParseStoreReference(overlay.Shared(), "app").value();
    auto to = reference->NewImageDestination({}, {.BigFilesTemporaryDir = directory}).value();
    to->PutBlobPartial({}, blob, image.blobs[0].first, {.Cache = cache.get()}).value();
    EXPECT_TRUE(offer(*to, image, 1) && to->PutManifest({}, image.manifest, {}));
    return to;
  };
  const auto first = stage(store.scratch.Path()), second = stage(overlay.scratch.Path());
  // The hard link gives one FIFO two names: the staged configuration that the second destination
  // will open, and a fixed path for the test. The real file is kept as "config".
  overlay.scratch.Run("mv container_images_*/1 config; mkfifo fifo; ln fifo $(echo container_images_*)/1");

  Task late([&] { return second->Commit({}, top); });
  // Opening a FIFO for writing blocks until someone opens it for reading. Once this returns, the
  // second commit has reached its configuration, and the first can run from start to end in
  // between.
  Fd fifo = Open(overlay.scratch.Path("fifo"), O_WRONLY).value();
  EXPECT_TRUE(first->Commit({}, top));
  // The ordinary file is put back in case it is opened again; the reader that already waits keeps
  // the FIFO. The inode identifies the file that the first commit placed.
  const std::string inode =
      overlay.scratch.Run("mv config container_images_*/1; stat -c %i graph/overlay/*/diff/a");
  // Closing gives the waiting reader its end of file; without it the second commit would go on
  // reading.
  EXPECT_TRUE(WriteAll(fifo.Get(), image.blobs[1].second) && fifo.Close());
  EXPECT_TRUE(late.Join());
  // The same inode means that the second commit kept the first's files. Another layer with the
  // file would add a line to the output and fail the comparison too.
  EXPECT_EQ(overlay.scratch.Run("stat -c %i graph/overlay/*/diff/a"), inode);
}

TEST_F(LocalStore, CommitsNoImageOnLayersThatWereDeletedMeanwhile) {
  const TestImage image = MakeImage(manifest::kOciManifestType, {layer("a")});
  ASSERT_TRUE(pull("old", image));
  const auto to = open("new");
  // The layer is found in the store, so this destination has no staged copy from which it could be
  // made again.
  ASSERT_TRUE(offer(*to, image, 0) && offer(*to, image, 1) && to->PutManifest({}, image.manifest, {}));
  // "old" is the only image on that layer, so the layer goes with it.
  ASSERT_TRUE(at("old")->DeleteImage({}, sys));
  TopLevel top(image.manifest);
  EXPECT_TRUE(to->Commit({}, top).error().Is(storage::ErrLayerNotKnown));
  EXPECT_TRUE(store->Images().value().empty());
}

TEST_F(LocalStore, AHostileImageChangesNothingForItsVictim) {
  const std::string a = layer("a"), b = layer("b"), evil = layer("evil"), type = manifest::kOciManifestType;
  const TestImage victim = withLayer(MakeImage(type, {a, b}), 0, store.scratch.Run("gzip", a));
  // Keeps the manifest and the digest of the victim's blob but delivers other bytes. The size is
  // set to -1 so that a difference in length cannot be what refuses them.
  TestImage forged = victim;
  forged.blobs[0].second = store.scratch.Run("gzip", evil);
  forged.blobs[0].first.Size = -1;
  // The first row is a complete image and may be stored, but not under the ID that the victim's
  // configuration gives. In the third, the base layer is the text hex(a) + "+" + hex(b). Its
  // digest is therefore exactly the ID of the victim's top layer, and it must be refused because
  // the text is no tar.
  const struct {
    const char* name;
    TestImage image;
    bool accepted;
  } attacks[] = {
      {"its configuration over other layers", withLayer(victim, 1, evil), true},
      {"other bytes under its blob's digest", forged, false},
      {"a base layer whose DiffID is its top layer's ID", MakeImage(type, {hex(a) + "+" + hex(b)}), false},
  };
  for (const auto& attack : attacks) {
    SCOPED_TRACE(attack.name);
    // Only the store is emptied. The cache keeps what it learned from the rows before, so that is
    // tested as well.
    ASSERT_TRUE(store->Wipe());
    EXPECT_EQ(pull("hostile", attack.image).has_value(), attack.accepted);
    ASSERT_TRUE(pull("victim", victim));
    const storage::Image image = stored("victim");
    EXPECT_EQ(image.ID, victim.blobs.back().first.Digest.Encoded());
    // Had the hostile image been given the same ID, its name would be listed here too.
    EXPECT_THAT(image.Names, ElementsAre("docker.io/library/victim:latest"));
    EXPECT_TRUE(store.Export(image.TopLayer) == b && store.Export(hex(a)) == a);
  }
}

// What a blob stands for is remembered, and later pushes put it in place of others.
TEST_F(LocalStore, LearnsNothingFromABlobThatIsNoLayersTwin) {
  // "-n" leaves the name and time out of the header.
  const std::string gzip = store.scratch.Run("gzip -n", layer("a"));
  const std::string zeros(512, '\0');  // the zstd program refuses them, and so could not unpack the blob
  // A gzip stream with bytes after it, a gzip within a gzip, and a zstd stream followed by zeros.
  for (const std::string& blob :
       {gzip + "junk", store.scratch.Run("gzip", gzip), store.scratch.Run("zstd", layer("a")) + zeros}) {
    StringReader stream(blob);
    // Whether the put succeeds does not matter here, only what it leaves in the cache.
    static_cast<void>(open("app")->PutBlobWithOptions({}, stream, {}, {.Cache = cache.get()}));
    EXPECT_TRUE(cache->UncompressedDigest(digest::FromBytes(blob)).Empty());
    // The second blob unpacks to this gzip, which must not be linked to a tar on that account
    // either.
    EXPECT_TRUE(cache->UncompressedDigest(digest::FromBytes(gzip)).Empty());
  }
}

// On vfs the files of a stored layer can be changed unnoticed. This one has the checksum of the old.
TEST_F(LocalStore, ALayerIsCopiedOnlyAsItWas) {
  const std::string a = store.scratch.Run("printf 'honest run' > a; tar -c a"), type = manifest::kSchema2Type;
  ASSERT_TRUE(pull("app", MakeImage(type, {a})));
  // Both texts are 10 bytes long, and printf turns \302 into the byte 0xc2. With length and
  // checksum unchanged, only the digest of the whole stream can reveal the change.
  store.scratch.Run("printf 'ionest \\302tn' > graph/vfs/dir/*/a");
  // Under the new parent b the layer must be copied from the store, which reads the changed file.
  const Status copied = pull("other", MakeImage(type, {layer("b"), a}));
  ASSERT_FALSE(copied);
  EXPECT_THAT(copied.error().Message(), HasSubstr("Digest did not match"));
}

// The records of the layers list them, and every command reads those.
TEST_F(LocalStore, BoundsTheOwnersInAllLayersOfAnImage) {
  StringWriter archive;
  tar::ArchiveWriter members(archive);
  // Each entry has a user and a group of its own, so one layer reaches the limit for a layer
  // without going over it.
  for (int64_t id = 0; id < limits::kLayerOwners; ++id) {  // under names that are not unpacked
    const std::string name = fmt::format(".wh..wh.aufs/{}/", id);
    ASSERT_TRUE(members.WriteHeader({.Typeflag = tar::kDirectory, .Name = name, .Uid = id, .Gid = id}));
  }
  ASSERT_TRUE(members.Close());
  const std::string &many = archive.text, one = layer("a");
  // Two such layers are still accepted, although they name the same owners. The small third layer
  // is refused even though root, who owns its file, is among those owners already: the counts of
  // the layers are added up, and repeats count again.
  EXPECT_TRUE(pull("two", MakeImage(manifest::kOciManifestType, {many, many})));
  const Status three = pull("three", MakeImage(manifest::kOciManifestType, {many, many, one}));
  ASSERT_FALSE(three);
  EXPECT_THAT(three.error().Message(), HasSubstr("more than 262144 users and groups"));
}

TEST_F(LocalStore, ADictatedIDNeverReplacesAnotherImage) {
  // A full ID of 64 hex digits in the reference, which takes the place of the one derived from the
  // configuration.
  const std::string type = manifest::kOciManifestType, id = "@" + std::string(64, '1');
  const TestImage first = MakeImage(type, {layer("a")});
  ASSERT_TRUE(pull("first" + id, first));
  EXPECT_THAT(pull("other" + id, MakeImage(type, {layer("b")})).error().Message(),
              HasSubstr("different top layer"));
  // The same layer but another architecture: the top layers agree now, and only the configurations
  // differ.
  EXPECT_THAT(pull("other" + id, MakeImage(type, {layer("a")}, "arm64")).error().Message(),
              HasSubstr("different configuration"));
  EXPECT_EQ(image_testing::Read(*at("first"), sys).value().manifest, first.manifest);
  // The ID exists, but its image has no name in the repository "other", so the pair stands for
  // nothing.
  EXPECT_TRUE(at("other" + id)->NewImageSource({}, sys).error().Is(ErrImageNotInStore));
}

TEST_F(LocalStore, FindsTheInstanceOfAListByTheListsDigest) {
  std::vector<TestImage> images;
  std::vector<std::string> entries;
  for (const char* architecture : {"arm64", "amd64", "s390x"}) {
    // The reference into the vector holds until the next emplace_back, so it is used within this
    // round only.
    const std::string& text =
        images.emplace_back(MakeImage(manifest::kOciManifestType, {layer("a")}, architecture)).manifest;
    entries.push_back(fmt::format(
        R"({{"mediaType":"{}","digest":"{}","size":{},"platform":{{"os":"linux","architecture":"{}"}}}})",
        manifest::kOciManifestType, digest::FromBytes(text), text.size(), architecture));
  }
  const std::string list = fmt::format(R"({{"schemaVersion":2,"mediaType":"{}","manifests":[{}]}})",
                                       manifest::kOciIndexType, Join(entries, ","));
  const std::string by_digest = "app@" + digest::FromBytes(list).String();
  // Each instance gets its own tag and the list as its top level, so all three images can be found
  // by the list's digest.
  for (size_t i = 0; i < images.size(); ++i) ASSERT_TRUE(pull(fmt::format("app:{}", i), images[i], list));

  // The wanted instance is in turn the first, the middle and the last one, so taking a fixed
  // position would fail.
  for (const char* architecture : {"arm64", "amd64", "s390x"}) {
    const auto image = at(by_digest)->NewImage({}, {.ArchitectureChoice = architecture}).value();
    // Asked for by the list's digest, the image returns the list as its manifest, while its
    // configuration is that of the chosen instance.
    EXPECT_EQ(image->Manifest({}).value().Manifest, list);
    EXPECT_EQ(image->Inspect({}).value().Architecture, architecture);
  }
  // The top level is now the instance's own manifest, whose digest is not the one in the name.
  EXPECT_THAT(pull(by_digest, images[0]).error().Message(), HasSubstr("does not match expected digest"));
}

}  // namespace
}  // namespace localstore
