#include "base/process.h"

#include <fcntl.h>
#include <linux/close_range.h>
#include <sys/ioctl.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <set>

#include "base/environment.h"
#include "base/path.h"
#include "base/poll.h"
#include "base/reexec.h"
#include "base/task.h"
#include "base/text.h"

std::string ProcessCommand::String() const {
  std::string text = program;
  for (size_t i = 1; i < arguments.size(); ++i) text += " " + arguments[i];
  return text;
}

std::string ExitError::Message() const {
  if (signal == 0) return fmt::format("exit status {}", code);
  std::string name = strsignal(signal);
  return "signal: " + ToLower(name);
}

Result<std::string> LookPath(const std::string& program) {
  auto runnable = [](const std::string& file) {
    struct stat info;
    if (stat(file.c_str(), &info) != 0) return errno;
    if (S_ISDIR(info.st_mode)) return EISDIR;
    return faccessat(AT_FDCWD, file.c_str(), X_OK, AT_EACCESS) == 0 ? 0 : errno;
  };
  if (program.find('/') != program.npos) {
    if (const int number = runnable(program)) {
      return Errorf("exec: {}: {}", Quote(program), Wrap(MakeSystemError(number, "stat", program)));
    }
    return program;
  }
  for (const std::string& directory : Split(Getenv("PATH"), ":")) {
    // A program that merely lies in the current directory is not the one that was meant.
    if (!path::IsAbsolute(directory)) continue;
    const std::string file = path::Join(directory, program);
    if (!program.empty() && runnable(file) == 0) return file;
  }
  return Errorf("exec: {}: {}{}", Quote(program), Wrap(ErrNotFound), Hide(MakeSystemError(ENOENT)));
}

// ---- Starting ----

namespace {
std::optional<rlimit> former_descriptor_limit;
constexpr int kWriteSignals[] = {SIGPIPE, SIGXFSZ};
}  // namespace

void RaiseDescriptorLimit() {
  rlimit limit;
  if (getrlimit(RLIMIT_NOFILE, &limit) != 0 || limit.rlim_cur >= limit.rlim_max) return;
  const rlimit former = limit;
  limit.rlim_cur = limit.rlim_max;
  if (setrlimit(RLIMIT_NOFILE, &limit) == 0) former_descriptor_limit = former;
}

void IgnoreWriteSignals() {
  for (const int signal : kWriteSignals) std::signal(signal, SIG_IGN);
}

void DieOf(int signal) {
  std::signal(signal, SIG_DFL);
  std::raise(signal);
  _exit(128 + signal);
}

namespace {

// All that the child needs, prepared before it exists: between vfork and exec it shares our memory and may
// only make system calls.
struct Plan {
  const char* file;
  std::vector<char*> arguments, environment;
  const char* directory;
  std::vector<int> descriptors;  // by their number in the child
  bool own_group;
  int death_signal;
  pid_t parent;
  int report;  // gets the error number
};

std::vector<char*> pointers(const std::vector<std::string>& list) {
  std::vector<char*> result;
  for (const std::string& text : list) result.push_back(const_cast<char*>(text.c_str()));
  result.push_back(nullptr);
  return result;
}

// The last entry of each name, in their order.
std::vector<std::string> withoutRepeated(const std::vector<std::string>& environment) {
  std::vector<std::string> kept;
  std::set<std::string_view> seen;
  for (auto entry = environment.rbegin(); entry != environment.rend(); ++entry) {
    if (seen.insert(Cut(*entry, "=").before).second) kept.push_back(*entry);
  }
  std::reverse(kept.begin(), kept.end());
  return kept;
}

[[noreturn]] void failChild(const Plan& plan, int number) {
  [[maybe_unused]] const ssize_t written = write(plan.report, &number, sizeof number);
  _exit(127);
}

[[noreturn]] void runChild(Plan& plan) {
  // All signals are blocked here. Handlers must not run in the child, which still has our memory; what is
  // ignored stays so (nohup), except what main ignores for this program alone.
  for (int signal = 1; signal < NSIG; ++signal) {
    struct sigaction action;
    if (sigaction(signal, nullptr, &action) != 0) continue;
    const bool own = std::ranges::count(kWriteSignals, signal) > 0;
    if (action.sa_handler == SIG_DFL || (action.sa_handler == SIG_IGN && !own)) continue;
    action = {};
    action.sa_handler = SIG_DFL;
    sigaction(signal, &action, nullptr);
  }
  if (plan.death_signal != 0) {
    if (prctl(PR_SET_PDEATHSIG, plan.death_signal) != 0) failChild(plan, errno);
    if (getppid() != plan.parent) _exit(127);  // it ended before the request
  }
  if (plan.own_group && setpgid(0, 0) != 0) failChild(plan, errno);
  if (plan.directory && chdir(plan.directory) != 0) failChild(plan, errno);

  // First out of the way of the numbers they get, then to their places.
  const int count = static_cast<int>(plan.descriptors.size());
  if (plan.report < count) {
    plan.report = fcntl(plan.report, F_DUPFD_CLOEXEC, count);
    if (plan.report < 0) _exit(127);
  }
  for (int& fd : plan.descriptors) {
    if (fd < 0 || fd >= count) continue;
    fd = fcntl(fd, F_DUPFD_CLOEXEC, count);
    if (fd < 0) failChild(plan, errno);
  }
  for (int i = 0; i < count; ++i) {
    const int fd = plan.descriptors[static_cast<size_t>(i)];
    if (fd < 0) {
      close(i);
    } else if (dup2(fd, i) < 0) {
      failChild(plan, errno);
    }
  }
  // Ours are close-on-exec from birth, those of libraries are not. (Kernels before 5.11 refuse.)
  close_range(static_cast<unsigned>(count), ~0U, CLOSE_RANGE_CLOEXEC);
  if (former_descriptor_limit) setrlimit(RLIMIT_NOFILE, &*former_descriptor_limit);
  sigset_t none;
  sigemptyset(&none);
  sigprocmask(SIG_SETMASK, &none, nullptr);
  execve(plan.file, plan.arguments.data(), plan.environment.data());
  failChild(plan, errno);
}

// Returns the child's process ID or -1 with errno.
__attribute__((noinline)) pid_t spawn(Plan& plan) {
  sigset_t all, former;
  sigfillset(&all);
  pthread_sigmask(SIG_SETMASK, &all, &former);
  // vfork: a copy of the page tables of a large process takes longer than the program that is started. The
  // child runs on this very frame, which is why it does everything in a function that never returns.
  const pid_t id = vfork();
  if (id == 0) runChild(plan);
  const int number = errno;
  pthread_sigmask(SIG_SETMASK, &former, nullptr);
  errno = number;
  return id;
}

}  // namespace

Result<Process> Process::Start(const ProcessCommand& command) {
  const std::string file = TRY(LookPath(command.program));
  std::vector<std::string> environment;
  if (command.environment) {
    environment = withoutRepeated(*command.environment);
  } else {
    for (char** entry = environ; entry && *entry; ++entry) environment.emplace_back(*entry);
  }
  Plan plan{.file = file.c_str(),
            .arguments = pointers(command.arguments),
            .environment = pointers(environment),
            .directory = command.directory.empty() ? nullptr : command.directory.c_str(),
            .descriptors = {command.in, command.out, command.err},
            .own_group = command.own_group,
            .death_signal = command.death_signal,
            .parent = getpid()};
  Fd null;
  for (int& fd : plan.descriptors) {
    if (fd >= 0) continue;
    if (!null) null = TRY(Open("/dev/null", O_RDWR));
    fd = null.Get();
  }
  plan.descriptors.insert(plan.descriptors.end(), command.extra.begin(), command.extra.end());
  DescriptorPipe report = TRY(MakeDescriptorPipe());
  plan.report = report.write.Get();

  pid_t id;
  int number;
  auto start = [&] {
    id = spawn(plan);
    number = errno;
  };
  // The death signal comes when the thread that started the child ends, not the process: so one starts it
  // that stays.
  if (command.death_signal != 0 && gettid() != getpid()) {
    Pool::Shared().Submit(start).get();
  } else {
    start();
  }
  if (id < 0) return MakeSystemError(number, "fork/exec", file);
  report.write = Fd();
  Process process(id, Fd(static_cast<int>(syscall(SYS_pidfd_open, id, 0))), command.own_group);
  if (TEMP_FAILURE_RETRY(read(report.read.Get(), &number, sizeof number)) == sizeof number) {
    return MakeSystemError(number, "fork/exec", file);  // `process` reaps it
  }
  return process;
}

Process::Process(Process&& other) noexcept
    : id_(std::exchange(other.id_, -1)),
      handle_(std::move(other.handle_)),
      group_(other.group_),
      ended_(other.ended_),
      status_(std::move(other.status_)) {}

Process& Process::operator=(Process&& other) noexcept {
  std::swap(id_, other.id_);
  std::swap(handle_, other.handle_);
  std::swap(group_, other.group_);
  std::swap(ended_, other.ended_);
  std::swap(status_, other.status_);
  return *this;
}

Process::~Process() { Kill(); }

bool Process::reap(int options) {
  int status = 0;
  const pid_t id = TEMP_FAILURE_RETRY(waitpid(id_, &status, options));
  if (id == 0) return false;
  ended_ = true;
  if (id < 0) {
    status_ = MakeSystemError(errno, "wait");
  } else if (WIFSIGNALED(status)) {
    status_ = Error::Of(ExitError{-1, WTERMSIG(status)});
  } else if (WEXITSTATUS(status) != 0) {
    status_ = Error::Of(ExitError{WEXITSTATUS(status), 0});
  }
  return true;
}

namespace {
// How long to wait for the end of a process before looking: as long as it takes, where the kernel tells.
std::optional<Context::Clock::duration> lookAgain(int handle) {
  if (handle >= 0) return std::nullopt;
  return std::chrono::milliseconds(5);
}
}  // namespace

Status Process::Wait(const Context& ctx) {
  if (ended_) return status_;
  if (!ctx.Token().stop_possible() && !ctx.Deadline()) {
    reap(0);
    return status_;
  }
  const Poller poller(ctx);
  while (!reap(WNOHANG)) {
    pollfd ended{.fd = handle_.Get(), .events = POLLIN};
    TRY(poller.Wait({&ended, 1}, lookAgain(handle_.Get())));
  }
  return status_;
}

bool Process::Ended() { return ended_ || reap(WNOHANG); }

Status Process::Signal(int signal) {
  if (ended_ || id_ <= 0) return {};
  if (kill(group_ ? -id_ : id_, signal) != 0 && errno != ESRCH) return MakeSystemError(errno, "kill");
  return {};
}

void Process::Kill() {
  if (ended_ || id_ <= 0) return;
  static_cast<void>(Signal(SIGKILL));
  reap(0);
}

// ---- Talking to a program ----

namespace {

// Feeds a program and reads what it answers, on one thread: a thread of its own for the input could still be
// reading the caller's source when the caller has left. The program's pipe is kept half full at least, so
// that it works on while the caller is busy with what it got.
class Conversation : public Reader {
  static constexpr int kPipeSize = 1 << 20;

 public:
  Conversation(const Context& ctx, ProcessCommand command, std::unique_ptr<Reader> source, size_t error_limit)
      : ctx_(ctx), poller_(ctx), source_(std::move(source)), error_limit_(error_limit) {
    const Status started = start(std::move(command));
    if (!started) result_ = started.error();
  }

  Result<size_t> Read(std::span<char> buffer) override {
    while (!result_) {
      if (const Status running = ctx_.Check(); !running) {
        fail(running.error());
        break;
      }
      if (int unread = 0; in_ && ioctl(in_.Get(), FIONREAD, &unread) == 0 && unread < kPipeSize / 2) {
        bool full = false;
        if (const Status fed = feed(full); !fed) fail(fed.error());
        if (result_) break;
      }
      if (out_) {
        const ssize_t n = read(out_.Get(), buffer.data(), buffer.size());
        if (n > 0) return static_cast<size_t>(n);
        if (n == 0) out_ = Fd();
        if (n < 0 && errno != EAGAIN && errno != EINTR) fail(MakeSystemError(errno, "read"));
      }
      const Status stepped = step();
      if (!stepped) fail(stepped.error());
    }
    if (result_->has_value()) return 0;
    return result_->error();
  }

  const std::string& ErrorText() const { return error_text_; }
  // Whether the program has come to its own end; then how, unless the source failed before it.
  bool Ended() const { return ended_; }
  Status Outcome() const { return source_error_ ? Status(*source_error_) : outcome_; }

 private:
  Status start(ProcessCommand command) {
    DescriptorPipe in = TRY(MakeDescriptorPipe()), out = TRY(MakeDescriptorPipe()),
                   err = TRY(MakeDescriptorPipe());
    for (const int fd : {in.write.Get(), out.read.Get(), err.read.Get()}) {
      fcntl(fd, F_SETFL, O_NONBLOCK);
      if (fd != err.read.Get()) fcntl(fd, F_SETPIPE_SZ, kPipeSize);  // refused above the user's limit
    }
    command.in = in.read.Get();
    command.out = out.write.Get();
    command.err = err.write.Get();
    process_ = TRY(Process::Start(command));
    in_ = std::move(in.write);
    out_ = std::move(out.read);
    err_ = std::move(err.read);
    chunk_.resize(kBufferSize);
    return {};
  }

  void fail(const Error& error) {
    result_ = error;
    if (process_) process_->Kill();
  }

  void readErrors() {
    char buffer[4096];
    while (err_) {
      const ssize_t n = read(err_.Get(), buffer, sizeof buffer);
      if (n < 0 && errno == EINTR) continue;
      if (n == 0) err_ = Fd();
      if (n <= 0) return;
      const size_t room = error_limit_ - std::min(error_limit_, error_text_.size());
      error_text_.append(buffer, std::min(room, static_cast<size_t>(n)));
    }
  }

  // Passes a piece of the source on, unless the pipe is full.
  Status feed(bool& full) {
    if (pending_.empty()) {
      const Result<size_t> n = source_->Read(chunk_);
      if (!n) source_error_ = n.error();
      if (!n || *n == 0) {
        source_ended_ = true;
        in_ = Fd();
        return {};
      }
      pending_ = std::string_view(chunk_).substr(0, *n);
    }
    const ssize_t n = write(in_.Get(), pending_.data(), pending_.size());
    if (n > 0) {
      pending_.remove_prefix(static_cast<size_t>(n));
    } else if (errno == EPIPE) {
      in_ = Fd();  // it has read what it wanted
    } else if (errno == EAGAIN) {
      full = true;
    } else if (errno != EINTR) {
      return MakeSystemError(errno, "write");
    }
    return {};
  }

  // One piece of work, or a wait when there is none.
  Status step() {
    readErrors();
    if (in_) {
      bool full = false;
      TRY(feed(full));
      if (!full) return {};
    }
    // Without output to wait for, the end of the program is what counts: something that it started may hold
    // its standard error open for much longer.
    if (!out_ && !in_) {
      if (process_->Ended()) {
        outcome_ = process_->Wait();
        ended_ = true;
        readErrors();
        return finish();
      }
      pollfd ready[] = {{.fd = err_.Get(), .events = POLLIN}, {.fd = process_->Handle(), .events = POLLIN}};
      return poller_.Wait(ready, lookAgain(process_->Handle()));
    }
    pollfd ready[] = {{.fd = out_.Get(), .events = POLLIN},
                      {.fd = err_.Get(), .events = POLLIN},
                      {.fd = in_.Get(), .events = POLLOUT}};
    return poller_.Wait(ready);
  }

  Status finish() {
    if (source_error_) {
      result_ = *source_error_;
      return {};
    }
    if (!outcome_) {
      const std::string_view text =
          std::string_view(error_text_).substr(0, error_text_.find_last_not_of('\n') + 1);
      result_ = text.empty() ? outcome_.error() : Errorf("{}: {}", text, Wrap(outcome_.error()));
      return {};
    }
    // What follows the program's format still belongs to the blob.
    if (!source_ended_) {
      const Result<int64_t> drained = Drain(*source_);
      if (!drained) {
        source_error_ = drained.error();
        result_ = drained.error();
        return {};
      }
    }
    result_ = Status();
    return {};
  }

  Context ctx_;
  Poller poller_;
  std::unique_ptr<Reader> source_;
  const size_t error_limit_;
  std::string error_text_;
  std::string chunk_;
  std::string_view pending_;  // of the chunk, not yet written
  bool source_ended_ = false;
  std::optional<Error> source_error_;
  bool ended_ = false;
  Status outcome_;
  std::optional<Status> result_;  // set at the end
  Fd in_, out_, err_;
  std::optional<Process> process_;  // destroyed, and so ended, first
};

}  // namespace

std::unique_ptr<Reader> FilterThrough(const Context& ctx, ProcessCommand command,
                                      std::unique_ptr<Reader> source) {
  return std::make_unique<Conversation>(ctx, std::move(command), std::move(source), 64 << 10);
}

Result<ProcessOutput> RunProcess(const Context& ctx, ProcessCommand command, std::string_view input,
                                 int64_t limit) {
  StringReader reader{std::string(input)};
  return RunProcess(ctx, std::move(command), reader, limit);
}

Result<ProcessOutput> RunProcess(const Context& ctx, ProcessCommand command, Reader& input, int64_t limit) {
  Conversation conversation(ctx, std::move(command), Borrow(input), static_cast<size_t>(limit));
  ProcessOutput output;
  std::string buffer(64 << 10, '\0');
  while (true) {
    const Result<size_t> n = conversation.Read(buffer);
    // An unsuccessful end is an answer, everything else a failure to get one.
    if (!n && !conversation.Ended()) return n.error();
    if (!n || *n == 0) break;
    output.out.append(buffer, 0, *n);
    if (static_cast<int64_t>(output.out.size()) > limit) {
      return Errorf("exceeded maximum allowed size of {} bytes", limit);
    }
  }
  output.err = conversation.ErrorText();
  output.status = conversation.Outcome();
  return output;
}

namespace reexec {

ProcessCommand Command(std::vector<std::string> arguments) {
  if (!Initialised()) {
    Panic("a library subroutine needed to run a subprocess, but reexec.Init() was not called in main()");
  }
  return {.program = "/proc/self/exe", .arguments = std::move(arguments)};
}

}  // namespace reexec
