// A mount is made in one of three ways: by the kernel at once; through the helper of mountfrom.h when the
// names of the lower layers fill a page; or by the mount program. Before that, lower layers that are images
// are mounted, and those that shall show other owners are ID-mapped. The overlay keeps these mounts alive by
// itself, so they are all detached again before Get returns, and Put has only one mount to take down.
#include "storage/drivers/overlay/mounter.h"

#include <sys/mount.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <set>

#include "base/environment.h"
#include "base/file.h"
#include "base/log.h"
#include "base/path.h"
#include "base/process.h"
#include "base/text.h"
#include "storage/drivers/overlay/files.h"
#include "storage/drivers/overlay/mountfrom.h"
#include "storage/drivers/overlay/plyfs.h"
#include "storage/idmap/idmap.h"
#include "storage/label/label.h"
#include "storage/mount/mount.h"
#include "storage/system/kernel.h"
#include "storage/system/system.h"
#include "storage/unshare/unshare.h"

namespace storage::drivers::overlay {

namespace {

constexpr size_t kMaxDepth = 500;  // the kernel's limit
constexpr char kMetacopy[] = "metacopy=on";
constexpr char kRedirects[] = "redirect_dir=on";

bool has(const std::vector<std::string>& options, std::string_view option) {
  return std::find(options.begin(), options.end(), option) != options.end();
}

// The directory whose ID-mapped copy serves a lower directory. For a short link that is its store, so that
// the link still leads somewhere, and all layers of the store share one copy.
std::string getMappedMountRoot(const std::string& lower) {
  const std::string parent = path::Dir(lower);
  return path::Base(parent) == kLinkDirectory ? path::Dir(parent) : parent;
}

std::string mappingOption(std::string_view kind, const idtools::IDMapList& maps) {
  if (maps.size() == 1 && maps[0].Size == 1) return fmt::format("squash_to_{}={}", kind, maps[0].HostID);
  std::string option = fmt::format("{}mapping=", kind);
  for (const idtools::IDMap& map : maps)
    option += fmt::format(":{}:{}:{}", map.ContainerID, map.HostID, map.Size);
  return option;
}

}  // namespace

std::string optsAppendMappings(const std::string& options, const idtools::IDMapList& uids,
                               const idtools::IDMapList& gids) {
  if (uids.empty()) return options;
  return fmt::format("{},{},{}", options, mappingOption("uid", uids), mappingOption("gid", gids));
}

// ---- The directories of one mount ----

// With the mounts, and the user namespace, that exist only to give these directories to the kernel.
class Mounter::Stack {
 public:
  Stack(const Layout& layout, const layerDirectory& top, std::vector<std::string> mount_options,
        bool may_write)
      : layer(top),
        options(std::move(mount_options)),
        readWrite(may_write && !has(options, "ro")),
        layout_(layout),
        upper_(top / "diff") {}

  const layerDirectory layer;
  std::vector<std::string> options;
  const bool readWrite;

  // Finds all directories. `mapping`, if given, holds the owners under which the lower ones shall be seen.
  Status Gather(const MountOpts* mapping) {
    const std::vector<std::string> chain = TRY(readLowers(layer));
    if (chain.size() > kMaxDepth) return Errorf("max depth exceeded");
    if (mapping) userns_ = TRY(idmap::CreateUsernsProcess(mapping->UidMaps, mapping->GidMaps));

    addEarlierUppers(layer.path);
    if (!lowers_.empty()) noteMode(lowers_.front());
    if (const auto image = TRY(mountImage(layer, 0))) upper_ = *image;
    for (size_t i = 0; i < chain.size(); ++i) {
      if (!chain[i].empty()) TRY(addLower(chain[i], i + 1));
    }
    if (lowers_.empty()) lowers_.push_back(layer / "empty");
    if (!dataOnly_.empty()) options.insert(options.end(), {kMetacopy, kRedirects});
    return {};
  }

  // The upper directory becomes the root of the mount, so it must belong to the container's root.
  Status MakeDirectories(const idtools::IDPair& root, mode_t default_mode) const {
    const bool image = upper_ != layer / "diff";
    const Status made = layer.own && !image ? idtools::MkdirAllAs(upper_, mode_.value_or(default_mode), root)
                                            : Exists(upper_);
    if (!made && !(layer.inAdditionalStore && Exists(upper_))) return made;
    if (Exists(layer.Merged())) return {};
    return idtools::MkdirAllAs(layer.Merged(), 0700, root);
  }

  // Puts ID-mapped copies in the place of the lower directories, if Gather was asked for that.
  Status MapLowers() {
    if (!userns_) return {};
    TRY(MkdirAll(layer.mounts + "/mapped", 0700));
    std::map<std::string, std::string> copies;  // by their roots
    for (std::string& lower : lowers_) {
      if (mapped_.contains(lower)) continue;
      const std::string root = getMappedMountRoot(lower);
      const auto [copy, is_new] =
          copies.try_emplace(root, fmt::format("{}/mapped/{}", layer.mounts, copies.size()));
      if (is_new) {
        TRY(idmap::CreateIDMappedMount(root, copy->second, userns_->Id()), "create mapped mount for {} on {}",
            Quote(root), Quote(copy->second));
        mounts_.Add(copy->second);
      }
      lower.replace(0, root.size(), copy->second);  // as text: the rest may hold a ".."
    }
    return {};
  }

  // The mount data, with `directory` as the name of the layer's own. Read-only, the upper directory is just
  // the topmost of the lower ones.
  std::string Data(const std::string& directory, const std::string& mount_label) const {
    std::string lowers = Join(lowers_, ":");
    for (const std::string& data : dataOnly_) lowers += "::" + data;
    std::string text = readWrite
                           ? fmt::format("lowerdir={0},upperdir={1}/diff,workdir={1}/work", lowers, directory)
                           : fmt::format("lowerdir={}:{}", upper_, lowers);
    for (const std::string& option : options) text += "," + option;
    return label::FormatMountLabel(text, mount_label);
  }

 private:
  // "diff1", "diff2" ... of a layer. Its path is not cleaned: behind a short link, ".." is the layer's
  // directory.
  void addEarlierUppers(const std::string& directory) {
    for (int number = 1;; ++number) {
      const std::string earlier = directory + "/" + nameWithSuffix("diff", number);
      if (!Exists(earlier)) return;
      lowers_.push_back(earlier);
    }
  }

  // A missing upper directory is made with the mode of the nearest lower one.
  void noteMode(const std::string& lower) {
    if (mode_) return;
    if (const auto info = system::Stat(lower)) mode_ = info->mode & 07777;
  }

  Result<std::string> findLink(const std::string& name) const {
    const std::string link = layout_.dir2(name).path;
    if (TRY(isThere(link), "can't stat lower layer {}", Quote(link))) return link;
    LogWarning(
        "Can't stat lower layer {} because it does not exist. Going through storage to recreate the missing "
        "symlinks.",
        Quote(link));
    TRY(layout_.recreateSymlinks(), "recreating the missing symlinks");
    return link;
  }

  Status addLower(const std::string& name, size_t position) {
    const std::string link = TRY(findLink(name));
    noteMode(link);
    const layerDirectory lower = layout_.dir2(layerOfLink(TRY(readLink(link))));
    const std::optional<std::string> image = TRY(mountImage(lower, position));
    lowers_.push_back(image.value_or(link));
    if (!image) {
      addEarlierUppers(link + "/..");
    } else if (userns_) {
      TRY(idmap::CreateIDMappedMount(*image, *image, userns_->Id()), "create mapped mount for {}",
          Quote(*image));
      mounts_.Add(*image);
      mapped_.insert(*image);
    }
    return {};
  }

  // The mount point of the layer's image, if it has one. Its "diff" then only holds the contents of the
  // files.
  Result<std::optional<std::string>> mountImage(const layerDirectory& of, size_t position) {
    const std::string data = getPlyfsData(of);
    if (!TRY(isThere(data))) return std::nullopt;
    LogDebug("overlay: using plyfs blob {} for lower {}", data, path::Base(of.path));
    if (readWrite && position == 0) return Errorf("cannot mount a plyfs layer as writeable");
    const std::string target = fmt::format("{}/plyfs-layers/{}", layer.mounts, position);
    TRY(MkdirAll(target, 0700));
    TRY(mountPlyfsBlob(data, target));
    mounts_.Add(target);
    dataOnly_.push_back(TRY(getDiffPath(of)));
    return target;
  }

  const Layout& layout_;
  std::string upper_;
  std::vector<std::string> lowers_;  // the topmost first
  std::vector<std::string> dataOnly_;
  std::set<std::string> mapped_;  // lower directories that show the wanted owners already
  std::optional<mode_t> mode_;
  std::optional<idmap::UsernsProcess> userns_;
  temporaryMounts mounts_;
};

// ---- Mounting ----

Mounter::Mounter(const Layout& layout, const overlayOptions& options, bool using_metacopy)
    : layout_(layout),
      options_(options),
      features_(layout.Home(), layout.RunHome()),
      usingMetacopy_(using_metacopy),
      ctr_(FsChecker(options.mountProgram.empty() ? FsMagic::kOverlay : FsMagic::kFuse)) {}

bool Mounter::SupportsShifting() {
  if (Getenv("_VANTOR_OVERLAY_DISABLE_IDMAP") == "yes") return false;
  if (!options_.mountProgram.empty()) return true;
  const std::lock_guard lock(mutex_);
  if (!supportsIDMappedMounts_) {
    const Result<bool> checked = features_.checkAndRecordIDMappedSupport();
    if (!checked) LogDebug("Check for idmapped mounts support {}", checked.error());
    supportsIDMappedMounts_ = checked.value_or(false);
  }
  return *supportsIDMappedMounts_;
}

Result<bool> Mounter::getSupportsVolatile() {
  if (!options_.mountProgram.empty()) return true;
  const std::lock_guard lock(mutex_);
  if (!supportsVolatile_) supportsVolatile_ = TRY(features_.checkSupportVolatile());
  return *supportsVolatile_;
}

Result<std::string> Mounter::Get(const std::string& id, const MountOpts& options) {
  const layerDirectory layer = layout_.dir2(id);
  return get(layer, options, !layer.inAdditionalStore);
}

Result<std::string> Mounter::GetForReowning(const std::string& id, const std::string& mount_label) {
  return get(layout_.ownDir(id), {.MountLabel = mount_label, .DisableShifting = true}, true);
}

Result<std::string> Mounter::get(const layerDirectory& layer, const MountOpts& options, bool may_write) {
  TRY(Exists(layer.path));
  const bool shifting = !options.DisableShifting && !options.UidMaps.empty() && SupportsShifting();
  const bool id_mapped = shifting && !options.GidMaps.empty() && options_.mountProgram.empty();
  Stack stack(layout_, layer, chooseOptions(options.Options), may_write);
  TRY(stack.Gather(id_mapped ? &options : nullptr));
  const idtools::IDPair root = TRY(idtools::GetRootUIDGID(options.UidMaps, options.GidMaps));
  TRY(stack.MakeDirectories(root, options_.forceMask.value_or(0555)));

  const std::string merged = layer.Merged();
  if (ctr_.Increment(merged) > 1) return merged;
  const Status mounted = mountStack(stack, options, shifting);
  if (mounted) return merged;
  if (ctr_.Decrement(merged) <= 0) {
    const Status unmounted = system::Kernel::Current().Unmount(merged, 0);
    if (!unmounted && unmounted.error().Errno() != EINVAL)
      LogError("Unmounting {}: {}", merged, unmounted.error());
  }
  return mounted.error();
}

// The caller's options replace the configured ones, except for redirects and metacopy: upper directories that
// were written with them cannot be read without.
std::vector<std::string> Mounter::chooseOptions(const std::vector<std::string>& asked) const {
  const std::vector<std::string> configured =
      options_.mountOptions.empty() ? std::vector<std::string>() : Split(options_.mountOptions, ",");
  std::vector<std::string> chosen = asked.empty() ? configured : asked;
  if (has(configured, kRedirects) && !has(chosen, kRedirects)) chosen.insert(chosen.begin(), kRedirects);
  if (usingMetacopy_ && has(configured, kMetacopy) && !has(chosen, kMetacopy)) {
    LogDebug("Adding metacopy option, configured globally");
    chosen.push_back(kMetacopy);
  }
  if (usingMetacopy_ || std::erase(chosen, kMetacopy) == 0) return chosen;

  if (!options_.mountProgram.empty()) {
    LogDebug("Ignoring global metacopy option, the mount program doesn't support it");
    return chosen;
  }
  utsname kernel;
  logging::Log(unshare::IsRootless() ? logging::Level::kDebug : logging::Level::kWarning,
               "Ignoring global metacopy option, not supported with booted kernel{}",
               uname(&kernel) == 0 ? fmt::format(" {} {}", kernel.release, kernel.version) : "");
  return chosen;
}

Status Mounter::mountStack(Stack& stack, const MountOpts& options, bool shifting) {
  const layerDirectory& layer = stack.layer;
  const bool by_program = !options_.mountProgram.empty();
  if (!by_program && unshare::IsRootless()) stack.options.push_back("userxattr");
  if (options.Volatile && !has(stack.options, "volatile") && TRY(getSupportsVolatile())) {
    stack.options.push_back("volatile");
  }
  TRY(stack.MapLowers());
  // The kernel refuses a work directory with the mark of an earlier volatile mount.
  if (stack.readWrite) TRY(RemoveAll(path::Join(layer / "work", "work/incompat/volatile")));

  std::string whole = stack.Data(layer.path, options.MountLabel), target = layer.Merged();
  const bool by_helper = !by_program && whole.size() >= pageSize();
  if (by_helper && !layer.inAdditionalStore) {
    const std::string id = path::Base(layer.path);
    whole = stack.Data(id, options.MountLabel);
    target = id + "/merged";
  }
  LogDebug("overlay: mount_data={}", whole);
  const auto [flags, data] = mount::ParseOptions(whole);

  Status mounted;
  if (by_program) {
    mounted =
        runMountProgram(shifting ? optsAppendMappings(data, options.UidMaps, options.GidMaps) : data, target);
  } else if (by_helper) {
    mounted =
        mountOverlayFrom(layout_.Home(), {"overlay", target, "overlay", data, static_cast<uint32_t>(flags)});
  } else {
    mounted = system::Kernel::Current().Mount("overlay", target, "overlay", flags, data);
  }
  TRY(mounted, "creating overlay mount to {}, mount_data={}", target, Quote(whole));
  return {};
}

Status Mounter::runMountProgram(std::string data, const std::string& target) const {
  if (options_.forceMask) data += ",xattr_permissions=2";
  const std::string& program = options_.mountProgram;
  const Result<ProcessOutput> run = RunProcess(
      {}, {.program = program, .arguments = {program, "-o", data, target}, .directory = layout_.Home()});
  if (run && run->status) return {};
  return Errorf("using mount program {}: {}: {}", program,
                run && !run->err.empty() ? run->err : "<stderr empty>",
                Wrap(run ? run->status.error() : run.error()));
}

// ---- Unmounting ----

namespace {

// What a process that died in the middle of Get has left.
void detachMappedLowers(const layerDirectory& layer) {
  const std::string mapped = layer.mounts + "/mapped";
  for (const DirectoryEntry& entry : ReadDirectory(mapped).value_or(std::vector<DirectoryEntry>())) {
    (void)system::Kernel::Current().Unmount(path::Join(mapped, entry.name), MNT_DETACH);
  }
}

// Whether one of FUSE's own programs could unmount it. If not, what the mount program still holds is written.
bool unmountFuse(const std::string& merged) {
  for (const std::string program : {"fusermount3", "fusermount"}) {
    const Result<ProcessOutput> run =
        RunProcess({}, {.program = program, .arguments = {program, "-u", merged}});
    if (run && run->status) return true;
    const Error& cause = run ? run->status.error() : run.error();
    if (!cause.Is(ErrNotFound)) LogDebug("Error unmounting {} with {} - {}", merged, program, cause);
  }
  if (const Result<Fd> root = Open(merged, O_RDONLY | O_DIRECTORY); root && syncfs(root->Get()) != 0) {
    LogDebug("Error Syncfs({}) - {}", merged, ErrnoText(errno));
  }
  return false;
}

// Deleting a mount point also ends the copies of its mount that other mount namespaces have inherited. A
// rename does that without a moment in which there is no mount point.
Status renewMountPoint(const std::string& id, const layerDirectory& layer) {
  const std::string merged = layer.Merged(), fresh = layer / "merged.1";
  const system::StatT old = TRY(system::Stat(merged));
  TRY(idtools::MkdirAs(fresh, 0700, {old.uid, old.gid}));
  const Status replaced = renamePath(fresh, merged);
  if (replaced) return {};
  LogDebug("Failed to replace mountpoint {} overlay: {}: {}", id, merged, replaced.error());
  return Errorf("replacing mount point {}: {}", Quote(merged), Wrap(replaced.error()));
}

}  // namespace

Status Mounter::unmount(const std::string& id, const std::string& merged) const {
  if (!options_.mountProgram.empty() && unmountFuse(merged)) return {};
  const Status detached = system::Kernel::Current().Unmount(merged, MNT_DETACH);
  if (detached || IsNotExist(detached.error())) return {};
  LogDebug("Failed to unmount {} overlay: {} - {}", id, merged, detached.error());
  if (detached.error().Errno() == EINVAL) return {};  // it was not mounted
  return Errorf("unmounting {}: {}", Quote(merged), Wrap(detached.error()));
}

Status Mounter::Put(const std::string& id) {
  const layerDirectory layer = layout_.dir2(id);
  TRY(Exists(layer.path));
  if (ctr_.Decrement(layer.Merged()) > 0) return {};
  TRY(isThere(layer / "lower"));
  detachMappedLowers(layer);
  TRY(unmount(id, layer.Merged()));
  if (!layer.inAdditionalStore) return renewMountPoint(id, layer);
  const Status removed = RemoveAll(layer.mounts);
  if (!removed)
    LogWarning("Failed to remove mountpoint {} overlay: {}: {}", id, layer.Merged(), removed.error());
  return {};
}

}  // namespace storage::drivers::overlay
