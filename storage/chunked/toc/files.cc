// From the entries of a TOC to the files of a layer. This is where its numbers and names are checked.
#include <algorithm>
#include <span>
#include <unordered_set>

#include "base/limits.h"
#include "base/path.h"
#include "base/tar.h"
#include "base/text.h"
#include "storage/chunked/toc/toc.h"

namespace storage::chunked::toc {

using format::FileMetadata;

// The inverse of format::GetType, found by trial. It needs the flags to be consecutive and each of
// them known there. "chunk" is no type of tar and ends in the error.
Result<char> typeToTarType(std::string_view type) {
  for (char flag = tar::kRegular; flag <= tar::kFifo; ++flag) {
    if (TRY(format::GetType(flag)) == type) return flag;
  }
  return Errorf("unknown type: {}", type);
}

// Names become relative to the root of the layer: "./a/b/" gives "a/b" and "/" gives ".".
// "a/../../x" would leave the layer and is an error, unlike in the dump, where ".." stops at the
// root.
Result<std::string> CleanName(const std::string& name) {
  std::string clean = path::Clean(name);
  if (clean == ".." || clean.starts_with("../")) return Errorf("{} is outside of the layer", Quote(name));
  if (clean.starts_with('/')) clean.erase(0, 1);
  return clean.empty() ? "." : clean;
}

namespace {

// The kernel would take what stands before a NUL for the whole.
bool hasNul(const FileMetadata& entry) {
  const auto has = [](const std::string& text) { return text.find('\0') != text.npos; };
  return has(entry.Name) || has(entry.Linkname) ||
         std::ranges::any_of(entry.Xattrs, [&](const auto& attribute) { return has(attribute.first); });
}

// The chunks of a regular file, from its own entry and those behind it. Their ranges still lack a length.
Result<std::vector<Chunk>> chunksOf(std::span<const FileMetadata> entries) {
  static const std::string empty_digest = digest::FromBytes("").String();
  const FileMetadata& file = entries.front();
  std::vector<Chunk> chunks;
  // An empty file has no chunks, so its digest is checked here. With further chunk entries it goes
  // on to the loop, which stops at once because nothing is left, and the counts below differ.
  if (file.Size == 0 && entries.size() == 1) {
    if (file.Digest != empty_digest) return Errorf("empty file {} has a digest of content", Quote(file.Name));
    return chunks;
  }
  int64_t left = file.Size;
  for (const FileMetadata& entry : entries) {
    // A chunk size of 0 means all that remains: a file of 10 with chunks of 4 and 0 is split into
    // 4 and 6.
    const int64_t size = entry.ChunkSize == 0 ? left : entry.ChunkSize;
    // Keeps `left` from going below zero, and refuses negative sizes.
    if (size <= 0 || size > left) break;
    chunks.push_back(
        {.encoded = {.Offset = static_cast<uint64_t>(entry.Offset)}, .size = size, .entry = &entry});
    left -= size;
  }
  // Both tests are needed: the first finds a gap at the end, the second an entry that is left over
  // once the size is reached.
  if (left != 0 || chunks.size() != entries.size()) {
    return Errorf("the chunks of {} do not add up to its size", Quote(file.Name));
  }
  return chunks;
}

// `entries` are a member's own, and those of its further chunks.
Result<fileMetadata> fileOf(std::span<const FileMetadata> entries) {
  const FileMetadata& entry = entries.front();
  if (entry.Type == format::kTypeChunk) return Errorf("chunk type without a regular file");
  if (hasNul(entry)) return Errorf("the entry {} contains a NUL", Quote(entry.Name));
  // Must precede chunksOf and the sum in mergeTocEntries, which count on sizes of zero or more.
  if (entry.Size < 0) return Errorf("the size of {} is negative", Quote(entry.Name));
  fileMetadata file{.entry = &entry};
  file.type = TRY(typeToTarType(entry.Type));
  file.name = TRY(CleanName(entry.Name));
  // The slashes of the cleaned name are its levels; "a/b/c" has two directories above the file.
  if (std::ranges::count(file.name, '/') > limits::kTreeDepth) {
    return Errorf("the TOC has more than {} levels of directories", limits::kTreeDepth);
  }
  if (file.type == tar::kRegular) file.chunks = TRY(chunksOf(entries));
  return file;
}

// A chunk ends where the next one begins. So does a file, unless its last entry says otherwise.
Status setRangeLengths(std::vector<fileMetadata>& files, int64_t toc_offset) {
  int64_t next = toc_offset;
  for (auto file = files.rbegin(); file != files.rend(); ++file) {
    if (file->chunks.empty()) continue;
    const int64_t declared_end = file->chunks.back().entry->EndOffset;
    int64_t end = declared_end != 0 ? declared_end : next;
    for (auto chunk = file->chunks.rbegin(); chunk != file->chunks.rend(); ++chunk) {
      const int64_t begin = chunk->entry->Offset;
      if (begin < 0 || begin >= end || end > next) {
        return Errorf("invalid range {}-{} for {}", begin, end, Quote(file->entry->Name));
      }
      chunk->encoded.Length = static_cast<uint64_t>(end - begin);
      end = next = begin;
    }
  }
  return {};
}

// Extraction goes by the order of the members, and the differ does not: here the two would part.
Status checkNames(const std::vector<fileMetadata>& files) {
  // The views point into the names of `files`, which must not change while the set is in use.
  std::unordered_set<std::string_view> names(files.size());
  for (const fileMetadata& file : files) {
    // Looked up before the file's own name goes in, so a link to itself fails too. The target is
    // cleaned like the names, so "./a" finds "a".
    if (file.type == tar::kHardLink && !names.contains(TRY(CleanName(file.entry->Linkname)))) {
      return Errorf("hard link {} does not follow its target {}", Quote(file.entry->Name),
                    Quote(file.entry->Linkname));
    }
    if (!names.insert(file.name).second) {
      return Errorf("TOC contains duplicate entries for path {}", Quote(file.name));
    }
  }
  return {};
}

}  // namespace

// The result points into the entries of manifest.toc, which must outlive it and stay unchanged.
// The entries have to be present, though they may be none.
Result<std::vector<fileMetadata>> mergeTocEntries(const Manifest& manifest) {
  std::vector<fileMetadata> files;
  int64_t total = 0;
  for (std::span<const FileMetadata> rest = *manifest.toc->Entries; !rest.empty();) {
    const FileMetadata& entry = rest.front();
    // A regular file takes the chunk entries right behind it. A chunk after anything else starts a
    // group of its own, which fileOf refuses.
    size_t count = 1;
    while (entry.Type == "reg" && count < rest.size() && rest[count].Type == format::kTypeChunk) ++count;
    files.push_back(TRY(fileOf(rest.first(count))));
    // Sizes that fit one by one may still overflow together.
    if (__builtin_add_overflow(total, entry.Size, &total)) {
      return Errorf("the sizes in the layer are out of range");
    }
    rest = rest.subspan(count);
  }
  TRY(setRangeLengths(files, manifest.offset));
  TRY(checkNames(files));
  return files;
}

// "sha256:abcdef01" becomes "ab/cdef01", the form that the dump has as payload.
Result<std::string> FlatName(const FileMetadata& file) {
  if (file.Digest.empty()) return Errorf("missing digest for {}", Quote(file.Name));
  const digest::Digest content = TRY(digest::Parse(file.Digest));
  return fmt::format("{}/{}", content.Encoded().substr(0, 2), content.Encoded().substr(2));
}

Result<std::vector<fileMetadata>> makeEntriesFlat(std::vector<fileMetadata> files) {
  std::vector<fileMetadata> flat;
  std::unordered_set<std::string_view> digests;
  for (fileMetadata& file : files) {
    if (file.entry->Type != "reg") continue;
    file.name = TRY(FlatName(*file.entry));
    // Files with the same content share one flat file, and the first of them provides it. The
    // views are of strings in the TOC, so moving `file` does not disturb them.
    if (!digests.insert(file.entry->Digest).second) continue;
    // One flat file may stand for members with different modes and owners, so no single entry's
    // attributes fit it.
    file.skipSetAttrs = true;
    flat.push_back(std::move(file));
  }
  return flat;
}

}  // namespace storage::chunked::toc
