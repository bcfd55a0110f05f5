/*
 * Receives the code that an OpenID provider sends back through the user's browser. Open takes a
 * port on the loopback interface, Address gives the redirect address for it, and WaitForCode then
 * runs one poll loop over the listener, the program that opens the browser and the browser's
 * connections. Each complete request goes to codeIn, which answers it with a small page and says
 * whether to go on waiting, to fail or to return the code.
 */
#include "image/signature/sigstore/redirect.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <optional>
#include <vector>

#include "base/poll.h"
#include "base/text.h"
#include "base/url.h"

namespace signature::sigstore {

namespace {

constexpr std::string_view kPath = "/auth/callback";
// It is compared after a piece has been added, so a request can grow to this plus one buffer
// before it is dropped.
constexpr size_t kMostRequest = 64 << 10;

// Title and text go into the page as they are, so they must be fixed HTML text, never something
// out of a request.
void answer(int connection, std::string_view status, std::string_view title, std::string_view text) {
  const std::string page = fmt::format(
      "<!DOCTYPE html>\n<html lang=\"en\"><head><meta charset=\"utf-8\"><title>{0}</title></head>\n"
      "<body><h1>{0}</h1><p>{1}</p></body></html>\n",
      title, text);
  // Whether the browser still listens changes nothing.
  (void)WriteAll(connection, fmt::format("HTTP/1.1 {}\r\nContent-Type: text/html; charset=utf-8\r\n"
                                         "Content-Length: {}\r\nCache-Control: no-store\r\nConnection: "
                                         "close\r\n\r\n{}",
                                         status, page.size(), page));
}

// The code in a request of the browser, if it is the one that is waited for.
Result<std::optional<std::string>> codeIn(int connection, std::string_view request,
                                          const std::string& state) {
  // From "GET /auth/callback?code=c&state=s HTTP/1.1" the second word is cut at "?" into the path
  // and the query. A line of one word gives an empty target, which ends in the 404.
  const std::vector<std::string> line = Split(Cut(request, "\r\n").before, " ");
  const CutResult target = Cut(line.size() > 1 ? std::string_view(line[1]) : "", "?");
  if (line[0] != "GET" || target.before != kPath) {
    answer(connection, "404 Not Found", "Not found", "There is nothing here.");
    return std::nullopt;
  }
  const UrlValues values = UrlValues::Parse(target.after);
  // The state comes before error and code, so that an answer to another login can neither fail
  // this one nor slip a code into it.
  if (values.Get("state") != state) {
    answer(connection, "400 Bad Request", "Wrong login", "This answer belongs to another login.");
    return std::nullopt;
  }
  if (const std::string error = values.Get("error"); !error.empty()) {
    answer(connection, "200 OK", "Login failed", "You can close this window.");
    const std::string description = values.Get("error_description");
    return Error::Of(LoginRefused{error + (description.empty() ? "" : ": " + description)});
  }
  const std::string code = values.Get("code");
  if (code.empty()) {
    answer(connection, "400 Bad Request", "Wrong login", "This answer has no code.");
    return std::nullopt;
  }
  answer(connection, "200 OK", "Login successful", "You can close this window.");
  return code;
}

struct Connection {
  Fd socket;
  std::string request;
};

}  // namespace

Result<RedirectListener> RedirectListener::Open() {
  Fd listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t size = sizeof address;
  auto* const any = reinterpret_cast<sockaddr*>(&address);
  // The port in the address is zero, so the system picks a free one, and getsockname then writes
  // it into the same structure. The chain stops at the first failure, which keeps errno that of
  // the failed call.
  if (!listener || bind(listener.Get(), any, size) != 0 || listen(listener.Get(), 8) != 0 ||
      getsockname(listener.Get(), any, &size) != 0) {
    return MakeSystemError(errno, "listen");
  }
  return RedirectListener(std::move(listener), ntohs(address.sin_port));
}

std::string RedirectListener::Address() const { return fmt::format("http://localhost:{}{}", port_, kPath); }

// Browsers open connections that they may need later, so several are served side by side.
Result<std::string> RedirectListener::WaitForCode(const Context& ctx, const std::string& state,
                                                  Process& opener) const {
  const Poller poller(ctx);
  std::vector<Connection> connections;
  bool opened = false;
  while (true) {
    // The first two places are fixed, so connection i is at i + 2. Once the opener has ended, its
    // place holds -1, which poll ignores; an ended process would otherwise wake the loop again and
    // again.
    std::vector<pollfd> waiting{{socket_.Get(), POLLIN, 0}, {opened ? -1 : opener.Handle(), POLLIN, 0}};
    for (const Connection& c : connections) waiting.push_back({c.socket.Get(), POLLIN, 0});
    TRY(poller.Wait(waiting));

    if (!opened && opener.Ended()) {
      TRY(opener.Wait(ctx), "opening the browser");
      opened = true;
    }
    // Going backwards, an erased connection moves only those already visited, so the indexes still
    // match the places in waiting.
    for (size_t i = connections.size(); i-- > 0;) {
      if (waiting[i + 2].revents == 0) continue;
      Connection& c = connections[i];
      char buffer[4096];
      const ssize_t count = recv(c.socket.Get(), buffer, sizeof buffer, MSG_DONTWAIT);
      if (count > 0) c.request.append(buffer, static_cast<size_t>(count));
      const bool whole = c.request.find("\r\n\r\n") != std::string::npos;
      if (whole) {
        if (auto code = TRY(codeIn(c.socket.Get(), c.request, state))) return *code;
      }
      // A connection serves one request. It is also closed when the browser hangs up, when reading
      // fails or when the request grows too long.
      if (whole || count <= 0 || c.request.size() > kMostRequest) {
        connections.erase(connections.begin() + static_cast<ptrdiff_t>(i));
      }
    }
    // This is tried in every round, even if no one has called. The listener doesn't block, so it
    // then returns at once without a connection. Coming last, it adds no connection that lacks a
    // place in waiting.
    Fd accepted(accept4(socket_.Get(), nullptr, nullptr, SOCK_CLOEXEC));
    if (accepted) connections.push_back({std::move(accepted), ""});
  }
}

}  // namespace signature::sigstore
