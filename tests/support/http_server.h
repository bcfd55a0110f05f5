// An HTTP server for tests that does what it is told: a table from request lines to answers, and connections
// that break in every way that real ones do. It listens on a port of its own on loopback, and speaks
// HTTP/1.1.
//
//   http::TestServer server;
//   server.On("GET /v2/", {{.status = 401, .headers = {{"WWW-Authenticate", "Basic"}}}});
//   server.On("GET /blob", {{.body = blob, .cut = 1000, .then = http::Then::kReset},
//                           {.status = 206, .body = rest}});
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/http/http.h"
#include "base/task.h"

namespace http {

struct TestRequest {
  std::string method;
  std::string target;  // path and query, as sent
  Headers headers;
  std::string body;         // as far as it was read
  bool complete = true;     // whether the body came to its end
  std::string certificate;  // the common name of the client's certificate
  int connection = 0;       // counted from 1
  bool resumed = false;     // whether the client took up an earlier TLS session
};

// What happens to the connection after the answer, or after `cut` bytes of its body.
enum class Then {
  kKeep,       // kept for the next request
  kClose,      // closed; under TLS with its closing alert
  kCut,        // closed without that alert
  kReset,      // TCP reset
  kStall,      // nothing more is sent, until the client leaves
  kAbandon,    // its own side is closed, and nothing more is read
  kBadRecord,  // under TLS: bytes that are no record
};

struct TestAnswer {
  int status = 200;
  Headers headers;  // Content-Length is added when neither it nor Transfer-Encoding is there
  std::string body;
  std::string raw;  // sent in place of everything above
  std::optional<size_t> cut;
  std::string late;  // sent a moment after the rest
  Then then = Then::kKeep;
};

// A certificate and key made for a test, in PEM.
struct TestCertificate {
  std::string certificate, key;
};
// For the names and addresses given (the first is the common name); signed by `issuer`, or by itself.
TestCertificate MakeTestCertificate(const std::vector<std::string>& names,
                                    const TestCertificate* issuer = nullptr);

class TestServer {
 public:
  struct Options {
    bool tls = false;
    std::optional<TestCertificate> certificate;  // default: one for localhost and 127.0.0.1
    std::string client_roots;                    // asks for a certificate issued by one of these
    std::string unix_socket;
  };
  TestServer() : TestServer(Options()) {}
  explicit TestServer(Options options);
  ~TestServer();  // closes all connections

  using Handler = std::function<TestAnswer(const TestRequest&)>;
  // `line` is "METHOD /path?query", or a beginning of it that ends in '*'; the longest one that fits counts.
  // The answers are given one after the other, the last one for ever. Anything else is answered with 404.
  void On(const std::string& line, std::vector<TestAnswer> answers);
  void On(const std::string& line, Handler handler);
  // Answers without reading the request's body. With Then::kKeep it waits for the client to leave, as good
  // servers do.
  void OnHeader(const std::string& line, TestAnswer answer);

  std::string Host() const;               // "127.0.0.1:12345"
  Url At(const std::string& path) const;  // "http://127.0.0.1:12345" + path
  const TestCertificate& Certificate() const { return own_; }
  const std::string& Root() const { return own_.certificate; }  // to be trusted by clients
  std::vector<TestRequest> Requests() const;                    // all so far
  std::vector<std::string> Lines() const;                       // "GET /v2/" of each
  size_t Open() const;                                          // connections at this moment

 private:
  struct Connection;
  void accept();
  void serve(int fd, int number);
  struct Route {
    Handler handler;
    bool reads_body;
  };
  Route route(const TestRequest& request);

  const Options options_;
  TestCertificate own_;
  void* tls_ = nullptr;
  int listener_ = -1;
  int port_ = 0;
  mutable std::mutex mutex_;
  std::map<std::string, Route> routes_;
  std::vector<TestRequest> requests_;
  std::vector<int> open_;
  bool closing_ = false;
  std::vector<Task> connections_;
  Task acceptor_;
};

// The answer of a server that knows ranges, "bytes=5-" and "bytes=5-9" (only one of them).
TestAnswer RangeAnswer(const TestRequest& request, const std::string& content);

// A port of loopback that was free a moment ago, for a server that is a program of its own.
std::string FreePort();

}  // namespace http
