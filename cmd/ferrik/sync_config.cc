/*
 * Reads the yaml file of sync into registry entries that keep the order of the file.
 * newSourceConfig loads the text and parse walks it from the top: registry names, then the
 * settings of each, then repositories with their tags or expressions. The first value that cannot
 * be read ends the whole parse with an error. Keys that no branch knows are passed over without a
 * message.
 */
#include "cmd/ferrik/sync_config.h"

#include <functional>

#include "base/file.h"
#include "base/limits.h"
#include "base/text.h"
#include "base/yaml.h"

namespace ferrik {

namespace {

// A mapping whose values are all read in the same way.
template <class T, class Read>
Status readEntries(const YamlValue& mapping, Read read, Entries<T>& to) {
  // std::invoke lets read be a plain function, such as registry, or a member of YamlValue, such as
  // Texts. After an error the entries read so far stay in "to", and the callers drop them with
  // their config.
  for (const auto& [key, value] : TRY(mapping.UniqueMembers()))
    to.emplace_back(key, TRY(std::invoke(read, value)));
  return {};
}

Result<OptionalBool> skipVerify(const YamlValue& value) {
  if (value.Quoted()) return value.Wrong("true or false is expected");  // a text, whatever it says
  const std::optional<bool> verify = TRY(value.Bool());
  // The file says whether to verify and the field whether to skip, so the value is inverted:
  // "tls-verify: false" turns skipping on. A value that yields no bool stays unset.
  return verify ? NewOptionalBool(!*verify) : OptionalBool::kUnset;
}

Result<DockerAuthConfig> credentials(const YamlValue& mapping) {
  DockerAuthConfig result;
  for (const auto& [key, value] : TRY(mapping.UniqueMembers())) {
    const std::string text = TRY(value.Text());
    if (key == "username") result.Username = text;
    if (key == "password") result.Password = Secret(text);
    if (key == "identitytoken") result.IdentityToken = Secret(text);
  }
  return result;
}

Result<registrySyncConfig> registry(const YamlValue& mapping) {
  registrySyncConfig config;
  for (const auto& [key, value] : TRY(mapping.UniqueMembers())) {
    if (key == "images") TRY(readEntries(value, &YamlValue::Texts, config.Images));
    if (key == "images-by-tag-regex") TRY(readEntries(value, &YamlValue::Text, config.ImagesByTagRegex));
    if (key == "images-by-semver") TRY(readEntries(value, &YamlValue::Text, config.ImagesBySemver));
    if (key == "credentials") config.Credentials = TRY(credentials(value));
    if (key == "tls-verify") config.SkipTLSVerify = TRY(skipVerify(value));
    if (key == "cert-dir") config.CertDir = TRY(value.Text());
  }
  return config;
}

Result<sourceConfig> parse(const std::string& text) {
  sourceConfig config;
  TRY(readEntries(TRY(YamlValue::Parse(text)), registry, config));
  return config;
}

}  // namespace

Result<sourceConfig> newSourceConfig(const std::string& path) {
  // The limit bounds how much is read. A file that cannot be read gets the same prefix as one that
  // cannot be parsed.
  return TRY(parse(TRY(ReadFile(path, limits::kConfigurationFile))), "Failed to unmarshal {}", Quote(path));
}

}  // namespace ferrik
