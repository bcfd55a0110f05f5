/*
 * Decodes a document into a tree and writes it again in one fixed form, whatever the spacing and
 * the order of members were. The writers call each other down the tree and append to one shared
 * string; the first error ends the walk, and the caller gets no partial text. Members are sorted,
 * no blanks stand between tokens, and numbers go through a double.
 */
#include "image/signature/sigstore/canonical_json.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "base/json.h"
#include "base/text.h"

namespace signature::sigstore {

namespace {

// Members are ordered by UTF-16 units, which can differ from byte order beyond U+FFFF: U+1F600
// becomes D83D DE00 and sorts before U+FB33, though its UTF-8 bytes sort after.
std::u16string utf16(std::string_view text) {
  std::u16string units;
  while (!text.empty()) {
    const char32_t rune = NextRune(text);
    if (rune < 0x10000) {
      units += static_cast<char16_t>(rune);
    } else {
      units += static_cast<char16_t>(0xD800 + ((rune - 0x10000) >> 10));
      units += static_cast<char16_t>(0xDC00 + ((rune - 0x10000) & 0x3FF));
    }
  }
  return units;
}

void writeString(std::string& out, std::string_view text) {
  out += '"';
  for (const char c : text) {
    if (c == '"' || c == '\\') {
      out += '\\';
      out += c;
    } else if (c >= '\b' && c <= '\r' && c != '\v') {
      out += '\\';
      // The index counts from backspace, 8: a newline, 10, takes the third letter, n. The
      // underscore fills the place of 11, which the condition leaves out.
      out += "btn_fr"[c - '\b'];
    } else if (static_cast<unsigned char>(c) < 0x20) {
      out += fmt::format("\\u{:04x}", c);
    } else {
      out += c;
    }
  }
  out += '"';
}

// As ECMAScript prints a number: its shortest digits, with an exponent only for the very large and small.
std::string number(double value) {
  if (value == 0) return "0";
  char buffer[40];
  const auto end =
      std::to_chars(buffer, std::end(buffer), std::fabs(value), std::chars_format::scientific).ptr;
  const CutResult parts = Cut(std::string_view(buffer, static_cast<size_t>(end - buffer)), "e");
  std::string digits = ReplaceAll(std::string(parts.before), ".", "");
  const int count = static_cast<int>(digits.size());
  // 1234.5 arrives as 1.2345e+03, so the digits are 12345 and point is 4; 1e-7 gives point -6 and
  // keeps its exponent.
  const int point = std::atoi(std::string(parts.after).c_str()) + 1;  // how many digits stand in front of it
  std::string text;
  if (count <= point && point <= 21) {
    text = digits + std::string(static_cast<size_t>(point - count), '0');
  } else if (0 < point && point <= 21) {
    text = digits.insert(static_cast<size_t>(point), ".");
  } else if (-6 < point && point <= 0) {
    text = "0." + std::string(static_cast<size_t>(-point), '0') + digits;
  } else {
    text = (count > 1 ? digits.insert(1, ".") : digits) + fmt::format("e{:+d}", point - 1);
  }
  return value < 0 ? "-" + text : text;
}

Status write(std::string& out, const json::Value& value);

Status writeObject(std::string& out, const json::Value::Object& object) {
  std::vector<std::pair<std::u16string, const json::Value::Object::value_type*>> members;
  for (const auto& member : object) members.emplace_back(utf16(member.first), &member);
  std::sort(members.begin(), members.end());
  out += '{';
  for (const auto& [order, member] : members) {
    // A written value cannot end in an opening brace, so one at the end means that no member has
    // been written yet.
    if (out.back() != '{') out += ',';
    writeString(out, member->first);
    out += ':';
    TRY(write(out, member->second));
  }
  out += '}';
  return {};
}

Status write(std::string& out, const json::Value& value) {
  if (const auto* object = value.As<json::Value::Object>()) return writeObject(out, *object);
  if (const auto* list = value.As<json::Value::List>()) {
    out += '[';
    for (size_t i = 0; i < list->size(); ++i) {
      if (i > 0) out += ',';
      TRY(write(out, (*list)[i]));
    }
    out += ']';
  } else if (const auto* text = value.As<std::string>()) {
    writeString(out, *text);
  } else if (const auto* digits = value.As<json::Number>()) {
    // Integers beyond 2^53 may be rounded: 9007199254740993 comes out as 9007199254740992.
    out += number(TRY(digits->Double()));
  } else if (const auto* boolean = value.As<bool>()) {
    out += *boolean ? "true" : "false";
  } else {
    out += "null";
  }
  return {};
}

}  // namespace

Result<std::string> CanonicalJson(std::string_view document) {
  std::string out;
  TRY(write(out, TRY(json::Decode<json::Value>(document))));
  return out;
}

}  // namespace signature::sigstore
