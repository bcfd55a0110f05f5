#include "cmd/ferrik/sync_config.h"

#include <yaml-cpp/yaml.h>

#include <algorithm>

#include "base/file.h"
#include "base/limits.h"
#include "base/text.h"

namespace ferrik {

namespace {

[[noreturn]] void refuse(const YAML::Node& node, const std::string& what) {
  throw YAML::ParserException(node.Mark(), what);
}

bool absent(const YAML::Node& node) { return !node.IsDefined() || node.IsNull(); }

// As it is written: 1.10 stays "1.10".
std::string text(const YAML::Node& node) {
  if (absent(node)) return "";
  if (!node.IsScalar()) refuse(node, "a text is expected here");
  return node.Scalar();
}

std::vector<std::string> texts(const YAML::Node& node) {
  if (absent(node)) return {};
  if (!node.IsSequence()) refuse(node, "a list is expected here");
  std::vector<std::string> result;
  for (const YAML::Node& item : node) result.push_back(text(item));
  return result;
}

template <class Read>
auto entries(const YAML::Node& node, Read read) {
  Entries<decltype(read(node))> result;
  if (absent(node)) return result;
  if (!node.IsMap()) refuse(node, "a mapping is expected here");
  for (const auto& entry : node) {
    const std::string key = text(entry.first);
    const auto same = [&](const auto& earlier) { return earlier.first == key; };
    if (std::any_of(result.begin(), result.end(), same))
      refuse(entry.first, Quote(key) + " stands here twice");
    result.emplace_back(key, read(entry.second));
  }
  return result;
}

OptionalBool skipVerify(const YAML::Node& node) {
  if (absent(node)) return OptionalBool::kUnset;
  bool verify = false;
  // A word in quotes is a text, whatever it says.
  if (!node.IsScalar() || node.Tag() == "!" || !YAML::convert<bool>::decode(node, verify)) {
    refuse(node, "true or false is expected here");
  }
  return NewOptionalBool(!verify);
}

registrySyncConfig registry(const YAML::Node& node) {
  registrySyncConfig config;
  for (const auto& [key, value] : entries(node, [](const YAML::Node& n) { return n; })) {
    if (key == "images") config.Images = entries(value, texts);
    if (key == "images-by-tag-regex") config.ImagesByTagRegex = entries(value, text);
    if (key == "images-by-semver") config.ImagesBySemver = entries(value, text);
    if (key == "tls-verify") config.SkipTLSVerify = skipVerify(value);
    if (key == "cert-dir") config.CertDir = text(value);
    if (key != "credentials") continue;
    for (const auto& [name, credential] : entries(value, text)) {
      if (name == "username") config.Credentials.Username = credential;
      if (name == "password") config.Credentials.Password = Secret(credential);
      if (name == "identitytoken") config.Credentials.IdentityToken = Secret(credential);
    }
  }
  return config;
}

Result<sourceConfig> parse(const std::string& document) {
  try {
    return entries(YAML::Load(document), registry);
  } catch (const YAML::Exception& error) {
    return Errorf("{}", error.what());
  }
}

}  // namespace

Result<sourceConfig> newSourceConfig(const std::string& path) {
  return TRY(parse(TRY(ReadFile(path, limits::kConfigurationFile))), "Failed to unmarshal {}", Quote(path));
}

}  // namespace ferrik
