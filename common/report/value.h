// What a template works on: any value of the program, with its type forgotten but its names kept. From()
// makes one from whatever has a JSON form; a record's fields have the names that kFieldNames gives, else
// those of its JSON form.
#pragma once

#include <concepts>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <variant>
#include <vector>

#include "base/digest.h"
#include "base/json.h"
#include "base/time.h"

namespace report {

struct Value;
using List = std::vector<Value>;
struct Map;
struct Record;

struct Nil {};      // a value that is known to be absent: "<nil>"
struct Missing {};  // a member that a map lacks: "<no value>"

// Cheap to copy: collections are shared and never change.
struct Value {
  std::variant<Missing, Nil, bool, int64_t, double, std::string, Time, std::shared_ptr<const List>,
               std::shared_ptr<const Map>, std::shared_ptr<const Record>>
      value;

  bool absent = false;  // of an empty collection: null in JSON

  Value() = default;  // missing
  template <class T>
  requires(!std::same_as<T, Value>) explicit Value(T v) {
    if constexpr (std::same_as<T, List> || std::same_as<T, Map> || std::same_as<T, Record>) {
      value = std::make_shared<const T>(std::move(v));
    } else {
      value = std::move(v);
    }
  }

  template <class T>
  const T* As() const {
    if constexpr (std::same_as<T, List> || std::same_as<T, Map> || std::same_as<T, Record>) {
      const auto* pointer = std::get_if<std::shared_ptr<const T>>(&value);
      return pointer ? pointer->get() : nullptr;
    } else {
      return std::get_if<T>(&value);
    }
  }
  // For messages: "string", "list" ...
  std::string_view TypeName() const;
  // What `if` asks: false, 0, "", absent values and empty collections are not.
  bool Truth() const;
  // As people read it: [a b], map[a:1 b:2], {x 1}, 2026-12-26 07:18:15.5 +0000 UTC.
  std::string Text() const;
  void EncodeJson(json::Output& out) const;
};

struct Map {
  std::map<std::string, Value> items;
  Value zero;  // what `index` answers for a key that is not there
};

struct Record {
  struct Field {
    std::string name;
    Value value;
  };
  std::vector<Field> fields;
  std::string json;  // the whole record
};

// The names of a record's fields, in the order of its JSON form.
template <class T>
inline constexpr std::string_view kFieldNames[] = {""};

template <class T>
Value From(const T& value) {
  using namespace json::internal;
  if constexpr (IsOptional<T>::value) {
    // An absent collection counts as an empty one.
    if (value) return From(*value);
    if constexpr (json::internal::Map<typename T::value_type> ||
                  json::internal::List<typename T::value_type>) {
      report::Value empty = From(typename T::value_type());
      empty.absent = true;
      return empty;
    }
    return Value(Nil());
  } else if constexpr (std::same_as<T, digest::Digest>) {
    return Value(value.String());
  } else if constexpr (std::same_as<T, bool> || std::same_as<T, std::string> || std::same_as<T, Time>) {
    return Value(value);
  } else if constexpr (std::integral<T>) {
    return Value(static_cast<int64_t>(value));
  } else if constexpr (json::internal::Record<T>) {
    report::Record record{.json = json::EncodePlain(value)};
    std::apply(
        [&](const auto&... field) {
          constexpr size_t kNames = std::extent_v<decltype(kFieldNames<T>)>;
          static_assert(kFieldNames<T>[0].empty() || kNames == sizeof...(field), "a name for each field");
          size_t i = 0;
          [[maybe_unused]] const auto add = [&](const auto& f) {
            const std::string_view name = kFieldNames<T>[0].empty() ? f.name : kFieldNames<T>[i];
            record.fields.push_back({std::string(name), From(f.access(value))});
            ++i;
          };
          (add(field), ...);
        },
        kFields<T>);
    return Value(std::move(record));
  } else if constexpr (json::internal::Map<T>) {
    report::Map map{.zero = From(typename T::mapped_type())};
    for (const auto& [key, item] : value) map.items.emplace(KeyText(key), From(item));
    return Value(std::move(map));
  } else {
    report::List list;
    for (const auto& item : value) list.push_back(From(item));
    return Value(std::move(list));
  }
}

}  // namespace report
