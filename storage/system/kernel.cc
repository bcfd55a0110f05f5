/*
 * Carries the store's requests to the host through system calls, libselinux and /proc. Callers
 * reach them through Current(), which picks a replacement if one is set, so an overriding class
 * sees the requests first. Failures come back as errors made from errno.
 */
#include "storage/system/kernel.h"

#include <selinux/selinux.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/statfs.h>
#include <sys/syscall.h>
#include <unistd.h>

// Behind the C library's headers, with which they would clash.
#include <linux/fsverity.h>

#include <cerrno>

#include "base/file.h"
#include "base/limits.h"

namespace storage::system {

namespace {

// Not owned, and read without a lock: whoever sets it must keep the object alive until it is
// reset.
Kernel* replacement = nullptr;

// Reads errno, so it must get the call's result directly, with nothing in between that could
// change errno.
Status outcome(long returned) { return returned < 0 ? MakeSystemError(errno) : Status(); }

}  // namespace

Kernel& Kernel::Current() {
  static Kernel host;
  return replacement ? *replacement : host;
}

void Kernel::Replace(Kernel* kernel) { replacement = kernel; }

Status Kernel::Mount(const std::string& source, const std::string& target, const std::string& type,
                     unsigned long flags, const std::string& data) {
  // The text and its closing null byte must fit in one page: with pages of 4096 bytes, 4095
  // characters pass and 4096 are refused.
  if (std::ssize(data) >= getpagesize()) return MakeSystemError(E2BIG);
  return outcome(::mount(source.c_str(), target.c_str(), type.c_str(), flags, data.c_str()));
}

Status Kernel::Unmount(const std::string& target, int flags) {
  return outcome(umount2(target.c_str(), flags));
}

Result<uint64_t> Kernel::FilesystemType(const std::string& path) {
  struct statfs info;
  if (TEMP_FAILURE_RETRY(statfs(path.c_str(), &info)) != 0) return MakeSystemError(errno, "statfs", path);
  return static_cast<uint64_t>(info.f_type);
}

// 256 << 20 is 256 MiB.
Result<std::string> Kernel::MountTable() { return ReadFile("/proc/self/mountinfo", 256 << 20); }

Status Kernel::Quotactl(int command, const std::string& device, uint32_t id, fs_disk_quota& record) {
  return outcome(syscall(SYS_quotactl, command, device.c_str(), id, &record));
}

Status Kernel::EnableVerity(int fd, const fsverity_enable_arg& arguments) {
  return outcome(ioctl(fd, FS_IOC_ENABLE_VERITY, &arguments));
}

Status Kernel::MeasureVerity(int fd, fsverity_digest& digest) {
  return outcome(ioctl(fd, FS_IOC_MEASURE_VERITY, &digest));
}

// A negative answer counts as disabled.
bool Kernel::SELinuxEnabled() { return is_selinux_enabled() > 0; }

bool Kernel::ValidSecurityContext(const std::string& context) {
  return security_check_context(context.c_str()) == 0;
}

Result<std::string> Kernel::ContainerContexts() {
  const char* path = selinux_lxc_contexts_path();
  // Without a loaded path there is nothing to read, which is reported like a missing file.
  if (!path) return MakeSystemError(ENOENT);
  return ReadFile(path, limits::kConfigurationFile);
}

Status Kernel::SetFileContext(const std::string& path, const std::string& context) {
  if (setfilecon(path.c_str(), context.c_str()) != 0) return MakeSystemError(errno, "setfilecon", path);
  return {};
}

}  // namespace storage::system
