/*
 * Turns a YAML parameter file into a signer. The text is read into a plain structure by tables
 * that pair each member name with a setter, and the filled fields then become options for
 * NewSigner. Parsing checks only form and names. Whether the values fit together, such as a login
 * mode and what it needs, is checked when the options are built, so ParseFile can succeed on a
 * file that makes no signer.
 */
#include "image/signature/sigstore/parameters.h"

#include "base/file.h"
#include "base/limits.h"
#include "base/text.h"
#include "base/yaml.h"
#include "image/signature/common/passphrase.h"
#include "image/signature/sigstore/signer.h"

namespace signature::sigstore {

namespace {

using Member = std::function<Status(const YamlValue&)>;

// The setter keeps a reference to the field, so the field must stay in place until the members are
// read. If the value is no text, the field keeps what it had.
Member into(std::string& text) {
  return [&text](const YamlValue& value) -> Status {
    text = TRY(value.Text());
    return {};
  };
}
Member into(Secret& secret) {
  return [&secret](const YamlValue& value) -> Status {
    secret = Secret(TRY(value.Text()));
    return {};
  };
}

// A misspelt member would silently sign in another way than the user wants.
Status readMembers(const YamlValue& mapping, std::map<std::string, Member> members) {
  // The table is the function's own copy, and each name is taken out when it is met. A second
  // "rekorURL" therefore finds nothing and is refused just like an unknown name. Members that
  // never come up leave their fields as they were.
  for (const auto& [name, value] : TRY(mapping.Members())) {
    const auto member = members.extract(name);
    // Without a space behind its colon, a secret is part of the name.
    if (member.empty()) return value.Wrong(Quote(Cut(name, ":").before) + " is unknown or repeated");
    TRY(member.mapped()(value));
  }
  return {};
}

// An absent value leaves the destination unset, so no Fulcio option is made later. Otherwise the
// structure is created in its final place first, because the setters refer to its fields.
Status readFulcio(const YamlValue& value, std::optional<SigningParameterFileFulcio>& destination) {
  if (value.Absent()) return {};
  SigningParameterFileFulcio& fulcio = destination.emplace();
  return readMembers(value, {{"fulcioURL", into(fulcio.FulcioURL)},
                             {"oidcMode", into(fulcio.OIDCMode)},
                             {"oidcIDToken", into(fulcio.OIDCIDToken)},
                             {"oidcIssuerURL", into(fulcio.OIDCIssuerURL)},
                             {"oidcClientID", into(fulcio.OIDCClientID)},
                             {"oidcClientSecret", into(fulcio.OIDCClientSecret)}});
}

// Blank lines count as comments too, so this also holds for an empty text. One line such as
// "rekorURL: x" makes it false.
bool onlyComments(const std::string& text) {
  for (const std::string& line : Split(text, "\n")) {
    if (const std::string_view content = TrimSpace(line); !content.empty() && content[0] != '#') return false;
  }
  return true;
}

// A text without content is refused before the YAML parser sees it, so the user is told plainly
// that the file is empty.
Result<SigningParameterFile> parse(const std::string& text) {
  if (onlyComments(text)) return Errorf("the file is empty");
  SigningParameterFile file;
  TRY(readMembers(TRY(YamlValue::Parse(text)),
                  {{"privateKeyFile", into(file.PrivateKeyFile)},
                   {"privateKeyPassphraseFile", into(file.PrivateKeyPassphraseFile)},
                   {"fulcio", [&](const YamlValue& value) { return readFulcio(value, file.Fulcio); }},
                   {"rekorURL", into(file.RekorURL)}}));
  return file;
}

// The order of the checks decides which error the user sees. A static token needs no issuer, so
// that mode is settled first. For anything else the issuer is checked before the mode, so a file
// lacking both is told about the issuer.
Result<Option> fulcioOption(const SigningParameterFileFulcio& fulcio,
                            const ParameterFileSignerOptions& options) {
  if (fulcio.FulcioURL.empty()) return Errorf("missing fulcioURL");
  const Url url = TRY(Url::Parse(fulcio.FulcioURL), "parsing fulcioURL {}", Quote(fulcio.FulcioURL));
  if (fulcio.OIDCMode == "staticToken") {
    if (fulcio.OIDCIDToken.Empty()) return Errorf("missing oidcToken");
    return WithFulcioAndPreexistingOIDCIDToken(url, fulcio.OIDCIDToken);
  }
  if (fulcio.OIDCIssuerURL.empty()) return Errorf("missing oidcIssuerURL");
  // Only the check matters here and the parsed address is dropped, as the client takes the issuer
  // as text.
  TRY(Url::Parse(fulcio.OIDCIssuerURL), "parsing oidcIssuerURL {}", Quote(fulcio.OIDCIssuerURL));
  // Input and output are passed on as borrowed pointers, null included.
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

// A passphrase file wins over the prompt, so nobody is asked when one is named. With neither, the
// signer can't be made.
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

// Each part of the file that is filled in adds one option, and the first failure ends it all. The
// passphrase is fetched before the Fulcio settings are checked, so a user may be prompted and then
// still see an error about those. Only NewSigner gets the context.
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
