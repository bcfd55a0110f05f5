/*
 * Renders a dynamically typed value in four ways: a name for messages, a truth value, readable
 * text and JSON. The result depends on the alternative that the variant holds, and Text calls
 * itself for the members of lists, maps and records. The value is only read, never changed.
 */
#include "common/report/value.h"

#include <cmath>

#include "base/text.h"

namespace report {

namespace {

// 2026-12-26 07:18:15.5 +0000 UTC; a zone without a known name is shown by its offset again.
std::string timeText(const Time& time) {
  std::string text = time.Text();
  // The search starts at the T because the hyphens of the date would match too.
  // 2026-12-26T07:18:15.5+02:00 becomes 2026-12-26 07:18:15.5 +0200 +0200.
  const size_t zone = text.find_first_of("Z+-", text.find('T'));
  std::string offset = text.substr(zone);
  text.resize(zone);
  text[text.find('T')] = ' ';
  if (offset == "Z") return text + " +0000 UTC";
  std::erase(offset, ':');
  return text + " " + offset + " " + offset;
}

// The shortest form that reads back as the same number; very large and small ones with an exponent.
std::string numberText(double number) {
  if (std::isnan(number)) return "NaN";
  if (std::isinf(number)) return number > 0 ? "+Inf" : "-Inf";
  const double size = std::fabs(number);
  // Zero is below 1e-4 as well, but must not get an exponent.
  if (number != 0 && (size < 1e-4 || size >= 1e21)) return fmt::format("{:e}", number);
  // Whole numbers get fixed notation, since {} alone would turn 1e16 into 1e+16.
  return fmt::format(
      "{}", number == std::trunc(number) ? fmt::format("{:.0f}", number) : fmt::format("{}", number));
}

// Joins lambdas into one overload set for std::visit; a lambda that names the exact type wins over
// a generic one.
template <class... F>
struct Cases : F... {
  using F::operator()...;
};
template <class... F>
Cases(F...) -> Cases<F...>;

}  // namespace

std::string_view Value::TypeName() const {
  // Indexed by the variant's index, so the names must keep the order and number of its
  // alternatives.
  constexpr std::string_view kNames[] = {"nothing", "nil",  "bool", "int", "float",
                                         "string",  "time", "list", "map", "record"};
  return kNames[value.index()];
}

bool Value::Truth() const {
  // Times and records reach the generic case and are true, even a record without fields.
  return std::visit(Cases{[](Missing) { return false; }, [](Nil) { return false; }, [](bool b) { return b; },
                          [](int64_t n) { return n != 0; }, [](double n) { return n != 0; },
                          [](const std::string& s) { return !s.empty(); },
                          [](const std::shared_ptr<const List>& list) { return !list->empty(); },
                          [](const std::shared_ptr<const Map>& map) { return !map->items.empty(); },
                          [](const auto&) { return true; }},
                    value);
}

std::string Value::Text() const {
  const auto joined = [](std::string open, const auto& items, const auto& text) {
    for (const auto& item : items) {
      // The first item is known by its address, so begin() is dereferenced only when there is an
      // item.
      if (&item != &*items.begin()) open += ' ';
      open += text(item);
    }
    return open;
  };
  return std::visit(
      Cases{[](Missing) { return std::string("<no value>"); }, [](Nil) { return std::string("<nil>"); },
            [](bool b) { return std::string(b ? "true" : "false"); },
            [](int64_t n) { return std::to_string(n); }, [](double n) { return numberText(n); },
            [](const std::string& s) { return s; }, [](const Time& time) { return timeText(time); },
            [&](const std::shared_ptr<const List>& list) {
              return joined("[", *list, [](const Value& v) { return v.Text(); }) + "]";
            },
            [&](const std::shared_ptr<const Map>& map) {
              // The keys come out sorted, as std::map keeps them.
              return joined("map[", map->items,
                            [](const auto& i) { return i.first + ":" + i.second.Text(); }) +
                     "]";
            },
            [&](const std::shared_ptr<const Record>& record) {
              return joined("{", record->fields, [](const auto& f) { return f.value.Text(); }) + "}";
            }},
      value);
}

void Value::EncodeJson(json::Output& out) const {
  // Must come before the visit, which would encode the empty collection held here instead of null.
  if (absent) return out.Value(json::Raw("null"));
  // A record goes out as the JSON stored with it, so names from kFieldNames do not show up here.
  std::visit(Cases{[&](Missing) { out.Value(json::Raw("null")); }, [&](Nil) { out.Value(json::Raw("null")); },
                   [&](const std::shared_ptr<const List>& list) { out.Value(*list); },
                   [&](const std::shared_ptr<const Map>& map) { out.Value(map->items); },
                   [&](const std::shared_ptr<const Record>& record) { out.Value(json::Raw(record->json)); },
                   [&](const auto& simple) { out.Value(simple); }},
             value);
}

}  // namespace report
