// Unpacking the kernel takes most of the time of a boot, and most of that goes into decoding one symbol after
// the other. So: 64 bits of input at a time, tables that resolve nearly every code in one look-up and carry
// the base value and the number of extra bits with it, and matches copied in words of 8 bytes. The loop that
// does this needs some room in both buffers; near their ends a careful one takes over.
#include "boot/inflate.h"

namespace boot {
namespace {

// A table entry: the length of its code (bits 0-5), extra bits or index bits of the second level (8-12), what
// it is (13-15), value (16-31).
constexpr uint32_t kLiteral = 1 << 15, kSecondLevel = 1 << 14, kBase = 0, kEndOfBlock = 1 << 13,
                   kInvalid = kSecondLevel | kEndOfBlock;
constexpr uint32_t kKindMask = 7 << 13;
constexpr uint32_t entry(uint32_t kind, uint32_t value, uint32_t bits = 0) {
  return value << 16 | kind | bits << 8;
}
constexpr uint32_t code_length(uint32_t entry) { return entry & 63; }
constexpr uint32_t extra_bits(uint32_t entry) { return entry >> 8 & 31; }

constexpr int kLongestCode = 15, kLongestMatch = 258;

constexpr uint16_t kLengthBase[] = {3,  4,  5,  6,  7,  8,  9,  10, 11,  13,  15,  17,  19,  23, 27,
                                    31, 35, 43, 51, 59, 67, 83, 99, 115, 131, 163, 195, 227, 258};
constexpr uint8_t kLengthExtra[] = {0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 2,
                                    2, 3, 3, 3, 3, 4, 4, 4, 4, 5, 5, 5, 5, 0};
constexpr uint16_t kDistanceBase[] = {1,    2,    3,    4,    5,    7,    9,    13,    17,    25,
                                      33,   49,   65,   97,   129,  193,  257,  385,   513,   769,
                                      1025, 1537, 2049, 3073, 4097, 6145, 8193, 12289, 16385, 24577};

uint32_t literal_entry(int symbol) {
  if (symbol < 256) return entry(kLiteral, symbol);
  if (symbol == 256) return entry(kEndOfBlock, 0);
  return symbol > 285 ? entry(kInvalid, 0)
                      : entry(kBase, kLengthBase[symbol - 257], kLengthExtra[symbol - 257]);
}
uint32_t distance_entry(int symbol) {
  return symbol > 29 ? entry(kInvalid, 0)
                     : entry(kBase, kDistanceBase[symbol], symbol < 4 ? 0 : symbol / 2 - 1);
}
uint32_t plain_entry(int symbol) { return entry(kLiteral, symbol); }

uint32_t reverse(uint32_t code, int length) {
  uint32_t reversed = 0;
  for (; length--; code >>= 1) reversed = reversed << 1 | (code & 1);
  return reversed;
}

// Builds the table of a canonical code. False when the lengths describe none: more codes than fit, or fewer
// than use all bit patterns. One code alone may leave patterns unused, and without any code nothing decodes.
bool build_table(uint32_t* table, uint32_t size, int first_bits, const uint8_t* lengths, int symbols,
                 uint32_t (*entry_of)(int symbol)) {
  int count[kLongestCode + 1] = {};
  for (int i = 0; i < symbols; ++i) ++count[lengths[i]];
  const int used = symbols - count[0];
  count[0] = 0;
  uint32_t first_code[kLongestCode + 1] = {};
  int left = 1;
  for (int length = 1; length <= kLongestCode; ++length) {
    first_code[length] = (first_code[length - 1] + count[length - 1]) << 1;
    left = left * 2 - count[length];
    if (left < 0) return false;
  }
  if (left > 0 && used > 0 && !(used == 1 && count[1] == 1)) return false;

  const uint32_t first_size = 1u << first_bits;
  for (uint32_t i = 0; i < first_size; ++i) table[i] = entry(kInvalid, 0);

  // Codes longer than first_bits share second levels, each as deep as its longest code.
  uint32_t next_code[kLongestCode + 1];
  uint32_t end = first_size;
  if (first_bits < kLongestCode) {
    for (int i = 0; i <= kLongestCode; ++i) next_code[i] = first_code[i];
    for (int symbol = 0; symbol < symbols; ++symbol) {
      const int length = lengths[symbol];
      if (!length) continue;
      const uint32_t code = reverse(next_code[length]++, length);
      if (length <= first_bits) continue;
      uint32_t& link = table[code & (first_size - 1)];
      const uint32_t bits = length - first_bits;
      if (link == entry(kInvalid, 0) || extra_bits(link) < bits) link = entry(kSecondLevel, 0, bits);
    }
    for (uint32_t i = 0; i < first_size; ++i) {
      if (table[i] == entry(kInvalid, 0)) continue;
      const uint32_t level_size = 1u << extra_bits(table[i]);
      if (end + level_size > size) return false;
      table[i] = entry(kSecondLevel, end, extra_bits(table[i])) | first_bits;
      for (uint32_t j = 0; j < level_size; ++j) table[end + j] = entry(kInvalid, 0);
      end += level_size;
    }
  }

  for (int i = 0; i <= kLongestCode; ++i) next_code[i] = first_code[i];
  for (int symbol = 0; symbol < symbols; ++symbol) {
    const int length = lengths[symbol];
    if (!length) continue;
    uint32_t code = reverse(next_code[length]++, length);
    uint32_t* level = table;
    uint32_t level_size = first_size, bits = length;
    if (length > first_bits) {
      const uint32_t link = table[code & (first_size - 1)];
      level += link >> 16;
      level_size = 1u << extra_bits(link);
      bits -= first_bits;
      code >>= first_bits;
    }
    const uint32_t decoded = entry_of(symbol) | bits;
    for (; code < level_size; code += 1u << bits) level[code] = decoded;
  }
  return true;
}

uint64_t load64(const uint8_t* from) {
  uint64_t word;
  __builtin_memcpy(&word, from, 8);
  return word;
}
void store64(uint8_t* to, uint64_t word) { __builtin_memcpy(to, &word, 8); }

struct decoder {
  inflate_stream s;
  inflate_workspace& tables;
  const uint8_t* const history;  // where the output starts
  uint64_t bits = 0;             // input not yet used, lowest bit first
  uint32_t count = 0;            // how many bits of it are valid

  // At least 56 bits, or all that is left.
  void refill() {
    if (s.in_end - s.in >= 8) {
      bits |= load64(s.in) << count;
      s.in += (63 - count) >> 3;
      count |= 56;
      return;
    }
    while (count <= 56 && s.in < s.in_end) {
      bits |= uint64_t{*s.in++} << count;
      count += 8;
    }
  }
  void drop(uint32_t n) {
    bits >>= n;
    count -= n;
  }
  uint32_t take(uint32_t n) {
    const uint32_t value = bits & ((uint64_t{1} << n) - 1);
    drop(n);
    return value;
  }
  bool need(uint32_t n) {
    if (count < n) refill();
    return count >= n;
  }

  // Resolves the next code without using it up.
  template <int kFirstBits>
  uint32_t look_up(const uint32_t* table) const {
    const uint32_t found = table[bits & ((1 << kFirstBits) - 1)];
    if ((found & kKindMask) != kSecondLevel) return found;
    return table[(found >> 16) + (bits >> kFirstBits & ((1u << extra_bits(found)) - 1))] + kFirstBits;
  }
  // What went wrong when a code does not resolve: bits behind the end of the input read as 0.
  inflate_result bad_code() const { return count < kLongestCode ? kInflateTruncated : kInflateCorrupt; }

  inflate_result run();
  inflate_result stored_block();
  inflate_result read_tables();
  void fixed_tables();
  inflate_result compressed_block();
  inflate_result fast_part(bool* end_of_block);
  inflate_result careful_part(bool* end_of_block);
};

inflate_result decoder::run() {
  for (;;) {
    if (!need(3)) return kInflateTruncated;
    const bool last = take(1);
    inflate_result result;
    switch (take(2)) {
      case 0:
        result = stored_block();
        break;
      case 1:
        fixed_tables();
        result = compressed_block();
        break;
      case 2:
        result = read_tables();
        if (result == kInflateDone) result = compressed_block();
        break;
      default:
        return kInflateCorrupt;
    }
    if (result != kInflateDone) return result;
    if (last) {
      s.in -= count / 8;
      return kInflateDone;
    }
  }
}

inflate_result decoder::stored_block() {
  drop(count & 7);
  if (!need(32)) return kInflateTruncated;
  const uint32_t length = take(16);
  if (take(16) != (length ^ 0xffff)) return kInflateCorrupt;
  s.in -= count / 8;
  bits = count = 0;
  if (length > size_t(s.out_end - s.out)) return kInflateCorrupt;
  if (length > size_t(s.in_end - s.in)) return kInflateTruncated;
  // Byte by byte: the input may lie right behind the output, in the same buffer.
  for (uint32_t i = 0; i < length; ++i) *s.out++ = *s.in++;
  return kInflateDone;
}

void decoder::fixed_tables() {
  uint8_t lengths[288];
  for (int i = 0; i < 288; ++i) lengths[i] = i < 144 ? 8 : i < 256 ? 9 : i < 280 ? 7 : 8;
  build_table(tables.literals, sizeof(tables.literals) / 4, tables.kLiteralBits, lengths, 288, literal_entry);
  for (int i = 0; i < 32; ++i) lengths[i] = 5;
  build_table(tables.distances, sizeof(tables.distances) / 4, tables.kDistanceBits, lengths, 32,
              distance_entry);
}

inflate_result decoder::read_tables() {
  if (!need(14)) return kInflateTruncated;
  const int literals = take(5) + 257, distances = take(5) + 1, length_codes = take(4) + 4;
  if (literals > 286 || distances > 30) return kInflateCorrupt;

  static constexpr uint8_t order[19] = {16, 17, 18, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15};
  constexpr int kLengthBits = 7;
  uint8_t lengths[286 + 30] = {};
  for (int i = 0; i < length_codes; ++i) {
    if (!need(3)) return kInflateTruncated;
    lengths[order[i]] = take(3);
  }
  uint32_t length_table[1 << kLengthBits];
  int used = 0;
  for (int i = 0; i < 19; ++i) used += lengths[i] != 0;
  // Unlike the other two, this code has to be complete.
  if (used < 2 || !build_table(length_table, 1 << kLengthBits, kLengthBits, lengths, 19, plain_entry))
    return kInflateCorrupt;

  for (int i = 0; i < literals + distances;) {
    refill();
    const uint32_t found = look_up<kLengthBits>(length_table);
    const uint32_t symbol = found >> 16;
    const uint32_t more = symbol < 16 ? 0 : symbol == 16 ? 2 : symbol == 17 ? 3 : 7;
    if (count < code_length(found) + more) return kInflateTruncated;
    drop(code_length(found));
    if (symbol < 16) {
      lengths[i++] = symbol;
      continue;
    }
    if (symbol == 16 && i == 0) return kInflateCorrupt;
    const uint8_t repeated = symbol == 16 ? lengths[i - 1] : 0;
    int times = take(more) + (symbol == 18 ? 11 : 3);
    if (times > literals + distances - i) return kInflateCorrupt;
    while (times--) lengths[i++] = repeated;
  }
  if (!lengths[256]) return kInflateCorrupt;  // such a block would never end
  return build_table(tables.literals, sizeof(tables.literals) / 4, tables.kLiteralBits, lengths, literals,
                     literal_entry) &&
                 build_table(tables.distances, sizeof(tables.distances) / 4, tables.kDistanceBits,
                             lengths + literals, distances, distance_entry)
             ? kInflateDone
             : kInflateCorrupt;
}

inflate_result decoder::compressed_block() {
  for (bool end_of_block = false; !end_of_block;) {
    inflate_result result = fast_part(&end_of_block);
    if (result == kInflateDone && !end_of_block) result = careful_part(&end_of_block);
    if (result != kInflateDone) return result;
  }
  return kInflateDone;
}

// Runs while 16 bytes of input and a whole match of output have room. The most that is used between two
// refills is a length code with 5 extra bits and a distance code with 13: 48 bits.
inflate_result decoder::fast_part(bool* end_of_block) {
  if (s.in_end - s.in < 16 || s.out_end - s.out < kLongestMatch + 16) return kInflateDone;
  const uint8_t* const in_limit = s.in_end - 16;
  uint8_t* const out_limit = s.out_end - (kLongestMatch + 16);
  const uint32_t *const literals = tables.literals, *const distances = tables.distances;
  constexpr uint32_t kLiteralMask = (1 << inflate_workspace::kLiteralBits) - 1;
  constexpr uint32_t kDistanceMask = (1 << inflate_workspace::kDistanceBits) - 1;

  // Copies, because the compiler must assume that every byte of output overwrites the members.
  const uint8_t* in = s.in;
  uint8_t* out = s.out;
  uint64_t bits = this->bits;
  uint32_t count = this->count;
  const auto refill = [&] {
    bits |= load64(in) << count;
    in += (63 - count) >> 3;
    count |= 56;
  };
  const auto drop = [&](uint32_t n) {
    bits >>= n;
    count -= n;
  };
  const auto value_of = [&](uint32_t entry) {  // with its extra bits
    drop(code_length(entry));
    const uint32_t value = (entry >> 16) + uint32_t(bits & ((1u << extra_bits(entry)) - 1));
    drop(extra_bits(entry));
    return value;
  };

  inflate_result result = kInflateDone;
  while (in < in_limit && out < out_limit) {
    refill();
    uint32_t found = literals[bits & kLiteralMask];
    if (found & kLiteral) {
      drop(code_length(found));
      *out++ = found >> 16;
      found = literals[bits & kLiteralMask];
      if (found & kLiteral) {
        drop(code_length(found));
        *out++ = found >> 16;
        found = literals[bits & kLiteralMask];
        if (found & kLiteral) {
          drop(code_length(found));
          *out++ = found >> 16;
          continue;
        }
      }
      refill();
    }
    if ((found & kKindMask) != kBase) {
      if ((found & kKindMask) == kSecondLevel) {
        drop(inflate_workspace::kLiteralBits);
        found = literals[(found >> 16) + (bits & ((1u << extra_bits(found)) - 1))];
      }
      if (found & kLiteral) {
        drop(code_length(found));
        *out++ = found >> 16;
        continue;
      }
      if ((found & kKindMask) == kEndOfBlock) {
        drop(code_length(found));
        *end_of_block = true;
        break;
      }
      if ((found & kKindMask) != kBase) {
        result = kInflateCorrupt;
        break;
      }
    }
    const uint32_t length = value_of(found);

    found = distances[bits & kDistanceMask];
    if ((found & kKindMask) == kSecondLevel) {
      drop(inflate_workspace::kDistanceBits);
      found = distances[(found >> 16) + (bits & ((1u << extra_bits(found)) - 1))];
    }
    const uint32_t distance = value_of(found);
    if ((found & kKindMask) != kBase || distance > size_t(out - history)) {
      result = kInflateCorrupt;
      break;
    }

    const uint8_t* from = out - distance;
    uint8_t* const end = out + length;
    if (distance >= 8) {
      do {
        store64(out, load64(from));
        out += 8;
        from += 8;
      } while (out < end);
    } else if (distance == 1) {
      const uint64_t word = uint64_t{*from} * 0x0101010101010101;
      for (; out < end; out += 8) store64(out, word);
    } else {
      // Each word is right in its first `distance` bytes.
      for (; out < end; out += distance, from += distance) store64(out, load64(from));
    }
    out = end;
  }
  s.in = in;
  s.out = out;
  this->bits = bits;
  this->count = count;
  return result;
}

// One symbol at a time, with every limit checked, until the fast part may run again.
inflate_result decoder::careful_part(bool* end_of_block) {
  do {
    refill();
    uint32_t found = look_up<inflate_workspace::kLiteralBits>(tables.literals);
    if ((found & kKindMask) == kInvalid) return bad_code();
    if (count < code_length(found) + extra_bits(found)) return kInflateTruncated;
    drop(code_length(found));
    if ((found & kKindMask) == kEndOfBlock) {
      *end_of_block = true;
      return kInflateDone;
    }
    if (found & kLiteral) {
      if (s.out == s.out_end) return kInflateCorrupt;
      *s.out++ = found >> 16;
      continue;
    }
    const uint32_t length = (found >> 16) + take(extra_bits(found));

    found = look_up<inflate_workspace::kDistanceBits>(tables.distances);
    if ((found & kKindMask) == kInvalid) return bad_code();
    if (count < code_length(found) + extra_bits(found)) return kInflateTruncated;
    drop(code_length(found));
    const uint32_t distance = (found >> 16) + take(extra_bits(found));
    if (distance > size_t(s.out - history) || length > size_t(s.out_end - s.out)) return kInflateCorrupt;
    for (uint32_t i = 0; i < length; ++i, ++s.out) *s.out = *(s.out - distance);
  } while (s.in_end - s.in < 16 || s.out_end - s.out < kLongestMatch + 16);
  return kInflateDone;
}

}  // namespace

inflate_result inflate(inflate_stream* stream, inflate_workspace* workspace) {
  decoder d{.s = *stream, .tables = *workspace, .history = stream->out};
  const inflate_result result = d.run();
  *stream = d.s;
  return result;
}

// ---- Checksum -----------------------------------------------------------------------------------

namespace {

// What a byte adds to the sum when so many others follow it.
struct crc_tables {
  uint32_t followed_by[8][256];
};

constexpr crc_tables make_crc_tables() {
  crc_tables tables{};
  for (uint32_t byte = 0; byte < 256; ++byte) {
    uint32_t sum = byte;
    for (auto& table : tables.followed_by) {
      for (int bit = 0; bit < 8; ++bit) sum = sum >> 1 ^ (sum & 1 ? 0xedb88320 : 0);
      table[byte] = sum;
    }
  }
  return tables;
}
constexpr crc_tables kCrc = make_crc_tables();

}  // namespace

uint32_t crc32(const uint8_t* data, const uint8_t* end) {
  uint32_t sum = ~0u;
  for (; end - data >= 8; data += 8) {
    uint64_t word = load64(data) ^ sum;
    sum = 0;
    for (int others = 7; others >= 0; --others, word >>= 8) sum ^= kCrc.followed_by[others][word & 255];
  }
  for (; data < end; ++data) sum = sum >> 8 ^ kCrc.followed_by[0][(sum ^ *data) & 255];
  return ~sum;
}

}  // namespace boot
