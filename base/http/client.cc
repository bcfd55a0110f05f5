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

// Whether an answer with this status has the same request sent to another address.
bool redirects(int status, const Request& request) {
  if (status == 307 || status == 308) return !request.stream;
  return status >= 301 && status <= 303 && (request.method == "GET" || request.method == "HEAD");
}

}  // namespace

Result<Response> Client::sendOnce(const Context& ctx, const Request& request) {
  const Url& url = request.url;
  if (url.scheme != "http" && url.scheme != "https")
    return Errorf("unsupported protocol scheme {}", Quote(url.scheme));
  if (url.host.empty()) return Errorf("no host in request URL");
  TRY(checkHeaders(request.headers));
  TRY(ctx.Check());
  TRY(LoadCurl());
  return Exchange(ctx, connections_, options_, request);
}

Result<Response> Client::Send(const Context& ctx, Request request) {
  constexpr int kMostRedirects = 10;
  for (int followed = 0;; ++followed) {
    Response response = TRY(sendOnce(ctx, request), "{} {}", request.method, Quote(request.url.Redacted()));
    const std::string location = response.headers.Get("Location");
    if (!options_.follow_redirects || location.empty() || !redirects(response.status, request))
      return response;

    Result<Url> next = request.url.Resolve(location);
    if (!next) {  // its error shows the whole address
      return Errorf("{} {}: failed to parse Location header {}", request.method,
                    Quote(request.url.Redacted()), Quote(Cut(RedactUrl(location), "?").before));
    }
    next->secret_query = true;
    if (followed == kMostRedirects)
      return Errorf("{} {}: stopped after {} redirects", request.method, Quote(next->Redacted()),
                    kMostRedirects);
    if (!sameOrigin(*next, request.url)) {
      if (request.secret_text) {
        return Errorf("{} {}: not following a redirect to {} with credentials", request.method,
                      Quote(request.url.Redacted()), Quote(next->Redacted()));
      }
      for (const char* secret : {"Authorization", "Cookie", "Proxy-Authorization", "WWW-Authenticate"})
        request.headers.Remove(secret);
    }
    request.url = *std::move(next);
  }
}

}  // namespace http
