#include "image/docker/challenges.h"

#include "base/log.h"
#include "base/text.h"
#include "image/docker/token.h"

namespace docker {

namespace {

std::string_view skipSpace(std::string_view text) {
  return text.substr(std::min(text.size(), text.find_first_not_of(" \t\r\n")));
}

std::string_view expectToken(std::string_view& text) { return takeToken(text, "{}"); }

std::string expectTokenOrQuoted(std::string_view& text) {
  if (!text.starts_with('"')) return std::string(expectToken(text));
  std::string value;
  for (size_t i = 1; i < text.size(); ++i) {
    if (text[i] == '"') {
      text.remove_prefix(i + 1);
      return value;
    }
    if (text[i] == '\\' && ++i == text.size()) break;
    value += text[i];
  }
  text = {};
  return "";
}

challenge parseValueAndParams(std::string_view text) {
  challenge c;
  c.Scheme = ToLower(expectToken(text));
  if (c.Scheme.empty()) return c;
  text = skipSpace(text);
  while (true) {
    text = skipSpace(text);
    const std::string name = ToLower(expectToken(text));
    if (name.empty() || !text.starts_with('=')) return c;
    text.remove_prefix(1);
    const std::string value = expectTokenOrQuoted(text);
    if (value.empty()) return c;
    c.Parameters[name] = value;
    text = skipSpace(text);
    if (!text.starts_with(',')) return c;
    text.remove_prefix(1);
  }
}

}  // namespace

Result<authScope> parseAuthScope(std::string_view text) {
  const auto parts = Split(text, ":");
  if (parts.size() != 3) return Errorf("error parsing auth scope: '{}'", text);
  return authScope{parts[0], parts[1], parts[2]};
}

std::vector<challenge> parseAuthHeader(const http::Headers& headers) {
  std::vector<challenge> challenges;
  for (const std::string& value : headers.Values("WWW-Authenticate")) {
    challenge c = parseValueAndParams(value);
    if (!c.Scheme.empty()) challenges.push_back(std::move(c));
  }
  return challenges;
}

std::optional<authScope> needsRetryWithUpdatedScope(const http::Response& response) {
  if (response.status != 401) return {};
  for (const challenge& c : parseAuthHeader(response.headers)) {
    const std::string text = c.Parameter("scope");
    if (c.Scheme != "bearer" || c.Parameter("error") != "insufficient_scope" || text.empty()) continue;
    const auto scope = parseAuthScope(text);
    if (scope) return *scope;
    std::string whole = c.Scheme;
    for (const auto& [name, value] : c.Parameters) whole += fmt::format(" {}={}", name, Quote(value));
    logging::Write(logging::Level::kError,
                   "Failed to parse the authentication scope from the given challenge",
                   {{"error", scope.error().Message()}, {"scope", text}, {"challenge", whole}});
  }
  return {};
}

}  // namespace docker
