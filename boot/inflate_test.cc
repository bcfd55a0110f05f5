/*
 * Checks the unpacker against zlib. Generated data is packed by zlib as raw deflate, then unpacked
 * in buffers of exact size, and the result, the output and the input used are compared. Besides
 * intact streams, the tests try cut and damaged ones and an output buffer that is too small.
 */
#include "boot/inflate.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include <cstring>
#include <memory>
#include <random>
#include <string>
#include <vector>

namespace boot {
namespace {

using Bytes = std::vector<uint8_t>;

Bytes deflated(const Bytes& plain, int level, int strategy) {
  z_stream z{};
  // Negative window bits select raw deflate without zlib's header and trailer, with a window of 32
  // KB.
  deflateInit2(&z, level, Z_DEFLATED, -15, 9, strategy);
  // Enough room for a single deflate call with Z_FINISH to end the stream.
  Bytes packed(deflateBound(&z, plain.size()) + 64);
  z.next_in = const_cast<uint8_t*>(plain.data());
  z.avail_in = plain.size();
  z.next_out = packed.data();
  z.avail_out = packed.size();
  EXPECT_EQ(deflate(&z, Z_FINISH), Z_STREAM_END);
  packed.resize(z.total_out);
  deflateEnd(&z);
  return packed;
}

struct Outcome {
  inflate_result result;
  Bytes plain;
  size_t used;
};

Outcome run(const Bytes& packed, size_t room) {
  auto workspace = std::make_unique<inflate_workspace>();
  // Exact allocations, so that a sanitizer sees every byte beyond them.
  auto in = std::make_unique<uint8_t[]>(packed.size());
  auto out = std::make_unique<uint8_t[]>(room);
  std::copy(packed.begin(), packed.end(), in.get());
  inflate_stream s{in.get(), in.get() + packed.size(), out.get(), out.get() + room};
  const inflate_result result = inflate(&s, workspace.get());
  // inflate moves both pointers on failure too, so plain then holds what was written up to there.
  return {result, Bytes(out.get(), s.out), size_t(s.in - in.get())};
}

// Text-like data with matches at all distances, runs, and incompressible stretches.
Bytes sample(size_t size, uint32_t seed) {
  std::mt19937 random(seed);
  Bytes data;
  while (data.size() < size) {
    const size_t length = random() % 600 + 1;
    switch (random() % 4) {
      case 0:
        for (size_t i = 0; i < length; ++i) data.push_back(random());
        break;
      case 1:
        data.insert(data.end(), length, random());
        break;
      case 2:
        for (size_t i = 0; i < length; ++i) data.push_back("etaoin shrdlu"[random() % 13]);
        break;
      default:
        // Without data there is nothing to copy, and the modulus below would be 0.
        if (data.empty()) break;
        // Half of the distances are 1 to 12, so that matches overlap their own output; the others
        // reach up to 32768, the farthest that deflate allows.
        const size_t distance = random() % std::min<size_t>(data.size(), random() % 2 ? 12 : 32768) + 1;
        for (size_t i = 0; i < length; ++i) data.push_back(data[data.size() - distance]);
    }
  }
  // The last piece can overshoot by up to 599 bytes.
  data.resize(size);
  return data;
}

TEST(Inflate, GivesBackWhatZlibPacked) {
  // Level 0 gives stored blocks, which hold at most 65535 bytes, so 70'000 needs more than one.
  for (size_t size : {0, 1, 2, 100, 1000, 70'000, 1'000'000}) {
    for (int level : {0, 1, 6, 9}) {
      for (int strategy : {Z_DEFAULT_STRATEGY, Z_HUFFMAN_ONLY, Z_FIXED, Z_RLE}) {
        const Bytes plain = sample(size, size + level);
        Bytes packed = deflated(plain, level, strategy);
        const size_t length = packed.size();
        packed.insert(packed.end(), 8, 0xee);  // a trailer that is not part of the stream
        const Outcome outcome = run(packed, size);
        ASSERT_EQ(outcome.result, kInflateDone) << size << " " << level << " " << strategy;
        // Input read ahead must be given back, or the trailer would count as used.
        ASSERT_EQ(outcome.used, length);
        ASSERT_EQ(outcome.plain, plain);
      }
    }
  }
}

TEST(Inflate, EveryTruncationIsNoticed) {
  const Bytes plain = sample(3000, 5);
  const Bytes packed = deflated(plain, 9, Z_DEFAULT_STRATEGY);
  // The room suffices for all of the output, so only the missing input can be the reason to stop.
  for (size_t length = 0; length < packed.size(); ++length)
    ASSERT_EQ(run(Bytes(packed.begin(), packed.begin() + length), plain.size()).result, kInflateTruncated)
        << length;
}

TEST(Inflate, DamageIsJudgedAsZlibDoes) {
  const Bytes plain = sample(20'000, 7);
  const Bytes intact = deflated(plain, 6, Z_DEFAULT_STRATEGY);
  std::mt19937 random(1);
  int refused = 0;
  for (int round = 0; round < 3000; ++round) {
    Bytes packed = intact;
    // Flips one bit: in even rounds within the first 200 bytes, where the first block's header
    // lies, in odd ones anywhere.
    packed[random() % (round % 2 ? packed.size() : 200)] ^= 1 << random() % 8;
    z_stream z{};
    inflateInit2(&z, -15);
    // A damaged stream may still be valid but longer; both decoders get the same room, so they run
    // out of it alike.
    Bytes expected(plain.size() + 1000);
    z.next_in = packed.data();
    z.avail_in = packed.size();
    z.next_out = expected.data();
    z.avail_out = expected.size();
    // The qualifier picks zlib's function, since the plain name would find the one in boot.
    const int verdict = ::inflate(&z, Z_FINISH);
    expected.resize(z.total_out);
    inflateEnd(&z);
    const Outcome outcome = run(packed, plain.size() + 1000);
    // Only success has to agree, not the kind of failure.
    ASSERT_EQ(outcome.result == kInflateDone, verdict == Z_STREAM_END) << round;
    if (verdict == Z_STREAM_END) {
      ASSERT_EQ(outcome.plain, expected) << round;
    }
    refused += verdict != Z_STREAM_END;
  }
  // Makes sure that the damage really led to refusals often enough for the comparison to mean
  // something.
  EXPECT_GT(refused, 500);
}

TEST(Inflate, MoreOutputThanRoomIsRefused) {
  const Bytes plain = sample(50'000, 3);
  EXPECT_EQ(run(deflated(plain, 6, Z_DEFAULT_STRATEGY), plain.size() - 1).result, kInflateCorrupt);
}

}  // namespace
}  // namespace boot
