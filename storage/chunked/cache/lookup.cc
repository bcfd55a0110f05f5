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
constexpr uint32_t kMostFilterHashes = 64;

// ---- Numbers ----

static_assert(std::endian::native == std::endian::little);

template <class T>
void append(std::string& to, T number) {
  to.append(reinterpret_cast<const char*>(&number), sizeof number);
}

void appendVarint(std::string& to, uint64_t number) {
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
  const size_t split = i % digest.size();
  return (crc(digest.substr(0, split)) ^ crc(digest.substr(split))) % bits;
}

std::string bloomFilterFromTags(const std::vector<std::string>& tags, size_t digest_length) {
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
  if (bitsOf(file.filter) == 0 || file.k > kMostFilterHashes) {
    return Errorf("unusable bloom filter of {} words and {} hashes", words, file.k);
  }
  return {};
}

// ---- Building ----

class Builder {
 public:
  // Tags one location with each of the digests.
  Status Add(std::initializer_list<std::string_view> digests, std::string_view name, int64_t offset,
             int64_t size) {
    const uint64_t begin = vdata_.size();
    appendVarint(vdata_, namePosition(name));
    appendVarint(vdata_, static_cast<uint64_t>(offset));
    appendVarint(vdata_, static_cast<uint64_t>(size));
    for (const std::string_view digest : digests) {
      std::string tag = TRY(makeBinaryDigest(digest));
      append<uint64_t>(tag, begin);
      append<uint64_t>(tag, vdata_.size() - begin);
      if (!tags_.empty() && tag.size() != tags_[0].size())
        return Errorf("digest with different length found");
      tags_.push_back(std::move(tag));
    }
    return {};
  }

  std::string Finish() {
    std::ranges::sort(tags_);
    const uint64_t tag_length = tags_.empty() ? 0 : tags_[0].size();
    const uint64_t digest_length = tags_.empty() ? 0 : tag_length - kTagNumbers;
    const std::string filter = bloomFilterFromTags(tags_, digest_length);
    std::string file;
    for (const uint64_t number : {kVersion, tag_length, digest_length, filter.size() / 8})
      append(file, number);
    append(file, kFilterHashes);
    file += filter;
    for (const uint64_t size : {tags_.size() * tag_length, vdata_.size(), fnames_.size()}) append(file, size);
    for (const std::string& tag : tags_) file += tag;
    return std::move(file) + vdata_ + fnames_;
  }

 private:
  uint64_t namePosition(std::string_view name) {
    const auto [known, is_new] = positions_.emplace(name, fnames_.size());
    if (is_new) {
      append(fnames_, static_cast<uint32_t>(name.size()));
      fnames_ += name;
    }
    return known->second;
  }

  std::vector<std::string> tags_;
  std::string vdata_, fnames_;
  std::unordered_map<std::string_view, uint64_t> positions_;
};

// The entries under the names that their files have on disk.
Result<std::vector<toc::fileMetadata>> prepareCacheFile(const format::TOC& table, int64_t output_format) {
  std::vector<toc::fileMetadata> entries;
  for (const format::FileMetadata& entry : *table.Entries) {
    entries.push_back({.entry = &entry, .name = entry.Name});
  }
  if (output_format == static_cast<int64_t>(drivers::DifferOutputFormat::kTree)) return entries;
  if (output_format == static_cast<int64_t>(drivers::DifferOutputFormat::kFlat)) {
    return toc::makeEntriesFlat(std::move(entries));
  }
  return Errorf("unknown format {}", toc::QuoteCodePoint(output_format));
}

// ---- Searching ----

// The two numbers of the first tag with this digest.
std::optional<std::string_view> findBinaryTag(const cacheFile& file, std::string_view digest) {
  if (digest.empty() || digest.size() != file.digestLen || file.tagLen < file.digestLen + kTagNumbers) {
    return std::nullopt;
  }
  if (!maybeContains(file, digest)) return std::nullopt;
  const auto digest_at = [&](size_t i) { return file.tags.substr(i * file.tagLen, file.digestLen); };
  const auto indexes = std::views::iota(size_t{0}, file.tags.size() / file.tagLen);
  const auto found = std::ranges::lower_bound(indexes, digest, {}, digest_at);
  if (found == indexes.end() || digest_at(*found) != digest) return std::nullopt;
  return file.tags.substr(*found * file.tagLen + file.digestLen, kTagNumbers);
}

Result<cacheFile::Location> locationOf(const cacheFile& file, std::string_view numbers) {
  const uint64_t begin = TRY(take<uint64_t>(numbers));
  const uint64_t length = TRY(take<uint64_t>(numbers));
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
  std::string text = fmt::format("{}{}:{}:{:o}", entry.Digest, entry.UID, entry.GID, entry.Mode);
  for (const auto& [name, value] : entry.Xattrs) text += name + value;
  return digest::FromBytes(text).String();
}

Result<std::string> buildCacheFile(std::string_view text, int64_t output_format) {
  Builder builder;
  const Result<format::TOC> table = toc::unmarshalToc(text);
  if (!table) {
    LogDebug("could not unmarshal manifest: {}", table.error());
    return builder.Finish();
  }
  const std::vector<toc::fileMetadata> files = TRY(prepareCacheFile(*table, output_format));
  std::unordered_set<std::string_view> chunks;
  for (const toc::fileMetadata& file : files) {
    const format::FileMetadata& entry = *file.entry;
    if (!entry.Digest.empty()) {
      const std::string fingerprint = calculateHardLinkFingerprint(entry);
      TRY(builder.Add({entry.Digest, fingerprint}, file.name, 0, entry.Size));
    } else if (!chunks.insert(entry.ChunkDigest).second) {
      continue;
    }
    if (entry.ChunkDigest.empty()) continue;
    TRY(builder.Add({entry.ChunkDigest}, file.name, entry.ChunkOffset, entry.ChunkSize));
  }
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
  if (bytes.empty()) return ErrUnexpectedEnd;
  file.tags = TRY(takeBytes(bytes, std::min(tags_length, bytes.size())));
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
