/*
 * Makes ID-mapped mounts, for which the kernel wants a user namespace that carries the maps.
 * CreateUsernsProcess starts a child in a new namespace and writes its maps from outside;
 * CreateIDMappedMount then takes the namespace from /proc by the child's pid. The child must
 * therefore live until that call has opened it.
 */
#include "storage/idmap/idmap.h"

#include <fcntl.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>

#include "base/file.h"
#include "base/log.h"
#include "base/task.h"
#include "base/text.h"

namespace storage::idmap {

namespace {

// Keeps the namespace and nothing else: a copy of a pipe's end would withhold the end of its data from
// another thread's reader for as long as the process lives.
[[noreturn]] void waitForSignals(pid_t parent) {
  // The order matters: the signal is requested first and the parent checked after, so a parent
  // that ends at any moment is noticed by one or the other.
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  if (getppid() != parent) _exit(0);  // it ended before the request
  // Kernels before 5.9 lack close_range; there each possible descriptor is closed in turn.
  if (syscall(SYS_close_range, 0u, ~0u, 0u) != 0) {
    const long open = sysconf(_SC_OPEN_MAX);
    for (int fd = 0; fd < open; ++fd) close(fd);
  }
  while (true) pause();
}

Status writeMap(pid_t process, const char* file, const idtools::IDMapList& map) {
  std::string text;
  // The kernel takes a map in a single write and only once, so all lines are gathered first, such
  // as "0 100000 65536".
  for (const idtools::IDMap& m : map) text += fmt::format("{} {} {}\n", m.ContainerID, m.HostID, m.Size);
  const std::string path = fmt::format("/proc/{}/{}", process, file);
  const Fd fd = TRY(Open(path, O_WRONLY | O_CREAT | O_TRUNC, 0600));
  if (write(fd.Get(), text.data(), text.size()) < 0) return MakeSystemError(errno, "write", path);
  return {};
}

}  // namespace

UsernsProcess::~UsernsProcess() {
  // A moved-from object holds -1, and kill(-1) would signal every process it may reach.
  if (id_ <= 0) return;
  if (kill(id_, SIGKILL) != 0) {
    if (errno != ESRCH)
      LogWarning("kill process pid: {} with SIGKILL ended with error: {}", id_, ErrnoText(errno));
    return;
  }
  // Reaps the child, which would otherwise stay as a zombie.
  if (TEMP_FAILURE_RETRY(waitpid(id_, nullptr, 0)) < 0) {
    LogWarning("wait4 pid: {} ended with error: {}", id_, ErrnoText(errno));
  }
}

Result<UsernsProcess> CreateUsernsProcess(const idtools::IDMapList& uids, const idtools::IDMapList& gids) {
  const pid_t parent = getpid();
  auto start = [parent]() -> std::pair<long, int> {
    // With a null stack the raw call acts like fork: the child goes on here with a copy of the
    // memory. errno belongs to the thread, so it is returned along with the ID.
    const long id = syscall(SYS_clone, CLONE_NEWUSER | SIGCHLD, nullptr, nullptr, nullptr, nullptr);
    if (id == 0) waitForSignals(parent);
    return {id, errno};
  };
  // The death signal comes when the thread that started the process ends, so one starts it that stays.
  const auto [id, number] = gettid() == parent ? start() : Pool::Shared().Submit(start).get();
  if (id < 0) return MakeSystemError(number, "clone");
  // Owned before the maps are written, so that a failed write kills and reaps the child.
  UsernsProcess process(static_cast<pid_t>(id));
  TRY(writeMap(process.Id(), "uid_map", uids));
  TRY(writeMap(process.Id(), "gid_map", gids));
  return process;
}

Status CreateIDMappedMount(const std::string& source, const std::string& target, pid_t process) {
  const std::string name = fmt::format("/proc/{}/ns/user", process);
  const Fd userns = TRY(Open(name, O_RDONLY), "unable to get user ns file descriptor for {}", Quote(name));
  // Clones this one mount, detached from the tree, because the kernel refuses to map a mount that
  // is already attached. Until move_mount nothing is visible, and closing the descriptor after a
  // failure drops the clone.
  const Fd tree(static_cast<int>(syscall(SYS_open_tree, AT_FDCWD, source.c_str(),
                                         static_cast<unsigned>(OPEN_TREE_CLONE | OPEN_TREE_CLOEXEC))));
  if (!tree) return MakeSystemError(errno, "open_tree", source);
  mount_attr attributes{.attr_set = MOUNT_ATTR_IDMAP, .userns_fd = static_cast<uint64_t>(userns.Get())};
  if (syscall(SYS_mount_setattr, tree.Get(), "", AT_EMPTY_PATH | AT_RECURSIVE, &attributes,
              sizeof attributes) != 0) {
    return MakeSystemError(errno, "mount_setattr", source);
  }
  if (mkdir(target.c_str(), 0700) != 0 && errno != EEXIST) return MakeSystemError(errno, "mkdir", target);
  if (syscall(SYS_move_mount, tree.Get(), "", AT_FDCWD, target.c_str(), MOVE_MOUNT_F_EMPTY_PATH) != 0) {
    return MakeSystemError(errno, "move_mount", target);
  }
  return {};
}

}  // namespace storage::idmap
