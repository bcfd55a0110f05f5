// A tree of commands with their options. Options of the root stand before the subcommand's name; inherited
// ones stand before or behind it. The parser prints nothing by itself but the help, the version and the
// completions that were asked for: errors are returned.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/error.h"
#include "base/io.h"
#include "common/commandline/flags.h"

namespace commandline {

using Arguments = std::vector<std::string>;

struct Command {
  std::string use;         // the use line; its first word is the name
  std::string short_text;  // in lists of commands
  std::string long_text;   // in the command's own help; the short text where empty
  std::string example;
  std::string version;  // of a root: adds the option --version
  bool hidden = false;
  FlagSet flags;            // the command's own
  FlagSet inherited_flags;  // also those of every command below it
  std::vector<std::unique_ptr<Command>> commands;
  // Runs the command. `out` is standard output.
  std::function<Status(const Command& self, const Arguments& arguments, Writer& out)> run;
  // Of a root: runs before every command's handler.
  std::function<Status()> before;
  // Candidates for an argument, for the shell.
  std::function<std::vector<std::string>()> complete;

  std::string Name() const;
  Command* Find(std::string_view name) const;  // exactly this name, hidden ones too
  Command& Add(std::unique_ptr<Command> command);
  // The visible commands whose name equals or begins with the text, whatever its letter case.
  std::vector<std::string> SuggestionsFor(std::string_view text) const;
  // What --help prints. `path` is the command with its parents: "ferrik copy".
  std::string Help(const std::string& path) const;
};

// Wraps the error of a command line that is wrong in a way that calls for the command's help: the help is
// printed, and the error returned like any other.
struct errorShouldDisplayUsage {
  Error cause;
  std::string Message() const { return cause.Message(); }
};
Error ShowUsage(Error cause);

// Parses the arguments (without the program's name) and runs the command that they name.
Status Execute(Command& root, const Arguments& arguments, Writer& out);

}  // namespace commandline
