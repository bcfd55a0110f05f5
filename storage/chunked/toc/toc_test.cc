// What a forged blob can do to the readers is tried with the whole differ, in differ/differ_test.cc.
#include "storage/chunked/toc/toc.h"

#include <gmock/gmock.h>

#include "tests/support/message.h"

namespace storage::chunked::toc {
namespace {

// The null under "entries" adds nothing, and the two lists that follow, spelled differently, end
// up in one list in the order of the text. The newline after the closing brace is accepted.
TEST(Toc, IsReadInAnyLetterCaseAndAppendsEntries) {
  Budget entries(limits::kTocEntries);
  Charge count(entries);
  const auto toc = unmarshalToc(R"({"VERSION":1,"other":[{}],"entries":null,
      "Entries":[{"TYPE":"reg","Name":"a","xattrs":{"x":"eA=="},"xattrs":{"y":"eQ=="}}],
      "entries":[{"type":"dir","DEVMAJOR":3,"modtime":"1970-01-01T01:00:01.5+01:00"}]})"
                                "\n",
                                count);
  ASSERT_TRUE(toc) << toc.error().Message();
  // Lists are joined but a repeated "xattrs" is not: only the later one, with y, survives. The
  // regular file has no size, so it counts as empty and gets the digest of the empty string; the
  // directory gets none.
  EXPECT_EQ(json::Encode(*toc),
            R"({"version":1,"entries":[{"type":"reg","name":"a","xattrs":{"y":"eQ=="},"digest":")" +
                digest::FromBytes("").String() +
                R"("},{"type":"dir","name":"","modtime":"1970-01-01T01:00:01.5+01:00","devMajor":3}]})");
}

TEST(Toc, RefusesBadText) {
  std::string too_many = R"({"entries":[{})";
  // With the entry already there this makes 1,000,001, one more than the message allows. The text
  // before the first comma is 14 characters long, so substr(14, 3 * 999'998) yields 999,998
  // further entries; with one entry and its two attributes that is again 1,000,001.
  for (int i = 0; i < 1'000'000; ++i) too_many += ",{}";
  const std::pair<std::string, const char*> cases[] = {
      {"{}{}", "unexpected data after manifest"},
      {R"({"tarSplitDigest":"x"})", R"(invalid tarSplitDigest "x")"},
      {R"({"tarSplitDigest":1})", "expected"},
      {R"({"entries":[{"size":"1"}]})", "size"},
      {R"({"entries":[{"modtime":"now"}]})", "RFC 3339"},
      {too_many + "]}", "more than 1000000 entries"},
      {R"({"entries":[{"xattrs":{"a":"","b":""}})" + too_many.substr(14, 3 * 999'998) + "]}",
       "more than 1000000 entries"},
      {R"({"entries":[{"name":")" + std::string(limits::kTocEntryText, 'x') + "\"}]}",
       "an entry of the TOC has more than 2097152 bytes"},
  };
  for (const auto& [text, error] : cases) {
    // A new budget for each case, so that what one counts cannot push the next over the limit.
    Budget entries(limits::kTocEntries, "entries");
    Charge count(entries);
    const auto toc = unmarshalToc(text, count, [](format::FileMetadata&&) {});
    EXPECT_THAT(OutcomeOf(toc), testing::HasSubstr(error));
  }
}

}  // namespace
}  // namespace storage::chunked::toc
