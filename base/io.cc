/*
 * Moves bytes between Readers and Writers, within one thread or across two. The whole-stream
 * helpers loop over Read or View, and the small readers wrap another reader, forwarding View where
 * that saves a copy. Across threads, RingReader and RingWriter share one Ring: the writer advances
 * `written`, the reader advances `taken`, and a side that closes leaves its error there for the
 * other. Produce and Consume put one end of such a pipe into a Task; their destructors close the
 * own end, cancel the context and then join, in this order.
 */
#include "base/io.h"

#include <algorithm>
#include <cstring>

#include "base/task.h"

// The fallback goes through Read. A class whose Read is ReadThroughView must therefore override
// View, or the two would call each other without end.
Result<std::string_view> Reader::View(std::span<char> spare) {
  const size_t n = TRY(Read(spare));
  return std::string_view(spare.data(), n);
}

Result<size_t> ReadThroughView(Reader& reader, std::span<char> buffer) {
  const std::string_view piece = TRY(reader.View(buffer));
  // A View that used the spare space has put the bytes into `buffer` already; only a piece from
  // the reader's own memory is copied.
  if (piece.data() != buffer.data()) std::copy(piece.begin(), piece.end(), buffer.data());
  return piece.size();
}

Result<size_t> ReadUpTo(Reader& reader, std::span<char> buffer) {
  size_t got = 0;
  // One Read may give less than asked for before the end, hence the loop. An error discards the
  // count of earlier rounds.
  while (got < buffer.size()) {
    const size_t n = TRY(reader.Read(buffer.subspan(got)));
    if (n == 0) break;
    got += n;
  }
  return got;
}

Status ReadFull(Reader& reader, std::span<char> buffer) {
  if (TRY(ReadUpTo(reader, buffer)) < buffer.size()) return ErrUnexpectedEnd;
  return {};
}

Result<std::string> ReadAtMost(Reader& reader, int64_t limit) {
  std::string text;
  size_t size = 0;
  // Only one byte beyond the limit tells a stream of exactly `limit` bytes from a longer one. With
  // limit 4, `most` is 5: "abcd" stops at size 4 when Read gives 0, "abcde" reaches 5 and fails.
  const size_t most = static_cast<size_t>(limit) + 1;
  while (size < most) {
    // Starts at 16 KiB and doubles, so a short stream does not cost the whole limit in memory. At
    // least one byte stays free behind `size`, as Read must not get an empty buffer.
    text.resize(std::min(most, std::max<size_t>(size * 2, 16 << 10)));
    const size_t n = TRY(reader.Read(std::span(text).subspan(size)));
    if (n == 0) break;
    size += n;
  }
  if (size == most) return Errorf("exceeded maximum allowed size of {} bytes", limit);
  text.resize(size);
  return text;
}

Result<int64_t> Copy(Writer& to, Reader& from) {
  auto buffer = std::make_unique_for_overwrite<char[]>(kBufferSize);
  int64_t total = 0;
  while (true) {
    const std::string_view piece = TRY(from.View({buffer.get(), kBufferSize}));
    if (piece.empty()) return total;
    // The piece may lie inside `from` and lasts until its next call, so it is written before the
    // loop goes on.
    TRY(to.Write(piece));
    total += static_cast<int64_t>(piece.size());
  }
}

Result<int64_t> Drain(Reader& reader) {
  FunctionWriter nowhere([](std::string_view) { return Status(); });
  return Copy(nowhere, reader);
}

Result<size_t> StringReader::Read(std::span<char> buffer) {
  const size_t n = std::min(buffer.size(), text_.size() - position_);
  std::copy_n(text_.data() + position_, n, buffer.data());
  position_ += n;
  return n;
}

Result<size_t> LimitedReader::Read(std::span<char> buffer) {
  // With the allowance used up, the inner reader is not called: its further bytes belong to
  // others, and it must not get an empty buffer. A negative limit acts like 0.
  if (left_ <= 0) return 0;
  if (static_cast<uint64_t>(left_) < buffer.size()) buffer = buffer.first(static_cast<size_t>(left_));
  const size_t n = TRY(reader_.Read(buffer));
  left_ -= static_cast<int64_t>(n);
  return n;
}

TeeReader::TeeReader(std::unique_ptr<Reader> reader, UniqueFunction<Status(std::string_view)> see,
                     UniqueFunction<Status()> end)
    : reader_(std::move(reader)), see_(std::move(see)), end_(std::move(end)) {}

Result<size_t> TeeReader::Read(std::span<char> buffer) { return ReadThroughView(*this, buffer); }

Result<std::string_view> TeeReader::View(std::span<char> spare) {
  // A failure of `see` or `end` is the tee's own, so it is kept and repeated here. An error of the
  // inner reader is not stored, since that reader repeats it.
  if (!failed_.empty()) return failed_[0];
  const std::string_view piece = TRY(reader_->View(spare));
  Status status;
  if (!piece.empty()) {
    status = see_(piece);
  } else if (!ended_) {
    // Set before the call, so that further reads at the end do not run `end` again.
    ended_ = true;
    if (end_) status = end_();
  }
  if (!status) {
    failed_.push_back(status.error());
    return failed_[0];
  }
  return piece;
}

std::unique_ptr<Reader> WhileRunning(const Context& ctx, std::unique_ptr<Reader> stream) {
  // The context is asked after a piece has arrived: a blocked read is not interrupted, but its
  // bytes are withheld if the context ended meanwhile.
  return std::make_unique<TeeReader>(std::move(stream), [ctx](std::string_view) { return ctx.Check(); });
}

Status WriteCounter::Write(std::string_view data) {
  TRY(writer_.Write(data));
  Count += static_cast<int64_t>(data.size());
  return {};
}

namespace {

// Moves on when the current reader gives an empty piece. An error leaves next_ in place, so the
// next call meets the same error and not the data behind it.
class ConcatReader : public Reader {
 public:
  explicit ConcatReader(std::vector<std::unique_ptr<Reader>> readers) : readers_(std::move(readers)) {}
  Result<size_t> Read(std::span<char> buffer) override { return ReadThroughView(*this, buffer); }
  Result<std::string_view> View(std::span<char> spare) override {
    for (; next_ < readers_.size(); ++next_) {
      const std::string_view piece = TRY(readers_[next_]->View(spare));
      if (!piece.empty()) return piece;
    }
    return std::string_view();
  }

 private:
  std::vector<std::unique_ptr<Reader>> readers_;
  size_t next_ = 0;
};

class BorrowedReader : public Reader {
 public:
  explicit BorrowedReader(Reader& reader) : reader_(reader) {}
  Result<size_t> Read(std::span<char> buffer) override { return reader_.Read(buffer); }
  Result<std::string_view> View(std::span<char> spare) override { return reader_.View(spare); }

 private:
  Reader& reader_;
};

// Fields are destroyed in reverse order of declaration, so reader_ goes while owner_ still holds
// what it may refer to. Swapping the fields would break that.
class OwningReader : public Reader {
 public:
  OwningReader(std::unique_ptr<Reader> reader, std::shared_ptr<void> owner)
      : owner_(std::move(owner)), reader_(std::move(reader)) {}
  Result<size_t> Read(std::span<char> buffer) override { return reader_->Read(buffer); }
  Result<std::string_view> View(std::span<char> spare) override { return reader_->View(spare); }

 private:
  std::shared_ptr<void> owner_;  // destroyed last
  std::unique_ptr<Reader> reader_;
};

}  // namespace

std::unique_ptr<Reader> Concat(std::vector<std::unique_ptr<Reader>> readers) {
  return std::make_unique<ConcatReader>(std::move(readers));
}

std::unique_ptr<Reader> Prepend(std::string head, std::unique_ptr<Reader> reader) {
  std::vector<std::unique_ptr<Reader>> readers;
  readers.push_back(std::make_unique<StringReader>(std::move(head)));
  readers.push_back(std::move(reader));
  return Concat(std::move(readers));
}

std::unique_ptr<Reader> Borrow(Reader& reader) { return std::make_unique<BorrowedReader>(reader); }

std::unique_ptr<Reader> WithOwner(std::unique_ptr<Reader> reader, std::shared_ptr<void> owner) {
  return std::make_unique<OwningReader>(std::move(reader), std::move(owner));
}

BufferedReader::BufferedReader(Reader& reader, size_t size) : reader_(reader), buffer_(size, '\0') {}

Result<size_t> BufferedReader::Read(std::span<char> buffer) {
  if (begin_ == end_) {
    // With nothing buffered, a large read goes straight to the source and saves a copy. With bytes
    // left over it must not, or it would overtake them.
    if (buffer.size() >= buffer_.size()) return reader_.Read(buffer);
    begin_ = end_ = 0;
    if (TRY(fill()) == 0) return 0;
  }
  const size_t n = std::min(buffer.size(), end_ - begin_);
  std::copy_n(buffer_.data() + begin_, n, buffer.data());
  begin_ += n;
  return n;
}

// Reads more behind what is buffered; 0 at the end of the stream.
Result<size_t> BufferedReader::fill() {
  // Needs room: Read and ReadLine come with an empty buffer, Peek with fewer bytes than it holds
  // at most. In a full one the source would get an empty span, and its 0 would look like the end.
  // The move makes views from an earlier Peek stale.
  if (begin_ > 0) {
    std::memmove(buffer_.data(), buffer_.data() + begin_, end_ - begin_);
    end_ -= begin_;
    begin_ = 0;
  }
  const size_t n = TRY(reader_.Read(std::span(buffer_).subspan(end_)));
  end_ += n;
  return n;
}

Result<std::string_view> BufferedReader::Peek(size_t count) {
  // A larger count could never be met, and the loop would call fill without room.
  count = std::min(count, buffer_.size());
  while (end_ - begin_ < count) {
    if (TRY(fill()) == 0) break;
  }
  return std::string_view(buffer_).substr(begin_, std::min(count, end_ - begin_));
}

void BufferedReader::Skip(size_t count) { begin_ += std::min(count, end_ - begin_); }

Result<std::string> BufferedReader::ReadLine(size_t limit) {
  std::string line;
  while (true) {
    if (begin_ == end_) {
      begin_ = end_ = 0;
      // What has been gathered is then a last line without newline, or empty if there are no more
      // lines.
      if (TRY(fill()) == 0) return line;
    }
    const std::string_view ready = std::string_view(buffer_).substr(begin_, end_ - begin_);
    const size_t newline = ready.find('\n');
    const size_t n = newline == ready.npos ? ready.size() : newline + 1;
    // The newline counts, so a limit of 4 admits "one\n". Checking before the append bounds the
    // memory for a line.
    if (line.size() + n > limit) return Errorf("a line is longer than {} bytes", limit);
    line.append(ready.substr(0, n));
    begin_ += n;
    if (newline != ready.npos) return line;
  }
}

// ---- Pipe ----

namespace {

// What both ends of a pipe share. `written` and `taken` count bytes since the start and only grow.
// Their remainder by `size` is the place in `data`; their difference, from 0 to `size`, is what is
// held, so full and empty differ without a spare byte.
struct Ring {
  Ring(const Context& context, size_t capacity)
      : ctx(context), data(std::make_unique_for_overwrite<char[]>(capacity)), size(capacity) {}

  size_t Held() const { return static_cast<size_t>(written - taken); }
  size_t Free() const { return size - Held(); }

  Context ctx;
  std::mutex mutex;
  std::condition_variable_any changed;
  std::unique_ptr<char[]> data;
  size_t size;
  uint64_t written = 0, taken = 0;  // the ring holds the bytes from `taken` to `written`
  // Each side wakes the other only when that waits and has enough to do: a wake-up for every piece would cost
  // more than the copying.
  bool reader_waits = false;
  size_t wanted = 0;   // the free space that a waiting writer wants; 0: none waits
  bool ended = false;  // the writer is done; `writer_error` says how
  bool reader_gone = false;
  std::vector<Error> writer_error, reader_error;  // none or one
};

class RingReader : public PipeReader {
 public:
  explicit RingReader(std::shared_ptr<Ring> ring) : ring_(std::move(ring)) {}
  ~RingReader() override { CloseWithError(ErrClosedPipe); }

  Result<size_t> Read(std::span<char> buffer) override {
    Ring& r = *ring_;
    std::unique_lock lock(r.mutex);
    if (r.reader_gone) return r.reader_error[0];
    // Set under the lock, which is given up only inside Wait: the writer never sees it while this
    // side is awake.
    r.reader_waits = true;
    Status status = r.ctx.Wait(r.changed, lock, [&] { return r.Held() > 0 || r.ended; });
    r.reader_waits = false;
    if (!status) {
      // CloseWithError takes the same mutex, which is not recursive.
      lock.unlock();
      CloseWithError(status.error());  // what arrives later must not follow an error
      return status.error();
    }
    // The wait succeeded with nothing held, so the writer has ended. Its error is looked at only
    // now, behind the last byte.
    if (r.written == r.taken) {
      if (!r.writer_error.empty()) return r.writer_error[0];
      return 0;
    }
    // Takes what lies in one stretch. With size 4, taken 3 and written 6, `start` is 3 and this
    // read gets 1 byte; the next one gets 2 from the front.
    const size_t start = r.taken % r.size;
    const size_t n = std::min({buffer.size(), r.Held(), r.size - start});
    // The writer never touches what lies between `taken` and `written`, so the copy needs no lock.
    lock.unlock();
    std::memcpy(buffer.data(), r.data.get() + start, n);
    lock.lock();
    // Advancing before the copy would let the writer overwrite bytes still being read.
    r.taken += n;
    const bool wake = r.wanted > 0 && r.Free() >= r.wanted;
    lock.unlock();
    if (wake) r.changed.notify_all();
    return n;
  }

  void CloseWithError(const Error& error) override {
    {
      std::lock_guard lock(ring_->mutex);
      // The first close decides: the destructor's ErrClosedPipe does not replace an earlier error.
      if (ring_->reader_gone) return;
      ring_->reader_gone = true;
      ring_->reader_error.push_back(error);
    }
    ring_->changed.notify_all();
  }

 private:
  std::shared_ptr<Ring> ring_;
};

class RingWriter : public PipeWriter {
 public:
  explicit RingWriter(std::shared_ptr<Ring> ring) : ring_(std::move(ring)) {}
  ~RingWriter() override { CloseWithError(ErrAbandoned); }

  Status Write(std::string_view data) override {
    // A failure sticks, or a later write could succeed behind a gap in the data.
    if (failed_) return *failed_;
    Ring& r = *ring_;
    while (!data.empty()) {
      std::unique_lock lock(r.mutex);
      // A full ring makes the writer wait for a larger gap. With 3 MiB to write into 1 MiB that is
      // 512 KiB, with 100 bytes left it is 100. If there is room, `wanted` stays 0 and one free
      // byte will do.
      if (r.Free() == 0) r.wanted = std::min(data.size(), r.size / 2);
      Status status = r.ctx.Wait(r.changed, lock, [&] {
        return r.reader_gone || r.ended || r.Free() >= std::max<size_t>(r.wanted, 1);
      });
      r.wanted = 0;
      // The context's error comes first, then the reader's, then a write after our own end.
      if (status && r.reader_gone) status = r.reader_error[0];
      if (status && r.ended) status = ErrClosedPipe;
      if (!status) return *(failed_ = status.error());
      const size_t start = r.written % r.size;
      const size_t n = std::min({data.size(), r.Free(), r.size - start});
      lock.unlock();
      std::memcpy(r.data.get() + start, data.data(), n);
      lock.lock();
      // The reader may use bytes as soon as `written` covers them, so this follows the copy.
      r.written += n;
      const bool wake = r.reader_waits;
      lock.unlock();
      if (wake) r.changed.notify_all();
      data.remove_prefix(n);
    }
    return {};
  }

  Status Close() override {
    // After a failed write the data has a gap, so the reader must get the error and no regular
    // end.
    if (failed_) {
      end({*failed_});
      return *failed_;
    }
    end({});
    return {};
  }
  void CloseWithError(const Error& error) override { end({error}); }

 private:
  void end(std::vector<Error> error) {
    {
      std::lock_guard lock(ring_->mutex);
      // Only the first end counts, so the destructor's ErrAbandoned changes nothing after a Close.
      if (ring_->ended) return;
      ring_->ended = true;
      ring_->writer_error = std::move(error);
    }
    ring_->changed.notify_all();
  }
  std::shared_ptr<Ring> ring_;
  std::optional<Error> failed_;
};

class ProducedReader : public Reader {
 public:
  ProducedReader(const Context& ctx, UniqueFunction<Status(const Context&, Writer&)> produce) : cancel_(ctx) {
    Pipe pipe = MakePipe(cancel_.Get());
    reader_ = std::move(pipe.reader);
    task_ = Task(
        [context = cancel_.Get(), produce = std::move(produce), writer = std::move(pipe.writer)]() -> Status {
          const Status status = produce(context, *writer);
          // Close also returns a write failure that `produce` ignored, so such a stream does not
          // pass for complete.
          if (status) return writer->Close();
          writer->CloseWithError(status.error());
          return status;
        });
    // Without a running task nobody writes. Closing our own end makes Read return this error
    // instead of waiting.
    if (const Status started = task_.Started(); !started) reader_->CloseWithError(started.error());
  }
  ~ProducedReader() override {
    // A producer blocked on a full ring wakes with ErrClosedPipe; the cancel then reaches one that
    // waits elsewhere. The join follows when task_ is destroyed.
    reader_.reset();
    cancel_.Cancel();
  }
  Result<size_t> Read(std::span<char> buffer) override { return reader_->Read(buffer); }

 private:
  Cancelable cancel_;
  std::unique_ptr<PipeReader> reader_;
  Task task_;  // joined first
};

class ConsumingWriter : public Writer {
 public:
  ConsumingWriter(const Context& ctx, UniqueFunction<Status(const Context&, Reader&)> consume)
      : cancel_(ctx) {
    Pipe pipe = MakePipe(cancel_.Get());
    writer_ = std::move(pipe.writer);
    task_ = Task(
        [context = cancel_.Get(), consume = std::move(consume), reader = std::move(pipe.reader)]() -> Status {
          const Status status = consume(context, *reader);
          if (!status) {
            reader->CloseWithError(status.error());
            return status;
          }
          // Without this, a writer with more data than the ring holds would block on a consumer
          // that has finished.
          static_cast<void>(Drain(*reader));  // an abandoned writer is not the consumer's failure
          return {};
        });
  }
  ~ConsumingWriter() override {
    // Leaves ErrAbandoned in the ring before the context ends; task_ is joined after this body.
    writer_.reset();
    cancel_.Cancel();
  }
  Status Write(std::string_view data) override {
    TRY(task_.Started());
    return writer_->Write(data);
  }
  Status Close() override {
    TRY(task_.Started());
    const Status closed = writer_->Close();
    const Status consumed = task_.Join();  // also after a failure: the caller may look at what it left
    // A failed close wins over what the consumer made of it; after a good one the consumer's
    // result decides.
    return closed ? consumed : closed;
  }

 private:
  Cancelable cancel_;
  std::unique_ptr<Writer> writer_;
  Task task_;
};

}  // namespace

Pipe MakePipe(const Context& ctx, size_t capacity) {
  // Both ends own the ring, so either may go first and the other still finds the data and the
  // error.
  auto ring = std::make_shared<Ring>(ctx, capacity);
  return {std::make_unique<RingReader>(ring), std::make_unique<RingWriter>(ring)};
}

std::unique_ptr<Reader> Produce(const Context& ctx, UniqueFunction<Status(const Context&, Writer&)> produce) {
  return std::make_unique<ProducedReader>(ctx, std::move(produce));
}

std::unique_ptr<Writer> Consume(const Context& ctx, UniqueFunction<Status(const Context&, Reader&)> consume) {
  return std::make_unique<ConsumingWriter>(ctx, std::move(consume));
}
