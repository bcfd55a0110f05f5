// A small kernel for tests that unpack and place one, as the image carries it.
#pragma once

#include <zlib.h>

#include <cstring>
#include <string>
#include <vector>

#include "boot/boot.h"

namespace boot {

inline constexpr uint64_t kLinkBase = kKernelVirtualBase + kKernelDefaultAddress;

// A kernel as mkpayload leaves it: two segments that lie elsewhere in the file than in memory, three
// relocation lists.
struct TestKernel {
  std::string file = std::string(0x800000, '\0');
  std::vector<uint32_t> words64, inverse32, words32;
  uint64_t alignment = kLargePage;
  uint32_t other_type = 0x6474e551;  // a segment that nobody loads, with an alignment that does not matter

  TestKernel() {
    Put(0x400000 + 0x100, uint64_t{kLinkBase + 0x77});  // first segment: file 4 MB, memory 0
    Put(0x400000 + 0x200, uint32_t(kLinkBase + 0x88));
    Put(0x400000 + 0x300, uint32_t(0x1000 - (kLinkBase + 0x304)));
    Put(0x600000, uint32_t{0xfeedface});  // second segment: file 6 MB, memory 2 MB
    words64 = {Address(0x100)};
    words32 = {Address(0x200)};
    inverse32 = {Address(0x300)};
  }
  static uint32_t Address(uint64_t offset) { return kLinkBase + offset; }
  template <typename T>
  void Put(uint64_t offset, T value) {
    memcpy(&file[offset], &value, sizeof(value));
  }

  std::string Build() {
    file.replace(0, 4, "\177ELF");
    Put(24, uint64_t{kKernelDefaultAddress + 0x40});
    Put(32, uint64_t{64});
    Put(56, uint16_t{3});
    const auto segment = [&](int i, uint32_t type, uint64_t offset, uint64_t address, uint64_t size,
                             uint64_t align) {
      const uint64_t at = 64 + i * 56;
      Put(at, type);
      Put(at + 8, offset);
      Put(at + 24, address);
      Put(at + 32, size);
      Put(at + 48, align);
    };
    segment(0, 1, 0x400000, kKernelDefaultAddress, 0x1000, alignment);
    segment(1, other_type, 0x600000, kKernelDefaultAddress, 0x1000, 16);
    segment(2, 1, 0x600000, kKernelDefaultAddress + kLargePage, 0x2000, alignment);
    std::string payload = file;
    for (const auto* list : {&words64, &inverse32, &words32}) {
      payload.append(4, '\0');
      payload.append(reinterpret_cast<const char*>(list->data()), list->size() * 4);
    }
    return payload;
  }
};

inline std::string Gzip(const std::string& plain, const char* name = nullptr) {
  z_stream z{};
  deflateInit2(&z, 1, Z_DEFLATED, 31, 8, Z_DEFAULT_STRATEGY);
  gz_header header{};
  header.name = reinterpret_cast<Bytef*>(const_cast<char*>(name));
  deflateSetHeader(&z, &header);
  std::string packed(deflateBound(&z, plain.size()) + 100, '\0');
  z.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(plain.data()));
  z.avail_in = plain.size();
  z.next_out = reinterpret_cast<Bytef*>(packed.data());
  z.avail_out = packed.size();
  deflate(&z, Z_FINISH);
  packed.resize(z.total_out);
  deflateEnd(&z);
  return packed;
}

}  // namespace boot
