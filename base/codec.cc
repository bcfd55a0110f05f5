#include "base/codec.h"

#include <bzlib.h>
#include <isa-l/igzip_lib.h>
#include <libdeflate.h>
#include <lzma.h>
#include <malloc.h>
#define ZSTD_STATIC_LINKING_ONLY  // for ZSTD_initStaticCCtx alone
#include <zstd.h>

#include <algorithm>
#include <atomic>
#include <bit>
#include <deque>
#include <future>
#include <list>
#include <mutex>

#include "base/limits.h"
#include "base/task.h"

namespace codec {

namespace {

constexpr Format kFormats[] = {Format::kBzip2, Format::kGzip, Format::kXz, Format::kZstd};

}  // namespace

Format Detect(std::string_view head) {
  for (const Format format : kFormats) {
    if (head.starts_with(Magic(format))) return format;
  }
  // Skippable frames of zstd have magics of their own, and some writers begin with one.
  const bool skippable = head.size() >= 4 && (head[0] & 0xf0) == 0x50 && head.substr(1, 3) == "\x2a\x4d\x18";
  return skippable ? Format::kZstd : Format::kNone;
}

// ---- Reading ----

namespace {

// One codec's decoder for one member after another.
class Decoder {
 public:
  virtual ~Decoder() = default;
  // Decodes from the front of `input` to the front of `output` and takes both off. True when a member is
  // complete; the next call begins another one. `last`: nothing follows `input`.
  virtual Result<bool> Decode(std::string_view& input, std::span<char>& output, bool last) = 0;
};

class DecodingReader : public Reader {
 public:
  DecodingReader(std::unique_ptr<Reader> source, std::unique_ptr<Decoder> decoder, std::string_view name)
      : name_(name),
        source_(std::move(source)),
        decoder_(std::move(decoder)),
        buffer_(std::make_unique_for_overwrite<char[]>(kBufferSize)) {}

  Result<size_t> Read(std::span<char> buffer) override {
    if (failed_) return *failed_;
    auto got = read(buffer);
    if (!got) failed_ = got.error();
    return got;
  }

  // Reads ahead until the input holds `count` bytes or ends.
  Result<std::string_view> Peek(size_t count) {
    const size_t got = TRY(ReadUpTo(*source_, {buffer_.get(), count}));
    last_ = got < count;
    return input_ = {buffer_.get(), got};
  }

 private:
  Result<size_t> read(std::span<char> buffer) {
    const size_t wanted = buffer.size();
    while (true) {
      if (input_.empty() && !last_) {
        input_ = TRY(source_->View({buffer_.get(), kBufferSize}));
        last_ = input_.empty();
      }
      if (input_.empty() && last_ && between_members_) return 0;
      if (padded_ || (between_members_ && input_.front() == '\0')) {
        if (input_.find_first_not_of('\0') != input_.npos) return Errorf("{}: invalid header", name_);
        padded_ = true;
        input_ = {};
        continue;
      }
      const size_t before = input_.size();
      between_members_ = TRY(decoder_->Decode(input_, buffer, last_));
      if (const size_t got = wanted - buffer.size()) return got;
      if (last_ && !between_members_ && input_.size() == before) return ErrUnexpectedEnd;
    }
  }

  const std::string_view name_;  // of the format
  std::unique_ptr<Reader> source_;
  std::unique_ptr<Decoder> decoder_;
  std::unique_ptr<char[]> buffer_;
  std::string_view input_;  // in buffer_ or in the source, not decoded yet
  bool last_ = false;       // nothing follows input_
  bool between_members_ = false;
  bool padded_ = false;  // zeros have followed a member, and nothing else may
  std::optional<Error> failed_;
};

// The codecs count in 32 bits.
constexpr size_t kMostAtOnce = 1 << 30;

void take(std::string_view& input, std::span<char>& output, size_t input_left, size_t output_left) {
  input.remove_prefix(input.size() - input_left);
  output = output.last(output_left);
}

class GzipDecoder : public Decoder {
 public:
  GzipDecoder() { begin(); }

  Result<bool> Decode(std::string_view& input, std::span<char>& output, bool) override {
    std::span<char> room = output.first(std::min(output.size(), kMostAtOnce));
    const size_t beyond = output.size() - room.size();
    state_.next_in = reinterpret_cast<uint8_t*>(const_cast<char*>(input.data()));
    state_.avail_in = static_cast<uint32_t>(input.size());
    state_.next_out = reinterpret_cast<uint8_t*>(room.data());
    state_.avail_out = static_cast<uint32_t>(room.size());
    int result = ISAL_DECOMP_OK;
    if (in_header_) result = isal_read_gzip_header(&state_, &header_);
    if (result == ISAL_DECOMP_OK) {
      in_header_ = false;
      result = isal_inflate(&state_);
    }
    switch (result) {
      case ISAL_DECOMP_OK:
      case ISAL_END_INPUT:
      case ISAL_OUT_OVERFLOW:
        break;
      case ISAL_INVALID_WRAPPER:
      case ISAL_UNSUPPORTED_METHOD:
        return Errorf("gzip: invalid header");
      case ISAL_INCORRECT_CHECKSUM:
        return Errorf("gzip: invalid checksum");
      default:
        return Errorf("gzip: corrupt data");
    }
    take(input, output, state_.avail_in, state_.avail_out + beyond);  // after a failure they mean nothing
    if (state_.block_state != ISAL_BLOCK_FINISH) return false;
    begin();
    return true;
  }

 private:
  void begin() {
    isal_inflate_init(&state_);
    state_.crc_flag = ISAL_GZIP_NO_HDR_VER;
    isal_gzip_header_init(&header_);
    in_header_ = true;
  }
  inflate_state state_;
  // Read apart from the data: isal_inflate loses the header's own checksum when the header comes in pieces.
  isal_gzip_header header_;
  bool in_header_ = true;
};

class Bzip2Decoder : public Decoder {
 public:
  ~Bzip2Decoder() override { end(); }

  Result<bool> Decode(std::string_view& input, std::span<char>& output, bool) override {
    if (!open_) {
      stream_ = {};
      if (BZ2_bzDecompressInit(&stream_, 0, 0) != BZ_OK) return Errorf("bzip2: out of memory");
      open_ = true;
    }
    std::span<char> room = output.first(std::min(output.size(), kMostAtOnce));
    const size_t beyond = output.size() - room.size();
    stream_.next_in = const_cast<char*>(input.data());
    stream_.avail_in = static_cast<unsigned>(input.size());
    stream_.next_out = room.data();
    stream_.avail_out = static_cast<unsigned>(room.size());
    const int result = BZ2_bzDecompress(&stream_);
    take(input, output, stream_.avail_in, stream_.avail_out + beyond);
    if (result == BZ_DATA_ERROR_MAGIC) return Errorf("bzip2: invalid header");
    if (result == BZ_MEM_ERROR) return Errorf("bzip2: out of memory");
    if (result != BZ_OK && result != BZ_STREAM_END) return Errorf("bzip2: corrupt data");
    if (result == BZ_STREAM_END) end();
    return result == BZ_STREAM_END;
  }

 private:
  void end() {
    if (open_) BZ2_bzDecompressEnd(&stream_);
    open_ = false;
  }
  bz_stream stream_{};
  bool open_ = false;
};

std::string_view xzError(lzma_ret result) {
  switch (result) {
    case LZMA_MEM_ERROR:
      return "xz: out of memory";
    case LZMA_MEMLIMIT_ERROR:
      return "xz: the stream needs too much memory";
    case LZMA_FORMAT_ERROR:
      return "xz: invalid header";
    case LZMA_OPTIONS_ERROR:
      return "xz: unsupported options";
    default:
      return "xz: corrupt data";
  }
}

// The library itself passes from one stream to the next, over the padding that may lie between them.
class XzDecoder : public Decoder {
 public:
  ~XzDecoder() override { lzma_end(&stream_); }

  Result<bool> Decode(std::string_view& input, std::span<char>& output, bool last) override {
    if (!open_) {
      const lzma_ret result = lzma_stream_decoder(&stream_, limits::kXzMemory, LZMA_CONCATENATED);
      if (result != LZMA_OK) return Errorf("{}", xzError(result));
      open_ = true;
    }
    stream_.next_in = reinterpret_cast<const uint8_t*>(input.data());
    stream_.avail_in = input.size();
    stream_.next_out = reinterpret_cast<uint8_t*>(output.data());
    stream_.avail_out = output.size();
    const lzma_ret result = lzma_code(&stream_, last ? LZMA_FINISH : LZMA_RUN);
    take(input, output, stream_.avail_in, stream_.avail_out);
    if (result == LZMA_BUF_ERROR && last) return ErrUnexpectedEnd;
    if (result != LZMA_OK && result != LZMA_STREAM_END && result != LZMA_BUF_ERROR) {
      return Errorf("{}", xzError(result));
    }
    return result == LZMA_STREAM_END;
  }

 private:
  lzma_stream stream_ = LZMA_STREAM_INIT;
  bool open_ = false;
};

class ZstdDecoder : public Decoder {
 public:
  ~ZstdDecoder() override { ZSTD_freeDCtx(context_); }

  Result<bool> Decode(std::string_view& input, std::span<char>& output, bool) override {
    ZSTD_inBuffer in{input.data(), input.size(), 0};
    ZSTD_outBuffer out{output.data(), output.size(), 0};
    const size_t result = ZSTD_decompressStream(context_, &out, &in);
    if (ZSTD_isError(result)) return Errorf("zstd: {}", ZSTD_getErrorName(result));
    take(input, output, in.size - in.pos, out.size - out.pos);
    return result == 0;
  }

 private:
  ZSTD_DCtx* context_ = ZSTD_createDCtx();
};

}  // namespace

Result<std::unique_ptr<Reader>> Decompress(const Context& ctx, Format format,
                                           std::unique_ptr<Reader> stream) {
  std::unique_ptr<Decoder> decoder;
  std::string_view name;
  switch (format) {
    case Format::kNone:
      return WhileRunning(ctx, std::move(stream));
    case Format::kBzip2:
      decoder = std::make_unique<Bzip2Decoder>(), name = "bzip2";
      break;
    case Format::kGzip:
      decoder = std::make_unique<GzipDecoder>(), name = "gzip";
      break;
    case Format::kXz:
      decoder = std::make_unique<XzDecoder>(), name = "xz";
      break;
    case Format::kZstd:
      decoder = std::make_unique<ZstdDecoder>(), name = "zstd";
      break;
  }
  auto reader = std::make_unique<DecodingReader>(std::move(stream), std::move(decoder), name);
  const std::string_view head = TRY(reader->Peek(Magic(format).size()));
  if (Detect(head) != format) return Errorf("{}: invalid header", name);
  return WhileRunning(ctx, std::move(reader));
}

// ---- Writing ----

namespace {

struct Compressed {
  std::string bytes;
  std::vector<size_t> frame_ends;  // positions in bytes
};

// Memory is bounded for the whole process, however many cores and layers there are: the data that all writers
// have under way, and the workplaces that compress it. Both are enough to keep up with the source's digest.
constexpr size_t kUnderWay = 48 << 20;
constexpr size_t kWorkplaces = 48 << 20;
constexpr size_t kMostPieces = 40;  // of one writer: more than can have a workplace

// By how much a piece may grow when it cannot be compressed.
constexpr size_t kGrowth = 32 << 10;

// A zstd compressor in memory of its own, of which only the pages that it uses are ever there. Left to itself
// the library frees and allocates its tables as frames change in size, and the heap of every worker keeps the
// largest.
class ZstdContext {
 public:
  explicit ZstdContext(int level) {
    if (!context_) Panic("zstd: a context cannot be set up");
    ZSTD_CCtx_reset(context_, ZSTD_reset_parameters);  // such a one begins without the defaults
    ZSTD_CCtx_setParameter(context_, ZSTD_c_compressionLevel, level);
  }
  ZSTD_CCtx* Get() const { return context_; }

 private:
  static constexpr size_t kMemory = 40 << 20;  // the best preset takes 30 MiB for a frame of any size
  std::unique_ptr<char[]> memory_ = std::make_unique_for_overwrite<char[]>(kMemory);
  ZSTD_CCtx* context_ = ZSTD_initStaticCCtx(memory_.get(), kMemory);
};

// A compressor's tables, and room for what it makes.
struct Workplace {
  struct Kind {
    Format format;
    int level;
    size_t bytes;  // about; tables grow to what they are used for and stay so, hence a kind for each size
    bool operator==(const Kind&) const = default;
  };

  char* Room(size_t size) {
    if (size > room_size) room = std::make_unique_for_overwrite<char[]>(room_size = std::bit_ceil(size));
    return room.get();
  }

  Kind kind;
  std::unique_ptr<libdeflate_compressor, decltype(&libdeflate_free_compressor)> gzip{
      nullptr, libdeflate_free_compressor};
  std::unique_ptr<ZstdContext> zstd;
  std::unique_ptr<char[]> room;
  size_t room_size = 0;
};

// Workplaces are dear to set up, so they wait here for the next job. One for each worker would take memory by
// the number of cores.
class Shelf {
 public:
  static Shelf& Shared() {
    static Shelf* shelf = new Shelf;  // never destroyed, as the pool
    return *shelf;
  }

  // Runs `work` with a workplace. Where all memory is in use it waits, but only for jobs that are running.
  template <class Work>
  Result<Compressed> With(const Workplace::Kind& kind, Work work) {
    TRY(unused_.Acquire({}, static_cast<int64_t>(kind.bytes)));
    Workplace place = take(kind);
    Result<Compressed> result = work(place);
    const std::lock_guard lock(mutex_);
    idle_.push_back(std::move(place));
    unused_.Release(static_cast<int64_t>(kind.bytes));
    return result;
  }

 private:
  Workplace take(const Workplace::Kind& kind) {
    const std::lock_guard lock(mutex_);
    if (const auto found = std::ranges::find(idle_, kind, &Workplace::kind); found != idle_.end()) {
      Workplace taken = std::move(*found);
      idle_.erase(found);
      return taken;
    }
    // The largest make room: they are the least likely to be wanted again.
    idle_.sort([](const Workplace& a, const Workplace& b) { return a.kind.bytes > b.kind.bytes; });
    for (all_ += kind.bytes; all_ > kWorkplaces; idle_.pop_front()) all_ -= idle_.front().kind.bytes;
    return {kind};
  }

  Semaphore unused_{kWorkplaces};  // in turn, or small jobs would keep a large one waiting
  std::mutex mutex_;
  std::list<Workplace> idle_;
  size_t all_ = 0;  // bytes, idle or in use
};

// Pieces that are compressed on the pool and written in order. Whoever writes waits for its oldest one when
// the workers have enough to do or kUnderWay is used up. It never waits for another writer's, which may be
// stuck: one piece it may always have.
class Pieces {
 public:
  explicit Pieces(Writer& to) : to_(to) {}
  Pieces(const Pieces&) = delete;
  ~Pieces() {
    for (const Piece& piece : under_way_) all_bytes_ -= piece.bytes;
  }

  Status Check() const { return failed_ ? Status(*failed_) : Status(); }

  // `bytes`: what the job holds.
  Status Submit(size_t bytes, UniqueFunction<Result<Compressed>()> job) {
    TRY(Check());
    while (!under_way_.empty() && (isFull(bytes) || ready(under_way_.front()))) TRY(writeOldest());
    all_bytes_ += bytes;
    under_way_.push_back({Pool::Shared().Submit([job = std::move(job)] { return job(); }), bytes});
    return {};
  }
  // Waits until the piece that was submitted last is compressed.
  void WaitForLast() const {
    if (!under_way_.empty()) under_way_.back().result.wait();
  }
  Status Finish() {
    TRY(Check());
    while (!under_way_.empty()) TRY(writeOldest());
    return {};
  }
  // An empty buffer for the next piece: that of an earlier one if there is any, whose pages are there
  // already.
  std::string Buffer(size_t capacity) {
    std::string buffer = std::exchange(spare_, {});
    buffer.clear();
    if (buffer.capacity() > 2 * capacity) buffer.shrink_to_fit();
    buffer.reserve(capacity);
    return buffer;
  }
  const std::vector<int64_t>& FrameEnds() const { return frame_ends_; }
  int64_t Written() const { return written_; }

 private:
  struct Piece {
    std::future<Result<Compressed>> result;
    size_t bytes;
  };
  static bool ready(const Piece& piece) {
    return piece.result.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
  }
  // More than one piece a worker, since the oldest may be the slowest.
  bool isFull(size_t more) const {
    return under_way_.size() >= std::min(4 * Pool::Shared().Workers(), kMostPieces) ||
           all_bytes_ + more > kUnderWay;
  }
  Status writeOldest() {
    auto piece = under_way_.front().result.get();
    all_bytes_ -= under_way_.front().bytes;
    under_way_.pop_front();
    const Status status = piece ? to_.Write(piece->bytes) : Status(piece.error());
    if (!status) {
      failed_ = status.error();
      return status;
    }
    for (const size_t end : piece->frame_ends) frame_ends_.push_back(written_ + static_cast<int64_t>(end));
    written_ += static_cast<int64_t>(piece->bytes.size());
    spare_ = std::move(piece->bytes);
    return {};
  }

  static inline std::atomic<size_t> all_bytes_ = 0;  // under way, of all writers
  Writer& to_;
  std::deque<Piece> under_way_;
  std::string spare_;
  int64_t written_ = 0;
  std::vector<int64_t> frame_ends_;
  std::optional<Error> failed_;
};

constexpr size_t kGzipMember = 1 << 20;
constexpr size_t kGzipWorkplace = 2 << 20;
constexpr int kGzipDefaultLevel = 6;

// The member takes the place of its data, here and for zstd: a piece is one buffer all its way.
Result<Compressed> gzipMember(Workplace& place, std::string data) {
  if (!place.gzip) place.gzip.reset(libdeflate_alloc_compressor(place.kind.level));
  if (!place.gzip) return Errorf("gzip: out of memory");
  const size_t most = libdeflate_gzip_compress_bound(place.gzip.get(), data.size());
  char* const room = place.Room(most);
  data.assign(room, libdeflate_gzip_compress(place.gzip.get(), data.data(), data.size(), room, most));
  return Compressed{std::move(data)};
}

class ParallelGzipWriter : public Writer {
 public:
  ParallelGzipWriter(Writer& to, int level) : pieces_(to), level_(level) {}

  Status Write(std::string_view data) override {
    TRY(pieces_.Check());
    while (!data.empty()) {
      if (member_.size() == kGzipMember) {
        TRY(endMember());
        member_ = pieces_.Buffer(kGzipMember + kGrowth);
      }
      const std::string_view part = data.substr(0, kGzipMember - member_.size());
      member_ += part;
      data.remove_prefix(part.size());
    }
    return {};
  }
  Status Close() override {
    TRY(endMember());  // of an empty stream, too: it has one empty member
    return pieces_.Finish();
  }

 private:
  Status endMember() {
    const size_t bytes = member_.capacity();
    return pieces_.Submit(bytes, [level = level_, data = std::exchange(member_, {})]() mutable {
      return Shelf::Shared().With({Format::kGzip, level, kGzipWorkplace},
                                  [&](Workplace& place) { return gzipMember(place, std::move(data)); });
    });
  }
  Pieces pieces_;
  const int level_;
  std::string member_;
};

class SingleXzWriter : public Writer {
 public:
  explicit SingleXzWriter(Writer& to) : to_(to), buffer_(kBufferSize, '\0') {}
  ~SingleXzWriter() override { lzma_end(&stream_); }

  Status Open() { return check(lzma_easy_encoder(&stream_, LZMA_PRESET_DEFAULT, LZMA_CHECK_CRC64)); }
  Status Write(std::string_view data) override { return encode(data, LZMA_RUN); }
  Status Close() override { return encode({}, LZMA_FINISH); }

 private:
  Status check(lzma_ret result) {
    if (result == LZMA_OK || result == LZMA_STREAM_END) return {};
    failed_ = Errorf("{}", xzError(result));
    return *failed_;
  }
  Status encode(std::string_view data, lzma_action action) {
    if (failed_) return *failed_;
    stream_.next_in = reinterpret_cast<const uint8_t*>(data.data());
    stream_.avail_in = data.size();
    lzma_ret result = LZMA_OK;
    while (stream_.avail_in > 0 || (action == LZMA_FINISH && result != LZMA_STREAM_END)) {
      stream_.next_out = reinterpret_cast<uint8_t*>(buffer_.data());
      stream_.avail_out = buffer_.size();
      result = lzma_code(&stream_, action);
      TRY(check(result));
      const Status status =
          to_.Write(std::string_view(buffer_).substr(0, buffer_.size() - stream_.avail_out));
      if (!status) {
        failed_ = status.error();
        return status;
      }
    }
    return {};
  }

  Writer& to_;
  std::string buffer_;
  lzma_stream stream_ = LZMA_STREAM_INIT;
  std::optional<Error> failed_;
};

}  // namespace

Result<std::unique_ptr<Writer>> GzipWriter(Writer& to, std::optional<int> level) {
  const int chosen = level.value_or(kGzipDefaultLevel);
  if (chosen < 0 || chosen > 12) return Errorf("gzip: invalid compression level: {}", chosen);
  return std::make_unique<ParallelGzipWriter>(to, chosen);
}

Result<std::unique_ptr<Writer>> XzWriter(Writer& to) {
  auto writer = std::make_unique<SingleXzWriter>(to);
  TRY(writer->Open());
  return writer;
}

ZstdPreset ZstdPresetOf(int level) {
  if (level <= 2) return ZstdPreset::kFastest;
  if (level <= 5) return ZstdPreset::kDefault;
  return level <= 9 ? ZstdPreset::kBetter : ZstdPreset::kBest;
}

// Written data gathers in `batch`: complete frames, and at its end the present one. Small frames go to the
// pool together. One that outgrows kLargeFrame goes there piece by piece, through a context of its own; only
// these pieces wait for each other.
struct ZstdWriter::Impl {
  static constexpr size_t kLargeFrame = 4 << 20;
  static constexpr size_t kBatch = 256 << 10;

  static int Level(ZstdPreset preset) {
    static constexpr int kLevels[] = {1, 3, 7, 11};
    return kLevels[static_cast<int>(preset)];
  }

  // 26 MiB for every frame would leave one core at work. Three may, and half of kUnderWay pays for it.
  bool HasHugeTables() const { return frames == Frames::kAutomatic && preset == ZstdPreset::kBest; }

  // About what it takes to compress frames of up to this size.
  size_t WorkplaceBytes(size_t frame) const {
    if (HasHugeTables()) return kWorkplaces / 3;
    if (frames == Frames::kAutomatic) return preset == ZstdPreset::kBetter ? 8 << 20 : 4 << 20;
    if (preset <= ZstdPreset::kDefault) return 2 << 20;
    return std::clamp<size_t>(12 * std::bit_ceil(frame), 6 << 20, 24 << 20);
  }

  static Result<Compressed> CompressFrames(Workplace& place, std::string data, std::vector<size_t> ends) {
    if (!place.zstd) place.zstd = std::make_unique<ZstdContext>(place.kind.level);
    const size_t most = ZSTD_compressBound(data.size()) + ends.size() * ZSTD_compressBound(0);
    char* const room = place.Room(most);
    size_t begin = 0, size = 0;
    for (size_t& end : ends) {
      const size_t result =
          ZSTD_compress2(place.zstd->Get(), room + size, most - size, data.data() + begin, end - begin);
      if (ZSTD_isError(result)) return Errorf("zstd: {}", ZSTD_getErrorName(result));
      begin = std::exchange(end, size += result);
    }
    data.assign(room, size);
    return Compressed{std::move(data), std::move(ends)};
  }

  static Result<Compressed> CompressPiece(ZSTD_CCtx* context, std::string_view data, bool last) {
    Compressed output;
    ZSTD_inBuffer in{data.data(), data.size(), 0};
    size_t left = 0, size = 0;
    do {
      output.bytes.resize(size + ZSTD_CStreamOutSize());
      ZSTD_outBuffer out{output.bytes.data(), output.bytes.size(), size};
      left = ZSTD_compressStream2(context, &out, &in, last ? ZSTD_e_end : ZSTD_e_continue);
      if (ZSTD_isError(left)) return Errorf("zstd: {}", ZSTD_getErrorName(left));
      size = out.pos;
    } while (in.pos < in.size || (last && left > 0));
    output.bytes.resize(size);
    if (last) output.frame_ends.push_back(size);
    return output;
  }

  Status SubmitFrames() {
    if (ends.empty()) return {};
    size_t largest = 0, begin = 0;
    for (const size_t end : ends) largest = std::max(largest, end - std::exchange(begin, end));
    const Workplace::Kind kind{Format::kZstd, Level(preset), WorkplaceBytes(largest)};
    const size_t bytes = batch.capacity() * (HasHugeTables() ? 2 : 1);
    std::string open_frame = batch.substr(frame_begin);
    auto job = [kind, data = std::exchange(batch, {}), ends = std::exchange(ends, {})]() mutable {
      return Shelf::Shared().With(
          kind, [&](Workplace& place) { return CompressFrames(place, std::move(data), std::move(ends)); });
    };
    frame_begin = 0;
    TRY(pieces.Submit(bytes, std::move(job)));
    batch = pieces.Buffer(frames == Frames::kAutomatic ? kLargeFrame + kGrowth : 2 * kBatch);
    batch += open_frame;
    return {};
  }

  Status SubmitPiece(bool last) {
    TRY(SubmitFrames());
    malloc_trim(0);  // the tables of a large frame come on top of all bounds: give back what is free
    if (large_frame) {
      pieces.WaitForLast();
    } else {
      large_frame = std::make_shared<ZstdContext>(Level(preset));
    }
    auto job = [context = large_frame, data = std::exchange(batch, {}), last]() mutable {
      // Both go now, not when the piece is written.
      return CompressPiece(std::exchange(context, nullptr)->Get(), std::exchange(data, {}), last);
    };
    if (last) large_frame = nullptr;
    return pieces.Submit(kLargeFrame, std::move(job));
  }

  Pieces pieces;
  const ZstdPreset preset;
  const Frames frames;
  std::string batch;
  std::vector<size_t> ends;  // of the complete frames in batch
  size_t frame_begin = 0;    // of the present one
  size_t frames_begun = 0;
  std::shared_ptr<ZstdContext> large_frame;  // while the present frame is one
};

ZstdWriter::ZstdWriter(Writer& to, ZstdPreset preset, Frames frames)
    : impl_(new Impl{.pieces = Pieces(to), .preset = preset, .frames = frames}) {}
ZstdWriter::~ZstdWriter() = default;

Status ZstdWriter::Write(std::string_view data) {
  Impl& i = *impl_;
  TRY(i.pieces.Check());
  while (!data.empty()) {
    if (i.batch.size() - i.frame_begin == Impl::kLargeFrame) {
      if (i.frames == Frames::kAutomatic) {
        TRY(EndFrame());
      } else {
        TRY(i.SubmitPiece(false));
      }
    }
    const std::string_view part = data.substr(0, Impl::kLargeFrame - (i.batch.size() - i.frame_begin));
    // In two steps at most: the heap would keep every size on the way.
    const size_t needed = i.batch.size() + part.size();
    if (needed > std::max(i.batch.capacity(), 2 * Impl::kBatch)) {
      i.batch.reserve(needed <= 4 * Impl::kBatch ? 4 * Impl::kBatch : Impl::kBatch + Impl::kLargeFrame);
    }
    i.batch += part;
    data.remove_prefix(part.size());
  }
  return {};
}

Result<size_t> ZstdWriter::EndFrame() {
  Impl& i = *impl_;
  if (i.large_frame) {
    TRY(i.SubmitPiece(true));
    return ++i.frames_begun;
  }
  if (i.batch.size() == i.frame_begin) return i.frames_begun;
  i.frame_begin = i.batch.size();
  i.ends.push_back(i.frame_begin);
  ++i.frames_begun;
  if (i.batch.size() >= Impl::kBatch) TRY(i.SubmitFrames());
  return i.frames_begun;
}

Status ZstdWriter::Close() {
  Impl& i = *impl_;
  if (TRY(EndFrame()) == 0) i.ends.push_back(0);  // an empty stream has one empty frame
  TRY(i.SubmitFrames());
  return i.pieces.Finish();
}

int64_t ZstdWriter::FrameOffset(size_t number) const {
  const std::vector<int64_t>& ends = impl_->pieces.FrameEnds();
  if (number == 0) return 0;
  return number <= ends.size() ? ends[number - 1] : -1;
}

int64_t ZstdWriter::Written() const { return impl_->pieces.Written(); }

}  // namespace codec
