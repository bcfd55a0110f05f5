// How a store is opened, and how its layers, images and containers are made. A default-constructed record
// stands for "no options".
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "storage/types/records.h"

namespace storage {

struct StoreOptions {
  std::string RunRoot;              // for what ends with the machine's uptime: mounts, locks
  std::string GraphRoot;            // for layers, images and containers
  std::string ImageStore;           // optional: another directory for images and their layers
  std::string RootlessStoragePath;  // the graph root of ordinary users, before its variables are expanded
  std::string GraphDriverName;      // empty: chosen when the store is opened,
  std::vector<std::string> GraphDriverPriority;  // from these
  std::vector<std::string> GraphDriverOptions;   // "overlay.mountopt=nodev"
  idtools::IDMapList UIDMap, GIDMap;
  std::string RootAutoNsUser;  // whose subordinate IDs serve root's automatic user namespaces
  uint32_t AutoNsMinSize = 0, AutoNsMaxSize = 0;   // 0: 1,024 and 65,536
  std::map<std::string, std::string> PullOptions;  // for partial retrieval
  bool DisableVolatile = false;
  bool TransientStore = false;  // containers are recorded under the run root
};

struct AutoUserNsOptions {
  uint32_t Size = 0;                  // 0: as large as the image needs,
  uint32_t InitialSize = 0;           // and at least this
  std::string PasswdFile, GroupFile;  // instead of the image's own
  idtools::IDMapList AdditionalUIDMappings, AdditionalGIDMappings;
};

struct IDMappingOptions {
  bool HostUIDMapping = false, HostGIDMapping = false;  // no mapping, whatever the lists hold
  idtools::IDMapList UIDMap, GIDMap;
  bool AutoUserNs = false;  // the store chooses the maps
  AutoUserNsOptions AutoUserNsOpts;
};

struct LayerBigDataOption {
  std::string Key;
  Reader* Data = nullptr;  // borrowed for the call
};

struct LayerOptions : IDMappingOptions {
  std::string TemplateLayer;  // a layer whose content the new one copies
  // What the caller knows of the stream already. sha256 digests are believed, and not computed again.
  digest::Digest OriginalDigest;
  std::optional<int64_t> OriginalSize;
  digest::Digest UncompressedDigest;
  bool Volatile = false;
  std::vector<LayerBigDataOption> BigData;
  FlagMap Flags;
  Context Until;  // its end is that of the unpacking, whatever is left of the stream
};

struct DiffOptions {
  std::optional<codec::Format> Compression;  // absent: as the layer arrived
};

struct ImageBigDataOption {
  std::string Key;
  std::string Data;
  digest::Digest Digest;  // empty: the SHA-256 of the data
};

struct ImageOptions {
  Time CreationDate;  // zero: now
  digest::Digest Digest;
  std::vector<digest::Digest> Digests;
  std::string Metadata;
  std::vector<ImageBigDataOption> BigData;
  std::vector<std::string> NamesHistory;
  FlagMap Flags;
};

// The digest of a manifest, which for a signed one is not that of its bytes. May be empty.
using ManifestDigester = std::function<Result<digest::Digest>(std::string_view manifest)>;

struct ContainerBigDataOption {
  std::string Key;
  std::string Data;
};

struct ContainerOptions : IDMappingOptions {
  std::vector<std::string> LabelOpts;
  FlagMap Flags;
  std::optional<std::vector<std::string>> MountOpts;
  bool Volatile = false;
  std::map<std::string, std::string> StorageOpt;  // for the driver, such as "size"
  std::string Metadata;
  std::vector<ContainerBigDataOption> BigData;
};

}  // namespace storage
