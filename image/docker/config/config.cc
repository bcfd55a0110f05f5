/*
 * Finds, stores and removes registry logins, which live in JSON auth files or in external
 * credential helpers. A look-up asks the configured helpers in order; one name in that list stands
 * for the auth files, which are then searched one after another until one yields a login. Storing
 * and removing first settle the key, the helpers and the file editor in one Editing value. They
 * then pass a callback to that editor, which locks, reads, lets the callback change the parsed
 * entries and writes the file back if the callback asks for it.
 */
#include "image/docker/config/config.h"

#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <vector>

#include "base/environment.h"
#include "base/file.h"
#include "base/json.h"
#include "base/limits.h"
#include "base/log.h"
#include "base/path.h"
#include "base/process.h"
#include "base/text.h"
#include "image/docker/config/helper.h"
#include "image/sysregistries/sysregistries.h"
#include "storage/unshare/unshare.h"

namespace docker::config {

using sysregistries::kAuthFileHelper;

namespace {

constexpr char kBothPaths[] = "AuthFilePath and DockerCompatAuthFilePath can not be set simultaneously";

struct Entry {
  Secret auth;  // base64 of "user:password"
  Secret identity_token;
  static constexpr auto JsonFields() {
    // Empty fields are left out, so a login stored with just a user name and password is written
    // with "auth" alone.
    return std::tuple(Field("auth", &Entry::auth, OmitEmpty),
                      Field("identitytoken", &Entry::identity_token, OmitEmpty));
  }
};

struct AuthFile {
  std::map<std::string, Entry> auths;
  std::map<std::string, std::string> cred_helpers;  // by registry
  static constexpr auto JsonFields() {
    return std::tuple(Field("auths", &AuthFile::auths), Field("credHelpers", &AuthFile::cred_helpers));
  }
};

// Whether the key names more than a registry.
Result<bool> validateKey(std::string_view key) {
  // A key is host[:port] with an optional path: "localhost:5000" gives false and
  // "localhost:5000/team/app" gives true. The colon test looks only behind the first slash, which
  // lets the port through but rejects "localhost:5000/app:v1".
  if (key.starts_with("http://") || key.starts_with("https://"))
    return Errorf("key {} contains http[s]:// prefix", key);
  if (key.find('@') != key.npos) return Errorf("key {} contains a '@' character", key);
  const CutResult cut = Cut(key, "/");
  if (cut.after.find(':') != cut.after.npos)
    return Errorf("key {} contains a ':' character after host[:port]", key);
  return cut.found;
}

// ---- Which files ----

struct authPath {
  std::string path;
  // Set when the top level of the file is the registry map itself, with no "auths" around it. Such
  // a file is read, but modifyJSON refuses to write it.
  bool legacy_format = false;  // the bare entries
};

// The file that is written, and whether the caller chose it.
Result<std::pair<authPath, bool>> getPathToAuth(const SystemContext& sys) {
  // The first setting present wins, in the order of these tests. The bool in the result tells
  // getAuthFilePaths whether to search this file alone.
  if (!sys.AuthFilePath.empty() && !sys.DockerCompatAuthFilePath.empty()) return Errorf("{}", kBothPaths);
  if (!sys.AuthFilePath.empty()) return std::pair(authPath{sys.AuthFilePath}, true);
  if (!sys.DockerCompatAuthFilePath.empty()) return std::pair(authPath{sys.DockerCompatAuthFilePath}, true);
  if (!sys.LegacyFormatAuthFilePath.empty())
    return std::pair(authPath{sys.LegacyFormatAuthFilePath, true}, true);
  const std::string shared = fmt::format("/run/vantor/{}/auth.json", storage::unshare::GetRootlessUID());
  // With the root "/mnt" and user 1000 this gives /mnt/run/vantor/1000/auth.json. It is tested
  // before the environment, so that $XDG_RUNTIME_DIR cannot lead out of the given root.
  if (!sys.RootForImplicitAbsolutePaths.empty())
    return std::pair(authPath{path::Join(sys.RootForImplicitAbsolutePaths, shared)}, false);
  const std::string runtime = Getenv("XDG_RUNTIME_DIR");
  if (runtime.empty()) return std::pair(authPath{shared}, false);
  // Only a directory that is missing is an error; after any other failure of Exists the path is
  // built all the same.
  if (const Status found = Exists(runtime); !found && IsNotExist(found.error())) {
    return Errorf(
        "{} directory set by $XDG_RUNTIME_DIR does not exist. Either create the directory or unset "
        "$XDG_RUNTIME_DIR.: {}",
        Quote(runtime), Wrap(found.error()));
  }
  return std::pair(authPath{path::Join(runtime, "vantor/auth.json")}, false);
}

// The order of the result is the order of the search. A file that the caller chose is returned
// alone, so a login from the home directory never stands in for one that it lacks. If the first
// file cannot be settled, the others are still searched.
std::vector<authPath> getAuthFilePaths(const SystemContext& sys) {
  std::vector<authPath> paths;
  if (auto primary = getPathToAuth(sys)) {
    const auto& [file, chosen] = *primary;
    if (chosen) return {file};
    // /run/vantor is root's alone once root has used it: a directory that we may not enter holds no login of
    // ours.
    if (const Status found = Exists(file.path); found || found.error().Errno() != EACCES)
      paths.push_back(file);
  } else {
    LogWarning("{}: Trying to pull image in the event that it is a public image.", primary.error());
  }
  // Without a home only what the environment names is searched, least of all the working directory.
  const auto home = storage::unshare::HomeDir();
  // A directory from the environment replaces the one below home, and in_home drops out.
  // DOCKER_CONFIG=/srv/d gives /srv/d/config.json; without it, a home of /home/u gives
  // /home/u/.docker/config.json. With neither, nothing is added.
  const auto add = [&](const std::string& directory, const char* in_home, const char* file, bool legacy) {
    if (!directory.empty())
      paths.push_back({path::Join(directory, file), legacy});
    else if (home)
      paths.push_back({path::Join(*home, in_home, file), legacy});
  };
  add(Getenv("XDG_CONFIG_HOME"), ".config", "vantor/auth.json", false);
  add(Getenv("DOCKER_CONFIG"), ".docker", "config.json", false);
  add("", "", ".dockercfg", true);
  return paths;
}

// ---- Reading one file ----

Result<AuthFile> parse(const authPath& path) {
  const auto text = ReadFile(path.path, limits::kConfigurationFile);
  if (!text) {
    // A file that is not there counts as one without logins, so the search goes on to the next
    // path. Other read errors are returned.
    if (IsNotExist(text.error())) return AuthFile();
    return text.error();
  }
  AuthFile file;
  // A legacy document decodes straight into auths and leaves cred_helpers empty, so it can never
  // send a look-up to a helper.
  const Status decoded =
      path.legacy_format ? json::DecodeInto(*text, file.auths) : json::DecodeInto(*text, file);
  if (!decoded) return Errorf("unmarshaling JSON at {}: {}", Quote(path.path), Wrap(decoded.error()));
  return file;
}

// Files call the default registry by several names; this one stands for all.
std::string normalizeRegistry(std::string_view registry) {
  const bool is_default = registry == reference::kDefaultDomain || registry == reference::kDefaultApiHost;
  return std::string(is_default ? reference::kLegacyDefaultDomain : registry);
}

std::string normalizeAuthFileKey(std::string_view key, bool legacy_format) {
  bool address = legacy_format;
  for (const std::string_view scheme : {"http://", "https://"}) {
    if (key.starts_with(scheme)) key.remove_prefix(scheme.size()), address = true;
  }
  return normalizeRegistry(address ? Cut(key, "/").before : key);
}

Result<DockerAuthConfig> decodeDockerAuth(const std::string& path, const std::string& key,
                                          const Entry& entry) {
  // Text that is not base64 is an error, unlike an entry without a login, which gives an empty
  // result below.
  const Secret decoded(TRY(FromBase64(entry.auth.Reveal())));
  // The cut is at the first colon, so a password may contain more of them: "user:a:b" gives the
  // user "user" and the password "a:b".
  const CutResult pair = Cut(decoded.Reveal(), ":");
  if (!pair.found) {
    if (!decoded.Empty()) {
      LogWarning("Error parsing the \"auth\" field of a credential entry {} in {}, missing semicolon",
                 Quote(key), Quote(path));
    } else {
      LogDebug("Found an empty credential entry {} in {} (an unhandled credential helper marker?), moving on",
               Quote(key), Quote(path));
    }
    // An empty result lets GetCredentials go on to the next file.
    return DockerAuthConfig();
  }
  // NUL bytes are trimmed from both ends of the password; those inside it are kept.
  std::string_view password = pair.after;
  while (password.starts_with('\0')) password.remove_prefix(1);
  while (password.ends_with('\0')) password.remove_suffix(1);
  return DockerAuthConfig{.Username = std::string(pair.before),
                          .Password = Secret(std::string(password)),
                          .IdentityToken = entry.identity_token};
}

Result<DockerAuthConfig> findCredentialsInFile(const Context& ctx, const std::string& key,
                                               const std::string& registry, const authPath& path) {
  const AuthFile file = TRY(parse(path), "reading JSON file {}", Quote(path.path));
  // A helper named for the registry settles the look-up in this file: its auths are not consulted,
  // even if the helper has nothing. SetCredentials relies on this order.
  if (const auto helper = file.cred_helpers.find(registry); helper != file.cred_helpers.end()) {
    LogDebug("Looking up in credential helper {} based on credHelpers entry in {}", helper->second,
             path.path);
    return getCredsFromCredHelper(ctx, helper->second, registry);
  }
  // From the repository up to the registry.
  for (std::string candidate = path.legacy_format ? registry : key;;
       candidate.resize(candidate.find_last_of('/'))) {
    // For "quay.io/team/app" the tries are that key, then "quay.io/team", then "quay.io". The
    // longest one present is taken, even if its login turns out to be empty.
    if (const auto entry = file.auths.find(candidate); entry != file.auths.end())
      return decodeDockerAuth(path.path, candidate, entry->second);
    // The test must come before the loop step: without a slash find_last_of gives npos, and resize
    // would throw.
    if (candidate.find('/') == candidate.npos) break;
  }
  const std::string normalized = normalizeRegistry(registry);
  for (const auto& [name, entry] : file.auths) {
    if (normalizeAuthFileKey(name, path.legacy_format) == normalized)
      return decodeDockerAuth(path.path, name, entry);
  }
  LogDebug("No credentials matching {} found in {}", key, path.path);
  return DockerAuthConfig();
}

// ---- Changing a file ----

// A file is shared with other programs, so what is not changed is kept as its text.
using Members = std::map<std::string, json::Raw>;
// Entries stay raw text, so fields that Entry does not know survive a rewrite. A change to
// cred_helpers reaches the file in one case only: modifyJSON drops the member once the map is
// empty. Otherwise its old text is written back.
struct EditedFile {
  Members auths;
  std::map<std::string, std::string> cred_helpers;
  static constexpr auto JsonFields() {
    return std::tuple(Field("auths", &EditedFile::auths), Field("credHelpers", &EditedFile::cred_helpers));
  }
};

// With write false the file stays as it is, as when a helper took the login. A description that is
// not empty is returned to the caller in place of the file's path.
struct Change {
  bool write = false;
  std::string description;
};
using Edit = std::function<Result<Change>(EditedFile&)>;

// The file that is replaced: a link stays, and a target that is not there yet is made.
Result<std::string> behindLinks(const std::string& path) {
  constexpr int kMostLinks = 40;  // as for the kernel
  const std::filesystem::path given = TRY(path::Absolute(path));
  std::filesystem::path file = given;
  // Each turn follows one link. A relative target is taken from the directory of the link, an
  // absolute one replaces the whole path, and the bound ends a cycle.
  for (int links = 0; links < kMostLinks; ++links) {
    std::error_code no_link;
    const auto target = std::filesystem::read_symlink(file, no_link);
    // This fails for a plain file and for one that does not exist, so a dangling link yields the
    // path it points to.
    if (no_link) break;
    file = file.parent_path() / target;
  }
  if (file == given) return path;
  // The directory has to exist before RealPath can resolve it. The file name is joined on
  // afterwards because the file itself may not exist yet.
  TRY(MkdirAll(file.parent_path(), 0700));
  return path::Join(TRY(RealPath(file.parent_path())), file.filename().string());
}

// The text of the file; that of an empty one when it is not there.
Result<std::string> readOrEmpty(const std::string& path) {
  auto text = ReadFile(path, limits::kConfigurationFile);
  // An empty object decodes to no members, so a first login takes the same way through the editors
  // as a later one.
  if (!text && IsNotExist(text.error())) return std::string("{}");
  return text;
}

// In any letter case, as it is read.
void eraseMember(Members& members, std::string_view name) {
  std::erase_if(members, [name](const auto& member) { return ToLower(member.first) == ToLower(name); });
}

// Only "auths" is encoded anew; the other members go out with the text they were read with. The
// callers hold the directory lock here. The mode is 0600 because base64 hides nothing from anyone
// who can read the file.
Status write(const std::string& path, Members members, const Members& auths) {
  members["auths"] = json::Raw(json::Encode(auths));
  TRY(AtomicWriteFile(path, json::EncodeIndented(members, "\t"), 0600, {.KeepOwner = true}),
      "writing to file {}", Quote(path));
  return {};
}

Result<std::string> modifyJSON(const SystemContext& sys, const Edit& edit) {
  const auto [path, chosen] = TRY(getPathToAuth(sys));
  if (path.legacy_format) return Errorf("writes to {} using legacy format are not supported", path.path);
  TRY(MkdirAll(path::Dir(path.path), 0700));
  const std::string quoted = Quote(path.path);
  const std::string written = TRY(behindLinks(path.path), "writing to file {}", quoted);
  // Taken before the first read and held until the function returns. Since the directory is that
  // of the resolved target, two paths that link to one file meet at the same lock.
  const Fd lock = LockDirectory({}, path::Dir(written));  // two logins at once must not undo each other
  TRY(parse(path), "reading JSON file {}", quoted);  // one that no look-up can read is not written either
  const std::string text = TRY(readOrEmpty(path.path), "reading JSON file {}", quoted);
  // One text is decoded twice: members keeps what must be preserved, and file is what the edit
  // works on.
  auto members = TRY(json::Decode<Members>(text), "reading JSON file {}", quoted);
  auto file = TRY(json::Decode<EditedFile>(text), "reading JSON file {}", quoted);
  const Change change = TRY(edit(file), "updating {}", quoted);
  // Names are read in any letter case, so an "Auths" left here would stand beside the "auths" that
  // write adds.
  eraseMember(members, "auths");
  if (file.cred_helpers.empty()) eraseMember(members, "credHelpers");
  if (change.write) TRY(write(written, std::move(members), file.auths));
  return change.description.empty() ? path.path : change.description;
}

// The other tool's file, of which nothing but "auths" is ever changed.
Result<std::string> modifyDockerConfigJSON(const SystemContext& sys, const Edit& edit) {
  const std::string& path = sys.DockerCompatAuthFilePath;
  const std::string quoted = Quote(path);
  TRY(MkdirAll(path::Dir(path), 0700));
  const std::string written = TRY(behindLinks(path), "writing to file {}", quoted);
  const Fd lock = LockDirectory({}, path::Dir(written));
  const std::string text = TRY(readOrEmpty(path));
  auto members = TRY(json::Decode<Members>(text), "unmarshaling JSON at {}", quoted);
  // The edit sees cred_helpers so that it can find the helper of a registry. When clear empties
  // the map, the "credHelpers" text in this file still stays.
  EditedFile file;
  if (const auto auths = members.find("auths"); auths != members.end())
    TRY(json::DecodeInto(auths->second.text, file.auths), "unmarshaling \"auths\" in JSON at {}", quoted);
  if (const auto helpers = members.find("credHelpers"); helpers != members.end())
    TRY(json::DecodeInto(helpers->second.text, file.cred_helpers),
        "unmarshaling \"credHelpers\" in JSON at {}", quoted);
  const Change change = TRY(edit(file), "updating {}", quoted);
  if (change.write) TRY(write(written, std::move(members), file.auths));
  return change.description.empty() ? path : change.description;
}

// What an operation that stores or removes works with.
struct Editing {
  std::vector<std::string> helpers;
  std::string key;
  bool namespaced = false;
  // The editor for the file that kAuthFileHelper stands for; prepareForEdit swaps it when the
  // Docker-compatible file is chosen.
  Result<std::string> (*modify)(const SystemContext&, const Edit&) = modifyJSON;
};

// Without a key, as when everything is removed, the key stays empty and namespaced stays false.
Result<Editing> prepareForEdit(const SystemContext& sys, std::optional<std::string_view> key) {
  Editing editing;
  if (key) {
    editing.key = *key;
    editing.namespaced = TRY(validateKey(*key));
  }
  if (sys.DockerCompatAuthFilePath.empty()) {
    editing.helpers = TRY(sysregistries::CredentialHelpers(sys));
    return editing;
  }
  // Tested here as well because modifyDockerConfigJSON takes its path straight from sys and never
  // goes through getPathToAuth.
  if (!sys.AuthFilePath.empty()) return Errorf("{}", kBothPaths);
  if (editing.namespaced) {
    return Errorf("Credentials cannot be recorded in Docker-compatible format with namespaced key {}",
                  Quote(editing.key));
  }
  // In this format the default registry is recorded under a URL. normalizeAuthFileKey brings it
  // back to the common name, so look-ups and removals still match it.
  if (editing.key == reference::kDefaultDomain)
    editing.key = fmt::format("https://{}/v1/", reference::kLegacyDefaultDomain);
  // The configured helpers are left out for this file; only its own credHelpers can lead to one.
  editing.helpers = {std::string(kAuthFileHelper)};
  editing.modify = modifyDockerConfigJSON;
  return editing;
}

Result<std::string> storeInHelper(const Context& ctx, const std::string& helper, const Editing& editing,
                                  const std::string& username, const Secret& password) {
  // As an error this makes SetCredentials try the next helper, so a namespaced login can still end
  // up in a file.
  if (editing.namespaced) return Errorf("namespaced key is not supported for credential helper {}", helper);
  TRY(setCredsInCredHelper(ctx, helper, editing.key, username, password));
  return "credential helper: " + helper;
}

Status removeFromHelper(const Context& ctx, const std::string& helper, const Editing& editing,
                        bool& removed) {
  // Success, unlike in storeInHelper: nothing namespaced is stored in a helper, so there is
  // nothing to remove. The flag removed is set only after a real deletion and is otherwise left
  // alone, because the caller gathers it over several helpers.
  if (editing.namespaced) {
    LogDebug(
        "Not removing credentials because namespaced keys are not supported for the credential helper: {}",
        helper);
    return {};
  }
  const Status erased = deleteCredsFromCredHelper(ctx, helper, editing.key);
  if (erased) {
    LogDebug("Credentials for {} were deleted from credential helper {}", Quote(editing.key), helper);
    removed = true;
    return {};
  }
  if (!erased.error().Is(ErrCredentialsNotFound)) {
    return Errorf("removing credentials for {} from credential helper {}: {}", editing.key, helper,
                  Wrap(erased.error()));
  }
  LogDebug("Not logged in to {} with credential helper {}", editing.key, helper);
  return {};
}

// A helper that has nothing, or is not there, must not keep all the others from being emptied.
Status eraseIfStored(const Context& ctx, const std::string& helper, const std::string& server) {
  const Status erased = deleteCredsFromCredHelper(ctx, helper, server);
  if (erased || erased.error().Is(ErrCredentialsNotFound) || erased.error().Is(ErrNotFound)) return {};
  return erased;
}

// Stops at the first server that cannot be erased; those before it are already gone.
Status eraseAll(const Context& ctx, const std::string& helper) {
  for (const auto& [server, user] : TRY(listCredsInCredHelper(ctx, helper)))
    TRY(eraseIfStored(ctx, helper, server));
  return {};
}

// The helpers come first. If one fails, the edit fails and the file is not written, so it still
// names the helpers for another attempt. From each helper only the registry listed beside it is
// erased, not everything it holds.
Result<Change> clear(const Context& ctx, EditedFile& file) {
  for (const auto& [registry, helper] : file.cred_helpers) TRY(eraseIfStored(ctx, helper, registry));
  file = EditedFile();
  return Change{.write = true};
}

}  // namespace

Result<DockerAuthConfig> GetCredentials(const Context& ctx, const SystemContext& sys,
                                        std::string_view key_text) {
  const std::string key(key_text), registry(Cut(key_text, "/").before);
  // Only the error matters here; whether the key is namespaced makes no difference to a look-up.
  TRY(validateKey(key));
  // Credentials set by the caller win over every helper and file, even if they are empty.
  if (sys.DockerAuthConfig) {
    LogDebug("Returning credentials for {} from DockerAuthConfig", key);
    return *sys.DockerAuthConfig;
  }
  std::vector<Error> errors;
  for (const std::string& helper : TRY(sysregistries::CredentialHelpers(sys))) {
    const bool files = helper == kAuthFileHelper;
    std::string place;
    const auto look = [&]() -> Result<DockerAuthConfig> {
      if (!files) return getCredsFromCredHelper(ctx, helper, registry);
      // An error in one file ends the search of the files, and those after it are not read. The
      // outer loop keeps the error and still asks the next helper.
      for (const authPath& path : getAuthFilePaths(sys)) {
        DockerAuthConfig found = TRY(findCredentialsInFile(ctx, key, registry, path));
        if (!found.Empty()) {
          place = " in file " + path.path;
          return found;
        }
      }
      return DockerAuthConfig();
    };
    auto found = look();
    // Helpers are asked for whole registries, while files are searched with the full key.
    const std::string& asked = files ? key : registry;
    if (!found) {
      LogDebug("Error looking up credentials for {} in credential helper {}: {}", asked, helper,
               found.error());
      errors.push_back(found.error());
    } else if (!found->Empty()) {
      LogDebug("Found credentials for {} in credential helper {}{}", asked, helper, place);
      return found;
    }
  }
  // Errors are reported only when no place had a login, so a broken helper does not hide a login
  // further on. Without errors an empty result means that there is none.
  if (!errors.empty()) return JoinErrors("errors looking up credentials:\n\t* ", "\n\t* ", "\n", errors);
  LogDebug("No credentials for {} found", key);
  return DockerAuthConfig();
}

Result<DockerAuthConfig> GetCredentialsForRef(const Context& ctx, const SystemContext& sys,
                                              const reference::Named& ref) {
  return GetCredentials(ctx, sys, ref.Name());
}

Result<std::string> SetCredentials(const Context& ctx, const SystemContext& sys, std::string_view key,
                                   const std::string& username, const Secret& password) {
  const Editing editing = TRY(prepareForEdit(sys, key));
  const Edit store = [&](EditedFile& file) -> Result<Change> {
    // A look-up leaves everything of the registry to its helper.
    auto helper = file.cred_helpers.find(editing.key);
    // For "quay.io/team" a helper of "quay.io" counts too, and storeInHelper then refuses the key.
    // Writing an entry to auths instead would be useless: findCredentialsInFile asks the helper
    // first and would never reach it.
    if (editing.namespaced && helper == file.cred_helpers.end())
      helper = file.cred_helpers.find(std::string(Cut(editing.key, "/").before));
    if (helper != file.cred_helpers.end())
      return Change{.write = false,
                    .description = TRY(storeInHelper(ctx, helper->second, editing, username, password))};
    // The whole entry is replaced, so an identity token stored under the same key is gone
    // afterwards.
    file.auths[editing.key] =
        json::Raw(json::Encode(Entry{.auth = Secret(Base64(username + ":" + password.Reveal()))}));
    return Change{.write = true};
  };
  std::vector<Error> errors;
  // The first place that takes the login ends the loop. Earlier failures are then only logged;
  // they are returned together if no place takes it.
  for (const std::string& helper : editing.helpers) {
    TRY(ctx.Check());  // an interrupted helper is no reason to put the password into a file
    auto place = helper == kAuthFileHelper ? editing.modify(sys, store)
                                           : storeInHelper(ctx, helper, editing, username, password);
    if (place) {
      LogDebug("Stored credentials for {} in credential helper {}", editing.key, helper);
      return place;
    }
    LogDebug("Error storing credentials for {} in credential helper {}: {}", editing.key, helper,
             place.error());
    errors.push_back(place.error());
  }
  return JoinErrors("Errors storing credentials\n\t* ", "\n\t* ", "\n", errors);
}

Status RemoveAuthentication(const Context& ctx, const SystemContext& sys, std::string_view key) {
  const Editing editing = TRY(prepareForEdit(sys, key));
  bool removed = false;
  const Edit remove = [&](EditedFile& file) -> Result<Change> {
    // An error from the helper leaves the edit before any entry is erased, and the file is not
    // written.
    if (const auto helper = file.cred_helpers.find(editing.key); helper != file.cred_helpers.end())
      TRY(removeFromHelper(ctx, helper->second, editing, removed));
    // Other programs spell a registry in other ways, and a look-up would still find it there.
    const std::string registry = normalizeAuthFileKey(editing.key, false);
    const size_t erased = std::erase_if(file.auths, [&](const auto& entry) {
      return entry.first == editing.key ||
             (!editing.namespaced && normalizeAuthFileKey(entry.first, false) == registry);
    });
    if (erased > 0) removed = true;
    return Change{.write = true};
  };
  std::vector<Error> errors;
  // Unlike storing, this visits every helper, after a success as well as after a failure, because
  // the same login may be kept in several places.
  for (const std::string& helper : editing.helpers) {
    Status status;
    if (helper != kAuthFileHelper)
      status = removeFromHelper(ctx, helper, editing, removed);
    else if (const auto done = editing.modify(sys, remove); !done)
      status = done.error();
    if (!status) errors.push_back(status.error());
  }
  // A failure is reported even if another place did remove a login. ErrNotLoggedIn is left for the
  // case where each place answered and none had one.
  if (!errors.empty()) return JoinErrors("errors removing credentials\n\t* ", "\n\t* ", "\n", errors);
  if (!removed) return ErrNotLoggedIn;
  return {};
}

Status RemoveAllAuthentication(const Context& ctx, const SystemContext& sys) {
  const Editing editing = TRY(prepareForEdit(sys, {}));
  std::vector<Error> errors;
  // A helper that fails does not stop the others from being emptied. The files go through clear,
  // which also empties the helpers they name.
  for (const std::string& helper : editing.helpers) {
    Status status;
    if (helper != kAuthFileHelper)
      status = eraseAll(ctx, helper);
    else if (const auto done = editing.modify(sys, [&](EditedFile& file) { return clear(ctx, file); }); !done)
      status = done.error();
    if (status) {
      LogDebug("All credentials removed from credential helper {}", helper);
    } else {
      LogDebug("Error removing credentials from credential helper {}: {}", helper, status.error());
      errors.push_back(status.error());
    }
  }
  if (!errors.empty()) return JoinErrors("errors removing all credentials:\n\t* ", "\n\t* ", "\n", errors);
  return {};
}

}  // namespace docker::config
