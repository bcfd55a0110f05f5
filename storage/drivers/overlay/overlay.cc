/*
 * Opens the overlay driver and answers questions about its layers. Init parses the options,
 * identifies the file system under the home, creates the directories and then decides between the
 * kernel's overlay and a mount program; metacopy and the way of diffing are settled after that
 * choice because they depend on it. The results go as a Layout, overlayOptions and hostFacts into
 * the Driver, whose methods read them and leave paths and lower chains to the Layout.
 */
#include "storage/drivers/overlay/overlay.h"

#include <algorithm>

#include "base/file.h"
#include "base/log.h"
#include "base/path.h"
#include "base/process.h"
#include "base/text.h"
#include "storage/drivers/overlay/additional.h"
#include "storage/drivers/overlay/driver.h"
#include "storage/drivers/overlay/files.h"
#include "storage/drivers/overlay/plyfs.h"
#include "storage/mount/mount.h"
#include "storage/unshare/unshare.h"

namespace storage::drivers::overlay {

// ---- The start ----

namespace {

// Their servers know nothing of this host's user namespaces.
bool isNetworkFileSystem(FsMagic magic) {
  static constexpr uint32_t kMagics[] = {
      0x517B,      // SMB
      0xFE534D42,  // SMB2
      0xFF534D42,  // CIFS
      0x564C,      // NCP
      0x6969,      // NFS
      0x6E667364,  // the NFS server's control files
      0x00C36400,  // Ceph
      0x013111A8,  // IBRIX
      0x0BD00BD0,  // Lustre
      0x47504653,  // GPFS
      0x5346414F,  // OpenAFS
      0x6B414653,  // the kernel's AFS
      0x61636673,  // ACFS
      0x7461636F,  // OCFS2
      0x786F4256,  // shared folders of virtual machines,
      0x7C7C6673,  // of two kinds
      0xA501FCF5,  // VxFS
      0xAAD7AAEA,  // PanFS
      0xBEEFDEAD,  // StorNext
  };
  return std::ranges::count(kMagics, static_cast<uint32_t>(magic)) > 0;
}

// The link directory lies inside its home, so one call makes both. A separate image home gets
// links of its own and belongs to 0:0, and the run home is closed to other users.
Status makeHomes(const Layout& layout) {
  TRY(MkdirAll(path::Join(layout.Home(), kLinkDirectory), 0755));
  if (layout.ImageHome() != layout.Home()) {
    TRY(idtools::MkdirAllAs(path::Join(layout.ImageHome(), kLinkDirectory), 0755, {0, 0}));
  }
  return MkdirAll(layout.RunHome(), 0700);
}

// Changes `options` in place, so that a mask forced here reaches the Driver. A configured mask
// wins over the forced 0700, and the marker is written whether or not a mask was forced.
Status prepareMountProgram(const std::string& home, FsMagic magic, overlayOptions& options) {
  if (unshare::IsRootless() && isNetworkFileSystem(magic) && !options.forceMask) {
    options.forceMask = 0700;
    LogWarning(
        "Network file system detected as backing store.  Enforcing overlay option `force_mask=\"{:o}\"`.  "
        "Add it to storage.conf to silence this warning",
        *options.forceMask);
  }
  return writeText(path::Join(home, kMountProgramMarker), "true", 0600);
}

// Judges by the magic number alone, without a test mount. Both refusals wrap
// ErrBackingFSUnsupported, which callers can ask for with Is; `name` serves only the message, so
// NeedsMountProgram passes an empty one.
Status checkBackingFs(FsMagic magic, std::string_view name) {
  if (magic == FsMagic::kEcryptfs || magic == FsMagic::kAufs || magic == FsMagic::kOverlay) {
    return Errorf("'overlay' is not supported over {}, a mount_program is required: {}", name,
                  Wrap(ErrBackingFSUnsupported));
  }
  if (unshare::IsRootless() && isNetworkFileSystem(magic)) {
    return Errorf(
        "a network file system with user namespaces is not supported.  Please use a mount_program: {}",
        Wrap(ErrBackingFSUnsupported));
  }
  return {};
}

Status checkPlyfs(const Features& features) {
  if (unshare::IsRootless()) return Errorf("plyfs is not supported in user namespaces");
  TRY(features.supportsDataOnlyLayersCached(), "plyfs is not supported on this kernel");
  if (!getPlyFsHelper()) return Errorf("plyfs helper program not found: {}", Wrap(getPlyFsHelper().error()));
  return {};
}

// Having no quotas is a failure only when limits are configured.
Result<std::unique_ptr<quota::Control>> openQuotas(const std::string& home, std::string_view backing_fs,
                                                   const quota::Quota& limits) {
  const bool needed = limits.Size > 0 || limits.Inodes > 0;
  // The name is checked first, so NewControl is called on XFS alone. On tmpfs, size=1m is an
  // error, while no limits give a null control, which the Driver takes as having no quotas.
  if (backing_fs != "xfs") {
    if (!needed) return nullptr;
    return Errorf("storage option overlay.size and overlay.inodes only supported for backingFS XFS. Found {}",
                  backing_fs);
  }
  auto control = quota::NewControl(home);
  if (control) return control;
  if (!needed) return nullptr;
  return Errorf(
      "storage options overlay.size and overlay.inodes not supported. Filesystem does not support Project "
      "Quota: {}",
      Wrap(control.error()));
}

}  // namespace

// The graph root may not exist yet, so the walk goes up to its nearest existing ancestor and ends
// at the root, which is its own parent. If the file system cannot be identified, the answer is
// false.
bool NeedsMountProgram(std::string graph_root) {
  while (!Exists(graph_root) && graph_root != path::Dir(graph_root)) graph_root = path::Dir(graph_root);
  const Result<FsMagic> magic = GetFSMagic(path::Join(graph_root, kDriverName));
  return magic && !checkBackingFs(*magic, "");
}

// The order counts: options are parsed before anything is created, the directories exist before
// the probes use them, and the home becomes a mount point only after the checks that can refuse
// it.
Result<std::shared_ptr<drivers::Driver>> Init(const std::string& home, const Options& store) {
  overlayOptions options = TRY(parseOptions(store.DriverOptions));
  const FsMagic magic = TRY(GetFSMagic(home));
  hostFacts host{.backingFs = std::string(FsName(magic).value_or("<unknown>"))};
  Layout layout(home, path::Join(store.RunRoot, path::Base(home)), store.ImageStore, options.imageStores);
  TRY(makeHomes(layout));

  Features features(layout.Home(), layout.RunHome());
  // Where the file system says it all, a test would only add an error line.
  Status suitable = checkBackingFs(magic, host.backingFs);
  // A configured program skips this question. Otherwise the kernel is tested only on a suitable
  // file system, and if either fails, tressfs is looked up in PATH. If it is not found, the option
  // stays empty and the steps below report why the kernel's overlay cannot be used.
  if (options.mountProgram.empty() && !(suitable && TRY(features.SupportsNativeOverlay(host.backingFs)))) {
    options.mountProgram = LookPath("tressfs").value_or("");
  }
  const bool by_kernel = options.mountProgram.empty();
  TRY(by_kernel ? suitable : prepareMountProgram(home, magic, options));
  if (options.usePlyfs) TRY(checkPlyfs(features));
  if (by_kernel) {
    host.supportsDType = TRY(features.checkAndRecordOverlaySupport(host.backingFs));
    host.usingMetacopy = TRY(features.checkMetacopy(options.mountOptions));
  }
  host.quotaCtl = TRY(openQuotas(layout.Home(), host.backingFs, options.quota));

  // Else the mounts of layers would spread to other mount namespaces, and keep their directories busy.
  if (!options.skipMountHome) TRY(mount::MakePrivate(home));
  // The upper directory can be read as the diff only if three things hold. Their order spares the
  // native test when a mount program or plyfs has already settled the matter.
  host.useNaiveDiff = !by_kernel || options.usePlyfs || !features.checkNativeDiff(options.mountOptions);
  LogDebug("backingFs={}, projectQuotaSupported={}, useNativeDiff={}, usingMetacopy={}", host.backingFs,
           host.quotaCtl != nullptr, !host.useNaiveDiff, host.usingMetacopy);
  return std::make_shared<Driver>(std::move(layout), std::move(options), std::move(host));
}

// The parameters are moved from, so mounter_ and staging_ are built from the members. Members are
// initialized in the order of their declaration, which must therefore put layout_, options_ and
// host_ before these two.
Driver::Driver(Layout layout, overlayOptions options, hostFacts host)
    : layout_(std::move(layout)),
      options_(std::move(options)),
      host_(std::move(host)),
      mounter_(layout_, options_, host_.usingMetacopy),
      staging_(path::Join(layout_.ImageHome(), kStagingDirectory)) {}

// When pruning answers true, somebody else still holds a staging directory. The home then stays
// mounted, since they work below it, and the call still succeeds.
Status Driver::Cleanup() {
  if (staging_.pruneStagingDirectories()) return {};
  return mount::Unmount(layout_.Home());
}

// ---- Questions ----

StatusRows Driver::Status() {
  return {{"Backing Filesystem", host_.backingFs},
          {"Supports d_type", fmt::to_string(host_.supportsDType)},
          {"Native Overlay Diff", fmt::to_string(!host_.useNaiveDiff)},
          {"Using metacopy", fmt::to_string(host_.usingMetacopy)},
          {"Supports shifting", fmt::to_string(SupportsShifting())},
          {"Supports volatile", fmt::to_string(mounter_.getSupportsVolatile().value_or(false))}};
}

bool Driver::Exists(const std::string& id) { return ::Exists(layout_.dir2(id).path).has_value(); }

Result<bool> Driver::HasFiles(const std::string& id) {
  const layerDirectory layer = layout_.dir2(id);
  if (!TRY(isThere(layer / "diff"))) return false;
  const std::vector<std::string> lowers = TRY(readLowers(layer));
  // The small files are written first and, like the layer's own, never synced: where one is empty after a
  // loss of power, so are those. Whoever needs a whole chain asks for each of its layers.
  if (readText(layer / "link").value_or("-").empty() || std::ranges::count(lowers, "") > 0) return false;
  const auto all_there = [&]() -> Result<bool> {
    for (const std::string& lower : lowers) {
      if (!TRY(isThere(layout_.dir2(lower).path))) return false;
    }
    return true;
  };
  if (TRY(all_there())) return true;
  std::ignore = layout_.recreateSymlinks(/*files=*/false);  // what it cannot mend is still missing
  return all_there();
}

// An unknown layer fails at Exists. "LowerDir" is present only when there are lower layers, which
// are joined topmost first.
Result<std::map<std::string, std::string>> Driver::Metadata(const std::string& id) {
  const layerDirectory layer = layout_.dir2(id);
  TRY(::Exists(layer.path));
  std::map<std::string, std::string> metadata = {
      {"WorkDir", layer / "work"}, {"MergedDir", layer.Merged()}, {"UpperDir", layer / "diff"}};
  const std::vector<std::string> lowers = TRY(layout_.getLowerDirs(id));
  if (!lowers.empty()) metadata["LowerDir"] = Join(lowers, ":");
  return metadata;
}

Result<directory::DiskUsage> Driver::ReadWriteDiskUsage(const std::string& id) {
  const layerDirectory layer = layout_.dir2(id);
  return host_.quotaCtl ? host_.quotaCtl->GetDiskUsage(layer.path) : directory::Usage(layer / "diff");
}

Result<std::unique_ptr<AdditionalLayer>> Driver::LookupAdditionalLayer(const digest::Digest& toc,
                                                                       const std::string& image_reference) {
  return useAdditionalLayer(TRY(getAdditionalLayerPath(options_.layerStores, toc, image_reference)), *this,
                            layout_);
}

// The path is read from the layer's own directory, so this finds a layer that was already created
// from a store, without a search of the configured stores.
Result<std::unique_ptr<AdditionalLayer>> Driver::LookupAdditionalLayerByID(const std::string& id) {
  return useAdditionalLayer(TRY(getAdditionalLayerPathByID(layout_.dir2(id))), *this, layout_);
}

}  // namespace storage::drivers::overlay
