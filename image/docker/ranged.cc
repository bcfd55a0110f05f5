// Reading some ranges of a blob with one request. A registry answers in one of three ways: with the whole
// blob, out of which the ranges are cut here; with a single range; or with all of them as a multipart body.
// What was not read of one range is skipped when the next one is asked for.
//
// The reader of the ranges works on each file it gets, and the transfer should not stand still meanwhile: a
// task reads up to 1 MiB ahead.
#include "base/log.h"
#include "base/regexp.h"
#include "base/text.h"
#include "image/docker/client.h"
#include "image/docker/errors.h"
#include "image/docker/media_type.h"
#include "image/docker/source.h"

namespace docker {

namespace {

// The next `length` bytes of a stream that others go on reading afterwards.
class Window : public Reader {
 public:
  Window(Reader& reader, uint64_t length) : reader_(reader), left_(length) {}
  Result<size_t> Read(std::span<char> buffer) override {
    if (left_ == 0) return 0;
    if (left_ < buffer.size()) buffer = buffer.first(static_cast<size_t>(left_));
    const size_t n = TRY(reader_.Read(buffer));
    left_ -= n;
    return n;
  }

 private:
  Reader& reader_;
  uint64_t left_;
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
      if (const auto skipped = Drain(*current_); !skipped) return fail(skipped.error());
      current_.reset();
    }
    auto next = advance();
    if (!next) return fail(next.error());
    current_ = std::move(*next);
    return current_.get();
  }

 protected:
  virtual Result<std::unique_ptr<Reader>> advance() = 0;
  Reader& body() { return *ahead_; }

 private:
  Error fail(const Error& error) {
    failed_ = error;
    return error;
  }
  const std::unique_ptr<Cancelable> transfer_;
  std::unique_ptr<Reader> ahead_;
  std::unique_ptr<Reader> current_;
  std::optional<Error> failed_;
};

// The whole blob (status 200).
class CutOut : public Ranges {
 public:
  CutOut(std::unique_ptr<Cancelable> transfer, std::unique_ptr<Reader> body,
         std::vector<ImageSourceChunk> chunks)
      : Ranges(std::move(transfer), std::move(body)), chunks_(std::move(chunks)) {}

 private:
  Result<std::unique_ptr<Reader>> advance() override {
    if (next_ == chunks_.size()) return nullptr;
    const ImageSourceChunk& chunk = chunks_[next_++];
    if (chunk.Offset < position_)
      return Errorf("invalid chunk offset specified {} (expected >= {})", chunk.Offset, position_);
    Window gap(body(), chunk.Offset - position_);
    TRY(Drain(gap));
    position_ = chunk.Length == ByteRange::kToEnd ? UINT64_MAX : chunk.Offset + chunk.Length;
    return std::make_unique<Window>(body(), chunk.Length);
  }
  const std::vector<ImageSourceChunk> chunks_;
  size_t next_ = 0;
  uint64_t position_ = 0;
};

// A single range: the body itself.
class Single : public Ranges {
 public:
  using Ranges::Ranges;

 private:
  Result<std::unique_ptr<Reader>> advance() override {
    if (std::exchange(given_, true)) return nullptr;
    return Borrow(body());
  }
  bool given_ = false;
};

// A multipart body: parts with headers of their own between lines that begin with the boundary.
class Multipart : public Ranges {
 public:
  Multipart(std::unique_ptr<Cancelable> transfer, std::unique_ptr<Reader> body, std::string boundary,
            size_t expected)
      : Ranges(std::move(transfer), std::move(body)),
        boundary_("--" + boundary),
        expected_(expected),
        buffered_(this->body()) {}

 private:
  Result<std::unique_ptr<Reader>> advance() override {
    if (!ended_ && TRY(nextPart())) {
      if (++parts_ > expected_) return Errorf("invalid number of chunks returned by the server");
      return std::make_unique<Part>(*this);
    }
    ended_ = true;
    if (parts_ != expected_) return Errorf("invalid number of chunks returned by the server");
    return nullptr;
  }

  // Steps over the boundary and the part's header; false behind the last part.
  Result<bool> nextPart() {
    while (true) {
      const std::string line = TRY(buffered_.ReadLine());
      if (line.empty()) return ErrUnexpectedEnd;
      const std::string_view text = TrimSpace(line);
      if (text == boundary_ + "--") return false;
      if (text == boundary_) break;
      if (!text.empty() && parts_ > 0)
        return Errorf("multipart: expecting a new Part; got line {}", Quote(line));
    }
    while (true) {
      const std::string line = TRY(buffered_.ReadLine());
      if (line.empty()) return ErrUnexpectedEnd;
      if (TrimSpace(line).empty()) return true;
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
  const size_t expected_;
  BufferedReader buffered_;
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
      if (!type.type.starts_with("multipart/"))
        return std::make_unique<Single>(std::move(transfer), std::move(response.body));
      const auto boundary = type.parameters.find("boundary");
      if (boundary == type.parameters.end()) return Errorf("could not find boundary");
      return std::make_unique<Multipart>(std::move(transfer), std::move(response.body), boundary->second,
                                         chunks.size());
    }
    case 400:
      return Error::Of(BadPartialRequestError{response.status_text});
    default:
      return Errorf("fetching partial blob: {}", Wrap(registryHTTPResponseToError(response)));
  }
}

}  // namespace docker
