// What is checked before a request goes out, and where a redirect may take it.
#include "base/http/http.h"
#include "base/http/transfer.h"
#include "base/text.h"

namespace http {

Client::Client(Options options)
    : options_(std::move(options)), connections_(std::make_shared<Connections>(options_)) {}
Client::~Client() = default;
void Client::CloseIdle() { connections_->Clear(); }

namespace {

Status checkHeaders(const Headers& headers) {
  for (const auto& [name, value] : headers) {
    if (name.empty() || name.find_first_of(std::string_view("\r\n\0 :;", 6)) != name.npos)
      return Errorf("invalid header field name {}", Quote(name));
    if (value.find_first_of(std::string_view("\r\n\0", 3)) != value.npos)
      return Errorf("invalid header field value for {}", Quote(name));  // the value may be a secret
  }
  return {};
}

bool sameOrigin(const Url& a, const Url& b) {
  return a.scheme == b.scheme && a.Hostname() == b.Hostname() && a.Port() == b.Port();
}

}  // namespace

Result<Response> Client::sendOnce(const Context& ctx, const Request& request) {
  const Url& url = request.url;
  if (url.scheme != "http" && url.scheme != "https")
    return Errorf("unsupported protocol scheme {}", Quote(url.scheme));
  if (url.host.empty()) return Errorf("no host in request URL");
  TRY(checkHeaders(request.headers));
  TRY(ctx.Check());
  return Exchange(ctx, connections_, options_, request);
}

Result<Response> Client::Send(const Context& ctx, Request request) {
  constexpr int kMostRedirects = 10;
  for (int redirects = 0;; ++redirects) {
    Response response = TRY(sendOnce(ctx, request), "{} {}", request.method, Quote(request.url.Redacted()));
    const int status = response.status;
    const std::string location = response.headers.Get("Location");
    const bool redirect = status == 301 || status == 302 || status == 303 || status == 307 || status == 308;
    if (!options_.follow_redirects || !redirect || location.empty()) return response;
    if (status >= 307 && request.stream) return response;

    const Url next = TRY(request.url.Resolve(location), "{} {}: failed to parse Location header {}",
                         request.method, Quote(request.url.Redacted()), Quote(location));
    if (redirects == kMostRedirects)
      return Errorf("{} {}: stopped after {} redirects", request.method, Quote(next.Redacted()),
                    kMostRedirects);
    if (!sameOrigin(next, request.url)) {
      for (const char* secret : {"Authorization", "Cookie", "Proxy-Authorization", "WWW-Authenticate"})
        request.headers.Remove(secret);
    }
    if (status < 307 && request.method != "GET" && request.method != "HEAD") {
      request.method = "GET";
      request.text.reset();
      request.stream = nullptr;
      for (const char* about : {"Content-Type", "Content-Length", "Content-Encoding"})
        request.headers.Remove(about);
    }
    request.url = next;
  }
}

}  // namespace http
