/*
 * Maps the life of a layer onto runs of zfs and mount calls. Init checks the host, settles the
 * parent dataset and lists the file systems below it, which fill the driver's cache of known
 * names. Create makes a dataset or a clone and enters it in that cache; Remove destroys it and
 * takes it out again. Get and Put must come in pairs: the first Get of an ID mounts the layer and
 * the last Put unmounts it, with a lock per ID around both the count and the mount.
 */
#include "storage/drivers/zfs/zfs.h"

#include <sys/mount.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <mutex>
#include <set>

#include "base/file.h"
#include "base/path.h"
#include "base/process.h"
#include "base/text.h"
#include "storage/drivers/filesystem.h"
#include "storage/drivers/naive.h"
#include "storage/drivers/zfs/commands.h"
#include "storage/label/label.h"
#include "storage/locker/locker.h"
#include "storage/mount/mount.h"
#include "storage/system/kernel.h"
#include "storage/system/system.h"

namespace storage::drivers::zfs {

namespace {

using logging::Level;

struct zfsOptions {
  std::string fsName;  // the parent dataset
  std::string mountOptions;
};

// Keys are compared in lower case and reported that way, so "ZFS.Size=1" fails as "unknown option
// zfs.size". When a key is given twice, the later value wins.
Result<zfsOptions> parseOptions(const std::vector<std::string>& options) {
  zfsOptions parsed;
  for (const std::string& option : options) {
    const auto [given, value] = TRY(ParseKeyValueOpt(option));
    const std::string key = ToLower(given);
    if (key == "zfs.fsname") {
      parsed.fsName = value;
    } else if (key == "zfs.mountopt") {
      parsed.mountOptions = value;
    } else {
      return Errorf("unknown option {}", key);
    }
  }
  return parsed;
}

// The quota as zfs reads it, such as "10G"; "0" for none.
Result<std::string> parseStorageOpt(const std::map<std::string, std::string>& options) {
  std::string quota = "0";
  for (const auto& [key, value] : options) {
    if (ToLower(key) != "size") return Errorf("unknown option {}", ToLower(key));
    // The value is not parsed here; zfs itself judges it when the quota is set.
    quota = value;
  }
  return quota;
}

Status setQuota(const std::string& dataset, const std::string& quota) {
  // Only the exact text "0" counts as no quota and saves both commands.
  if (quota == "0") return {};
  TRY(GetDataset(dataset));
  return Zfs({"set", "quota=" + quota, dataset});
}

Status cloneSnapshot(const std::string& snapshot, const std::string& name) {
  if (TRY(GetDataset(snapshot)).Type != "snapshot") return Errorf("can only clone snapshots");
  // Without -p, with which a dataset that an interrupted attempt has left would pass for the new one.
  TRY(Zfs({"clone", "-o", "mountpoint=legacy", snapshot, name}));
  // Listing the clone confirms that it is there before the caller records it.
  TRY(GetDataset(name));
  return {};
}

// Must run while the layer is mounted: otherwise the mode and owner would land on the bare
// directory underneath and not on the root of the dataset.
Status setUpRoot(const std::string& mountpoint, const idtools::IDPair& owner) {
  TRY(system::Chmod(mountpoint, 0555), "setting permissions on zfs mount");
  TRY(idtools::SafeChown(mountpoint, owner.UID, owner.GID), "modifying zfs mountpoint ({}) ownership",
      mountpoint);
  return {};
}

class ZfsDriver : public NaiveDiffDriver {
 public:
  ZfsDriver(std::string home, zfsOptions options, Dataset parent, const std::vector<Dataset>& filesystems)
      : home_(std::move(home)), options_(std::move(options)), parent_(std::move(parent)) {
    // The listing includes the parent itself, so its name is in the set too; this does no harm, as
    // lookups ask for names of the form parent/ID.
    for (const Dataset& dataset : filesystems) filesystemsCache_.insert(dataset.Name);
  }

  std::string String() const override { return "zfs"; }
  std::vector<std::string> AdditionalImageStores() const override { return {}; }
  ::Status Cleanup() override { return {}; }
  Result<std::vector<std::string>> ListLayers() override { return ErrDriverNotSupported; }

  // Inside the class this method hides the type of the same name, which is why the other methods
  // write ::Status.
  StatusRows Status() override {
    // The pool is the first part of the dataset's name: "tank/store" gives "tank".
    Result<Zpool> pool = GetZpool(std::string(Cut(parent_.Name, "/").before));
    // A failed query becomes text in the rows, so the status can still be shown.
    if (!pool)
      pool = Zpool{fmt::format("error while getting pool information {}", pool.error()), "not available"};
    return {{"Zpool", pool->Name},
            {"Zpool Health", pool->Health},
            {"Parent Dataset", parent_.Name},
            {"Space Used By Parent", std::to_string(parent_.Used)},
            {"Space Available", std::to_string(parent_.Available)},
            {"Parent Quota", parent_.Quota ? std::to_string(parent_.Quota) : "no"},
            {"Compression", parent_.Compression}};
  }

  Result<std::map<std::string, std::string>> Metadata(const std::string& id) override {
    return std::map<std::string, std::string>{{"Mountpoint", mountpoint(id)}, {"Dataset", dataset(id)}};
  }

  Result<directory::DiskUsage> ReadWriteDiskUsage(const std::string& id) override {
    return directory::Usage(mountpoint(id));
  }

  bool Exists(const std::string& id) override {
    const std::lock_guard lock(mutex_);
    // Answers from the cache without running zfs, so it knows the datasets listed at the start and
    // those this driver has since made or removed.
    return filesystemsCache_.contains(dataset(id));
  }

  ::Status Create(const std::string& id, const std::string& parent, const CreateOpts& options) override {
    const ::Status created = create(id, parent, options);
    // Only a name that is already taken leads to a second attempt, and there is just one; other
    // failures go straight back. The -R takes along snapshots and clones that depend on the old
    // dataset, so creating an ID that exists replaces it.
    if (created || !FailedWith(created.error(), "dataset already exists")) return created;
    TRY(Zfs({"destroy", "-R", dataset(id)}));  // what an interrupted attempt has left
    return create(id, parent, options);
  }

  ::Status CreateReadWrite(const std::string& id, const std::string& parent,
                           const CreateOpts& options) override {
    return Create(id, parent, options);
  }

  ::Status CreateFromTemplate(const std::string& id, const std::string& template_id,
                              const idtools::IDMappings&, const std::string&, const idtools::IDMappings&,
                              const CreateOpts& options, bool) override {
    // A template is treated as a parent and cloned; the ID mappings are not used.
    return Create(id, template_id, options);
  }

  ::Status Remove(const std::string& id) override {
    // With -r, snapshots and child datasets go too, but not clones elsewhere: a layer that still
    // has a child layer makes the command fail and stays.
    const ::Status destroyed = Zfs({"destroy", "-r", dataset(id)});
    if (!destroyed && FailedWith(destroyed.error(), "dataset does not exist")) {
      // The attached ENOENT lets IsNotExist recognize a layer that was not there.
      return Errorf("{}{}", Wrap(destroyed.error()), Hide(MakeSystemError(ENOENT)));
    }
    if (!destroyed) return destroyed;
    const std::lock_guard lock(mutex_);
    // The name leaves the cache only after zfs has destroyed the dataset, so a failed removal
    // still counts as existing.
    filesystemsCache_.erase(dataset(id));
    return {};
  }

  Result<std::string> Get(const std::string& id, const MountOpts& options) override {
    // Held until the mount is finished, so a second caller for the same ID can't be given the path
    // before the layer is there.
    const locker::Guard guard(locker_, id);
    const std::string target = mountpoint(id);
    // Later holders share the mount of the first, and their own options have no effect.
    if (counter_.Increment(target) > 1) return target;
    const ::Status mounted = mountLayer(id, options);
    if (mounted) return target;

    // The count taken above is given back. The layer may be mounted even so, namely when only the
    // read-only remount failed, hence the unmount.
    if (counter_.Decrement(target) <= 0) {
      const ::Status unmounted = mount::unmount(target, 0);
      if (!unmounted) ZfsLog(Level::kError, "Error unmounting {}: {}", target, unmounted.error());
      removeMountpoint(id);
    }
    return mounted.error();
  }

  ::Status Put(const std::string& id) override {
    const locker::Guard guard(locker_, id);
    // After three Gets, the first two Puts leave 2 and 1 and return here; the third reaches 0 and
    // unmounts.
    if (counter_.Decrement(mountpoint(id)) > 0) return {};
    ZfsLog(Level::kDebug, "unmount(\"{}\")", mountpoint(id));
    // Trouble with unmounting is logged in detach and does not fail the call.
    detach(id);
    return {};
  }

 private:
  // With the parent "tank", the ID "base" becomes "tank/base".
  std::string dataset(const std::string& id) const { return options_.fsName + "/" + id; }
  std::string mountpoint(const std::string& id) const { return path::Join(home_, "graph", id); }

  void remember(const std::string& id) {
    const std::lock_guard lock(mutex_);
    filesystemsCache_.insert(dataset(id));
  }

  ::Status create(const std::string& id, const std::string& parent, const CreateOpts& options) {
    // Parsed before any command runs, so an unknown option leaves no dataset behind.
    const std::string quota = TRY(parseStorageOpt(options.StorageOpt));
    if (parent.empty()) return createBase(id, quota, options);
    TRY(cloneFilesystem(id, parent));
    return setQuota(dataset(id), quota);
  }

  ::Status createBase(const std::string& id, const std::string& quota, const CreateOpts& options) {
    const idtools::IDMappings mappings = options.IDMappings.value_or(idtools::IDMappings());
    // The owner is worked out first, so bad mappings fail before the dataset is made.
    const idtools::IDPair root =
        TRY(idtools::GetRootUIDGID(mappings.UIDs(), mappings.GIDs()), "failed to get root uid/gid");
    TRY(Zfs({"create", "-o", "mountpoint=legacy", dataset(id)}));
    TRY(GetDataset(dataset(id)));
    // A failed quota does not stop the work here: the root is still prepared, and the error is
    // returned at the end. The name is remembered only if the quota was set.
    const ::Status limited = setQuota(dataset(id), quota);
    if (limited) remember(id);

    TRY(idtools::MkdirAllAs(mountpoint(id), 0555, root));
    ::Status prepared = mountDataset(id, label::FormatMountLabel(options_.mountOptions, options.MountLabel));
    if (prepared) prepared = setUpRoot(mountpoint(id), root);
    // The mount served only to set the mode and owner of the root, so it goes whether or not that
    // worked; Get mounts the layer anew.
    detach(id);
    // An error from preparing the root takes precedence over one from the quota.
    return prepared ? limited : prepared;
  }

  ::Status cloneFilesystem(const std::string& id, const std::string& parent) {
    // The time in nanoseconds tells apart the snapshots of one parent, which gets a new one for
    // each child.
    const std::string snapshot = fmt::format("{}@{}", dataset(parent), Time::Now().Nanoseconds());
    TRY(Zfs({"snapshot", snapshot}));
    const ::Status cloned = cloneSnapshot(snapshot, dataset(id));
    if (cloned) remember(id);
    // Deferred: the snapshot goes with its last clone.
    const ::Status destroyed = Zfs({"destroy", "-d", snapshot});
    // If both steps failed, the caller gets the clone's error and the other is only logged. If
    // just the destroy failed, that becomes the result.
    if (!cloned && !destroyed) LogWarning("Deferred destroy of {} failed: {}", snapshot, destroyed.error());
    return cloned ? destroyed : cloned;
  }

  ::Status mountDataset(const std::string& id, const std::string& options) const {
    TRY(mount::Mount(dataset(id), mountpoint(id), "zfs", options), "creating zfs mount");
    return {};
  }

  ::Status mountLayer(const std::string& id, const MountOpts& options) const {
    std::vector<std::string> given = options.Options;
    // "ro" is taken out because read-only is set by the remount below. For {"ro", "nosuid"} the
    // layer is first mounted with "nosuid", then remounted with that flag and MS_RDONLY.
    const bool read_only = std::erase(given, "ro") > 0;
    // Options from the caller replace the driver's own and are not added to them. The test looks
    // at the original list, so "ro" alone also sets "zfs.mountopt" aside.
    const std::string text = label::FormatMountLabel(
        options.Options.empty() ? options_.mountOptions : Join(given, ","), options.MountLabel);
    const std::string target = mountpoint(id);
    ZfsLog(Level::kDebug, "mount(\"{}\", \"{}\", \"{}\")", dataset(id), target, text);
    TRY(MkdirAll(target, 0755));
    TRY(mountDataset(id, text));
    if (!read_only) return {};
    // A remount clears the flags that it does not name, such as nosuid.
    const unsigned long flags = mount::ParseOptions(text).first | MS_REMOUNT | MS_RDONLY;
    TRY(system::Kernel::Current().Mount(dataset(id), target, "zfs", flags,
                                        label::FormatMountLabel("", options.MountLabel)),
        "remounting zfs mount read-only");
    return {};
  }

  // Failures are only logged, so callers can use this on their way out without losing an earlier
  // result.
  void detach(const std::string& id) const {
    if (const ::Status detached = mount::Unmount(mountpoint(id)); !detached) {
      ZfsLog(Level::kWarning, "Failed to unmount {} mount {}: {}", id, mountpoint(id), detached.error());
    }
    removeMountpoint(id);
  }

  void removeMountpoint(const std::string& id) const {
    const std::string target = mountpoint(id);
    // rmdir takes only an empty directory that is not a mount point, so a layer that is still
    // mounted keeps its files. A directory already gone is fine.
    if (rmdir(target.c_str()) != 0 && errno != ENOENT) {
      ZfsLog(Level::kDebug, "Failed to remove {} mount point {}: {}", id, target, ErrnoText(errno));
    }
  }

  const std::string home_;
  const zfsOptions options_;
  const Dataset parent_;  // as it was at the start
  std::mutex mutex_;
  std::set<std::string> filesystemsCache_;  // names of datasets, under the mutex
  // Counts holders by mount point, not by ID.
  RefCounter counter_{DefaultChecker()};
  // By ID, around a count and its mount: the counter forgets a holder whose mount is not there yet.
  locker::Locker locker_;
};

// ---- Starting ----

Status checkPrerequisites() {
  // Both failures carry ErrPrerequisitesNotSatisfied, by which a caller can tell a host without
  // zfs from a wrong configuration.
  if (const auto program = LookPath("zfs"); !program) {
    ZfsLog(Level::kDebug, "zfs command is not available: {}", program.error());
    return Errorf("the 'zfs' command is not available: {}", Wrap(ErrPrerequisitesNotSatisfied));
  }
  if (const auto device = Open("/dev/zfs", O_RDWR); !device) {
    ZfsLog(Level::kDebug, "cannot open /dev/zfs: {}", device.error());
    return Errorf("could not open /dev/zfs: {}: {}", device.error(), Wrap(ErrPrerequisitesNotSatisfied));
  }
  return {};
}

// Comes before the search of the mounts, so a root on another file system is reported as an unmet
// prerequisite and not as a failed lookup.
Status checkRootdirFs(const std::string& root) {
  const FsMagic magic = TRY(GetFSMagic(root));
  if (magic == FsMagic::kZfs) return {};
  if (logging::Enabled(Level::kError)) {
    const std::string backing(FsName(magic).value_or("unknown"));
    logging::Write(Level::kError, "No zfs dataset found for root",
                   {{"backingFS", backing}, {"root", root}, {"storage-driver", "zfs"}});
  }
  return Errorf("no zfs dataset found for rootdir '{}': {}", root, Wrap(ErrPrerequisitesNotSatisfied));
}

Result<std::string> lookupZfsDataset(const std::string& root) {
  const uint64_t device = TRY(system::Stat(root), "failed to access '{}'", root).dev;
  const std::vector<mount::Info> mounts = TRY(mount::GetMounts());
  // Mounts are matched by device number, not by path, since the root may lie deeper: with a
  // dataset mounted on /pool, the root /pool/root has the same device. A mount that can't be read
  // is logged and passed over.
  for (const mount::Info& mount : mounts) {
    if (mount.type != "zfs") continue;
    const auto info = system::Stat(mount.mountpoint);
    if (!info)
      ZfsLog(Level::kDebug, "failed to stat '{}' while scanning for zfs mount: {}", mount.mountpoint,
             info.error());
    if (info && info->dev == device) return mount.source;
  }
  return Errorf("failed to find zfs dataset mounted on '{}' in /proc/mounts", root);
}

}  // namespace

Result<std::shared_ptr<Driver>> Init(const std::string& home, const Options& given) {
  TRY(checkPrerequisites());
  zfsOptions options = TRY(parseOptions(given.DriverOptions));
  if (options.fsName.empty()) {
    // The directory above is examined because home itself may not exist until the end of this
    // function.
    TRY(checkRootdirFs(path::Dir(home)));
    options.fsName = TRY(lookupZfsDataset(path::Dir(home)));
  }

  const auto filesystems = TRY(Filesystems(options.fsName), "cannot find root filesystem {}", options.fsName);
  // The listing is recursive, so the parent has to be picked out by its exact name.
  const auto parent = std::ranges::find(filesystems, options.fsName, &Dataset::Name);
  if (parent == filesystems.end()) {
    return Errorf("zfs get all -t filesystem -rHp '{0}' should contain '{0}'", options.fsName);
  }
  // Made last, so that a start which fails a check leaves no directory behind.
  TRY(MkdirAll(home, 0700), "failed to create '{}'", home);
  return std::make_shared<ZfsDriver>(home, std::move(options), *parent, filesystems);
}

}  // namespace storage::drivers::zfs
