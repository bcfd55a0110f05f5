/*
 * Reads two kinds of YAML: the settings that say where PKCS #11 modules are searched and which may
 * be loaded, and key files with a URI and variables for the module. One reader serves the settings
 * both at the top level, as ToYaml writes them, and under "pkcs11" in the user's file.
 * GetUserPkcs11Config chooses the source, and even the built-in defaults pass through the parser
 * as text.
 */
#include "mirkal/pkcs11/config.h"

#include <fmt/format.h>

#include <cstdio>

#include "base/environment.h"
#include "base/file.h"
#include "base/text.h"
#include "base/yaml.h"

namespace mirkal::pkcs11 {

namespace {

// In bytes, 1 MiB; it bounds what is read of a configuration file.
constexpr int64_t kFileLimit = 1 << 20;

Result<Pkcs11Config> readConfig(const YamlValue& mapping) {
  Pkcs11Config config;
  TRY(mapping.Take("module-directories", config.ModuleDirectories));
  TRY(mapping.Take("allowed-module-paths", config.AllowedModulePaths));
  return config;
}

// The user's file has the same under "pkcs11".
Result<Pkcs11Config> readUserConfig(std::string_view text) {
  const YamlValue file = TRY(YamlValue::Parse(text));
  return readConfig(TRY(file.Member("pkcs11")));
}

struct KeyFile {
  std::string uri;
  std::map<std::string, std::string> variables;
};

Result<KeyFile> readKeyFile(std::string_view text) {
  const YamlValue file = TRY(YamlValue::Parse(text));
  const YamlValue key = TRY(file.Member("pkcs11"));
  const YamlValue module = TRY(file.Member("module"));
  const YamlValue variables = TRY(module.Member("env"));
  KeyFile result;
  TRY(key.Take("uri", result.uri));
  for (const auto& [name, value] : TRY(variables.Members())) result.variables[name] = TRY(value.Text());
  return result;
}

// Every default directory is searched, and every module directly inside may be loaded.
std::string getDefaultCryptoConfigOpts() {
  std::string list;
  for (const std::string& directory : GetDefaultModuleDirectories()) list += "- " + directory + "\n";
  return fmt::format("module-directories:\n{}allowed-module-paths:\n{}", list, list);
}

}  // namespace

Result<Pkcs11Config> ParsePkcs11ConfigFile(std::string_view yaml) {
  const YamlValue file = TRY(YamlValue::Parse(yaml), "Could not parse Pkcs11Config");
  return TRY(readConfig(file), "Could not parse Pkcs11Config");
}

std::string ToYaml(const Pkcs11Config& config) {
  return YamlOfLists({{"module-directories", config.ModuleDirectories},
                      {"allowed-module-paths", config.AllowedModulePaths}});
}

std::vector<std::string> GetDefaultModuleDirectories() {
  return {"/usr/lib64/pkcs11/", "/usr/lib/pkcs11/", "/usr/local/lib/pkcs11/", "/usr/lib/softhsm/",
          "/usr/lib/x86_64-linux-gnu/"};
}

// The first file that exists wins, and files are never merged. A missing one, even that named by
// MIRKAL_CONFIG, just leads to the next. The value "internal" is no path but selects the defaults.
Result<Pkcs11Config> GetUserPkcs11Config() {
  std::fputs("Note: pkcs11 support is currently experimental\n", stderr);
  const std::string named = Getenv("MIRKAL_CONFIG");
  if (named == "internal") return ParsePkcs11ConfigFile(getDefaultCryptoConfigOpts());

  std::vector<std::string> candidates;
  if (!named.empty()) candidates.push_back(named);
  if (const std::string home = Getenv("XDG_CONFIG_HOME"); !home.empty()) {
    candidates.push_back(home + "/mirkal.conf");
  }
  if (const std::string home = Getenv("HOME"); !home.empty()) {
    candidates.push_back(home + "/.config/mirkal.conf");
  }
  candidates.push_back("/etc/mirkal.conf");
  for (const std::string& path : candidates) {
    const auto text = ReadFile(path, kFileLimit);
    if (!text && IsNotExist(text.error())) continue;
    // A file that exists but can't be read ends the search, so that a later file doesn't silently
    // take its place.
    if (!text) return text.error();
    return TRY(readUserConfig(*text), "parsing {}", path);
  }
  return Errorf("No mirkal config file was found");
}

// Fails on a malformed URI already here, before any module is involved.
Result<Pkcs11KeyFileObject> ParsePkcs11KeyFile(std::string_view yaml) {
  KeyFile file = TRY(readKeyFile(yaml), "Could not unmarshal pkcs11 keyfile");
  Pkcs11Uri parsed = TRY(Pkcs11Uri::Parse(file.uri), "Could not parse Pkcs11URI from file");
  return Pkcs11KeyFileObject{std::move(parsed), std::move(file.variables)};
}

}  // namespace mirkal::pkcs11
