// What the process may do, and how it gets a user namespace of its own. Without privileges the local store
// can only be used inside a namespace in which the user is root and owns a range of subordinate IDs; the
// program then starts itself again there. This side starts the copy, writes its ID maps and lets it go;
// constructor.c is the copy's side, which runs before anything else in it:
//
//   Cmd::Start                                        constructor.c
//   starts the program with "_Vantor-..." variables   unshares the user namespace
//   reads the process ID                        <---  writes it
//   writes setgroups, gid_map, uid_map                waits
//   closes the second pipe, or writes an error  --->  becomes root, unshares the rest, executes itself again
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/error.h"
#include "base/process.h"

namespace storage::unshare {

// ---- The state of the process; each answer is found once ----

// Whether the process lacks the privileges of root on the host, as an ordinary user or in a user namespace.
bool IsRootless();
// The user who started the tool, seen from outside any namespace that it made. getRootlessUID and
// getRootlessGID fall back to the effective IDs, GetRootlessUID to the real one.
int64_t GetRootlessUID();
int64_t getRootlessUID();
int64_t getRootlessGID();

// Whether a capability (CAP_SYS_ADMIN and so on) is in the effective set of this thread.
Result<bool> HasCapability(int capability);
Result<bool> HasCapSysAdmin();
// Whether a program gets these mode bits (S_ISUID or S_ISGID) or this capability when it is run.
Result<bool> IsSetID(const std::string& path, mode_t mask, int capability);

struct Account {
  std::string name, home;
  uid_t uid = 0;
  gid_t gid = 0;
};
// The entry of the user database; none where that has no such user, or does not exist.
Result<std::optional<Account>> LookupAccount(uid_t uid);

// HOME, else from the user database.
Result<std::string> HomeDir();

// ---- The launcher ----

// A range of IDs as the kernel's maps have it.
struct IDMapping {
  uint32_t ContainerID = 0;
  uint32_t HostID = 0;
  uint32_t Size = 0;
  friend bool operator==(const IDMapping&, const IDMapping&) = default;
};
using IDMappingList = std::vector<IDMapping>;

class Runnable {
 public:
  virtual ~Runnable() = default;
  virtual Status Run() = 0;
};

// This program, started again in new namespaces. The child is killed when this object goes.
class Cmd : public Runnable {
 public:
  // What is started; everything but the program may be set.
  ProcessCommand Process;

  int UnshareFlags = 0;  // CLONE_NEWUSER and so on
  // Empty maps become those of this process, every ID mapped to itself.
  IDMappingList UidMappings, GidMappings;
  // Let newuidmap and newgidmap write the maps; where one fails, only the user's own ID is mapped.
  bool UseNewuidmap = false, UseNewgidmap = false;
  bool GidMappingsEnableSetgroups = false;
  bool Setsid = false, Setpgrp = false;
  int Ctty = -1;  // becomes the controlling terminal
  std::optional<int> OOMScoreAdj;
  std::function<Status(pid_t child)> Hook;  // runs when the child is configured and not yet released

  // Success when the child has been released.
  Status Start();
  Status Wait();
  Status Run() override;
  // Both always fail: set the descriptors of `Process` instead.
  Result<std::string> Output() { return Errorf("unshare: Output() not implemented"); }
  Result<std::string> CombinedOutput() { return Errorf("unshare: CombinedOutput() not implemented"); }
  ::Process& Child() { return *child_; }

 private:
  struct Handshake;
  Status configure(Handshake& handshake, Fd pid_pipe);
  Status writeIDMap(Handshake& handshake, bool groups);

  std::optional<::Process> child_;
};
// A Cmd with these arguments, from argv[0].
Cmd Command(std::vector<std::string> arguments);

// Starts the whole program again where its user is root in a user namespace, waits for that copy and ends as
// it did; returns only when nothing of that is needed. Called from the main thread before others start. Root
// is sent there too if `even_for_root`, else only when it lacks CAP_SYS_ADMIN.
void MaybeReexecUsingUserNamespace(bool even_for_root);

// Runs it and exits with its status, 128 + the number of the signal that ended it, or 1.
[[noreturn]] void ExecRunnable(Runnable& runnable, const std::function<void()>& clean_up = nullptr);

// The maps of a process ("" for this one), users first.
Result<std::pair<IDMappingList, IDMappingList>> GetHostIDMappings(const std::string& pid);
// What /etc/subuid and /etc/subgid grant.
Result<std::pair<IDMappingList, IDMappingList>> GetSubIDMappings(const std::string& user,
                                                                 const std::string& group);

}  // namespace storage::unshare
