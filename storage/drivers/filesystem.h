// What drivers ask about file systems: of which type one is, whether it is mounted, and how many use a mount.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"

namespace storage::drivers {

// The type of a file system as statfs reports it. Any number may occur; these are the ones that drivers ask
// for.
enum class FsMagic : uint32_t {
  kAufs = 0x61756673,
  kBtrfs = 0x9123683E,
  kEcryptfs = 0xF15F,
  kErofs = 0xE0F5E1E2,
  kExtfs = 0xEF53,
  kFuse = 0x65735546,
  kNfs = 0x6969,
  kOverlay = 0x794C7630,
  kXfs = 0x58465342,
  kZfs = 0x2FC12FC1,
};

// "extfs", "xfs" ...; absent for the less known, and for FUSE.
std::optional<std::string_view> FsName(FsMagic magic);
// Of the directory that holds the path, which itself need not exist.
Result<FsMagic> GetFSMagic(const std::string& path);
// Whether a file system of that type has its root here: the device differs from the parent directory's.
// Unlike mount::Mounted it does not see a bind mount within one file system.
Result<bool> Mounted(FsMagic magic, const std::string& path);

// Whether the path is mounted now.
using Checker = std::function<bool(const std::string& path)>;
Checker FsChecker(FsMagic magic);  // by Mounted above
Checker DefaultChecker();          // by mount::Mounted

// Counts the holders of mount points, and believes the kernel more than itself: a mount that it meets for the
// first time has one holder already, and one that has gone has none. A driver mounts when Increment returns 1
// and unmounts when Decrement returns 0 or less. Any thread may call it.
class RefCounter {
 public:
  explicit RefCounter(Checker checker) : checker_(std::move(checker)) {}
  int Increment(const std::string& path) { return add(path, 1); }
  int Decrement(const std::string& path) { return add(path, -1); }

 private:
  int add(const std::string& path, int step);

  const Checker checker_;
  std::mutex mutex_;
  std::map<std::string, int> counts_;  // above zero
};

}  // namespace storage::drivers
