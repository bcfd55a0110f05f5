// What storage.conf holds, table by table, and the option strings that its tables become for a driver.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "base/error.h"

namespace storage::config {

struct AufsOptionsConfig {
  std::string MountOpt;
};

struct BtrfsOptionsConfig {
  std::string MinSpace, Size;
};

struct OverlayOptionsConfig {
  std::string IgnoreChownErrors, MountOpt, MountProgram, Size, Inodes, SkipMountHome, UsePlyfs, ForceMask;
};

struct VfsOptionsConfig {
  std::string IgnoreChownErrors;
};

struct ZfsOptionsConfig {
  std::string MountOpt, Name, Size;
};

// [storage.options]
struct OptionsConfig {
  std::vector<std::string> AdditionalImageStores, AdditionalLayerStores;
  std::string ImageStore, UsePlyfs;  // accepted, and without effect
  // For whichever driver; its own table wins.
  std::string Size, IgnoreChownErrors, SkipMountHome, MountProgram, MountOpt;
  uint32_t ForceMask = 0;

  std::string RootAutoUsernsUser;
  uint32_t AutoUsernsMinSize = 0, AutoUsernsMaxSize = 0;
  std::map<std::string, std::string> PullOptions;
  bool DisableVolatile = false;

  AufsOptionsConfig Aufs;
  BtrfsOptionsConfig Btrfs;
  OverlayOptionsConfig Overlay;
  VfsOptionsConfig Vfs;
  ZfsOptionsConfig Zfs;
};

struct TomlConfig {
  struct {
    std::string Driver;
    std::vector<std::string> DriverPriority;
    std::string RunRoot, ImageStore, GraphRoot, RootlessStoragePath;
    bool TransientStore = false;
    OptionsConfig Options;
  } Storage;
};

// Warns of keys that it does not know.
Result<TomlConfig> ReadTomlConfig(const std::string& path);

// "overlay.size=10G": what [storage.options] says to any driver, and what is meant for the one of this name.
std::vector<std::string> GetGenericOptions(const std::string& driver, const OptionsConfig& options);
std::vector<std::string> GetGraphDriverOptions(const std::string& driver, const OptionsConfig& options);

}  // namespace storage::config
