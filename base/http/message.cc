// Headers and status lines.
#include <algorithm>
#include <map>

#include "base/http/http.h"
#include "base/text.h"

namespace http {

namespace {
// Header names are case-insensitive in HTTP. Every lookup in Headers here compares through this,
// so "content-length" finds "Content-Length".
bool sameName(std::string_view a, std::string_view b) { return ToLower(a) == ToLower(b); }
}  // namespace

// Drops all lines of that name, so a repeated header leaves none behind. Without a match nothing
// changes.
void Headers::Remove(std::string_view name) {
  std::erase_if(lines_, [&](const auto& line) { return sameName(line.first, name); });
}

// Tells a header with an empty value from a missing one, which Get cannot: both give "" there.
bool Headers::Has(std::string_view name) const {
  return std::any_of(begin(), end(), [&](const auto& line) { return sameName(line.first, name); });
}

// Of a repeated header only the first line counts; Values has the rest.
std::string Headers::Get(std::string_view name) const {
  const auto line = std::find_if(begin(), end(), [&](const auto& l) { return sameName(l.first, name); });
  return line == end() ? "" : line->second;
}

// One element for each line, in their order and not split at commas. Empty when there is no such
// header.
std::vector<std::string> Headers::Values(std::string_view name) const {
  std::vector<std::string> values;
  for (const auto& line : lines_) {
    if (sameName(line.first, name)) values.push_back(line.second);
  }
  return values;
}

// -1 stands for a length that is missing, unreadable or negative: "-5" gives -1, but "0" gives 0,
// so an empty body differs from an unknown one.
int64_t Response::ContentLength() const {
  const auto size = ParseInteger<int64_t>(headers.Get("Content-Length"));
  return size && *size >= 0 ? *size : -1;
}

// The view points into a string literal, so it stays valid after the call. The header parser uses
// it where a status line has no phrase: "HTTP/2 404" becomes "404 Not Found".
std::string_view StatusPhrase(int status) {
  // Built once, by the first call, and constant from then on, so threads can search it without a
  // lock.
  static const std::map<int, std::string_view> phrases = {
      {100, "Continue"},
      {101, "Switching Protocols"},
      {102, "Processing"},
      {103, "Early Hints"},
      {200, "OK"},
      {201, "Created"},
      {202, "Accepted"},
      {203, "Non-Authoritative Information"},
      {204, "No Content"},
      {205, "Reset Content"},
      {206, "Partial Content"},
      {207, "Multi-Status"},
      {208, "Already Reported"},
      {226, "IM Used"},
      {300, "Multiple Choices"},
      {301, "Moved Permanently"},
      {302, "Found"},
      {303, "See Other"},
      {304, "Not Modified"},
      {305, "Use Proxy"},
      {307, "Temporary Redirect"},
      {308, "Permanent Redirect"},
      {400, "Bad Request"},
      {401, "Unauthorized"},
      {402, "Payment Required"},
      {403, "Forbidden"},
      {404, "Not Found"},
      {405, "Method Not Allowed"},
      {406, "Not Acceptable"},
      {407, "Proxy Authentication Required"},
      {408, "Request Timeout"},
      {409, "Conflict"},
      {410, "Gone"},
      {411, "Length Required"},
      {412, "Precondition Failed"},
      {413, "Request Entity Too Large"},
      {414, "Request URI Too Long"},
      {415, "Unsupported Media Type"},
      {416, "Requested Range Not Satisfiable"},
      {417, "Expectation Failed"},
      {418, "I'm a teapot"},
      {421, "Misdirected Request"},
      {422, "Unprocessable Entity"},
      {423, "Locked"},
      {424, "Failed Dependency"},
      {425, "Too Early"},
      {426, "Upgrade Required"},
      {428, "Precondition Required"},
      {429, "Too Many Requests"},
      {431, "Request Header Fields Too Large"},
      {451, "Unavailable For Legal Reasons"},
      {500, "Internal Server Error"},
      {501, "Not Implemented"},
      {502, "Bad Gateway"},
      {503, "Service Unavailable"},
      {504, "Gateway Timeout"},
      {505, "HTTP Version Not Supported"},
      {506, "Variant Also Negotiates"},
      {507, "Insufficient Storage"},
      {508, "Loop Detected"},
      {510, "Not Extended"},
      {511, "Network Authentication Required"},
  };
  // A code outside the table, such as 299, gives an empty view, not an error.
  const auto found = phrases.find(status);
  return found == phrases.end() ? std::string_view() : found->second;
}

}  // namespace http
