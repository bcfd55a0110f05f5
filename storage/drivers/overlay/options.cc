#include "storage/drivers/overlay/options.h"

#include "base/file.h"
#include "base/log.h"
#include "base/path.h"
#include "base/text.h"
#include "storage/system/system.h"

namespace storage::drivers::overlay {

namespace {

std::string plainKey(std::string_view written) {
  std::string key = ToLower(written);
  for (const std::string_view prefix : {"overlay.", "overlay2.", "."}) {
    if (key.starts_with(prefix)) key.erase(0, prefix.size());
  }
  return key;
}

std::vector<std::string> listOf(const std::string& value) {
  return value.empty() ? std::vector<std::string>() : Split(value, ",");
}

Result<uint32_t> parseForceMask(const std::string& value) {
  if (value == "shared") return 0755;
  if (value == "private") return 0700;
  return ParseInteger<uint32_t>(value, 8);
}

Result<std::string> parseImageStore(const std::string& entry) {
  const std::string store = path::Clean(entry);
  if (!path::IsAbsolute(store)) {
    return Errorf("overlay: image path {} is not absolute.  Can not be relative", Quote(store));
  }
  const system::StatT info = TRY(system::Stat(store), "overlay: can't stat imageStore dir {}", store);
  if (!S_ISDIR(info.mode)) return Errorf("overlay: image path {} must be a directory", Quote(store));
  return store;
}

// "/path" or "/path:ref".
Result<additionalLayerStore> parseLayerStore(const std::string& entry) {
  const std::vector<std::string> parts = Split(entry, ":");
  additionalLayerStore store{.path = path::Clean(parts[0])};
  const std::string quoted = Quote(store.path);
  if (!path::IsAbsolute(store.path)) {
    return Errorf("overlay: additionallayerstore path {} is not absolute.  Can not be relative", quoted);
  }
  const system::StatT info = TRY(system::Stat(store.path), "overlay: can't stat additionallayerstore dir");
  if (!S_ISDIR(info.mode)) return Errorf("overlay: additionallayerstore path {} must be a directory", quoted);
  for (size_t i = 1; i < parts.size(); ++i) {
    if (parts[i] != "ref") {
      return Errorf("overlay: additionallayerstore config {} contains unknown option {}", quoted,
                    Quote(parts[i]));
    }
    if (std::exchange(store.withReference, true)) {
      return Errorf("overlay: additionallayerstore config of {} contains {} option twice", quoted,
                    Quote(parts[i]));
    }
  }
  return store;
}

Status parseOption(const std::string& written, const std::string& value, overlayOptions& options) {
  const std::string key = plainKey(written);
  auto is = [&](std::string_view name, std::string_view alias = "") {
    if (key != name && (alias.empty() || key != alias)) return false;
    LogDebug("overlay: {}={}", name, value);
    return true;
  };
  if (key == "mountopt") {
    options.mountOptions = value;
  } else if (key == "override_kernel_check") {
    LogDebug("overlay: override_kernel_check option was specified, but is no longer necessary");
  } else if (is("size")) {
    options.quota.Size = static_cast<uint64_t>(TRY(ParseSize(value)));
  } else if (is("inodes")) {
    options.quota.Inodes = TRY(ParseInteger<uint64_t>(value));
  } else if (is("force_mask")) {
    options.forceMask = TRY(parseForceMask(value));
  } else if (is("imagestore", "additionalimagestore")) {
    for (const std::string& entry : listOf(value)) options.imageStores.push_back(TRY(parseImageStore(entry)));
  } else if (is("additionallayerstore")) {
    for (const std::string& entry : listOf(value)) options.layerStores.push_back(TRY(parseLayerStore(entry)));
  } else if (is("mount_program")) {
    if (!value.empty()) TRY(Exists(value), "overlay: can't stat program {}", Quote(value));
    options.mountProgram = value;
  } else if (is("use_plyfs")) {
    options.usePlyfs = TRY(ParseBool(value));
  } else if (is("skip_mount_home")) {
    options.skipMountHome = TRY(ParseBool(value));
  } else if (is("ignore_chown_errors")) {
    options.ignoreChownErrors = TRY(ParseBool(value));
  } else {
    return Errorf("overlay: Unknown option {}", written);
  }
  return {};
}

}  // namespace

Result<overlayOptions> parseOptions(const std::vector<std::string>& options) {
  overlayOptions parsed;
  for (const std::string& option : options) {
    const auto [key, value] = TRY(ParseKeyValueOpt(option));
    TRY(parseOption(key, value, parsed));
  }
  return parsed;
}

Result<quota::Quota> parseStorageOpt(const std::map<std::string, std::string>& options, quota::Quota quota) {
  for (const auto& [written, value] : options) {
    const std::string key = ToLower(written);
    if (key == "size") {
      quota.Size = static_cast<uint64_t>(TRY(ParseSize(value)));
    } else if (key == "inodes") {
      quota.Inodes = TRY(ParseInteger<uint64_t>(value));
    } else {
      return Errorf("unknown option {}", key);
    }
  }
  return quota;
}

}  // namespace storage::drivers::overlay
