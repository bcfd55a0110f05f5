// Configuration files in YAML. A document is read whole, with its aliases and merge keys ("<<: *common")
// written out; the caller then asks each value for the type that it needs:
//
//   const YamlValue file = TRY(YamlValue::Parse(text));
//   const YamlValue user = TRY(file.Member("user"));
//   TRY(user.Take("name", name));                      // "line 3: a text is expected"
//   for (const auto& [key, value] : TRY(user.Members())) ...
//
// Null is the same as absent, and passes for the empty text, list or mapping. Values never change, are cheap
// to copy, and may be shared between threads.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/error.h"
#include "base/secret.h"

// What every error here carries. Only `what` can show a piece of the document.
struct YamlError {
  int line;
  std::string what;
  std::string Message() const { return fmt::format("line {}: {}", line, what); }
};

class YamlValue {
 public:
  using Mapping = std::vector<std::pair<std::string, YamlValue>>;

  // The first document of the text. Fails beyond limits::kYamlExpansion and limits::kYamlDepth.
  static Result<YamlValue> Parse(std::string_view text);

  bool Absent() const;
  bool Quoted() const;
  Result<std::string> Text() const;  // as it is written: 1.10 stays "1.10"
  Result<std::vector<std::string>> Texts() const;
  Result<std::optional<bool>> Bool() const;  // also yes, no, on and off, and also in quotes
  Result<std::vector<YamlValue>> List() const;
  // In the order of the file, and then the merged ones whose keys are not there yet. A key may be repeated.
  Result<Mapping> Members() const;
  Result<Mapping> UniqueMembers() const;  // fails where one is

  // The first member with this key.
  Result<YamlValue> Member(std::string_view key) const;
  Status Take(std::string_view key, std::string& to) const;
  Status Take(std::string_view key, Secret& to) const;
  Status Take(std::string_view key, std::vector<std::string>& to) const;
  Status Take(std::string_view key, std::optional<bool>& to) const;

  // The caller's own objection to this value, with its line.
  Error Wrong(std::string what) const;

 private:
  struct Node;
  class Expander;
  explicit YamlValue(Node node);

  std::shared_ptr<const Node> node_;
};

// A document that maps each key to its list of texts.
std::string YamlOfLists(const std::vector<std::pair<std::string, std::vector<std::string>>>& lists);
