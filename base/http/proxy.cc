// Which proxy the environment names for an address, and how to reach it.
#include "base/http/proxy.h"

#include <arpa/inet.h>

#include <algorithm>

#include "base/environment.h"
#include "base/http/http.h"
#include "base/text.h"

namespace http {

namespace {

std::string environment(const char* upper, const char* lower) {
  const std::string value = Getenv(upper);
  return value.empty() ? Getenv(lower) : value;
}

// An address in 16 bytes, IPv4 ones mapped into IPv6; empty when the text is none.
std::string addressBytes(const std::string& text) {
  char bytes[16] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, '\xff', '\xff'};
  if (inet_pton(AF_INET, text.c_str(), bytes + 12) == 1 || inet_pton(AF_INET6, text.c_str(), bytes) == 1)
    return std::string(bytes, sizeof(bytes));
  return "";
}

bool insideRange(const std::string& address, const std::string& range) {
  const CutResult cut = Cut(range, "/");
  const std::string network = addressBytes(std::string(cut.before));
  const auto prefix = ParseInteger<unsigned>(cut.after);
  if (address.empty() || network.empty() || !cut.found || !prefix) return false;
  const unsigned bits = *prefix + (cut.before.find(':') == std::string_view::npos ? 96 : 0);
  if (bits > 128) return false;
  for (unsigned i = 0; i < bits; ++i) {
    if ((address[i / 8] ^ network[i / 8]) & (0x80 >> (i % 8))) return false;
  }
  return true;
}

// Whether an entry of NO_PROXY covers the address: "*", an address or a range of them, a name with all that
// ends in it (".name": only those), each with or without a port.
bool covers(std::string entry, const Url& url) {
  const std::string host = ToLower(url.Hostname());
  const std::string address = addressBytes(host);
  if (entry == "*" || insideRange(address, entry)) return true;
  if (!address.empty() && addressBytes(entry) == address) return true;
  if (const size_t colon = entry.rfind(':'); colon != entry.npos && addressBytes(entry).empty()) {
    if (entry.substr(colon + 1) != url.Port()) return false;
    entry.resize(colon);
    if (entry.starts_with('[') && entry.ends_with(']')) entry = entry.substr(1, entry.size() - 2);
    if (!address.empty()) return addressBytes(entry) == address;
  }
  if (entry.empty() || !address.empty()) return false;
  entry = ToLower(entry);
  if (entry.starts_with("*.")) entry.erase(0, 1);
  return entry.starts_with('.') ? host.ends_with(entry) : host == entry || host.ends_with("." + entry);
}

// A part of the credentials in its escaped form. People write them either way.
std::string escaped(std::string_view text) {
  return UrlEscape(UrlUnescape(text).value_or(std::string(text)));
}

}  // namespace

Result<Proxy> ParseProxy(std::string_view text) {
  if (text.empty()) return Proxy();
  std::string scheme = "http";
  if (const CutResult cut = Cut(text, "://"); cut.found && cut.before.find(':') == text.npos)
    scheme = ToLower(cut.before), text = cut.after;
  Proxy proxy;
  if (const size_t at = text.rfind('@'); at != text.npos) {
    const CutResult user = Cut(text.substr(0, at), ":");
    proxy.credentials = Secret(escaped(user.before) + ":" + escaped(user.after));
    text.remove_prefix(at + 1);
  }

  const std::string shown =
      Quote(fmt::format("{}://{}{}", scheme, proxy.credentials.Empty() ? "" : "xxxxx@", text));
  constexpr std::string_view kSchemes[] = {"http", "https", "socks4", "socks4a", "socks5", "socks5h"};
  if (std::ranges::count(kSchemes, scheme) == 0)
    return Errorf("unsupported scheme in the proxy address {}", shown);
  const auto url = Url::Parse(fmt::format("{}://{}", scheme, text));
  if (!url || url->Hostname().empty()) return Errorf("invalid proxy address {}", shown);
  const std::string host = url->Hostname(), port = url->Port().empty() ? "1080" : url->Port();  // SOCKS
  proxy.address =
      fmt::format("{}://{}:{}", scheme, host.find(':') == host.npos ? host : "[" + host + "]", port);
  return proxy;
}

std::string ProxyFromEnvironment(const Url& url) {
  const bool tls = url.scheme == "https";
  // A web server passes the header "Proxy:" of a stranger's request to its programs as HTTP_PROXY.
  const bool untrusted = !tls && getenv("REQUEST_METHOD");
  const std::string proxy = tls         ? environment("HTTPS_PROXY", "https_proxy")
                            : untrusted ? environment("http_proxy", "http_proxy")
                                        : environment("HTTP_PROXY", "http_proxy");
  const std::string host = ToLower(url.Hostname());
  if (proxy.empty() || host == "localhost" || insideRange(addressBytes(host), "127.0.0.0/8") || host == "::1")
    return "";
  for (const std::string& entry : Split(environment("NO_PROXY", "no_proxy"), ",")) {
    if (covers(std::string(TrimSpace(entry)), url)) return "";
  }
  return proxy;
}

}  // namespace http
