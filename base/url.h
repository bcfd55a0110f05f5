// Addresses as they stand in requests, redirects and configuration files. The parts are kept as they were
// written (still escaped), so that String() gives back what was parsed; only the scheme and the host become
// lower case.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/error.h"
#include "base/secret.h"

struct Url {
  std::string scheme;
  std::string user;                // unescaped, as `password`
  std::optional<Secret> password;  // absent and empty differ: "user@" and "user:@"
  std::string host;      // with its port, an IPv6 address in brackets; empty in "file:///x" and "/x"
  std::string path;      // begins with '/' when there is a host, or is empty
  std::string query;     // without '?'
  std::string fragment;  // without '#'
  // Whoever knows the query may read what lies there, as in many a redirect. So it is with every address that
  // is resolved against this one.
  bool secret_query = false;

  // An absolute address or a reference relative to one. Refuses control characters, blanks in the host, ports
  // that are no numbers and broken escapes: `parse "http://a:b": invalid port ":b" after host`.
  static Result<Url> Parse(std::string_view text);

  std::string String() const;  // with the password: for requests only
  // With "xxxxx" in place of the password and without a secret query: for people.
  std::string Redacted() const;
  bool HasUser() const { return !user.empty() || password; }

  std::string Hostname() const;  // the host without port and brackets
  std::string Port() const;      // as written, else the scheme's own ("443", "80"), else empty

  // The address that `reference` means when it stands in a document at this address.
  Result<Url> Resolve(std::string_view reference) const;
};

// What a user wrote where an address belongs, with its password masked: also when it is none.
std::string RedactUrl(std::string_view text);

// The parameters of a query or of a form, in their order.
class UrlValues {
 public:
  // Escapes that are broken stay as they are.
  static UrlValues Parse(std::string_view query);
  void Add(std::string name, std::string value) { values_.emplace_back(std::move(name), std::move(value)); }
  void Set(const std::string& name, std::string value);  // in place of all earlier values of the name
  std::string Get(std::string_view name) const;          // the first value; empty when there is none
  // Names in byte order, the values of one name in the order in which they were added.
  std::string Encode() const;

 private:
  std::vector<std::pair<std::string, std::string>> values_;
};

// Everything but letters, digits and -._~ as %XX; `keep` names further characters that stay ("/" for a path).
std::string UrlEscape(std::string_view text, std::string_view keep = "");
Result<std::string> UrlUnescape(std::string_view text);
