// The tar codec of the whole tool: layers, docker archives, chunked layers and the record from which an
// archive is put together again. One parser of headers serves two readers: ArchiveReader pulls members out of
// a stream or a file, Scanner watches an archive that passes by and shows every byte of it, so that nothing
// of the original is lost. ArchiveWriter writes plain USTAR headers and adds a PAX header only where a field
// does not fit.
//
// Read are USTAR, PAX, GNU and older archives. An archive that is cut short is an error, save for missing
// padding and end blocks. Sparse members are refused: expanding them would change the stream that they came
// in.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/io.h"
#include "base/time.h"

namespace tar {

inline constexpr size_t kBlock = 512;

// What a member is. Other type flags exist and are passed on as they stand.
inline constexpr char kRegular = '0';
inline constexpr char kHardLink = '1';
inline constexpr char kSymlink = '2';
inline constexpr char kCharDevice = '3';
inline constexpr char kBlockDevice = '4';
inline constexpr char kDirectory = '5';
inline constexpr char kFifo = '6';
inline constexpr char kGlobalHeader = 'g';  // settings for all that follows: reported, never applied

// The PAX records that carry extended attributes are named by this and the attribute's name; values are
// binary.
inline constexpr std::string_view kXattrPrefix = "SCHILY.xattr.";

inline constexpr Sentinel ErrHeader{"invalid tar header"};
inline constexpr Sentinel ErrSparse{"sparse tar members are not supported"};
inline constexpr Sentinel ErrWriteTooLong{"write beyond the size of the tar member"};

enum class Format {
  kUnspecified,  // whole seconds of the modification time, no other times
  kPax,          // all times, with their fractions
};

struct Header {
  char Typeflag = kRegular;
  std::string Name;
  std::string Linkname;
  // As the archive gives it. Links, devices and directories have no content whatever stands here; see
  // HasContent.
  int64_t Size = 0;
  int64_t Mode = 0;  // permission, set-ID and sticky bits
  int64_t Uid = 0;
  int64_t Gid = 0;
  std::string Uname;
  std::string Gname;
  Time ModTime;  // a zero Time is one that is not set; ModTime is then written as 1970
  Time AccessTime;
  Time ChangeTime;
  int64_t Devmajor = 0;
  int64_t Devminor = 0;
  // All records of the member's extended header, also those that the fields above were taken from. When
  // written, the fields win.
  std::map<std::string, std::string> PaxRecords;
  tar::Format Format = tar::Format::kUnspecified;  // for writing

  // Whether members of this type have content, of Size bytes.
  bool HasContent() const { return Typeflag < kHardLink || Typeflag > kFifo; }
};

// The shared parser: takes the blocks of headers, never content. Both readers below drive it; use them
// instead.
class HeaderParser {
 public:
  enum class Found { kMore, kMember, kEnd };
  // The size of the next piece that Take must get.
  size_t Wanted() const { return wanted_; }
  // kMember: Member() is complete; its content and padding follow, then again a header. kEnd: that was the
  // end.
  Result<Found> Take(std::string_view piece);
  // The stream ended where a piece was wanted, after `got` bytes of it: success if an archive may end here.
  Status EndOfStream(size_t got) const;
  const Header& Member() const { return header_; }

 private:
  Result<Found> block(std::string_view block);
  Result<Found> extension(std::string_view data);
  Status finish(std::string_view block);

  size_t wanted_ = kBlock;
  Header header_;
  bool one_zero_block_ = false;
  char extension_type_ = 0;  // of the extension whose data is wanted; 0: a header block is
  size_t extension_size_ = 0;
  size_t extensions_total_ = 0;
  std::string raw_name_;  // of an 'g' header while its records are read
  std::map<std::string, std::string> records_;
  std::optional<std::string> long_name_, long_link_;
};

// Pulls members out of an archive:
//   while (const tar::Header* member = TRY(archive.Next())) { ... TRY(archive.Read(buffer)) ... }
class ArchiveReader : public Reader {
 public:
  // Reads a borrowed stream, ahead of what it gives out.
  explicit ArchiveReader(Reader& stream);
  // Reads a borrowed file from its start, and passes over content that nobody reads without reading it.
  explicit ArchiveReader(ReaderAt& file);
  ~ArchiveReader() override;

  // The next member, or null at the end of the archive. What was not read of the last one is skipped. Valid
  // until the next call. After an error, every call fails with it.
  Result<const Header*> Next();
  // The content of the present member, 0 at its end. Behind the last member: what follows the end of the
  // archive in the stream, which whoever verifies a blob drains.
  Result<size_t> Read(std::span<char> buffer) override;
  // Where the content of the present member begins, counted from the start of the stream.
  int64_t ContentOffset() const { return content_offset_; }

 private:
  struct Source;
  Status skip();
  Result<const Header*> next();

  std::unique_ptr<Source> source_;
  HeaderParser parser_;
  int64_t content_offset_ = 0;
  int64_t left_ = 0;     // of the present content
  int64_t padding_ = 0;  // behind it
  bool ended_ = false;
  std::optional<Error> failed_;
};

// What a Scanner sees, in the order of the stream. Raw and Content together are every byte of it, once.
class Events {
 public:
  virtual ~Events() = default;
  // Bytes that are no content: padding, headers, the end of the archive and what follows it.
  virtual Status Raw(std::string_view) { return {}; }
  // A member begins, after all bytes of its headers.
  virtual Status Member(const Header&) { return {}; }
  virtual Status Content(std::string_view) { return {}; }
  // Its content is complete; for members without content this comes at once.
  virtual Status MemberEnd() { return {}; }
  // The end blocks were seen (and shown); what Raw gets from now on follows the archive.
  virtual Status ArchiveEnd() { return {}; }
};

// Watches an archive that is written into it, in pieces of any size. Close fails when it is cut short. The
// pieces that events get are views of what is written, so nothing is copied but headers that two writes
// share.
class Scanner : public Writer {
 public:
  explicit Scanner(Events& events) : events_(events) {}
  Status Write(std::string_view data) override;
  Status Close() override;

 private:
  Status write(std::string_view data);
  Status header(std::string_view piece);

  Events& events_;
  HeaderParser parser_;
  std::string partial_;  // the beginning of the piece that the parser wants
  int64_t left_ = 0;
  int64_t padding_ = 0;
  bool ended_ = false;
  std::optional<Error> failed_;
};

// Writes an archive to a borrowed writer: for each member its header, then its content through Write.
class ArchiveWriter : public Writer {
 public:
  explicit ArchiveWriter(Writer& to) : to_(to) {}
  // Begins a member. A header that cannot be written (a name with a NUL byte, an attribute name with '=') is
  // an error after which the archive goes on as if it had not been asked for. Fails while content of the
  // member before is missing.
  Status WriteHeader(const Header& header);
  // Content of the present member; more than its header promised fails with ErrWriteTooLong.
  Status Write(std::string_view data) override;
  // Ends the archive with two zero blocks; fails when content is missing. Does not close the borrowed writer.
  Status Close() override;
  // How much content the present member still lacks, for callers that would rather fill it up than fail.
  int64_t Left() const { return left_; }

 private:
  Status write(std::string_view data);
  Status endMember();

  Writer& to_;
  int64_t left_ = 0;
  int64_t padding_ = 0;
  std::optional<Error> failed_;
};

}  // namespace tar
