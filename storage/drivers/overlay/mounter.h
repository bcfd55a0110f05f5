// Shows a layer's whole tree: its own files over those of the layers below, on its "merged" directory. Only
// the first Get mounts and only the last Put unmounts. Any thread may call; Get and Put of one layer are kept
// apart by the caller.
#pragma once

#include <mutex>
#include <optional>
#include <string>

#include "storage/drivers/driver.h"
#include "storage/drivers/filesystem.h"
#include "storage/drivers/overlay/features.h"
#include "storage/drivers/overlay/layout.h"
#include "storage/drivers/overlay/options.h"

namespace storage::drivers::overlay {

class Mounter {
 public:
  // Borrows the layout and the options.
  Mounter(const Layout& layout, const overlayOptions& options, bool using_metacopy);

  // A layer outside the home is read-only.
  Result<std::string> Get(const std::string& id, const MountOpts& options);
  // One of our own layers, writable in the image store too, and with the owners that its files have on disk.
  Result<std::string> GetForReowning(const std::string& id, const std::string& mount_label);
  Status Put(const std::string& id);

  // Each is tested when it is first asked for.
  bool SupportsShifting();
  Result<bool> getSupportsVolatile();

 private:
  class Stack;

  Result<std::string> get(const layerDirectory& layer, const MountOpts& options, bool may_write);
  std::vector<std::string> chooseOptions(const std::vector<std::string>& asked) const;
  Status mountStack(Stack& stack, const MountOpts& options, bool shifting);
  Status runMountProgram(std::string data, const std::string& target) const;
  Status unmount(const std::string& id, const std::string& merged) const;

  const Layout& layout_;
  const overlayOptions& options_;
  const Features features_;
  const bool usingMetacopy_;
  RefCounter ctr_;
  std::mutex mutex_;  // guards the two answers
  std::optional<bool> supportsVolatile_, supportsIDMappedMounts_;
};

// The options of a mount program, with the mappings under which it shall show the files.
std::string optsAppendMappings(const std::string& options, const idtools::IDMapList& uids,
                               const idtools::IDMapList& gids);

}  // namespace storage::drivers::overlay
