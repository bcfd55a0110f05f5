/*
 * Keeps each layer as a directory of its own files plus a list of its ancestors, and shows a layer
 * with ancestors through an aufs union. Init refuses unsuitable systems, prepares the home and
 * finishes old removals before it hands out the driver. Create writes the list that Get later
 * turns into the branches of a mount; Get and Put count the holders, so that the union stays while
 * it is in use. Diffs against the direct parent are read from the layer's directory, others go to
 * the naive driver.
 */
#include "storage/drivers/aufs/aufs.h"

#include <dirent.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <mutex>
#include <thread>

#include "base/file.h"
#include "base/log.h"
#include "base/path.h"
#include "base/text.h"
#include "storage/chrootarchive/chrootarchive.h"
#include "storage/drivers/aufs/unions.h"
#include "storage/drivers/filesystem.h"
#include "storage/drivers/naive.h"
#include "storage/locker/locker.h"
#include "storage/mount/mount.h"
#include "storage/system/system.h"

namespace storage::drivers::aufs {

namespace {

using logging::Level;

constexpr char kRemoving[] = "-removing";

// A log line that says which driver speaks.
void log(Level level, std::string_view message, std::vector<logging::Field> fields) {
  if (!logging::Enabled(level)) return;
  fields.insert(fields.end(), {{"driver", "aufs"}, {"module", "graphdriver"}});
  logging::Write(level, message, fields);
}

// Nobody finds half a directory under the path, wherever this is interrupted.
Status atomicRemove(const std::string& path) {
  const std::string target = path + kRemoving;
  // A missing path is no error: an earlier attempt may have got past the rename, and its leftovers
  // under the target name are still removed below. Renaming onto an empty directory succeeds, so
  // only a target with content is refused here.
  if (std::rename(path.c_str(), target.c_str()) != 0 && errno != ENOENT) {
    const Error refusal = MakeSystemError(errno, "rename", path);
    if (refusal.Errno() != EEXIST && refusal.Errno() != ENOTEMPTY)
      return Errorf("preparing atomic delete: {}", Wrap(refusal));
    // The target is in the way. It may be deleted only if the path itself is surely gone; if the
    // path exists, or that cannot be told, both are left for a person to sort out.
    if (const Status exists = Exists(path); exists || !IsNotExist(exists.error())) {
      return Errorf("target rename dir '{}' exists but should not, this needs to be manually cleaned up: {}",
                    target, Wrap(refusal));
    }
  }
  return mount::EnsureRemoveAll(target);
}

// Failures are logged and not returned, so a leftover that resists removal does not keep the
// driver from starting.
void finishRemovals(const std::string& directory) {
  const auto names = directory::Subdirectories(directory);
  if (!names)
    return log(Level::kError, "error reading dir entries",
               {{"dir", directory}, {"error", names.error().Message()}});
  for (const std::string& name : *names) {
    if (!name.ends_with(kRemoving)) continue;
    log(Level::kDebug, "Cleaning up stale layer dir", {{"dir", name}});
    if (const Status removed = mount::EnsureRemoveAll(path::Join(directory, name)); !removed) {
      log(Level::kError, "Error removing stale layer dir",
          {{"dir", name}, {"error", removed.error().Message()}});
    }
  }
}

// Two locks guard the driver's state. The one by ID is taken first, by the public methods that
// count, mount, measure or remove; `mutex_` is taken inside `mount` and `unmount` for the short
// step alone. Keep that order, and do not call those two with `mutex_` held, as it is not
// recursive.
class AufsDriver : public NaiveDiffDriver, public DiffGetterDriver {
 public:
  AufsDriver(std::string home, std::string backing_fs, std::string mount_options)
      : home_(std::move(home)),
        backing_fs_(std::move(backing_fs)),
        mount_options_(std::move(mount_options)) {}

  std::string String() const override { return "aufs"; }
  std::vector<std::string> AdditionalImageStores() const override { return {}; }
  Result<std::map<std::string, std::string>> Metadata(const std::string&) override { return {}; }
  // The ancestor file decides whether a layer exists. Create writes it after the directories, and
  // Remove deletes it before them, so a half-made or half-removed layer does not count as one.
  bool Exists(const std::string& id) override { return Lexists(ancestorFile(id)).has_value(); }
  Result<bool> HasFiles(const std::string& id) override { return ::Exists(diffPath(id)).has_value(); }
  Result<std::vector<std::string>> ListLayers() override {
    return directory::Subdirectories(path::Join(home_, "diff"));
  }

  // Inside the class this name hides the type, which is why the other methods write `::Status`.
  StatusRows Status() override {
    const auto entries = ReadDirectory(path::Join(home_, "layers")).value_or(std::vector<DirectoryEntry>());
    // There is one ancestor file per layer, so this counts the layers. An unreadable directory
    // counts as 0.
    const auto files =
        std::ranges::count_if(entries, [](const DirectoryEntry& entry) { return entry.type != DT_DIR; });
    return {{"Root Dir", home_},
            {"Backing Filesystem", backing_fs_},
            {"Dirs", std::to_string(files)},
            {"Dirperm1 Supported", useDirperm() ? "true" : "false"}};
  }

  ::Status Cleanup() override {
    // Each before the walk enters it, which spares it the trees of the layers.
    TRY(directory::Walk(path::Join(home_, "mnt"), [this](const directory::Entry& entry) -> ::Status {
      // A failure is logged and the walk goes on, so that one busy union does not keep the others
      // mounted.
      const ::Status unmounted = entry.type == DT_DIR ? unmount(entry.path) : ::Status();
      if (!unmounted) LogDebug("aufs error unmounting {}: {}", entry.path, unmounted.error());
      return {};
    }));
    return mount::Unmount(home_);
  }

  // ---- Creating and removing ----

  ::Status Create(const std::string& id, const std::string& parent, const CreateOpts& options) override {
    if (!options.StorageOpt.empty()) return Errorf("--storage-opt is not supported for aufs");
    TRY(createDirsFor(id, parent));
    std::string ancestors;
    if (!parent.empty()) {
      // The parent goes first, followed by its own list, which keeps the nearest ancestor on top.
      // For a new layer 3 on layer 2, whose file holds "1\n0\n", the result is "2\n1\n0\n". The
      // whole chain is stored, so mounting needs to read one file only.
      ancestors = parent + "\n";
      const std::vector<std::string> older = TRY(getParentIDs(parent));
      for (const std::string& ancestor : older) ancestors += ancestor + "\n";
    }
    const auto file = TRY(CreateFile(ancestorFile(id)));
    TRY(file->Write(ancestors));
    return file->Close();
  }

  ::Status CreateReadWrite(const std::string& id, const std::string& parent,
                           const CreateOpts& options) override {
    return Create(id, parent, options);
  }

  ::Status CreateFromTemplate(const std::string& id, const std::string& template_id,
                              const idtools::IDMappings& template_mappings, const std::string& parent,
                              const idtools::IDMappings& parent_mappings, const CreateOpts& options,
                              bool read_write) override {
    return NaiveCreateFromTemplate(*this, id, template_id, template_mappings, parent, parent_mappings,
                                   options, read_write);
  }

  ::Status Remove(const std::string& id) override {
    // The ID becomes part of paths that are deleted below, so it is checked before it is used.
    TRY(CheckLayerID(id));
    const locker::Guard guard(locker_, id);
    // The order matters. While the union is mounted nothing is deleted, and a failure here leaves
    // the layer existing as before. Once the ancestor file is gone, a repeated call can still
    // finish the rest, since each step accepts that its object is missing.
    TRY(unmountPatiently(id));
    if (const std::string file = ancestorFile(id); unlink(file.c_str()) != 0 && errno != ENOENT) {
      return Errorf("removing layers dir for {}: {}", id, Wrap(MakeSystemError(errno, "remove", file)));
    }
    TRY(atomicRemove(diffPath(id)), "could not remove diff path for id {}", id);
    const ::Status removed = atomicRemove(mountpoint(id));
    if (removed) return {};
    // EBUSY gets a log line of its own, but the call fails in either case.
    if (system::IsEBUSY(removed.error())) {
      log(Level::kWarning, "error performing atomic remove due to EBUSY",
          {{"dir", mountpoint(id)}, {"error", removed.error().Message()}, {"layer", id}});
    }
    return Errorf("could not remove mountpoint for id {}: {}", id, Wrap(removed.error()));
  }

  // ---- Mounting ----

  Result<std::string> Get(const std::string& id, const MountOpts& options) override {
    const locker::Guard guard(locker_, id);
    const Result<std::vector<std::string>> lowers = getParentLayerPaths(id);
    // A layer without an ancestor file is treated like a base layer and gets its own directory.
    // Other read errors are returned, since a union without its lower layers would show the wrong
    // files.
    if (!lowers && !IsNotExist(lowers.error())) return lowers.error();
    if (!lowers || lowers->empty()) return diffPath(id);
    // After a failure the counter sees for itself that there is no holder.
    if (counter_.Increment(mountpoint(id)) == 1) TRY(mount(id, *lowers, options));
    return mountpoint(id);
  }

  ::Status Put(const std::string& id) override {
    const locker::Guard guard(locker_, id);
    // Nothing is ever mounted there for a base layer.
    if (counter_.Decrement(mountpoint(id)) > 0) return {};
    const ::Status unmounted = unmount(mountpoint(id));
    if (!unmounted) LogDebug("Failed to unmount {} aufs: {}", id, unmounted.error());
    return unmounted;
  }

  Result<directory::DiskUsage> ReadWriteDiskUsage(const std::string& id) override {
    // Get, Put and Remove take the same lock, so the union is not mounted or unmounted by them
    // during the count.
    const locker::Guard guard(locker_, id);
    return directory::Usage(knownParentIDs(id).empty() ? diffPath(id) : mountpoint(id));
  }

  // ---- Diffs: against the parent they are the layer's own directory ----

  Result<std::unique_ptr<Reader>> Diff(const DiffSides& sides) override {
    // The layer's own directory is the difference to its direct parent only. Any other pair has to
    // be compared file by file.
    if (!isParent(sides.ID, sides.Parent)) return NaiveDiffDriver::Diff(sides);
    // aufs keeps data of its own under the names of the first pattern.
    return archive::TarWithOptions(diffPath(sides.ID), {.ExcludePatterns = {".wh..wh.*", "!.wh..wh..opq"},
                                                        .UIDMaps = sides.Mappings.UIDs(),
                                                        .GIDMaps = sides.Mappings.GIDs(),
                                                        .Strict = true});
  }

  Result<int64_t> DiffSize(const DiffSides& sides) override {
    if (!isParent(sides.ID, sides.Parent)) return NaiveDiffDriver::DiffSize(sides);
    return TRY(directory::Usage(diffPath(sides.ID))).Size;
  }

  Result<std::vector<archive::Change>> Changes(const DiffSides& sides) override {
    if (!isParent(sides.ID, sides.Parent)) return NaiveDiffDriver::Changes(sides);
    // The lower directories are passed nearest first, as the ancestor file lists them.
    return archive::Changes(TRY(getParentLayerPaths(sides.ID)), diffPath(sides.ID));
  }

  Result<int64_t> ApplyDiff(const std::string& id, const std::string& parent,
                            const ApplyDiffOpts& options) override {
    if (!isParent(id, parent)) return NaiveDiffDriver::ApplyDiff(id, parent, options);
    TRY(chrootarchive::UntarUncompressed(
        options.Until, *options.Diff, diffPath(id),
        {.UIDMaps = options.Mappings.UIDs(), .GIDMaps = options.Mappings.GIDs()}));
    // Measured on the directory afterwards, so files that were there before the archive was
    // unpacked count too.
    return TRY(directory::Usage(diffPath(id))).Size;
  }

  bool AppliesOverParent() const override { return false; }

  Result<std::unique_ptr<FileGetCloser>> DiffGetter(const std::string& id) override {
    // Reads from the layer's own directory, so no union has to be mounted for it.
    return NewDirectoryFileGetter(diffPath(id));
  }

  ::Status UpdateLayerIDMap(const std::string&, const idtools::IDMappings&, const idtools::IDMappings&,
                            const std::string&) override {
    return Errorf("aufs doesn't support changing ID mappings");
  }

 private:
  std::string diffPath(const std::string& id) const { return path::Join(home_, "diff", id); }
  std::string mountpoint(const std::string& id) const { return path::Join(home_, "mnt", id); }
  std::string ancestorFile(const std::string& id) const { return path::Join(home_, "layers", id); }

  // Returns the ancestors in the order of the file, nearest first. An empty file gives an empty
  // list, which marks a base layer; a missing file is an error that callers tell apart with
  // IsNotExist.
  Result<std::vector<std::string>> getParentIDs(const std::string& id) const {
    const auto file = TRY(OpenFile(ancestorFile(id)));
    BufferedReader lines(*file, 4096);
    std::vector<std::string> ids;
    while (true) {
      std::string line = TRY(lines.ReadLine(64 << 10));
      // An empty string means the end of the file. A blank line still has its newline here, so it
      // does not end the loop and is dropped further down.
      if (line.empty()) return ids;
      if (line.ends_with('\n')) line.pop_back();
      if (line.ends_with('\r')) line.pop_back();
      if (!line.empty()) ids.push_back(std::move(line));
    }
  }

  // None when they cannot be read.
  std::vector<std::string> knownParentIDs(const std::string& id) const {
    return getParentIDs(id).value_or(std::vector<std::string>());
  }

  Result<std::vector<std::string>> getParentLayerPaths(const std::string& id) const {
    std::vector<std::string> paths = TRY(getParentIDs(id));
    // Rewritten in place, which keeps the order. The union depends on it, as the nearest layer
    // must win.
    for (std::string& ancestor : paths) ancestor = diffPath(ancestor);
    return paths;
  }

  // True for the nearest ancestor alone: with the list 2, 1, 0 it holds for "2" but not for "1" or
  // an empty parent. A layer with no known ancestors accepts any parent, since its directory is
  // all there is.
  bool isParent(const std::string& id, const std::string& parent) const {
    const std::vector<std::string> ancestors = knownParentIDs(id);
    return ancestors.empty() || ancestors.front() == parent;
  }

  ::Status createDirsFor(const std::string& id, const std::string& parent) const {
    for (const char* kind : {"mnt", "diff"}) {
      system::StatT model{.mode = 0555};
      // Mode and owner come from the parent's directory of the same kind, so the root of the tree
      // looks the same in each layer above. A base layer starts with 0555. If the parent's
      // directory is missing, Create fails before the ancestor file is written.
      if (!parent.empty()) model = TRY(system::Stat(path::Join(home_, kind, parent)));
      TRY(MakeRoot(path::Join(home_, kind, id), model.mode, {model.uid, model.gid}));
    }
    return {};
  }

  ::Status mount(const std::string& id, const std::vector<std::string>& lowers, const MountOpts& options) {
    const std::lock_guard lock(mutex_);
    const std::string target = mountpoint(id);
    // A union that is already there is kept, since a second mount would be stacked on the first
    // and outlast one unmount.
    if (TRY(Mounted(FsMagic::kAufs, target))) return {};
    // Options of the call replace those of the driver and are not added to them: {"a", "b"} gives
    // "a,b".
    const std::string text = options.Options.empty() ? mount_options_ : Join(options.Options, ",");
    TRY(aufsMount(diffPath(id), lowers, target, text, options.MountLabel), "creating aufs mount to {}",
        target);
    return {};
  }

  ::Status unmount(const std::string& target) {
    const std::lock_guard lock(mutex_);
    // No union at the target means success, which lets Put, Remove and Cleanup call this without
    // knowing whether there was one.
    return TRY(Mounted(FsMagic::kAufs, target)) ? Unmount(target) : ::Status();
  }

  ::Status unmountPatiently(const std::string& id) {
    constexpr int kRetries = 5;
    const std::string target = mountpoint(id);
    // Six attempts with five pauses of 100 ms between them, so a busy union holds up the caller
    // for at least half a second. `mutex_` is free during the pauses; the lock on the ID, taken by
    // Remove, is not.
    for (int retries = 0;; ++retries) {
      const ::Status unmounted = unmount(target);
      // If the mountpoint is gone there is nothing left to unmount, and the removal can go on.
      if (unmounted || IsNotExist(unmounted.error())) return {};
      if (!system::IsEBUSY(unmounted.error()))
        return Errorf("aufs: unmount error: {}: {}", target, Wrap(unmounted.error()));
      if (retries == kRetries)
        return Errorf("aufs: unmount error after retries: {}: {}", target, Wrap(unmounted.error()));
      log(Level::kWarning, fmt::format("unmount failed due to EBUSY: retry count: {}", retries + 1),
          {{"layer", id}});
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
  }

  const std::string home_, backing_fs_, mount_options_;
  locker::Locker locker_;  // by ID, around all that counts, mounts or removes
  RefCounter counter_{FsChecker(FsMagic::kAufs)};
  std::mutex mutex_;  // one mount or unmount at a time, with the test before it
};

// The mount options.
Result<std::string> parseOptions(const std::vector<std::string>& options) {
  std::string mount_options;
  for (const std::string& option : options) {
    const auto [key, value] = TRY(ParseKeyValueOpt(option));
    // Keys are compared without regard to case, and an unknown one stops the start. If the option
    // is given twice, the last value wins.
    if (ToLower(key) != "aufs.mountopt") return Errorf("option {} not supported", option);
    mount_options = value;
  }
  return mount_options;
}

}  // namespace

Result<std::shared_ptr<Driver>> Init(const std::string& home, const Options& options) {
  if (!supportsAufs()) return Errorf("kernel does not support aufs: {}", Wrap(ErrDriverNotSupported));
  const FsMagic magic = TRY(GetFSMagic(home));
  const std::string backing_fs(FsName(magic).value_or("<unknown>"));
  // Refused before anything is created or mounted in the home.
  if (magic == FsMagic::kAufs || magic == FsMagic::kBtrfs || magic == FsMagic::kEcryptfs) {
    LogError("AUFS is not supported over {}", backing_fs);
    return Errorf("aufs is not supported over {}: {}", Quote(backing_fs), Wrap(ErrBackingFSUnsupported));
  }
  const std::string mount_options = TRY(parseOptions(options.DriverOptions));

  TRY(MkdirAll(home, 0700));
  // The home must exist before it can become a mount, and it is made private before any union is
  // mounted below it.
  TRY(mount::MakePrivate(home));
  for (const char* kind : {"mnt", "diff", "layers"}) TRY(MkdirAll(path::Join(home, kind), 0700));
  // Done before the driver exists, so none of its methods can be at work on these directories.
  // "layers" is left out because it holds plain files, which are removed in one step.
  for (const char* kind : {"mnt", "diff"}) finishRemovals(path::Join(home, kind));
  return std::make_shared<AufsDriver>(home, backing_fs, mount_options);
}

}  // namespace storage::drivers::aufs
