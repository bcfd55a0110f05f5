// One thread reads the ranges and does nothing else: it hands the encoded bytes of some neighbouring files at
// a time to the pool, where they are decoded, hashed and written. Only a file too big to be held is written
// by that thread itself, as it arrives.
#include "storage/chunked/differ/missing.h"

#include <unistd.h>

#include <algorithm>
#include <span>

#include "base/section.h"
#include "base/text.h"
#include "storage/chunked/differ/jobs.h"

namespace storage::chunked::differ {

namespace {

constexpr size_t kMostRanges = 1024;   // a request has fewer
constexpr size_t kFewRanges = 64;      // a server that refuses fewer is not asked again
constexpr uint64_t kNarrowGap = 1024;  // costs less than the header of another range
constexpr int64_t kBytesInFlight = 32 << 20;
constexpr int64_t kLargestHeldFile = 16 << 20;  // encoded; also the most for one job

uint64_t endOf(const ByteRange& range) { return range.Offset + range.Length; }

std::vector<ByteRange> remoteParts(std::span<const missingFile> files) {
  std::vector<ByteRange> ranges;
  for (const missingFile& file : files) {
    for (const missingPart& part : file.Parts) {
      if (part.Remote()) ranges.push_back(part.SourceChunk);
    }
  }
  return ranges;
}

int64_t remoteSize(const missingFile& file) {
  uint64_t size = 0;
  for (const missingPart& part : file.Parts) size += part.Remote() ? part.SourceChunk.Length : 0;
  return static_cast<int64_t>(size);
}

// ---- Which ranges ----

std::vector<ByteRange> bridgeGaps(const std::vector<ByteRange>& parts, size_t target) {
  std::vector<std::pair<uint64_t, size_t>> gaps;  // its width, and the part behind it
  for (size_t i = 1; i < parts.size(); ++i) gaps.emplace_back(parts[i].Offset - endOf(parts[i - 1]), i);
  std::ranges::sort(gaps);

  std::vector<bool> bridged(parts.size());
  size_t count = parts.size();
  for (const auto& [width, behind] : gaps) {
    if (count < target && width > kNarrowGap) break;
    bridged[behind] = true;
    --count;
  }

  std::vector<ByteRange> ranges;
  for (size_t i = 0; i < parts.size(); ++i) {
    if (!bridged[i]) ranges.push_back(parts[i]);
    ranges.back().Length = endOf(parts[i]) - ranges.back().Offset;
  }
  return ranges;
}

// ---- Reading them ----

// The remote parts one after the other, without what bridges the gaps between them.
class RemoteBytes : public Reader {
 public:
  RemoteBytes(std::unique_ptr<RangeStreams> streams, std::vector<ByteRange> ranges,
              std::vector<ByteRange> parts)
      : streams_(std::move(streams)), ranges_(std::move(ranges)), parts_(std::move(parts)) {}

  Result<size_t> Read(std::span<char> buffer) override {
    if (position_ == part_end_) {
      if (next_part_ == parts_.size()) return 0;
      TRY(goTo(parts_[next_part_++]));
    }
    const size_t n = TRY(stream_->Read(buffer.first(std::min(buffer.size(), part_end_ - position_))));
    if (n == 0) return ErrUnexpectedEnd;
    position_ += n;
    return n;
  }

 private:
  Status goTo(const ByteRange& part) {
    if (next_range_ < ranges_.size() && ranges_[next_range_].Offset == part.Offset) {
      stream_ = TRY(toc::NextRange(*streams_));
      position_ = ranges_[next_range_++].Offset;
    }
    while (position_ < part.Offset) {
      const size_t n = std::min(scratch_.size(), part.Offset - position_);
      TRY(ReadFull(*stream_, {scratch_.data(), n}));
      position_ += n;
    }
    part_end_ = endOf(part);
    return {};
  }

  const std::unique_ptr<RangeStreams> streams_;
  const std::vector<ByteRange> ranges_, parts_;
  size_t next_range_ = 0, next_part_ = 0;
  Reader* stream_ = nullptr;
  uint64_t position_ = 0, part_end_ = 0;  // in the blob
  std::string scratch_ = std::string(kBufferSize, '\0');
};

// Asks for fewer ranges as long as the server finds them too many.
Result<std::unique_ptr<Reader>> request(const Context& ctx, RangeReader& source,
                                        std::vector<missingFile>& files) {
  for (size_t target = kMostRanges;;) {
    std::vector<ByteRange> ranges = mergeMissingChunks(files, target);
    if (ranges.empty()) return std::make_unique<StringReader>("");
    auto streams = source.Get(ctx, ranges);
    if (streams) {
      return std::make_unique<RemoteBytes>(std::move(*streams), std::move(ranges), remoteParts(files));
    }
    if (!streams.error().As<BadPartialRequestError>() || ranges.size() < kFewRanges) return streams.error();
    target = ranges.size() / 2;
  }
}

// Memory for the bytes in flight, in blocks that are used again and again: with new pages for each batch, the
// reading thread could not keep the pool busy. Any thread may call.
class Blocks {
 public:
  static constexpr size_t kSize = 64 << 10;
  using Block = std::unique_ptr<char[]>;

  // Waits while all are in use.
  Result<Block> Take(const Context& ctx) {
    TRY(left_.Acquire(ctx));
    const std::lock_guard lock(mutex_);
    if (idle_.empty()) return std::make_unique_for_overwrite<char[]>(kSize);
    Block block = std::move(idle_.back());
    idle_.pop_back();
    return block;
  }
  void Return(Block block) {
    const std::lock_guard lock(mutex_);
    idle_.push_back(std::move(block));
    left_.Release();
  }

 private:
  Semaphore left_{kBytesInFlight / kSize};
  std::mutex mutex_;
  std::vector<Block> idle_;
};

// The remote bytes of one batch.
class HeldBytes : public Reader {
 public:
  explicit HeldBytes(Blocks& from) : from_(from) {}
  ~HeldBytes() override {
    for (Blocks::Block& block : blocks_) from_.Return(std::move(block));
  }

  Status Fill(const Context& ctx, Reader& remote, size_t size) {
    while (size_ < size) {
      blocks_.push_back(TRY(from_.Take(ctx)));
      const size_t n = std::min(size - size_, Blocks::kSize);
      TRY(ReadFull(remote, {blocks_.back().get(), n}));
      size_ += n;
    }
    return {};
  }

  Result<size_t> Read(std::span<char> buffer) override {
    const size_t start = position_ % Blocks::kSize;
    const size_t n = std::min({buffer.size(), size_ - position_, Blocks::kSize - start});
    if (n > 0) std::copy_n(blocks_[position_ / Blocks::kSize].get() + start, n, buffer.data());
    position_ += n;
    return n;
  }

 private:
  Blocks& from_;
  std::vector<Blocks::Block> blocks_;
  size_t size_ = 0, position_ = 0;
};

// ---- Writing ----

// Writes files one after the other, and takes the bytes of their remote parts from one stream.
class FileAssembler {
 public:
  FileAssembler(const Context& ctx, const Blob& blob, Tree& tree, Reader& remote)
      : ctx_(ctx), blob_(blob), tree_(tree), remote_(remote) {}

  Status Write(const missingFile& missing) {
    const fileMetadata& file = *missing.File;
    name_ = file.name;
    hasher_.reset();
    const auto is_local = [](const missingPart& part) { return part.OriginFile.has_value(); };
    if (!blob_.skipValidation || std::ranges::any_of(missing.Parts, is_local)) hasher_.emplace();

    out_ = TRY(tree_.CreateFile(file));
    for (const missingPart& part : missing.Parts) {
      TRY(part.Hole         ? appendHole(part.UncompressedSize)
          : part.OriginFile ? appendLocal(part)
                            : appendRemote(part));
    }
    if (hasher_) {
      const digest::Digest expected = TRY(digest::Parse(file.entry->Digest)), found = hasher_->Sum();
      if (found != expected) {
        return Errorf("checksum mismatch for {} (got {} instead of {})", Quote(name_), Quote(found.String()),
                      Quote(expected.String()));
      }
    }
    return tree_.FinishFile(file, std::move(out_));
  }

 private:
  // The range of a chunk may go on into the next headers: it is decoded no further than its size.
  Status appendRemote(const missingPart& part) {
    LimitedReader encoded(remote_, static_cast<int64_t>(part.SourceChunk.Length));
    const auto plain = TRY(codec::Decompress(ctx_, blob_.encoding, Borrow(encoded)));
    TRY(append(*plain, part.UncompressedSize));
    while (encoded.Left() > 0) TRY(ReadFull(encoded, room(encoded.Left())));
    return {};
  }

  Status appendLocal(const missingPart& part) {
    SectionReader plain(TRY(OpenOrigin(*part.OriginFile)), part.OriginFile->Offset, part.UncompressedSize);
    return append(plain, part.UncompressedSize);
  }

  Status append(Reader& plain, int64_t size) {
    while (size > 0) {
      TRY(ctx_.Check());
      const std::span<char> piece = room(size);
      TRY(ReadFull(plain, piece), "reading the content of {}", Quote(name_));
      if (hasher_) hasher_->Update({piece.data(), piece.size()});
      TRY(WriteAll(out_.Get(), {piece.data(), piece.size()}, name_));
      size -= std::ssize(piece);
    }
    return {};
  }

  // Terabytes of zeros cost their sender nothing, and take an hour to hash.
  Status appendHole(int64_t size) {
    const off_t end = lseek(out_.Get(), size, SEEK_CUR);
    if (end < 0) return MakeSystemError(errno, "seek", name_);
    if (ftruncate(out_.Get(), end) != 0) return MakeSystemError(errno, "ftruncate", name_);
    if (!hasher_) return {};
    std::ranges::fill(room(size), '\0');
    while (size > 0) {
      TRY(ctx_.Check());
      const std::span<char> zeros = room(size);
      hasher_->Update({zeros.data(), zeros.size()});
      size -= std::ssize(zeros);
    }
    return {};
  }

  std::span<char> room(int64_t most) { return {buffer_.get(), std::min<size_t>(kBufferSize, most)}; }

  const Context& ctx_;
  const Blob& blob_;
  Tree& tree_;
  Reader& remote_;
  const std::unique_ptr<char[]> buffer_ = std::make_unique_for_overwrite<char[]>(kBufferSize);

  // Of the present file.
  std::string name_;
  Fd out_;
  std::optional<digest::Hasher> hasher_;
};

Status writeFiles(const Context& ctx, const Blob& blob, Tree& tree, std::span<const missingFile> files,
                  Reader& remote) {
  FileAssembler assembler(ctx, blob, tree, remote);
  for (const missingFile& file : files) TRY(assembler.Write(file));
  return {};
}

// The next files that go together, and the size of their remote parts. One that is too big to be held stands
// alone.
std::pair<std::span<const missingFile>, int64_t> nextBatch(std::span<const missingFile> files) {
  BatchSize batch;
  int64_t encoded = 0;
  for (const missingFile& file : files) {
    const int64_t size = remoteSize(file);
    if (batch.files > 0 && (batch.Full() || size > kLargestHeldFile - encoded)) break;
    batch.Add(file.File->entry->Size);
    encoded += size;
  }
  return {files.first(static_cast<size_t>(batch.files)), encoded};
}

Status storeMissingFiles(const Blob& blob, std::vector<missingFile>& files, Tree& tree, Blocks& memory,
                         Jobs& jobs) {
  const Context& ctx = jobs.Ctx();
  const std::unique_ptr<Reader> remote = TRY(request(ctx, blob.source, files));
  for (std::span<const missingFile> rest = files; !rest.empty();) {
    const auto next = nextBatch(rest);
    const std::span<const missingFile> batch = next.first;
    const int64_t size = next.second;
    rest = rest.subspan(batch.size());
    if (size > kLargestHeldFile) {
      TRY(writeFiles(ctx, blob, tree, batch, *remote));
      continue;
    }
    TRY(ctx.Check());
    auto held = std::make_unique<HeldBytes>(memory);
    TRY(held->Fill(ctx, *remote, static_cast<size_t>(size)));
    jobs.Submit([&ctx, &blob, &tree, batch, held = std::move(held)] {
      return writeFiles(ctx, blob, tree, batch, *held);
    });
  }
  return {};
}

}  // namespace

std::vector<ByteRange> mergeMissingChunks(std::vector<missingFile>& files, size_t target) {
  std::vector<ByteRange> ranges = bridgeGaps(remoteParts(files), target);
  auto range = ranges.begin();
  for (missingFile& file : files) {
    for (missingPart& part : file.Parts) {
      while (range != ranges.end() && endOf(*range) <= part.SourceChunk.Offset) ++range;
      if (range != ranges.end() && range->Offset <= part.SourceChunk.Offset) part.OriginFile.reset();
    }
  }
  return ranges;
}

Status retrieveMissingFiles(const Context& ctx, const Blob& blob, std::vector<missingFile> files,
                            Tree& tree) {
  Blocks memory;
  Jobs jobs(ctx);
  jobs.Note(storeMissingFiles(blob, files, tree, memory, jobs));
  return jobs.Wait();
}

Result<std::shared_ptr<FileReader>> OpenOrigin(const cache::originFile& origin) {
  const Fd root = TRY(Open(std::string(origin.Root), O_PATH | O_DIRECTORY));
  const std::string name(origin.Path);
  Fd file = TRY(OpenRegularInRoot(root.Get(), name));
  return std::make_shared<FileReader>(std::move(file), name);
}

}  // namespace storage::chunked::differ
