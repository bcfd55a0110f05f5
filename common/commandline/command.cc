#include "common/commandline/command.h"

#include <algorithm>
#include <span>
#include <utility>

#include "base/text.h"

namespace commandline {

namespace {

// The commands from the root to the one that was named, with what the shell needs to know of where it stands.
struct Line {
  std::vector<Command*> path;
  Arguments arguments;
  bool help = false, version = false;

  Command& Last() const { return *path.back(); }
  std::string Path() const {
    std::string text;
    for (const Command* command : path) text += (text.empty() ? "" : " ") + command->Name();
    return text;
  }
  const Flag* Find(std::string_view name) const {
    if (const Flag* own = Last().flags.Find(name)) return own;
    for (const Command* command : path) {
      if (const Flag* inherited = command->inherited_flags.Find(name)) return inherited;
    }
    return nullptr;
  }
  const Flag* FindShort(char name) const {
    if (const Flag* own = Last().flags.FindShort(name)) return own;
    for (const Command* command : path) {
      if (const Flag* inherited = command->inherited_flags.FindShort(name)) return inherited;
    }
    return nullptr;
  }
};

Status set(const Flag& flag, std::string_view value) {
  if (const Status status = flag.set(value); !status) {
    return Errorf("invalid argument {} for {} flag: {}", Quote(value), Quote("--" + flag.name),
                  Wrap(status.error()));
  }
  return {};
}

// Reads the options of the words and finds the command.
class Parser {
 public:
  Parser(Command& root, const Arguments& words) : line_{.path = {&root}}, rest_(words) {}

  Result<Line> Parse() && {
    while (!rest_.empty()) {
      const std::string& word = next();
      if (word == "--") break;
      if (word.starts_with("--")) {
        TRY(longOption(word));
      } else if (word.size() > 1 && word[0] == '-') {
        TRY(shortOptions(word));
      } else {
        commandOrArgument(word);
      }
    }
    // Words behind "--" are arguments as they stand.
    line_.arguments.insert(line_.arguments.end(), rest_.begin(), rest_.end());
    return std::move(line_);
  }

 private:
  const std::string& next() {
    const std::string& word = rest_.front();
    rest_ = rest_.subspan(1);
    return word;
  }

  bool hasVersion() const { return line_.path.size() == 1 && !line_.Last().version.empty(); }

  void commandOrArgument(const std::string& word) {
    if (Command* child = line_.arguments.empty() ? line_.Last().Find(word) : nullptr) {
      line_.path.push_back(child);
    } else {
      line_.arguments.push_back(word);
    }
  }

  // --name, --name=value, or --name with its value in the next word.
  Status longOption(std::string_view word) {
    const auto [name, value, has_value] = Cut(word.substr(2), "=");
    if (const Flag* flag = line_.Find(name)) {
      if (has_value) return set(*flag, value);
      if (!flag->needs_value) return set(*flag, "true");
      if (rest_.empty()) return Errorf("flag needs an argument: --{}", name);
      return set(*flag, next());
    }
    const bool version = name == "version" && hasVersion();
    if (name != "help" && !version) return Errorf("unknown flag: --{}", name);
    (version ? line_.version : line_.help) = !has_value || TRY(ParseBool(value), "--{}", name);
    return {};
  }

  // One or more letters; the last may take a value, joined to it or in the next word.
  Status shortOptions(std::string_view word) {
    for (size_t i = 1; i < word.size(); ++i) {
      const std::string_view letter = word.substr(i, 1), behind = word.substr(i + 1);
      if (const Flag* flag = line_.FindShort(word[i])) {
        if (behind.starts_with('=')) return set(*flag, behind.substr(1));
        if (flag->needs_value) {
          if (!behind.empty()) return set(*flag, behind);
          if (rest_.empty()) return Errorf("flag needs an argument: {} in {}", Quote(letter), word);
          return set(*flag, next());
        }
        TRY(set(*flag, "true"));
      } else if (letter == "h") {
        line_.help = true;
      } else if (letter == "v" && hasVersion()) {
        line_.version = true;
      } else {
        return Errorf("unknown shorthand flag: {} in {}", Quote(letter), word);
      }
    }
    return {};
  }

  Line line_;
  std::span<const std::string> rest_;
};

// "help copy" is "copy --help".
Status printHelpOf(Command& root, const Arguments& names, Writer& out) {
  Command* command = &root;
  std::string path = root.Name();
  for (const std::string& name : names) {
    command = command->Find(name);
    if (!command) return Errorf("Unknown help topic {}", Quote(Join(names, " ")));
    path += " " + name;
  }
  return out.Write(command->Help(path));
}

// clang-format off
constexpr char kBashCompletion[] = R"bash(# Completion of %s for bash: source it, or store it in /usr/share/bash-completion/completions/%s.
_%s_complete() {
  local program=${COMP_WORDS[0]/#\~\//$HOME/} word=${COMP_WORDS[COMP_CWORD]} IFS=$'\n' candidates
  candidates=$("$program" __complete "${COMP_WORDS[@]:1:COMP_CWORD}" 2>/dev/null)
  # A minus sign at the end: no file name can stand here.
  if [[ $candidates == *- ]]; then compopt +o default; fi
  COMPREPLY=($(compgen -W "${candidates%-}" -- "$word"))
  # A transport is followed by a reference: no blank behind the colon.
  if [[ ${COMPREPLY[0]} == *: ]]; then compopt -o nospace; fi
}
complete -o default -F _%s_complete %s
)bash";
// clang-format on

// Whether the word is an option whose value is the next word.
bool awaitsValue(const Line& line, std::string_view word) {
  const Flag* flag = word.starts_with("--")               ? line.Find(word.substr(2))
                     : word.size() == 2 && word[0] == '-' ? line.FindShort(word[1])
                                                          : nullptr;
  return flag && flag->needs_value;
}

std::vector<std::string> optionNames(const Line& line) {
  const Command& command = line.Last();
  std::vector<std::string> names;
  for (const FlagSet* set : {&command.flags, &std::as_const(line.path.front()->inherited_flags)}) {
    for (const auto& flag : set->Flags()) {
      if (!flag->hidden) names.push_back("--" + flag->name);
    }
  }
  names.emplace_back("--help");
  if (!command.version.empty()) names.emplace_back("--version");
  return names;
}

// The words that may stand in place of the last one, one a line; then a minus sign where file names may not.
Status printCandidates(Command& root, Arguments words, Writer& out) {
  if (words.empty()) words.emplace_back();
  const std::string last = std::move(words.back());
  words.pop_back();
  Line line{.path = {&root}};
  for (const std::string& word : words) {
    if (Command* child = line.Last().Find(word)) line.path.push_back(child);
  }
  const Command& command = line.Last();
  // The shell takes the "=" of an option for a word of its own, and each ":" too.
  if (!words.empty() && words.back() == "=") words.pop_back();
  const std::string previous = words.empty() ? "" : words.back();
  if (awaitsValue(line, previous)) return {};
  std::vector<std::string> candidates;
  if (last.starts_with('-')) {
    candidates = optionNames(line);
  } else if (!command.commands.empty()) {
    candidates = command.SuggestionsFor(last);
  } else if (command.complete && previous != ":") {
    candidates = command.complete();
  }
  for (const std::string& candidate : candidates) {
    if (candidate.starts_with(last)) TRY(out.Write(candidate + "\n"));
  }
  return command.complete && !last.starts_with('-') ? out.Write("-\n") : Status();
}

}  // namespace

std::string Command::Name() const { return std::string(Cut(use, " ").before); }

Command* Command::Find(std::string_view name) const {
  for (const auto& command : commands) {
    if (command->Name() == name) return command.get();
  }
  return nullptr;
}

Command& Command::Add(std::unique_ptr<Command> command) { return *commands.emplace_back(std::move(command)); }

std::vector<std::string> Command::SuggestionsFor(std::string_view text) const {
  std::vector<std::string> names;
  for (const auto& command : commands) {
    if (!command->hidden && ToLower(command->Name()).starts_with(ToLower(text)))
      names.push_back(command->Name());
  }
  if (!commands.empty() && std::string_view("help").starts_with(ToLower(text))) names.emplace_back("help");
  return names;
}

std::string Command::Help(const std::string& path) const {
  std::string text(TrimSpace(long_text.empty() ? short_text : long_text));
  if (!text.empty()) text += "\n\n";
  const std::string parents = path.substr(0, path.size() - Name().size());
  text += "Usage:\n  " + parents + use + "\n";
  if (!commands.empty()) text += "  " + path + " [command]\n";
  if (!example.empty()) text += "\nExamples:\n" + example + "\n";
  if (!commands.empty()) {
    std::vector<std::pair<std::string, std::string>> lines = {{"help", "Help about any command"}};
    size_t width = 0;
    for (const auto& command : commands) {
      if (!command->hidden) lines.emplace_back(command->Name(), command->short_text);
    }
    std::sort(lines.begin(), lines.end());
    for (const auto& [name, help] : lines) width = std::max(width, name.size());
    text += "\nAvailable Commands:\n";
    for (const auto& [name, help] : lines) text += fmt::format("  {:<{}} {}\n", name, width, help);
  }
  FlagSet shown = flags;
  bool ignored = false;
  if (!flags.Find("help")) shown.Add("help", &ignored, "help for " + Name()).Short('h');
  if (!version.empty()) shown.Add("version", &ignored, "Version for Ferrik").Short('v');
  if (parents.empty()) shown.Merge(inherited_flags);
  text += "\nFlags:\n" + shown.Usages();
  if (!parents.empty()) return text + "\n";  // in place of the inherited options
  return text + fmt::format("\nUse \"{} [command] --help\" for more information about a command.\n", path);
}

Error ShowUsage(Error cause) { return Error::Of(errorShouldDisplayUsage{cause}, {cause}); }

Status Execute(Command& root, const Arguments& arguments, Writer& out) {
  if (!arguments.empty() && arguments[0] == "__complete") {
    return printCandidates(root, Arguments(arguments.begin() + 1, arguments.end()), out);
  }
  const Line line = TRY(Parser(root, arguments).Parse());
  if (line.version) return out.Write(fmt::format("{} version {}\n", root.Name(), root.version));
  if (line.help) return out.Write(line.Last().Help(line.Path()));
  if (line.path.size() == 1 && !line.arguments.empty() && line.arguments[0] == "help") {
    return printHelpOf(root, Arguments(line.arguments.begin() + 1, line.arguments.end()), out);
  }
  if (line.path.size() == 1 && !line.arguments.empty() && line.arguments[0] == "completion") {
    if (line.arguments != Arguments{"completion", "bash"})
      return Errorf("Usage: {} completion bash", root.Name());
    return out.Write(ReplaceAll(kBashCompletion, "%s", root.Name()));
  }
  if (root.before) TRY(root.before());
  const Status status = line.Last().run(line.Last(), line.arguments, out);
  if (!status && status.error().As<errorShouldDisplayUsage>()) TRY(out.Write(line.Last().Help(line.Path())));
  return status;
}

}  // namespace commandline
