// Small files are created later and elsewhere; the tree must not show it.
#include "storage/archive/backlog.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include "storage/archive/archive.h"
#include "storage/archive/diff.h"
#include "storage/archive/tree_testing.h"
#include "storage/chrootarchive/chrootarchive.h"
#include "tests/support/scratch.h"

namespace storage::archive {
namespace {

// Later entries replace, reach through or link to earlier ones, so a file created late must still
// land as if the entries had been carried out one by one. `want` lists what is left apart from
// directories, as path, type and size, or the errno text where unpacking must fail.
TEST(Backlog, EntriesTakeEffectInTheirOrder) {
  if (geteuid() != 0) GTEST_SKIP() << "keeping owners needs root";
  // In the second case `l/f` goes through the link `l` into `d` and replaces the file there, so
  // `d/f` ends as a link of size 1, the length of its target `x`.
  const struct {
    std::vector<Member> members;
    std::string want;
  } cases[] = {
      {{{"d/f", "1"}, {"d/f", "22"}}, "d/f f 2\n"},
      {{{"d/f", "1"}, {"l -> d"}, {"l/f -> x"}}, "d/f l 1\nl l 1\n"},
      {{{"d/f", "1"}, {"d/f/"}, {"d/f/g", "22"}}, "d/f/g f 2\n"},
      {{{"d/f/g", "1"}, {"d/f", "22"}}, "d/f f 2\n"},
      {{{"d/f", "1"}, {"d/g => d/f"}}, "d/f f 1\nd/g f 1\n"},
      {{{"d/f", "1"}, {"d/f/g", "22"}}, "not a directory"},
      {{{"lower/d/f", "1"}, {"lower", "22"}}, "lower f 2\n"},
      {{{"lower/d/f", "1"}, {".wh..wh..opq"}}, "lower/d/f f 1\n"},
  };
  for (const auto& [members, want] : cases) {
    const Scratch scratch;
    scratch.Run("mkdir lower");
    StringReader stream(Archive(members));
    const auto applied = UnpackLayer(scratch.Path(), stream, {});
    EXPECT_EQ(applied ? scratch.Run("find . ! -type d -printf '%P %y %s\\n' | sort")
                      : ErrnoText(applied.error().Errno()),
              want);
  }
}

// The allocator of a program with threads looks at these files, and would find them in the layer.
TEST(Backlog, ThreadsOfTheHelperReadNothingFromTheLayer) {
  if (geteuid() != 0) GTEST_SKIP() << "changing the root needs root";
  std::vector<Member> members = {
      {"proc/sys/vm/overcommit_memory|"}, {"proc/stat|"}, {"sys/devices/system/cpu/online|"}};
  // Sizes grow from 0 to 599 * 97 = 58103 bytes and come to 17430900 in all, over thirty times
  // kBatchWeight. Fifty files go into each of the directories 0 to 11.
  for (int i = 0; i < 600; ++i)
    members.push_back({fmt::format("{}/{}", i / 50, i), std::string(i * 97, 'x')});
  const Scratch scratch;
  const std::string archive = Archive(members);
  StringReader stream(archive);
  setenv("GLIBC_TUNABLES", "glibc.malloc.arena_test=1", 1);  // as on a machine of more than eight cores
  const Status unpacked = chrootarchive::UntarUncompressed({}, stream, scratch.Path("ours"));
  unsetenv("GLIBC_TUNABLES");
  ASSERT_TRUE(unpacked);
  scratch.Run("mkdir theirs; tar -C theirs -x; for d in $(seq 0 11); do diff -r ours/$d theirs/$d; done",
              archive);
}

TEST(Backlog, AFailureOfAFileFailsTheArchive) {
  const Scratch scratch;
  std::vector<Member> members = {{"d/" + std::string(300, 'n'), "x"}};
  // The failing file comes first. Alone, it has no later entry that could bring its error up; with
  // 3000 behind it, the error must outlast them.
  for (const int followers : {0, 3000}) {
    for (int i = 0; i < followers; ++i) members.push_back({fmt::format("d/{}", i), "x"});
    StringReader stream(Archive(members));
    scratch.Run("rm -rf d");
    const Status unpacked = Unpack({}, stream, scratch.Path(), {.NoLchown = true});
    EXPECT_EQ(unpacked ? 0 : unpacked.error().Errno(), ENAMETOOLONG) << followers;
  }
}

// A marker passes over ENOENT, ENOTDIR and EEXIST, also where they were a file's.
TEST(Backlog, AFailureThatWasPassedOverIsStillThereAtTheEnd) {
  Backlog backlog;
  // A weight of 1 is far below kBatchWeight, so Add() just stores the job; it runs, and fails, in
  // the first Settle().
  ASSERT_TRUE(backlog.Add(1, []() -> Status { return MakeSystemError(EEXIST); }));
  EXPECT_FALSE(backlog.Settle());
  EXPECT_FALSE(backlog.Settle());
}

}  // namespace
}  // namespace storage::archive
