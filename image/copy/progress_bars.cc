/*
 * Keeps a block of lines on a terminal up to date while other threads move the bars. Bars only
 * change their shared state, under the pool's mutex; one task wakes every kRefresh, turns the
 * states into text under that mutex and writes it after unlocking. Each frame moves the cursor
 * back up over the block that the previous one left and draws it again. The pool's destructor
 * wakes the task early for a last frame.
 */
#include "image/copy/progress_bars.h"

#include <sys/ioctl.h>

#include <algorithm>
#include <array>

namespace copy {

namespace {

constexpr size_t kBarWidth = 40;
constexpr std::array kSpinnerFrames = {".", "..", "...", "....", ""};
constexpr size_t kSpinnerWidth = 4;
constexpr int kSpeedAge = 30;  // samples that the average of the speed remembers
constexpr auto kRefresh = std::chrono::milliseconds(120);

// At most `width` columns; nothing where there is no room for a bar that tells anything.
std::string filler(const barState& bar, size_t width) {
  if (width < 10) return "";
  const auto inner = static_cast<int>(std::min(width, kBarWidth)) - 2;
  const double share = bar.total > 0 ? static_cast<double>(bar.current) / static_cast<double>(bar.total) : 0;
  // With 25 columns left and 1024 of 2048 bytes, inner is 23 and full is 11: ten '=', the '>' and
  // twelve '-'. The clamp keeps a position beyond the total inside the brackets.
  const int full = std::clamp(static_cast<int>(share * inner), 0, inner);
  std::string text(static_cast<size_t>(full), '=');
  if (full > 0 && full < inner) text.back() = '>';
  return "[" + text + std::string(static_cast<size_t>(inner - full), '-') + "] ";
}

}  // namespace

std::string sizeText(double bytes, std::string_view space) {
  constexpr std::array kUnits = {"b", "KiB", "MiB", "GiB", "TiB"};
  size_t unit = 0;
  // Stops at the last unit, so 2048 TiB stays 2048.0TiB.
  for (; bytes >= 1024 && unit + 1 < kUnits.size(); ++unit) bytes /= 1024;
  return fmt::format("{:.1f}{}{}", bytes, space, kUnits[unit]);
}

std::string barState::PartialStatistics() const {
  const auto size = [](int64_t bytes) { return sizeText(static_cast<double>(bytes)); };
  // Without a total the percentage would divide by zero.
  if (total == 0) return fmt::format("{} / {} (skipped: {})", size(current), size(total), size(refill));
  return fmt::format("{} / {} (skipped: {} = {:.2f}%)", size(current), size(total), size(refill),
                     100 * static_cast<double>(refill) / static_cast<double>(total));
}

std::string barState::Line(size_t frame, size_t columns) const {
  const bool completed = end == End::kCompleted;
  const auto size = [](int64_t bytes) { return sizeText(static_cast<double>(bytes)); };
  const std::string speed = sizeText(seconds_per_byte > 0 ? 1 / seconds_per_byte : 0, " ") + "/s";
  const std::string title = completed ? completion : name;
  std::string rest;
  switch (style) {
    case Style::kSpinner:
      if (completed) return title;
      return fmt::format("{} {:<{}} {}", title, kSpinnerFrames[frame % kSpinnerFrames.size()], kSpinnerWidth,
                         speed)
          .substr(0, columns);
    case Style::kPartial:
      rest = PartialStatistics();
      break;
    case Style::kCounters:
      rest = completed ? " | " : size(current) + " / " + size(total) + " | " + speed;
  }
  // The 2 stands for the space after the title and the one that filler puts after its bracket.
  const size_t taken = title.size() + 2 + rest.size();
  const std::string bar = completed || taken >= columns ? "" : filler(*this, columns - taken);
  return (title + " " + bar + rest).substr(0, columns);
}

// ---- One bar ----

namespace {

class countingReader : public Reader {
 public:
  countingReader(std::unique_ptr<Reader> reader, progressBar& bar) : reader_(std::move(reader)), bar_(bar) {}
  Result<size_t> Read(std::span<char> buffer) override {
    const auto start = std::chrono::steady_clock::now();
    const size_t n = TRY(reader_->Read(buffer));
    // The time covers the inner read alone, not what the consumer does between reads. A read of 0
    // bytes is no sample.
    if (n > 0) bar_.Advance(static_cast<int64_t>(n), std::chrono::steady_clock::now() - start);
    return n;
  }

 private:
  std::unique_ptr<Reader> reader_;
  progressBar& bar_;
};

}  // namespace

std::unique_ptr<Reader> progressBar::ProxyReader(std::unique_ptr<Reader> reader) {
  return std::make_unique<countingReader>(std::move(reader), *this);
}

int64_t progressBar::Current() const {
  std::lock_guard lock(pool_->mutex_);
  return state_->current;
}

void progressBar::SetCurrent(int64_t position) {
  std::lock_guard lock(pool_->mutex_);
  state_->current = position;
}

void progressBar::SetRefill(int64_t bytes) {
  std::lock_guard lock(pool_->mutex_);
  state_->refill = bytes;
}

void progressBar::Advance(int64_t bytes, std::chrono::nanoseconds elapsed) {
  std::lock_guard lock(pool_->mutex_);
  barState& bar = *state_;
  bar.current += bytes;
  if (bytes <= 0) return;
  // The first samples count alike, so that one slow first byte does not set the speed for long.
  const double weight = std::max(2.0 / (kSpeedAge + 1), 1.0 / ++bar.samples);
  const double sample = std::chrono::duration<double>(elapsed).count() / static_cast<double>(bytes);
  // An average of seconds per byte, which Line inverts. The first sample has weight 1 and the
  // second 1/2, so 1 s and then 3 s per byte give 2. From the 16th on, 1/16 is below 2/31 and the
  // weight stays at 2/31.
  bar.seconds_per_byte += (sample - bar.seconds_per_byte) * weight;
}

void progressBar::mark100PercentComplete() {
  std::lock_guard lock(pool_->mutex_);
  barState& bar = *state_;
  if (bar.end != barState::End::kRunning) return;
  // A blob of known size jumps to its end even if nothing was read, as when it was skipped. For an
  // unknown size, what was counted becomes the total.
  if (originalSize_ > 0) {
    bar.current = originalSize_;
  } else {
    bar.total = bar.current;
  }
  bar.end = barState::End::kCompleted;
}

void progressBar::Abort(bool drop) {
  std::lock_guard lock(pool_->mutex_);
  if (state_->end != barState::End::kRunning) return;
  state_->end = drop ? barState::End::kDropped : barState::End::kAborted;
}

// ---- All of them ----

progressPool::progressPool(FileWriter* terminal) : terminal_(terminal) {
  if (terminal_) {
    drawer_ = Task([this]() -> Status {
      draw();
      return {};
    });
  }
}

// Members go in reverse order, so drawer_, declared last, is destroyed while the mutex, the
// condition and the bars it uses still exist.
progressPool::~progressPool() {
  {
    std::lock_guard lock(mutex_);
    finished_ = true;
  }
  changed_.notify_all();
}

progressBar progressPool::Add(std::string name, std::string completion, int64_t size, bool partial) {
  using Style = barState::Style;
  auto state = std::make_shared<barState>();
  state->name = std::move(name);
  state->completion = std::move(completion);
  state->style = size <= 0 ? Style::kSpinner : partial ? Style::kPartial : Style::kCounters;
  state->total = std::max<int64_t>(size, 0);
  // Without a terminal no task would ever take the state out of bars_; the bar alone owns it and
  // still counts.
  if (terminal_) {
    std::lock_guard lock(mutex_);
    bars_.push_back(state);
  }
  return progressBar(*this, std::move(state), size);
}

void progressPool::draw() {
  for (size_t frame = 0;; ++frame) {
    std::unique_lock lock(mutex_);
    // The predicate also catches a finish set before the wait began. The frame is made after the
    // flag is seen, so the last one shows the final states.
    const bool last = changed_.wait_for(lock, kRefresh, [this] { return finished_; });
    const std::string text = nextFrame(frame);
    lock.unlock();
    // Without the lock: a slow or stopped terminal holds up no layer. One that is gone stops no copy.
    if (!text.empty()) static_cast<void>(terminal_->Write(text));
    if (last) return;
  }
}

std::string progressPool::nextFrame(size_t frame) {
  winsize window{};
  // Asked for at each frame, so a resized window counts from the next one.
  if (ioctl(terminal_->Descriptor(), TIOCGWINSZ, &window)) window = {};
  const size_t columns = window.ws_col > 0 ? window.ws_col : 80,
               rows = window.ws_row > 0 ? window.ws_row : 24;

  std::string text;
  // What the user types meanwhile (^C) moves the cursor: back to the first column.
  if (live_lines_ > 0) text = fmt::format("\r\x1b[{}A", live_lines_);
  const auto add = [&](const barState& bar) {
    // A line that wraps would take two, and the next frame would begin in the wrong one.
    text += bar.Line(frame, columns - 1) + "\x1b[K\n";
  };
  // Dropped bars go first, or the loop below would print one at the front for good.
  std::erase_if(bars_, [](const auto& bar) { return bar->end == barState::End::kDropped; });
  for (; !bars_.empty() && bars_.front()->end != barState::End::kRunning; bars_.pop_front()) {
    add(*bars_.front());
  }
  // One row is left for the cursor, which rests below the block: 4 rows allow 3 live lines. With
  // more, the top would scroll away where the cursor cannot return to it. Bars beyond that wait
  // undrawn until those above have ended.
  const size_t live = std::min(bars_.size(), std::max<size_t>(rows, 2) - 1);
  for (size_t i = 0; i < live; ++i) add(*bars_[i]);
  // A shorter block, for instance after a drop, leaves old lines under the cursor.
  if (live < live_lines_) text += "\x1b[J";
  live_lines_ = live;
  return text;
}

}  // namespace copy
