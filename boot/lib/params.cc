/*
 * Splits a command line into parameters in place and reads integers, lists and sizes from text.
 * next_param writes terminators into its input, so that text must be writable; its result is where
 * the next call continues. int_option_list drives next_int_option and steers by its return code.
 */
#include "boot/lib/lib.h"

namespace boot {
namespace {

bool is_blank(char c) {
  const uint8_t byte = c;
  return (byte >= '\t' && byte <= '\r') || byte == ' ' || byte == 0xa0;
}

}  // namespace

char* skip_blanks(const char* text) {
  while (is_blank(*text)) ++text;
  return const_cast<char*>(text);
}

// Blanks inside quotes do not end a parameter: `a="b c" d` gives `a` and `b c`, and returns at
// `d`.
char* next_param(char* text, char** param, char** value) {
  const bool quoted = *text == '"';
  if (quoted) ++text;
  char *end = text, *equals = nullptr;
  for (bool inside = quoted; *end && (inside || !is_blank(*end)); ++end) {
    if (*end == '=' && !equals) equals = end;
    if (*end == '"') inside = !inside;
  }

  *param = text;
  *value = nullptr;
  bool value_quoted = false;
  if (equals) {
    *equals = 0;
    *value = equals + 1;
    value_quoted = **value == '"';
    if (value_quoted) ++*value;
  }
  // Taken before the terminator is written; at the end of the text it stays put, so that a further
  // call sees an empty string.
  char* const next = *end ? end + 1 : end;
  *end = 0;
  if ((quoted || value_quoted) && end > text && end[-1] == '"') end[-1] = 0;
  return skip_blanks(next);
}

// Returns 0 for no number, 1 for a number alone, 2 when a comma followed and was consumed, 3 when
// a '-' follows, which is left in place.
int next_int_option(char** text, int* value) {
  if (!*text || !**text) return 0;
  const bool negative = **text == '-';
  char* const digits = *text + negative;
  char* end;
  const int magnitude = int(parse_u64(digits, &end, 0));
  if (end == digits) return 0;
  *value = negative ? -magnitude : magnitude;
  *text = end;
  if (*end == ',') {
    ++*text;
    return 2;
  }
  return *end == '-' ? 3 : 1;
}

// array[0] receives how many numbers were found, so `count` elements hold count - 1 of them:
// "2,5-7" with 8 gives 4, 2, 5, 6, 7. A zero `count` only counts.
char* int_option_list(const char* text, int count, int* array) {
  char* rest = const_cast<char*>(text);
  int64_t stored = 0;
  for (int kind = 2; kind == 2 && (!count || stored < count - 1);) {
    int first, last;
    kind = next_int_option(&rest, &first);
    if (!kind) break;
    last = first;
    if (kind == 3) {
      char* upper = rest + 1;
      kind = next_int_option(&upper, &last);
      if (!kind || last < first) break;
      rest = upper;
    }
    if (!count) {
      stored += int64_t{last} - first + 1;
      continue;
    }
    for (int64_t number = first; number <= last && stored < count - 1; ++number)
      array[++stored] = int(number);
  }
  array[0] = int(stored);
  return rest;
}

// "64K" gives 65536; without digits no suffix is consumed.
uint64_t parse_size(const char* text, char** end) {
  char* rest;
  uint64_t value = parse_u64(text, &rest, 0);
  static const char kSuffixes[] = "KMGTPE";
  for (int i = 0; kSuffixes[i]; ++i) {
    if (rest == text || (*rest & ~0x20) != kSuffixes[i]) continue;
    value <<= 10 * (i + 1);
    ++rest;
    break;
  }
  if (end) *end = rest;
  return value;
}

bool list_has_item(const char* list, const char* item) {
  const size_t length = str_length(item);
  for (;;) {
    const char* comma = str_find_char(list, ',');
    if ((comma ? size_t(comma - list) : str_length(list)) == length && str_compare_n(list, item, length) == 0)
      return true;
    if (!comma) return false;
    list = comma + 1;
  }
}

}  // namespace boot
