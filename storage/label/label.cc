/*
 * Chooses SELinux labels for containers and keeps the set of levels that are taken. Choosing reads
 * the process and file contexts from the policy's text, applies the options, and gives both labels
 * one level. The set is shared by the whole process under a mutex; it holds levels alone, so
 * labels that differ only in user, role or type count as the same reservation.
 */
#include "storage/label/label.h"

#include <cerrno>
#include <mutex>
#include <optional>
#include <random>
#include <set>

#include "base/text.h"
#include "storage/system/kernel.h"

namespace storage::label {

namespace {

struct SecurityContext {
  std::string user, role, type;
  std::string level;  // may hold colons; empty under a policy without levels

  std::string String() const {
    return fmt::format("{}:{}:{}{}{}", user, role, type, level.empty() ? "" : ":", level);
  }
};

std::optional<SecurityContext> parse(std::string_view label) {
  const std::vector<std::string> parts = Split(label, ":");
  if (parts.size() < 3) return std::nullopt;
  // "u:r:t:s0:c1,c2" splits into five parts, and the last two are joined again as the level
  // "s0:c1,c2".
  return SecurityContext{parts[0], parts[1], parts[2], Join({parts.begin() + 3, parts.end()}, ":")};
}

// The label of a line such as: file = "system_u:object_r:container_file_t:s0"
std::optional<SecurityContext> findContext(std::string_view contexts, std::string_view key) {
  for (const std::string& line : Split(contexts, "\n")) {
    const auto setting = ParseKeyValueOpt(line);
    // The first line with the key decides, even if its label does not parse.
    if (setting && setting->first == key) return parse(ReplaceAll(setting->second, "\"", ""));
  }
  return std::nullopt;
}

// Empty where SELinux is off or its policy knows no containers.
Result<std::string> hostContexts() {
  if (!Enabled()) return std::string();
  auto contexts = system::Kernel::Current().ContainerContexts();
  if (!contexts && IsNotExist(contexts.error())) return std::string();
  return contexts;
}

// With all categories, so that no container that is confined can touch its files.
std::string privileged(SecurityContext file) {
  if (!file.level.empty()) file.level = "s0:c0.c1023";
  return file.String();
}

// Not recursive: ReserveLabel, ReleaseLabel and ClearLabels take it themselves and must not be
// called with it held.
std::mutex reserved_mutex;
std::set<std::string> reserved_levels;

Result<std::string> reserveUnusedLevel() {
  constexpr int kCategories = 1024, kPairs = kCategories * kCategories;
  const std::lock_guard guard(reserved_mutex);
  const int start = static_cast<int>(std::random_device()() % kPairs);
  // From a random start each pair is tried once, wrapping at the end, so running out of the loop
  // means that every level is taken.
  for (int tried = 0; tried < kPairs; ++tried) {
    // Pair 2051 gives a = 2 and b = 3, hence "s0:c2,c3". Pair 3074 gives 3 and 2, which is sorted
    // into the same level, so the set refuses it the second time. Equal numbers would name a
    // single category and are skipped.
    const int pair = (start + tried) % kPairs, a = pair / kCategories, b = pair % kCategories;
    if (a == b) continue;
    std::string level = fmt::format("s0:c{},c{}", std::min(a, b), std::max(a, b));
    if (reserved_levels.insert(level).second) return level;
  }
  return Errorf("all SELinux levels are in use");
}

}  // namespace

bool Enabled() { return system::Kernel::Current().SELinuxEnabled(); }

Result<Labels> InitLabels(const std::vector<std::string>& options) {
  return ChooseLabels(TRY(hostContexts()), options);
}

Result<Labels> ChooseLabels(std::string_view contexts, const std::vector<std::string>& options) {
  auto process = findContext(contexts, "process"), file = findContext(contexts, "file");
  if (!process || !file) return Labels{};

  std::string level;
  for (const std::string& option : options) {
    // Takes effect at once: later options are not looked at, and no level is reserved.
    if (option == "disable") return Labels{"", privileged(*file)};
    const auto [key, value, found] = Cut(option, ":");
    if (value.empty()) return Errorf("label option {} has no value", Quote(option));
    if (key == "user") {
      process->user = file->user = value;
    } else if (key == "role") {
      process->role = value;
    } else if (key == "type") {
      process->type = value;
    } else if (key == "filetype") {
      file->type = value;
    } else if (key == "level") {
      level = value;
    } else {
      return Errorf("unknown label option {}", Quote(option));
    }
  }
  // Comes after the loop so that a bad option leaves no level reserved. Under a policy without
  // levels, none is made up.
  if (level.empty() && !process->level.empty()) level = TRY(reserveUnusedLevel());
  process->level = file->level = level;
  // A generated level is in the set already; this is for one given by option, which is accepted
  // even if it was taken.
  ReserveLabel(file->String());
  return Labels{process->String(), file->String()};
}

std::string PrivContainerMountLabel() {
  const auto file = findContext(hostContexts().value_or(""), "file");
  // A failure to read the contexts gives an empty label here, whereas InitLabels returns the
  // error.
  return file ? privileged(*file) : "";
}

Status SecurityCheckContext(const std::string& label) {
  if (system::Kernel::Current().ValidSecurityContext(label)) return {};
  return MakeSystemError(EINVAL, "checking context", label);
}

Status SetFileLabel(const std::string& path, const std::string& label) {
  if (label.empty() || !Enabled()) return {};
  return system::Kernel::Current().SetFileContext(path, label);
}

std::string FormatMountLabel(std::string_view options, std::string_view mount_label) {
  if (mount_label.empty()) return std::string(options);
  // The quotes keep the comma in a level such as "s0:c1,c2" from being read as the start of
  // another mount option.
  return fmt::format("{}{}context={}", options, options.empty() ? "" : ",", Quote(mount_label));
}

void ReserveLabel(const std::string& label) {
  const std::lock_guard guard(reserved_mutex);
  if (const auto context = parse(label)) reserved_levels.insert(context->level);
}

void ReleaseLabel(const std::string& label) {
  const std::lock_guard guard(reserved_mutex);
  if (const auto context = parse(label)) reserved_levels.erase(context->level);
}

void ClearLabels() {
  const std::lock_guard guard(reserved_mutex);
  // Levels still in use have to be reserved again, or they may be given out a second time.
  reserved_levels.clear();
}

}  // namespace storage::label
