#include "storage/drivers/overlay/staging.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <functional>

#include "base/file.h"
#include "base/log.h"
#include "base/path.h"
#include "base/text.h"
#include "storage/drivers/overlay/files.h"
#include "storage/system/system.h"

namespace storage::drivers::overlay {

namespace {

std::string lockOf(const std::string& directory) { return path::Join(directory, "staging.lock"); }

// Network file systems keep a file that is still open, such as the lock's, in its directory under another
// name.
Status removeAndUnlock(const std::string& directory, const std::function<void()>& unlock) {
  const Status removed = RemoveAll(directory);
  unlock();
  return removed || rmdir(directory.c_str()) == 0 ? Status() : removed;
}

// False when somebody holds it, this process included.
bool removeUnlessHeld(const std::string& directory) {
  const auto lock = lockfile::GetLockFile(lockOf(directory));
  if (!lock || !(*lock)->TryLock()) return false;
  (void)removeAndUnlock(directory, [&lock] { (*lock)->Unlock(); });  // the next pruning tries again
  return true;
}

// Its owner may be about to lock it: "dir" is only made under the lock.
bool mayBeStarting(const std::string& directory) {
  constexpr int64_t kSeconds = 3600;
  if (Lexists(path::Join(directory, "dir"))) return false;
  const Result<system::StatT> info = system::Lstat(directory);
  return !info || Time::Now().Unix() - info->mtim.tv_sec < kSeconds;
}

// The old entry ends up at `aside`.
Status replaceInTwoSteps(const std::string& target, const std::string& entry, const std::string& aside) {
  TRY(renamePath(entry, aside));
  const Status moved = renamePath(target, entry);
  if (!moved) TRY(renamePath(aside, entry), "{}; moving the former content back", moved.error());
  return moved;
}

}  // namespace

Staging::~Staging() {
  static std::mutex mutex;
  static auto& kept = *new std::vector<lockfile::Held>;
  const std::lock_guard lock(mutex);
  for (auto& [directory, held] : stagingDirsLocks_) kept.push_back(std::move(held));
}

Result<std::string> Staging::Begin(mode_t mode) {
  // Until a new directory is locked, another process may prune it.
  constexpr int kAttempts = 100;
  RemoveAbandoned();
  TRY(MkdirAll(root_, 0700));
  for (int attempt = 1;; ++attempt) {
    Result<std::string> target = tryToBegin(mode);
    if (target || !IsNotExist(target.error()) || attempt == kAttempts) return target;
  }
}

Result<std::string> Staging::tryToBegin(mode_t mode) {
  TemporaryDirectory directory = TRY(TemporaryDirectory::New(root_, ""));
  lockfile::Held held = TRY(TRY(lockfile::GetLockFile(lockOf(directory.Path())))->Hold());
  TRY(Lexists(lockOf(directory.Path())));
  const std::string target = path::Join(directory.Path(), "dir");
  if (mkdir(target.c_str(), mode) != 0) return MakeSystemError(errno, "mkdir", target);
  TRY(system::Chmod(target, mode));  // whatever our umask is

  const std::lock_guard lock(mutex_);
  stagingDirsLocks_.emplace(directory.Keep(), std::move(held));
  return target;
}

Result<lockfile::Held> Staging::Take(const std::string& target) {
  const std::string directory = path::Dir(target);
  if (path::Dir(directory) != root_) return Errorf("{} is not a staging directory", Quote(target));
  const std::lock_guard lock(mutex_);
  auto ours = stagingDirsLocks_.extract(directory);
  return ours ? std::move(ours.mapped()) : lockfile::Held();
}

Status Staging::Discard(const std::string& target) {
  lockfile::Held held = TRY(Take(target));
  const Status removed = removeAndUnlock(path::Dir(target), [&held] { held = {}; });
  // Somebody who is pruning has made a new lock file meanwhile, and will remove the rest.
  if (!removed && removed.error().Errno() == ENOTEMPTY && !Lexists(target)) return {};
  return removed;
}

bool Staging::pruneStagingDirectories() {
  {
    const std::lock_guard lock(mutex_);
    stagingDirsLocks_.clear();
  }
  bool in_use = false;
  for (const DirectoryEntry& entry : ReadDirectory(root_).value_or(std::vector<DirectoryEntry>())) {
    if (!removeUnlessHeld(path::Join(root_, entry.name))) in_use = true;
  }
  return in_use;
}

void Staging::RemoveAbandoned() {
  for (const DirectoryEntry& entry : ReadDirectory(root_).value_or(std::vector<DirectoryEntry>())) {
    const std::string directory = path::Join(root_, entry.name);
    if (!mayBeStarting(directory)) removeUnlessHeld(directory);
  }
}

Status replaceWithStaged(const std::string& target, const std::string& entry) {
  std::string former = target;
  if (const Status exchanged = renamePath(target, entry, RENAME_EXCHANGE); !exchanged) {
    const int number = exchanged.error().Errno();
    if (number != EINVAL && number != ENOSYS && number != EOPNOTSUPP) return exchanged;
    former = entry + ".old";
    TRY(RemoveAll(former));
    TRY(replaceInTwoSteps(target, entry, former));
  }
  // The layer is complete, whatever becomes of this.
  if (const Status removed = RemoveAll(former); !removed)
    LogWarning("Failed to remove {}: {}", former, removed.error());
  return {};
}

}  // namespace storage::drivers::overlay
