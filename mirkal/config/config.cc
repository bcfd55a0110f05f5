#include "mirkal/config/config.h"

namespace mirkal {

namespace {

void merge(Parameters& into, const Parameters& from) {
  for (const auto& [key, values] : from) {
    auto& list = into[key];
    list.insert(list.end(), values.begin(), values.end());
  }
}

}  // namespace

void EncryptConfig::AttachDecryptConfig(const mirkal::DecryptConfig& config) {
  merge(DecryptConfig.Parameters, config.Parameters);
}

CryptoConfig CombineCryptoConfigs(const std::vector<CryptoConfig>& configs) {
  EncryptConfig encrypt;
  DecryptConfig decrypt;
  for (const CryptoConfig& config : configs) {
    if (config.EncryptConfig) {
      merge(encrypt.Parameters, config.EncryptConfig->Parameters);
      encrypt.AttachDecryptConfig(config.EncryptConfig->DecryptConfig);
    }
    if (config.DecryptConfig) merge(decrypt.Parameters, config.DecryptConfig->Parameters);
  }
  return {std::move(encrypt), std::move(decrypt)};
}

}  // namespace mirkal
