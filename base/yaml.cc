#include "base/yaml.h"

#include <yaml-cpp/yaml.h>

#include <set>

#include "base/limits.h"
#include "base/text.h"

namespace {

int lineOf(const YAML::Mark& mark) { return mark.is_null() ? 1 : mark.line + 1; }

Error wrongAt(const YAML::Mark& mark, std::string what) {
  return Error::Of(YamlError{lineOf(mark), std::move(what)});
}

// The library's tags for what has none: "?" without quotes, "!" with them.
bool isQuoted(const YAML::Node& node) { return node.Tag() == "!"; }
bool isMergeKey(const YAML::Node& key) { return key.IsScalar() && key.Scalar() == "<<" && !isQuoted(key); }

// Whether a quote is still open after the last line. The library takes it for closed when only blanks follow,
// and so the rest of the file for one text. With a comment behind it, which changes nothing else, it objects.
bool endsInQuotes(const std::string& document) {
  try {
    YAML::Load(document + "\n###");  // as long as one character of any encoding
    return false;
  } catch (const YAML::Exception& error) {
    return error.msg == YAML::ErrorMsg::EOF_IN_SCALAR;
  }
}

}  // namespace

struct YamlValue::Node {
  YAML::NodeType::value type = YAML::NodeType::Null;
  int line = 1;
  bool quoted = false;
  std::string text;
  std::vector<YamlValue> items;
  Mapping members;
};

// In the library's form an alias is its anchor's own node, so that a small document can be vast or endless to
// whoever walks it. Here it is walked once, within bounds, and every later walk is over a tree of that size.
class YamlValue::Expander {
 public:
  Result<YamlValue> Expand(const YAML::Node& from, int depth) {
    Node node{
        .type = from.Type(), .line = lineOf(from.Mark()), .quoted = isQuoted(from), .text = from.Scalar()};
    last_line_ = node.line;
    size_ += std::ssize(node.text) + static_cast<int64_t>(sizeof node);
    if (size_ > limits::kYamlExpansion) return wrongAt(from.Mark(), "the document expands to too much");
    if (depth > limits::kYamlDepth) return wrongAt(from.Mark(), "the document is nested too deeply");
    if (from.IsSequence()) {
      for (const YAML::Node& item : from) node.items.push_back(TRY(Expand(item, depth + 1)));
    } else if (from.IsMap()) {
      node.members = TRY(members(from, depth + 1));
    }
    return YamlValue(std::move(node));
  }

  int LastLine() const { return last_line_; }  // where the last value begins

 private:
  // A mapping's own keys win over merged ones, and of those the earlier.
  Result<Mapping> members(const YAML::Node& map, int depth) {
    Mapping own;
    std::vector<YamlValue> merged;
    for (const auto& entry : map) {
      std::string key = TRY(TRY(Expand(entry.first, depth)).Text());
      YamlValue value = TRY(Expand(entry.second, depth));
      if (!isMergeKey(entry.first)) {
        own.emplace_back(std::move(key), std::move(value));
      } else if (entry.second.IsSequence()) {
        merged.insert(merged.end(), value.node_->items.begin(), value.node_->items.end());
      } else {
        merged.push_back(std::move(value));
      }
    }
    if (merged.empty()) return own;

    std::set<std::string> keys;
    for (const auto& [key, value] : own) keys.insert(key);
    for (const YamlValue& other : merged) {
      for (auto& member : TRY(other.UniqueMembers())) {
        if (keys.insert(member.first).second) own.push_back(std::move(member));
      }
    }
    return own;
  }

  int64_t size_ = 0;
  int last_line_ = 1;
};

YamlValue::YamlValue(Node node) : node_(std::make_shared<const Node>(std::move(node))) {}

Result<YamlValue> YamlValue::Parse(std::string_view text) {
  const std::string whole(text);
  try {
    Expander expander;
    YamlValue document = TRY(expander.Expand(YAML::Load(whole), 0));
    if (endsInQuotes(whole)) return Error::Of(YamlError{expander.LastLine(), "a quote is not closed"});
    return document;
  } catch (const YAML::Exception& error) {
    return wrongAt(error.mark, error.msg);
  }
}

bool YamlValue::Absent() const { return node_->type == YAML::NodeType::Null; }

bool YamlValue::Quoted() const { return node_->quoted; }

Result<std::string> YamlValue::Text() const {
  if (!Absent() && node_->type != YAML::NodeType::Scalar) return Wrong("a text is expected");
  return node_->text;
}

Result<std::vector<std::string>> YamlValue::Texts() const {
  std::vector<std::string> texts;
  for (const YamlValue& item : TRY(List())) texts.push_back(TRY(item.Text()));
  return texts;
}

Result<std::optional<bool>> YamlValue::Bool() const {
  if (Absent()) return std::optional<bool>();
  bool value = false;
  if (!YAML::convert<bool>::decode(YAML::Node(node_->text), value)) return Wrong("true or false is expected");
  return std::optional(value);
}

Result<std::vector<YamlValue>> YamlValue::List() const {
  if (!Absent() && node_->type != YAML::NodeType::Sequence) return Wrong("a list is expected");
  return node_->items;
}

Result<YamlValue::Mapping> YamlValue::Members() const {
  if (!Absent() && node_->type != YAML::NodeType::Map) return Wrong("a mapping is expected");
  return node_->members;
}

Result<YamlValue::Mapping> YamlValue::UniqueMembers() const {
  std::set<std::string_view> keys;
  for (const auto& [key, value] : node_->members) {
    if (!keys.insert(key).second) return value.Wrong(Quote(key) + " is defined twice");
  }
  return Members();
}

Result<YamlValue> YamlValue::Member(std::string_view key) const {
  for (const auto& [name, value] : TRY(Members())) {
    if (name == key) return value;
  }
  return YamlValue(Node{.line = node_->line});
}

Status YamlValue::Take(std::string_view key, std::string& to) const {
  to = TRY(TRY(Member(key)).Text());
  return {};
}

Status YamlValue::Take(std::string_view key, Secret& to) const {
  to = Secret(TRY(TRY(Member(key)).Text()));
  return {};
}

Status YamlValue::Take(std::string_view key, std::vector<std::string>& to) const {
  to = TRY(TRY(Member(key)).Texts());
  return {};
}

Status YamlValue::Take(std::string_view key, std::optional<bool>& to) const {
  to = TRY(TRY(Member(key)).Bool());
  return {};
}

Error YamlValue::Wrong(std::string what) const { return Error::Of(YamlError{node_->line, std::move(what)}); }

std::string YamlOfLists(const std::vector<std::pair<std::string, std::vector<std::string>>>& lists) {
  YAML::Emitter out;
  out << YAML::BeginMap;
  for (const auto& [key, texts] : lists) out << key << texts;
  out << YAML::EndMap;
  return std::string(out.c_str()) + "\n";
}
