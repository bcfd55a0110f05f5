/*
 * Splits URLs into parts, puts them together again, resolves references and handles query
 * parameters. User and password are stored unescaped and escaped again on output, whereas path,
 * query and fragment stay as written, so their escapes are not applied twice. Parsing goes from
 * the outside in: fragment, query, scheme, authority, and what is left is the path. Text for
 * messages goes through RedactUrl or Redacted, which put a fixed mask in place of a password.
 */
#include "base/url.h"

#include <algorithm>

#include "base/text.h"

namespace {

constexpr std::string_view kUnreserved = "-._~";
bool letter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
bool digit(char c) { return c >= '0' && c <= '9'; }

// Where the port begins in a host with an optional port: its colon, or npos.
size_t portColon(std::string_view host) {
  const size_t colon = host.rfind(':');
  // A bracket behind the last colon means that the colon belongs to an IPv6 address: "[::1]" has
  // no port, "[::1]:80" has its colon at 5.
  return colon == host.npos || host.find(']', colon) != host.npos ? host.npos : colon;
}

Result<std::string> checkedHost(std::string_view host) {
  const size_t colon = portColon(host);
  const std::string_view name = host.substr(0, colon);
  if (colon != host.npos) {
    const std::string_view port = host.substr(colon + 1);
    // An empty port passes, as in "host:"; Port then falls back to the scheme's default.
    if (!std::all_of(port.begin(), port.end(), digit))
      return Errorf("invalid port {} after host", Quote(host.substr(colon)));
  }
  const bool bracketed = name.starts_with('[') && name.ends_with(']');
  const std::string_view inner = bracketed ? name.substr(1, name.size() - 2) : name;
  for (const char c : inner) {
    // Bytes beyond ASCII are let through. A colon is allowed only within brackets, so "a:b:80"
    // fails on the name "a:b".
    if (!letter(c) && !digit(c) && static_cast<unsigned char>(c) < 0x80 &&
        std::string_view("-._~!$&'()*+,;=%").find(c) == std::string_view::npos && !(bracketed && c == ':'))
      return Errorf("invalid character {} in host name", Quote(std::string_view(&c, 1)));
  }
  return ToLower(host);
}

// Removes "." and ".." as they are resolved, RFC 3986 5.2.4.
std::string withoutDots(std::string_view path) {
  // "/a/b/../c/." keeps a and c and ends in a dot part, which gives "/a/c/". A ".." with nothing
  // left to remove is dropped. Empty parts are kept, which preserves double slashes and a slash at
  // the end.
  std::vector<std::string_view> kept;
  const bool rooted = path.starts_with('/');
  if (rooted) path.remove_prefix(1);
  bool directory = false;  // whether the result ends with a slash
  while (true) {
    const CutResult cut = Cut(path, "/");
    directory = cut.before == "." || cut.before == "..";
    if (cut.before == "..") {
      if (!kept.empty()) kept.pop_back();
    } else if (cut.before != ".") {
      kept.push_back(cut.before);
    }
    if (!cut.found) break;
    path = cut.after;
  }
  std::string out;
  for (const std::string_view part : kept) {
    if (rooted || !out.empty()) out += '/';
    out += part;
  }
  if (directory) out += '/';
  return out.empty() && rooted ? "/" : out;
}

Result<Url> parse(std::string_view text) {
  Url url;
  for (const char c : text) {
    if (static_cast<unsigned char>(c) < 0x20 || c == 0x7f) return Errorf("invalid control character in URL");
  }
  // The fragment goes first because a "?" behind "#" belongs to it: "a?b#c?d" has the query "b"
  // and the fragment "c?d".
  if (const CutResult cut = Cut(text, "#"); cut.found) text = cut.before, url.fragment = cut.after;
  if (const CutResult cut = Cut(text, "?"); cut.found) text = cut.before, url.query = cut.after;

  const size_t colon = text.find(':');
  // A colon ends a scheme only if no slash stands before it; without a slash, find gives npos,
  // which is greater than any position.
  if (colon != text.npos && text.find('/') > colon) {
    const std::string_view scheme = text.substr(0, colon);
    if (scheme.empty()) return Errorf("missing protocol scheme");
    if (!letter(scheme[0]) || !std::all_of(scheme.begin(), scheme.end(), [](char c) {
          return letter(c) || digit(c) || c == '+' || c == '-' || c == '.';
        }))
      return Errorf("first path segment in URL cannot contain colon");
    url.scheme = ToLower(scheme);
    text.remove_prefix(colon + 1);
  }
  if (text.starts_with("//")) {
    text.remove_prefix(2);
    std::string_view authority = text.substr(0, text.find('/'));
    text.remove_prefix(authority.size());
    // The last "@" counts, so "u:p@q@host" has the password "p@q". A password is set only if there
    // is a colon: "u:@host" has an empty one, "u@host" has none.
    if (const size_t at = authority.rfind('@'); at != authority.npos) {
      const CutResult info = Cut(authority.substr(0, at), ":");
      url.user = TRY(UrlUnescape(info.before));
      if (info.found) url.password = Secret(TRY(UrlUnescape(info.after)));
      authority.remove_prefix(at + 1);
    }
    url.host = TRY(checkedHost(authority));
  }
  // Only checks the escapes; the result is dropped and the path stays escaped, since %2F and a
  // slash mean different things.
  TRY(UrlUnescape(text));
  url.path = text;
  return url;
}

}  // namespace

Result<Url> Url::Parse(std::string_view text) {
  auto url = parse(text);
  if (url) return url;
  return Errorf("parse {}: {}", Quote(RedactUrl(text)), Wrap(url.error()));
}

std::string RedactUrl(std::string_view text) {
  // Calls parse rather than Url::Parse, which itself calls RedactUrl on failure and would recurse
  // without end.
  if (const auto url = parse(text)) return url->password ? url->Redacted() : std::string(text);
  const size_t at = text.rfind('@');
  const size_t start = text.find("//");
  if (at == text.npos || start == text.npos || start > at) return std::string(text);
  return fmt::format("{}//xxxxx{}", text.substr(0, start), text.substr(at));
}

namespace {
// `password` is written as given, so callers pass it escaped or masked; it appears only if the URL
// has one.
std::string assemble(const Url& url, std::string_view password) {
  std::string out;
  if (!url.scheme.empty()) out = url.scheme + ":";
  if (!url.host.empty() || url.HasUser() || (!url.scheme.empty() && url.path.starts_with('/'))) {
    out += "//";
    if (url.HasUser()) {
      out += UrlEscape(url.user);
      if (url.password) out += ':', out += password;
      out += '@';
    }
    out += url.host;
  }
  for (const char c : url.path) {  // blanks and bytes beyond ASCII may not stand in a request
    if (c == ' ' || static_cast<unsigned char>(c) >= 0x80)
      out += UrlEscape(std::string_view(&c, 1));
    else
      out += c;
  }
  if (!url.query.empty()) out += '?', out += ReplaceAll(url.query, " ", "+");
  if (!url.fragment.empty()) out += '#', out += url.fragment;
  return out;
}
}  // namespace

std::string Url::String() const { return assemble(*this, password ? UrlEscape(password->Reveal()) : ""); }
std::string Url::Redacted() const {
  Url shown = *this;
  // An empty query is written without its "?", so nothing shows that one was left out.
  if (secret_query) shown.query.clear();
  return assemble(shown, "xxxxx");
}

std::string Url::Hostname() const {
  std::string_view name = std::string_view(host).substr(0, portColon(host));
  if (name.starts_with('[') && name.ends_with(']')) name = name.substr(1, name.size() - 2);
  return std::string(name);
}

std::string Url::Port() const {
  const size_t colon = portColon(host);
  if (colon != host.npos && colon + 1 < host.size()) return host.substr(colon + 1);
  // Comparing with lower case is enough for parsed URLs, whose scheme was lowered in parse.
  return scheme == "https" ? "443" : scheme == "http" ? "80" : "";
}

// The reference wins from its first given part on: with a scheme it stands alone, with a host it
// borrows only the scheme, otherwise user, password and host come from here too. The fragment is
// the reference's own.
Result<Url> Url::Resolve(std::string_view reference) const {
  Url to = TRY(Parse(reference));
  to.secret_query = secret_query;
  if (!to.scheme.empty()) {
    to.path = withoutDots(to.path);
    return to;
  }
  to.scheme = scheme;
  if (!to.host.empty() || to.HasUser()) {
    to.path = withoutDots(to.path);
    return to;
  }
  to.user = user, to.password = password, to.host = host;
  if (to.path.empty()) {
    to.path = path;
    if (to.query.empty()) to.query = query;
  } else if (to.path.starts_with('/')) {
    to.path = withoutDots(to.path);
  } else {
    // Keeps the path up to its last slash: "c" against "/a/b" gives "/a/c", and "../c" gives "/c".
    const std::string base = path.empty() ? "/" : path.substr(0, path.rfind('/') + 1);
    to.path = withoutDots(base + to.path);
  }
  return to;
}

UrlValues UrlValues::Parse(std::string_view query) {
  UrlValues values;
  const auto plain = [](std::string_view text) {
    // Plus signs turn into blanks before unescaping, so that "%2B" remains a plus. A value with a
    // broken escape is kept as it stands after this step.
    const std::string spaced = ReplaceAll(std::string(text), "+", " ");
    return UrlUnescape(spaced).value_or(spaced);
  };
  for (const std::string& part : Split(query, "&")) {
    // Splitting comes before unescaping, so "%26" and "%3D" can stand for "&" and "=" inside a
    // value.
    const CutResult pair = Cut(part, "=");
    if (!part.empty()) values.Add(plain(pair.before), plain(pair.after));
  }
  return values;
}

// Removes all values of the name and appends the new one at the end.
void UrlValues::Set(const std::string& name, std::string value) {
  std::erase_if(values_, [&](const auto& v) { return v.first == name; });
  Add(name, std::move(value));
}

std::string UrlValues::Get(std::string_view name) const {
  for (const auto& [n, value] : values_) {
    if (n == name) return value;
  }
  return "";
}

std::string UrlValues::Encode() const {
  auto sorted = values_;
  // Stable, so several values of one name keep the order in which they were added.
  std::stable_sort(sorted.begin(), sorted.end(), [](auto& a, auto& b) { return a.first < b.first; });
  std::string out;
  for (const auto& [name, value] : sorted) {
    if (!out.empty()) out += '&';
    // UrlEscape leaves blanks alone here and turns a real plus into %2B, so "a b+c" becomes
    // "a+b%2Bc" and Parse can reverse it.
    out += ReplaceAll(UrlEscape(name, " "), " ", "+") + "=" + ReplaceAll(UrlEscape(value, " "), " ", "+");
  }
  return out;
}

std::string UrlEscape(std::string_view text, std::string_view keep) {
  std::string out;
  for (const char c : text) {
    if (letter(c) || digit(c) || kUnreserved.find(c) != kUnreserved.npos || keep.find(c) != keep.npos)
      out += c;
    else
      out += fmt::format("%{:02X}", static_cast<unsigned char>(c));
  }
  return out;
}

Result<std::string> UrlUnescape(std::string_view text) {
  std::string out;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] != '%') {
      out += text[i];
      continue;
    }
    // Two characters must follow the percent sign; a plus is left alone, as it means a blank only
    // in queries.
    const auto byte = text.size() - i > 2 ? FromHex(text.substr(i + 1, 2)) : Errorf("");
    if (!byte) return Errorf("invalid URL escape {}", Quote(text.substr(i, 3)));
    out += *byte;
    i += 2;
  }
  return out;
}
