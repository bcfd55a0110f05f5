// The overlay driver's options, from texts such as "overlay.mountopt=nodev".
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/error.h"
#include "storage/drivers/quota/quota.h"

namespace storage::drivers::overlay {

struct additionalLayerStore {
  std::string path;
  bool withReference = false;  // its layers lie below the references of their images
  friend bool operator==(const additionalLayerStore&, const additionalLayerStore&) = default;
};

struct overlayOptions {
  std::vector<std::string> imageStores;  // other stores, which are only read
  std::vector<additionalLayerStore> layerStores;
  quota::Quota quota;        // of writable layers that ask for no other
  std::string mountProgram;  // empty: the kernel's overlay
  bool skipMountHome = false;
  std::string mountOptions;
  bool ignoreChownErrors = false;
  std::optional<uint32_t> forceMask;  // the mode of all files; the real one goes into an attribute
  bool usePlyfs = false;
};

// A later value replaces an earlier one; lists of stores add up. Paths must exist.
Result<overlayOptions> parseOptions(const std::vector<std::string>& options);

// `quota`, with the "size" and "inodes" that one layer asks for.
Result<quota::Quota> parseStorageOpt(const std::map<std::string, std::string>& options, quota::Quota quota);

}  // namespace storage::drivers::overlay
