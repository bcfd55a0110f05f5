/*
 * Option helpers that parse nothing: text comes back unmoved, other results are zero or false, and
 * output arguments are left unwritten.
 */
#include "boot/lib.h"

namespace boot {

char* next_param(char* text, char**, char**) { return text; }
char* skip_blanks(const char* text) { return const_cast<char*>(text); }
int next_int_option(char**, int*) { return 0; }
char* int_option_list(const char* text, int, int*) { return const_cast<char*>(text); }
uint64_t parse_size(const char*, char**) { return 0; }
bool list_has_item(const char*, const char*) { return false; }

}  // namespace boot
