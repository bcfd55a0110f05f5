// The client against servers that misbehave as real ones do.
#include "image/docker/client.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <latch>

#include "base/codec.h"
#include "base/log.h"
#include "base/text.h"
#include "image/blobinfocache/cache.h"
#include "image/docker/docker.h"
#include "image/docker/errors.h"
#include "image/docker/image.h"
#include "image/docker/source.h"
#include "image/manifest/manifest.h"
#include "image/tlsclientconfig/tlsclientconfig.h"
#include "tests/support/message.h"
#include "tests/support/noise.h"
#include "tests/support/registry.h"

namespace docker {
namespace {

using http::RangeAnswer;
using http::TestAnswer;
using http::TestRequest;
using http::TestServer;
using http::Then;

// Tests derive digests, manifest paths and signature tags from these exact bytes, so changing one
// character changes the requests that they expect.
constexpr char kManifest[] =
    R"({"schemaVersion":2,"mediaType":"application/vnd.oci.image.manifest.v1+json"})";
// The type carries a parameter, "charset=x". WaitsAndWidensScopes expects GetManifest to report
// the bare kOciManifestType, so the client has to drop what follows the semicolon.
const TestAnswer kManifestAnswer{
    .headers = {{"Content-Type", "application/vnd.oci.image.manifest.v1+json; charset=x"}},
    .body = kManifest};

// A stand-in registry without access control, which has the image "r:v1".
struct Fixture {
  // Answers the probe of "/v2/" without a challenge. A test that wants access control, another
  // status or other answers calls server.On again for the same line, which replaces what stands
  // here.
  explicit Fixture(bool tls = false) : server({.tls = tls}), sys(IsolatedSystem(directory.Path())) {
    server.On("GET /v2/", {TestAnswer()});
    server.On("GET /v2/r/manifests/v1", {kManifestAnswer});
    // This serves both kinds of server: as ProbesTheRegistry shows, without it plain HTTP and an
    // unknown certificate are refused. Tests of verification set it back to kUnset.
    sys.DockerInsecureSkipTLSVerify = OptionalBool::kYes;
  }
  // The result is dereferenced unchecked, so a name must parse. It may also be of the form
  // "r@sha256:...", as DeletesNothingElse uses it.
  ImageReferencePtr Reference(const std::string& name = "r:v1") const {
    return *Transport().ParseReference("//" + server.Host() + "/" + name);
  }
  // Makes a new client with sys as it is at that moment, so a test changes sys first. Opening
  // already fetches the manifest: a registry that refuses it makes Open fail. Tests call this
  // repeatedly to see what one client leaves to the next.
  Result<std::unique_ptr<ImageSource>> Open() const { return Reference()->NewImageSource({}, sys); }

  // Members are constructed in this order, and sys is made from directory.Path(), so the directory
  // has to stand before it.
  Scratch directory;
  TestServer server;
  SystemContext sys;
};

// An empty error means that the stream was read to its end. After a failure on the way, content
// keeps what arrived before it.
struct ReadResult {
  std::string content, error;
};
// Reads a blob to its end, or to its first error. A failure of GetBlob itself is reported in the
// same way, with empty content, so callers look in one place.
ReadResult readBlob(ImageSource& source, const BlobInfo& info) {
  ReadResult result;
  const auto blob = source.GetBlob({}, info, SharedNoCache());
  if (!blob) return {"", blob.error().Message()};
  // One MiB at a time: a blob of 5'000'000 bytes takes at least five reads, so a break in the
  // middle falls between reads that succeeded.
  std::string buffer(1 << 20, '\0');
  while (true) {
    const auto n = blob->Stream->Read(buffer);
    if (!n) {
      result.error = n.error().Message();
      // A stream that has failed must stay failed. If a later read delivered data again, a caller
      // could take a blob with a gap in it for a whole one.
      const auto again = blob->Stream->Read(buffer);
      EXPECT_FALSE(again);
      return result;
    }
    // A read of zero bytes is the end of the stream and not an error.
    if (*n == 0) return result;
    // A read may fill less than the buffer. What lies behind the first *n bytes is left from
    // earlier reads and must not be appended.
    result.content.append(buffer, 0, *n);
  }
}

// Downloads that break: which go on, and what the others say.
TEST(RegistryClient, ResumesBrokenDownloads) {
  const std::string blob = Noise(5'000'000);
  const BlobInfo info{.Digest = digest::FromBytes(blob)};
  const std::string path = "GET /v2/r/blobs/" + info.Digest.String();
  const TestServer::Handler ranges = [&](const TestRequest& request) { return RangeAnswer(request, blob); };
  // Answers the requested range correctly, but ends the transfer after this many bytes of the
  // body, in the way that "then" names. Both values are copied, because the handler outlives this
  // call; blob is held by reference and has to outlive the servers.
  const auto broken = [&](size_t after, Then then) {
    return [&blob, after, then](const TestRequest& request) {
      TestAnswer answer = RangeAnswer(request, blob);
      answer.cut = after, answer.then = then;
      return answer;
    };
  };
  // A 206 with the given Content-Range and no body, for a server that claims to continue somewhere
  // else than asked.
  const auto range = [](const char* text) {
    return [text](const TestRequest&) {
      return TestAnswer{.status = 206, .headers = {{"Content-Range", text}}};
    };
  };
  const std::string ended = "unexpected end of data: ";
  // Progress decides whether a second break is survived. In "twice with progress" 1'500'000 bytes
  // arrive before each break, and the third answer brings the remaining 2'000'000. In "twice
  // without progress" it is 1'000 each time, so the client gives up, and its message has the sum,
  // 2000. The other failures come from the answer to the reconnection: it has to be a 206 whose
  // Content-Range starts at the offset reached, 1000, and goes to the blob's end. So 7-8/9 is
  // wrong at the start, and 1000-1999/3000 at the end.
  const struct {
    const char* name;
    std::vector<TestServer::Handler> answers;  // the first breaks, the next come after it
    std::string error;                         // a part of it; empty: the whole blob arrives
    // The case expects an error of the TLS library, which plain HTTP cannot produce, so that round
    // leaves it out.
    bool tls_only = false;
  } cases[] = {
      {"reset", {broken(3'000'000, Then::kReset), ranges}, ""},
      {"cut", {broken(3'000'000, Then::kCut), ranges}, ""},
      {"twice with progress", {broken(1'500'000, Then::kCut), broken(1'500'000, Then::kReset), ranges}, ""},
      {"twice without progress",
       {broken(1'000, Then::kCut), broken(1'000, Then::kCut), ranges},
       "(heuristic tuning data: total 2000 @"},
      {"no ranges",
       {broken(1'000, Then::kCut), [&](const TestRequest&) { return TestAnswer{.body = blob}; }},
       " (after reconnecting, server did not process a Range: header, status 200)"},
      {"gone",
       {broken(1'000, Then::kCut), [](const TestRequest&) { return TestAnswer{.status = 500}; }},
       " (after reconnecting, fetching blob: received unexpected HTTP status: 500 Internal Server Error)"},
      {"no header",
       {broken(1'000, Then::kCut), [](const TestRequest&) { return TestAnswer{.status = 206}; }},
       " (after reconnecting, invalid Content-Range header: missing Content-Range: header)"},
      {"elsewhere",
       {broken(1'000, Then::kCut), range("bytes 7-8/9")},
       " (after reconnecting at offset 1000, got unexpected Content-Range 7-8/9)"},
      {"not to the end",
       {broken(1'000, Then::kCut), range("bytes 1000-1999/3000")},
       " (after reconnecting at offset 1000, got unexpected Content-Range 1000-1999/3000)"},
      {"bad record", {broken(1'000, Then::kBadRecord), ranges}, "SSL", true},
  };
  std::vector<Task> running;  // each pauses for a second before it goes on
  // Nine cases run in the clear and ten over TLS: 19 tasks that wait side by side instead of one
  // after the other.
  for (const bool tls : {false, true}) {
    for (const auto& c : cases) {
      if (c.tls_only && !tls) continue;
      // The task refers to the table and the blob, which live until the joins below. The loop
      // variable tls is gone by then and is copied.
      running.emplace_back([&c, &info, &path, &blob, tls]() -> Status {
        // Each task has its own server, so the count of answers and whatever a client remembers
        // about a host are not shared between cases.
        Fixture fixture(tls);
        // The handler shares ownership, because the fixture is declared first and therefore
        // destroyed last: its server could still call the handler when a plain local had already
        // gone. It is atomic because requests may arrive on several threads.
        auto next = std::make_shared<std::atomic<size_t>>(0);
        fixture.server.On(path, [&c, next](const TestRequest& request) {
          // The first request gets answer 0. Once the list is used up its last answer repeats:
          // with two answers, a third request gets the second one again.
          return c.answers[std::min(next->fetch_add(1), c.answers.size() - 1)](request);
        });
        const auto source = fixture.Open();
        if (!source) return source.error();
        const ReadResult result = readBlob(**source, info);
        // An empty c.error is found in any string, so this line alone would let an unexpected
        // error pass. The next one checks that there is an error exactly when one is wanted.
        EXPECT_NE(result.error.find(c.error), std::string::npos) << c.name << ": " << result.error;
        EXPECT_EQ(result.error.empty(), c.error.empty()) << c.name << ": " << result.error;
        if (c.error.empty()) {
          // EXPECT_EQ would print both strings on a mismatch, 5 MB each.
          EXPECT_TRUE(result.content == blob) << c.name;
        }
        return {};
      });
    }
  }
  // The tasks use the locals of this test, so each is joined before it ends. A failed EXPECT does
  // not return, so the loop still reaches the remaining ones.
  for (Task& task : running) {
    const Status status = task.Join();
    EXPECT_TRUE(status) << status.error().Message();
  }
}

// Asks for several ranges in one request. A server may answer with the whole blob, from which the
// client cuts the ranges, or with a multipart body of one part for each. The table then holds
// broken answers, and the end of the test covers streams that are left early, a range without an
// end, and lists of chunks that are refused.
TEST(RegistryClient, ReadsRanges) {
  const std::string blob = Noise(3'000'000);
  const BlobInfo info{.Digest = digest::FromBytes(blob)};
  // The ranges ascend and lie apart. kToEnd stands last, since nothing can follow it: the end of
  // this test has a list that breaks this and is refused.
  const std::vector<ImageSourceChunk> chunks = {
      {0, 10}, {1'000'000, 500'000}, {2'999'990, ByteRange::kToEnd}};
  // Both ends are inclusive, as in Content-Range: part(0, 9) holds 9 - 0 + 1 = 10 bytes. The
  // leading line break belongs to the delimiter and not to the part before it.
  const auto part = [&](size_t first, size_t last) {
    return fmt::format("\r\n--a:b\r\nContent-Range: bytes {}-{}/3000000\r\n\r\n", first, last) +
           blob.substr(first, last - first + 1);
  };
  const std::string all = part(0, 9) + part(1'000'000, 1'499'999) + part(2'999'990, 2'999'999);
  // The boundary stands unquoted although a colon is no token character in MIME, so a strict
  // parser of Content-Type would refuse these answers. The client has to accept them.
  const auto multipart = [](std::string body) {
    return TestAnswer{.status = 206,
                      .headers = {{"Content-Type", "multipart/byteranges; boundary=a:b"}},
                      .body = std::move(body)};
  };
  // Where the answer breaks decides how far the caller gets. "cut off" keeps 1000 bytes: the first
  // part, and a piece of the second. "short blob" ends at 1'200'000, inside the range that goes to
  // 1'499'999. "short part" has 9 bytes for a range of 10. "other part", 7-500006, has the right
  // length of 500'000 but starts in the wrong place, so length alone must not be what is checked.
  const struct {
    const char* name;
    TestAnswer answer;
    // In "too many" it is 3 along with an error: the surplus part is noticed when the caller asks
    // for what follows the last range.
    size_t ranges;  // that arrive whole
    std::string error;
  } cases[] = {
      {"whole blob", {.body = blob}, 3, ""},
      {"multipart", multipart(all + "\r\n--a:b--\r\n"), 3, ""},
      {"too few", multipart(part(0, 9) + "\r\n--a:b--\r\n"), 1,
       "invalid number of chunks returned by the server"},
      {"too many", multipart(all + part(5, 6) + "\r\n--a:b--\r\n"), 3,
       "invalid number of chunks returned by the server"},
      {"cut off", multipart(all.substr(0, 1000)), 1, "unexpected end of data"},
      {"short blob", {.body = blob.substr(0, 1'200'000)}, 1, "unexpected end of data"},
      {"short part", multipart(part(0, 8) + "\r\n--a:b--\r\n"), 0, "unexpected end of data"},
      {"long part", multipart(part(0, 2'000'000)), 0, "the server returned more than the requested range"},
      {"other part", multipart(part(0, 9) + part(7, 500'006)), 1,
       R"(the server returned the range "bytes 7-500006/3000000" instead of the one at 1000000)"},
      {"endless preamble", multipart(std::string(2 << 20, '\n') + all), 0,
       "multipart: more than 1048576 bytes before a part"},
      {"one for three",
       {.status = 206, .headers = {{"Content-Type", "a/b"}}, .body = blob},
       0,
       "invalid number of chunks returned by the server"},
      {"no type", {.status = 206, .body = all}, 0, "mime: no media type"},
      {"refused", {.status = 400}, 0, "400 Bad Request"},
      {"missing",
       {.status = 404, .body = R"({"errors":[{"code":"BLOB_UNKNOWN"}]})"},
       0,
       "fetching partial blob: blob unknown"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Fixture fixture;
    // The wildcard stands for the one blob of this test, whose digest is long.
    fixture.server.On("GET /v2/r/blobs/*", {c.answer});
    const auto source = fixture.Open();
    ASSERT_TRUE(source) << source.error().Message();
    auto streams = (*source)->GetBlobAt({}, info, chunks);
    // The request has gone out before the first call of Next. Range has inclusive ends, so
    // {1'000'000, 500'000} becomes 1000000-1499999, and kToEnd leaves the end open.
    EXPECT_EQ(fixture.server.Requests().back().headers.Get("Range"), "bytes=0-9,1000000-1499999,2999990-");
    // An error of GetBlobAt takes the place of the first range. The loop is then not entered, and
    // "refused" and "missing" end with 0 whole ranges like the others.
    Result<Reader*> range = streams ? (*streams)->Next() : streams.error();
    size_t whole = 0;
    std::string error;
    // Two things end this loop: an error, and a null reader, which says that no range is left.
    for (; range && *range; range = (*streams)->Next()) {
      // The bound is 1'048'576 bytes, above the largest range of 500'000, so it does not get in
      // the way of a correct answer.
      const auto content = ReadAtMost(**range, 1 << 20);
      if (!content) {
        error = content.error().Message();
        break;
      }
      // For kToEnd the length is cut to what the blob has from there: 3'000'000 - 2'999'990 = 10
      // bytes.
      const uint64_t length = std::min<uint64_t>(chunks[whole].Length, blob.size() - chunks[whole].Offset);
      EXPECT_TRUE(*content == blob.substr(chunks[whole].Offset, length)) << whole;
      ++whole;
    }
    // If reading a range failed, the loop was left with range still valid, and the error noted
    // there stands. Otherwise the error, if there is one, came from Next.
    if (!range) error = range.error().Message();
    EXPECT_EQ(error, c.error);
    EXPECT_EQ(whole, c.ranges);
  }

  Fixture fixture;
  // The server sends 20 bytes and then falls silent with the connection open. A client that wanted
  // the rest of the blob before it handed anything out would hang here.
  fixture.server.On("GET /v2/r/blobs/*", {{.body = blob, .cut = 20, .then = Then::kStall}});
  const auto source = fixture.Open();
  {
    // What is left unread is skipped, and leaving early ends the transfer of a server that says nothing more.
    auto streams = (*source)->GetBlobAt({}, info, {{0, 10}, {15, 100}});
    // Three of the ten bytes are read, so seven of the first range are left when the next one is
    // asked for.
    char buffer[3];
    EXPECT_EQ(*(*(*streams)->Next())->Read(buffer), 3u);
    // Next has to pass over 12 bytes, the 7 unread ones and the 5 between the ranges, to get from
    // offset 3 to 15. These have arrived, since the server stalls only at 20.
    Reader* second = *(*streams)->Next();
    EXPECT_EQ(*second->Read(buffer), 3u);
    EXPECT_EQ(std::string(buffer, 3), blob.substr(15, 3));
  }
  {
    // A single range that never ends is not skipped for ever.
    fixture.server.On("GET /v2/r/blobs/*", {{.status = 206,
                                             .headers = {{"Content-Type", "a/b"}},
                                             .body = blob,
                                             .cut = 2'000'000,
                                             .then = Then::kStall}});
    // For one range a 206 needs no multipart body: the answer itself is the range, whatever its
    // Content-Type.
    auto streams = (*source)->GetBlobAt({}, info, {{0, 10}});
    ASSERT_TRUE((*streams)->Next());
    // Ten bytes were asked for and 2'000'000 come, followed by silence. Looking for the end of the
    // range must give an error instead of waiting for it.
    EXPECT_FALSE((*streams)->Next());
  }
  // Three lists that are refused: something after a range to the end, a range of length 0, and one
  // whose end overflows, since UINT64_MAX - 1 + 5 wraps around to 3.
  for (const std::vector<ImageSourceChunk>& bad :
       {std::vector<ImageSourceChunk>{{0, ByteRange::kToEnd}, {5, 1}}, {{5, 0}}, {{UINT64_MAX - 1, 5}}})
    EXPECT_FALSE((*source)->GetBlobAt({}, info, bad));
}

// A registry that answers 429 is asked again, five times in all. Four busy answers before the
// manifest are therefore just survived, while a registry that stays busy makes Open fail. The same
// warning on several answers is logged once.
TEST(RegistryClient, WaitsAndWidensScopes) {
  Fixture fixture;
  // Retry-After is 0 so that the test need not wait. The warning has an escaped quotation mark in
  // its text, at which a simple search for the closing one would stop too early.
  const TestAnswer busy{.status = 429,
                        .headers = {{"Retry-After", "0"}, {"Warning", "299 - \"Soon\\\" closed\""}}};
  // The answers are given in turn, and the last one repeats, as the single "busy" further down
  // relies on.
  fixture.server.On("GET /v2/r/manifests/v1", {busy, busy, busy, busy, kManifestAnswer});
  std::string lines;
  // Capture redirects the log for the whole process and returns the former target. That is put
  // back before the first ASSERT, which might return and leave the log pointing to a string that
  // is gone.
  std::string* const former = logging::Capture(&lines);
  const auto source = fixture.Open();
  logging::Capture(former);
  ASSERT_TRUE(source) << source.error().Message();
  EXPECT_EQ((*source)->GetManifest({}, {})->MIMEType, manifest::kOciManifestType);
  // Split returns one piece more than there are separators, so 2 means a single warning, although
  // four answers carried it.
  EXPECT_EQ(Split(lines, "level=warning").size(), 2u) << lines;
  EXPECT_NE(lines.find("Soon"), std::string::npos);

  fixture.server.On("GET /v2/r/manifests/v1", {busy});
  const size_t before = fixture.server.Requests().size();
  EXPECT_FALSE(fixture.Open());
  // Five tries for the manifest, and no sixth request: a new probe of "/v2/" would make it six.
  EXPECT_EQ(fixture.server.Requests().size() - before, 5u) << "what the probe told is known";
}

// Both parsers get text from outside and must give something usable for any of it: a waiting time,
// or the given fallback of 7 seconds; a warning's text, or nothing.
TEST(RegistryClient, UnderstandsHeaders) {
  // A negative number gives 0, and a doubled sign counts as unreadable. 9223372036854775807 is the
  // largest 64-bit number and still read; one more no longer fits and gives the fallback. The two
  // dates of 1994 give the fallback as well.
  const std::pair<const char*, double> waits[] = {
      {"", 7},
      {"3", 3},
      {"-3", 0},
      {"++3", 7},
      {"9223372036854775807", 60},
      {"9223372036854775808", 7},
      {"soon", 7},
      {"Fri, 31 Dec 9999 23:59:59 GMT", 60},
      {"Sunday, 06-Nov-94 08:49:37 GMT", 7},
      {"Sun Nov  6 08:49:37 1994", 7},
  };
  for (const auto& [after, seconds] : waits) {
    http::Response response;
    response.headers.Add("Retry-After", after);
    // The cap at 60 belongs to the test. It lets the wait until the year 9999, which depends on
    // today's date, be compared with a fixed number.
    EXPECT_EQ(std::min(parseRetryAfter(response, std::chrono::seconds(7)).count(), 60.0), seconds) << after;
  }
  // A text is returned for code 299 with a single quoted string, whose escapes are resolved. A
  // date behind it, another code, or a string that is not closed gives nothing; in "x\" the last
  // quotation mark is escaped and closes nothing. Neither does a text with an escape character,
  // which could otherwise control the terminal that shows the log.
  const std::pair<const char*, const char*> warnings[] = {
      {R"(299 - "Gone soon")", "Gone soon"},
      {R"(299 - "a \"b\" \\ c")", R"(a "b" \ c)"},
      {R"(299 - "x" "Sat, 25 Aug 2012 23:34:45 GMT")", ""},
      {R"(199 - "x")", ""},
      {R"(299 - "x\")", ""},
      {R"(299 - ")", ""},
      {"299 - \"a\x1b[2J\"", ""},
  };
  for (const auto& [value, text] : warnings) EXPECT_EQ(parseRegistryWarningHeader(value), text) << value;
}

// Follows one token server through several stages: a token that is too narrow, reuse by the next
// client, renewal after a refusal, for a manifest that is sent as well, answers that cannot be
// read, and a server that is busy. The stages build on each other, since tokens are kept from one
// client to the next, so their order matters.
TEST(RegistryClient, AsksForTokens) {
  // A token that is not wide enough: one more request, with the scope that the registry names.
  TestServer tokens;
  // The token says how many scopes were asked for: Split gives one piece more than there are
  // "scope=", so one scope yields "2" and two yield "3". The lifetime is the largest 64-bit
  // number, with which a careless sum of time and life would overflow.
  tokens.On("GET /token*", [](const TestRequest& request) {
    return TestAnswer{.body = fmt::format("{{\"access_token\":\"{}\",\"expires_in\":9223372036854775807}}",
                                          Split(request.target, "scope=").size())};
  });
  // The realm has a query of its own. "keep=1" must survive when scope and service are added.
  const std::string realm = "Bearer realm=\"" + tokens.At("/token?keep=1").String() + "\",service=\"s\"";
  Fixture fixture, other;
  // Both registries name the same token server. The second one is left alone until the last
  // stages, which need a registry for which no token is at hand.
  for (TestServer* server : {&fixture.server, &other.server}) {
    server->On("GET /v2/", {{.status = 401, .headers = {{"WWW-Authenticate", realm}}}});
  }
  // The handlers below hold this by reference, so an assignment changes what the registry accepts
  // from then on.
  std::string accepted = "Bearer 3";
  fixture.server.On("GET /v2/r/manifests/v1", [&](const TestRequest& request) {
    // "Bearer 2", from the first request with one scope, is refused here with the name of a wider
    // scope. The client then asks with both and gets "Bearer 3".
    if (request.headers.Get("Authorization") == accepted) return kManifestAnswer;
    return TestAnswer{
        .status = 401,
        .headers = {
            {"WWW-Authenticate", realm + ",error=\"insufficient_scope\",scope=\"repository:r:pull,push\""}}};
  });
  ASSERT_TRUE(fixture.Open());
  // The second request adds the registry's scope to the client's own instead of replacing it. The
  // parameters come in alphabetical order.
  EXPECT_EQ(
      tokens.Lines(),
      (std::vector<std::string>{
          "GET /token?keep=1&scope=repository%3Ar%3Apull&service=s",
          "GET /token?keep=1&scope=repository%3Ar%3Apull&scope=repository%3Ar%3Apull%2Cpush&service=s"}));

  // The next client uses them again, and asks anew only when they are no longer accepted.
  ASSERT_TRUE(fixture.Open());
  // Still two: the second client starts with the token that the first one obtained, the wide one,
  // and is not refused.
  EXPECT_EQ(tokens.Requests().size(), 2u);
  // This answer says "token" where the earlier one said "access_token": the client has to
  // understand both names.
  tokens.On("GET /token*", {{.body = R"({"token":"new"})"}});
  accepted = "Bearer new";
  // This refusal has no WWW-Authenticate header, so the client must ask for a new token with what
  // it already knows about the realm.
  fixture.server.On("GET /v2/r/manifests/v1", [&](const TestRequest& request) {
    if (request.headers.Get("Authorization") == accepted) return kManifestAnswer;
    return TestAnswer{.status = 401};
  });
  ASSERT_TRUE(fixture.Open());
  EXPECT_EQ(tokens.Requests().size(), 3u);

  // So it is with a manifest, which can be sent again.
  fixture.server.On("PUT /v2/r/manifests/v1", [&](const TestRequest& request) {
    return TestAnswer{.status = request.headers.Get("Authorization") == accepted ? 201 : 401};
  });
  // In the second round the token left from the first, "one", is no longer accepted. A PUT that is
  // refused with it has to be repeated with its whole body once "two" is there.
  for (const char* token : {"one", "two"}) {
    tokens.On("GET /token*", {{.body = fmt::format("{{\"token\":\"{}\"}}", token)}});
    accepted = fmt::format("Bearer {}", token);
    const auto destination = *fixture.Reference()->NewImageDestination({}, fixture.sys);
    const Status put = destination->PutManifest({}, kManifest, {});
    EXPECT_TRUE(put) << put.error().Message();
  }

  // An answer in an encoding that the client did not ask for and cannot read. The secret word
  // stands in it in the clear, to see whether the error message quotes the body.
  const TestAnswer compressed{.headers = {{"Content-Encoding", "br"}}, .body = "\x0b s3cret"};
  for (const TestAnswer& answer :
       {TestAnswer{.body = R"({"token":"s3cret","expires_in":"300"})"}, compressed}) {
    // The first of the two answers has its lifetime as a string, "300", where a number belongs.
    // Such an answer may still hold a valid token, so the message must not show it.
    tokens.On("GET /token*", {answer});
    const auto unreadable = other.Open();
    ASSERT_FALSE(unreadable);
    EXPECT_EQ(unreadable.error().Message().find("s3cret"), std::string::npos) << unreadable.error().Message();
  }

  // A server that is busy, and compresses for whoever does not say that he wants none of it; and then too.
  StringWriter packed;
  const auto packer = *codec::GzipWriter(packed);
  // The packed text is complete only after Close, which writes the end of the gzip stream.
  ASSERT_TRUE(packer->Write(R"({"token":"t"})") && packer->Close());
  other.server.On("GET /v2/r/manifests/v1", {kManifestAnswer});
  // Shared with the handler for the same reason as in ResumesBrokenDownloads: tokens is destroyed
  // after this local.
  const auto count = std::make_shared<std::atomic<int>>(0);
  tokens.On("GET /token*", [&, count](const TestRequest& request) {
    // Four busy answers, then the token at the fifth request, the last that a client makes
    // according to WaitsAndWidensScopes.
    if (++*count < 5) return TestAnswer{.status = 429, .headers = {{"Retry-After", "0"}}};
    // Whoever asks for "identity" gets gzip all the same, and no Content-Encoding header tells of
    // it, so the client must recognise it by the data. Without that request header the answer is
    // the unreadable one from above.
    return request.headers.Get("Accept-Encoding") == "identity" ? TestAnswer{.body = packed.text}
                                                                : compressed;
  });
  const auto patient = other.Open();
  EXPECT_TRUE(patient) << patient.error().Message();
}

// Parallel transfers begin with one probe and one token.
TEST(RegistryClientThreads, ShareAToken) {
  TestServer tokens;
  tokens.On("GET /token*", {{.body = R"({"token":"t"})"}});
  Fixture fixture;
  const std::string realm = "Bearer realm=\"" + tokens.At("/token").String() + "\"";
  fixture.server.On("GET /v2/", {{.status = 401, .headers = {{"WWW-Authenticate", realm}}}});
  // One destination serves the eight tasks, so its probe and its token are shared state that they
  // reach at the same time.
  const auto destination = *fixture.Reference()->NewImageDestination({}, fixture.sys);
  std::vector<Task> tasks;
  for (int i = 0; i < 8; ++i) {
    tasks.emplace_back([&destination, i]() -> Status {
      // Each task looks for another blob. The same digest for all would let one answer serve
      // several of them and hide missing requests.
      const BlobInfo info{.Digest = digest::FromBytes(std::to_string(i))};
      // The fixture has no blobs, so finding one is the mistake here. TRY passes on a real error,
      // such as a failed token request.
      return TRY(destination->TryReusingBlobWithOptions({}, info, {.Cache = &SharedNoCache()}))
                 ? Errorf("nothing is there")
                 : Status();
    });
  }
  for (Task& task : tasks) {
    const Status status = task.Join();
    EXPECT_TRUE(status) << status.error().Message();
  }
  // Counted after the joins, when no request is under way. The first task to need the token
  // fetches it, and the other seven have to wait for it instead of fetching their own.
  EXPECT_EQ(tokens.Requests().size(), 1u);
  const auto lines = fixture.server.Lines();
  EXPECT_EQ(std::count(lines.begin(), lines.end(), "GET /v2/"), 1);
  // No task may have gone ahead without the token while it was still being fetched.
  for (const TestRequest& request : fixture.server.Requests()) {
    if (request.method == "HEAD") {
      EXPECT_EQ(request.headers.Get("Authorization"), "Bearer t");
    }
  }
}

// Tokens that an earlier client obtained may be old by now.
TEST(RegistryClientThreads, RenewInheritedTokens) {
  // Used for the tasks and for the latch. The two must agree: with fewer tasks the latch would
  // never open.
  constexpr int kRequests = 4;
  Fixture fixture;
  const std::string realm = "Bearer realm=\"" + fixture.server.At("/token").String() + "\"";
  fixture.server.On("GET /v2/", {{.status = 401, .headers = {{"WWW-Authenticate", realm}}}});
  // The first request gets "old" with a stated life of an hour, so that the next client takes it
  // over. Later requests get "new".
  fixture.server.On("GET /token*",
                    {{.body = R"({"token":"old","expires_in":3600})"}, {.body = R"({"token":"new"})"}});
  // This client obtains "old" and is gone again; what matters is that its token is kept.
  ASSERT_TRUE(fixture.Open());

  // All of them show the old one before the first is refused.
  std::latch all_there(kRequests);
  fixture.server.On("GET /v2/r/blobs/*", [&](const TestRequest& request) {
    // Only refused requests wait at the latch. The repeated ones carry the new token and pass at
    // once.
    if (request.headers.Get("Authorization") == "Bearer new") return TestAnswer{.body = "blob"};
    all_there.arrive_and_wait();
    return TestAnswer{.status = 401};
  });
  const auto source = *fixture.Open();
  {
    // The tasks hold the source by reference, and joining them here makes sure that their requests
    // are over before asked() counts.
    std::vector<Task> tasks;
    for (int i = 0; i < kRequests; ++i) {
      tasks.emplace_back([&source]() -> Status {
        EXPECT_EQ(readBlob(*source, {.Digest = digest::FromBytes("blob")}).error, "");
        return {};
      });
    }
    for (Task& task : tasks) EXPECT_TRUE(task.Join());
  }
  // The realm lies on the registry's own server, so its requests for tokens are picked out from
  // the others.
  const auto asked = [&] {
    return std::ranges::count_if(fixture.server.Lines(),
                                 [](auto& line) { return line.starts_with("GET /token"); });
  };
  // One for "old" and one for "new": four refusals at the same time lead to a single renewal,
  // whose token the other three take over.
  EXPECT_EQ(asked(), 2);

  // One in the second half of its stated life serves the client that obtained it, and no other.
  const std::string issued = Time::FromUnix(Time::Now().Unix() - 2).Text();
  fixture.server.On("GET /token*",
                    {{.body = R"({"token":"short","expires_in":3,"issued_at":")" + issued + "\"}"}});
  // Each new destination asks once, so the count goes to 3 and then to 4. Its second PutManifest
  // asks no more, which shows that the client goes on using the token itself. The PUT fails
  // because the fixture has no answer for it, and that is all the same here.
  for (const int expected : {3, 4}) {
    const auto destination = *fixture.Reference()->NewImageDestination({}, fixture.sys);
    for (int i = 0; i < 2; ++i) EXPECT_FALSE(destination->PutManifest({}, kManifest, {}));
    EXPECT_EQ(asked(), expected);
  }
}

// Lets time pass for as long as it lives.
struct Later {
  // The clock's offset is shared by the whole process, and the destructor sets it to zero instead
  // of to its former value. Two of these must therefore not overlap, nor may such a test run
  // beside others in the same process.
  explicit Later(int seconds) { registryClock::ahead = std::chrono::seconds(seconds); }
  ~Later() { registryClock::ahead = std::chrono::seconds(0); }
};

// A token has to be replaced before it runs out, not after a refusal. Each case uses one
// destination at three times and counts the token requests so far.
TEST(RegistryClient, RenewsTokensInTime) {
  const struct {
    const char* name;
    int issued;  // seconds from now
    int life;
    // A life of 300 is used at 280 and renewed at 296, so renewal comes some seconds before the
    // end. With a life of 1 the token is still used at 40 and renewed at 56: a very short life is
    // not taken at its word. Issued 100 seconds ago, 300 end at 200, hence 180 and 196. A time of
    // issue in the future counts as now, else that token would seem valid for an hour longer.
    int good, old;  // seconds from now, too
  } cases[] = {
      {"usual", 0, 300, 280, 296},
      {"short", 0, 1, 40, 56},
      {"from the past", -100, 300, 180, 196},
      {"from the future", 3600, 300, 280, 296},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Fixture fixture;
    TestServer tokens;
    const std::string realm = "Bearer realm=\"" + tokens.At("/token").String() + "\"";
    fixture.server.On("GET /v2/", {{.status = 401, .headers = {{"WWW-Authenticate", realm}}}});
    const std::string issued = Time::FromUnix(Time::Now().Unix() + c.issued).Text();
    tokens.On("GET /token*",
              {{.body = fmt::format(R"({{"token":"t","expires_in":{},"issued_at":"{}"}})", c.life, issued)}});
    const auto destination = *fixture.Reference()->NewImageDestination({}, fixture.sys);
    // The counts are totals: one request at the start, still one at c.good, and a second at c.old.
    for (const auto& [after, asked] : {std::pair(0, 1u), {c.good, 1u}, {c.old, 2u}}) {
      // Lives for one round, so the offsets do not add up: each is counted from the real time.
      const Later later(after);
      // The PUT has no answer in the fixture and fails. It is here because it needs a token.
      EXPECT_FALSE(destination->PutManifest({}, kManifest, {}));
      EXPECT_EQ(tokens.Requests().size(), asked) << after;
    }
  }
}

// A process that runs for long learns of it when a registry changes. What it began before goes on.
TEST(RegistryClient, AsksARegistryAgainAfterAMinute) {
  Fixture fixture;
  // The credentials are there from the start, though the registry does not ask for them yet.
  // Later, only a new probe can tell the client to use them.
  fixture.sys.DockerAuthConfig = {.Username = "me", .Password = Secret("pw")};
  // Opened before the registry changes, and read from at the end, when its knowledge is out of
  // date.
  const auto early = *fixture.Open();
  ASSERT_TRUE(fixture.Open());
  const auto probes = [&] { return std::ranges::count(fixture.server.Lines(), "GET /v2/"); };
  EXPECT_EQ(probes(), 1);

  fixture.server.On("GET /v2/", {{.status = 401, .headers = {{"WWW-Authenticate", "Basic realm=\"x\""}}}});
  // A client that relied on the first probe would send no Authorization and be refused here.
  fixture.server.On("GET /v2/r/manifests/v1", [](const TestRequest& request) {
    return request.headers.Has("Authorization") ? kManifestAnswer : TestAnswer{.status = 401};
  });
  fixture.server.On("GET /v2/r/blobs/*", {{.body = "blob"}});
  // One second more than the minute for which the result of a probe is kept.
  const Later later(61);
  // Two clients but one new probe: the fresh result is shared again for the next minute.
  for (int i = 0; i < 2; ++i) {
    const auto source = fixture.Open();
    EXPECT_TRUE(source) << source.error().Message();
  }
  EXPECT_EQ(readBlob(*early, {.Digest = digest::FromBytes("blob")}).content, "blob");
  // The first probe and the one after the minute. Reading from the early source has not added
  // another.
  EXPECT_EQ(probes(), 2);
}

// The refresh token travels in the body of a POST, and a 307 asks to send the same body to another
// place. That is done when the place is on the same host. Otherwise Open fails, and the other
// server must not see a single request.
TEST(RegistryClient, KeepsTheRefreshTokenToItsHost) {
  for (const bool same_host : {true, false}) {
    Fixture fixture;
    TestServer other;
    TestServer& target = same_host ? fixture.server : other;
    const std::string realm = "Bearer realm=\"" + fixture.server.At("/token").String() + "\"";
    fixture.server.On("GET /v2/", {{.status = 401, .headers = {{"WWW-Authenticate", realm}}}});
    fixture.server.On("POST /token",
                      {{.status = 307, .headers = {{"Location", target.At("/moved").String()}}}});
    target.On("POST /moved", {{.body = R"({"token":"t"})"}});
    // With an identity token the client sends a POST to the realm; the fixture has no answer for a
    // GET there.
    fixture.sys.DockerAuthConfig = {.IdentityToken = Secret("s3cret")};
    EXPECT_EQ(fixture.Open().has_value(), same_host);
    EXPECT_TRUE(other.Requests().empty());
  }
}

// The place that a redirect names has a manifest to show: that says nothing about the one that was sent.
TEST(RegistryClient, TakesNoRedirectForSuccess) {
  // 307 keeps the method, so the PUT is repeated at "/moved" and gets its 201. The codes 301 to
  // 303 commonly turn into a GET, which would find a manifest with status 200 there. 304 is no
  // redirect at all, in spite of its Location.
  for (const int status : {301, 302, 303, 304, 307}) {
    Fixture fixture;
    fixture.server.On("PUT /v2/r/manifests/v1", {{.status = status, .headers = {{"Location", "/moved"}}}});
    fixture.server.On("GET /moved", {kManifestAnswer});
    fixture.server.On("PUT /moved", {{.status = 201}});
    const auto destination = *fixture.Reference()->NewImageDestination({}, fixture.sys);
    EXPECT_EQ(destination->PutManifest({}, kManifest, {}).has_value(), status == 307) << status;
  }
}

// Where nothing else tells that a manifest was stored, it is looked for.
TEST(RegistryClient, TakesNoLoginPageForARegistry) {
  // Status 200 with HTML, as a proxy gives to whoever has not logged in. The body has 18 bytes,
  // the Content-Length in the expected message.
  const TestAnswer page{.headers = {{"Content-Type", "text/html"}}, .body = "<html>Who are you?"};
  const struct {
    const char* name;
    TestAnswer put, get;
    // How often the manifest is fetched after the PUT. A 201 or a Docker-Content-Digest header is
    // proof enough and costs no request. Any other success, such as 200 or 202 without that
    // header, costs one.
    int looks;
    std::string error;  // its end
  } cases[] = {
      {"a registry", {.status = 201}, {.status = 404}, 0, ""},
      {"another one", {.headers = {{"Docker-Content-Digest", "sha256:x"}}}, {.status = 404}, 0, ""},
      {"a sloppy one", {.status = 202}, kManifestAnswer, 1, ""},
      {"login page", page, page, 1,
       "the server answered \"200 OK\": reading manifest v1 in HOST/r: the answer is no manifest (200 OK, "
       "Content-Type: text/html, Content-Length: 18)"},
      {"login page for writers",
       page,
       {.body = "{}"},
       1,
       "the server answered \"200 OK\", but does not have it"},
      // Told apart from a source that is not there.
      {"nothing",
       {.status = 204},
       {.status = 404, .body = R"({"errors":[{"code":"MANIFEST_UNKNOWN"}]})"},
       1,
       "the server answered \"204 No Content\", but does not have it"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Fixture fixture;
    fixture.server.On("PUT /v2/r/manifests/v1", {c.put});
    fixture.server.On("GET /v2/r/manifests/v1", {c.get});
    const auto destination = *fixture.Reference()->NewImageDestination({}, fixture.sys);
    const std::string error = MessageOf(destination->PutManifest({}, kManifest, {}));
    // Each string ends with an empty one, so the next check says nothing when no error is wanted.
    // This one does.
    EXPECT_EQ(error.empty(), c.error.empty()) << error;
    // HOST stands in the table for the address of the server, which is known only once it runs.
    EXPECT_TRUE(error.ends_with(ReplaceAll(c.error, "HOST", fixture.server.Host()))) << error;
    const auto lines = fixture.server.Lines();
    EXPECT_EQ(std::ranges::count(lines, "GET /v2/r/manifests/v1"), c.looks);
  }
}

// The client probes "/v2/" first. If a registry does not have it, "/v1/_ping" tells whether it is
// one of the old kind, which gets a message of its own instead of a general failure.
TEST(RegistryClient, ProbesTheRegistry) {
  const struct {
    const char* name;
    bool tls, insecure;
    // In "old" the first is 404 and the second 200. In "broken" neither answers with success, so
    // it is reported as a failed ping and not as an old registry.
    int v2_status, v1_status;
    std::string error;  // its beginning
  } cases[] = {
      {"plain and insecure", false, true, 200, 404, ""},
      {"plain and secure", false, false, 200, 404, "pinging container registry "},
      {"unknown certificate", true, false, 200, 404, "pinging container registry "},
      {"broken", false, true, 503, 404, "pinging container registry "},
      {"old", false, true, 404, 200, "can't talk to a V1 container registry"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Fixture fixture(c.tls);
    // kUnset instead of an explicit no, so this is what a user gets who has set nothing.
    fixture.sys.DockerInsecureSkipTLSVerify = c.insecure ? OptionalBool::kYes : OptionalBool::kUnset;
    fixture.server.On("GET /v2/", {{.status = c.v2_status}});
    fixture.server.On("GET /v1/_ping", {{.status = c.v1_status}});
    const auto source = fixture.Open();
    const std::string error = MessageOf(source);
    // Just the beginning is compared, since the rest has changing addresses. For an empty c.error
    // this holds for any message, so the next line checks that Open succeeds.
    EXPECT_EQ(error.substr(0, c.error.size()), c.error) << error;
    EXPECT_EQ(bool(source), c.error.empty()) << error;
  }
}

// Credentials reach the registry that they are for, and nobody else: no mirror, no storage that the registry
// sends us to, no server of foreign layers.
TEST(RegistryClient, KeepsCredentialsToTheirHost) {
  const std::string blob = "content";
  const BlobInfo info{.Digest = digest::FromBytes(blob)};
  // These two live through both rounds, so the requests that are checked at the end are those of
  // both kinds of credentials.
  TestServer mirror, storage;
  // Both ask for a password themselves. A client that answers each challenge with what it has
  // would give the secret away here.
  const TestAnswer wants_password{.status = 401, .headers = {{"WWW-Authenticate", "Basic realm=\"x\""}}};
  for (TestServer* other : {&mirror, &storage}) {
    other->On("GET /v2/", {wants_password});
    other->On("GET /blob", {{.body = blob}});
  }
  for (const bool token_only : {false, true}) {
    Fixture fixture;
    fixture.server.On("GET /v2/", {wants_password, wants_password});
    // In this round the secret is a ready bearer token. The mirror asks for one too and names a
    // realm on itself, which would be the place to hand it over.
    if (token_only) {
      fixture.server.On("GET /v2/",
                        {{.status = 401, .headers = {{"WWW-Authenticate", "Bearer realm=\"x\""}}}});
      mirror.On("GET /v2/",
                {{.status = 401,
                  .headers = {{"WWW-Authenticate", "Bearer realm=\"http://" + mirror.Host() + "/token\""}}}});
      fixture.sys.DockerBearerRegistryToken = Secret("s3cret");
    } else {
      fixture.sys.DockerAuthConfig = {.Username = "me", .Password = Secret("s3cret")};
    }
    fixture.server.On("GET /v2/r/blobs/*",
                      {{.status = 307, .headers = {{"Location", storage.At("/blob").String()}}}});
    // The mirror is asked before the registry. It has no manifest, so the client goes on to the
    // registry, now with a challenge from the mirror in its memory.
    fixture.directory.Write(
        "registries.conf",
        fmt::format("[[registry]]\nlocation = \"{}\"\n[[registry.mirror]]\nlocation = \"{}\"\n"
                    "insecure = true\n",
                    fixture.server.Host(), mirror.Host()));
    const auto source = fixture.Open();
    ASSERT_TRUE(source) << source.error().Message();
    EXPECT_EQ(readBlob(**source, info).content, blob);
    // A layer with URLs of its own comes from there and not from the registry. The ftp address
    // cannot be used and is passed over for the next one.
    EXPECT_EQ(readBlob(**source, {.Digest = info.Digest, .URLs = {"ftp://x/", storage.At("/blob").String()}})
                  .content,
              blob);
    size_t with = 0;
    // Counts the requests that carried the header, as true adds 1. The probe goes without it, and
    // the layer with URLs makes no request here that has it.
    for (const auto& request : fixture.server.Requests()) with += request.headers.Has("Authorization");
    EXPECT_EQ(with, 2u);  // the manifest and the blob
  }
  // Makes sure that the mirror was asked at all, else the loop below would prove nothing about it.
  EXPECT_GE(mirror.Requests().size(), 3u);
  for (const TestServer* other : {&mirror, &storage}) {
    for (const auto& request : other->Requests()) {
      const std::string shown = request.headers.Get("Authorization");
      // A challenge may be answered with an empty name and password, which Base64(":") is.
      // Anything else would be a credential meant for the registry.
      EXPECT_TRUE(shown.empty() || shown == "Basic " + Base64(":")) << request.target << " " << shown;
    }
  }
}

// A program named in registries.conf reads layers by itself. That it fails is no reason to fail here.
TEST(RegistryClient, TellsTheLayerStore) {
  Fixture fixture;
  fixture.sys.DockerAuthConfig = {.Username = "me", .Password = Secret("pw")};
  // Keeps what it gets on standard input and then fails with status 3, so one run shows both that
  // it was told and that its failure does no harm.
  fixture.directory.Write("tell", "#!/bin/sh\ncat > " + fixture.directory.Path("told") + "; exit 3\n");
  fixture.directory.Run("chmod +x tell");
  fixture.directory.Write(
      "registries.conf", "additional-layer-store-auth-helper = \"" + fixture.directory.Path("tell") + "\"\n");
  const auto source = fixture.Open();
  ASSERT_TRUE(source) << source.error().Message();
  // Read right after Open, so the helper must have written its input by the time that Open
  // returns. The key is the image with its host, and the value has the credentials for it.
  EXPECT_EQ(fixture.directory.Read("told"),
            "{\"" + fixture.server.Host() + "/r:v1\":{\"username\":\"me\",\"password\":\"pw\"}}");
}

TEST(RegistryClient, TriesMirrors) {
  Fixture fixture;
  // A working registry without images: it answers the probe, and any manifest is a 404.
  TestServer empty;
  empty.On("GET /v2/", {TestAnswer()});
  // Opens bad.test/r:v1 under a new configuration and returns the name of the opened image, or
  // else the error. "more" is appended to the [[registry]] table, so it may continue that table or
  // open one for a mirror.
  const auto configure = [&](const std::string& more) {
    // Another file each time: a configuration that was read is kept.
    static int count = 0;
    const std::string name = fmt::format("{}.conf", ++count);
    fixture.directory.Write(name, fmt::format("[[registry]]\nprefix = \"bad.test\"\nlocation = \"{}/x\"\n{}",
                                              empty.Host(), more));
    fixture.sys.SystemRegistriesConfPath = fixture.directory.Path(name);
    const auto opened = (*Transport().ParseReference("//bad.test/r:v1"))->NewImageSource({}, fixture.sys);
    return opened ? (*opened)->Reference()->StringWithinTransport() : opened.error().Message();
  };
  const std::string mirror = fmt::format("[[registry.mirror]]\nlocation = \"{}\"\n", fixture.server.Host());
  const std::string no_mirror = fmt::format("[[registry.mirror]]\nlocation = \"{}\"\n", empty.Host());
  const std::string missing =
      "reading manifest v1 in " + empty.Host() + "/x/r: StatusCode: 404, \"nothing here\"";
  // The image came from the mirror, yet the source keeps the name that the user gave.
  EXPECT_EQ(configure(mirror), "//bad.test/r:v1");
  EXPECT_EQ(configure(""), missing);
  // When everything fails, the mirrors' errors come first, in brackets, and then that of the
  // registry itself.
  EXPECT_EQ(
      configure(no_mirror),
      fmt::format("(Mirrors also failed: [{0}/r:v1: reading manifest v1 in {0}/r: StatusCode: 404, \"nothing "
                  "here\"]): {0}/x/r:v1: {1}",
                  empty.Host(), missing));
  // "blocked" must come before the mirror's table, or TOML would make it a key of the mirror. A
  // blocked registry is not asked itself, but its mirrors still are.
  EXPECT_EQ(configure("blocked = true\n" + mirror), "//bad.test/r:v1");
  EXPECT_TRUE(configure("blocked = true\n").starts_with("registry bad.test is blocked in "));
  // Host names do not depend on case, so capitals must not be a way around the block. It holds for
  // writing too.
  const auto shouting = *Transport().ParseReference("//BAD.test/r:v1");
  EXPECT_TRUE(shouting->NewImageSource({}, fixture.sys)
                  .error()
                  .Message()
                  .starts_with("registry bad.test is blocked in "));
  EXPECT_FALSE(shouting->NewImageDestination({}, fixture.sys));
}

// A mirror that is filled from here, or that lags behind an image that is signed in its place, would have the
// old image copied over the new one.
TEST(RegistryClient, AsksNoMirrorForATagThatIsCopiedOverIt) {
  Fixture fixture;
  const std::string digest = digest::FromBytes(kManifest).String(), mirror = fixture.server.Host();
  // Besides "v1" the mirror has the manifest under its digest, so that both kinds of names can be
  // found there. The registry itself has nothing, and success therefore means that the mirror was
  // asked.
  fixture.server.On("GET /v2/r/manifests/" + digest, {kManifestAnswer});
  TestServer empty;
  empty.On("GET /v2/", {TestAnswer()});
  fixture.directory.Write(
      "registries.conf",
      fmt::format("[[registry]]\nprefix = \"good.test\"\nlocation = \"{}/x\"\n[[registry.mirror]]\n"
                  "location = \"{}\"\n",
                  empty.Host(), mirror));
  // A tag is not looked up in the mirror if the copy goes to the same repository, whether it is
  // named as the mirror, by its prefix or by its real location; the target's tag does not matter,
  // as "signed" shows. Another repository is no obstacle. A digest cannot be out of date, so the
  // mirror may serve it when the copy goes to good.test, but not when it goes to the mirror
  // itself.
  const struct {
    std::string image, copied_to;
    bool asked;
  } cases[] = {
      {"r:v1", mirror + "/r:v1", false},         {"r:v1", "good.test/r:signed", false},
      {"r:v1", empty.Host() + "/x/r:v1", false}, {"r:v1", "good.test/other:v1", true},
      {"r:v1", mirror + "/other:v1", true},      {"r@" + digest, mirror + "/r:v1", false},
      {"r@" + digest, "good.test/r:v1", true},
  };
  for (const auto& c : cases) {
    fixture.sys.DockerCopiedTo = reference::ParseNormalizedNamed(c.copied_to).value();
    const auto opened =
        Transport().ParseReference("//good.test/" + c.image).value()->NewImageSource({}, fixture.sys);
    // substr(2) takes off "r:" or "r@", which leaves the tag or the digest. The error names only
    // the registry, without the addition about mirrors that TriesMirrors shows.
    EXPECT_EQ(MessageOf(opened), c.asked ? ""
                                         : fmt::format("reading manifest {0} in {1}/x/r: StatusCode: 404, "
                                                       "\"nothing here\"",
                                                       c.image.substr(2), empty.Host()))
        << c.image << " to " << c.copied_to;
  }
}

// A tag of signatures is left out when none are wanted, or when they also go with their image. Each place
// that this is read from has its own setting. Where these differ, it matters which one has the image.
TEST(RegistryClient, KnowsTagsOfSignatures) {
  Fixture fixture;
  SystemContext& sys = fixture.sys;
  const std::string mirror = fixture.server.Host();
  // The mirror has the image "r" but no "hub-only". Which of the two is named decides whose
  // setting counts.
  fixture.server.On("GET /v2/r/manifests/" + digest::FromBytes(kManifest).String(), {kManifestAnswer});
  // old.test is another name for hub.test, but without a mirror.
  fixture.directory.Write("registries.conf",
                          "[[registry]]\nlocation = 'hub.test'\n[[registry.mirror]]\nlocation = '" + mirror +
                              "'\n[[registry]]\nprefix = 'old.test'\nlocation = 'hub.test'\n");
  // The tag of an attachment is the image's digest with "-" for ":", followed by ".sig".
  const std::string tag = ":" + ReplaceAll(digest::FromBytes(kManifest).String(), ":", "-") + ".sig";
  // "on" is the one place where attachments are switched on. With hub.test on, the signatures of
  // hub.test/r do not go along, because the mirror has that image and its own setting is off; for
  // hub-only the hub's setting counts, and they do. With the mirror on it is the other way round.
  // A copy to the mirror itself leaves the mirror out. old.test/r follows the setting of hub.test,
  // where it is really read, and not that of its own name.
  const struct {
    std::string on, image;
    // holds: the tag is one of signatures that are not to be copied as an image of its own. go:
    // the signatures travel with their image.
    bool holds, go;
    std::string copied_to = "";
    // Whether the mirror must be asked for the image. That is needed only where the mirror could
    // serve it, so the other cases must do without a request.
    bool asks = false;
  } cases[] = {
      {"hub.test", "other.test/r" + tag, false, false},
      {"other.test", "other.test/r" + tag, true, true},
      {"other.test", "other.test/r:v1", false, false},
      {"hub.test", "hub.test/r" + tag, true, false, "", true},
      {"hub.test", "hub.test/hub-only" + tag, true, true, "", true},
      {mirror, "hub.test/r" + tag, true, true, "", true},
      {mirror, "hub.test/hub-only" + tag, true, false, "", true},
      {"hub.test", "hub.test/r" + tag, true, true, mirror + "/r"},
      {"hub.test", "old.test/r" + tag, true, true},
      {"old.test", "old.test/r" + tag, true, false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.image + " where " + c.on + " has them");
    // This file is overwritten in place, so the client has to read it anew for each case.
    fixture.directory.Write("registries.d/default.yaml",
                            "docker: {'" + c.on + "': {use-sigstore-attachments: true}}");
    sys.DockerCopiedTo.reset();
    if (!c.copied_to.empty()) sys.DockerCopiedTo = reference::ParseNamed(c.copied_to).value();
    const size_t before = fixture.server.Requests().size();
    const ImageReferencePtr image = *Transport().ParseReference("//" + c.image);
    EXPECT_EQ(HoldsSignatures(sys, *image).value(), c.holds);
    EXPECT_EQ(SignaturesGoWithImage({}, sys, *image).value(), c.go);
    EXPECT_EQ(fixture.server.Requests().size() > before, c.asks);
  }
}

// Tags come in pages, and each answer names the next one in a Link header. The test covers what
// links may look like, tags that are dropped or refused, and the limits that keep a registry from
// sending pages without end.
TEST(RegistryClient, ListsTagsOverPages) {
  Fixture fixture;
  // An empty "next" makes it the last page, without a Link header.
  const auto page = [](const char* tags, const char* next) {
    TestAnswer answer{.body = fmt::format("{{\"name\":\"r\",\"tags\":[{}]}}", tags)};
    if (*next) answer.headers.Add("Link", fmt::format("<{}>; rel=\"next\"", next));
    return answer;
  };
  const std::string digest = "sha256:" + std::string(64, 'a');
  // The link names another host, but the second page is registered on the fixture's server. The
  // client must take the path and query and stay with its registry.
  fixture.server.On("GET /v2/r/tags/list",
                    {page("\"a\",\"b\"", "http://elsewhere.test/v2/r/tags/list?last=b&n=2")});
  // The digest among the tags is missing from the expected list: it is left out in silence, while
  // the other tags of the page stay.
  fixture.server.On("GET /v2/r/tags/list?last=b&n=2", {page(("\"" + digest + "\",\"c\"").c_str(), "")});
  const auto list = [&] { return GetRepositoryTags({}, fixture.sys, *fixture.Reference()); };
  EXPECT_EQ(*list(), (std::vector<std::string>{"a", "b", "c"}));
  // A relative link, resolved against the address of the current page: "list?last=b&n=2" replaces
  // the last part of "/v2/r/tags/list".
  fixture.server.On("GET /v2/r/tags/list", {page("\"a\",\"b\"", "list?last=b&n=2")});
  EXPECT_EQ(*list(), (std::vector<std::string>{"a", "b", "c"}));
  // Unlike a digest, a tag with a space makes the whole list fail.
  fixture.server.On("GET /v2/r/tags/list?last=b&n=2", {page("\"c d\"", "")});
  EXPECT_TRUE(list().error().Message().starts_with("registry returned invalid tag \"c d\": "));
  // The second page leads back to the first. Without a check this would go on for ever.
  fixture.server.On("GET /v2/r/tags/list?last=b&n=2", {page("\"c\"", "/v2/r/tags/list")});
  EXPECT_FALSE(list()) << "a circle of pages";

  // Here no link repeats, since each has a new number, and no page has a tag. Looking for circles
  // or counting tags would not stop this, so the sum of what is read must be limited: 2000 links
  // of 60'000 characters are 120 MB.
  std::atomic<int> pages = 0;
  fixture.server.On("GET /v2/r/tags/list", {page("", "more")});
  fixture.server.On("GET /v2/r/tags/more*", [&](const TestRequest&) {
    const std::string next = fmt::format("more?{}{}", ++pages, std::string(60'000, 'x'));
    return page("", pages < 2000 ? next.c_str() : "");
  });
  EXPECT_FALSE(list()) << "120 MB of links";

  std::string tiny = "\"a\"";
  // Each round doubles the list, so 21 rounds make 2^21 = 2'097'152 tags. Together with "b" from
  // the first page that is one more than allowed.
  for (int i = 0; i < 21; ++i) tiny += "," + tiny;
  fixture.server.On("GET /v2/r/tags/list", {page("\"b\"", "more")});
  fixture.server.On("GET /v2/r/tags/more*", {page(tiny.c_str(), "")});
  const auto flood = list();
  ASSERT_FALSE(flood);
  EXPECT_EQ(flood.error().Message(), "reading tags list: more than 2097152 tags");
}

// An opened image gives its repository's full name, without the tag, and can list the tags there
// by itself.
TEST(RegistryClient, ImagesKnowTheirRepository) {
  Fixture fixture;
  fixture.server.On("GET /v2/r/tags/list", {{.body = R"({"tags":["v1","v2"]})"}});
  const auto opened = fixture.Reference()->NewImage({}, fixture.sys);
  ASSERT_TRUE(opened) << opened.error().Message();
  // The cast to a reference throws if NewImage returns another type, so a wrong type ends the test
  // here.
  const auto& image = dynamic_cast<const docker::Image&>(**opened);
  EXPECT_EQ(image.SourceRefFullName(), fixture.server.Host() + "/r");
  EXPECT_EQ(*image.GetRepositoryTags({}), (std::vector<std::string>{"v1", "v2"}));
}

// A registry that starts an upload where it was asked to mount: the upload is cancelled, and the next place
// is tried.
TEST(RegistryClient, CancelsUploadsThatNobodyWanted) {
  Fixture fixture;
  const digest::Digest digest = digest::FromBytes("blob");
  const auto cache = blobinfocache::NewMemoryCache();
  cache->RecordDigestCompressorData(digest, {kUncompressed, kUnknownCompression});
  // The cache knows the blob in two other repositories on the same host, from which the registry
  // could mount it without an upload.
  for (const char* repository : {"a", "b"})
    cache->RecordKnownLocation(Transport(), {fixture.server.Host()}, digest,
                               {fixture.server.Host() + "/" + repository});
  for (const char* repository : {"a", "b"}) {
    fixture.server.On(fmt::format("HEAD /v2/{}/blobs/{}", repository, digest),
                      {{.headers = {{"Content-Length", "4"}}}});
  }
  // The first attempt gets 202, an upload that was begun instead of a mount, and the second 201, a
  // mount that worked.
  fixture.server.On("POST /v2/r/blobs/uploads/*",
                    {{.status = 202, .headers = {{"Location", "/upload/1?x=y"}}}, {.status = 201}});
  fixture.server.On("DELETE /upload/1?x=y", {{.status = 204}});
  const auto destination = *fixture.Reference()->NewImageDestination({}, fixture.sys);
  const auto reused = destination->TryReusingBlobWithOptions({}, {.Digest = digest}, {.Cache = cache.get()});
  ASSERT_TRUE(reused && *reused);
  // The answer to the mount has no size. The 4 comes from the Content-Length of the HEAD request
  // to the repository that has the blob.
  EXPECT_EQ((*reused)->Size, 4);
  const auto lines = fixture.server.Lines();
  const std::string from = "POST /v2/r/blobs/uploads/?from=",
                    mount = "&mount=sha256%3A" + std::string(digest.Encoded());
  // The begun upload is cancelled once, with the query of its location. Which repository is tried
  // first is left open: each must be asked exactly once.
  EXPECT_EQ(std::count(lines.begin(), lines.end(), "DELETE /upload/1?x=y"), 1);
  EXPECT_EQ(std::count(lines.begin(), lines.end(), from + "a" + mount), 1);
  EXPECT_EQ(std::count(lines.begin(), lines.end(), from + "b" + mount), 1);
}

// Uploads go where the registry says, with everything that stands there.
TEST(RegistryClient, FollowsUploadLocations) {
  Fixture fixture;
  // The query has escaped characters, "%2B" and "%3D". If the client unescaped them and wrote them
  // differently, the PATCH would not find its handler.
  const std::string path = "/store/x?_state=a%2Bb%3D";
  // The location is relative to "/v2/r/blobs/uploads/", so four steps up lead to the root, and
  // "store/x" follows from there.
  fixture.server.On("POST /v2/r/blobs/uploads/",
                    {{.status = 202, .headers = {{"Location", "../../../../" + path.substr(1)}}}});
  // The next place comes as a full address, with a query that already has a digest. The closing
  // request must replace "old" and keep "z=1".
  fixture.server.On(
      "PATCH " + path,
      {{.status = 202, .headers = {{"Location", fixture.server.At("/store/y?z=1&digest=old").String()}}}});
  fixture.server.On("PUT /store/y*", {{.status = 201}});
  const auto destination = *fixture.Reference()->NewImageDestination({}, fixture.sys);
  // All calls of put() share this stream. The first one reads it to the end, so later ones upload
  // an empty layer, which is enough for what they check.
  StringReader stream("blob");
  // The empty BlobInfo gives neither digest nor size, so the client has to compute both while it
  // sends.
  const auto put = [&] {
    return destination->PutBlobWithOptions({}, stream, {}, {.Cache = &SharedNoCache()});
  };
  const auto uploaded = put();
  ASSERT_TRUE(uploaded) << uploaded.error().Message();
  const auto requests = fixture.server.Requests();
  // The last two requests are the PATCH with the data and the PUT that closes the upload.
  EXPECT_EQ(requests[requests.size() - 2].body, "blob");
  EXPECT_EQ(requests.back().target,
            "/store/y?digest=sha256%3A" + std::string(digest::FromBytes("blob").Encoded()) + "&z=1");
  // The closing request has no body and must say so.
  EXPECT_EQ(requests.back().headers.Get("Content-Length"), "0");

  // A redirect for the data names the next place too: the closing request tells whether they arrived.
  fixture.server.On("PATCH " + path, {{.status = 302, .headers = {{"Location", "/store/y"}}}});
  EXPECT_TRUE(put());

  // A proxy that answers before it has everything: what it got is no layer.
  fixture.server.OnHeader("PATCH " + path, {.status = 202,
                                            .headers = {{"Location", fixture.server.At("/store/y").String()}},
                                            .then = Then::kClose});
  // 32 MiB, so much that the answer and the closed connection come while the client is still
  // sending. A small layer could be sent completely before anyone noticed.
  StringReader large(Noise(32 << 20));
  const auto cut = destination->PutBlobWithOptions({}, large, {}, {.Cache = &SharedNoCache()});
  ASSERT_FALSE(cut);
  EXPECT_TRUE(cut.error().Message().ends_with(" answered before it had all of the layer"))
      << cut.error().Message();

  // An upload begins with 202 and nothing else: a 200 is refused. A 202 without a Location is no
  // use either, since nobody knows where the data should go.
  fixture.server.On("POST /v2/r/blobs/uploads/", {{.status = 200}});
  EXPECT_TRUE(put().error().Message().starts_with("initiating layer upload to /v2/r/blobs/uploads/ in "));
  fixture.server.On("POST /v2/r/blobs/uploads/", {{.status = 202}});
  EXPECT_EQ(put().error().Message(), "determining upload URL: http: no Location header in response");
}

// A registry behind TLS that sends uploads elsewhere in the clear: it works, and the user learns of it, once.
TEST(RegistryClient, WarnsOfCredentialsInTheClear) {
  Fixture fixture(true);
  TestServer plain;
  const TestAnswer wants_password{.status = 401, .headers = {{"WWW-Authenticate", "Basic realm=\"x\""}}};
  // The plain server sends the client on to itself, so the PATCH and the PUT both go there in the
  // clear.
  const TestAnswer go_on{.status = 202, .headers = {{"Location", plain.At("/u").String()}}};
  fixture.server.On("GET /v2/", {wants_password});
  fixture.server.On("POST /v2/r/blobs/uploads/", {go_on});
  plain.On("PATCH /u", {go_on});
  plain.On("PUT /u*", {{.status = 201}});
  const auto destination = *fixture.Reference()->NewImageDestination({}, fixture.sys);
  StringReader stream("blob");
  std::string lines;
  // As in WaitsAndWidensScopes, the former target is put back before an ASSERT can return.
  std::string* const former = logging::Capture(&lines);
  const auto uploaded = destination->PutBlobWithOptions({}, stream, {}, {.Cache = &SharedNoCache()});
  logging::Capture(former);
  ASSERT_TRUE(uploaded) << uploaded.error().Message();
  // Two pieces mean that the plain host occurs once in the log, although two requests went there.
  EXPECT_EQ(Split(lines, plain.Host()).size(), 2u) << lines;

  // The same registry does not say how large a blob is that it has, or says 0 of every one: then the caller
  // knows.
  const BlobInfo known{.Digest = digest::FromBytes("blob"), .Size = 4};
  for (const char* size : {"", "Content-Length: 0\r\n"}) {
    // Written out by hand to control the header exactly: with the empty string there is no
    // Content-Length at all.
    fixture.server.On("HEAD *",
                      {{.raw = fmt::format("HTTP/1.1 200 OK\r\n{}\r\n", size), .then = Then::kClose}});
    EXPECT_EQ(destination->PutBlobWithOptions({}, stream, known, {.Cache = &SharedNoCache()})->Size, 4);
    // If he doesn't, it is counted.
    StringReader again("blob");
    // The stream must be read for this although nothing is uploaded: its four bytes are the only
    // source of the size.
    const auto counted =
        destination->PutBlobWithOptions({}, again, {.Digest = known.Digest}, {.Cache = &SharedNoCache()});
    ASSERT_TRUE(counted) << counted.error().Message();
    EXPECT_EQ(counted->Size, 4);
  }
}

TEST(RegistryClient, KeepsSignaturesInTheRegistrysOwnStore) {
  // A registry may keep signatures through an interface of its own, and says so in a header of its
  // answer to the probe. Reading and writing then both use the path below "/extensions/v2/".
  Fixture fixture;
  fixture.server.On("GET /v2/", {{.headers = {{"X-Registry-Supports-Signatures", "1"}}}});
  const digest::Digest digest = digest::FromBytes(kManifest);
  const std::string path = "/extensions/v2/r/signatures/" + digest.String();
  // The version is inserted without quotation marks and so becomes a number in the JSON. The
  // content is sent as Base64.
  const auto entry = [](const char* version, const char* type, const char* content) {
    return fmt::format(R"({{"schemaVersion":{},"name":"n","type":"{}","content":"{}"}})", version, type,
                       Base64(content));
  };
  // Of the three entries one counts: "odd" has another type and "old" another version. They are
  // passed over without an error.
  fixture.server.On("GET " + path,
                    {{.body = "{\"signatures\":[" + entry("2", "pellam", "one") + "," +
                              entry("2", "x", "odd") + "," + entry("1", "pellam", "old") + "]}"}});
  fixture.server.On("PUT " + path, {{.status = 201}});
  const auto source = *fixture.Open();
  EXPECT_TRUE(*source->GetSignaturesWithFormat({}, {}) == (std::vector<Signature>{SimpleSigning{"one"}}));
  const auto destination = *fixture.Reference()->NewImageDestination({}, fixture.sys);
  // "one" is in the store already, as the GET above says, so a single PUT, for "new", must follow.
  // Sending both would store the first one twice.
  ASSERT_TRUE(destination->PutSignaturesWithFormat({}, {SimpleSigning{"one"}, SimpleSigning{"new"}}, digest));
  const auto lines = fixture.server.Lines();
  EXPECT_EQ(std::count(lines.begin(), lines.end(), "PUT " + path), 1);
  EXPECT_TRUE(fixture.server.Requests().back().body.ends_with(R"(","type":"pellam","content":"bmV3"})"))
      << fixture.server.Requests().back().body;
}

// A signature's payload may be anywhere, so it counts only with its digest: else whatever another server
// tells us would be published with the copy.
TEST(RegistryClient, ChecksAttachments) {
  Fixture fixture;
  // The lookaside directory does not exist and so adds no signatures. What is read comes from the
  // attachment.
  fixture.directory.Write(
      "registries.d/default.yaml",
      fmt::format("default-docker: {{lookaside: 'file://{}', use-sigstore-attachments: true}}",
                  fixture.directory.Path("none")));
  // Publishes an attachment whose one layer has this digest and lies at "/inner", then opens the
  // image anew and returns the signature's payload, or else the error.
  const auto attach = [&](const digest::Digest& digest) {
    fixture.server.On(
        fmt::format("GET /v2/r/manifests/sha256-{}.sig", digest::FromBytes(kManifest).Encoded()),
        {{.headers = {{"Content-Type", manifest::kOciManifestType}},
          .body = fmt::format(R"({{"schemaVersion":2,"config":{{}},"layers":[{{"mediaType":"application/x",)"
                              R"("digest":"{}","size":7,"urls":["{}"]}}]}})",
                              digest, fixture.server.At("/inner").String())}});
    const auto signatures = (*fixture.Open())->GetSignaturesWithFormat({}, {});
    return signatures ? *std::get<Sigstore>(signatures->at(0)).untrusted_payload
                      : signatures.error().Message();
  };
  fixture.server.On("GET /inner", {{.body = "payload"}});
  EXPECT_EQ(attach(digest::FromBytes("payload")), "payload");
  const digest::Digest other = digest::FromBytes("another");
  // The server still sends "payload", seven bytes as stated, so the size fits and only the digest
  // shows the difference.
  EXPECT_EQ(attach(other),
            fmt::format("reading blob {0} in {1}/r: Digest did not match, expected {0}, got {2}", other,
                        fixture.server.Host(), digest::FromBytes("payload")));
  // "x" is no digest at all. It must be refused, because there is nothing to check the content
  // against.
  EXPECT_EQ(attach(digest::Digest("x")),
            fmt::format("reading blob x in {}/r: invalid digest format", fixture.server.Host()));
}

// Others may sign the same image at the same time, and a registry keeps what comes last.
TEST(RegistryClient, LooksAfterItsSignatures) {
  // The end of an attachment with these payloads.
  const auto layers = [](const std::string& payloads) {
    std::vector<std::string> list;
    // Each word is one payload: "ours x" becomes two layers, in that order.
    for (const std::string& payload : Split(payloads, " ")) {
      list.push_back(fmt::format(R"({{"mediaType":"t","digest":"{}","size":{}}})", digest::FromBytes(payload),
                                 payload.size()));
    }
    return "\"layers\":[" + Join(list, ",") + "]}";
  };
  // Turns a word of the table into the registry's answer: three kinds of failure, or else an
  // attachment with the payloads named. A missing manifest and a missing repository have different
  // error codes, and neither may count as a failure to look.
  const auto answer = [&](const std::string& payloads) -> TestAnswer {
    if (payloads == "none") return {.status = 404, .body = R"({"errors":[{"code":"MANIFEST_UNKNOWN"}]})"};
    if (payloads == "no-repository")
      return {.status = 404, .body = R"({"errors":[{"code":"NAME_UNKNOWN"}]})"};
    if (payloads == "failure") return {.status = 500};
    return {.headers = {{"Content-Type", manifest::kOciManifestType}},
            .body = R"({"schemaVersion":2,"config":{},)" + layers(payloads)};
  };
  const digest::Digest image = digest::FromBytes(kManifest);
  const std::string path = fmt::format("/v2/r/manifests/sha256-{}.sig", image.Encoded());
  // Writes the signature "ours" once and returns the error, or nothing. It goes either through the
  // interface for signatures or, if copied, as the manifest of the attachment's tag. "look"
  // decides what the client finds there.
  const auto write = [&](Fixture& fixture, bool copied, const TestServer::Handler& look,
                         bool attachments = true) {
    fixture.directory.Write("registries.d/default.yaml",
                            fmt::format("default-docker: {{use-sigstore-attachments: {}}}", attachments));
    fixture.server.On("GET " + path, look);
    fixture.server.On("PUT " + path, {{.status = 201}});
    // The registry claims to have each blob already, so no blob is uploaded and the PUTs that are
    // counted later are those of manifests.
    fixture.server.On("HEAD /v2/r/blobs/*", {TestAnswer()});
    const std::string name = copied ? fmt::format("r:sha256-{}.sig", image.Encoded()) : "r:v1";
    const auto destination = *fixture.Reference(name)->NewImageDestination({}, fixture.sys);
    if (copied) return MessageOf(destination->PutManifest({}, answer("ours").body, {}));
    return MessageOf(destination->PutSignaturesWithFormat({}, {Sigstore{"t", "ours", std::nullopt}}, image));
  };

  // For a new signature the client looks, looks again just before it writes, and looks once more
  // afterwards. "none, x, x, ours x": the second look shows a change, so it starts over and writes
  // both. "none, none, x, x, ours x": another writer has replaced ours, so it is added to theirs.
  // An old answer or a failure after the write is accepted. "x ours" needs no write. A copied
  // attachment is merged with what is there in the same way, and if no repository exists yet, one
  // look is enough.
  const struct {
    std::vector<std::string> found, written;  // what is there each time that it looks; what it writes
    bool copied = false;                      // the attachment, like any other image
    bool attachments = true;                  // the registry's setting; without it nobody looks
  } cases[] = {
      {{"none", "none", "ours"}, {"ours"}},
      {{"x ours"}, {}},
      {{"none", "x", "x", "ours x"}, {"ours x"}},
      {{"none", "none", "x", "x", "ours x"}, {"ours", "ours x"}},
      {{"none", "none", "x ours"}, {"ours"}},
      {{"none", "none", "none"}, {"ours"}},  // from a cache
      {{"none", "none", "failure"}, {"ours"}},
      {{"no-repository"}, {"ours"}, true},
      {{"ours"}, {}, true},
      {{"x", "x", "x ours"}, {"x ours"}, true},
      {{"x"}, {"ours"}, true, false},
  };
  for (const auto& [found, written, copied, attachments] : cases) {
    SCOPED_TRACE(Join(found, ", "));
    Fixture fixture;
    size_t looked = 0;
    // Counts each look, also those beyond the list, for which the last answer repeats. A client
    // that looks too often therefore fails the comparison below.
    const auto look = [&](auto&) { return answer(found[std::min(looked++, found.size() - 1)]); };
    EXPECT_EQ(write(fixture, copied, look, attachments), "");
    // Without attachments the tag is an ordinary one: it is written without a look and replaces
    // what is there.
    EXPECT_EQ(looked, attachments ? found.size() : 0);
    std::vector<TestRequest> puts = fixture.server.Requests();
    std::erase_if(puts, [](const TestRequest& request) { return request.method != "PUT"; });
    // An ASSERT, because the loop uses the same index for both lists.
    ASSERT_EQ(puts.size(), written.size());
    for (size_t i = 0; i < puts.size(); ++i)
      EXPECT_TRUE(puts[i].body.ends_with(layers(written[i]))) << puts[i].body;
  }

  // A registry that has something new each time is not asked for ever.
  Fixture fixture;
  // Each look finds another payload, "1", "2" and so on, so no write ever rests on what is still
  // there. The client has to stop with an error.
  int looked = 0;
  EXPECT_EQ(write(fixture, false, [&](auto&) { return answer(std::to_string(++looked)); }),
            fmt::format("others keep replacing the signatures in {}/r:sha256-{}.sig", fixture.server.Host(),
                        image.Encoded()));
}

// What is deleted has the digest of the answer, and that must be the image which was named.
TEST(RegistryClient, DeletesNothingElse) {
  Fixture fixture;
  // The wildcard gives the same manifest for any name, even for the digest of something else. The
  // client has to notice that itself.
  fixture.server.On("GET /v2/r/manifests/*", {kManifestAnswer});
  const std::string line = "DELETE /v2/r/manifests/" + digest::FromBytes(kManifest).String();
  fixture.server.On(line, {{.status = 202}});
  // The deletion goes to the SHA-256 digest of what was received, also if the image was named by
  // its tag or by SHA-512. The last name does not fit the content, so no DELETE may follow.
  const std::pair<std::string, bool> cases[] = {
      {"r:v1", true},
      {"r@" + digest::FromBytes(kManifest).String(), true},
      {"r@" + digest::FromBytes(kManifest, digest::kSha512).String(), true},
      {"r@" + digest::FromBytes("another").String(), false},
  };
  for (const auto& [name, deleted] : cases) {
    EXPECT_EQ(fixture.Reference(name)->DeleteImage({}, fixture.sys).has_value(), deleted) << name;
    // Looks at the last request instead of counting, because the server's list grows over the four
    // cases. For the refused one it is the GET of the manifest.
    EXPECT_EQ(fixture.server.Lines().back() == line, deleted) << name;
  }
}

TEST(RegistryClient, ReadsLookasideFromTheWeb) {
  Fixture fixture;
  fixture.directory.Write("registries.d/default.yaml",
                          "default-docker: {lookaside: \"" + fixture.server.At("/sigs").String() + "\"}");
  // In the lookaside the digest has "=" where it usually has ":", and the signatures are numbered
  // from 1.
  const std::string base =
      "GET /sigs/r@sha256=" + std::string(digest::FromBytes(kManifest).Encoded()) + "/signature-";
  const TestAnswer signature{.body = "\x89sig"};
  // One signature exists. The request for the second gets a 404, which is the normal end of the
  // list.
  fixture.server.On(base + "1", {signature});
  auto source = *fixture.Open();
  const auto count = [&] {
    const auto signatures = source->GetSignaturesWithFormat({}, {});
    return signatures ? std::to_string(signatures->size()) : signatures.error().Message();
  };
  EXPECT_EQ(count(), "1");
  // Now each number has an answer, so the list has no end. The client stops at 128.
  fixture.server.On(base + "*", {signature});
  EXPECT_EQ(count(), "server provided 128 signatures, assuming that's unreasonable and a server error");
  // Each body has 4 MiB, 1 + 4'194'303 bytes. Sixteen of them make up the 67'108'864 bytes allowed
  // in total, so the limit is passed at number 17, long before the 128.
  fixture.server.On(base + "*", {{.body = "\x89" + std::string((4 << 20) - 1, 'x')}});
  EXPECT_TRUE(count().ends_with("/signature-17: more than 67108864 bytes")) << count();
  // Unlike a 404, a 403 does not say that the list is over. Taking it for the end would hide
  // signatures that exist.
  fixture.server.On(base + "2", {{.status = 403}});
  EXPECT_TRUE(count().ends_with("/signature-2: status 403 (Forbidden)")) << count();
  const auto destination = *fixture.Reference()->NewImageDestination({}, fixture.sys);
  const Status written =
      destination->PutSignaturesWithFormat({}, {SimpleSigning{"x"}}, digest::FromBytes("x"));
  EXPECT_TRUE(written.error().Message().starts_with("Writing directly to a http lookaside http://"));

  fixture.directory.Write("registries.d/default.yaml", "default-docker: {lookaside: /srv/sigs}");
  source = *fixture.Open();
  EXPECT_TRUE(count().starts_with("Unsupported scheme when reading signature from /srv/sigs/r@")) << count();
}

// Checks without a server which lookaside an image gets, from files in the form of registries.d.
// The image is a.test/ns/img:v in each case, and its path without host and tag, "/ns/img", is
// appended to the base.
TEST(SignatureStorage, IsConfigured) {
  // Each setting is looked up by itself, from the most specific name to the default. In the third
  // case attachments come from a.test/ns and the lookaside from a.test. In the fourth the
  // lookaside of a.test/ns/img wins over the staging place of a.test even for writing: the closer
  // name goes before the better key. In a bad URL the credentials are masked in both places of the
  // message.
  const struct {
    std::vector<std::string> files;
    bool write;
    std::string want;  // the base URL, "+" with attachments; or the error without our paths
  } cases[] = {
      {{"default-docker: {lookaside: 'https://d.test/s'}"}, false, "https://d.test/s/ns/img"},
      {{"default-docker: {sigstore: 'https://old.test', lookaside-staging: 'file:///st'}"},
       true,
       "file:///st/ns/img"},
      {{"docker: {a.test/ns: {use-sigstore-attachments: true}, a.test: {lookaside: 'file:///a'}}",
        "default-docker: {lookaside: 'file:///d'}"},
       false,
       "file:///a/ns/img+"},
      {{"docker: {a.test/ns/img: {use-sigstore-attachments: false, lookaside: 'file:///i'}, a.test: "
        "{use-sigstore-attachments: true, lookaside-staging: 'file:///a'}}"},
       true,
       "file:///i/ns/img"},
      {{"docker: {'*.test': {lookaside: 'file:///w'}}"}, false, "file:///w/ns/img"},
      {{"docker: {a.test: {}}", "docker: {a.test: {}}"},
       false,
       "Error parsing signature storage configuration: \"docker\" namespace \"a.test\" defined both in "
       "\"0.yaml\" and \"1.yaml\""},
      {{"- list"}, false, "parsing 0.yaml: line 1: a mapping is expected"},
      {{"docker: {a.test: {}, a.test: {}}"}, false, "parsing 0.yaml: line 1: \"a.test\" is defined twice"},
      {{"docker: {a.test: ['file:///a']}"}, false, "parsing 0.yaml: line 1: a mapping is expected"},
      {{"default-docker: {lookaside: 'http://me:s3cret@x:y/'}"},
       false,
       "Invalid signature storage URL http://xxxxx@x:y/: parse \"http://xxxxx@x:y/\": invalid port \":y\" "
       "after host"},
      {{"default-docker: {lookaside: 'http://x:y/'}"},
       false,
       "Invalid signature storage URL http://x:y/: parse \"http://x:y/\": invalid port \":y\" after host"},
  };
  for (const auto& c : cases) {
    Scratch scratch;
    for (size_t i = 0; i < c.files.size(); ++i) scratch.Write(fmt::format("{}.yaml", i), c.files[i]);
    // Broken on purpose: files that do not end in ".yaml" must not be read, else each case would
    // fail to parse.
    scratch.Write("ignored.yml", "{");
    SystemContext sys;
    sys.RegistriesDirPath = scratch.Path();
    const auto ref = *newReference(*reference::ParseNamed("a.test/ns/img:v"), false);
    // TRY returns from the function that it stands in, so the lookup has its own, which returns a
    // Result.
    const auto answer = [&]() -> Result<std::string> {
      const registryConfiguration configuration = TRY(loadRegistryConfiguration(sys));
      const Url base = TRY(configuration.lookasideStorageBaseURL(*ref, c.write));
      return base.String() + (configuration.useSigstoreAttachments(*ref) ? "+" : "");
    }();
    EXPECT_EQ(answer ? *answer : ReplaceAll(answer.error().Message(), scratch.Path(), ""), c.want);
  }
}

// A directory has the certificates for one server: authorities in ".crt", and pairs of ".cert" and
// ".key" for the client itself. The first part checks which contents are errors, the second where
// the directory is looked for.
TEST(Certificates, OfOneServer) {
  const http::TestCertificate ca = http::MakeTestCertificate({"ca"}),
                              own = http::MakeTestCertificate({"me"}, &ca);
  // A file with another extension is ignored, and so is an authority that cannot be read. A
  // client's certificate needs its key and the other way round, and both must belong together:
  // "c.cert" with the key of the authority fails.
  const struct {
    std::vector<std::pair<std::string, std::string>> files;
    std::string error;
  } cases[] = {
      {{}, ""},
      {{{"ca.crt", ca.certificate}, {"odd.pem", "x"}, {"broken.crt", "x"}}, ""},
      {{{"c.cert", own.certificate}, {"c.key", own.key}}, ""},
      {{{"c.cert", own.certificate}},
       "missing key c.key for client certificate c.cert. Note that CA certificates should use the extension "
       ".crt"},
      {{{"c.key", own.key}}, "missing client certificate c.cert for key c.key"},
      {{{"c.cert", own.certificate}, {"c.key", ca.key}}, "private key does not match public key"},
  };
  for (const auto& c : cases) {
    Scratch scratch;
    for (const auto& [name, content] : c.files) scratch.Write(name, content);
    http::TlsConfig config;
    const Status status = tlsclientconfig::SetupCertificates(scratch.Path(), config);
    EXPECT_EQ(MessageOf(status), c.error);
  }
  http::TlsConfig config;
  // Most servers need no certificates of their own, so a directory that does not exist is no
  // error.
  EXPECT_TRUE(tlsclientconfig::SetupCertificates("/no/such/directory", config));

  // Where they are looked for, when the caller names no place.
  Fixture fixture(true);
  // Verification must be on, or the server would be accepted without any certificate and the test
  // would show nothing.
  fixture.sys.DockerInsecureSkipTLSVerify = OptionalBool::kUnset;
  fixture.sys.DockerPerHostCertDirPath.clear();
  // Puts the scratch directory in the place of "/", so that "/etc/docker/certs.d" is looked for
  // inside it and not on the machine that runs the test.
  fixture.sys.RootForImplicitAbsolutePaths = fixture.directory.Path();
  // Fails while the authority is missing, which shows that the success below comes from the file.
  // It also shows that a failed probe is not kept for the next client.
  EXPECT_FALSE(fixture.Open());
  const std::string directory = "etc/docker/certs.d/" + fixture.server.Host();
  fixture.directory.Run("mkdir -p " + directory);
  fixture.directory.Write(directory + "/ca.crt", fixture.server.Root());
  const auto source = fixture.Open();
  EXPECT_TRUE(source) << source.error().Message();
}

}  // namespace
}  // namespace docker
