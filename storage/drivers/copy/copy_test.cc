/*
 * Checks tree and file copies from outside, by comparing what shell tools report on source and
 * copy. Each test builds its input with a script in a scratch directory, runs the copy in this
 * process, then reads the result back with further commands. The tests with mounts ask for root
 * isolation first. The file tests preset the shared flags, to steer which way of copying is tried.
 */
#include "storage/drivers/copy/copy.h"

#include <gmock/gmock.h>

#include "storage/directory/directory.h"
#include "storage/drivers/driver_testing.h"
#include "storage/isolation_testing.h"
#include "tests/support/scratch.h"

namespace storage::drivers::copy {
namespace {

// All that a copy keeps, as other programs see it.
std::string describe(const Scratch& scratch, const std::string& tree) {
  // Names are printed relative to the tree, and sorted, so that the texts for two trees can be
  // compared as they are.
  return scratch.Run("cd " + tree + R"(
    find . -print0 | sort -z | xargs -0 stat -c '%N %A %u:%g %h %t/%T %y'
    find . -type f | sort | xargs cksum
    find . | sort | xargs getfattr -hd -m -)");
}

TEST(DirCopy, KeepsEverything) {
  ISOLATE(Isolation::kRoot);
  const Scratch scratch;
  scratch.Run(R"(
    mkdir -p from/{a/deep,b,empty} elsewhere; mount -t tmpfs none elsewhere; cd from
    head -c 700000 /dev/urandom > a/big; ln a/big b/again; ln a/big a/deep/third; touch b/nothing
    ln -s /none a/link; mkfifo a/fifo; mknod a/device c 10 300
    python3 -c 'import socket; socket.socket(socket.AF_UNIX).bind("b/socket")'
    chown -h 7:8 a a/{big,link,fifo}; chmod 6755 a/big; chmod 3550 a; chmod 666 b/nothing a/fifo
    setcap cap_net_raw=p a/big; setfattr -n trusted.overlay.opaque -v y b
    touch -h -d @1000.123456789 a/{link,big,deep} .)");
  // The second destination lies on another file system, where blocks cannot be shared with the
  // source.
  for (const char* destination : {"to", "elsewhere/to"}) {
    Must(DirCopy(scratch.Path("from"), scratch.Path(destination), true));
    EXPECT_EQ(describe(scratch, destination), describe(scratch, "from")) << destination;
  }

  // The attribute set on a/big must also show on b/again, a name of the same file, while trusted.b
  // must be left out.
  scratch.Run(
      "umount elsewhere; setfattr -n user.a -v 1 from/a/big from/empty; setfattr -n trusted.b -v 2 "
      "from/empty");
  Must(DirCopy(scratch.Path("from"), scratch.Path("third"), true));
  EXPECT_EQ(scratch.Run("getfattr -m '^(user|trusted)' third/empty third/b/again | grep '^[ut]'"),
            "user.a\nuser.a\n");
  // An existing directory is accepted, but a file in it is created exclusively, so a second copy
  // into the same place fails.
  EXPECT_EQ(DirCopy(scratch.Path("from"), scratch.Path("to"), true).error().Errno(), EEXIST);
}

TEST(DirCopy, ThreadsShareHardLinks) {
  const Scratch scratch;
  scratch.Run(
      "mkdir -p from/{1..200}; echo -n 0123456789 > from/file; python3 -c 'import os\nfor i in range(1, "
      "201): os.link(\"from/file\", f\"from/{i}/link\")'");
  Must(DirCopy(scratch.Path("from"), scratch.Path("to"), false));
  EXPECT_EQ(scratch.Run("stat -c %h to/file"), "201\n");
  // The 10 bytes count once for all 201 names; the inodes are 200 directories, the root and one
  // file.
  const directory::DiskUsage usage = Must(directory::Usage(scratch.Path("to")));
  EXPECT_EQ(usage.Size, 10);
  EXPECT_EQ(usage.InodeCount, 202);
}

TEST(DirCopy, LinksAtTheEndOfAVeryLongPath) {
  const Scratch scratch;
  // 40 levels of 251 bytes, slash included, make 10040, well over PATH_MAX, so the link's source
  // has to be reached in steps through open directories.
  scratch.Run(R"sh(mkdir from; cd from; name=$(printf %0250d 0)
    for level in {1..40}; do mkdir $name; cd $name; done; : > a; ln a b)sh");
  Must(DirCopy(scratch.Path("from"), scratch.Path("to"), true));
  EXPECT_EQ(scratch.Run("find to -type f -printf '%n'"), "22");
}

TEST(CopyRegularToFile, SharesBlocksWhereTheFileSystemCan) {
  ISOLATE(Isolation::kRoot);
  const Scratch scratch;
  scratch.Run(R"(PATH=$PATH:/usr/sbin
    truncate -s 300M disk; mkfs.xfs -q disk; mkdir xfs; mount -o loop disk xfs; seq 100000 > xfs/from)");
  FastPaths fast;
  fast.Range = false;  // which would share them as well
  const auto file = Must(CreateFile(scratch.Path("xfs/to")));
  // The size is that of seq's output: 18 + 270 + 3600 + 45000 + 540000 + 7 bytes. Were the clone
  // refused, the buffer would still make equal content, so only the extent flag proves the
  // sharing.
  Must(CopyRegularToFile(scratch.Path("xfs/from"), file->Descriptor(), 588895, fast));
  Must(file->Close());
  EXPECT_THAT(scratch.Run("cmp xfs/from xfs/to; /usr/sbin/xfs_io -c 'fiemap -v' xfs/to; umount xfs"),
              testing::HasSubstr(" 0x200"));  // the flag of a shared extent
}

TEST(CopyRegularToFile, EndsWithASourceThatHasShrunk) {
  const Scratch scratch;
  FastPaths fast;
  fast.Clone = false;
  const auto file = Must(CreateFile(scratch.Path("to")));
  // Where the kernel copies the range, it takes 5 bytes, then reports 0 with 995 still wanted; the
  // buffer copy that follows finds the end at once.
  Must(CopyRegularToFile(scratch.Write("from", "short"), file->Descriptor(), 1000, fast));
  EXPECT_EQ(scratch.Read("to"), "short");
}

}  // namespace
}  // namespace storage::drivers::copy
