/*
 * Sends archives through Record, which passes the bytes on while it writes their record, and back
 * through Assemble, which rebuilds them from the record and a getter of contents. RecordOf and
 * Assembled each carry one direction for the tests. Beyond equal bytes, the tests fix the JSON
 * text, the refusal of repeated paths and damage, the memory spent on long names, and the order of
 * output when pool threads work ahead.
 */
#include "storage/tarsplit/tarsplit.h"

#include <gtest/gtest.h>
#include <malloc.h>

#include <filesystem>

#include "base/text.h"
#include "storage/archive/tree_testing.h"
#include "tests/support/message.h"
#include "tests/support/scratch.h"

namespace storage::tarsplit {
namespace {

// The record is complete only once the passing archive has been read to its end, so the copy must
// come before the text is taken.
Result<std::string> RecordOf(const std::string& archive) {
  StringWriter records;
  auto passing = Record(std::make_unique<StringReader>(archive), records);
  StringWriter copy;
  TRY(Copy(copy, *passing));
  EXPECT_TRUE(copy.text == archive);
  return records.text;
}

// Pool threads may call the getter at the same time, so it only opens files and changes nothing
// shared.
Result<std::string> Assembled(const std::string& records, const std::string& directory) {
  auto archive =
      Assemble(std::make_unique<StringReader>(records),
               [&](const std::string& name) -> Result<std::unique_ptr<Reader>> {
                 return std::make_unique<StringReader>(TRY(ReadFile(directory + "/" + name, 1 << 20)));
               });
  StringWriter out;
  TRY(Copy(out, *archive));
  return out.text;
}

// An archive of GNU tar with everything that a record must keep, from files that exist beside it.
TEST(TarSplit, AssemblesWhatWasRecorded) {
  const Scratch scratch;
  const std::string long_name(150, 'n');
  scratch.Run(
      "mkdir d; : >d/empty; seq 100000 >d/numbers; ln d/numbers d/hard; ln -s x d/soft; "
      "echo long >d/" +
      long_name + "; printf latin >\"$(printf 'd/\\344')\"");
  std::string archive = scratch.Run("tar -cf - --sort=name d");
  // Bytes behind the end blocks belong to the record too. At more than 2 MiB they must be split
  // into several segments, since one holds at most 1 MiB there.
  archive += std::string(2 << 20, 'x') + "trailing";
  const std::string records = *RecordOf(archive);
  // The name is not UTF-8, so it stands in base64 under name_raw; the size 5 is that of "latin".
  EXPECT_NE(records.find(R"({"type":1,"name_raw":"ZC/k","size":5,"payload":")"), records.npos);
  EXPECT_TRUE(*Assembled(records, scratch.Path()) == archive);

  // The headers of a member can be read from the segment in front of it.
  StringReader stream(records);
  RecordReader reader(stream);
  std::vector<std::string> names, headers;
  while (const auto entry = *reader.Next()) {
    if (entry->Type == Entry::kFile) names.push_back(entry->Name);
    if (entry->Type != Entry::kSegment) continue;
    EXPECT_LE(entry->Payload->size(), 1u << 20);
    // A segment starts with the zeros that pad the content before it. One with nothing but zeros,
    // or with the trailing x bytes next, holds no header.
    const size_t padding = entry->Payload->find_first_not_of('\0');
    if (padding == std::string::npos || (*entry->Payload)[padding] == 'x') continue;
    // The extension blocks for the 150-letter name lie in the same segment as the header, so a
    // fresh reader finds the whole name.
    StringReader segment(entry->Payload->substr(padding));
    tar::ArchiveReader archive_reader(segment);
    headers.push_back((*archive_reader.Next())->Name);
  }
  EXPECT_EQ(names, headers);
  EXPECT_EQ(names.size(), 7u);

  // Sorted by name, d/hard comes before its twin d/numbers, so tar stored the content under d/hard
  // and made the other a link. Only d/hard is opened for it.
  scratch.Write("d/hard", "changed");
  EXPECT_EQ(Assembled(records, scratch.Path()).error().Message(),
            "file integrity checksum failed for \"d/hard\"");
  std::filesystem::remove(scratch.Path("d/hard"));
  EXPECT_TRUE(IsNotExist(Assembled(records, scratch.Path()).error()));
}

// Stored records outlive the program that wrote them: their exact form.
TEST(TarSplit, Format) {
  StringWriter archive;
  tar::ArchiveWriter writer(archive);
  ASSERT_TRUE(writer.WriteHeader({.Typeflag = tar::kDirectory, .Name = "<d>/"}));
  ASSERT_TRUE(writer.WriteHeader({.Name = "f", .Size = 9}));
  ASSERT_TRUE(writer.Write("123456789"));
  ASSERT_TRUE(writer.Close());
  const std::string_view bytes = archive.text;
  // The directory has no content: its size is left out, but its payload is written as null. Each
  // header takes 512 bytes, so the content of f lies at 1024 to 1032, and the last segment begins
  // at 1033 with its padding.
  EXPECT_EQ(*RecordOf(archive.text),
            R"({"type":2,"payload":")" + Base64(bytes.substr(0, 512)) + R"(","position":0})" + "\n" +
                R"({"type":1,"name":"\u003cd\u003e/","payload":null,"position":1})" + "\n" +
                R"({"type":2,"payload":")" + Base64(bytes.substr(512, 512)) + R"(","position":2})" + "\n" +
                R"({"type":1,"name":"f","size":9,"payload":"uQlWx3WkEAE=","position":3})" + "\n" +
                R"({"type":2,"payload":")" + Base64(bytes.substr(1033)) + R"(","position":4})" + "\n");
}

TEST(TarSplit, RefusesRepeatedPathsAndDamage) {
  StringWriter archive;
  tar::ArchiveWriter writer(archive);
  ASSERT_TRUE(writer.WriteHeader({.Name = "a/b"}));
  // Cleaned, this is a/b again.
  ASSERT_TRUE(writer.WriteHeader({.Name = "./a//b"}));
  ASSERT_TRUE(writer.Close());
  EXPECT_TRUE(RecordOf(archive.text).error().Is(ErrDuplicatePath));
  // The cut falls inside the second header, which begins at 512, so the end is noticed before the
  // repeated path.
  EXPECT_TRUE(RecordOf(archive.text.substr(0, 700)).error().Is(ErrUnexpectedEnd));
  const std::string twice = R"({"type":1,"name":"a","payload":null,"position":0})"
                            "\n"
                            R"({"type":1,"name":"./a","payload":null,"position":1})";
  // The reading side checks for repeats on its own. No file is opened, since neither entry has a
  // size.
  EXPECT_TRUE(Assembled(twice, "/").error().Is(ErrDuplicatePath));
}

TEST(TarSplit, LongNamesAreToldApartWithoutBeingKept) {
  FunctionWriter nowhere([](std::string_view) { return Status(); });
  Recorder recorder(nowhere);
  const std::string stem(1'000'000, 'n');
  // Counts mapped blocks as well as the heap, because malloc usually serves strings of this size
  // by mapping them.
  const auto allocated = [] { return mallinfo2().uordblks + mallinfo2().hblkhd; };
  const size_t before = allocated();
  for (int i = 0; i < 30; ++i) ASSERT_TRUE(recorder.Member({.Name = stem + std::to_string(i)}));
  // Keeping thirty names would take about 30 MB; the recorder keeps a digest of each and the
  // latest name only.
  EXPECT_LT(allocated(), before + 10 * stem.size());
  EXPECT_TRUE(recorder.Member({.Name = "./" + stem + "7"}).error().Is(ErrDuplicatePath));
}

// Enough files for many runs, which other threads put together ahead of the reader.
TEST(TarSplit, ThreadsKeepTheOrderOfBytesAndErrors) {
  std::vector<archive::Member> members;
  // Member 999 has 3 MiB, too much to be put together ahead, so it is streamed between runs that
  // are.
  for (int i = 0; i < 3000; ++i)
    members.push_back({std::to_string(i), std::string(i == 999 ? 3 << 20 : i, 'a' + i % 26)});
  const std::string archive = archive::Archive(members), records = RecordOf(archive).value();
  const FileGetter get = [&](const std::string& name) -> Result<std::unique_ptr<Reader>> {
    return std::make_unique<StringReader>(members.at(std::stoul(name)).content);
  };
  const auto assembled = [&](const std::string& text) {
    StringWriter out;
    const auto copied = Copy(out, *Assemble(std::make_unique<StringReader>(text), get));
    return std::pair(out.text, MessageOf(copied));
  };
  EXPECT_TRUE(assembled(records) == std::pair(archive, std::string()));
  // Sizes are hints: what counts is the checksum.
  EXPECT_TRUE(assembled(ReplaceAll(records, "\"size\":3145728", "\"size\":1")).first == archive);
  // Drops the reader unread, which must end without trouble even if runs are already under way.
  Assemble(std::make_unique<StringReader>(records), get).reset();

  members[2000].content += "!";
  members[2500].content += "!";
  // Three faults at once: two changed files and a broken last line. The one that comes first in
  // the archive must be reported, whichever a thread meets first.
  const auto [bytes, failure] = assembled(records + "{");
  EXPECT_EQ(failure, "file integrity checksum failed for \"2000\"");
  // The checksum is compared after the content was written, so the output ends with the added "!"
  // of member 2000, and all before it is right.
  EXPECT_TRUE(bytes.ends_with('!') && archive.starts_with(bytes.substr(0, bytes.size() - 1)));
}

}  // namespace
}  // namespace storage::tarsplit
