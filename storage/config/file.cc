/*
 * Reads storage.conf into a TomlConfig and turns its options into strings for a driver. Reading
 * goes down from the file to [storage], its options and the driver tables, taking the known keys
 * on the way, so that what is left at the end can be reported. The two functions that make strings
 * touch no file: they list settings in a fixed order and leave it to optionStrings to choose
 * values and drop empty ones.
 */
#include "storage/config/file.h"

#include "base/log.h"
#include "base/text.h"
#include "base/toml.h"

namespace storage::config {

namespace {

using StringKeys = std::initializer_list<std::pair<const char*, std::string*>>;

// The pairs point into the caller's record. The first failure ends the loop with the strings
// before it already filled, so the record is of use only after success.
Status takeStrings(TomlTable& table, StringKeys keys) {
  for (const auto& [key, to] : keys) TRY(table.Take(key, *to));
  return {};
}

Status readDriverTables(TomlTable& table, OptionsConfig& options) {
  const auto read = [&table](const char* driver, StringKeys keys) -> Status {
    TomlTable own = TRY(table.TakeTable(driver));
    return takeStrings(own, keys);
  };
  OverlayOptionsConfig& overlay = options.Overlay;
  TRY(read("overlay", {{"ignore_chown_errors", &overlay.IgnoreChownErrors},
                       {"mountopt", &overlay.MountOpt},
                       {"mount_program", &overlay.MountProgram},
                       {"size", &overlay.Size},
                       {"inodes", &overlay.Inodes},
                       {"skip_mount_home", &overlay.SkipMountHome},
                       {"use_plyfs", &overlay.UsePlyfs},
                       {"force_mask", &overlay.ForceMask}}));
  ZfsOptionsConfig& zfs = options.Zfs;
  TRY(read("zfs", {{"mountopt", &zfs.MountOpt}, {"fsname", &zfs.Name}, {"size", &zfs.Size}}));
  TRY(read("vfs", {{"ignore_chown_errors", &options.Vfs.IgnoreChownErrors}}));
  TRY(read("aufs", {{"mountopt", &options.Aufs.MountOpt}}));
  TRY(read("btrfs", {{"min_space", &options.Btrfs.MinSpace}, {"size", &options.Btrfs.Size}}));
  // No key of thinpool is read; taking its table lets the name pass as known.
  return read("thinpool", {});
}

Status readOptions(TomlTable& table, OptionsConfig& options) {
  TRY(takeStrings(table, {{"imagestore", &options.ImageStore},
                          {"size", &options.Size},
                          {"ignore_chown_errors", &options.IgnoreChownErrors},
                          {"use_plyfs", &options.UsePlyfs},
                          {"root-auto-userns-user", &options.RootAutoUsernsUser},
                          {"skip_mount_home", &options.SkipMountHome},
                          {"mount_program", &options.MountProgram},
                          {"mountopt", &options.MountOpt}}));
  TRY(table.Take("additionalimagestores", options.AdditionalImageStores));
  TRY(table.Take("additionallayerstores", options.AdditionalLayerStores));
  // A number here, so 0o700 is kept as 448. The overlay table takes its mask as a string and can
  // hold a word such as "shared".
  TRY(table.Take("force_mask", options.ForceMask));
  TRY(table.Take("auto-userns-min-size", options.AutoUsernsMinSize));
  TRY(table.Take("auto-userns-max-size", options.AutoUsernsMaxSize));
  TRY(table.Take("pull_options", options.PullOptions));
  TRY(table.Take("disable-volatile", options.DisableVolatile));
  return readDriverTables(table, options);
}

// Zero counts as not set. Otherwise 448 becomes "700", octal and without a prefix.
std::string octalMask(const OptionsConfig& options) {
  return options.ForceMask == 0 ? "" : fmt::format("{:o}", options.ForceMask);
}

// An option that is left out when it has neither value.
struct Setting {
  std::string key, value, fallback;
};

// Keeps the order of the settings and uses the driver's name as it stands: with none chosen, a
// size of 1G becomes ".size=1G".
std::vector<std::string> optionStrings(const std::string& driver, const std::vector<Setting>& settings) {
  std::vector<std::string> strings;
  for (const Setting& setting : settings) {
    const std::string& value = setting.value.empty() ? setting.fallback : setting.value;
    if (!value.empty()) strings.push_back(fmt::format("{}.{}={}", driver, setting.key, value));
  }
  return strings;
}

// The driver's own value comes before the generic one in a setting, which is how its table wins.
// overlay2 shares the overlay table, but its strings keep the prefix overlay2.
std::vector<Setting> driverSettings(const std::string& driver, const OptionsConfig& options) {
  if (driver == "overlay" || driver == "overlay2") {
    const OverlayOptionsConfig& own = options.Overlay;
    return {{"ignore_chown_errors", own.IgnoreChownErrors, options.IgnoreChownErrors},
            {"mount_program", own.MountProgram, options.MountProgram},
            {"mountopt", own.MountOpt, options.MountOpt},
            {"size", own.Size, options.Size},
            {"inodes", own.Inodes},
            {"skip_mount_home", own.SkipMountHome, options.SkipMountHome},
            {"force_mask", own.ForceMask, octalMask(options)},
            {"use_plyfs", own.UsePlyfs}};
  }
  if (driver == "zfs") {
    return {{"fsname", options.Zfs.Name},
            {"mountopt", options.Zfs.MountOpt, options.MountOpt},
            {"size", options.Zfs.Size, options.Size}};
  }
  if (driver == "vfs")
    return {{"ignore_chown_errors", options.Vfs.IgnoreChownErrors, options.IgnoreChownErrors}};
  if (driver == "aufs") return {{"mountopt", options.Aufs.MountOpt, options.MountOpt}};
  // An unknown or empty name gets no strings, and no error either.
  if (driver != "btrfs") return {};
  // Here min_space shuts out size altogether: with min_space 2G and size 3G only
  // "btrfs.min_space=2G" remains.
  if (!options.Btrfs.MinSpace.empty()) return {{"min_space", options.Btrfs.MinSpace}};
  return {{"size", options.Btrfs.Size, options.Size}};
}

}  // namespace

// The record is handed out only after every step has succeeded; a known key of the wrong type ends
// the reading with an error.
Result<TomlConfig> ReadTomlConfig(const std::string& path) {
  TomlConfig config;
  auto& storage = config.Storage;
  TomlTable file = TRY(TomlTable::Read(path));
  TomlTable table = TRY(file.TakeTable("storage"));
  TRY(takeStrings(table, {{"driver", &storage.Driver},
                          {"runroot", &storage.RunRoot},
                          {"imagestore", &storage.ImageStore},
                          {"graphroot", &storage.GraphRoot},
                          {"rootless_storage_path", &storage.RootlessStoragePath}}));
  TRY(table.Take("driver_priority", storage.DriverPriority));
  TRY(table.Take("transient_store", storage.TransientStore));
  TomlTable options = TRY(table.TakeTable("options"));
  TRY(readOptions(options, storage.Options));

  // Asked last, since a key not yet taken would count as unknown. With foo = 1 in [storage] it
  // names "storage.foo", and the file is still accepted.
  if (const std::vector<std::string> unknown = file.Unknown(); !unknown.empty()) {
    LogWarning("Failed to decode the keys [{}] from {}", Join(unknown, " "), Quote(path));
  }
  return config;
}

// Looks only at what stands directly in [storage.options]. Each additional store is a setting of
// its own, so a key can repeat: "/a" and "/b" give "overlay.imagestore=/a" and
// "overlay.imagestore=/b".
std::vector<std::string> GetGenericOptions(const std::string& driver, const OptionsConfig& options) {
  std::vector<Setting> settings;
  for (const std::string& store : options.AdditionalImageStores) settings.push_back({"imagestore", store});
  for (const std::string& store : options.AdditionalLayerStores) {
    settings.push_back({"additionallayerstore", store});
  }
  settings.insert(settings.end(), {{"size", options.Size},
                                   {"mount_program", options.MountProgram},
                                   {"skip_mount_home", options.SkipMountHome},
                                   {"ignore_chown_errors", options.IgnoreChownErrors},
                                   {"force_mask", octalMask(options)},
                                   {"mountopt", options.MountOpt}});
  return optionStrings(driver, settings);
}

// Falls back on generic values, so a list joined from both functions can hold the same string
// twice.
std::vector<std::string> GetGraphDriverOptions(const std::string& driver, const OptionsConfig& options) {
  return optionStrings(driver, driverSettings(driver, options));
}

}  // namespace storage::config
