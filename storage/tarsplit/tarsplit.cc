#include "storage/tarsplit/tarsplit.h"

#include <isa-l/crc64.h>

#include <algorithm>
#include <array>
#include <deque>

#include "base/digest.h"
#include "base/path.h"
#include "base/task.h"
#include "base/text.h"

namespace storage::tarsplit {

namespace {

constexpr size_t kLargestPiece = 1 << 20;
constexpr size_t kLongestKeptPath = 128;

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

// A name may take a megabyte that compresses to nothing, so a long one is remembered by its digest, in a form
// that no clean path has.
Status claimPath(std::unordered_set<std::string>& paths, const std::string& name) {
  const std::string clean = path::Clean(name);
  const std::string key = clean.size() > kLongestKeptPath ? "//" + digest::FromBytes(clean).String() : clean;
  if (paths.insert(key).second) return {};
  return Errorf("{}: {}", Wrap(ErrDuplicatePath), Quote(name));
}

}  // namespace

uint64_t Crc64(uint64_t crc, std::string_view data) {
  return crc64_iso_refl(crc, reinterpret_cast<const unsigned char*>(data.data()), data.size());
}

// ---- Recording ----

Status Recorder::Raw(std::string_view data) {
  if (archive_ended_) return keepInPieces(data);
  raw_ += data;  // the headers of a member are one segment, so that they can be read from it
  return {};
}

Status Recorder::keepInPieces(std::string_view data) {
  while (raw_.size() + data.size() >= kLargestPiece) {
    const size_t part = kLargestPiece - raw_.size();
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
  if (see_) content_in_ = see_(header);
  return claimPath(paths_, name_);
}

Status Recorder::Content(std::string_view data) {
  if (content_in_ == ContentIn::kRecord) return keepInPieces(data);
  crc_ = Crc64(crc_, data);
  size_ += static_cast<int64_t>(data.size());
  return {};
}

Status Recorder::MemberEnd() {
  TRY(segment());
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

// ---- Assembling ----
//
// Most files of a layer are small, and opening them takes longer than reading them. So runs of small entries
// are put together in memory on the pool, ahead of the writer. That is only a shortcut: a run that fails
// there, or that is larger than its entries said, is done again in its turn, which gives its bytes and then
// its error.

namespace {

constexpr int64_t kRunSize = 256 << 10;  // a run ends with the entry that reaches this,
constexpr size_t kRunEntries = 256;      // or with this many
constexpr int64_t kLargestAhead = 1 << 20;
constexpr size_t kRunsAhead = 8;

Status writeEntries(const std::vector<Entry>& entries, const FileGetter& get, std::span<char> buffer,
                    Writer& to) {
  for (const Entry& entry : entries) {
    if (entry.Type == Entry::kSegment && entry.Payload) TRY(to.Write(*entry.Payload));
    if (entry.Type != Entry::kFile || entry.Size <= 0) continue;
    const auto file = TRY(get(path::Clean(entry.Name)));
    uint64_t crc = 0;
    while (const size_t got = TRY(file->Read(buffer))) {
      crc = Crc64(crc, {buffer.data(), got});
      TRY(to.Write({buffer.data(), got}));
    }
    if (bigEndian(crc) != entry.Payload.value_or("")) {
      return Errorf("file integrity checksum failed for {}", Quote(entry.Name));
    }
  }
  return {};
}

// Entries that follow each other.
class Run {
 public:
  ~Run() {
    if (ahead_.valid()) ahead_.wait();
  }

  bool Full() const { return size_ >= kRunSize || entries_.size() >= kRunEntries; }
  void Add(Entry entry) {
    size_ +=
        std::clamp<int64_t>(entry.Size, 0, kLargestAhead) + (entry.Payload ? std::ssize(*entry.Payload) : 0);
    size_ += std::ssize(entry.Name);
    entries_.push_back(std::move(entry));
  }

  void StartAhead(const FileGetter& get) {
    if (size_ >= kLargestAhead) return;
    ahead_ = Pool::Shared().Submit([this, &get] { return inMemory(get); });
  }

  Status WriteTo(Writer& to, const FileGetter& get, std::span<char> buffer) {
    const std::optional<std::string> bytes = ahead_.valid() ? ahead_.get() : std::nullopt;
    return bytes ? to.Write(*bytes) : writeEntries(entries_, get, buffer, to);
  }

 private:
  std::optional<std::string> inMemory(const FileGetter& get) const {
    std::string bytes;
    bytes.reserve(size_);
    FunctionWriter collect([&](std::string_view data) -> Status {
      if (std::ssize(bytes) + std::ssize(data) > size_) return tar::ErrWriteTooLong;
      bytes += data;
      return {};
    });
    std::array<char, 64 << 10> buffer;
    if (!writeEntries(entries_, get, buffer, collect)) return std::nullopt;
    return bytes;
  }

  std::vector<Entry> entries_;
  int64_t size_ = 0;  // at least what they stand for, unless it reaches kLargestAhead
  std::future<std::optional<std::string>> ahead_;
};

// Fills the run. Tells whether the record goes on behind it.
Result<bool> readRun(RecordReader& records, Run& run) {
  while (!run.Full()) {
    auto entry = TRY(records.Next());
    if (!entry) return false;
    run.Add(*std::move(entry));
  }
  return true;
}

Status assemble(RecordReader& records, const FileGetter& get, Writer& to) {
  std::string buffer(kBufferSize, '\0');
  std::deque<Run> runs;
  Result<bool> more = true;
  do {
    while (more && *more && runs.size() < kRunsAhead) {
      more = readRun(records, runs.emplace_back());
      runs.back().StartAhead(get);
    }
    TRY(runs.front().WriteTo(to, get, buffer));
    runs.pop_front();
  } while (!runs.empty());
  // Damage in the record comes behind the bytes of the entries before it.
  return more ? Status() : more.error();
}

}  // namespace

std::unique_ptr<Reader> Assemble(std::unique_ptr<Reader> records, FileGetter get) {
  return Produce({}, [records = std::move(records), get = std::move(get)](const Context&, Writer& to) {
    RecordReader entries(*records);
    return assemble(entries, get, to);
  });
}

}  // namespace storage::tarsplit
