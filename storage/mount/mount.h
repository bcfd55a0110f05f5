// Mounts: options as text, propagation, and the process's mount table.
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/error.h"

namespace storage::mount {

// A failed mount or unmount: "mount /a:/b, flags: 0x1000: no such file or directory". Its cause is the system
// error, so Errno() finds it.
struct MountError {
  std::string op;  // "mount", "remount", "remount-ro" or "umount"
  std::string source, target;
  unsigned long flags = 0;
  std::string data;
  int number = 0;
  std::string Message() const;
};

// Flags, and what is no flag as the data string: "nodev,,mode=755" is MS_NODEV and ",mode=755".
std::pair<unsigned long, std::string> ParseOptions(std::string_view options);

// Mounts with options as text. A target that is a mount point already is left alone, unless "remount" is
// among the options.
Status Mount(const std::string& device, const std::string& target, const std::string& type,
             std::string_view options);
// The same with flags, whatever the target is. Propagation flags, and a read-only bind, take calls of their
// own. A remount without data makes no call: system::Kernel has the plain ones.
Status mount(const std::string& device, const std::string& target, const std::string& type,
             unsigned long flags, const std::string& data = "");

// Detaches lazily.
Status Unmount(const std::string& target);
// With umount2's flags. Waits about 2.5 s for a busy target; one that is no mount point is a success.
Status unmount(const std::string& target, int flags);
// Detaches every mount at or below the target, the deepest first. Goes on after a failure and returns the
// last.
Status RecursiveUnmount(const std::string& target);
// Removes the path and everything below it, unmounting what is in the way. A mount's own content is never
// touched.
Status EnsureRemoveAll(const std::string& directory);

// Whether something is mounted at exactly this path, or at what it links to, as the calls that mount see it.
// Asks the kernel about the path, so it works without /proc.
Result<bool> Mounted(const std::string& path);

struct Info {
  std::string mountpoint;
  std::string type;
  std::string source;
  std::string root;     // of the mounted file system, the directory that is seen
  std::string options;  // of the mount
};
// The mount table of the process, in its order.
Result<std::vector<Info>> GetMounts();

// Make the path a mount point, if it is none, with private propagation, with R for all mounts below as well.
Status MakePrivate(const std::string& path);
Status MakeRPrivate(const std::string& path);
Status ensureMountedAs(const std::string& path, unsigned long propagation);

}  // namespace storage::mount
