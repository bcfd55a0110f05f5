#include "mirkal/pkcs11/config.h"

#include <fmt/format.h>
#include <yaml-cpp/yaml.h>

#include <cstdio>
#include <cstdlib>

#include "base/file.h"
#include "base/text.h"

namespace mirkal::pkcs11 {

namespace {

constexpr int64_t kFileLimit = 1 << 20;

// Gives `read` the document; what it and the library throw is the error.
template <class Read>
auto load(std::string_view text, Read read) -> Result<decltype(read(YAML::Node()))> {
  try {
    const YAML::Node document = YAML::Load(std::string(text));
    if (!document.IsNull() && !document.IsMap()) return Errorf("yaml: the document is not a map");
    return read(document);
  } catch (const YAML::Exception& e) {
    return Errorf("yaml: {}", e.what());
  }
}

// What stands under a name: empty when it is missing or null.
template <class T>
T member(const YAML::Node& map, const char* name) {
  if (!map.IsDefined() || map.IsNull()) return T();
  const YAML::Node value = map[name];
  return !value.IsDefined() || value.IsNull() ? T() : value.as<T>();
}

Pkcs11Config readConfig(const YAML::Node& map) {
  return {member<std::vector<std::string>>(map, "module-directories"),
          member<std::vector<std::string>>(map, "allowed-module-paths")};
}

std::string environment(const char* name) {
  const char* value = getenv(name);
  return value ? value : "";
}

// Every default directory is searched, and every module directly inside may be loaded.
std::string getDefaultCryptoConfigOpts() {
  std::string list;
  for (const std::string& directory : GetDefaultModuleDirectories()) list += "- " + directory + "\n";
  return fmt::format("module-directories:\n{}allowed-module-paths:\n{}", list, list);
}

}  // namespace

Result<Pkcs11Config> ParsePkcs11ConfigFile(std::string_view yaml) {
  return TRY(load(yaml, readConfig), "Could not parse Pkcs11Config");
}

std::string ToYaml(const Pkcs11Config& config) {
  YAML::Emitter out;
  out << YAML::BeginMap << "module-directories" << config.ModuleDirectories << "allowed-module-paths"
      << config.AllowedModulePaths << YAML::EndMap;
  return std::string(out.c_str()) + "\n";
}

std::vector<std::string> GetDefaultModuleDirectories() {
  return {"/usr/lib64/pkcs11/", "/usr/lib/pkcs11/", "/usr/local/lib/pkcs11/", "/usr/lib/softhsm/",
          "/usr/lib/x86_64-linux-gnu/"};
}

Result<Pkcs11Config> GetUserPkcs11Config() {
  fmt::print("Note: pkcs11 support is currently experimental\n");
  std::fflush(stdout);  // others write there without this buffer
  const std::string named = environment("MIRKAL_CONFIG");
  if (named == "internal") return ParsePkcs11ConfigFile(getDefaultCryptoConfigOpts());

  std::vector<std::string> candidates;
  if (!named.empty()) candidates.push_back(named);
  if (const std::string home = environment("XDG_CONFIG_HOME"); !home.empty()) {
    candidates.push_back(home + "/mirkal.conf");
  }
  if (const std::string home = environment("HOME"); !home.empty()) {
    candidates.push_back(home + "/.config/mirkal.conf");
  }
  candidates.push_back("/etc/mirkal.conf");
  for (const std::string& path : candidates) {
    const auto text = ReadFile(path, kFileLimit);
    if (!text && IsNotExist(text.error())) continue;
    if (!text) return text.error();
    return load(*text, [](const YAML::Node& file) { return readConfig(member<YAML::Node>(file, "pkcs11")); });
  }
  return Errorf("No mirkal config file was found");
}

Result<Pkcs11KeyFileObject> ParsePkcs11KeyFile(std::string_view yaml) {
  std::map<std::string, std::string> variables;
  const std::string uri = TRY(load(yaml,
                                   [&](const YAML::Node& file) {
                                     variables = member<std::map<std::string, std::string>>(
                                         member<YAML::Node>(file, "module"), "env");
                                     return member<std::string>(member<YAML::Node>(file, "pkcs11"), "uri");
                                   }),
                              "Could not unmarshal pkcs11 keyfile");
  Pkcs11Uri parsed = TRY(Pkcs11Uri::Parse(uri), "Could not parse Pkcs11URI from file");
  return Pkcs11KeyFileObject{std::move(parsed), std::move(variables)};
}

}  // namespace mirkal::pkcs11
