// What follows an opcode depends on little more than the opcode itself, so the opcode maps stand here as one
// letter an opcode. Which opcodes exist with a VEX or EVEX prefix is a list of ranges. Both become tables of
// numbers when this file is compiled.
#include "boot/guest/insn.h"

namespace boot {
namespace {

// ---- Attributes of an opcode --------------------------------------------------------------------

enum attribute : uint32_t {
  kPrefixMask = 0xf,
  kOperandSizePrefix = 1,
  kAddressSizePrefix,
  kSegmentPrefix,
  kLockOrRepeatPrefix,
  kRexPrefix,
  kVex2Prefix,
  kVex3Prefix,
  kEvexPrefix,

  kEscapeMask = 0x30,
  kEscape0f = 0x10,
  kEscape0f38 = 0x20,
  kEscape0f3a = 0x30,

  kGroupMask = 0xf00,  // opcodes whose attributes depend on the three middle bits of ModRM
  kTestByte = 0x100,   // f6
  kTest = 0x200,       // f7
  kCallPush = 0x300,   // ff
  kShiftWords = 0x400,
  kShiftDwords = 0x500,
  kShiftQwords = 0x600,
  kFences = 0x700,
  kLowestBits = 0x800,
  kGatherPrefetch = 0x900,

  kImmediateMask = 0x7000,
  kByte = 0x1000,
  kWord = 0x2000,
  kOperandTo4 = 0x3000,    // the operand's size, at most four bytes
  kOperandFull = 0x4000,   // the operand's size
  kFarPointer = 0x5000,    // offset and segment
  kMemoryOffset = 0x6000,  // the address's size
  kSecondByte = 0x8000,    // another byte behind the immediate

  kModrm = 0x10000,
  kDefault64 = 0x20000,  // 8-byte operands in 64-bit mode, unless a prefix asks for 2
  kForced64 = 0x40000,   // 8-byte operands in 64-bit mode
  kVexAccepted = 0x80000,
  kVexNeeded = 0x100000,  // VEX or EVEX
  kEvexNeeded = 0x200000,
};

constexpr char kOneByteMap[] =
    "mmmmbz..mmmmbz.E"  // 00
    "mmmmbz..mmmmbz.."  // 10
    "mmmmbzS.mmmmbzS."  // 20
    "mmmmbzS.mmmmbzS."  // 30
    "RRRRRRRRRRRRRRRR"  // 40
    "qqqqqqqqqqqqqqqq"  // 50
    "..XmSSOAIZiB...."  // 60
    "jjjjjjjjjjjjjjjj"  // 70
    "BZBBmmmmmmmmmmmM"  // 80
    "..........p.qq.."  // 90
    "oooo....bz......"  // a0
    "bbbbbbbbvvvvvvvv"  // b0
    "BBrfWVBZeqw..b.."  // c0
    "mmmmbb..mmmmmmmm"  // d0
    "jjjjbbbbJJpj...."  // e0
    "L.LL..12......m3"  // f0
    ;
constexpr char kTwoByteMap[] =
    "mmmm.........m.B"  // 0f 00
    "mmmmmmmmmmmmmmmm"  // 0f 10
    "mmmm....mmmmmmmm"  // 0f 20
    "........E.E....."  // 0f 30
    "mmmmmmmmmmmmmmmm"  // 0f 40
    "mmmmmmmmmmmmmmmm"  // 0f 50
    "mmmmmmmmmmmmmmmm"  // 0f 60
    "B456mmm.mmmmmmmm"  // 0f 70
    "JJJJJJJJJJJJJJJJ"  // 0f 80
    "mmmmmmmmmmmmmmmm"  // 0f 90
    "qq.mBmmmqq.mBm7m"  // 0f a0
    "mmmmmmmmmmBmmmmm"  // 0f b0
    "mmBmBBBm........"  // 0f c0
    "mmmmmmmmmmmmmmmm"  // 0f d0
    "mmmmmmmmmmmmmmmm"  // 0f e0
    "mmmmmmmmmmmmmmmm"  // 0f f0
    ;

constexpr uint32_t attribute_of_letter(char letter) {
  switch (letter) {
    case 'm':
      return kModrm;
    case 'b':
      return kByte;
    case 'B':
      return kModrm | kByte;
    case 'w':
      return kWord;
    case 'z':
      return kOperandTo4;
    case 'Z':
      return kModrm | kOperandTo4;
    case 'v':
      return kOperandFull;
    case 'o':
      return kMemoryOffset;
    case 'p':
      return kFarPointer;
    case 'e':
      return kWord | kSecondByte;
    case 'q':
      return kDefault64;
    case 'M':
      return kModrm | kDefault64;
    case 'i':
      return kByte | kDefault64;
    case 'I':
      return kOperandTo4 | kDefault64;
    case 'f':
      return kForced64;
    case 'r':
      return kWord | kForced64;
    case 'j':
      return kByte | kForced64;
    case 'J':
      return kOperandTo4 | kForced64;
    case 'O':
      return kOperandSizePrefix;
    case 'A':
      return kAddressSizePrefix;
    case 'S':
      return kSegmentPrefix;
    case 'L':
      return kLockOrRepeatPrefix;
    case 'R':
      return kRexPrefix;
    case 'V':
      return kVex2Prefix | kModrm;
    case 'W':
      return kVex3Prefix | kModrm;
    case 'X':
      return kEvexPrefix | kModrm;
    case '1':
      return kModrm | kTestByte;
    case '2':
      return kModrm | kTest;
    case '3':
      return kModrm | kCallPush;
    case '4':
      return kModrm | kByte | kShiftWords;
    case '5':
      return kModrm | kByte | kShiftDwords;
    case '6':
      return kModrm | kByte | kShiftQwords;
    case '7':
      return kModrm | kFences;
    default:
      return 0;
  }
}

// ---- Opcodes with VEX and EVEX ------------------------------------------------------------------

// Prefixes that select between instructions of one opcode, in the encoding of VEX.pp.
enum mandatory_prefix { kPlain, k66, kF3, kF2 };

enum opcode_map { k0f = 1, k0f38 = 2, k0f3a = 3, kMap5 = 5, kMap6 = 6, kMaps };

// One number for each opcode of a map, four bits for each mandatory prefix.
enum vex_support : uint16_t { kWithoutVex = 1, kWithVex = 2, kWithEvex = 4 };
struct vex_table {
  uint16_t support[kMaps][256];
};

consteval unsigned hex_digit(char c) { return c <= '9' ? c - '0' : c - 'a' + 10; }

// Two digits an opcode, "-" between the ends of a range.
consteval void add_opcodes(vex_table* table, int map, int prefix, const char* ranges, vex_support support) {
  unsigned first = 0;
  for (bool is_end = false; *ranges; ranges += *ranges != 0) {
    const unsigned last = hex_digit(ranges[0]) << 4 | hex_digit(ranges[1]);
    ranges += 2;
    if (!is_end) first = last;
    is_end = *ranges == '-';
    if (is_end) continue;
    for (unsigned opcode = first; opcode <= last; ++opcode)
      table->support[map][opcode] |= support << 4 * prefix;
  }
}

consteval vex_table make_vex_table() {
  struct row {
    int map, prefix;
    const char *without, *vex, *evex;  // evex: those that do not exist with VEX
  };
  constexpr row rows[] = {
      {k0f, kPlain, "00-ff", "10-17 28-29 2b 2e-2f 41-42 44-47 4a-4b 50-5f 77 90-93 98-99 ae c2 c6", "78-79"},
      {k0f, k66, "00-79 7c-ff",
       "10-17 28-29 2b 2e-2f 41-42 44-47 4a-4b 50-51 54-76 7c-7f 90-93 98-99 c2 c4-c6 d0-ef f1-fe", "78-7b"},
      {k0f, kF3, "00-77 7c-ff", "10-12 16 2a 2c-2d 51-53 58-5f 6f-70 7e-7f c2 e6", "78-7b"},
      {k0f, kF2, "00-6e 70-79 7c-7e 80-ff", "10-12 2a 2c-2d 51 58-5a 5c-5f 70 7c-7d 92-93 c2 d0 e6 f0",
       "6f 78-7b 7f"},
      {k0f38, kPlain, "00-0b 1c-1e c8-cd f0-f1 f6 f9 fc", "49 50-51 5e b0 f2-f3 f5 f7", "4e"},
      {k0f38, k66, "00-0b 10 14-15 17 1c-1e 20-25 28-2b 30-35 37-41 80-82 cf db-df f0-f1 f5-f6 f8 fc",
       "00-0f 13 16-1a 1c-1e 20-25 28-41 45-47 49 4b 50-53 58-5a 5e 78-79 8c 8e 90-93 96-9f a6-b1 b4-bf cf "
       "db-ef f7",
       "10-12 14-15 1b 1f 26-27 42-44 4c-4f 54-55 5b 62-66 70-73 75-77 7a-7f 83 88-8b 8d 8f a0-a3 c4 c6-c8 "
       "ca-cd"},
      {k0f38, kF3, "d8 dc-df f6 f8 fa-fc", "4b 50-51 5c 5e 72 b0-b1 f5 f7", "10-15 20-2a 30-35 38-3a 4e 52"},
      {k0f38, kF2, "f0-f1 f8 fc", "49 4b 50-51 5c 5e b0 f5-f7", "4e 52-53 68 72 9a-9b aa-ab"},
      {k0f3a, kPlain, "0f cc", "", "08 0a 26-27 42 56-57 66-67 70 72 c2"},
      {k0f3a, k66, "08-0f 14-17 20-22 40-42 44 60-63 ce-cf df",
       "00-02 04-06 08-0f 14-19 1d 20-22 30-33 38-39 40-42 44 46 48-4c 5c-63 68-6f 78-7f ce-cf df",
       "03 1a-1b 1e-1f 23 25-27 3a-3b 3e-3f 43 50-51 54-57 66-67 70-73"},
      {k0f3a, kF3, "", "", "42 70 72 c2"},
      {k0f3a, kF2, "", "f0", "42 70 72"},
      {kMap5, kPlain, "", "", "1d 2e-2f 51 58-5f 78-79 7c-7d"},
      {kMap5, k66, "", "", "1d 5a-5b 6e 78-7e"},
      {kMap5, kF3, "", "", "10-11 2a 2c-2d 51 58-5f 78-79 7b 7d"},
      {kMap5, kF2, "", "", "5a 7a 7d"},
      {kMap6, kPlain, "", "", "13"},
      {kMap6, k66, "", "", "13 2c-2d 42-43 4c-4f 96-9f a6-af b6-bf"},
      {kMap6, kF3, "", "", "56-57 d6-d7"},
      {kMap6, kF2, "", "", "56-57 d6-d7"},
  };
  vex_table table{};
  for (const row& r : rows) {
    add_opcodes(&table, r.map, r.prefix, r.without, kWithoutVex);
    add_opcodes(&table, r.map, r.prefix, r.vex, kWithVex);
    add_opcodes(&table, r.map, r.prefix, r.evex, kWithEvex);
  }
  return table;
}

constexpr vex_table kVexTable = make_vex_table();

// ---- Look-ups -----------------------------------------------------------------------------------

uint32_t opcode_attribute(uint8_t opcode) {
  return opcode == 0x0f ? uint32_t{kEscape0f} : attribute_of_letter(kOneByteMap[opcode]);
}

// Without the question whether the opcode exists.
uint32_t map_attribute(unsigned map, uint8_t opcode) {
  if (map == k0f) {
    if (opcode == 0x38) return kEscape0f38;
    if (opcode == 0x3a) return kEscape0f3a;
    return attribute_of_letter(kTwoByteMap[opcode]);
  }
  if (map == k0f38 && opcode == 0xf3) return kModrm | kLowestBits;
  if (map == k0f38 && (opcode == 0xc6 || opcode == 0xc7)) return kModrm | kGatherPrefetch;
  return map == k0f3a ? kModrm | kByte : uint32_t{kModrm};
}

uint32_t vex_support_of(unsigned map, unsigned prefix, uint8_t opcode) {
  return map < kMaps ? kVexTable.support[map][opcode] >> 4 * prefix & 0xf : 0;
}

uint32_t escape_attribute(uint8_t opcode, unsigned last_prefix, uint32_t escape) {
  const unsigned map = (escape & kEscapeMask) / kEscape0f;
  const uint32_t support = vex_support_of(map, last_prefix, opcode);
  uint32_t result = map_attribute(map, opcode);
  if (support && !(support & kWithoutVex)) result |= kVexNeeded;
  // The one opcode with two immediates, which its EVEX form does not have: bit-field moves.
  if (map == k0f && opcode == 0x78 && (last_prefix == k66 || last_prefix == kF2))
    result |= kByte | kSecondByte;
  return result;
}

uint32_t vex_attribute(uint8_t opcode, unsigned map, unsigned prefix) {
  const uint32_t support = vex_support_of(map, prefix, opcode);
  if (!(support & (kWithVex | kWithEvex))) return 0;
  return map_attribute(map, opcode) | kVexAccepted | (support & kWithVex ? 0 : uint32_t{kEvexNeeded});
}

uint32_t group_attribute(uint8_t modrm, uint32_t attributes) {
  const unsigned member = modrm >> 3 & 7;
  const auto with_vex = [&](uint8_t members) {
    return (attributes & ~kVexAccepted) | (members >> member & 1 ? uint32_t{kVexAccepted} : 0);
  };
  switch (attributes & kGroupMask) {
    case kTestByte:
      return attributes | (member < 2 ? uint32_t{kByte} : 0);
    case kTest:
      return attributes | (member < 2 ? uint32_t{kOperandTo4} : 0);
    case kCallPush:
      return attributes | (member == 2 || member == 4 ? uint32_t{kForced64}
                           : member == 6              ? uint32_t{kDefault64}
                                                      : 0);
    case kShiftWords:
      return with_vex(0b01010100);
    case kShiftDwords:
      return with_vex(0b01010111);
    case kShiftQwords:
      return with_vex(0b11001100);
    case kFences:
      return with_vex(0b00001100);
    case kLowestBits:
      return with_vex(0b00001110);
    case kGatherPrefetch:
      return with_vex(0b01100110);
    default:
      return attributes;
  }
}

// ---- Reading ------------------------------------------------------------------------------------

// The next bytes as a signed number.
template <typename Number>
int take(decoded_insn* insn, insn_field* field) {
  if (insn->end - insn->next < int(sizeof(Number))) return kErrNoData;
  Number number;
  __builtin_memcpy(&number, insn->next, sizeof(number));
  insn->next += sizeof(number);
  field->value = uint32_t(int32_t(number));
  field->count = sizeof(number);
  return 0;
}

int take_byte(decoded_insn* insn, uint8_t* byte) {
  if (insn->next == insn->end) return kErrNoData;
  *byte = *insn->next++;
  return 0;
}

int take_signed(decoded_insn* insn, insn_field* field, int size) {
  switch (size) {
    case 1:
      return take<int8_t>(insn, field);
    case 2:
      return take<int16_t>(insn, field);
    default:
      return take<int32_t>(insn, field);
  }
}

// 2, 4 or 8 bytes, the upper half of 8 in the second immediate.
int take_halves(decoded_insn* insn, int size) {
  if (int error = take_signed(insn, &insn->immediate, size)) return error;
  return size == 8 ? take<int32_t>(insn, &insn->immediate2) : 0;
}

bool is_legacy_prefix(uint32_t attributes) {
  const uint32_t kind = attributes & kPrefixMask;
  return kind >= kOperandSizePrefix && kind <= kLockOrRepeatPrefix;
}

void skip_emulation_marker(decoded_insn* insn) {
  static constexpr uint8_t kMarkers[2][5] = {{0x0f, 0x0b, 'k', 'v', 'm'}, {0x0f, 0x0b, 'x', 'e', 'n'}};
  for (const auto& marker : kMarkers) {
    if (insn->end - insn->next < int(sizeof(marker)) || mem_equal(insn->next, marker, sizeof(marker)))
      continue;
    insn->emulate_prefix = sizeof(marker);
    insn->next += sizeof(marker);
    return;
  }
}

void apply_size_prefix(decoded_insn* insn, uint32_t kind) {
  if (kind == kOperandSizePrefix) insn->operand_size ^= 4 ^ 2;
  if (kind == kAddressSizePrefix) insn->address_size ^= insn->is_64bit ? 8 ^ 4 : 4 ^ 2;
}

void take_legacy_prefixes(decoded_insn* insn) {
  insn_field& prefixes = insn->prefixes;
  int distinct = 0, last = -1;
  for (; insn->next < insn->end; ++insn->next, ++prefixes.count) {
    const uint8_t byte = *insn->next;
    const uint32_t attributes = opcode_attribute(byte);
    if (!is_legacy_prefix(attributes)) break;
    int known = 0;
    while (known < distinct && prefixes.bytes[known] != byte) ++known;
    if (known == 4) break;
    if (known == distinct) {
      prefixes.bytes[distinct++] = byte;
      apply_size_prefix(insn, attributes & kPrefixMask);
    }
    last = known;
  }
  if (last < 0) return;
  const uint8_t byte = prefixes.bytes[last];
  prefixes.bytes[last] = prefixes.bytes[3];
  prefixes.bytes[3] = byte;
}

int take_vex(decoded_insn* insn) {
  if (insn->next == insn->end) return 0;
  const uint32_t kind = opcode_attribute(*insn->next) & kPrefixMask;
  if (kind < kVex2Prefix) return 0;
  if (!insn->is_64bit) {  // LES, LDS and BOUND, which take memory operands only
    if (insn->end - insn->next < 2) return kErrNoData;
    if (insn->next[1] >> 6 != 3) return 0;
  }
  const int count = kind == kVex2Prefix ? 2 : kind == kVex3Prefix ? 3 : 4;
  for (int i = 0; i < count; ++i)
    if (int error = take_byte(insn, &insn->vex.bytes[i])) return error;
  insn->vex.count = count;
  if (kind == kVex2Prefix) {
    insn->vex.bytes[2] = insn->vex.bytes[1] & 0x7f;  // the third byte of the long form, with W clear
  } else if (insn->is_64bit && insn->vex.bytes[2] & 0x80) {
    insn->operand_size = 8;
  }
  return 0;
}

unsigned vex_map(const insn_field& vex) {
  return vex.count == 2 ? unsigned{k0f} : vex.bytes[1] & (vex.count == 3 ? 31u : 7u);
}

unsigned last_mandatory_prefix(const decoded_insn& insn) {
  switch (insn.prefixes.bytes[3]) {
    case 0x66:
      return k66;
    case 0xf3:
      return kF3;
    case 0xf2:
      return kF2;
    default:
      return kPlain;
  }
}

int displacement_size(const decoded_insn& insn) {
  const unsigned mod = insn.modrm.value >> 6, rm = insn.modrm.value & 7;
  if (!insn.modrm.count || mod == 3) return 0;
  if (mod == 1) return 1;
  if (insn.address_size == 2) return mod == 2 || rm == 6 ? 2 : 0;
  const unsigned base = insn.sib.count ? insn.sib.value & 7 : rm;
  return mod == 2 || base == 5 ? 4 : 0;
}

}  // namespace

void decoder_init(decoded_insn* insn, const void* buffer, int length, bool is_64bit) {
  mem_fill(insn, 0, sizeof(*insn));
  insn->start = insn->next = static_cast<const uint8_t*>(buffer);
  insn->end = insn->start + (length < 15 ? length : 15);
  insn->is_64bit = is_64bit;
  insn->operand_size = 4;
  insn->address_size = is_64bit ? 8 : 4;
}

int decode_prefixes(decoded_insn* insn) {
  if (insn->prefixes.got) return 0;
  skip_emulation_marker(insn);
  take_legacy_prefixes(insn);
  if (insn->is_64bit && insn->next < insn->end &&
      (opcode_attribute(*insn->next) & kPrefixMask) == kRexPrefix) {
    insn->rex.value = *insn->next++;
    insn->rex.count = 1;
    if (insn->rex.value & 8) insn->operand_size = 8;
  }
  if (int error = take_vex(insn)) return error;
  insn->prefixes.got = insn->rex.got = insn->vex.got = true;
  return 0;
}

int decode_opcode(decoded_insn* insn) {
  if (insn->opcode.got) return 0;
  if (int error = decode_prefixes(insn)) return error;
  insn_field& opcode = insn->opcode;
  if (int error = take_byte(insn, &opcode.bytes[0])) return error;
  opcode.count = 1;
  if (insn->vex.count) {
    insn->attributes = vex_attribute(opcode.bytes[0], vex_map(insn->vex), insn->vex.bytes[2] & 3);
    if (!(insn->attributes & kVexAccepted)) return kErrInvalid;
    if (insn->attributes & kEvexNeeded && insn->vex.count != 4) return kErrInvalid;
  } else {
    insn->attributes = opcode_attribute(opcode.bytes[0]);
    while (insn->attributes & kEscapeMask) {
      uint8_t& next = opcode.bytes[opcode.count];
      if (int error = take_byte(insn, &next)) return error;
      ++opcode.count;
      insn->attributes = escape_attribute(next, last_mandatory_prefix(*insn), insn->attributes);
    }
    if (insn->attributes & kVexNeeded) return kErrInvalid;
  }
  opcode.got = true;
  return 0;
}

int decode_modrm(decoded_insn* insn) {
  if (insn->modrm.got) return 0;
  if (int error = decode_opcode(insn)) return error;
  if (insn->attributes & kModrm) {
    if (int error = take_byte(insn, &insn->modrm.bytes[0])) return error;
    insn->modrm.count = 1;
    insn->attributes = group_attribute(insn->modrm.bytes[0], insn->attributes);
    if (insn->vex.count && !(insn->attributes & kVexAccepted)) return kErrInvalid;
  }
  if (insn->is_64bit) {
    if (insn->attributes & kForced64) insn->operand_size = 8;
    if (insn->attributes & kDefault64 && insn->operand_size == 4) insn->operand_size = 8;
  }
  insn->modrm.got = true;
  return 0;
}

int decode_sib(decoded_insn* insn) {
  if (insn->sib.got) return 0;
  if (int error = decode_modrm(insn)) return error;
  const uint32_t modrm = insn->modrm.value;
  if (insn->modrm.count && insn->address_size != 2 && modrm >> 6 != 3 && (modrm & 7) == 4) {
    if (int error = take_byte(insn, &insn->sib.bytes[0])) return error;
    insn->sib.count = 1;
  }
  insn->sib.got = true;
  return 0;
}

int decode_displacement(decoded_insn* insn) {
  if (insn->displacement.got) return 0;
  if (int error = decode_sib(insn)) return error;
  if (const int size = displacement_size(*insn))
    if (int error = take_signed(insn, &insn->displacement, size)) return error;
  insn->displacement.got = true;
  return 0;
}

static int take_immediate(decoded_insn* insn) {
  const int size = insn->operand_size;
  switch (insn->attributes & kImmediateMask) {
    case kByte:
      return take<int8_t>(insn, &insn->immediate);
    case kWord:
      return take<int16_t>(insn, &insn->immediate);
    case kOperandTo4:
      return take_signed(insn, &insn->immediate, size == 2 ? 2 : 4);
    case kOperandFull:
      return take_halves(insn, size);
    case kMemoryOffset:
      return take_halves(insn, insn->address_size);
    case kFarPointer:
      if (size == 8) return kErrNoData;
      if (int error = take_signed(insn, &insn->immediate, size)) return error;
      return take<int16_t>(insn, &insn->immediate2);
    default:
      return 0;
  }
}

int decode_immediate(decoded_insn* insn) {
  if (insn->immediate.got) return 0;
  if (int error = decode_displacement(insn)) return error;
  if (int error = take_immediate(insn)) return error;
  if (insn->attributes & kSecondByte)
    if (int error = take<int8_t>(insn, &insn->immediate2)) return error;
  insn->immediate.got = insn->immediate2.got = true;
  return 0;
}

int decode_length(decoded_insn* insn) {
  if (insn->length) return 0;
  if (int error = decode_immediate(insn)) return error;
  insn->length = insn->next - insn->start;
  return 0;
}

int decode_instruction(decoded_insn* insn, const void* buffer, int length, int mode) {
  decoder_init(insn, buffer, length, mode == 1);
  return decode_length(insn);
}

bool has_rep_prefix(const decoded_insn* insn) {
  for (uint8_t prefix : insn->prefixes.bytes)
    if (prefix == 0xf2 || prefix == 0xf3) return true;
  return false;
}

bool is_rip_relative(decoded_insn* insn) {
  return insn->is_64bit && decode_modrm(insn) == 0 && insn->modrm.count && (insn->modrm.value & 0xc7) == 5;
}

}  // namespace boot
