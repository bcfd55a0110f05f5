/*
 * Unpacks, places and relocates small kernels built in memory. Carry sets the packed image that
 * the stub will find, inflate_and_place_kernel writes it into an anonymous mapping, and At reads
 * the result back by offset. Failures come in two kinds: data that does not decode is told through
 * Complain and kUnpackFailed, while a bad ELF file or relocation halts, seen here as a Halted
 * exception and text on the console. The stub's heap is global, so the fixture empties it after
 * each test.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/mman.h>

#include <cstring>
#include <string>
#include <vector>

#include "boot/boot.h"
#include "boot/tests/simulated/image.h"
#include "boot/tests/simulated/kernel.h"
#include "boot/tests/simulated/machine.h"

namespace boot {
namespace {

using testing::HasSubstr;

// Global because the error callback is a plain function pointer and carries no context.
std::string complaint;
void Complain(const char* message) { complaint = message; }

class Place : public testing::Test {
 protected:
  Place() {
    complaint.clear();
    machine_.in = [](uint16_t) { return 0x20; };
    machine_.out = [this](uint32_t value, uint16_t, int) { console_ += char(value); };
    install_direct_port_access();
    serial_base_port = 0x3f8;
    output_ = static_cast<uint8_t*>(
        mmap(nullptr, kRoom, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
  }
  // With stub_heap_base at 0 the next inflate_and_place_kernel sets the heap up anew.
  ~Place() {
    munmap(output_, kRoom);
    serial_base_port = 0;
    // A fatal error leaves the heap in use.
    stub_heap_base = 0;
    while (heap_live_count > 0) heap_free(nullptr);
  }
  // The unpacked size is stated apart from the data, so that a case can claim one that does not
  // fit.
  void Carry(const std::string& packed, size_t unpacked) {
    carry_kernel({reinterpret_cast<const uint8_t*>(packed.data()), packed.size()}, unpacked, 0x400000,
                 0x202000);
  }
  void Carry(TestKernel kernel) {
    const std::string payload = kernel.Build();
    Carry(Gzip(payload), payload.size());
  }
  template <typename T>
  T At(uint64_t offset) {
    T value;
    memcpy(&value, output_ + offset, sizeof(value));
    return value;
  }

  static constexpr size_t kRoom = 0x1000000;
  static constexpr uint64_t kDelta = 0x3600000;
  Machine machine_;
  std::string console_;
  uint8_t* output_;
};

TEST_F(Place, SegmentsAndAddressesEndUpRight) {
  Carry(TestKernel());
  EXPECT_EQ(inflate_and_place_kernel(output_, kKernelDefaultAddress + kDelta, Complain), 0x40u);
  EXPECT_EQ(complaint, "");
  EXPECT_EQ(At<uint64_t>(0x100), kLinkBase + kDelta + 0x77);
  // The word holds only the low half of the address, so the sum is cut to 32 bits.
  EXPECT_EQ(At<uint32_t>(0x200), uint32_t(kLinkBase + kDelta + 0x88));
  // The distance to a fixed address shrinks as the kernel moves up.
  EXPECT_EQ(int64_t{At<int32_t>(0x300)} + int64_t(kLinkBase + kDelta + 0x304), 0x1000);
  EXPECT_EQ(At<uint32_t>(0x200000), 0xfeedface);
}

TEST_F(Place, RelocationsOutsideAreFatalUnlessNothingMoves) {
  // relocate accepts its upper limit itself, so 0x202000 is the last good offset and 0x202001 the
  // first refused; -1 is one byte below the output. The leading line breaks keep the plain 32-bit
  // message apart from the inverse one, which contains the same words.
  struct {
    std::vector<uint32_t> TestKernel::*list;
    uint64_t offset;
    const char* message;  // nullptr: accepted
  } cases[] = {
      {&TestKernel::words64, uint64_t(-1), "\r\n\r\n64-bit relocation outside of kernel!\r\n"},
      {&TestKernel::words64, 0x202000, nullptr},
      {&TestKernel::words64, 0x202001, "\r\n\r\n64-bit relocation outside of kernel!\r\n"},
      {&TestKernel::words32, 0x300000, "\r\n\r\n32-bit relocation outside of kernel!\r\n"},
      {&TestKernel::inverse32, 0x300000, "inverse 32-bit relocation outside of kernel!\r\n"},
  };
  for (const auto& c : cases) {
    TestKernel kernel;
    (kernel.*c.list).push_back(TestKernel::Address(c.offset));
    Carry(kernel);
    // With a delta of 0 relocate returns before it reads the lists, so even a bad entry passes.
    EXPECT_EQ(inflate_and_place_kernel(output_, kKernelDefaultAddress, Complain), 0x40u);
    console_.clear();
    if (!c.message) {
      EXPECT_EQ(inflate_and_place_kernel(output_, kKernelDefaultAddress + kDelta, Complain), 0x40u);
      continue;
    }
    EXPECT_THROW(inflate_and_place_kernel(output_, kKernelDefaultAddress + kDelta, Complain), Halted);
    EXPECT_THAT(console_, HasSubstr(c.message));
  }
}

TEST_F(Place, BadKernelsAreFatal) {
  TestKernel kernel;
  kernel.alignment = 0x1000;
  Carry(kernel);
  EXPECT_THROW(inflate_and_place_kernel(output_, kKernelDefaultAddress, Complain), Halted);
  EXPECT_THAT(console_, HasSubstr("Alignment of LOAD segment isn't multiple of 2MB"));
  Carry(Gzip("#!/bin/sh"), 9);
  EXPECT_THROW(inflate_and_place_kernel(output_, kKernelDefaultAddress, Complain), Halted);
  EXPECT_THAT(console_, HasSubstr("Kernel is not a valid ELF file"));
}

TEST_F(Place, PackedDataThatDoesNotDecodeIsTheCallersAffair) {
  const std::string payload = TestKernel().Build();
  const std::string packed = Gzip(payload);
  // Ten header bytes and four of the name, so the zero that ends the name is missing.
  std::string no_end = Gzip(payload, "kernel").substr(0, 14);
  std::string damaged = packed;
  damaged[10] |= 6;  // no such kind of block
  std::string other = payload;
  other[0x600000] ^= 1;
  other = Gzip(other);  // with the checksum and the size of the right one:
  other.replace(other.size() - 8, 8, packed.substr(packed.size() - 8));
  // Decoding ends with the first member after 0x600000 bytes, short of the stated size.
  const std::string members = Gzip(payload.substr(0, 0x600000)) + Gzip(payload.substr(0x600000));
  // Cutting 20 bytes reaches past the 8-byte trailer into the deflate data, hence a read error;
  // cutting one leaves that data whole and only the trailer short, which counts as corrupt.
  const struct {
    std::string packed, message;
    size_t unpacked;
  } cases[] = {
      {packed.substr(0, 9), "Not a gzip file", payload.size()},
      {'x' + packed, "Not a gzip file", payload.size()},
      {no_end, "header error", payload.size()},
      {packed.substr(0, packed.size() - 20), "read error", payload.size()},
      {damaged, "uncompression error", payload.size()},
      {packed, "uncompression error", payload.size() - 1},
      {other, "uncompression error", payload.size()},
      {members, "uncompression error", payload.size()},
      {packed.substr(0, packed.size() - 1), "uncompression error", payload.size()},
      {packed.substr(0, packed.size() - 1) + 'x', "uncompression error", payload.size()},
      {Gzip(payload, "kernel"), "", payload.size()},
  };
  for (const auto& c : cases) {
    complaint.clear();
    Carry(c.packed, c.unpacked);
    EXPECT_EQ(inflate_and_place_kernel(output_, kKernelDefaultAddress, Complain),
              c.message.empty() ? 0x40 : kUnpackFailed);
    EXPECT_EQ(complaint, c.message);
  }
  EXPECT_EQ(heap_live_count, 0);
  // A missing buffer is refused before any heap block is taken or packed data is read.
  EXPECT_EQ(inflate_and_place_kernel(nullptr, kKernelDefaultAddress, Complain), kUnpackFailed);
  EXPECT_EQ(complaint, "Out of memory while allocating output buffer");
}

}  // namespace
}  // namespace boot
