// The TOC decides which tree is built, the tar-split which archive leaves the store under the layer's name.
// Both are a stranger's, so they must tell the same story. That goes for the file entries of the tar-split,
// too: putting the archive together reads whatever they name, be it a FIFO or the device of a disk.
#include <unordered_map>

#include "base/tar.h"
#include "base/text.h"
#include "storage/chunked/toc/toc.h"
#include "storage/tarsplit/tarsplit.h"

namespace storage::chunked::toc {

std::string QuoteCodePoint(int64_t number) {
  if (number == '\'') return R"('\'')";
  if (number == '"') return R"('"')";
  const bool valid = number >= 0 && number <= 0x10ffff && (number < 0xd800 || number > 0xdfff);
  std::string character;
  AppendRune(character, valid ? static_cast<char32_t>(number) : U'\ufffd');
  std::string quoted = Quote(character);
  quoted.front() = quoted.back() = '\'';
  return quoted;
}

namespace {

using format::FileMetadata;

std::string show(const std::string& text) { return Quote(text); }
std::string show(int64_t number) { return QuoteCodePoint(number); }
std::string show(const std::optional<Time>& time) { return time ? time->Text() : "nil"; }
std::string show(const std::map<std::string, std::string>& map) {
  std::vector<std::string> pairs;
  for (const auto& [name, value] : map) pairs.push_back(Quote(name) + ":" + Quote(value));
  return "map" + Plain(pairs);
}

template <class T>
Status ensureEqual(std::string_view field, const T& a, const T& b) {
  if (a == b) return {};
  return Errorf("mismatch of {}: {} != {}", field, show(a), show(b));
}

Status ensureFileMetadataAttributesMatch(const FileMetadata& a, const FileMetadata& b) {
  TRY(ensureEqual("Type", a.Type, b.Type));
  TRY(ensureEqual("Name", a.Name, b.Name));
  TRY(ensureEqual("Linkname", a.Linkname, b.Linkname));
  TRY(ensureEqual("Mode", a.Mode, b.Mode));
  TRY(ensureEqual("Size", a.Size, b.Size));
  TRY(ensureEqual("UID", a.UID, b.UID));
  TRY(ensureEqual("GID", a.GID, b.GID));
  TRY(ensureEqual("ModTime", a.ModTime, b.ModTime));
  TRY(ensureEqual("AccessTime", a.AccessTime, b.AccessTime));
  TRY(ensureEqual("ChangeTime", a.ChangeTime, b.ChangeTime));
  TRY(ensureEqual("Devmajor", a.Devmajor, b.Devmajor));
  TRY(ensureEqual("Devminor", a.Devminor, b.Devminor));
  return ensureEqual("Xattrs", a.Xattrs, b.Xattrs);
}

// The headers of one member, and nothing behind them: another member there would never be checked.
Result<tar::Header> decodeHeader(std::string_view bytes) {
  tar::HeaderParser parser;
  auto found = tar::HeaderParser::Found::kMore;
  while (found == tar::HeaderParser::Found::kMore) {
    const size_t wanted = parser.Wanted();
    if (bytes.size() < wanted) return ErrUnexpectedEnd;
    found = TRY(parser.Take(bytes.substr(0, wanted)));
    bytes.remove_prefix(wanted);
  }
  if (found != tar::HeaderParser::Found::kMember || !bytes.empty()) return tar::ErrHeader;
  return parser.Member();
}

// Follows the archive that the entries of a tar-split describe, and ticks its members off in the TOC.
class Comparison {
 public:
  Status Index(const format::TOC& toc) {
    unseen_.reserve(toc.Entries->size());
    for (const FileMetadata& entry : *toc.Entries) {
      if (entry.Type != format::kTypeChunk && !unseen_.emplace(entry.Name, &entry).second) {
        return Errorf("TOC contains duplicate entries for path {}", Quote(entry.Name));
      }
    }
    return {};
  }

  // Padding and the headers of the next member, or the end of the archive.
  Status Segment(std::string_view bytes) {
    TRY(ensureNoFileIsDue());
    const size_t zeros = std::min(bytes.find_first_not_of('\0'), bytes.size());
    TRY(advance(std::ssize(bytes)));
    bytes.remove_prefix(zeros);
    if (bytes.empty()) return {};

    const tar::Header header = TRY(decodeHeader(bytes), "decoding a tar header from a tar-split entry");
    const int64_t padding = size_ - std::ssize(bytes) - member_end_;
    if (padding != (-member_end_ & int64_t{tar::kBlock - 1})) {
      return Errorf("the header of {} does not follow the member before it", Quote(header.Name));
    }
    const auto found = unseen_.find(header.Name);
    if (found == unseen_.end()) {
      return Errorf("tar-split contains an entry for {} missing in TOC", Quote(header.Name));
    }
    // Of several hard links to one file, say, the last decides its mode.
    if (last_ && found->second < last_) {
      return Errorf("tar-split has {} at another place than the TOC", Quote(header.Name));
    }
    last_ = due_ = found->second;
    unseen_.erase(found);
    const FileMetadata expected =
        TRY(format::NewFileMetadata(header), "determining expected metadata for {}", Quote(header.Name));
    TRY(ensureFileMetadataAttributesMatch(*due_, expected), "TOC and tar-split metadata doesn’t match");
    return {};
  }

  Status File(const tarsplit::Entry& file) {
    if (!due_ || file.Name != due_->Name || file.Size != (due_->Type == "reg" ? due_->Size : 0)) {
      return Errorf("tar-split contains content for {} that no header describes", Quote(file.Name));
    }
    due_ = nullptr;
    TRY(advance(file.Size));
    member_end_ = size_;
    return {};
  }

  Result<int64_t> Finish() const {
    TRY(ensureNoFileIsDue());
    if (unseen_.empty()) return size_;
    std::vector<std::string> names;
    for (auto it = unseen_.begin(); it != unseen_.end() && names.size() < 5; ++it) {
      names.push_back(Quote(it->first));
    }
    return Errorf("TOC contains entries not present in tar-split, incl. {}", Plain(names));
  }

 private:
  Status ensureNoFileIsDue() const {
    return due_ ? Errorf("tar-split lacks the file entry for {}", Quote(due_->Name)) : Status();
  }
  Status advance(int64_t bytes) {
    if (bytes >= 0 && !__builtin_add_overflow(size_, bytes, &size_)) return {};
    return Errorf("the sizes in the layer are out of range");
  }

  std::unordered_map<std::string_view, const FileMetadata*> unseen_;
  const FileMetadata* last_ = nullptr;  // of the latest header
  const FileMetadata* due_ = nullptr;   // its header was the last entry
  int64_t size_ = 0;                    // of the archive so far
  int64_t member_end_ = 0;              // where the last content ended
};

}  // namespace

Result<int64_t> ensureTOCMatchesTarSplit(const format::TOC& toc, Reader& tar_split) {
  Comparison comparison;
  TRY(comparison.Index(toc));
  tarsplit::RecordReader records(tar_split);
  while (const std::optional<tarsplit::Entry> entry = TRY(records.Next(), "reading tar-split entries")) {
    if (entry->Type == tarsplit::Entry::kFile) {
      TRY(comparison.File(*entry));
    } else if (entry->Type == tarsplit::Entry::kSegment) {
      TRY(comparison.Segment(entry->Payload ? *entry->Payload : std::string_view()));
    } else {
      return Errorf("unexpected tar-split entry type {}", QuoteCodePoint(entry->Type));
    }
  }
  return comparison.Finish();
}

}  // namespace storage::chunked::toc
