/*
 * Checks the walk and the questions built on it against real trees, made by shell commands in a
 * scratch directory. The first test changes the tree during the walk; the second mounts a small
 * image whose entries carry no types.
 */
#include "storage/directory/directory.h"

#include <gtest/gtest.h>

#include "storage/isolation_testing.h"
#include "tests/support/scratch.h"

namespace storage::directory {
namespace {

TEST(Directory, WalksInOrderAndPassesOverWhatVanishes) {
  const Scratch scratch;
  scratch.Run("mkdir -p top/{a/b,gone/c,skipped/d}; touch top/{a/file,z}; ln -s a top/link");
  std::string seen;
  EXPECT_TRUE(Walk(scratch.Path("top"), [&](const Entry& entry) -> Status {
    seen += entry.path.substr(scratch.Path().size()) + " ";
    // Removed after its parent was listed but before it is opened itself, so "gone" is seen and
    // "gone/c" is not.
    if (entry.name == "gone") scratch.Run("rm -r top/gone");
    return entry.name == "skipped" ? Status(SkipDir) : Status();
  }));
  EXPECT_EQ(seen, "top top/a top/a/b top/a/file top/gone top/link top/skipped top/z ");
  EXPECT_TRUE(IsNotExist(Usage(scratch.Path("none")).error()));
}

TEST(Directory, CopesWithAFileSystemWithoutTypes) {
  ISOLATE(Isolation::kRoot);
  const Scratch scratch;
  // Without lost+found the mounted directory is empty, which makes SupportsDType create its own
  // file. The `find` below shows that none is left behind.
  scratch.Run(R"(
    truncate -s 1M image; mke2fs -q -t ext2 -O ^filetype image
    mkdir with without; mount -o loop image without; rmdir without/lost+found)");
  EXPECT_TRUE(SupportsDType(scratch.Path("with")).value());
  EXPECT_FALSE(SupportsDType(scratch.Path("without")).value());
  EXPECT_EQ(scratch.Run("find with without -mindepth 1; mkdir without/a; echo abc > without/a/file"), "");
  // "abc" and its newline make 4 bytes; the directory "a" adds nothing. Its type had to come from
  // an lstat, or the file in it would be missed.
  EXPECT_EQ(Usage(scratch.Path("without")).value().Size, 4);
  scratch.Run("umount without");
}

}  // namespace
}  // namespace storage::directory
