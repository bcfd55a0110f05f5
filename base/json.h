// JSON for the whole tool. Digests and image IDs are taken over what is written here, so the output is exact:
// compact, record fields in declared order, map keys in byte order, `<` `>` `&` U+2028 U+2029 and control
// characters escaped, bytes that are not UTF-8 as U+FFFD. One list of fields drives both directions:
//
//   struct Descriptor {
//     std::string MediaType;
//     int64_t Size = 0;
//     std::optional<std::vector<std::string>> URLs;
//     static constexpr auto JsonFields() {
//       return std::tuple(Field("mediaType", &Descriptor::MediaType), Field("size", &Descriptor::Size),
//                         Field("urls", &Descriptor::URLs, OmitEmpty));
//     }
//   };
//   std::string text = json::Encode(descriptor);
//   auto descriptor = TRY(json::Decode<Descriptor>(text));
//
// What a member can be, and how it is written (read the same way):
//   bool, integers, double, std::string, Time, digest::Digest, Secret, std::chrono::nanoseconds (a number)
//   json::Bytes            a string in standard base64
//   std::vector<T>         [] when empty                std::map<std::string or Digest, T>   {} when empty
//   std::optional<T>       null when absent: this is how an absent list is told from an empty one
//   a record               an object                    an enum        its number, unless it has its own form
//   json::Raw              any value, kept as it was written: order of members and text of numbers
//   json::Number           a number, kept as text       json::Value    any value, as a tree
//   json::Empty            {}: std::map<std::string, json::Empty> is a set
// A type with its own form has `void EncodeJson(json::Output&) const` and `Status DecodeJson(std::string_view
// value)`; for an enum they are free functions beside it: `void EncodeJson(json::Output&, Mode)` and `Status
// DecodeJson(std::string_view value, Mode&)`. DecodeJson gets the text of one value, also of a null, and its
// errors are passed on unchanged.
//
// OmitEmpty leaves out false, 0, "", absent optionals, and lists and maps that are absent or empty. A record
// or a time that is present is written, and so is an optional that holds 0 or "".
//
// Reading: a member belongs to the field of exactly its name, else to one that differs in letter case only;
// unknown members are ignored; null leaves a field as it is (a list, map or optional: absent); a wrong type
// fails, and so does an integer with a fraction or an exponent; the last of repeated members wins; nesting
// ends at limits::kJsonDepth. Error texts name the field and the position and never quote the document, which
// may hold secrets.
//
// Lists of fields are not inherited: a derived record declares its own, perhaps with Embedded<Base>().
#pragma once

#include <array>
#include <chrono>
#include <cmath>
#include <concepts>
#include <cstdint>
#include <functional>
#include <limits>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

#include "base/digest.h"
#include "base/error.h"
#include "base/io.h"
#include "base/secret.h"
#include "base/text.h"
#include "base/time.h"

namespace json {

class Output;
class Input;

// ---- Member types ----

// Bytes that stand as standard base64 in a document.
struct Bytes : std::string {
  using std::string::string;
  Bytes() = default;
  Bytes(std::string bytes) : std::string(std::move(bytes)) {}  // NOLINT
};

// A value as its text, without white space around it. Made by hand, the text must be valid JSON; an empty one
// is written as null.
struct Raw {
  std::string text;
  Raw() = default;
  explicit Raw(std::string t) : text(std::move(t)) {}
  bool Empty() const { return text.empty(); }
  bool IsNull() const { return text == "null"; }
  friend bool operator==(const Raw&, const Raw&) = default;
};

// A number as its text. Made by hand, the text must be a valid JSON number; an empty one is written as 0.
struct Number {
  std::string text;
  Number() = default;
  explicit Number(std::string t) : text(std::move(t)) {}
  // The exact value where it is a whole number in the range of T: 1e3 and 1.0 are, 1.5 and 1e300 are not.
  template <std::integral T = int64_t>
  Result<T> Integer() const {
    return ParseInteger<T>(TRY(whole()));
  }
  Result<double> Double() const;  // fails beyond the range
  friend bool operator==(const Number&, const Number&) = default;

 private:
  Result<std::string> whole() const;  // without exponent and fraction
};

// The number without its fraction, or an error when that is outside the range of T.
template <std::integral T>
Result<T> FromDouble(double number) {
  const double whole = std::trunc(number), limit = std::ldexp(1.0, std::numeric_limits<T>::digits);
  if (!(whole >= (std::signed_integral<T> ? -limit : 0) && whole < limit)) {
    return Errorf("{} is out of range", number);
  }
  return static_cast<T>(whole);
}

// The object without members. What it is read from must be an object, whose members are ignored.
struct Empty {
  static constexpr std::tuple<> JsonFields() { return {}; }
  friend bool operator==(const Empty&, const Empty&) = default;
};

// Any value as a tree, for documents that no record describes.
struct Value {
  using List = std::vector<Value>;
  using Object = std::map<std::string, Value>;
  std::variant<std::monostate, bool, Number, std::string, List, Object> value;

  Value() = default;                              // null
  Value(std::same_as<bool> auto b) : value(b) {}  // NOLINT
  template <std::integral T>
  requires(!std::same_as<T, bool>) Value(T number) : value(Number(fmt::format("{}", number))) {}  // NOLINT
  Value(Number number) : value(std::move(number)) {}                                              // NOLINT
  Value(std::string text) : value(std::move(text)) {}                                             // NOLINT
  Value(const char* text) : value(std::string(text)) {}                                           // NOLINT
  Value(List list) : value(std::move(list)) {}                                                    // NOLINT
  Value(Object object) : value(std::move(object)) {}                                              // NOLINT

  bool Empty() const { return value.index() == 0; }
  // The content when it is of this type, else null.
  template <class T>
  const T* As() const {
    return std::get_if<T>(&value);
  }
  // The member of an object; null when there is none or this is no object.
  const Value* Find(const std::string& name) const;
  // null, bool, number, string, array or object.
  std::string_view Kind() const;
  friend bool operator==(const Value&, const Value&) = default;
};

// ---- Writing ----

template <class T>
std::string Encode(const T& value);
// One member or element a line, behind `prefix` (except on the first line) and one `indent` a level; no final
// line end.
template <class T>
std::string EncodeIndented(const T& value, std::string_view indent = "  ", std::string_view prefix = "");
// As Encode, but `<`, `>` and `&` stand as they are: for people, never for digests.
template <class T>
std::string EncodePlain(const T& value);

// ---- Reading ----

// The whole text must be one value; white space may surround it.
template <class T>
Result<T> Decode(std::string_view text);
// The same over a record that holds defaults: fields that the document lacks keep them. After an error the
// record is half read.
template <class T>
Status DecodeInto(std::string_view text, T& value);
// The first value; whatever follows it is not looked at.
template <class T>
Result<T> DecodeFirst(std::string_view text);
// Whether the whole text is one value, without reading it into anything.
Status Check(std::string_view text);

// A stream of documents, with or without white space between them. Each is returned as soon as it is
// complete, while the stream goes on. One of more than `limit` bytes is an error.
class Sequence {
 public:
  explicit Sequence(Reader& reader);  // limits::kManifest
  Sequence(Reader& reader, int64_t limit) : reader_(reader), limit_(limit) {}
  // The text of the next document, valid until the next call; empty at the end of the stream.
  Result<std::string_view> NextText();
  // The next document; nothing at the end of the stream.
  template <class T>
  Result<std::optional<T>> Next() {
    const std::string_view text = TRY(NextText());
    if (text.empty()) return std::optional<T>();
    return std::optional<T>(TRY(Decode<T>(text)));
  }

 private:
  Reader& reader_;
  int64_t limit_;
  std::string buffer_;
  size_t begin_ = 0;  // of what is not yet returned
  bool ended_ = false;
};

// ---- Strict reading ----

// Where the value of one member goes.
using Target = std::function<Status(std::string_view value)>;
template <class T>
Target Into(T& destination) {
  return [&destination](std::string_view value) { return DecodeInto(value, destination); };
}
// Reads one object whose members are known exactly, letter case included, and stand there once. `find`
// returns the member's target, or null for an unknown name. Fails with `JSON object expected, got true`,
// `Duplicate key "a"`, `Unknown key "b"`, `Unexpected data after JSON object`, the reader's own message, or a
// target's error as it is.
Status DecodeStrict(std::string_view text, const std::function<Target(const std::string& name)>& find);
// The same where every one of `members` must be there: else `Key "a" missing in a JSON object`.
Status DecodeStrict(std::string_view text, const std::map<std::string, Target>& members);

// ---- Lists of fields ----

namespace internal {

struct Option {
  bool omit_empty = false;
};

template <class Access>
struct FieldOf {
  static constexpr bool kEmbedded = false;
  std::string_view name;
  Access access;
  Option option;
  int depth = 0;  // how many embedded records it stands in
};
template <class Access, class Record>
struct EmbeddedOf {
  static constexpr bool kEmbedded = true;
  using Inner = Record;
  Access access;
};

template <class Record, class M>
struct MemberAccess {
  M Record::*member;
  template <class R>
  constexpr auto& operator()(R& record) const {
    return record.*member;
  }
};
template <class Base>
struct BaseAccess {
  constexpr Base& operator()(Base& record) const { return record; }
  constexpr const Base& operator()(const Base& record) const { return record; }
};
template <class Outer, class Inner>
struct ChainAccess {
  Outer outer;
  Inner inner;
  template <class R>
  constexpr auto& operator()(R& record) const {
    return inner(outer(record));
  }
};

}  // namespace internal

// The following three are also reachable without `json::`.
inline constexpr internal::Option OmitEmpty{.omit_empty = true};

template <class Record, class M>
constexpr auto Field(std::string_view name, M Record::*member, internal::Option option = {}) {
  return internal::FieldOf<internal::MemberAccess<Record, M>>{name, {member}, option};
}

// The fields of a record inside this one, as if they were this one's own. A field of the same name that this
// one declares itself replaces the embedded one, and stands where this one has it.
template <class Record, class M>
constexpr auto Embedded(M Record::*member) {
  return internal::EmbeddedOf<internal::MemberAccess<Record, M>, M>{{member}};
}
template <class Base>
constexpr auto Embedded() {
  return internal::EmbeddedOf<internal::BaseAccess<Base>, Base>{};
}

// ---- How it works: a table for each record, and code that is shared by all of them ----

namespace internal {

template <class T>
concept Record = requires {
  T::JsonFields();
};
template <class T>
concept OwnOutput = requires(const T& v, Output& out) {
  v.EncodeJson(out);
};
template <class T>
concept FreeOutput = std::is_enum_v<T> && requires(const T& v, Output& out) {
  EncodeJson(out, v);
};
template <class T>
concept OwnInput = requires(T& v, std::string_view text) {
  v.DecodeJson(text);
};
template <class T>
concept FreeInput = std::is_enum_v<T> && requires(T& v, std::string_view text) {
  DecodeJson(text, v);
};
template <class T>
concept Map = requires {
  typename T::mapped_type;
};
template <class T>
concept Text = std::same_as<T, std::string> || std::same_as<T, std::string_view>;
template <class T>
concept List = !Map<T> && !Text<T> && !std::same_as<T, Bytes> && requires(T & v) {
  v.begin();
  typename T::value_type;
};

template <class T>
struct IsOptional : std::false_type {};
template <class T>
struct IsOptional<std::optional<T>> : std::true_type {};

template <class T>
bool Absent(const T& v) {
  if constexpr (IsOptional<T>::value) {
    using Inner = typename T::value_type;
    if constexpr (Map<Inner> || List<Inner> || std::same_as<Inner, Bytes>) {
      return !v || v->empty();
    } else {
      return !v;
    }
  } else if constexpr (Record<T>) {
    return false;
  } else if constexpr (std::is_arithmetic_v<T> || std::is_enum_v<T>) {
    return v == T{};
  } else if constexpr (std::same_as<T, std::chrono::nanoseconds>) {
    return v.count() == 0;
  } else if constexpr (requires { v.empty(); }) {
    return v.empty();
  } else if constexpr (requires { v.Empty(); }) {
    return v.Empty();
  } else {
    return false;
  }
}

// A field of a record whose type is forgotten.
struct Member {
  std::string_view name;
  bool omit_empty = false;
  bool hidden = false;  // replaced by an outer field of the same name
  int depth = 0;
  bool (*absent)(const void* record) = nullptr;
  void (*write)(Output& out, const void* record) = nullptr;
  bool (*read)(Input& in, void* record) = nullptr;
};
struct Members {
  const Member* begin;
  size_t count;
};

template <class T>
constexpr auto Flatten();

template <class F>
constexpr auto FlattenField(const F& field) {
  if constexpr (F::kEmbedded) {
    return std::apply(
        [&](const auto&... inner) {
          return std::tuple(FieldOf<ChainAccess<decltype(field.access), decltype(inner.access)>>{
              inner.name, {field.access, inner.access}, inner.option, inner.depth + 1}...);
        },
        Flatten<typename F::Inner>());
  } else {
    return std::tuple(field);
  }
}
template <class T>
constexpr auto Flatten() {
  return std::apply([](const auto&... field) { return std::tuple_cat(FlattenField(field)...); },
                    T::JsonFields());
}
template <class T>
inline constexpr auto kFields = Flatten<T>();

}  // namespace internal

// Writes one value. What EncodeJson gets; everybody else calls Encode.
class Output {
 public:
  explicit Output(bool escape_markup = true) : escape_markup_(escape_markup) {}

  template <class T>
  void Value(const T& value);

  // An object or a list piece by piece.
  void BeginObject() { text_ += '{'; }
  template <class T>
  void Member(std::string_view name, const T& value) {
    MemberName(name);
    Value(value);
  }
  void EndObject() { text_ += '}'; }
  void BeginList() { text_ += '['; }
  template <class T>
  void Element(const T& value) {
    separate();
    Value(value);
  }
  void EndList() { text_ += ']'; }

  std::string Take() && { return std::move(text_); }

 private:
  void MemberName(std::string_view name) {
    separate();
    string(name);
    text_ += ':';
  }
  // Behind an opening bracket nothing separates; a value never ends with one.
  void separate() {
    if (text_.back() != '{' && text_.back() != '[') text_ += ',';
  }
  void string(std::string_view text);
  void raw(std::string_view text);
  void integer(int64_t number);
  void integer(uint64_t number);
  void number(double number);
  void bytes(std::string_view bytes);
  void record(internal::Members members, const void* record);
  void tree(const json::Value& value);

  std::string text_;
  bool escape_markup_;
};

// Reads one text from front to back. Each step returns false after a failure, which Failure then describes.
// What Decode and DecodeStrict are made of.
class Input {
 public:
  explicit Input(std::string_view text) : text_(text) {}

  template <class T>
  bool Read(T& value);
  template <class T>
  bool ReadOver(T& value);                 // fields that are not there keep their value
  bool ReadText(std::string_view& value);  // one whole value, checked, as its text
  bool End();                              // nothing but white space is left
  char Peek();                             // the next character that is not white space; 0 at the end
  Error Failure() const;

  // The frame of an object ('{') or a list ('['), and in an object the name in front of each value:
  //   for (bool more = in.Open(c); more; more = in.Next(c)) { one item }
  // It also ends at a failure, so Failed decides afterwards.
  bool Open(char bracket);
  bool Next(char bracket);
  bool Name(std::string& name);
  bool Failed() const { return failed_; }

 private:
  // Read, by the kind of type; null has been dealt with.
  template <class T>
  bool map(T& value);
  template <class T>
  bool list(T& value);
  template <class T>
  bool scalar(T& value);
  template <class T>
  bool wholeNumber(T& value);

  bool fail(std::string what);
  bool wrong(std::string_view expected);      // fails: something else stands here
  bool failInside(const std::string& place);  // says where, on the way out
  bool pass(const Status& status);
  bool isNull();  // and steps over it
  bool boolean(bool& value);
  bool integer(int64_t& value, int64_t least, int64_t most);
  bool integer(uint64_t& value, uint64_t most);
  bool number(std::string_view& literal);
  bool string(std::string& value);
  bool bytes(std::string& value);
  bool time(Time& value);
  bool tree(json::Value& value);
  bool record(internal::Members members, void* record);
  bool skip();
  bool skipString(bool& plain);
  bool skipWord(std::string_view word);

  std::string_view text_;
  size_t at_ = 0;
  int depth_ = 0;
  bool failed_ = false;
  std::string what_;              // what failed, and
  std::string place_;             // where
  std::optional<Error> foreign_;  // a type's own DecodeJson returned this instead
};

namespace internal {

template <class T>
struct Table {
  template <size_t I>
  static constexpr Member Make() {
    constexpr auto& field = std::get<I>(kFields<T>);
    return {
        .name = field.name,
        .omit_empty = field.option.omit_empty,
        .depth = field.depth,
        .absent =
            [](const void* r) { return Absent(std::get<I>(kFields<T>).access(*static_cast<const T*>(r))); },
        .write = [](Output& out,
                    const void* r) { out.Value(std::get<I>(kFields<T>).access(*static_cast<const T*>(r))); },
        .read = [](Input& in,
                   void* r) { return in.Read(std::get<I>(kFields<T>).access(*static_cast<T*>(r))); }};
  }
  static constexpr size_t kCount = std::tuple_size_v<std::remove_cv_t<decltype(kFields<T>)>>;
  static constexpr std::array<Member, kCount> MakeAll() {
    auto members = []<size_t... I>(std::index_sequence<I...>) {
      return std::array<Member, kCount>{Make<I>()...};
    }
    (std::make_index_sequence<kCount>());
    for (size_t i = 0; i < kCount; ++i) {
      for (size_t j = 0; j < kCount; ++j) {
        if (i != j && members[i].name == members[j].name &&
            (members[j].depth < members[i].depth || (members[j].depth == members[i].depth && j > i))) {
          members[i].hidden = true;
        }
      }
    }
    return members;
  }
  static constexpr std::array<Member, kCount> kAll = MakeAll();
  static constexpr Members Get() { return {kAll.data(), kCount}; }
};

inline const std::string& KeyText(const std::string& key) { return key; }
inline const std::string& KeyText(const digest::Digest& key) { return key.String(); }

}  // namespace internal

template <class T>
void Output::Value(const T& value) {
  using namespace internal;
  if constexpr (OwnOutput<T>) {
    value.EncodeJson(*this);
  } else if constexpr (FreeOutput<T>) {
    EncodeJson(*this, value);
  } else if constexpr (Record<T>) {
    record(Table<T>::Get(), &value);
  } else if constexpr (IsOptional<T>::value) {
    value ? Value(*value) : raw("null");
  } else if constexpr (std::same_as<T, json::Value>) {
    tree(value);
  } else if constexpr (std::same_as<T, Raw>) {
    raw(value.text.empty() ? "null" : value.text);
  } else if constexpr (std::same_as<T, Number>) {
    raw(value.text.empty() ? "0" : value.text);
  } else if constexpr (std::same_as<T, Time>) {
    string(value.Text());
  } else if constexpr (std::same_as<T, digest::Digest>) {
    string(value.String());
  } else if constexpr (std::same_as<T, Secret>) {
    string(value.Reveal());
  } else if constexpr (std::same_as<T, bool>) {
    raw(value ? "true" : "false");
  } else if constexpr (std::signed_integral<T>) {
    integer(static_cast<int64_t>(value));
  } else if constexpr (std::unsigned_integral<T>) {
    integer(static_cast<uint64_t>(value));
  } else if constexpr (std::floating_point<T>) {
    number(static_cast<double>(value));
  } else if constexpr (std::is_enum_v<T>) {
    Value(static_cast<std::underlying_type_t<T>>(value));
  } else if constexpr (std::same_as<T, std::chrono::nanoseconds>) {
    integer(static_cast<int64_t>(value.count()));
  } else if constexpr (std::same_as<T, Bytes>) {
    bytes(value);
  } else if constexpr (Map<T>) {
    BeginObject();
    for (const auto& [key, item] : value) Member(KeyText(key), item);
    EndObject();
  } else if constexpr (List<T>) {
    BeginList();
    for (const typename T::value_type& item : value) Element(item);
    EndList();
  } else {
    static_assert(std::convertible_to<const T&, std::string_view>, "this type has no JSON form");
    string(value);
  }
}

template <class T>
bool Input::Read(T& value) {
  using namespace internal;
  if constexpr (IsOptional<T>::value) {
    value.reset();
    return isNull() || Read(value.emplace());
  } else if constexpr (OwnInput<T>) {
    std::string_view text;
    return ReadText(text) && pass(value.DecodeJson(text));
  } else if constexpr (FreeInput<T>) {
    std::string_view text;
    return ReadText(text) && pass(DecodeJson(text, value));
  } else if constexpr (std::same_as<T, Raw>) {
    std::string_view text;
    if (!ReadText(text)) return false;
    value.text = text;
    return true;
  } else if constexpr (std::same_as<T, json::Value>) {
    return tree(value);
  } else if constexpr (Map<T> || List<T>) {
    value.clear();
    if (isNull()) return true;
    if constexpr (Map<T>) {
      return map(value);
    } else {
      return list(value);
    }
  } else if (isNull()) {
    return true;
  } else if constexpr (Record<T>) {
    T fresh{};
    if (!record(Table<T>::Get(), &fresh)) return false;
    value = std::move(fresh);
    return true;
  } else {
    return scalar(value);
  }
}

template <class T>
bool Input::map(T& value) {
  if (Peek() != '{') return wrong("an object");
  std::string name;
  for (bool more = Open('{'); more; more = Next('{')) {
    if (!Name(name)) return false;
    typename T::mapped_type item{};
    if (!Read(item)) return failInside("[]");
    value.insert_or_assign(typename T::key_type(name), std::move(item));
  }
  return !failed_;
}

template <class T>
bool Input::list(T& value) {
  if (Peek() != '[') return wrong("an array");
  for (bool more = Open('['); more; more = Next('[')) {
    typename T::value_type item{};
    if (!Read(item)) return failInside("[" + std::to_string(value.size()) + "]");
    value.push_back(std::move(item));
  }
  return !failed_;
}

template <class T>
bool Input::wholeNumber(T& value) {
  if constexpr (std::signed_integral<T>) {
    int64_t wide = 0;
    if (!integer(wide, std::numeric_limits<T>::min(), std::numeric_limits<T>::max())) return false;
    value = static_cast<T>(wide);
  } else {
    uint64_t wide = 0;
    if (!integer(wide, std::numeric_limits<T>::max())) return false;
    value = static_cast<T>(wide);
  }
  return true;
}

template <class T>
bool Input::scalar(T& value) {
  if constexpr (std::same_as<T, bool>) {
    return boolean(value);
  } else if constexpr (std::integral<T>) {
    return wholeNumber(value);
  } else if constexpr (std::is_enum_v<T>) {
    std::underlying_type_t<T> number{};
    if (!scalar(number)) return false;
    value = static_cast<T>(number);
    return true;
  } else if constexpr (std::same_as<T, std::chrono::nanoseconds>) {
    int64_t count = 0;
    if (!wholeNumber(count)) return false;
    value = T(count);
    return true;
  } else if constexpr (std::same_as<T, double> || std::same_as<T, Number>) {
    std::string_view literal;
    if (!number(literal)) return false;
    if constexpr (std::same_as<T, Number>) {
      value.text = literal;
    } else {
      const auto result = Number(std::string(literal)).Double();
      if (!result) return fail("the number is out of range");
      value = *result;
    }
    return true;
  } else if constexpr (std::same_as<T, Bytes>) {
    return bytes(value);
  } else if constexpr (std::same_as<T, Time>) {
    return time(value);
  } else if constexpr (std::same_as<T, digest::Digest> || std::same_as<T, Secret>) {
    std::string text;
    if (!string(text)) return false;
    value = T(std::move(text));
    return true;
  } else {
    static_assert(std::same_as<T, std::string>, "this type cannot be read from JSON");
    return string(value);
  }
}

template <class T>
bool Input::ReadOver(T& value) {
  if constexpr (internal::Record<T> && !internal::OwnInput<T>) {
    return isNull() || record(internal::Table<T>::Get(), &value);
  } else {
    return Read(value);
  }
}

// Lays out a compact text; what EncodeIndented does after Encode.
std::string Indent(std::string_view compact, std::string_view indent, std::string_view prefix = "");

template <class T>
std::string Encode(const T& value) {
  Output out;
  out.Value(value);
  return std::move(out).Take();
}
template <class T>
std::string EncodePlain(const T& value) {
  Output out(false);
  out.Value(value);
  return std::move(out).Take();
}
template <class T>
std::string EncodeIndented(const T& value, std::string_view indent, std::string_view prefix) {
  return Indent(Encode(value), indent, prefix);
}

template <class T>
Status DecodeInto(std::string_view text, T& value) {
  Input in(text);
  if (!in.ReadOver(value) || !in.End()) return in.Failure();
  return {};
}
template <class T>
Result<T> Decode(std::string_view text) {
  T value{};
  TRY(DecodeInto(text, value));
  return value;
}
template <class T>
Result<T> DecodeFirst(std::string_view text) {
  T value{};
  Input in(text);
  if (!in.Read(value)) return in.Failure();
  return value;
}

}  // namespace json

using json::Embedded;
using json::Field;
using json::OmitEmpty;
