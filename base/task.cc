/*
 * Runs functions on threads that are joined before their owner goes, queues jobs for shared
 * workers, and builds a semaphore and a reader/writer lock from a mutex, counters and a condition
 * variable. A pool worker is itself a Task, whose function loops over the queue and runs each job
 * with the pool's mutex released. The two locks change their counters under the mutex and wake all
 * waiters on a release, because whose turn it is depends on who else waits.
 */
#include "base/task.h"

#include <algorithm>
#include <system_error>

// Lives on the heap, so that the thread's pointer to it stays valid when the Task is moved.
struct Task::State {
  UniqueFunction<Status()> function;
  Status started, result;
  std::thread thread;
};

Task::Task(UniqueFunction<Status()> function) : state_(std::make_unique<State>()) {
  state_->function = std::move(function);
  try {
    state_->thread = std::thread([state = state_.get()] {
      state->result = state->function();
      state->function = nullptr;  // what it captured ends with the work, not with the owner
    });
  } catch (const std::system_error& refused) {
    state_->result = state_->started = MakeSystemError(refused.code().value(), "starting a thread");
    state_->function = nullptr;
  }
}

Status Task::Started() const { return state_ ? state_->started : Status(); }

Task::Task() = default;
Task::Task(Task&& other) noexcept = default;
Task::~Task() { static_cast<void>(Join()); }

Task& Task::operator=(Task&& other) noexcept {
  if (this != &other) {
    // The old function must end before its state is freed, since its thread still writes there.
    static_cast<void>(Join());
    state_ = std::move(other.state_);
  }
  return *this;
}

Status Task::Join() {
  if (!state_) return {};
  if (state_->thread.joinable()) state_->thread.join();
  return state_->result;
}

Pool& Pool::Shared() {
  static Pool* pool = new Pool;  // never destroyed: its workers may still wait when the program exits
  return *pool;
}

size_t Pool::Workers() const {
  static const size_t cores = std::max(1u, std::thread::hardware_concurrency());
  return cores;
}

void Pool::enqueue(UniqueFunction<void()> job) {
  std::unique_lock lock(mutex_);
  // Each queued job claims one idle worker: with one idle and one job queued, a further job starts
  // a new thread. That thread blocks on mutex_ until this call releases it.
  if (jobs_.size() >= idle_ && workers_.size() < Workers()) {
    Task worker([this] {
      work();
      return Status();
    });
    if (worker.Started()) workers_.push_back(std::move(worker));
  }
  if (workers_.empty()) {
    // The job runs on the caller's thread, without the mutex, so that others can enqueue
    // meanwhile.
    lock.unlock();
    return job();
  }
  jobs_.push_back(std::move(job));
  lock.unlock();
  changed_.notify_one();
}

void Pool::work() {
  std::unique_lock lock(mutex_);
  while (true) {
    ++idle_;
    changed_.wait(lock, [this] { return !jobs_.empty(); });
    --idle_;
    auto job = std::move(jobs_.front());
    jobs_.pop_front();
    lock.unlock();
    job();
    // Destroys what the job captured before the mutex is taken again.
    job = nullptr;
    lock.lock();
  }
}

Status Semaphore::Acquire(const Context& ctx, int64_t units) {
  std::unique_lock lock(mutex_);
  const uint64_t ticket = next_ticket_++;
  waiting_.push_back(ticket);
  Status status = ctx.Wait(changed_, lock, [&] { return waiting_.front() == ticket && free_ >= units; });
  if (status) free_ -= units;
  // Needed after a failed wait too: a dead ticket at the front would block all later ones.
  waiting_.remove(ticket);
  lock.unlock();
  changed_.notify_all();
  return status;
}

void Semaphore::Release(int64_t units) {
  {
    std::lock_guard lock(mutex_);
    free_ += units;
  }
  changed_.notify_all();
}

void RwLock::Lock() {
  std::unique_lock lock(mutex_);
  ++waiting_writers_;
  changed_.wait(lock, [this] { return !writer_ && readers_ == 0; });
  --waiting_writers_;
  writer_ = true;
}

bool RwLock::TryLock() {
  std::lock_guard lock(mutex_);
  if (writer_ || readers_ > 0) return false;
  return writer_ = true;
}

void RwLock::Unlock() {
  {
    std::lock_guard lock(mutex_);
    if (!writer_) Panic("RwLock: Unlock without Lock");
    writer_ = false;
  }
  changed_.notify_all();
}

void RwLock::RLock() {
  std::unique_lock lock(mutex_);
  // Waiting writers count as well, or a steady flow of readers could keep a writer out forever.
  changed_.wait(lock, [this] { return !writer_ && waiting_writers_ == 0; });
  ++readers_;
}

bool RwLock::TryRLock() {
  std::lock_guard lock(mutex_);
  if (writer_ || waiting_writers_ > 0) return false;
  ++readers_;
  return true;
}

void RwLock::RUnlock() {
  {
    std::lock_guard lock(mutex_);
    if (readers_ == 0) Panic("RwLock: RUnlock without RLock");
    --readers_;
  }
  changed_.notify_all();
}
