/*
 * Decodes nothing: every call returns kErrInvalid and leaves the output untouched.
 */
#include "boot/insn.h"

namespace boot {

int decode_instruction(decoded_insn*, const void*, int, int) { return kErrInvalid; }

}  // namespace boot
