// State that lives in files and that every process keeps a copy of in memory. This is the discipline that
// keeps the copies right: whoever starts to read or write takes the lock files, finds out by their token
// whether another process has written, and reloads if so.
//
// A load may meet something that must be repaired. A reader cannot do that, so it lets go, repairs under the
// write lock, and tries again.
#pragma once

#include <memory>
#include <vector>

#include "base/error.h"
#include "base/task.h"
#include "storage/lockfile/lockfile.h"

namespace storage::records {

class SharedState;

// A start; destroying it, on any thread, is the stop. It keeps its store alive. Empty when
// default-constructed or moved from.
class [[nodiscard]] Guard {
 public:
  Guard() = default;
  Guard(Guard&&) noexcept = default;
  Guard& operator=(Guard&& other) noexcept;
  ~Guard();

 private:
  friend class SharedState;
  std::shared_ptr<SharedState> state_;  // whose inProcessLock is held
  bool writing_ = false;
  std::vector<lockfile::Held> files_;
};

class SharedState : public std::enable_shared_from_this<SharedState> {
 public:
  virtual ~SharedState() = default;

  // Wait for the locks and bring the memory up to date. Readers share; a writer is alone among all threads
  // and processes. Starts do not nest. Starting to write a read-only store ends the program.
  Result<Guard> startReading();
  Result<Guard> startWriting();

  bool IsReadWrite() const { return lockfiles_.front()->IsReadWrite(); }

 protected:
  using LockFiles = std::vector<std::shared_ptr<lockfile::LockFile>>;

  // The lock files act as one, and the first holds the token. A reader repairs at most `repairs` times.
  SharedState(LockFiles lockfiles, int repairs) : lockfiles_(std::move(lockfiles)), repairs_(repairs) {}

  // Replaces the memory by what the files hold. Where that takes a write lock which is not held, it changes
  // nothing and fails with NeedsWriteLock.
  virtual Status load(bool locked_for_writing) = 0;
  static Error NeedsWriteLock(const Error& cause);
  // Whether the files have changed although the token has not.
  virtual Result<bool> filesModified() const = 0;
  // For mounts, which have a lock and a token of their own.
  virtual Result<bool> mountsModified() const { return false; }
  virtual Status reloadMounts() { return {}; }

  // Tells other processes that the files are about to change. Under the write lock.
  Status recordWrite();
  // The memory is no longer what the files hold: the next start reloads.
  void markStale() { stale_ = true; }

 private:
  friend class Guard;
  using HeldFiles = std::vector<lockfile::Held>;
  Result<HeldFiles> lockFiles(bool writing);
  Guard enter(HeldFiles files, bool writing);
  Result<Guard> tryReading();
  Result<bool> recordsModified() const;
  Result<bool> modified();
  Status reloadIfChanged(bool locked_for_writing);

  const LockFiles lockfiles_;
  const int repairs_;
  RwLock inProcessLock_;  // guards the rest, and all that derived classes keep; taken after the lock files
  lockfile::LastWrite lastWrite_;
  bool stale_ = true;
};

}  // namespace storage::records
