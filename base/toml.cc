/*
 * Reads a TOML file into one shared document and hands out views of its tables. Each view points
 * into that document and knows its dotted name, which begins the error messages. Taking a key
 * marks its node in a set that the views of the file share, and Unknown walks the tree for nodes
 * without a mark, so it has to be asked after the last key is taken. Before parsing, the text is
 * checked for keys with too many parts.
 */
#include "base/toml.h"

#include <toml++/toml.h>

#include <algorithm>
#include <functional>
#include <numeric>
#include <ranges>
#include <set>
#include <sstream>

#include "base/file.h"
#include "base/limits.h"
#include "base/text.h"

namespace {

// `taken` holds addresses of nodes inside `top`, so `top` must not be changed once keys are being
// taken.
struct Document {
  toml::table top;
  std::set<const toml::node*> taken;
};

// Goes down only into members that were taken; an untaken table is reported as one key, without
// its contents. The items of an array share the array's name, so an unknown key x in two tables of
// `rules` appears twice as "rules.x".
void collectUnknown(const Document& document, const toml::node& node, const std::string& name,
                    std::vector<std::string>& unknown) {
  if (const toml::array* array = node.as_array()) {
    for (const toml::node& item : *array) collectUnknown(document, item, name, unknown);
  }
  if (!node.is_table()) return;
  for (const auto& [key, member] : *node.as_table()) {
    const std::string dotted = name + std::string(key.str());
    if (document.taken.contains(&member)) {
      collectUnknown(document, member, dotted + ".", unknown);
    } else {
      unknown.push_back(Quote(dotted));
    }
  }
}

}  // namespace

// The shared pointer keeps the parsed nodes alive for as long as a view of them exists, even after
// the table from Read is gone.
struct TomlTable::Place {
  std::shared_ptr<Document> document;
  const toml::table* table;
  std::string name;  // of this table and those around it, with a dot behind each

  // Marks the key as known before its type is looked at, so a value of the wrong type counts as
  // taken. Null means that the key is absent.
  const toml::node* Take(std::string_view key) const {
    const toml::node* node = table->get(key);
    if (node) document->taken.insert(node);
    return node;
  }
  Error Wrong(std::string_view key, std::string_view expected) const {
    return Errorf("{}{} must be {}", name, key, expected);
  }
  template <class T>
  Result<T> Value(std::string_view key, const toml::node& node, std::string_view expected) const {
    // value_exact does not convert: an integer is not accepted as a boolean, nor a float as an
    // integer.
    const auto found = node.value_exact<T>();
    if (!found) return Wrong(key, expected);
    return *found;
  }
  Place Below(std::string_view key, const toml::table* inner) const {
    return {document, inner, name + std::string(key) + "."};
  }
};

TomlTable::TomlTable(Place place) : place_(std::make_shared<const Place>(std::move(place))) {}

// How many dots of a line may stand in keys: those in strings don't. One with a string that may span lines
// counts as a whole.
static int64_t dotsOfKeys(std::string_view line) {
  if (line.find("\"\"\"") != line.npos || line.find("'''") != line.npos) return std::ranges::count(line, '.');
  int64_t dots = 0;
  char quote = 0;
  for (size_t i = 0; i < line.size(); ++i) {
    const char c = line[i];
    if (quote) {
      // A backslash escapes the next character in double quotes only; in single quotes it is plain
      // text, so '\' is a complete string.
      if (c == '\\' && quote == '"') ++i;
      if (c == quote) quote = 0;
    } else if (c == '"' || c == '\'') {
      quote = c;
    } else if (c == '.') {
      ++dots;
    }
  }
  return dots;
}

// The library limits the nesting of values, but recurses without a bound over the parts of dotted keys. A key
// stands on one line, so those that lead to a value, and their header, are on so many lines at most.
static Status checkDots(std::string_view text) {
  // One line for each level of nesting and one for the header.
  constexpr size_t kLines = TOML_MAX_NESTED_VALUES + 1;
  constexpr int64_t kMostDots = 20'000;
  std::vector<int64_t> dots;
  for (const auto line : std::views::split(text, '\n')) {
    if (const int64_t found = dotsOfKeys(std::string_view(line.begin(), line.end()))) dots.push_back(found);
  }
  const auto end = dots.begin() + static_cast<ptrdiff_t>(std::min(kLines, dots.size()));
  // Moves the largest counts to the front without sorting the rest; their sum is the worst that
  // the dotted keys around one value can reach. With fewer lines than kLines, all are added up.
  std::ranges::nth_element(dots, end, std::greater());
  if (std::accumulate(dots.begin(), end, int64_t{0}) <= kMostDots) return {};
  return Errorf("more than {} dots on {} lines", kMostDots, kLines);
}

// The dots are counted first because the recursion that they bound happens inside toml::parse. The
// parser reports errors by exceptions, which become an Error with the line here.
Result<TomlTable> TomlTable::Read(const std::string& path) {
  const std::string text = TRY(ReadFile(path, limits::kConfigurationFile));
  TRY(checkDots(text));
  const auto document = std::make_shared<Document>();
  try {
    document->top = toml::parse(text, path);
  } catch (const toml::parse_error& error) {
    return Errorf("line {}: {}", error.source().begin.line, error.description());
  }
  return TomlTable(Place{document, &document->top, ""});
}

Status TomlTable::Take(std::string_view key, std::string& to) {
  if (const toml::node* node = place_->Take(key))
    to = TRY(place_->Value<std::string>(key, *node, "a string"));
  return {};
}

Status TomlTable::Take(std::string_view key, bool& to) {
  if (const toml::node* node = place_->Take(key)) to = TRY(place_->Value<bool>(key, *node, "a boolean"));
  return {};
}

Status TomlTable::Take(std::string_view key, uint32_t& to) {
  constexpr std::string_view kExpected = "an integer from 0 to 4294967295";
  const toml::node* node = place_->Take(key);
  if (!node) return {};
  const int64_t number = TRY(place_->Value<int64_t>(key, *node, kExpected));
  // -1 and 4294967296 are integers to the parser, so the range needs its own check, with the same
  // message as a wrong type.
  if (!std::in_range<uint32_t>(number)) return place_->Wrong(key, kExpected);
  to = static_cast<uint32_t>(number);
  return {};
}

Status TomlTable::Take(std::string_view key, std::vector<std::string>& to) {
  const toml::node* node = place_->Take(key);
  if (!node) return {};
  if (!node->is_array()) return place_->Wrong(key, "a list of strings");
  // The list from the file replaces a default rather than adding to it.
  to.clear();
  for (const toml::node& item : *node->as_array()) {
    to.push_back(TRY(place_->Value<std::string>(key, item, "a list of strings")));
  }
  return {};
}

Status TomlTable::Take(std::string_view key, std::optional<std::vector<std::string>>& to) {
  // emplace runs only for a present key, so `to` keeps its state for an absent one, while `[]`
  // gives an empty list.
  return Has(key) ? Take(key, to.emplace()) : Status();
}

// Entries are merged: names that the file does not give keep their values in `to`. Going through
// `inner` marks each name as taken and puts the full dotted name into errors.
Status TomlTable::Take(std::string_view key, std::map<std::string, std::string>& to) {
  TomlTable inner = TRY(TakeTable(key));
  for (const auto& [name, node] : *inner.place_->table)
    TRY(inner.Take(name.str(), to[std::string(name.str())]));
  return {};
}

Result<TomlTable> TomlTable::TakeTable(std::string_view key) {
  // Static, because the views of absent tables keep a pointer to it.
  static const toml::table kEmpty;
  const toml::node* node = place_->Take(key);
  if (node && !node->is_table()) return place_->Wrong(key, "a table");
  return TomlTable(place_->Below(key, node ? node->as_table() : &kEmpty));
}

Result<std::vector<TomlTable>> TomlTable::TakeTables(std::string_view key) {
  std::vector<TomlTable> tables;
  const toml::node* node = place_->Take(key);
  if (!node) return tables;
  if (!node->is_array()) return place_->Wrong(key, "an array of tables");
  for (const toml::node& item : *node->as_array()) {
    if (!item.is_table()) return place_->Wrong(key, "an array of tables");
    // The name carries no index, so errors from different elements of the array read alike.
    tables.push_back(TomlTable(place_->Below(key, item.as_table())));
  }
  return tables;
}

bool TomlTable::Has(std::string_view key) const { return place_->table->contains(key); }

std::vector<std::string> TomlTable::Unknown() const {
  std::vector<std::string> unknown;
  collectUnknown(*place_->document, *place_->table, place_->name, unknown);
  return unknown;
}

std::string TomlTable::OnOneLine() const {
  toml::table copy = *place_->table;
  // Inline form puts the table in braces on a copy, as the document is const here. The formatter
  // may still break long arrays, hence the replacement below.
  copy.is_inline(true);
  std::ostringstream text;
  text << copy;
  return ReplaceAll(text.str(), "\n", " ");
}
