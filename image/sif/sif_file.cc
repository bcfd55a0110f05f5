/*
 * Parses the header and the descriptor table of a SIF file once, in Open, and afterwards answers
 * from what it kept. Open checks the numbers it uses against limits and the file's size before it
 * allocates or reads by them, and stores only descriptors that are in use. Get picks one of these
 * by type, and Read gives a reader over the range that the chosen object names.
 */
#include "image/sif/sif_file.h"

#include <cstring>

#include "base/section.h"
#include "base/text.h"

namespace sif {

namespace {

// The header, 128 bytes.
constexpr size_t kHeaderSize = 128;
constexpr size_t kMagicOffset = 32, kArchitectureOffset = 45, kIdOffset = 48, kNumbersOffset = 64;
constexpr std::string_view kMagic("SIF_MAGIC\0", 10);
// The order is that of the 64-bit numbers in the header, since the position is computed from it:
// kTotal is 3 and is read at 64 + 3 * 8 = 88. Entries that are not read still hold their places.
enum HeaderNumber {
  kCreated,
  kModified,
  kFree,
  kTotal,
  kDescriptorsOffset,
  kDescriptorsSize,
  kDataOffset,
  kDataSize
};

// A descriptor, packed without gaps.
constexpr size_t kDescriptorSize = 585;
constexpr size_t kTypeOffset = 0, kUsedOffset = 4, kOffsetOffset = 17, kSizeOffset = 25, kExtraOffset = 201;
constexpr size_t kPartitionTypeOffset = kExtraOffset + 4;  // behind the file system's type
// Files have a few dozen; the table is allocated before it is read.
constexpr int64_t kMaxDescriptors = 10'000;
// The last second of the year 9999: a later one cannot be written into a configuration.
constexpr int64_t kLastSecond = 253402300799;

template <class T>
T number(std::string_view bytes, size_t offset) {
  // Copied because fields such as the one at offset 17 are not aligned. Nothing checks the range
  // here: the caller must pass enough bytes behind the offset.
  T value;
  std::memcpy(&value, bytes.data() + offset, sizeof value);
  return value;
}

}  // namespace

Result<SifFile> SifFile::Open(const std::string& path) {
  SifFile sif;
  sif.file_ = TRY(OpenFile(path));
  const int64_t file_size = TRY(sif.file_->Size());
  std::string header(kHeaderSize, '\0');
  TRY(ReadFull(*sif.file_, header), "reading the header");
  if (header.compare(kMagicOffset, kMagic.size(), kMagic) != 0) return Errorf("not a SIF file");
  const auto value = [&](HeaderNumber which) { return number<int64_t>(header, kNumbersOffset + which * 8u); };
  sif.architecture_ = header.substr(kArchitectureOffset, 2);
  sif.id_ = header.substr(kIdOffset, 16);
  sif.modified_ = value(kModified);
  if (sif.modified_ < 0 || sif.modified_ > kLastSecond) {
    return Errorf("invalid modification time: {}", sif.modified_);
  }

  const int64_t count = value(kTotal), table = value(kDescriptorsOffset);
  // The count is limited before it is multiplied, and the product is subtracted from the file's
  // size instead of added to the offset, so nothing can overflow. With 48 descriptors, 28080
  // bytes, in a file of 32768, the table may start at 4688 at the latest.
  if (count < 0 || count > kMaxDescriptors || table < 0 ||
      table > file_size - count * static_cast<int64_t>(kDescriptorSize)) {
    return Errorf("invalid table of descriptors: {} at {} in a file of {} bytes", count, table, file_size);
  }
  std::string descriptors(static_cast<size_t>(count) * kDescriptorSize, '\0');
  TRY(ReadFull(*sif.Read({.offset = table, .size = static_cast<int64_t>(descriptors.size())}), descriptors),
      "reading the descriptors");
  for (size_t i = 0; i < static_cast<size_t>(count); ++i) {
    const std::string_view descriptor =
        std::string_view(descriptors).substr(i * kDescriptorSize, kDescriptorSize);
    // An unused slot may hold anything, so it is skipped before its numbers are checked.
    if (!descriptor[kUsedOffset]) continue;
    const DataObject object{.type = number<int32_t>(descriptor, kTypeOffset),
                            .partition_type = number<int32_t>(descriptor, kPartitionTypeOffset),
                            .offset = number<int64_t>(descriptor, kOffsetOffset),
                            .size = number<int64_t>(descriptor, kSizeOffset)};
    // The size is compared first: only then is the difference below known not to be negative.
    // Adding offset and size could overflow.
    if (object.size < 0 || object.size > file_size || object.offset < 0 ||
        object.offset > file_size - object.size) {
      return Errorf("invalid data object: {} bytes at {} in a file of {} bytes", object.size, object.offset,
                    file_size);
    }
    sif.objects_.push_back(object);
  }
  return sif;
}

std::string SifFile::Id() const {
  const std::string hex = Hex(id_);
  return hex.substr(0, 8) + "-" + hex.substr(8, 4) + "-" + hex.substr(12, 4) + "-" + hex.substr(16, 4) + "-" +
         hex.substr(20);
}

std::string SifFile::Architecture() const {
  static constexpr const char* kNames[] = {"386",  "amd64",  "arm",    "arm64",    "ppc64", "ppc64le",
                                           "mips", "mipsle", "mips64", "mips64le", "s390x", "riscv64"};
  // The code is two digits and counts from 1: "02" gives the second name, "amd64", while "00" and
  // "13" fall outside the twelve names.
  const auto code = ParseInteger<unsigned>(architecture_);
  return code && *code >= 1 && *code <= std::size(kNames) ? kNames[*code - 1] : "unknown";
}

Result<DataObject> SifFile::Get(int32_t type, int32_t partition_type) const {
  const DataObject* found = nullptr;
  for (const DataObject& object : objects_) {
    if (object.type != type || (partition_type && object.partition_type != partition_type)) continue;
    // The search goes on after the first match just to notice a second one.
    if (found) return Errorf("multiple objects found");
    found = &object;
  }
  if (!found) return Errorf("object not found");
  return *found;
}

std::unique_ptr<Reader> SifFile::Read(const DataObject& object) const {
  return std::make_unique<SectionReader>(file_, object.offset, object.size);
}

}  // namespace sif
