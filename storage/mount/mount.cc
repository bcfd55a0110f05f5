/*
 * Turns options in text into flags and data, mounts and unmounts, and reads the process's mount
 * table. Mount parses its options and hands over to mount, which splits one request into up to
 * three kernel calls; Unmount, RecursiveUnmount and EnsureRemoveAll come down to unmount, which
 * waits for busy targets. These calls go through system::Kernel::Current(), and one that fails
 * comes back as a MountError with the errno of its cause. Nothing is remembered between calls.
 */
#include "storage/mount/mount.h"

#include <fcntl.h>
#include <linux/stat.h>
#include <sys/mount.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <iterator>
#include <map>
#include <thread>

#include "base/file.h"
#include "base/log.h"
#include "base/path.h"
#include "base/text.h"
#include "storage/system/kernel.h"

namespace storage::mount {

namespace {

constexpr unsigned long kPropagation = MS_SHARED | MS_PRIVATE | MS_SLAVE | MS_UNBINDABLE;
// The kernel answers EINVAL when a change of propagation carries flags other than MS_REC and
// MS_SILENT, so the rest is masked off.
constexpr unsigned long kPropagationCall = kPropagation | MS_REC | MS_SILENT;
// Compared with ==, as both bits must be set: "bind,ro" is 0x1001, binds first, and is then
// remounted with 0x1021 to become read-only. A plain "ro" needs no second call.
constexpr unsigned long kReadOnlyBind = MS_BIND | MS_RDONLY;

struct Option {
  std::string_view name;
  bool clear;
  unsigned long flag;
};
constexpr Option kOptions[] = {
    {"ro", false, MS_RDONLY},
    {"rw", true, MS_RDONLY},
    {"suid", true, MS_NOSUID},
    {"nosuid", false, MS_NOSUID},
    {"dev", true, MS_NODEV},
    {"nodev", false, MS_NODEV},
    {"exec", true, MS_NOEXEC},
    {"noexec", false, MS_NOEXEC},
    {"sync", false, MS_SYNCHRONOUS},
    {"async", true, MS_SYNCHRONOUS},
    {"dirsync", false, MS_DIRSYNC},
    {"remount", false, MS_REMOUNT},
    {"mand", false, MS_MANDLOCK},
    {"nomand", true, MS_MANDLOCK},
    {"atime", true, MS_NOATIME},
    {"noatime", false, MS_NOATIME},
    {"diratime", true, MS_NODIRATIME},
    {"nodiratime", false, MS_NODIRATIME},
    {"bind", false, MS_BIND},
    {"rbind", false, MS_BIND | MS_REC},
    {"unbindable", false, MS_UNBINDABLE},
    {"runbindable", false, MS_UNBINDABLE | MS_REC},
    {"private", false, MS_PRIVATE},
    {"rprivate", false, MS_PRIVATE | MS_REC},
    {"shared", false, MS_SHARED},
    {"rshared", false, MS_SHARED | MS_REC},
    {"slave", false, MS_SLAVE},
    {"rslave", false, MS_SLAVE | MS_REC},
    {"relatime", false, MS_RELATIME},
    {"norelatime", true, MS_RELATIME},
    {"strictatime", false, MS_STRICTATIME},
    {"nostrictatime", true, MS_STRICTATIME},
};

Error failed(MountError error, const Error& cause) {
  error.number = cause.Errno();
  return Error::Of(std::move(error), {cause});
}

Status call(const char* op, const std::string& source, const std::string& target, const std::string& type,
            unsigned long flags, const std::string& data) {
  const Status mounted = system::Kernel::Current().Mount(source, target, type, flags, data);
  if (!mounted) return failed({op, source, target, flags, data}, mounted.error());
  return {};
}

}  // namespace

std::string MountError::Message() const {
  std::string text = op + " " + (source.empty() ? target : source + ":" + target);
  if (flags != 0) text += fmt::format(", flags: {:#x}", flags);
  if (!data.empty()) text += ", data: " + data;
  return text + ": " + ErrnoText(number);
}

// Pieces apply from left to right, so the later of two opposites wins: "ro,nosuid,rw" leaves
// MS_NOSUID alone. Unknown pieces keep their order in the data.
std::pair<unsigned long, std::string> ParseOptions(std::string_view options) {
  unsigned long flags = 0;
  std::vector<std::string> data;
  for (std::string& piece : Split(options, ",")) {
    const auto known = std::find_if(std::begin(kOptions), std::end(kOptions),
                                    [&](const Option& option) { return option.name == piece; });
    if (known == std::end(kOptions)) {
      data.push_back(std::move(piece));
    } else if (known->clear) {
      flags &= ~known->flag;
    } else {
      flags |= known->flag;
    }
  }
  return {flags, Join(data, ",")};
}

Result<bool> Mounted(const std::string& path) {
  struct statx info {};
  if (statx(AT_FDCWD, path.c_str(), AT_NO_AUTOMOUNT, STATX_BASIC_STATS, &info) != 0) {
    return MakeSystemError(errno, "statx", path);
  }
  // The mask tells whether the kernel reports this attribute at all; without it a clear bit would
  // not mean "not mounted".
  if (info.stx_attributes_mask & STATX_ATTR_MOUNT_ROOT) {
    return (info.stx_attributes & STATX_ATTR_MOUNT_ROOT) != 0;
  }
  // Kernels before 5.8 have the mount table only.
  const std::string absolute = TRY(path::Absolute(path));
  const std::string wanted = RealPath(absolute).value_or(absolute);
  const std::vector<Info> mounts = TRY(GetMounts());
  return std::any_of(mounts.begin(), mounts.end(), [&](const Info& m) { return m.mountpoint == wanted; });
}

Status Mount(const std::string& device, const std::string& target, const std::string& type,
             std::string_view options) {
  const auto [flags, data] = ParseOptions(options);
  // A remount is meant for an existing mount, so it skips the check. A target that does not exist
  // fails here, in Mounted, before any mount call.
  if (!(flags & MS_REMOUNT) && TRY(Mounted(target))) return {};
  return mount(device, target, type, flags, data);
}

Status mount(const std::string& device, const std::string& target, const std::string& type,
             unsigned long flags, const std::string& data) {
  const unsigned long plain = flags & ~kPropagation;
  // With an empty device or "none" the first call is left out unless there is data.
  // ensureMountedAs relies on this when it passes "" to change the propagation only.
  const bool remount = flags & MS_REMOUNT || device.empty() || device == "none";
  if (!remount || !data.empty()) TRY(call("mount", device, target, type, plain, data));
  // The kernel does not change propagation in the call that binds. "rbind,rslave" thus becomes
  // MS_BIND | MS_REC, then MS_SLAVE | MS_REC.
  if (flags & kPropagation) TRY(call("remount", "", target, "", flags & kPropagationCall, ""));
  // The call that binds ignores that it shall be read-only.
  if ((plain & kReadOnlyBind) == kReadOnlyBind)
    TRY(call("remount-ro", "", target, "", plain | MS_REMOUNT, ""));
  return {};
}

Status Unmount(const std::string& target) { return unmount(target, MNT_DETACH); }

Status unmount(const std::string& target, int flags) {
  for (int attempt = 1;; ++attempt) {
    const Status unmounted = system::Kernel::Current().Unmount(target, flags);
    // EINVAL is taken to mean that nothing is mounted there, so unmounting twice succeeds.
    if (unmounted || unmounted.error().Errno() == EINVAL) return {};
    if (unmounted.error().Errno() != EBUSY || attempt == 50) {
      return failed({"umount", "", target, static_cast<unsigned long>(flags)}, unmounted.error());
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  }
}

Status RecursiveUnmount(const std::string& target) {
  std::vector<Info> mounts = TRY(GetMounts());
  // The table has paths without links. The target itself may be one: what it leads to is not meant.
  const std::string absolute = TRY(path::Absolute(target));
  const std::string parent = path::Dir(absolute);
  // Only the parent is resolved: if /l leads to /data, then /l/x becomes /data/x, even where x is
  // itself a link.
  const std::string top = path::Join(RealPath(parent).value_or(parent), path::Base(absolute));
  // A path is longer than any it lies below, so /a/b/c goes before /a/b. Mounts stacked on one
  // path have an entry each, and each entry takes one off.
  std::stable_sort(mounts.begin(), mounts.end(),
                   [](const Info& a, const Info& b) { return a.mountpoint.size() > b.mountpoint.size(); });
  Status last;
  for (const Info& mount : mounts) {
    if (path::IsBelow(mount.mountpoint, top)) last = Unmount(mount.mountpoint);
  }
  return last;
}

Status EnsureRemoveAll(const std::string& directory) {
  if (RemoveAll(directory)) return {};
  // A failure is only logged, since the loop below unmounts what is still in the way.
  if (const Status unmounted = RecursiveUnmount(directory); !unmounted) {
    LogDebug("RecursiveUnmount on {} failed: {}", directory, unmounted.error());
  }
  std::map<std::string, int> retries;
  while (true) {
    Status removed = RemoveAll(directory);
    if (!removed && removed.error().Errno() == EPERM) removed = RemoveAll(directory);
    if (removed) return {};
    const auto* failure = removed.error().As<SystemError>();
    if (!failure || failure->number != EBUSY || failure->path.empty()) return removed;
    const Status unmounted = Unmount(failure->path);
    if (!unmounted) return Errorf("while removing {}: {}", directory, Wrap(unmounted.error()));
    // Counted per path. unmount also succeeds where nothing is mounted, so a path that is busy for
    // another reason would keep the loop going for ever.
    if (++retries[failure->path] > 1000) return removed;
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
}

namespace {

// The table writes blanks, line ends and backslashes in octal.
std::string unescape(std::string_view text) {
  std::string plain;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] == '\\') {
      // "\040" is 32, a blank: the three digits are skipped here, the backslash by the loop. A
      // backslash without an octal number after it stays as it is.
      if (const auto code = ParseInteger<uint32_t>(text.substr(i + 1, 3), 8)) {
        plain += static_cast<char>(*code);
        i += 3;
        continue;
      }
    }
    plain += text[i];
  }
  return plain;
}

}  // namespace

Result<std::vector<Info>> GetMounts() {
  std::vector<Info> mounts;
  const std::string table = TRY(system::Kernel::Current().MountTable());
  for (const std::string& line : Split(table, "\n")) {
    if (line.empty()) continue;
    // ID, parent, device, root, mount point, options, any number of tags, "-", type, source, super options
    const std::vector<std::string> fields = Split(line, " ");
    const auto dash =
        std::find(fields.begin() + std::min<ptrdiff_t>(6, std::ssize(fields)), fields.end(), "-");
    // Without a "-" the difference is 0, so such lines are refused too. Past this check type and
    // source exist, and so do fields 3 to 5, as the "-" is at index 6 or later.
    if (fields.end() - dash < 3) return Errorf("parsing /proc/self/mountinfo: {}", Quote(line));
    mounts.push_back({.mountpoint = unescape(fields[4]),
                      .type = unescape(dash[1]),
                      .source = unescape(dash[2]),
                      .root = unescape(fields[3]),
                      .options = unescape(fields[5])});
  }
  return mounts;
}

Status MakePrivate(const std::string& path) { return ensureMountedAs(path, MS_PRIVATE); }
Status MakeRPrivate(const std::string& path) { return ensureMountedAs(path, MS_PRIVATE | MS_REC); }

Status ensureMountedAs(const std::string& path, unsigned long propagation) {
  // Propagation belongs to a mount, not to a directory, so a plain directory is first bound onto
  // itself.
  if (!TRY(Mounted(path))) TRY(mount(path, path, "none", MS_BIND));
  return mount("", path, "none", propagation);
}

}  // namespace storage::mount
