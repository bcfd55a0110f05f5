/*
 * Runs the real helpers on one temporary root and checks the files left, the error texts and how
 * much of the stream was read. The steps build on each other: each listing includes what earlier
 * steps left, so their order matters. The registered entry serves one of them, which needs a
 * process with fewer capabilities.
 */
#include "storage/chrootarchive/chrootarchive.h"

#include <gtest/gtest.h>
#include <linux/capability.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/file.h"
#include "base/process.h"
#include "storage/archive/tree_testing.h"
#include "storage/mount/mount.h"
#include "storage/reexec_testing.h"
#include "storage/system/system.h"
#include "tests/support/message.h"

namespace storage::chrootarchive {
namespace {

using archive::Archive;

// Extracts without the capability to mount, as in a container.
const bool without_mounting = AddTestEntry("test-without-mounting", [](int, char** argv) {
  // Dropping it from the bounding set takes effect at the next exec: the helper started below
  // lacks the capability, so `enterRoot` falls back to chroot.
  prctl(PR_CAPBSET_DROP, CAP_SYS_ADMIN);
  StringReader stream(Archive({{"f", "x"}, {"l -> /f"}}));
  const Status status = UntarUncompressed({}, stream, argv[1]);
  if (!status) static_cast<void>(WriteAll(STDERR_FILENO, status.error().Message()));
  _exit(status ? 0 : 1);
});

TEST(ChrootArchive, Extracts) {
  if (geteuid() != 0) GTEST_SKIP() << "changing the root needs root";
  const TemporaryDirectory directory = *TemporaryDirectory::New("", "chroot-test-");
  const std::string root = directory.Path(), below = root + "/a/b";
  const auto left = [&] {
    std::string names;
    for (const auto& [path, what] : archive::Snapshot(root)) names += path + " ";
    return names;
  };
  // `below` does not exist yet, so its parents are created too. The text after the archive must
  // also be consumed, which the helper does by draining its input after unpacking.
  StringReader stream(Archive({{"f", "x"}}) + "what follows");
  ASSERT_TRUE(untarHandler({}, stream, below, {}, true, root));
  EXPECT_EQ(*Drain(stream), 0);
  EXPECT_EQ(left(), "/ /a /a/b /a/b/f ");

  // A failure in the middle: the stream is read to its end all the same, and its own failure counts.
  StringReader bad(Archive({{"g", "x"}, {"../x", "x"}, {"h", std::string(3 << 20, 'h')}}));
  // The 3 MiB of `h` are far more than a pipe usually holds, so much of the stream is still unread
  // when the helper stops at `../x`. `g` stays behind for the whiteout further down.
  const Status refused = UntarUncompressed({}, bad, root);
  EXPECT_EQ(refused.error().Message(),
            "unpacking failed (error: exit status 1; output: \"../x\" is outside of \"/\")");
  EXPECT_EQ(*Drain(bad), 0);
  // The stream breaks off after 2 MiB, in the middle of `h`. The read error must come first in the
  // message, and the partly written `/h` shows in the later listings.
  const auto lost = Produce({}, [](const Context&, Writer& writer) -> Status {
    TRY(writer.Write(Archive({{"h", std::string(3 << 20, 'h')}}).substr(0, 2 << 20)));
    return Errorf("connection lost");
  });
  EXPECT_EQ(
      UntarUncompressed({}, *lost, root).error().Message().find("unpacking failed (error: connection lost;"),
      0u);

  // The stream has ended when it is cancelled; the helper would go on for a minute.
  std::vector<archive::Member> deep(40);
  // Each name is a number and 1999 times `/d`, so the 40 members make 80,000 directories.
  for (size_t i = 0; i < deep.size(); ++i) {
    deep[i].name = std::to_string(i);
    for (int level = 1; level < 2000; ++level) deep[i].name += "/d";
    deep[i].name += "/";
  }
  Cancelable unpacking;
  TeeReader stream_ends(
      std::make_unique<StringReader>(Archive(deep)), [](std::string_view) { return Status(); },
      [&]() -> Status {
        unpacking.Cancel();
        return {};
      });
  EXPECT_EQ(MessageOf(UntarUncompressed(unpacking.Get(), stream_ends, root + "/deep")),
            "untar error on re-exec cmd: context canceled");
  // A helper that was still running would go on creating directories during this removal.
  ASSERT_TRUE(RemoveAll(root + "/deep"));

  // On a mount point, and twice: nothing of the change of the root is left in either.
  ASSERT_TRUE(RemoveAll(root + "/a") && mount::MakePrivate(root));
  // The first round's `.wh.g` deletes the `g` left above; in the second there is nothing to
  // delete. The size is 5 bytes of `d/x` and 1 of the `.wh..wh.plnk/1` entry, which counts
  // although it leaves no file.
  for (int i = 0; i < 2; ++i) {
    StringReader layer(Archive({{"./"}, {"d/"}, {"d/x", "12345"}, {".wh.g"}, {".wh..wh.plnk/1", "y"}}));
    const auto size = ApplyUncompressedLayer({}, root, layer);
    ASSERT_TRUE(size) << size.error().Message();
    EXPECT_EQ(*size, 6);
    EXPECT_EQ(system::Stat(root)->mtim.tv_sec, 1000000000);  // that of its entry, whatever was done in it
    EXPECT_EQ(left(), "/ /d /d/x /h ");
  }
  ASSERT_TRUE(mount::Unmount(root));
  // Standard output is empty in the message because the helper writes its reply only after the
  // whole layer is unpacked.
  StringReader broken(Archive({{".wh..wh.plnk/1", "y"}, {"../x"}}));
  EXPECT_EQ(ApplyUncompressedLayer({}, root, broken).error().Message(),
            "ApplyLayer stdout:  stderr: \"../x\" is outside of \"/\" exit status 1");
  EXPECT_EQ(left(), "/ /d /d/x /h ");

  const auto output = *RunProcess({}, reexec::Command({"test-without-mounting", root}));
  EXPECT_TRUE(output.status) << output.err;
  EXPECT_EQ(left(), "/ /d /d/x /f /h /l ");

  // This entry takes its options from standard input, not from descriptor 3. The archive follows
  // the order of IncludeFiles, so `l` comes before `f`.
  const auto packed =
      *RunProcess({}, reexec::Command({"storage-tar", "/", root}), "{\"IncludeFiles\":[\"l\",\"f\"]}\n");
  StringReader archive(packed.out);
  tar::ArchiveReader reader(archive);
  EXPECT_EQ((*reader.Next())->Name, "l") << packed.err;
}

}  // namespace
}  // namespace storage::chrootarchive
