// ReadAhead and SeeBeside: one ring of bytes and three positions in the stream.
//
//   filled   the source has been read up to here, straight into the ring
//   seen     `see` has had the bytes up to here
//   taken    the caller has no more use for the bytes up to here
//
// `see` and the caller both follow `filled`, side by side, and look at the bytes where they lie; the source
// is read on as far as the slower of them has made room. Unlike a pipe, nobody copies in or out, and the lock
// is held only to move a position.
#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <optional>

#include "base/io.h"
#include "base/task.h"

namespace {

constexpr size_t kRing = 2 << 20;
constexpr size_t kPiece = kBufferSize;    // the most that a stage works on before it tells the others
constexpr size_t kSmallStream = 1 << 20;  // is over before threads would pay

class StagedReader : public Reader {
 public:
  StagedReader(std::unique_ptr<Reader> source, bool ahead, UniqueFunction<Status(std::string_view)> see,
               UniqueFunction<Status()> end)
      : source_(std::move(source)), ahead_(ahead), see_(std::move(see)), end_(std::move(end)) {}

  ~StagedReader() override { stop(); }

  Result<size_t> Read(std::span<char> buffer) override { return ReadThroughView(*this, buffer); }

  Result<std::string_view> View(std::span<char> spare) override {
    if (!outcome_) {
      const Result<std::string_view> piece = ring_ ? fromRing(spare.size()) : fromSource(spare);
      if (piece && !piece->empty()) return piece;
      outcome_ = !piece ? Status(piece.error()) : end_ ? end_() : Status();
    }
    TRY(*outcome_);
    return std::string_view();
  }

 private:
  using Lock = std::unique_lock<std::mutex>;

  // All stages on the caller's thread.
  Result<std::string_view> fromSource(std::span<char> spare) {
    const std::string_view piece = TRY(source_->View(spare));
    if (see_ && !piece.empty()) TRY(see_(piece));
    const bool was_small = passed_ <= kSmallStream;
    passed_ += piece.size();
    if (was_small && passed_ > kSmallStream) {
      ring_ = std::make_unique_for_overwrite<char[]>(kRing);
      if (see_) seer_ = Task([this] { return seeAll(); });
      if (!seer_.Started()) ring_.reset();
    }
    return piece;
  }

  Result<std::string_view> fromRing(size_t most) {
    // Not before this call: the caller may still have been looking at bytes that lie in the source.
    if (ahead_ && !filler_) {
      filler_.emplace([this] { return fillAll(); });
      ahead_ = filler_->Started().has_value();
    }
    Lock lock(mutex_);
    taken_ = lent_;
    if (hasRoom()) room_.notify_one();
    if (!ahead_ && lent_ == filled_) fill(lock);
    data_.wait(lock, [this] { return filled_ > lent_ || source_end_ || stopped_; });
    if (filled_ > lent_ && !stopped_) {
      const std::string_view piece = filledFrom(lent_).substr(0, most);
      lent_ += piece.size();
      return piece;
    }
    lock.unlock();
    if (filler_) static_cast<void>(filler_->Join());
    TRY(seer_.Join());
    TRY(*source_end_);
    return std::string_view();
  }

  // Reads one piece, once there is room for it. Returns whether more may follow.
  bool fill(Lock& lock) {
    room_.wait(lock, [this] { return hasRoom() || stopped_; });
    if (stopped_ || source_end_) return false;
    const size_t start = filled_ % kRing;
    lock.unlock();
    const Result<size_t> got = source_->Read({ring_.get() + start, std::min(kPiece, kRing - start)});
    lock.lock();
    filled_ += got.value_or(0);
    if (got.value_or(0) == 0) source_end_ = got ? Status() : Status(got.error());
    data_.notify_all();
    return !source_end_;
  }

  Status fillAll() {
    Lock lock(mutex_);
    while (fill(lock)) continue;
    return {};
  }

  Status seeAll() {
    Lock lock(mutex_);
    while (true) {
      data_.wait(lock, [this] { return filled_ > seen_ || source_end_ || stopped_; });
      if (filled_ == seen_ || stopped_) return {};
      const std::string_view piece = filledFrom(seen_).substr(0, kPiece);
      lock.unlock();
      if (const Status seen = see_(piece); !seen) {
        stop();
        return seen;
      }
      lock.lock();
      seen_ += piece.size();
      if (hasRoom()) room_.notify_one();
    }
  }

  // Lets every stage leave.
  void stop() {
    const Lock lock(mutex_);
    stopped_ = true;
    data_.notify_all();
    room_.notify_all();
  }

  bool hasRoom() const { return filled_ - (see_ ? std::min(seen_, taken_) : taken_) + kPiece <= kRing; }

  // As far as they lie in one piece.
  std::string_view filledFrom(uint64_t position) const {
    const size_t start = position % kRing;
    return {ring_.get() + start, std::min<size_t>(filled_ - position, kRing - start)};
  }

  const std::unique_ptr<Reader> source_;
  bool ahead_;
  const UniqueFunction<Status(std::string_view)> see_;
  const UniqueFunction<Status()> end_;
  uint64_t passed_ = 0;            // without the ring
  std::optional<Status> outcome_;  // once the caller has had it

  std::unique_ptr<char[]> ring_;
  std::mutex mutex_;
  std::condition_variable data_, room_;
  uint64_t filled_ = 0, seen_ = 0, taken_ = 0;
  uint64_t lent_ = 0;  // the end of the caller's present piece
  std::optional<Status> source_end_;
  bool stopped_ = false;  // `see` has failed, or the caller has left

  Task seer_;  // joined first, both
  std::optional<Task> filler_;
};

}  // namespace

std::unique_ptr<Reader> ReadAhead(std::unique_ptr<Reader> source,
                                  UniqueFunction<Status(std::string_view)> see,
                                  UniqueFunction<Status()> end) {
  return std::make_unique<StagedReader>(std::move(source), true, std::move(see), std::move(end));
}

std::unique_ptr<Reader> SeeBeside(std::unique_ptr<Reader> source,
                                  UniqueFunction<Status(std::string_view)> see,
                                  UniqueFunction<Status()> end) {
  return std::make_unique<StagedReader>(std::move(source), false, std::move(see), std::move(end));
}
