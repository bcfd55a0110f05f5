// There are two formats. Version 2 is what the records of the header describe; version 1 only has three lists
// of registries, and is turned into version 2 when it is read. Drop-in files are merged into the main file in
// order, where a list that is written but empty replaces an earlier one and a list that is absent does not:
// hence the optionals.
#include "image/sysregistries/sysregistries.h"

#include <dirent.h>
#include <sys/stat.h>

#include <algorithm>
#include <map>
#include <mutex>

#include "base/file.h"
#include "base/limits.h"
#include "base/log.h"
#include "base/path.h"
#include "base/regexp.h"
#include "base/text.h"
#include "base/toml.h"
#include "storage/unshare/unshare.h"

namespace sysregistries {

namespace {

// Used in error texts only; the code itself recognises a wildcard by its leading "*.".
constexpr std::string_view kSamplePattern = "*.example.com";
// The same two names are looked for in the user's directory and in the system's, see pathsFor.
constexpr std::string_view kMainFile = "registries.conf", kDropIns = "registries.conf.d";

using List = std::vector<std::string>;

// One file, or several merged ones.
struct Configuration {
  // FindRegistry relies on the order to settle ties, and merge on sortByPrefix to keep the
  // prefixes unique.
  std::vector<Registry> registries;  // sorted by prefix, which is unique
  std::optional<List> unqualified_search_registries;
  // Set for every file that is read, even one without the list; merge copies it only together with
  // a list, so that the two stay in step.
  std::string unqualified_search_registries_origin;
  std::optional<List> credential_helpers;
  // kInvalid stands for "not said" while files are merged. load puts the default in at the end.
  ShortNameMode short_name_mode = ShortNameMode::kInvalid;
  std::string additional_layer_store_auth_helper;
  struct Alias {
    std::optional<reference::Named> value;  // none: an earlier one is reset
    // The path of the file that set or reset the alias.
    std::string origin;
  };
  std::map<std::string, Alias> aliases;
};

// Gives the error the type InvalidRegistries, so that a caller can tell nonsense in a file from a
// file that can't be read.
Error invalid(std::string text) { return Error::Of(InvalidRegistries{std::move(text)}); }

// ---- Reading TOML ----

Status readEndpoint(TomlTable& table, Endpoint& endpoint) {
  TRY(table.Take("location", endpoint.Location));
  TRY(table.Take("insecure", endpoint.Insecure));
  // Also taken for a [[registry]] itself, where it is not allowed: checkRegistry can only refuse
  // it if it was read.
  return table.Take("pull-from-mirror", endpoint.PullFromMirror);
}

// What one file says, before any checks. The aliases and the mode are still plain text here;
// loadConfigFile turns them into their final form in `v2`.
struct Decoded {
  Configuration v2;
  std::map<std::string, std::string> aliases;
  std::string short_name_mode;
  bool has_v2 = false;
  std::optional<List> search, insecure, block;  // version 1
};

// Takes the keys of both versions out of the document without judging the mixture. What is not
// taken here is what loadConfigFile later logs as unknown.
Result<Decoded> decode(TomlTable& top) {
  Decoded decoded;
  Configuration& v2 = decoded.v2;
  for (TomlTable& entry : TRY(top.TakeTables("registry"))) {
    Registry registry;
    TRY(entry.Take("prefix", registry.Prefix));
    // A Registry is an Endpoint too, so its own location goes through the same reader as those of
    // its mirrors.
    TRY(readEndpoint(entry, registry));
    TRY(entry.Take("blocked", registry.Blocked));
    TRY(entry.Take("mirror-by-digest-only", registry.MirrorByDigestOnly));
    for (TomlTable& mirror : TRY(entry.TakeTables("mirror"))) {
      TRY(readEndpoint(mirror, registry.Mirrors.emplace_back()));
    }
    v2.registries.push_back(std::move(registry));
  }
  TRY(top.Take("unqualified-search-registries", v2.unqualified_search_registries));
  TRY(top.Take("credential-helpers", v2.credential_helpers));
  TRY(top.Take("short-name-mode", decoded.short_name_mode));
  TRY(top.Take("additional-layer-store-auth-helper", v2.additional_layer_store_auth_helper));
  TRY(top.Take("aliases", decoded.aliases));
  // A list counts as soon as it is written, even if it is empty. The mode and the layer store
  // helper count only when they are not empty, since a plain string can't tell "" from absent.
  decoded.has_v2 = top.Has("registry") || top.Has("aliases") || v2.unqualified_search_registries ||
                   v2.credential_helpers || !decoded.short_name_mode.empty() ||
                   !v2.additional_layer_store_auth_helper.empty();

  TomlTable v1 = TRY(top.TakeTable("registries"));
  // Pointers to the optionals, so that the loop fills the fields in place. A list that is not
  // written must stay unset: one that is set, even if empty, makes the file version 1.
  const std::pair<const char*, std::optional<List>*> lists[] = {
      {"search", &decoded.search}, {"insecure", &decoded.insecure}, {"block", &decoded.block}};
  for (const auto& [name, list] : lists) {
    TomlTable table = TRY(v1.TakeTable(name));
    TRY(table.Take("registries", *list));
  }
  return decoded;
}

// ---- Checking and normalising one file ----

Result<std::string> parseLocation(const std::string& text) {
  // Trailing slashes go, since a rewritten name is the location followed by the rest of the name,
  // which brings its own slash: "m1.test/cache//" becomes "m1.test/cache", and "/x:1" is appended
  // to that.
  std::string location = text;
  while (location.ends_with('/')) location.pop_back();
  if (location.starts_with("http://") || location.starts_with("https://"))
    return invalid(fmt::format("invalid location '{}': URI schemes are not supported", text));
  return location;
}

// Makes one entry per location out of the two lists, with the location as its prefix. The search
// list is not handled here; loadConfigFile copies it over.
Result<std::vector<Registry>> convertToV2(const Decoded& v1) {
  std::vector<Registry> registries;
  // Finds or adds the entry for a location. The pointer is good only until the next call, which
  // may grow the vector and move its elements, so callers use it at once.
  const auto entry = [&registries](const std::string& text) -> Result<Registry*> {
    const std::string location = TRY(parseLocation(text));
    // Compared after trimming: "i.test/" in one list and "i.test" in the other give a single entry
    // that is both blocked and insecure. Two entries would differ in these flags and be refused by
    // postProcessRegistries.
    for (Registry& known : registries) {
      if (known.Location == location) return &known;
    }
    Registry& fresh = registries.emplace_back();
    fresh.Location = fresh.Prefix = location;
    return &fresh;
  };
  for (const std::string& text : v1.block.value_or(List())) TRY(entry(text))->Blocked = true;
  for (const std::string& text : v1.insecure.value_or(List())) TRY(entry(text))->Insecure = true;
  return registries;
}

// Called by checkRegistry once the prefix of the registry is settled, as the messages quote it.
Status checkMirror(const Registry& registry, Endpoint& mirror) {
  mirror.Location = TRY(parseLocation(mirror.Location));
  if (mirror.Location.empty()) return invalid("invalid condition: mirror location is unset");
  const std::string& usage = mirror.PullFromMirror;
  // The setting for the whole registry and the one for a mirror exclude each other whatever the
  // value, even "all".
  if (registry.MirrorByDigestOnly && !usage.empty()) {
    return invalid(
        fmt::format("cannot set mirror usage mirror-by-digest-only for the registry ({}) and "
                    "pull-from-mirror for per-mirror ({}) "
                    "at the same time",
                    Quote(registry.Prefix), Quote(mirror.Location)));
  }
  if (!usage.empty() && usage != "all" && usage != "digest-only" && usage != "tag-only") {
    return invalid(fmt::format("unsupported pull-from-mirror value {} for mirror {}", Quote(usage),
                               Quote(mirror.Location)));
  }
  return {};
}

// Normalises the entry in place. Afterwards the location is empty only for a wildcard prefix,
// which rewriteReference depends on.
Status checkRegistry(Registry& registry) {
  registry.Location = TRY(parseLocation(registry.Location));
  if (registry.Prefix.empty()) {
    if (registry.Location.empty()) return invalid("invalid condition: both location and prefix are unset");
    // Without a prefix an entry governs the names that begin with its own location.
    registry.Prefix = registry.Location;
  } else {
    registry.Prefix = TRY(parseLocation(registry.Prefix));
    // An empty location means "leave the name as it is". That is allowed only for a wildcard,
    // which covers many hosts and so has no single location to fall back on.
    if (registry.Location.empty() && !registry.Prefix.starts_with("*.")) {
      return invalid(fmt::format("invalid condition: location is unset and prefix is not in the format: {}",
                                 kSamplePattern));
    }
  }
  if (!registry.PullFromMirror.empty())
    return Errorf("pull-from-mirror must not be set for a non-mirror registry {}", Quote(registry.Prefix));
  // Comes last, because checkMirror needs the final prefix for its messages.
  for (Endpoint& mirror : registry.Mirrors) TRY(checkMirror(registry, mirror));
  return {};
}

// Keeps the first of several entries with one prefix.
void sortByPrefix(std::vector<Registry>& registries) {
  // The sort has to be stable: "first" means first in the file, or, when called from merge, from
  // the later file. std::unique then keeps the front one of each run of equal prefixes.
  std::stable_sort(registries.begin(), registries.end(),
                   [](const Registry& a, const Registry& b) { return a.Prefix < b.Prefix; });
  registries.erase(std::unique(registries.begin(), registries.end(),
                               [](const Registry& a, const Registry& b) { return a.Prefix == b.Prefix; }),
                   registries.end());
}

// Runs once for each file, before merging, and for converted version 1 files as well. The steps
// depend on each other: locations are normalised first, then compared, and duplicates are dropped
// last.
Status postProcessRegistries(Configuration& configuration) {
  std::vector<Registry>& registries = configuration.registries;
  for (Registry& registry : registries) TRY(checkRegistry(registry));

  // Several prefixes may lead to one place, but they must agree on whether it is insecure or
  // blocked. With a.test at a.test, and b.test also at a.test but insecure, the file is refused.
  // The map holds pointers into `registries`, which must not be reordered while it is in use.
  std::map<std::string, std::vector<const Registry*>> same_place;
  // A wildcard without a location is compared by its prefix.
  const auto place = [](const Registry& r) { return r.Location.empty() ? r.Prefix : r.Location; };
  for (const Registry& registry : registries) same_place[place(registry)].push_back(&registry);
  for (const Registry& registry : registries) {
    for (const Registry* other : same_place[place(registry)]) {
      const char* conflict = registry.Insecure != other->Insecure ? "insecure"
                             : registry.Blocked != other->Blocked ? "blocked"
                                                                  : nullptr;
      if (conflict) {
        return invalid(fmt::format("registry '{}' is defined multiple times with conflicting '{}' setting",
                                   registry.Location, conflict));
      }
    }
  }

  // The group makes ^ and $ apply to the whole pattern, whatever alternatives it has. So an entry
  // must be a host with an optional port, and "a.test/ns" is refused.
  static const std::string whole_domain = "^(?:" + reference::DomainPattern() + ")$";
  static const regexp::Regexp domain(whole_domain);
  if (configuration.unqualified_search_registries) {
    for (std::string& registry : *configuration.unqualified_search_registries) {
      // The trimmed form is written back, so "a.test/" is stored as "a.test".
      registry = TRY(parseLocation(registry));
      if (!domain.MatchString(registry))
        return invalid("Invalid unqualified-search-registries entry " + Quote(registry));
    }
  }
  // Only now, so that a second entry with the same prefix and place but another flag is reported
  // above instead of being dropped silently.
  sortByPrefix(registries);
  return {};
}

// The spelling is exact: "Permissive" is an error. An empty text is not, and yields the value that
// merge passes over.
Result<ShortNameMode> parseShortNameMode(const std::string& mode) {
  if (mode.empty()) return ShortNameMode::kInvalid;
  if (mode == "disabled") return ShortNameMode::kDisabled;
  if (mode == "permissive") return ShortNameMode::kPermissive;
  if (mode == "enforcing") return ShortNameMode::kEnforcing;
  return Errorf("invalid short-name mode: {}", Quote(mode));
}

// Tells a host from the first part of a path, as usual for image names: it has a dot or a port, or
// is "localhost". In "team/app" the "team" is no registry, in "b.test/b" the "b.test" is.
bool hasRegistry(const reference::Named& name) {
  return name.Domain().find_first_of(".:") != std::string::npos || name.Domain() == "localhost";
}

// The name of an alias must be a bare repository. If several things are in excess, only the first
// is named, in the order digest, tag, registry.
Status validateShortName(const std::string& name) {
  const reference::Named parsed = TRY(reference::Parse(name), "cannot parse short name: {}", Quote(name));
  const char* excess = parsed.Digest()       ? "digest"
                       : parsed.Tag()        ? "tag"
                       : hasRegistry(parsed) ? "registry"
                                             : nullptr;
  if (excess) return Errorf("invalid short name {}: must not contain {}", Quote(name), excess);
  return {};
}

// The value must be a full repository with its registry, but without tag or digest.
Result<reference::Named> parseShortNameValue(const std::string& alias) {
  const reference::Named parsed = TRY(reference::Parse(alias), "parsing alias {}", Quote(alias));
  const char* excess = parsed.Digest() ? "digest" : parsed.Tag() ? "tag" : nullptr;
  if (excess) return Errorf("invalid alias {}: must not contain {}", Quote(alias), excess);
  if (!hasRegistry(parsed))
    return Errorf("invalid alias {}: must contain registry and repository", Quote(alias));
  return reference::ParseNormalizedNamed(alias);
}

// Goes on after a bad entry, so that one message lists all mistakes of the file, a line for each,
// in the order of the alias names.
Status readAliases(const std::map<std::string, std::string>& aliases, const std::string& origin,
                   Configuration& configuration) {
  std::vector<Error> errors;
  for (const auto& [name, value] : aliases) {
    if (const Status valid = validateShortName(name); !valid) errors.push_back(valid.error());
    Configuration::Alias alias{{}, origin};
    if (!value.empty()) {
      auto named = parseShortNameValue(value);
      if (!named) errors.push_back(named.error());
      if (named) alias.value = std::move(*named);
    }
    // An alias with an empty value is stored too, without a target, so that it can displace one
    // from an earlier file when merged.
    configuration.aliases.insert_or_assign(name, std::move(alias));
  }
  if (!errors.empty()) return JoinErrors("", "\n", "", errors);
  return {};
}

// Reads, converts and checks a single file. `force_v2` is set for drop-ins, which may not use
// version 1.
Result<Configuration> loadConfigFile(const std::string& path, bool force_v2) {
  LogDebug("Loading registries configuration {}", Quote(path));
  TomlTable document = TRY(TomlTable::Read(path));
  Decoded decoded = TRY(decode(document));
  // Must follow decode, which takes the known keys. Unknown ones are only logged and don't make
  // the file fail.
  const List undecoded = document.Unknown();
  if (!undecoded.empty()) LogDebug("Failed to decode keys [{}] from {}", Join(undecoded, " "), Quote(path));

  Configuration& configuration = decoded.v2;
  // Version 1 is recognised by any of its three lists being written. Its entries are filled in
  // before postProcessRegistries, so they pass the same checks as those of version 2.
  if (decoded.search || decoded.insecure || decoded.block) {
    if (force_v2) return invalid("registry must be in v2 format but is in v1");
    if (decoded.has_v2) return invalid("mixing sysregistry v1/v2 is not supported: " + document.OnOneLine());
    configuration.registries = TRY(convertToV2(decoded));
    // The optional is copied as it is: without a search list nothing is set, and the file replaces
    // no earlier list.
    configuration.unqualified_search_registries = decoded.search;
  }
  TRY(postProcessRegistries(configuration));
  configuration.unqualified_search_registries_origin = path;
  configuration.short_name_mode = TRY(parseShortNameMode(decoded.short_name_mode));
  for (const Registry& registry : configuration.registries) {
    // refMatchingPrefix compares a wildcard with the host alone, cut off before the first of these
    // characters. "*.a.test:5000" could therefore never match a name.
    if (registry.Prefix.starts_with("*.") && registry.Prefix.find_first_of("/@:") != std::string::npos) {
      return invalid(fmt::format(
          "Wildcarded prefix should be in the format: {}. Current prefix {} is incorrectly formatted",
          kSamplePattern, Quote(registry.Prefix)));
    }
  }
  TRY(readAliases(decoded.aliases, path, configuration), "validating short-name aliases");
  // `configuration` is a reference into `decoded`, so without the move it would be copied.
  return std::move(configuration);
}

// ---- Finding and merging the files ----

// The files that apply; any of them may be empty. What is loaded is kept by them. Directories that are links
// are not followed.
struct Paths {
  std::string config, config_directory, user_config_directory;
  // Lets Paths be the key of the map in getConfig.
  auto operator<=>(const Paths&) const = default;
};

// An explicit path wins, then the user's main file if it exists, then the system's below the root
// given in `sys`. An explicit drop-in directory replaces both usual ones. A main file of the user
// also shuts out the drop-ins of the system, but not the user's.
Paths pathsFor(const SystemContext& sys) {
  // Without a home there are no files of the user's, least of all those of the working directory.
  const auto home = storage::unshare::HomeDir();
  const auto user = [&home](std::string_view name) {
    return home ? path::Join(*home, ".config/vantor", name) : std::string();
  };
  const std::string user_file = user(kMainFile), user_drop_ins = user(kDropIns);
  const std::string& explicit_drop_ins = sys.SystemRegistriesConfDirPath;
  const auto system = [&sys](std::string_view name) {
    return path::Join(sys.RootForImplicitAbsolutePaths, "/etc/vantor", name);
  };
  std::string config = sys.SystemRegistriesConfPath;
  if (config.empty() && Exists(user_file))
    return explicit_drop_ins.empty() ? Paths{user_file, "", user_drop_ins}
                                     : Paths{user_file, explicit_drop_ins, ""};
  if (config.empty()) config = system(kMainFile);
  return explicit_drop_ins.empty() ? Paths{config, system(kDropIns), user_drop_ins}
                                   : Paths{config, explicit_drop_ins, ""};
}

// The user's directory comes second, so its files are merged later and win over those of the
// system.
Result<List> dropInConfigs(const Paths& paths) {
  List files;
  for (const std::string& directory : {paths.config_directory, paths.user_config_directory}) {
    struct stat info;
    // lstat looks at the link and not at its target. If it fails for another reason, ReadDirectory
    // below gets to report that.
    if (directory.empty() || (lstat(directory.c_str(), &info) == 0 && S_ISLNK(info.st_mode))) continue;
    const auto entries = ReadDirectory(directory);
    // Having no such directory is normal. Other errors make the whole load fail, as settings might
    // be lost otherwise.
    if (!entries && IsNotExist(entries.error())) continue;
    if (!entries) return Errorf("reading registries.conf.d: {}", Wrap(entries.error()));
    for (const DirectoryEntry& entry : *entries) {
      if (entry.type != DT_DIR && entry.name.ends_with(".conf"))
        files.push_back(path::Join(directory, entry.name));
    }
  }
  return files;
}

// Lays a later file over what has been gathered so far. Only what the drop-in really says has an
// effect.
void merge(Configuration& all, Configuration&& drop_in) {
  // The later entry replaces the whole earlier one, so it must stand in front.
  drop_in.registries.insert(drop_in.registries.end(), std::make_move_iterator(all.registries.begin()),
                            std::make_move_iterator(all.registries.end()));
  all.registries = std::move(drop_in.registries);
  sortByPrefix(all.registries);
  if (drop_in.unqualified_search_registries) {
    all.unqualified_search_registries = std::move(drop_in.unqualified_search_registries);
    all.unqualified_search_registries_origin = drop_in.unqualified_search_registries_origin;
  }
  if (drop_in.credential_helpers) all.credential_helpers = std::move(drop_in.credential_helpers);
  if (drop_in.short_name_mode != ShortNameMode::kInvalid) all.short_name_mode = drop_in.short_name_mode;
  // An empty text can't be told from an absent one here, so a drop-in can't clear this helper.
  if (!drop_in.additional_layer_store_auth_helper.empty())
    all.additional_layer_store_auth_helper = drop_in.additional_layer_store_auth_helper;
  for (auto& [name, alias] : drop_in.aliases) all.aliases.insert_or_assign(name, std::move(alias));
}

// Reads the main file, lays the drop-ins over it and fills in the defaults. A drop-in that is
// invalid fails everything.
Result<Configuration> load(const SystemContext& sys, const Paths& paths) {
  Configuration all;
  auto main = loadConfigFile(paths.config, false);
  if (main)
    all = std::move(*main);
  else if (!IsNotExist(main.error()) || !sys.SystemRegistriesConfPath.empty())
    return Errorf("loading registries configuration {}: {}", Quote(paths.config), Wrap(main.error()));
  for (const std::string& file : TRY(dropInConfigs(paths))) {
    merge(all, TRY(loadConfigFile(file, true), "loading drop-in registries configuration {}", Quote(file)));
  }
  // The defaults wait until all files are merged. Set earlier, they would look like something a
  // file had said.
  if (all.short_name_mode == ShortNameMode::kInvalid) all.short_name_mode = ShortNameMode::kPermissive;
  // An empty list gets the default as well, which lets CredentialHelpers read the optional without
  // a test.
  if (!all.credential_helpers || all.credential_helpers->empty())
    all.credential_helpers = List{std::string(kAuthFileHelper)};
  return all;
}

// The files are looked for again on each call, and the result is kept under the set of paths. If
// the user's main file appears later, the key is another one and that configuration is loaded.
Result<std::shared_ptr<const Configuration>> getConfig(const SystemContext& sys) {
  static std::mutex mutex;
  // Never freed, so that it can still be used while the process is ending.
  static auto* loaded = new std::map<Paths, std::shared_ptr<const Configuration>>;
  const Paths paths = pathsFor(sys);
  // Held while loading too: threads that ask at the same time wait, and the files are read once.
  std::lock_guard lock(mutex);
  auto& known = (*loaded)[paths];
  // If load fails, the slot stays null and the next question tries again. A failure is not kept.
  if (!known) known = std::make_shared<const Configuration>(TRY(load(sys, paths)));
  return known;
}

// ---- Matching ----

bool endsName(std::string_view name, size_t at) {
  // `at` may be at most the size of the name. It keeps "a.test" from matching "a.testx/x:1", where
  // an "x" stands at position 6.
  return at == name.size() || name[at] == '/' || name[at] == ':' || name[at] == '@';
}

// How much of the name the prefix stands for; absent when it doesn't match.
std::optional<size_t> refMatchingPrefix(std::string_view name, std::string_view prefix) {
  size_t end = prefix.size();
  if (prefix.starts_with("*.")) {
    const std::string_view host = name.substr(0, name.find_first_of("/:@"));
    // The dot stays in the comparison: ".corp.test" ends "a.corp.test" but not "corp.test", so the
    // domain itself is not covered.
    if (!host.ends_with(prefix.substr(1))) return {};
    // The whole host counts as matched, not just the suffix. For "a.corp.test/team/app:1" that is
    // 11, and the rest is "/team/app:1". A port belongs to the rest.
    end = host.size();
  } else if (!name.starts_with(prefix)) {
    return {};
  }
  if (!endsName(name, end)) return {};
  return end;
}

// Replaces the matched part by the location of the endpoint. `prefix` is that of the registry, for
// its mirrors as well. With prefix "a.test" and location "first.test", "a.test:5000/x:1" becomes
// "first.test:5000/x:1".
Result<reference::Named> rewriteReference(const Endpoint& endpoint, const reference::Named& ref,
                                          const std::string& prefix) {
  const std::string text = ref.String();
  const auto matched = refMatchingPrefix(text, prefix);
  if (!matched) return Errorf("invalid prefix '{}' for reference '{}'", prefix, text);
  if (endpoint.Location.empty()) {
    if (prefix.starts_with("*.")) return ref;
    return Errorf("invalid prefix '{}' for empty location, should be in the format: {}", prefix,
                  kSamplePattern);
  }
  // Parsed anew, since location and rest together need not make a valid name.
  return TRY(reference::ParseNamed(endpoint.Location + text.substr(*matched)), "rewriting reference");
}

}  // namespace

Result<std::vector<PullSource>> Registry::PullSourcesFromReference(
    const reference::Named& ref, const std::optional<reference::Named>& copied_to) const {
  const bool digested = ref.Digest().has_value();
  // Compares repositories, not images: tag and digest are left out, and "m3.test:443/x" counts as
  // "m3.test/x".
  const auto is_written = [&](const reference::Named& image) {
    return copied_to && reference::UsualSpelling(copied_to->Name()) == reference::UsualSpelling(image.Name());
  };
  bool in_place = is_written(ref);
  std::vector<PullSource> sources;
  for (const Endpoint& mirror : Mirrors) {
    // An error is kept for now and returned only if the mirror gets past the tests below. A mirror
    // that would not be used does no harm.
    auto rewritten = rewriteReference(mirror, ref, Prefix);
    const bool is_target = rewritten && is_written(*rewritten);
    // Noted before the mirror can be skipped, so writing to a digest-only mirror counts even when
    // a tag is wanted.
    in_place = in_place || is_target;
    if (is_target && !(Blocked && digested)) continue;
    if (!digested && (MirrorByDigestOnly || mirror.PullFromMirror == "digest-only")) continue;
    if (digested && mirror.PullFromMirror == "tag-only") continue;
    sources.push_back({mirror, TRY(std::move(rewritten)), true});
  }
  // Matters only for a blocked registry and a digest, as the target was skipped above in the other
  // cases.
  std::stable_partition(sources.begin(), sources.end(),
                        [&](const PullSource& source) { return !is_written(source.Reference); });
  PullSource primary{*this, TRY(rewriteReference(*this, ref, Prefix))};
  in_place = in_place || is_written(primary.Reference);
  if (in_place && !Blocked) {
    // A tag may mean something older on a mirror, so only the primary location remains.
    if (!digested) sources.clear();
    sources.insert(sources.begin(), std::move(primary));
  } else {
    sources.push_back(std::move(primary));
  }
  return sources;
}

Result<std::optional<Registry>> FindRegistry(const SystemContext& sys, std::string_view name) {
  const auto configuration = TRY(getConfig(sys));
  const Registry* best = nullptr;
  for (const Registry& registry : configuration->registries) {
    // Strictly longer, so of equally long matches the first in sorted order wins: for "x.b.test/i"
    // that is "*.b.test" and not "x.b.test", since "*" sorts before letters.
    if (refMatchingPrefix(name, registry.Prefix) && (!best || registry.Prefix.size() > best->Prefix.size()))
      best = &registry;
  }
  if (!best) return std::nullopt;
  return *best;
}

Status CheckNotBlocked(const SystemContext& sys, std::string_view name) {
  const std::string registry = ToLower(Cut(name, "/").before);
  const std::string lower = registry + std::string(name.substr(registry.size()));
  // From the name as written to the most general spelling. All are needed: with entries for
  // "B.test:443" and a blocked "b.test:443", the name "B.test:443/x" finds the first as written
  // and the blocked one only in lower case.
  for (const std::string& spelling : {std::string(name), lower, reference::UsualSpelling(name)}) {
    const auto entry = TRY(FindRegistry(sys, spelling));
    if (entry && entry->Blocked)
      return Errorf("registry {} is blocked in {} or {}", entry->Prefix, ConfigPath(sys), ConfigDirPath(sys));
    // Stops before the port is dropped. "c.test:443/x" with an entry "c.test:443" is thus not
    // judged by a blocked "c.test".
    if (entry && entry->Prefix.starts_with(registry)) break;  // its own, with the port if it has one
  }
  return {};
}

Result<SearchRegistries> UnqualifiedSearchRegistriesWithOrigin(const SystemContext& sys) {
  const auto configuration = TRY(getConfig(sys));
  // If no file has a list the answer is empty, and the origin is then the main file, or "" if
  // there was none.
  return SearchRegistries{configuration->unqualified_search_registries.value_or(List()),
                          configuration->unqualified_search_registries_origin};
}

Result<std::vector<std::string>> UnqualifiedSearchRegistries(const SystemContext& sys) {
  return TRY(UnqualifiedSearchRegistriesWithOrigin(sys)).Registries;
}

Result<std::vector<std::string>> CredentialHelpers(const SystemContext& sys) {
  return *TRY(getConfig(sys))->credential_helpers;
}

Result<std::string> AdditionalLayerStoreAuthHelper(const SystemContext& sys) {
  return TRY(getConfig(sys))->additional_layer_store_auth_helper;
}

std::string ConfigPath(const SystemContext& sys) { return pathsFor(sys).config; }
// Names one directory even where two are in use, the user's before the system's. An explicit
// directory leaves the user's empty and is therefore the one returned.
std::string ConfigDirPath(const SystemContext& sys) {
  const Paths paths = pathsFor(sys);
  return paths.user_config_directory.empty() ? paths.config_directory : paths.user_config_directory;
}

}  // namespace sysregistries
