// A reader/writer lock between processes and between the threads of each, on an ordinary file. The file's
// first 64 bytes are a token that every writer replaces, so that one small read tells whether anybody has
// changed what the lock guards.
//
// The kernel's record locks belong to the process, and closing *any* descriptor of the file drops them. So
// there is one LockFile a path and process, its holders share one descriptor, and nothing else may open the
// file. The lock does not nest, not even for reading. Any thread may call, and another than the taker may
// release. Misuse ends the program.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <utility>

#include "base/error.h"
#include "base/file.h"
#include "base/task.h"
#include "base/time.h"

namespace storage::lockfile {

// Says who wrote last, and can only be compared. That of a new file is empty.
class LastWrite {
 public:
  LastWrite() = default;
  friend bool operator==(const LastWrite&, const LastWrite&) = default;

 private:
  friend class LockFile;
  explicit LastWrite(std::string state) : state_(std::move(state)) {}
  std::string state_;
};

class LockFile;

// One acquisition, which its destruction releases. Empty when default-constructed or moved from.
class [[nodiscard]] Held {
 public:
  Held() = default;
  Held(Held&& other) noexcept : lock_(std::exchange(other.lock_, nullptr)) {}
  Held& operator=(Held&& other) noexcept;
  ~Held();

 private:
  friend class LockFile;
  explicit Held(LockFile& lock) : lock_(&lock) {}
  LockFile* lock_ = nullptr;  // lives as long as the process
};

class LockFile {
 public:
  // Wait for the lock. They fail only when the file cannot be opened; a missing one is made again, with its
  // directory. Each success is paired with one Unlock.
  Status Lock();
  Status RLock();
  // The same without waiting: EAGAIN or EACCES when somebody is in the way.
  Status TryLock();
  Status TryRLock();
  void Unlock();
  // Lock and RLock for a scope.
  Result<Held> Hold();
  Result<Held> HoldForReading();

  bool IsReadWrite() const { return !ro_; }
  void AssertLocked();
  void AssertLockedForWriting();

  // ---- With the lock held; RecordWrite and Touch for writing ----

  Result<LastWrite> GetLastWrite();
  // Puts a new token into the file. Call it before changing what the lock guards.
  Result<LastWrite> RecordWrite();
  struct Change {
    LastWrite current;
    bool modified = false;
  };
  Result<Change> ModifiedSince(const LastWrite& previous);
  // The same two with a token that the object remembers. The first Modified of a process is true.
  Status Touch();
  Result<bool> Modified();
  // By the file's modification time; true when that is not known.
  bool TouchedSince(const Time& when);

 private:
  enum class Kind { kRead, kWrite };
  friend Result<std::shared_ptr<LockFile>> getLockfile(const std::string& path, bool ro);
  LockFile(std::string file, bool ro);
  Status lock(Kind kind, bool wait);
  Status lockHandle(Kind kind, bool wait);
  void unlockThreads(Kind kind);

  const std::string file_;
  const bool ro_;
  RwLock rwMutex_;
  std::mutex stateMutex_;  // guards the rest; taken after rwMutex_
  int64_t counter_ = 0;    // holders in this process
  Kind lockType_ = Kind::kRead;
  Fd fd_;  // open while there is a holder
  LastWrite lw_;
};

// The lock of a path, whose file and directory are made where they are missing. The first request decides for
// the life of the process whether it can be taken for writing; a request of the other kind fails.
Result<std::shared_ptr<LockFile>> GetLockFile(const std::string& path);
Result<std::shared_ptr<LockFile>> GetROLockFile(const std::string& path);

}  // namespace storage::lockfile
