// Every transfer has a libcurl "multi" handle of its own, which holds this one transfer and the connection it
// used, and the thread that wants the bytes runs it. Idle handles wait in a pool of ours, by the server they
// lead to. (libcurl can share connections between threads only when one thread drives them all, and then that
// thread's decryption is the limit of everything.) What is shared are TLS sessions and looked-up names.
#include "base/http/transfer.h"

#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "base/http/proxy.h"
#include "base/http/supply.h"
#include "base/limits.h"
#include "base/text.h"

namespace http {

// ---- Failures ----

namespace {

struct TransferFailure {
  Failure kind;
  std::string text;
  std::string Message() const { return text; }
};

Error fail(Failure kind, std::string text, std::vector<Error> causes = {}) {
  return Error::Of(TransferFailure{kind, std::move(text)}, std::move(causes));
}

// The proxy in "Failed to connect to 127.0.0.1 port 3128 after 0 ms: ...": whoever reads the error sees only
// the address behind it, and the proxy comes from an environment that may not be his.
std::string proxyIn(std::string_view text) {
  const std::string_view address = Cut(Cut(text, "connect to ").after, " after ").before;
  return fmt::format("the proxy{}{}", address.empty() ? "" : " ", address);
}

// The library reports a broken connection under one code, whatever broke it; under TLS only its text tells
// more.
Error transferError(CURLcode code, std::string text, int number, bool through_proxy) {
  if (text.empty()) text = curl().easy_strerror(code);
  const auto says = [&text](std::string_view part) { return text.find(part) != text.npos; };
  const auto ended = [&text] {
    return fail(Failure::kPrematureEnd, "unexpected end of data: " + text, {ErrUnexpectedEnd});
  };
  switch (code) {
    case CURLE_PARTIAL_FILE:
    case CURLE_GOT_NOTHING:
      return ended();
    case CURLE_RECV_ERROR:
    case CURLE_SEND_ERROR:
    case CURLE_SEND_FAIL_REWIND:
    case CURLE_SSL_CONNECT_ERROR:
      if (says("wrong version number") || says("packet length too long"))
        return fail(Failure::kTls, "the server does not speak TLS on this port (" + text + ")");
      if (says("unexpected eof")) return ended();
      if (number == ECONNRESET || number == EPIPE || says("errno 104") || says("errno 32") ||
          says("reset by peer") || says("Broken pipe") || code == CURLE_SEND_FAIL_REWIND) {
        const Error reset = MakeSystemError(ECONNRESET);
        return fail(Failure::kReset, reset.Message(), {reset});
      }
      // The other end left without a word in the middle of the handshake.
      if (says("SSL_ERROR_SYSCALL")) return ended();
      return fail(says("SSL") || code == CURLE_SSL_CONNECT_ERROR ? Failure::kTls : Failure::kOther, text);
    case CURLE_OPERATION_TIMEDOUT:
      return fail(Failure::kTimeout, text, {MakeSystemError(ETIMEDOUT)});
    case CURLE_COULDNT_CONNECT:
    case CURLE_COULDNT_RESOLVE_HOST:
    case CURLE_COULDNT_RESOLVE_PROXY:
      if (number == 0) return fail(Failure::kConnect, text);
      if (code != CURLE_COULDNT_CONNECT) return fail(Failure::kConnect, text, {MakeSystemError(number)});
      return fail(number == ETIMEDOUT ? Failure::kTimeout : Failure::kConnect,
                  fmt::format("could not connect{}: {}", through_proxy ? " to " + proxyIn(text) : "",
                              ErrnoText(number)),
                  {MakeSystemError(number)});
    case CURLE_PEER_FAILED_VERIFICATION:
    case CURLE_SSL_CERTPROBLEM:
    case CURLE_SSL_CIPHER:
    case CURLE_SSL_ISSUER_ERROR:
    case CURLE_SSL_SHUTDOWN_FAILED:
      return fail(Failure::kTls, text);
    default:
      return fail(Failure::kOther, text);
  }
}

}  // namespace

Failure FailureOf(const Error& error) {
  const auto* failure = error.As<TransferFailure>();
  return failure ? failure->kind : Failure::kNone;
}

// ---- Transfers ----

namespace {

constexpr size_t kReceive = 256 << 10;  // per system call
constexpr size_t kRecord = 16 << 10;    // the most that one TLS record holds
constexpr size_t kSend = 512 << 10;
// So much of an upload is kept, in case an idle connection turns out to be dead.
constexpr int64_t kReplay = 1 << 20;
constexpr size_t kWorthReading = 64 << 10;  // the rest of an answer, rather than opening another connection

std::string routeTo(const Url& url) { return url.scheme + "://" + url.Hostname() + " " + url.Port(); }

class Transfer : public Body {
 public:
  Transfer(const Context& ctx, std::shared_ptr<Connections> connections, const Options& options,
           const Request& request, const Proxy& proxy);
  ~Transfer() override;

  // Sends the request and returns when the answer's header is complete.
  Status Send();
  void Describe(Response& response) {
    response.status = status_;
    response.status_text = status_text_;
    response.headers = std::move(headers_);
  }

  Result<size_t> Read(std::span<char> buffer) override;
  const Headers& Trailers() const override { return trailers_; }

 private:
  struct Wake {
    CURLM* multi;
    void operator()() const { curl().multi_wakeup(multi); }
  };

  template <class T>
  void set(CURLoption option, T value) {
    curl().easy_setopt(lane_->easy, option, value);
  }
  void prepareConnection(const Options& options, const Proxy& proxy);
  void prepareHeader();
  void prepareContent();
  void prepareCallbacks();
  void startSupply();
  void endSupply();
  bool starved() const;
  bool serverHasLeft() const;
  Status perform();
  Status wait();
  void pause(bool receive, bool send);
  Status finish(CURLcode code);
  bool restart();
  void release();

  size_t onHeader(std::string_view line);
  size_t onBody(std::string_view data);
  size_t onSend(std::span<char> room);
  Result<size_t> readSource(std::span<char> room);
  bool answerMayWait() const;
  size_t given(std::span<char> data);
  int onRewind();

  const Context ctx_;
  const std::shared_ptr<Connections> connections_;
  std::unique_ptr<Lane> lane_;  // until the transfer has ended
  std::optional<std::stop_callback<Wake>> wake_;
  curl_slist* lines_ = nullptr;
  char error_text_[CURL_ERROR_SIZE] = "";
  const std::string proxy_;    // its address; empty: none
  std::vector<Error> failed_;  // none or one

  // The request.
  const Request* request_;  // until Send returns
  std::unique_ptr<StringReader> text_;
  Reader* source_ = nullptr;
  std::optional<Supply> supply_;  // reads the source, if that can be interrupted
  std::string unsent_;            // taken from the source but not yet by the library
  int64_t content_size_ = 0;      // -1: not known
  int64_t read_size_ = 0;         // taken from the source
  int64_t sent_size_ = 0;
  std::string replay_;  // all of that, while it is not too much
  int pauses_ = 0;
  bool restarted_ = false;
  bool sent_ = true;
  bool send_paused_ = false;
  std::vector<Error> source_failed_;
  std::optional<Clock::time_point> lookup_;  // when the last one began
  std::chrono::milliseconds tls_timeout_;
  std::optional<Clock::time_point> handshake_;  // when it began, if its time is limited

  // The answer.
  int status_ = 0;
  std::string status_text_;
  Headers headers_, trailers_;
  size_t header_size_ = 0;
  bool answered_ = false;
  bool discard_ = false;
  bool receive_paused_ = false;
  size_t piece_ = kReceive;  // the most that arrives at once
  std::span<char> room_;     // of the Read that is running
  size_t filled_ = 0;
  std::string held_;  // received while nobody read, or beyond what the reader had room for
  size_t held_taken_ = 0;
};

Transfer::Transfer(const Context& ctx, std::shared_ptr<Connections> connections, const Options& options,
                   const Request& request, const Proxy& proxy)
    : ctx_(ctx),
      connections_(std::move(connections)),
      lane_(connections_->Take(routeTo(request.url))),
      proxy_(proxy.address),
      request_(&request),
      tls_timeout_(options.tls_timeout) {
  if (request.url.scheme == "https") piece_ = kRecord;
  curl().easy_reset(lane_->easy);
  prepareConnection(options, proxy);
  prepareHeader();
  prepareContent();
  prepareCallbacks();
  curl().multi_add_handle(lane_->multi, lane_->easy);
  wake_.emplace(ctx_.Token(), Wake{lane_->multi});
}

void Transfer::prepareConnection(const Options& options, const Proxy& proxy) {
  connections_->GetTrust().Apply(lane_->easy);
  set(CURLOPT_PROTOCOLS_STR, "http,https");
  set(CURLOPT_NOSIGNAL, 1L);
  set(CURLOPT_QUICK_EXIT, 1L);  // a transfer that ends does not wait for a silent name server
  set(CURLOPT_PATH_AS_IS, 1L);
  set(CURLOPT_ERRORBUFFER, error_text_);
  set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
  set(CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(options.connect_timeout.count()));
  set(CURLOPT_MAXAGE_CONN, static_cast<long>(options.idle_timeout.count()));
  set(CURLOPT_TCP_KEEPALIVE, 1L);
  set(CURLOPT_TCP_KEEPIDLE, 30L);
  set(CURLOPT_TCP_KEEPINTVL, 30L);
  set(CURLOPT_BUFFERSIZE, static_cast<long>(kReceive));
  set(CURLOPT_UPLOAD_BUFFERSIZE, static_cast<long>(kSend));
  set(CURLOPT_HTTP_VERSION, options.version == Version::k1   ? CURL_HTTP_VERSION_1_1
                            : options.version == Version::k2 ? CURL_HTTP_VERSION_2TLS
                                                             : CURL_HTTP_VERSION_2_PRIOR_KNOWLEDGE);
  if (!options.unix_socket.empty()) set(CURLOPT_UNIX_SOCKET_PATH, options.unix_socket.c_str());
  set(CURLOPT_PROXY, proxy.address.c_str());
  if (!proxy.credentials.Empty()) set(CURLOPT_PROXYUSERPWD, proxy.credentials.Reveal().c_str());
  set(CURLOPT_NOPROXY, "");
}

void Transfer::prepareHeader() {
  Url url = request_->url;
  url.user.clear(), url.password.reset(), url.fragment.clear();
  set(CURLOPT_URL, url.String().c_str());

  const auto line = [this](const std::string& text) { lines_ = curl().slist_append(lines_, text.c_str()); };
  if (request_->url.HasUser() && !request_->headers.Has("Authorization")) {
    const auto& password = request_->url.password;
    line("Authorization: Basic " +
         Base64(request_->url.user + ":" + (password ? password->Reveal() : std::string())));
  }
  for (const auto& [name, value] : request_->headers) line(value.empty() ? name + ";" : name + ": " + value);
  for (const char* unasked : {"Accept", "Expect"}) {
    if (!request_->headers.Has(unasked)) line(std::string(unasked) + ":");
  }
  set(CURLOPT_HTTPHEADER, lines_);
}

void Transfer::prepareContent() {
  const std::string& method = request_->method;
  const bool content = request_->text || request_->stream;
  if (method == "HEAD") {
    set(CURLOPT_NOBODY, 1L);
  } else if (content || method == "POST" || method == "PUT" || method == "PATCH") {
    content_size_ = request_->stream ? request_->stream_size
                    : request_->text ? static_cast<int64_t>(request_->text->size())
                                     : 0;
    set(CURLOPT_UPLOAD, 1L);
    set(CURLOPT_CUSTOMREQUEST, method.c_str());
    set(CURLOPT_INFILESIZE_LARGE, static_cast<curl_off_t>(content_size_));
    if (request_->text) text_ = std::make_unique<StringReader>(*request_->text);
    source_ = request_->text ? text_.get() : request_->stream;
    sent_ = content_size_ == 0;
  } else {
    set(CURLOPT_HTTPGET, 1L);
    if (method != "GET") set(CURLOPT_CUSTOMREQUEST, method.c_str());
  }
}

void Transfer::prepareCallbacks() {
  using Call = size_t (*)(char*, size_t, size_t, void*);
  for (const CURLoption data : {CURLOPT_HEADERDATA, CURLOPT_WRITEDATA, CURLOPT_READDATA, CURLOPT_SEEKDATA,
                                CURLOPT_RESOLVER_START_DATA, CURLOPT_OPENSOCKETDATA, CURLOPT_SSL_CTX_DATA})
    set(data, static_cast<void*>(this));
  set(CURLOPT_HEADERFUNCTION, static_cast<Call>([](char* data, size_t, size_t n, void* self) {
        return static_cast<Transfer*>(self)->onHeader({data, n});
      }));
  set(CURLOPT_WRITEFUNCTION, static_cast<Call>([](char* data, size_t, size_t n, void* self) {
        return static_cast<Transfer*>(self)->onBody({data, n});
      }));
  set(CURLOPT_READFUNCTION, static_cast<Call>([](char* data, size_t size, size_t n, void* self) {
        return static_cast<Transfer*>(self)->onSend({data, size * n});
      }));
  set(
      CURLOPT_SEEKFUNCTION,
      +[](void* self, curl_off_t, int) { return static_cast<Transfer*>(self)->onRewind(); });
  set(
      CURLOPT_RESOLVER_START_FUNCTION, +[](void*, void*, void* self) {
        static_cast<Transfer*>(self)->lookup_ = Clock::now();
        return 0;
      });
  set(
      CURLOPT_OPENSOCKETFUNCTION, +[](void* self, curlsocktype, curl_sockaddr* address) {
        auto* transfer = static_cast<Transfer*>(self);
        const int fd = socket(address->family, address->socktype | SOCK_CLOEXEC, address->protocol);
        if (fd >= 0) transfer->lane_->sockets.push_back(fd);
        return fd;
      });
  set(
      CURLOPT_SSL_CTX_FUNCTION, +[](CURL*, void* connection, void* self) {
        auto* transfer = static_cast<Transfer*>(self);
        // A proxy may have a handshake of its own, and the server behind it none.
        if (!transfer->proxy_.starts_with("https:")) transfer->handshake_ = Clock::now();
        transfer->connections_->GetTrust().Prepare(static_cast<SSL_CTX*>(connection));
        return CURLE_OK;
      });
  // The connection outlives the transfer that opened it, so this one belongs to the lane.
  set(CURLOPT_CLOSESOCKETDATA, static_cast<void*>(lane_.get()));
  set(
      CURLOPT_CLOSESOCKETFUNCTION, +[](void* lane, curl_socket_t fd) {
        std::erase(static_cast<Lane*>(lane)->sockets, fd);
        return close(fd);
      });
}

Transfer::~Transfer() {
  if (lane_ && answered_ && !ctx_.Ended()) {
    discard_ = true;
    filled_ = 0;
    const auto until = Clock::now() + std::chrono::milliseconds(20);
    pause(false, false);
    while (lane_ && filled_ < kWorthReading && Clock::now() < until && perform()) {
      if (lane_) curl().multi_poll(lane_->multi, nullptr, 0, 5, nullptr);
    }
  }
  if (lane_) {
    wake_.reset();
    curl().multi_remove_handle(lane_->multi, lane_->easy);
    lane_.reset();
  }
  curl().slist_free_all(lines_);
}

Status Transfer::Send() {
  if (source_ && content_size_ == 0) {  // the library would not look at it
    char none;
    TRY(readSource({&none, 1}));
  }
  if (!sent_ && request_->interrupt_stream) startSupply();
  Status status;
  const auto over = [&] { return !status || !lane_ || (answered_ && (sent_ || status_ >= 300)); };
  while (!over()) {
    status = perform();
    if (over()) break;
    if (send_paused_ && !starved()) {  // there is more, or the answer that seemed to wait has been looked at
      pause(receive_paused_, false);
    } else if (send_paused_ && serverHasLeft()) {
      status = finish(CURLE_GOT_NOTHING);
    } else {
      status = wait();
    }
  }
  if (supply_) endSupply();
  source_ = nullptr;
  request_ = nullptr;
  // An answer that broke off behind its header is one: its reader gets what there is, and then the error.
  if (answered_ && source_failed_.empty()) return {};
  return status;
}

// Without a thread the source is read as any other.
void Transfer::startSupply() {
  supply_.emplace([this](std::span<char> room) { return readSource(room); }, Wake{lane_->multi});
  if (!supply_->Started()) supply_.reset();
}

void Transfer::endSupply() {
  if (!answered_ || status_ >= 400) request_->interrupt_stream();
  supply_.reset();
}

// Whether nothing can be sent until the source has given more.
bool Transfer::starved() const { return supply_ && unsent_.empty() && !supply_->Ready(); }

// And all that it sent has been read. The library does not end a transfer for that while there is more to
// send, even when the source gives nothing or the server takes nothing.
bool Transfer::serverHasLeft() const {
  if (lane_->sockets.empty()) return false;
  pollfd connection{lane_->sockets.back(), POLLRDHUP, 0};
  int unread = 0;
  return poll(&connection, 1, 0) > 0 && ioctl(connection.fd, FIONREAD, &unread) == 0 && unread == 0;
}

// Stops and continues the directions; the library only knows both at once.
void Transfer::pause(bool receive, bool send) {
  if (!lane_ || (receive == receive_paused_ && send == send_paused_)) return;
  receive_paused_ = receive, send_paused_ = send;
  curl().easy_pause(lane_->easy, (receive ? CURLPAUSE_RECV : 0) | (send ? CURLPAUSE_SEND : 0));
}

// Does what can be done at once.
Status Transfer::perform() {
  if (const Status ended = ctx_.Check(); !ended) return failed_.push_back(ended.error()), ended;
  int running = 0;
  const CURLMcode code = curl().multi_perform(lane_->multi, &running);
  if (code != CURLM_OK) return failed_.emplace_back(curl().multi_strerror(code)), failed_[0];
  int left;
  while (const CURLMsg* message = curl().multi_info_read(lane_->multi, &left)) {
    if (message->msg == CURLMSG_DONE) return finish(message->data.result);
  }
  return {};
}

// Waits until something can be done.
Status Transfer::wait() {
  auto until = Clock::now() + std::chrono::seconds(source_ ? 1 : 60);  // see serverHasLeft
  if (ctx_.Deadline()) until = std::min(until, *ctx_.Deadline());
  curl_off_t secured = 0;
  if (!answered_ && handshake_) curl().easy_getinfo(lane_->easy, CURLINFO_APPCONNECT_TIME_T, &secured);
  if (!answered_ && handshake_ && secured == 0) {
    if (Clock::now() >= *handshake_ + tls_timeout_) {
      failed_.push_back(fail(Failure::kTimeout, "TLS handshake timeout", {MakeSystemError(ETIMEDOUT)}));
      return failed_[0];
    }
    until = std::min(until, *handshake_ + tls_timeout_);
  }
  auto left = std::chrono::ceil<std::chrono::milliseconds>(until - Clock::now()).count();
  // The library looks at the next address of a server only when it is called after the last one has failed,
  // and does not say so.
  if (!answered_) left = std::min<int64_t>(left, 1000);
  if (left > 0) curl().multi_poll(lane_->multi, nullptr, 0, static_cast<int>(left), nullptr);
  // Nothing has moved. A server that has answered may still take what there is to send.
  if (!answered_ && Clock::now() >= until && serverHasLeft()) return finish(CURLE_GOT_NOTHING);
  return {};
}

// The library is done with the transfer; its connection can serve the next one.
Status Transfer::finish(CURLcode code) {
  const bool broken = code == CURLE_SEND_ERROR || code == CURLE_RECV_ERROR || code == CURLE_GOT_NOTHING ||
                      code == CURLE_SEND_FAIL_REWIND;
  if (broken && restart()) return {};
  long number = 0;
  curl().easy_getinfo(lane_->easy, CURLINFO_OS_ERRNO, &number);
  // The library does not say whether a name is unknown or its server was silent, which may pass. The time
  // does: a silent server is given a second at least.
  if (code == CURLE_COULDNT_RESOLVE_HOST || code == CURLE_COULDNT_RESOLVE_PROXY)
    number = lookup_ && Clock::now() - *lookup_ >= std::chrono::seconds(1) ? ETIMEDOUT : 0;
  release();
  if (!source_failed_.empty()) {
    failed_.push_back(source_failed_[0]);
  } else if (code != CURLE_OK) {
    failed_.push_back(transferError(code, error_text_, static_cast<int>(number), !proxy_.empty()));
  } else if (!answered_) {
    failed_.push_back(transferError(CURLE_GOT_NOTHING, error_text_, 0, !proxy_.empty()));
  } else {
    return {};
  }
  return failed_[0];
}

// A server may close an idle connection in the very moment in which it is used again. Then nothing has come
// back, and the request is sent once more over a new one.
bool Transfer::restart() {
  long opened = 0;
  curl().easy_getinfo(lane_->easy, CURLINFO_NUM_CONNECTS, &opened);
  if (opened > 0 || header_size_ > 0 || restarted_ || !source_failed_.empty() ||
      onRewind() != CURL_SEEKFUNC_OK)
    return false;
  restarted_ = true;
  send_paused_ = false;
  curl().multi_remove_handle(lane_->multi, lane_->easy);
  set(CURLOPT_FRESH_CONNECT, 1L);
  curl().multi_add_handle(lane_->multi, lane_->easy);
  return true;
}

void Transfer::release() {
  if (supply_) supply_->Stop();
  wake_.reset();
  curl().multi_remove_handle(lane_->multi, lane_->easy);
  if (lane_->sockets.empty())
    lane_.reset();
  else
    connections_->Return(std::move(lane_));
}

Result<size_t> Transfer::Read(std::span<char> buffer) {
  if (held_taken_ < held_.size()) {
    const size_t n = std::min(buffer.size(), held_.size() - held_taken_);
    std::memcpy(buffer.data(), held_.data() + held_taken_, n);
    held_taken_ += n;
    if (held_taken_ == held_.size()) held_.clear(), held_taken_ = 0;
    return n;
  }
  if (!failed_.empty()) return failed_[0];

  room_ = buffer;
  filled_ = 0;
  Status status;
  // What arrives at once is small under TLS: go on while there is room for another piece, and one is there.
  while (status && lane_ && (filled_ == 0 || room_.size() - filled_ >= piece_)) {
    const size_t before = filled_;
    pause(false, false);
    status = perform();
    if (!status || !lane_) break;
    if (filled_ == before) {
      if (filled_ > 0) break;
      status = wait();
    }
  }
  room_ = {};
  if (const size_t got = std::exchange(filled_, 0))
    return got;  // an error waits in failed_ for the next call
  if (!status) return status.error();
  return 0;
}

// ---- What the library calls ----

size_t Transfer::onHeader(std::string_view line) {
  const size_t taken = line.size();
  header_size_ += taken;
  if (header_size_ > static_cast<size_t>(limits::kHttpHeader)) return 0;
  while (!line.empty() && (line.back() == '\n' || line.back() == '\r')) line.remove_suffix(1);
  Headers& headers = answered_ ? trailers_ : headers_;
  if (!answered_ && line.starts_with("HTTP/")) {
    const std::string_view rest = TrimSpace(Cut(line, " ").after);
    headers_ = {};
    status_ = ParseInteger<int>(rest.substr(0, 3)).value_or(0);
    status_text_ = rest.size() > 3 ? std::string(rest) : fmt::format("{} {}", status_, StatusPhrase(status_));
  } else if (line.empty()) {
    if (status_ >= 200 || status_ == 101) answered_ = true;
  } else if (const CutResult field = Cut(line, ":"); field.found && line[0] != ' ' && line[0] != '\t') {
    headers.Add(std::string(field.before), std::string(TrimSpace(field.after)));
  }
  return taken;
}

size_t Transfer::onBody(std::string_view data) {
  if (discard_) return filled_ += data.size(), data.size();
  const size_t n = std::min(data.size(), room_.size() - filled_);
  if (n > 0) std::memcpy(room_.data() + filled_, data.data(), n);
  filled_ += n;
  held_.append(data.substr(n));
  // The library goes on for as long as there is something to receive. It may, until it could get more than
  // fits; and before anybody reads, a little is worth having, since most answers are small.
  const bool enough = room_.empty() ? held_.size() >= kReceive : room_.size() - filled_ < piece_;
  if (enough && !receive_paused_) pause(true, send_paused_);
  return data.size();
}

size_t Transfer::onSend(std::span<char> room) {
  if (!source_) return CURL_READFUNC_ABORT;
  if (starved()) return send_paused_ = true, CURL_READFUNC_PAUSE;
  if (unsent_.empty()) {
    const auto got = supply_ ? supply_->Read(room) : readSource(room);
    if (!got) return source_failed_.push_back(got.error()), CURL_READFUNC_ABORT;
    if (*got == 0) return sent_ = true, 0;
    if (!answerMayWait()) return given(room.first(*got));
    unsent_.assign(room.data(), *got);
  }
  // A server that answers early and closes the connection makes the next write fail, and the answer would be
  // lost: have the library read first. (What waits may as well be a part of the TLS protocol.)
  if (answerMayWait() && ++pauses_ < 10) return send_paused_ = true, CURL_READFUNC_PAUSE;
  pauses_ = 0;
  const size_t n = std::min(room.size(), unsent_.size());
  std::memcpy(room.data(), unsent_.data(), n);
  unsent_.erase(0, n);
  return given(room.first(n));
}

// The server counts what was announced: it waits for what is missing, and takes what is beyond for the next
// request. The end is read together with the last byte, since that is where a stream says that it was
// damaged.
Result<size_t> Transfer::readSource(std::span<char> room) {
  const size_t n = TRY(source_->Read(room));
  if (content_size_ < 0) return n;
  read_size_ += static_cast<int64_t>(n);
  if (n == 0 && read_size_ < content_size_)
    return Errorf("the content ended after {} of the {} bytes announced", read_size_, content_size_);
  char more;
  if (read_size_ > content_size_ || (read_size_ == content_size_ && TRY(source_->Read({&more, 1})) > 0))
    return Errorf("the content is longer than the {} bytes announced", content_size_);
  return n;
}

bool Transfer::answerMayWait() const {
  if (lane_->sockets.empty()) return false;
  pollfd connection{lane_->sockets.back(), POLLIN, 0};
  return poll(&connection, 1, 0) > 0;
}

size_t Transfer::given(std::span<char> data) {
  sent_size_ += static_cast<int64_t>(data.size());
  if (sent_size_ == content_size_) sent_ = true;
  if (text_ || sent_size_ <= kReplay)
    replay_.append(data.data(), data.size());
  else
    replay_.clear();
  return data.size();
}

int Transfer::onRewind() {
  if (sent_size_ != static_cast<int64_t>(replay_.size())) return CURL_SEEKFUNC_FAIL;
  unsent_.insert(0, replay_);
  replay_.clear();
  sent_size_ = 0;
  sent_ = content_size_ == 0;
  return CURL_SEEKFUNC_OK;
}

}  // namespace

Result<Response> Exchange(const Context& ctx, std::shared_ptr<Connections> connections,
                          const Options& options, const Request& request) {
  const Url& url = request.url;
  const Proxy proxy = TRY(ParseProxy(options.proxy && options.unix_socket.empty() ? options.proxy(url) : ""));
  auto transfer = std::make_unique<Transfer>(ctx, std::move(connections), options, request, proxy);
  TRY(transfer->Send());
  Response response;
  transfer->Describe(response);
  response.method = request.method;
  response.url = url;
  response.body = std::move(transfer);
  return response;
}

}  // namespace http
