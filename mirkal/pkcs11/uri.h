// Names a key in a token, and the module and the PIN that lead to it (RFC 7512), as in
//   pkcs11:token=backup;object=layers?module-name=softhsm2&pin-source=file:/etc/token-pin
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/secret.h"

namespace mirkal::pkcs11 {

// Which modules, which are code, may be loaded.
struct Pkcs11Config {
  std::vector<std::string> ModuleDirectories;  // where the module that a URI names is searched
  // Files, and directories (with "/" at the end) for the files directly inside.
  std::vector<std::string> AllowedModulePaths;
};

class Pkcs11Uri {
 public:
  static Result<Pkcs11Uri> Parse(std::string_view text);

  // Of the first part, and of the part behind "?"; decoded.
  std::optional<std::string> PathAttribute(const std::string& name) const;
  std::optional<std::string> QueryAttribute(const std::string& name) const;

  // For messages: as it was written, without the PIN.
  std::string String() const;
  // Exactly as it was written.
  const Secret& Text() const { return text_; }

  bool HasPin() const;
  Result<Secret> GetPin() const;
  // The file of the module. Nothing is allowed but what `config` allows.
  Result<std::string> GetModule(const Pkcs11Config& config) const;

 private:
  Status validate() const;

  Secret text_;
  std::map<std::string, Secret> path_, query_;
};

}  // namespace mirkal::pkcs11
