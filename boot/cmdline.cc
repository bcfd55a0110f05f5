#include "boot/lib.h"

namespace boot {

uint64_t command_line_address() { return 0; }
int find_option_value(const char*, char*, int) { return -1; }
int find_option_value_at(uint64_t, const char*, char*, int) { return -1; }
int find_option_word(const char*) { return -1; }
int find_option_word_at(uint64_t, const char*) { return -1; }

}  // namespace boot
