// The YAML files of PKCS#11: which modules may be loaded, and key files, which name a key in a token.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "mirkal/pkcs11/uri.h"

namespace mirkal::pkcs11 {

// "module-directories" and "allowed-module-paths", both lists.
Result<Pkcs11Config> ParsePkcs11ConfigFile(std::string_view yaml);
std::string ToYaml(const Pkcs11Config& config);

// Where distributions install modules; each with "/" at its end.
std::vector<std::string> GetDefaultModuleDirectories();

// The user's configuration: the file named by MIRKAL_CONFIG (whose value "internal" stands for the default
// directories), else mirkal.conf in $XDG_CONFIG_HOME, $HOME/.config or /etc. Without any of them it fails.
// Writes to standard error that all of this is experimental.
Result<Pkcs11Config> GetUserPkcs11Config();

// A key file has the URI at "pkcs11"/"uri" and, at "module"/"env", variables that are set while the module is
// in use.
struct Pkcs11KeyFileObject {
  Pkcs11Uri Uri;
  std::map<std::string, std::string> Environment;
};
Result<Pkcs11KeyFileObject> ParsePkcs11KeyFile(std::string_view yaml);

}  // namespace mirkal::pkcs11
