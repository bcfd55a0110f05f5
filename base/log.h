// The process-wide levelled logger: one line an event on standard error, as in
//   time="2026-12-26T07:18:15Z" level=warning msg="No tags to sync found" repo=docker.io/a/b
// and on a terminal, for people:
//   warning: No tags to sync found repo=docker.io/a/b
// Control characters are escaped, so that a server's text cannot drive a terminal. Passwords, tokens and keys
// never reach a log line; a Secret cannot be formatted at all. Any thread may log.
#pragma once

#include <fmt/format.h>

#include <string>
#include <string_view>
#include <vector>

namespace logging {

enum class Level { kFatal, kError, kWarning, kInfo, kDebug, kTrace };

void SetLevel(Level level);  // default: info
bool Enabled(Level level);
// In tests: lines go to this string (null: standard error again). Returns the former one.
std::string* Capture(std::string* lines);

struct Field {
  std::string key, value;
};
void Write(Level level, std::string_view message, const std::vector<Field>& fields = {});

template <class... Args>
void Log(Level level, fmt::format_string<Args...> format, Args&&... args) {
  if (Enabled(level)) Write(level, fmt::format(format, std::forward<Args>(args)...));
}

}  // namespace logging

template <class... Args>
void LogDebug(fmt::format_string<Args...> f, Args&&... args) {
  logging::Log(logging::Level::kDebug, f, std::forward<Args>(args)...);
}
template <class... Args>
void LogInfo(fmt::format_string<Args...> f, Args&&... args) {
  logging::Log(logging::Level::kInfo, f, std::forward<Args>(args)...);
}
template <class... Args>
void LogWarning(fmt::format_string<Args...> f, Args&&... args) {
  logging::Log(logging::Level::kWarning, f, std::forward<Args>(args)...);
}
template <class... Args>
void LogError(fmt::format_string<Args...> f, Args&&... args) {
  logging::Log(logging::Level::kError, f, std::forward<Args>(args)...);
}
