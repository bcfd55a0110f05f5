/*
 * Plays the host's kernel in tests: mounts still reach the host, but zfs becomes a bind mount and
 * aufs an overlay, while quotas, verity marks and labels are kept in containers. Mount files
 * datasets and unions under their target; FilesystemType and MountTable answer from those records,
 * and Unmount removes them and turns the writable branch back into aufs form. The mutex guards
 * this state. The private mount helpers run with it held, so they call the base class's Mount and
 * Unmount, as the overrides would lock it again.
 */
#include "storage/system/kernel_testing.h"

#include <sys/mount.h>
#include <sys/quota.h>
#include <unistd.h>

// Behind the C library's headers, with which they would clash.
#include <linux/fsverity.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/digest.h"
#include "base/path.h"
#include "base/process.h"
#include "base/text.h"
#include "storage/system/system.h"

namespace storage::system {

namespace {

constexpr uint64_t kZfsMagic = 0x2FC12FC1, kAufsMagic = 0x61756673;

// `words` must not be empty: its first entry is both the program and its first argument. A failure
// carries the program's error output.
Status run(const std::vector<std::string>& words) {
  const ProcessOutput output = TRY(RunProcess({}, {.program = words[0], .arguments = words}));
  TRY(Status(output.status), "{}", output.err);
  return {};
}

// Scripts that work on the tree $1, and leave the times of its directories as they were.
Status translate(std::string_view script, const std::string& tree) {
  // Creating and deleting whiteouts changes the times of the directories around them, so these are
  // listed first and set again last. Only the frame is a format string, so braces inside the
  // scripts are left alone.
  constexpr std::string_view kFrame = R"sh(
    times=$(find "$1" -type d -printf '%T@ %p\n')
    {}
    while read -r time name; do touch -d "@$time" "$name"; done <<< "$times")sh";
  // The "-" becomes $0 and so makes the tree $1; -e ends the script at a failing command.
  return run({"bash", "-ec", fmt::format(kFrame, script), "-", tree});
}
// Opaque markers go first, because the second search would match them too and make devices of
// them. There, /a/.wh.foo becomes the device /a/foo with number 0/0, overlay's whiteout.
constexpr std::string_view kToOverlay = R"sh(
  find "$1" -name .wh..wh..opq -delete -printf '%h\n' | xargs -r setfattr -n trusted.overlay.opaque -v y
  for name in $(find "$1" -name '.wh.*' -delete -print); do mknod "${name/.wh./}" c 0 0; done)sh";
// The way back: an opaque attribute becomes a marker file in its directory, and the device /a/foo
// becomes /a/.wh.foo. Character devices with a number other than 0 are real ones and stay.
constexpr std::string_view kToAufs = R"sh(
  for name in $(getfattr -hR --absolute-names -m trusted.overlay.opaque "$1" | sed -n 's/^# file: //p'); do
    setfattr -x trusted.overlay.opaque "$name"; touch "$name/.wh..wh..opq"
  done
  for name in $(find "$1" -type c); do
    if [ "$(stat -c %r "$name")" = 0 ]; then rm "$name"; touch "${name%/*}/.wh.${name##*/}"; fi
  done)sh";

// The label may hold commas, and is in quotes for that.
std::string withoutContext(std::string data) {
  const size_t start = data.find("context=\"");
  if (start == data.npos) return data;
  const size_t end = data.find('"', data.find('"', start) + 1) + 1;
  // One comma goes with the option. In `size=1,context="a,b"` start is 7 and end is 20, so 14
  // characters from index 6 are erased and `size=1` remains. At the front, the comma behind it
  // goes instead.
  return start > 0 ? data.erase(start - 1, end - start + 1) : data.erase(0, end + 1);
}

// Serves both maps, as both have the mount target for their key.
template <class Mounts>
bool liesIn(const Mounts& mounts, const std::string& path) {
  return std::ranges::any_of(mounts, [&](const auto& mount) { return path::IsBelow(path, mount.first); });
}

}  // namespace

// ---- Mounts ----

Status StandInKernel::Mount(const std::string& source, const std::string& target, const std::string& type,
                            unsigned long flags, const std::string& data) {
  const std::lock_guard lock(mutex_);
  // Noted before any check, so that a test also sees the calls that are refused.
  mounts.push_back({source, target, type, flags, data});
  // Measures the data as given. The base class would see it without the label, and the zfs and
  // aufs paths do not pass it on at all.
  if (std::ssize(data) >= getpagesize()) return MakeSystemError(E2BIG);
  // The target is a bind mount here, and with MS_BIND a remount changes the flags of that mount
  // alone, not those of the file system behind it.
  if (flags & MS_REMOUNT && datasets_.contains(target))
    return Kernel::Mount("", target, "", flags | MS_BIND, "");
  if (type == "zfs") return mountDataset(source, target);
  if (type == "aufs") return mountUnion(target, data);
  return Kernel::Mount(source, target, type, flags, withoutContext(data));
}

Status StandInKernel::mountDataset(const std::string& name, const std::string& target) {
  TemporaryDirectory elsewhere = TRY(TemporaryDirectory::New("/tmp", "dataset-"));
  // Whatever the reason zfs gives, the caller sees ENOENT.
  if (!run({"zfs", "set", "mountpoint=" + elsewhere.Path(), name})) return MakeSystemError(ENOENT);
  // The directory has to outlast this call; Unmount removes it by the path noted here.
  datasets_[target] = {name, elsewhere.Keep()};
  return Kernel::Mount(datasets_[target].elsewhere, target, "", MS_BIND, "");
}

// "br:/a=rw:/b=ro+wh,options" or "append:/c=ro+wh".
Status StandInKernel::mountUnion(const std::string& target, const std::string& data) {
  // "br:/a=rw:/b=ro+wh,x" gives "br", "/a=rw" and "/b=ro+wh": /a becomes the upper directory and
  // /b a lower one.
  const std::vector<std::string> words = Split(Cut(data, ",").before, ":");
  // A mounted overlay takes no further layers, so it is taken down and attach() mounts it again
  // with the longer list.
  if (words[0] == "append") TRY(Kernel::Unmount(target, 0));
  // An append finds the union with its upper directory set, so its branches all become lowers.
  Union& tree = unions_[target];
  for (size_t i = 1; i < words.size(); ++i) {
    const std::string branch(Cut(words[i], "=").before);
    if (!Exists(branch)) return MakeSystemError(ENOENT);
    if (tree.upper.empty()) {
      // The writable branch is translated in place, since changes must land in it; Unmount
      // translates it back.
      TRY(translate(kToOverlay, tree.upper = branch));
      continue;
    }
    // Read-only branches are translated as copies, which leaves the originals in aufs form. Their
    // order is kept: in both file systems the first one named lies on top.
    tree.lowers.push_back(TRY(TemporaryDirectory::New("/tmp", "branch-")));
    TRY(run({"cp", "-aT", branch, tree.lowers.back().Path()}));
    TRY(translate(kToOverlay, tree.lowers.back().Path()));
  }
  return attach(target, tree);
}

Status StandInKernel::attach(const std::string& target, Union& tree) {
  // An overlay needs at least one lower directory, so a lone branch is bound to the target
  // instead.
  if (tree.lowers.empty()) return Kernel::Mount(tree.upper, target, "", MS_BIND, "");
  // On the writable branch's mount, but not among the branches.
  if (!tree.work) tree.work = TRY(TemporaryDirectory::New(path::Join(tree.upper, "../.."), "work-"));
  std::vector<std::string> lowers;
  for (const TemporaryDirectory& lower : tree.lowers) lowers.push_back(lower.Path());
  // With metacopy or redirect_dir on, the upper directory could receive attributes that kToAufs
  // does not translate.
  return Kernel::Mount(
      "overlay", target, "overlay", 0,
      fmt::format("lowerdir={},upperdir={},workdir={},index=off,metacopy=off,redirect_dir=off",
                  Join(lowers, ":"), tree.upper, tree.work->Path()));
}

Status StandInKernel::Unmount(const std::string& target, int flags) {
  const std::lock_guard lock(mutex_);
  unmounts.push_back(target);
  // The failed attempt is already in `unmounts`, and the records stay, so a later attempt can
  // still clean up.
  if (busy_unmounts > 0) {
    --busy_unmounts;
    return MakeSystemError(EBUSY);
  }
  const Status unmounted = Kernel::Unmount(target, flags);
  // EINVAL, as for a target that is no mount point, does not stop the cleanup below, but is still
  // what the caller gets.
  if (!unmounted && unmounted.error().Errno() != EINVAL) return unmounted;
  // Must follow the unmount, because the overlay uses these directories until then. The upper is
  // empty if no branch was accepted.
  if (const auto tree = unions_.extract(target); tree && !tree.mapped().upper.empty()) {
    TRY(translate(kToAufs, tree.mapped().upper));
  }
  if (const auto dataset = datasets_.extract(target)) {
    // A legacy mountpoint makes zfs unmount the dataset from the directory, which must be empty
    // for rmdir.
    TRY(run({"zfs", "set", "mountpoint=legacy", dataset.mapped().name}));
    rmdir(dataset.mapped().elsewhere.c_str());
  }
  return unmounted;
}

Result<uint64_t> StandInKernel::FilesystemType(const std::string& path) {
  // Asked first, so a path that does not exist fails as it does on the host.
  const uint64_t real = TRY(Kernel::FilesystemType(path));
  const std::lock_guard lock(mutex_);
  if (liesIn(datasets_, path)) return kZfsMagic;
  if (liesIn(unions_, path)) return kAufsMagic;
  return real;
}

Result<std::string> StandInKernel::MountTable() {
  std::string table = TRY(Kernel::MountTable());
  const std::lock_guard lock(mutex_);
  for (const auto& [target, dataset] : datasets_) {
    // In mountinfo's field order, for example "0 0 0:0 / /mnt rw - zfs pool/a rw". It comes after
    // the host's own line for the bind mount.
    table += fmt::format("0 0 0:0 / {} rw - zfs {} rw\n", target, dataset.name);
  }
  return table;
}

// ---- Quotas, verity and labels ----

Status StandInKernel::Quotactl(int command, const std::string& device, uint32_t id, fs_disk_quota& record) {
  if (!Exists(device)) return MakeSystemError(ENOENT);
  const std::lock_guard lock(mutex_);
  if (command == static_cast<int>(QCMD(Q_XGETQUOTA, PRJQUOTA))) {
    if (!quotas.contains(id)) return MakeSystemError(ENOENT);
    record = quotas[id];
    return {};
  }
  // Reading and setting limits of project quotas are the two commands known here.
  if (command != static_cast<int>(QCMD(Q_XSETQLIM, PRJQUOTA))) return MakeSystemError(EINVAL);
  fs_disk_quota& kept = quotas[id];
  kept.d_id = id;
  // Limits whose bit is not in the mask keep their former value: setting FS_DQ_BHARD alone leaves
  // an earlier inode limit in place.
  if (record.d_fieldmask & FS_DQ_BHARD) kept.d_blk_hardlimit = record.d_blk_hardlimit;
  if (record.d_fieldmask & FS_DQ_BSOFT) kept.d_blk_softlimit = record.d_blk_softlimit;
  if (record.d_fieldmask & FS_DQ_IHARD) kept.d_ino_hardlimit = record.d_ino_hardlimit;
  if (record.d_fieldmask & FS_DQ_ISOFT) kept.d_ino_softlimit = record.d_ino_softlimit;
  return {};
}

Status StandInKernel::EnableVerity(int fd, const fsverity_enable_arg& arguments) {
  if (arguments.version != 1 || arguments.hash_algorithm != FS_VERITY_HASH_ALG_SHA256)
    return MakeSystemError(EINVAL);
  // Like the kernel, refuses a descriptor that is open for writing.
  if ((fcntl(fd, F_GETFL) & O_ACCMODE) != O_RDONLY) return MakeSystemError(ETXTBSY);
  const StatT info = TRY(Fstat(fd));
  const std::lock_guard lock(mutex_);
  // Inserting tests and marks in one step, so a second call for the same inode gets EEXIST,
  // whichever path or descriptor it comes through.
  if (!verity_.emplace(info.dev, info.ino).second) return MakeSystemError(EEXIST);
  return {};
}

Status StandInKernel::MeasureVerity(int fd, fsverity_digest& digest) {
  const StatT info = TRY(Fstat(fd));
  const std::lock_guard lock(mutex_);
  if (!verity_.contains({info.dev, info.ino})) return MakeSystemError(ENODATA);
  // Opening through /proc gives a new file offset, so the content is read from its start and the
  // caller's position does not move.
  const std::string content = TRY(ReadFile(fmt::format("/proc/self/fd/{}", fd), 1 << 30));
  const std::string hash = TRY(FromHex(::digest::FromBytes(content).Encoded()));
  // On entry the size is the room behind the struct, on return the length written. SHA-256 needs
  // 32 bytes, so room for 20 yields EOVERFLOW.
  if (digest.digest_size < hash.size()) return MakeSystemError(EOVERFLOW);
  digest.digest_algorithm = FS_VERITY_HASH_ALG_SHA256;
  digest.digest_size = hash.size();
  std::memcpy(digest.digest, hash.data(), hash.size());
  return {};
}

bool StandInKernel::ValidSecurityContext(const std::string& context) {
  // "user:role:type:s0" has four parts and passes; "user:role" has two and fails.
  return SELinuxEnabled() && Split(context, ":").size() >= 3;
}

Status StandInKernel::SetFileContext(const std::string& path, const std::string& context) {
  TRY(Exists(path));
  const std::lock_guard lock(mutex_);
  // The file itself is not labelled; a later label for the same path replaces this one.
  file_contexts[path] = context;
  return {};
}

}  // namespace storage::system
