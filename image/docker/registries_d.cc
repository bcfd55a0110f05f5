/*
 * Finds the directory of registries.d, merges its YAML files into one configuration and answers
 * questions about a reference from it. Loading is strict: a setting made in two files is an error,
 * so the order in which the directory is read cannot decide which one wins. Both questions, where
 * signatures are stored and whether attachments are used, go through the same walk from the most
 * specific scope to the default entry. Each walk stops at the first entry that answers its own
 * question, so the two answers can come from different entries.
 */
#include "image/docker/registries_d.h"

#include "base/file.h"
#include "base/limits.h"
#include "base/log.h"
#include "base/path.h"
#include "base/text.h"
#include "base/yaml.h"
#include "storage/unshare/unshare.h"

namespace docker {

namespace {

// The first directory that applies is used alone; the user's and the system's are not merged. A
// path set explicitly is returned without a look at whether it exists, and the root prefix applies
// to the system's directory only.
std::string registriesDirPath(const SystemContext& sys) {
  if (!sys.RegistriesDirPath.empty()) return sys.RegistriesDirPath;
  if (const auto home = storage::unshare::HomeDir()) {
    const std::string user = path::Join(*home, ".config/vantor/registries.d");
    if (Exists(user)) return user;
  }
  return path::Join(sys.RootForImplicitAbsolutePaths, "/etc/vantor/registries.d");
}

Result<registryNamespace> readNamespace(const YamlValue& mapping) {
  registryNamespace entry;
  TRY(mapping.Take("lookaside", entry.Lookaside));
  TRY(mapping.Take("lookaside-staging", entry.LookasideStaging));
  TRY(mapping.Take("sigstore", entry.SigStore));
  TRY(mapping.Take("sigstore-staging", entry.SigStoreStaging));
  // Optional, not a plain bool, because useSigstoreAttachments must tell an entry that says false
  // from one that says nothing.
  TRY(mapping.Take("use-sigstore-attachments", entry.UseSigstoreAttachments));
  return entry;
}

Result<registryConfiguration> parse(const std::string& text) {
  const YamlValue file = TRY(YamlValue::Parse(text));
  registryConfiguration configuration;
  // Without this section DefaultDocker stays unset, which is how loadAndMergeConfig knows that a
  // file does not define it.
  if (const YamlValue entry = TRY(file.Member("default-docker")); !entry.Absent()) {
    configuration.DefaultDocker = TRY(readNamespace(entry));
  }
  const YamlValue scopes = TRY(file.Member("docker"));
  for (const auto& [scope, entry] : TRY(scopes.UniqueMembers()))
    configuration.Docker[scope] = TRY(readNamespace(entry));
  return configuration;
}

Result<registryConfiguration> loadAndMergeConfig(const std::string& directory) {
  registryConfiguration all;
  const auto entries = ReadDirectory(directory);
  if (!entries) {
    // A missing directory means that nothing is configured. Other failures are reported, so that
    // an unreadable directory is not taken for an empty one.
    if (IsNotExist(entries.error())) return all;
    return entries.error();
  }
  std::string default_origin;
  // The file that first defined each scope, kept so that the error for a second definition can
  // name both.
  std::map<std::string, std::string> origins;
  constexpr std::string_view kTwice = "Error parsing signature storage configuration:";
  for (const DirectoryEntry& entry : *entries) {
    if (!entry.name.ends_with(".yaml")) continue;
    const std::string file = path::Join(directory, entry.name);
    const std::string text = TRY(ReadFile(file, limits::kConfigurationFile));
    // One file that does not parse fails the whole load; its settings are not passed over in
    // silence.
    registryConfiguration one = TRY(parse(text), "parsing {}", file);
    if (one.DefaultDocker) {
      if (all.DefaultDocker) {
        return Errorf("{} \"default-docker\" defined both in {} and {}", kTwice, Quote(default_origin),
                      Quote(file));
      }
      all.DefaultDocker = std::move(one.DefaultDocker);
      default_origin = file;
    }
    for (auto& [scope, settings] : one.Docker) {
      // emplace leaves an entry that exists untouched, so known->second is still the first file
      // when the scope comes up again.
      const auto [known, fresh] = origins.emplace(scope, file);
      if (!fresh) {
        return Errorf("{} \"docker\" namespace {} defined both in {} and {}", kTwice, Quote(scope),
                      Quote(known->second), Quote(file));
      }
      all.Docker[scope] = std::move(settings);
    }
  }
  return all;
}

std::string topLevelOf(const registryNamespace& entry, bool write) {
  // The order is the precedence, and the loop below depends on it: the two staging keys must stay
  // in front, as reading starts at index 2. Writing tries them first and then falls back to the
  // other two. With "sigstore-staging" and "lookaside" set, writing takes the former and reading
  // the latter.
  const std::pair<const char*, const std::string*> keys[] = {{"lookaside-staging", &entry.LookasideStaging},
                                                             {"sigstore-staging", &entry.SigStoreStaging},
                                                             {"lookaside", &entry.Lookaside},
                                                             {"sigstore", &entry.SigStore}};
  for (size_t i = write ? 0 : 2; i < std::size(keys); ++i) {
    const auto& [key, value] = keys[i];
    if (value->empty()) continue;
    LogDebug("  Using \"{}\" {}", key, RedactUrl(*value));
    return *value;
  }
  return "";
}

// The entries that govern the reference, most specific first; `see` returns true when it has its answer.
template <class See>
void eachEntry(const registryConfiguration& all, const dockerReference& ref, std::string_view purpose,
               See see) {
  // The reference's own identity comes before its namespaces, which keep the order that the
  // reference gives them.
  std::vector<std::string> scopes = {ref.PolicyConfigurationIdentity()};
  for (std::string& scope : ref.PolicyConfigurationNamespaces()) scopes.push_back(std::move(scope));
  for (const std::string& scope : scopes) {
    const auto entry = all.Docker.find(scope);
    if (entry == all.Docker.end()) continue;
    LogDebug(" {}: using \"docker\" namespace {}", purpose, scope);
    // An entry without an answer does not end the search; the broader scopes after it are still
    // asked.
    if (see(entry->second)) return;
  }
  if (!all.DefaultDocker) return;
  LogDebug(" {}: using \"default-docker\" configuration", purpose);
  // Asked last, so its return value no longer matters.
  see(*all.DefaultDocker);
}

// Where signatures are kept when nothing is configured; nothing for a user without a home.
std::optional<Url> builtinDefaultLookasideStorageDir(uid_t user) {
  const auto home = storage::unshare::HomeDir();
  // Root has a fixed directory and needs no home. For others this return also guards the use of
  // *home below.
  if (user != 0 && !home) return {};
  Url url;
  url.scheme = "file";
  url.path = user == 0 ? "/var/lib/vantor/sigstore" : path::Join(*home, ".local/share/vantor/sigstore");
  // A home directory may contain characters that mean something else in a URL, so the path is
  // escaped before it goes in.
  url.path = UrlEscape(url.path, "/");
  return url;
}

}  // namespace

Result<registryConfiguration> loadRegistryConfiguration(const SystemContext& sys) {
  const std::string directory = registriesDirPath(sys);
  LogDebug("Using registries.d directory {}", directory);
  return loadAndMergeConfig(directory);
}

std::string registryConfiguration::signatureTopLevel(const dockerReference& ref, bool write) const {
  std::string found;
  eachEntry(*this, ref, "Lookaside configuration", [&](const registryNamespace& entry) {
    // topLevelOf tries all keys of one entry before the next is asked, so when writing, a plain
    // "lookaside" in a narrow scope wins over a "lookaside-staging" in a broader one.
    found = topLevelOf(entry, write);
    return !found.empty();
  });
  return found;
}

bool registryConfiguration::useSigstoreAttachments(const dockerReference& ref) const {
  bool use = false;
  eachEntry(*this, ref, "Sigstore attachments", [&](const registryNamespace& entry) {
    use = entry.UseSigstoreAttachments.value_or(false);
    // An explicit false ends the search as well, so a narrow scope can switch off what a broader
    // one switches on. If no entry says anything, the answer is false.
    return entry.UseSigstoreAttachments.has_value();
  });
  return use;
}

Result<Url> registryConfiguration::lookasideStorageBaseURL(const dockerReference& ref, bool write) const {
  const std::string configured = signatureTopLevel(ref, write);
  Url url;
  if (configured.empty()) {
    const auto builtin = builtinDefaultLookasideStorageDir(storage::unshare::getRootlessUID());
    // Having no place is a result, not an error. Returning before the repository is appended keeps
    // the path empty, so that callers can test for it.
    if (!builtin) return Url();
    url = *builtin;
    LogDebug(" No signature storage configuration found for {}, using built-in default {}",
             ref.PolicyConfigurationIdentity(), url.Redacted());
  } else {
    url = TRY(Url::Parse(configured), "Invalid signature storage URL {}", RedactUrl(configured));
  }
  const std::string& repository = ref.ref().Path();
  // Cleaning changes a path with "..", "." or doubled slashes, for instance "a/../b" to "b". Such
  // a path could lead out of the configured base, so it is refused and not tidied up.
  if (path::Clean(repository) != repository) {
    return Errorf("Unexpected path elements in Docker reference {} for signature storage",
                  ref.ref().String());
  }
  url.path += "/" + repository;
  return url;
}

}  // namespace docker
