// The file itself: what only tools read, and no start of the image would miss.
#include <gtest/gtest.h>

#include <cstring>

#include "boot/lib/boot_params.h"
#include "boot/tests/emulated/boots.h"

namespace matrix {
namespace {

template <typename T>
T At(const std::string& file, size_t offset) {
  T value{};
  if (offset + sizeof(T) <= file.size()) std::memcpy(&value, &file[offset], sizeof(T));
  return value;
}

TEST(File, SetupHeaderDescribesIt) {
  const std::string file = ReadFile(BootImage());
  const auto header = At<setup_header>(file, 0x1f1);
  EXPECT_EQ(header.header, 0x53726448u);  // "HdrS"
  EXPECT_EQ(header.version, 0x020f);
  const size_t image = (header.setup_sects + 1) * 512;
  EXPECT_EQ(image, 0x5000u);
  const size_t certificates = At<uint32_t>(file, 0x58 + 112 + 4 * 8);
  EXPECT_EQ(image + header.syssize * 16, certificates);

  // The packed kernel, from its first bytes to the length of what it unpacks to.
  const size_t payload = image + header.payload_offset, payload_end = payload + header.payload_length;
  EXPECT_EQ(At<uint32_t>(file, payload), 0x00088b1fu);
  const uint32_t unpacked = At<uint32_t>(file, payload_end - 4);
  EXPECT_GT(unpacked, 3'000'000u);
  EXPECT_GT(header.init_size, unpacked);

  EXPECT_EQ(file.compare(0x200 + header.kernel_version, strlen(RELEASE " ("), RELEASE " ("), 0);
  const size_t info = image + header.kernel_info_offset;
  EXPECT_EQ(file.substr(info, 4), "LToP");
  EXPECT_EQ(At<uint32_t>(file, info + 4), 16u);
  EXPECT_EQ(At<uint32_t>(file, info + 12), 0x80000009u);
}

TEST(File, FirmwareHeaderDescribesIt) {
  const std::string file = ReadFile(BootImage());
  const size_t coff = 0x44, optional = 0x58, sections = 0xf8;
  EXPECT_EQ(At<uint16_t>(file, coff), 0x8664);
  EXPECT_EQ(At<uint16_t>(file, coff + 18), 0x206);
  EXPECT_EQ(At<uint32_t>(file, optional + 64), 0u) << "the checksum";
  const uint32_t entry = At<uint32_t>(file, optional + 16), size = At<uint32_t>(file, optional + 56);

  // Sections follow each other without a gap, addresses equal offsets, and only the last may be written.
  constexpr uint32_t kWritable = 0x80000000, kExecutable = 0x20000000;
  uint32_t next = 0x1000;
  for (int i = 0; i < 4; ++i) {
    const size_t section = sections + i * 40;
    const uint32_t address = At<uint32_t>(file, section + 12), flags = At<uint32_t>(file, section + 36);
    EXPECT_EQ(address, next);
    EXPECT_EQ(At<uint32_t>(file, section + 20), address);
    EXPECT_EQ(bool(flags & kWritable), i == 3);
    EXPECT_EQ(bool(flags & kExecutable), i == 2);
    if (i == 2) {
      EXPECT_TRUE(entry >= address && entry < address + At<uint32_t>(file, section + 8));
    }
    next = address + At<uint32_t>(file, section + 8);
  }
  EXPECT_EQ(next, size);
  RunTool({"sbverify", "--cert", CERTIFICATE_PATH, BootImage()});
}

}  // namespace
}  // namespace matrix
