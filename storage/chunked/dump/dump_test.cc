/*
 * Compares whole dumps with their expected text, and failures with their message. A helper builds
 * a table from a list of entries, reads the stream to its end and folds both outcomes into one
 * string, so that a single table of cases covers them.
 */
#include "storage/chunked/dump/dump.h"

#include <gmock/gmock.h>

#include "base/text.h"

namespace storage::chunked::dump {
namespace {

using format::FileMetadata;

// The dump, or "error: " and the failure.
std::string dumpOf(std::vector<FileMetadata> entries) {
  const format::TOC toc{.Entries = std::move(entries)};
  // The key is the payload form of the digest that the regular file below has, which is why that
  // line ends in 5eed.
  const VerityDigests verity{{"ab/cdef0123456789", "5eed"}};
  const auto text = ReadAtMost(*GenerateDump(toc, verity), 1 << 20);
  return text ? *text : "error: " + text.error().Message();
}

TEST(Dump, Lines) {
  // Expected in front of each successful case that has no entry for the root itself.
  const std::string root = "/ 0 40755 1 0 0 0 0.0 - - -\n";
  const FileMetadata fifo{.Type = "fifo", .Name = "p", .Mode = 0600};
  // The device case has numbers too wide for the low bits of makedev: major 0x1001 gives
  // 0x100000000100 and minor 0x102 gives 0x100002, together 0x100000100102.
  const std::pair<std::vector<FileMetadata>, std::string> cases[] = {
      {{}, root},
      {{{.Type = "dir", .Name = "./", .Mode = 0700}}, "/ 0 40700 1 0 0 0 0.0 - - -\n"},
      {{{.Type = "reg",
         .Name = "./a/b/f",
         .Mode = 04755,
         .Size = 9,
         .UID = 1,
         .GID = 2,
         .ModTime = Time::FromUnix(12, 5),
         .Digest = "sha256:abcdef0123456789"},
        {.Type = "chunk", .Name = "./a/b/f"},
        {.Type = "hardlink", .Name = "a/g", .Linkname = "./a/b/f"},
        {.Type = "symlink", .Name = "s", .Linkname = "../a"}},
       root + "/a 0 40755 1 0 0 0 0.0 - - -\n/a/b 0 40755 1 0 0 0 0.0 - - -\n"
              "/a/b/f 9 104755 2 1 2 0 12.5 ab/cdef0123456789 - 5eed\n"
              "/a/g 0 @100000 2 0 0 0 0.0 /a/b/f - -\n/s 0 120000 1 0 0 0 0.0 ../a - -\n"},
      {{{.Type = "symlink",
         .Name = "a b=\\\n\xff",
         .Linkname = "-",
         .Xattrs = {{"a=", Base64("\t=")}, {"e", ""}}}},
       root + R"(/a\x20b=\\\n\xff 0 120000 1 0 0 0 0.0 \x2d - - a\x3d=\t\x3d e=)" + "\n"},
      {{{.Type = "char", .Name = "../.wh.c", .Devmajor = 0x1001, .Devminor = 0x102}},
       root + fmt::format("/.wh.c 0 20000 1 0 0 {} 0.0 - - -\n", 0x100000100102)},
      {{fifo, fifo}, root + "/p 0 10600 1 0 0 0 0.0 - - -\n"},
      {{fifo, {.Type = "fifo", .Name = "p"}}, R"(error: entry "/p" already added with different data)"},
      {{{.Type = "door", .Name = "d"}}, "error: unknown type door"},
  };
  for (const auto& [entries, expected] : cases) EXPECT_EQ(dumpOf(entries), expected);
  // Only the start is compared, as the rest of the message comes from the base64 decoder.
  EXPECT_THAT(dumpOf({{.Type = "reg", .Name = "f", .Xattrs = {{"x", "!"}}}}),
              testing::StartsWith(R"(error: decode xattr "x": )"));
}

TEST(Dump, ADeepNameIsRefusedBeforeItsAncestorsAreWritten) {
  std::string name;
  // A million levels, whose ancestors have names of about 10^12 bytes in all; the test can end
  // only because the sum is limited.
  for (int i = 0; i < 1'000'000; ++i) name += "a/";
  EXPECT_THAT(dumpOf({{.Type = "dir", .Name = name}}), testing::HasSubstr("without an entry of their own"));
}

}  // namespace
}  // namespace storage::chunked::dump
