// Every operation is one exclusive transaction, reads included, so that processes that share the file never
// see half of a record. Inside this process a mutex in front of the one connection does the waiting: SQLite
// itself can only sleep and try again. A commit that changes something costs several syncs of the disk, so
// what is known already is not written again.
#include <sqlite3.h>

#include <mutex>

#include "base/json.h"
#include "base/log.h"
#include "base/text.h"
#include "image/blobinfocache/cache.h"
#include "image/blobinfocache/prioritize.h"

namespace blobinfocache {

namespace {

// How long a statement keeps trying for a lock that another connection holds before it fails as
// busy.
constexpr int kBusyTimeoutMilliseconds = 5000;

struct SchemaItem {
  const char* name;
  const char* create;
};
// A file that has the last item has them all.
constexpr SchemaItem kSchema[] = {
    {"DigestUncompressedPairs",
     "CREATE TABLE IF NOT EXISTS DigestUncompressedPairs("
     "anyDigest TEXT PRIMARY KEY NOT NULL, uncompressedDigest TEXT NOT NULL)"},
    {"DigestUncompressedPairs_index_uncompressedDigest",
     "CREATE INDEX IF NOT EXISTS DigestUncompressedPairs_index_uncompressedDigest "
     "ON DigestUncompressedPairs(uncompressedDigest)"},
    {"DigestCompressors",
     "CREATE TABLE IF NOT EXISTS DigestCompressors("
     "digest TEXT PRIMARY KEY NOT NULL, compressor TEXT NOT NULL)"},
    {"KnownLocations",
     "CREATE TABLE IF NOT EXISTS KnownLocations("
     "transport TEXT NOT NULL, scope TEXT NOT NULL, digest TEXT NOT NULL, location TEXT NOT NULL, "
     "time TIMESTAMP NOT NULL, PRIMARY KEY (transport, scope, digest, location))"},
    {"DigestTOCUncompressedPairs",
     "CREATE TABLE IF NOT EXISTS DigestTOCUncompressedPairs("
     "tocDigest TEXT PRIMARY KEY NOT NULL, uncompressedDigest TEXT NOT NULL)"},
    {"DigestSpecificVariantCompressors",
     "CREATE TABLE IF NOT EXISTS DigestSpecificVariantCompressors("
     "digest TEXT PRIMARY KEY NOT NULL, specificVariantCompressor TEXT NOT NULL, "
     "specificVariantAnnotations BLOB NOT NULL)"},
};

// A type of its own, so that overload resolution binds the value as a BLOB; a plain string would
// be stored as TEXT.
struct Blob {
  std::string text;
};

// One connection with its prepared statements. One thread at a time.
class Database {
 public:
  // Sets up the connection only. The tables are the business of ensureDBHasCurrentSchema, which
  // has to have run on the file once before the cache queries can work.
  static Result<std::unique_ptr<Database>> Open(const std::string& path) {
    auto database = std::make_unique<Database>();
    // Even a failed open normally leaves a handle, from which error() takes the message and which
    // the destructor then closes. SQLITE_OPEN_NOMUTEX turns off SQLite's own locking of the
    // connection, so the caller must keep other threads out.
    if (sqlite3_open_v2(path.c_str(), &database->handle_,
                        SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX, nullptr)) {
      return database->error();
    }
    // Without a timeout, BEGIN EXCLUSIVE would fail at once whenever another process is in the
    // middle of a transaction.
    sqlite3_busy_timeout(database->handle_, kBusyTimeoutMilliseconds);
    // Both settings belong to the connection and not to the file, so they are made again on each
    // Open.
    TRY(database->Execute("PRAGMA synchronous = FULL"));
    TRY(database->Execute("PRAGMA foreign_keys = ON"));
    return database;
  }
  Database() = default;
  Database(const Database&) = delete;
  ~Database() {
    // Statements go first: sqlite3_close refuses to close a connection that still has unfinalized
    // ones. Null statements and a null handle are accepted and do nothing.
    for (const auto& [sql, statement] : statements_) sqlite3_finalize(statement);
    sqlite3_close(handle_);
  }

  // The rows of a query; one at a time for each text.
  class Rows {
   public:
    Rows(Database& database, sqlite3_stmt* statement) : database_(database), statement_(statement) {}
    Rows(const Rows&) = delete;
    // The statement itself stays in the cache for the next Query. Until it is reset it cannot take
    // new parameters, so a Rows must be gone before the same text is queried again.
    ~Rows() { sqlite3_reset(statement_); }

    Result<bool> Next() {
      const int code = sqlite3_step(statement_);
      if (code == SQLITE_ROW) return true;
      if (code == SQLITE_DONE) return false;
      return database_.error();
    }
    // Empty for NULL.
    std::string Text(int column) const {
      // The pointer is valid only until the next step or reset, hence the copy. Taking the length
      // from sqlite3_column_bytes keeps any zero bytes inside the value.
      const auto* text = static_cast<const char*>(sqlite3_column_blob(statement_, column));
      return text ? std::string(text, static_cast<size_t>(sqlite3_column_bytes(statement_, column))) : "";
    }
    bool IsNull(int column) const { return sqlite3_column_type(statement_, column) == SQLITE_NULL; }

   private:
    Database& database_;
    sqlite3_stmt* statement_;
  };

  // `sql` is a literal. The parameters are texts and Blobs.
  template <class... Parameters>
  Result<std::unique_ptr<Rows>> Query(const char* sql, const Parameters&... parameters) {
    // A reference into the map: a text seen for the first time gets a null entry, which the next
    // line fills. If preparing fails it stays null and the next call tries again.
    sqlite3_stmt*& statement = statements_[sql];
    if (!statement && sqlite3_prepare_v2(handle_, sql, -1, &statement, nullptr)) return error();
    // Created before binding, so that the statement is reset on the error path too.
    auto rows = std::make_unique<Rows>(*this, statement);
    int index = 0;
    // SQLite numbers parameters from 1. The fold stops at the first bind that returns a nonzero
    // code.
    if ((bind(statement, ++index, parameters) || ...)) return error();
    return rows;
  }
  template <class... Parameters>
  Status Execute(const char* sql, const Parameters&... parameters) {
    const auto rows = TRY(Query(sql, parameters...));
    while (TRY(rows->Next())) {
    }
    return {};
  }
  // The one value of at most one row.
  template <class... Parameters>
  Result<std::optional<std::string>> QuerySingleValue(const char* sql, const Parameters&... parameters) {
    const auto rows = TRY(Query(sql, parameters...));
    // No row gives an empty optional, which callers can tell from a row that holds an empty text.
    if (!TRY(rows->Next())) return std::optional<std::string>();
    return std::optional(rows->Text(0));
  }

 private:
  Error error() const {
    // There is no handle to ask when SQLite could not allocate one.
    return Error(handle_ ? std::string(sqlite3_errmsg(handle_)) : std::string("out of memory"));
  }
  static int bind(sqlite3_stmt* statement, int index, std::string_view text) {
    // A null pointer would bind NULL, which the NOT NULL columns reject, so an empty view is bound
    // as an empty text. SQLITE_TRANSIENT makes SQLite copy the bytes, which matters because
    // callers pass temporaries such as digest.String().
    return sqlite3_bind_text64(statement, index, text.data() ? text.data() : "", text.size(),
                               SQLITE_TRANSIENT, SQLITE_UTF8);
  }
  static int bind(sqlite3_stmt* statement, int index, const digest::Digest& digest) {
    return bind(statement, index, digest.String());
  }
  static int bind(sqlite3_stmt* statement, int index, const Blob& blob) {
    return sqlite3_bind_blob64(statement, index, blob.text.data(), blob.text.size(), SQLITE_TRANSIENT);
  }

  sqlite3* handle_ = nullptr;
  // Compared by content, so equal texts share one statement. The keys do not own their text, which
  // is why it has to outlive the connection.
  std::map<std::string_view, sqlite3_stmt*> statements_;
};

// Runs `work` in an exclusive transaction that is committed when it succeeds.
template <class T>
Result<T> dbTransaction(Database& database, const std::function<Result<T>(Database&)>& work) {
  // Taking the exclusive lock at the start means that the work cannot read something and then find
  // another process in the way when it comes to write.
  TRY(database.Execute("BEGIN EXCLUSIVE"), "beginning transaction");
  Result<T> result = work(database);
  if (result) {
    const Status committed = database.Execute("COMMIT");
    // The result is handed out only once the commit has gone through; a failed commit replaces it
    // with an error.
    if (committed) return result;
    result = Errorf("committing transaction: {}", Wrap(committed.error()));
  }
  // Reached when the work or the commit failed. The connection may be used again, and a
  // transaction left open would make the next BEGIN fail. A failed rollback is only logged, so the
  // caller still gets the first error.
  if (const Status undone = database.Execute("ROLLBACK"); !undone) {
    LogError("Rolling back transaction: {}", undone.error());
  }
  return result;
}

Status ensureDBHasCurrentSchema(Database& database) {
  return dbTransaction<void>(database, [](Database& db) -> Status {
    // Only the last item is looked for, so a new one must be added at the end of kSchema. Put
    // anywhere else, it would never be created in files that already have the last.
    const char* last = std::end(kSchema)[-1].name;
    const auto present = TRY(db.QuerySingleValue("SELECT 1 FROM sqlite_schema WHERE name=?", last),
                             "checking if SQLite schema item {} exists", Quote(last));
    if (present) return {};
    // Runs in order, since an index needs its table. IF NOT EXISTS lets a file with only the
    // earlier items gain the rest, and the transaction makes that all or nothing.
    for (const auto& [name, create] : kSchema) TRY(db.Execute(create), "creating item {}", name);
    return {};
  });
}

// Times stand as 2026-12-26 07:18:15.5+01:00.
std::string timeText(const Time& time) {
  std::string text = time.Text();
  // UTC is written as an offset too: 2026-12-26T07:18:15Z becomes 2026-12-26 07:18:15+00:00 after
  // the next line, where index 10 is the T behind the ten characters of the date.
  if (text.back() == 'Z') text.replace(text.size() - 1, 1, "+00:00");
  text[10] = ' ';
  return text;
}

// Also reads what other tools write into such a column: with a T, without a zone (UTC), without seconds or as
// a mere date. Anything else is the zero time.
Time parseTime(std::string text) {
  if (text.ends_with('Z')) text.pop_back();
  // A mere date is completed step by step: 2026-12-26 becomes 2026-12-26T00:00 here, gets its
  // seconds from the test for 16 characters, and ends as 2026-12-26T00:00:00Z.
  if (text.size() == 10) text += "T00:00";
  if (text.size() < 16) return {};
  if (text[10] == ' ') text[10] = 'T';
  // Where the sign of an offset such as +01:00 would stand. With at least 16 characters this index
  // is 10 or more, so it cannot hit a hyphen of the date.
  const char sign = text[text.size() - 6];
  if (text.size() == 16) text += ":00";
  // Also puts back the Z that was removed at the top.
  if (sign != '+' && sign != '-') text += 'Z';
  const auto time = Time::Parse(text);
  return time ? *time : Time();
}

Result<std::optional<digest::Digest>> queryDigest(Database& db, const char* sql, const digest::Digest& key) {
  const auto value = TRY(db.QuerySingleValue(sql, key));
  if (!value) return std::optional<digest::Digest>();
  // A stored text that is not a digest is an error and not an absent value, so it fails the whole
  // transaction.
  return std::optional(TRY(digest::Parse(*value)));
}

constexpr char kSelectUncompressed[] =
    "SELECT uncompressedDigest FROM DigestUncompressedPairs WHERE anyDigest = ?";
constexpr char kSelectUncompressedOfTOC[] =
    "SELECT uncompressedDigest FROM DigestTOCUncompressedPairs WHERE tocDigest = ?";

// Empty when it is not known.
Result<digest::Digest> uncompressedDigest(Database& db, const digest::Digest& any) {
  // A recorded pair takes precedence. Otherwise a digest that appears as the uncompressed side of
  // some pair is its own answer, and the index on that column keeps this second lookup quick.
  if (const auto known = TRY(queryDigest(db, kSelectUncompressed, any))) return *known;
  const auto is_uncompressed =
      TRY(db.QuerySingleValue("SELECT 1 FROM DigestUncompressedPairs WHERE uncompressedDigest = ?", any));
  return is_uncompressed ? any : digest::Digest();
}

// Merges one observation into the two compressor tables. It has to run inside a transaction, as it
// decides from what it reads and may change both tables.
Status recordCompressorData(Database& db, const digest::Digest& any, const DigestCompressorData& data) {
  const std::string quoted = Quote(any.String());
  const std::string& base = data.BaseVariantCompressor;
  const std::string& variant = data.SpecificVariantCompressor;

  const auto previous =
      TRY(db.QuerySingleValue("SELECT compressor FROM DigestCompressors WHERE digest = ?", any),
          "looking for compressor of {}", quoted);
  // False when nothing was recorded before: a first record is written below but is no
  // contradiction to warn about.
  const bool changed = previous && *previous != base;
  if (changed) {
    LogWarning("Compressor for blob with digest {} previously recorded as {}, now {}", any, *previous, base);
  }
  const auto delete_variant = [&]() -> Status {
    TRY(db.Execute("DELETE FROM DigestSpecificVariantCompressors WHERE digest = ?", any),
        "deleting specific variant compressor for digest {}", quoted);
    return {};
  };
  // An unknown base clears both tables for this digest. A base equal to the recorded one matches
  // neither branch, which saves the write.
  if (base == kUnknownCompression) {
    TRY(db.Execute("DELETE FROM DigestCompressors WHERE digest = ?", any),
        "deleting compressor for digest {}", quoted);
    TRY(delete_variant());
  } else if (!previous || changed) {
    TRY(db.Execute("INSERT OR REPLACE INTO DigestCompressors(digest, compressor) VALUES (?, ?)", any, base),
        "recording compressor {} for {}", Quote(base), quoted);
  }

  // Read after the deletion above, so with an unknown base there is no earlier variant left to
  // find.
  const auto previous_variant =
      TRY(db.QuerySingleValue(
              "SELECT specificVariantCompressor FROM DigestSpecificVariantCompressors WHERE digest = ?", any),
          "looking for specific variant compressor of {}", quoted);
  if (variant == kUnknownCompression) {
    // The variant learnt earlier stays, unless it cannot be one of this base.
    if (previous_variant && !VariantFitsBase(*previous_variant, base)) TRY(delete_variant());
    return {};
  }
  // After a change of base the warning above has been given already, and a different variant is
  // then no surprise.
  if (!changed && previous_variant && *previous_variant != variant) {
    LogWarning("Specific compressor for blob with digest {} previously recorded as {}, now {}", any,
               *previous_variant, variant);
  }
  const std::string annotations =
      data.SpecificVariantAnnotations.empty() ? "null" : json::Encode(data.SpecificVariantAnnotations);
  TRY(db.Execute("INSERT OR REPLACE INTO DigestSpecificVariantCompressors(digest, specificVariantCompressor, "
                 "specificVariantAnnotations) VALUES (?, ?, ?)",
                 any, variant, Blob{annotations}),
      "recording specific variant compressor {}/{} for {}", Quote(variant), Quote(annotations), quoted);
  return {};
}

Status appendReplacementCandidates(std::vector<CandidateWithTime>& candidates, Database& db,
                                   const ImageTransport& transport, const BICTransportScope& scope,
                                   const digest::Digest& digest, const CandidateLocations2Options* options) {
  // Both start as unknown, which is what a digest without a row keeps.
  DigestCompressorData data{kUnknownCompression, kUnknownCompression, {}};
  {
    // The block ends the query early, so its statement is reset before the next digest uses the
    // same text. The LEFT JOIN keeps blobs of which only the base compressor is known.
    const auto row =
        TRY(db.Query("SELECT compressor, specificVariantCompressor, specificVariantAnnotations "
                     "FROM DigestCompressors LEFT JOIN DigestSpecificVariantCompressors USING (digest) "
                     "WHERE digest = ?",
                     digest));
    if (TRY(row->Next(), "scanning compressor data")) {
      data.BaseVariantCompressor = row->Text(0);
      // Both columns are declared NOT NULL, so NULL here means that the join found no variant row.
      if (!row->IsNull(1) && !row->IsNull(2)) {
        data.SpecificVariantCompressor = row->Text(1);
        TRY(json::DecodeInto(row->Text(2), data.SpecificVariantAnnotations));
      }
    }
  }
  const auto candidate = CandidateTemplateWithCompression(options, digest, data);
  // Not an error: the digest is just not offered, and the search goes on with the next one.
  if (!candidate) return {};

  std::vector<std::pair<BICLocationReference, Time>> locations;
  const auto rows = TRY(db.Query("SELECT location, time FROM KnownLocations "
                                 "WHERE transport = ? AND scope = ? AND KnownLocations.digest = ?",
                                 transport.Name(), scope.Opaque, digest),
                        "looking up candidate locations");
  while (TRY(rows->Next(), "iterating through locations")) {
    // A time that cannot be read becomes the zero time; the location is still offered.
    locations.push_back({{rows->Text(0)}, parseTime(rows->Text(1))});
  }
  AppendCandidates(candidates, *candidate, locations);
  return {};
}

// A persistent cache over one database file. Each operation goes through transaction(), which uses
// the connection kept between Open and Close or else a temporary one. Failures do not reach the
// caller: a failed lookup looks like an unknown answer, and a failed record is lost.
class SqliteCache : public candidateCache {
 public:
  explicit SqliteCache(std::string path) : path_(std::move(path)) {}

  void Open() override {
    std::lock_guard lock(mutex_);
    // Opens nest: after Open, Open, Close the count is 1 and the connection stays; the second
    // Close drops it.
    if (open_count_++ > 0) return;
    auto database = Database::Open(path_);
    if (database) {
      database_ = std::move(*database);
    } else {
      // The count stays raised, so the matching Close still balances. With database_ null, each
      // transaction opens a connection of its own instead.
      LogWarning("Error opening (previously-successfully-opened) blob info cache at {}: {}", Quote(path_),
                 database.error());
    }
  }

  void Close() override {
    std::lock_guard lock(mutex_);
    // Refused before the decrement, since a negative count would make a later Open take the wrong
    // branch.
    if (open_count_ == 0) {
      LogError("internal error using pkg/blobinfocache/sqlite.cache: Close() without a matching Open()");
      return;
    }
    if (--open_count_ == 0) database_.reset();
  }

  digest::Digest UncompressedDigest(const digest::Digest& any) override {
    return transaction<digest::Digest>([&](Database& db) { return uncompressedDigest(db, any); })
        .value_or(digest::Digest());
  }

  void RecordDigestUncompressedPair(const digest::Digest& any, const digest::Digest& uncompressed) override {
    record([&](Database& db) -> Status {
      const auto previous = TRY(queryDigest(db, kSelectUncompressed, any));
      // An empty optional equals no digest, so a first record passes this test and is written
      // without a warning.
      if (previous == uncompressed) return {};
      if (previous) {
        LogWarning("Uncompressed digest for blob {} previously recorded as {}, now {}", any, *previous,
                   uncompressed);
      }
      return db.Execute(
          "INSERT OR REPLACE INTO DigestUncompressedPairs(anyDigest, uncompressedDigest) VALUES (?, ?)", any,
          uncompressed);
    });
  }

  digest::Digest UncompressedDigestForTOC(const digest::Digest& toc) override {
    const auto known = transaction<std::optional<digest::Digest>>(
        [&](Database& db) { return queryDigest(db, kSelectUncompressedOfTOC, toc); });
    // The outer test is for a failed transaction, the inner one for a TOC without a record; both
    // give the empty digest.
    return known && *known ? **known : digest::Digest();
  }

  void RecordTOCUncompressedPair(const digest::Digest& toc, const digest::Digest& uncompressed) override {
    record([&](Database& db) -> Status {
      const auto previous = TRY(queryDigest(db, kSelectUncompressedOfTOC, toc));
      if (previous == uncompressed) return {};
      if (previous) {
        LogWarning("Uncompressed digest for blob with TOC {} previously recorded as {}, now {}",
                   Quote(toc.String()), Quote(previous->String()), Quote(uncompressed.String()));
      }
      return db.Execute(
          "INSERT OR REPLACE INTO DigestTOCUncompressedPairs(tocDigest, uncompressedDigest) VALUES (?, ?)",
          toc, uncompressed);
    });
  }

  void RecordKnownLocation(const ImageTransport& transport, const BICTransportScope& scope,
                           const digest::Digest& digest, const BICLocationReference& location) override {
    // Written each time, unlike the pairs, because the time changes. The primary key covers
    // transport, scope, digest and location, so a repeated sighting replaces its row instead of
    // adding one.
    record([&](Database& db) {
      return db.Execute(
          "INSERT OR REPLACE INTO KnownLocations(transport, scope, digest, location, time) "
          "VALUES (?, ?, ?, ?, ?)",
          transport.Name(), scope.Opaque, digest, location.Opaque, timeText(Time::Now()));
    });
  }

  void RecordDigestCompressorData(const digest::Digest& any, const DigestCompressorData& data) override {
    record([&](Database& db) { return recordCompressorData(db, any, data); });
  }

 private:
  std::vector<BICReplacementCandidate2> candidateLocations(
      const ImageTransport& transport, const BICTransportScope& scope, const digest::Digest& primary,
      bool can_substitute, const CandidateLocations2Options* options) override {
    // Declared outside the lambda because the ranking below needs it after the transaction has
    // ended.
    digest::Digest uncompressed;
    auto candidates = transaction<std::vector<CandidateWithTime>>(
        [&](Database& db) -> Result<std::vector<CandidateWithTime>> {
          std::vector<CandidateWithTime> found;
          const auto append = [&](const digest::Digest& digest) {
            return appendReplacementCandidates(found, db, transport, scope, digest, options);
          };
          TRY(append(primary));
          // The free function works on the transaction already running. The UncompressedDigest
          // method would try to lock mutex_ again, which this thread holds.
          if (can_substitute) uncompressed = TRY(uncompressedDigest(db, primary));
          if (uncompressed.Empty()) return found;
          const auto others =
              TRY(db.Query("SELECT anyDigest FROM DigestUncompressedPairs WHERE uncompressedDigest = ?",
                           uncompressed),
                  "querying for other digests");
          // This query stays open while append runs others on the same connection. That works
          // because their texts differ from this one, and each of them is finished before the next
          // round.
          while (TRY(others->Next(), "iterating through other digests")) {
            const digest::Digest other = TRY(digest::Parse(others->Text(0)));
            // The primary has been added and the uncompressed digest comes last, so neither may
            // enter twice, even if a row names the same digest on both sides.
            if (other != primary && other != uncompressed) TRY(append(other));
          }
          if (uncompressed != primary) TRY(append(uncompressed));
          return found;
        });
    if (!candidates) return {};
    // Ranking needs no database, so it runs after the mutex and the file lock have been released.
    return PrioritizeReplacementCandidates(std::move(*candidates), primary, uncompressed);
  }

  template <class T>
  Result<T> transaction(const std::function<Result<T>(Database&)>& work) {
    std::lock_guard lock(mutex_);
    if (database_) return dbTransaction<T>(*database_, work);
    // Without a kept connection, one is opened for this transaction alone and closed on return, so
    // the cache also works outside Open and Close, at the cost of opening the file each time.
    const auto database = TRY(Database::Open(path_), "opening blob info cache at {}", Quote(path_));
    return dbTransaction<T>(*database, work);
  }

  // What cannot be recorded is dropped.
  void record(const std::function<Status(Database&)>& work) { (void)transaction<void>(work); }

  const std::string path_;
  std::mutex mutex_;  // over what follows, and held during each transaction
  int open_count_ = 0;
  std::unique_ptr<Database> database_;  // while it is open, unless that failed
};

}  // namespace

Result<std::unique_ptr<BlobInfoCache>> NewSqliteCache(const std::string& path) {
  // This connection serves only to show that the file can be opened and to create the tables. It
  // is closed on return; the cache keeps just the path and connects again later without checking
  // the schema.
  const auto database = TRY(Database::Open(path), "initializing blob info cache at {}", Quote(path));
  TRY(ensureDBHasCurrentSchema(*database));
  return std::make_unique<SqliteCache>(path);
}

}  // namespace blobinfocache
