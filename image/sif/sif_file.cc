#include "image/sif/sif_file.h"

#include <algorithm>
#include <cstring>

#include "base/text.h"

namespace sif {

namespace {

// The header, 128 bytes.
constexpr size_t kHeaderSize = 128;
constexpr size_t kMagicOffset = 32, kArchitectureOffset = 45, kIdOffset = 48, kNumbersOffset = 64;
constexpr std::string_view kMagic("SIF_MAGIC\0", 10);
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

template <class T>
T number(std::string_view bytes, size_t offset) {
  T value;
  std::memcpy(&value, bytes.data() + offset, sizeof value);
  return value;
}

Status readAt(FileReader& file, std::string& buffer, int64_t offset) {
  for (size_t done = 0; done < buffer.size();) {
    const size_t got = TRY(file.ReadAt(std::span(buffer).subspan(done), offset + static_cast<int64_t>(done)));
    if (got == 0) return ErrUnexpectedEnd;
    done += got;
  }
  return {};
}

class ObjectReader : public Reader {
 public:
  ObjectReader(std::shared_ptr<FileReader> file, const DataObject& object)
      : file_(std::move(file)), offset_(object.offset), left_(object.size) {}
  Result<size_t> Read(std::span<char> buffer) override {
    if (left_ == 0) return 0;
    const auto wanted = static_cast<size_t>(std::min<int64_t>(left_, static_cast<int64_t>(buffer.size())));
    const size_t got = TRY(file_->ReadAt(buffer.first(wanted), offset_));
    if (got == 0) return ErrUnexpectedEnd;
    offset_ += static_cast<int64_t>(got);
    left_ -= static_cast<int64_t>(got);
    return got;
  }

 private:
  const std::shared_ptr<FileReader> file_;
  int64_t offset_, left_;
};

}  // namespace

Result<SifFile> SifFile::Open(const std::string& path) {
  SifFile sif;
  sif.file_ = TRY(OpenFile(path));
  const int64_t file_size = TRY(sif.file_->Size());
  std::string header(kHeaderSize, '\0');
  TRY(readAt(*sif.file_, header, 0), "reading the header");
  if (header.compare(kMagicOffset, kMagic.size(), kMagic) != 0) return Errorf("not a SIF file");
  const auto value = [&](HeaderNumber which) { return number<int64_t>(header, kNumbersOffset + which * 8u); };
  sif.architecture_ = header.substr(kArchitectureOffset, 2);
  sif.id_ = header.substr(kIdOffset, 16);
  sif.modified_ = value(kModified);

  const int64_t count = value(kTotal), table = value(kDescriptorsOffset);
  if (count < 0 || count > kMaxDescriptors || table < 0 ||
      table > file_size - count * static_cast<int64_t>(kDescriptorSize)) {
    return Errorf("invalid table of descriptors: {} at {} in a file of {} bytes", count, table, file_size);
  }
  std::string descriptors(static_cast<size_t>(count) * kDescriptorSize, '\0');
  TRY(readAt(*sif.file_, descriptors, table), "reading the descriptors");
  for (size_t i = 0; i < static_cast<size_t>(count); ++i) {
    const std::string_view descriptor =
        std::string_view(descriptors).substr(i * kDescriptorSize, kDescriptorSize);
    if (!descriptor[kUsedOffset]) continue;
    const DataObject object{.type = number<int32_t>(descriptor, kTypeOffset),
                            .partition_type = number<int32_t>(descriptor, kPartitionTypeOffset),
                            .offset = number<int64_t>(descriptor, kOffsetOffset),
                            .size = number<int64_t>(descriptor, kSizeOffset)};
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
  const auto code = ParseInteger<unsigned>(architecture_);
  return code && *code >= 1 && *code <= std::size(kNames) ? kNames[*code - 1] : "unknown";
}

Result<DataObject> SifFile::Get(int32_t type, int32_t partition_type) const {
  const DataObject* found = nullptr;
  for (const DataObject& object : objects_) {
    if (object.type != type || (partition_type && object.partition_type != partition_type)) continue;
    if (found) return Errorf("multiple objects found");
    found = &object;
  }
  if (!found) return Errorf("object not found");
  return *found;
}

std::unique_ptr<Reader> SifFile::Read(const DataObject& object) const {
  return std::make_unique<ObjectReader>(file_, object);
}

}  // namespace sif
