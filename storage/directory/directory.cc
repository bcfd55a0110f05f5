/*
 * Answers questions about one directory by listing it or walking it. Disk usage is summed by
 * parallel jobs that share a set of inodes and a total under a mutex, while the other two answers
 * are worked out on the calling thread. Errors of the listing or walk go back to the caller, apart
 * from files that vanish while usage is counted.
 */
#include "storage/directory/directory.h"

#include <dirent.h>

#include <algorithm>
#include <cerrno>
#include <mutex>
#include <unordered_set>

namespace storage::directory {

Result<DiskUsage> Usage(const std::string& directory) {
  struct stat root;
  if (lstat(directory.c_str(), &root) != 0) return MakeSystemError(errno, "lstat", directory);
  if (!S_ISDIR(root.st_mode)) return DiskUsage{root.st_size, 1};

  std::mutex mutex;
  std::unordered_set<ino_t> inodes = {root.st_ino};
  int64_t size = 0;
  const Job count = [&](const Listing& listing) -> Status {
    std::vector<std::pair<ino_t, int64_t>> found;
    for (const DirectoryEntry& entry : listing.entries) {
      const auto info = listing.Lstat(entry.name);
      if (!info && IsNotExist(info.error())) continue;
      if (!info) return info.error();
      found.emplace_back(info->st_ino, S_ISDIR(info->st_mode) ? 0 : info->st_size);
    }
    // The lookups above run without the lock, and each job merges its finds in one go. If a 4-byte
    // file has two names, the second insert of its inode fails and the sum grows by 4, not 8.
    const std::lock_guard lock(mutex);
    for (const auto& [inode, bytes] : found) {
      if (inodes.insert(inode).second) size += bytes;
    }
    return {};
  };
  TRY(WalkInParallel(
      directory, [&](const Entry&) { return count; }, IsNotExist));
  return DiskUsage{size, std::ssize(inodes)};
}

Result<bool> SupportsDType(const std::string& directory) {
  std::vector<DirectoryEntry> entries = TRY(ReadDirectory(directory));
  if (entries.empty()) {
    // An empty directory has no entry to judge by, so a file is put there for a second listing. It
    // has to live until that listing is done.
    const TemporaryFile dummy = TRY(TemporaryFile::New(directory, "fsutils-dummy"));
    entries = TRY(ReadDirectory(directory));
  }
  if (entries.empty()) return Errorf("did not hit any dirent during iteration {}", directory);
  return std::ranges::none_of(entries, [](const DirectoryEntry& entry) { return entry.type == DT_UNKNOWN; });
}

Result<std::vector<std::string>> Subdirectories(const std::string& directory) {
  std::vector<std::string> names;
  // By way of ".", since the directory itself may be reached through a link.
  TRY(Walk(directory + "/.", [&](const Entry& entry) -> Status {
    // The root comes first, at depth 0. Answering it with SkipDir would end the walk before any
    // name was seen.
    if (entry.depth == 0 || entry.type != DT_DIR) return {};
    names.push_back(entry.name);
    return SkipDir;
  }));
  return names;
}

}  // namespace storage::directory
