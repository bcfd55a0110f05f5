// The record from which an archive is put together again, byte for byte, when its files exist elsewhere: in a
// layer of the store, or in a partially fetched one. It holds what no file holds (headers, padding, the end
// blocks and what follows them) and a checksum of every content, as one JSON object a line:
//
//   {"type":2,"payload":"<raw bytes in base64>","position":0}
//   {"type":1,"name":"etc/passwd","size":1024,"payload":"<CRC-64 of the content>","position":1}
//
// Stores keep it compressed beside a layer, and zstd:chunked blobs carry it behind their data.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_set>

#include "base/error.h"
#include "base/io.h"
#include "base/json.h"
#include "base/tar.h"

namespace storage::tarsplit {

inline constexpr Sentinel ErrDuplicatePath{"duplicates of file paths not supported"};

struct Entry {
  enum Kind { kFile = 1, kSegment = 2 };
  int64_t Type = 0;  // a Kind; others may come and are skipped
  std::string Name;  // of a file, as the archive gives it; any bytes
  int64_t Size = 0;
  // Of a segment its bytes; of a file with content its CRC-64, big-endian.
  std::optional<json::Bytes> Payload;
  int64_t Position = 0;
};

// The CRC-64 of ISO 3309, continued from `crc` (0 at first).
uint64_t Crc64(uint64_t crc, std::string_view data);

// Gets the header of each member, and tells where its content is to come from when the archive is assembled.
// That of a member which becomes no file must stand in the record: as segments, before an entry of size 0.
enum class ContentIn { kFile, kRecord };
using HeaderWatcher = std::function<ContentIn(const tar::Header&)>;

// Writes the record of an archive that passes by: give it to a tar::Scanner, or use Record. The record is
// complete after Finish. Fails at the second member of one path.
class Recorder : public tar::Events {
 public:
  explicit Recorder(Writer& records, HeaderWatcher see = nullptr) : records_(records), see_(std::move(see)) {}

  Status Raw(std::string_view data) override;
  Status Member(const tar::Header& header) override;
  Status Content(std::string_view data) override;
  Status MemberEnd() override;
  Status ArchiveEnd() override;
  Status Finish() { return segment(); }

 private:
  Status keepInPieces(std::string_view data);
  Status segment();
  Status write(Entry entry);

  Writer& records_;
  HeaderWatcher see_;
  std::string raw_;
  bool archive_ended_ = false;
  std::string name_;
  ContentIn content_in_ = ContentIn::kFile;
  int64_t size_ = 0;
  uint64_t crc_ = 0;
  int64_t position_ = 0;
  std::unordered_set<std::string> paths_;
};

// The same archive, while its record is written to a borrowed writer, which is not closed. The record is
// complete when the archive has been read to the end of its stream. A damaged archive or a repeated path
// fails the reading.
std::unique_ptr<Reader> Record(std::unique_ptr<Reader> archive, Writer& records, HeaderWatcher see = nullptr);

// Reads a record entry by entry, also those of unknown types. Fails at the second file of one path.
class RecordReader {
 public:
  explicit RecordReader(Reader& records) : entries_(records, kLongest) {}
  Result<std::optional<Entry>> Next();  // nothing at the end

 private:
  // Segments hold at most 1 MiB of raw bytes or the headers of one member, with extensions of at most 1 MiB.
  // So much may be a name, too, and JSON takes six bytes for a control character.
  static constexpr int64_t kLongest = 8 << 20;
  json::Sequence entries_;
  std::unordered_set<std::string> paths_;
};

// Opens the content of a member by its name in the archive, cleaned as for unpacking. Several threads call it
// at once, ahead of the reader, and may ask twice for one name.
using FileGetter = std::function<Result<std::unique_ptr<Reader>>(const std::string& name)>;

// The archive that a record describes. Reading it fails with `file integrity checksum failed for "etc/motd"`
// where a file is no longer what it was, and with the getter's error where one is missing.
std::unique_ptr<Reader> Assemble(std::unique_ptr<Reader> records, FileGetter get);

}  // namespace storage::tarsplit
