// Limits on the room and the number of files below a directory, by the project quotas of XFS. Each limited
// directory gets a project ID of its own, which all that is created in it inherits. The IDs stand in the
// directories themselves, so they are found again at the next start. Any thread may call.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "base/error.h"
#include "storage/directory/directory.h"

struct fs_disk_quota;

namespace storage::drivers::quota {

// The device node in the base, by which the kernel is told the file system.
inline constexpr char kDeviceName[] = "backingFsBlockDev";

// Zero sets no limit, and leaves one that the directory has.
struct Quota {
  uint64_t Size = 0;  // bytes, rounded down to blocks of 512
  uint64_t Inodes = 0;
  friend bool operator==(const Quota&, const Quota&) = default;
};

// For the directories directly below one base. They are known by their paths as text.
class Control {
 public:
  // Only what is created in the directory from now on is counted. Nothing can be renamed into it from
  // outside.
  Status SetQuota(const std::string& path, const Quota& quota);
  // Forgets a directory that is gone.
  void ClearQuota(const std::string& path);

  // Both fail for a directory without a project.
  Result<Quota> GetQuota(const std::string& path);
  Result<directory::DiskUsage> GetDiskUsage(const std::string& path);

 private:
  friend Result<std::unique_ptr<Control>> NewControl(const std::string& base);
  Control(std::string base, uint32_t next_project_id);
  Status makeBackingFsDev() const;
  Status findNextProjectID();
  Result<uint32_t> projectFor(const std::string& path);
  Status setProjectQuota(fs_disk_quota record) const;
  Result<fs_disk_quota> fsDiskQuotaFromPath(const std::string& path);

  const std::string basePath_;
  const std::string backingFsBlockDev_;
  std::mutex mutex_;  // guards the rest
  uint32_t nextProjectID_;
  std::map<std::string, uint32_t> quotas_;
};

// Fails where the file system has no project quotas. Leaves the device node in `base`.
Result<std::unique_ptr<Control>> NewControl(const std::string& base);

}  // namespace storage::drivers::quota
