#include "base/log.h"

#include <unistd.h>

#include <atomic>
#include <mutex>

#include "base/text.h"
#include "base/time.h"

namespace logging {

namespace {

std::atomic<Level> g_level{Level::kInfo};
std::mutex g_mutex;
std::string* g_capture = nullptr;

constexpr const char* kNames[] = {"fatal", "error", "warning", "info", "debug", "trace"};

// Plain where that is readable, else quoted.
std::string shown(std::string_view value) {
  const bool plain = !value.empty() && value.find_first_not_of(
                                           "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ"
                                           "0123456789-._/@^+:") == value.npos;
  return plain ? std::string(value) : Quote(value);
}

}  // namespace

void SetLevel(Level level) { g_level = level; }
bool Enabled(Level level) { return level <= g_level; }

std::string* Capture(std::string* lines) {
  std::lock_guard lock(g_mutex);
  return std::exchange(g_capture, lines);
}

void Write(Level level, std::string_view message, const std::vector<Field>& fields) {
  if (!Enabled(level)) return;
  const Time now = Time::Now();
  std::string line =
      fmt::format("time=\"{}\" level={} msg={}", Time::FromUnix(now.Unix(), 0, now.Offset()).Text(),
                  kNames[static_cast<int>(level)], Quote(message));
  for (const Field& field : fields) line += " " + field.key + "=" + shown(field.value);
  line += '\n';
  std::lock_guard lock(g_mutex);
  if (g_capture) {
    *g_capture += line;
    return;
  }
  for (std::string_view rest = line; !rest.empty();) {
    const ssize_t n = write(STDERR_FILENO, rest.data(), rest.size());
    if (n <= 0) return;  // nowhere left to say it
    rest.remove_prefix(static_cast<size_t>(n));
  }
}

}  // namespace logging
