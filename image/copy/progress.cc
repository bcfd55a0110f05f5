/*
 * Reports how far blobs have got, as events for a callback and as movement of a bar. A reader put
 * around a blob's stream announces the blob when it is built, counts what passes through, and
 * announces the end when it is destroyed, after a failed read too. For ranges, the accessor moves
 * the bar by the lengths asked for, once the request has succeeded.
 */
#include "image/copy/progress.h"

namespace copy {

namespace {

// "Copying blob " and 12 digits of the digest: all bars of a pool begin in one column.
constexpr size_t kMaxNameLength = 25;

}  // namespace

void progressEvents::Send(const ProgressProperties& event) {
  if (!Wanted()) return;
  std::lock_guard lock(mutex_);
  options_.Progress(event);
}

progressReader::progressReader(Reader& source, progressEvents& events, BlobInfo artifact)
    : source_(source),
      events_(events),
      event_{.Event = ProgressEvent::kArtifactStarted, .Artifact = std::move(artifact)} {
  events_.Send(event_);
  last_update_ = Clock::now();
}

progressReader::~progressReader() {
  event_.Event = ProgressEvent::kArtifactDone;
  events_.Send(event_);
}

Result<size_t> progressReader::Read(std::span<char> buffer) {
  const size_t n = TRY(source_.Read(buffer));
  event_.Offset += n;
  event_.OffsetUpdate += n;
  if (Clock::now() - last_update_ > events_.Interval()) {
    event_.Event = ProgressEvent::kArtifactRead;
    events_.Send(event_);
    // Cleared only after a send: bytes read since the last one go out with the closing event, so
    // the updates add up to Offset.
    event_.OffsetUpdate = 0;
    last_update_ = Clock::now();
  }
  return n;
}

Result<std::unique_ptr<RangeStreams>> blobChunkAccessorProxy::GetBlobAt(
    const Context& ctx, const BlobInfo& info, const std::vector<ImageSourceChunk>& chunks) {
  const auto start = std::chrono::steady_clock::now();
  auto streams = TRY(wrapped_.GetBlobAt(ctx, info, chunks));
  uint64_t total = 0;
  for (const ImageSourceChunk& chunk : chunks) {
    if (chunk.Length == ImageSourceChunk::kToEnd) return streams;  // who knows how much that is
    total += chunk.Length;
  }
  bar_.Advance(static_cast<int64_t>(total), std::chrono::steady_clock::now() - start);
  return streams;
}

Result<progressBar> createProgressBar(progressPool& pool, bool partial, const BlobInfo& info,
                                      std::string_view kind, std::string_view on_complete) {
  // Checked first, since the digits get drawn: control characters among them, such as \x1b[2J,
  // would act on the terminal.
  TRY(info.Digest.Validate());
  const std::string name =
      fmt::format("Copying {} {}", kind, info.Digest.Encoded()).substr(0, kMaxNameLength);
  return pool.Add(name, fmt::format("{} {}", name, on_complete), info.Size, partial);
}

}  // namespace copy
