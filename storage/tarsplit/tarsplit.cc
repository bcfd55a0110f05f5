#include "storage/tarsplit/tarsplit.h"

#include <isa-l/crc64.h>

#include <algorithm>

#include "base/path.h"
#include "base/text.h"

namespace storage::tarsplit {

namespace {

constexpr size_t kTrailingSegment = 1 << 20;

// An entry as it is written. A name that is no UTF-8 stands in base64, since JSON could not hold it.
struct Line {
  int64_t Type = 0;
  std::string Name;
  json::Bytes NameRaw;
  int64_t Size = 0;
  std::optional<json::Bytes> Payload;
  int64_t Position = 0;

  static constexpr auto JsonFields() {
    return std::tuple(Field("type", &Line::Type), Field("name", &Line::Name, OmitEmpty),
                      Field("name_raw", &Line::NameRaw, OmitEmpty), Field("size", &Line::Size, OmitEmpty),
                      Field("payload", &Line::Payload), Field("position", &Line::Position));
  }
};

std::string bigEndian(uint64_t value) {
  std::string bytes;
  for (int shift = 56; shift >= 0; shift -= 8) bytes += static_cast<char>(value >> shift);
  return bytes;
}

Status claimPath(std::unordered_set<std::string>& paths, const std::string& name) {
  if (paths.insert(path::Clean(name)).second) return {};
  return Errorf("{}: {}", Wrap(ErrDuplicatePath), Quote(name));
}

}  // namespace

uint64_t Crc64(uint64_t crc, std::string_view data) {
  return crc64_iso_refl(crc, reinterpret_cast<const unsigned char*>(data.data()), data.size());
}

// ---- Recording ----

Status Recorder::Raw(std::string_view data) {
  // Headers of one member are one segment, so that they can be read from it. What follows the archive is cut.
  while (archive_ended_ && raw_.size() + data.size() >= kTrailingSegment) {
    const size_t part = kTrailingSegment - raw_.size();
    raw_ += data.substr(0, part);
    data.remove_prefix(part);
    TRY(segment());
  }
  raw_ += data;
  return {};
}

Status Recorder::Member(const tar::Header& header) {
  TRY(segment());
  name_ = header.Name;
  size_ = 0;
  crc_ = 0;
  if (see_) see_(header);
  return claimPath(paths_, name_);
}

Status Recorder::Content(std::string_view data) {
  crc_ = Crc64(crc_, data);
  size_ += static_cast<int64_t>(data.size());
  return {};
}

Status Recorder::MemberEnd() {
  Entry file{.Type = Entry::kFile, .Name = name_, .Size = size_};
  if (size_ > 0) file.Payload = bigEndian(crc_);
  return write(std::move(file));
}

Status Recorder::ArchiveEnd() {
  archive_ended_ = true;
  return segment();
}

Status Recorder::segment() {
  if (raw_.empty()) return {};
  return write({.Type = Entry::kSegment, .Payload = std::exchange(raw_, {})});
}

Status Recorder::write(Entry entry) {
  Line line{
      .Type = entry.Type, .Size = entry.Size, .Payload = std::move(entry.Payload), .Position = position_++};
  if (ValidUtf8(entry.Name)) {
    line.Name = std::move(entry.Name);
  } else {
    line.NameRaw = std::move(entry.Name);
  }
  return records_.Write(json::Encode(line) + "\n");
}

std::unique_ptr<Reader> Record(std::unique_ptr<Reader> archive, Writer& records, HeaderWatcher see) {
  struct State {
    State(Writer& records, HeaderWatcher see) : recorder(records, std::move(see)), scanner(recorder) {}
    Recorder recorder;
    tar::Scanner scanner;
  };
  auto state = std::make_shared<State>(records, std::move(see));
  return std::make_unique<TeeReader>(
      std::move(archive), [state](std::string_view data) { return state->scanner.Write(data); },
      [state]() -> Status {
        TRY(state->scanner.Close());
        return state->recorder.Finish();
      });
}

// ---- Reading ----

Result<std::optional<Entry>> RecordReader::Next() {
  auto line = TRY(entries_.Next<Line>());
  if (!line) return std::optional<Entry>();
  Entry entry{.Type = line->Type,
              .Name = line->NameRaw.empty() ? std::move(line->Name) : std::string(std::move(line->NameRaw)),
              .Size = line->Size,
              .Payload = std::move(line->Payload),
              .Position = line->Position};
  if (entry.Type == Entry::kFile) TRY(claimPath(paths_, entry.Name));
  return std::optional<Entry>(std::move(entry));
}

namespace {

class Assembler : public Reader {
 public:
  Assembler(std::unique_ptr<Reader> records, FileGetter get)
      : stream_(std::move(records)), records_(*stream_), get_(std::move(get)) {}

  Result<size_t> Read(std::span<char> buffer) override {
    if (failed_) return *failed_;
    auto got = read(buffer);
    if (!got) failed_ = got.error();
    return got;
  }

 private:
  Result<size_t> read(std::span<char> buffer) {
    while (true) {
      if (!segment_.empty()) {
        const size_t n = std::min(buffer.size(), segment_.size());
        std::copy_n(segment_.data(), n, buffer.data());
        segment_.remove_prefix(n);
        return n;
      }
      if (file_) {
        if (const size_t n = TRY(file_->Read(buffer))) {
          crc_ = Crc64(crc_, {buffer.data(), n});
          return n;
        }
        file_.reset();
        if (bigEndian(crc_) != entry_.Payload.value_or("")) {
          return Errorf("file integrity checksum failed for {}", Quote(entry_.Name));
        }
      }
      auto next = TRY(records_.Next());
      if (!next) return 0;
      entry_ = *std::move(next);
      if (entry_.Type == Entry::kSegment && entry_.Payload) segment_ = *entry_.Payload;
      if (entry_.Type == Entry::kFile && entry_.Size > 0) {
        file_ = TRY(get_(entry_.Name));
        crc_ = 0;
      }
    }
  }

  std::unique_ptr<Reader> stream_;
  RecordReader records_;
  FileGetter get_;
  Entry entry_;
  std::string_view segment_;      // of entry_, not yet given out
  std::unique_ptr<Reader> file_;  // the content of entry_
  uint64_t crc_ = 0;
  std::optional<Error> failed_;
};

}  // namespace

std::unique_ptr<Reader> Assemble(std::unique_ptr<Reader> records, FileGetter get) {
  return std::make_unique<Assembler>(std::move(records), std::move(get));
}

}  // namespace storage::tarsplit
