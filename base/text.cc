/*
 * Converts between text and other forms: quoted strings and lists for messages, durations,
 * hexadecimal, Base32 and Base64, integers, booleans and sizes, and UTF-8. Functions that take
 * text apart work on views and copy only what they return, while parsers give an error that names
 * the offending input or its position. NextRune is the one UTF-8 decoder; quoting, comparison
 * without case and validation all step through their text with it, and rely on it to consume at
 * least one byte per call.
 */
#include "base/text.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cwctype>
#include <limits>

namespace {

// Whether a character shows something when printed. ASCII space does; other spaces, formatting marks and
// unassigned planes do not.
bool printable(char32_t c) {
  // Covers the control characters, the no-break space (0xa0) and the soft hyphen (0xad); the plain
  // space, 0x20, passes.
  if (c < 0x20 || (c >= 0x7f && c < 0xa1) || c == 0xad) return false;
  struct Range {
    char32_t first, last;
  };
  static constexpr Range kHidden[] = {
      {0x61c, 0x61c},   {0x1680, 0x1680},   {0x180e, 0x180e},   {0x2000, 0x200f}, {0x2028, 0x202f},
      {0x205f, 0x206f}, {0x3000, 0x3000},   {0xd800, 0xf8ff},   {0xfeff, 0xfeff}, {0xfff0, 0xfffb},
      {0xfffe, 0xffff}, {0xe0000, 0xe00ff}, {0xe01f0, 0x10ffff}};
  return std::none_of(std::begin(kHidden), std::end(kHidden),
                      [c](const Range& r) { return c >= r.first && c <= r.last; });
}

// Maps characters that differ only in case to one value, for comparison and not for display. The
// special cases come before towlower, whose answer for characters beyond ASCII depends on the
// process's locale.
char32_t fold(char32_t c) {
  if (c < 0x80) return c >= 'A' && c <= 'Z' ? c + 32 : c;
  if (c == 0x17f) return 's';    // long s
  if (c == 0x212a) return 'k';   // Kelvin sign
  if (c == 0x212b) return 0xe5;  // Angstrom sign
  if (c == 0x1e9e) return 0xdf;  // capital sharp s
  // Capital sigma, 0x3a3, becomes 0x3c3 by the rule below, so all three sigmas compare equal.
  if (c == 0x3c2) return 0x3c3;  // final sigma
  // In these Latin, Greek and Cyrillic blocks the small letter lies 32 above the capital; 0xd7 is
  // the multiplication sign and has no case.
  if ((c >= 0xc0 && c <= 0xde && c != 0xd7) || (c >= 0x391 && c <= 0x3a9) || (c >= 0x410 && c <= 0x42f))
    return c + 32;
  if (c >= 0x400 && c <= 0x40f) return c + 80;
  return static_cast<char32_t>(std::towlower(static_cast<wint_t>(c)));
}

constexpr std::string_view kAlphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr std::string_view kUrlAlphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

// By character; -1 for one that is no digit.
using DigitValues = std::array<int8_t, 256>;
// Inverts an alphabet at compile time, so that decoding takes one table lookup per character.
// Entries are 0 to 63 or -1, and FromBase64 relies on the negative sign to spot bad input.
constexpr DigitValues valuesOf(std::string_view alphabet) {
  DigitValues values;
  values.fill(-1);
  for (int8_t digit = 0; digit < 64; ++digit) values[alphabet[digit]] = digit;
  return values;
}
constexpr DigitValues kValues = valuesOf(kAlphabet), kUrlValues = valuesOf(kUrlAlphabet);

bool urlForm(Base64Form form) { return form == Base64Form::kUrl || form == Base64Form::kUrlRaw; }
bool padded(Base64Form form) { return form == Base64Form::kStandard || form == Base64Form::kUrl; }

}  // namespace

std::string Quote(std::string_view text) {
  std::string out = "\"";
  while (!text.empty()) {
    // Kept because NextRune removes the byte from the text, and for malformed input returns 0xfffd
    // instead of it.
    const auto byte = static_cast<unsigned char>(text[0]);
    bool valid;
    const char32_t c = NextRune(text, &valid);
    if (!valid) {
      // Only the one bad byte is escaped; decoding resumes at the next. A genuine U+FFFD in the
      // text is valid and takes the other path.
      out += fmt::format("\\x{:02x}", byte);
      continue;
    }
    switch (c) {
      case '"':
        out += "\\\"";
        break;
      case '\\':
        out += "\\\\";
        break;
      case '\a':
        out += "\\a";
        break;
      case '\b':
        out += "\\b";
        break;
      case '\f':
        out += "\\f";
        break;
      case '\n':
        out += "\\n";
        break;
      case '\r':
        out += "\\r";
        break;
      case '\t':
        out += "\\t";
        break;
      case '\v':
        out += "\\v";
        break;
      default:
        if (printable(c)) {
          AppendRune(out, c);
        } else if (c < 0x80) {
          out += fmt::format("\\x{:02x}", static_cast<unsigned>(c));
        } else if (c < 0x10000) {
          out += fmt::format("\\u{:04x}", static_cast<unsigned>(c));
        } else {
          out += fmt::format("\\U{:08x}", static_cast<unsigned>(c));
        }
    }
  }
  return out + '"';
}

std::string Literal(const std::vector<std::string>& list) {
  std::string out = "[]string{";
  for (size_t i = 0; i < list.size(); ++i) out += (i ? ", " : "") + Quote(list[i]);
  return out + "}";
}

std::string Plain(const std::vector<std::string>& list) { return "[" + Join(list, " ") + "]"; }

std::string Plain(const std::map<std::string, std::string>& map) {
  std::string out = "map[";
  // A length of 4 means that out still holds just "map[", so the first entry gets no space.
  // Entries come in key order: map[a:1 b:2].
  for (const auto& [key, value] : map) out += (out.size() > 4 ? " " : "") + key + ":" + value;
  return out + "]";
}

std::string DurationText(std::chrono::nanoseconds duration) {
  const int64_t count = duration.count();
  if (count == 0) return "0s";
  // Negated as unsigned, because the smallest int64_t has no positive counterpart and negating it
  // directly would overflow.
  uint64_t n = count < 0 ? 0 - static_cast<uint64_t>(count) : static_cast<uint64_t>(count);
  const std::string sign = count < 0 ? "-" : "";
  // A number with up to `digits` decimals, trailing zeros dropped.
  auto decimal = [](uint64_t value, uint64_t unit, int digits) {
    std::string text = fmt::format("{}", value / unit);
    if (const uint64_t rest = value % unit) {
      // Leading zeros must stay: 1050 ns has the rest 50, which is padded to 050, trimmed to 05
      // and shown as 1.05µs. The rest is not zero here, so a digit remains after trimming.
      std::string fraction = fmt::format("{:0{}}", rest, digits);
      fraction.erase(fraction.find_last_not_of('0') + 1);
      text += "." + fraction;
    }
    return text;
  };
  if (n < 1000) return fmt::format("{}{}ns", sign, n);
  if (n < 1000000) return sign + decimal(n, 1000, 3) + "µs";
  if (n < 1000000000) return sign + decimal(n, 1000000, 6) + "ms";
  constexpr uint64_t kSecond = 1000000000;
  std::string text = sign;
  if (n >= 3600 * kSecond) text += fmt::format("{}h", n / (3600 * kSecond));
  // Tested against the whole duration and not the minutes left over, so an exact hour reads
  // 1h0m0s.
  if (n >= 60 * kSecond) text += fmt::format("{}m", n / (60 * kSecond) % 60);
  return text + decimal(n % (60 * kSecond), kSecond, 9) + "s";
}

std::string Hex(std::string_view bytes) {
  std::string out;
  out.reserve(bytes.size() * 2);
  for (const char c : bytes) {
    // Without the cast a byte from 0x80 up could be a negative char and index before the string.
    out += "0123456789abcdef"[static_cast<unsigned char>(c) >> 4];
    out += "0123456789abcdef"[c & 15];
  }
  return out;
}

Result<std::string> FromHex(std::string_view text) {
  auto digit = [](char c) {
    if (c >= '0' && c <= '9') return c - '0';
    if (c >= 'a' && c <= 'f') return c - 'a' + 10;
    if (c >= 'A' && c <= 'F') return c - 'A' + 10;
    return -1;
  };
  // Checked first, so that the loop can read text[i + 1] without a test of its own.
  if (text.size() % 2) return Errorf("odd length of a hexadecimal text");
  std::string out;
  for (size_t i = 0; i < text.size(); i += 2) {
    const int high = digit(text[i]), low = digit(text[i + 1]);
    if (high < 0 || low < 0) return Errorf("invalid hexadecimal digits {}", Quote(text.substr(i, 2)));
    out += static_cast<char>(high << 4 | low);
  }
  return out;
}

std::string Base32(std::string_view bytes) {
  constexpr std::string_view kDigits = "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567";
  std::string text;
  unsigned bits = 0, count = 0;
  for (const char c : bytes) {
    bits = bits << 8 | static_cast<uint8_t>(c);
    // Between bytes, count is the number of low bits not yet written, at most 4. Older bits stay
    // in the variable until they are shifted out, and the mask hides them.
    for (count += 8; count >= 5; count -= 5) text += kDigits[bits >> (count - 5) & 31];
  }
  // Fills the last digit with zero bits on the right. The byte 0x66 gives 01100 (M), then 110
  // becomes 11000 (Y), and the padding makes it MY======.
  if (count > 0) text += kDigits[bits << (5 - count) & 31];
  while (text.size() % 8 != 0) text += '=';
  return text;
}

std::string Base64(std::string_view bytes, Base64Form form) {
  const std::string_view alphabet = urlForm(form) ? kUrlAlphabet : kAlphabet;
  // Sized exactly and filled with '=', so the padding is whatever the digits don't overwrite. One
  // byte takes 4 characters with padding and 2 without; two bytes take 4 and 3.
  std::string out(padded(form) ? (bytes.size() + 2) / 3 * 4 : (bytes.size() * 4 + 2) / 3, '=');
  char* next = out.data();
  auto digit = [&](uint32_t value) { *next++ = alphabet[value & 63]; };
  size_t i = 0;
  auto byte = [&](size_t at) { return static_cast<uint32_t>(static_cast<unsigned char>(bytes[at])); };
  for (; i + 3 <= bytes.size(); i += 3) {
    const uint32_t v = byte(i) << 16 | byte(i + 1) << 8 | byte(i + 2);
    digit(v >> 18), digit(v >> 12), digit(v >> 6), digit(v);
  }
  const size_t rest = bytes.size() - i;
  if (rest > 0) {
    // Missing bytes count as zero; one byte needs two digits and two bytes need three.
    const uint32_t v = byte(i) << 16 | (rest == 2 ? byte(i + 1) << 8 : 0);
    digit(v >> 18), digit(v >> 12);
    if (rest == 2) digit(v >> 6);
  }
  return out;
}

// Decodes whole groups quickly and leaves the rest to a slower loop, which skips line breaks,
// checks the padding and finds the position for the error. Once the first loop meets a line break,
// '=' or bad character, the second handles everything after it.
Result<std::string> FromBase64(std::string_view text, Base64Form form) {
  const DigitValues& values = urlForm(form) ? kUrlValues : kValues;
  const auto valueAt = [&](size_t at) -> int { return values[static_cast<unsigned char>(text[at])]; };
  // An upper bound for the whole groups, as line breaks only lower their number; the one or two
  // bytes of a last partial group are appended after the resize.
  std::string out(text.size() / 4 * 3, '\0');
  char* next = out.data();
  const auto put = [&](uint32_t group) {
    for (const int shift : {16, 8, 0}) *next++ = static_cast<char>(group >> shift);
  };

  // Whole groups of four digits, which is nearly all there is; then the rest, a character at a time.
  size_t i = 0;
  for (; i + 4 <= text.size(); i += 4) {
    const int group = valueAt(i) << 18 | valueAt(i + 1) << 12 | valueAt(i + 2) << 6 | valueAt(i + 3);
    // Any -1 among the four keeps the sign bit set through the shift and the OR, so one test
    // covers them all. Valid groups use 24 bits and are positive.
    if (group < 0) break;
    put(group);
  }
  uint32_t value = 0;
  int digits = 0, padding = 0;
  for (; i < text.size(); ++i) {
    const char c = text[i];
    if (c == '\n' || c == '\r') continue;
    // Padding needs at least two digits before it and may only fill up the group of four. After
    // it, any character but further padding or a line break is an error, so nothing can follow a
    // padded group.
    if (c == '=' && padded(form) && digits + padding < 4 && digits >= 2) {
      ++padding;
      continue;
    }
    if (valueAt(i) < 0 || padding > 0) return Errorf("illegal base64 data at input byte {}", i);
    value = value << 6 | static_cast<uint32_t>(valueAt(i));
    if (++digits == 4) {
      put(value);
      value = 0, digits = 0;
    }
  }
  out.resize(next - out.data());
  // A single digit carries 6 bits, too few for a byte. Padded forms must also fill the last group,
  // so QQ is refused there but accepted in the raw forms.
  if (digits == 1 || (digits > 0 && padded(form) && digits + padding != 4) || (digits == 0 && padding > 0)) {
    return Errorf("illegal base64 data at input byte {}", text.size());
  }
  // Two digits hold 12 bits, of which the low 4 are dropped; three hold 18, of which the low 2 are
  // dropped. QUI= gives the value 66824: shifted by 10 it is 65 (A), and by 2, cut to a byte, 66
  // (B).
  if (digits >= 2) out += static_cast<char>(digits == 2 ? value >> 4 : value >> 10);
  if (digits == 3) out += static_cast<char>(value >> 2);
  return out;
}

// Empty parts are kept: "a,,b" split at a comma gives three parts, and an empty text gives one
// empty part.
std::vector<std::string> Split(std::string_view text, std::string_view separator) {
  std::vector<std::string> parts;
  while (true) {
    const CutResult cut = Cut(text, separator);
    parts.emplace_back(cut.before);
    if (!cut.found) return parts;
    text = cut.after;
  }
}

// Cuts at the first separator. The results are views into the given text, which must outlive them.
// Without a separator, the whole text is in `before`.
CutResult Cut(std::string_view text, std::string_view separator) {
  const size_t at = text.find(separator);
  if (at == text.npos) return {text, {}, false};
  return {text.substr(0, at), text.substr(at + separator.size()), true};
}

std::string Join(const std::vector<std::string>& parts, std::string_view separator) {
  std::string out;
  for (size_t i = 0; i < parts.size(); ++i) {
    if (i) out += separator;
    out += parts[i];
  }
  return out;
}

std::string_view TrimSpace(std::string_view text) {
  constexpr std::string_view kSpace = " \t\n\v\f\r";
  const size_t first = text.find_first_not_of(kSpace);
  if (first == text.npos) return {};
  return text.substr(first, text.find_last_not_of(kSpace) - first + 1);
}

std::string ToLower(std::string_view text) {
  std::string out(text);
  for (char& c : out) {
    if (c >= 'A' && c <= 'Z') c = static_cast<char>(c + 32);
  }
  return out;
}

// Compares character by character and not byte by byte, since equal characters may differ in
// length: the Kelvin sign takes three bytes and k takes one. Both texts must run out together.
bool EqualFold(std::string_view a, std::string_view b) {
  while (!a.empty() && !b.empty()) {
    if (fold(NextRune(a)) != fold(NextRune(b))) return false;
  }
  return a.empty() && b.empty();
}

bool InSlice(const std::vector<std::string>& list, std::string_view text) {
  return std::any_of(list.begin(), list.end(), [&](const std::string& s) { return EqualFold(s, text); });
}

std::vector<std::string> RemoveFromSlice(std::vector<std::string> list, std::string_view text) {
  std::erase_if(list, [&](const std::string& s) { return EqualFold(s, text); });
  return list;
}

// Only the first '=' separates, so the value may contain more: "a = b=c" gives "a" and "b=c".
Result<std::pair<std::string, std::string>> ParseKeyValueOpt(std::string_view option) {
  const CutResult cut = Cut(option, "=");
  if (!cut.found) return Errorf("unable to parse key/value option: {}", option);
  return std::pair<std::string, std::string>(TrimSpace(cut.before), TrimSpace(cut.after));
}

std::string ReplaceAll(std::string text, std::string_view from, std::string_view to) {
  // The search resumes behind the inserted text, so a `from` inside `to` is not replaced again: a
  // to aa turns aba into aabaa.
  for (size_t at = 0; (at = text.find(from, at)) != text.npos; at += to.size())
    text.replace(at, from.size(), to);
  return text;
}

template <std::integral T>
Result<T> ParseInteger(std::string_view text, int base) {
  std::string_view digits = text;
  // from_chars takes a minus for signed types but no plus, so one plus is removed here. "+-5"
  // keeps its plus and is therefore refused.
  if (std::signed_integral<T> && digits.starts_with('+') && !digits.starts_with("+-"))
    digits.remove_prefix(1);
  T value{};
  const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value, base);
  if (error == std::errc::result_out_of_range) return Errorf("{}: value out of range", Quote(text));
  // The comparison with the end refuses trailing characters, as in "12x".
  if (error != std::errc() || end != digits.data() + digits.size())
    return Errorf("{}: invalid number", Quote(text));
  return value;
}
// The template's body is visible only in this source file, so a caller with another integer type
// needs a further line here.
template Result<int> ParseInteger(std::string_view, int);
template Result<long> ParseInteger(std::string_view, int);
template Result<long long> ParseInteger(std::string_view, int);
template Result<unsigned> ParseInteger(std::string_view, int);
template Result<unsigned long> ParseInteger(std::string_view, int);
template Result<unsigned long long> ParseInteger(std::string_view, int);
template Result<uint16_t> ParseInteger(std::string_view, int);

Result<bool> ParseBool(std::string_view text) {
  for (const char* yes : {"1", "t", "T", "TRUE", "true", "True"}) {
    if (text == yes) return true;
  }
  for (const char* no : {"0", "f", "F", "FALSE", "false", "False"}) {
    if (text == no) return false;
  }
  return Errorf("{}: invalid syntax", Quote(text));
}

// Reads a decimal number, at most one space and an optional unit in either case, with powers of
// 1024: "1.5 KiB" gives 1536. A sign is refused, and a fraction of a byte is cut off.
Result<int64_t> ParseSize(std::string_view text) {
  const std::string_view number = text.substr(0, text.find_first_not_of("0123456789."));
  double size = 0;
  const auto [end, error] = std::from_chars(number.data(), number.data() + number.size(), size);
  std::string_view rest = text.substr(number.size());
  if (rest.starts_with(' ')) rest.remove_prefix(1);
  // A second point stops from_chars early and fails the comparison with the end; an empty number
  // fails in from_chars itself.
  if (error != std::errc() || end != number.data() + number.size() ||
      rest.find_first_of("0123456789. ") != rest.npos) {
    return Errorf("invalid size: '{}'", text);
  }

  const std::string unit = ToLower(rest);
  if (!unit.empty() && unit != "b") {
    const size_t power = std::string_view("kmgtp").find(unit[0]);
    const std::string_view ending = std::string_view(unit).substr(1);
    if (power == unit.npos || (ending != "" && ending != "b" && ending != "ib")) {
      return Errorf("invalid suffix: '{}'", unit);
    }
    // The position in "kmgtp" gives the shift: k is 0 and means 1024, m is 1 and means 1024 << 10.
    size *= static_cast<double>(int64_t{1024} << (10 * power));
  }
  // Must come before the cast, which is undefined for a double that int64_t can't hold; 2^63 is
  // the first such value.
  if (size >= 0x1p63) return Errorf("invalid size: '{}'", text);
  return static_cast<int64_t>(size);
}

// Takes one character off the front of the text, which must not be empty. Malformed input yields
// 0xfffd and costs one byte, so a caller's loop always advances.
char32_t NextRune(std::string_view& text, bool* valid) {
  auto byte = [&](size_t i) { return static_cast<unsigned char>(text[i]); };
  const unsigned char first = byte(0);
  size_t length = first < 0x80                    ? 1
                  : first >= 0xc2 && first < 0xe0 ? 2
                  : first >= 0xe0 && first < 0xf0 ? 3
                                                  : 4;
  char32_t c = first;
  // The length is checked before any further byte is read. Lead bytes 0xc0 and 0xc1 could only
  // begin overlong forms, and those from 0xf5 up lie beyond 0x10ffff.
  bool good = first < 0x80 || (first >= 0xc2 && first < 0xf5 && text.size() >= length);
  if (good && length > 1) {
    // Keeps the payload bits of the lead byte: for c3 a9 the mask is 0x1f, which leaves 3, and the
    // loop makes 3 << 6 | 0x29 = 0xe9.
    c = first & (0xff >> (length + 1));
    for (size_t i = 1; i < length; ++i) {
      good = good && (byte(i) & 0xc0) == 0x80;
      c = c << 6 | (byte(i) & 0x3f);
    }
    constexpr char32_t kLeast[] = {0, 0, 0x80, 0x800, 0x10000};
    // Refuses a value that a shorter sequence could hold, surrogates, and anything past the last
    // code point.
    good = good && c >= kLeast[length] && c <= 0x10ffff && (c < 0xd800 || c > 0xdfff);
  }
  if (!good) c = 0xfffd, length = 1;
  if (valid) *valid = good;
  text.remove_prefix(length);
  return c;
}

// The inverse of NextRune for valid characters; the value itself is not checked. 0x20ac takes the
// three-byte branch and becomes e2 82 ac.
void AppendRune(std::string& text, char32_t c) {
  if (c < 0x80) {
    text += static_cast<char>(c);
  } else if (c < 0x800) {
    text += static_cast<char>(0xc0 | c >> 6);
    text += static_cast<char>(0x80 | (c & 0x3f));
  } else if (c < 0x10000) {
    text += static_cast<char>(0xe0 | c >> 12);
    text += static_cast<char>(0x80 | (c >> 6 & 0x3f));
    text += static_cast<char>(0x80 | (c & 0x3f));
  } else {
    text += static_cast<char>(0xf0 | c >> 18);
    text += static_cast<char>(0x80 | (c >> 12 & 0x3f));
    text += static_cast<char>(0x80 | (c >> 6 & 0x3f));
    text += static_cast<char>(0x80 | (c & 0x3f));
  }
}

// Stops at the first malformed sequence; an empty text is valid.
bool ValidUtf8(std::string_view text) {
  bool valid = true;
  while (valid && !text.empty()) NextRune(text, &valid);
  return valid;
}
