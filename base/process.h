// Starting other programs. A child gets exactly the descriptors, arguments and environment that its command
// names, and SIGPIPE and SIGXFSZ, which this program ignores, end it as usual. Whoever starts a process owns
// it: a Process that is destroyed is killed and reaped, so nothing outlives its scope.
//
//   ProcessCommand gpg{.program = "gpg", .arguments = {"gpg", "--version"}};
//   const ProcessOutput version = TRY(RunProcess(ctx, gpg));
#pragma once

#include <sys/types.h>

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "base/error.h"
#include "base/file.h"
#include "base/io.h"

inline constexpr int kNull = -1;  // for a standard stream: /dev/null

// Lets this program open as many files as it may: walking a tree takes a descriptor for each level, and the
// usual limit is for programs that use select(). What it starts gets the former limit. Called by main, once.
void RaiseDescriptorLimit();
// Lets this program go on where SIGPIPE or SIGXFSZ would end it: a reader that has gone and a file beyond the
// limit are errors like any other. What it starts gets both signals back. Called by main, once.
void IgnoreWriteSignals();
// Dies of a signal as though nothing had handled it. A shell ends its loop only for a program that did so.
[[noreturn]] void DieOf(int signal);

struct ProcessCommand {
  std::string program;                 // with a slash: that file; else it is searched on PATH
  std::vector<std::string> arguments;  // from argv[0] on, exactly
  // "NAME=value", the last of a repeated name wins. Absent: that of this process.
  std::optional<std::vector<std::string>> environment;
  std::string directory;  // working directory; empty: that of this process
  // Descriptors of ours that become 0, 1 and 2 of the child, and 3, 4 ..., where a negative one leaves a gap.
  // Borrowed until it has started.
  int in = kNull, out = kNull, err = kNull;
  std::vector<int> extra;
  bool own_group = false;  // a process group of its own; signals and the final kill go to the whole group
  int death_signal = 0;    // the child gets it when this process ends, however it ends

  // Program and arguments as one would type them, for messages.
  std::string String() const;
};

// How an unsuccessful process ended: "exit status 3", "signal: killed".
struct ExitError {
  int code = 0;    // exit status, or -1
  int signal = 0;  // or the signal that ended it
  std::string Message() const;
};

// The absolute path of a program on PATH, or `exec: "gpg": executable file not found in $PATH` (ErrNotFound,
// and errno ENOENT). A name with a slash is only checked.
inline constexpr Sentinel ErrNotFound{"executable file not found in $PATH"};
Result<std::string> LookPath(const std::string& program);

class Process {
 public:
  // Returns when the program runs, or with what kept it from running.
  static Result<Process> Start(const ProcessCommand& command);
  Process(Process&& other) noexcept;
  Process& operator=(Process&& other) noexcept;
  ~Process();

  pid_t Id() const { return id_; }
  // Waits for the end; an ExitError unless the status was 0; the same again when called again. When the
  // context ends first, the process goes on and the context's error is returned.
  Status Wait(const Context& ctx = Context());
  // Whether it has ended, without waiting; Handle is readable (see poll) from then on, and -1 on kernels
  // before 5.3.
  bool Ended();
  int Handle() const { return handle_.Get(); }
  // A process that has ended already is a success.
  Status Signal(int signal);
  // Ends it with SIGKILL and reaps it.
  void Kill();

 private:
  Process(pid_t id, Fd handle, bool group) : id_(id), handle_(std::move(handle)), group_(group) {}
  bool reap(int options);

  pid_t id_ = -1;
  Fd handle_;  // a pidfd: readable when the process has ended
  bool group_ = false;
  bool ended_ = false;
  Status status_;
};

struct ProcessOutput {
  std::string out, err;
  Status status;  // an ExitError when it was unsuccessful
};

// Runs a program to its end, feeding `input` while reading both outputs, which replaces the command's `in`,
// `out` and `err`. A program that does not read all of its input is no failure. It is killed when the context
// ends and when it writes more than `limit` bytes ("exceeded maximum allowed size of 1024 bytes"). The result
// fails only when the program could not be run; how it ended is in `status`.
Result<ProcessOutput> RunProcess(const Context& ctx, ProcessCommand command, std::string_view input = "",
                                 int64_t limit = 64 << 20);
// The same with a borrowed stream, which a successful program has then read to its end. When the stream
// fails, its error is the status.
Result<ProcessOutput> RunProcess(const Context& ctx, ProcessCommand command, Reader& input,
                                 int64_t limit = 64 << 20);

// What a program makes of `source`: reads its standard output while feeding it the source, all on the reading
// thread, so nobody touches the source once the result is destroyed (which kills the program). Read fails at
// the end when the source failed (with its error), else when the program did ("<its standard error>: exit
// status 1") or could not be started.
std::unique_ptr<Reader> FilterThrough(const Context& ctx, ProcessCommand command,
                                      std::unique_ptr<Reader> source);

namespace reexec {

// This program again, with the name of an entry as argv[0] (see reexec.h). Ends the program when Init was not
// called: "a library subroutine needed to run a subprocess, but reexec.Init() was not called in main()".
ProcessCommand Command(std::vector<std::string> arguments);

}  // namespace reexec
