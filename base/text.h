// The text forms that messages are made of, and the few string operations that everything needs.
#pragma once

#include <chrono>
#include <concepts>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/error.h"

// ---- Values inside messages ----

// The text in double quotes; control characters, quotes, backslashes, bytes that are not UTF-8 and characters
// that print as nothing are escaped: \n, \x1b, \u200b.
std::string Quote(std::string_view text);
// A list as []string{"a", "b"}.
std::string Literal(const std::vector<std::string>& list);
// A list as [a b], a map as map[a:1 b:2].
std::string Plain(const std::vector<std::string>& list);
std::string Plain(const std::map<std::string, std::string>& map);
// 1m4s, 1.5s, 250ms, 0s.
std::string DurationText(std::chrono::nanoseconds duration);

// ---- Bytes as text ----

std::string Hex(std::string_view bytes);  // lower case
Result<std::string> FromHex(std::string_view text);
enum class Base64Form {
  kStandard,     // + and /, padded
  kUrl,          // - and _, padded
  kStandardRaw,  // + and /, not padded
  kUrlRaw        // - and _, not padded
};
std::string Base64(std::string_view bytes, Base64Form form = Base64Form::kStandard);
// Line breaks inside the text are skipped; anything else that does not belong to the form is an error.
Result<std::string> FromBase64(std::string_view text, Base64Form form = Base64Form::kStandard);
std::string Base32(std::string_view bytes);  // A to Z and 2 to 7, padded

// ---- Strings ----

std::vector<std::string> Split(std::string_view text,
                               std::string_view separator);  // "" gives one empty string
// What stands before and behind the first separator; without one: everything and "", and found is false.
struct CutResult {
  std::string_view before, after;
  bool found;
};
CutResult Cut(std::string_view text, std::string_view separator);
std::string Join(const std::vector<std::string>& parts, std::string_view separator);
std::string_view TrimSpace(std::string_view text);
std::string ToLower(std::string_view text);              // ASCII
bool EqualFold(std::string_view a, std::string_view b);  // under Unicode simple case folding
std::string ReplaceAll(std::string text, std::string_view from, std::string_view to);
// Whether an element equals the text under EqualFold, and the list without such elements.
bool InSlice(const std::vector<std::string>& list, std::string_view text);
std::vector<std::string> RemoveFromSlice(std::vector<std::string> list, std::string_view text);
// "key = value" as both sides of the first "=", without the white space around them.
Result<std::pair<std::string, std::string>> ParseKeyValueOpt(std::string_view option);

// The whole text as a number in the range of T, in decimal unless a base is given; a sign only where T has
// one.
template <std::integral T>
Result<T> ParseInteger(std::string_view text, int base = 10);
// 1, t, T, TRUE, true, True and their opposites; else `"maybe": invalid syntax`.
Result<bool> ParseBool(std::string_view text);
// Bytes, from "512", "1.5k", "10 MB" or "2GiB": the units up to p are powers of 1024 in each of their
// spellings. Fails with "invalid size: '-1k'" or "invalid suffix: 'kk'".
Result<int64_t> ParseSize(std::string_view text);

// ---- UTF-8 ----

// Takes the first character off `text` (not empty); U+FFFD and one byte where it is not UTF-8, and `valid` is
// false.
char32_t NextRune(std::string_view& text, bool* valid = nullptr);
void AppendRune(std::string& text, char32_t rune);
bool ValidUtf8(std::string_view text);
