/*
 * Lets threads and processes share one set of records by taking the file locks first and the
 * in-process lock second, and loads the records again when someone else has written. startWriting
 * reloads under both locks. startReading tries under shared file locks, and where load answers
 * with NeedsWriteLock it lets a writing start do the repair and tries again, up to repairs_ times.
 */
#include "storage/records/shared_state.h"

namespace storage::records {

namespace {

struct RepairNeeded {
  std::string text;
  std::string Message() const { return text; }
};

}  // namespace

Error SharedState::NeedsWriteLock(const Error& cause) {
  return Error::Of(RepairNeeded{cause.Message()}, {cause});
}

// ---- Starts and stops ----

Guard& Guard::operator=(Guard&& other) noexcept {
  // The old locks move into former and are released when it goes out of scope, after this guard
  // has taken over the new ones.
  const Guard former(std::move(*this));
  state_ = std::move(other.state_);
  writing_ = other.writing_;
  files_ = std::move(other.files_);
  return *this;
}

Guard::~Guard() {
  // A guard that was moved from has no state and unlocks nothing. Otherwise the in-process lock
  // goes first and files_ is destroyed after the body, the reverse of the order of taking.
  if (!state_) return;
  writing_ ? state_->inProcessLock_.Unlock() : state_->inProcessLock_.RUnlock();
}

Result<SharedState::HeldFiles> SharedState::lockFiles(bool writing) {
  HeldFiles files;
  for (const auto& file : lockfiles_) {
    lockfile::Held held = TRY(writing ? file->Hold() : file->HoldForReading());
    files.push_back(std::move(held));
  }
  return files;
}

// Adds inProcessLock to the lock files.
Guard SharedState::enter(HeldFiles files, bool writing) {
  writing ? inProcessLock_.Lock() : inProcessLock_.RLock();
  Guard guard;
  guard.state_ = shared_from_this();
  guard.writing_ = writing;
  guard.files_ = std::move(files);
  return guard;
}

Result<Guard> SharedState::startWriting() {
  Guard guard = enter(TRY(lockFiles(true)), true);
  TRY(reloadIfChanged(true));
  return guard;
}

Result<Guard> SharedState::startReading() {
  for (int repairs = 0;; ++repairs) {
    auto started = tryReading();
    if (started || !started.error().As<RepairNeeded>()) return started;
    if (repairs == repairs_) {
      if (repairs == 1)
        return Errorf("(even after successfully cleaning up once:) {}", Wrap(started.error()));
      return Errorf("(even after {} cleanup attempts:) {}", repairs, Wrap(started.error()));
    }
    // Others may write between the repair and the next try, which therefore looks again.
    (void)TRY(startWriting());
  }
}

Result<Guard> SharedState::tryReading() {
  HeldFiles files = TRY(lockFiles(false));
  if (TRY(modified())) {
    // One thread reloads; those that follow find nothing changed.
    const Guard alone = enter({}, true);
    TRY(reloadIfChanged(false));
  }
  return enter(std::move(files), false);
}

// ---- Noticing other writers ----

Result<bool> SharedState::recordsModified() const {
  if (stale_ || TRY(lockfiles_.front()->ModifiedSince(lastWrite_)).modified) return true;
  return filesModified();
}

Result<bool> SharedState::modified() {
  const Guard shared = enter({}, false);
  if (TRY(recordsModified())) return true;
  return mountsModified();
}

Status SharedState::reloadIfChanged(bool locked_for_writing) {
  if (!TRY(recordsModified())) return reloadMounts();
  // The token is taken before the load, so a failed load would look up to date; stale_ makes the
  // next start load again.
  lastWrite_ = TRY(lockfiles_.front()->GetLastWrite());
  const Status loaded = load(locked_for_writing);
  stale_ = !loaded;
  return loaded;
}

Status SharedState::recordWrite() {
  for (const auto& file : lockfiles_) {
    const lockfile::LastWrite token = TRY(file->RecordWrite());
    if (file == lockfiles_.front()) lastWrite_ = token;
  }
  return {};
}

}  // namespace storage::records
