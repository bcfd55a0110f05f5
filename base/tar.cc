/*
 * Reads and writes tar archives. HeaderParser is the common core of reading: it says how many
 * bytes it wants, takes exactly that many, and gathers extensions until a member is complete.
 * ArchiveReader pulls those bytes from a stream or file, while Scanner has them pushed in pieces
 * of any size and turns them into events. Both count the content and padding of the present member
 * down to zero before the parser gets the next block. ArchiveWriter goes the other way, with
 * Encoder making the header blocks. In reader, scanner and writer a failure of the stream is kept
 * and returned again.
 */
#include "base/tar.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstring>
#include <limits>

#include "base/limits.h"
#include "base/text.h"

namespace tar {

namespace {

struct Field {
  size_t offset, size;
};
constexpr Field kName{0, 100}, kMode{100, 8}, kUid{108, 8}, kGid{116, 8}, kSize{124, 12}, kModTime{136, 12},
    kChecksum{148, 8}, kLinkname{157, 100}, kMagic{257, 8}, kUname{265, 32}, kGname{297, 32},
    kDevmajor{329, 8}, kDevminor{337, 8}, kPrefix{345, 155};
constexpr size_t kTypeflag = 156;
// Two older formats keep other things where USTAR has its prefix.
constexpr Field kGnuAccessTime{345, 12}, kGnuChangeTime{357, 12};
// The prefix is shorter here because two times follow it: 345 + 131 = 476 and 476 + 12 = 488.
constexpr Field kStarPrefix{345, 131}, kStarAccessTime{476, 12}, kStarChangeTime{488, 12}, kStarMagic{508, 4};

// The escape takes three octal digits, so this is "ustar", one NUL and "00". The explicit length
// keeps the text from ending at the NUL.
constexpr std::string_view kUstarMagic("ustar\00000", 8);
constexpr std::string_view kGnuMagic("ustar  \0", 8);
constexpr std::string_view kSparsePrefix = "GNU.sparse.";

constexpr size_t padded(size_t size) { return (size + kBlock - 1) / kBlock * kBlock; }
// The bytes missing up to the next block, which works because the block size is a power of two.
// With blocks of 512, a size of 700 gives -700 & 511 = 324, and 700 + 324 = 1024.
int64_t paddingOf(int64_t size) { return -size & static_cast<int64_t>(kBlock - 1); }

std::string_view bytesOf(std::string_view block, Field field) {
  return block.substr(field.offset, field.size);
}
// Without a NUL, find gives npos and the whole field is taken, since a name may fill its field to
// the last byte.
std::string_view upToNul(std::string_view bytes) { return bytes.substr(0, bytes.find('\0')); }
std::string textOf(std::string_view block, Field field) {
  return std::string(upToNul(bytesOf(block, field)));
}

// Octal digits between blanks and NULs, or a big-endian number in two's complement behind a set top bit.
Result<int64_t> numberOf(std::string_view block, Field field) {
  std::string_view bytes = bytesOf(block, field);
  if (bytes[0] & 0x80) {
    const bool negative = bytes[0] & 0x40;
    // Starting from all ones extends the sign of a negative number through the shifts below.
    uint64_t value = negative ? ~uint64_t{0} : 0;
    for (size_t i = 0; i < bytes.size(); ++i) {
      uint8_t byte = static_cast<uint8_t>(bytes[i]);
      // The top bit marks the format and is no part of the number, so it is replaced by a copy of
      // the sign.
      if (i == 0) byte = negative ? byte | 0x80 : byte & 0x7f;
      // These nine bits are the eight about to be shifted out and the one that becomes the new
      // sign; all must equal the present sign.
      if (value >> 55 != (negative ? 0x1ff : 0)) return ErrHeader;  // the next shift would lose bits
      value = value << 8 | byte;
    }
    return static_cast<int64_t>(value);
  }
  const auto blank = [](char c) { return c == ' ' || c == '\0'; };
  while (!bytes.empty() && blank(bytes.front())) bytes.remove_prefix(1);
  // The number ends at the first blank or NUL behind it, so "0000644" with a NUL gives 420. A
  // field of blanks alone gives 0.
  bytes = bytes.substr(0, std::find_if(bytes.begin(), bytes.end(), blank) - bytes.begin());
  int64_t value = 0;
  for (const char c : bytes) {
    if (c < '0' || c > '7') return ErrHeader;
    value = value * 8 + (c - '0');  // 12 digits at most
  }
  return value;
}

Result<Time> timeOf(std::string_view block, Field field) {
  return Time::FromUnix(TRY(numberOf(block, field)));
}

bool checksumMatches(std::string_view block) {
  const auto stored = numberOf(block, kChecksum);
  int64_t as_unsigned = 0, as_signed = 0;  // some old writers summed signed characters
  for (size_t i = 0; i < kBlock; ++i) {
    // The checksum is taken as if its own field held blanks. Below the field the subtraction wraps
    // round to a huge number, so one comparison covers both ends.
    const char c = i - kChecksum.offset < kChecksum.size ? ' ' : block[i];
    as_unsigned += static_cast<uint8_t>(c);
    as_signed += static_cast<int8_t>(c);
  }
  return stored && (*stored == as_unsigned || *stored == as_signed);
}

// Decimal seconds with an optional fraction, whose digits behind the ninth are dropped.
Result<Time> parsePaxTime(std::string_view text) {
  // The sign is kept apart because "-0.5" has the whole part 0, which could not carry it.
  const bool negative = text.starts_with('-');
  const auto [whole, fraction, found] = Cut(text.substr(negative), ".");
  int64_t seconds = 0;
  // The sign is already off, so a negative number here had two, as in "--5".
  if (auto parsed = ParseInteger<int64_t>(whole); parsed && *parsed >= 0) {
    seconds = *parsed;
  } else {
    return ErrHeader;
  }
  int32_t nanoseconds = 0;
  // Missing digits count as zeros: ".5" gives 500000000.
  for (size_t i = 0; i < 9; ++i) {
    const char digit = i < fraction.size() ? fraction[i] : '0';
    if (digit < '0' || digit > '9') return ErrHeader;
    nanoseconds = nanoseconds * 10 + (digit - '0');
  }
  if (!negative) return Time::FromUnix(seconds, nanoseconds);
  // Nanoseconds count upwards from the second below, so -1.25 becomes second -2 and 750000000
  // nanoseconds.
  return nanoseconds ? Time::FromUnix(-seconds - 1, 1000000000 - nanoseconds) : Time::FromUnix(-seconds);
}

std::string paxTime(Time time) {
  int64_t seconds = time.Unix();
  int32_t nanoseconds = time.Nanoseconds();
  // Taken before `seconds` changes. -0.5 is stored as second -1 and 500000000 nanoseconds; raising
  // the second makes it 0, and the text must still be "-0.5".
  const bool negative = seconds < 0;
  if (negative && nanoseconds) {
    ++seconds;
    nanoseconds = 1000000000 - nanoseconds;
  }
  std::string text = fmt::format("{}{}", negative ? "-" : "", negative ? -seconds : seconds);
  if (nanoseconds) {
    text += fmt::format(".{:09}", nanoseconds);
    // At least one digit of the fraction is not zero, so this stops before it reaches the point.
    text.erase(text.find_last_not_of('0') + 1);
  }
  return text;
}

// Records of the form "<length of all of it> <key>=<value>\n".
Result<std::map<std::string, std::string>> parseRecords(std::string_view data) {
  std::map<std::string, std::string> records;
  while (!data.empty()) {
    const size_t blank = data.find(' ');
    size_t length = 0;
    const auto [end, error] =
        std::from_chars(data.data(), data.data() + std::min(blank, data.size()), length);
    // The digits must reach right up to the blank, so a sign, a letter or an empty number is
    // refused.
    if (blank == data.npos || error != std::errc() || end != data.data() + blank) return ErrHeader;
    // The least is the number itself, the blank, one byte and the newline. These bounds keep the
    // two lengths computed below from wrapping.
    if (length < blank + 3 || length > data.size() || data[length - 1] != '\n') return ErrHeader;
    // For "11 path=ab\n" the blank is at 2, and 11 - 2 - 2 = 7 bytes from 3 on are "path=ab".
    const std::string_view record = data.substr(blank + 1, length - blank - 2);
    const size_t equals = record.find('=');  // the value may hold any byte
    if (equals == record.npos || equals == 0) return ErrHeader;
    const std::string_view key = record.substr(0, equals);
    if (key.find('\0') != key.npos) return ErrHeader;  // the kernel would take it for a shorter name
    // The last of a repeated key wins.
    records.insert_or_assign(std::string(key), std::string(record.substr(equals + 1)));
    data.remove_prefix(length);
  }
  return records;
}

// The length counts its own digits, so it is raised until it agrees with itself. With 98 other
// bytes it goes from 99 to 100, which has a third digit, and settles at 101.
void appendRecord(std::string& data, std::string_view key, std::string_view value) {
  const size_t rest = key.size() + value.size() + 3;  // the blank, '=' and the newline
  size_t length = rest + 1;
  while (length != rest + std::to_string(length).size()) length = rest + std::to_string(length).size();
  data += fmt::format("{} {}=", length, key);
  data += value;
  data += '\n';
}

// Refuses a sparse file, known by its type 'S' or by a record. The map is sorted, so the first key
// not below the prefix tells whether there is one with it. The message prefers the name from the
// records to that of the header.
Status refuseSparse(const Header& header) {
  const auto& records = header.PaxRecords;
  const auto first = records.lower_bound(std::string(kSparsePrefix));
  if (header.Typeflag != 'S' && (first == records.end() || !first->first.starts_with(kSparsePrefix)))
    return {};
  const auto real_name = records.find(std::string(kSparsePrefix) + "name");
  return Errorf("{}: {}", Wrap(ErrSparse),
                Quote(real_name == records.end() ? header.Name : real_name->second));
}

// The records that stand for fields of Header.
Status applyRecords(Header& header) {
  // Records with other keys change no field; they stay in PaxRecords for the caller.
  for (const auto& [key, value] : header.PaxRecords) {
    if (value.empty()) continue;  // the header's own field holds
    const auto text = [&](std::string& field) -> Status {
      if (value.find('\0') != value.npos) return ErrHeader;
      field = value;
      return {};
    };
    const auto number = [&](int64_t& field) -> Status {
      const auto parsed = ParseInteger<int64_t>(value);
      if (!parsed) return ErrHeader;
      field = *parsed;
      return {};
    };
    if (key == "path") TRY(text(header.Name));
    if (key == "linkpath") TRY(text(header.Linkname));
    if (key == "uname") TRY(text(header.Uname));
    if (key == "gname") TRY(text(header.Gname));
    if (key == "uid") TRY(number(header.Uid));
    if (key == "gid") TRY(number(header.Gid));
    if (key == "size") TRY(number(header.Size));
    if (key == "mtime") header.ModTime = TRY(parsePaxTime(value));
    if (key == "atime") header.AccessTime = TRY(parsePaxTime(value));
    if (key == "ctime") header.ChangeTime = TRY(parsePaxTime(value));
  }
  return {};
}

}  // namespace

// ---- Parser ----

Result<HeaderParser::Found> HeaderParser::Take(std::string_view piece) {
  // The type is set only while the data of an extension are due, so it tells what the piece is.
  // The piece must hold exactly the bytes that were wanted.
  return extension_type_ ? extension(piece) : block(piece);
}

// Takes one header block. Two zero blocks in a row end the archive, and after a single one
// anything else is an error. An ordinary type completes a member; the four extension types make
// the parser want their data first.
Result<HeaderParser::Found> HeaderParser::block(std::string_view block) {
  if (block.find_first_not_of('\0') == block.npos) {
    if (one_zero_block_) return Found::kEnd;
    one_zero_block_ = true;
    return Found::kMore;
  }
  if (one_zero_block_ || !checksumMatches(block)) return ErrHeader;
  const char type = block[kTypeflag];
  if (type != 'x' && type != 'g' && type != 'L' && type != 'K') {
    TRY(finish(block));
    return Found::kMember;
  }
  const int64_t size = TRY(numberOf(block, kSize));
  // With header and padding, since whoever records the stream keeps these, too.
  if (size < 0 || size > limits::kTarExtension ||
      extensions_total_ + kBlock + padded(static_cast<size_t>(size)) > limits::kTarExtension) {
    return Errorf("{}: its extensions take more than {} bytes", Wrap(ErrHeader), limits::kTarExtension);
  }
  extension_type_ = type;
  extension_size_ = static_cast<size_t>(size);
  extensions_total_ += kBlock + padded(extension_size_);
  // The block is gone by the time the data arrive, so the name for the global header is kept here.
  if (type == 'g') raw_name_ = textOf(block, kName);
  wanted_ = padded(extension_size_);
  // An extension without data has no piece to wait for and is dealt with at once.
  return wanted_ ? Found::kMore : extension({});
}

// Takes the data of one extension, padding included, and wants a header block again afterwards.
// Long names and records are laid by for the member that follows, where a second extension of the
// same type replaces the first.
Result<HeaderParser::Found> HeaderParser::extension(std::string_view piece) {
  const std::string_view data = piece.substr(0, extension_size_);
  const char type = std::exchange(extension_type_, 0);
  wanted_ = kBlock;
  switch (type) {
    case 'L':
      long_name_ = upToNul(data);
      return Found::kMore;
    case 'K':
      long_link_ = upToNul(data);
      return Found::kMore;
    case 'x':
      records_ = TRY(parseRecords(data));
      return Found::kMore;
    // Only 'g' gets here. It is reported as a member of its own, and its records are not applied
    // to the members behind it.
    default:
      header_ = Header{};
      header_.Typeflag = kGlobalHeader;
      header_.Name = std::exchange(raw_name_, "");
      header_.PaxRecords = TRY(parseRecords(data));
      extensions_total_ = 0;
      TRY(refuseSparse(header_));
      return Found::kMember;
  }
}

// Fills the header from the block and then lets the extensions override it: PAX records first, the
// 'L' and 'K' names after them, so those win over "path" and "linkpath". What was laid by is moved
// out and so holds for this one member.
Status HeaderParser::finish(std::string_view block) {
  Header& h = header_ = Header{};
  h.Typeflag = block[kTypeflag];
  h.Name = textOf(block, kName);
  h.Linkname = textOf(block, kLinkname);
  h.Size = TRY(numberOf(block, kSize));
  h.Mode = TRY(numberOf(block, kMode));
  h.Uid = TRY(numberOf(block, kUid));
  h.Gid = TRY(numberOf(block, kGid));
  h.ModTime = TRY(timeOf(block, kModTime));

  const std::string_view magic = bytesOf(block, kMagic);
  std::string prefix;
  // USTAR, GNU and star blocks share these five bytes. Without them the fields behind the link
  // name are not read.
  if (magic.starts_with(kUstarMagic.substr(0, 5))) {
    h.Uname = textOf(block, kUname);
    h.Gname = textOf(block, kGname);
    if (h.Typeflag == kCharDevice || h.Typeflag == kBlockDevice) {
      h.Devmajor = TRY(numberOf(block, kDevmajor));
      h.Devminor = TRY(numberOf(block, kDevminor));
    }
    if (magic == kGnuMagic) {
      // Present in incremental archives only; other writers leave anything there.
      const auto optional_time = [&](Field field, Time& time) {
        if (bytesOf(block, field)[0] == '\0') return;
        // A field that is no number leaves the time unset and does not fail the member.
        if (const auto value = timeOf(block, field)) time = *value;
      };
      optional_time(kGnuAccessTime, h.AccessTime);
      optional_time(kGnuChangeTime, h.ChangeTime);
    } else if (bytesOf(block, kStarMagic) == std::string_view("tar\0", 4)) {
      prefix = textOf(block, kStarPrefix);
      h.AccessTime = TRY(timeOf(block, kStarAccessTime));
      h.ChangeTime = TRY(timeOf(block, kStarChangeTime));
    } else {
      prefix = textOf(block, kPrefix);
    }
  }
  if (!prefix.empty()) h.Name = prefix + "/" + h.Name;

  h.PaxRecords = std::exchange(records_, {});
  TRY(applyRecords(h));
  if (long_name_) h.Name = *std::exchange(long_name_, std::nullopt);
  if (long_link_) h.Linkname = *std::exchange(long_link_, std::nullopt);
  // This needs the final name, since with a NUL type only a trailing slash marks a directory.
  if (h.Typeflag == '\0') h.Typeflag = h.Name.ends_with('/') ? kDirectory : kRegular;
  // Half of the range leaves room to add the padding without overflow.
  if (h.Size < 0 || h.Size > std::numeric_limits<int64_t>::max() / 2) return ErrHeader;
  extensions_total_ = 0;
  return refuseSparse(h);
}

// A stream may end between members, even without zero blocks. It may not end within a piece, while
// the data of an extension are due, or after an extension whose member has not come.
Status HeaderParser::EndOfStream(size_t got) const {
  if (got > 0 || extension_type_ || extensions_total_ > 0) return ErrUnexpectedEnd;
  return {};
}

// ---- Pull reader ----

// The stream or file with a buffer in front, so that headers cost no system call each.
struct ArchiveReader::Source {
  // One of the two is set, by the constructor of ArchiveReader, and is borrowed.
  Reader* stream = nullptr;
  ReaderAt* file = nullptr;
  int64_t fetched = 0;  // the position behind the buffer's end
  std::array<char, 64 << 10> buffer;
  // The bytes from `begin` up to `end` are fetched but not yet handed out.
  size_t begin = 0, end = 0;

  // With 65536 bytes fetched and 60000 of them still in the buffer, this is 5536.
  int64_t Position() const { return fetched - static_cast<int64_t>(end - begin); }

  Result<size_t> fetch(std::span<char> to) {
    const size_t n = TRY(stream ? stream->Read(to) : file->ReadAt(to, fetched));
    fetched += static_cast<int64_t>(n);
    return n;
  }

  Result<size_t> Read(std::span<char> to) {
    if (begin == end) {
      // A request as large as the buffer goes straight to the caller's memory and saves a copy.
      // The order of bytes holds because the buffer is empty here.
      if (to.size() >= buffer.size()) return fetch(to);
      begin = end = 0;
      end = TRY(fetch(buffer));
    }
    const size_t n = std::min(to.size(), end - begin);
    std::memcpy(to.data(), buffer.data() + begin, n);
    begin += n;
    return n;
  }

  // Fewer than `to` holds only at the end.
  Result<size_t> ReadUpTo(std::span<char> to) {
    size_t got = 0;
    while (got < to.size()) {
      const size_t n = TRY(Read(to.subspan(got)));
      if (n == 0) break;
      got += n;
    }
    return got;
  }

  // False when the stream ends before.
  Result<bool> Skip(int64_t count) {
    const size_t buffered = static_cast<size_t>(std::min<int64_t>(count, static_cast<int64_t>(end - begin)));
    begin += buffered;
    count -= static_cast<int64_t>(buffered);
    if (count > 0 && file) {
      // A file is not read through: the position jumps, and reading the last skipped byte alone
      // tells whether the file reaches that far.
      char last;
      fetched += count;
      return TRY(file->ReadAt({&last, 1}, fetched - 1)) == 1;
    }
    while (count > 0) {
      const size_t want = static_cast<size_t>(std::min<int64_t>(count, static_cast<int64_t>(buffer.size())));
      // The buffer serves as scratch space; what it held has been skipped above.
      const size_t n = TRY(fetch(std::span(buffer).first(want)));
      if (n == 0) return false;
      count -= static_cast<int64_t>(n);
    }
    return true;
  }
};

ArchiveReader::ArchiveReader(Reader& stream) : source_(new Source) { source_->stream = &stream; }
ArchiveReader::ArchiveReader(ReaderAt& file) : source_(new Source) { source_->file = &file; }
ArchiveReader::~ArchiveReader() = default;

// Keeps the first failure, so that later calls of Next and Read return it and do not go on from an
// unknown position.
Result<const Header*> ArchiveReader::Next() {
  if (failed_) return *failed_;
  auto member = next();
  if (!member) failed_ = member.error();
  return member;
}

Result<const Header*> ArchiveReader::next() {
  if (ended_) return nullptr;
  // Skips what the caller has not read of the last member. Content that is cut short is an error,
  // unlike the padding below.
  if (!TRY(source_->Skip(std::exchange(left_, 0)))) return ErrUnexpectedEnd;
  static_cast<void>(TRY(source_->Skip(std::exchange(padding_, 0))));  // the last padding may be missing
  std::array<char, kBlock> block;
  std::string extension;
  while (true) {
    const size_t wanted = parser_.Wanted();
    // A single block uses the array; only longer extensions need the string.
    if (wanted > block.size()) extension.resize(wanted);
    const std::span<char> piece = wanted > block.size() ? std::span<char>(extension) : std::span<char>(block);
    const size_t got = TRY(source_->ReadUpTo(piece.first(wanted)));
    if (got < wanted) {
      // Returns an error unless the stream may end at this point; then the archive is over without
      // its zero blocks.
      TRY(parser_.EndOfStream(got));
      ended_ = true;
      return nullptr;
    }
    const auto found = TRY(parser_.Take({piece.data(), wanted}));
    if (found == HeaderParser::Found::kMore) continue;
    // The buffer may reach far beyond the header, so the offset is that of the bytes handed out,
    // which end where the content begins.
    content_offset_ = source_->Position();
    if (found == HeaderParser::Found::kEnd) {
      ended_ = true;
      return nullptr;
    }
    const Header& member = parser_.Member();
    // A size stated for a member without content is not followed by bytes and must not be skipped.
    left_ = member.HasContent() ? member.Size : 0;
    padding_ = paddingOf(left_);
    return &member;
  }
}

Result<size_t> ArchiveReader::Read(std::span<char> buffer) {
  if (failed_) return *failed_;
  // Behind the end of the archive the limit falls away, and Read gives whatever the stream still
  // holds.
  if (!ended_) {
    if (left_ == 0) return 0;
    if (static_cast<uint64_t>(left_) < buffer.size()) buffer = buffer.first(static_cast<size_t>(left_));
  }
  auto got = source_->Read(buffer);
  if (got && *got == 0 && !ended_) got = ErrUnexpectedEnd;
  if (!got) {
    failed_ = got.error();
  } else if (!ended_) {
    left_ -= static_cast<int64_t>(*got);
  }
  return got;
}

// ---- Scanner ----

Status Scanner::Write(std::string_view data) {
  if (failed_) return *failed_;
  Status status = write(data);
  if (!status) failed_ = status.error();
  return status;
}

// Cuts the data along the parts of the archive: content, then padding, then the next piece for the
// parser. The counters live in the object, so a call may end at any byte and the next one goes on
// from there.
Status Scanner::write(std::string_view data) {
  const auto take = [&](int64_t most) {
    const size_t n = static_cast<size_t>(std::min<int64_t>(most, static_cast<int64_t>(data.size())));
    const std::string_view piece = data.substr(0, n);
    data.remove_prefix(n);
    return piece;
  };
  while (!data.empty()) {
    if (ended_) return events_.Raw(data);
    if (left_ > 0) {
      const std::string_view piece = take(left_);
      TRY(events_.Content(piece));
      left_ -= static_cast<int64_t>(piece.size());
      // The end of a member is told with its last byte of content, before its padding goes out as
      // Raw.
      if (left_ == 0) TRY(events_.MemberEnd());
    } else if (padding_ > 0) {
      const std::string_view piece = take(padding_);
      TRY(events_.Raw(piece));
      padding_ -= static_cast<int64_t>(piece.size());
    } else {
      const size_t wanted = parser_.Wanted();
      const std::string_view piece = take(static_cast<int64_t>(wanted - partial_.size()));
      // A piece that lies whole in the data is parsed in place. One that is split between calls is
      // gathered in partial_ until it is complete.
      if (piece.size() == wanted) {
        TRY(header(piece));
        continue;
      }
      partial_ += piece;
      if (partial_.size() < wanted) return {};
      TRY(header(partial_));
      partial_.clear();
    }
  }
  return {};
}

// The parser comes first, so a refused header is not passed on as Raw. Raw comes before Member, so
// the events follow the order of the stream.
Status Scanner::header(std::string_view piece) {
  const auto found = TRY(parser_.Take(piece));
  TRY(events_.Raw(piece));
  if (found == HeaderParser::Found::kEnd) {
    ended_ = true;
    return events_.ArchiveEnd();
  }
  if (found == HeaderParser::Found::kMember) {
    const Header& member = parser_.Member();
    left_ = member.HasContent() ? member.Size : 0;
    padding_ = paddingOf(left_);
    TRY(events_.Member(member));
    // No content will arrive to bring about the end of this member, so it is told here.
    if (left_ == 0) return events_.MemberEnd();
  }
  return {};
}

Status Scanner::Close() {
  if (failed_) return *failed_;
  if (ended_) return {};
  if (left_ > 0) return ErrUnexpectedEnd;
  // Padding still due means that the stream ended right behind a member, which is allowed.
  // Otherwise the parser decides, given the bytes of an unfinished piece.
  if (padding_ == 0) TRY(parser_.EndOfStream(partial_.size()));
  return events_.ArchiveEnd();
}

// ---- Writer ----

namespace {

// Writes what fits into the fields of one block and collects the rest as records. An extended
// header goes in front only when there are records.
class Encoder {
 public:
  explicit Encoder(const Header& header) : header_(header), block_(kBlock, '\0') {}

  // The member's header block, with an extended header in front when one is needed.
  Result<std::string> Encode() {
    const Header& h = header_;
    for (const auto& [key, value] : h.PaxRecords) {
      // A '=' would end the key too early for a reader, and parseRecords refuses a NUL in it.
      if (key.empty() || key.find_first_of(std::string_view("=\0", 2)) != key.npos) {
        return Errorf("{} cannot be the name of a PAX record", Quote(key));
      }
      records_[key] = value;
    }
    // The fields decide, not the records that a reader may have taken them from.
    for (const char* key :
         {"path", "linkpath", "size", "uid", "gid", "uname", "gname", "mtime", "atime", "ctime"}) {
      records_.erase(key);
    }
    TRY(name());
    TRY(text(kLinkname, "linkpath", h.Linkname));
    TRY(text(kUname, "uname", h.Uname));
    TRY(text(kGname, "gname", h.Gname));
    TRY(number(kMode, "", h.Mode));
    TRY(number(kUid, "uid", h.Uid));
    TRY(number(kGid, "gid", h.Gid));
    TRY(number(kSize, "size", h.HasContent() ? h.Size : 0));
    TRY(number(kDevmajor, "", h.Devmajor));
    TRY(number(kDevminor, "", h.Devminor));
    TRY(times());
    std::string bytes;
    if (!records_.empty()) bytes = extendedHeader();
    // The checksum covers the whole block, so this must come after all fields are set.
    seal(block_, h.Typeflag);
    return bytes + block_;
  }

 private:
  static void put(std::string& block, Field field, std::string_view bytes) {
    block.replace(field.offset, bytes.size(), bytes);
  }
  // Uses all bytes of the field but the last, which stays NUL. A field of 8 has 7 digits and holds
  // up to 2097151. A value that does not fit gives false and leaves the block as it was.
  static bool putOctal(std::string& block, Field field, int64_t value) {
    if (value < 0 || value >> (3 * (field.size - 1)) != 0) return false;
    for (size_t digit = field.size - 1; digit > 0; --digit, value /= 8) {
      block[field.offset + digit - 1] = static_cast<char>('0' + value % 8);
    }
    return true;
  }
  static void seal(std::string& block, char type) {
    block[kTypeflag] = type;
    put(block, kMagic, kUstarMagic);
    // The field counts as blanks in its own sum, so they must stand there before the summing.
    put(block, kChecksum, "        ");
    uint32_t sum = 0;
    for (size_t i = 0; i < kBlock; ++i) sum += static_cast<uint8_t>(block[i]);
    // Six digits, then a NUL, and the last of the blanks stays. The largest sum, 512 * 255 =
    // 130560, fits into six octal digits.
    putOctal(block, {kChecksum.offset, 7}, sum);
    block[kChecksum.offset + 6] = '\0';
  }

  static bool ascii(std::string_view text) {
    return std::all_of(text.begin(), text.end(), [](char c) { return static_cast<uint8_t>(c) < 0x80; });
  }

  // The field gets as much as fits. A value that is too long or not ASCII also goes whole into a
  // record, which replaces the field on reading.
  Status text(Field field, const char* key, std::string_view value) {
    if (value.find('\0') != value.npos) return Errorf("{} cannot stand in a tar header", Quote(value));
    put(block_, field, value.substr(0, field.size));
    if (value.size() > field.size || !ascii(value)) records_[key] = value;
    return {};
  }

  // A long name fits when it can be cut at a slash.
  Status name() {
    const std::string_view whole = header_.Name;
    if (whole.size() > kName.size && whole.size() <= kPrefix.size + 1 + kName.size && ascii(whole)) {
      // A trailing slash belongs to the name, which must not become empty.
      const size_t slash = whole.find_last_of('/', std::min(kPrefix.size, whole.size() - 2));
      if (slash != whole.npos && slash > 0 && whole.size() - slash - 1 <= kName.size &&
          whole.find('\0') == whole.npos) {
        put(block_, kPrefix, whole.substr(0, slash));
        put(block_, kName, whole.substr(slash + 1));
        return {};
      }
    }
    return text(kName, "path", whole);
  }

  // An empty key means that no record can carry the value, so one too large is an error, as is a
  // negative one. A uid of 3000000 leaves 0 in the field and "3000000" in the record.
  Status number(Field field, const char* key, int64_t value) {
    if (putOctal(block_, field, value)) return {};
    if (!*key || value < 0) return Errorf("{} does not fit into a tar header", value);
    putOctal(block_, field, 0);
    records_[key] = std::to_string(value);
    return {};
  }

  Status times() {
    Time time = header_.ModTime.IsZero() ? Time::FromUnix(0) : header_.ModTime;
    if (header_.Format == Format::kUnspecified) {
      // Rounds to the nearest second, so that a fraction alone does not call for an extended
      // header. Access and change times are written only for the other formats.
      time = Time::FromUnix(time.Unix() + (time.Nanoseconds() >= 500000000));
    } else {
      if (!header_.AccessTime.IsZero()) records_["atime"] = paxTime(header_.AccessTime);
      if (!header_.ChangeTime.IsZero()) records_["ctime"] = paxTime(header_.ChangeTime);
    }
    const bool fits = putOctal(block_, kModTime, time.Unix());
    if (!fits) putOctal(block_, kModTime, 0);
    if (!fits || time.Nanoseconds()) records_["mtime"] = paxTime(time);
    return {};
  }

  // The map gives the records in the order of their keys, so equal headers make equal bytes. The
  // size field holds the length without padding, which is why the data are padded last.
  std::string extendedHeader() const {
    std::string data;
    for (const auto& [key, value] : records_) appendRecord(data, key, value);
    std::string block(kBlock, '\0');
    std::string_view base = header_.Name;
    while (base.ends_with('/')) base.remove_suffix(1);
    // Without a slash rfind gives npos, and adding 1 makes it 0, which keeps the whole name.
    base = base.substr(base.rfind('/') + 1);
    put(block, kName, ("PaxHeaders.0/" + std::string(base)).substr(0, kName.size));
    for (const Field field : {kUid, kGid, kModTime, kDevmajor, kDevminor}) putOctal(block, field, 0);
    putOctal(block, kMode, 0644);
    putOctal(block, kSize, static_cast<int64_t>(data.size()));
    seal(block, 'x');
    data.resize(padded(data.size()));
    return block + data;
  }

  const Header& header_;
  std::string block_;
  std::map<std::string, std::string> records_;
};

}  // namespace

Status ArchiveWriter::write(std::string_view data) {
  Status status = to_.Write(data);
  if (!status) failed_ = status.error();
  return status;
}

Status ArchiveWriter::endMember() {
  if (failed_) return *failed_;
  // This error is not kept, so the caller can still write the missing bytes and go on.
  if (left_ > 0) return Errorf("the tar member before lacks {} bytes of its content", left_);
  return {};
}

Status ArchiveWriter::WriteHeader(const Header& header) {
  TRY(endMember());
  // Encoded before anything is written, so a header that is refused leaves the archive as it was.
  const std::string encoded = TRY(Encoder(header).Encode());
  // The padding of the member before goes out together with this header.
  TRY(write(std::string(static_cast<size_t>(padding_), '\0') + encoded));
  left_ = header.HasContent() ? header.Size : 0;
  padding_ = paddingOf(left_);
  return {};
}

Status ArchiveWriter::Write(std::string_view data) {
  if (failed_) return *failed_;
  // Nothing of an overlong piece is written, and from then on the writer refuses further calls.
  if (data.size() > static_cast<uint64_t>(left_)) {
    failed_ = ErrWriteTooLong;
    return *failed_;
  }
  TRY(write(data));
  left_ -= static_cast<int64_t>(data.size());
  return {};
}

Status ArchiveWriter::Close() {
  TRY(endMember());
  // The last padding and the two zero blocks that mark the end.
  return write(std::string(static_cast<size_t>(padding_) + 2 * kBlock, '\0'));
}

}  // namespace tar
