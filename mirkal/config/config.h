// What the encryption of layers needs to know: for whom, and with which keys. A command builds these records
// once; while layers are processed nobody changes them, so any thread may read them.
//
// The keys of the parameters, and who reads them:
//   pubkeys                    public keys (DER, PEM, JWK)                   JWE
//   gpg-recipients             user names or e-mail addresses                OpenPGP
//   gpg-pubkeyringfile         one binary keyring to find them in            OpenPGP
//   x509s                      certificates: recipients, or those that go    PKCS#7
//                              with the private keys
//   pkcs11-pubkeys             public keys                                   PKCS#11
//   pkcs11-yamls               key files that name a key in a token          PKCS#11
//   pkcs11-config              one YAML text: which modules may be loaded    PKCS#11
//   privkeys                   private keys (DER, PEM, JWK)                  JWE, PKCS#7
//   privkeys-passwords         one for each of them, empty for none          JWE, PKCS#7
//   gpg-privatekeys            secret keyrings                               OpenPGP
//   gpg-privatekeys-passwords  by the same position                          OpenPGP
//   the name of a key provider whatever it was given                         that provider
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/secret.h"

namespace mirkal {

// Every entry may be a secret, and some always are.
using Parameters = std::map<std::string, std::vector<Secret>>;

// What is needed to unwrap the keys of layers.
struct DecryptConfig {
  mirkal::Parameters Parameters;
};

struct EncryptConfig {
  mirkal::Parameters Parameters;  // what is needed to wrap them
  // Opens layers that are encrypted already, so that their keys can be wrapped for more recipients.
  mirkal::DecryptConfig DecryptConfig;

  // Adds the keys of `config` behind those that are there.
  void AttachDecryptConfig(const mirkal::DecryptConfig& config);
};

struct CryptoConfig {
  std::optional<mirkal::EncryptConfig> EncryptConfig;
  std::optional<mirkal::DecryptConfig> DecryptConfig;
};

// All of them in one, lists in the order of `configs`. The result always has both records.
CryptoConfig CombineCryptoConfigs(const std::vector<CryptoConfig>& configs);

}  // namespace mirkal
