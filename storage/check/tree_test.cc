/*
 * Checks how a Tree built from the tar headers of layers compares with one read from a directory.
 * The table test replays each case's layers into the expected tree, lets a shell script make the
 * directory, and compares the printed differences. The other two tests build both sides from
 * headers and need no files.
 */
#include "storage/check/tree.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "storage/archive/tree_testing.h"
#include "tests/support/scratch.h"

namespace storage::check {
namespace {

using Members = std::vector<archive::Member>;

Tree expectedOf(const std::vector<Members>& layers) {
  Tree tree;
  for (const Members& members : layers) {
    StringReader stream(archive::Archive(members));
    tar::ArchiveReader archive(stream);
    std::vector<Entry> entries;
    while (const tar::Header* header = archive.Next().value()) entries.emplace_back(*header);
    // One call for each layer, lowest first: a whiteout such as `a/.wh.b` removes what earlier
    // calls brought but spares entries of its own call.
    tree.headers(entries);
  }
  return tree;
}

TEST(CheckTree, LayersAgainstADirectory) {
  struct Case {
    const char* what;
    std::vector<Members> layers;
    std::string on_disk;  // a script; all then gets mode 0755 and the time of the archives
    std::string differences;
    std::string afterwards;
  };
  // `-/b` is in the layers only, `+/c` in the directory only. A regular file that differs is
  // listed twice, with `+` and without; a directory once. File types are tar's type bytes: 49 is
  // '1', a hard link, and 48 is '0', a regular file.
  const Case cases[] = {
      {"a whiteout spares its own layer", {{{"a/"}, {"a/b"}, {"a/.wh.b"}}}, "mkdir a; touch a/b", ""},
      {"and removes from lower ones",
       {{{"a/"}, {"a/b"}, {"c"}}, {{"a/.wh.b"}}, {{".wh.c"}}},
       "mkdir a; touch c",
       "+/c"},
      {"opaque", {{{"a/"}, {"a/b"}}, {{"a/c"}, {"a/"}, {"a/.wh..wh..opq", "", 0}}}, "mkdir a; touch a/c", ""},
      {"opaque top", {{{"a"}}, {{"b"}, {".wh..wh..opq"}}}, "touch b", ""},
      {"hard links",
       {{{"a => ./z/f"}, {"b => none"}, {"z/f", "12"}}},
       "mkdir z; echo 1 > z/f; ln z/f a; touch b",
       "+/b(filetype:49￫48) /b(filetype:49￫48)"},
      {"to lower files that are then replaced or deleted",
       {{{"a", "1\n"}, {"b", "1\n"}}, {{"old => a"}, {"a"}, {"new => a"}, {"moved => b"}, {".wh.b"}}},
       "touch a new; echo 1 > old; echo 12 > moved",
       "+/moved(size:2￫3) /moved(size:2￫3)"},
      {"whose headers disagree",
       {{{"a", "1"}, {"b => a", "", 0600}, {"c", "", 0600}}},
       "touch a c; ln a b",
       "+/a(size:1￫0) +/b(size:1￫0) +/c(mode:0600￫0755) /a(size:1￫0) /b(size:1￫0) /c(mode:0600￫0755)",
       "chmod 700 a"},
      {"what no header says",
       {{{"/d/f", "", 0755}, {"e/"}, {"l -> x"}}, {{"e/f"}}},
       "mkdir d e; touch d/f e/f; ln -s x l",
       "",
       "chmod 700 d e; touch d e"},
      {"attributes",
       {{{"d/"}, {"d/f", "12345", 04644}}},
       "mkdir d; echo 123456 > d/f",
       "+/d/f(size:5￫7) /d(mode:0755￫0700,mtime:0x3b9aca00￫0x10) /d/f(size:5￫7)",
       "chmod 644 d/f; chmod 700 d; touch -d @16 d"},
      {"order",
       {{{"a"}, {"b"}, {"c/"}, {"c/d"}}},
       "mkdir a; touch a/.wh.x",
       "-/a +/a/ +/a/.wh.x -/b -/c/ -/c/d"},
  };
  for (const Case& c : cases) {
    const Scratch scratch;
    // `afterwards` comes last, or the common mode and time would overwrite what it sets. With
    // `-h`, touch changes the link `l` itself instead of creating its target `x`.
    scratch.Run(c.on_disk + "; chmod -R 755 .; find . -exec touch -h -d @1000000000 {} +;" + c.afterwards);
    const Tree actual = Tree::FromDirectory(scratch.Path()).value();
    EXPECT_EQ(Join(expectedOf(c.layers).Compare(actual, {}, {.ownership = true}), " "), c.differences)
        << c.what;
  }
}

TEST(CheckTree, OwnersAreComparedInsideTheContainer) {
  const Tree expected = expectedOf({{{"a/", "", 0755, 1}, {"b/", "", 0755, 1}, {"c/", "", 0755, 1}}});
  const Tree actual = expectedOf({{{"a/", "", 0755, 101}, {"b/", "", 0755, 102}, {"c/", "", 0755, 1}}});
  // Container IDs from 0 are host IDs from 100, ten of them. So 101 is 1 and matches, 102 is 2 and
  // differs, and 1 has no counterpart, which is reported as an error text in place of a
  // difference.
  const idtools::IDMappings mappings({{0, 100, 10}}, {{0, 100, 10}});
  const std::string unmapped = mappings.ToContainer({1, 1}).error().Message();
  EXPECT_EQ(expected.Compare(actual, mappings, {}),
            (std::vector<std::string>{"/b(uid:1￫2,gid:1￫2)", "/c(" + unmapped + ")"}));
}

TEST(CheckTree, AnyDepth) {
  // Two characters a level give 50,000 nested directories; code that recursed once per level would
  // need as many stack frames.
  std::string name;
  while (name.size() < 100'000) name += "d/";
  const Tree deep = expectedOf({{{name}}});
  EXPECT_TRUE(deep.Compare(deep, {}, {}).empty());
}

}  // namespace
}  // namespace storage::check
