// Large blobs come over connections that registries, proxies and home routers like to cut. Starting over
// would never finish, so the reader asks for the rest with a Range request; but a server that breaks every
// answer at once must not keep us busy for ever. So each resumption must be earned, by progress or by time.
#include "image/docker/body_reader.h"

#include <cmath>
#include <random>

#include "base/log.h"
#include "base/text.h"
#include "image/docker/client.h"
#include "image/docker/errors.h"

namespace docker {

using Clock = std::chrono::steady_clock;

namespace {

constexpr int64_t kEnoughProgress = 1 << 20;  // bytes since the last reconnection
constexpr double kEnoughTime = 60'000;        // ms since the last reconnection

// NaN stands for "has not happened yet". Comparisons with it are false, so the caller has to test
// for the missing time itself.
double millisecondsSinceOptional(Clock::time_point now, std::optional<Clock::time_point> then) {
  return then ? std::chrono::duration<double, std::milli>(now - *then).count() : std::nan("");
}
std::string milliseconds(double value) { return std::isnan(value) ? "NaN" : fmt::format("{:.3f}", value); }

// Hands on the bytes of one blob and hides cut connections from whoever reads. It keeps a
// reference to the client, which must outlive it.
class bodyReader : public Reader {
 public:
  bodyReader(const Context& ctx, dockerClient& client, std::string path, const Url& url,
             std::unique_ptr<http::Body> body)
      : ctx_(ctx),
        client_(client),
        path_(std::move(path)),
        log_url_(url.Redacted()),
        body_(std::move(body)) {}

  // Returns data or a final error; after a successful resumption the loop simply reads again, from
  // the new body.
  Result<size_t> Read(std::span<char> buffer) override {
    while (true) {
      if (!body_) {
        return Errorf("internal error: bodyReader.Read called on a closed object for {}", log_url_);
      }
      const auto n = body_->Read(buffer);
      if (n) {
        // Must match exactly what the caller has received, because a resumption asks for the bytes
        // from here on.
        offset_ += static_cast<int64_t>(*n);
        last_success_ = Clock::now();
        return *n;
      }
      const Error& error = n.error();
      // Only a connection that was cut is worth resuming. Other errors are returned at once, and
      // the body stays in place.
      if (!error.Is(ErrUnexpectedEnd) && error.Errno() != ECONNRESET) {
        LogDebug("Error reading blob body from {}: {} ({})", log_url_, error, Detail(error));
        return error;
      }
      // Permission comes before the old body is dropped. Once it is dropped and `reconnect` fails,
      // each later `Read` reports a closed object and does not try again.
      TRY(errorIfNotReconnecting(error));
      body_.reset();
      TRY(reconnect(error));
    }
  }

 private:
  Status errorIfNotReconnecting(const Error& error);
  Status reconnect(const Error& cause);

  const Context ctx_;
  dockerClient& client_;
  const std::string path_, log_url_;
  const Clock::time_point first_connection_ = Clock::now();
  std::unique_ptr<http::Body> body_;  // none after a resumption that failed
  int64_t offset_ = 0;                // bytes delivered
  // Before the first resumption, -1 makes the progress one byte too large: 1 at offset 0. That
  // does not matter, as the first resumption is allowed anyway.
  int64_t last_retry_offset_ = -1;
  // `last_retry_` takes part in the decision to resume; `last_success_`, like `first_connection_`,
  // is only reported.
  std::optional<Clock::time_point> last_retry_, last_success_;
};

// Success means that a resumption is allowed: after 1 MiB of progress, or if it is the first, or
// 60 seconds after the last. Say the last was at offset 5,000,000, ten seconds ago. A cut at
// 5,400,000 is final, with 400,000 bytes of progress; one at 6,100,000 is not, with 1,100,000.
Status bodyReader::errorIfNotReconnecting(const Error& error) {
  const auto now = Clock::now();
  const std::string total = milliseconds(millisecondsSinceOptional(now, first_connection_));
  const double since_retry = millisecondsSinceOptional(now, last_retry_);
  const std::string retry = milliseconds(since_retry);
  const std::string success = milliseconds(millisecondsSinceOptional(now, last_success_));
  LogDebug(
      "Reading blob body from {} failed ({}), decision inputs: total {} @{} ms, last retry {} @{} ms, last "
      "progress @{} ms",
      log_url_, Detail(error), offset_, total, last_retry_offset_, retry, success);
  const int64_t progress = offset_ - last_retry_offset_;
  if (progress >= kEnoughProgress) {
    // This test must come before the one for time: without an earlier resumption `since_retry` is
    // NaN, and the first cut would be refused.
    LogInfo("Reading blob body from {} failed ({}), reconnecting after {} bytes…", log_url_, error, progress);
  } else if (!last_retry_) {
    LogInfo("Reading blob body from {} failed ({}), reconnecting (first reconnection)…", log_url_, error);
  } else if (since_retry >= kEnoughTime) {
    LogInfo("Reading blob body from {} failed ({}), reconnecting after {} ms…", log_url_, error, retry);
  } else {
    LogDebug("Not reconnecting to {}: insufficient progress {} / time since last retry {} ms", log_url_,
             progress, retry);
    return Errorf("(heuristic tuning data: total {} @{} ms, last retry {} @{} ms, last progress @ {} ms): {}",
                  offset_, total, last_retry_offset_, retry, success, Wrap(error));
  }
  return {};
}

// Replaces the body with one that starts at `offset_`. The state changes only after every check
// has passed; each failure keeps the original cause in its message.
Status bodyReader::reconnect(const Error& cause) {
  // Not all clients at once, when a server comes back.
  static thread_local std::minstd_rand random(std::random_device{}());
  // Between 1 and 1.1 seconds.
  const std::chrono::microseconds pause(1'000'000 + random() % 100'000);
  static_cast<void>(ctx_.Sleep(pause));  // the request below fails when the context has ended
  // Offsets count from 0: after 4096 bytes, "bytes=4096-" asks for the first byte not yet
  // delivered and all that follow.
  auto response =
      client_.makeRequest(ctx_, path_, {.headers = {{"Range", fmt::format("bytes={}-", offset_)}}});
  if (!response) return Errorf("{} (while reconnecting: {})", Wrap(cause), response.error());
  // A 200 carries the blob from its beginning. Reading on from it would deliver the first
  // `offset_` bytes a second time.
  if (response->status == 200) {
    return Errorf("{} (after reconnecting, server did not process a Range: header, status {})", Wrap(cause),
                  response->status);
  }
  if (response->status != 206) {
    return Errorf("{} (after reconnecting, fetching blob: {})", Wrap(cause),
                  registryHTTPResponseToError(*response));
  }
  const auto range = parseContentRange(response->headers);
  if (!range) {
    return Errorf("{} (after reconnecting, invalid Content-Range header: {})", Wrap(cause), range.error());
  }
  // Another start would leave a gap or repeat bytes, and a range that stops early would look like
  // the end of the blob. `last` is inclusive: at offset 4096, 4096-9999/10000 passes, while
  // 4096-8191/10000 does not. A `complete` of -1 means that the total is unknown, and the end is
  // not checked.
  if (range->first != offset_ || (range->complete != -1 && range->complete - 1 != range->last)) {
    return Errorf("{} (after reconnecting at offset {}, got unexpected Content-Range {}-{}/{})", Wrap(cause),
                  offset_, range->first, range->last, range->complete);
  }
  LogDebug("Successfully reconnected to {}", log_url_);
  body_ = std::move(response->body);
  // Progress and time are counted anew from here, so the next resumption has to be earned again.
  last_retry_offset_ = offset_;
  last_retry_ = Clock::now();
  return {};
}

// Takes the digits at the front of `text` and removes them from it; on failure `text` is
// unchanged. Signs and spaces are not digits, so "-5" is an error.
Result<int64_t> parseDecimal(std::string_view& text) {
  const size_t size = std::min(text.size(), text.find_first_not_of("0123456789"));
  if (size == 0) return Errorf("missing decimal number");
  const int64_t number = TRY(ParseInteger<int64_t>(text.substr(0, size)), "parsing number");
  text.remove_prefix(size);
  return number;
}

Status parseExpectedChar(std::string_view& text, char expected) {
  if (!text.starts_with(expected)) return Errorf("missing expected '{}'", expected);
  text.remove_prefix(1);
  return {};
}

}  // namespace

Result<contentRange> parseContentRange(const http::Headers& headers) {
  const auto values = headers.Values("Content-Range");
  if (values.empty()) return Errorf("missing Content-Range: header");
  if (values.size() > 1) return Errorf("ambiguous Content-Range:, {} header values", values.size());
  const std::string quoted = Quote(values[0]);
  std::string_view rest = values[0];
  constexpr std::string_view kUnit = "bytes ";
  if (!rest.starts_with(kUnit))
    return Errorf("invalid Content-Range: {}, missing prefix {}", quoted, Quote(kUnit));
  rest.remove_prefix(kUnit.size());
  contentRange range;
  range.first = TRY(parseDecimal(rest), "invalid Content-Range: {}, parsing first-pos", quoted);
  TRY(parseExpectedChar(rest, '-'), "invalid Content-Range: {}", quoted);
  range.last = TRY(parseDecimal(rest), "invalid Content-Range: {}, parsing last-pos", quoted);
  TRY(parseExpectedChar(rest, '/'), "invalid Content-Range: {}", quoted);
  // `complete` is not assigned here and keeps its initial value.
  if (rest.starts_with('*'))
    rest.remove_prefix(1);
  else
    range.complete = TRY(parseDecimal(rest), "invalid Content-Range: {}, parsing complete-length", quoted);
  if (!rest.empty()) return Errorf("invalid Content-Range: {}, unexpected trailing content", quoted);
  return range;
}

// `body` must start at the first byte of the blob, since offsets are counted from 0. `path` is
// what a resumption requests again; the resolved URL serves only for messages.
Result<std::unique_ptr<Reader>> newBodyReader(const Context& ctx, dockerClient& client,
                                              const std::string& path, std::unique_ptr<http::Body> body) {
  const Url url = TRY(client.resolveRequestURL(path));
  return std::unique_ptr<Reader>(std::make_unique<bodyReader>(ctx, client, path, url, std::move(body)));
}

}  // namespace docker
