// The requests whose answers depend on what the host's kernel was built with: file system types, quotas,
// fs-verity and SELinux. No test machine has them all, so the store makes these requests here and nowhere
// else, and tests put one stand-in in between (kernel_testing.h).
//
// Each operation is exactly one request: nothing is retried and no failure is hidden. Failures are bare
// system errors ("device or resource busy") unless said otherwise. Any thread may call them.
#pragma once

#include <cstdint>
#include <string>

#include "base/error.h"

struct fs_disk_quota;
struct fsverity_digest;
struct fsverity_enable_arg;

namespace storage::system {

class Kernel {
 public:
  // The host's, unless a test has replaced it.
  static Kernel& Current();
  // Null restores the host's. Only while no other thread uses the store.
  static void Replace(Kernel* kernel);

  virtual ~Kernel() = default;

  // mount and umount2. Data of a page or more, which the kernel would cut without a word, is refused with
  // E2BIG.
  virtual Status Mount(const std::string& source, const std::string& target, const std::string& type,
                       unsigned long flags, const std::string& data);
  virtual Status Unmount(const std::string& target, int flags);
  // The type that statfs reports; the error names the path.
  virtual Result<uint64_t> FilesystemType(const std::string& path);
  // The text of /proc/self/mountinfo; mount::GetMounts parses it.
  virtual Result<std::string> MountTable();

  virtual Status Quotactl(int command, const std::string& device, uint32_t id, fs_disk_quota& record);

  virtual Status EnableVerity(int fd, const fsverity_enable_arg& arguments);
  // Behind `digest` there is room for as many bytes as its size says.
  virtual Status MeasureVerity(int fd, fsverity_digest& digest);

  virtual bool SELinuxEnabled();
  // Whether the loaded policy knows the security context.
  virtual bool ValidSecurityContext(const std::string& context);
  // The text of the policy's file of contexts for containers: lines such as `file = "user:role:type:s0"`.
  virtual Result<std::string> ContainerContexts();
  // Follows links; the error names the path.
  virtual Status SetFileContext(const std::string& path, const std::string& context);
};

}  // namespace storage::system
