/*
 * Copies plain text through and replaces what stands behind a percent sign with the text of an
 * argument. Format reads flags, width, precision and verb into a Directive and hands it with the
 * next argument to format, which chooses by the value's type and the verb. Lists, maps and records
 * send their items through format again, while integer, fraction and text build the plain values
 * and end in pad. Values and "*" draw on one running position in the arguments, so the order of
 * reading decides which argument goes where.
 */
#include "common/report/format.h"

#include <algorithm>
#include <optional>

#include "base/text.h"
#include "common/report/columns.h"

namespace report {

namespace {

// Bounds numbers written in the pattern and numbers taken from an argument, so a few characters
// can't ask for an enormous result. It also keeps the negation of a negative width within int64_t.
constexpr int64_t kMaxWidth = 1'000'000;

struct Directive {
  bool plus = false, minus = false, alternate = false, zero = false, space = false;
  std::optional<int64_t> width, precision;
  char verb = 0;
};

// The width counts characters, not bytes, so "é" with %-4s gets three blanks. Text that is already
// wide enough comes back uncut, and the minus flag wins over the zero flag.
std::string pad(const Directive& d, std::string text, bool number = false) {
  const size_t width = static_cast<size_t>(d.width.value_or(0)), length = characters(text);
  if (length >= width) return text;
  const size_t missing = width - length;
  if (d.minus) return text + std::string(missing, ' ');
  if (!d.zero) return std::string(missing, ' ') + text;
  // Zeros go behind a sign: -7 with %03d becomes -07. The value is 0 or 1 and serves as the insert
  // position; text that is no number gets its zeros at the very front.
  const size_t sign = number && (text[0] == '-' || text[0] == '+' || text[0] == ' ');
  return text.insert(sign, missing, '0');
}

std::string integer(const Directive& d, int64_t number) {
  // Negating in unsigned arithmetic is defined for the smallest int64_t as well, whose magnitude
  // doesn't fit the signed type.
  const uint64_t size = number < 0 ? -static_cast<uint64_t>(number) : static_cast<uint64_t>(number);
  std::string digits, prefix;
  switch (d.verb) {
    case 'x':
      digits = fmt::format("{:x}", size), prefix = "0x";
      break;
    case 'X':
      digits = fmt::format("{:X}", size), prefix = "0X";
      break;
    case 'o':
      digits = fmt::format("{:o}", size), prefix = "0";
      break;
    case 'b':
      digits = fmt::format("{:b}", size), prefix = "0b";
      break;
    default:
      digits = fmt::format("{}", size);
  }
  // The parts are added from the inside out: zeros of the precision, then the prefix, then the
  // sign. With %#.4x, -255 grows from ff to 00ff, 0x00ff and -0x00ff.
  const size_t least = static_cast<size_t>(d.precision.value_or(0));
  if (digits.size() < least) digits.insert(0, least - digits.size(), '0');
  if (d.alternate) digits.insert(0, prefix);
  if (number < 0) {
    digits.insert(0, "-");
  } else if (d.plus || d.space) {
    digits.insert(0, d.plus ? "+" : " ");
  }
  return pad(d, std::move(digits), true);
}

std::string fraction(const Directive& d, double number) {
  const std::string sign = d.plus ? "+" : d.space ? " " : "";
  const std::string precision = d.precision ? fmt::format(".{}", *d.precision) : d.verb == 'g' ? "" : ".6";
  if (d.verb == 'g' && !d.precision) {
    // The text of a negative number brings its own minus, so the sign from the flags is added only
    // to the others.
    return pad(d, (number < 0 ? "" : sign) + Value(number).Text(), true);
  }
  // The pattern is put together at run time, for example {:+.2e}, so it needs fmt::runtime in
  // place of fmt's check at compile time.
  const std::string pattern = "{:" + sign + precision + d.verb + "}";
  return pad(d, fmt::format(fmt::runtime(pattern), number), true);
}

std::string text(const Directive& d, const std::string& value) {
  std::string_view shown = value;
  if (d.precision && d.verb != 'x' && d.verb != 'X') {
    std::string_view rest = value;
    // The precision counts characters: for %.2s and "éab" the loop leaves "b" in rest, and cutting
    // that many bytes off the end of shown leaves "éa".
    for (int64_t i = 0; i < *d.precision && !rest.empty(); ++i) NextRune(rest);
    shown.remove_suffix(rest.size());
  }
  if (d.verb == 'x') return pad(d, Hex(shown));
  if (d.verb == 'X') {
    std::string hex = Hex(shown);
    std::transform(hex.begin(), hex.end(), hex.begin(), [](unsigned char c) { return toupper(c); });
    return pad(d, std::move(hex));
  }
  return pad(d, d.verb == 'q' || (d.verb == 'v' && d.alternate) ? Quote(shown) : std::string(shown));
}

std::string format(const Directive& d, const Value& value) {
  const auto one_of = [&](std::string_view verbs) { return verbs.find(d.verb) != verbs.npos; };
  // Collections: the directive holds for each item.
  const auto all = [&](std::string open, const auto& items, const auto& item_text, const char* close) {
    for (const auto& item : items) open += (&item == &*items.begin() ? "" : " ") + item_text(item);
    return open + close;
  };
  // Collections are handled before any check of the verb, so a width pads the items and never the
  // brackets.
  if (const auto* list = value.As<List>()) {
    return all(
        "[", *list, [&](const Value& item) { return format(d, item); }, "]");
  }
  if (const auto* map = value.As<Map>()) {
    return all(
        "map[", map->items,
        [&](const auto& item) { return text(d, item.first) + ":" + format(d, item.second); }, "]");
  }
  if (const auto* record = value.As<Record>()) {
    return all(
        "{", record->fields,
        [&](const auto& field) {
          return (d.plus || d.alternate ? field.name + ":" : "") + format(d, field.value);
        },
        "}");
  }

  // From here on a branch is taken only if the verb suits the type. Other pairs fall through to
  // the last line, which puts verb, type and value into the result.
  if (const auto* string = value.As<std::string>(); string && one_of("vsqxX")) return text(d, *string);
  if (value.As<Time>() && one_of("vsq")) return text(d, value.Text());
  if (const auto* number = value.As<int64_t>()) {
    if (one_of("vdxXob")) return integer(d, *number);
    std::string character;
    AppendRune(character, static_cast<char32_t>(*number));
    if (d.verb == 'c') return pad(d, character);
    if (d.verb == 'q') return pad(d, "'" + character + "'");
    // At least four hexadecimal digits: 233 gives U+00E9.
    if (d.verb == 'U') return pad(d, fmt::format("U+{:04X}", *number));
  }
  if (const auto* number = value.As<double>()) {
    if (one_of("efgEFG")) return fraction(d, *number);
    if (d.verb == 'v') return pad(d, value.Text(), true);
  }
  if (value.As<bool>() && one_of("vt")) return pad(d, value.Text());
  if ((value.As<Nil>() || value.As<Missing>()) && d.verb == 'v') return pad(d, "<nil>");
  if (value.As<Nil>() || value.As<Missing>()) return fmt::format("%!{}(<nil>)", d.verb);
  return fmt::format("%!{}({}={})", d.verb, value.TypeName(), value.Text());
}

}  // namespace

std::string Format(std::string_view pattern, Arguments arguments) {
  std::string result;
  size_t next = 0;
  // A number of the pattern, or of the next argument for "*".
  const auto number = [&]() -> std::optional<int64_t> {
    if (pattern.starts_with('*')) {
      pattern.remove_prefix(1);
      // The argument is used up even if it is no int or out of range. For %*d with 5 and 42, the
      // star takes 5 and the verb finds 42.
      const auto* given = next < arguments.size() ? arguments[next++].As<int64_t>() : nullptr;
      return given && *given >= -kMaxWidth && *given <= kMaxWidth ? std::optional(*given) : std::nullopt;
    }
    // The digits leave the pattern even if their number is refused, so the verb behind them is
    // still found. The minimum covers a pattern that ends in digits.
    const size_t digits = std::min(pattern.find_first_not_of("0123456789"), pattern.size());
    const auto value = ParseInteger<int64_t>(pattern.substr(0, digits));
    pattern.remove_prefix(digits);
    return value && *value <= kMaxWidth ? std::optional(*value) : std::nullopt;
  };
  while (!pattern.empty()) {
    const CutResult cut = Cut(pattern, "%");
    result += cut.before;
    pattern = cut.after;
    if (!cut.found) break;
    Directive d;
    // Flags may repeat and stand in any order. A leading 0 is taken here, before the width is
    // read: %03d is the zero flag and width 3.
    for (; !pattern.empty(); pattern.remove_prefix(1)) {
      const char c = pattern[0];
      if (c == '+')
        d.plus = true;
      else if (c == '-')
        d.minus = true;
      else if (c == '#')
        d.alternate = true;
      else if (c == '0')
        d.zero = true;
      else if (c == ' ')
        d.space = true;
      else
        break;
    }
    d.width = number();
    // A negative width can only come from an argument; -5 means width 5, filled on the right.
    if (d.width && *d.width < 0) d.minus = true, d.width = -*d.width;
    if (pattern.starts_with('.')) {
      pattern.remove_prefix(1);
      d.precision = std::max<int64_t>(number().value_or(0), 0);
    }
    if (pattern.empty()) {
      result += "%!(NOVERB)";
      break;
    }
    d.verb = pattern[0];
    pattern.remove_prefix(1);
    // A doubled percent sign uses no argument, so it is settled before the check for a missing
    // one.
    if (d.verb == '%') {
      result += '%';
    } else if (next >= arguments.size()) {
      result += fmt::format("%!{}(MISSING)", d.verb);
    } else {
      result += format(d, arguments[next++]);
    }
  }
  if (next < arguments.size()) {
    std::vector<std::string> extra;
    for (const Value& value : arguments.subspan(next)) {
      extra.push_back(fmt::format("{}={}", value.TypeName(), value.Text()));
    }
    result += "%!(EXTRA " + Join(extra, ", ") + ")";
  }
  return result;
}

}  // namespace report
