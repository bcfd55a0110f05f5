#include "base/http/http.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <spawn.h>
#include <sys/mount.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <thread>

#include "base/http/proxy.h"
#include "base/process.h"
#include "base/text.h"
#include "tests/support/http_server.h"
#include "tests/support/machine.h"
#include "tests/support/noise.h"
#include "tests/support/scratch.h"

namespace http {
namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

Options trusting(const TestServer& server) {
  Options options;
  options.tls.AddRoots(server.Root());
  return options;
}

Result<std::string> get(Client& client, const Url& url, const Context& ctx = {}) {
  const Response response = TRY(client.Send(ctx, {.url = url}));
  return ReadAtMost(*response.body, 1 << 30);
}

// Every way in which an answer ends, in the clear and under TLS: what the reader gets, and what it is called.
TEST(Http, TellsEndsApart) {
  const std::string body = Noise(3 << 20);
  const struct {
    const char* name;
    Then then;
    Failure clear, tls;
    bool chunked;
  } cases[] = {
      {"closed", Then::kClose, Failure::kPrematureEnd, Failure::kPrematureEnd, false},
      {"cut", Then::kCut, Failure::kPrematureEnd, Failure::kPrematureEnd, false},
      {"reset", Then::kReset, Failure::kReset, Failure::kReset, false},
      {"garbage", Then::kBadRecord, Failure::kNone, Failure::kTls, false},
      {"chunked, cut", Then::kCut, Failure::kPrematureEnd, Failure::kPrematureEnd, true},
      {"chunked, closed", Then::kClose, Failure::kPrematureEnd, Failure::kPrematureEnd, true},
  };
  for (const bool tls : {false, true}) {
    TestServer server({.tls = tls});
    Client client(trusting(server));
    for (const auto& c : cases) {
      const Failure want = tls ? c.tls : c.clear;
      if (want == Failure::kNone) continue;
      SCOPED_TRACE(fmt::format("{}{}", c.name, tls ? " under TLS" : ""));
      const size_t sent = 2 << 20;
      if (c.chunked) {
        server.On("GET /", {{.raw = "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n200000\r\n" +
                                    body.substr(0, sent) + "\r\n",
                             .then = c.then}});
      } else {
        server.On("GET /", {{.body = body, .cut = sent, .then = c.then}});
      }
      const auto response = client.Send({}, {.url = server.At("/")});
      ASSERT_TRUE(response) << response.error().Message();
      std::string got(body.size(), '\0');
      size_t n = 0;
      Result<size_t> last = 0;
      while ((last = response->body->Read(std::span(got).subspan(n))) && *last > 0) n += *last;
      ASSERT_FALSE(last);
      EXPECT_EQ(n, sent) << "bytes before the failure are delivered";
      EXPECT_TRUE(std::string_view(got).substr(0, n) == std::string_view(body).substr(0, n));
      EXPECT_EQ(FailureOf(last.error()), want) << last.error().Message();
      EXPECT_EQ(last.error().Is(ErrUnexpectedEnd), want == Failure::kPrematureEnd);
      EXPECT_EQ(last.error().Errno() == ECONNRESET, want == Failure::kReset);
      EXPECT_TRUE(response->body->Read(got).error().Same(last.error()));
    }
  }
}

TEST(Http, TellsConnectionFailuresApart) {
  TestServer clear, tls({.tls = true}), stranger({.tls = true});
  clear.On("GET /silent", {{.raw = " ", .then = Then::kClose}});
  tls.On("CONNECT *", {{.raw = "HTTP/1.1 200 OK\r\n\r\n", .then = Then::kStall}});
  std::string refusing;
  {
    TestServer gone;
    refusing = gone.Host();
  }
  const int mute = socket(AF_INET, SOCK_STREAM, 0);  // takes two connections and says nothing
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t size = sizeof(address);
  ASSERT_EQ(bind(mute, reinterpret_cast<sockaddr*>(&address), size), 0);
  getsockname(mute, reinterpret_cast<sockaddr*>(&address), &size);
  listen(mute, 1);
  const std::string port = fmt::format("{}", ntohs(address.sin_port)), silent = "https://127.0.0.1:" + port;
  const Scratch scratch;
  // By root. For others the name would be looked up in the network.
  const Instead named("/etc/hosts", scratch.Write("hosts", "127.0.0.1 two.test\n127.0.0.2 two.test\n"));

  const struct {
    std::string url;
    Failure want;
    int number;
    std::string proxy = "";
  } cases[] = {
      {"http://" + refusing + "/", Failure::kConnect, ECONNREFUSED},
      {"http://no..host/", Failure::kConnect, 0},  // no name server is asked for it
      {"https://" + clear.Host() + "/", Failure::kTls, 0},
      {"https://" + stranger.Host() + "/", Failure::kTls, 0},
      {silent + "/", Failure::kTimeout, ETIMEDOUT},
      {"http://far.test/", Failure::kTimeout, ETIMEDOUT, silent},
      {"https://far.test/", Failure::kTimeout, ETIMEDOUT, "https://" + tls.Host()},
      // The first address drops the packets of a third connection, the second one refuses it.
      {"http://" + (named ? "two.test:" + port : refusing) + "/", Failure::kConnect, ECONNREFUSED},
  };
  for (const auto& c : cases) {
    Options options = trusting(tls);
    options.connect_timeout = seconds(4);
    options.proxy = [&c](const Url&) { return c.proxy; };
    if (c.want == Failure::kTimeout)
      (c.proxy.empty() ? options.tls_timeout : options.connect_timeout) = milliseconds(100);
    const auto response = Client(options).Send({}, {.url = *Url::Parse(c.url)});
    ASSERT_FALSE(response) << c.url;
    EXPECT_EQ(FailureOf(response.error()), c.want) << response.error().Message();
    EXPECT_EQ(response.error().Errno(), c.number) << response.error().Message();
    EXPECT_TRUE(response.error().Message().starts_with("GET \"" + c.url + "\": "))
        << response.error().Message();
  }
  close(mute);
  EXPECT_FALSE(Client(trusting(tls)).Send({}, {.url = *Url::Parse("file:///etc/passwd")}));
}

// It may answer the next time, and is told from one that does not know the name.
TEST(Http, ASilentNameServerIsATimeout) {
  const Fd silent(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  const in_addr own{htonl(0x7f800000 | static_cast<uint32_t>(getpid()))};  // one of loopback's for each run
  const sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(53), .sin_addr = own};
  const Scratch scratch;
  const Instead configured(
      "/etc/resolv.conf",
      scratch.Write("resolv.conf",
                    fmt::format("nameserver {}\noptions timeout:1 attempts:1\n", inet_ntoa(own))));
  if (!configured || bind(silent.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof(address)) != 0)
    GTEST_SKIP() << "needs root";
  const auto response = Client().Send({}, {.url = *Url::Parse("http://silent.test/")});
  ASSERT_FALSE(response);
  EXPECT_EQ(FailureOf(response.error()), Failure::kConnect);
  EXPECT_EQ(response.error().Errno(), ETIMEDOUT) << response.error().Message();
}

TEST(Http, EndsWithItsContext) {
  for (const bool tls : {false, true}) {
    TestServer server({.tls = tls});
    server.On("GET /half", {{.body = "0123456789", .cut = 5, .then = Then::kStall}});
    server.On("GET /nothing", {{.body = "0123456789", .raw = "H", .then = Then::kStall}});
    Client client(trusting(server));
    {
      Cancelable cancel;
      const auto response = client.Send(cancel.Get(), {.url = server.At("/half")});
      ASSERT_TRUE(response);
      char buffer[100];
      ASSERT_EQ(*response->body->Read(buffer), 5u);
      std::chrono::steady_clock::time_point cancelled;
      std::thread other([&] {
        std::this_thread::sleep_for(milliseconds(50));  // so that the read is blocked by then
        cancelled = std::chrono::steady_clock::now();
        cancel.Cancel();
      });
      const auto n = response->body->Read(buffer);
      other.join();
      EXPECT_LT(std::chrono::steady_clock::now() - cancelled, milliseconds(100));
      EXPECT_TRUE(!n && n.error().Is(ErrCanceled));
    }
    const auto late = client.Send(Context().WithTimeout(milliseconds(50)), {.url = server.At("/nothing")});
    EXPECT_TRUE(!late && late.error().Is(ErrDeadlineExceeded)) << late.error().Message();
  }
}

TEST(Http, ReusesConnections) {
  TestServer server({.tls = true});
  server.On("GET /*", {{.body = "twelve bytes"}});
  Client client(trusting(server));
  for (int i = 0; i < 3; ++i) EXPECT_EQ(*get(client, server.At("/read")), "twelve bytes");
  for (int i = 0; i < 3; ++i) EXPECT_TRUE(client.Send({}, {.url = server.At("/dropped")}));
  EXPECT_TRUE(client.Send({}, {.method = "HEAD", .url = server.At("/")}));
  EXPECT_TRUE(client.Send({}, {.method = "POST", .url = server.At("/")}));
  for (const auto& request : server.Requests()) EXPECT_EQ(request.connection, 1) << request.target;

  // Those that the server has closed in the meantime are replaced without a word, also under an upload.
  server.On("PUT /", {{.status = 201}});
  server.On("GET /last", {{.then = Then::kClose}});
  for (int i = 0; i < 3; ++i) {
    ASSERT_TRUE(get(client, server.At("/last")));
    StringReader stream(Noise(200'000));
    const auto response = client.Send({}, {.method = "PUT", .url = server.At("/"), .stream = &stream});
    ASSERT_TRUE(response) << response.error().Message();
    EXPECT_EQ(server.Requests().back().body, Noise(200'000));
  }
}

TEST(HttpThreads, ShareAClient) {
  const std::string body = Noise(300'000);
  for (const bool tls : {false, true}) {
    TestServer server({.tls = tls});
    server.On("*", {{.body = body}});
    Client client(trusting(server));
    std::vector<Task> tasks;
    for (int i = 0; i < 8; ++i) {
      tasks.emplace_back([&]() -> Status {
        for (int n = 0; n < 20; ++n) {
          StringReader upload(body);
          Request request{.url = server.At("/")};
          if (n % 3 == 0) request.method = "PUT", request.stream = &upload;
          const Response response = TRY(client.Send({}, request));
          if (n % 5 > 0 && TRY(ReadAtMost(*response.body, 1 << 20)) != body) return Errorf("another body");
        }
        return {};
      });
    }
    for (Task& task : tasks) {
      const Status status = task.Join();
      EXPECT_TRUE(status) << status.error().Message();
    }
    EXPECT_LE(server.Requests().back().connection, 60) << "160 requests";
  }
}

TEST(Http, LeavesNoDescriptorsToOtherPrograms) {
  TestServer server;
  Client client;
  ASSERT_TRUE(get(client, server.At("/")));
  const auto listed = RunProcess(Context(), {.program = "ls", .arguments = {"ls", "/proc/self/fd"}}, "");
  EXPECT_EQ(listed->out, "0\n1\n2\n3\n");  // the last one is the directory
}

TEST(Http, SendsExactlyWhatIsAsked) {
  TestServer server;
  server.On("*", {{.body = "ok"}});
  Client client;
  StringReader sized("sized"), unsized("unsized");
  const struct {
    Request request;
    std::string size, body;
  } cases[] = {
      {{.method = "GET"}, "", ""},
      {{.method = "DELETE"}, "", ""},
      {{.method = "POST"}, "0", ""},
      {{.method = "PUT", .headers = {{"X", "1"}, {"X", "2"}, {"Empty", ""}}}, "0", ""},
      {{.method = "POST", .text = "a=b"}, "3", "a=b"},
      {{.method = "PATCH", .stream = &sized, .stream_size = 5}, "5", "sized"},
      {{.method = "PATCH", .stream = &unsized}, "", "unsized"},
  };
  for (auto c : cases) {
    c.request.url = server.At("/p?q=a%2Fb");
    const auto response = client.Send({}, c.request);
    ASSERT_TRUE(response) << response.error().Message();
    const TestRequest seen = server.Requests().back();
    EXPECT_EQ(seen.method + seen.target, c.request.method + "/p?q=a%2Fb");
    EXPECT_EQ(seen.body, c.body);
    EXPECT_EQ(seen.headers.Get("Content-Length"), c.size);
    size_t others = 0;
    for (const auto& [name, value] : seen.headers)
      others += name != "Host" && name != "Content-Length" && name != "Transfer-Encoding";
    EXPECT_EQ(others, std::distance(c.request.headers.begin(), c.request.headers.end()));
    EXPECT_EQ(seen.headers.Values("X"), c.request.headers.Values("X"));
  }
  const auto refused =
      client.Send({}, {.url = server.At("/"), .headers = {{"Authorization", "x\r\nEvil: 1"}}});
  EXPECT_EQ(
      refused.error().Message(),
      fmt::format("GET \"{}\": invalid header field value for \"Authorization\"", server.At("/").String()));
}

TEST(Http, LargeBothWays) {
  for (const bool tls : {false, true}) {
    TestServer server({.tls = tls});
    const std::string body = Noise(20'000'003);
    server.On("POST /", [](const TestRequest& request) { return TestAnswer{.body = request.body}; });
    Client client(trusting(server));
    for (int stream = 0; stream < 3; ++stream) {
      StringReader source(body);
      Request request{.method = "POST", .url = server.At("/")};
      if (stream == 0) request.text = body;
      if (stream > 0) request.stream = &source, request.stream_size = stream == 1 ? -1 : 20'000'003;
      const auto response = client.Send({}, request);
      ASSERT_TRUE(response) << response.error().Message();
      EXPECT_EQ(response->ContentLength(), 20'000'003);
      EXPECT_TRUE(*ReadAtMost(*response->body, 1 << 30) == body);
    }
  }
}

// Answers with trailers over HTTP/2 in the clear, as remote procedures are called.
TEST(Http, Version2) {
  char directory[] = "/tmp/http-test-XXXXXX";
  ASSERT_TRUE(mkdtemp(directory));
  const std::string file = std::string(directory) + "/file";
  const std::string content = Noise(3'000'000);
  std::ofstream(file) << content;
  std::string host;
  {
    TestServer free_port;
    host = free_port.Host();
  }
  const std::string port = host.substr(host.find(':') + 1), root = std::string("--htdocs=") + directory;
  pid_t server;
  const char* arguments[] = {"/usr/sbin/nghttpd",
                             "--no-tls",
                             "--address=127.0.0.1",
                             root.c_str(),
                             "--trailer=grpc-status: 7",
                             "--no-content-length",
                             port.c_str(),
                             nullptr};
  ASSERT_EQ(posix_spawn(&server, arguments[0], nullptr, nullptr, const_cast<char**>(arguments), environ), 0);

  Options options;
  options.version = Version::k2PriorKnowledge;
  Client client(options);
  Result<Response> response = Errorf("not asked yet");
  const Request request{.method = "POST", .url = *Url::Parse("http://" + host + "/file"), .text = "five!"};
  const Context patience = Context().WithTimeout(seconds(20));
  while (!response && !patience.Ended()) response = client.Send(patience, request);  // until it listens
  ASSERT_TRUE(response) << response.error().Message();
  EXPECT_EQ(response->status_text, "200 OK");
  EXPECT_TRUE(*ReadAtMost(*response->body, 1 << 30) == content);
  EXPECT_EQ(response->body->Trailers().Get("grpc-status"), "7");
  kill(server, SIGTERM);
  waitpid(server, nullptr, 0);
  std::filesystem::remove_all(directory);
}

TEST(Http, ReadsAnswers) {
  TestServer server;
  server.On("GET /", {{.raw = "HTTP/1.1 103 Early Hints\r\nX: early\r\n\r\nHTTP/1.1 404 Gone fishing\r\n"
                              "Www-Authenticate: Basic\r\nWWW-Authenticate: Bearer realm=\"x\"\r\n"
                              "Content-Encoding: gzip\r\nTransfer-Encoding: "
                              "chunked\r\n\r\n3\r\nabc\r\n0\r\nAfter: 1\r\n\r\n"}});
  Client client;
  const auto response = client.Send({}, {.url = server.At("/")});
  ASSERT_TRUE(response) << response.error().Message();
  EXPECT_EQ(response->status, 404);
  EXPECT_EQ(response->status_text, "404 Gone fishing");
  EXPECT_EQ(response->headers.Values("www-authenticate"),
            (std::vector<std::string>{"Basic", "Bearer realm=\"x\""}));
  EXPECT_FALSE(response->headers.Has("X"));
  EXPECT_EQ(response->ContentLength(), -1);
  EXPECT_EQ(*ReadAtMost(*response->body, 10), "abc");
  EXPECT_EQ(response->body->Trailers().Get("After"), "1");

  server.On("GET /endless", [](const TestRequest&) {
    return TestAnswer{.raw = "HTTP/1.1 200 OK\r\n" + ReplaceAll(std::string(30'000, 'x'), "x",
                                                                "X: " + std::string(50, 'y') + "\r\n")};
  });
  EXPECT_FALSE(client.Send({}, {.url = server.At("/endless")}));
}

class FailingReader : public Reader {
 public:
  Result<size_t> Read(std::span<char> buffer) override {
    if (left_-- == 0) return ErrClosedPipe;
    return buffer.size();
  }

 private:
  int left_ = 3;
};

// Gives its second piece when the server has answered and gone.
class SlowReader : public Reader {
 public:
  explicit SlowReader(const TestServer& server) : server_(server) {}
  Result<size_t> Read(std::span<char> buffer) override {
    if (pieces_++ == 1) {
      while (server_.Requests().empty() || server_.Open() > 0) std::this_thread::yield();
    }
    return pieces_ < 9 ? std::min<size_t>(buffer.size(), 100) : 0;
  }

 private:
  const TestServer& server_;
  int pieces_ = 0;
};

TEST(Http, UploadsEndEarly) {
  for (const bool tls : {false, true}) {
    TestServer server({.tls = tls});
    Client client(trusting(server));
    // A source that fails leaves the server with an unfinished request.
    server.On("PATCH /", {{.status = 202}});
    FailingReader failing;
    const auto aborted = client.Send({}, {.method = "PATCH", .url = server.At("/"), .stream = &failing});
    ASSERT_FALSE(aborted);
    EXPECT_TRUE(aborted.error().Is(ErrClosedPipe)) << aborted.error().Message();

    // A server that was told another size would wait for the rest, or take what is beyond for a request.
    for (const auto& [size, error] : {std::pair(5, "the content ended after 4 of the 5 bytes announced"),
                                      std::pair(3, "the content is longer than the 3 bytes announced"),
                                      std::pair(0, "the content is longer than the 0 bytes announced")}) {
      StringReader four("four");
      const auto sent =
          client.Send({}, {.method = "PATCH", .url = server.At("/"), .stream = &four, .stream_size = size});
      ASSERT_FALSE(sent);
      EXPECT_TRUE(sent.error().Message().ends_with(error)) << sent.error().Message();
    }

    // A server that has seen enough.
    server.OnHeader("PUT /", {.status = 413, .body = "too large"});
    StringReader large(Noise(32 << 20));
    const auto refused = client.Send({}, {.method = "PUT", .url = server.At("/"), .stream = &large});
    ASSERT_TRUE(refused) << refused.error().Message();
    EXPECT_EQ(refused->status, 413);
    EXPECT_EQ(*ReadAtMost(*refused->body, 100), "too large");

    // One that leaves at once, while the source is slow: its answer counts, not the broken connection.
    TestServer rude({.tls = tls, .certificate = server.Certificate()});
    rude.OnHeader("PUT /", {.status = 401, .then = Then::kClose});
    SlowReader slow(rude);
    const auto left = client.Send({}, {.method = "PUT", .url = rude.At("/"), .stream = &slow});
    ASSERT_TRUE(left) << left.error().Message();
    EXPECT_EQ(left->status, 401);
  }
}

// Gives a little now and then, without end.
class DrippingReader : public Reader {
 public:
  Result<size_t> Read(std::span<char> buffer) override {
    std::this_thread::sleep_for(milliseconds(5));
    return std::min<size_t>(buffer.size(), 100);
  }
};

// A proxy whose server has gone may end its side without an answer, and keep the connection.
TEST(Http, AnAbandonedUploadEnds) {
  TestServer server({.tls = true});
  server.OnHeader("PUT /", {.raw = "HTTP/1.1 100 Continue\r\n\r\n", .then = Then::kAbandon});
  StringReader large(Noise(32 << 20));
  DrippingReader dripping;
  const Request uploads[] = {{.stream = &large}, {.stream = &dripping, .interrupt_stream = [] {}}};
  for (Request request : uploads) {
    request.method = "PUT", request.url = server.At("/");
    const Context ctx = Context().WithTimeout(seconds(30));
    const auto response = Client(trusting(server)).Send(ctx, request);
    ASSERT_FALSE(response);
    EXPECT_EQ(FailureOf(response.error()), Failure::kPrematureEnd) << response.error().Message();
    EXPECT_FALSE(ctx.Ended());
  }
}

TEST(Http, Redirects) {
  TestServer server, other;
  server.On("*", [&](const TestRequest& request) {
    const auto status = ParseInteger<int>(request.target.substr(1, 3));
    return TestAnswer{.status = status.value_or(200), .headers = {{"Location", "/done"}}};
  });
  server.On("GET /away", {{.status = 307, .headers = {{"Location", other.At("/").String()}}}});
  server.On("GET /loop", {{.status = 302, .headers = {{"Location", "loop"}}}});
  other.On("GET /", {{.status = 302, .headers = {{"Location", server.At("/done").String()}}}});
  Client client;
  const struct {
    const char* method;
    int status;
    bool stream;
    std::string want;  // what reaches the new place; empty: the redirect is the answer
  } cases[] = {
      {"GET", 301, false, "GET "}, {"HEAD", 302, false, "HEAD "},     {"PUT", 301, false, ""},
      {"POST", 303, true, ""},     {"DELETE", 302, false, ""},        {"PUT", 307, false, "PUT body"},
      {"PATCH", 308, true, ""},    {"DELETE", 308, false, "DELETE "},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(fmt::format("{} {}", c.method, c.status));
    Request request{.method = c.method, .url = server.At(fmt::format("/{}", c.status))};
    StringReader stream("body");
    if (c.stream)
      request.stream = &stream;
    else if (request.method.starts_with('P'))
      request.text = "body";
    const auto response = client.Send({}, request);
    ASSERT_TRUE(response);
    const TestRequest last = server.Requests().back();
    EXPECT_EQ(last.target == "/done" ? last.method + " " + last.body : "", c.want);
    EXPECT_EQ(response->status, c.want.empty() ? c.status : 200);
    EXPECT_EQ(response->url.path, last.target);
  }

  const Headers headers = {{"Authorization", "Bearer secret"}, {"Range", "bytes=5-"}};
  ASSERT_TRUE(client.Send({}, {.url = server.At("/301"), .headers = headers}));
  EXPECT_EQ(server.Requests().back().headers.Get("Authorization"), "Bearer secret");
  ASSERT_TRUE(client.Send({}, {.url = server.At("/away"), .headers = headers}));
  for (const TestRequest& request : {other.Requests().back(), server.Requests().back()}) {
    EXPECT_EQ(request.headers.Get("Authorization"), "") << "also not when it leads back";
    EXPECT_EQ(request.headers.Get("Range"), "bytes=5-");
  }
  const auto loop = client.Send({}, {.url = server.At("/loop")});
  ASSERT_FALSE(loop);
  EXPECT_TRUE(loop.error().Message().ends_with("stopped after 10 redirects"));

  // A blob store gives its content to whoever knows the query.
  other.On("GET /blob?key=s3cret", {TestAnswer()});
  const std::pair<std::string, std::string> places[] = {
      {other.At("/blob?key=s3cret").String(), "200 " + other.At("/blob").String()},
      {"http://127.0.0.1:1/blob?key=s3cret",
       "GET \"http://127.0.0.1:1/blob\": could not connect: connection refused"},
      {"http://h:x/blob?key=s3cret",
       fmt::format("GET \"{}\": failed to parse Location header \"http://h:x/blob\"",
                   server.At("/signed").String())},
      {"signed?key=s3cret",
       fmt::format("GET \"{}\": stopped after 10 redirects", server.At("/signed").String())},
  };
  for (const auto& [location, shown] : places) {
    server.On("GET /signed*", {{.status = 307, .headers = {{"Location", location}}}});
    const auto got = client.Send({}, {.url = server.At("/signed")});
    EXPECT_EQ(got ? fmt::format("{} {}", got->status, got->url.Redacted()) : got.error().Message(), shown);
  }
}

TEST(Http, ShowsTheCertificateThatIsWanted) {
  const TestCertificate red = MakeTestCertificate({"red"}), blue = MakeTestCertificate({"blue"});
  const TestCertificate red_client = MakeTestCertificate({"red client"}, &red);
  const TestCertificate blue_client = MakeTestCertificate({"blue client"}, &blue);
  TestServer wants_blue({.tls = true, .client_roots = blue.certificate}), wants_none({.tls = true});
  TestServer wants_other({.tls = true, .client_roots = MakeTestCertificate({"green"}).certificate});
  Options options;
  for (const TestServer* server : {&wants_blue, &wants_none, &wants_other})
    options.tls.AddRoots(server->Root());
  ASSERT_TRUE(options.tls.AddKeyPair(red_client.certificate, Secret(red_client.key)));
  ASSERT_TRUE(options.tls.AddKeyPair(blue_client.certificate, Secret(blue_client.key)));
  EXPECT_FALSE(options.tls.AddKeyPair(red_client.certificate, Secret(blue_client.key)));
  Client client(options);
  for (TestServer* server : {&wants_blue, &wants_none, &wants_other}) {
    const auto response = client.Send({}, {.url = server->At("/")});
    ASSERT_TRUE(response) << response.error().Message();
    EXPECT_EQ(server->Requests().back().certificate, server == &wants_blue ? "blue client" : "");
  }
}

// New clients take up the TLS sessions of earlier ones, but only of those with the same trust: a resumed
// session checks no certificate.
TEST(Http, SharesSessionsUnderOneTrust) {
  TestServer server({.tls = true});
  for (const bool resumed : {false, true}) {
    Client client(trusting(server));
    ASSERT_TRUE(get(client, server.At("/")));
    EXPECT_EQ(server.Requests().back().resumed, resumed);
  }
  Options careless;
  careless.tls.skip_verify = true;
  Client careless_client(careless);
  ASSERT_TRUE(get(careless_client, server.At("/")));
  Client strict;
  const auto refused = get(strict, server.At("/"));
  ASSERT_FALSE(refused);
  EXPECT_EQ(FailureOf(refused.error()), Failure::kTls);
}

TEST(Http, UnixSocket) {
  const std::string path = fmt::format("/tmp/http-test-{}.sock", getpid());
  TestServer server({.unix_socket = path});
  server.On("GET /v1/ping", {{.body = "pong"}});
  Options options;
  options.unix_socket = path;
  Client client(options);
  EXPECT_EQ(*get(client, *Url::Parse("http://engine/v1/ping")), "pong");
}

TEST(Http, ChoosesProxies) {
  const char* names[] = {"HTTP_PROXY", "HTTPS_PROXY", "NO_PROXY", "http_proxy", "https_proxy", "no_proxy"};
  for (const char* name : names) unsetenv(name);
  const auto choose = [](const char* url) { return ProxyFromEnvironment(*Url::Parse(url)); };
  EXPECT_EQ(choose("http://a.test"), "");
  setenv("http_proxy", "http://p:1", 1);
  setenv("HTTPS_PROXY", "http://s:2", 1);
  setenv("NO_PROXY", "near.test, .inner.test,10.0.0.0/8,192.168.1.1,odd.test:81,[fd00::1]:5000", 1);
  const std::pair<const char*, const char*> cases[] = {
      {"http://a.test", "http://p:1"},    {"https://a.test", "http://s:2"},
      {"https://localhost:5000", ""},     {"http://127.0.0.2", ""},
      {"https://[::1]:5000", ""},         {"https://near.test", ""},
      {"https://x.NEAR.test:5", ""},      {"https://xnear.test", "http://s:2"},
      {"https://x.inner.test", ""},       {"https://inner.test", "http://s:2"},
      {"https://10.200.3.4", ""},         {"https://11.0.0.1", "http://s:2"},
      {"https://192.168.1.1:99", ""},     {"http://odd.test", "http://p:1"},
      {"http://odd.test:81", ""},         {"http://[fd00::1]:5000", ""},
      {"http://[fd00::1]", "http://p:1"},
  };
  for (const auto& [url, want] : cases) EXPECT_EQ(choose(url), want) << url;
  setenv("NO_PROXY", "*", 1);
  EXPECT_EQ(choose("http://a.test"), "");
  for (const char* name : names) unsetenv(name);

  // Through one: it gets the whole address, and resolves the name.
  TestServer proxy;
  proxy.On("GET http://far.test/x", {{.body = "fetched"}});
  Options options;
  const auto through = [&](const std::string& value) {
    options.proxy = [value](const Url&) { return value; };
    Client client(options);
    const auto body = get(client, *Url::Parse("http://far.test/x"));
    return body ? *body : body.error().Message();
  };
  const std::pair<const char*, const char*> credentials[] = {{"http://me:pw@", "me:pw"},
                                                             {"me:p@ss@", "me:p@ss"},
                                                             {"HTTP://me:1/2#?%@", "me:1/2#?%"},
                                                             {"http://m%3Ae:p%40@", "m:e:p@"}};
  for (const auto& [written, sent] : credentials) {
    ASSERT_EQ(through(written + proxy.Host() + "/"), "fetched") << written;
    EXPECT_EQ(proxy.Requests().back().headers.Get("Proxy-Authorization"), "Basic " + Base64(sent));
  }

  // The handshake with a proxy is not that with the server, which may take its time to answer.
  TestServer secure({.tls = true});
  secure.On("GET http://far.test/x", {{.body = "fetched"}});
  options.tls.AddRoots(secure.Root());
  options.tls_timeout = milliseconds(0);
  EXPECT_EQ(through("https://" + secure.Host()), "fetched");

  // An error names the proxy, without its password.
  const std::pair<const char*, const char*> failures[] = {
      {"http://me:p@ss@127.0.0.1:1", "could not connect to the proxy 127.0.0.1 port 1: connection refused"},
      {"http://me:p@ss@host:port", "invalid proxy address \"http://xxxxx@host:port\""},
      {"ftp://me:pw@host", "unsupported scheme in the proxy address \"ftp://xxxxx@host\""},
  };
  for (const auto& [value, error] : failures)
    EXPECT_EQ(through(value), std::string("GET \"http://far.test/x\": ") + error);

  const std::pair<const char*, const char*> ports[] = {{"p.test", "http://p.test:80"},
                                                       {"https://p.test", "https://p.test:443"},
                                                       {"socks5://[::1]", "socks5://[::1]:1080"}};
  for (const auto& [value, address] : ports) EXPECT_EQ(ParseProxy(value)->address, address);
}

}  // namespace
}  // namespace http
