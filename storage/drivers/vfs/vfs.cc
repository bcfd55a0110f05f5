/*
 * Keeps layers as full directory trees and finds them again by path alone, with no record in
 * memory. Init parses the options and makes the home. create clears the place, makes an empty root
 * or copies the parent, and removes a half-made result. Reading goes through dir(), which searches
 * the home, the image store and then the additional stores, while ApplyDiff and UpdateLayerIDMap
 * first go through ownDir(), which leaves the additional ones out.
 */
#include "storage/drivers/vfs/vfs.h"

#include "base/file.h"
#include "base/log.h"
#include "base/path.h"
#include "base/text.h"
#include "storage/drivers/copy/copy.h"
#include "storage/drivers/naive.h"
#include "storage/label/label.h"
#include "storage/mount/mount.h"
#include "storage/system/system.h"

namespace storage::drivers::vfs {

namespace {

struct Settings {
  std::vector<std::string> additional_homes;  // graph roots
  bool ignore_chown_errors = false;
};

// Keys are compared in lower case, values are kept as given. "VFS.ImageStore=/a,,/b" adds /a and
// /b, and a second such option adds more, while for ignore_chown_errors the last one wins. The
// first bad option ends the parsing with an error.
Result<Settings> parseOptions(const std::vector<std::string>& options) {
  Settings settings;
  for (const std::string& option : options) {
    const auto [given, value] = TRY(ParseKeyValueOpt(option));
    const std::string key = ToLower(given);
    if (key == ".imagestore" || key == "vfs.imagestore") {
      for (std::string& root : Split(value, ",")) {
        if (!root.empty()) settings.additional_homes.push_back(std::move(root));  // not the current directory
      }
    } else if (key == "vfs.mountopt") {
      return Errorf("vfs driver does not support mount options");
    } else if (key == ".ignore_chown_errors" || key == "vfs.ignore_chown_errors") {
      LogDebug("vfs: ignore_chown_errors={}", value);
      settings.ignore_chown_errors = TRY(ParseBool(value));
    } else {
      return Errorf("vfs driver does not support {} options", key);
    }
  }
  return settings;
}

bool isDirectory(const std::string& path) {
  const auto info = system::Stat(path);
  return info && S_ISDIR(info->mode);
}

// So that every container may read it, whatever its level.
void labelAsShared(const std::string& directory) {
  const auto labels = label::InitLabels({"level:s0"});
  // The label is a help, not a condition: where none can be had or set, the layer is still made.
  if (!labels) return;
  if (const Status set = label::SetFileLabel(directory, labels->MountLabel); !set) {
    LogDebug("Set {} label to {} file ended with error: {}", labels->MountLabel, Quote(directory),
             set.error());
  }
}

class VfsDriver : public NaiveDiffDriver, public DiffGetterDriver {
 public:
  VfsDriver(std::string home, std::string image_store, Settings settings)
      : home_(std::move(home)), image_store_(std::move(image_store)), settings_(std::move(settings)) {}

  std::string String() const override { return "vfs"; }
  // Within the class this method hides the type Status, so the other methods have to write
  // ::Status.
  StatusRows Status() override { return {}; }
  std::vector<std::string> AdditionalImageStores() const override { return settings_.additional_homes; }
  ::Status Cleanup() override { return {}; }
  Result<std::map<std::string, std::string>> Metadata(const std::string&) override { return {}; }

  ::Status Create(const std::string& id, const std::string& parent, const CreateOpts& options) override {
    // Goes to the image store if there is one; layers from CreateReadWrite stay in the home.
    return create(id, imageDir(id), parent, options);
  }

  ::Status CreateReadWrite(const std::string& id, const std::string& parent,
                           const CreateOpts& options) override {
    return create(id, homeDir(id), parent, options);
  }

  ::Status CreateFromTemplate(const std::string& id, const std::string& template_id,
                              const idtools::IDMappings&, const std::string&, const idtools::IDMappings&,
                              const CreateOpts& options, bool read_write) override {
    // The template is copied just as a parent would be, so the mappings passed beside it play no
    // part.
    return create(id, read_write ? homeDir(id) : imageDir(id), template_id, options);
  }

  ::Status Remove(const std::string& id) override {
    // The ID becomes part of a path to be deleted, so an invalid one has to fail here.
    TRY(CheckLayerID(id));
    TRY(mount::EnsureRemoveAll(homeDir(id)));
    // Without an image store this is the same path again, so removing what is no longer there must
    // succeed.
    return mount::EnsureRemoveAll(imageDir(id));
  }

  bool Exists(const std::string& id) override { return ::Exists(dir(id)).has_value(); }
  Result<bool> HasFiles(const std::string& id) override { return Exists(id); }

  // Only the home is listed; layers in the image store or an additional one do not appear.
  Result<std::vector<std::string>> ListLayers() override {
    return directory::Subdirectories(path::Join(home_, "dir"));
  }

  Result<std::string> Get(const std::string& id, const MountOpts& options) override {
    // Nothing is mounted, so options could not take effect. "ro" alone is let through, and the
    // path is the same with it.
    for (const std::string& option : options.Options) {
      if (option != "ro") return Errorf("vfs driver does not support mount options");
    }
    std::string path = dir(id);
    if (!S_ISDIR(TRY(system::Stat(path)).mode)) return Errorf("{}: not a directory", path);
    return path;
  }

  ::Status Put(const std::string&) override { return {}; }

  Result<directory::DiskUsage> ReadWriteDiskUsage(const std::string& id) override {
    return directory::Usage(dir(id));
  }

  Result<std::unique_ptr<FileGetCloser>> DiffGetter(const std::string& id) override {
    return NewDirectoryFileGetter(dir(id));
  }

  Result<int64_t> ApplyDiff(const std::string& id, const std::string& parent,
                            const ApplyDiffOpts& given) override {
    // Fails for a layer that lies only in an additional store, before anything is written to it.
    TRY(ownDir(id));
    ApplyDiffOpts options = given;
    // The driver's setting can turn this on for a call, but not off.
    options.IgnoreChownErrors |= settings_.ignore_chown_errors;
    return NaiveDiffDriver::ApplyDiff(id, parent, options);
  }

  ::Status UpdateLayerIDMap(const std::string& id, const idtools::IDMappings& to_container,
                            const idtools::IDMappings& to_host, const std::string& mount_label) override {
    const std::string path = TRY(ownDir(id));
    TRY(NaiveDiffDriver::UpdateLayerIDMap(id, to_container, to_host, mount_label));
    // The top directory goes to whoever 0:0 in the container is on the host: with a map of {0,
    // 5000, 10}, to 5000:5000.
    const idtools::IDPair root = TRY(to_host.ToHost({0, 0}));
    return idtools::SafeChown(path, root.UID, root.GID);
  }

 private:
  static std::string dirIn(const std::string& root, const std::string& id) {
    return path::Join(root, "vfs", "dir", path::Base(id));
  }
  std::string homeDir(const std::string& id) const { return path::Join(home_, "dir", path::Base(id)); }
  std::string imageDir(const std::string& id) const {
    return image_store_.empty() ? homeDir(id) : dirIn(image_store_, id);
  }

  // Of a layer that may be changed.
  Result<std::string> ownDir(const std::string& id) const {
    // The home is tried first, and its error is the one returned, so a layer that is in neither
    // place is reported as missing from the home.
    const ::Status at_home = ::Exists(homeDir(id));
    if (at_home) return homeDir(id);
    if (isDirectory(imageDir(id))) return imageDir(id);
    return at_home.error();
  }

  // Of any layer; for one that is nowhere, the place in the home.
  std::string dir(const std::string& id) const {
    if (auto own = ownDir(id)) return std::move(*own);
    for (const std::string& root : settings_.additional_homes) {
      // Stores are tried in the order of the options, and the first that has the layer wins.
      if (isDirectory(dirIn(root, id))) return dirIn(root, id);
    }
    return homeDir(id);
  }

  ::Status create(const std::string& id, const std::string& path, const std::string& origin,
                  const CreateOpts& options) {
    if (!options.StorageOpt.empty()) return Errorf("--storage-opt is not supported for vfs");
    const idtools::IDMappings mappings = options.IDMappings.value_or(idtools::IDMappings());
    const idtools::IDPair root = TRY(idtools::GetRootUIDGID(mappings.UIDs(), mappings.GIDs()));
    TRY(Remove(id));  // what an interrupted attempt has left
    TRY(MkdirAll(path::Dir(path), 0700));
    const ::Status made = origin.empty() ? makeEmpty(path, 0555, root) : makeCopy(path, origin);
    // The outcome of this removal is dropped, so that the caller learns why the layer could not be
    // made.
    if (!made) static_cast<void>(RemoveAll(path));
    return made;
  }

  static ::Status makeEmpty(const std::string& path, mode_t mode, const idtools::IDPair& owner) {
    TRY(MakeRoot(path, mode, owner));
    labelAsShared(path);
    return {};
  }

  ::Status makeCopy(const std::string& path, const std::string& origin) {
    // Comes before the new directory is made, so a missing parent fails with its own error and
    // leaves no layer behind.
    const system::StatT info = TRY(system::Stat(dir(origin)));
    TRY(makeEmpty(path, 0700, {info.uid, info.gid}));  // the copy brings its mode along
    return copy::DirCopy(TRY(Get(origin, {}), "{}", origin), path, true);
  }

  const std::string home_, image_store_;
  const Settings settings_;
};

}  // namespace

Result<std::shared_ptr<Driver>> Init(const std::string& home, const Options& options) {
  Settings settings = TRY(parseOptions(options.DriverOptions));  // first: a home counts as a store's
  TRY(MkdirAll(path::Join(home, "dir"), 0700));
  return std::make_shared<VfsDriver>(home, options.ImageStore, std::move(settings));
}

}  // namespace storage::drivers::vfs
