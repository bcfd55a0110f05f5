// Streams are pulled. A Reader gives bytes until it gives none; a Writer takes all of them or fails. Data is
// `char` everywhere: a blob in memory is a std::string, a view of it a std::string_view.
//
// Close completes. A writer that is destroyed without Close abandons: the reader of its pipe gets an error,
// no trailer is written, no file is replaced. So a producer that leaves halfway through TRY can never pass
// off half a layer as a whole.
//
// A borrowed Reader& is never closed by the callee; a std::unique_ptr<Reader> is closed (destroyed) by who
// holds it. A stream belongs to one thread at a time.
//
// Whoever consumes a blob reads until Read returns 0, also after the last byte that a header promised:
// digests and authentication codes are decided there, and compressed streams may go on with another member or
// frame.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "base/error.h"
#include "base/function.h"

// The size of one read or write where the caller has no better idea.
inline constexpr size_t kBufferSize = 256 << 10;

class Reader {
 public:
  virtual ~Reader() = default;
  // Fills the front of `buffer` (which is not empty) and returns how many bytes it got, at least 1; 0 at the
  // end, and again 0 after it; or an error, and after it the same error again. Bytes that come together with
  // an error are returned first.
  virtual Result<size_t> Read(std::span<char> buffer) = 0;
  // Read for a caller that only looks at the bytes: the next ones, at most as many as `spare` holds, none at
  // the end. They lie in `spare`, or in the reader if that saves a copy, and stay until its next call.
  virtual Result<std::string_view> View(std::span<char> spare);
};

class Writer {
 public:
  virtual ~Writer() = default;
  // Takes all of `data` or fails; after a failure every later Write and Close fails with the same error.
  virtual Status Write(std::string_view data) = 0;
  // Completes what was written. Called at most once; nothing is written afterwards.
  virtual Status Close() { return {}; }
};

// A reader at any position, for files and other stored data. Safe for use by several threads at once.
class ReaderAt {
 public:
  virtual ~ReaderAt() = default;
  // As Reader::Read, from `offset`; 0 at and past the end.
  virtual Result<size_t> ReadAt(std::span<char> buffer, int64_t offset) = 0;
};

inline constexpr Sentinel ErrUnexpectedEnd{"unexpected end of data"};
inline constexpr Sentinel ErrAbandoned{"the stream was abandoned before its end"};
inline constexpr Sentinel ErrClosedPipe{"write to a pipe whose reader has gone"};

// Read, for a reader whose View does the work.
Result<size_t> ReadThroughView(Reader& reader, std::span<char> buffer);

// ---- Whole-stream operations ----

// Fills `buffer` unless the stream ends first; returns how many bytes it got.
Result<size_t> ReadUpTo(Reader& reader, std::span<char> buffer);
// Fills `buffer`, or fails with ErrUnexpectedEnd.
Status ReadFull(Reader& reader, std::span<char> buffer);
// The whole stream, of at most `limit` bytes: else "exceeded maximum allowed size of 1024 bytes".
Result<std::string> ReadAtMost(Reader& reader, int64_t limit);
// Copies to the end of the stream and returns the number of bytes. Does not close `to`.
Result<int64_t> Copy(Writer& to, Reader& from);
// Reads to the end and drops the data.
Result<int64_t> Drain(Reader& reader);

// ---- Small readers and writers ----

// Reads `text`, which it owns.
class StringReader : public Reader {
 public:
  explicit StringReader(std::string text) : text_(std::move(text)) {}
  Result<size_t> Read(std::span<char> buffer) override;

 private:
  std::string text_;
  size_t position_ = 0;
};

// Collects what is written to it in `text`.
class StringWriter : public Writer {
 public:
  Status Write(std::string_view data) override {
    text.append(data);
    return {};
  }
  std::string text;
};

// Calls a function for each piece: for digests, counters and progress beside a stream.
class FunctionWriter : public Writer {
 public:
  explicit FunctionWriter(UniqueFunction<Status(std::string_view)> f) : function_(std::move(f)) {}
  Status Write(std::string_view data) override { return function_(data); }

 private:
  UniqueFunction<Status(std::string_view)> function_;
};

// The first `limit` bytes of a borrowed reader; reads no byte beyond them.
class LimitedReader : public Reader {
 public:
  LimitedReader(Reader& reader, int64_t limit) : reader_(reader), left_(limit) {}
  Result<size_t> Read(std::span<char> buffer) override;
  int64_t Left() const { return left_; }

 private:
  Reader& reader_;
  int64_t left_;
};

// A reader that shows each piece it passes on to `see` (which may fail the read), and `end` at the end of the
// stream.
class TeeReader : public Reader {
 public:
  TeeReader(std::unique_ptr<Reader> reader, UniqueFunction<Status(std::string_view)> see,
            UniqueFunction<Status()> end = nullptr);
  Result<size_t> Read(std::span<char> buffer) override;
  Result<std::string_view> View(std::span<char> spare) override;

 private:
  std::unique_ptr<Reader> reader_;
  UniqueFunction<Status(std::string_view)> see_;
  UniqueFunction<Status()> end_;
  bool ended_ = false;
  std::vector<Error> failed_;  // none or one
};

// Counts what its (borrowed) writer took.
class WriteCounter : public Writer {
 public:
  explicit WriteCounter(Writer& writer) : writer_(writer) {}
  Status Write(std::string_view data) override;
  int64_t Count = 0;

 private:
  Writer& writer_;
};

// Fails the reads of a stream once the context has ended: for what knows of none, such as files and decoders.
std::unique_ptr<Reader> WhileRunning(const Context& ctx, std::unique_ptr<Reader> stream);
// Readers one after the other.
std::unique_ptr<Reader> Concat(std::vector<std::unique_ptr<Reader>> readers);
// `head` followed by the rest of `reader`, as after a look at its first bytes.
std::unique_ptr<Reader> Prepend(std::string head, std::unique_ptr<Reader> reader);
// Lends a reader where an owned one is wanted: the borrowed one must outlive the result.
std::unique_ptr<Reader> Borrow(Reader& reader);
// Keeps `owner` alive as long as the reader, and destroys it after the reader.
std::unique_ptr<Reader> WithOwner(std::unique_ptr<Reader> reader, std::shared_ptr<void> owner);

// A buffered reader for formats that are read by the byte or the line.
class BufferedReader : public Reader {
 public:
  explicit BufferedReader(Reader& reader, size_t size = kBufferSize);
  Result<size_t> Read(std::span<char> buffer) override;
  // The next bytes without taking them: up to `count` (at most the buffer's size), fewer only at the end of
  // the stream.
  Result<std::string_view> Peek(size_t count);
  void Skip(size_t count);  // of bytes that Peek has shown
  // The next line including its newline (the last one may lack it); empty at the end. Fails beyond `limit`
  // bytes.
  Result<std::string> ReadLine(size_t limit = 1 << 20);

 private:
  Result<size_t> fill();
  Reader& reader_;
  std::string buffer_;
  size_t begin_ = 0;
  size_t end_ = 0;
};

// ---- Stages of a stream beside each other ----
//
// A chain of readers runs on the thread that pulls, one stage after the other. These two cut it, so that the
// stream is as fast as its slowest stage:
//
//   auto blob = ReadAhead(std::move(file), hash, compare);      // one task reads, one hashes,
//   auto plain = ReadAhead(TRY(Decompress(format, blob)));      // one decodes,
//   TRY(Copy(destination, *plain));                             // and this thread writes
//
// What comes out is what a TeeReader of the same arguments gives. The end, or an error, arrives only when
// `see` has had every byte before it and the tasks have ended: from then on, and once the reader is
// destroyed, all that they touched is the caller's again. `end` runs on the caller's thread. Each cut holds 2
// MiB, which the stages share without copying. The first MiB of a stream starts no thread and takes no
// memory, and where no thread can be had the caller's does the work.

// Reads `source` in a task, ahead of the caller, and shows its bytes to `see`, if given, in another.
// Destroying the reader waits for the source's present Read: where that may block, end its context first.
std::unique_ptr<Reader> ReadAhead(std::unique_ptr<Reader> source,
                                  UniqueFunction<Status(std::string_view)> see = nullptr,
                                  UniqueFunction<Status()> end = nullptr);
// Only `see` runs in a task; `source` is read during the caller's reads. For a borrowed stream, whose context
// is not ours to end: destroying this reader never waits for it.
std::unique_ptr<Reader> SeeBeside(std::unique_ptr<Reader> source,
                                  UniqueFunction<Status(std::string_view)> see,
                                  UniqueFunction<Status()> end = nullptr);

// ---- Between threads ----

// A bounded ring (1 MiB) between a writing and a reading thread. Errors travel in both directions and arrive
// after the data: what the writer leaves with is what the reader gets at the end, and the reverse at the next
// write.
class PipeReader : public Reader {
 public:
  // Tells the writer to stop with this error (or with ErrClosedPipe, from the destructor). Reads fail from
  // now on.
  virtual void CloseWithError(const Error& error) = 0;
};
class PipeWriter : public Writer {
 public:
  // Ends the stream with an error for the reader.
  virtual void CloseWithError(const Error& error) = 0;
};
struct Pipe {
  std::unique_ptr<PipeReader> reader;
  std::unique_ptr<PipeWriter> writer;
};
// Blocked reads and writes end with the context.
Pipe MakePipe(const Context& ctx = Context(), size_t capacity = 1 << 20);

// Runs `produce` in a task and returns the reader of what it writes. An error that it returns follows the
// data. Destroying the reader early closes the pipe, cancels the context and joins, in this order.
std::unique_ptr<Reader> Produce(const Context& ctx,
                                UniqueFunction<Status(const Context& ctx, Writer& writer)> produce);

// Runs `consume` in a task and returns a writer whose data it reads. Close waits for it and returns its
// result; an error that it returns early fails the next write. A consumer that returns success early has all
// further data dropped.
std::unique_ptr<Writer> Consume(const Context& ctx,
                                UniqueFunction<Status(const Context& ctx, Reader& reader)> consume);
