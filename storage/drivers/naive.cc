/*
 * Supplies diffs, lists of changes, sizes, unpacking and new owners for drivers that can mount a
 * layer, by walking the mounted trees. Each of these methods holds its layer through a
 * MountedLayer, which pairs one Get with one Put. On success they release it by hand, so that a
 * failed unmount reaches the caller; on an early return the destructor does it and can just log.
 * Diff instead hands its hold to the stream it returns. The rest serves templates and drivers that
 * keep layers as directories.
 */
#include "storage/drivers/naive.h"

#include <chrono>
#include <optional>
#include <thread>

#include "base/file.h"
#include "base/log.h"
#include "base/path.h"
#include "base/text.h"
#include "storage/archive/diff.h"
#include "storage/chrootarchive/chrootarchive.h"
#include "storage/drivers/chown.h"
#include "storage/system/system.h"

namespace storage::drivers {

// ---- Holding a layer ----

Result<MountedLayer> MountedLayer::Get(ProtoDriver& driver, const std::string& id, const MountOpts& options) {
  // If this fails there is no MountedLayer yet, and so no Put follows.
  std::string path = TRY(driver.Get(id, options));
  return MountedLayer(driver, id, std::move(path));
}

MountedLayer::MountedLayer(ProtoDriver& driver, std::string id, std::string path)
    : driver_(&driver), id_(std::move(id)), path_(std::move(path)) {}

// The source is left without a driver, so its destructor does not put the layer back a second
// time.
MountedLayer::MountedLayer(MountedLayer&& other) noexcept
    : driver_(std::exchange(other.driver_, nullptr)),
      id_(std::move(other.id_)),
      path_(std::move(other.path_)) {}

MountedLayer::~MountedLayer() {
  if (const Status released = Release(); !released) LogError("{}", released.error());
}

Status MountedLayer::Release() {
  // The pointer is cleared before Put runs. Whether that works or fails, a later Release or the
  // destructor does nothing, and a failed Put is not repeated.
  if (driver_) TRY(std::exchange(driver_, nullptr)->Put(id_), "unmounting layer {}", id_);
  return {};
}

// ---- Diffs ----

namespace {

using Clock = std::chrono::system_clock;

// The archive of a layer, which it holds until the end.
class DiffStream : public Reader {
 public:
  // The default is the start of the clock's epoch, long past, so the destructor does not sleep.
  DiffStream(MountedLayer layer, std::unique_ptr<Reader> archive, Clock::time_point linger_until = {})
      : layer_(std::move(layer)), archive_(std::move(archive)), linger_until_(linger_until) {}

  ~DiffStream() override {
    // The archive goes first, since files it still has open would keep the mount busy. Dropping
    // the layer then unmounts it, unless Read has done so at the end.
    archive_.reset();
    layer_.reset();
    // Never for longer than a second, whatever was done to the clock.
    std::this_thread::sleep_for(
        std::min<Clock::duration>(linger_until_ - Clock::now(), std::chrono::seconds(1)));
  }

  Result<size_t> Read(std::span<char> buffer) override {
    if (archive_) {
      // An error leaves here with the archive and the layer still held. A size of 0 is the end,
      // where both are let go and the outcome is kept.
      if (const size_t size = TRY(archive_->Read(buffer)); size > 0) return size;
      archive_.reset();
      released_ = layer_->Release();
    }
    // Takes the place of the end of the stream, so a reader does not mistake the diff for
    // complete. Later reads return the same error.
    if (!released_) return released_.error();
    return 0;
  }

 private:
  // Optional, so that the destructor can release it before it sleeps.
  std::optional<MountedLayer> layer_;
  std::unique_ptr<Reader> archive_;  // null at the end
  const Clock::time_point linger_until_;
  Status released_;
};

// The mount in which a layer's files have the host's IDs of its mappings.
MountOpts mountOf(const auto& layer) {
  if (!layer.Shifted) return {.MountLabel = layer.MountLabel};
  return {.MountLabel = layer.MountLabel, .UidMaps = layer.Mappings.UIDs(), .GidMaps = layer.Mappings.GIDs()};
}

// Some layers can be mounted in no other way.
MountOpts readOnly(MountOpts options) {
  // Replaces the list of options rather than adding to it.
  options.Options = {"ro"};
  return options;
}

Result<std::vector<archive::Change>> compareWithParent(ProtoDriver& driver, const MountedLayer& layer,
                                                       const DiffSides& sides) {
  if (sides.Parent.empty())
    return archive::ChangesDirs(layer.Path(), sides.Mappings, "", sides.ParentMappings);
  MountedLayer parent =
      TRY(MountedLayer::Get(driver, sides.Parent, readOnly({.MountLabel = sides.MountLabel})));
  auto changes = TRY(archive::ChangesDirs(layer.Path(), sides.Mappings, parent.Path(), sides.ParentMappings));
  // Released by hand, so that a failure to unmount the parent fails the comparison too.
  TRY(parent.Release());
  return changes;
}

}  // namespace

Result<std::unique_ptr<Reader>> NaiveDiffDriver::Diff(const DiffSides& sides) {
  // Taken before the layer is looked at. For a diff begun at 5.3 s this is 6 s: a stream closed at
  // 5.5 s waits half a second, one closed at 8 s not at all. Changes made after closing thus get a
  // later time even where whole seconds are compared.
  const auto next_second = std::chrono::floor<std::chrono::seconds>(Clock::now()) + std::chrono::seconds(1);
  MountedLayer layer = TRY(MountedLayer::Get(*this, sides.ID, readOnly(mountOf(sides))));
  const idtools::IDMapList &uids = sides.Mappings.UIDs(), &gids = sides.Mappings.GIDs();
  if (sides.Parent.empty()) {
    auto whole =
        TRY(archive::TarWithOptions(layer.Path(), {.UIDMaps = uids, .GIDMaps = gids, .Strict = true}));
    // Nothing was compared with a parent, so this stream does not linger.
    return std::make_unique<DiffStream>(std::move(layer), std::move(whole));
  }
  auto changes = TRY(compareWithParent(*this, layer, sides));
  auto changed = archive::ExportChanges(layer.Path(), std::move(changes), uids, gids);
  // Moving the layer passes on the hold without unmounting, so the path given to the archive stays
  // valid.
  return std::make_unique<DiffStream>(std::move(layer), std::move(changed), next_second);
}

Result<std::vector<archive::Change>> NaiveDiffDriver::Changes(const DiffSides& sides) {
  MountedLayer layer = TRY(MountedLayer::Get(*this, sides.ID, readOnly(mountOf(sides))));
  auto changes = TRY(compareWithParent(*this, layer, sides));
  TRY(layer.Release());
  return changes;
}

Result<int64_t> NaiveDiffDriver::DiffSize(const DiffSides& sides) {
  MountedLayer layer = TRY(MountedLayer::Get(*this, sides.ID, readOnly(mountOf(sides))));
  const int64_t size = archive::ChangesSize(layer.Path(), TRY(compareWithParent(*this, layer, sides)));
  TRY(layer.Release());
  return size;
}

// The parent is not needed: the stream is unpacked into the mounted layer, which Create has
// already based on it.
Result<int64_t> NaiveDiffDriver::ApplyDiff(const std::string& id, const std::string&,
                                           const ApplyDiffOpts& options) {
  MountedLayer layer = TRY(MountedLayer::Get(*this, id, mountOf(options)));
  archive::TarOptions tar_options = chrootarchive::DefaultOptions();
  tar_options.UIDMaps = options.Mappings.UIDs();
  tar_options.GIDMaps = options.Mappings.GIDs();
  tar_options.IgnoreChownErrors = options.IgnoreChownErrors;

  const auto start = std::chrono::steady_clock::now();
  LogDebug("Start untar layer");
  const Result<int64_t> size =
      chrootarchive::ApplyUncompressedLayer(options.Until, layer.Path(), *options.Diff, tar_options);
  // The destructor unmounts the layer here, and a failure of that is logged and does not replace
  // this error.
  if (!size) {
    LogError("While applying layer: {}", size.error());
    return size;
  }
  LogDebug("Untar time: {}s",
           std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
  // The size is returned only if the unmount works too.
  TRY(layer.Release());
  return size;
}

// ---- Owners and templates ----

Status NaiveDiffDriver::UpdateLayerIDMap(const std::string& id, const idtools::IDMappings& to_container,
                                         const idtools::IDMappings& to_host, const std::string& mount_label) {
  MountedLayer layer = TRY(MountedLayer::Get(*this, id, {.MountLabel = mount_label}));
  TRY(ChownPathByMaps(layer.Path(), to_container, to_host));
  return layer.Release();
}

// Builds the new layer on the given parent and replays the template's difference from that same
// parent, so both end up with the same content. If the replay fails, the half-filled layer is
// removed.
Status NaiveCreateFromTemplate(Driver& driver, const std::string& id, const std::string& template_id,
                               const idtools::IDMappings& template_mappings, const std::string& parent,
                               const idtools::IDMappings& parent_mappings, const CreateOpts& options,
                               bool read_write) {
  // A failure here returns before the clean-up below, so a layer that was not created by this call
  // is not removed.
  TRY(read_write ? driver.CreateReadWrite(id, parent, options) : driver.Create(id, parent, options));
  // The inner function gathers either failure in one place. On leaving it the diff is destroyed,
  // which releases the template before any removal.
  const Status filled = [&]() -> Status {
    const auto diff =
        TRY(driver.Diff({template_id, template_mappings, parent, parent_mappings, options.MountLabel}));
    TRY(driver.ApplyDiff(
        id, parent, {.Diff = diff.get(), .Mappings = template_mappings, .MountLabel = options.MountLabel}));
    return {};
  }();
  if (filled) return {};
  if (const Status removed = driver.Remove(id); !removed)
    LogError("Removing layer {}: {}", Quote(id), removed.error());
  // The first error is the one returned; a failed removal is just logged.
  return filled;
}

// ---- Layers as directories ----

Status CheckLayerID(const std::string& id) {
  // Judges the last component: "a/.." yields "..", which joined to a directory would name its
  // parent instead of a layer.
  const std::string name = path::Base(id);
  if (name == "." || name == ".." || name == "/") return Errorf("invalid layer ID {}", Quote(id));
  return {};
}

Status MakeRoot(const std::string& path, mode_t mode, const idtools::IDPair& owner) {
  TRY(idtools::MkdirAs(path, mode, owner));
  // mkdir is subject to the umask, chmod is not: 0555 under 077 would otherwise end up as 0500.
  return system::Chmod(path, mode);
}

namespace {

class DirectoryFileGetter : public FileGetCloser {
 public:
  explicit DirectoryFileGetter(Fd root) : root_(std::move(root)) {}
  Result<std::unique_ptr<Reader>> Get(const std::string& path) override {
    // Looked up from the open descriptor, so the getter stays with its directory even if that is
    // renamed.
    Fd file = TRY(OpenRegularInRoot(root_.Get(), path));
    return std::make_unique<FileReader>(std::move(file), path);
  }

 private:
  const Fd root_;
};

}  // namespace

Result<std::unique_ptr<FileGetCloser>> NewDirectoryFileGetter(const std::string& directory) {
  // O_PATH gives a handle for lookups without opening the directory for reading, and O_DIRECTORY
  // makes any other kind of file fail here.
  return std::make_unique<DirectoryFileGetter>(TRY(Open(directory, O_PATH | O_DIRECTORY)));
}

}  // namespace storage::drivers
