// Every file's content is a run of chunks, and every chunk is a zstd frame of its own. A chunk ends where the
// rolling checksum says so, and around every run of at least 1024 zero bytes, which readers can make without
// fetching it. All that lies between two contents (padding and headers) is one frame, too.
//
// The caller's thread scans the archive, cuts and digests it; the frames are compressed on the pool. A member
// goes into the table of contents when its frames are written, since only then their offsets are known.
#include "storage/chunked/compressor/compressor.h"

#include <algorithm>
#include <deque>
#include <vector>

#include "base/codec.h"
#include "base/digest.h"
#include "base/limits.h"
#include "base/tar.h"
#include "storage/chunked/compressor/rollsum.h"
#include "storage/chunked/format/format.h"
#include "storage/tarsplit/tarsplit.h"

namespace storage::chunked::compressor {

namespace {

constexpr int kDefaultLevel = 10;
constexpr int kSplitBits = 16;  // chunks of 64 KiB on average
constexpr size_t kHole = 1024;
constexpr std::array<char, 64 << 10> kZeros{};
constexpr int64_t kChunkText = 150;  // of a further chunk's entry, at least and without the name

// The record of the tar stream, compressed in memory.
class TarSplitWriter {
 public:
  explicit TarSplitWriter(codec::ZstdPreset preset)
      : zstd_(compressed_, preset, codec::ZstdWriter::Frames::kManual),
        counter_(zstd_),
        recorder_(counter_) {}

  tarsplit::Recorder& Recorder() { return recorder_; }

  Result<format::TarSplitData> Finish() {
    TRY(recorder_.Finish());
    TRY(zstd_.Close());
    const auto digest = digest::FromBytes(compressed_.text);
    return format::TarSplitData{std::move(compressed_.text), digest, counter_.Count};
  }

 private:
  StringWriter compressed_;
  codec::ZstdWriter zstd_;
  WriteCounter counter_;
  tarsplit::Recorder recorder_;
};

// Where the first run of at least kHole zeros begins and ends; it may go on behind the data. Without one,
// both are the size of the data. A run of that length covers one of the places that are looked at.
std::pair<size_t, size_t> findHole(std::string_view data) {
  for (size_t probe = kHole - 1; probe < data.size(); probe += kHole) {
    if (data[probe] != '\0') continue;
    const size_t before = data.find_last_not_of('\0', probe);
    const size_t begin = before == data.npos ? 0 : before + 1;
    const size_t end = std::min(data.find_first_not_of('\0', probe), data.size());
    if (end - begin >= kHole) return {begin, end};
  }
  return {data.size(), data.size()};
}

// A run of a file's content.
struct Chunk {
  int64_t offset, size;
  size_t frame;  // its number
  digest::Digest digest;
  bool hole;
};

// A member that the table lacks.
struct Unlisted {
  format::FileMetadata entry;  // without offsets and chunks
  std::vector<Chunk> chunks;   // all of the content
  size_t end_frame = 0;        // the one behind them
};

class zstdChunkedWriter : public Writer, private tar::Events {
 public:
  zstdChunkedWriter(Writer& to, std::map<std::string, std::string>& annotations, int level)
      : to_(to),
        annotations_(annotations),
        frames_(to, codec::ZstdPresetOf(level), codec::ZstdWriter::Frames::kManual),
        tar_split_(codec::ZstdPresetOf(level)),
        toc_(level),
        scanner_(*this) {}

  Status Write(std::string_view data) override {
    return keep([&] { return scanner_.Write(data); });
  }
  Status Close() override {
    return keep([&] { return finish(); });
  }

 private:
  // The first failure is the answer to every later call: a blob without its footer must never pass for
  // complete.
  template <class F>
  Status keep(F work) {
    if (failed_) return *failed_;
    Status status = work();
    if (!status) failed_ = status.error();
    return status;
  }

  Status finish() {
    TRY(scanner_.Close());
    const format::TarSplitData tar_split = TRY(tar_split_.Finish());
    TRY(frames_.Close());
    TRY(listMembers());
    return format::WriteZstdChunkedManifest(to_, annotations_, frames_.Written(), tar_split, toc_);
  }

  // ---- The table of contents ----

  Status listMembers() {
    while (!members_.empty() && frames_.FrameOffset(members_.front().end_frame) >= 0) {
      TRY(list(members_.front()));
      members_.pop_front();
    }
    return {};
  }

  Status list(Unlisted& member) {
    format::FileMetadata& entry = member.entry;
    if (member.chunks.empty()) return toc_.Add(entry);
    entry.EndOffset = frames_.FrameOffset(member.end_frame);
    for (const Chunk& chunk : member.chunks) {
      entry.Offset = frames_.FrameOffset(chunk.frame);
      if (member.chunks.size() > 1) {  // a single one needs no description
        entry.ChunkSize = chunk.size;
        entry.ChunkOffset = chunk.offset;
        entry.ChunkDigest = chunk.digest.String();
        entry.ChunkType = chunk.hole ? format::kChunkZeros : "";
      }
      TRY(toc_.Add(entry));
      entry = {.Type = std::string(format::kTypeChunk), .Name = std::move(entry.Name)};
    }
    return {};
  }

  // ---- Events of the archive ----

  Status Raw(std::string_view data) override {
    TRY(tar_split_.Recorder().Raw(data));
    return frames_.Write(data);
  }

  Status Member(const tar::Header& header) override {
    TRY(tar_split_.Recorder().Member(header));
    members_.push_back({.entry = TRY(format::NewFileMetadata(header))});
    return {};
  }

  Status Content(std::string_view data) override {
    TRY(tar_split_.Recorder().Content(data));
    if (!in_content_) {
      in_content_ = true;
      content_ = digest::Hasher();
      position_ = chunk_position_ = 0;
      sum_ = RollSum();
      chunk_frame_ = TRY(frames_.EndFrame());
    }
    // A run of zeros that began in an earlier piece goes on here, or ends.
    if (in_hole_ || zeros_ > 0) {
      const size_t leading = std::min(data.find_first_not_of('\0'), data.size());
      if (!in_hole_ && zeros_ + leading < kHole) {
        if (leading == data.size()) {
          zeros_ += leading;
          return {};
        }
        TRY(ordinary({kZeros.data(), std::exchange(zeros_, 0)}));
      } else {
        TRY(hole(std::exchange(zeros_, 0) + leading, leading < data.size()));
        data.remove_prefix(leading);
      }
    }
    while (!data.empty()) {
      const auto [begin, end] = findHole(data);
      if (begin == end) break;
      TRY(ordinary(data.substr(0, begin)));
      TRY(hole(end - begin, end < data.size()));
      data.remove_prefix(end);
    }
    // Zeros at the end may turn out to begin a hole.
    const size_t last = data.find_last_not_of('\0');
    const size_t known = last == data.npos ? 0 : last + 1;
    zeros_ = data.size() - known;
    return ordinary(data.substr(0, known));
  }

  Status MemberEnd() override {
    if (in_content_) {
      TRY(ordinary({kZeros.data(), std::exchange(zeros_, 0)}));
      TRY(endChunk());
      members_.back().entry.Digest = content_.Sum().String();
      members_.back().end_frame = chunk_frame_;
      in_content_ = false;
    }
    TRY(listMembers());
    return tar_split_.Recorder().MemberEnd();
  }

  Status ArchiveEnd() override { return tar_split_.Recorder().ArchiveEnd(); }

  // ---- Chunks ----

  // False once the further chunks alone make a table that nobody reads: a hole in each KiB is easily had.
  bool mayCut() const { return chunk_text_ <= limits::kToc; }

  // Data, cut where the rolling checksum says so.
  Status ordinary(std::string_view data) {
    while (!data.empty()) {
      const auto [size, split] = sum_.RollToSplit(data, kSplitBits);
      TRY(write(data.substr(0, size)));
      if (split && mayCut()) TRY(endChunk());
      data.remove_prefix(size);
    }
    return {};
  }

  // Zeros of a hole, which begins here if none is open; `ends`: and these are its last.
  Status hole(size_t size, bool ends) {
    if (!in_hole_ && mayCut()) {
      TRY(endChunk());
      in_hole_ = true;
      sum_ = RollSum();  // what it is after 64 zeros
    }
    while (size > 0) {
      const size_t part = std::min(size, kZeros.size());
      TRY(write({kZeros.data(), part}));
      size -= part;
    }
    return ends && in_hole_ ? endChunk() : Status();
  }

  Status write(std::string_view data) {
    if (data.empty()) return {};
    content_.Update(data);
    if (chunk_position_ > 0) chunk_.Update(data);  // the first chunk's digest is that of the content so far
    position_ += static_cast<int64_t>(data.size());
    return frames_.Write(data);
  }

  // Ends the present chunk, if there is anything in it.
  Status endChunk() {
    const int64_t size = position_ - chunk_position_;
    if (size == 0) return {};
    const size_t next_frame = TRY(frames_.EndFrame());
    Unlisted& member = members_.back();
    const bool further = chunk_position_ > 0;
    if (further) chunk_text_ += kChunkText + std::ssize(json::Encode(member.entry.Name));
    member.chunks.push_back({.offset = chunk_position_,
                             .size = size,
                             .frame = chunk_frame_,
                             .digest = (further ? chunk_ : content_).Sum(),
                             .hole = std::exchange(in_hole_, false)});
    chunk_ = digest::Hasher();
    chunk_position_ = position_;
    chunk_frame_ = next_frame;
    return {};
  }

  Writer& to_;
  std::map<std::string, std::string>& annotations_;
  codec::ZstdWriter frames_;
  TarSplitWriter tar_split_;
  format::TocWriter toc_;
  tar::Scanner scanner_;
  std::deque<Unlisted> members_;  // the last is the present one
  int64_t chunk_text_ = 0;        // of all further chunks
  std::optional<Error> failed_;

  // Of the present member.
  bool in_content_ = false;
  digest::Hasher content_;
  int64_t position_ = 0;  // in the content
  RollSum sum_;
  size_t zeros_ = 0;  // seen, but neither data nor a hole yet
  bool in_hole_ = false;
  // Of its present chunk.
  int64_t chunk_position_ = 0;
  size_t chunk_frame_ = 0;
  digest::Hasher chunk_;
};

}  // namespace

Result<std::unique_ptr<Writer>> ZstdCompressor(Writer& to, std::map<std::string, std::string>& annotations,
                                               std::optional<int> level) {
  return std::make_unique<zstdChunkedWriter>(to, annotations, level.value_or(kDefaultLevel));
}

}  // namespace storage::chunked::compressor
