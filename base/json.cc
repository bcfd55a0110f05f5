/*
 * Writes C++ values as JSON and reads them back in one pass over the text. Output appends to
 * text_. Input walks its text with the position at_; its functions return false on failure, and
 * the first reason stays for Failure. Structs go through tables of Members, whose functions get
 * the same Input or Output. Containers are stepped through with Open and then Next until one
 * returns false, which means the end or a failure. Sequence only cuts a stream into documents, and
 * DecodeStrict refuses unknown, repeated and missing keys that `record` lets pass.
 */
#include "base/json.h"

#include <emmintrin.h>

#include <algorithm>
#include <charconv>
#include <set>

#include "base/limits.h"

namespace json {

namespace {

// The four characters that JSON allows between tokens; std::isspace accepts more.
bool isSpace(char c) { return c == ' ' || c == '\n' || c == '\t' || c == '\r'; }
bool isDigit(char c) { return c >= '0' && c <= '9'; }

int hexDigit(char c) {
  if (isDigit(c)) return c - '0';
  // Bit 32 turns 'A' to 'F' into 'a' to 'f'; digits have returned before.
  c |= 32;
  return c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
}

// How many bytes from the front on stand for themselves inside a string, whether it is read or written: ASCII
// but for control characters, quotes, backslashes and markup. Most of every document is such text.
size_t plainRun(std::string_view text) {
  size_t i = 0;
  const auto is = [](__m128i block, char c) { return _mm_cmpeq_epi8(block, _mm_set1_epi8(c)); };
  for (; i + 16 <= text.size(); i += 16) {
    const __m128i block = _mm_loadu_si128(reinterpret_cast<const __m128i*>(text.data() + i));
    // The comparison is signed: bytes from 0x80 on are below it, too.
    __m128i special = _mm_cmplt_epi8(block, _mm_set1_epi8(0x20));
    for (const char c : {'"', '\\', '<', '>', '&'}) special = _mm_or_si128(special, is(block, c));
    // Bit i of the mask stands for byte i, so the trailing zero bits count the plain bytes in
    // front: mask 0b1000 means three.
    if (const int mask = _mm_movemask_epi8(special)) return i + static_cast<size_t>(__builtin_ctz(mask));
  }
  for (; i < text.size(); ++i) {
    // The last bytes, fewer than 16. `char` is signed on this platform, so c < 0x20 also stops at
    // bytes from 0x80 on, as the blocks do.
    const char c = text[i];
    if (c < 0x20 || c == '"' || c == '\\' || c == '<' || c == '>' || c == '&') break;
  }
  return i;
}

void appendEscape(std::string& out, unsigned c) {
  out += "\\u";
  // Four digits from the highest down, so `c` must fit in 16 bits: 0x2028 gives 2, 0, 2, 8.
  for (int shift = 12; shift >= 0; shift -= 4) out += "0123456789abcdef"[c >> shift & 15];
}

// The line and paragraph separators, which end a string in JavaScript.
bool isSeparator(std::string_view text, size_t i) {
  // U+2028 and U+2029 are e2 80 a8 and e2 80 a9 in UTF-8; masking the last bit matches both.
  return text[i] == '\xe2' && i + 2 < text.size() && text[i + 1] == '\x80' &&
         (text[i + 2] & '\xfe') == '\xa8';
}

// What stands between the quotes, with its escapes resolved. The escapes have been checked.
std::string unescape(std::string_view text) {
  std::string out;
  out.reserve(text.size());
  // The value of the four hex digits at `at`. It relies on skipString having refused short or
  // malformed escapes.
  auto unit = [&](size_t at) {
    char32_t c = 0;
    for (size_t i = at; i < at + 4; ++i) c = c << 4 | static_cast<char32_t>(hexDigit(text[i]));
    return c;
  };
  while (!text.empty()) {
    if (text[0] != '\\') {
      AppendRune(out, NextRune(text));
      continue;
    }
    const char c = text[1];
    if (c != 'u') {
      constexpr std::string_view kFrom = "bfnrt", kTo = "\b\f\n\r\t";
      const size_t at = kFrom.find(c);
      // Quote, backslash and slash stand for themselves; the five letters map by their place in
      // kFrom.
      out += at == kFrom.npos ? c : kTo[at];
      text.remove_prefix(2);
      continue;
    }
    char32_t rune = unit(2);
    text.remove_prefix(6);
    if (rune >= 0xd800 && rune < 0xe000) {
      // Two escapes make one character beyond the first plane; half of a pair makes none.
      const char32_t low = rune < 0xdc00 && text.starts_with("\\u") ? unit(2) : 0;
      if (low >= 0xdc00 && low < 0xe000) {
        rune = 0x10000 + ((rune - 0xd800) << 10) + (low - 0xdc00);
        text.remove_prefix(6);
      } else {
        rune = 0xfffd;
      }
    }
    AppendRune(out, rune);
  }
  return out;
}

// Judges by the first character alone, so "tru" is a boolean until skipWord looks closer. An empty
// result means that no value starts this way.
std::string_view kindAt(char c) {
  switch (c) {
    case '{':
      return "an object";
    case '[':
      return "an array";
    case '"':
      return "a string";
    case 't':
    case 'f':
      return "a boolean";
    case 'n':
      return "null";
    default:
      return c == '-' || isDigit(c) ? "a number" : "";
  }
}

}  // namespace

// ---- Member types ----

// Moves the decimal point to where the exponent says; what is left behind it must be zeros.
Result<std::string> Number::whole() const {
  std::string_view rest = text;
  const bool negative = rest.starts_with('-');
  if (negative) rest.remove_prefix(1);
  const size_t e = std::min(rest.find_first_of("eE"), rest.size());
  const auto [before, after, found] = Cut(rest.substr(0, e), ".");
  // Joining the digits and lowering the exponent by those behind the point keeps the value. 1.50e1
  // becomes 150 with exponent 1 - 2 = -1, and dropping one zero gives 15. 1.5 has exponent -1 and
  // no zero to drop, so it is refused.
  std::string digits = std::string(before) + std::string(after);
  digits.erase(0, std::min(digits.find_first_not_of('0'), digits.size()));
  // Zero has no digits left whatever its sign or exponent: -0 and 0e999 both give 0.
  if (digits.empty()) return std::string("0");
  int64_t exponent = 0;
  if (e < rest.size()) {
    const auto given = ParseInteger<int64_t>(rest.substr(e + 1));
    // An exponent beyond 64 bits is as good as a very large one.
    exponent = given                ? std::clamp<int64_t>(*given, -1 << 30, 1 << 30)
               : rest[e + 1] == '-' ? -1 << 30
                                    : 1 << 30;
  }
  exponent -= static_cast<int64_t>(after.size());
  const size_t zeros = digits.size() - 1 - digits.find_last_not_of('0');
  if (exponent < 0 && static_cast<int64_t>(zeros) < -exponent)
    return Errorf("{} is not a whole number", text);
  // The first digit is not zero, so what is refused here has at least 22 digits, and 64-bit
  // integers have at most 20. This also keeps a huge exponent from filling memory with zeros.
  if (exponent > 20) return Errorf("{} is out of range", text);
  if (exponent < 0) {
    digits.resize(digits.size() - static_cast<size_t>(-exponent));
  } else {
    digits.append(static_cast<size_t>(exponent), '0');
  }
  return (negative ? "-" : "") + digits;
}

Result<double> Number::Double() const {
  double value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (error == std::errc::result_out_of_range) {
    // Too close to zero is zero; too far from it is an error.
    const size_t e = text.find_first_of("eE");
    if (e != text.npos && text[e + 1] == '-') return 0.0;
    return Errorf("{} is out of range", text);
  }
  // from_chars stops at the first character it cannot use, so its end is compared to refuse
  // trailing text.
  if (error != std::errc() || end != text.data() + text.size())
    return Errorf("{} is not a number", Quote(text));
  return value;
}

const Value* Value::Find(const std::string& name) const {
  const auto* object = As<Object>();
  // A value that is no object gives the same nullptr as an object without the member.
  if (!object) return nullptr;
  const auto member = object->find(name);
  return member == object->end() ? nullptr : &member->second;
}

std::string_view Value::Kind() const {
  // index() picks the name, so this order must match the alternatives of `value`.
  constexpr std::string_view kKinds[] = {"null", "bool", "number", "string", "array", "object"};
  return kKinds[value.index()];
}

// ---- Writing ----

void Output::string(std::string_view text) {
  text_ += '"';
  size_t done = 0;  // what stands before it has been written
  // plainRun jumps to the next byte that may need work. Nothing is copied until one has to be
  // replaced; then the stretch from `done` goes out in one piece.
  for (size_t i = 0; (i += plainRun(text.substr(i))) < text.size();) {
    const auto c = static_cast<unsigned char>(text[i]);
    // plainRun stops at markup in any case; without escape_markup_ it stays in the pending
    // stretch.
    if (!escape_markup_ && (c == '<' || c == '>' || c == '&')) {
      ++i;
      continue;
    }
    size_t length = 1;
    bool valid = true;
    if (c >= 0x80) {
      std::string_view rest = text.substr(i);
      NextRune(rest, &valid);
      // NextRune shortens `rest` by the character it read, so the difference is its length in
      // bytes.
      length = text.size() - i - rest.size();
      if (valid && !isSeparator(text, i)) {
        i += length;
        continue;
      }
    }
    text_ += text.substr(done, i - done);
    if (c >= 0x80) {
      // A valid character gets here only as a separator, and the low bit of its third byte picks
      // U+2028 or U+2029. Invalid bytes become the escape of U+FFFD.
      valid ? appendEscape(text_, 0x2028 | (text[i + 2] & 1)) : void(text_ += "\\ufffd");
    } else if (c == '"' || c == '\\') {
      text_ += '\\', text_ += text[i];
    } else if (c == '\n' || c == '\r' || c == '\t') {
      text_ += c == '\n' ? "\\n" : c == '\r' ? "\\r" : "\\t";
    } else {
      appendEscape(text_, c);
    }
    done = i += length;
  }
  text_ += text.substr(done);
  text_ += '"';
}

// Drops white space and escapes what a string of our own would escape; all other bytes stay as they are.
void Output::raw(std::string_view text) {
  // The text should be JSON already: it is followed only to know what lies inside strings, and
  // errors in it go unnoticed.
  bool in_string = false;
  for (size_t i = 0; i < text.size(); ++i) {
    if (in_string) {
      const size_t plain = plainRun(text.substr(i));
      text_ += text.substr(i, plain);
      if ((i += plain) == text.size()) return;
    }
    const char c = text[i];
    if (!in_string) {
      if (isSpace(c)) continue;
      in_string = c == '"';
    } else if (c == '"') {
      in_string = false;
    } else if (c == '\\' && i + 1 < text.size()) {
      // A backslash and the byte behind it go out as a pair. Taken singly, an escaped quote would
      // end the string, and later spaces in it would be dropped.
      text_ += c;
      text_ += text[++i];
      continue;
    } else if (escape_markup_ && (c == '<' || c == '>' || c == '&')) {
      appendEscape(text_, static_cast<unsigned char>(c));
      continue;
    } else if (isSeparator(text, i)) {
      appendEscape(text_, 0x2028 | (text[i + 2] & 1));
      // With the loop's own step this passes the three bytes of the separator.
      i += 2;
      continue;
    }
    text_ += c;
  }
}

void Output::integer(int64_t number) {
  // The longest values of 64 bits have 20 characters, so to_chars cannot run out of room and its
  // error is not checked.
  char buffer[24];
  text_.append(buffer, std::to_chars(buffer, std::end(buffer), number).ptr);
}
void Output::integer(uint64_t number) {
  char buffer[24];
  text_.append(buffer, std::to_chars(buffer, std::end(buffer), number).ptr);
}

// The shortest text that reads back as the same number, with an exponent only far from 1. JSON has no
// infinity.
void Output::number(double number) {
  if (!std::isfinite(number)) {
    text_ += "null";
    return;
  }
  char buffer[64];
  const double size = std::fabs(number);
  // Zero is excluded, or it would count as tiny. 1e20 is written with all its digits, 1e21 as
  // 1e+21.
  const bool far = size != 0 && (size < 1e-6 || size >= 1e21);
  const auto form = far ? std::chars_format::scientific : std::chars_format::fixed;
  std::string text(buffer, std::to_chars(buffer, std::end(buffer), number, form).ptr);
  // to_chars writes at least two exponent digits: 1e-07 becomes 1e-7. Positive exponents start at
  // 21 and have no zero to lose.
  if (const size_t e = text.find("e-0"); e != text.npos) text.erase(e + 2, 1);
  text_ += text;
}

void Output::bytes(std::string_view bytes) {
  text_ += '"';
  text_ += Base64(bytes);
  text_ += '"';
}

void Output::record(internal::Members members, const void* record) {
  BeginObject();
  for (size_t i = 0; i < members.count; ++i) {
    // Only the table knows the types behind `record`, so table and object must belong together.
    const internal::Member& member = members.begin[i];
    if (member.hidden || (member.omit_empty && member.absent(record))) continue;
    MemberName(member.name);
    member.write(*this, record);
  }
  EndObject();
}

void Output::tree(const json::Value& value) {
  if (const auto* truth = value.As<bool>()) return Value(*truth);
  if (const auto* number = value.As<Number>()) return Value(*number);
  if (const auto* text = value.As<std::string>()) return string(*text);
  if (const auto* list = value.As<json::Value::List>()) return Value(*list);
  if (const auto* object = value.As<json::Value::Object>()) return Value(*object);
  // What matches none of the types above is written as null, so a new alternative of Value needs
  // its own line here.
  raw("null");
}

std::string Indent(std::string_view compact, std::string_view indent, std::string_view prefix) {
  std::string out;
  size_t level = 0;
  auto line = [&] {
    out += '\n';
    out += prefix;
    for (size_t i = 0; i < level; ++i) out += indent;
  };
  for (size_t i = 0; i < compact.size(); ++i) {
    const char c = compact[i];
    if (c == '"') {
      // Strings are copied whole, so brackets and commas in them do nothing. Steps of two over a
      // backslash keep an escaped quote from ending the string.
      size_t end = i + 1;
      while (end < compact.size() && compact[end] != '"') end += compact[end] == '\\' ? 2 : 1;
      out += compact.substr(i, end + 1 - i);
      i = end;
    } else if (c == '{' || c == '[') {
      out += c;
      // In ASCII the closing bracket is two behind the opening one, for braces too; Open and Next
      // rely on this as well.
      if (i + 1 < compact.size() && compact[i + 1] == c + 2) {  // the closing one: {} and [] stay together
        out += compact[++i];
      } else {
        ++level;
        line();
      }
    } else if (c == '}' || c == ']') {
      // The level drops first, so that the closing bracket lines up with the line that opened it.
      --level;
      line();
      out += c;
    } else {
      // White space in the input would be copied, too, so the text has to be compact for an even
      // result.
      out += c;
      if (c == ',') line();
      if (c == ':') out += ' ';
    }
  }
  return out;
}

// ---- Reading ----

bool Input::fail(std::string what) {
  // The first reason stays, since callers may fail again on the way out with less to say.
  if (!failed_) {
    failed_ = true;
    what_ = std::move(what);
  }
  return false;
}

bool Input::wrong(std::string_view expected) {
  // Peek moves at_ past white space, so the message gives the position of the offending character.
  const char c = Peek();
  if (at_ >= text_.size()) return fail("the JSON text ends too early");
  const std::string_view kind = kindAt(c);
  if (kind.empty() || !expected.starts_with("a")) return fail(fmt::format("expected {}", expected));
  return fail(fmt::format("expected {}, found {}", expected, kind));
}

bool Input::failInside(const std::string& place) {
  // Builds the path from the inside out: "size" inside "config" gives "config.size", and
  // "[2].size" inside "layers" gives "layers[2].size".
  place_ = place + (place_.empty() || place_[0] == '[' ? "" : ".") + place_;
  return false;
}

bool Input::pass(const Status& status) {
  if (status) return true;
  // Failure returns this error unchanged, without place or byte; the empty text below only sets
  // failed_.
  foreign_ = status.error();
  return fail("");
}

Error Input::Failure() const {
  if (foreign_) return *foreign_;
  std::string text = fmt::format("{}{}{} at byte {}", place_, place_.empty() ? "" : ": ", what_, at_);
  if (at_ >= text_.size()) return Error(std::move(text), {ErrUnexpectedEnd});
  return Error(std::move(text));
}

// '\0' may be the end or a zero byte in the text, so wrong and End compare at_ with the size.
char Input::Peek() {
  while (at_ < text_.size() && isSpace(text_[at_])) ++at_;
  return at_ < text_.size() ? text_[at_] : '\0';
}

bool Input::End() {
  if (failed_) return false;
  Peek();
  return at_ == text_.size() || fail("data after the JSON value");
}

// True leaves at_ before the first element. False means an empty container or a failure, so a loop
// over Open and Next has to check for failure afterwards.
bool Input::Open(char bracket) {
  if (Peek() != bracket) return wrong(kindAt(bracket));
  // Counted before anything inside is read, which bounds the recursion of skip. An empty container
  // gives its level back below, others in Next.
  if (++depth_ > limits::kJsonDepth) return fail("the JSON text is nested too deeply");
  ++at_;
  if (Peek() != bracket + 2) return true;
  ++at_;
  --depth_;
  return false;
}

bool Input::Next(char bracket) {
  if (failed_) return false;
  const char c = Peek();
  if (c == ',') {
    ++at_;
    // A comma promises another element: in [1,] the reader of that element meets the ']' and
    // fails.
    return true;
  }
  if (c != bracket + 2) return wrong(bracket == '{' ? "',' or '}'" : "',' or ']'");
  ++at_;
  --depth_;
  return false;
}

bool Input::Name(std::string& name) {
  if (Peek() != '"') return wrong("a member name");
  if (!string(name)) return false;
  if (Peek() != ':') return wrong("':'");
  ++at_;
  return true;
}

bool Input::skipWord(std::string_view word) {
  if (!text_.substr(at_).starts_with(word)) {
    // "nul" at the end of the text is cut short, "nux" is wrong. Moving at_ to the end makes
    // Failure add ErrUnexpectedEnd to the first.
    return text_.size() - at_ < word.size() && word.starts_with(text_.substr(at_))
               ? (at_ = text_.size(), fail("the JSON text ends too early"))
               : wrong("'" + std::string(word) + "'");
  }
  at_ += word.size();
  return true;
}

// False means another value, with only white space passed, or a misspelled null, which has set
// failed_.
bool Input::isNull() { return Peek() == 'n' && skipWord("null"); }

bool Input::boolean(bool& value) {
  const char c = Peek();
  if (c != 't' && c != 'f') return wrong("a boolean");
  value = c == 't';
  return skipWord(value ? "true" : "false");
}

bool Input::number(std::string_view& literal) {
  const char first = Peek();
  if (first != '-' && !isDigit(first)) return wrong("a number");
  const size_t start = at_;
  auto digits = [&] {
    const size_t from = at_;
    while (at_ < text_.size() && isDigit(text_[at_])) ++at_;
    // At least one digit is required: "-x", "1.x" and "1ex" fail here.
    return at_ > from || wrong("'0' to '9'");
  };
  auto take = [&](char a, char b) {
    if (at_ >= text_.size() || (text_[at_] != a && text_[at_] != b)) return false;
    ++at_;
    return true;
  };
  take('-', '-');
  // A leading zero stands alone. Of 01 only the 0 is taken, and the 1 is refused by Next or End.
  if (!take('0', '0') && !digits()) return false;
  if (take('.', '.') && !digits()) return false;
  if (take('e', 'E')) {
    take('+', '-');
    if (!digits()) return false;
  }
  literal = text_.substr(start, at_ - start);
  return true;
}

bool Input::integer(int64_t& value, int64_t least, int64_t most) {
  std::string_view literal;
  if (!number(literal)) return false;
  // from_chars stops at a point or exponent, so 1.0 and 1e3 are no integers here. A number too
  // large is still read to its last digit, which tells the two messages apart.
  const auto [end, error] = std::from_chars(literal.data(), literal.data() + literal.size(), value);
  if (error == std::errc() && end == literal.end() && value >= least && value <= most) return true;
  // Back to the start of the number, so that the message points there.
  at_ -= literal.size();
  return fail(end == literal.end() ? "the number is out of range" : "expected an integer");
}

bool Input::integer(uint64_t& value, uint64_t most) {
  std::string_view literal;
  if (!number(literal)) return false;
  // from_chars takes no minus for unsigned types, yet -0 is a valid zero. Other negative numbers
  // stop it at once, and their minus selects "out of range".
  if (literal == "-0") literal.remove_prefix(1);
  const auto [end, error] = std::from_chars(literal.data(), literal.data() + literal.size(), value);
  if (error == std::errc() && end == literal.end() && value <= most) return true;
  at_ -= literal.size();
  return fail(end == literal.end() || literal[0] == '-' ? "the number is out of range"
                                                        : "expected an integer");
}

// `plain` tells whether the bytes between the quotes are the string's own.
bool Input::skipString(bool& plain) {
  plain = true;
  // Steps over the opening quote, on which the caller must have left at_.
  ++at_;
  for (; (at_ += plainRun(text_.substr(at_))) < text_.size(); ++at_) {
    const auto c = static_cast<unsigned char>(text_[at_]);
    if (c == '"') {
      ++at_;
      return true;
    }
    if (c < 0x20) return fail("control character in a string");
    // Sends bytes outside ASCII through unescape, which reads them character by character; a plain
    // string is copied as it stands.
    if (c >= 0x80) plain = false;
    if (c != '\\') continue;
    plain = false;
    if (++at_ == text_.size()) break;
    if (text_[at_] == 'u') {
      for (int i = 0; i < 4; ++i) {
        if (++at_ == text_.size()) return fail("the JSON text ends too early");
        if (hexDigit(text_[at_]) < 0) return fail("invalid escape in a string");
      }
    } else if (std::string_view("\"\\/bfnrt").find(text_[at_]) == std::string_view::npos) {
      return fail("invalid escape in a string");
    }
  }
  return fail("the JSON text ends too early");
}

bool Input::string(std::string& value) {
  if (Peek() != '"') return wrong("a string");
  const size_t start = at_ + 1;
  bool plain;
  if (!skipString(plain)) return false;
  // at_ is behind the closing quote, hence the minus 1.
  const std::string_view content = text_.substr(start, at_ - 1 - start);
  if (plain) {
    value = content;
  } else {
    value = unescape(content);
  }
  return true;
}

bool Input::bytes(std::string& value) {
  std::string text;
  if (!string(text)) return false;
  auto bytes = FromBase64(text);
  if (!bytes) return fail("invalid base64 text");
  // Assigned only after success, so bad base64 leaves the old value.
  value = std::move(*bytes);
  return true;
}

bool Input::time(Time& value) {
  std::string text;
  if (!string(text)) return false;
  const auto time = Time::Parse(text);
  if (!time) return fail("expected a time in RFC 3339 form");
  value = *time;
  return true;
}

bool Input::skip() {
  const char c = Peek();
  if (c == '{' || c == '[') {
    // Uses the same Open and Next as real reading, so skipped parts must be well-formed and within
    // the depth limit, too.
    for (bool more = Open(c); more; more = Next(c)) {
      if (c == '{') {
        bool plain;
        if (Peek() != '"') return wrong("a member name");
        // The name is checked but not built, so dropping it takes no memory.
        if (!skipString(plain)) return false;
        if (Peek() != ':') return wrong("':'");
        ++at_;
      }
      if (!skip()) return false;
    }
    return !failed_;
  }
  if (c == '"') {
    bool plain;
    return skipString(plain);
  }
  if (c == 't' || c == 'f' || c == 'n') return skipWord(c == 't' ? "true" : c == 'f' ? "false" : "null");
  std::string_view literal;
  return kindAt(c).empty() ? wrong("a value") : number(literal);
}

bool Input::ReadText(std::string_view& value) {
  // Leaves out white space in front, and skip stops right behind the value. The result is a view
  // into the input and lives no longer than that.
  Peek();
  const size_t start = at_;
  if (!skip()) return false;
  value = text_.substr(start, at_ - start);
  return true;
}

bool Input::tree(json::Value& value) {
  // Reads into a fresh object of the type that the first character announces; `value` changes only
  // if that worked.
  auto read = [&]<class T>(T content) {
    if (!Read(content)) return false;
    value.value = std::move(content);
    return true;
  };
  switch (Peek()) {
    case '{':
      return read(json::Value::Object());
    case '[':
      return read(json::Value::List());
    case '"':
      return read(std::string());
    case 't':
    case 'f':
      return read(false);
    case 'n':
      value = {};
      return isNull();
    default:
      return kindAt(Peek()).empty() ? wrong("a value") : read(Number());
  }
}

bool Input::record(internal::Members members, void* record) {
  if (Peek() != '{') return wrong("an object");
  const internal::Member* end = members.begin + members.count;
  std::string name;
  // A repeated name is no error: its member is read again.
  for (bool more = Open('{'); more; more = Next('{')) {
    if (!Name(name)) return false;
    // An exact match wins over one that differs in case, whatever their order in the table. Hidden
    // members count as unknown.
    const internal::Member* member = std::find_if(
        members.begin, end, [&](const internal::Member& m) { return !m.hidden && m.name == name; });
    if (member == end) {
      member = std::find_if(members.begin, end,
                            [&](const internal::Member& m) { return !m.hidden && EqualFold(m.name, name); });
    }
    if (member == end) {
      if (!skip()) return false;
    } else if (!member->read(*this, record)) {
      return failInside(std::string(member->name));
    }
  }
  // The loop also ends when Open or Next failed.
  return !failed_;
}

Status Check(std::string_view text) {
  Input in(text);
  std::string_view value;
  // ReadText stops behind the first value, so End is needed to refuse a second one.
  if (!in.ReadText(value) || !in.End()) return in.Failure();
  return {};
}

// Finds where the document ends without understanding it: a bracket that closes the first one, or for a value
// without brackets the character behind it. Decoding it then tells whether it is one.
Sequence::Sequence(Reader& reader) : Sequence(reader, limits::kManifest) {}

Result<std::string_view> Sequence::NextText() {
  // The returned text is a view into buffer_, good until the next call, which may move the buffer.
  // An empty one means that the stream has no more documents.
  size_t at = begin_;
  int depth = 0;
  bool started = false, in_string = false, scalar = false;
  auto tooLong = [&] { return Errorf("a JSON document has more than {} bytes", limit_); };
  while (true) {
    for (; at < buffer_.size(); ++at) {
      const char c = buffer_[at];
      if (!started) {
        if (isSpace(c)) continue;
        begin_ = at;
        started = true;
        scalar = c != '{' && c != '[' && c != '"';
        in_string = c == '"';
        // The first bracket is counted here, because `continue` passes over the code that counts
        // the others.
        depth = in_string ? 0 : 1;
        continue;
      }
      bool complete = false;
      if (in_string) {
        if (c == '\\') {
          ++at;  // whatever follows does not end the string; it may still have to be read
        } else if (c == '"') {
          in_string = false;
          complete = depth == 0;
        }
      } else if (scalar) {
        if (!isSpace(c) && std::string_view("{}[]\",:").find(c) == std::string_view::npos) continue;
        // The character behind a scalar is given back, as it may start the next document: of `1 2`
        // the first text is `1`, and begin_ then stands on the space.
        --at;
        complete = true;
      } else if (c == '"') {
        in_string = true;
      } else if (c == '{' || c == '[') {
        ++depth;
      } else if (c == '}' || c == ']') {
        // Brackets are counted without regard to their kind, so [} is cut out as a document and
        // left to decoding.
        complete = --depth == 0;
      }
      if (complete) {
        const auto document = std::string_view(buffer_).substr(begin_, at + 1 - begin_);
        begin_ = at + 1;
        if (static_cast<int64_t>(document.size()) > limit_) return tooLong();
        return document;
      }
    }
    // Only white space so far: dropping it keeps it from counting against the limit.
    if (!started) begin_ = buffer_.size();
    if (static_cast<int64_t>(buffer_.size() - begin_) > limit_) return tooLong();
    if (ended_) {
      const auto document = std::string_view(buffer_).substr(begin_);
      // At the end of the stream a scalar is complete, an open bracket or string is not.
      if (started && !scalar) return Error("the JSON text ends too early", {ErrUnexpectedEnd});
      begin_ = buffer_.size();
      return document;
    }
    // Finished documents leave the buffer, and the scan goes on at the same byte, so none is
    // looked at twice.
    buffer_.erase(0, begin_);
    at -= begin_;
    begin_ = 0;
    const size_t have = buffer_.size();
    buffer_.resize(have + kBufferSize);
    auto got = reader_.Read(std::span(buffer_).subspan(have));
    // Trimmed before the error is looked at, so that no filler bytes stay behind a failed read.
    buffer_.resize(have + (got ? *got : 0));
    if (!got) return got.error();
    ended_ = *got == 0;
  }
}

// ---- Strict reading ----

Status DecodeStrict(std::string_view text, const std::function<Target(const std::string& name)>& find) {
  Input in(text);
  if (in.Peek() != '{') {
    std::string_view value;
    Value found;
    // The message names what was found: an array by its character code, 91, a string decoded and
    // quoted, others as they stand, null as <nil>.
    const char bracket = in.Peek();
    if (bracket == '[') return Errorf("JSON object expected, got {}", static_cast<int>(bracket));
    if (!in.ReadText(value)) return in.Failure();
    if (bracket != '"') return Errorf("JSON object expected, got {}", value == "null" ? "<nil>" : value);
    return Errorf("JSON object expected, got {}", Quote(TRY(Decode<std::string>(value))));
  }
  std::set<std::string> seen;
  std::string name;
  for (bool more = in.Open('{'); more; more = in.Next('{')) {
    if (!in.Name(name)) return in.Failure();
    if (!seen.insert(name).second) return Errorf("Duplicate key {}", Quote(name));
    const Target target = find(name);
    // Checked before the value is read, so an unknown key is reported even if its value is
    // malformed.
    if (!target) return Errorf("Unknown key {}", Quote(name));
    std::string_view value;
    if (!in.ReadText(value)) return in.Failure();
    // The function decodes the raw text itself, and its error ends the reading unchanged. Members
    // before it have taken effect by then.
    TRY(target(value));
  }
  if (in.Failed()) return in.Failure();
  if (!in.End()) return Errorf("Unexpected data after JSON object");
  return {};
}

Status DecodeStrict(std::string_view text, const std::map<std::string, Target>& members) {
  std::set<std::string> missing;
  // Starts with all names and loses those that occur. The set is sorted, so of several missing
  // keys the first in byte order is reported.
  for (const auto& [name, target] : members) missing.insert(name);
  TRY(DecodeStrict(text, [&](const std::string& name) -> Target {
    missing.erase(name);
    const auto member = members.find(name);
    return member == members.end() ? nullptr : member->second;
  }));
  if (!missing.empty()) return Errorf("Key {} missing in a JSON object", Quote(*missing.begin()));
  return {};
}

}  // namespace json
