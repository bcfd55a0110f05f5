// The child's side of the launcher (unshare.h), which must run while the process has a single thread: the
// kernel moves no other process into a new user namespace. So this is plain C, linked into the program as an
// object file, and runs before main and before any C++ object exists. Without the launcher's variables it
// returns at once.
//
// When the launcher has written the ID maps, the process becomes root in its namespace and executes the
// program again, since nothing that ran so far knew about the new namespaces. What it executes is a read-only
// view of the program file, or a sealed copy in memory: root in a container that gets hold of /proc/self/exe
// must not be able to overwrite the host's program.
#define _GNU_SOURCE
#include <errno.h>
#include <fcntl.h>
#include <limits.h>
#include <sched.h>
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

// Prints the message and ends the process, without exit handlers.
#define FAIL(...)                 \
  do {                            \
    fprintf(stderr, __VA_ARGS__); \
    _exit(1);                     \
  } while (0)

// The number in a variable, which is removed from the environment; -1 without it.
static int _vantor_unshare_parse_envint(const char* name) {
  const char* text = getenv(name);
  if (text == NULL) return -1;
  char* end = NULL;
  const long value = strtol(text, &end, 10);
  if (end == NULL || *end != '\0') FAIL("Error parsing \"%s\"=\"%s\"!\n", name, text);
  unsetenv(name);
  return (int)value;
}

// Says whether a setting of the host explains why there is no user namespace.
static void _check_proc_sys_file(const char* path) {
  FILE* file = fopen(path, "re");
  if (file == NULL) {
    if (errno != ENOENT) fprintf(stderr, "Error reading %s: %m\n", path);
    return;
  }
  char text[32] = {0};
  if (fread(text, 1, sizeof text - 1, file) == 0) {
    fprintf(stderr, "Error reading %s: no contents, should contain a number greater than 0.\n", path);
  } else if (strtoul(text, NULL, 10) == 0) {
    fprintf(stderr, "User namespaces are not enabled in %s.\n", path);
  }
  fclose(file);
}

// The arguments of this process as a null-terminated array; there may be none.
static char** read_arguments(void) {
  const int fd = open("/proc/self/cmdline", O_RDONLY | O_CLOEXEC);
  if (fd < 0) _exit(1);
  char* text = NULL;
  size_t size = 0;
  while (1) {
    // One byte more than is read: the last argument ends in a NUL byte even where the file lacks it.
    text = realloc(text, size + 1024);
    if (text == NULL) FAIL("realloc(%ld): out of memory\n", (long)(size + 1024));
    memset(text + size, 0, 1024);
    const ssize_t n = read(fd, text + size, 1023);
    if (n < 0) FAIL("read(): %m\n");
    if (n == 0) break;
    size += (size_t)n;
  }
  close(fd);
  size_t count = 0;
  for (size_t i = 0; i < size; i++) count += i == 0 || text[i - 1] == '\0';
  char** arguments = calloc(count + 1, sizeof *arguments);
  if (arguments == NULL) FAIL("calloc(): out of memory\n");
  for (size_t i = 0, next = 0; i < size; i++) {
    if (i == 0 || text[i - 1] == '\0') arguments[next++] = text + i;
  }
  return arguments;
}

// A descriptor of the program file in a mount of its own that cannot be written, or -1. Leaves nothing
// behind.
static int open_read_only_view(void) {
  char name[64] = "/tmp/vantor.XXXXXX";
  const int file = mkstemp(name);
  if (file < 0) return -1;
  close(file);
  char program[4096];
  const ssize_t size = readlink("/proc/self/exe", program, sizeof program - 1);
  int view = -1;
  if (size > 0) {
    program[size] = '\0';
    if (mount(program, name, "bind", MS_BIND, "") == 0) {
      if (mount("", name, "bind", MS_BIND | MS_REMOUNT | MS_RDONLY, "") == 0) {
        view = open(name, O_PATH | O_CLOEXEC);
      }
      // Still mounted somewhere, the file could not be removed and the view would have a name.
      if (umount2(name, MNT_DETACH) != 0 && view >= 0) {
        close(view);
        view = -1;
      }
    }
  }
  unlink(name);
  return view;
}

// A descriptor of a copy of the program in memory that nobody can change.
static int open_sealed_copy(const char* first_argument) {
  const int program = open("/proc/self/exe", O_RDONLY | O_CLOEXEC);
  if (program < 0) FAIL("open(\"/proc/self/exe\"): %m\n");
  struct stat info;
  if (fstat(program, &info) != 0) FAIL("fstat(\"/proc/self/exe\"): %m\n");
  // The kernel takes names of up to 249 bytes.
  char name[200] = "";
  if (first_argument != NULL) {
    const char* slash = strrchr(first_argument, '/');
    strncpy(name, slash != NULL ? slash + 1 : first_argument, sizeof name - 1);
  }
  const int copy = memfd_create(name, MFD_CLOEXEC | MFD_ALLOW_SEALING);
  if (copy < 0) FAIL("memfd_create(): %m\n");
  static char buffer[1 << 16];
  ssize_t n;
  while ((n = read(program, buffer, sizeof buffer)) != 0) {
    if (n < 0) FAIL("read(\"/proc/self/exe\"): %m\n");
    const ssize_t written = write(copy, buffer, (size_t)n);
    if (written < 0) FAIL("write(anonfd): %m\n");
    if (written != n) FAIL("write(anonfd): short write (%d != %d)\n", (int)written, (int)n);
  }
  close(program);
  if (fcntl(copy, F_ADD_SEALS, F_SEAL_SEAL | F_SEAL_SHRINK | F_SEAL_GROW | F_SEAL_WRITE) != 0) {
    FAIL("Close_Fd sealing memfd copy: %m\n");
  }
  return copy;
}

static void _vantor_unshare(void) {
  const int flags = _vantor_unshare_parse_envint("_Vantor-unshare");
  if (flags == -1) return;
  if (flags & CLONE_NEWUSER && unshare(CLONE_NEWUSER) != 0) {
    fprintf(stderr, "Error during unshare(CLONE_NEWUSER): %m\n");
    _check_proc_sys_file("/proc/sys/user/max_user_namespaces");
    _check_proc_sys_file("/proc/sys/kernel/unprivileged_userns_clone");
    _exit(1);
  }

  char text[2048];
  int fd = _vantor_unshare_parse_envint("_Vantor-pid-pipe");
  if (fd != -1) {
    const int size = snprintf(text, sizeof text, "%llu", (unsigned long long)getpid());
    if (write(fd, text, (size_t)size) != size) FAIL("Error writing PID to pipe on fd %d: %m\n", fd);
    close(fd);
  }
  fd = _vantor_unshare_parse_envint("_Vantor-continue-pipe");
  if (fd != -1) {
    const ssize_t size = read(fd, text, sizeof text);
    if (size > 0) FAIL("Error: %.*s\n", (int)size, text);
    close(fd);
  }
  if (_vantor_unshare_parse_envint("_Vantor-setsid") == 1 && setsid() < 0) FAIL("Error during setsid: %m\n");
  if (_vantor_unshare_parse_envint("_Vantor-setpgrp") == 1 && setpgid(0, 0) != 0) {
    FAIL("Error during setpgrp: %m\n");
  }
  fd = _vantor_unshare_parse_envint("_Vantor-ctty");
  if (fd != -1 && ioctl(fd, TIOCSCTTY, 0) != 0)
    FAIL("Error while setting controlling terminal to %d: %m\n", fd);

  if (flags & CLONE_NEWUSER) {
    if (setresgid(0, 0, 0) != 0) FAIL("Error during setresgid(0): %m\n");
    if (setresuid(0, 0, 0) != 0) FAIL("Error during setresuid(0): %m\n");
  }
  const int rest = flags & ~CLONE_NEWUSER;
  if (rest != 0 && unshare(rest) != 0) FAIL("Error during unshare(...): %m\n");

  char** arguments = read_arguments();
  int program = flags & CLONE_NEWNS ? open_read_only_view() : -1;
  if (program < 0) program = open_sealed_copy(arguments[0]);
  fexecve(program, arguments, environ);
  FAIL("Error during reexec(...): %m\n");
}

// Before the constructors of C++ objects.
__attribute__((constructor(101))) static void init(void) { _vantor_unshare(); }
