// The options of a command. Each is registered on the variable that it fills; a std::optional stays absent
// when the option was not given, which differs from one given with an empty or false value.
//
// An option is written --name=value or --name value. One that needs no value (bool) takes one only behind an
// equals sign: in "--tls-verify false" the second word is an argument of the command.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace commandline {

struct Flag {
  std::string name;
  char shorthand = 0;
  std::string help;          // a word in back-quotes names the value
  std::string value_name;    // where the help names none; empty for a bool
  std::string default_text;  // shown in the help when not empty
  bool needs_value = true;
  bool hidden = false;
  std::function<Status(std::string_view value)> set;

  Flag& Short(char c) {
    shorthand = c;
    return *this;
  }
  Flag& Hide() {
    hidden = true;
    return *this;
  }
};

class FlagSet {
 public:
  // The variable's present value is the default. It must outlive the parsing.
  Flag& Add(std::string name, bool* target, std::string help);
  Flag& Add(std::string name, std::string* target, std::string help);
  Flag& Add(std::string name, int* target, std::string help);
  Flag& Add(std::string name, unsigned* target, std::string help);
  Flag& Add(std::string name, std::chrono::nanoseconds* target, std::string help);  // 1h30m
  Flag& Add(std::string name, std::optional<bool>* target, std::string help);
  Flag& Add(std::string name, std::optional<std::string>* target, std::string help);
  Flag& Add(std::string name, std::optional<int64_t>* target, std::string help);  // also 0x, 0b, 0o and 0
  // Each use adds elements separated by commas; one in double quotes may hold commas, and a doubled quote.
  // An empty value adds nothing, unless it must not go unnoticed.
  enum class EmptyValue { kNoElement, kEmptyElement };
  Flag& AddList(std::string name, std::vector<std::string>* target, std::string help,
                EmptyValue empty = EmptyValue::kNoElement);
  Flag& AddList(std::string name, std::optional<std::vector<int>>* target, std::string help);

  // Takes over the options of a group.
  void Merge(FlagSet group);

  const Flag* Find(std::string_view name) const;
  const Flag* FindShort(char shorthand) const;
  const std::vector<std::shared_ptr<Flag>>& Flags() const { return flags_; }
  // One line an option, hidden ones left out, sorted by name, the help texts in one column.
  std::string Usages() const;

 private:
  Flag& add(std::string name, std::string help, std::string value_name,
            std::function<Status(std::string_view)> set);
  std::vector<std::shared_ptr<Flag>> flags_;
};

// 1h30m, 1.5s, -2ms.
Result<std::chrono::nanoseconds> ParseDuration(std::string_view text);

}  // namespace commandline
