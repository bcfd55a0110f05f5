#include "image/signature/sigstore/parameters.h"

#include <yaml-cpp/yaml.h>

#include "base/file.h"
#include "base/limits.h"
#include "base/text.h"
#include "image/signature/passphrase.h"
#include "image/signature/sigstore/signer.h"

namespace signature::sigstore {

namespace {

using Member = std::function<Status(const YAML::Node&)>;

Result<std::string> scalar(const YAML::Node& node) {
  if (node.IsNull()) return "";
  if (!node.IsScalar()) return Errorf("line {}: expected a text", node.Mark().line + 1);
  return node.Scalar();
}

Member into(std::string& text) {
  return [&text](const YAML::Node& node) -> Status {
    text = TRY(scalar(node));
    return {};
  };
}
Member into(Secret& secret) {
  return [&secret](const YAML::Node& node) -> Status {
    secret = Secret(TRY(scalar(node)));
    return {};
  };
}

// A misspelt member would silently sign in another way than the user wants.
Status readMembers(const YAML::Node& map, std::map<std::string, Member> members) {
  if (map.IsNull()) return {};
  if (!map.IsMap()) return Errorf("line {}: expected members", map.Mark().line + 1);
  for (const auto& entry : map) {
    const std::string name = TRY(scalar(entry.first));
    const auto member = members.extract(name);
    if (member.empty()) {
      return Errorf("line {}: {} is unknown or repeated", entry.first.Mark().line + 1, Quote(name));
    }
    TRY(member.mapped()(entry.second));
  }
  return {};
}

Status readFulcio(const YAML::Node& node, std::optional<SigningParameterFileFulcio>& destination) {
  if (node.IsNull()) return {};
  SigningParameterFileFulcio& fulcio = destination.emplace();
  return readMembers(node, {{"fulcioURL", into(fulcio.FulcioURL)},
                            {"oidcMode", into(fulcio.OIDCMode)},
                            {"oidcIDToken", into(fulcio.OIDCIDToken)},
                            {"oidcIssuerURL", into(fulcio.OIDCIssuerURL)},
                            {"oidcClientID", into(fulcio.OIDCClientID)},
                            {"oidcClientSecret", into(fulcio.OIDCClientSecret)}});
}

bool onlyComments(const std::string& text) {
  for (const std::string& line : Split(text, "\n")) {
    if (const std::string_view content = TrimSpace(line); !content.empty() && content[0] != '#') return false;
  }
  return true;
}

Result<SigningParameterFile> parse(const std::string& text) {
  if (onlyComments(text)) return Errorf("the file is empty");
  SigningParameterFile file;
  try {
    TRY(readMembers(YAML::Load(text),
                    {{"privateKeyFile", into(file.PrivateKeyFile)},
                     {"privateKeyPassphraseFile", into(file.PrivateKeyPassphraseFile)},
                     {"fulcio", [&](const YAML::Node& node) { return readFulcio(node, file.Fulcio); }},
                     {"rekorURL", into(file.RekorURL)}}));
  } catch (const YAML::Exception& e) {
    return Errorf("{}", e.what());
  }
  return file;
}

Result<Option> fulcioOption(const SigningParameterFileFulcio& fulcio,
                            const ParameterFileSignerOptions& options) {
  if (fulcio.FulcioURL.empty()) return Errorf("missing fulcioURL");
  const Url url = TRY(Url::Parse(fulcio.FulcioURL), "parsing fulcioURL {}", Quote(fulcio.FulcioURL));
  if (fulcio.OIDCMode == "staticToken") {
    if (fulcio.OIDCIDToken.Empty()) return Errorf("missing oidcToken");
    return WithFulcioAndPreexistingOIDCIDToken(url, fulcio.OIDCIDToken);
  }
  if (fulcio.OIDCIssuerURL.empty()) return Errorf("missing oidcIssuerURL");
  TRY(Url::Parse(fulcio.OIDCIssuerURL), "parsing oidcIssuerURL {}", Quote(fulcio.OIDCIssuerURL));
  const OIDCClient client{.issuer_url = fulcio.OIDCIssuerURL,
                          .client_id = fulcio.OIDCClientID,
                          .client_secret = fulcio.OIDCClientSecret,
                          .input = options.Input,
                          .output = options.Output};
  if (fulcio.OIDCMode.empty()) return Errorf("missing oidcMode");
  if (fulcio.OIDCMode == "deviceGrant") return WithFulcioAndDeviceAuthorizationGrantOIDC(url, client);
  if (fulcio.OIDCMode == "interactive") return WithFulcioAndInteractiveOIDC(url, client);
  return Errorf("unknown oidcMode value {}", Quote(fulcio.OIDCMode));
}

Result<Secret> passphraseFor(const SigningParameterFile& file, const ParameterFileSignerOptions& options) {
  if (!file.PrivateKeyPassphraseFile.empty()) return ReadPassphraseFile(file.PrivateKeyPassphraseFile);
  if (options.PassphrasePrompt) return options.PassphrasePrompt(file.PrivateKeyFile);
  return Errorf("private key {} specified, but no way to get a passphrase", file.PrivateKeyFile);
}

}  // namespace

Result<SigningParameterFile> ParseFile(const std::string& path) {
  const std::string text = TRY(ReadFile(path, limits::kConfiguration), "reading {}", Quote(path));
  return TRY(parse(text), "parsing {}", Quote(path));
}

Result<std::unique_ptr<Signer>> NewSignerFromParameterFile(const Context& ctx, const std::string& path,
                                                           const ParameterFileSignerOptions& options) {
  const SigningParameterFile file =
      TRY(ParseFile(path), "setting up signing using parameter file {}", Quote(path));
  std::vector<Option> signer_options;
  if (!file.PrivateKeyFile.empty()) {
    signer_options.push_back(WithPrivateKeyFile(file.PrivateKeyFile, TRY(passphraseFor(file, options))));
  }
  if (file.Fulcio) signer_options.push_back(TRY(fulcioOption(*file.Fulcio, options)));
  if (!file.RekorURL.empty()) {
    signer_options.push_back(
        WithRekor(TRY(Url::Parse(file.RekorURL), "parsing rekorURL {}", Quote(file.RekorURL))));
  }
  return NewSigner(ctx, signer_options);
}

}  // namespace signature::sigstore
