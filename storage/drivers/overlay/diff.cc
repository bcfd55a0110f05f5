// A layer's content as a whole. Its "diff" directory already is the difference to the layer directly below,
// so between these two nothing is mounted or compared: a tar stream is extracted into it, or made of it. For
// any other pair, and where the kernel leaves more in an upper directory than files and whiteouts, the naive
// diff takes over.
#include "base/file.h"
#include "base/log.h"
#include "base/path.h"
#include "storage/chrootarchive/chrootarchive.h"
#include "storage/drivers/chown.h"
#include "storage/drivers/overlay/additional.h"
#include "storage/drivers/overlay/driver.h"
#include "storage/drivers/overlay/files.h"
#include "storage/drivers/overlay/plyfs.h"
#include "storage/system/system.h"
#include "storage/unshare/unshare.h"

namespace storage::drivers::overlay {

archive::TarOptions Driver::tarOptions(const idtools::IDMappings& mappings) const {
  using archive::WhiteoutFormat;
  return {.UIDMaps = mappings.UIDs(),
          .GIDMaps = mappings.GIDs(),
          .IgnoreChownErrors = options_.ignoreChownErrors,
          .WhiteoutFormat = options_.mountProgram.empty() ? WhiteoutFormat::kOverlay : WhiteoutFormat::kAufs,
          .InUserNS = unshare::IsRootless(),
          .ForceMask = options_.forceMask};
}

// ---- Tar streams ----

Result<int64_t> Driver::ApplyDiff(const std::string& id, const std::string& parent,
                                  const ApplyDiffOpts& options) {
  if (!layout_.isParent(id, parent)) {
    ApplyDiffOpts naive = options;
    naive.IgnoreChownErrors |= options_.ignoreChownErrors;
    if (options_.forceMask) naive.ForceMask = options_.forceMask;
    return NaiveDiffDriver::ApplyDiff(id, parent, naive);
  }
  const std::string diff = TRY(getDiffPath(layout_.ownDir(id)));
  LogDebug("Applying tar in {}", diff);
  // A mount program shifts the owners of the upper directory too; the kernel only those of the lower ones.
  const bool as_given = options.Shifted && !options_.mountProgram.empty();
  const archive::TarOptions tar = tarOptions(as_given ? idtools::IDMappings() : options.Mappings);
  TRY(chrootarchive::UntarUncompressed(options.Until, *options.Diff, diff, tar));
  return TRY(directory::Usage(diff)).Size;
}

Result<int64_t> Driver::DiffSize(const DiffSides& sides) {
  if (!layout_.isParent(sides.ID, sides.Parent)) return NaiveDiffDriver::DiffSize(sides);
  return TRY(directory::Usage(TRY(DifferTarget(sides.ID)))).Size;
}

// Whether the layer's "diff" is the whole difference. Never with an image in the chain, which may have been
// made under other options: its "diff" is no tree, and whatever lies above it is mounted with metacopy.
bool Driver::diffTellsAll(const DiffSides& sides) const {
  if (host_.useNaiveDiff || !layout_.isParent(sides.ID, sides.Parent)) return false;
  const auto is_image = [this](const std::string& id) { return Lexists(getPlyfsData(layout_.dir2(id))); };
  for (const std::string& lower : layout_.getLowerDirs(sides.ID).value_or(std::vector<std::string>())) {
    if (is_image(layerOfLink(lower))) return false;
  }
  return !is_image(sides.ID);
}

Result<std::unique_ptr<Reader>> Driver::Diff(const DiffSides& sides) {
  if (!diffTellsAll(sides)) return NaiveDiffDriver::Diff(sides);
  archive::TarOptions options = tarOptions(sides.Mappings);
  options.WhiteoutData = TRY(layout_.getLowerDiffPaths(sides.ID));
  options.Strict = true;
  const std::string diff = TRY(DifferTarget(sides.ID));
  LogDebug("Tar with options on {}", diff);
  return archive::TarWithOptions(diff, std::move(options));
}

Result<std::vector<archive::Change>> Driver::Changes(const DiffSides& sides) {
  if (!diffTellsAll(sides)) return NaiveDiffDriver::Changes(sides);
  const std::string diff = TRY(DifferTarget(sides.ID), "failed to get diff path");
  const auto lowers = TRY(layout_.getLowerDiffPaths(sides.ID), "failed to get lower diff path");
  return TRY(archive::OverlayChanges(lowers, diff), "computing changes");
}

// ---- Trees that a differ writes ----

namespace {

// An image that does not describe the layer's "diff" would make the layer unreadable, so it goes on a
// failure.
Status commitWithImage(const DriverWithDifferOutput& output, const layerDirectory& layer) {
  if (!output.Artifacts.TOC) return Errorf("invalid TOC type");
  const std::string image = getPlyfsData(layer);
  const bool had_image = TRY(isThere(image));
  Status committed = generatePlyFsBlob(output.Artifacts.FsVerityDigests, *output.Artifacts.TOC, image);
  if (committed) committed = replaceWithStaged(output.Target, layer / "diff");
  if (!committed && !had_image) (void)RemoveAll(image);
  return committed;
}

}  // namespace

Result<DriverWithDifferOutput> Driver::ApplyDiffWithDiffer(const std::string& id, const std::string&,
                                                           const ApplyDiffWithDifferOpts& options,
                                                           Differ& differ) {
  archive::TarOptions tar = tarOptions(options.Mappings);
  if (!tar.ForceMask) tar.ForceMask = options.ForceMask;
  const DifferOptions form = options_.usePlyfs
                                 ? DifferOptions{DifferOutputFormat::kFlat, DifferFsVerity::kIfSupported}
                                 : DifferOptions();
  const bool staged = id.empty();
  const std::string target =
      TRY(staged ? staging_.Begin(tar.ForceMask.value_or(0555)) : getDiffPath(layout_.ownDir(id)));

  LogDebug("Applying differ in {}", target);
  Result<DriverWithDifferOutput> output = differ.ApplyDiff(target, tar, form);
  if (output) output->Target = target;
  if (!output && staged) (void)staging_.Discard(target);  // what stays is pruned later
  return output;
}

Status Driver::ApplyDiffFromStagingDirectory(const std::string& id, const std::string& parent,
                                             const DriverWithDifferOutput& output,
                                             const ApplyDiffWithDifferOpts&) {
  const lockfile::Held held = TRY(staging_.Take(output.Target));
  const layerDirectory layer = layout_.ownDir(id);
  TRY(getDiffPath(layer));
  if (!options_.forceMask && !output.RootDirMode && !parent.empty()) {
    const system::StatT below = TRY(system::Stat(TRY(DifferTarget(parent))));
    TRY(system::Chmod(output.Target, below.mode & 07777));
  }
  TRY(options_.usePlyfs ? commitWithImage(output, layer) : replaceWithStaged(output.Target, layer / "diff"));
  releaseAdditionalLayerByID(layer.path);
  return {};
}

// ---- New owners ----

namespace {

// "diff" becomes "diff1", that one "diff2", and so on.
Status rotateUppers(const layerDirectory& layer) {
  int free = 0;
  while (Exists(layer / nameWithSuffix("diff", free))) ++free;
  for (; free > 0; --free) {
    TRY(renamePath(layer / nameWithSuffix("diff", free - 1), layer / nameWithSuffix("diff", free)));
  }
  return {};
}

}  // namespace

// The kernel copies up every file that gets another owner. These copies are no changes of the layer, so they
// are moved out of the way, to just below a new and empty "diff".
Status Driver::UpdateLayerIDMap(const std::string& id, const idtools::IDMappings& to_container,
                                const idtools::IDMappings& to_host, const std::string& mount_label) {
  const idtools::IDPair root = TRY(idtools::GetRootUIDGID(to_host.UIDs(), to_host.GIDs()));
  const std::string merged = TRY(mounter_.GetForReowning(id, mount_label));
  const ::Status changed = ChownPathByMaps(merged, to_container, to_host);
  const ::Status unmounted = Put(id);
  if (!changed && !unmounted) LogError("{}; unmounting {}: {}", changed.error(), id, unmounted.error());
  if (!changed) return changed;
  if (!unmounted) return unmounted;

  const layerDirectory layer = layout_.ownDir(id);
  const Result<system::StatT> diff = system::Stat(layer / "diff");
  const mode_t mode = options_.forceMask.value_or(diff ? diff->mode & 07777 : 0555);
  TRY(rotateUppers(layer));
  if (RemoveAll(layer / "work")) TRY(idtools::MkdirAs(layer / "work", 0555, root));
  return MakeRoot(layer / "diff", mode, root);
}

}  // namespace storage::drivers::overlay
