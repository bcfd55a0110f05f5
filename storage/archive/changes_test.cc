/*
 * Builds small trees with shell scripts and checks how they come out as change lists, as tar
 * streams and after compression. Each fixture test works in a temporary directory of its own,
 * where one script sets the scene and later scripts alter it, so the steps within a test depend on
 * their order. Change lists are compared as one line of text. Some tests alter files while a
 * stream is being read, and the compression test works in memory without the fixture.
 */
#include "storage/archive/changes.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "base/file.h"
#include "base/process.h"
#include "base/text.h"
#include "storage/archive/archive.h"
#include "storage/archive/compression.h"
#include "storage/archive/diff.h"

namespace storage::archive {
namespace {

class ChangesTest : public testing::Test {
 protected:
  const TemporaryDirectory directory_ = *TemporaryDirectory::New("", "changes-test-");
  const std::string root_ = directory_.Path();
  std::string in(const std::string& name) const { return root_ + "/" + name; }
  // With -e a script ends at its first failing command, though in a pipe only the last one counts.
  // A failed ASSERT leaves just this method: the test goes on.
  void run(const std::string& script) {
    const auto output =
        RunProcess({}, {.program = "sh", .arguments = {"sh", "-ec", script}, .directory = root_});
    ASSERT_TRUE(output && output->status) << script << "\n"
                                          << (output ? output->err : output.error().Message());
  }
  // An error becomes its message, so that a failed comparison shows it in place of the list.
  static std::string text(const Result<std::vector<Change>>& changes) {
    if (!changes) return changes.error().Message();
    std::string list;
    for (const Change& change : *changes) list += (list.empty() ? "" : ", ") + change.String();
    return list;
  }
};

TEST_F(ChangesTest, BetweenTrees) {
  // The directories get their time last, since creating files in them changes it. The first copy
  // has files of its own with the same times; the second shares them as hard links.
  run("mkdir -p old/a/b old/x/y old/same; echo 1 > old/a/b/f; echo 2 > old/a/g; echo 3 > old/same/f;"
      "touch -d @1000.5 old/time old/close; find old -type d | xargs touch -d @1000; cp -a old new; cp -al "
      "old linked");
  const auto compare = [&](const char* now, const char* before, const idtools::IDMappings& mappings = {}) {
    return text(ChangesDirs(in(now), mappings, *before ? in(before) : "", {}));
  };
  EXPECT_EQ(compare("new", "old"), "");
  EXPECT_EQ(compare("linked", "old"), "");
  EXPECT_EQ(compare("new", ""),
            "A /a, A /a/b, A /a/b/f, A /a/g, A /close, A /same, A /same/f, A /time, A /x, A /x/y");
  // A whole second matches any fraction of it: close goes from 1000.5 to 1000 and is not reported,
  // while time goes from 1000.5 to 1000.6 and is. The directories a and b get their old time back,
  // so they are listed for what changed below them.
  run("echo more >> new/a/b/f; rm -r new/x; chmod 600 new/a/g; touch -d @1000.6 new/time; touch -d @1000 "
      "new/close;"
      "touch -d @1000 new/a/b new/a");
  EXPECT_EQ(compare("new", "old"), "C /a, C /a/b, C /a/b/f, C /a/g, C /time, D /x");
  // Where a directory became a file, what it held is not listed as deleted. Where a file became a
  // directory, it counts as modified and its content as added.
  run("rm -r new; cp -a old new; rm -r new/a new/same; echo now a file > new/a; mkdir -p new/same/f/g");
  EXPECT_EQ(compare("new", "old"), "C /a, C /same, C /same/f, A /same/f/g");
  if (geteuid() == 0) {
    run("rm -r new; cp -a old new; chown -R 1000:1000 new");
    // The mapping takes owner 1000 on disk back to 0, the owner in the old tree, so nothing
    // differs. Without it every entry does.
    EXPECT_EQ(compare("new", "old", {{{0, 1000, 10}}, {{0, 1000, 10}}}), "");
    EXPECT_EQ(compare("new", "old"),
              "C /a, C /a/b, C /a/b/f, C /a/g, C /close, C /same, C /same/f, C /time, C /x, C /x/y");
    // Setting an attribute leaves size, mode and modification time alone, and still has to be
    // noticed.
    run("rm -r new; cp -a old new; setfattr -n user.a -v 1 new/same/f");
    EXPECT_EQ(compare("new", "old"), "C /same, C /same/f");
  }
  EXPECT_TRUE(IsNotExist(ChangesDirs(in("none"), {}, "", {}).error()));
}

TEST_F(ChangesTest, OfAnUpperDirectory) {
  if (geteuid() != 0) GTEST_SKIP() << "whiteouts are devices";
  const auto overlay = [&] { return text(OverlayChanges({in("near"), in("far")}, in("upper"))); };
  // The device 0:0 in near is a whiteout, which hides the directory of that name in far.
  run("mkdir -p upper near/d near/o far/gone far/deep/er; echo 1 > far/deep/er/f; echo 1 > far/file;"
      "mknod near/gone c 0 0; find near far | xargs touch -d @1000");
  EXPECT_EQ(text(OverlayChanges({}, in("none"))), "");
  // In a directory that is only there for what it holds; in one that was replaced by a file below; one that a
  // nearer layer has deleted; links of the lower layers are not followed out of them.
  run("mkdir -p upper/deep/er upper/gone upper/file; echo 2 > upper/deep/er/f; echo 2 > upper/deep/er/new;"
      "echo 2 > upper/file/b; ln -s / near/abs; mkdir upper/abs; echo 2 > upper/abs/etc;"
      "touch -d @1000 upper/deep/er upper/deep");
  // The directories under deep match the lower ones in time, so they enter the list only once a
  // changed file is found in them, here after /deep/er/f. /gone is added because the search stops
  // at the whiteout in near. /abs/etc is added because the link to / is not followed, which would
  // have found the host's own /etc.
  EXPECT_EQ(
      overlay(),
      "C /abs, A /abs/etc, C /deep/er/f, C /deep, C /deep/er, A /deep/er/new, C /file, A /file/b, A /gone");
  run("rm -r upper/*; mkdir upper/o upper/deep upper/p; mknod upper/deep/er c 0 0; touch -d @1000 upper/deep;"
      "touch upper/o/new upper/p/new; for d in o p; do setfattr -n trusted.overlay.opaque -v y upper/$d; "
      "done");
  // An opaque directory over an existing one counts as deleted, followed by its new content. Over
  // nothing, as with p, it is merely added.
  EXPECT_EQ(overlay(), "C /deep, D /deep/er, D /o, A /o/new, A /p, A /p/new");

  run("rm -r upper/* near/* far/*; mkdir near/d upper/d; touch far/w near/.wh.w upper/w upper/.wh..wh.aufs "
      "upper/d/.wh.x;"
      "touch -d @1000 near/d upper/d");
  // The marker in near hides far/w, so w is added. The .wh..wh.aufs entry is no deletion and stays
  // out of the list.
  EXPECT_EQ(text(Changes({in("near"), in("far")}, in("upper"))), "C /d, D /d/x, A /w");
}

TEST_F(ChangesTest, AWholeTreeMayLoseFilesWhileItIsRead) {
  // The writer cannot get past the first file, which is larger than its buffers, before the others are gone.
  run("mkdir -p t/directory; truncate -s 16M t/big; touch t/file t/last");
  const auto stream = TarWithOptions(in("t"), {.Strict = true}).value();
  tar::ArchiveReader reader(*stream);
  ASSERT_EQ(reader.Next().value()->Name, "big");
  // The names go after the walk has begun and before their turn comes. Even a strict stream leaves
  // them out and ends without an error.
  run("rm -r t/directory t/file");
  EXPECT_EQ(reader.Next().value()->Name, "last");
  EXPECT_EQ(reader.Next().value(), nullptr);
  EXPECT_TRUE(Drain(*stream));
}

TEST_F(ChangesTest, SizeAndExport) {
  run("mkdir -p t/d; printf 0123456789 > t/d/a; ln t/d/a t/b; printf 12345 > t/c");
  const std::vector<Change> changes = {{"/d/x", ChangeType::kDelete}, {"/d/a", ChangeType::kAdd},
                                       {"/d", ChangeType::kModify},   {"/b", ChangeType::kAdd},
                                       {"/c", ChangeType::kModify},   {"/vanished", ChangeType::kAdd}};
  // a and b are one file of 10 bytes and c has 5, which makes 15. The directory, the deleted and
  // the vanished entry add nothing.
  EXPECT_EQ(ChangesSize(in("t"), changes), 15);
  const auto stream = ExportChanges(in("t"), changes, {}, {});
  tar::ArchiveReader reader(*stream);
  std::string names;
  while (const tar::Header* header = *reader.Next()) {
    names += fmt::format("{}:{} ", header->Name, header->HasContent() ? header->Size : -1);
  }
  // Entries come sorted by path, so b carries the content and d/a, the second name of the same
  // file, is a link without any. The marker for /d/x is an empty file.
  EXPECT_EQ(names, "b:10 c:5 d/:-1 d/a:-1 d/.wh.x:0 ");
  // A layer that lacks a file must not pass for whole.
  const idtools::IDMapList strangers = {{0, 4'000'000, 10}};
  EXPECT_FALSE(Drain(*ExportChanges(in("t"), changes, strangers, strangers)));
  EXPECT_FALSE(Drain(*ExportChanges(in("none"), changes, {}, {})));
  // Nor one that lacks a part of a file. The stream cannot be that far ahead of its reader.
  run("truncate -s 64M t/c");
  const auto shrinking = ExportChanges(in("t"), {{"/c", ChangeType::kModify}}, {}, {});
  char first;
  // Once a byte has arrived, the header with its 64 MiB is written, and the shortened file can no
  // longer fill it.
  ASSERT_TRUE(ReadFull(*shrinking, {&first, 1}));
  run("truncate -s 0 t/c");
  EXPECT_FALSE(Drain(*shrinking));
  for (const auto& [path, parts] :
       {std::pair("a/b/", "a b"), {"a/.", "a ."}, {".", ". ."}, {"/", "/ /"}, {"b", ". b"}}) {
    const auto [directory, name] = SplitPathDirEntry(path);
    EXPECT_EQ(directory + " " + name, parts) << path;
  }
}

TEST(Compression, Streams) {
  EXPECT_EQ(Extension(Compression::kZstd), "tar.zst");
  EXPECT_EQ(Extension(static_cast<Compression>(7)), "");
  const auto compress = [](Compression compression, const std::string& text) {
    StringWriter out;
    // The text is complete only after Close, which writes out what is still held back.
    const auto writer = *CompressStream(out, compression);
    EXPECT_TRUE(writer->Write(text) && writer->Close());
    return out.text;
  };
  const std::string big(5 << 20, 'x');
  for (const Compression compression : {Compression::kNone, Compression::kGzip, Compression::kZstd}) {
    // Several members, as chunked layers have them, are one stream.
    StringReader stream(compress(compression, big) + compress(compression, "end"));
    EXPECT_TRUE(*ReadAtMost(**DecompressStream({}, stream), 1 << 30) == big + "end")
        << Extension(compression);
  }
  StringReader empty("");
  EXPECT_EQ(*ReadAtMost(**DecompressStream({}, empty), 10), "");
  // Plain text is not tried, as nothing marks its end. Either opening the stream or draining it
  // may report the loss.
  for (const Compression compression : {Compression::kGzip, Compression::kZstd}) {
    std::string whole = compress(compression, big);
    whole.pop_back();
    StringReader cut(whole);
    const auto stream = DecompressStream({}, cut);
    EXPECT_FALSE(stream && Drain(**stream)) << Extension(compression);
  }
  // Leaving early ends the program and everything that reads the stream.
  const std::string endless = compress(Compression::kGzip, std::string(100 << 20, 'z'));
  StringReader source(endless);
  char byte;
  // The reader is a temporary and is destroyed at the end of this statement, with nearly all of
  // the 100 MiB unread and before its source goes.
  EXPECT_TRUE((*DecompressStream({}, source))->Read({&byte, 1}));
}

}  // namespace
}  // namespace storage::archive
