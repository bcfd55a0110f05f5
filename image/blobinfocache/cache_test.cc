/*
 * Holds the memory and the SQLite cache to the same expectations: the CacheTest cases run once for
 * each, apart from two that return early without a database file. Records go in through the cache
 * interface, and candidates come back as short strings in which order matters. The remaining tests
 * check how many candidates are kept and where the default cache puts its file. Several tests
 * capture the log, which is shared by the process, and must release it again.
 */
#include "image/blobinfocache/cache.h"

#include <gtest/gtest.h>
#include <sqlite3.h>

#include "base/file.h"
#include "base/log.h"
#include "base/task.h"
#include "image/blobinfocache/prioritize.h"
#include "image/manifest/manifest.h"
#include "image/transports/transports.h"
#include "tests/support/variable.h"

namespace blobinfocache {
namespace {

const digest::Digest kFirst = digest::FromBytes("first"), kSecond = digest::FromBytes("second"),
                     kPlain = digest::FromBytes("plain"), kOther = digest::FromBytes("other");
const std::map<std::string, std::string> kNote = {{"note", "1"}};

// "first@place:gzip" for each candidate.
std::string text(const std::vector<BICReplacementCandidate2>& candidates) {
  // A digest outside this table makes `at` throw, so an unexpected candidate cannot pass
  // unnoticed.
  const std::map<digest::Digest, std::string> names = {
      {kFirst, "first"}, {kSecond, "second"}, {kPlain, "plain"}, {kOther, "other"}};
  std::string out;
  for (const auto& c : candidates) {
    // "?" stands for an unknown location, "plain" for a null algorithm, and a trailing "+" for
    // annotations.
    out += (out.empty() ? "" : " ") + names.at(c.Digest) + "@" +
           (c.UnknownLocation ? "?" : c.Location.Opaque) + ":" +
           std::string(c.CompressionAlgorithm ? c.CompressionAlgorithm->Name() : "plain") +
           (c.CompressionAnnotations.empty() ? "" : "+");
  }
  return out;
}

// The parameter chooses the cache: true for SQLite, false for memory.
class CacheTest : public testing::TestWithParam<bool> {
 protected:
  std::string Candidates(const digest::Digest& digest, const CandidateLocations2Options& options = {}) {
    return text(cache_->CandidateLocations2(*transport_, {"scope"}, digest, options));
  }
  void Locate(const digest::Digest& digest, const std::string& place, const std::string& scope = "scope") {
    cache_->RecordKnownLocation(*transport_, {scope}, digest, {place});
  }
  // Uses a connection of its own, so it sees what is in the file and not what the cache object may
  // hold. Values are joined without separators, and a failing statement returns its error text
  // instead.
  std::string Execute(const std::string& sql) {
    sqlite3* database;
    sqlite3_open(path_.c_str(), &database);
    std::string out;
    const auto collect = [](void* to, int columns, char** values, char**) {
      for (int i = 0; i < columns; ++i) *static_cast<std::string*>(to) += values[i] ? values[i] : "NULL";
      return 0;
    };
    char* failure = nullptr;
    sqlite3_exec(database, sql.c_str(), collect, &out, &failure);
    if (failure) out = failure;
    sqlite3_free(failure);
    sqlite3_close(database);
    return out;
  }

  // The order of these members matters. Each is built from those above it, and destruction runs
  // backwards, so the cache is gone before its directory.
  TemporaryDirectory temporary_ = *TemporaryDirectory::New("", "cache-test");
  const std::string path_ = temporary_.Path() + "/cache.sqlite";
  const std::unique_ptr<ImageTransport> transport_ = transports::NewStubTransport("test");
  const std::unique_ptr<BlobInfoCache> cache_ = GetParam() ? *NewSqliteCache(path_) : NewMemoryCache();
};
INSTANTIATE_TEST_SUITE_P(Both, CacheTest, testing::Bool(),
                         [](const auto& info) { return info.param ? "Sqlite" : "Memory"; });

// The three digests with a location have no compressor recorded, and CandidateLocations must still
// list them. kOther is the reverse, so it adds nothing.
TEST_P(CacheTest, CandidatesOfAnyCompression) {
  for (const auto& digest : {kFirst, kSecond, kOther}) cache_->RecordDigestUncompressedPair(digest, kPlain);
  cache_->RecordDigestCompressorData(kOther, {"gzip", kUnknownCompression});  // known, but nowhere
  Locate(kFirst, "a");
  Locate(kSecond, "b");
  Locate(kPlain, "c");
  const auto places = [&](bool can_substitute) {
    std::string out;
    for (const auto& c : cache_->CandidateLocations(*transport_, {"scope"}, kFirst, can_substitute))
      out += c.Location.Opaque;
    return out;
  };
  EXPECT_EQ(places(false), "a");
  EXPECT_EQ(places(true), "abc");
}

// Repeating a pair is silent; contradicting one logs a line and the new value wins. Digests and
// TOC digests are kept apart, so kSecond, recorded as a TOC, has no answer as a blob digest.
TEST_P(CacheTest, UncompressedDigests) {
  std::string log;
  logging::Capture(&log);
  cache_->RecordDigestUncompressedPair(kFirst, kPlain);
  cache_->RecordDigestUncompressedPair(kFirst, kPlain);
  cache_->RecordTOCUncompressedPair(kSecond, kPlain);
  EXPECT_EQ(log, "");
  EXPECT_EQ(cache_->UncompressedDigest(kFirst), kPlain);
  // kPlain was not recorded as a key. It counts as uncompressed because it is the value of another
  // pair.
  EXPECT_EQ(cache_->UncompressedDigest(kPlain), kPlain);
  EXPECT_EQ(cache_->UncompressedDigest(kSecond), digest::Digest());
  EXPECT_EQ(cache_->UncompressedDigestForTOC(kSecond), kPlain);
  EXPECT_EQ(cache_->UncompressedDigestForTOC(kFirst), digest::Digest());
  cache_->RecordDigestUncompressedPair(kFirst, kOther);
  cache_->RecordTOCUncompressedPair(kSecond, kOther);
  logging::Capture(nullptr);
  // One line for each of the two contradictions.
  EXPECT_EQ(std::count(log.begin(), log.end(), '\n'), 2) << log;
  EXPECT_EQ(cache_->UncompressedDigest(kFirst), kOther);
  EXPECT_EQ(cache_->UncompressedDigestForTOC(kSecond), kOther);
}

TEST_P(CacheTest, OffersWhatMayStandIn) {
  for (const auto& digest : {kFirst, kSecond}) {
    cache_->RecordDigestUncompressedPair(digest, kPlain);
    cache_->RecordDigestCompressorData(digest, {"gzip", kUnknownCompression, {}});
  }
  cache_->RecordDigestCompressorData(kPlain, {kUncompressed, kUnknownCompression, {}});
  // Without a location the blob is still offered, marked as unknown.
  EXPECT_EQ(Candidates(kFirst), "first@?:gzip");
  Locate(kFirst, "a");
  Locate(kFirst, "b");
  Locate(kFirst, "elsewhere", "other scope");
  Locate(kPlain, "p");
  Locate(kSecond, "s");
  // The newest location comes first, and the one from the other scope is missing.
  EXPECT_EQ(Candidates(kFirst), "first@b:gzip first@a:gzip");
  // Recording a known place again renews its time, which moves it ahead of b.
  Locate(kFirst, "a");
  // Location b is older than s and p, yet comes before them because it belongs to the digest asked
  // for.
  EXPECT_EQ(Candidates(kFirst, {.CanSubstitute = true}),
            "first@a:gzip first@b:gzip second@s:gzip plain@p:plain");
  // After the digest asked for, the rest follow by time alone: a was renewed last, then come s and
  // b.
  EXPECT_EQ(Candidates(kPlain, {.CanSubstitute = true}),
            "plain@p:plain first@a:gzip second@s:gzip first@b:gzip");
  // This format list rules out the gzip blobs, even the one asked for, and leaves the uncompressed
  // one.
  EXPECT_EQ(Candidates(kFirst, {.CanSubstitute = true, .PossibleManifestFormats = {{}}}), "plain@p:plain");
  EXPECT_EQ(Candidates(kFirst, {.RequiredCompression = &compression::Zstd}), "");
  EXPECT_EQ(Candidates(kOther), "");
}

TEST_P(CacheTest, CompressedVariants) {
  const std::vector<std::string> docker = {manifest::kSchema2Type};
  // Annotations are passed only along with a named variant. The std::string makes the comparison
  // go by content and not by pointer.
  const auto record = [&](const char* base, const char* variant) {
    cache_->RecordDigestCompressorData(
        kFirst, {base, variant, variant == std::string(kUnknownCompression) ? decltype(kNote)() : kNote});
  };
  record("zstd", "zstd:chunked");
  EXPECT_EQ(Candidates(kFirst), "first@?:zstd:chunked+");
  // The docker schema 2 format cannot carry zstd, so nothing is left to offer.
  EXPECT_EQ(Candidates(kFirst, {.PossibleManifestFormats = docker}), "");
  // Learning only the base must not erase the more specific variant recorded before.
  record("zstd", kUnknownCompression);
  EXPECT_EQ(Candidates(kFirst), "first@?:zstd:chunked+");
  // A gzip blob is no zstd:chunked one, whatever was recorded before.
  record("gzip", kUnknownCompression);
  EXPECT_EQ(Candidates(kFirst), "first@?:gzip");
  // A variant that is not recognized falls back to its base algorithm, without annotations.
  record("zstd", "made-up");
  EXPECT_EQ(Candidates(kFirst), "first@?:zstd");
  // If the base itself is unknown or not recognized, the blob is not offered at all.
  record(kUnknownCompression, kUnknownCompression);
  EXPECT_EQ(Candidates(kFirst), "");
  record("made-up", kUnknownCompression);
  EXPECT_EQ(Candidates(kFirst), "");
}

// Four threads make 20 location records for only four places, so repeats must merge. Four is also
// under the limit of five candidates, so a lost place would show in the count.
TEST_P(CacheTest, ManyThreads) {
  cache_->Open();
  {
    std::vector<Task> tasks;
    for (int i = 0; i < 4; ++i) {
      // `i` is copied because the loop changes it while the tasks run.
      tasks.emplace_back([&, i]() -> Status {
        for (int j = 0; j < 5; ++j) {
          Locate(kFirst, std::to_string(i));
          cache_->RecordDigestCompressorData(kFirst, {"gzip", kUnknownCompression, {}});
        }
        return {};
      });
    }
  }
  EXPECT_EQ(cache_->CandidateLocations2(*transport_, {"scope"}, kFirst, {}).size(), 4u);
  cache_->Close();
}

TEST_P(CacheTest, DatabaseFile) {
  if (!GetParam()) return;
  // Ordering by rowid lists tables and indexes as they were created. Indexes that SQLite makes by
  // itself have no SQL text and are filtered out.
  EXPECT_EQ(Execute("SELECT group_concat(name) FROM (SELECT name FROM sqlite_schema WHERE sql IS NOT NULL "
                    "ORDER BY rowid)"),
            "DigestUncompressedPairs,DigestUncompressedPairs_index_uncompressedDigest,DigestCompressors,"
            "KnownLocations,DigestTOCUncompressedPairs,DigestSpecificVariantCompressors");
  cache_->RecordDigestCompressorData(kFirst, {"zstd", "zstd:chunked", kNote});
  // The annotations are stored as JSON in a blob, not as text; the two columns run together in the
  // result.
  EXPECT_EQ(Execute("SELECT typeof(specificVariantAnnotations), specificVariantAnnotations "
                    "FROM DigestSpecificVariantCompressors"),
            R"(blob{"note":"1"})");

  // What other tools may have written.
  const char* times[] = {"2026-01-02 03:04:05.25+01:00", "2026-01-02T03:04:05Z", "2026-01-02 03:04",
                         "2026-01-02", "?"};
  // Each time is also used as the place, so the output shows how the times were read.
  // 03:04:05.25+01:00 is 02:04:05.25 in UTC and thus sorts after 03:04, a bare date counts as
  // midnight, and the unreadable "?" comes last. Here "?" is a place, not an unknown location.
  for (const char* time : times) {
    Execute(fmt::format("INSERT INTO KnownLocations VALUES ('test', 'scope', '{}', '{}', '{}')", kFirst, time,
                        time));
  }
  EXPECT_EQ(Candidates(kFirst),
            "first@2026-01-02T03:04:05Z:zstd:chunked+ first@2026-01-02 03:04:zstd:chunked+ "
            "first@2026-01-02 03:04:05.25+01:00:zstd:chunked+ first@2026-01-02:zstd:chunked+ "
            "first@?:zstd:chunked+");
  Execute(fmt::format("INSERT INTO DigestUncompressedPairs VALUES ('{}', 'nonsense')", kFirst));
  // A stored value that is no digest reads as if nothing were known.
  EXPECT_EQ(cache_->UncompressedDigest(kFirst), digest::Digest());

  // A file from before the last table was there.
  Execute("DROP TABLE DigestSpecificVariantCompressors");
  // Opening the file again adds the missing table and leaves the rows of the others alone.
  ASSERT_TRUE(NewSqliteCache(path_));
  EXPECT_EQ(Execute("SELECT count(*) FROM DigestSpecificVariantCompressors"), "0");
  EXPECT_EQ(Execute("SELECT compressor FROM DigestCompressors"), "zstd");

  std::string log;
  logging::Capture(&log);
  // An unmatched Close is reported in the log and does not end the process.
  cache_->Close();
  logging::Capture(nullptr);
  EXPECT_NE(log.find("Close() without a matching Open()"), log.npos);
}

// Another connection holds an exclusive lock while the write is started on a second thread. The
// write may reach the database before or after the COMMIT; in both cases the pair must be stored,
// so a busy database must not make the cache drop it.
TEST_P(CacheTest, WaitsForOtherProcesses) {
  if (!GetParam()) return;
  sqlite3* other;
  ASSERT_EQ(sqlite3_open(path_.c_str(), &other), SQLITE_OK);
  ASSERT_EQ(sqlite3_exec(other, "BEGIN EXCLUSIVE", nullptr, nullptr, nullptr), SQLITE_OK);
  Task record([&]() -> Status {
    cache_->RecordDigestUncompressedPair(kFirst, kPlain);
    return {};
  });
  ASSERT_EQ(sqlite3_exec(other, "COMMIT", nullptr, nullptr, nullptr), SQLITE_OK);
  sqlite3_close(other);
  // Waits for the write before the pair is read back.
  ASSERT_TRUE(record.Join());
  EXPECT_EQ(cache_->UncompressedDigest(kFirst), kPlain);
}

// At most five candidates are kept, and at most two of them without a location. Known ones fill up
// first: 3 and 3 give three plus two, 4 and 3 leave room for one unknown, and 0 and 4 still give
// just two.
TEST(Prioritize, Limits) {
  const auto count = [](int known, int unknown) {
    std::vector<CandidateWithTime> candidates;
    for (int i = 0; i < known + unknown; ++i) {
      // Those without a location get the latest times, so their place at the end does not come
      // from age.
      candidates.push_back({{.Digest = kFirst, .UnknownLocation = i >= known}, Time::FromUnix(i)});
    }
    const auto best = PrioritizeReplacementCandidates(std::move(candidates), kSecond, {});
    std::string out;
    for (const auto& c : best) out += c.UnknownLocation ? '?' : '@';
    return out;
  };
  EXPECT_EQ(count(8, 3), "@@@@@");
  EXPECT_EQ(count(3, 3), "@@@??");
  EXPECT_EQ(count(4, 3), "@@@@?");
  EXPECT_EQ(count(0, 4), "??");
}

TEST(DefaultCache, FallsBackToMemory) {
  const auto temporary = TemporaryDirectory::New("", "cache-test");
  SystemContext sys;
  // Neither a nor b exists yet, so the cache has to create both levels.
  sys.BlobInfoCacheDir = temporary->Path() + "/a/b";
  ASSERT_TRUE(DefaultCache(sys));
  EXPECT_TRUE(Exists(sys.BlobInfoCacheDir + "/blob-info-cache-v1.sqlite"));
  ASSERT_TRUE(AtomicWriteFile(temporary->Path() + "/file", "", 0600));
  // The path is now a regular file, so no directory can be made there; the cache must still work,
  // in memory.
  sys.BlobInfoCacheDir = temporary->Path() + "/file";
  const auto cache = DefaultCache(sys);
  cache->RecordDigestUncompressedPair(kFirst, kPlain);
  EXPECT_EQ(cache->UncompressedDigest(kFirst), kPlain);
}

// Where all processes of a user look: another place would mean that nothing is ever found again.
TEST(DefaultCache, FindsTheFileOfTheUser) {
  const auto temporary = TemporaryDirectory::New("", "cache-test");
  const std::string& root = temporary->Path();
  // User 0 ignores both variables and gets the system directory below the configured root. Others
  // use XDG_DATA_HOME, then HOME; an empty string counts as not set.
  const struct {
    const char* user;
    std::string data, home, directory;  // none: in memory
  } cases[] = {
      {"0", root + "/data", root + "/home", root + "/system/var/lib/vantor/cache"},
      {"1000", root + "/data", root + "/home", root + "/data/vantor/cache"},
      {"1000", "", root + "/home", root + "/home/.local/share/vantor/cache"},
      {"1000", "", "", ""},
  };
  for (const auto& c : cases) {
    const ScopedVariable user("_VANTOR_ROOTLESS_UID", c.user), data("XDG_DATA_HOME", c.data),
        home("HOME", c.home);
    std::string log;
    logging::Capture(&log);
    // The chosen path is visible only in debug messages, so the level is lowered for the call and
    // then put back.
    logging::SetLevel(logging::Level::kDebug);
    EXPECT_TRUE(DefaultCache({.RootForImplicitAbsolutePaths = root + "/system"}));
    logging::SetLevel(logging::Level::kInfo);
    logging::Capture(nullptr);
    const std::string expected =
        c.directory.empty()
            ? "Error determining a location for blob-info-cache-v1.sqlite, using a memory-only cache"
            : "Using SQLite blob info cache at " + c.directory + "/blob-info-cache-v1.sqlite";
    EXPECT_NE(log.find(expected), log.npos) << log;
  }
}

}  // namespace
}  // namespace blobinfocache
