/*
 * Tests the transport on real directories: what writing leaves in index.json and the blob
 * directory, which entry a reference chooses, what deletion removes or must keep, and how layers
 * are fetched from elsewhere. Most tests write images through the fixture, or lay out index and
 * blobs by hand for states that a normal write does not produce, then act through a reference and
 * compare the files on disk. The compact text from Entries stands for the index in many of the
 * checks.
 */
#include "image/oci/layout/layout.h"

#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/file.h"
#include "base/json.h"
#include "base/limits.h"
#include "base/path.h"
#include "base/text.h"
#include "image/manifest/manifest.h"
#include "image/manifest/oci_types.h"
#include "image/manifest/schema1.h"
#include "tests/support/http_server.h"
#include "tests/support/images.h"
#include "tests/support/message.h"

namespace oci::layout {
namespace {

using image_testing::MakeImage;
using image_testing::TestImage;

// Each test gets its own temporary directory. The layout below it does not exist until the first
// write, so tests also cover its creation.
class LayoutTest : public testing::Test {
 protected:
  ImageReferencePtr Reference(const std::string& image) const { return *NewReference(layout_, image); }
  Status Write(const std::string& image, const TestImage& content, const SystemContext& sys = {}) const {
    return image_testing::Write(*Reference(image), content, sys);
  }
  std::string BlobPath(const digest::Digest& digest) const {
    return layout_ + "/blobs/sha256/" + std::string(digest.Encoded());
  }
  // Takes the content of a blob, not its digest, and looks only in the layout's own sha256
  // directory.
  bool Holds(const std::string& blob) const { return Exists(BlobPath(digest::FromBytes(blob))).has_value(); }
  manifest::ImageIndex Index() const {
    return *json::Decode<manifest::ImageIndex>(*ReadFile(layout_ + "/index.json", 1 << 20));
  }
  // "name=manifest digest's first digits" for each entry.
  std::string Entries() const {
    // An entry without a name gives "=one". The index must hold an array and not null, and each
    // manifest must have been made by Image, or names_.at throws.
    std::string out;
    // Kept in a variable, because the loop refers into it and a temporary would be gone before the
    // first step.
    const auto index = Index();
    for (const auto& entry : *index.Manifests) {
      const auto name = entry.Annotations.find("org.opencontainers.image.ref.name");
      out += (out.empty() ? "" : " ") + (name == entry.Annotations.end() ? "" : name->second) + "=" +
             names_.at(entry.Digest);
    }
    return out;
  }
  // `name` is the label that Entries prints for this manifest. It is not the name in the index,
  // which Write gets separately.
  TestImage Image(const std::string& name, const std::vector<std::string>& layers) {
    TestImage image = MakeImage(manifest::kOciManifestType, layers, name);
    names_[digest::FromBytes(image.manifest)] = name;
    return image;
  }
  // Writes an index by hand.
  void PutIndex(const std::string& entries) const {
    ASSERT_TRUE(MkdirAll(layout_, 0755));
    ASSERT_TRUE(AtomicWriteFile(layout_ + "/index.json",
                                R"({"schemaVersion":2,"manifests":[)" + entries + "]}", 0640));
  }
  // Returns the digest as text, ready to be put into an entry.
  std::string PutBlob(const std::string& content) const {
    const digest::Digest digest = digest::FromBytes(content);
    EXPECT_TRUE(MkdirAll(layout_ + "/blobs/sha256", 0755));
    EXPECT_TRUE(AtomicWriteFile(BlobPath(digest), content, 0644));
    return digest.String();
  }

  TemporaryDirectory temporary_ = *TemporaryDirectory::New("", "oci-test");
  // Built from temporary_, so it has to be declared after it.
  const std::string layout_ = temporary_.Path() + "/layout";
  std::map<digest::Digest, std::string> names_;
};

// The size is 1 whatever the blob holds, so tests that use this also show that reading and
// deleting do not depend on it.
std::string entry(const std::string& type, const std::string& digest, const std::string& name = "") {
  const std::string annotations =
      name.empty() ? "" : R"(,"annotations":{"org.opencontainers.image.ref.name":")" + name + "\"}";
  return fmt::format(R"({{"mediaType":"{}","digest":"{}","size":1{}}})", type, digest, annotations);
}

// The new image shares a layer with "old", and "old" is deleted before the new one is committed.
// As the index does not list the new image yet, the deletion takes the layer, and Commit has to
// notice. One round reuses the layer, the other writes it.
TEST_F(LayoutTest, CommitsNoImageWhoseBlobsWereDeleted) {
  for (const bool reuse : {true, false}) {
    const TestImage old = Image("old", {"shared"});
    ASSERT_TRUE(Write("old", old));
    TestImage image = Image("new", {"shared"});
    const auto destination = *Reference("new")->NewImageDestination({}, {});
    if (reuse) {
      ASSERT_TRUE(*destination->TryReusingBlobWithOptions({}, image.blobs[0].first, {}));
      // Otherwise Put would write the layer after all, and this round would test the same as the
      // other.
      image.blobs.erase(image.blobs.begin());
    }
    ASSERT_TRUE(image_testing::Put(*destination, image));
    ASSERT_TRUE(Reference("old")->DeleteImage({}, {}));
    EXPECT_FALSE(destination->Commit({}, image_testing::NoImage())) << reuse;
    // Neither image is listed: the old one was deleted and the new one never got in.
    EXPECT_EQ(Entries(), "");
  }
}

// Compares the files byte for byte, so a change in field order or spacing of the JSON shows here.
TEST_F(LayoutTest, NewLayout) {
  const TestImage image = Image("one", {"layer"});
  ASSERT_TRUE(Write("app:1.0", image));
  const digest::Digest digest = digest::FromBytes(image.manifest);
  EXPECT_EQ(*ReadFile(layout_ + "/oci-layout", 100), R"({"imageLayoutVersion":"1.0.0"})");
  EXPECT_EQ(*ReadFile(layout_ + "/index.json", 1000),
            fmt::format(R"({{"schemaVersion":2,"manifests":[{{"mediaType":"{}","digest":"{}","size":{},)"
                        R"("annotations":{{"org.opencontainers.image.ref.name":"app:1.0"}}}}]}})",
                        manifest::kOciManifestType, digest, image.manifest.size()));
  // An empty name finds the image although its entry is called "app:1.0", because it is the only
  // one.
  const auto read = image_testing::Read(*Reference(""));
  ASSERT_TRUE(read) << read.error().Message();
  EXPECT_EQ(read->manifest, image.manifest);
  // The three are "blobs", "index.json" and "oci-layout"; locking leaves no file of its own
  // either.
  EXPECT_EQ(ReadDirectory(layout_)->size(), 3u);  // nothing temporary
}

TEST_F(LayoutTest, NamesMove) {
  const TestImage one = Image("one", {"layer"}), two = Image("two", {"layer"});
  ASSERT_TRUE(Write("a", one) && Write("a", one));
  EXPECT_EQ(Entries(), "a=one");
  // The entry of "one" loses the name "a" but stays in first place, and "two" is appended.
  ASSERT_TRUE(Write("a", two));
  EXPECT_EQ(Entries(), "=one a=two");
  // "b" takes over the unnamed entry in first place. By then no unnamed entry of "one" is left, so
  // "c" is appended, and the write without a name appends another.
  ASSERT_TRUE(Write("b", one) && Write("c", one) && Write("", one));
  EXPECT_EQ(Entries(), "b=one a=two c=one =one");

  const std::string old = entry(manifest::kOciManifestType, digest::FromBytes(one.manifest).String(), "a");
  // An index that lists the same name twice: both entries must lose it, or "a" would still be
  // ambiguous after the write.
  PutIndex(old + "," + old);
  ASSERT_TRUE(Write("a", two));
  EXPECT_EQ(Entries(), "=one =one a=two");
}

// The destination for "a" is opened while there is no index at all, and "b" is written before it
// commits. Commit must add to the index of that moment and not to the one seen on opening.
TEST_F(LayoutTest, KeepsWhatOthersAddMeanwhile) {
  const TestImage one = Image("one", {"layer"}), two = Image("two", {"layer"});
  const auto slow = Reference("a")->NewImageDestination({}, {});
  ASSERT_TRUE(Write("b", two));
  // The manifest's blobs are not put here. Commit checks only what went through this destination,
  // so it succeeds without them.
  ASSERT_TRUE((*slow)->PutManifest({}, one.manifest, {}));
  ASSERT_TRUE((*slow)->Commit({}, image_testing::NoImage()));
  EXPECT_EQ(Entries(), "b=two a=one");
}

TEST_F(LayoutTest, EmptyCommit) {
  const auto destination = Reference("")->NewImageDestination({}, {});
  ASSERT_TRUE((*destination)->Commit({}, image_testing::NoImage()));
  // Null because no entry was ever added; deleting the last image leaves an empty array instead,
  // as DeletesWhatNoOtherImageUses shows.
  EXPECT_EQ(*ReadFile(layout_ + "/index.json", 100), R"({"schemaVersion":2,"manifests":null})");
  const std::vector<Signature> one = {SimpleSigning{"x"}};
  EXPECT_TRUE((*destination)->PutSignaturesWithFormat({}, {}, {}));
  EXPECT_EQ((*destination)->PutSignaturesWithFormat({}, one, {}).error().Message(),
            "Pushing signatures for OCI images is not supported");
}

TEST_F(LayoutTest, ChoosesTheImage) {
  const std::string image = PutBlob("{}");
  const std::string oci = entry(manifest::kOciManifestType, image, "a");
  const std::string docker = entry(manifest::kSchema2Type, image, "a"), other = entry("x/y", image, "a");
  // `want` is the media type of the chosen entry or the error message. A reference without a name
  // needs exactly one entry and takes any type. One with a name skips "x/y" and prefers the OCI
  // manifest to the Docker one, although that comes first in the index.
  const struct {
    std::string entries, name, want;
  } cases[] = {
      {"", "", "more than one image in oci, choose an image"},
      {oci + "," + docker, "", "more than one image in oci, choose an image"},
      {other, "", "x/y"},
      {other + "," + docker + "," + oci, "a", manifest::kOciManifestType},
      {other + "," + docker, "a", manifest::kSchema2Type},
      {other, "a", "reference \"a\" matches unsupported manifest MIME types [\"x/y\"]"},
      {oci, "b", "no descriptor found for reference \"b\""},
  };
  for (const auto& c : cases) {
    PutIndex(c.entries);
    const auto source = Reference(c.name)->NewImageSource({}, {});
    EXPECT_EQ(source ? (*source)->GetManifest({}, {})->MIMEType : source.error().Message(), c.want);
    // Only a name that no entry has counts as not found; a name with nothing but unsupported types
    // is a different error.
    EXPECT_EQ(!source && source.error().As<ImageNotFoundError>(), c.name == "b");
  }
}

TEST_F(LayoutTest, ServesNoManifestUnderAnotherDigest) {
  const std::string plain = R"({"schemaVersion":1,"name":"a"})";
  const std::string with_signature = *manifest::AddDummyV2S1Signature(plain);
  // A signed schema 1 manifest is named by the digest of its content without the signature, so the
  // third case is served although its bytes hash to something else. The fourth is the reverse: the
  // file lacks the signature that is part of the hashed bytes.
  const struct {
    std::string manifest;
    digest::Digest name;
    bool served;
  } cases[] = {
      {plain, digest::FromBytes(plain), true},
      {plain, digest::FromBytes(plain, digest::kSha512), true},
      {with_signature, digest::FromBytes(plain), true},
      {plain, digest::FromBytes(with_signature), false},
  };
  for (const auto& c : cases) {
    // The directory follows the algorithm, since the second case uses SHA-512 and BlobPath knows
    // only sha256.
    const std::string directory = layout_ + "/blobs/" + std::string(c.name.Algorithm());
    ASSERT_TRUE(MkdirAll(directory, 0755));
    ASSERT_TRUE(AtomicWriteFile(directory + "/" + std::string(c.name.Encoded()), c.manifest, 0644));
    PutIndex(entry(manifest::kSignedSchema1Type, c.name.String()));
    EXPECT_EQ((*Reference("")->NewImageSource({}, {}))->GetManifest({}, {}).has_value(), c.served)
        << c.name.String();
    // Deletion has to work for each case, also for the one whose manifest is not served, or such
    // an image could never be removed.
    EXPECT_TRUE(Reference("")->DeleteImage({}, {}));
  }
}

// Some megabytes that would take a hundred times as much memory.
TEST_F(LayoutTest, RefusesAnIndexOfCountlessValues) {
  // A list of n empty strings takes 3n - 1 characters, so reaching three times the limit means
  // more values than allowed. Doubling from one string, it passes 4000000 at 4194304 strings,
  // about 12.6 million characters.
  std::string urls = R"("")";
  while (urls.size() < 3 * limits::kOCILayoutValues) urls += "," + urls;
  PutIndex(R"({"urls":[)" + urls + "]}");
  EXPECT_EQ(Reference("")->NewImageSource({}, {}).error().Message(),
            "reading " + layout_ + "/index.json: more than 4000000 values");
}

TEST_F(LayoutTest, DeletesWhatNoOtherImageUses) {
  const TestImage one = Image("one", {"shared", "mine"}), two = Image("two", {"shared"});
  ASSERT_TRUE(Write("a", one) && Write("b", two));
  // Access other than the default, and an index behind a symbolic link, show that deletion writes
  // to where the link leads and keeps the mode.
  ASSERT_EQ(chmod((layout_ + "/index.json").c_str(), 0640), 0);
  ASSERT_EQ(rename((layout_ + "/index.json").c_str(), (temporary_.Path() + "/real").c_str()), 0);
  ASSERT_EQ(symlink("../real", (layout_ + "/index.json").c_str()), 0);

  ASSERT_TRUE(Reference("a")->DeleteImage({}, {}));
  EXPECT_EQ(Entries(), "b=two");
  EXPECT_TRUE(Holds("shared") && Holds(two.manifest));
  EXPECT_FALSE(Holds("mine") || Holds(one.manifest) || Holds(one.blobs.back().second));
  struct stat status;
  // lstat does not follow links, so this proves that "real" is still a regular file with mode
  // 0640.
  ASSERT_EQ(lstat((temporary_.Path() + "/real").c_str(), &status), 0);
  EXPECT_EQ(status.st_mode, S_IFREG | 0640u);

  ASSERT_TRUE(Reference("b")->DeleteImage({}, {}));
  // Deletion leaves an empty array and a final line break, unlike the text that Commit writes.
  EXPECT_EQ(*ReadFile(layout_ + "/index.json", 100), "{\"schemaVersion\":2,\"manifests\":[]}\n");
  EXPECT_TRUE(ReadDirectory(layout_ + "/blobs/sha256")->empty());
  EXPECT_TRUE(Reference("b")->DeleteImage({}, {}).error().As<ImageNotFoundError>());
}

// They get there by copies that may not change the manifest.
TEST_F(LayoutTest, DeletesDockerImages) {
  // Three of the layers are each shared with another kind of manifest: "one" with a Docker image,
  // "two" with an instance in a list, "three" with a schema 1 image. Only "mine" may go along with
  // this image.
  const TestImage oci = Image("oci", {"one", "two", "three", "mine"});
  const TestImage docker = MakeImage(manifest::kSchema2Type, {"one"}, "docker");
  const TestImage instance = MakeImage(manifest::kSchema2Type, {"two"}, "instance");
  ASSERT_TRUE(Write("oci", oci) && Write("docker", docker) && Write("instance", instance));
  // Listed but absent, as when just one platform of a list was copied. Deletion must accept the
  // gap.
  const digest::Digest never_copied = digest::FromBytes("another platform");
  const std::string list =
      PutBlob(R"({"manifests":[)" + entry(manifest::kSchema2Type, never_copied.String()) + "," +
              entry(manifest::kSchema2Type, digest::FromBytes(instance.manifest).String()) + "]}");
  const std::string schema1 = PutBlob(R"({"schemaVersion":1,"fsLayers":[{"blobSum":")" +
                                      digest::FromBytes("three").String() + "\"}]}");
  // Replaces the index that the writes left, so that the instance can be reached only through the
  // list and no longer by an entry of its own.
  PutIndex(entry(manifest::kOciManifestType, digest::FromBytes(oci.manifest).String(), "oci") + "," +
           entry(manifest::kSchema2Type, digest::FromBytes(docker.manifest).String(), "docker") + "," +
           entry(manifest::kSchema2ListType, list, "list") + "," +
           entry(manifest::kSignedSchema1Type, schema1, "schema1"));

  // While an instance cannot be read, nobody can tell which blobs it shares, so deleting "oci" has
  // to fail and not guess.
  ASSERT_TRUE(MkdirAll(BlobPath(never_copied), 0755));  // it is there, but what it needs cannot be read
  EXPECT_FALSE(Reference("oci")->DeleteImage({}, {}));
  ASSERT_TRUE(RemoveAll(BlobPath(never_copied)));
  ASSERT_TRUE(Reference("oci")->DeleteImage({}, {}));
  EXPECT_TRUE(Holds("one") && Holds("two") && Holds("three"));
  EXPECT_FALSE(Holds("mine"));
  for (const char* name : {"docker", "list", "schema1"}) {
    const Status deleted = Reference(name)->DeleteImage({}, {});
    EXPECT_EQ(MessageOf(deleted), "") << name;
  }
  // The instance's blobs are gone too, so deleting the list followed it down to its layers.
  EXPECT_TRUE(ReadDirectory(layout_ + "/blobs/sha256")->empty());
}

// A layout must stay usable when a deletion fails halfway, and the image must still be there.
TEST_F(LayoutTest, FailedDeletionKeepsTheImage) {
  const TestImage one = Image("one", {"mine"}), two = Image("two", {"other"});
  ASSERT_TRUE(Write("a", one) && Write("b", two));
  const std::string stubborn = BlobPath(digest::FromBytes("mine"));  // a directory is not removed like a blob
  // The directory has something in it, so it cannot be removed as an empty one either.
  ASSERT_TRUE(RemoveAll(stubborn) && MkdirAll(stubborn + "/x", 0755));
  EXPECT_FALSE(Reference("a")->DeleteImage({}, {}));
  EXPECT_EQ(Entries(), "a=one b=two");
  EXPECT_TRUE(Holds(one.manifest));
  ASSERT_TRUE(Reference("b")->DeleteImage({}, {}));
  ASSERT_TRUE(RemoveAll(stubborn));
  // The blob is gone by now. Deletion succeeds all the same, so one that broke off can be
  // repeated.
  ASSERT_TRUE(Reference("a")->DeleteImage({}, {}));

  // An index that cannot be written anew: its name leaves no room for that of a temporary file.
  ASSERT_TRUE(Write("a", one));
  // 255 bytes is the usual limit for a file name, so a longer temporary name beside it cannot be
  // created.
  const std::string index = layout_ + "/index.json", real = layout_ + "/" + std::string(255, 'i');
  ASSERT_EQ(rename(index.c_str(), real.c_str()), 0);
  ASSERT_EQ(symlink(real.c_str(), index.c_str()), 0);
  EXPECT_FALSE(Reference("a")->DeleteImage({}, {}));
  // The new index is prepared before any blob is removed, so this failure costs nothing.
  EXPECT_TRUE(Holds("mine"));
}

TEST_F(LayoutTest, NothingChangesAfterTheContext) {
  ASSERT_TRUE(Write("a", Image("one", {"layer"})));
  Cancelable caller;
  caller.Cancel();
  EXPECT_TRUE(Reference("a")->DeleteImage(caller.Get(), {}).error().Is(ErrCanceled));
  EXPECT_TRUE(Holds("layer"));

  // Nor does anybody wait for the index any longer.
  const Fd somebody = *Open(layout_, O_RDONLY | O_DIRECTORY);
  // flock belongs to the open file, so this lock shuts out the calls below even within the same
  // process. Without the check of the context they would block forever.
  ASSERT_EQ(flock(somebody.Get(), LOCK_EX), 0);
  EXPECT_TRUE(Reference("a")->DeleteImage(caller.Get(), {}).error().Is(ErrCanceled));
  // Opening a destination does not wait for the lock; only Commit takes it.
  const auto destination = *Reference("b")->NewImageDestination({}, {});
  EXPECT_TRUE(destination->Commit(caller.Get(), image_testing::NoImage()).error().Is(ErrCanceled));
  EXPECT_EQ(Entries(), "a=one");
}

TEST_F(LayoutTest, NestedIndexes) {
  const TestImage image = Image("one", {"layer"});
  ASSERT_TRUE(Write("flat", image));
  const std::string manifest = digest::FromBytes(image.manifest).String();
  // Each level lists the one below twice: 2^40 ways to the image.
  std::string top = entry(manifest::kOciManifestType, manifest);
  // Walking each path would never end, so the test finishes only if deletion visits each digest
  // once.
  for (int level = 0; level < 40; ++level) {
    const std::string index = PutBlob(R"({"schemaVersion":2,"manifests":[)" + top + "," + top + "]}");
    top = entry(manifest::kOciIndexType, index);
  }
  // One that lists itself: its file does not have the digest of its name.
  const std::string self = "sha256:" + std::string(64, 'f');
  ASSERT_TRUE(AtomicWriteFile(BlobPath(digest::Digest(self)),
                              R"({"manifests":[)" + entry(manifest::kOciIndexType, self) + "]}", 0644));
  // Drops the closing brace of the outermost entry to append the name, which brings its own brace.
  const std::string deep =
      top.substr(0, top.size() - 1) + R"(,"annotations":{"org.opencontainers.image.ref.name":"deep"}})";
  PutIndex(entry(manifest::kOciManifestType, manifest, "flat") + "," + deep + "," +
           entry(manifest::kOciIndexType, self, "self"));
  ASSERT_TRUE(Reference("self")->DeleteImage({}, {}));
  ASSERT_TRUE(Reference("deep")->DeleteImage({}, {}));
  // What is left belongs to "flat": its layer, its config and its manifest. All 40 indexes and the
  // one that lists itself are gone.
  EXPECT_EQ(ReadDirectory(layout_ + "/blobs/sha256")->size(), 3u);
  EXPECT_TRUE(image_testing::Read(*Reference("flat")));

  // What an entry of unknown type needs cannot be told, so deleting any image is refused before a
  // blob is touched.
  PutIndex(entry(manifest::kOciManifestType, manifest, "flat") + "," + entry("x/y", manifest));
  EXPECT_EQ(Reference("flat")->DeleteImage({}, {}).error().Message(),
            "unsupported mediaType in index: \"x/y\"");
  EXPECT_TRUE(Holds("layer"));
}

TEST_F(LayoutTest, SharedBlobDirectory) {
  SystemContext sys;
  sys.OCISharedBlobDirPath = temporary_.Path() + "/shared";
  const TestImage image = Image("one", {"layer"});
  ASSERT_TRUE(Write("a", image, sys));
  // The directory is made even though the blobs go elsewhere.
  EXPECT_TRUE(ReadDirectory(layout_ + "/blobs")->empty());
  EXPECT_TRUE(image_testing::Read(*Reference("a"), sys));
  ASSERT_TRUE(Reference("a")->DeleteImage({}, sys));
  // Layer, config and manifest all stay, because this layout cannot know which other layouts use
  // them.
  EXPECT_EQ(ReadDirectory(sys.OCISharedBlobDirPath + "/sha256")->size(), 3u);
}

// A layout may have its blobs by a link to ours, or share its own.
TEST_F(LayoutTest, DeletesNothingOfOtherLayouts) {
  ASSERT_TRUE(Write("a", Image("one", {"layer"})));
  const std::string index = *ReadFile(layout_ + "/index.json", 1000);
  // In the first two rounds another layout reaches our blobs through a link, at the top or one
  // level down. The empty string is the round in which our own layout names its blobs as the
  // shared directory. In each, the image leaves the index but the three files stay.
  for (const std::string link : {"blobs", "blobs/sha256", ""}) {
    const std::string other = link.empty() ? layout_ : temporary_.Path() + "/other";
    SystemContext sys;
    if (link.empty()) {
      sys.OCISharedBlobDirPath = layout_ + "/blobs";
    } else {
      // Makes only the parent of the link, since symlink fails if its own place is taken.
      ASSERT_TRUE(RemoveAll(other) && MkdirAll(path::Dir(other + "/" + link), 0755));
      ASSERT_EQ(symlink((layout_ + "/" + link).c_str(), (other + "/" + link).c_str()), 0);
      ASSERT_TRUE(AtomicWriteFile(other + "/index.json", index, 0644));
    }
    EXPECT_TRUE((*NewReference(other, "a"))->DeleteImage({}, sys));
    EXPECT_EQ(ReadDirectory(layout_ + "/blobs/sha256")->size(), 3u) << link;
  }
}

TEST_F(LayoutTest, LayersElsewhere) {
  http::TestServer server;
  server.On("GET /good", {{.body = "remote"}});
  const std::string good = server.At("/good").String(), bad = server.At("/bad").String();
  ASSERT_TRUE(Write("", Image("one", {"local"})));
  const auto source = Reference("")->NewImageSource({}, {});
  // The limit is 32, so 31 bad addresses followed by a good one still end in success.
  std::vector<std::string> many(limits::kLayerURLs - 1, bad);
  many.push_back(good);
  // Addresses that are not http or https, or do not parse, are passed over, and the layout's own
  // file is served. A single failed http address is an error even though the layout holds the
  // layer.
  const struct {
    std::vector<std::string> urls;
    std::string want;
  } cases[] = {
      {{}, "local"},
      {{"ftp://host/x", ":"}, "local"},
      {{"ftp://host/x", bad, good}, "remote"},
      {{bad},
       "fetching " + Quote(bad) +
           " failed, response code not 200: failed fetching external blob from all urls"},
      {many, "remote"},
  };
  for (const auto& c : cases) {
    const auto blob =
        (*source)->GetBlob({}, {.Digest = digest::FromBytes("local"), .URLs = c.urls}, SharedNoCache());
    EXPECT_EQ(blob ? *ReadAtMost(*blob->Stream, 100) : blob.error().Message(), c.want);
  }
  // With 33 addresses the good one comes after the limit and is never asked.
  many.insert(many.begin(), bad);
  const auto blob = (*source)->GetBlob({}, {.URLs = many}, SharedNoCache());
  EXPECT_TRUE(blob.error().Message().starts_with("no more than 32 urls are tried: fetching " + Quote(bad)));
}

TEST_F(LayoutTest, CertificatesForLayersElsewhere) {
  http::TestServer server({.tls = true});
  server.On("GET /layer", {{.body = "remote"}});
  ASSERT_TRUE(Write("", Image("one", {"local"})));
  const std::string empty = temporary_.Path() + "/empty", certificates = temporary_.Path() + "/certificates";
  ASSERT_TRUE(MkdirAll(empty, 0755) && MkdirAll(certificates, 0755));
  ASSERT_TRUE(AtomicWriteFile(certificates + "/ca.crt", server.Root(), 0644));
  // Skipping verification counts only together with a certificate directory, even an empty one.
  // With a directory that holds the server's root, verification itself succeeds.
  const struct {
    std::string directory;
    bool skip_verify, trusted;
  } cases[] = {{"", false, false},
               {"", true, false},
               {empty, false, false},
               {empty, true, true},
               {certificates, false, true}};
  for (const auto& c : cases) {
    SystemContext sys;
    sys.OCICertPath = c.directory;
    sys.OCIInsecureSkipTLSVerify = c.skip_verify;
    const auto source = Reference("")->NewImageSource({}, sys);
    // The layout holds this digest, but a failed fetch does not fall back to it, so the result
    // depends on the TLS settings alone.
    const BlobInfo info{.Digest = digest::FromBytes("local"), .URLs = {server.At("/layer").String()}};
    EXPECT_EQ((*source)->GetBlob({}, info, SharedNoCache()).has_value(), c.trusted)
        << c.directory << c.skip_verify;
  }
}

TEST_F(LayoutTest, ReferenceTexts) {
  const std::string dir = temporary_.Path();
  const struct {
    std::string text, within, error;
  } cases[] = {
      {dir, dir + ":", ""},
      {dir + ":", dir + ":", ""},
      {dir + ":app:1.0", dir + ":app:1.0", ""},
      {dir + ":-x", "", "Invalid image -x"},
  };
  for (const auto& c : cases) {
    const auto reference = Transport().ParseReference(c.text);
    EXPECT_EQ(reference ? (*reference)->StringWithinTransport() : "", c.within);
    EXPECT_EQ(MessageOf(reference), c.error);
  }
  // Such a directory could not survive being written as text, where the first colon begins the
  // image name.
  EXPECT_EQ(NewReference("a:b", "").error().Message(), "Invalid OCI reference: path a:b contains a colon");
  // The list starts with the directory itself and stops short of "/", which is why the root has no
  // namespaces at all.
  EXPECT_EQ((*NewReference("/usr/lib", "x"))->PolicyConfigurationNamespaces(),
            (std::vector<std::string>{"/usr/lib", "/usr"}));
  EXPECT_TRUE((*NewReference("/", ""))->PolicyConfigurationNamespaces().empty());
}

}  // namespace
}  // namespace oci::layout
