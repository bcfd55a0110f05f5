// The options are found in two rounds. The base options are those of the system's file. The defaults of a
// user begin with them as they are written, are cut down to what suits an ordinary user if that is who asks,
// and are replaced once more if a file applies to that user. For root both rounds usually read the same file;
// the cache keeps it from being parsed, and warned about, twice.
#include "storage/config/config.h"

#include <sys/stat.h>
#include <sys/utsname.h>

#include <algorithm>
#include <cstdlib>
#include <mutex>
#include <optional>

#include "base/environment.h"
#include "base/file.h"
#include "base/log.h"
#include "base/path.h"
#include "base/process.h"
#include "base/text.h"
#include "storage/config/file.h"
#include "storage/drivers/overlay/overlay.h"
#include "storage/homedir/homedir.h"
#include "storage/unshare/unshare.h"

namespace storage::config {

namespace {

constexpr char kConfigVariable[] = "VANTOR_STORAGE_CONF";
constexpr char kConfigName[] = "vantor/storage.conf";
constexpr char kAdministratorConfig[] = "/etc/vantor/storage.conf";
constexpr char kVendorConfig[] = "/usr/share/vantor/storage.conf";

// Only a path that is known not to exist gives false. Other failures, such as a directory that may
// not be searched, go back to the caller as errors.
Result<bool> isPresent(const std::string& path) {
  const Status present = Exists(path);
  if (!present && !IsNotExist(present.error())) return present.error();
  return present.has_value();
}

// A rootless process whose rootless UID is 0 is treated as root is: it gets the system's roots and
// no file from a home directory.
bool usePerUserStorage() { return unshare::IsRootless() && unshare::GetRootlessUID() != 0; }

// ---- Paths with variables ----

// $UID, $NAME and ${NAME}. A dollar sign before anything else stays.
std::string expandVariables(const std::string& path, int64_t uid) {
  constexpr std::string_view kNameCharacters =
      "_0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
  // This goes first and looks at no boundary, so for user 1000 "$UIDx" becomes "1000x". "${UID}"
  // does not match and is looked up in the environment below.
  const std::string with_uid = ReplaceAll(path, "$UID", std::to_string(uid));
  std::string_view text = with_uid;
  std::string expanded;
  // Values go straight to the result and the search continues behind the variable, so a dollar
  // sign inside a value is not expanded again.
  for (CutResult cut = Cut(text, "$"); cut.found; cut = Cut(text, "$")) {
    expanded += cut.before;
    text = cut.after;
    // Without a closing brace this falls through to the code below, where "{" is no name
    // character, the name is empty and the dollar sign stays.
    if (const CutResult braced = Cut(text, "}"); text.starts_with('{') && braced.found) {
      expanded += Getenv(std::string(braced.before.substr(1)));
      text = braced.after;
      continue;
    }
    // A name that reaches the end of the text gives npos here, and substr then takes all the rest.
    const std::string_view name = text.substr(0, text.find_first_not_of(kNameCharacters));
    expanded += name.empty() ? "$" : Getenv(std::string(name));
    text.remove_prefix(name.size());
  }
  return expanded.append(text);
}

// A path of nothing but unset variables stays empty. It does not become the current directory.
std::string expandEnvPath(const std::string& path, int64_t uid) {
  const std::string expanded = path::Join(expandVariables(path, uid));
  // A directory that has yet to be made cannot be resolved, so its path is used as expanded.
  return RealPath(expanded).value_or(expanded);
}

// ---- One file ----

std::string currentDriverName(const std::string& name) {
  if (name != "overlay2") return name;
  LogWarning("Switching default driver from overlay2 to the equivalent overlay driver");
  return "overlay";
}

std::vector<std::string> driverOptions(const std::string& written_name, const std::string& name,
                                       const OptionsConfig& options) {
  // STORAGE_OPTS replaces the file's options altogether as soon as it is set. Set but empty, it
  // means no options, not a single empty one.
  if (const char* given = std::getenv("STORAGE_OPTS")) {
    return *given ? Split(given, ",") : std::vector<std::string>();
  }
  // For a file that says overlay2, the generic options are looked up under "overlay2" and the
  // driver's own under "overlay".
  std::vector<std::string> strings = GetGenericOptions(written_name, options);
  for (std::string& own : GetGraphDriverOptions(name, options)) strings.push_back(std::move(own));
  return strings;
}

StoreOptions optionsOf(TomlConfig file, const std::string& path) {
  auto& storage = file.Storage;
  // Written into the copy of the file's settings, so that the options below are looked up for the
  // driver from the environment too.
  if (const std::string given = Getenv("STORAGE_DRIVER"); !given.empty()) storage.Driver = given;
  const std::string driver = currentDriverName(storage.Driver);
  if (driver.empty() && storage.DriverPriority.empty()) {
    LogWarning("The storage 'driver' option should be set in {}. A driver was picked automatically.", path);
  }
  return {.RunRoot = storage.RunRoot,
          .GraphRoot = storage.GraphRoot,
          .ImageStore = storage.ImageStore,
          .RootlessStoragePath = storage.RootlessStoragePath,
          .GraphDriverName = driver,
          .GraphDriverPriority = storage.DriverPriority,
          .GraphDriverOptions = driverOptions(storage.Driver, driver, storage.Options),
          .RootAutoNsUser = storage.Options.RootAutoUsernsUser,
          .AutoNsMinSize = storage.Options.AutoUsernsMinSize,
          .AutoNsMaxSize = storage.Options.AutoUsernsMaxSize,
          .PullOptions = storage.Options.PullOptions,
          .DisableVolatile = storage.Options.DisableVolatile,
          .TransientStore = storage.TransientStore};
}

// ---- The system's options ----

Status readSystemFile(StoreOptions& options) {
  // A file named by the variable ends the search, and its absence is an error. Further down, a
  // missing vendor file is not.
  if (const char* given = std::getenv(kConfigVariable)) {
    return ReloadConfigurationFileIfNeeded(given, options);
  }
  std::string administrator = kAdministratorConfig;
  // An empty value would name a file below the current directory, which may be anybody's.
  if (const std::string home = Getenv("XDG_CONFIG_HOME"); !home.empty()) {
    const std::string own = path::Join(home, kConfigName);
    if (TRY(isPresent(own))) administrator = own;
  }
  // If it cannot be told whether the file exists, the vendor's is tried after a warning.
  const Result<bool> present = isPresent(administrator);
  if (present.value_or(false)) return ReloadConfigurationFileIfNeeded(administrator, options);
  if (!present) LogWarning("Attempting to use {}, {}", kVendorConfig, present.error());
  const Status read = ReloadConfigurationFileIfNeeded(kVendorConfig, options);
  // With no file at all the options stay as they came in, and withDefaultRoots supplies the roots.
  return read || IsNotExist(read.error()) ? Status() : read;
}

// Applied after loading, and again in BaseStoreOptions, where expansion can leave a root empty
// that was not so as written.
StoreOptions withDefaultRoots(StoreOptions options) {
  if (options.RunRoot.empty()) options.RunRoot = "/run/vantor/storage";
  if (options.GraphRoot.empty()) options.GraphRoot = "/var/lib/vantor/storage";
  return options;
}

// The roots are as they were written: whoever hands them out expands them, once.
Result<StoreOptions> loadDefaultStoreOptions() {
  StoreOptions options;
  TRY(readSystemFile(options));
  return withDefaultRoots(std::move(options));
}

Result<StoreOptions> systemOptions() {
  // Read once per process. A failure is kept as well, and later changes to the file or the
  // environment do not show here.
  static const Result<StoreOptions> options = loadDefaultStoreOptions();
  return options;
}

// ---- An ordinary user's options ----

bool canUseRootlessOverlay(const std::string& graph_root) {
  if (LookPath("tressfs")) return true;
  if (drivers::overlay::NeedsMountProgram(graph_root)) return false;
  utsname system;
  if (uname(&system) != 0) return false;
  // "5.15.0-91" gives (5, 15), which passes. Pairs compare the major number first, so (6, 1)
  // passes too and (5, 4) does not. A part that is no number counts as 0.
  const CutResult release = Cut(system.release, ".");
  const int major = ParseInteger<int>(release.before).value_or(0);
  const int minor = ParseInteger<int>(Cut(release.after, ".").before).value_or(0);
  return std::pair(major, minor) >= std::pair(5, 13);
}

// The driver that has stored images here before, else the best that kernel and file system allow.
std::string pickRootlessDriver(const std::string& graph_root) {
  constexpr std::string_view kSuffix = "-images";
  for (const DirectoryEntry& entry : ReadDirectory(graph_root).value_or(std::vector<DirectoryEntry>())) {
    // "overlay-images" stands for the driver overlay. A bare "-images" would give an empty name
    // and is passed over. A directory that cannot be read counts as empty.
    if (entry.name.ends_with(kSuffix) && entry.name != kSuffix) {
      return entry.name.substr(0, entry.name.size() - kSuffix.size());
    }
  }
  return canUseRootlessOverlay(graph_root) ? "overlay" : "vfs";
}

// Later steps override earlier ones: the system's driver if it is in the list, then
// STORAGE_DRIVER, and only if both leave the name empty, the priorities or a look at the graph
// root. options.GraphRoot must therefore be set before the call.
void chooseRootlessDriver(const StoreOptions& system, StoreOptions& options) {
  std::string& driver = options.GraphDriverName;
  for (const char* usable : {"btrfs", "overlay", "overlay2", "vfs"}) {
    if (system.GraphDriverName == usable) driver = usable;
  }
  if (const std::string given = Getenv("STORAGE_DRIVER"); !given.empty()) driver = given;
  driver = currentDriverName(driver);

  // Of the system's driver options an ordinary user inherits just the first that mentions
  // ignore_chown_errors, and only for overlay.
  const auto inherited = std::ranges::find_if(system.GraphDriverOptions, [](const std::string& option) {
    return option.find("ignore_chown_errors") != option.npos;
  });
  if (driver == "overlay" && inherited != system.GraphDriverOptions.end()) {
    options.GraphDriverOptions.push_back(*inherited);
  }
  if (!driver.empty()) return;
  options.GraphDriverPriority = system.GraphDriverPriority;
  // Where there are priorities the name stays empty, which leaves the choice to them.
  if (options.GraphDriverPriority.empty()) driver = pickRootlessDriver(options.GraphRoot);
}

Result<StoreOptions> getRootlessStorageOpts(const StoreOptions& system) {
  const std::string data_home = TRY(homedir::GetDataHome());
  const std::string runtime = TRY(homedir::GetRuntimeDir());
  // Begins with empty options, not with a copy of the system's, so that whatever is not carried
  // over explicitly, such as the image store, stays unset.
  StoreOptions options;
  options.RunRoot = path::Join(runtime, "vantor");
  TRY(MkdirAll(options.RunRoot, 0700), "unable to make rootless runtime");
  options.PullOptions = system.PullOptions;
  // The system's path is still as written. It is expanded here because pickRootlessDriver has to
  // read the real directory.
  options.GraphRoot = system.RootlessStoragePath.empty()
                          ? path::Join(data_home, "vantor/storage")
                          : expandEnvPath(system.RootlessStoragePath, unshare::GetRootlessUID());
  chooseRootlessDriver(system, options);
  // These are added to an inherited option and do not replace it. An empty value counts as unset,
  // unlike in driverOptions.
  if (const std::string given = Getenv("STORAGE_OPTS"); !given.empty()) {
    for (std::string& option : Split(given, ",")) options.GraphDriverOptions.push_back(std::move(option));
  }
  return options;
}

// The user's own file need not name the roots, and a broken one is only warned about.
StoreOptions readUserFile(const std::string& path, const StoreOptions& defaults) {
  // Just the two roots are filled in from the defaults; the driver, its options and the pull
  // options are what the file gives. If reading fails, the options stay empty apart from those
  // roots.
  StoreOptions options;
  if (const Status read = ReloadConfigurationFileIfNeeded(path, options); !read) {
    LogWarning("Failed to reload {} {}\n", Quote(path), read.error());
  }
  if (options.RunRoot.empty()) options.RunRoot = defaults.RunRoot;
  // The graph root is the file's own, else its rootless storage path, else the default.
  if (options.GraphRoot.empty()) options.GraphRoot = options.RootlessStoragePath;
  if (options.GraphRoot.empty()) options.GraphRoot = defaults.GraphRoot;
  return options;
}

// ---- The defaults ----

Result<StoreOptions> resolvePaths(StoreOptions options) {
  for (std::string* path : {&options.RunRoot, &options.GraphRoot, &options.RootlessStoragePath}) {
    *path = expandEnvPath(*path, unshare::GetRootlessUID());
  }
  // Checked after the expansion, since a root made only of unset variables is empty by now.
  if (options.RunRoot.empty()) return Errorf("runroot must be set");
  if (options.GraphRoot.empty()) return Errorf("graphroot must be set");
  // An unset image store is empty and cannot match, because an empty graph root was refused above.
  if (options.ImageStore == options.GraphRoot) {
    return Errorf("imagestore {} must either be not set or be a different than graphroot",
                  options.ImageStore);
  }
  return options;
}

Result<StoreOptions> loadStoreOptionsFromConfFile(const std::string& path) {
  // A copy of the shared options, which the steps below may change. For root, a file that is
  // present replaces them whole; for an ordinary user they only serve to derive the defaults that
  // readUserFile falls back on.
  StoreOptions options = TRY(systemOptions());
  if (usePerUserStorage()) {
    options = TRY(getRootlessStorageOpts(options));
    if (TRY(isPresent(path))) options = readUserFile(path, options);
  } else if (TRY(isPresent(path))) {
    TRY(ReloadConfigurationFileIfNeeded(path, options));
  }
  return resolvePaths(std::move(options));
}

Result<StoreOptions> loadStoreOptions() { return loadStoreOptionsFromConfFile(TRY(DefaultConfigFile())); }

}  // namespace

Result<StoreOptions> DefaultStoreOptions() {
  // Kept for the life of the process, failure included, like systemOptions.
  static const Result<StoreOptions> options = loadStoreOptions();
  return options;
}

// Even an ordinary user gets the system's options here. The roots have their variables replaced,
// but symbolic links are not resolved as in resolvePaths.
Result<StoreOptions> BaseStoreOptions() {
  StoreOptions options = TRY(systemOptions());
  for (std::string* root : {&options.RunRoot, &options.GraphRoot}) {
    *root = expandVariables(*root, unshare::GetRootlessUID());
  }
  return withDefaultRoots(std::move(options));
}

// The path returned need not exist: neither the user's file nor the vendor's is checked, so
// callers have to be ready for a missing one.
Result<std::string> DefaultConfigFile() {
  if (const char* given = std::getenv(kConfigVariable)) return std::string(given);
  if (usePerUserStorage()) {
    if (const std::string home = Getenv("XDG_CONFIG_HOME"); !home.empty())
      return path::Join(home, kConfigName);
    const std::string home = homedir::Get();
    if (home.empty()) return Errorf("cannot determine user's homedir");
    return path::Join(home, ".config", kConfigName);
  }
  return std::string(Exists(kAdministratorConfig) ? kAdministratorConfig : kVendorConfig);
}

// A missing file is no error: the options become those of an empty file, with the environment
// still applied. After any other failure they are left untouched.
Status ReloadConfigurationFile(const std::string& path, StoreOptions& options) {
  const Result<TomlConfig> file = ReadTomlConfig(path);
  if (!file && !IsNotExist(file.error())) {
    LogWarning("Failed to read {} {}\n", path, file.error());
    return file.error();
  }
  options = optionsOf(file.value_or(TomlConfig()), path);
  return {};
}

// Remembers a single file, by path and modification time, so reading another path displaces it.
// The options are kept as computed, including what the environment said then. Unlike
// ReloadConfigurationFile, it fails for a missing file, because stat does.
Status ReloadConfigurationFileIfNeeded(const std::string& path, StoreOptions& options) {
  struct Cached {
    std::string path;
    Time modified;
    StoreOptions options;
  };
  static std::mutex mutex;
  static std::optional<Cached> cached;
  // Held while the file is parsed too, so that of several threads asking at once one reads it and
  // the others find it cached.
  const std::lock_guard lock(mutex);

  struct stat info;
  if (stat(path.c_str(), &info) != 0) return MakeSystemError(errno, "stat", path);
  const Time modified = Time::FromUnix(info.st_mtim.tv_sec, static_cast<int32_t>(info.st_mtim.tv_nsec));
  if (cached && cached->path == path && cached->modified == modified) {
    options = cached->options;
    return {};
  }
  // A failed read returns here and leaves the cache as it was, so the next call tries the file
  // again.
  TRY(ReloadConfigurationFile(path, options));
  cached = Cached{path, modified, options};
  return {};
}

}  // namespace storage::config
