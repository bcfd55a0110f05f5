// All work on datasets is done by the programs zfs and zpool. Any thread may run them.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/error.h"
#include "base/log.h"

namespace storage::drivers::zfs {

// A program that has failed.
struct CommandError {
  std::string Cause, CommandLine, Stderr;
  std::string Message() const;
};
// Whether a program has failed with this as the last thing it said: "dataset already exists".
bool FailedWith(const Error& error, std::string_view reason);

// Runs zfs with these arguments.
Status Zfs(std::vector<std::string> arguments);

struct Dataset {
  std::string Name, Type, Compression;
  uint64_t Used = 0, Available = 0, Quota = 0;  // bytes; no quota is 0
};
Result<Dataset> GetDataset(const std::string& name);
// The file systems at and below the name.
Result<std::vector<Dataset>> Filesystems(const std::string& name);

struct Zpool {
  std::string Name, Health;
};
Result<Zpool> GetZpool(const std::string& name);

// A log line that says which driver speaks.
template <class... Args>
void ZfsLog(logging::Level level, fmt::format_string<Args...> format, Args&&... args) {
  if (!logging::Enabled(level)) return;
  logging::Write(level, fmt::format(format, std::forward<Args>(args)...), {{"storage-driver", "zfs"}});
}

}  // namespace storage::drivers::zfs
