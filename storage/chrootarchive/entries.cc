// The copies' side. Everything that the C library or another one loads when it is first needed must be loaded
// before the root changes: afterwards it would come from the layer, and run as root. Hence the look-ups in
// LoadEverything whose results nobody uses. The mount namespace and the root are changed on a copy's first
// thread, before there is another: those that start later inherit them.
#include <fcntl.h>
#include <linux/capability.h>
#include <malloc.h>
#include <netdb.h>
#include <pwd.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>

#include "base/file.h"
#include "base/json.h"
#include "base/path.h"
#include "base/reexec.h"
#include "base/task.h"
#include "base/time.h"
#include "storage/archive/diff.h"
#include "storage/chrootarchive/chrootarchive.h"
#include "storage/mount/mount.h"
#include "storage/system/system.h"
#include "storage/unshare/unshare.h"

namespace storage::chrootarchive {

namespace {

Status realChroot(const std::string& path) {
  if (chroot(path.c_str()) != 0) {
    return Errorf("after fallback to chroot: {}", Wrap(MakeSystemError(errno, "chroot", path)));
  }
  if (chdir("/") != 0) {
    return Errorf("changing to new root after chroot: {}", Wrap(MakeSystemError(errno, "chdir", "/")));
  }
  return {};
}

// Makes the path the root. With pivot_root in a mount namespace of its own, so that not even a process that
// is root inside finds the way back; with chroot where that is not allowed.
Status enterRoot(const std::string& path) {
  const bool admin = TRY(unshare::HasCapability(CAP_SYS_ADMIN));
  const bool may_chroot = TRY(unshare::HasCapability(CAP_SYS_CHROOT));
  LoadEverything();
  if (!admin && may_chroot) return realChroot(path);
  if (::unshare(CLONE_NEWNS) != 0) {
    return Errorf("creating mount namespace before pivot: {}", Wrap(MakeSystemError(errno, "unshare")));
  }
  TRY(mount::MakeRPrivate("/"));
  if (!mount::Mounted(path).value_or(false) && !mount::Mount(path, path, "bind", "rbind,rw")) {
    return realChroot(path);
  }
  const std::string pivot = TRY(TemporaryDirectory::New(path, ".pivot_root"), "setting up pivot dir").Keep();
  if (syscall(SYS_pivot_root, path.c_str(), pivot.c_str()) != 0) {
    if (rmdir(pivot.c_str()) != 0) {
      return Errorf("cleaning up after failed pivot: {}", Wrap(MakeSystemError(errno, "rmdir", pivot)));
    }
    return realChroot(path);
  }
  const std::string old = "/" + path::Base(pivot);
  const Status left = [&]() -> Status {
    if (chdir("/") != 0)
      return Errorf("changing to new root: {}", Wrap(MakeSystemError(errno, "chdir", "/")));
    if (::mount("", old.c_str(), "", MS_PRIVATE | MS_REC, "") != 0) {
      return Errorf("making old root private after pivot: {}", Wrap(MakeSystemError(errno, "mount", old)));
    }
    if (umount2(old.c_str(), MNT_DETACH) != 0) {
      return Errorf("while unmounting old root after pivot: {}",
                    Wrap(MakeSystemError(errno, "unmount", old)));
    }
    return {};
  }();
  if (!left) {
    if (umount2(old.c_str(), MNT_DETACH) == 0) rmdir(old.c_str());
    return left;
  }
  if (rmdir(old.c_str()) != 0 && errno != ENOENT) {
    return Errorf("cleaning up after pivot: {}", Wrap(MakeSystemError(errno, "rmdir", old)));
  }
  return {};
}

// The end of an entry: the message alone on standard error, and status 1. Without exit handlers, which may
// want something of the old root.
void finish(const Status& status) {
  if (status) _exit(0);
  static_cast<void>(WriteAll(STDERR_FILENO, status.error().Message()));
  _exit(1);
}

std::string argument(int argc, char** argv, int index) { return argc > index ? argv[index] : ""; }

Result<archive::TarOptions> readOptions(int fd) {
  FileReader reader{Fd(fd)};
  return json::Decode<archive::TarOptions>(TRY(ReadAtMost(reader, 64 << 20)));
}

void untar(int argc, char** argv) {
  finish([&]() -> Status {
    const std::string destination = argument(argc, argv, 1), root = argument(argc, argv, 2);
    const archive::TarOptions options = TRY(readOptions(3));
    TRY(enterRoot(root.empty() ? destination : root));
    FileReader stream{Fd(STDIN_FILENO)};
    TRY(archive::Unpack({}, stream, destination, options));
    TRY(Drain(stream));
    return {};
  }());
}

void applyLayer(int argc, char** argv) {
  finish([&]() -> Status {
    const bool rootless = unshare::IsRootless();
    TRY(enterRoot(argument(argc, argv, 1)));
    system::Umask(0);
    const char* json = std::getenv("OPT");
    archive::TarOptions options = TRY(json::Decode<archive::TarOptions>(json ? json : ""));
    if (rootless) options.InUserNS = true;

    // The layer need not have a /tmp. What is kept here has no name, so the layer stays as its headers say.
    setenv("TMPDIR", "/", 1);
    FileReader stream{Fd(STDIN_FILENO)};
    const int64_t size = TRY(archive::UnpackLayer("/", stream, options));
    const Status replied = WriteAll(STDOUT_FILENO, fmt::format("{{\"layerSize\":{}}}\n", size));
    if (!replied) return Errorf("unable to encode layerSize JSON: {}", Wrap(replied.error()));
    TRY(Drain(stream));
    return {};
  }());
}

void tar(int argc, char** argv) {
  finish([&]() -> Status {
    const std::string source = argument(argc, argv, 1), root = argument(argc, argv, 2);
    LoadEverything();
    TRY(realChroot(root.empty() ? source : root));  // for all threads: the archive is written by another one
    const archive::TarOptions options = TRY(readOptions(STDIN_FILENO));
    const auto stream = TRY(archive::TarWithOptions(source, options));
    FileWriter out{Fd(STDOUT_FILENO)};
    TRY(Copy(out, *stream));
    return out.Close();
  }());
}

}  // namespace

void LoadEverything() {
  getpwnam("storage");
  addrinfo* addresses = nullptr;
  if (getaddrinfo("localhost", nullptr, nullptr, &addresses) == 0) freeaddrinfo(addresses);
  Time::Now();               // the time zone, for the log
  unshare::IsRootless();     // reads /proc
  Pool::Shared().Workers();  // reads /sys,
  mallopt(M_ARENA_MAX, 1);   // and the allocator would read both for the heaps of further threads
}

void RegisterEntries() {
  reexec::Register("storage-applyLayer", applyLayer);
  reexec::Register("storage-untar", untar);
  reexec::Register("storage-tar", tar);
}

}  // namespace storage::chrootarchive
