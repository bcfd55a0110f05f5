/*
 * Checks that the pulling ArchiveReader, the watching Scanner and the ArchiveWriter agree with
 * each other and with the tar program. Pull and Scan turn an archive into the same list of text
 * lines, one a member from Describe and a last one that counts the bytes behind the end, so
 * results compare as plain strings. Archives come from three places: the tar program run in a
 * scratch directory, ArchiveWriter, and Block with Padded, which build raw blocks by hand for
 * input that no sane tool writes. The last test counts the bytes read from a file to show that
 * skipped content is not fetched.
 */
#include "base/tar.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/xattr.h>

#include "base/text.h"
#include "tests/support/scratch.h"

namespace tar {
namespace {

using testing::ElementsAre;

// One line a member: type, name, link, mode, owner, time, xattrs and content.
std::string Describe(const Header& h, std::string_view content) {
  // The name is cut to 40 characters but followed by its full length, so a long name that loses
  // its tail still shows up as a difference.
  std::string line = fmt::format("{} {} {} {:o} {}:{} {}", h.Typeflag, Quote(h.Name.substr(0, 40)),
                                 h.Name.size(), h.Mode, h.Uid, h.Gid, h.ModTime.Text());
  if (!h.Linkname.empty()) line += fmt::format(" -> {} {}", h.Linkname.substr(0, 20), h.Linkname.size());
  if (h.Devmajor || h.Devminor) line += fmt::format(" {}/{}", h.Devmajor, h.Devminor);
  // Other records, such as path or mtime, are left out, so a member reads the same whether its
  // fields came from a PAX header or from the plain one. The map is sorted, which fixes the order
  // of several attributes.
  for (const auto& [key, value] : h.PaxRecords) {
    if (key.starts_with(kXattrPrefix)) line += " " + key.substr(kXattrPrefix.size()) + "=" + Quote(value);
  }
  return line + " " + Quote(content);
}

// An error from any step ends the list and is returned in its place, so callers see either all
// lines or only the error.
Result<std::vector<std::string>> Pull(const std::string& archive) {
  StringReader stream(archive);
  ArchiveReader reader(stream);
  std::vector<std::string> lines;
  while (const Header* member = TRY(reader.Next())) {
    // Copied because what Next returns is valid only until the next call.
    const Header header = *member;
    lines.push_back(Describe(header, TRY(ReadAtMost(reader, 1 << 20))));
  }
  // Next has returned null here, so the reader now gives out what follows the archive, and
  // draining it yields the count.
  lines.push_back(fmt::format("{} bytes follow", TRY(Drain(reader))));
  return lines;
}

// Gathers a member's content over many Content calls and describes it only in MemberEnd, when it
// is complete. Raw and Content both append to one string, which must end up equal to the input.
struct Recorder : Events {
  std::vector<std::string> lines;
  std::string all, content;
  Header header;
  // Stays -1 until ArchiveEnd sets it to 0; only then does Raw add to it, so the end blocks
  // themselves are not counted.
  int64_t after_end = -1;
  Status Raw(std::string_view data) override {
    all += data;
    if (after_end >= 0) after_end += static_cast<int64_t>(data.size());
    return {};
  }
  Status Member(const Header& h) override {
    header = h;
    return {};
  }
  Status Content(std::string_view data) override {
    all += data;
    content += data;
    return {};
  }
  Status MemberEnd() override {
    // The exchange also empties the content, or the next member would begin with this one's bytes.
    lines.push_back(Describe(header, std::exchange(content, "")));
    return {};
  }
  Status ArchiveEnd() override {
    after_end = 0;
    return {};
  }
};

Result<std::vector<std::string>> Scan(std::string_view archive, size_t step) {
  Recorder recorder;
  Scanner scanner(recorder);
  // The last piece may be shorter, as substr stops at the end of the archive.
  for (size_t i = 0; i < archive.size(); i += step) TRY(scanner.Write(archive.substr(i, step)));
  TRY(scanner.Close());
  // Reached only when Write and Close succeeded; for a refused archive the bytes shown are not
  // compared.
  EXPECT_TRUE(recorder.all == archive);
  recorder.lines.push_back(fmt::format("{} bytes follow", recorder.after_end));
  return recorder.lines;
}

// Every format that GNU tar writes, read by both readers, whatever the pieces.
TEST(Tar, ReadsWhatTarWrites) {
  const Scratch scratch;
  // Both are longer than the 100 bytes that a header has for a name or a link, so each format must
  // use its own extension for them.
  const std::string long_name(120, 'n'), long_link(130, 'l');
  scratch.Run("mkdir d; printf abc >d/f; chmod 4751 d/f; ln d/f d/hard; ln -s " + long_link +
              " d/soft; mkfifo d/pipe; head -c 513 /dev/zero | tr '\\0' z >d/" + long_name);
  // Not every file system takes user attributes; where this fails, the attribute is neither asked
  // of tar nor expected. The value has a NUL, a byte that is not UTF-8, a newline and an equals
  // sign, so a reader that looks for separators instead of trusting the record's length would cut
  // it.
  const bool attributes = setxattr(scratch.Path("d/f").c_str(), "user.a", "\0\xff\n=", 4, 0) == 0;
  for (const std::string format : {"gnu", "oldgnu", "posix", "ustar"}) {
    const bool pax = format == "posix";
    const bool ustar = format == "ustar";  // has no room for the long link and the name without a slash
    // Sorting puts d/f before d/hard, so the second is stored as the link. Group 3000000 is beyond
    // 2097151, the largest number in seven octal digits, and forces binary or a PAX record; for
    // ustar the later --group=8 replaces it.
    const std::string archive =
        scratch.Run("tar -c --mtime=@1.5 --sort=name --owner=7 --group=3000000 --format=" +
                    (ustar ? "ustar --group=8 --exclude=soft --exclude=nnn*" : format) +
                    (pax && attributes ? " --xattrs" : "") + " d -C / dev/null");
    const std::string group = ustar ? "8" : "3000000";
    // Of the time 1.5 only posix keeps the fraction; the other formats store whole seconds.
    const std::string owner = " 7:" + group + " 1970-01-01T00:00:01" + (pax ? ".5Z" : "Z");
    std::vector<std::string> want = {
        "5 \"d/\" 2 755" + owner + " \"\"",
        "0 \"d/f\" 3 4751" + owner + (pax && attributes ? R"( user.a="\x00\xff\n=")" : "") + " \"abc\"",
        "1 \"d/hard\" 6 4751" + owner + " -> d/f 3 \"\"",
        "0 \"d/" + std::string(38, 'n') + "\" 122 644" + owner + " \"" + std::string(513, 'z') + "\"",
        "6 \"d/pipe\" 6 644" + owner + " \"\"",
        "2 \"d/soft\" 6 777" + owner + " -> " + std::string(20, 'l') + " 130 \"\"",
    };
    // The order matters: d/soft is still the last entry, and index 3 is the long name. The device
    // is appended afterwards.
    if (ustar) {
      want.pop_back();
      want.erase(want.begin() + 3);
    }
    want.push_back("3 \"dev/null\" 8 666" + owner + " 1/3 \"\"");
    want.push_back("");
    auto got = Pull(archive);
    ASSERT_TRUE(got) << format << got.error().Message();
    EXPECT_THAT(got->back(), testing::EndsWith(" bytes follow"));
    // How much tar pads behind the end blocks is its own affair, so the count is taken from Pull.
    // Scan must then arrive at the same number.
    want.back() = got->back();
    EXPECT_EQ(*got, want) << format;
    // The steps cut headers at every byte, just before and just after a block's length, and not at
    // all.
    for (const size_t step : {1, 511, 513, 1 << 20}) EXPECT_EQ(*Scan(archive, step), want) << format << step;
  }
}

// What we write is read by tar and by ourselves, and needs an extended header only where a field does not
// fit.
TEST(Tar, WritesWhatTarReads) {
  const std::string deep = std::string(90, 'a') + "/" + std::string(90, 'b') + "/";
  std::vector<Header> headers(8);
  // Without Format::kPax the time is rounded to whole seconds: 1.5 comes back as 2.
  headers[0] = {.Name = "plain", .Size = 3, .Mode = 0644, .ModTime = Time::FromUnix(1, 500000000)};
  headers[1] = {.Typeflag = kDirectory, .Name = deep, .Mode = 01755, .ModTime = Time::FromUnix(9)};
  headers[2] = {.Typeflag = kSymlink, .Name = "soft", .Linkname = std::string(101, 'x'), .Mode = 0777};
  // The name has no slash at which it could be split, and 1 << 21 is 2097152, one more than seven
  // octal digits hold.
  headers[3] = {.Name = std::string(101, 'n'), .Mode = 0600, .Uid = 1 << 21, .Gid = 5};
  headers[4] = {.Name = "exact", .ModTime = Time::FromUnix(-2, 500000000), .Format = Format::kPax};
  headers[5] = {.Name = "h\xc3\xbclle", .ModTime = Time::FromUnix(7)};
  headers[6] = {.Typeflag = kHardLink, .Name = "hard", .Linkname = "plain", .Size = 3};
  headers[7] = {.Typeflag = kCharDevice, .Name = "null", .Devmajor = 1, .Devminor = 3};
  // The path record contradicts Name and must lose: the member is read back as "null".
  headers[7].PaxRecords = {{"SCHILY.xattr.user.b", std::string("\0\n=", 3)}, {"path", "not this"}};

  StringWriter out;
  ArchiveWriter writer(out);
  std::vector<size_t> sizes;
  for (const Header& header : headers) {
    const size_t before = out.text.size();
    ASSERT_TRUE(writer.WriteHeader(header));
    sizes.push_back(out.text.size() - before);
    // True only for "plain". The hard link also gives a size of 3, but its type has no content.
    if (writer.Left()) {
      ASSERT_TRUE(writer.Write("abc"));
    }
  }
  ASSERT_TRUE(writer.Close());
  // A header's bytes include the padding of the member before: 509 after "abc". The name of 182
  // bytes still takes one block, as it splits at a slash into 90 and 91. Three blocks are a PAX
  // header, its records and the member's own header.
  EXPECT_THAT(sizes, ElementsAre(512, 509 + 512, 3 * 512, 3 * 512, 3 * 512, 3 * 512, 512, 3 * 512));
  EXPECT_EQ(out.text.size() % 512, 0u);

  EXPECT_THAT(
      *Pull(out.text),
      ElementsAre("0 \"plain\" 5 644 0:0 1970-01-01T00:00:02Z \"abc\"",
                  "5 \"" + std::string(40, 'a') + "\" 182 1755 0:0 1970-01-01T00:00:09Z \"\"",
                  "2 \"soft\" 4 777 0:0 1970-01-01T00:00:00Z -> " + std::string(20, 'x') + " 101 \"\"",
                  "0 \"" + std::string(40, 'n') + "\" 101 600 2097152:5 1970-01-01T00:00:00Z \"\"",
                  "0 \"exact\" 5 0 0:0 1969-12-31T23:59:58.5Z \"\"",
                  "0 \"h\xc3\xbclle\" 6 0 0:0 1970-01-01T00:00:07Z \"\"",
                  "1 \"hard\" 4 0 0:0 1970-01-01T00:00:00Z -> plain 5 \"\"",
                  "3 \"null\" 4 0 0:0 1970-01-01T00:00:00Z 1/3 user.b=\"\\x00\\n=\" \"\"", "0 bytes follow"));
  const Scratch scratch;
  scratch.Write("a.tar", out.text);
  // Its list shows times before 1970 a second off, although it stores them as we do.
  EXPECT_EQ(scratch.Run("LC_ALL=C.UTF-8 TZ=UTC tar --exclude=exact --quoting-style=literal --numeric-owner "
                        "--full-time -tvf a.tar 2>&1 | tr -s ' '"),
            "-rw-r--r-- 0/0 3 1970-01-01 00:00:02 plain\n"
            "drwxr-xr-t 0/0 0 1970-01-01 00:00:09 " +
                deep +
                "\n"
                "lrwxrwxrwx 0/0 0 1970-01-01 00:00:00 soft -> " +
                std::string(101, 'x') +
                "\n"
                "-rw------- 2097152/5 0 1970-01-01 00:00:00 " +
                std::string(101, 'n') +
                "\n"
                "---------- 0/0 0 1970-01-01 00:00:07 h\xc3\xbclle\n"
                "h--------- 0/0 0 1970-01-01 00:00:00 hard link to plain\n"
                "c--------- 0/0 1,3 1970-01-01 00:00:00 null\n");
}

TEST(Tar, WriterKeepsAccountOfContent) {
  StringWriter out;
  ArchiveWriter writer(out);
  const Header two = {.Name = "two", .Size = 2};
  Header bad = {.Name = "x"};
  bad.PaxRecords["SCHILY.xattr.user.a=b"] = "1";
  // Neither refusal spoils the writer, as the next WriteHeader succeeds.
  EXPECT_FALSE(writer.WriteHeader(bad));
  EXPECT_FALSE(writer.WriteHeader({.Name = std::string("a\0b", 3)}));
  ASSERT_TRUE(writer.WriteHeader(two));
  ASSERT_TRUE(writer.Write("a"));
  // One of two bytes is still owed, so neither a new member nor Close is accepted. These failures
  // do not stick either: the missing byte can be written afterwards.
  EXPECT_FALSE(writer.WriteHeader(two));
  EXPECT_FALSE(writer.Close());
  ASSERT_TRUE(writer.Write("b"));
  ASSERT_TRUE(writer.WriteHeader(two));
  EXPECT_TRUE(writer.Write("abc").error().Is(ErrWriteTooLong));
  // Writing too much does stick, and Close reports the same error again.
  EXPECT_TRUE(writer.Close().error().Is(ErrWriteTooLong));
}

// A header block whose checksum is right.
std::string Block(char type, std::string_view size, std::string_view name = "n",
                  std::string_view magic = "") {
  // Fields are put at their fixed offsets, each replaced by as many bytes as it had, so the block
  // stays 512 long and what is not set stays NUL.
  std::string block(kBlock, '\0');
  block.replace(0, name.size(), name);
  block.replace(124, size.size(), size);
  block.replace(257, magic.size(), magic);
  block[156] = type;
  // The checksum is defined over the header with its own field taken as eight spaces, so these
  // must stand before the sum is made.
  block.replace(148, 8, "        ");
  int sum = 0;
  // Unsigned, because a plain char may be negative and bytes such as 0x80 in a binary size would
  // then lower the sum.
  for (const char c : block) sum += static_cast<uint8_t>(c);
  // Six octal digits, a NUL and a space fill the eight bytes; the explicit length keeps the NUL
  // from ending the string.
  return block.replace(148, 8, fmt::format("{:06o}", sum) + std::string("\0 ", 2));
}
// Rounds up to whole blocks with NUL bytes: 3 becomes 512, while 0 and 512 stay as they are.
std::string Padded(std::string data) {
  data.resize((data.size() + 511) / 512 * 512);
  return data;
}

TEST(Tar, OddAndHostileArchives) {
  const std::string zeros(512, '\0'), end = zeros + zeros, file = Block('0', "3") + Padded("abc");
  const std::string text = "0 \"n\" 1 0 0:0 1970-01-01T00:00:00Z \"abc\"";
  const auto pax = [&](const std::string& records) {
    // Sizes in headers are octal, so nine bytes of records are announced as 11.
    return Block('x', fmt::format("{:o}", records.size())) + Padded(records) + file;
  };
  std::string empty_extensions;
  // 2048 blocks of 512 bytes are exactly the limit of 1048576, so one more exceeds it although
  // none of these extensions carries data.
  for (int i = 0; i < 2049; ++i) empty_extensions += Block('x', "0");
  // Several numbers sit right at a limit. Octal 4000001 is 1048577, one above what extensions may
  // take. 18446744073709551617 is 2^64 + 1 and would wrap around to 1. The size
  // 9223372036854775807 fits into 64 bits, but not once it is rounded up to a block.
  const struct {
    std::string what, archive;
    std::string outcome;  // the first member, or the error
  } cases[] = {
      {"no end blocks", file, text},
      {"no padding either", Block('0', "3") + "abc", text},
      {"one end block", file + zeros, text},
      {"type NUL, a file", Block('\0', "3") + Padded("abc"), text},
      {"type NUL, a directory", Block('\0', "3", "n/") + end, "5 \"n/\" 2 0 0:0 1970-01-01T00:00:00Z \"\""},
      {"a link with a size", Block('1', "3") + end, "1 \"n\" 1 0 0:0 1970-01-01T00:00:00Z \"\""},
      {"global header", Block('g', "7") + Padded("7 a=bc\n") + file,
       "g \"n\" 1 0 0:0 0001-01-01T00:00:00Z \"\""},
      {"size in binary", Block('0', std::string("\x80\0\0\0\0\0\0\0\0\0\0\3", 12)) + Padded("abc"), text},
      {"the record's size counts", Block('x', "11") + Padded("9 size=3\n") + Block('0', "77") + Padded("abc"),
       text},
      {"a name cut by NUL", pax(std::string("12 path=a\0b\n", 12)), "invalid tar header"},
      {"no garbage", std::string(512, 'x'), "invalid tar header"},
      {"a wrong checksum", file.substr(0, 5) + "x" + file.substr(6), "invalid tar header"},
      {"a header behind an end block", zeros + file, "invalid tar header"},
      {"cut content", Block('0', "3") + "ab", "unexpected end of data"},
      {"cut header", file.substr(0, 511), "unexpected end of data"},
      {"cut extension", pax("7 a=bc\n").substr(0, 600), "unexpected end of data"},
      {"extension without a member", pax("7 a=bc\n").substr(0, 1024), "unexpected end of data"},
      {"negative size", Block('0', std::string(12, '\xff')), "invalid tar header"},
      {"size beyond 64 bits", Block('0', "\x80" + std::string(11, '\x7f')), "invalid tar header"},
      {"size that overflows with its padding", pax("28 size=9223372036854775807\n"), "invalid tar header"},
      {"record length too large", pax("8 a=bc\n"), "invalid tar header"},
      {"record length that overflows", pax("18446744073709551617 a=b\n"), "invalid tar header"},
      {"record without a key", pax("5 =b\n"), "invalid tar header"},
      {"big extension", Block('L', "4000001"),
       "invalid tar header: its extensions take more than 1048576 bytes"},
      {"many empty extensions", empty_extensions + file,
       "invalid tar header: its extensions take more than 1048576 bytes"},
      {"a key cut by NUL", pax(std::string("8 a\0b=c\n", 8)), "invalid tar header"},
      {"old sparse file", Block('S', "3") + Padded("abc"), "sparse tar members are not supported: \"n\""},
      {"new sparse file", pax("22 GNU.sparse.major=1\n24 GNU.sparse.name=real\n"),
       "sparse tar members are not supported: \"real\""},
  };
  for (const auto& c : cases) {
    const auto pulled = Pull(c.archive);
    // Only the first line or the error counts here, not the number of bytes behind the end, which
    // Recorder leaves at -1 when no end was announced.
    EXPECT_EQ(pulled ? pulled->front() : pulled.error().Message(), c.outcome) << c.what;
    // Byte by byte, then in one piece, save for the archive of 2049 extensions, which is slightly
    // longer than 1000000 and comes in two.
    for (const size_t step : {1, 1000000}) {
      const auto scanned = Scan(c.archive, step);
      EXPECT_EQ(scanned ? scanned->front() : scanned.error().Message(), c.outcome) << c.what;
    }
  }
}

// A file is passed over without being read, but not past its end.
TEST(Tar, SkipsInFiles) {
  struct File : ReaderAt {
    std::string text;
    size_t read = 0;
    Result<size_t> ReadAt(std::span<char> buffer, int64_t offset) override {
      // An offset behind the end is clamped, since copy throws for it; such a read returns 0
      // bytes, which means the end of the file.
      const size_t at = std::min(text.size(), static_cast<size_t>(offset));
      const size_t n = text.copy(buffer.data(), buffer.size(), at);
      read += n;
      return n;
    }
  };
  File file;
  // Octal 40000000 is 8 << 20, a multiple of 512, so no padding follows the content.
  file.text = Block('0', "40000000") + std::string(8 << 20, 'x') + Block('0', "3", "small") + Padded("abc");
  ArchiveReader reader(file);
  ASSERT_TRUE(*reader.Next());
  EXPECT_EQ((*reader.Next())->Name, "small");
  // Two headers of 512 bytes and the skipped content lie before it.
  EXPECT_EQ(reader.ContentOffset(), 1024 + (8 << 20));
  EXPECT_EQ(*ReadAtMost(reader, 9), "abc");
  EXPECT_EQ(*reader.Next(), nullptr);
  // The file is over 8 MiB, so this fails if the content of the first member was read instead of
  // passed over.
  EXPECT_LT(file.read, 1u << 20);

  // The header takes 512 bytes of this, so the content now ends 512 bytes early. The skip must
  // notice that, though it reads none of the content.
  file.text.resize(8 << 20);
  ArchiveReader cut(file);
  ASSERT_TRUE(*cut.Next());
  EXPECT_TRUE(cut.Next().error().Is(ErrUnexpectedEnd));
}

}  // namespace
}  // namespace tar
