// Diffs and new owners for any driver, from nothing but its Get and Put: the layer is mounted, and its whole
// tree is compared, filled or walked. This is slow and always right. A driver derives from NaiveDiffDriver,
// and overrides what it can do better, calling NaiveDiffDriver::Diff and so on where it cannot.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "storage/drivers/driver.h"

namespace storage::drivers {

class NaiveDiffDriver : public Driver {
 public:
  // ForceMask is not applied.
  Result<int64_t> ApplyDiff(const std::string& id, const std::string& parent,
                            const ApplyDiffOpts& options) override;
  Result<std::vector<archive::Change>> Changes(const DiffSides& sides) override;
  // Destroying the stream of a layer with a parent waits for the second after the one in which it was asked
  // for: trees are compared by whole seconds, and a file that changes afterwards must not look the same.
  Result<std::unique_ptr<Reader>> Diff(const DiffSides& sides) override;
  Result<int64_t> DiffSize(const DiffSides& sides) override;

  bool SupportsShifting() override { return false; }
  ::Status UpdateLayerIDMap(const std::string& id, const idtools::IDMappings& to_container,
                            const idtools::IDMappings& to_host, const std::string& mount_label) override;
};

// CreateFromTemplate as Create, then the template's Diff applied. A layer that could not be filled is
// removed.
Status NaiveCreateFromTemplate(Driver& driver, const std::string& id, const std::string& template_id,
                               const idtools::IDMappings& template_mappings, const std::string& parent,
                               const idtools::IDMappings& parent_mappings, const CreateOpts& options,
                               bool read_write);

// One Get of a layer, and its Put on every way out. An operation that has succeeded calls Release, whose
// failure ("unmounting layer ID: ...") is then its own; after any other way out that failure is only logged.
class MountedLayer {
 public:
  static Result<MountedLayer> Get(ProtoDriver& driver, const std::string& id, const MountOpts& options);
  MountedLayer(MountedLayer&& other) noexcept;
  ~MountedLayer();

  const std::string& Path() const { return path_; }
  Status Release();  // again, it does nothing

 private:
  MountedLayer(ProtoDriver& driver, std::string id, std::string path);

  ProtoDriver* driver_;  // null once released
  std::string id_, path_;
};

// Refuses an ID such as "" or "..", whose directory would be that of all layers. Called before anything is
// removed.
Status CheckLayerID(const std::string& id);

// Makes the directory that containers see as their "/". It gets exactly this mode, whatever our umask is:
// their users have to get in.
Status MakeRoot(const std::string& path, mode_t mode, const idtools::IDPair& owner);

// The regular files below a directory, for DiffGetter. Neither ".." nor a link leads out of it.
Result<std::unique_ptr<FileGetCloser>> NewDirectoryFileGetter(const std::string& directory);

}  // namespace storage::drivers
