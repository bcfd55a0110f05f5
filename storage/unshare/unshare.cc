/*
 * Starts a program in new namespaces and sets up its ID maps from outside. Cmd::Start hands its
 * settings to the child in environment variables, which constructor.c reads before main. The child
 * sends its PID through one pipe and waits on the other while configure writes its /proc files;
 * closing that second pipe lets it go on, and text written to it makes it give up.
 * MaybeReexecUsingUserNamespace uses this to run the whole program again as root of a user
 * namespace. The first process then only forwards signals and ends as the copy does.
 */
#include "storage/unshare/unshare.h"

#include <fcntl.h>
#include <linux/capability.h>
#include <sched.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdlib>

#include "base/file.h"
#include "base/log.h"
#include "base/poll.h"
#include "base/text.h"
#include "storage/idtools/idtools.h"

namespace storage::unshare {

// ---- Maps ----

namespace {

// The kernel pads the columns with blanks, so splitting gives empty fields, which are dropped: "
// 0   1000   1" becomes {0, 1000, 1}. Any other number of fields fails the whole read.
Result<IDMappingList> readMap(const std::string& path) {
  const std::string text = TRY(ReadFile(path, 1 << 20), "reading ID mappings from {}", Quote(path));
  IDMappingList map;
  for (const std::string& line : Split(text, "\n")) {
    if (line.empty()) continue;
    std::vector<std::string> fields;
    for (std::string& field : Split(line, " ")) {
      if (!field.empty()) fields.push_back(std::move(field));
    }
    if (fields.size() != 3) {
      return Errorf("line {} from {} has {} fields, not 3", Quote(line), Quote(path), fields.size());
    }
    uint32_t numbers[3];
    constexpr const char* kWhat[] = {"container ID", "host ID", "size"};
    for (size_t i = 0; i < 3; ++i) {
      numbers[i] = TRY(ParseInteger<uint32_t>(fields[i]), "parsing {} value {} from line {} in {}", kWhat[i],
                       Quote(fields[i]), Quote(line), Quote(path));
    }
    map.push_back({numbers[0], numbers[1], numbers[2]});
  }
  return map;
}

// A new namespace made inside the current one can only map IDs that exist here, and those are the
// container IDs of the current map. {0, 100000, 65536} therefore becomes {0, 0, 65536}. The list
// is taken by value, so the caller's stays as it was.
IDMappingList onItself(IDMappingList map) {
  for (IDMapping& m : map) m.HostID = m.ContainerID;
  return map;
}

// One range to a line, as the kernel reads it. writeIDMap also cuts this text into arguments for
// the helper programs.
std::string mapText(const IDMappingList& map) {
  std::string text;
  for (const IDMapping& m : map) text += fmt::format("{} {} {}\n", m.ContainerID, m.HostID, m.Size);
  return text;
}

// As it is printed in messages.
std::string describe(const IDMappingList& map) {
  std::vector<std::string> parts;
  for (const IDMapping& m : map) {
    parts.push_back(fmt::format("{{ContainerID:{} HostID:{} Size:{}}}", m.ContainerID, m.HostID, m.Size));
  }
  return Plain(parts);
}

}  // namespace

// An empty PID stands for the calling process.
Result<std::pair<IDMappingList, IDMappingList>> GetHostIDMappings(const std::string& pid) {
  const std::string process = "/proc/" + (pid.empty() ? "self" : pid);
  IDMappingList uids = TRY(readMap(process + "/uid_map"));
  return std::pair(std::move(uids), TRY(readMap(process + "/gid_map")));
}

Result<std::pair<IDMappingList, IDMappingList>> GetSubIDMappings(const std::string& user,
                                                                 const std::string& group) {
  const auto mappings =
      TRY(idtools::NewIDMappings(user, group),
          "reading subuid mappings for user {} and subgid mappings for group {}", Quote(user), Quote(group));
  // Narrows the fields to the 32 bits that the kernel's ID maps use.
  auto convert = [](const idtools::IDMapList& map) {
    IDMappingList result;
    for (const idtools::IDMap& m : map) {
      result.push_back({static_cast<uint32_t>(m.ContainerID), static_cast<uint32_t>(m.HostID),
                        static_cast<uint32_t>(m.Size)});
    }
    return result;
  };
  return std::pair(convert(mappings.UIDs()), convert(mappings.GIDs()));
}

// ---- The handshake ----

// The parent's ends of the pipes and what is known of the child.
struct Cmd::Handshake {
  Fd release;       // closed: go on; written to: give up
  std::string pid;  // the child's, in decimal
  // Tells Start that the child has been given a message, so that it waits for the child to print
  // it.
  bool refused = false;

  // Tells the child why it must give up, and returns the error for the caller.
  Error Refuse(const std::string& text, Error error) {
    // A failed write is passed over, because the caller needs the error that led here. The child
    // prints at most the first 2048 bytes.
    static_cast<void>(WriteAll(release.Get(), text));
    refused = true;
    return error;
  }

  // Writes a file of the child's /proc directory in one call, which is all that the kernel accepts. A failure
  // is told to the child and to the caller in the words given: `opening` and `writing` get the cause.
  using Words = std::function<std::pair<std::string, std::string>(const Error& cause)>;
  Status WriteFile(const std::string& file, const std::string& text, const Words& opening,
                   const Words& writing) {
    const std::string path = "/proc/" + pid + "/" + file;
    auto refuse = [&](const Words& words, const Error& cause) {
      // The words for the child hold the cause already. Those for the caller do not, so it is
      // appended below and also attached for Is and As.
      auto [told, message] = words(cause);
      return Refuse(told, Error(message + ": " + cause.Message(), {cause}));
    };
    const Result<Fd> fd = Open(path, O_WRONLY | O_TRUNC);
    if (!fd) return refuse(opening, fd.error());
    if (write(fd->Get(), text.data(), text.size()) < 0) {
      return refuse(writing, MakeSystemError(errno, "write", path));
    }
    return {};
  }
};

Cmd Command(std::vector<std::string> arguments) {
  Cmd cmd;
  cmd.Process = reexec::Command(std::move(arguments));
  return cmd;
}

Status Cmd::Start() {
  // A copy, so that the variables and descriptors added below do not pile up in Process.
  ProcessCommand command = Process;
  // No environment means that of this process. It has to be written out here, since variables are
  // added to it.
  if (!command.environment) {
    command.environment.emplace();
    for (char** entry = environ; entry && *entry; ++entry) command.environment->emplace_back(*entry);
  }
  auto set = [&](const char* name, const auto& value) {
    command.environment->push_back(fmt::format("{}={}", name, value));
  };
  // The child finds the entry at index i of extra as descriptor 3 + i. The number must be taken
  // before the descriptor is appended: with two entries there, which are 3 and 4, the next one is
  // 5.
  auto pass = [&](const char* name, int fd) {
    set(name, 3 + command.extra.size());
    command.extra.push_back(fd);
  };
  set("_Vantor-unshare", UnshareFlags);
  // The child is root in its namespace and could not find out the original IDs by asking the
  // kernel, so they travel in the environment.
  if (IsRootless()) {
    set("_VANTOR_USERNS_CONFIGURED", "done");
    set("_VANTOR_ROOTLESS_UID", getRootlessUID());
    set("_VANTOR_ROOTLESS_GID", getRootlessGID());
  }
  DescriptorPipe pid_pipe = TRY(MakeDescriptorPipe(), "creating pid pipe");
  DescriptorPipe continue_pipe = TRY(MakeDescriptorPipe(), "creating continue read/write pipe");
  pass("_Vantor-pid-pipe", pid_pipe.write.Get());
  pass("_Vantor-continue-pipe", continue_pipe.read.Get());
  if (Setsid) set("_Vantor-setsid", 1);
  if (Setpgrp) set("_Vantor-setpgrp", 1);
  if (Ctty >= 0) pass("_Vantor-ctty", Ctty);

  child_ = TRY(::Process::Start(command));
  // The parent's copy of the writing end must go, or reading the PID would never meet the end of
  // the pipe.
  pid_pipe.write = Fd();
  continue_pipe.read = Fd();

  // On success nothing is written to this pipe. It closes when the handshake goes out of scope at
  // the return, and the child's read then gives 0 bytes, which lets it continue.
  Handshake handshake{std::move(continue_pipe.write), ""};
  const Status configured = configure(handshake, std::move(pid_pipe.read));
  if (handshake.refused) {
    // It prints why and ends; killed before that, it would end without a word.
    handshake.release = Fd();
    // The limit keeps a child that hangs from blocking the caller. How it ended does not matter,
    // as the reason is already in `configured`.
    static_cast<void>(child_->Wait(Context().WithTimeout(std::chrono::seconds(10))));
  }
  return configured;
}

namespace {
// The words of most failures: "error opening X: cause" for the child, "opening X" for the caller.
std::pair<std::string, std::string> plainWords(const std::string& doing, const std::string& told,
                                               const std::string& returned, const Error& cause) {
  return {fmt::format("error {} {}: {}", doing, told, cause), doing + " " + returned};
}
}  // namespace

// The child is blocked on the continue pipe during all of this, so the maps are in place before it
// calls setresgid and setresuid, which need ID 0 to be mapped.
Status Cmd::configure(Handshake& handshake, Fd pid_pipe) {
  FileReader reader(std::move(pid_pipe));
  // The child writes bare digits and closes its end, so the end of the pipe marks the end of the
  // number.
  handshake.pid = TRY(ReadAtMost(reader, 2048), "reading child PID");
  const auto pid = ParseInteger<int32_t>(handshake.pid);
  if (!pid) {
    return handshake.Refuse(fmt::format("error parsing PID {}: {}", Quote(handshake.pid), pid.error()),
                            Errorf("parsing PID {}: {}", Quote(handshake.pid), Wrap(pid.error())));
  }
  const std::string proc = "/proc/" + handshake.pid;
  if (UnshareFlags & CLONE_NEWUSER) {
    // This has to come before the group map: the kernel does not let setgroups be denied once
    // gid_map is written.
    const std::string allowed = GidMappingsEnableSetgroups ? "allow" : "deny";
    TRY(handshake.WriteFile(
        "setgroups", allowed,
        [&](const Error& e) { return plainWords("opening", "setgroups", proc + "/setgroups", e); },
        [&](const Error& e) {
          const std::string what = "\"" + allowed + "\" to ";
          return std::pair(
              fmt::format("error writing {}setgroups: {}", what, e),
              (GidMappingsEnableSetgroups ? "opening " : "writing ") + what + proc + "/setgroups");
        }));
    // Only the list that is empty is replaced. The new namespace then has the same IDs as the
    // current one, and the lists stay filled in after Start.
    if (UidMappings.empty() || GidMappings.empty()) {
      const auto own = GetHostIDMappings("");
      if (!own) {
        return handshake.Refuse(fmt::format("error reading ID mappings in parent: {}", own.error()),
                                Errorf("reading ID mappings in parent: {}", Wrap(own.error())));
      }
      if (UidMappings.empty()) UidMappings = onItself(own->first);
      if (GidMappings.empty()) GidMappings = onItself(own->second);
    }
    TRY(writeIDMap(handshake, true));
    TRY(writeIDMap(handshake, false));
  }
  if (OOMScoreAdj) {
    const std::string score = std::to_string(*OOMScoreAdj);
    TRY(handshake.WriteFile(
        "oom_score_adj", score + "\n",
        [&](const Error& e) { return plainWords("opening", "oom_score_adj", proc + "/oom_score_adj", e); },
        [&](const Error& e) {
          return plainWords("writing", "\"" + score + "\" to oom_score_adj",
                            "\"" + score + "\" to " + proc + "/oom_score_adj", e);
        }));
  }
  // Runs last, when the child is fully set up but has not yet executed its program. An error here
  // still stops it.
  if (Hook) {
    if (const Status hooked = Hook(*pid); !hooked) {
      return handshake.Refuse(fmt::format("hook error: {}", hooked.error()), hooked.error());
    }
  }
  return {};
}

// Writes one of the two maps, by the helper program if asked to and directly otherwise. A helper
// that fails does not fail the start: a map of a single ID is written in its place, and the list
// in the Cmd still shows the full one.
Status Cmd::writeIDMap(Handshake& handshake, bool groups) {
  const IDMappingList& mappings = groups ? GidMappings : UidMappings;
  if (mappings.empty()) return {};
  const std::string proc = "/proc/" + handshake.pid;
  std::string map = mapText(mappings);
  if (groups ? UseNewgidmap : UseNewuidmap) {
    const char* helper = groups ? "newgidmap" : "newuidmap";
    const std::string path = TRY(LookPath(helper), "finding {}", helper);
    ProcessCommand command{.program = path, .arguments = {helper, handshake.pid}};
    // The helper takes the numbers as separate arguments: "0 1000 1\n1 100000 65536\n" becomes 0
    // 1000 1 1 100000 65536 after the PID.
    for (const std::string& number : Split(ReplaceAll(map, "\n", " "), " ")) {
      if (!number.empty()) command.arguments.push_back(number);
    }
    const auto output = RunProcess({}, command);
    // Covers both a helper that could not be run and one that ran and reported failure.
    const Status ended = output ? output->status : Status(output.error());
    if (ended) return {};
    const std::string said = output ? output->out + output->err : "";
    const char* kind = groups ? "setgid" : "setuid";
    LogWarning("{} {}: {}: {}", groups ? "running" : "Error running", helper, ended.error(), said);
    // Serves only to explain the failure in the log; the fallback follows in any case.
    const auto set_id = IsSetID(path, groups ? S_ISGID : S_ISUID, groups ? CAP_SETGID : CAP_SETUID);
    if (!set_id) {
      LogWarning("Failed to check for {} on {}: {}", kind, path, set_id.error());
    } else if (!*set_id) {
      LogWarning("{} should be {} or have filecaps {}", path, kind, kind);
    }
    LogWarning("Falling back to single mapping");
    // Maps root to the caller's own effective ID, as in "0 1000 1". Every other ID stays unmapped
    // in the namespace.
    map = fmt::format("0 {} 1\n", groups ? getegid() : geteuid());
    if (groups) {
      // Without privileges, a group map is only accepted where setgroups is off.
      TRY(handshake.WriteFile(
          "setgroups", "deny",
          [&](const Error& e) { return plainWords("opening", proc + "/setgroups", proc + "/setgroups", e); },
          [&](const Error& e) {
            const std::string what = "'deny' to " + proc + "/setgroups";
            return plainWords("writing", what, what, e);
          }));
    }
  }
  const std::string file = groups ? "gid_map" : "uid_map";
  const std::string writing = "writing " + Quote(map) + " to " + proc + "/" + file;
  // Only the messages about the user map begin with "error ".
  const std::string told = groups ? "" : "error ";
  return handshake.WriteFile(
      file, map,
      [&](const Error& e) {
        const std::string opening = "opening " + proc + "/" + file;
        return std::pair(fmt::format("{}{}: {}", told, opening, e), opening);
      },
      [&](const Error& e) { return std::pair(fmt::format("{}{}: {}", told, writing, e), writing); });
}

// Needs a Start before it, which sets child_.
Status Cmd::Wait() { return child_->Wait(); }

Status Cmd::Run() {
  TRY(Start());
  return Wait();
}

// ---- Starting the whole program again ----

namespace {

template <class... Args>
void bailOnError(const Status& status, fmt::format_string<Args...> format, Args&&... args) {
  if (status) return;
  LogError("{}: {}", fmt::format(format, std::forward<Args>(args)...), status.error());
  std::exit(1);
}

// Signals that the user sends to this process are meant for the copy.
constexpr int kForwarded[] = {SIGHUP, SIGINT, SIGTERM};
// A signal handler gets no argument of its own, so the pipe is global. It must be set before
// queueSignal is installed.
int signal_pipe = -1;
extern "C" void queueSignal(int signal) {
  // The interrupted code may be about to look at errno, which write can change.
  const int number = errno;
  const auto byte = static_cast<char>(signal);
  [[maybe_unused]] const ssize_t written = write(signal_pipe, &byte, 1);  // lost when the pipe is full
  errno = number;
}

class Forwarding : public Runnable {
 public:
  explicit Forwarding(Cmd& cmd) : cmd_(cmd) {}

  Status Run() override {
    const DescriptorPipe signals = TRY(MakeDescriptorPipe());
    // With a full pipe a blocking write would stop the program inside the signal handler.
    fcntl(signals.write.Get(), F_SETFL, O_NONBLOCK);
    signal_pipe = signals.write.Get();
    // Until the copy is let go, a signal ends both at once: what it interrupted would be reported otherwise.
    cmd_.Hook = [](pid_t) -> Status {
      for (const int signal : kForwarded) {  // one that is ignored stays so, for the copy as well
        if (std::signal(signal, queueSignal) == SIG_IGN) std::signal(signal, SIG_IGN);
      }
      return {};
    };
    TRY(cmd_.Start());
    ::Process& child = cmd_.Child();
    const Poller poller{Context()};
    while (!child.Ended()) {
      // poll skips a negative descriptor. Without a handle for the child its end is therefore
      // noticed by asking Ended every 20 ms; with one, the end wakes the loop.
      pollfd ready[] = {{.fd = signals.read.Get(), .events = POLLIN},
                        {.fd = child.Handle(), .events = POLLIN}};
      TRY(poller.Wait(ready, std::chrono::milliseconds(child.Handle() >= 0 ? 60'000 : 20)));
      char signal;
      // Takes one signal a round. More of them stay in the pipe and wake the next poll at once.
      if (!ready[0].revents || read(signals.read.Get(), &signal, 1) != 1) continue;
      if (kill(child.Id(), signal) != 0) {
        LogWarning("Failed to send a signal '{}' to the Process (PID: {}): {}", static_cast<int>(signal),
                   child.Id(), ErrnoText(errno));
      }
    }
    const Status ended = child.Wait();
    const auto* how = ended ? nullptr : ended.error().As<ExitError>();
    // A copy ended by one of the forwarded signals is handled here, and not by the 128 + number
    // rule of ExecRunnable.
    if (how && std::ranges::count(kForwarded, how->signal) > 0) DieOf(how->signal);
    return ended;
  }

 private:
  Cmd& cmd_;
};

Result<Account> currentUser() {
  // A container may lack the file or the entry. The IDs are all that is needed then.
  return TRY(LookupAccount(getuid())).value_or(Account{.uid = getuid(), .gid = getgid()});
}

// The user as root, followed by the subordinate ranges without gaps.
IDMappingList rootAnd(uint32_t own, const IDMappingList& ranges) {
  // The container IDs of the ranges are dropped and counted anew. User 1000 with ranges of 65536
  // from 100000 and 1000 from 200000 gets {0, 1000, 1}, {1, 100000, 65536} and {65537, 200000,
  // 1000}.
  IDMappingList map = {{0, own, 1}};
  for (const IDMapping& range : ranges) {
    map.push_back({map.back().ContainerID + map.back().Size, range.HostID, range.Size});
  }
  return map;
}

// The descriptors from 3 on that whoever started this program has given it, each in its own place: the
// command line may name them.
std::vector<int> inheritedDescriptors() {
  std::vector<int> list;
  for (const DirectoryEntry& entry : ReadDirectory("/proc/self/fd").value_or(std::vector<DirectoryEntry>())) {
    // An entry that is no number becomes -1, for which fcntl fails, so it is skipped.
    const int fd = ParseInteger<int>(entry.name).value_or(-1);
    const int flags = fcntl(fd, F_GETFD);
    if (fd < 3 || flags < 0 || flags & FD_CLOEXEC) continue;
    // Index i belongs to descriptor i + 3, and -1 fills the gaps. With 3 and 6 open the list is
    // {3, -1, -1, 6}.
    if (list.size() < static_cast<size_t>(fd - 2)) list.resize(static_cast<size_t>(fd - 2), -1);
    list[static_cast<size_t>(fd - 3)] = fd;
  }
  return list;
}

}  // namespace

// Returns only where no new namespace is needed. Otherwise the copy does the work, and this
// process exits with its status.
void MaybeReexecUsingUserNamespace(bool even_for_root) {
  // In the copy the effective ID is 0, while the variable set by Start still gives the original
  // user, such as 1000.
  if (geteuid() == 0 && GetRootlessUID() > 0) return;  // it has been done
  const Result<Account> user = currentUser();
  if (!user) bailOnError(user.error(), "error determining current user");

  IDMappingList uids, gids;
  // Ordinary users, and root on request, get their own ID as root plus their subordinate ranges.
  // Root without CAP_SYS_ADMIN keeps the IDs of its current namespace.
  if (user->uid != 0 || even_for_root) {
    const auto granted = GetSubIDMappings(user->name, user->name);
    if (!granted) LogWarning("Reading allowed ID mappings: {}", granted.error());
    // If the lookup failed both lists stay empty, and rootAnd maps just the user's own ID.
    if (granted) std::tie(uids, gids) = *granted;
    if (uids.empty()) {
      LogWarning("Found no UID ranges set aside for user {} in /etc/subuid.", Quote(user->name));
    }
    if (gids.empty()) {
      LogWarning("Found no GID ranges set aside for user {} in /etc/subgid.", Quote(user->name));
    }
    uids = rootAnd(user->uid, uids);
    gids = rootAnd(user->gid, gids);
  } else {
    const Result<bool> admin = HasCapability(CAP_SYS_ADMIN);
    if (!admin) bailOnError(admin.error(), "Reading the current capabilities sets");
    if (*admin) return;
    const auto own = GetHostIDMappings("");
    if (!own) bailOnError(own.error(), "Reading current ID mappings");
    uids = onItself(own->first);
    gids = onItself(own->second);
  }

  // The length is given because a plain "\0" would count as an empty separator. "prog\0-v\0"
  // splits into "prog", "-v" and an empty piece, which is removed next.
  std::vector<std::string> arguments =
      Split(ReadFile("/proc/self/cmdline", 64 << 20).value_or(""), std::string_view("\0", 1));
  if (arguments.size() > 1) arguments.pop_back();  // every argument ends in a NUL byte
  // The name is no entry of the re-execution table, so the copy runs the command line.
  arguments[0] += "-in-a-user-namespace";
  Cmd cmd = Command(arguments);

  // Changes the environment of this process, which Start copies for the child, so it must happen
  // before the start.
  auto set = [](const char* name, const char* value) -> Status {
    if (setenv(name, value, 1) != 0) return MakeSystemError(errno, "setenv");
    return {};
  };
  bailOnError(set("_VANTOR_USERNS_CONFIGURED", "1"), "error setting {}=1 in environment",
              "_VANTOR_USERNS_CONFIGURED");
  if (!std::getenv("TESSIK_ISOLATION")) {
    bailOnError(set("TESSIK_ISOLATION", "rootless"), "Setting TESSIK_ISOLATION=rootless in environment");
  }
  cmd.Process.in = STDIN_FILENO;
  cmd.Process.out = STDOUT_FILENO;
  cmd.Process.err = STDERR_FILENO;
  // Start appends its pipes after these, so the inherited numbers stay as they are. For {3, -1,
  // -1, 6} the pipes become 7 and 8.
  cmd.Process.extra = inheritedDescriptors();
  cmd.Process.death_signal = SIGKILL;
  // With a mount namespace the child can execute a read-only view of the program file; without one
  // it would need the copy in memory.
  cmd.UnshareFlags = CLONE_NEWUSER | CLONE_NEWNS;
  // An ordinary user may write only a map of its own single ID, so the subordinate ranges need the
  // helpers.
  cmd.UseNewuidmap = cmd.UseNewgidmap = user->uid != 0;
  cmd.UidMappings = uids;
  cmd.GidMappings = gids;
  cmd.GidMappingsEnableSetgroups = true;
  // The environment and the other arguments may hold passwords.
  LogDebug("Running {} with UID map {}, and GID map {}", arguments[0], describe(uids), describe(gids));
  Forwarding forwarding(cmd);
  ExecRunnable(forwarding);
}

// Does not return. std::exit leaves the local objects of the callers undestroyed, so whatever must
// be undone belongs in clean_up, which runs first on each way out.
void ExecRunnable(Runnable& runnable, const std::function<void()>& clean_up) {
  auto exit = [&](int status) {
    if (clean_up) clean_up();
    std::exit(status);
  };
  const Status ended = runnable.Run();
  if (ended) exit(0);
  if (const auto* how = ended.error().As<ExitError>()) {
    LogDebug("{}", ended.error());
    // Follows the shell's convention: an exit code of 3 stays 3, and an end by SIGKILL, signal 9,
    // gives 137.
    exit(how->signal != 0 ? 128 + how->signal : how->code);
  }
  LogError("{}", ended.error());
  LogError("(Unable to determine exit status)");
  exit(1);
  std::abort();
}

}  // namespace storage::unshare
