/*
 * Runs the transport from end to end: images go into an archive through references or a Writer,
 * and are checked by reading them back or with the tar program. ArchiveTest gives each test its
 * own directory and one path in it, so tests do not depend on each other, while the steps inside a
 * test often do. The DockerArchive tests need no file; some of them feed a tarfile::Writer whose
 * sink is a function that can fail or cancel. Many checks compare exact bytes, digests or
 * messages, so a change of layout or wording shows up here.
 */
#include "image/docker/archive/archive.h"

#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <filesystem>

#include "base/json.h"
#include "base/text.h"
#include "image/manifest/manifest.h"
#include "tests/support/images.h"
#include "tests/support/message.h"
#include "tests/support/scratch.h"

namespace docker::archive {
namespace {

using image_testing::MakeImage;
using image_testing::TestImage;

const SystemContext kDefaults;

// The digest without its algorithm prefix, as the names of the archive's members have it.
std::string hex(const std::string& content) { return std::string(digest::FromBytes(content).Encoded()); }

// The blobs of an image with a configuration of its own.
TestImage imageWithConfig(const std::vector<std::string>& layers, const std::string& config) {
  // MakeImage puts the configuration last among the blobs. The manifest names it by digest and
  // size, so both must be replaced there too, or the image would contradict itself.
  TestImage image = MakeImage(manifest::kSchema2Type, layers);
  BlobInfo& info = image.blobs.back().first;
  // Kept before `info` is overwritten, since these are the texts to look for in the manifest.
  const std::string old = info.Digest.String();
  // Searched together with its key, so that the same digits elsewhere stay. No layer may have the
  // size of the old configuration, or its entry would change too.
  const std::string old_size = fmt::format("\"size\":{}", info.Size);
  image.blobs.back().second = config;
  info.Digest = digest::FromBytes(config);
  info.Size = static_cast<int64_t>(config.size());
  image.manifest = ReplaceAll(ReplaceAll(image.manifest, old, info.Digest.String()), old_size,
                              fmt::format("\"size\":{}", info.Size));
  return image;
}

class ArchiveTest : public testing::Test {
 protected:
  // Each call parses anew. A test that depends on the Writer remembered inside a reference must
  // therefore hold on to one reference.
  ImageReferencePtr Reference(const std::string& image = "") const {
    return *ParseReference(path_ + (image.empty() ? "" : ":" + image));
  }
  // Extracts with the tar program, so the check does not rest on our own reader.
  std::string Member(const std::string& name) const {
    return Scratch().Run("tar -xOf " + path_ + " " + name);
  }

  // Must stand before `path_`, which is initialized from it.
  Scratch temporary_;
  const std::string path_ = temporary_.Path("image.tar");
};

// Compares the whole archive for two layers: the layers and the configuration under their digests
// with manifest.json, and the older form with a directory for each layer and the file
// repositories.
TEST_F(ArchiveTest, WritesBothLayouts) {
  // A value whose form is not ours must be copied as it stands: old engines know the layer by its digest.
  const std::string config =
      R"({"os":"linux","config":{"b":1.0, "a":"<"},"rootfs":{"type":"layers","diff_ids":[")" +
      digest::FromBytes("one").String() + "\",\"" + digest::FromBytes("two").String() + "\"]}}";
  const TestImage image = imageWithConfig({"one", "two"}, config);
  SystemContext sys;
  sys.DockerArchiveAdditionalTags = {*reference::ParseNormalizedNamed("app:v1"),
                                     *reference::ParseNormalizedNamed("host:5000/other:v2")};
  ASSERT_TRUE(image_testing::Write(*Reference("app:v1"), image, sys));

  const std::string one = digest::FromBytes("one").String(), two = digest::FromBytes("two").String();
  // The ID of a layer's directory is the digest of a small JSON text. The lowest layer has no
  // parent, and its text holds just its own digest.
  const std::string lower = hex(R"({"layer_id":")" + one + "\"}");
  // Whitespace goes and "<" is escaped, but 1.0 must not become 1: another spelling would give
  // another ID. Absent fields appear as null, and the keys are sorted.
  const std::string rest = R"("architecture":null,"config":{"b":1.0,"a":"\u003c"},"container":null,)"
                           R"("container_config":null,"created":null,"docker_version":null,)";
  // The second layer is known by the digest of both layer digests joined by a space, so the same
  // content on another base gets another ID.
  const std::string chain = digest::FromBytes(one + " " + two).String();
  const std::string upper =
      hex("{" + rest + R"("layer_id":")" + chain + R"(","os":"linux","parent":")" + lower + "\"}");
  // Layers and configuration come first, then the directories from the lowest layer up, and the
  // two indexes last.
  EXPECT_EQ(Scratch().Run("tar -tf " + path_),
            hex("one") + ".tar\n" + hex("two") + ".tar\n" + hex(config) + ".json\n" + lower + "/layer.tar\n" +
                lower + "/VERSION\n" + lower + "/json\n" + upper + "/layer.tar\n" + upper + "/VERSION\n" +
                upper + "/json\nmanifest.json\nrepositories\n");
  EXPECT_EQ(Member(lower + "/json"), R"({"id":")" + lower + "\"}");
  // The stored text has `id` where the hashed one had `layer_id`, as a digest cannot be part of
  // its own input.
  EXPECT_EQ(Member(upper + "/json"),
            "{" + rest + R"("id":")" + upper + R"(","os":"linux","parent":")" + lower + "\"}");
  EXPECT_EQ(Member(upper + "/VERSION"), "1.0");
  EXPECT_EQ(Member("manifest.json"),
            R"([{"Config":")" + hex(config) +
                R"(.json","RepoTags":["docker.io/library/app:v1","host:5000/other:v2"],)" + R"("Layers":[")" +
                hex("one") + ".tar\",\"" + hex("two") + ".tar\"]}]");
  // Each name maps its tags to the directory of the topmost layer.
  EXPECT_EQ(Member("repositories"), R"({"docker.io/library/app":{"v1":")" + upper +
                                        R"("},"host:5000/other":{"v2":")" + upper + "\"}}");
  // Picks the first layer and the first link, which are members 1 and 4 of the list above.
  const std::string listing = Scratch().Run("TZ=UTC tar --numeric-owner -tvf " + path_ + " | sed -n '1p;4p'");
  // Mode, owner and time are fixed, so they do not vary with the user or the hour. The size 3 is
  // that of "one".
  EXPECT_EQ(listing, "-r--r--r-- 0/0               3 1970-01-01 00:00 " + hex("one") +
                         ".tar\nl--------- 0/0               0 1970-01-01 00:00 " + lower +
                         "/layer.tar -> ../" + hex("one") + ".tar\n");
  // A tar file consists of blocks of 512 bytes.
  EXPECT_EQ(::ReadFile(path_, 1 << 30)->size() % 512, 0u);
}

TEST_F(ArchiveTest, RoundTripAndChoice) {
  const auto writer = Writer::New({}, path_);
  ASSERT_TRUE(writer);
  // A layer that occurs twice in an image, and again in the next image, must be read back at each
  // of its places.
  const TestImage first = MakeImage(manifest::kSchema2Type, {"shared", "one", "shared"});
  const TestImage second = MakeImage(manifest::kSchema2Type, {"shared"}),
                  bare = MakeImage(manifest::kSchema2Type, {});
  ASSERT_TRUE(
      image_testing::Write(**(*writer)->NewReference(*reference::ParseNormalizedNamed("a:1")), first));
  ASSERT_TRUE(image_testing::Write(**(*writer)->NewReference({}), second));
  ASSERT_TRUE(image_testing::Write(**(*writer)->NewReference(*reference::ParseNormalizedNamed("b:1")), bare));
  // The same image under a second tag joins the first item instead of adding one: four writes give
  // three items, at positions 0 to 2.
  ASSERT_TRUE(
      image_testing::Write(**(*writer)->NewReference(*reference::ParseNormalizedNamed("a:2")), first));
  ASSERT_TRUE((*writer)->Close());
  // The second Close must fail without emptying the file; the reads below would notice.
  EXPECT_EQ((*writer)->Close().error().Message(),
            "Internal error: trying to use an already closed tarfile.Writer");

  // `want` holds the layers joined by spaces, or the message of the failure.
  const struct {
    std::string image, want;
  } cases[] = {
      {"a:1", "shared one shared"},
      {"docker.io/library/a:2", "shared one shared"},
      {"@1", "shared"},
      {"b:1", ""},
      {"a", "Tag \"docker.io/library/a:latest\" not found"},
      {"@3", "Invalid source index @3, only 3 manifest items available"},
      {"", "Unexpected tar manifest.json: expected 1 item, got 3"},
  };
  for (const auto& c : cases) {
    const auto read = image_testing::Read(*Reference(c.image));
    std::vector<std::string> layers;
    if (read) {
      // The last blob is the configuration and is left out. Adding to `i` instead of subtracting
      // from the size avoids a wrap at zero.
      for (size_t i = 0; i + 1 < read->blobs.size(); ++i) layers.push_back(read->blobs[i].second);
    }
    EXPECT_EQ(read ? Join(layers, " ") : read.error().Message(), c.want) << c.image;
  }

  const auto reader = Reader::New({}, kDefaults, path_);
  std::vector<std::string> texts, tags;
  const auto list = (*reader)->List();
  for (const auto& image : *list) {
    for (const auto& reference : image) {
      texts.push_back(reference->StringWithinTransport().substr(path_.size()));
      tags.push_back(Join(*(*reader)->ManifestTagsForReference(*reference), ","));
      // The references share one open archive, so reading through one must leave it open for the
      // next.
      EXPECT_TRUE(image_testing::Read(*reference));
    }
  }
  EXPECT_EQ(Join(texts, " "), ":docker.io/library/a:1 :docker.io/library/a:2 :@1 :docker.io/library/b:1");
  // The two spaces in a row enclose the empty tag list of the image at position 1.
  EXPECT_EQ(Join(tags, " "), "docker.io/library/a:1 docker.io/library/a:2  docker.io/library/b:1");
  // The second image's only reference, which List has bound to the reader already.
  const auto rebound = Reader::ForReference({}, kDefaults, *(*list)[1][0]);
  EXPECT_EQ(rebound.error().Message(),
            "Internal error: NewReaderForReference called for a reader-bound reference " + path_ + ":@1");
}

TEST_F(ArchiveTest, UnfinishedFiles) {
  StringReader short_one("data");
  // Makes a new reference each time, so no Writer is carried over from one attempt to the next.
  const auto destination = [&] { return std::move(*Reference()->NewImageDestination({}, kDefaults)); };
  // Nothing was committed and the Writer had created the file, so Close removes it.
  ASSERT_TRUE(destination()->Close());
  EXPECT_FALSE(std::filesystem::exists(path_));

  // One that broke off inside a layer stays, but does not keep the next attempt from writing.
  const auto broken = destination();
  // Promises 5 bytes where the reader has 4, which breaks the archive in the middle of a member.
  const BlobInfo info{.Digest = digest::FromBytes("data"), .Size = 5};
  EXPECT_EQ(broken->PutBlobWithOptions({}, short_one, info, {.Cache = &SharedNoCache()}).error().Message(),
            "Size mismatch when copying " + hex("data") + ".tar, expected 5, got 4");
  // The archive cannot be finished, so Close reports the failure and empties the file, but does
  // not remove it.
  EXPECT_FALSE(broken->Close());
  EXPECT_EQ(std::filesystem::file_size(path_), 0u);
  const TestImage image = MakeImage(manifest::kSchema2Type, {"data"});
  ASSERT_TRUE(image_testing::Write(*Reference(), image));
  // Now the file holds an archive, and the size check refuses it.
  EXPECT_EQ(image_testing::Write(*Reference(), image).error().Message(),
            "docker-archive doesn't support modifying existing images");
}

// As /dev/stdout is a link that leads to a file, and mktemp makes a private one.
TEST_F(ArchiveTest, WhatWasThereStays) {
  const TestImage image = MakeImage(manifest::kSchema2Type, {"data"});
  // One round has a link to an empty file, the other an empty file with mode 600. Both exist
  // before the Writer opens them, so it may empty but not remove them.
  for (const char* make : {"touch file; ln -s file image.tar", "touch image.tar; chmod 600 image.tar"}) {
    temporary_.Run(std::string("rm -f *; ") + make);
    // Size, mode, inode and name, with the target of a link. A file that was removed and made
    // again would show in the inode or the mode.
    const std::string before = temporary_.Run("stat -c '%s %a %i %N' *");
    const auto destination = *Reference()->NewImageDestination({}, kDefaults);
    ASSERT_TRUE(image_testing::Put(*destination, image) && destination->Close());  // without a Commit
    EXPECT_EQ(temporary_.Run("stat -c '%s %a %i %N' *"), before);
    // What was left must still do for a complete image.
    EXPECT_TRUE(image_testing::Write(*Reference(), image));
  }
}

// The file stays empty for a while, and a second copy must not take it for its own and tidy it up. A script
// may hold a lock on it, though, and an archive that was removed belongs to nobody.
TEST_F(ArchiveTest, OneCopyAtATime) {
  const TestImage image = MakeImage(manifest::kSchema2Type, {"data"});
  // Creates the file and holds its lock until it is closed below.
  const auto first = *Reference()->NewImageDestination({}, kDefaults);
  const Fd script = *Open(path_, O_RDONLY);
  // Succeeds although the first copy holds its own lock, so the two kinds of lock do not meet.
  ASSERT_EQ(flock(script.Get(), LOCK_EX), 0);
  // Refused because of the first copy. Line by line the script's lock plays no part, as the end of
  // the test shows.
  EXPECT_EQ(MessageOf(Reference()->NewImageDestination({}, kDefaults)),
            "another copy is writing to " + Quote(path_));
  // The first copy keeps its descriptor, but the path is free, so the next one creates and locks
  // another file.
  temporary_.Run("rm image.tar");
  EXPECT_TRUE(image_testing::Write(*Reference(), image));
  // Without a commit it would remove the file it created. The path names another file by now,
  // which must stay, as the next read proves.
  EXPECT_TRUE(first->Close());
  EXPECT_TRUE(image_testing::Read(*Reference()));

  temporary_.Run("truncate -s 0 image.tar");
  const Fd next_script = *Open(path_, O_RDONLY);
  ASSERT_EQ(flock(next_script.Get(), LOCK_EX), 0);
  // The script's lock alone does not keep a copy from writing.
  EXPECT_TRUE(image_testing::Write(*Reference(), image));
}

// What a pipe has got cannot be taken back, and its end is one for good. So a copy may begin there again only
// while it has got nothing.
TEST_F(ArchiveTest, APipeGetsOneArchive) {
  const TestImage image = MakeImage(manifest::kSchema2Type, {"data"});
  ASSERT_TRUE(image_testing::Write(*Reference(), image));
  // The same image in a regular file, to compare the pipe's bytes with.
  const std::string archive = temporary_.Read("image.tar");
  temporary_.Run("rm image.tar; mkfifo image.tar");
  // Opening a pipe for writing waits for a reader, so one must be there first, and must not itself
  // wait for a writer.
  FileReader reader(*OpenWithoutWaiting(path_));
  // One reference for all attempts, since it remembers the open Writer.
  const ImageReferencePtr reference = Reference();
  ASSERT_TRUE((*reference->NewImageDestination({}, kDefaults))->Close());
  // With no events asked for, poll still reports a hangup. Zero means that the writing end is
  // open, although the destination was closed.
  pollfd ended{.fd = reader.Descriptor(), .events = 0};
  EXPECT_EQ(poll(&ended, 1, 0), 0);
  // The archive has to fit into the pipe's buffer, as nobody reads before the end of the test.
  ASSERT_TRUE(image_testing::Write(*reference, image));
  EXPECT_EQ(MessageOf(image_testing::Write(*reference, image)),
            Quote(path_) + " is no regular file and has already got an archive or a part of one");
  EXPECT_TRUE(ReadAtMost(reader, 1 << 20) == archive);
}

// A file gets large spooled layers from a task. It must get what a pipe would, and no failure may be lost.
TEST(DockerArchive, ThreadsMoveSpooledLayers) {
  constexpr size_t kLarge = 5 << 20;
  // Writes the same layers each time and returns the digest of all bytes, or the first failure's
  // message.
  const auto write = [](bool may_block, size_t room) -> std::string {
    std::string bytes;
    FunctionWriter sink([&](std::string_view data) -> Status {
      // Refuses a piece that would not fit as a whole, so `bytes` never grows beyond `room`.
      if (bytes.size() + data.size() > room) return Errorf("full");
      bytes += data;
      return {};
    });
    // Writer passes false for regular files and true for pipes and devices.
    tarfile::Writer archive(sink, may_block);
    Status status;
    // Repeats the first layer and puts a small one between large ones, so that order and
    // repetition count as well.
    for (const std::string& layer : {std::string(kLarge, 'a'), std::string(kLarge, 'a'), std::string("small"),
                                     std::string(kLarge + 1, 'b'), std::string(kLarge, 'c')}) {
      const BlobInfo info{.Digest = digest::FromBytes(layer), .Size = std::ssize(layer)};
      const auto put = archive.PutSpooledLayer(std::make_unique<StringReader>(layer), info);
      // Keeps the first failure and goes on, as a task may report it later than the layer that
      // caused it.
      if (!put && status) status = put.error();
    }
    StringReader config("{}");
    const auto put = archive.PutBlob(config, {.Digest = digest::FromBytes("{}"), .Size = 2}, true);
    if (status) status = put ? archive.Close() : put.error();
    return status ? hex(bytes) : status.error().Message();
  };
  // The different layers come to little more than 15 MiB, and the room is 20 MiB.
  EXPECT_EQ(write(false, 4 * kLarge), write(true, 4 * kLarge));
  // Room for 2.5, 7.5 and 12.5 MiB, so the sink gets full in the middle of a different large layer
  // each time.
  for (const size_t room : {kLarge / 2, 3 * kLarge / 2, 5 * kLarge / 2}) {
    EXPECT_EQ(write(false, room), "full") << room;
  }
}

// Also when the archive takes a spooled layer after PutBlob has returned.
TEST(DockerArchive, NothingIsWrittenAfterTheContext) {
  // Fills in what the base leaves open, so that layers can be put without a reference or a file.
  struct Destination : tarfile::Destination {
    using tarfile::Destination::Destination;
    ImageReferencePtr Reference() const override { return nullptr; }
    Status Commit(const Context&, UnparsedImage&) override { return {}; }
    Status Close() override { return {}; }
  };
  Cancelable copy;
  // The first bytes that arrive cancel the copy, so whatever is left of the layer must not follow.
  FunctionWriter sink([&](std::string_view) -> Status {
    copy.Cancel();
    return {};
  });
  tarfile::Writer archive(sink, /*may_block=*/false);
  StringReader layer(std::string(8 << 20, 'x'));
  // The destination lives just for this statement, while the archive may still be moving the
  // layer. Putting it succeeds, and the cancellation comes out in Close.
  ASSERT_TRUE(Destination(kDefaults, archive, {})
                  .PutBlobWithOptions(copy.Get(), layer, {}, {.Cache = &SharedNoCache()}));
  EXPECT_TRUE(archive.Close().error().Is(ErrCanceled));
}

TEST_F(ArchiveTest, WaitsForNoReaderAfterTheContext) {
  ASSERT_EQ(mkfifo(path_.c_str(), 0600), 0);
  // Lets the pipe be opened for writing, but never reads from it.
  const Fd reader = *OpenWithoutWaiting(path_);
  Cancelable copy;
  copy.Cancel();
  const auto destination = *Reference()->NewImageDestination(copy.Get(), kDefaults);
  // 1 MiB is more than a pipe takes by default, so without the canceled context the write would
  // wait forever.
  const TestImage image = MakeImage(manifest::kSchema2Type, {std::string(1 << 20, 'x')});
  EXPECT_TRUE(image_testing::Put(*destination, image).error().Is(ErrCanceled));
}

TEST_F(ArchiveTest, RefusesOtherManifests) {
  const auto destination = Reference()->NewImageDestination({}, kDefaults);
  const std::string want = "Unsupported manifest type, need a Docker schema 2 manifest";
  // Schema 1, a text without a media type, and a list of manifests are refused alike.
  for (const std::string manifest :
       {R"({"schemaVersion":1,"fsLayers":[]})", R"({"schemaVersion":2})",
        R"({"schemaVersion":2,"mediaType":"application/vnd.docker.distribution.manifest.list.v2+json"})"}) {
    EXPECT_EQ((*destination)->PutManifest({}, manifest, {}).error().Message(), want);
  }
  // A digest marks the manifest as one of a list. That is refused before its type matters, as the
  // other message shows.
  EXPECT_EQ((*destination)->PutManifest({}, "{}", digest::FromBytes("")).error().Message(),
            "Manifest lists are not supported for docker tar files");
}

// Archives of other writers, made with GNU tar.
TEST_F(ArchiveTest, ForeignArchives) {
  const std::string plain(300000, 'x');
  const std::string diff = digest::FromBytes(plain).String();
  const auto config = [](const std::string& diff_ids) {
    return R"({"rootfs":{"type":"layers","diff_ids":[)" + diff_ids + "]}}";
  };
  // Quoted already, ready to be put into a JSON list.
  const std::string id = "\"" + diff + "\"", other = "\"" + digest::FromBytes("other").String() + "\"";
  // An empty `want` means that the image can be read. A link to a regular file is followed, but
  // "link2" leads to another link and is refused.
  const struct {
    std::string layers, config, want;
  } cases[] = {
      {R"("./layer.tar")", config(id), ""},
      {R"("layer.gz")", config(id), ""},
      {R"("dir/link")", config(id), ""},
      {R"("layer.tar","layer.gz")", config(id + "," + id), ""},
      {R"("layer.tar","layer.tar")", config(id + "," + other),
       "Layer tarfile \"layer.tar\" used for two different DiffID values"},
      {R"("link2")", config(id), "Error reading tar archive component \"./dir/link\": not a regular file"},
      {R"("gone")", config(id), "Some layer tarfiles are missing in the tarball"},
      {R"("layer.tar")", config(""), "Inconsistent layer count: 1 in manifest, 0 in config"},
      {R"("layer.tar")", "{}", "Invalid image config (rootFS is not set): \"config\""},
  };
  Scratch content;
  content.Write("layer.tar", plain);
  // Makes a compressed layer with the same content, a link to the layer and a link to that link.
  Scratch().Run(
      "cd " + content.Path() +
      "; gzip -c layer.tar > layer.gz; mkdir dir; ln -s ../layer.tar dir/link; ln -s dir/link link2");
  for (const bool compressed : {false, true}) {
    for (const auto& c : cases) {
      content.Write("config", c.config);
      // The key is "config" in lower case, where our own archives have "Config"; both must be
      // understood.
      content.Write("manifest.json", R"([{"config":"config","RepoTags":null,"Layers":[)" + c.layers + "]}]");
      // Packing "." puts "./" before each name, while the manifest mostly names files without it,
      // so names must match in their clean form.
      Scratch().Run("cd " + content.Path() + "; tar -c" + (compressed ? "z" : "") + "f " + path_ + " .");
      SystemContext sys;
      // Temporary copies go next to the archive, where the listing at the end would show a
      // leftover.
      sys.BigFilesTemporaryDir = temporary_.Path();
      const auto read = image_testing::Read(*Reference(), sys);
      EXPECT_EQ(MessageOf(read), c.want) << c.layers;
      // A compressed layer must come out as the plain content too, since the digests in the
      // configuration are those of the plain one.
      EXPECT_TRUE(!read || read->blobs[0].second == plain);
    }
  }
  EXPECT_EQ(Scratch().Run("ls " + temporary_.Path()), "image.tar\n");  // no temporary copy stays
}

TEST_F(ArchiveTest, TagsUpToAMalformedOne) {
  // The search goes item by item and stops at the first match: a:1 is found in the first item,
  // before the malformed "A:1" is seen, while b:1 stands behind it and fails.
  temporary_.Write("manifest.json", R"([{"RepoTags":["a:1","a:2"]},{"RepoTags":["a:1","A:1","b:1"]}])");
  temporary_.Run("tar -cf image.tar manifest.json");
  const auto reader = *tarfile::Reader::FromFile({}, kDefaults, path_);
  const struct {
    std::string tag, want;
  } cases[] = {{"a:1", "0"}, {"a:2", "1"}, {"b:1", "Invalid tag \"A:1\" in manifest.json item @1: "}};
  for (const auto& c : cases) {
    const auto chosen = reader->ChooseManifestItem(*reference::ParseNormalizedNamed(c.tag), {});
    const std::string got = chosen ? std::to_string(*chosen->tag) : chosen.error().Message();
    EXPECT_TRUE(got.starts_with(c.want)) << got;
    EXPECT_TRUE(!chosen || chosen->item == &reader->Manifest()[0]);
  }
}

// Only what stands before them is found.
TEST_F(ArchiveTest, EndlessNamesOfMembers) {
  FileWriter file(*Open(path_, O_WRONLY | O_CREAT, 0644));
  tar::ArchiveWriter archive(file);
  ASSERT_TRUE(archive.WriteHeader({.Name = "manifest.json", .Size = 2}) && archive.Write("[]"));
  // 34 different names of a million bytes each, enough to pass the limit of 64 MiB for the list of
  // members.
  for (char c = 'A'; c < 'A' + 34; ++c) {
    ASSERT_TRUE(archive.WriteHeader({.Name = std::string(1'000'000, c)}));
  }
  ASSERT_TRUE(archive.WriteHeader({.Name = "late"}) && archive.Close());
  const auto reader = tarfile::Reader::FromFile({}, kDefaults, path_);
  // Opening succeeds because manifest.json stands before the long names.
  ASSERT_TRUE(reader) << reader.error().Message();
  // "late" is in the archive, but behind the point where the listing gives up, so the error names
  // the limit.
  EXPECT_EQ((*reader)->OpenComponent("late").error().Message(),
            "listing the archive's members: more than 67108864 bytes");
}

TEST(DockerArchive, ReferenceTexts) {
  // `want` is the reference printed again, or the message of the failure.
  const struct {
    std::string text, want;
  } cases[] = {
      {"", "docker-archive reference  isn't of the form <path>[:<reference>]"},
      {"a.tar", "a.tar"},
      {"a.tar:busybox", "a.tar:docker.io/library/busybox:latest"},
      {"a.tar:host:5000/x:1", "a.tar:host:5000/x:1"},
      {"a.tar:@1", "a.tar:@1"},
      {"a.tar:@+1", "a.tar:@1"},
      {"a.tar:@-1", "Invalid source index @-1: must not be negative"},
      {"a.tar:x@sha256:" + std::string(64, 'a'),
       "reference does not include a tag: docker.io/library/x@sha256:" + std::string(64, 'a')},
      {"a.tar:x:1@sha256:" + std::string(64, 'a'),
       "docker-archive doesn't support digest references: docker.io/library/x:1@sha256:" +
           std::string(64, 'a')},
  };
  for (const auto& c : cases) {
    const auto reference = ParseReference(c.text);
    EXPECT_EQ(reference ? (*reference)->StringWithinTransport() : reference.error().Message(), c.want);
  }
  // No digits, a letter, something after the number, and two signs; a single plus is accepted
  // above.
  for (const char* bad : {"a.tar:@", "a.tar:@x", "a.tar:@1x", "a.tar:@+-1", "a.tar:@++1"}) {
    const auto reference = ParseReference(bad);
    ASSERT_FALSE(reference) << bad;
    EXPECT_TRUE(reference.error().Message().starts_with("Invalid source index @"))
        << reference.error().Message();
  }
}

}  // namespace
}  // namespace docker::archive
