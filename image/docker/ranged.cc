// Reading some ranges of a blob with one request. A registry answers in one of three ways: with the whole
// blob, out of which the ranges are cut here; with a single range; or with all of them as a multipart body.
// What was not read of one range is skipped when the next one is asked for. Whichever it is, a range has
// exactly the bytes that were asked for, and nothing is read without a bound.
//
// The reader of the ranges works on each file it gets, and the transfer should not stand still meanwhile: a
// task reads up to 1 MiB ahead.
#include "base/limits.h"
#include "base/log.h"
#include "base/regexp.h"
#include "base/text.h"
#include "image/docker/client.h"
#include "image/docker/errors.h"
#include "image/docker/media_type.h"
#include "image/docker/source.h"

namespace docker {

namespace {

Error wrongCount() { return Errorf("invalid number of chunks returned by the server"); }

// A server may merge ranges, or leave some out; it then says so in the header of each.
Status checkContentRange(std::string_view value, const ImageSourceChunk& wanted) {
  if (value.empty() || ToLower(value).starts_with(fmt::format("bytes {}-", wanted.Offset))) return {};
  return Errorf("the server returned the range {} instead of the one at {}", Quote(value), wanted.Offset);
}

// The next `length` bytes of a stream, no more and no fewer; all that it has for ByteRange::kToEnd.
class Window : public Reader {
 public:
  enum class Behind { kAnything, kNothing };  // what the stream may hold after them
  Window(Reader& reader, uint64_t length, Behind behind)
      : reader_(reader), open_ended_(length == ByteRange::kToEnd), left_(length), behind_(behind) {}

  Result<size_t> Read(std::span<char> buffer) override {
    if (left_ == 0) {
      too_long_ = too_long_ || (behind_ == Behind::kNothing && TRY(reader_.Read(buffer)) > 0);
      if (too_long_) return Errorf("the server returned more than the requested range");
      return 0;
    }
    if (left_ < buffer.size()) buffer = buffer.first(static_cast<size_t>(left_));
    const size_t n = TRY(reader_.Read(buffer));
    if (n == 0 && !open_ended_) return ErrUnexpectedEnd;
    left_ = n == 0 ? 0 : left_ - n;
    return n;
  }

  // Whether there is no telling how much is still to come.
  bool Unbounded() const { return open_ended_ && left_ > 0; }

 private:
  Reader& reader_;
  const bool open_ended_;
  uint64_t left_;
  const Behind behind_;
  bool too_long_ = false;
};

// Owns the transfer and hands out one range after the other; an error stays.
class Ranges : public RangeStreams {
 public:
  // The body was opened under the context of `transfer`.
  Ranges(std::unique_ptr<Cancelable> transfer, std::unique_ptr<Reader> body)
      : transfer_(std::move(transfer)),
        ahead_(Produce(transfer_->Get(), [body = std::move(body)](const Context&, Writer& writer) -> Status {
          TRY(Copy(writer, *body));
          return {};
        })) {}
  ~Ranges() override { transfer_->Cancel(); }  // the task may wait for the server

  Result<Reader*> Next() final {
    if (failed_) return *failed_;
    if (current_) {
      if (current_->Unbounded()) return nullptr;  // it is the last, and need not be skipped
      if (const auto skipped = Drain(*current_); !skipped) return fail(skipped.error());
      current_.reset();
    }
    auto next = advance();
    if (!next) return fail(next.error());
    current_ = std::move(*next);
    return current_.get();
  }

 protected:
  virtual Result<std::unique_ptr<Window>> advance() = 0;
  Reader& body() { return *ahead_; }

 private:
  Error fail(const Error& error) {
    failed_ = error;
    return error;
  }
  const std::unique_ptr<Cancelable> transfer_;
  std::unique_ptr<Reader> ahead_;
  std::unique_ptr<Window> current_;
  std::optional<Error> failed_;
};

// The whole blob (status 200).
class CutOut : public Ranges {
 public:
  CutOut(std::unique_ptr<Cancelable> transfer, std::unique_ptr<Reader> body,
         std::vector<ImageSourceChunk> chunks)
      : Ranges(std::move(transfer), std::move(body)), chunks_(std::move(chunks)) {}

 private:
  Result<std::unique_ptr<Window>> advance() override {
    if (next_ == chunks_.size()) return nullptr;
    const ImageSourceChunk& chunk = chunks_[next_++];
    if (chunk.Offset < position_)
      return Errorf("invalid chunk offset specified {} (expected >= {})", chunk.Offset, position_);
    Window gap(body(), chunk.Offset - position_, Window::Behind::kAnything);
    TRY(Drain(gap));
    position_ = chunk.Length == ByteRange::kToEnd ? UINT64_MAX : chunk.Offset + chunk.Length;
    return std::make_unique<Window>(body(), chunk.Length, Window::Behind::kAnything);
  }
  const std::vector<ImageSourceChunk> chunks_;
  size_t next_ = 0;
  uint64_t position_ = 0;
};

// A single range: the body itself.
class Single : public Ranges {
 public:
  Single(std::unique_ptr<Cancelable> transfer, std::unique_ptr<Reader> body, uint64_t length)
      : Ranges(std::move(transfer), std::move(body)), length_(length) {}

 private:
  Result<std::unique_ptr<Window>> advance() override {
    if (std::exchange(given_, true)) return nullptr;
    return std::make_unique<Window>(body(), length_, Window::Behind::kNothing);
  }
  const uint64_t length_;
  bool given_ = false;
};

// A multipart body: parts with headers of their own between lines that begin with the boundary.
class Multipart : public Ranges {
 public:
  Multipart(std::unique_ptr<Cancelable> transfer, std::unique_ptr<Reader> body, std::string boundary,
            std::vector<ImageSourceChunk> chunks)
      : Ranges(std::move(transfer), std::move(body)),
        boundary_("--" + boundary),
        chunks_(std::move(chunks)),
        buffered_(this->body()) {}

 private:
  Result<std::unique_ptr<Window>> advance() override {
    LimitedLines lines(buffered_);
    ended_ = ended_ || !TRY(nextPart(lines));
    if (ended_ != (parts_ == chunks_.size())) return wrongCount();
    if (ended_) return nullptr;
    const ImageSourceChunk& chunk = chunks_[parts_++];
    TRY(readPartHeader(lines, chunk));
    return std::make_unique<Window>(part_, chunk.Length, Window::Behind::kNothing);
  }

  // What stands between two parts counts as one header.
  class LimitedLines {
   public:
    explicit LimitedLines(BufferedReader& reader) : reader_(reader) {}
    Result<std::string> Next() {
      std::string line = TRY(reader_.ReadLine());
      if (line.empty()) return ErrUnexpectedEnd;
      left_ -= std::ssize(line);
      if (left_ < 0) return Errorf("multipart: more than {} bytes before a part", limits::kHttpHeader);
      return line;
    }

   private:
    BufferedReader& reader_;
    int64_t left_ = limits::kHttpHeader;
  };

  // Steps over the boundary; false behind the last part.
  Result<bool> nextPart(LimitedLines& lines) {
    while (true) {
      const std::string line = TRY(lines.Next());
      const std::string_view text = TrimSpace(line);
      if (text == boundary_ + "--") return false;
      if (text == boundary_) return true;
      if (!text.empty() && parts_ > 0)
        return Errorf("multipart: expecting a new Part; got line {}", Quote(line));
    }
  }

  static Status readPartHeader(LimitedLines& lines, const ImageSourceChunk& wanted) {
    while (true) {
      const std::string line = TRY(lines.Next());
      if (TrimSpace(line).empty()) return {};
      const CutResult field = Cut(line, ":");
      if (EqualFold(field.before, "Content-Range")) TRY(checkContentRange(TrimSpace(field.after), wanted));
    }
  }

  // The content up to the line end in front of the next boundary.
  class Part : public Reader {
   public:
    explicit Part(Multipart& all) : all_(all), end_("\r\n" + all.boundary_) {}
    Result<size_t> Read(std::span<char> buffer) override {
      const std::string_view ready = TRY(all_.buffered_.Peek(std::max<size_t>(end_.size(), 64 << 10)));
      size_t size = ready.find(end_);
      if (size == ready.npos) {
        if (ready.size() < end_.size()) return ErrUnexpectedEnd;
        size = ready.size() - end_.size() + 1;  // the rest may be the beginning of a boundary
      }
      size = std::min(size, buffer.size());
      std::copy_n(ready.data(), size, buffer.data());
      all_.buffered_.Skip(size);
      return size;
    }

   private:
    Multipart& all_;
    const std::string end_;
  };

  const std::string boundary_;
  const std::vector<ImageSourceChunk> chunks_;
  BufferedReader buffered_;
  Part part_{*this};
  size_t parts_ = 0;
  bool ended_ = false;
};

Result<std::string> rangeHeader(const std::vector<ImageSourceChunk>& chunks) {
  std::vector<std::string> items;
  bool to_end = false;
  for (const ImageSourceChunk& chunk : chunks) {
    if (to_end) return Errorf("internal error: another chunk requested after an util-EOF chunk");
    if (chunk.Length == ByteRange::kToEnd) {
      to_end = true;
      items.push_back(fmt::format("{}-", chunk.Offset));
      continue;
    }
    uint64_t end;
    if (chunk.Length == 0 || __builtin_add_overflow(chunk.Offset, chunk.Length, &end))
      return Errorf("invalid chunk of {} bytes at offset {}", chunk.Length, chunk.Offset);
    items.push_back(fmt::format("{}-{}", chunk.Offset, end - 1));
  }
  return "bytes=" + Join(items, ",");
}

// Some servers write a boundary that needs quotes without them.
Result<mediaType> parseRangesType(const std::string& value) {
  static const regexp::Regexp boundary = regexp::Delayed("multipart/byteranges; boundary=([A-Za-z0-9:-]+)");
  auto type = parseMediaType(value);
  if (type || !type.error().Is(ErrInvalidMediaParameter)) return type;
  const auto found = boundary.FindStringSubmatch(value);
  if (!found) return type;
  return mediaType{"multipart/byteranges", {{"boundary", (*found)[1]}}};
}

}  // namespace

Result<std::unique_ptr<RangeStreams>> dockerImageSource::GetBlobAt(
    const Context& ctx, const BlobInfo& info, const std::vector<ImageSourceChunk>& chunks) {
  const std::string range = TRY(rangeHeader(chunks));
  if (!info.URLs.empty()) return Errorf("external URLs not supported with GetBlobAt");
  TRY(info.Digest.Validate());
  const std::string path = fmt::format("/v2/{}/blobs/{}", physical_ref_->ref().Path(), info.Digest);
  LogDebug("Downloading {}", path);
  auto transfer = std::make_unique<Cancelable>(ctx);
  auto response = TRY(client_->makeRequest(transfer->Get(), path, {.headers = {{"Range", range}}}));
  switch (response.status) {
    case 200:
      return std::make_unique<CutOut>(std::move(transfer), std::move(response.body), chunks);
    case 206: {
      const mediaType type = TRY(parseRangesType(response.headers.Get("Content-Type")));
      if (!type.type.starts_with("multipart/")) {
        if (chunks.size() != 1) return wrongCount();
        TRY(checkContentRange(response.headers.Get("Content-Range"), chunks[0]));
        return std::make_unique<Single>(std::move(transfer), std::move(response.body), chunks[0].Length);
      }
      const auto boundary = type.parameters.find("boundary");
      if (boundary == type.parameters.end()) return Errorf("could not find boundary");
      return std::make_unique<Multipart>(std::move(transfer), std::move(response.body), boundary->second,
                                         chunks);
    }
    case 400:
      return Error::Of(BadPartialRequestError{response.status_text});
    default:
      return Errorf("fetching partial blob: {}", Wrap(registryHTTPResponseToError(response)));
  }
}

}  // namespace docker
