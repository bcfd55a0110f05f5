/*
 * Gives directories below a base an XFS project ID, kept as an attribute of the directory, and
 * sets or reads the kernel's limits and counts for that ID by quota calls on a device node in the
 * base. NewControl picks the first ID, makes the node, which the quota calls need, and gathers the
 * IDs already given. SetQuota finds or assigns the project of a path and sets its limits; the
 * getters look the path up in quotas_ and ask the kernel.
 */
#include "storage/drivers/quota/quota.h"

#include <linux/dqblk_xfs.h>
#include <linux/fs.h>
#include <linux/quota.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "base/file.h"
#include "base/log.h"
#include "base/path.h"
#include "storage/system/kernel.h"
#include "storage/system/system.h"

namespace storage::drivers::quota {

namespace {

// XFS counts quota blocks in units of 512 bytes, whatever block size the file system was made
// with.
constexpr uint64_t kBlockSize = 512;
constexpr uint16_t kBlockLimits = FS_DQ_BSOFT | FS_DQ_BHARD;
constexpr uint16_t kInodeLimits = FS_DQ_ISOFT | FS_DQ_IHARD;

// ---- The project of a directory ----

Result<Fd> openDir(const std::string& path) {
  return TRY(Open(path, O_RDONLY | O_DIRECTORY), "can't open dir {}", path);
}

Result<fsxattr> getAttributes(const Fd& directory, const std::string& path) {
  fsxattr attributes{};
  if (ioctl(directory.Get(), FS_IOC_FSGETXATTR, &attributes) == 0) return attributes;
  return Errorf("failed to get projid for {}: {}", path, Wrap(MakeSystemError(errno)));
}

Result<uint32_t> getProjectID(const std::string& path) {
  return TRY(getAttributes(TRY(openDir(path)), path)).fsx_projid;
}

Status setProjectID(const std::string& path, uint32_t id) {
  const Fd directory = TRY(openDir(path));
  // The ioctl below sets the whole structure, so the present attributes are read first; a fresh
  // one would clear the directory's other flags.
  fsxattr attributes = TRY(getAttributes(directory, path));
  attributes.fsx_projid = id;
  // Else the project would hold the directory and nothing in it.
  attributes.fsx_xflags |= FS_XFLAG_PROJINHERIT;
  if (ioctl(directory.Get(), FS_IOC_FSSETXATTR, &attributes) == 0) return {};
  return Errorf("failed to set projid for {}: {}", path, Wrap(MakeSystemError(errno)));
}

// Bases on one file system get ranges of IDs that lie far apart, and the same at every start.
Result<uint32_t> generateUniqueProjectID(const std::string& path) {
  constexpr uint64_t kDistance = 10000;
  const uint64_t inode = TRY(system::Stat(path)).ino;
  // Inode 128 gives 10000 + 1280000 = 1290000 and inode 129 gives 1300000. The remainder keeps the
  // result between 10000 and UINT32_MAX - 1, so it is never 0, which means no project, and
  // NewControl can add 1.
  return static_cast<uint32_t>(kDistance + inode * kDistance % (UINT32_MAX - kDistance));
}

// ---- The limits of a project ----

fs_disk_quota recordOf(uint32_t id, const Quota& quota) {
  fs_disk_quota record{.d_version = FS_DQUOT_VERSION, .d_flags = FS_PROJ_QUOTA, .d_id = id};
  // A size of 1000000 becomes 1953 blocks, which GetQuota reports as 999936.
  record.d_blk_hardlimit = record.d_blk_softlimit = quota.Size / kBlockSize;
  record.d_ino_hardlimit = record.d_ino_softlimit = quota.Inodes;
  // The kernel ignores fields that are not in the mask, so a zero leaves that limit as it is.
  if (quota.Size > 0) record.d_fieldmask |= kBlockLimits;
  if (quota.Inodes > 0) record.d_fieldmask |= kInodeLimits;
  return record;
}

}  // namespace

Control::Control(std::string base, uint32_t next_project_id)
    : basePath_(std::move(base)),
      backingFsBlockDev_(path::Join(basePath_, kDeviceName)),
      nextProjectID_(next_project_id) {}

Result<std::unique_ptr<Control>> NewControl(const std::string& base) {
  uint32_t base_id = TRY(getProjectID(base));
  if (base_id == 0) base_id = TRY(generateUniqueProjectID(base));
  std::unique_ptr<Control> control(new Control(base, base_id + 1));
  TRY(control->makeBackingFsDev());
  TRY(control->setProjectQuota(recordOf(base_id, {})));  // changes nothing, and fails without quotas
  TRY(control->findNextProjectID());
  LogDebug("NewControl({}): nextProjectID = {}", base, control->nextProjectID_);
  return control;
}

Status Control::makeBackingFsDev() const {
  const auto device = static_cast<uint32_t>(TRY(system::Stat(basePath_)).dev);
  // Made under another name and then renamed, so that an old node is replaced in one step. A
  // leftover temporary gives EEXIST; it is unlinked and the call tried once more.
  const std::string temporary = backingFsBlockDev_ + ".tmp";
  Status made = system::Mknod(temporary, S_IFBLK | 0600, device);
  if (!made && made.error().Errno() == EEXIST) {
    unlink(temporary.c_str());
    made = system::Mknod(temporary, S_IFBLK | 0600, device);
  }
  if (!made) return Errorf("failed to mknod {}: {}", temporary, Wrap(MakeSystemError(made.error().Errno())));
  if (rename(temporary.c_str(), backingFsBlockDev_.c_str()) == 0) return {};
  return Errorf("failed to rename {} to {}: {}", temporary, backingFsBlockDev_, Wrap(MakeSystemError(errno)));
}

// Reads the IDs off the directories and moves nextProjectID_ past the highest, never back. With
// next at 1290001 and directories at 1290001 and 1290004, it becomes 1290005. Callers hold mutex_,
// except NewControl, whose object nobody else has yet.
Status Control::findNextProjectID() {
  const auto names = directory::Subdirectories(basePath_);
  if (!names) return Errorf("read directory failed : {}", basePath_);
  for (const std::string& name : *names) {
    const std::string path = path::Join(basePath_, name);
    const uint32_t id = TRY(getProjectID(path));
    // Zero means that the directory has no project, so it stays out of the map and the getters
    // fail for it.
    if (id != 0) quotas_[path] = id;
    if (id >= nextProjectID_) nextProjectID_ = id + 1;
  }
  return {};
}

Status Control::SetQuota(const std::string& path, const Quota& quota) {
  const uint32_t id = TRY(projectFor(path));
  LogDebug("SetQuota path={}, size={}, inodes={}, projectID={}", path, quota.Size, quota.Inodes, id);
  return setProjectQuota(recordOf(id, quota));
}

Result<uint32_t> Control::projectFor(const std::string& path) {
  const std::lock_guard lock(mutex_);
  if (const auto known = quotas_.find(path); known != quotas_.end()) return known->second;
  TRY(findNextProjectID());  // other processes have given some too
  // After a restart the ID may be that of a removed directory, whose limits the kernel still has.
  fs_disk_quota unlimited = recordOf(nextProjectID_, {});
  // recordOf leaves the mask empty for zeros, which would change nothing. With the mask set, the
  // zeros lift the old limits.
  unlimited.d_fieldmask = kBlockLimits | kInodeLimits;
  TRY(setProjectQuota(unlimited));
  // The directory joins the project only after the limits are lifted, and the ID is used up only
  // when both calls succeed.
  TRY(setProjectID(path, nextProjectID_));
  return quotas_[path] = nextProjectID_++;
}

Status Control::setProjectQuota(fs_disk_quota record) const {
  const uint32_t id = record.d_id;
  auto set = [&] {
    return system::Kernel::Current().Quotactl(QCMD(Q_XSETQLIM, PRJQUOTA), backingFsBlockDev_, id, record);
  };
  const Status first = set();
  if (first) return {};
  // Only a missing device node is worth a second try: it is made anew and the call repeated once.
  if (!IsNotExist(first.error())) {
    return Errorf("failed to set quota limit for projid {} on {}: {}", id, backingFsBlockDev_,
                  Wrap(first.error()));
  }
  TRY(makeBackingFsDev(), "failed to recreate missing backingFsBlockDev {} for projid {}", backingFsBlockDev_,
      id);
  TRY(set(), "failed to set quota limit for projid {} on {} after backingFsBlockDev recreation", id,
      backingFsBlockDev_);
  return {};
}

// Only the entry in memory goes. The kernel keeps the limits of the ID, and nextProjectID_ does
// not go back.
void Control::ClearQuota(const std::string& path) {
  const std::lock_guard lock(mutex_);
  quotas_.erase(path);
}

Result<fs_disk_quota> Control::fsDiskQuotaFromPath(const std::string& path) {
  const std::lock_guard lock(mutex_);
  const auto known = quotas_.find(path);
  if (known == quotas_.end()) return Errorf("quota not found for path : {}", path);
  fs_disk_quota record{};
  TRY(system::Kernel::Current().Quotactl(QCMD(Q_XGETQUOTA, PRJQUOTA), backingFsBlockDev_, known->second,
                                         record),
      "failed to get quota limit for projid {} on {}", known->second, backingFsBlockDev_);
  return record;
}

Result<Quota> Control::GetQuota(const std::string& path) {
  const fs_disk_quota record = TRY(fsDiskQuotaFromPath(path));
  return Quota{.Size = record.d_blk_hardlimit * kBlockSize, .Inodes = record.d_ino_hardlimit};
}

Result<directory::DiskUsage> Control::GetDiskUsage(const std::string& path) {
  const fs_disk_quota record = TRY(fsDiskQuotaFromPath(path));
  // Both counts are the kernel's for the whole project, so no tree is walked; 8 blocks make 4096
  // bytes.
  return directory::DiskUsage{.Size = static_cast<int64_t>(record.d_bcount * kBlockSize),
                              .InodeCount = static_cast<int64_t>(record.d_icount)};
}

}  // namespace storage::drivers::quota
