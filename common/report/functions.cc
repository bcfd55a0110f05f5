/*
 * Holds the functions a template can call by name, and the table that maps names to them. They
 * share one signature: the function checks the number of arguments, where it is limited, then
 * their types, and returns a Value or an error that the template passes on. The helpers at the top
 * do these checks, and TRY leaves the function at the first failure. Nothing is kept between calls
 * except the locales and the table, which are built once on first use.
 */
#include "common/report/functions.h"

#include <wctype.h>

#include <algorithm>
#include <clocale>
#include <compare>
#include <map>
#include <optional>

#include "base/text.h"
#include "base/url.h"
#include "common/report/format.h"

namespace report {

namespace {

// Applies to either side of pad separately, so a small template can't demand an enormous string.
constexpr int64_t kMaxPadding = 1'000'000;

// ---- Arguments ----

Status count(Arguments arguments, size_t least, size_t most) {
  if (arguments.size() >= least && arguments.size() <= most) return {};
  return Errorf("wrong number of args: want {} got {}", least, arguments.size());
}

template <class T>
Result<const T*> argument(Arguments arguments, size_t i, std::string_view expected) {
  if (const T* value = arguments[i].As<T>()) return value;
  return Errorf("wrong type for value; expected {}; got {}", expected, arguments[i].TypeName());
}
Result<std::string> text(Arguments arguments, size_t i) {
  return *TRY(argument<std::string>(arguments, i, "string"));
}
Result<int64_t> number(Arguments arguments, size_t i) { return *TRY(argument<int64_t>(arguments, i, "int")); }

// ---- Text ----

using Letter = wint_t (*)(wint_t, locale_t);

// Changes text one character at a time. Where NextRune reports no valid character, the byte in
// front is copied as it stood and change never sees it.
std::string mapLetters(std::string_view text, const auto& change) {
  std::string result;
  while (!text.empty()) {
    bool valid = false;
    const std::string_view before = text;
    const char32_t rune = NextRune(text, &valid);
    if (valid) {
      AppendRune(result, change(rune));
    } else {
      result += before[0];
    }
  }
  return result;
}

// The program itself runs in the "C" locale, where only ASCII has letters.
locale_t letters() {
  // Both locales are made on the first call and kept for the life of the process. newlocale gives
  // null if the system has no C.UTF-8; then the plain "C" locale serves.
  static const locale_t locale = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
  static const locale_t fallback = newlocale(LC_CTYPE_MASK, "C", nullptr);
  return locale ? locale : fallback;
}
char32_t upperRune(char32_t c) {
  return static_cast<char32_t>(towupper_l(static_cast<wint_t>(c), letters()));
}
char32_t lowerRune(char32_t c) {
  return static_cast<char32_t>(towlower_l(static_cast<wint_t>(c), letters()));
}

Result<Value> lower(Arguments arguments) {
  TRY(count(arguments, 1, 1));
  return Value(mapLetters(TRY(text(arguments, 0)), lowerRune));
}
Result<Value> upper(Arguments arguments) {
  TRY(count(arguments, 1, 1));
  return Value(mapLetters(TRY(text(arguments, 0)), upperRune));
}
Result<Value> title(Arguments arguments) {
  TRY(count(arguments, 1, 1));
  bool inside = false;
  return Value(mapLetters(TRY(text(arguments, 0)), [&](char32_t c) {
    // exchange stores whether c belongs to a word and returns the same answer for the character
    // before it, so first is true at the start of a word. Underscores and apostrophes count as
    // inside: "b-c d_e" becomes "B-C D_e".
    const bool first =
        !std::exchange(inside, c == '_' || c == '\'' || iswalnum_l(static_cast<wint_t>(c), letters()));
    return first ? upperRune(c) : c;
  }));
}

Result<Value> join(Arguments arguments) {
  TRY(count(arguments, 2, 2));
  std::vector<std::string> parts;
  // One item that is no string fails the whole call; nothing is converted on the way.
  for (const Value& item : *TRY(argument<List>(arguments, 0, "list"))) {
    const std::string* part = item.As<std::string>();
    if (!part) return Errorf("wrong type for value; expected a list of strings");
    parts.push_back(*part);
  }
  return Value(Join(parts, TRY(text(arguments, 1))));
}
Result<Value> split(Arguments arguments) {
  TRY(count(arguments, 2, 2));
  const std::string whole = TRY(text(arguments, 0)), separator = TRY(text(arguments, 1));
  List parts;
  if (!separator.empty()) {
    for (std::string& part : Split(whole, separator)) parts.emplace_back(std::move(part));
  } else {  // into characters
    for (std::string_view rest = whole; !rest.empty();) {
      const std::string_view before = rest;
      NextRune(rest);
      // NextRune shortens rest by one character, so the difference in size is that character's
      // length in bytes: 2 for "é". An empty text gives an empty list.
      parts.emplace_back(std::string(before.substr(0, before.size() - rest.size())));
    }
  }
  return Value(std::move(parts));
}
Result<Value> json(Arguments arguments) {
  TRY(count(arguments, 1, 1));
  // In front of "::" only namespaces, types and templates are looked up, so this function's own
  // name doesn't hide the namespace json.
  return Value(json::EncodePlain(arguments[0]));
}
Result<Value> pad(Arguments arguments) {
  TRY(count(arguments, 3, 3));
  const std::string whole = TRY(text(arguments, 0));
  const int64_t before = TRY(number(arguments, 1)), after = TRY(number(arguments, 2));
  if (before < 0 || after < 0) return Errorf("negative count");
  if (before > kMaxPadding || after > kMaxPadding) return Errorf("count above {}", kMaxPadding);
  // An empty text stays empty instead of turning into blanks, so a missing value leaves no gap in
  // the output.
  if (whole.empty()) return Value(whole);
  return Value(std::string(static_cast<size_t>(before), ' ') + whole +
               std::string(static_cast<size_t>(after), ' '));
}
Result<Value> truncate(Arguments arguments) {
  TRY(count(arguments, 2, 2));
  const int64_t length = TRY(number(arguments, 1));
  if (length < 0) return Errorf("negative length");
  // The length counts bytes, as in len and slice. substr stops at the end of the text, so "abc"
  // cut to 9 stays "abc".
  return Value(TRY(text(arguments, 0)).substr(0, static_cast<size_t>(length)));
}

Result<Value> html(Arguments arguments) {
  std::string result;
  for (const Value& value : arguments) result += value.Text();
  // The ampersand has to come first. The other replacements bring in ampersands of their own,
  // which a later pass would escape a second time.
  for (const auto& [character, escaped] :
       {std::pair("&", "&amp;"), {"<", "&lt;"}, {">", "&gt;"}, {"\"", "&#34;"}, {"'", "&#39;"}}) {
    result = ReplaceAll(std::move(result), character, escaped);
  }
  return Value(std::move(result));
}
Result<Value> urlquery(Arguments arguments) {
  std::string result;
  for (const Value& value : arguments) result += value.Text();
  // The plus signs are put in after the escaping, so that UrlEscape doesn't get to see them.
  return Value(ReplaceAll(UrlEscape(result), "%20", "+"));
}

// Blanks stand only between two values that are no strings.
Result<Value> print(Arguments arguments) {
  std::string result;
  for (size_t i = 0; i < arguments.size(); ++i) {
    // Both neighbours must be something other than a string: 1, 2, "a", 3 gives "1 2a3".
    if (i && !arguments[i].As<std::string>() && !arguments[i - 1].As<std::string>()) result += ' ';
    result += arguments[i].Text();
  }
  return Value(std::move(result));
}
Result<Value> println(Arguments arguments) {
  std::string result;
  // Unlike print, this separates strings as well. Without arguments the result is just the line
  // end.
  for (const Value& value : arguments) result += (&value == &arguments[0] ? "" : " ") + value.Text();
  return Value(result + "\n");
}
Result<Value> printf(Arguments arguments) {
  TRY(count(arguments, 1, SIZE_MAX));
  return Value(Format(TRY(text(arguments, 0)), arguments.subspan(1)));
}

// ---- Logic and comparison ----

Result<Value> last(Arguments arguments) {
  // The template stops at the first argument that decides "and" or "or". A call that gets this far
  // was not decided by the earlier ones, so the last is the result.
  TRY(count(arguments, 1, SIZE_MAX));
  return arguments.back();
}
Result<Value> opposite(Arguments arguments) {
  TRY(count(arguments, 1, 1));
  return Value(!arguments[0].Truth());
}

// Nothing for values that have no order.
Result<std::partial_ordering> compare(const Value& a, const Value& b) {
  if (a.As<std::string>() && b.As<std::string>()) return *a.As<std::string>() <=> *b.As<std::string>();
  if (a.As<int64_t>() && b.As<int64_t>()) return *a.As<int64_t>() <=> *b.As<int64_t>();
  if (a.As<double>() && b.As<double>()) return *a.As<double>() <=> *b.As<double>();
  if (a.As<Time>() && b.As<Time>()) return *a.As<Time>() <=> *b.As<Time>();
  return Errorf("incompatible types for comparison: {} and {}", a.TypeName(), b.TypeName());
}
Result<bool> equal(const Value& a, const Value& b) {
  // Nil and Missing count as the same nothing. They are settled before compare, which would fail
  // on them: nothing equals nothing, and differs from any other value without an error.
  const bool no_a = a.As<Nil>() || a.As<Missing>(), no_b = b.As<Nil>() || b.As<Missing>();
  if (no_a || no_b) return no_a && no_b;
  // Bools can be equal but have no order, so compare doesn't know them.
  if (a.As<bool>() && b.As<bool>()) return *a.As<bool>() == *b.As<bool>();
  return TRY(compare(a, b)) == 0;
}

Result<Value> eq(Arguments arguments) {  // to any of the others
  TRY(count(arguments, 2, SIZE_MAX));
  for (const Value& other : arguments.subspan(1)) {
    // The first match ends the search, so arguments behind it are not checked for their type.
    // Before a match, an incompatible one fails the call.
    if (TRY(equal(arguments[0], other))) return Value(true);
  }
  return Value(false);
}
Result<Value> ne(Arguments arguments) {
  TRY(count(arguments, 2, 2));
  return Value(!TRY(equal(arguments[0], arguments[1])));
}
// Holds turns the ordering into the answer, which lets lt, le, gt and ge share the checks for
// count and type.
template <bool (*Holds)(std::partial_ordering)>
Result<Value> order(Arguments arguments) {
  TRY(count(arguments, 2, 2));
  return Value(Holds(TRY(compare(arguments[0], arguments[1]))));
}

// ---- Collections ----

Result<Value> len(Arguments arguments) {
  TRY(count(arguments, 1, 1));
  size_t length = 0;
  if (const auto* string = arguments[0].As<std::string>()) {
    length = string->size();
  } else if (const auto* list = arguments[0].As<List>()) {
    length = list->size();
  } else if (const auto* map = arguments[0].As<Map>()) {
    length = map->items.size();
  } else {
    return Errorf("len of type {}", arguments[0].TypeName());
  }
  return Value(static_cast<int64_t>(length));
}

// Goes one level deeper with each further argument, so (index x 1 "a") reads key "a" of item 1.
// With a single argument the value comes back unchanged.
Result<Value> index(Arguments arguments) {
  TRY(count(arguments, 1, SIZE_MAX));
  Value value = arguments[0];
  for (size_t i = 1; i < arguments.size(); ++i) {
    if (const auto* map = value.As<Map>()) {
      const auto item = map->items.find(TRY(text(arguments, i)));
      // A missing key gives the map's zero, not an error. The new Value is built before value is
      // overwritten, because map and item point into the old one.
      value = Value(item == map->items.end() ? map->zero : item->second);
      continue;
    }
    const auto* list = value.As<List>();
    const auto* string = value.As<std::string>();
    if (!list && !string) return Errorf("can't index item of type {}", value.TypeName());
    const int64_t at = TRY(number(arguments, i));
    // The negative case is tested first, since the cast would turn it into a huge unsigned number.
    if (at < 0 || static_cast<size_t>(at) >= (list ? list->size() : string->size())) {
      return Errorf("index out of range: {}", at);
    }
    const size_t position = static_cast<size_t>(at);
    // A position in a string gives the byte as a number. The cast to unsigned char keeps bytes
    // from 128 up from becoming negative.
    value = Value(list ? (*list)[position]
                       : Value(static_cast<int64_t>(static_cast<unsigned char>((*string)[position]))));
  }
  return value;
}

Result<Value> slice(Arguments arguments) {
  TRY(count(arguments, 1, 3));
  const auto* list = arguments[0].As<List>();
  const auto* string = arguments[0].As<std::string>();
  if (!list && !string) return Errorf("can't slice item of type {}", arguments[0].TypeName());
  const auto size = static_cast<int64_t>(list ? list->size() : string->size());
  const int64_t from = arguments.size() > 1 ? TRY(number(arguments, 1)) : 0;
  const int64_t to = arguments.size() > 2 ? TRY(number(arguments, 2)) : size;
  // The range includes from and excludes to, so 1 and 2 pick the second item only, and equal
  // bounds give an empty result. The three tests together keep both ends between 0 and size.
  if (from < 0 || to > size || from > to) return Errorf("index out of range: {}:{}", from, to);
  if (string) return Value(string->substr(static_cast<size_t>(from), static_cast<size_t>(to - from)));
  return Value(List(list->begin() + from, list->begin() + to));
}

}  // namespace

// The parser asks here to refuse unknown names, and the running template asks again for each call.
// The table never changes, so a name that was accepted is found later, too.
Function FindFunction(std::string_view name) {
  static const std::map<std::string_view, Function> functions = {
      {"and", last},
      {"eq", eq},
      {"ge", order<std::is_gteq>},
      {"gt", order<std::is_gt>},
      {"html", html},
      {"index", index},
      {"join", join},
      {"json", json},
      {"le", order<std::is_lteq>},
      {"len", len},
      {"lower", lower},
      {"lt", order<std::is_lt>},
      {"ne", ne},
      {"not", opposite},
      {"or", last},
      {"pad", pad},
      {"print", print},
      {"printf", printf},
      {"println", println},
      {"slice", slice},
      {"split", split},
      {"title", title},
      {"truncate", truncate},
      {"upper", upper},
      {"urlquery", urlquery},
  };
  const auto found = functions.find(name);
  return found == functions.end() ? nullptr : found->second;
}

}  // namespace report
