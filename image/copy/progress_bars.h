// Live progress for people: one line a blob, drawn on a terminal while the layers arrive.
//
//   Copying blob 5f70bf18a086 done   |
//   Copying blob 4c2acf0a5c22 [==========>---------------------------] 12.3MiB / 45.1MiB | 23.4 MiB/s
//
// Lines keep the order in which their blobs were started. One that has ended, with all above it, is printed
// for good and scrolls away; only those below it are drawn again.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <string>

#include "base/file.h"
#include "base/io.h"
#include "base/task.h"

namespace copy {

// 1536 is 1.5KiB, with a space in front of the unit 1.5 KiB.
std::string sizeText(double bytes, std::string_view space = "");

struct barState {
  enum class Style {
    kCounters,  // of a known size
    kPartial,   // of a known size, some of which is found at the destination
    kSpinner,   // of an unknown size
  };
  enum class End { kRunning, kCompleted, kAborted, kDropped };

  std::string name, completion;
  Style style = Style::kCounters;
  int64_t total = 0, current = 0, refill = 0;
  End end = End::kRunning;
  double seconds_per_byte = 0;  // moving average
  int samples = 0;

  // "%.1f / %.1f (skipped: %.1f = %.2f%%)" of the position, the total and what needed no fetching.
  std::string PartialStatistics() const;
  // The line, without a line break: the bar in it shrinks so that the rest fits in the columns. `frame`
  // counts redraws.
  std::string Line(size_t frame, size_t columns) const;
};

class progressPool;

// One blob's line. Destroying it aborts it, unless it is complete; the line stays as it was last.
class progressBar {
 public:
  progressBar(progressPool& pool, std::shared_ptr<barState> state, int64_t original_size)
      : pool_(&pool), state_(std::move(state)), originalSize_(original_size) {}
  progressBar(progressBar&&) noexcept = default;
  ~progressBar() {
    if (state_) Abort(false);
  }

  // Counts what is read through the result, which must not outlive the bar.
  std::unique_ptr<Reader> ProxyReader(std::unique_ptr<Reader> reader);

  int64_t Current() const;
  void SetCurrent(int64_t position);
  void SetRefill(int64_t bytes);  // the part of the total that needed no fetching
  void Advance(int64_t bytes, std::chrono::nanoseconds elapsed);
  void mark100PercentComplete();
  // Ends the bar; `drop` removes its line. Does nothing to one that has ended.
  void Abort(bool drop);

 private:
  progressPool* pool_;
  std::shared_ptr<barState> state_;
  int64_t originalSize_;
};

// The lines of one batch of blobs. Bars may be used by any number of threads.
class progressPool {
 public:
  // Null: nothing is drawn. The terminal is borrowed.
  explicit progressPool(FileWriter* terminal);
  // Draws the last frame. Every bar must have ended.
  ~progressPool();

  // A size of 0 or less is unknown. `partial`: ranges of the blob are fetched.
  progressBar Add(std::string name, std::string completion, int64_t size, bool partial);

 private:
  friend class progressBar;
  void draw();
  std::string nextFrame(size_t frame);  // what the terminal must get

  FileWriter* terminal_;
  std::mutex mutex_;  // guards everything below and the states of the bars
  std::condition_variable changed_;
  std::deque<std::shared_ptr<barState>> bars_;  // those not printed for good
  size_t live_lines_ = 0;                       // that the next frame replaces
  bool finished_ = false;
  Task drawer_;
};

}  // namespace copy
