/*
 * Recognises file systems by the type number that the current Kernel object reports and mount
 * points by a change of device, and counts the holders of mounts on top of that. The checkers
 * reduce such questions to yes or no for RefCounter, so they also settle what a failed lookup
 * means. The counter's map is the only state kept between calls.
 */
#include "storage/drivers/filesystem.h"

#include <algorithm>

#include "base/log.h"
#include "base/path.h"
#include "storage/mount/mount.h"
#include "storage/system/kernel.h"
#include "storage/system/system.h"

namespace storage::drivers {

namespace {

constexpr std::pair<FsMagic, std::string_view> kFsNames[] = {
    {FsMagic::kAufs, "aufs"},        {FsMagic::kBtrfs, "btrfs"},
    {FsMagic{0x28CD3D45}, "cramfs"}, {FsMagic::kEcryptfs, "ecryptfs"},
    {FsMagic::kErofs, "erofs"},      {FsMagic::kExtfs, "extfs"},
    {FsMagic{0xF2F52010}, "f2fs"},   {FsMagic{0x47504653}, "gpfs"},
    {FsMagic{0x72B6}, "jffs2"},      {FsMagic{0x3153464A}, "jfs"},
    {FsMagic::kNfs, "nfs"},          {FsMagic::kOverlay, "overlayfs"},
    {FsMagic{0x858458F6}, "ramfs"},  {FsMagic{0x52654973}, "reiserfs"},
    {FsMagic{0x517B}, "smb"},        {FsMagic{0x73717368}, "squashfs"},
    {FsMagic{0x01021994}, "tmpfs"},  {FsMagic{0}, "unsupported"},
    {FsMagic{0xA501FCF5}, "vxfs"},   {FsMagic::kXfs, "xfs"},
    {FsMagic::kZfs, "zfs"},
};

// Keeps the low 32 bits, so a number with its top bit set, such as that of btrfs, still matches if
// it arrives sign-extended to 64 bits.
FsMagic toMagic(uint64_t type) { return FsMagic{static_cast<uint32_t>(type)}; }

Result<bool> hasType(FsMagic magic, const std::string& path) {
  return toMagic(TRY(system::Kernel::Current().FilesystemType(path))) == magic;
}

Result<bool> isMountPoint(const std::string& path) {
  // The root is its own parent, so comparing devices would deny that it is a mount point.
  if (path::Clean(path) == "/") return true;
  const system::StatT own = TRY(system::Stat(path));
  // Cleaned first, as a trailing slash could otherwise make the path its own parent.
  const system::StatT parent = TRY(system::Stat(path::Dir(path::Clean(path))));
  return own.dev != parent.dev;
}

}  // namespace

std::optional<std::string_view> FsName(FsMagic magic) {
  for (const auto& [known, name] : kFsNames) {
    if (known == magic) return name;
  }
  return std::nullopt;
}

Result<FsMagic> GetFSMagic(const std::string& path) {
  const std::string parent = path::Dir(path);
  const uint64_t type = TRY(system::Kernel::Current().FilesystemType(parent));
  if (!FsName(toMagic(type))) LogDebug("Unknown filesystem type {:#x} reported for {}", type, parent);
  return toMagic(type);
}

Result<bool> Mounted(FsMagic magic, const std::string& path) {
  return TRY(hasType(magic, path)) && TRY(isMountPoint(path));
}

Checker FsChecker(FsMagic magic) {
  // What has the type and cannot be looked at is rather not mounted a second time.
  return [magic](const std::string& path) {
    return hasType(magic, path).value_or(false) && isMountPoint(path).value_or(true);
  };
}

Checker DefaultChecker() {
  // A failed lookup counts as not mounted.
  return [](const std::string& path) { return mount::Mounted(path).value_or(false); };
}

int RefCounter::add(const std::string& path, int step) {
  // Held across the checker as well, so that check and count are one step for other threads. A
  // checker must not call back into the counter, or it would deadlock.
  const std::lock_guard lock(mutex_);
  const auto entry = counts_.try_emplace(path).first;
  // The mount overrules the stored count: 3 holders of a vanished mount become 0, and 0 holders of
  // an existing one become 1.
  const int holders = checker_(path) ? std::max(entry->second, 1) : 0;
  const int count = entry->second = holders + step;
  if (count <= 0) counts_.erase(entry);
  return count;
}

}  // namespace storage::drivers
