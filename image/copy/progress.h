// What the engine tells while blobs are on their way: bars for people, events for programs.
#pragma once

#include <chrono>
#include <memory>
#include <string>

#include "image/copy/copy.h"
#include "image/copy/progress_bars.h"

namespace copy {

// Hands the caller one event at a time, whichever thread it comes from. Does nothing when no events are
// asked for.
class progressEvents {
 public:
  explicit progressEvents(const Options& options) : options_(options) {}
  bool Wanted() const { return options_.Progress && options_.ProgressInterval.count() > 0; }
  std::chrono::nanoseconds Interval() const { return options_.ProgressInterval; }
  void Send(const ProgressProperties& event);

 private:
  const Options& options_;
  std::mutex mutex_;
};

// Tells how far a blob has got: that it begins, from time to time that more was read, and, when it is
// destroyed, that it is done.
class progressReader : public Reader {
 public:
  // The source is borrowed.
  progressReader(Reader& source, progressEvents& events, BlobInfo artifact);
  ~progressReader() override;
  Result<size_t> Read(std::span<char> buffer) override;

 private:
  using Clock = std::chrono::steady_clock;
  Reader& source_;
  progressEvents& events_;
  ProgressProperties event_;
  Clock::time_point last_update_ = Clock::now();
};

// Reads ranges for a partial pull and moves the blob's bar as they are asked for.
class blobChunkAccessorProxy : public BlobChunkAccessor {
 public:
  blobChunkAccessorProxy(ImageSource& wrapped, progressBar& bar) : wrapped_(wrapped), bar_(bar) {}
  Result<std::unique_ptr<RangeStreams>> GetBlobAt(const Context& ctx, const BlobInfo& info,
                                                  const std::vector<ImageSourceChunk>& chunks) override;

 private:
  ImageSource& wrapped_;
  progressBar& bar_;
};

// `kind` is "blob" or "config". Fails only for an invalid digest. The bar is to end before its pool.
Result<progressBar> createProgressBar(progressPool& pool, bool partial, const BlobInfo& info,
                                      std::string_view kind, std::string_view on_complete);

}  // namespace copy
