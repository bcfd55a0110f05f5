/*
 * Formats text in the manner of printf without a C library, with UTF-16 arguments turned into
 * UTF-8. efi_vsnprintf copies plain characters and passes each conversion to convert, which reads
 * flags, width, precision and size before it takes the argument. Numbers and texts then go through
 * put_number and put_text into one bounded_output. That keeps counting after the buffer is full,
 * so the result is the length that the whole text would need.
 */
#include "boot/lib/lib.h"

namespace boot {
namespace {

enum format_flag {
  ZEROPAD = 1,
  SIGN = 2,
  PLUS = 4,
  SPACE = 8,
  LEFT = 16,
  SMALL = 32,  // lower-case digits; the bit that makes an ASCII letter lower-case
  SPECIAL = 64,
  WIDE = 128,
};

// Marks a precision that was not given, which differs from a precision of 0.
constexpr int kUnset = -1;

struct conversion {
  int flags = 0, width = 0, precision = kUnset;
};

// Counts everything, stores what fits in front of the final 0.
struct bounded_output {
  char* buffer;
  size_t size, position = 0;

  void put(char c) {
    // The last byte is kept for the final 0, while the position advances even if nothing is
    // stored.
    if (position + 1 < size) buffer[position] = c;
    ++position;
  }
  void repeat(char c, int count) {
    while (count-- > 0) put(c);
  }
  void finish() {
    // Cut text ends at size - 1: with 10 characters for 8 bytes the 0 goes to index 7. A size of 0
    // writes nothing.
    if (size) buffer[position < size ? position : size - 1] = 0;
  }
};

uint32_t utf8_size(uint32_t code_point) {
  return code_point < 0x80 ? 1 : code_point < 0x800 ? 2 : code_point < 0x10000 ? 3 : 4;
}

// Surrogates of one kind share their top six bits, so one comparison covers 0xd800 to 0xdbff, and
// the next function covers 0xdc00 to 0xdfff.
bool is_high_surrogate(uint32_t unit) { return unit >> 10 == 0xd800 >> 10; }
bool is_low_surrogate(uint32_t unit) { return unit >> 10 == 0xdc00 >> 10; }

// Takes one character; half a surrogate pair gives U+FFFD.
uint32_t next_utf16(const uint16_t** text) {
  const uint32_t unit = *(*text)++;
  // The unit after a high surrogate is looked at but taken only if it completes the pair, so a
  // final 0 stays in place for the caller. 0xd83d 0xde00 gives 0x10000 + 0xf400 + 0x200 = 0x1f600.
  if (is_high_surrogate(unit) && is_low_surrogate(**text))
    return 0x10000 + ((unit - 0xd800) << 10) + (*(*text)++ - 0xdc00);
  return is_high_surrogate(unit) || is_low_surrogate(unit) ? 0xfffd : unit;
}

// UTF-8 bytes of the whole characters that fit into `limit` of them.
int utf8_length_of_utf16(const uint16_t* text, int limit) {
  int length = 0;
  while ((limit == kUnset || length < limit) && *text) {
    const bool high = is_high_surrogate(*text);
    const int size = utf8_size(next_utf16(&text));
    // Stops before a character that would pass the limit. A lone high surrogate whose 3-byte
    // replacement would end exactly at the limit is left out as well.
    if (limit != kUnset && (length + size > limit || (high && length + 3 == limit))) break;
    length += size;
  }
  return length;
}

// `length` must come from utf8_length_of_utf16, so that it falls on the end of a character.
void put_utf16(bounded_output* out, const uint16_t* text, int length) {
  for (int done = 0; done < length;) {
    const uint32_t c = next_utf16(&text), size = utf8_size(c);
    done += size;
    if (out->position + size >= out->size) {  // never half a character
      // Ends the text before the character that does not fit. With 4 bytes and position 2, a
      // 3-byte character puts the 0 at index 2 and moves the position to 5, so later characters do
      // not fit either.
      if (out->position < out->size) out->buffer[out->position] = 0;
      out->position += size;
      continue;
    }
    static const uint8_t kLead[] = {0, 0, 0xc0, 0xe0, 0xf0};
    // The lead byte takes the top bits and each following byte six more: U+20AC becomes e2 82 ac.
    out->put(kLead[size] | c >> 6 * (size - 1));
    for (int shift = 6 * (int(size) - 2); shift >= 0; shift -= 6) out->put(0x80 | (c >> shift & 0x3f));
  }
}

// The digit writers work from the last digit to the first and return where the first one stands; 0 has no
// digits.

// Divides by multiplying, in groups of four digits. Each row holds one group of 2^0, 2^16, 2^32 and 2^48, the
// lowest group first; every sum stays within the range in which the reciprocals are exact.
char* format_decimal(char* end, uint64_t value) {
  // For 65537 the 16-bit parts are 1 and 1. The first row gives 1 + 5536 = 5537, the second 6, and
  // together they read 6|5537. The last row has no powers and takes only the carry; five groups
  // make the 20 digits that 64 bits can need.
  static const uint16_t kPowers[5][4] = {
      {1, 5536, 7296, 656}, {0, 6, 9496, 7671}, {0, 0, 42, 4749}, {0, 0, 0, 281}};
  uint32_t sum = 0;
  char* digit = end;
  for (const auto& power : kPowers) {
    for (int i = 0; i < 4; ++i) sum += power[i] * uint32_t(value >> 16 * i & 0xffff);
    // Multiplying and shifting divides by 10000 here, and by 10 in the loop below. The quotient is
    // the carry into the next group.
    const uint32_t next = uint64_t{sum} * 0x346dc5d7 >> 43;
    uint32_t group = sum - next * 10000;
    for (int i = 0; i < 4; ++i) {
      const uint32_t tenth = group * 0xccd >> 15;
      *--digit = '0' + (group - tenth * 10);
      group = tenth;
    }
    sum = next;
  }
  while (digit < end && *digit == '0') ++digit;
  return digit;
}

// Takes 3 bits a digit for octal and 4 for hexadecimal. With `letter_case` 32, 'A' (0x41) becomes
// 'a' (0x61); 0 leaves capitals.
char* format_by_shifting(char* end, uint64_t value, int bits, int letter_case) {
  for (; value; value >>= bits) {
    const uint32_t digit = value & ((1u << bits) - 1);
    *--end = digit < 10 ? '0' + digit : ('A' + digit - 10) | letter_case;
  }
  return end;
}

void put_number(bounded_output* out, conversion c, uint64_t value, int base) {
  char sign = 0;
  if (c.flags & SIGN) {
    if (int64_t(value) < 0) {
      sign = '-';
      // Negating as unsigned also works for the lowest 64-bit number, whose magnitude has no
      // signed form.
      value = -value;
    } else if (c.flags & (PLUS | SPACE)) {
      sign = c.flags & PLUS ? '+' : ' ';
    }
  }
  // The sign uses up a column of the width.
  if (sign) --c.width;

  // The longest case is octal: 64 bits at 3 a digit make 22 digits. No final 0 is stored.
  char digits[22];
  char* const end = digits + sizeof(digits);
  const char* first = base == 10 ? format_decimal(end, value)
                                 : format_by_shifting(end, value, base == 8 ? 3 : 4, c.flags & SMALL);
  const int length = end - first;
  // From here on precision is the number of digits to print. The default of 1 makes 0 appear as
  // "0", whereas an explicit precision of 0 prints no digit for it.
  if (c.precision == kUnset) c.precision = 1;
  if (c.precision < length) c.precision = length;
  bool hex_prefix = false;
  if (c.flags & SPECIAL) {
    // Octal gets its leading zero as one more digit, unless the precision already supplies one: 8
    // prints as 010 and 0 as 0.
    if (base == 8 && c.precision == length) ++c.precision;
    hex_prefix = base == 16 && c.precision > 0;
    if (hex_prefix) c.width -= 2;
  }
  // Zero padding becomes precision, which puts the zeros behind sign and prefix. %+05d of 42 has 4
  // columns left after the sign and gives +0042.
  if (c.flags & ZEROPAD && c.width > c.precision) c.precision = c.width;

  const int padding = c.width - c.precision;
  // A negative padding prints nothing.
  if (!(c.flags & LEFT)) out->repeat(' ', padding);
  if (sign) out->put(sign);
  if (hex_prefix) {
    out->put('0');
    out->put('X' | (c.flags & SMALL));
  }
  out->repeat('0', c.precision - length);
  while (first < end) out->put(*first++);
  if (c.flags & LEFT) out->repeat(' ', padding);
}

void put_text(bounded_output* out, conversion c, const void* text) {
  if (!text) {
    // The replacement is shown whole or not at all, and it consists of bytes, so WIDE has to go.
    text = c.precision == kUnset || c.precision >= 6 ? "(null)" : "";
    c.flags &= ~WIDE;
  }
  auto* bytes = static_cast<const char*>(text);
  auto* units = static_cast<const uint16_t*>(text);
  // Counted in output bytes for both kinds of text, so the width pads UTF-8 bytes and not
  // characters.
  int length = 0;
  if (c.flags & WIDE) {
    length = utf8_length_of_utf16(units, c.precision);
  } else {
    while ((c.precision == kUnset || length < c.precision) && bytes[length]) ++length;
  }
  if (!(c.flags & LEFT)) out->repeat(' ', c.width - length);
  if (c.flags & WIDE) {
    put_utf16(out, units, length);
  } else {
    for (int i = 0; i < length; ++i) out->put(bytes[i]);
  }
  if (c.flags & LEFT) out->repeat(' ', c.width - length);
}

int flag_of(char c) {
  switch (c) {
    case '-':
      return LEFT;
    case '+':
      return PLUS;
    case ' ':
      return SPACE;
    case '#':
      return SPECIAL;
    case '0':
      return ZEROPAD;
    default:
      return 0;
  }
}

// The argument list, by reference: va_list is an array on this machine and a record elsewhere.
struct arguments {
  va_list list;
};

// Without digits the result is 0, so "%.d" means a precision of 0. A '*' can deliver a negative
// number, which read_conversion interprets.
int read_count(const char** format, arguments* args) {
  if (**format == '*') {
    ++*format;
    return va_arg(args->list, int);
  }
  unsigned count = 0;
  while (uint8_t(**format - '0') < 10) count = count * 10 + (*(*format)++ - '0');
  return int(count);
}

// The parts are read in the order of the text, because each '*' takes the next argument and the
// value comes after them.
conversion read_conversion(const char** format, arguments* args) {
  conversion c;
  while (int flag = flag_of(**format)) {
    c.flags |= flag;
    ++*format;
  }
  c.width = read_count(format, args);
  // A negative width means left-justified in the positive width.
  if (c.width < 0) {
    c.flags |= LEFT;
    c.width = -c.width;
  }
  // Zeros behind a left-justified number would change its value. An explicit precision also
  // switches zero padding off, further down.
  if (c.flags & LEFT) c.flags &= ~ZEROPAD;
  if (**format == '.') {
    ++*format;
    c.precision = read_count(format, args);
    if (c.precision < 0) {
      c.precision = kUnset;
    } else {
      c.flags &= ~ZEROPAD;
    }
  }
  return c;
}

// Bytes of the argument: h 2, hh 1, l and ll 8, none 4.
int read_argument_size(const char** format) {
  const char c = **format;
  if (c != 'h' && c != 'l') return 4;
  // Steps past the first letter and looks for the same one again.
  const bool twice = *++*format == c;
  if (twice) ++*format;
  return c == 'l' ? 8 : twice ? 1 : 2;
}

uint64_t read_number(arguments* args, int size, bool is_signed) {
  if (size == 8) return va_arg(args->list, uint64_t);
  // Types smaller than int arrive widened to 32 bits.
  const uint32_t value = va_arg(args->list, uint32_t);
  const int unused = 64 - 8 * size;
  // Shifting up and back down keeps just the bytes of the type: 0xff with size 1 gives -1 when
  // signed and 255 when not.
  const uint64_t high = uint64_t{value} << unused;
  return is_signed ? uint64_t(int64_t(high) >> unused) : high >> unused;
}

// False at a conversion that does not exist: nothing after it can be formatted, its arguments are of unknown
// width.
bool convert(bounded_output* out, const char** format, arguments* args) {
  conversion c = read_conversion(format, args);
  const int size = read_argument_size(format);
  const char kind = *(*format)++;
  switch (kind) {
    case 'c': {
      const uint32_t value = va_arg(args->list, uint32_t);
      c.flags &= LEFT;
      c.precision = kUnset;
      if (size == 8) {
        // A single unit becomes a text of its own, so that half a surrogate pair is replaced as it
        // is in strings.
        const uint16_t text[] = {uint16_t(value), 0};
        c.flags |= WIDE;
        put_text(out, c, text);
        return true;
      }
      if (!(c.flags & LEFT)) out->repeat(' ', c.width - 1);
      out->put(char(value));
      if (c.flags & LEFT) out->repeat(' ', c.width - 1);
      return true;
    }
    case 's':
      // Of the flags only left-justification applies to text; %ls selects UTF-16.
      c.flags = (c.flags & LEFT) | (size == 8 ? WIDE : 0);
      put_text(out, c, va_arg(args->list, const void*));
      return true;
    case 'd':
    case 'i':
      c.flags = (c.flags & ~SPECIAL) | SIGN;
      put_number(out, c, read_number(args, size, true), 10);
      return true;
    case 'u':
      c.flags &= ~SPECIAL;
      put_number(out, c, read_number(args, size, false), 10);
      return true;
    case 'o':
      put_number(out, c, read_number(args, size, false), 8);
      return true;
    case 'p':
      // Pointers show 16 digits unless a precision says otherwise, and are read as 64 bits
      // whatever the size letters.
      if (c.precision == kUnset) c.precision = 16;
      c.flags |= SMALL;
      put_number(out, c, va_arg(args->list, uint64_t), 16);
      return true;
    case 'x':
      c.flags |= SMALL;
      [[fallthrough]];
    case 'X':
      put_number(out, c, read_number(args, size, false), 16);
      return true;
    default:
      return false;
  }
}

}  // namespace

int efi_vsnprintf(char* buffer, size_t size, const char* format, va_list list) {
  arguments args;
  // Works on a copy, so the caller's list stays as it was and the caller ends it.
  va_copy(args.list, list);
  bounded_output out{buffer, size};
  while (*format) {
    const char c = *format++;
    if (c != '%') {
      out.put(c);
    } else if (*format == '%') {
      out.put(*format++);
    } else if (!convert(&out, &format, &args)) {
      // After a '%' at the very end convert has stepped past the final 0, so the loop must not
      // test the format again.
      break;
    }
  }
  va_end(args.list);
  out.finish();
  // A result of `size` or more tells the caller that the text was cut.
  return int(out.position);
}

int efi_snprintf(char* buffer, size_t size, const char* format, ...) {
  va_list list;
  va_start(list, format);
  const int length = efi_vsnprintf(buffer, size, format, list);
  va_end(list);
  return length;
}

}  // namespace boot
