/*
 * Turns an event into one log entry and puts it on standard error or into a captured string.
 * Write() drops what the level shuts out, builds the text in one of two forms, appends the fields
 * and sends it off. The level is an atomic read without a lock, while g_mutex covers the capture
 * pointer and the output, so that entries of several threads don't mix.
 */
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
// Not owned: the string must live until another call of Capture() replaces it.
std::string* g_capture = nullptr;

// Indexed by the value of a Level, so the order must be that of the enum.
constexpr const char* kNames[] = {"fatal", "error", "warning", "info", "debug", "trace"};

// Plain where that is readable, else quoted.
std::string shown(std::string_view value) {
  const bool plain = !value.empty() && value.find_first_not_of(
                                           "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ"
                                           "0123456789-._/@^+:") == value.npos;
  return plain ? std::string(value) : Quote(value);
}

// The message as it is, in several lines if it has them; what else could drive a terminal stays escaped.
std::string readable(std::string_view message) {
  std::string text;
  while (!message.empty()) {
    const std::string_view before = message;
    // NextRune() shortens `message`, so the difference in size gives the bytes of this character.
    const char32_t c = NextRune(message);
    const std::string_view bytes = before.substr(0, before.size() - message.size());
    if (c == '\n' || c == '\t' || c == '"' || c == '\\') {
      text += bytes;
    } else {
      const std::string quoted = Quote(bytes);
      // Drops the quotation mark at either end.
      text.append(quoted, 1, quoted.size() - 2);
    }
  }
  return text;
}

std::string forPrograms(Level level, std::string_view message) {
  const Time now = Time::Now();
  return fmt::format("time=\"{}\" level={} msg={}", Time::FromUnix(now.Unix(), 0, now.Offset()).Text(),
                     kNames[static_cast<int>(level)], Quote(message));
}
std::string forPeople(Level level, std::string_view message) {
  return fmt::format("{}: {}", kNames[static_cast<int>(level)], readable(message));
}

}  // namespace

void SetLevel(Level level) { g_level = level; }
// Severe levels have the smaller numbers: at kInfo (3), kWarning (2) passes and kDebug (4)
// doesn't.
bool Enabled(Level level) { return level <= g_level; }

std::string* Capture(std::string* lines) {
  std::lock_guard lock(g_mutex);
  return std::exchange(g_capture, lines);
}

void Write(Level level, std::string_view message, const std::vector<Field>& fields) {
  if (!Enabled(level)) return;
  std::lock_guard lock(g_mutex);
  const bool terminal = !g_capture && isatty(STDERR_FILENO);
  std::string line = terminal ? forPeople(level, message) : forPrograms(level, message);
  for (const Field& field : fields) line += " " + field.key + "=" + shown(field.value);
  line += '\n';
  if (g_capture) {
    *g_capture += line;
    return;
  }
  for (std::string_view rest = line; !rest.empty();) {
    // write() may take only a part, so the rest goes round again.
    const ssize_t n = write(STDERR_FILENO, rest.data(), rest.size());
    if (n <= 0) return;  // nowhere left to say it
    rest.remove_prefix(static_cast<size_t>(n));
  }
}

}  // namespace logging
