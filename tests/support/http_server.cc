/*
 * Runs an HTTP/1.1 server on loopback or a Unix socket for tests, optionally with TLS, whose
 * answers are scripted down to how the connection ends. The constructor listens and starts a task
 * that accepts; each connection is then served by a task of its own, which reads a request, looks
 * up its route, records it, and writes the answer. Tests add routes and read the records from
 * other threads, so mutex_ guards the routes, the requests and the open descriptors. It is
 * released before a handler runs. The rest makes certificates and answers to range requests.
 */
#include "tests/support/http_server.h"

#include <arpa/inet.h>
#include <linux/sockios.h>
#include <netinet/tcp.h>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstring>
#include <thread>

#include "base/crypto.h"
#include "base/text.h"

namespace http {

namespace {

// The memory belongs to the BIO, so the text is copied out before that is freed.
std::string contents(const crypto::Bio& bio) {
  char* data;
  const long size = BIO_get_mem_data(bio.get(), &data);
  return std::string(data, static_cast<size_t>(size));
}

// The BIO refers to the text without copying it, so the text has to outlive it. In the two
// functions below it does, as the BIO is a temporary there.
crypto::Bio reading(const std::string& text) {
  return crypto::Bio(BIO_new_mem_buf(text.data(), static_cast<int>(text.size())));
}

crypto::Certificate readCertificate(const std::string& pem) {
  return crypto::Certificate(PEM_read_bio_X509(reading(pem).get(), nullptr, nullptr, nullptr));
}

crypto::Key readKey(const std::string& pem) {
  return crypto::Key(PEM_read_bio_PrivateKey(reading(pem).get(), nullptr, nullptr, nullptr));
}

// A client without a certificate has the empty name.
std::string commonName(X509* x509) {
  char text[256] = "";
  if (x509) X509_NAME_get_text_by_NID(X509_get_subject_name(x509), NID_commonName, text, sizeof(text));
  return text;
}

}  // namespace

// Without an issuer the certificate is signed by its own key and may act as a CA; with one it is
// signed by the issuer's key and may not. `names` must have at least one entry, since the first
// becomes the common name.
TestCertificate MakeTestCertificate(const std::vector<std::string>& names, const TestCertificate* issuer) {
  // Starts from the clock so that separate runs of a test do not begin with the same serial
  // number, and is atomic so that threads may make certificates at once.
  static std::atomic<long> serial = time(nullptr);
  const crypto::Key key(EVP_EC_gen("P-256"));
  const crypto::Certificate certificate(X509_new());
  X509* x509 = certificate.get();
  // Versions count from zero, so 2 means version 3, the first to have extensions.
  X509_set_version(x509, 2);
  ASN1_INTEGER_set(X509_get_serialNumber(x509), ++serial);
  X509_gmtime_adj(X509_getm_notBefore(x509), -86400);
  X509_gmtime_adj(X509_getm_notAfter(x509), 86400);
  X509_set_pubkey(x509, key.get());
  X509_NAME* subject = X509_get_subject_name(x509);
  X509_NAME_add_entry_by_txt(subject, "CN", MBSTRING_UTF8,
                             reinterpret_cast<const unsigned char*>(names[0].c_str()), -1, -1, 0);
  X509_set_issuer_name(x509,
                       issuer ? X509_get_subject_name(readCertificate(issuer->certificate).get()) : subject);
  std::vector<std::string> alternatives;
  for (const std::string& name : names) {
    in_addr address;
    alternatives.push_back((inet_pton(AF_INET, name.c_str(), &address) == 1 ? "IP:" : "DNS:") + name);
  }
  const auto extend = [x509](int nid, const std::string& value) {
    X509_EXTENSION* extension = X509V3_EXT_conf_nid(nullptr, nullptr, nid, value.c_str());
    // The certificate gets its own copy of the extension, so this one still has to be freed.
    X509_add_ext(x509, extension, -1);
    X509_EXTENSION_free(extension);
  };
  extend(NID_subject_alt_name, Join(alternatives, ","));
  extend(NID_basic_constraints, issuer ? "critical,CA:FALSE" : "critical,CA:TRUE");
  // The signature covers all the fields above, so whatever is set has to be set before this.
  X509_sign(x509, issuer ? readKey(issuer->key).get() : key.get(), EVP_sha256());

  const crypto::Bio certificate_pem(BIO_new(BIO_s_mem())), key_pem(BIO_new(BIO_s_mem()));
  PEM_write_bio_X509(certificate_pem.get(), x509);
  PEM_write_bio_PrivateKey(key_pem.get(), key.get(), nullptr, nullptr, 0, nullptr, nullptr);
  return {.certificate = contents(certificate_pem), .key = contents(key_pem)};
}

// One connection, in the clear or under TLS, with what was read too much.
struct TestServer::Connection {
  int fd;
  SSL* ssl = nullptr;
  std::string pending = "";

  // Waits for at least one more byte. False means that the client has left or that the connection
  // failed.
  bool Fill() {
    char buffer[65536];
    const ssize_t n = ssl ? SSL_read(ssl, buffer, sizeof(buffer)) : read(fd, buffer, sizeof(buffer));
    if (n > 0) pending.append(buffer, static_cast<size_t>(n));
    return n > 0;
  }
  bool Write(std::string_view data) {
    while (!data.empty()) {
      // SSL_write takes its size as an int, so long data goes out in pieces of at most 1 MiB. For
      // a plain socket MSG_NOSIGNAL makes a client that left an error instead of a signal that
      // ends the test.
      const size_t piece = std::min<size_t>(data.size(), 1 << 20);
      const ssize_t n = ssl ? SSL_write(ssl, data.data(), static_cast<int>(piece))
                            : send(fd, data.data(), piece, MSG_NOSIGNAL);
      if (n <= 0) return false;
      data.remove_prefix(static_cast<size_t>(n));
    }
    return true;
  }
  // The text up to and without the next line end.
  std::optional<std::string> Line() {
    size_t end;
    while ((end = pending.find("\r\n")) == pending.npos) {
      if (!Fill()) return std::nullopt;
    }
    std::string line = pending.substr(0, end);
    // Drops the line end too, but keeps what was read after it, which may already be the body or
    // the next request.
    pending.erase(0, end + 2);
    return line;
  }
  // Appends exactly `size` bytes to `to`, from `pending` first. On failure `to` keeps what has
  // arrived so far.
  bool Take(size_t size, std::string& to) {
    while (size > 0) {
      if (pending.empty() && !Fill()) return false;
      const size_t n = std::min(size, pending.size());
      to.append(pending, 0, n);
      pending.erase(0, n);
      size -= n;
    }
    return true;
  }
};

TestServer::TestServer(Options options) : options_(std::move(options)) {
  if (options_.tls) {
    own_ = options_.certificate ? *options_.certificate : MakeTestCertificate({"localhost", "127.0.0.1"});
    SSL_CTX* tls = SSL_CTX_new(TLS_server_method());
    SSL_CTX_use_certificate(tls, readCertificate(own_.certificate).get());
    SSL_CTX_use_PrivateKey(tls, readKey(own_.key).get());
    // OpenSSL needs this context to resume sessions when client certificates are requested.
    SSL_CTX_set_session_id_context(tls, reinterpret_cast<const unsigned char*>("test"), 4);
    if (!options_.client_roots.empty()) {
      std::string_view rest = options_.client_roots;
      constexpr std::string_view kEnd = "-----END CERTIFICATE-----";
      // The roots are one text with several certificates, and each turn takes it up to the next
      // end marker. The store and the list of names do not need `root` to live on.
      while (rest.find(kEnd) != rest.npos) {
        const size_t size = rest.find(kEnd) + kEnd.size();
        const crypto::Certificate root = readCertificate(std::string(rest.substr(0, size)));
        X509_STORE_add_cert(SSL_CTX_get_cert_store(tls), root.get());
        SSL_CTX_add_client_CA(tls, root.get());
        rest.remove_prefix(size);
      }
      // A certificate is asked for but not demanded: a client without one is served and has an
      // empty name in its requests, while one that does not verify fails the handshake.
      SSL_CTX_set_verify(tls, SSL_VERIFY_PEER, nullptr);
    }
    tls_ = tls;
  }

  if (options_.unix_socket.empty()) {
    listener_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof(address);
    // The port is still zero, so the system picks a free one, which getsockname then reports.
    if (bind(listener_, reinterpret_cast<sockaddr*>(&address), size) != 0) Panic("test server: bind");
    getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size);
    port_ = ntohs(address.sin_port);
  } else {
    listener_ = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    strncpy(address.sun_path, options_.unix_socket.c_str(), sizeof(address.sun_path) - 1);
    if (bind(listener_, reinterpret_cast<sockaddr*>(&address), sizeof(address)) != 0)
      Panic("test server: bind");
  }
  // Listening starts before the constructor returns, so a client may connect at once, even if the
  // task has not run yet.
  listen(listener_, 64);
  acceptor_ = Task([this]() -> Status {
    accept();
    return {};
  });
}

// The order matters. Under the lock the flag keeps accept() from taking on more, and the shutdowns
// wake the tasks that wait for their clients. connections_ is cleared only after the acceptor has
// ended, as that adds to it, and the listener and the TLS context go last, when nothing uses them.
TestServer::~TestServer() {
  {
    std::lock_guard lock(mutex_);
    closing_ = true;
    for (const int fd : open_) shutdown(fd, SHUT_RDWR);
  }
  shutdown(listener_, SHUT_RDWR);
  static_cast<void>(acceptor_.Join());
  connections_.clear();
  close(listener_);
  if (tls_) SSL_CTX_free(static_cast<SSL_CTX*>(tls_));
  if (!options_.unix_socket.empty()) unlink(options_.unix_socket.c_str());
}

// Gives the answers in turn and then repeats the last: with two of them, a third request gets the
// second again. The list must not be empty. The counter is shared because route() hands out copies
// of the handler, which have to go on counting together.
void TestServer::On(const std::string& line, std::vector<TestAnswer> answers) {
  auto next = std::make_shared<std::atomic<size_t>>(0);
  On(line, [answers = std::move(answers), next](const TestRequest&) {
    return answers[std::min(next->fetch_add(1), answers.size() - 1)];
  });
}

void TestServer::On(const std::string& line, Handler handler) {
  std::lock_guard lock(mutex_);
  routes_[line] = {std::move(handler), true};
}

// Answers as soon as the headers are in, without reading the body, and the connection ends after
// the answer.
void TestServer::OnHeader(const std::string& line, TestAnswer answer) {
  std::lock_guard lock(mutex_);
  routes_[line] = {[answer](const TestRequest&) { return answer; }, false};
}

std::string TestServer::Host() const { return fmt::format("127.0.0.1:{}", port_); }
Url TestServer::At(const std::string& path) const {
  return *Url::Parse((options_.tls ? "https://" : "http://") + Host() + path);
}

std::vector<TestRequest> TestServer::Requests() const {
  std::lock_guard lock(mutex_);
  return requests_;
}

size_t TestServer::Open() const {
  std::lock_guard lock(mutex_);
  return open_.size();
}

std::vector<std::string> TestServer::Lines() const {
  std::vector<std::string> lines;
  for (const TestRequest& request : Requests()) lines.push_back(request.method + " " + request.target);
  return lines;
}

void TestServer::accept() {
  for (int number = 1;; ++number) {
    const int fd = accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC);
    std::lock_guard lock(mutex_);
    if (closing_ || fd < 0) {
      if (fd >= 0) close(fd);
      return;
    }
    const int on = 1;
    setsockopt(fd, IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on));
    open_.push_back(fd);
    connections_.emplace_back([this, fd, number]() -> Status {
      serve(fd, number);
      // Removing and closing happen under one lock. Otherwise the destructor could shut down a
      // number that is closed already and perhaps in use for something else.
      std::lock_guard lock(mutex_);
      std::erase(open_, fd);
      close(fd);
      return {};
    });
  }
}

TestServer::Route TestServer::route(const TestRequest& request) {
  const std::string line = request.method + " " + request.target;
  Route found{[](const TestRequest&) { return TestAnswer{.status = 404, .body = "nothing here"}; }, true};
  std::lock_guard lock(mutex_);
  if (const auto exact = routes_.find(line); exact != routes_.end()) return exact->second;
  size_t best = 0;
  for (const auto& [pattern, candidate] : routes_) {
    if (pattern.ends_with('*') && pattern.size() > best &&
        line.starts_with(std::string_view(pattern).substr(0, pattern.size() - 1)))
      best = pattern.size(), found = candidate;
  }
  return found;
}

void TestServer::serve(int fd, int number) {
  Connection connection{fd};
  crypto::Owner<SSL, SSL_free> ssl;
  std::string certificate;
  if (tls_) {
    ssl.reset(SSL_new(static_cast<SSL_CTX*>(tls_)));
    SSL_set_fd(ssl.get(), fd);
    // A failed handshake ends the connection without a record among the requests. The errors are
    // cleared because OpenSSL keeps them for the thread, where they could confuse later calls.
    if (SSL_accept(ssl.get()) != 1) return ERR_clear_error();
    connection.ssl = ssl.get();
    certificate = commonName(SSL_get0_peer_certificate(ssl.get()));
  }

  while (true) {
    TestRequest request;
    request.connection = number;
    request.certificate = certificate;
    request.resumed = connection.ssl && SSL_session_reused(connection.ssl);
    if (connection.pending.empty() && !connection.Fill()) return;
    if (connection.pending[0] == '\x16') {  // a client that wants TLS
      connection.Write("HTTP/1.0 400 Bad Request\r\n\r\nThis server speaks plain HTTP.\n");
      return;
    }
    const auto first = connection.Line();
    if (!first) return;
    const auto words = Split(*first, " ");
    request.method = words[0];
    request.target = words.size() > 1 ? words[1] : "";
    while (const auto line = connection.Line()) {
      if (line->empty()) break;
      const CutResult field = Cut(*line, ":");
      request.headers.Add(std::string(field.before), std::string(TrimSpace(field.after)));
    }
    // Chunked bodies are read up to the chunk of size zero, with the line end after each one. A
    // request without a usable Content-Length counts as having no body.
    const auto readBody = [&]() -> bool {
      if (EqualFold(request.headers.Get("Transfer-Encoding"), "chunked")) {
        while (true) {
          const auto line = connection.Line();
          const auto size =
              line ? ParseInteger<size_t>(*line, 16) : Result<size_t>(Errorf("the client left"));
          if (!size || !connection.Take(*size, request.body) || !connection.Line()) return false;
          if (*size == 0) return true;
        }
      }
      const auto size = ParseInteger<size_t>(request.headers.Get("Content-Length"));
      return !size || connection.Take(*size, request.body);
    };
    const Route route = this->route(request);
    request.complete = route.reads_body && readBody();
    {
      std::lock_guard lock(mutex_);
      // Recorded before the answer is written, so a client that has its answer finds the request
      // in Requests(). Incomplete ones are recorded too, with what arrived of their body.
      requests_.push_back(request);
    }
    if (route.reads_body && !request.complete) return;
    const TestAnswer answer = route.handler(request);

    std::string text = answer.raw;
    if (text.empty()) {
      text = fmt::format("HTTP/1.1 {} {}\r\n", answer.status, StatusPhrase(answer.status));
      for (const auto& [name, value] : answer.headers) text += name + ": " + value + "\r\n";
      if (!answer.headers.Has("Content-Length") && !answer.headers.Has("Transfer-Encoding") &&
          answer.status != 204 && answer.status != 304)
        text += fmt::format("Content-Length: {}\r\n", answer.body.size());
      text += "\r\n";
      // Content-Length above is that of the whole body, so `cut` makes an answer shorter than it
      // claims. HEAD gets the same headers without a body.
      if (request.method != "HEAD") text += answer.body.substr(0, answer.cut.value_or(answer.body.size()));
    }
    if (!connection.Write(text)) return;
    if (!answer.late.empty()) {
      // The pause lets the client see the first part before the late one arrives.
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
      if (!connection.Write(answer.late)) return;
    }

    char discarded[65536];
    switch (answer.then) {
      case Then::kKeep:
        // Another request can follow only if this one was read to its end and answered in full.
        // After an unread body, the next bytes would be taken for a request line.
        if (route.reads_body && !answer.cut) continue;
        if (connection.ssl) SSL_shutdown(connection.ssl);
        shutdown(fd, SHUT_WR);  // the client shall not be reset before it has seen the answer
        while (read(fd, discarded, sizeof(discarded)) > 0) {
        }
        return;
      case Then::kClose:
        if (connection.ssl) SSL_shutdown(connection.ssl);
        return;
      case Then::kCut:
        return;
      case Then::kReset: {
        // A reset discards what is still under way.
        for (int unsent = 1; ioctl(fd, SIOCOUTQ, &unsent) == 0 && unsent > 0;) usleep(200);
        // With a linger time of zero, the close that follows in the connection's task sends a
        // reset. The loop before it waits until the client's side has acknowledged all that was
        // sent.
        const linger now{1, 0};
        setsockopt(fd, SOL_SOCKET, SO_LINGER, &now, sizeof(now));
        return;
      }
      case Then::kStall: {
        while (read(fd, discarded, sizeof(discarded)) > 0) {
        }
        return;
      }
      // Ends the sending side but reads nothing more. The poll asks for no events, so it returns
      // only on a hangup or an error.
      case Then::kAbandon: {
        shutdown(fd, SHUT_WR);
        pollfd ended{fd, 0, 0};
        poll(&ended, 1, -1);
        return;
      }
      case Then::kBadRecord: {
        // The header of a TLS record that announces 48 bytes, followed by 48 that were never
        // encrypted. It goes directly to the socket, past OpenSSL, so the client receives a record
        // that it cannot decrypt.
        const std::string garbage = std::string("\x17\x03\x03\x00\x30", 5) + std::string(0x30, 'x');
        send(fd, garbage.data(), garbage.size(), MSG_NOSIGNAL);
        while (connection.Fill()) {
        }
        return;
      }
    }
  }
}

// Of ten bytes, "bytes=4-" gives 206 with "bytes 4-9/10", and an end beyond the content is lowered
// to the last byte. "bytes=10-" starts after it and gives 416. Without such a header the whole
// content is the answer.
TestAnswer RangeAnswer(const TestRequest& request, const std::string& content) {
  const std::string range = request.headers.Get("Range");
  if (!range.starts_with("bytes=")) return {.body = content};
  const CutResult ends = Cut(std::string_view(range).substr(6), "-");
  const size_t first = ParseInteger<size_t>(ends.before).value_or(0);
  const size_t last =
      std::min(ParseInteger<size_t>(ends.after).value_or(content.size() - 1), content.size() - 1);
  if (first > last) return {.status = 416};
  return {.status = 206,
          .headers = {{"Content-Range", fmt::format("bytes {}-{}/{}", first, last, content.size())}},
          .body = content.substr(first, last - first + 1)};
}

// The server is gone at the end of the statement, so the port is free again when it is returned,
// and nothing reserves it from then on.
std::string FreePort() {
  const std::string host = TestServer().Host();
  return host.substr(host.find(':') + 1);
}

}  // namespace http
