/*
 * Runs the transport against real tar files: images made in memory are put, committed and read
 * back, and shell tools look at what is on the disk. Each test has a fixture of its own with a
 * scratch directory, an archive path and a directory for unpacking, which must be empty again when
 * the test body is over. Failures are brought about with file size limits, /dev/full, pipes and
 * locks, and the tests then check what is left at the path.
 */
#include "image/oci/archive/archive.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <filesystem>

#include "base/file.h"
#include "base/log.h"
#include "base/task.h"
#include "base/text.h"
#include "image/manifest/manifest.h"
#include "image/oci/layout/layout.h"
#include "image/view/view.h"
#include "tests/support/images.h"
#include "tests/support/message.h"
#include "tests/support/scratch.h"

namespace oci::archive {
namespace {

using image_testing::MakeImage;

// While it lives, files end at 1 MiB.
struct SmallFiles {
  // The limit holds for the whole process, and a write beyond it gives EFBIG only where SIGXFSZ is
  // ignored or handled; by default that signal ends the process.
  SmallFiles() {
    getrlimit(RLIMIT_FSIZE, &before);
    // Only the soft limit goes down. With the hard limit left as it was, the destructor can raise
    // the soft one again without privileges.
    const rlimit small{.rlim_cur = 1 << 20, .rlim_max = before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
  }
  ~SmallFiles() { setrlimit(RLIMIT_FSIZE, &before); }
  rlimit before;
};

class OciArchiveTest : public testing::Test {
 protected:
  OciArchiveTest() { sys_.BigFilesTemporaryDir = temporary_.Path() + "/big"; }
  void SetUp() override { ASSERT_TRUE(MkdirAll(sys_.BigFilesTemporaryDir, 0755)); }
  // Sources and destinations must be closed or destroyed before the test body ends, or their
  // directories still show up here. An archive refused halfway must leave nothing either.
  void TearDown() override { EXPECT_EQ(Scratch().Run("ls " + sys_.BigFilesTemporaryDir), ""); }
  std::string ReadError(const std::string& image) const {
    const auto read = image_testing::Read(**NewReference(path_, image), sys_);
    return MessageOf(read);
  }

  // Stays ahead of path_, which is built from it: members are initialised in the order of their
  // declaration.
  Scratch temporary_;
  const std::string path_ = temporary_.Path("image.tar");
  SystemContext sys_;
};

TEST_F(OciArchiveTest, RoundTrip) {
  const auto image = MakeImage(manifest::kOciManifestType, {"one", "two"});
  const auto reference = Transport().ParseReference(path_ + ":app:1.0");
  // Blobs that were put but never committed must leave nothing at the path.
  const auto abandoned = (*reference)->NewImageDestination({}, sys_);
  ASSERT_TRUE(image_testing::Put(**abandoned, image) && (*abandoned)->Close());
  EXPECT_FALSE(std::filesystem::exists(path_));
  // The second write has to replace the first: had it appended, the listing below would show the
  // directories twice.
  for (int i = 0; i < 2; ++i) ASSERT_TRUE(image_testing::Write(**reference, image, sys_));

  // Counts the entries that do not belong to 0/0. grep exits with 1 when it counts none, hence the
  // true.
  EXPECT_EQ(Scratch().Run("tar --numeric-owner -tvf " + path_ + " | grep -vc ' 0/0 ' || true"), "0\n");
  EXPECT_EQ(Scratch().Run("tar -tf " + path_ + " | grep -v blobs/sha256/."),
            "blobs/\nblobs/sha256/\nindex.json\noci-layout\n");
  // The compressed archive keeps its old name, so a reader has to tell the compression from the
  // content.
  Scratch().Run("gzip -k " + path_ + " && mv " + path_ + ".gz " + path_);
  for (const char* name : {"", "app:1.0"}) EXPECT_EQ(ReadError(name), "");
  EXPECT_EQ((*(*reference)->NewImageSource({}, sys_))->GetBlobAt({}, {}, {}).error().Message(),
            "internal error: GetBlobAt is not supported by the \"oci\" transport");
  // The layout's own error must come out as the archive's type, and no longer be found as the
  // layout's.
  const auto missing = (*NewReference(path_, "b"))->NewImageSource({}, sys_);
  EXPECT_TRUE(missing.error().As<ImageNotFoundError>() && !missing.error().As<layout::ImageNotFoundError>());
}

TEST_F(OciArchiveTest, MissingFile) {
  const auto source = (*NewReference(path_, ""))->NewImageSource({}, sys_);
  EXPECT_EQ(source.error().Message(), "creating temp directory: archive file not found: " + Quote(path_));
  EXPECT_TRUE(source.error().As<ArchiveFileNotFoundError>());
}

// What an archive can do to whoever opens it: show files of this machine as parts of an image, or make the
// reader wait for ever.
TEST_F(OciArchiveTest, HostileArchives) {
  // Being valid JSON with a schemaVersion, it would not be turned away merely for failing to
  // parse.
  const std::string canary = temporary_.Write("canary", R"({"schemaVersion":2,"secret":"canary"})");
  const std::string hex(64, 'a');
  const std::string index =
      R"({"schemaVersion":2,"manifests":[{"mediaType":"application/vnd.oci.image.manifest.v1+json",)"
      R"("digest":"sha256:)" +
      hex + R"(","size":1}]})";
  // The second link climbs with more steps than needed, since ".." at the root stays at the root.
  // Opening the pipe for reading would block for want of a writer.
  for (const std::string& make :
       {"ln -s " + canary + " blob", "ln -s ../../../../../../../../../.." + canary + " blob",
        std::string("mkfifo blob"), std::string("head -c 5000000 /dev/zero > blob"),
        std::string("mkdir blob")}) {
    Scratch layout;
    layout.Write("index.json", index);
    // The blob is renamed to the digest's hex part, so that the index leads straight to it.
    Scratch().Run("cd " + layout.Path() + "; mkdir -p blobs/sha256; cd blobs/sha256; " + make + "; mv blob " +
                  hex + "; tar -C ../.. -cf " + path_ + " .");
    const auto source = (*NewReference(path_, ""))->NewImageSource({}, sys_);
    if (!source) continue;  // refused while it was unpacked
    const auto manifest = (*source)->GetManifest({}, {});
    EXPECT_FALSE(manifest) << make << ": " << manifest->Manifest;
    ASSERT_TRUE((*source)->Close());
  }
}

TEST_F(OciArchiveTest, UnpacksNoDevice) {
  ASSERT_TRUE(image_testing::Write(**NewReference(path_, ""),
                                   MakeImage(manifest::kOciManifestType, {"layer"}), sys_));
  // Adds a device node to the archive. tar can append only to an uncompressed archive, which is
  // what was just written.
  temporary_.Run("tar -rf " + path_ + " -C /dev null");
  const auto source = (*NewReference(path_, ""))->NewImageSource({}, sys_).value();
  // The source must still be open here, as its directory goes with it.
  EXPECT_EQ(temporary_.Run("cd big/*; ls"), "blobs\nindex.json\noci-layout\n");
}

TEST_F(OciArchiveTest, FailedPackingIsReported) {
  // The first layer is exactly 1 MiB, so as a file of its own it just fits the limit of
  // SmallFiles. In a tar file a header of 512 bytes comes on top: putting the blobs works, packing
  // them fails.
  const auto image = MakeImage(manifest::kOciManifestType, {std::string(1 << 20, 'x'), "more"});
  EXPECT_FALSE(image_testing::Write(**NewReference("/dev/full", ""), image, sys_));
  // Clearing up after a failure must not remove what was there before.
  EXPECT_TRUE(std::filesystem::exists("/dev/full"));

  const SmallFiles room_for_blobs;
  EXPECT_EQ(image_testing::Write(**NewReference(path_, ""), image, sys_).error().Errno(), EFBIG);
  EXPECT_FALSE(std::filesystem::exists(path_));
  temporary_.Run("touch image.tar; chmod 600 image.tar");  // a private one stays, and stays private
  EXPECT_FALSE(image_testing::Write(**NewReference(path_, ""), image, sys_));
  EXPECT_EQ(temporary_.Run("stat -c '%s %a' image.tar"), "0 600\n");
}

// Two at once would leave a mixture that nobody can read.
TEST_F(OciArchiveTest, OneCopyAtATime) {
  const auto image = MakeImage(manifest::kOciManifestType, {"layer"});
  temporary_.Write("image.tar", "half");
  Fd first = *Open(path_, O_WRONLY);
  // The lock must also work between two descriptors of one process, since the test holds it
  // against its own commit.
  ASSERT_TRUE(LockForWriting(first.Get()));
  const auto second = *(*NewReference(path_, ""))->NewImageDestination({}, sys_);
  ASSERT_TRUE(image_testing::Put(*second, image));
  const Context soon = Context().WithTimeout(std::chrono::seconds(1));
  std::string lines;
  std::string* const former = logging::Capture(&lines);
  EXPECT_EQ(MessageOf(second->Commit(soon, image_testing::NoImage())),
            "creating tar file " + Quote(path_) + ": context deadline exceeded");
  logging::Capture(former);
  EXPECT_THAT(Split(lines, "\n"), testing::ElementsAre(testing::HasSubstr("Waiting for another copy"), ""));
  EXPECT_EQ(temporary_.Run("cat image.tar"), "half");

  // Closes the descriptor and so gives up the lock. The same destination can then commit, although
  // its first attempt timed out.
  first = Fd();
  EXPECT_TRUE(second->Commit({}, image_testing::NoImage()));
  EXPECT_TRUE(second->Close());
  EXPECT_EQ(ReadError(""), "");
}

// It may be the only one that has the image.
TEST_F(OciArchiveTest, ASourceStaysUntilItsReplacementIsWhole) {
  const auto small = MakeImage(manifest::kOciManifestType, {"small"});
  const auto large = MakeImage(manifest::kOciManifestType, {std::string(1 << 20, 'x'), "more"});
  // The archive is reached through a link, so both the link and the file behind it have to survive
  // a replacement.
  temporary_.Run("mkdir folder; touch folder/file; ln -s folder/file image.tar");
  const auto reference = *NewReference(path_, "");
  ASSERT_TRUE(image_testing::Write(*reference, small, sys_));
  // user::rw- user:5:-w- group::--- mask::-w- other::---
  temporary_.Run(
      "setfattr -n system.posix_acl_access -v 0sAgAAAAEABgD/////AgACAAUAAAAEAAAA/////xAAAgD/////IAAAAP////8= "
      "folder/file; [ $UID != 0 ] || chown 54321:54322 folder/file");
  // Listing the whole folder also reveals a temporary file left next to the archive.
  const std::string look = "stat -c '%N %a %u %g' folder/* image.tar; getfattr -dm - folder/file";
  const std::string before = temporary_.Run(look);
  // Makes sure that the file system took the list: the middle digit of the mode then shows the
  // mask, -w- or 2, and not the group's own ---.
  ASSERT_THAT(before, testing::HasSubstr(" 620 "));

  // The source stays open on the very archive that is being replaced, and the commit is given its
  // image.
  const auto replace = [&]() -> Status {
    const auto source = TRY(reference->NewImageSource({}, sys_));
    const auto destination = TRY(reference->NewImageDestination({}, sys_));
    TRY(image_testing::Put(*destination, large));
    view::UnparsedInstance image(*source);
    return destination->Commit({}, image);
  };
  const auto manifest = [&] {
    const auto read = image_testing::Read(*reference, sys_);
    return read ? read->manifest : read.error().Message();
  };
  {
    // The limit ends with this block, before the archive is read again.
    const SmallFiles room_for_blobs;
    EXPECT_EQ(replace().error().Errno(), EFBIG);
  }
  EXPECT_EQ(manifest(), small.manifest);
  EXPECT_EQ(temporary_.Run(look), before);
  EXPECT_TRUE(replace());
  EXPECT_EQ(manifest(), large.manifest);
  EXPECT_EQ(temporary_.Run(look), before);

  // Nor does it get the list that its folder gives to new files.
  const std::string plain = temporary_.Run(
      "list=$(getfattr --only-values -n system.posix_acl_access folder/file | base64 -w0); "
      "setfattr -x system.posix_acl_access folder/file; "
      "setfattr -n system.posix_acl_default -v 0s$list folder; " +
      look);
  // The folder would now hand its default list to a file created in it, so the replacement must
  // come out without one, like the file it replaces.
  EXPECT_TRUE(replace());
  EXPECT_EQ(temporary_.Run(look), plain);
}

// The reader of a pipe cancels when it sees the first byte, and reads on or not.
TEST_F(OciArchiveTest, PackingEndsWithTheContext) {
  // 8 MiB is far more than a pipe buffers, so packing cannot be over when the first byte is read.
  const auto image = MakeImage(manifest::kOciManifestType, {std::string(8 << 20, 'x')});
  ASSERT_EQ(mkfifo(path_.c_str(), 0600), 0);
  // A reader that goes on leaves the packing to notice the cancellation between writes; one that
  // stalls leaves it stuck on a full pipe, and the cancellation has to get it out of there.
  for (const bool stalls : {false, true}) {
    const auto destination = *(*NewReference(path_, ""))->NewImageDestination({}, sys_);
    ASSERT_TRUE(image_testing::Put(*destination, image));
    Cancelable packing;
    // Lives outside the task so that the reading end stays open after the task returns. Otherwise
    // the stalled case could end with a broken pipe instead of the cancellation.
    std::unique_ptr<FileReader> pipe;
    Task reader([&]() -> Status {
      pipe = TRY(OpenFile(path_));
      char byte;
      TRY(pipe->Read({&byte, 1}));
      packing.Cancel();
      if (!stalls) TRY(Drain(*pipe));
      return {};
    });
    EXPECT_TRUE(destination->Commit(packing.Get(), image_testing::NoImage()).error().Is(ErrCanceled));
    EXPECT_TRUE(reader.Join());
    EXPECT_TRUE(destination->Close());
    EXPECT_TRUE(std::filesystem::is_fifo(path_));
  }
}

}  // namespace
}  // namespace oci::archive
