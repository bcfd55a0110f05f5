// Threads with an owner. A Task is joined by its destructor and nothing is detached, so no thread outlives
// what it works on. Work that is bound by the processor (compressing, hashing of chunks) goes to the one Pool
// of the process instead, so that one big layer uses all cores and ten layers do not start eighty threads;
// jobs on the pool never wait for each other. No thread starts before `main` has looked up the re-execution
// table.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <future>
#include <list>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "base/context.h"
#include "base/error.h"
#include "base/function.h"

// A thread that runs one function to its end. Make sure before destroying it that the function can end:
// cancel its context, close its pipe.
class Task {
 public:
  Task();
  explicit Task(UniqueFunction<Status()> function);
  ~Task();
  Task(Task&& other) noexcept;
  Task& operator=(Task&& other) noexcept;

  // Fails if the system gave no thread, as under a limit on processes. The function was then destroyed
  // without a call, and Join returns the same error. Whoever waits for the task in another way than Join asks
  // first.
  Status Started() const;

  // Waits for the end and returns what the function returned; again the same when called again. Without a
  // function it is a success.
  Status Join();

 private:
  struct State;
  std::unique_ptr<State> state_;
};

// The process-wide workers, up to one per core, each started when a job finds none idle. The pool works with
// the threads that it gets; without any, Submit runs the job itself.
class Pool {
 public:
  static Pool& Shared();
  size_t Workers() const;  // at most

  // Runs the job on a worker. The future is ready when it has ended; whoever lends memory to the job waits
  // for it.
  template <class F>
  auto Submit(F job) -> std::future<std::invoke_result_t<F&>> {
    auto task = std::make_shared<std::packaged_task<std::invoke_result_t<F&>()>>(std::move(job));
    auto result = task->get_future();
    enqueue([task] { (*task)(); });
    return result;
  }

 private:
  Pool() = default;
  void enqueue(UniqueFunction<void()> job);
  void work();

  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<UniqueFunction<void()>> jobs_;
  std::vector<Task> workers_;
  size_t idle_ = 0;
};

// A weighted semaphore: units are granted in the order in which they were asked for.
class Semaphore {
 public:
  explicit Semaphore(int64_t units) : free_(units) {}

  // Waits until `units` are free, or the context ends (nothing is taken then).
  Status Acquire(const Context& ctx, int64_t units = 1);
  void Release(int64_t units = 1);

 private:
  std::mutex mutex_;
  std::condition_variable_any changed_;
  std::list<uint64_t> waiting_;  // tickets, oldest first
  uint64_t next_ticket_ = 0;
  int64_t free_;
};

// A reader/writer lock that another thread than the taker may release, and where a waiting writer holds back
// new readers (a std::shared_mutex stays locked when another thread releases it).
class RwLock {
 public:
  void Lock();
  void Unlock();
  void RLock();
  void RUnlock();
  bool TryLock();
  bool TryRLock();

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  int readers_ = 0;
  int waiting_writers_ = 0;
  bool writer_ = false;
};
