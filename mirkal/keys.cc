#include "mirkal/keys.h"

#include <unistd.h>

#include "base/crypto.h"
#include "base/file.h"
#include "base/log.h"
#include "base/openpgp/key.h"
#include "base/text.h"
#include "mirkal/keywrap/gpg_client.h"
#include "mirkal/keywrap/keys.h"
#include "mirkal/keywrap/keywrap.h"
#include "mirkal/pkcs11/config.h"

namespace mirkal {

namespace {

constexpr int64_t kFileLimit = 64 << 20;  // keyrings may be large
constexpr size_t kPasswordLimit = 64;     // of one that is read from a descriptor
constexpr std::string_view kProvider = "provider:";

using List = std::vector<Secret>;

// ---- What is read for each kind of key ----

CryptoConfig encryptWith(Parameters recipients, Parameters decryption = {}) {
  return {EncryptConfig{std::move(recipients), {decryption}}, DecryptConfig{decryption}};
}
CryptoConfig decryptWith(const Parameters& keys) { return encryptWith({}, keys); }

// "name:value", where the value may be missing.
Parameters providerParameters(const std::vector<std::string>& specifications) {
  Parameters parameters;
  for (const std::string& specification : specifications) {
    const size_t colon = specification.find(':');
    const bool has_value = colon != specification.npos && colon > 0;
    parameters[has_value ? specification.substr(0, colon) : specification].emplace_back(
        has_value ? specification.substr(colon + 1) : "Enabled");
  }
  return parameters;
}

CryptoConfig EncryptWithPkcs11(const pkcs11::Pkcs11Config& config, const List& public_keys,
                               const List& key_files) {
  Parameters recipients, decryption;
  if (!public_keys.empty()) recipients["pkcs11-pubkeys"] = public_keys;
  if (!key_files.empty()) {
    recipients["pkcs11-yamls"] = key_files;
    decryption["pkcs11-config"] = {Secret(pkcs11::ToYaml(config))};
  }
  return encryptWith(recipients, decryption);
}

// ---- Recipients ----

struct Recipients {
  List gpg, jwe, certificates, pkcs11_public_keys, pkcs11_files;
  std::vector<std::string> providers;
};

Result<std::string> readRecipientFile(const std::string& path) {
  std::string text = TRY(ReadFile(path, kFileLimit), "Unable to read file");
  // Whoever puts the keys of a team into one file must hear of it now, not when the others find no access.
  std::string_view rest = text;
  const auto first = crypto::TakePem(rest);
  if (first && rest.find(fmt::format("-----BEGIN {}-----", first->type)) != rest.npos) {
    LogWarning("Only the first {} in {} gets access", ToLower(first->type), path);
  }
  return text;
}

Result<Recipients> processRecipientKeys(const std::vector<std::string>& recipients) {
  Recipients result;
  for (const std::string& recipient : recipients) {
    const auto [protocol, rest, found] = Cut(recipient, ":");
    const std::string value(rest);
    if (!found) return Errorf("Invalid recipient format");
    if (protocol == "pgp") {
      result.gpg.emplace_back(value);
    } else if (protocol == "provider") {
      result.providers.push_back(value);
    } else if (protocol == "jwe") {
      const std::string text = TRY(readRecipientFile(value));
      if (!keywrap::ParsePublicKey(text, "")) return Errorf("File provided is not a public key");
      result.jwe.emplace_back(text);
    } else if (protocol == "pkcs7") {
      const std::string text = TRY(readRecipientFile(value));
      if (!keywrap::ParseCertificate(text, "")) return Errorf("File provided is not an x509 cert");
      result.certificates.emplace_back(text);
    } else if (protocol == "pkcs11") {
      const std::string text = TRY(readRecipientFile(value));
      if (pkcs11::ParsePkcs11KeyFile(text)) {
        result.pkcs11_files.emplace_back(text);
      } else if (keywrap::ParsePublicKey(text, "")) {
        result.pkcs11_public_keys.emplace_back(text);
      } else {
        return Errorf("Provided file is not a public key");
      }
    } else {
      return Errorf("Provided protocol not recognized");
    }
  }
  return result;
}

// ---- Keys ----

Result<Secret> processPwdString(const std::string& text) {
  if (text.starts_with("file=")) return Secret(TRY(ReadFile(text.substr(5), kFileLimit)));
  if (text.starts_with("pass=")) return Secret(text.substr(5));
  if (!text.starts_with("fd=")) return Secret(text);

  const std::string number = text.substr(3);
  const int descriptor = TRY(ParseInteger<int>(number), "could not parse file descriptor {}", number);
  if (descriptor < 0) return Errorf("{} is not a valid file descriptor", number);
  FileReader reader{Fd(descriptor)};
  std::string password(kPasswordLimit, '\0');
  const size_t size = TRY(reader.Read(password), "could not read from file descriptor");
  if (size == 0) return Errorf("could not read from file descriptor: {}", Wrap(ErrUnexpectedEnd));
  password.resize(size);
  return Secret(std::move(password));
}

// For a file that did not parse. Empty unless it says that it holds a private key.
std::string_view whyNotRead(std::string_view text) {
  const auto begins = [text](std::string_view type) {
    return text.find(fmt::format("-----BEGIN {}-----", type)) != text.npos;
  };
  if (begins("ENCRYPTED PRIVATE KEY")) {
    return "encrypted PKCS #8 is not supported; convert it with 'openssl pkey -traditional -aes256' (RSA) or "
           "'openssl pkey'";
  }
  if (begins("EC PRIVATE KEY")) return "an EC key in PEM must be PKCS #8; convert it with 'openssl pkey'";
  if (begins("PGP PRIVATE KEY BLOCK")) return "an OpenPGP key must be exported without --armor";
  return "";
}

struct PrivateKeys {
  List keys, passwords, keyrings, keyring_passwords, pkcs11_files, certificates;
  std::vector<std::string> providers;
};

Result<Secret> readKeyFile(const std::string& path) {
  Result<std::string> text = ReadFile(path, kFileLimit);
  if (!text && IsNotExist(text.error())) return text.error();
  return Secret(TRY(std::move(text), "Unable to read file"));
}

Result<PrivateKeys> processPrivateKeyFiles(const std::vector<std::string>& keys) {
  PrivateKeys result;
  for (const std::string& key : keys) {
    if (key.starts_with(kProvider)) {
      result.providers.push_back(key.substr(kProvider.size()));
      continue;
    }
    const std::vector<std::string> pieces = Split(key, ":");
    const Secret password = pieces.size() == 2 ? TRY(processPwdString(pieces[1])) : Secret();
    const Secret text = TRY(readKeyFile(pieces[0]));  // once: it may be a pipe
    if (keywrap::ParseCertificate(text.Reveal(), "")) result.certificates.push_back(text);
    const auto parsed = keywrap::ParsePrivateKey(text.Reveal(), password, "");
    if (!parsed && keywrap::IsPasswordError(parsed.error())) return parsed.error();

    if (pkcs11::ParsePkcs11KeyFile(text.Reveal())) {
      result.pkcs11_files.push_back(text);
    } else if (parsed) {
      result.keys.push_back(text);
      result.passwords.push_back(password);
    } else if (const auto ring = openpgp::ReadKeyRing(text.Reveal()); ring && !ring->empty()) {
      result.keyrings.push_back(text);
      result.keyring_passwords.push_back(password);
    } else if (const std::string_view why = whyNotRead(text.Reveal()); !why.empty()) {
      // Another key may open the layers. If none does, the error only says that one is missing.
      LogWarning("The key in {} is not used: {}", pieces[0], why);
    } else {  // certificates may stand here as well
      LogDebug("{} holds no private key that can be used: {}", pieces[0], parsed.error());
    }
  }
  return result;
}

// The user's public keys, for the recipients to be found in.
Result<CryptoConfig> EncryptWithGpg(const Context& ctx, const List& recipients) {
  const auto client = TRY(keywrap::GPGClient::New(ctx), "the \"pgp\" recipients need GnuPG");
  const Secret keyring(TRY(client.ReadGPGPubRingFile(ctx)));
  return encryptWith({{"gpg-recipients", recipients}, {"gpg-pubkeyringfile", {keyring}}});
}

// Each wrapper looks for its own name only, so nobody would miss a provider that has none.
Result<CryptoConfig> EncryptWithKeyProvider(const std::vector<std::string>& specifications) {
  const Parameters providers = providerParameters(specifications);
  for (const auto& [name, values] : providers) {
    if (!keywrap::GetKeyWrapper("provider." + name))
      return Errorf("key provider {} is not configured", Quote(name));
  }
  return encryptWith(providers);
}

// Every recipient gets access, or there is an error.
Result<CryptoConfig> configForRecipients(const Context& ctx, const std::vector<std::string>& recipients) {
  const Recipients to = TRY(processRecipientKeys(recipients));
  std::vector<CryptoConfig> configs;
  if (!to.gpg.empty()) configs.push_back(TRY(EncryptWithGpg(ctx, to.gpg)));
  if (!to.certificates.empty()) configs.push_back(encryptWith({{"x509s", to.certificates}}));
  if (!to.jwe.empty()) configs.push_back(encryptWith({{"pubkeys", to.jwe}}));
  if (!to.pkcs11_public_keys.empty() || !to.pkcs11_files.empty()) {
    const auto modules = TRY(pkcs11::GetUserPkcs11Config());
    configs.push_back(EncryptWithPkcs11(modules, to.pkcs11_public_keys, to.pkcs11_files));
  }
  if (!to.providers.empty()) configs.push_back(TRY(EncryptWithKeyProvider(to.providers)));
  return CombineCryptoConfigs(configs);
}

}  // namespace

Result<CryptoConfig> CreateDecryptCryptoConfig(const std::vector<std::string>& keys,
                                               const std::vector<std::string>& recipients) {
  List certificates = TRY(processRecipientKeys(recipients)).certificates;
  const PrivateKeys from = TRY(processPrivateKeyFiles(keys));
  certificates.insert(certificates.end(), from.certificates.begin(), from.certificates.end());

  std::vector<CryptoConfig> configs;
  if (!from.keyrings.empty()) {
    configs.push_back(decryptWith(
        {{"gpg-privatekeys", from.keyrings}, {"gpg-privatekeys-passwords", from.keyring_passwords}}));
  }
  if (!certificates.empty()) configs.push_back(decryptWith({{"x509s", certificates}}));
  if (!from.keys.empty()) {
    configs.push_back(decryptWith({{"privkeys", from.keys}, {"privkeys-passwords", from.passwords}}));
  }
  if (!from.pkcs11_files.empty()) {
    const Secret modules(pkcs11::ToYaml(TRY(pkcs11::GetUserPkcs11Config())));
    configs.push_back(decryptWith({{"pkcs11-yamls", from.pkcs11_files}, {"pkcs11-config", {modules}}}));
  }
  if (!from.providers.empty()) configs.push_back(decryptWith(providerParameters(from.providers)));
  return CombineCryptoConfigs(configs);
}

Result<CryptoConfig> CreateCryptoConfig(const Context& ctx, const std::vector<std::string>& recipients,
                                        const std::vector<std::string>& keys) {
  // The decryption keys also become part of the encryption side, where they open layers that are encrypted
  // already.
  std::vector<CryptoConfig> configs;
  if (!keys.empty()) configs.push_back(TRY(CreateDecryptCryptoConfig(keys, {})));
  if (!recipients.empty()) configs.push_back(TRY(configForRecipients(ctx, recipients)));
  return configs.empty() ? CryptoConfig() : CombineCryptoConfigs(configs);
}

}  // namespace mirkal
