/*
 * Locks a file against other processes with fcntl record locks and against the threads of this one
 * with a RwLock. Taking goes through lock: first rwMutex_, then, for the first holder only, the
 * descriptor and its record lock; further readers just raise counter_. The last Unlock closes the
 * descriptor, and that drops the record lock. The token calls read and write through the same
 * descriptor, which is why they insist on a holder.
 */
#include "storage/lockfile/lockfile.h"

#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <map>
#include <thread>

#include "base/crypto.h"
#include "base/path.h"
#include "base/text.h"

namespace storage::lockfile {

namespace {

constexpr size_t kTokenSize = 64;

// Lowest byte first: 0x0102 in 4 bytes becomes 02 01 00 00.
void appendLittleEndian(std::string& bytes, uint64_t value, int size) {
  for (int i = 0; i < size; ++i) bytes += static_cast<char>(value >> (8 * i));
}

// The time, a counter, the process and random bytes: unlike any token before it.
std::string newLastWrite() {
  static std::atomic<uint64_t> counter;
  const std::chrono::nanoseconds now = std::chrono::system_clock::now().time_since_epoch();
  std::string token;
  appendLittleEndian(token, now.count(), 8);
  appendLittleEndian(token, ++counter, 8);
  appendLittleEndian(token, getpid(), 4);
  // Time, counter and process take 8 + 8 + 4 bytes, which leaves 44 random ones.
  const auto random = crypto::RandomBytes(kTokenSize - token.size());
  if (!random) Panic(random.error().Message());
  return token + *random;
}

// With O_CREAT a missing file is no error, so "not exist" means that the directory is missing. It
// is made only then, and the open is tried once more.
Result<Fd> openLock(const std::string& file, bool ro) {
  const int flags = O_CREAT | (ro ? O_RDONLY : O_RDWR);
  auto fd = Open(file, flags, 0644);
  if (fd || !IsNotExist(fd.error())) return fd;
  TRY(MkdirAll(path::Dir(file), 0700), "creating lock file directory");
  return Open(file, flags, 0644);
}

}  // namespace

// ---- One object a path ----

LockFile::LockFile(std::string file, bool ro) : file_(std::move(file)), ro_(ro), lw_(newLastWrite()) {}

Result<std::shared_ptr<LockFile>> getLockfile(const std::string& path, bool ro) {
  static std::mutex mutex;
  // Never destroyed: a lock may be held while the program ends.
  static auto& locks = *new std::map<std::string, std::shared_ptr<LockFile>>;

  // The absolute path is the key, so that different spellings of a path find the same object.
  const std::string file =
      TRY(path::Absolute(path), "ensuring that path {} is an absolute path", Quote(path));
  const std::lock_guard guard(mutex);
  if (const auto known = locks.find(file); known != locks.end()) {
    if (known->second->ro_ == ro) return known->second;
    return Errorf("lock {} is not a {} lock", Quote(file), ro ? "read-only" : "read-write");
  }
  // Opened and closed at once, to report a bad path now and not at the first Lock. There is no
  // object for this path yet whose record lock the closing could drop.
  TRY(openLock(file, ro));
  return locks[file] = std::shared_ptr<LockFile>(new LockFile(file, ro));
}

Result<std::shared_ptr<LockFile>> GetLockFile(const std::string& path) { return getLockfile(path, false); }
Result<std::shared_ptr<LockFile>> GetROLockFile(const std::string& path) { return getLockfile(path, true); }

// ---- Taking and releasing ----

Status LockFile::Lock() { return lock(Kind::kWrite, true); }
Status LockFile::RLock() { return lock(Kind::kRead, true); }
Status LockFile::TryLock() { return lock(Kind::kWrite, false); }
Status LockFile::TryRLock() { return lock(Kind::kRead, false); }

Status LockFile::lock(Kind kind, bool wait) {
  const bool write = kind == Kind::kWrite;
  if (write && ro_) Panic("can't take write lock on read-only lock file");
  if (wait) {
    write ? rwMutex_.Lock() : rwMutex_.RLock();
  } else if (!(write ? rwMutex_.TryLock() : rwMutex_.TryRLock())) {
    return MakeSystemError(EAGAIN);
  }

  const std::lock_guard guard(stateMutex_);
  // Only the first holder goes to the kernel. Later ones can only be readers, whom its shared lock
  // already covers.
  if (counter_ == 0) {
    if (const Status locked = lockHandle(kind, wait); !locked) {
      // Otherwise rwMutex_ would stay taken with no holder to release it.
      unlockThreads(kind);
      return locked;
    }
  }
  // Holders at any one time are of one kind, many readers or a single writer, so one field serves
  // them all.
  lockType_ = kind;
  ++counter_;
  return {};
}

// Takes the lock against other processes.
Status LockFile::lockHandle(Kind kind, bool wait) {
  Fd fd = TRY(openLock(file_, ro_));
  // Start and length stay 0, which to fcntl means the whole file, however long it grows.
  struct flock whole {};
  whole.l_type = kind == Kind::kWrite ? F_WRLCK : F_RDLCK;
  whole.l_whence = SEEK_SET;
  while (fcntl(fd.Get(), wait ? F_SETLKW : F_SETLK, &whole) != 0) {
    if (!wait) return MakeSystemError(errno);
    // A signal, or a deadlock that is none: the kernel sees processes where there are threads.
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  fd_ = std::move(fd);
  return {};
}

void LockFile::Unlock() {
  const std::lock_guard guard(stateMutex_);
  if (counter_ == 0) Panic("calling Unlock on unlocked lock");
  // Closes the descriptor while rwMutex_ and stateMutex_ are still held. Closing it after the next
  // holder had locked would drop that holder's lock.
  if (--counter_ == 0) fd_ = Fd();
  unlockThreads(lockType_);
}

void LockFile::unlockThreads(Kind kind) { kind == Kind::kWrite ? rwMutex_.Unlock() : rwMutex_.RUnlock(); }

Result<Held> LockFile::Hold() {
  TRY(Lock());
  return Held(*this);
}

Result<Held> LockFile::HoldForReading() {
  TRY(RLock());
  return Held(*this);
}

Held& Held::operator=(Held&& other) noexcept {
  // Takes over the old acquisition and releases it on return, when the new one is already in
  // place.
  const Held former(std::move(*this));
  lock_ = std::exchange(other.lock_, nullptr);
  return *this;
}

Held::~Held() {
  if (lock_) lock_->Unlock();
}

void LockFile::AssertLocked() {
  const std::lock_guard guard(stateMutex_);
  if (counter_ == 0) Panic("internal error: lock is not held by the expected owner");
}

void LockFile::AssertLockedForWriting() {
  // Takes and releases stateMutex_ itself, so it has to come before the guard: the mutex is not
  // recursive.
  AssertLocked();
  const std::lock_guard guard(stateMutex_);
  if (lockType_ != Kind::kWrite) Panic("internal error: lock is not held for writing");
}

// ---- Tokens ----

Result<LastWrite> LockFile::GetLastWrite() {
  AssertLocked();
  std::string token(kTokenSize, '\0');
  const ssize_t got = TEMP_FAILURE_RETRY(pread(fd_.Get(), token.data(), token.size(), 0));
  if (got < 0) return MakeSystemError(errno, "read", file_);
  // A new file gives 0 bytes and so the empty token, equal to a default LastWrite.
  token.resize(got);
  return LastWrite(std::move(token));
}

Result<LastWrite> LockFile::RecordWrite() {
  AssertLockedForWriting();
  std::string token = newLastWrite();
  const ssize_t put = TEMP_FAILURE_RETRY(pwrite(fd_.Get(), token.data(), token.size(), 0));
  // A short write sets no errno, so it is reported as a full disk.
  if (put != kTokenSize) return MakeSystemError(put < 0 ? errno : ENOSPC, "write", file_);
  return LastWrite(std::move(token));
}

Result<LockFile::Change> LockFile::ModifiedSince(const LastWrite& previous) {
  LastWrite current = TRY(GetLastWrite());
  const bool modified = current != previous;
  return Change{std::move(current), modified};
}

Status LockFile::Touch() {
  // Remembering the token keeps Modified from reporting this object's own write. RecordWrite locks
  // stateMutex_, so it runs before the guard.
  LastWrite token = TRY(RecordWrite());
  const std::lock_guard guard(stateMutex_);
  lw_ = std::move(token);
  return {};
}

Result<bool> LockFile::Modified() {
  std::unique_lock guard(stateMutex_);
  if (counter_ == 0) Panic("attempted to check last-writer in lockfile without locking it first");
  // GetLastWrite locks stateMutex_ by way of AssertLocked, so it must be free here.
  guard.unlock();
  const LastWrite current = TRY(GetLastWrite());
  guard.lock();
  // Compares the old token and keeps the new one, so a second call without a write between returns
  // false. lw_ begins as a fresh token that no file contains, which makes the first answer true.
  return std::exchange(lw_, current) != current;
}

bool LockFile::TouchedSince(const Time& when) {
  const std::lock_guard guard(stateMutex_);
  struct stat info;
  if (fstat(fd_.Get(), &info) != 0) return true;
  return when < Time::FromUnix(info.st_mtim.tv_sec, static_cast<int32_t>(info.st_mtim.tv_nsec));
}

}  // namespace storage::lockfile
