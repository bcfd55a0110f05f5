#include "common/commandline/flags.h"

#include <algorithm>

#include "base/text.h"

namespace commandline {

namespace {

// An integer in decimal, or with the prefix 0x, 0b, 0o or 0.
template <class T>
Result<T> parsePrefixed(std::string_view text) {
  std::string_view digits = text;
  const bool negative = digits.starts_with('-');
  if (negative || digits.starts_with('+')) digits.remove_prefix(1);
  int base = 10;
  if (digits.size() > 1 && digits[0] == '0') {
    const char mark = static_cast<char>(digits[1] | 0x20);
    base = mark == 'x' ? 16 : mark == 'b' ? 2 : 8;
    digits.remove_prefix(mark == 'x' || mark == 'b' || mark == 'o' ? 2 : 1);
  }
  if (digits.starts_with('-') || digits.starts_with('+')) return Errorf("{}: invalid number", Quote(text));
  return ParseInteger<T>((negative ? "-" : "") + std::string(digits), base);
}

// Elements between commas; one in double quotes may hold commas, and a doubled quote for one.
Result<std::vector<std::string>> parseList(std::string_view text) {
  std::vector<std::string> elements;
  while (true) {
    std::string element;
    if (text.starts_with('"')) {
      text.remove_prefix(1);
      while (true) {
        const size_t quote = text.find('"');
        if (quote == text.npos) return Errorf("a quoted element has no end");
        element += text.substr(0, quote);
        text.remove_prefix(quote + 1);
        if (!text.starts_with('"')) break;
        element += '"';
        text.remove_prefix(1);
      }
      if (!text.empty() && text[0] != ',') return Errorf("text behind a quoted element");
    } else {
      element = Cut(text, ",").before;
      text.remove_prefix(element.size());
    }
    elements.push_back(std::move(element));
    if (text.empty()) return elements;
    text.remove_prefix(1);
  }
}

}  // namespace

Result<std::chrono::nanoseconds> ParseDuration(std::string_view text) {
  static constexpr struct {
    std::string_view name;
    double nanoseconds;
  } kUnits[] = {{"ns", 1}, {"us", 1e3}, {"µs", 1e3}, {"ms", 1e6}, {"s", 1e9}, {"m", 60e9}, {"h", 3600e9}};
  const std::string whole(text);
  const Error invalid = Errorf("invalid duration {}", Quote(whole));
  const bool negative = text.starts_with('-');
  if (negative || text.starts_with('+')) text.remove_prefix(1);
  if (text == "0") return std::chrono::nanoseconds(0);
  if (text.empty()) return invalid;
  double total = 0;
  while (!text.empty()) {
    const size_t length = std::min(text.size(), text.find_first_not_of("0123456789."));
    const std::string number(text.substr(0, length));
    if (number.find_first_of("0123456789") == number.npos ||
        std::count(number.begin(), number.end(), '.') > 1) {
      return invalid;
    }
    text.remove_prefix(length);
    const std::string_view name = text.substr(0, text.find_first_of("0123456789."));
    const auto* unit =
        std::find_if(std::begin(kUnits), std::end(kUnits), [&](auto& u) { return u.name == name; });
    if (unit == std::end(kUnits)) return invalid;
    text.remove_prefix(name.size());
    total += std::strtod(number.c_str(), nullptr) * unit->nanoseconds;
  }
  if (total >= 9.2e18) return invalid;
  return std::chrono::nanoseconds(static_cast<int64_t>(negative ? -total : total));
}

Flag& FlagSet::add(std::string name, std::string help, std::string value_name,
                   std::function<Status(std::string_view)> set) {
  if (Find(name)) Panic("option --" + name + " registered twice");
  auto flag = std::make_shared<Flag>();
  flag->name = std::move(name);
  flag->help = std::move(help);
  flag->value_name = std::move(value_name);
  flag->set = std::move(set);
  return *flags_.emplace_back(std::move(flag));
}

Flag& FlagSet::Add(std::string name, bool* target, std::string help) {
  Flag& flag = add(std::move(name), std::move(help), "", [target](std::string_view text) -> Status {
    *target = TRY(ParseBool(text));
    return {};
  });
  flag.needs_value = false;
  if (*target) flag.default_text = "true";
  return flag;
}

Flag& FlagSet::Add(std::string name, std::optional<bool>* target, std::string help) {
  Flag& flag = add(std::move(name), std::move(help), "", [target](std::string_view text) -> Status {
    *target = TRY(ParseBool(text));
    return {};
  });
  flag.needs_value = false;
  return flag;
}

Flag& FlagSet::Add(std::string name, std::string* target, std::string help) {
  Flag& flag = add(std::move(name), std::move(help), "string", [target](std::string_view text) -> Status {
    *target = text;
    return {};
  });
  if (!target->empty()) flag.default_text = Quote(*target);
  return flag;
}

Flag& FlagSet::Add(std::string name, std::optional<std::string>* target, std::string help) {
  return add(std::move(name), std::move(help), "string", [target](std::string_view text) -> Status {
    *target = text;
    return {};
  });
}

Flag& FlagSet::Add(std::string name, int* target, std::string help) {
  Flag& flag = add(std::move(name), std::move(help), "int", [target](std::string_view text) -> Status {
    *target = TRY(parsePrefixed<int>(text));
    return {};
  });
  if (*target) flag.default_text = fmt::format("{}", *target);
  return flag;
}

Flag& FlagSet::Add(std::string name, unsigned* target, std::string help) {
  Flag& flag = add(std::move(name), std::move(help), "uint", [target](std::string_view text) -> Status {
    *target = TRY(parsePrefixed<unsigned>(text));
    return {};
  });
  if (*target) flag.default_text = fmt::format("{}", *target);
  return flag;
}

Flag& FlagSet::Add(std::string name, std::optional<int64_t>* target, std::string help) {
  return add(std::move(name), std::move(help), "int", [target](std::string_view text) -> Status {
    *target = TRY(parsePrefixed<int64_t>(text));
    return {};
  });
}

Flag& FlagSet::Add(std::string name, std::chrono::nanoseconds* target, std::string help) {
  Flag& flag = add(std::move(name), std::move(help), "duration", [target](std::string_view text) -> Status {
    *target = TRY(ParseDuration(text));
    return {};
  });
  if (target->count()) flag.default_text = DurationText(*target);
  return flag;
}

Flag& FlagSet::AddList(std::string name, std::vector<std::string>* target, std::string help,
                       EmptyValue empty) {
  return add(std::move(name), std::move(help), "strings", [target, empty](std::string_view text) -> Status {
    if (text.empty() && empty == EmptyValue::kNoElement) return {};
    for (std::string& element : TRY(parseList(text))) target->push_back(std::move(element));
    return {};
  });
}

Flag& FlagSet::AddList(std::string name, std::optional<std::vector<int>>* target, std::string help) {
  return add(std::move(name), std::move(help), "ints", [target](std::string_view text) -> Status {
    if (!*target) target->emplace();
    for (const std::string& element : Split(text, ",")) (*target)->push_back(TRY(ParseInteger<int>(element)));
    return {};
  });
}

void FlagSet::Merge(FlagSet group) {
  for (auto& flag : group.flags_) {
    if (Find(flag->name)) Panic("option --" + flag->name + " registered twice");
    flags_.push_back(std::move(flag));
  }
}

const Flag* FlagSet::Find(std::string_view name) const {
  for (const auto& flag : flags_) {
    if (flag->name == name) return flag.get();
  }
  return nullptr;
}

const Flag* FlagSet::FindShort(char shorthand) const {
  for (const auto& flag : flags_) {
    if (flag->shorthand == shorthand) return flag.get();
  }
  return nullptr;
}

std::string FlagSet::Usages() const {
  struct Line {
    std::string option, help;
  };
  std::vector<const Flag*> shown;
  for (const auto& flag : flags_) {
    if (!flag->hidden) shown.push_back(flag.get());
  }
  std::sort(shown.begin(), shown.end(), [](const Flag* a, const Flag* b) { return a->name < b->name; });

  std::vector<Line> lines;
  size_t width = 0;
  for (const Flag* flag : shown) {
    std::string help = flag->help, value = flag->value_name;
    const CutResult open = Cut(flag->help, "`");
    const CutResult close = Cut(open.after, "`");
    if (open.found && close.found) {
      value = close.before;
      help = fmt::format("{}{}{}", open.before, close.before, close.after);
    }
    std::string option =
        flag->shorthand ? fmt::format("  -{}, --{}", flag->shorthand, flag->name) : "      --" + flag->name;
    if (!value.empty()) option += " " + value;
    if (!flag->default_text.empty()) help += " (default " + flag->default_text + ")";
    width = std::max(width, option.size());
    lines.push_back({std::move(option), std::move(help)});
  }
  std::string text;
  for (const Line& line : lines) text += fmt::format("{:<{}}   {}\n", line.option, width, line.help);
  return text;
}

}  // namespace commandline
