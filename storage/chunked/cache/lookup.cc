/*
 * Builds the lookup file from a TOC and searches it in place. buildCacheFile streams the entries
 * into a Builder, which collects tags, locations and names in three strings; Finish sorts the tags
 * and puts header and filter before them. readCacheFileFromMemory walks the same fields in the
 * same order and keeps views into the bytes. Find asks the filter, searches the tags by halving
 * and decodes one location. Both sides rely on the same layout and hashFn, so a change to either
 * under an unchanged kVersion would misread existing files.
 */
#include "storage/chunked/cache/lookup.h"

#include <libdeflate.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <ranges>
#include <unordered_map>
#include <unordered_set>

#include "base/limits.h"
#include "base/log.h"
#include "base/text.h"
#include "storage/chunked/toc/toc.h"
#include "storage/drivers/driver.h"

namespace storage::chunked::cache {

namespace {

constexpr uint64_t kVersion = 3;
constexpr uint64_t kTagNumbers = 16;  // bytes behind the digest
constexpr uint64_t kFilterBitsPerTag = 10;
constexpr uint32_t kFilterHashes = 3;
// Bounds the work that a file's own hash count can ask of a lookup. The reader takes that count
// from the file, so kFilterHashes can change without a new version.
constexpr uint32_t kMostFilterHashes = 64;

// ---- Numbers ----

static_assert(std::endian::native == std::endian::little);

template <class T>
void append(std::string& to, T number) {
  to.append(reinterpret_cast<const char*>(&number), sizeof number);
}

void appendVarint(std::string& to, uint64_t number) {
  // Seven bits at a time, the lowest first; a set high bit says that more follow. 300 becomes 0xAC
  // 0x02.
  for (; number >= 0x80; number >>= 7) to += static_cast<char>(number | 0x80);
  to += static_cast<char>(number);
}

// These take what they return off the front of `bytes`.

Result<std::string_view> takeBytes(std::string_view& bytes, uint64_t count) {
  if (count > bytes.size()) return ErrUnexpectedEnd;
  const std::string_view front = bytes.substr(0, count);
  bytes.remove_prefix(count);
  return front;
}

template <class T>
Result<T> take(std::string_view& bytes) {
  const std::string_view raw = TRY(takeBytes(bytes, sizeof(T)));
  T number;
  std::memcpy(&number, raw.data(), sizeof number);
  return number;
}

Result<uint64_t> takeVarint(std::string_view& bytes) {
  uint64_t number = 0;
  // Ten bytes at most, for shifts 0 to 63; a tenth that still announces another is corrupt.
  for (int shift = 0; shift < 64; shift += 7) {
    const uint64_t byte = TRY(take<uint8_t>(bytes));
    number |= (byte & 0x7f) << shift;
    if (byte < 0x80) return number;
  }
  return ErrCorrupted;
}

// ---- The filter. Its words are little-endian, so bit b lies in byte b / 8 ----

uint32_t bitsOf(std::string_view filter) { return static_cast<uint32_t>(filter.size() * 8); }

// The i-th bit of a digest, which is not empty.
uint32_t hashFn(std::string_view digest, uint32_t i, uint32_t bits) {
  const auto crc = [](std::string_view data) { return libdeflate_crc32(0, data.data(), data.size()); };
  // Moving the split gives different hashes from one checksum function. For i = 0 the front part
  // is empty and its checksum 0, which leaves the checksum of the whole digest.
  const size_t split = i % digest.size();
  return (crc(digest.substr(0, split)) ^ crc(digest.substr(split))) % bits;
}

std::string bloomFilterFromTags(const std::vector<std::string_view>& tags, size_t digest_length) {
  // Rounded up to whole 64-bit words: 7 tags want 70 bits and get 2 words. Without tags there is
  // still one word, since hashFn divides by the number of bits.
  const size_t words = std::max<size_t>(1, (tags.size() * kFilterBitsPerTag + 63) / 64);
  std::string filter(words * 8, '\0');
  for (const std::string_view tag : tags) {
    for (uint32_t i = 0; i < kFilterHashes; ++i) {
      const uint32_t bit = hashFn(tag.substr(0, digest_length), i, bitsOf(filter));
      filter[bit / 8] |= static_cast<char>(1 << bit % 8);
    }
  }
  return filter;
}

// A clear bit proves that no tag has the digest. If all are set, other digests may have set them,
// so the tags still have to be searched.
bool maybeContains(const cacheFile& file, std::string_view digest) {
  for (uint32_t i = 0; i < file.k; ++i) {
    const uint32_t bit = hashFn(digest, i, bitsOf(file.filter));
    if (!(file.filter[bit / 8] >> bit % 8 & 1)) return false;
  }
  return true;
}

Status readBloomFilter(std::string_view& bytes, cacheFile& file) {
  const uint64_t words = TRY(take<uint64_t>(bytes));
  file.k = TRY(take<uint32_t>(bytes));
  if (words > limits::kLookupTable) {
    return Errorf("bloom filter length {} exceeds max length {}", words, limits::kLookupTable);
  }
  file.filter = TRY(takeBytes(bytes, words * 8));
  // Without any bits hashFn would divide by zero.
  if (bitsOf(file.filter) == 0 || file.k > kMostFilterHashes) {
    return Errorf("unusable bloom filter of {} words and {} hashes", words, file.k);
  }
  return {};
}

// ---- Building ----

class Builder {
 public:
  explicit Builder(bool flat) : flat_(flat) {}

  // Under the name that its file has on disk.
  Status Add(const format::FileMetadata& entry) {
    // In a tree, entries keep their own names, those of further chunks included. In a flat layer
    // just regular files count, and of several with one flat name the first to get a location
    // stands for all.
    if (!flat_) return add(entry, entry.Name);
    if (entry.Type != "reg") return {};
    const std::string name = TRY(toc::FlatName(entry));
    return positions_.contains(name) ? Status() : add(entry, name);
  }

  std::string Finish() {
    std::vector<std::string_view> tags;
    for (size_t at = 0; at < tags_.size(); at += tag_length_) tags.emplace_back(&tags_[at], tag_length_);
    // Whole tags are compared, and the digest comes first in them, so tags of one digest end up
    // side by side and findBinaryTag can search by digest alone.
    std::ranges::sort(tags);
    // Without tags tag_length_ is 0, and the subtraction would wrap around.
    const uint64_t digest_length = tags.empty() ? 0 : tag_length_ - kTagNumbers;
    const std::string filter = bloomFilterFromTags(tags, digest_length);

    std::string file;
    for (const uint64_t number : {kVersion, tag_length_, digest_length, filter.size() / 8})
      append(file, number);
    append(file, kFilterHashes);
    file += filter;
    for (const uint64_t size : {tags_.size(), vdata_.size(), fnames_.size()}) append(file, size);
    file.reserve(file.size() + tags_.size() + vdata_.size() + fnames_.size());
    for (const std::string_view tag : tags) file += tag;
    return std::move(file) + vdata_ + fnames_;
  }

 private:
  Status add(const format::FileMetadata& entry, const std::string& name) {
    // A file's first entry gets two tags for the whole file, one by content and one by
    // fingerprint, then one for its first chunk if it names a chunk digest. Of further chunks with
    // the same digest, the first is listed and the later ones are dropped.
    if (!entry.Digest.empty()) {
      TRY(tag({entry.Digest, calculateHardLinkFingerprint(entry)}, name, 0, entry.Size));
    } else if (!chunks_.insert(entry.ChunkDigest).second) {
      return {};
    }
    if (entry.ChunkDigest.empty()) return {};
    return tag({entry.ChunkDigest}, name, entry.ChunkOffset, entry.ChunkSize);
  }

  // One location, and a tag for each of the digests.
  Status tag(std::initializer_list<std::string_view> digests, const std::string& name, int64_t offset,
             int64_t size) {
    const uint64_t begin = vdata_.size();
    appendVarint(vdata_, namePosition(name));
    appendVarint(vdata_, static_cast<uint64_t>(offset));
    appendVarint(vdata_, static_cast<uint64_t>(size));
    for (const std::string_view digest : digests) {
      const std::string raw = TRY(makeBinaryDigest(digest));
      // The first digest fixes the length for the whole table, because the search finds the i-th
      // tag by multiplication. A sha256 digest has 7 + 32 = 39 bytes, its tag 55.
      if (tags_.empty()) tag_length_ = raw.size() + kTagNumbers;
      if (tag_length_ != raw.size() + kTagNumbers) return Errorf("digest with different length found");
      tags_ += raw;
      append<uint64_t>(tags_, begin);
      append<uint64_t>(tags_, vdata_.size() - begin);
    }
    return {};
  }

  // A name is stored once, and its position is where its length begins: after "a" at 0 the next
  // name lies at 5.
  uint64_t namePosition(const std::string& name) {
    const auto [known, is_new] = positions_.try_emplace(name, fnames_.size());
    if (is_new) {
      append(fnames_, static_cast<uint32_t>(name.size()));
      fnames_ += name;
    }
    return known->second;
  }

  const bool flat_;
  uint64_t tag_length_ = 0;
  std::string tags_, vdata_, fnames_;  // the tags not sorted yet
  std::unordered_map<std::string, uint64_t> positions_;
  std::unordered_set<std::string> chunks_;  // the digests of those that are no file's first
};

// ---- Searching ----

// The two numbers of the first tag with this digest.
std::optional<std::string_view> findBinaryTag(const cacheFile& file, std::string_view digest) {
  // The last test also keeps tagLen above 0 for the division below.
  if (digest.empty() || digest.size() != file.digestLen || file.tagLen < file.digestLen + kTagNumbers) {
    return std::nullopt;
  }
  if (!maybeContains(file, digest)) return std::nullopt;
  const auto digest_at = [&](size_t i) { return file.tags.substr(i * file.tagLen, file.digestLen); };
  const auto indexes = std::views::iota(size_t{0}, file.tags.size() / file.tagLen);
  // The projection cuts the digest out of a tag, so this finds the first tag whose digest is not
  // less than the one sought; the test below tells a match from a mere neighbour.
  const auto found = std::ranges::lower_bound(indexes, digest, {}, digest_at);
  if (found == indexes.end() || digest_at(*found) != digest) return std::nullopt;
  return file.tags.substr(*found * file.tagLen + file.digestLen, kTagNumbers);
}

Result<cacheFile::Location> locationOf(const cacheFile& file, std::string_view numbers) {
  const uint64_t begin = TRY(take<uint64_t>(numbers));
  const uint64_t length = TRY(take<uint64_t>(numbers));
  // Copies of the views, since taking from them shortens them.
  std::string_view vdata = file.vdata, names = file.fnames;
  TRY(takeBytes(vdata, begin));
  std::string_view location = TRY(takeBytes(vdata, length));
  const uint64_t name_position = TRY(takeVarint(location));
  const uint64_t offset = TRY(takeVarint(location));
  TRY(takeVarint(location));  // the size
  TRY(takeBytes(names, name_position));
  const uint32_t name_length = TRY(take<uint32_t>(names));
  const std::string_view name = TRY(takeBytes(names, name_length));
  return cacheFile::Location{name, static_cast<int64_t>(offset)};
}

}  // namespace

Result<std::string> makeBinaryDigest(std::string_view text) {
  const digest::Digest parsed = TRY(digest::Parse(text));
  const std::string hash = TRY(FromHex(parsed.Encoded()));
  return std::string(parsed.Algorithm()) + ":" + hash;
}

std::string calculateHardLinkFingerprint(const format::FileMetadata& entry) {
  // Digest, owner and octal mode, ending as in 0:0:644, then the attributes. Fingerprints are
  // stored as tags, so another text here would no longer match those in existing files.
  std::string text = fmt::format("{}{}:{}:{:o}", entry.Digest, entry.UID, entry.GID, entry.Mode);
  for (const auto& [name, value] : entry.Xattrs) text += name + value;
  return digest::FromBytes(text).String();
}

Result<std::string> buildCacheFile(std::string_view text, int64_t output_format) {
  const bool flat = output_format == static_cast<int64_t>(drivers::DifferOutputFormat::kFlat);
  if (!flat && output_format != static_cast<int64_t>(drivers::DifferOutputFormat::kTree)) {
    return Errorf("unknown format {}", toc::QuoteCodePoint(output_format));
  }
  Builder builder(flat);
  Status added;
  Budget entries(limits::kTocEntries, "entries");
  Charge count(entries);
  const Result<format::TOC> parsed = toc::unmarshalToc(text, count, [&](format::FileMetadata&& entry) {
    // After a failure the remaining entries are passed over. Parsing goes on, and its own error
    // takes precedence below.
    if (added) added = builder.Add(entry);
  });
  // `builder` may already hold entries from before the error, so the file without tags comes from
  // a fresh one.
  if (!parsed) {
    LogDebug("could not unmarshal manifest: {}", parsed.error());
    return Builder(flat).Finish();
  }
  if (!added) return added.error();
  return builder.Finish();
}

Result<std::optional<cacheFile>> readCacheFileFromMemory(std::string_view bytes) {
  if (TRY(take<uint64_t>(bytes)) != kVersion) return std::optional<cacheFile>();
  cacheFile file;
  file.tagLen = TRY(take<uint64_t>(bytes));
  file.digestLen = TRY(take<uint64_t>(bytes));
  TRY(readBloomFilter(bytes, file));
  const uint64_t tags_length = TRY(take<uint64_t>(bytes));
  const uint64_t vdata_length = TRY(take<uint64_t>(bytes));
  TRY(take<uint64_t>(bytes));  // of the names, which are all the rest
  if (tags_length > limits::kLookupTable) {
    return Errorf("tags len {} exceeds the maximum allowed size {}", tags_length, limits::kLookupTable);
  }
  if (file.digestLen > file.tagLen) {
    return Errorf("digest len {} exceeds the tag len {}", file.digestLen, file.tagLen);
  }
  if (tags_length == 0) return std::optional<cacheFile>();
  if (bytes.empty()) return ErrUnexpectedEnd;
  // Tags cut short leave nothing behind them, and then the next test fails for any vdata_length.
  file.tags = TRY(takeBytes(bytes, std::min(tags_length, bytes.size())));
  // Equality fails too: a location needs a name, so something must follow the locations.
  if (vdata_length >= bytes.size()) {
    return Errorf("vdata len {} exceeds the remaining buffer size {}", vdata_length, bytes.size());
  }
  file.vdata = bytes.substr(0, vdata_length);
  file.fnames = bytes.substr(vdata_length);
  return std::optional(file);
}

Result<std::optional<cacheFile::Location>> cacheFile::Find(std::string_view digest) const {
  const std::optional<std::string_view> numbers = findBinaryTag(*this, digest);
  if (!numbers) return std::optional<Location>();
  const Result<Location> location = locationOf(*this, *numbers);
  if (!location) return ErrCorrupted;
  return std::optional(*location);
}

}  // namespace storage::chunked::cache
