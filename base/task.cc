#include "base/task.h"

#include <algorithm>

struct Task::State {
  UniqueFunction<Status()> function;
  Status result;
  std::thread thread;
};

Task::Task(UniqueFunction<Status()> function) : state_(std::make_unique<State>()) {
  state_->function = std::move(function);
  state_->thread = std::thread([state = state_.get()] {
    state->result = state->function();
    state->function = nullptr;  // what it captured ends with the work, not with the owner
  });
}

Task::Task() = default;
Task::Task(Task&& other) noexcept = default;
Task::~Task() { static_cast<void>(Join()); }

Task& Task::operator=(Task&& other) noexcept {
  if (this != &other) {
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

Pool::Pool() {
  const unsigned count = std::max(1u, std::thread::hardware_concurrency());
  for (unsigned i = 0; i < count; ++i) workers_.emplace_back([this] { work(); });
}

size_t Pool::Workers() const { return workers_.size(); }

void Pool::enqueue(UniqueFunction<void()> job) {
  {
    std::lock_guard lock(mutex_);
    jobs_.push_back(std::move(job));
  }
  changed_.notify_one();
}

void Pool::work() {
  std::unique_lock lock(mutex_);
  while (true) {
    changed_.wait(lock, [this] { return !jobs_.empty(); });
    auto job = std::move(jobs_.front());
    jobs_.pop_front();
    lock.unlock();
    job();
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
