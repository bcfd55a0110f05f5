// A kernel with all that the test machine's lacks. While one exists it is Kernel::Current(). It notes every
// mount and unmount and passes them on to the host, so it belongs into an isolated test
// (isolation_testing.h), except:
//
//   "zfs"      the zfs program on PATH mounts the dataset elsewhere, and that is bound to the target
//   "aufs"     the branches become a kernel overlay, made anew for each "append". Their whiteouts are
//              translated for it, and those of the writable branch back when it is unmounted
//   context=   is taken off the data
//   quotas     are a table that limits nothing
//   verity     is a mark on the inode; the digest is the SHA-256 of the content
//   SELinux    is on once it has been given a policy
#pragma once

#include <linux/dqblk_xfs.h>

#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/file.h"
#include "storage/system/kernel.h"

namespace storage::system {

class StandInKernel : public Kernel {
 public:
  StandInKernel() { Replace(this); }
  ~StandInKernel() override { Replace(nullptr); }

  // For the test to read and set while no other thread runs.
  struct MountCall {
    std::string source, target, type;
    unsigned long flags;
    std::string data;  // as it was given
  };
  std::vector<MountCall> mounts;
  std::vector<std::string> unmounts;                 // targets
  int busy_unmounts = 0;                             // so many of the next ones fail with EBUSY
  std::map<uint32_t, fs_disk_quota> quotas;          // by project
  std::string container_contexts;                    // the policy
  std::map<std::string, std::string> file_contexts;  // by path

  Status Mount(const std::string& source, const std::string& target, const std::string& type,
               unsigned long flags, const std::string& data) override;
  Status Unmount(const std::string& target, int flags) override;
  Result<uint64_t> FilesystemType(const std::string& path) override;
  Result<std::string> MountTable() override;
  Status Quotactl(int command, const std::string& device, uint32_t id, fs_disk_quota& record) override;
  Status EnableVerity(int fd, const fsverity_enable_arg& arguments) override;
  Status MeasureVerity(int fd, fsverity_digest& digest) override;
  bool SELinuxEnabled() override { return !container_contexts.empty(); }
  bool ValidSecurityContext(const std::string& context) override;
  Result<std::string> ContainerContexts() override { return container_contexts; }
  Status SetFileContext(const std::string& path, const std::string& context) override;

 private:
  struct Dataset {
    std::string name;
    std::string elsewhere;
  };
  struct Union {
    std::string upper;
    std::vector<TemporaryDirectory> lowers;  // translated copies
    std::optional<TemporaryDirectory> work;
  };

  Status mountDataset(const std::string& name, const std::string& target);
  Status mountUnion(const std::string& target, const std::string& data);
  Status attach(const std::string& target, Union& tree);

  std::mutex mutex_;
  std::map<std::string, Dataset> datasets_;         // by target
  std::map<std::string, Union> unions_;             // by target
  std::set<std::pair<uint64_t, uint64_t>> verity_;  // devices and inodes
};

}  // namespace storage::system
