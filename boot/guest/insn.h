// Decodes one x86 instruction from a byte buffer: length, prefixes, opcode, ModRM, SIB, displacement,
// immediates, operand and address size. Driven by attribute tables made from the published opcode map; never
// touches operands.
#pragma once

#include "boot/lib/lib.h"

namespace boot {

struct insn_field {
  union {
    uint32_t value;
    uint8_t bytes[4];
  };
  bool got;
  uint8_t count;  // bytes in the instruction
};

struct decoded_insn {
  insn_field prefixes;  // up to four distinct legacy prefixes, the last one in bytes[3]
  insn_field rex, vex, opcode, modrm, sib, displacement, immediate, immediate2;
  int emulate_prefix;  // bytes of a forced-emulation marker
  uint32_t attributes;
  uint8_t operand_size, address_size;
  uint8_t length;
  bool is_64bit;
  const uint8_t *start, *end, *next;
};

void decoder_init(decoded_insn* insn, const void* buffer, int length, bool is_64bit);
// Each decodes the earlier parts that it needs. 0, kErrInvalid, or kErrNoData when the buffer ends too early.
int decode_prefixes(decoded_insn* insn);
int decode_opcode(decoded_insn* insn);
int decode_modrm(decoded_insn* insn);
int decode_sib(decoded_insn* insn);
int decode_displacement(decoded_insn* insn);
int decode_immediate(decoded_insn* insn);
int decode_length(decoded_insn* insn);
int decode_instruction(decoded_insn* insn, const void* buffer, int length, int mode);  // mode 1: 64-bit
bool has_rep_prefix(const decoded_insn* insn);
bool is_rip_relative(decoded_insn* insn);

}  // namespace boot
