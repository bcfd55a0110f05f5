// Signing by a parameter file: a YAML text that says with which key to sign, and where to log in and to
// record it. Every member may be left out; unknown ones are refused.
//
//   fulcio:
//     fulcioURL: https://fulcio.example
//     oidcMode: interactive
//     oidcIssuerURL: https://login.example
//     oidcClientID: sigstore
//   rekorURL: https://rekor.example
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "base/context.h"
#include "base/secret.h"
#include "image/signature/common/signer.h"

namespace signature::sigstore {

struct SigningParameterFileFulcio {
  std::string FulcioURL;
  std::string OIDCMode;  // interactive, deviceGrant or staticToken
  Secret OIDCIDToken;
  std::string OIDCIssuerURL;
  std::string OIDCClientID;
  Secret OIDCClientSecret;
};

struct SigningParameterFile {
  std::string PrivateKeyFile;
  std::string PrivateKeyPassphraseFile;
  std::optional<SigningParameterFileFulcio> Fulcio;
  std::string RekorURL;
};

Result<SigningParameterFile> ParseFile(const std::string& path);

struct ParameterFileSignerOptions {
  // Asks for the passphrase of a key file when no file holds it; may be empty.
  std::function<Result<Secret>(const std::string& key_file)> PassphrasePrompt;
  // For logins; borrowed. Null: standard input and standard error.
  Reader* Input = nullptr;
  Writer* Output = nullptr;
};
// The context counts while the signer is made, which may need a login.
Result<std::unique_ptr<Signer>> NewSignerFromParameterFile(const Context& ctx, const std::string& path,
                                                           const ParameterFileSignerOptions& options);

}  // namespace signature::sigstore
