/*
 * Holds the instruction decoder to known answers in three ways. A table of short byte strings
 * gives the expected fields or error for each, in 64-bit and in 32-bit code. A second test looks
 * at prefixes, address size and RIP-relative addressing through the single query functions. The
 * last runs objdump over the C and C++ libraries that the test itself has loaded and compares the
 * length of each listed instruction, so it needs objdump on the path.
 */
#include "boot/guest/insn.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cinttypes>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <string>
#include <vector>

namespace boot {
namespace {

using Bytes = std::vector<uint8_t>;

// One byte string and what must come of it. Left-out members mean a 4-byte operand, zero
// immediates and displacement, and 64-bit code; with an error as the result the other members are
// not looked at.
struct Case {
  Bytes bytes;
  int result;
  int length = 0, operand_size = 4;
  uint32_t immediate = 0, immediate2 = 0, displacement = 0;
  int mode = 1;
};

TEST(Decoder, FieldsAndErrors) {
  // Traced for the first row: two 0x66 prefixes, opcode 0xe5 and one immediate byte make length 4,
  // the prefix makes the operand 2 bytes, and the immediate is 0x40.
  const Case cases[] = {
      {{0x66, 0x66, 0xe5, 0x40}, 0, 4, 2, 0x40},
      {{0x0f, 0x01, 0xf9}, 0, 3},                                                // rdtscp
      {{0xf3, 0x6e}, 0, 2},                                                      // rep outsb
      {{0xe4}, kErrNoData},                                                      // in al, and no port
      {{0xe4, 0xa1}, 0, 2, 4, 0xffffffa1},                                       // sign-extended
      {{0x48, 0xb8, 1, 2, 3, 4, 5, 6, 7, 8}, 0, 10, 8, 0x04030201, 0x08070605},  // mov rax, imm64
      {{0x66, 0xb8, 1, 2}, 0, 4, 2, 0x0201},
      {{0x67, 0xa1, 1, 2, 3, 4}, 0, 6, 4, 0x04030201},  // mov eax, [moffs32]
      {{0xa1, 1, 2, 3, 4, 5, 6, 7, 8}, 0, 9, 4, 0x04030201, 0x08070605},
      {{0xc8, 0x10, 0, 3}, 0, 4, 4, 0x10, 3},       // enter
      {{0x66, 0x68, 0x34, 0x12}, 0, 4, 2, 0x1234},  // a 2-byte push
      {{0x68, 1, 0, 0, 0}, 0, 5, 8, 1},
      {{0x66, 0xe8, 1, 0, 0, 0}, 0, 6, 8, 1},  // near branches have no 2-byte form
      {{0xf6, 0xc0, 1}, 0, 3, 4, 1},           // test al, 1
      {{0xf6, 0xd0}, 0, 2},                    // not al
      {{0x8b, 0x84, 0x24, 0, 1, 0, 0}, 0, 7, 4, 0, 0, 0x100},
      {{0x8b, 0x04, 0x25, 0, 1, 0, 0}, 0, 7, 4, 0, 0, 0x100},
      {{0x8b, 0x44, 0x24, 0xff}, 0, 4, 4, 0, 0, 0xffffffff},
      {{0x0f, 0x0b, 'k', 'v', 'm', 0x0f, 0xa2}, 0, 7},
      {{0xc5, 0xf8, 0x77}, 0, 3},                     // vzeroupper
      {{0xc5, 0xf8, 0xa2}, kErrInvalid},              // no cpuid with VEX
      {{0xc5, 0xf1, 0x71, 0xc0, 1}, kErrInvalid},     // of this group VEX takes /2, /4 and /6
      {{0xc5, 0xf1, 0x71, 0xd0, 1}, 0, 5, 4, 1},      // vpsrlw
      {{0x66, 0x0f, 0x38, 0x58, 0xc0}, kErrInvalid},  // vpbroadcastd without VEX
      {{0xc4, 0xe2, 0x79, 0x1f, 0xc0}, kErrInvalid},  // vpabsq without EVEX
      {{0x62, 0xf2, 0xfd, 0x08, 0x1f, 0xc0}, 0, 6, 8},
      {{0xc4, 0xe2}, kErrNoData},
      {{}, kErrNoData},
      {Bytes(15, 0x66), kErrNoData},
      {{0x2e, 0x2e, 0x2e, 0x2e, 0x2e, 0x2e, 0x2e, 0x2e, 0x2e, 0x2e, 0x2e, 0x05, 1, 2, 3, 4},
       kErrNoData},  // 16 bytes
      // 32-bit code
      {{0xc5, 0x01}, 0, 2, 4, 0, 0, 0, 0},                            // lds
      {{0xc5, 0xf8, 0x77}, 0, 3, 4, 0, 0, 0, 0},                      // vzeroupper
      {{0x62, 0x45, 0x08}, 0, 3, 4, 0, 0, 8, 0},                      // bound
      {{0x9a, 1, 2, 3, 4, 5, 6}, 0, 7, 4, 0x04030201, 0x0605, 0, 0},  // call far
      {{0x66, 0x9a, 1, 2, 3, 4}, 0, 6, 2, 0x0201, 0x0403, 0, 0},
      {{0x48}, 0, 1, 4, 0, 0, 0, 0},                               // dec eax
      {{0x67, 0x8b, 0x06, 0x34, 0x12}, 0, 5, 4, 0, 0, 0x1234, 0},  // 2-byte addressing
      {{0x67, 0x8b, 0x44, 0x01}, 0, 4, 4, 0, 0, 1, 0},
  };
  for (const Case& c : cases) {
    decoded_insn insn;
    const std::string text = testing::PrintToString(c.bytes);
    // A wrong result stops the test here, because the fields below mean something only after a
    // successful decode.
    ASSERT_EQ(decode_instruction(&insn, c.bytes.data(), c.bytes.size(), c.mode), c.result) << text;
    if (c.result) continue;
    EXPECT_EQ(insn.length, c.length) << text;
    EXPECT_EQ(insn.operand_size, c.operand_size) << text;
    EXPECT_EQ(insn.immediate.value, c.immediate) << text;
    EXPECT_EQ(insn.immediate2.value, c.immediate2) << text;
    EXPECT_EQ(insn.displacement.value, c.displacement) << text;
  }
}

TEST(Decoder, PrefixesAndAddressing) {
  decoded_insn insn;
  // 0x66 stands here twice. The count is of bytes in the instruction, so it is 4 although only
  // three prefixes differ, and the later 0x66 is the one that ends up in bytes[3].
  const uint8_t rep_outs[] = {0xf3, 0x66, 0x67, 0x66, 0x6f};
  ASSERT_EQ(decode_instruction(&insn, rep_outs, sizeof(rep_outs), 1), 0);
  EXPECT_TRUE(has_rep_prefix(&insn));
  EXPECT_EQ(insn.prefixes.count, 4);
  EXPECT_EQ(insn.prefixes.bytes[3], 0x66);
  EXPECT_EQ(insn.address_size, 4);
  EXPECT_EQ(insn.operand_size, 2);

  // ModRM 0x05 with a 4-byte displacement is relative to RIP in 64-bit code but a plain address in
  // 32-bit code. The second round starts one byte later, since 0x48 would be an instruction of its
  // own there.
  const uint8_t load[] = {0x48, 0x8b, 0x05, 0, 0, 0, 0};
  decoder_init(&insn, load, sizeof(load), true);
  EXPECT_TRUE(is_rip_relative(&insn));
  EXPECT_FALSE(has_rep_prefix(&insn));
  decoder_init(&insn, load + 1, sizeof(load) - 1, false);
  EXPECT_FALSE(is_rip_relative(&insn));
}

// RTLD_NOLOAD only finds a library that is already in the process, and dladdr names the file that
// the symbol came from. The listing is thus of the very library in use, with symbolic links
// resolved.
std::string file_of(const char* library, const char* symbol) {
  Dl_info info{};
  void* loaded = dlopen(library, RTLD_NOW | RTLD_NOLOAD);
  dladdr(dlsym(loaded, symbol), &info);
  return std::filesystem::canonical(info.dli_fname);
}

// Every instruction of the C and C++ libraries, which hold hand-written code for all generations of
// processors.
TEST(Decoder, LengthsAgreeWithTheDisassembler) {
  int checked = 0, with_vex = 0;
  for (const std::string& file :
       {file_of("libc.so.6", "fprintf"), file_of("libstdc++.so.6", "__cxa_throw")}) {
    // With -w all bytes of a long instruction stay on one line; otherwise they would wrap and give
    // a length that is too short.
    FILE* listing = popen(("objdump -d -w '" + file + "'").c_str(), "r");
    ASSERT_NE(listing, nullptr);
    char line[512];
    while (fgets(line, sizeof(line), listing)) {
      // The first tab stands between the address and the bytes; headings and blank lines have
      // none.
      char* at = strchr(line, '\t');
      if (!at || strstr(line, "(bad)")) continue;
      uint8_t bytes[16] = {};
      int length = 0, used;
      unsigned byte;
      // The blank after each byte matters: %2x skips white space, so after the last byte it could
      // take the "ad" of "add" for 0xad, but the "d" that follows ends the loop.
      for (++at; length < 15 && sscanf(at, "%2x%n", &byte, &used) == 1 && at[used] == ' '; at += used + 1)
        bytes[length++] = byte;
      // A lone prefix that the disassembler could not place is printed as an instruction of its own.
      if (!length || (length == 1 && strchr("\x26\x2e\x36\x3e\x64\x65\x66\x67\xf0\xf2\xf3", bytes[0])))
        continue;
      decoded_insn insn;
      // The whole zero-filled buffer is passed, not just the listed bytes, so the decoder has to
      // find the end by itself.
      ASSERT_EQ(decode_instruction(&insn, bytes, sizeof(bytes), 1), 0) << line;
      ASSERT_EQ(insn.length, length) << line;
      ++checked;
      with_vex += insn.vex.count != 0;
    }
    // The exit status shows a listing that broke off or an objdump that could not run.
    ASSERT_EQ(pclose(listing), 0) << "objdump " << file;
  }
  // Without these lower bounds an empty or unreadable listing would pass as full agreement.
  EXPECT_GT(checked, 300'000);
  EXPECT_GT(with_vex, 5'000);
}

}  // namespace
}  // namespace boot
