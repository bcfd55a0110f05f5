// Raw deflate (RFC 1951) from one buffer into another, which is also the history that matches refer to, and
// the checksum that tells whether the right bytes came out.
#pragma once

#include <stddef.h>
#include <stdint.h>

namespace boot {

enum inflate_result {
  kInflateDone,
  kInflateTruncated,  // the input ended first
  kInflateCorrupt,    // not deflate, or more output than there is room for
};

struct inflate_stream {
  const uint8_t *in, *in_end;  // on success `in` is the first byte behind the stream
  uint8_t *out, *out_end;      // `out` moves on to the end of what was written
};

// Decoding tables: one word per entry, a first level indexed by the next bits of input and, behind it, second
// levels for longer codes.
struct inflate_workspace {
  static constexpr int kLiteralBits = 11, kDistanceBits = 9;
  uint32_t literals[4096];
  uint32_t distances[2048];
};

// Neither reads more than 8 bytes ahead of the bits that it decodes, nor writes more than 16 bytes ahead of
// the output that it has produced, so a packed stream may lie at the end of its own output buffer.
inflate_result inflate(inflate_stream* stream, inflate_workspace* workspace);

uint32_t crc32(const uint8_t* data, const uint8_t* end);  // as gzip keeps it

}  // namespace boot
