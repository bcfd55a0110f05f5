// The HTTP client of the whole tool.
//
//   http::Client client({});
//   http::Response answer = TRY(client.Send(ctx, {.method = "GET", .url = TRY(Url::Parse(text))}));
//   if (answer.status != 200) ...
//   while (const size_t n = TRY(answer.body->Read(buffer))) ...
//
// No thread drives it: whoever sends a request or reads a body drives that one transfer itself, so
// that parallel transfers decrypt on as many cores, nothing is buffered that nobody reads, and a body that is
// dropped ends its transfer at once. Everything belongs to the context given to Send: when that ends, a
// blocked Send or Read returns within milliseconds.
//
// Only http and https are spoken. Nothing is asked for, added or undone that the caller didn't ask for: no
// Content-Encoding, no Expect, no cookies, no credentials but those in the URL.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/context.h"
#include "base/error.h"
#include "base/io.h"
#include "base/secret.h"
#include "base/url.h"

namespace http {

// Header lines in their order; repeated ones stay apart. Names are compared without regard to case.
class Headers {
 public:
  Headers() = default;
  Headers(std::initializer_list<std::pair<std::string, std::string>> lines) : lines_(lines) {}

  void Add(std::string name, std::string value) { lines_.emplace_back(std::move(name), std::move(value)); }
  void Set(std::string name, std::string value) { Remove(name), Add(std::move(name), std::move(value)); }
  void Remove(std::string_view name);
  bool Has(std::string_view name) const;
  std::string Get(std::string_view name) const;  // the first value; empty when there is none
  std::vector<std::string> Values(std::string_view name) const;

  auto begin() const { return lines_.begin(); }
  auto end() const { return lines_.end(); }

 private:
  std::vector<std::pair<std::string, std::string>> lines_;
};

// ---- Trust ----

// Whom a client trusts and how it shows itself. A value: copies share the certificates.
class TlsConfig {
 public:
  bool skip_verify = false;
  bool system_roots = true;  // false: only the roots added here
  // The suites offered up to TLS 1.2, in order, by their OpenSSL names; empty: the library's choice. TLS 1.3
  // has its own, and nothing older than 1.2 is spoken.
  std::vector<std::string> cipher_suites;

  // Trusts every certificate in the PEM text and returns their number. Other content is passed over.
  size_t AddRoots(std::string_view pem);
  // A certificate chain (the client's own first) and its private key, in PEM. Of several, the first one
  // issued by an authority that the server names is shown; none when the server names others.
  Status AddKeyPair(std::string_view certificates, const Secret& key);

 private:
  friend class Trust;
  struct Certificate;
  struct KeyPair;
  std::vector<std::shared_ptr<const Certificate>> roots_;
  std::vector<std::shared_ptr<const KeyPair>> key_pairs_;
};

// The suites that registries are offered, strongest first.
std::vector<std::string> RegistryCipherSuites();

// ---- Requests and answers ----

struct Request {
  std::string method = "GET";
  Url url;
  Headers headers;

  // At most one of both. A text can be sent again after a redirect, a stream can't. Send never touches the
  // stream after it has returned; an error of the stream aborts the request and is returned, and so does a
  // size other than the one announced.
  std::optional<std::string> text;
  Reader* stream = nullptr;
  int64_t stream_size = -1;  // -1: not known
  // For a stream that may stall: ends its blocked Read. The stream is then read by a task, so that Send hears
  // the server meanwhile. Called when the request has failed, or was answered with 400 or more.
  std::function<void()> interrupt_stream;
  bool secret_text = false;  // like Authorization, it follows no redirect to another scheme, host or port
};

// The content of an answer. Reading it to its end, or dropping it when only a little is left, gives the
// connection back for the next request; dropping it earlier closes the connection. A body may outlive its
// client.
class Body : public Reader {
 public:
  // What followed the content, as servers of remote procedures send it. Complete once Read has returned 0;
  // lost when an answer over HTTP/2 announced its length.
  virtual const Headers& Trailers() const = 0;
};

struct Response {
  int status = 0;           // 404
  std::string status_text;  // "404 Not Found"; HTTP/2 sends no words, there it is the standard phrase
  Headers headers;
  std::string method;          // of the request that this answers
  Url url;                     // after redirects, and then with a secret query
  std::unique_ptr<Body> body;  // never null

  int64_t ContentLength() const;  // -1 when absent or not a number
};

// "Not Found" for 404; empty for a status without a phrase.
std::string_view StatusPhrase(int status);

// ---- Failures ----

// What went wrong with a transfer. An answer with a status of 400 or more is no failure.
enum class Failure {
  kNone,          // not a failure of a transfer
  kPrematureEnd,  // the connection ended before the answer did, in the clear or under TLS.
                  // Is(ErrUnexpectedEnd)
  kReset,         // Errno() == ECONNRESET
  kTimeout,       // connecting took too long. Errno() == ETIMEDOUT
  kTls,           // no trust, no common version, a record that was tampered with
  kConnect,       // the host was not found or refused the connection; Errno() tells, where the kernel did,
                  // and is ETIMEDOUT where a name server was silent
  kOther
};
Failure FailureOf(const Error& error);

// ---- The client ----

// The proxy for an address ("http://user:password@host:port", socks5://…), or "" for none. The scheme
// defaults to http, the port to the scheme's own; the password may hold any character, escaped or not.
using ProxyChoice = std::function<std::string(const Url&)>;
// HTTP_PROXY, HTTPS_PROXY and NO_PROXY, in either case. This host itself is always reached directly.
std::string ProxyFromEnvironment(const Url& url);

enum class Version {
  k1,               // HTTP/1.1
  k2,               // HTTP/2 where the server agrees to it under TLS
  k2PriorKnowledge  // HTTP/2 at once, also in the clear
};

struct Options {
  TlsConfig tls;
  Version version = Version::k1;
  std::string unix_socket;  // connect to this path, whatever the URL's host is
  ProxyChoice proxy = ProxyFromEnvironment;
  // At most 10 redirects. Authorization and cookies are dropped for another scheme, host or port, Range is
  // kept. The method never changes, or the answer to a GET would pass for that to a PUT: GET and HEAD follow
  // every redirect, other requests only 307 and 308, and not when their body was a stream. A redirect that is
  // not followed is itself the answer. So it is without a Location, and always when this is false.
  bool follow_redirects = true;
  std::chrono::milliseconds connect_timeout{30'000};
  // For the handshake alone. Behind a proxy that has one of its own, only the time for connecting counts.
  std::chrono::milliseconds tls_timeout{10'000};
  std::chrono::seconds idle_timeout{90};
  size_t max_idle = 100;  // connections kept for reuse
};

class Connections;

// May be used by any number of threads at once. Clients with equal trust share TLS sessions, so that a new
// one reconnects quickly.
class Client {
 public:
  explicit Client(Options options = {});
  ~Client();

  // Returns as soon as the answer's header is there and the request's body was sent or refused. Errors read
  // `GET "https://host/path": <cause>`, with the password of the URL masked, and after a redirect without its
  // query.
  Result<Response> Send(const Context& ctx, Request request);

  void CloseIdle();

 private:
  Result<Response> sendOnce(const Context& ctx, const Request& request);
  const Options options_;
  std::shared_ptr<Connections> connections_;
};

}  // namespace http
